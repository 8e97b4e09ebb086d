#pragma once

#include "core/namedentries.h"
#include "particles/emitterdescription.h"
#include "particles/valuegenerators.h"

#include <array>

// What the texts of an emitter's parameters make of numbers: once for the emitter, and over the life of each particle.
//
// The values of a particle are floats:
//
//      0  its life in milliseconds
//      1  the colour of its light, three floats; only where shaders want it
//      .  its parameters

namespace renderer {

// The life of each particle, however long it is, has a million parts.
constexpr uint32_t lifeParts = 1'000'000;

struct ParameterTable {
    struct Entry {
        ParticleValueType type;
        uint32_t index;  // of its first float
    };

    void add(const std::string& name, ParticleValueType type);

    NamedEntries<Entry> entries;
    uint32_t floatCount = 0;
};

// Drives one float from the moment when its action came due.
struct ParticleCurve {
    enum Function : uint8_t { none, polynomial, noise };

    float valueAt(float lives) const { return function == polynomial ? c + lives * (b + lives * a) : noiseAt(lives); }

    Function function = none;
    float a = 0, b = 0, c = 0;  // a * t^2 + b * t + c, or frequency, height and start of noise

private:
    float noiseAt(float lives) const;
};

// Comes due at a time of a particle's life. It sets values, or starts and ends the curves of some floats.
struct ParticleAction {
    struct Curves {
        uint32_t count = 0;  // of floats, from the target on; a function of none leaves a float as it is from then on
        std::array<ParticleCurve, 3> curves;
    };

    virtual ~ParticleAction() = default;
    virtual Curves apply(const ValueContext& context, float* target) const = 0;

    uint32_t time = 0;        // in parts of a life
    uint32_t target = 0;      // the first float of its parameter
    uint32_t curveCount = 0;  // of floats that it may drive from then on
};

class ParticleProgram {
public:
    // Throws ParticleError with the text that cannot be understood.
    ParticleProgram(const CPSBEmmiterImpl& description, bool isLit);

    const ParameterTable& emitterParameters() const { return emitterTable_; }
    const ParameterTable& particleParameters() const { return particleTable_; }
    uint32_t firstParameter() const { return firstParameter_; }  // among the values of a particle
    uint32_t valueCount() const { return firstParameter_ + particleTable_.floatCount; }
    bool isLit() const { return firstParameter_ > 1; }
    std::span<const std::unique_ptr<ParticleAction>> actions() const { return actions_; }  // by time
    std::span<const uint32_t> drivenValues() const { return drivenValues_; }  // those that curves may drive, ascending

    // All anew. A value that names a later one gets what that was before.
    void evaluateEmitter(std::vector<float>& values) const;

private:
    void addInitialValues(const CPSBEmmiterImpl& description);
    void addActions(const CPSBEmmiterImpl& description);
    void findDrivenValues();

    ParameterTable emitterTable_, particleTable_;
    uint32_t firstParameter_;
    std::vector<std::unique_ptr<ParticleAction>> emitterValues_;  // each sets one
    std::vector<std::unique_ptr<ParticleAction>> actions_;
    std::vector<uint32_t> drivenValues_;
};

// Names for values of the emitter itself, such as its period: those of its parameters.
class EmitterNames final : public IValueNames {
public:
    explicit EmitterNames(const ParameterTable& table) : table_(table) {}
    std::optional<Place> find(const std::string& name) const override;
    bool hasParticle() const override { return false; }

private:
    const ParameterTable& table_;
};

}  // namespace renderer
