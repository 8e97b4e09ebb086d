/*
 * Keeps baked light for each vertex in two lists, one of lightmap coordinates and one of packed
 * values, and carries them through new bakes, new orders of vertices and files. A set is known by
 * its purpose, so storing replaces a former one instead of adding to it. Files go through shared
 * templates that handle the common head of a set and leave the rest to a lambda; the lambdas for
 * writing and reading a list must name their fields in the same order.
 */
#include "geometry/import/lightmapcoords.h"

#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "geometry/import/reordering.h"

#include <algorithm>
#include <tuple>

namespace renderer {

namespace {

// The number of the lightmap is no part of the key, so a bake that puts the light on another page
// still replaces the set.
auto purposeOf(const LightmapCoords::UVSet& set) {
    return std::tuple(set.lightingId, set.type);
}
// Values with and without a shared exponent differ in this key and can stand side by side for one
// channel and type.
auto purposeOf(const LightmapCoords::ValueSet& set) {
    return std::tuple(set.lightingId, set.type, set.sharedExponent);
}

template <typename Set>
void storeIn(std::vector<Set>& sets, Set set) {
    const auto former = std::ranges::find(sets, purposeOf(set), [](const Set& other) { return purposeOf(other); });
    // A replaced set keeps its place in the list, so the positions of the others stay as they
    // were.
    if (former == sets.end())
        sets.push_back(std::move(set));
    else
        *former = std::move(set);
}

template <typename Set>
void writeSets(CChunkWriter& writer, const std::vector<Set>& sets, uint32_t vertexCount, auto&& writeOwn) {
    const auto fits = [&](const Set& set) { return LightmapCoords::fits(set, vertexCount); };
    // The number goes ahead of the sets, so it must come from the same test that skips them below:
    // of three sets with 10, 8 and 10 entries for 10 vertices, it is 2.
    writer.writeValue<uint32_t>(static_cast<uint32_t>(std::ranges::count_if(sets, fits)));
    for (const Set& set : sets) {
        if (!fits(set)) continue;
        writer.writeValue<uint32_t>(set.lightingId);
        writeLightmapType(writer, set.type);
        writeOwn(set);
    }
}

template <typename Set>
void readSets(CChunkReader& reader, std::vector<Set>& sets, auto&& readOwn) {
    for (auto left = reader.readValue<uint32_t>(); left > 0; --left) {
        // The set is in the list before it is filled, so an exception from the reader leaves an
        // unfinished one at the end.
        Set& set = sets.emplace_back();
        set.lightingId = reader.readValue<uint32_t>();
        set.type = readLightmapType(reader);
        readOwn(set);
    }
}

}  // namespace

void LightmapCoords::store(UVSet set) {
    storeIn(uvSets, std::move(set));
}

void LightmapCoords::store(ValueSet set) {
    storeIn(valueSets, std::move(set));
}

void LightmapCoords::removePages(uint32_t lightingId) {
    std::erase_if(uvSets, [&](const UVSet& set) { return set.lightingId == lightingId; });
}

void LightmapCoords::remapVertices(std::span<const uint32_t> newToOld) {
    // The new order may also change the number of vertices: {0, 1, 1} splits the second vertex and
    // gives three entries, the last two alike.
    for (UVSet& set : uvSets) followVertices(set.coords, newToOld);
    for (ValueSet& set : valueSets) followVertices(set.values, newToOld);
}

bool LightmapCoords::sameVertex(uint32_t a, uint32_t b) const {
    // Compares for exact equality over all sets; without sets any two vertices count as the same.
    return std::ranges::all_of(uvSets, [&](const UVSet& set) { return set.coords[a] == set.coords[b]; }) &&
           std::ranges::all_of(valueSets, [&](const ValueSet& set) { return set.values[a] == set.values[b]; });
}

uint32_t LightmapCoords::getSize() const {
    size_t size = 0;
    for (const UVSet& set : uvSets) size += set.coords.size() * sizeof(CVector2);
    for (const ValueSet& set : valueSets) size += set.values.size() * sizeof(uint32_t);
    // One set of coordinates and one of values for 10 vertices make 10 * 8 + 10 * 4 = 120 bytes.
    return static_cast<uint32_t>(size);
}

// One chunk:
//
//      number of sets with coordinates (32 bits), then for each:
//          lighting channel, type, number of the lightmap, two floats for each vertex
//      number of sets with values, then for each:
//          lighting channel, type, whether they have a shared exponent (8 bits), 32 bits for each vertex
//
// Files of the first form end before the values.
constexpr uint32_t formWithValues = 1;

void LightmapCoords::write(CChunkWriter& writer, uint32_t vertexCount) const {
    writer.beginChunk(formWithValues);
    writeSets(writer, uvSets, vertexCount, [&](const UVSet& set) {
        writer.writeValue<uint32_t>(set.lightmap);
        writer.writeArray(set.coords);
    });
    writeSets(writer, valueSets, vertexCount, [&](const ValueSet& set) {
        writer.writeBool(set.sharedExponent);
        writer.writeArray(set.values);
    });
    writer.endChunk();
}

void LightmapCoords::read(CChunkReader& reader, uint32_t vertexCount) {
    clear();
    // The chunk's form decides whether the second list follows. For an older form `valueSets`
    // stays empty, as `clear` left it.
    const bool hasValues = reader.openChunk() >= formWithValues;
    readSets(reader, uvSets, [&](UVSet& set) {
        set.lightmap = reader.readValue<uint32_t>();
        // The file holds no length for a set, so `vertexCount` must be the one given to `write`;
        // another would shift all that follows.
        set.coords = reader.readArray<CVector2>(vertexCount);
    });
    if (hasValues) {
        readSets(reader, valueSets, [&](ValueSet& set) {
            set.sharedExponent = reader.readBool();
            set.values = reader.readArray<uint32_t>(vertexCount);
        });
    }
    reader.closeChunk();
}

void writeLightmapType(CChunkWriter& writer, const LightmapType& type) {
    writer.writeValue<uint8_t>(static_cast<uint8_t>(type.type));
    writer.writeValue<uint32_t>(type.flags);
}

LightmapType readLightmapType(CChunkReader& reader) {
    const auto kind = reader.readValue<uint8_t>();
    // Tested before the cast, so that no number above the highest kind accepted here becomes a
    // `Kind`. A kind with a higher number is refused until this line knows it.
    if (kind > LightmapType::tangentDirection) throw read_error();
    return {static_cast<LightmapType::Kind>(kind), reader.readValue<uint32_t>()};
}

}  // namespace renderer
