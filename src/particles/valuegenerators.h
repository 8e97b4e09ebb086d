#pragma once

#include "foundation/random.h"
#include "norvane/particles.h"

#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// The texts in which artists write values. A text is parsed once; what it says is then computed for each particle.

namespace renderer {

// What is wrong with a system, in the words that its artist reads.
struct ParticleError : std::runtime_error {
    using runtime_error::runtime_error;
};

// All particles draw from one generator.
RandomGenerator& particleRandom();

struct ValueContext {
    const float* emitterValues = nullptr;
    const float* particleValues = nullptr;  // null while there is no particle yet
};

template <typename T>
struct ValueGenerator {
    virtual ~ValueGenerator() = default;
    virtual T evaluate(const ValueContext& context) const = 0;
};
using FloatGenerator = std::unique_ptr<const ValueGenerator<float>>;
using Float2Generator = std::unique_ptr<const ValueGenerator<CVector2>>;
using Float3Generator = std::unique_ptr<const ValueGenerator<CVector3>>;

// The names that a text may use.
struct IValueNames {
    struct Place {
        ParticleValueType type;
        bool ofParticle;  // else of the emitter
        uint32_t index;   // of its first float
    };

    virtual std::optional<Place> find(const std::string& name) const = 0;
    virtual bool hasParticle() const = 0;  // whether "lifetime" means something

protected:
    ~IValueNames() = default;
};

// The subject is for messages. A text that is no value throws ParticleError.

// The words of a text; several in parentheses are one.
std::vector<std::string_view> splitValueText(std::string_view text, std::string_view subject);
FloatGenerator parseFloatValue(std::string_view text, const IValueNames& names, std::string_view subject);
Float2Generator parseFloat2Value(std::string_view text, const IValueNames& names, std::string_view subject);
Float3Generator parseFloat3Value(std::string_view text, const IValueNames& names, std::string_view subject);

}  // namespace renderer
