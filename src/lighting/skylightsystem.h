#pragma once

#include "core/vertexbuffers.h"
#include "lighting/drawnmesh.h"
#include "shaders/staticshaders.h"
#include "textures/texturebase.h"

#include <span>

namespace renderer {

class Core;
class Shaders;
class Textures;

// A light of a bake scene that can be seen, as a bright window can: it shines on what it is seen from.
struct IDisplayedLight {
    // Whether a surface at the point may see it.
    virtual bool isInFront(const CVector3& point, const CVector3& normal) const = 0;
    // Adds its colour to the target, where nothing is nearer.
    virtual void draw(const std::array<CPlane3D, 6>& planes, const CMatrix4& viewProjection) const = 0;

protected:
    ~IDisplayedLight() = default;
};

// Measures the light that a surface gets from the sky and from displayed lights: it looks around from there, in five
// views, and weighs what it sees by its direction. One measurement takes some milliseconds.
class CSkyLightSystem final : public IDiscardable {
public:
    static constexpr uint32_t skyFaceCount = 6;

    // The shader caches are open. Throws std::runtime_error when the shaders, the weights or the targets can't be had.
    CSkyLightSystem(Shaders& shaders, Textures& textures);

    // At a place that is not within a surface, between the device's BeginScene and EndScene. Without `occluders` the
    // sky is open everywhere; `lights` are those that count for what is lit. Throws std::runtime_error when the device
    // gives nothing back: black would be stored as light.
    ColorRGB evaluate(const CVector3& position, const CVector3& normal, std::span<const CDrawnMesh* const> occluders,
                      std::span<const IDisplayedLight* const> lights);

    // Faces count as in `IScene::setSkyBoxTexture`; null leaves one out.
    void setTexture(uint32_t face, TextureSourcePtr texture) { textures_.at(face) = std::move(texture); }
    bool hasTexture() const;
    void setScale(float scale) { scale_ = scale; }        // 1 / 256 shows the textures as they are
    void setRotation(float angle) { rotation_ = angle; }  // radians

    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IDiscardable*>(this) : nullptr; }
    void discard() override { targets_ = {}; }
    void restore() override { targets_ = createTargets(); }

private:
    static constexpr uint32_t viewCount = 5;

    struct TargetTexture {
        ComPtr<IDirect3DTexture9> texture;
        ComPtr<IDirect3DSurface9> surface;
    };
    struct Targets {
        TargetTexture view, blocks;
        ComPtr<IDirect3DSurface9> depth;
        std::array<ComPtr<IDirect3DSurface9>, viewCount> sums;  // a single texel each
    };
    struct View {
        CMatrix4 skyProjection, viewProjection;
        std::array<CPlane3D, 6> planes;
    };

    Targets createTargets() const;
    TargetTexture createTarget(unsigned line, uint32_t edge, D3DFORMAT format) const;
    void writeVertices();
    View lookAround(const CVector3& position, const CVector3& normal, uint32_t view) const;
    void drawOccluders(const View& view, std::span<const CDrawnMesh* const> occluders) const;
    void drawSky(const View& view) const;
    void drawLights(const View& view, std::span<const IDisplayedLight* const> lights) const;
    void sumView(uint32_t view) const;
    ColorRGB readSum(uint32_t view) const;

    Core& core_;
    std::shared_ptr<const CStaticPixelShader> sumBlocks_, sumAll_;
    std::array<ComPtr<IDirect3DBaseTexture9>, viewCount> weights_;
    float totalWeight_ = 0;
    std::shared_ptr<CVertexBuffer> skyVertices_, sumVertices_;
    std::array<TextureSourcePtr, skyFaceCount> textures_;
    float scale_ = 1, rotation_ = 0;
    Targets targets_;  // empty while the device is lost
    DiscardableRegistration registration_;
};

}  // namespace renderer
