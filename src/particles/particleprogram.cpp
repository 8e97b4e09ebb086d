/*
 * Compiles the texts of an emitter's description into actions on float arrays. The constructor
 * first lays out both parameter tables, because parsing looks names up in them, then parses
 * emitter values, initial particle values and timed actions, and sorts the latter two by time. An
 * action's apply() either writes numbers to its destination or hands back curves that drive them
 * over time. evaluateEmitter() fills the emitter's own values, which the expressions of particles
 * can name as well.
 */
#include "particles/particleprogram.h"

#include "foundation/math.h"
#include "foundation/mathtables.h"

namespace renderer {
namespace {

using Tokens = std::vector<std::string_view>;
using ActionPointer = std::unique_ptr<ParticleAction>;

std::string quoted(std::string_view text) {
    return "\"" + std::string(text) + "\"";
}

// Particle parameters before `limit`, then those of the emitter.
class ParticleNames final : public IValueNames {
public:
    ParticleNames(const ParticleProgram& program, uint32_t limit) : program_(program), limit_(limit) {}

    // Particle parameters hide emitter parameters of the same name. The limit is counted in
    // floats: with a vector at 0 and a number at 3, the number's initial value is parsed with
    // limit 3, so it may name the vector, but naming itself throws.
    std::optional<Place> find(const std::string& name) const override {
        const ParameterTable& table = program_.particleParameters();
        const int32_t number = table.entries.find(name);
        if (number < 0) return EmitterNames(program_.emitterParameters()).find(name);
        const auto& [type, index] = table.entries[number];
        // Table indices begin at 0, while a particle's parameters begin at firstParameter(), so
        // the vector at 0 is found at 4 when the emitter is lit.
        if (index < limit_) return Place{type, true, index + program_.firstParameter()};
        throw ParticleError("particle parameter '" + name + "' is used before it is initialized");
    }
    bool hasParticle() const override { return true; }

private:
    const ParticleProgram& program_;
    const uint32_t limit_;
};

template <typename T>
struct SetAction final : ParticleAction {
    explicit SetAction(std::unique_ptr<const ValueGenerator<T>> generator) : value(std::move(generator)) {}
    Curves apply(const ValueContext& context, float* destination) const override {
        // bit_cast demands equal sizes, so a T with padding or other odd bytes would not compile
        // here.
        const auto numbers = std::bit_cast<std::array<float, sizeof(T) / sizeof(float)>>(value->evaluate(context));
        std::ranges::copy(numbers, destination);
        return {};
    }

    std::unique_ptr<const ValueGenerator<T>> value;
};

struct StopAction final : ParticleAction {
    explicit StopAction(uint32_t floats) : count(floats) {}
    // Writes no value; it hands back empty curves, one for each float of the parameter.
    Curves apply(const ValueContext&, float*) const override { return {count, {}}; }

    uint32_t count;
};

// Where there is no time to get to the other value, it is there at once.
ParticleCurve linearCurve(float from, float to, float lives, float& value) {
    const float slope = (to - from) / lives;
    // From 2 to 6 in 4 the slope is 1 and the curve starts at 2. In a time of 0 the slope is
    // infinite, or NaN if both values are equal, and `value` becomes the end value with an empty
    // curve in return.
    if (std::isfinite(slope)) return {ParticleCurve::polynomial, 0, slope, from};
    value = to;
    return {};
}

struct LinearAction final : ParticleAction {
    // curveCount has to match the number of curves that apply() returns, because
    // findDrivenValues() reads it without running the action.
    LinearAction() { curveCount = 1; }
    Curves apply(const ValueContext& context, float* destination) const override {
        const float start = from->evaluate(context), end = to->evaluate(context);
        return {1, {linearCurve(start, end, lives->evaluate(context), *destination)}};
    }

    FloatGenerator from, to, lives;
};

struct LinearVectorAction final : ParticleAction {
    LinearVectorAction() { curveCount = 3; }
    Curves apply(const ValueContext& context, float* destination) const override {
        const CVector3 start = from->evaluate(context), end = to->evaluate(context);
        const float time = lives->evaluate(context);
        Curves result{3, {}};
        // Each component is decided by itself: with a time of 0, those that cannot have a slope
        // are written at once.
        for (size_t i = 0; i < 3; ++i) result.curves[i] = linearCurve(start[i], end[i], time, destination[i]);
        return result;
    }

    Float3Generator from, to;
    FloatGenerator lives;
};

struct QuadraticAction final : ParticleAction {
    QuadraticAction() { curveCount = 1; }
    Curves apply(const ValueContext& context, float*) const override {
        const float square = a->evaluate(context), slope = b->evaluate(context);
        return {1, {{{ParticleCurve::polynomial, square, slope, c->evaluate(context)}}}};
    }

    FloatGenerator a, b, c;
};

struct NoiseAction final : ParticleAction {
    NoiseAction() { curveCount = 1; }
    Curves apply(const ValueContext& context, float*) const override {
        const float speed = frequency->evaluate(context), size = height->evaluate(context);
        // The seed loses its fraction, so 3.2 and 3.9 start at the same place in the noise. The
        // start becomes `c` of the curve, which noiseAt() adds to the scaled time.
        const auto start = noisePermutation(static_cast<uint32_t>(truncToInt(seed->evaluate(context))));
        return {1, {{{ParticleCurve::noise, speed, size, static_cast<float>(start)}}}};
    }

    FloatGenerator frequency, height, seed;
};

ActionPointer parseSet(std::string_view text, ParticleValueType type, const IValueNames& names,
                       std::string_view subject) {
    // Chosen by the number of components and not by the type, so types that share a count share an
    // action. Whatever has neither one nor two is parsed as three.
    switch (componentCount(type)) {
        case 1: return std::make_unique<SetAction<float>>(parseFloatValue(text, names, subject));
        case 2: return std::make_unique<SetAction<CVector2>>(parseFloat2Value(text, names, subject));
        default: return std::make_unique<SetAction<CVector3>>(parseFloat3Value(text, names, subject));
    }
}

// Three numbers, for the kinds of actions that have them.
template <typename Action>
ActionPointer parseThree(FloatGenerator Action::*first, FloatGenerator Action::*second, FloatGenerator Action::*third,
                         const Tokens& tokens, const IValueNames& names, std::string_view subject) {
    // Reads tokens 1 to 3 unchecked; parseAction() has made sure that there are four.
    auto action = std::make_unique<Action>();
    (*action).*first = parseFloatValue(tokens[1], names, subject);
    (*action).*second = parseFloatValue(tokens[2], names, subject);
    (*action).*third = parseFloatValue(tokens[3], names, subject);
    return action;
}

// Null for words that make no action.
ActionPointer parseAction(const Tokens& tokens, ParticleValueType type, const IValueNames& names,
                          std::string_view subject) {
    if (tokens.empty()) return nullptr;
    const std::string_view keyword = tokens[0];
    const uint32_t components = componentCount(type);
    // The number of words is part of the match: "set" without a value, or with two, falls through
    // and ends as null, which addActions() reports as an error.
    if (keyword == "set" && tokens.size() == 2) return parseSet(tokens[1], type, names, subject);
    if (keyword == "stop" && tokens.size() == 1) return std::make_unique<StopAction>(components);
    // The kinds below all take a keyword and three expressions.
    if (tokens.size() != 4) return nullptr;

    if (keyword == "noise") {
        return parseThree(&NoiseAction::frequency, &NoiseAction::height, &NoiseAction::seed, tokens, names, subject);
    }
    if (keyword == "quad" && components == 1) {
        return parseThree(&QuadraticAction::a, &QuadraticAction::b, &QuadraticAction::c, tokens, names, subject);
    }
    if (keyword == "linear" && components == 1) {
        return parseThree(&LinearAction::from, &LinearAction::to, &LinearAction::lives, tokens, names, subject);
    }
    if (keyword == "linear" && components == 3) {
        // Not a case for parseThree(), as the two ends are vectors and only the time is a single
        // number.
        auto action = std::make_unique<LinearVectorAction>();
        action->from = parseFloat3Value(tokens[1], names, subject);
        action->to = parseFloat3Value(tokens[2], names, subject);
        action->lives = parseFloatValue(tokens[3], names, subject);
        return action;
    }
    return nullptr;
}

}  // namespace

void ParameterTable::add(const std::string& name, ParticleValueType type) {
    // Types that come after vector3 are entered as vector3, so expressions see them as plain
    // vectors. The index is the float count so far: after a number and a vector, the next
    // parameter is at 4.
    entries.insert(name, {std::min(type, ParticleValueType::vector3), floatCount});
    floatCount += componentCount(type);
}

float ParticleCurve::noiseAt(float lives) const {
    constexpr float period = 256;
    const float at = lives * a + c;
    // Brings the place into one period, also from below 0: 300 becomes 44, and -10 becomes -10 +
    // 256 = 246.
    const float wrapped = at - period * std::floor(at / period);
    // An infinite or NaN place stays so after wrapping and gives 0, not a broken value.
    return std::isfinite(wrapped) ? b * gradientNoise(wrapped) : 0;
}

ParticleProgram::ParticleProgram(const CPSBEmmiterImpl& description, bool isLit) : firstParameter_(isLit ? 4 : 1) {
    // Both tables must be complete before the first text is parsed, since names are resolved to
    // indices during parsing.
    for (const auto& parameter : description.parameters.entries) emitterTable_.add(parameter.name, parameter.type);
    for (const auto& parameter : description.particleParameters) particleTable_.add(parameter->name, parameter->type);

    uint32_t target = 0;
    for (const auto& [name, type, text] : description.parameters.entries) {
        emitterValues_.push_back(parseSet(text, type, EmitterNames(emitterTable_), name));
        emitterValues_.back()->target = target;
        // Grows in the same order and by the same counts as emitterTable_, so the target equals
        // the index under which the name is found.
        target += componentCount(type);
    }
    addInitialValues(description);
    addActions(description);
    // Has to be stable: among actions of equal time, initial values stay ahead of the timed ones
    // and in the order of their parameters, and a later initial value may read an earlier one.
    std::ranges::stable_sort(actions_, {}, [](const ActionPointer& action) { return action->time; });
    findDrivenValues();
}

void ParticleProgram::addInitialValues(const CPSBEmmiterImpl& description) {
    uint32_t index = 0;
    for (const auto& parameter : description.particleParameters) {
        if (parameter->initialValue) try {
                // The index of the parameter is also the limit for names, so only parameters
                // before it can be read.
                const ParticleNames names(*this, index);
                actions_.push_back(parseSet(*parameter->initialValue, parameter->type, names, parameter->name));
                actions_.back()->target = firstParameter_ + index;
            } catch (const ParticleError& error) {
                // Thrown anew with the parameter and its text, which the inner error need not
                // name.
                throw ParticleError("invalid particle parameter " + quoted(parameter->name) + " initial value " +
                                    quoted(*parameter->initialValue) + " (" + error.what() + ")");
            }
        // Parameters without an initial value still take up their floats.
        index += componentCount(parameter->type);
    }
}

void ParticleProgram::addActions(const CPSBEmmiterImpl& description) {
    // With the whole float count as limit, an action may name any particle parameter, its own and
    // later ones included.
    const ParticleNames names(*this, particleTable_.floatCount);
    uint32_t index = 0;
    for (const auto& parameter : description.particleParameters) {
        for (const auto& [time, text] : parameter->actions) {
            if (text.empty()) continue;
            ActionPointer action =
                parseAction(splitValueText(text, parameter->name), parameter->type, names, parameter->name);
            if (!action) throw ParticleError("invalid action " + quoted(text) + " at " + std::to_string(time));
            action->time = time;
            action->target = firstParameter_ + index;
            actions_.push_back(std::move(action));
        }
        index += componentCount(parameter->type);
    }
}

void ParticleProgram::findDrivenValues() {
    // Lists single floats, not parameters. A vector curve at 4 and a number's curve at 5 give 4,
    // 5, 6, 5, and after sorting and removing repeats 4, 5, 6. The sort is needed, as unique()
    // only drops neighbours that are equal.
    for (const ActionPointer& action : actions_)
        for (uint32_t i = 0; i < action->curveCount; ++i) drivenValues_.push_back(action->target + i);
    std::ranges::sort(drivenValues_);
    const auto repeated = std::ranges::unique(drivenValues_);
    drivenValues_.erase(repeated.begin(), repeated.end());
}

void ParticleProgram::evaluateEmitter(std::vector<float>& values) const {
    values.resize(emitterTable_.floatCount);
    // Goes in table order and writes into the array that it also passes as context, so the array
    // must have its full size before the first value. There is no particle yet, hence the null
    // pointer.
    for (const auto& value : emitterValues_) value->apply({values.data(), nullptr}, values.data() + value->target);
}

std::optional<IValueNames::Place> EmitterNames::find(const std::string& name) const {
    const int32_t number = table_.entries.find(name);
    // An unknown name is no error here; what to make of it is left to the caller.
    if (number < 0) return std::nullopt;
    return Place{table_.entries[number].type, false, table_.entries[number].index};
}

}  // namespace renderer
