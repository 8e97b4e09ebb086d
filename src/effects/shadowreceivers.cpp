/*
 * Collects the shadows that fall on one receiver, grouped by the pair of maps that holds them, and
 * names the combination with a key. Adding and clearing only mark the order as stale; key() and
 * batches() sort when asked, so both show the same order, which batch numbers taken from the key
 * rely on.
 */
#include "effects/shadowreceivers.h"

#include "foundation/math.h"
#include "geomath/boxes.h"

#include <algorithm>
#include <charconv>
#include <functional>
#include <optional>

namespace renderer {

CMatrix transformToFrame(const ShadowFrame& frame, const CMatrix& world) {
    CMatrix fromOrigin = world;
    // The origin has to go first: the axes, turned into columns, then give dot products with the
    // way from it.
    fromOrigin.rows[3] -= frame.origin;
    return transformVectors4By3x3(fromOrigin, transposeMatrix3({{frame.xAxis, frame.yAxis, frame.depthAxis}}));
}

std::string shadowReceiverKey(std::span<const uint32_t> shadowsOfBatches) {
    std::string key;
    for (const uint32_t count : shadowsOfBatches) {
        char digits[8];
        const auto end = std::to_chars(digits, std::end(digits), count, 16).ptr;
        if (!key.empty()) key += '.';
        key.append(digits, end);
    }
    return key;
}

void CShadowReceiverGroup::addGroup(const ShadowBatch& maps, const ShadowGroup& shadow) {
    auto batch = std::ranges::find(batches_, maps, &Batch::maps);
    if (batch == batches_.end()) batch = batches_.insert(batches_.end(), {maps, {}});
    batch->shadows.push_back(shadow);
    isSorted_ = false;
}

void CShadowReceiverGroup::clear() {
    batches_.clear();
    // The key still names the old shadows, so the next sort has to rebuild it, here to an empty
    // string.
    isSorted_ = false;
}

CObb3D CShadowReceiverGroup::volume() const {
    std::optional<CBounds3D> all;
    for (const Batch& batch : batches_) {
        for (const ShadowGroup& shadow : batch.shadows) {
            const CBounds3D bounds = boundsFromAabb(aabbFromObb(shadow.frame.volume));
            all = all ? CBounds3D{minimum(all->min, bounds.min), maximum(all->max, bounds.max)} : bounds;
        }
    }
    return obbFromAabb(aabbFromBounds(all.value_or(CBounds3D())));
}

const std::string& CShadowReceiverGroup::key() {
    sort();
    return key_;
}

const std::vector<CShadowReceiverGroup::Batch>& CShadowReceiverGroup::batches() {
    sort();
    return batches_;
}

void CShadowReceiverGroup::sort() {
    if (isSorted_) return;
    const auto shadowCount = [](const Batch& batch) { return static_cast<uint32_t>(batch.shadows.size()); };
    // Batches of equal size keep the order in which they came: 2, 5, 2 becomes 5, 2, 2.
    std::ranges::stable_sort(batches_, std::greater(), shadowCount);
    std::vector<uint32_t> counts(batches_.size());
    std::ranges::transform(batches_, counts.begin(), shadowCount);
    key_ = shadowReceiverKey(counts);
    isSorted_ = true;
}

}  // namespace renderer
