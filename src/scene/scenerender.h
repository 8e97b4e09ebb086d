#pragma once

#include "core/screenquads.h"
#include "geomath/boxes.h"
#include "norvane/scene.h"
#include "scene/viewtarget.h"

namespace renderer {

class CScene;

// What the host sets of a mirror, a surface of water or a window into another place. The views of the scene make the
// pictures.
class CSceneRender final : public ISceneRender {
public:
    explicit CSceneRender(uint32_t identifier);  // 0 takes a new identifier

    uint32_t identifier() const { return identifier_; }
    const CPlane3D& plane() const { return plane_; }
    const CMatrix& transform() const { return transform_; }
    bool isMirror() const { return mirror_; }

    // Its pictures in a view that is so large.
    struct Targets {
        ComPtr<IDirect3DTexture9> color;
        ComPtr<IDirect3DSurface9> depth;
    };
    Targets createTargets(RendererDevice& device, TextureSize view, D3DFORMAT format, bool isHdr) const;

    // ISceneRender
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void release() override;
    uint32_t getId() override { return identifier_; }
    Kind getKind() override { return kind_; }
    void setKind(Kind kind) override;
    bool getFullPrecision() override { return fullPrecision_; }
    void setFullPrecision(bool on) override;
    void getPlane(CVector4* plane) override;
    void setPlane(const CVector4& plane) override;
    void setTransform(const CQuat& rotation, const CVector3& position, bool mirror) override;
    void getTransform(CMatrix* transform) override { *transform = transform_; }
    bool getMirror() override { return mirror_; }
    void setMirror(bool mirror) override { mirror_ = mirror; }

private:
    friend class CScene;

    // Of the pictures: those that there are have to be made anew.
    template <typename T>
    void setForm(T& setting, T value);

    CScene* scene_ = nullptr;
    uint32_t identifier_;
    Kind kind_ = full;
    CPlane3D plane_ = {{0, 1, 0}, 0};
    CMatrix transform_;
    bool fullPrecision_ = false;
    bool mirror_ = true;
};

}  // namespace renderer
