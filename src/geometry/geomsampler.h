#pragma once

#include "effects/effect.h"
#include "geometry/import/importdata.h"
#include "norvane/lighting.h"

namespace renderer {

// The surface of an imported mesh, for those who bake light: how much of it goes through a point, and which way the
// point looks. Faces are counted over all materials; one that does not exist is black and holds back nothing.
class CGeomSampler final : public IGeomSampler {
public:
    // The materials are those of the geometry that has the mesh. Both stay as they are while the sampler is asked,
    // but for the light that is stored with the mesh.
    CGeomSampler(std::shared_ptr<const CGeomImportData> source, IMaterialList& materials, CTextureLibrary& textures);

    // IGeomSampler
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool isVarying(uint32_t face) override;
    float sampleWeight(uint32_t face, float u, float v) override;
    void sampleColor(ColorRGB* color, uint32_t face, float u, float v) override;
    void sampleWeightAndNormal(uint32_t face, float u, float v, float* weight, CVector3* normal) override;
    void sampleTangent(CVector3* tangent, uint32_t stream, uint32_t face, float u, float v) override;
    void sampleBinormal(CVector3* binormal, uint32_t stream, uint32_t face, float u, float v) override;
    void getCornerNormals(uint32_t face, CVector3* normals) override;
    float getGatherRadius() override { return 0.5f; }

private:
    struct Material {
        bool hasTexture;                              // its alpha is the weight
        std::shared_ptr<const CTextureData> texture;  // null for one that is not there
        std::unique_ptr<CEffectSampler> effect;       // says it otherwise; null without an effect
    };
    class Point;

    std::optional<Point> find(uint32_t face, float u, float v) const;

    std::shared_ptr<const CGeomImportData> source_;
    std::vector<Material> materials_;
    std::vector<uint32_t> faceOffsets_;
};

}  // namespace renderer
