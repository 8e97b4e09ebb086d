#pragma once

#include "lighting/lightmaptype.h"
#include "norvane/lighting.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace renderer {

class CFaceLighting;
class CGIData;
class CLightingGridBuilder;
class CLightmapLight;
class CLightmapObject;
class CSkyLightSystem;
class CTarvix;
class Core;
class Shaders;
class Textures;

// Which lights count: those of lightmaps, those of the grid.
struct LightUses {
    bool lightmaps = true, grid = false;
    bool include(const CLightmapLight& light) const;
};

// The workspace of one bake. Hosts fill it with objects and lights; then geometries let it light their texels and
// vertices, one lighting channel at a time.
class CLightmapBuilderScene final : public ILightmapBuilderScene {
public:
    // Throws std::runtime_error when the ray-tracing library or the sky's shaders cannot be used. `threads` may be 0,
    // for all cores.
    CLightmapBuilderScene(ILightmapBuilder& builder, Shaders& shaders, Textures& textures, float gridCellSize,
                          uint32_t threads);
    ~CLightmapBuilderScene();

    // The object as conversions of its light ask it.
    static const ILightmapSurface& surfaceOf(ILightmapObject& object);

    struct TexelFace {
        uint32_t face;  // of the object
        CFaceLighting* lighting;
    };
    // Lights the texels of faces, as far as `quantities` asks: those of `LightmapType::getTexelSize`. Texels that are
    // covered are left as they are. `progress` may be null.
    void lightTexels(uint32_t quantities, uint32_t channel, ILightmapObject& object, std::span<const TexelFace> faces,
                     IProgressCallback* progress);
    // The same for vertices; positions and normals are the object's.
    void lightVertexRecords(uint32_t quantities, uint32_t channel, ILightmapObject& object,
                            std::span<TexelLighting> records, const CVector3* positions, const CVector3* normals,
                            LightUses uses = {});
    // All light that falls on points of the world. Photons count within the radius; with 0 they don't.
    void lightVertexColors(uint32_t channel, std::span<ColorRGB> colors, const CVector3* positions,
                           const CVector3* normals, float gatherRadius, LightUses uses = {});

    // ILightmapBuilderScene
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    ILightmapBuilder* getBuilder() override { return &builder_; }
    uint32_t getObjectCount() override { return static_cast<uint32_t>(objects_.size()); }
    ILightmapObject* getObject(uint32_t index) override;
    uint32_t getLightCount() override { return static_cast<uint32_t>(lights_.size()); }
    ILightmapLight* getLight(uint32_t index) override;
    uint32_t getLightGroupCount() override { return static_cast<uint32_t>(lightGroups().size()); }
    uint32_t getLightGroup(uint32_t index) override { return lightGroups().at(index); }
    uint32_t getPhotonCount(uint32_t index) override;
    void setSkyTexture(uint32_t face, uint64_t texture) override;
    void setSkyScale(float scale) override;
    void setSkyRotation(float angle) override;
    void setDisplayLightsEnabled(bool enabled) override { displayLightsEnabled_ = enabled; }
    void setShadowsEnabled(bool enabled) override;

    ILightmapObject* addObject(uint32_t vertexCount, const CVector3* positions, uint32_t faceCount,
                               const uint32_t* indices, const CMatrix& placement, IGeomSampler* sampler) override;
    void removeObject(ILightmapObject* object) override;
    ILightmapLight* addPointLight(const char* name, const CVector3& position, const ColorRGB& color, float radius,
                                  float photonPower, uint32_t userValue, uint32_t group) override;
    ILightmapLight* addCubemapLight(const char* name, const CMatrix& placement, const ColorRGB& color, float radius,
                                    float photonPower, uint64_t texture, uint32_t userValue, uint32_t group) override;
    ILightmapLight* addDirectionalLight(const char* name, const CVector3& direction, const ColorRGB& color,
                                        float photonPower, uint32_t userValue, uint32_t group) override;
    ILightmapLight* addVolumeLight(const char* name, IBaseMesh* mesh, const CMatrix& placement, const ColorRGB& color,
                                   float photonRadius, float photonPower, bool displayed, uint32_t userValue,
                                   uint32_t group) override;
    void removeLight(ILightmapLight* light) override;

    void releaseGlobalIllumination() override;
    void calculateGlobalLighting(uint32_t group, const GIParams& params, bool storeDirectPhotons,
                                 IProgressCallbackMsg* progress) override;

    bool createGridData(IPolygonSource* polygons, const CMatrix& placement, IErrorSink* sink) override;
    void computeGridSky(IProgressCallback* progress) override;
    void computeGridGlobalIllumination(uint32_t group, uint32_t rayCount, IProgressCallback* progress) override;
    void addGridLights(IProgressCallback* progress) override;
    ILightingGrid* createLightingGrid() override;

private:
    class SkyLight;
    class Pass;

    ILightmapLight* addLight(std::unique_ptr<CLightmapLight> light);
    std::vector<uint32_t> lightGroups() const;
    std::optional<CBounds3D> photonBounds() const;
    std::vector<const CLightmapLight*> lightsFor(uint32_t channel, LightUses uses, const CLightmapObject* object) const;
    // Light that bounced, where photons were shot.
    ColorRGB gatherPhotons(const CVector3& position, const CVector3& normal, float radius) const;
    static constexpr uint32_t skyChannel = 0;

    ILightmapBuilder& builder_;
    Core& core_;
    Textures& textures_;
    float gridCellSize_;
    bool displayLightsEnabled_ = true;
    std::unique_ptr<CSkyLightSystem> sky_;  // null where the device cannot add up colours beyond 1

    // Each ends before those above it.
    std::unique_ptr<CTarvix> tarvix_;
    std::vector<std::unique_ptr<CLightmapObject>> objects_;
    std::vector<std::unique_ptr<CLightmapLight>> lights_;
    std::unique_ptr<CGIData> photons_;            // null until they are shot
    std::unique_ptr<CLightingGridBuilder> grid_;  // null until there is a space to divide
};

}  // namespace renderer
