#pragma once

#include <d3dx9.h>

#include <span>
#include <vector>

namespace mesh {

constexpr DWORD noFace = 0xFFFFFFFF;

// For each edge of each face, corner 0 to 1 first, the face on its other side, or `noFace`. Vertices no further apart
// than `epsilon` count as one. Faces meet where they run along an edge in opposite directions; of more than two at one
// edge the first ones pair up.
std::vector<DWORD> findAdjacency(std::span<const D3DXVECTOR3> positions, std::span<const uint32_t> indices,
                                 float epsilon);

}  // namespace mesh
