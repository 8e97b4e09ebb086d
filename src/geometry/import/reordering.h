#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace renderer {

// Vertices and faces of a mesh get new places when it is welded, split or brought into a better order, and all that is
// kept for them follows.

// Place i takes what place `newToOld[i]` had.
template <typename T>
void followVertices(std::vector<T>& values, std::span<const uint32_t> newToOld) {
    std::vector<T> moved;
    moved.reserve(newToOld.size());
    for (const uint32_t old : newToOld) moved.push_back(values[old]);
    values = std::move(moved);
}

// The same for a range of faces, whose places count from `first`.
template <typename T>
void followFaces(std::vector<T>& values, uint32_t first, std::span<const uint32_t> newToOld) {
    std::vector<T> moved;
    moved.reserve(newToOld.size());
    for (const uint32_t old : newToOld) moved.push_back(values[first + old]);
    std::ranges::copy(moved, values.begin() + first);
}

}  // namespace renderer
