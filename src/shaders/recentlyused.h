#pragma once

#include <algorithm>
#include <cstdint>
#include <unordered_map>
#include <utility>

namespace renderer {

// Keeps a number of values by their keys; one more pushes out the one that was not used for longest.
template <typename Key, typename Value>
class RecentlyUsed {
public:
    explicit RecentlyUsed(size_t limit) : limit_(limit) {}

    // Null without one. Looking counts as use.
    const Value* find(const Key& key) {
        const auto found = items_.find(key);
        if (found == items_.end()) return nullptr;
        found->second.lastUse = ++clock_;
        return &found->second.value;
    }

    void add(const Key& key, Value value) {
        if (items_.size() >= limit_)
            items_.erase(std::ranges::min_element(items_, {}, [](const auto& item) { return item.second.lastUse; }));
        items_.insert_or_assign(key, Item{std::move(value), ++clock_});
        peak_ = std::max(peak_, items_.size());
    }

    void remove(const Key& key) { items_.erase(key); }

    // The largest number there ever was.
    size_t peak() const { return peak_; }

private:
    struct Item {
        Value value;
        uint64_t lastUse;
    };

    size_t limit_;
    std::unordered_map<Key, Item> items_;
    uint64_t clock_ = 0;
    size_t peak_ = 0;
};

}  // namespace renderer
