#include "effects/shadowreceivers.h"

#include <algorithm>
#include <charconv>
#include <functional>

namespace renderer {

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
    isSorted_ = false;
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
    std::ranges::stable_sort(batches_, std::greater(), shadowCount);
    std::vector<uint32_t> counts(batches_.size());
    std::ranges::transform(batches_, counts.begin(), shadowCount);
    key_ = shadowReceiverKey(counts);
    isSorted_ = true;
}

}  // namespace renderer
