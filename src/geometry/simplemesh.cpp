/*
 * Keeps triangle meshes as flat lists of positions and indices, three indices to a face. One kind
 * welds vertices by equal position after it is filled, and can be checked for thin faces and bad
 * edges. The other joins vertices by key while it is being built. Both give out bare pointers into
 * their lists, which hold only until the mesh changes.
 */
#include "geometry/simplemesh.h"

#include "foundation/math.h"
#include "geomath/meshadjacency.h"
#include "geometry/import/importsystem.h"
#include "geometry/vertexsearch.h"

namespace renderer {

CSimpleMesh::CSimpleMesh(std::vector<CVector3> positions, std::vector<uint32_t> indices,
                         std::vector<uint32_t> groupFaceCounts)
    : positions_(std::move(positions)), indices_(std::move(indices)), groupFaceCounts_(std::move(groupFaceCounts)) {}

void CSimpleMesh::append(std::span<const CVector3> positions, std::span<const uint32_t> indices) {
    // Taken before the new positions go in: with 4 vertices already there, index 2 of the new part
    // becomes 6.
    const uint32_t base = getVertexCount();
    for (const uint32_t index : indices) indices_.push_back(base + index);
    positions_.insert(positions_.end(), positions.begin(), positions.end());
    groupFaceCounts_.push_back(static_cast<uint32_t>(indices.size() / 3));
}

void CSimpleMesh::weld() {
    VertexSearch search(positions_.size());
    std::vector<CVector3> places;
    std::vector<uint32_t> placeOf;
    placeOf.reserve(positions_.size());
    for (const CVector3& position : positions_) {
        placeOf.push_back(
            search.findOrAdd(hashOf(position), [&](uint32_t other) { return places[other] == position; }));
        // A number equal to the size of places is a new one, so the search and places count alike:
        // positions A, B, A give 0, 1, 0. Faces that collapse stay in the list, which keeps the
        // group counts right.
        if (placeOf.back() == places.size()) places.push_back(position);
    }
    for (uint32_t& index : indices_) index = placeOf[index];
    positions_ = std::move(places);
}

std::string CSimpleMesh::validate(const CImportSystem& limits) const {
    if (indices_.empty()) return "mesh is empty";

    std::string faults;
    for (size_t corner = 0; corner < indices_.size(); corner += 3) {
        const CVector3 &a = positions_[indices_[corner]], &b = positions_[indices_[corner + 1]],
                       &c = positions_[indices_[corner + 2]];
        if (limits.isTooThin(a, b, c)) faults += "Face #" + std::to_string(corner / 3) + " is too thin\n";
    }
    requireTwoManifold(indices_);
    return faults;
}

void* CSimpleMesh::query(uint32_t wanted) {
    return wanted == ISimpleMesh::id || wanted == IBaseMesh::id ? this : nullptr;
}

uint32_t CSimpleMesh::getGroupOfFace(uint32_t face) {
    // With counts {2, 3}, face 4 passes group 0 and leaves 2, which is below 3: group 1. Face 5
    // runs past the end. Empty groups are passed over.
    for (uint32_t group = 0; group < groupFaceCounts_.size(); ++group) {
        if (face < groupFaceCounts_[group]) return group;
        face -= groupFaceCounts_[group];
    }
    return 0xFFFFFFFF;
}

void CMergeableMesh::append(const CMergeableMesh& other) {
    std::vector<uint32_t> moved(other.positions_.size());
    // Goes by rising key, so new vertices may end up in another order than in the other mesh. A
    // key that is here already keeps the position it has.
    for (const auto& [key, vertex] : other.vertices_) moved[vertex] = addVertex(key, other.positions_[vertex]);
    for (const uint32_t vertex : other.indices_) addIndex(moved[vertex]);
}

uint32_t CMergeableMesh::addVertex(uint32_t key, const CVector3& position) {
    const auto [found, isNew] = vertices_.try_emplace(key, getVertexCount());
    if (isNew) positions_.push_back(position);
    return found->second;
}

}  // namespace renderer
