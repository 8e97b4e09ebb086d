/*
 * Numbers the distinct vertices of a mesh by a search through the keys from the front.
 */
#include "geomath/vertexkeys.h"

#include "foundation/math.h"

uint32_t findOrAddVertexIndex(const VertexKey& key, std::vector<VertexKey>& keys) {
    const auto found = std::ranges::find_if(keys, [&](const VertexKey& other) {
        const CVector2 difference = other.texCoord - key.texCoord;
        return other.position == key.position && dot(difference, difference) < 1e-6f;
    });
    // Taken before push_back, which may invalidate `found`. For a new key it is the old size,
    // where the key then goes.
    const auto index = static_cast<uint32_t>(found - keys.begin());
    if (found == keys.end()) keys.push_back(key);
    return index;
}
