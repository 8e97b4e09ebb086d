#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace mesh {

// An order of the faces in which vertices are soon used again: entry i is the face that comes to place i. Equal faces
// keep their order.
std::vector<uint32_t> orderFaces(std::span<const uint32_t> indices, uint32_t vertices);

}  // namespace mesh
