/*
 * Sorts the faces of all materials into one tree by their bounds, then reorders each material so
 * that its faces in one leaf lie together and a range can name them. The tree counts faces over
 * all materials; materialOf and the offsets lead back to the place within one.
 */
#include "geometry/import/facetree.h"

#include "foundation/math.h"

namespace renderer {

FaceTree buildFaceTree(CGeomImportData& data) {
    const std::vector<uint32_t> offsets = data.getFaceOffsets();
    std::vector<CBounds3D> bounds;
    std::vector<uint32_t> materialOf;
    bounds.reserve(offsets.back());
    materialOf.reserve(offsets.back());
    for (uint32_t material = 0; material < data.materials.size(); ++material) {
        const MaterialMesh& mesh = data.materials[material]->mesh();
        for (const Face& face : mesh.faces) {
            const CVector3 &a = mesh.positions[face[0]], &b = mesh.positions[face[1]], &c = mesh.positions[face[2]];
            bounds.push_back({minimum(minimum(a, b), c), maximum(maximum(a, b), c)});
            materialOf.push_back(material);
        }
    }

    FilledABTree filled = buildTriangleTree(bounds);
    FaceTree result = {std::move(filled.tree), FaceRanges(data.materials.size())};
    std::vector<std::vector<uint32_t>> newToOld(data.materials.size());
    for (size_t leaf = 0; leaf < filled.leaves.size(); ++leaf) {
        // Each material gets a range for each leaf, even an empty one, so that the leaf's number
        // is the index. With 5 faces placed before and 2 in this leaf it becomes {5, 2}.
        for (size_t material = 0; material < newToOld.size(); ++material)
            result.ranges[material].push_back({static_cast<uint32_t>(newToOld[material].size()), 0});
        for (const uint32_t face : filled.leafItems(leaf)) {
            const uint32_t material = materialOf[face];
            newToOld[material].push_back(face - offsets[material]);
            ++result.ranges[material].back().count;
        }
    }
    for (size_t material = 0; material < newToOld.size(); ++material)
        data.materials[material]->reorderFaces(0, newToOld[material]);
    return result;
}

}  // namespace renderer
