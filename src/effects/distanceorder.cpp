#include "effects/distanceorder.h"

#include <algorithm>
#include <array>
#include <utility>

namespace renderer {

namespace {

constexpr unsigned digitBits = 11, digitCount = 3, distanceShift = 32;
constexpr size_t digitValues = size_t{1} << digitBits;
constexpr size_t fewEntries = 500;  // up to here, comparing them is faster

size_t digitOf(DistanceEntry entry, unsigned digit) {
    return entry >> (distanceShift + digit * digitBits) & (digitValues - 1);
}

// Digit by digit, the lowest first.
void radixSort(std::span<DistanceEntry> entries, std::vector<DistanceEntry>& scratch) {
    std::array<std::array<uint32_t, digitValues>, digitCount> places = {};
    for (const DistanceEntry entry : entries) {
        for (unsigned digit = 0; digit < digitCount; ++digit) ++places[digit][digitOf(entry, digit)];
    }

    scratch.resize(std::max(scratch.size(), entries.size()));
    std::span<DistanceEntry> from = entries, to = std::span(scratch).first(entries.size());
    for (unsigned digit = 0; digit < digitCount; ++digit) {
        uint32_t next = 0;
        for (uint32_t& place : places[digit]) next += std::exchange(place, next);
        for (const DistanceEntry entry : from) to[places[digit][digitOf(entry, digit)]++] = entry;
        std::swap(from, to);
    }
    std::ranges::copy(from, entries.begin());  // an odd number of passes ends in the scratch
}

}  // namespace

void sortByDistance(std::span<DistanceEntry> entries, std::vector<DistanceEntry>& scratch) {
    if (entries.size() <= fewEntries)
        std::ranges::sort(entries);
    else
        radixSort(entries, scratch);
}

}  // namespace renderer
