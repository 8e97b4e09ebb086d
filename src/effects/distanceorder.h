#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <vector>

namespace renderer {

// A distance, and the number of what stands there. In the order of these entries the nearest comes first, and equals
// stay as they were numbered, so that pictures can be repeated. Matrices of hosts may lead to a distance that is not a
// number; it has its place, too.
using DistanceEntry = uint64_t;

constexpr DistanceEntry distanceEntry(float distance, uint32_t number) {
    constexpr uint32_t sign = 0x80000000;
    const auto bits = std::bit_cast<uint32_t>(distance);
    const uint32_t order = bits & sign ? ~bits : bits | sign;
    return uint64_t{order} << 32 | number;
}

constexpr uint32_t numberOf(DistanceEntry entry) {
    return static_cast<uint32_t>(entry);
}

// The entries stand in the order of their numbers.
void sortByDistance(std::span<DistanceEntry> entries, std::vector<DistanceEntry>& scratch);

}  // namespace renderer
