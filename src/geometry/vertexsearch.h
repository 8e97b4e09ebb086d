#pragma once

#include "foundation/hashes.h"

#include <bit>
#include <cstdint>
#include <vector>

namespace renderer {

// Numbers things from 0 on and finds them again by a hash, as vertices are welded. Of several that match the oldest is
// found, as if all were looked through one by one.
class VertexSearch {
public:
    explicit VertexSearch(size_t expected) : chains_(std::bit_ceil(expected + 1)) { next_.reserve(expected); }

    // `matches(number)` compares with one that is there: equal hashes are no proof.
    template <typename Matches>
    uint32_t findOrAdd(uint32_t hash, const Matches& matches) {
        Chain& chain = chains_[hash & (chains_.size() - 1)];
        for (uint32_t number = chain.first; number != none; number = next_[number]) {
            if (matches(number)) return number;
        }
        const auto added = static_cast<uint32_t>(next_.size());
        (chain.first == none ? chain.first : next_[chain.last]) = added;
        chain.last = added;
        next_.push_back(none);
        return added;
    }

    uint32_t count() const { return static_cast<uint32_t>(next_.size()); }

private:
    static constexpr uint32_t none = ~0u;
    struct Chain {
        uint32_t first = none, last = none;
    };

    std::vector<Chain> chains_;
    std::vector<uint32_t> next_;
};

// For records without gaps.
template <typename T>
uint32_t hashOf(const T& key) {
    return superFastHash(sizeof key, &key, sizeof key);
}

// Equal positions have equal hashes, also where one has a 0 and the other a -0.
inline uint32_t hashOf(const CVector3& position) {
    return hashOf(std::array{position.x + 0.0f, position.y + 0.0f, position.z + 0.0f});
}

}  // namespace renderer
