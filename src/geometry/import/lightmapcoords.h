#pragma once

#include "lighting/lightmaptype.h"

#include <span>
#include <vector>

class CChunkReader;
class CChunkWriter;

namespace renderer {

// The baked light of one material on one object: where its vertices lie on the pages of a CLightmapsSet, and light that
// is kept at the vertices.
//
// Instances of a prefab keep one each, and its mesh may change without them: whoever reads a set looks first whether it
// fits the number of vertices (`fits`).
struct LightmapCoords {
    struct UVSet {
        uint32_t lightingId = 0;  // the lighting channel
        LightmapType type;
        uint32_t lightmap = 0;  // in the set of pages
        std::vector<CVector2> coords;
    };
    struct ValueSet {
        uint32_t lightingId = 0;
        LightmapType type;
        bool sharedExponent = false;  // colours for HDR
        std::vector<uint32_t> values;
    };

    static bool fits(const UVSet& set, size_t vertexCount) { return set.coords.size() == vertexCount; }
    static bool fits(const ValueSet& set, size_t vertexCount) { return set.values.size() == vertexCount; }

    // A set takes the place of the one that a former bake made for the same purpose.
    void store(UVSet set);
    void store(ValueSet set);
    void removePages(uint32_t lightingId);  // the coordinates for one channel
    void clear() { *this = {}; }

    void remapVertices(std::span<const uint32_t> newToOld);
    bool sameVertex(uint32_t a, uint32_t b) const;
    uint32_t getSize() const;  // in bytes

    // Sets for another number of vertices are left out.
    void write(CChunkWriter& writer, uint32_t vertexCount) const;
    void read(CChunkReader& reader, uint32_t vertexCount);

    std::vector<UVSet> uvSets;
    std::vector<ValueSet> valueSets;
};

// As all files have it: 5 bytes.
void writeLightmapType(CChunkWriter& writer, const LightmapType& type);
LightmapType readLightmapType(CChunkReader& reader);

}  // namespace renderer
