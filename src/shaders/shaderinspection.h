#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace renderer {

// The types of fog, by the codes that stand for them in keys.
inline constexpr const char* fogNames[] = {"none", "ranged linear", "ranged exponential", "height linear",
                                           "height exponential"};

// What a description of shaders needs of the effect library.
struct EffectNames {
    struct Effect {
        std::string name;
        uint64_t identifier;
    };

    // By the number that CDBCustom::getShortIdentifier has given.
    virtual std::optional<Effect> findEffectByShortIdentifier(uint32_t identifier) const = 0;

protected:
    ~EffectNames() = default;
};

// The key of a generated pass in words, a line for each thing it says. Nothing for a text that is no such key.
std::optional<std::string> describeEffectKey(std::string_view key, const EffectNames* effects);

}  // namespace renderer
