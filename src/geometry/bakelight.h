#pragma once

#include "geometry/import/importdata.h"
#include "geometry/import/lightmapcoords.h"
#include "lighting/atlas.h"
#include "lighting/lightmapsset.h"

#include <functional>
#include <set>

// The way of baked light onto a mesh, one lighting channel at a time. The bake scene lights some texels for each face;
// these pictures find their places on pages. Other materials keep their light at the vertices.
//
// Kinds of geometry differ in which faces share a page, and in who keeps the result.

namespace renderer {

class CFaceLighting;
class CMaterialListBase;

// What the host asks for; see IGeometryScenery. The faces of the object are those of the mesh, in the same order.
struct BakeRequest {
    ILightmapBuilderScene& scene;
    ILightmapObject& object;
    uint32_t channel;
    const AtlasParams& atlas;  // without densities all light is kept at the vertices
    uint32_t detail;
    IProgressCallback* progress;  // or null
};

// Light of one type, as a picture for each face. Faces are counted over all materials, here and below.
class CFacePictures {
public:
    CFacePictures(const BakeRequest& request, const LightmapType& type, size_t faceCount)
        : request_(request), type_(type), pictures_(faceCount), corners_(faceCount) {}

    void add(uint32_t face, CFaceLighting& light);

    const LightmapType& type() const { return type_; }
    bool isAnyLit(std::span<const uint32_t> faces) const;
    std::vector<FaceSignal> getSignals(std::span<const uint32_t> faces) const;  // those of dark faces are null
    // How many texels a unit of the world gets. Directions change less than colours do.
    std::vector<float> getDensities(std::span<const uint32_t> faces) const;
    // Cuts the mesh of these faces into charts, which get a page of their own.
    AtlasPage layOut(IBaseMesh& mesh, std::span<const uint32_t> faces) const;

private:
    const BakeRequest& request_;
    LightmapType type_;
    std::vector<ColorGrid> pictures_;
    std::vector<std::array<CVector2, 3>> corners_;  // in the pictures
};

struct FacePage {
    int32_t group;  // by which the host knows these faces
    std::vector<uint32_t> faces;
    AtlasPage place;  // with a width of 0 when no page has room for them
};

// Shares out the faces of some materials. None of them is on two pages, and those without light need not be on any.
using PageLayout = std::function<std::vector<FacePage>(const CFacePictures&, std::span<const uint32_t> materials)>;

struct BakedLight {
    static constexpr uint32_t noLightmap = ~0u;

    // New sets of each material. Those with coordinates have three for each face, and lead to the lightmap of the first
    // one that has any.
    std::vector<LightmapCoords> materials;
    std::map<LightmapType, std::vector<uint32_t>> lightmapOf;  // each face
    std::set<int32_t> tooLarge;                                // groups of faces that no page has room for
};

// `atVertices` marks materials that keep their light there. Lightmaps are added to the set. Throws for an object with
// other faces, and whatever the bake scene throws.
BakedLight bakeLight(const BakeRequest& request, const CGeomImportData& mesh, const CMaterialListBase& materials,
                     const std::vector<bool>& atVertices, const PageLayout& layOut, CLightmapsSet& lightmaps);

}  // namespace renderer
