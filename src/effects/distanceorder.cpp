#include "effects/distanceorder.h"

#include <algorithm>
#include <array>
#include <utility>

namespace renderer {

namespace {

constexpr size_t fewEntries = 500;  // up to here, comparing them is faster

// Digit by digit, the lowest first. What is drawn together is about equally far away: the upper bits of its distances
// are often the same, which spares digits.
void radixSort(std::span<DistanceEntry> entries, std::vector<DistanceEntry>& scratch) {
    constexpr unsigned mostBits = 12, distanceShift = 32;
    DistanceEntry inAny = 0, inAll = ~DistanceEntry{0};
    for (const DistanceEntry entry : entries) {
        inAny |= entry;
        inAll &= entry;
    }
    const auto usedBits = static_cast<unsigned>(std::bit_width((inAny ^ inAll) >> distanceShift));
    const unsigned digitCount = (usedBits + mostBits - 1) / mostBits;

    scratch.resize(std::max(scratch.size(), entries.size()));
    std::span<DistanceEntry> from = entries, to = std::span(scratch).first(entries.size());
    for (unsigned digit = 0; digit < digitCount; ++digit) {
        const unsigned bits = (usedBits + digitCount - 1) / digitCount, shift = distanceShift + digit * bits;
        const size_t values = size_t{1} << bits;
        std::array<uint32_t, size_t{1} << mostBits> places = {};
        for (const DistanceEntry entry : from) ++places[entry >> shift & (values - 1)];
        uint32_t next = 0;
        for (uint32_t& place : std::span(places).first(values)) next += std::exchange(place, next);
        for (const DistanceEntry entry : from) to[places[entry >> shift & (values - 1)]++] = entry;
        std::swap(from, to);
    }
    if (from.data() != entries.data()) std::ranges::copy(from, entries.begin());
}

}  // namespace

void sortByDistance(std::span<DistanceEntry> entries, std::vector<DistanceEntry>& scratch) {
    if (entries.size() <= fewEntries)
        std::ranges::sort(entries);
    else
        radixSort(entries, scratch);
}

}  // namespace renderer
