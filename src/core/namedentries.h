#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

namespace renderer {

// Entries that are found by name and by number: numbers are given in the order of insertion.
template <typename Value>
class NamedEntries {
public:
    // The number of an entry, or -1.
    int32_t find(const std::string& name) const {
        const auto found = numbers_.find(name);
        return found == numbers_.end() ? -1 : found->second;
    }
    // An entry of that name must not be there yet.
    int32_t insert(std::string name, Value value) {
        const auto number = static_cast<int32_t>(values_.size());
        numbers_.emplace(std::move(name), number);
        values_.push_back(std::move(value));
        return number;
    }

    const Value& operator[](int32_t number) const { return values_.at(static_cast<size_t>(number)); }
    size_t size() const { return values_.size(); }

private:
    std::unordered_map<std::string, int32_t> numbers_;
    std::vector<Value> values_;
};

}  // namespace renderer
