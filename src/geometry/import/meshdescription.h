#pragma once

#include "foundation/errors.h"
#include "foundation/genfile.h"

#include <cmath>
#include <vector>

namespace renderer {

// A description that is no mesh, with what is wrong and where.
struct CImportMeshError : gen_exception {
    using gen_exception::gen_exception;
};

// What descriptions of all kinds of meshes have in common.

// "invalid face #1": people count from 1, where `index` counts from 0.
std::string numbered(std::string_view fault, uint32_t index);

// The child with the name. Throws the fault when there is none, or when it is no node.
const CGenFileNode& requireNode(const CGenFileNode& parent, std::string_view name, const char* fault);
// An entry of a list that is about vertices, faces or the like; `index` is the number of that one.
const CGenFileNode& requireNode(const CGenFileNode& list, uint32_t entry, std::string_view fault, uint32_t index);

struct MeshTransform {
    CQuat rotation;  // of length 1
    CVector3 translation;
    CVector3 scale = {1, 1, 1};  // comes first; a flipped mesh has it negated
    bool flip = false;

    CMatrix matrix() const;
};

// What stands in the child "Transform"; what is missing there, or is no value of its kind, changes nothing.
MeshTransform readTransform(const CGenFileNode& root);
// Rotation and translation must be there, and nothing may be of another kind.
MeshTransform importTransformation(const CGenFileNode& transform);

// For each vertex of a list its position as `transform` moves it. Throws the fault with its number for one that is no
// position, or is not finite.
template <typename Move>
std::vector<CVector3> readPositions(const CGenFileNode& vertices, std::string_view fault, const Move& move);

CVector3 unitOrUp(const CVector3& direction);  // up for what has no direction
CQuat unitOrIdentity(const CQuat& rotation);   // no rotation for what has no length

template <typename Move>
std::vector<CVector3> readPositions(const CGenFileNode& vertices, std::string_view fault, const Move& move) {
    std::vector<CVector3> positions;
    positions.reserve(vertices.getCount());
    for (uint32_t i = 0; i < vertices.getCount(); ++i) {
        CVector3 position;
        const bool isVector = vertices.getVector3(static_cast<int32_t>(i), position);
        position = move(position);
        if (!isVector || !std::isfinite(position.x + position.y + position.z))
            throw CImportMeshError(numbered(fault, i));
        positions.push_back(position);
    }
    return positions;
}

}  // namespace renderer
