/*
 * Parses the texts that describe particle values into trees of generators, and works these out
 * when a value is needed. The parse functions each run a Parser, which splits a text into tokens
 * and takes those that are operands as texts of their own, down to numbers and names. Names become
 * indexes into the particle's or the emitter's values at this point, so evaluation does no
 * lookups. Random numbers come from one generator per thread, so the order of evaluation affects
 * the results.
 */
#include "particles/valuegenerators.h"

#include "core/valuescale.h"
#include "foundation/expressiontokenizer.h"
#include "foundation/math.h"
#include "foundation/values.h"
#include "geomath/sampling.h"

#include <array>
#include <bit>
#include <numbers>

namespace renderer {
namespace {

using Tokens = std::vector<std::string_view>;

template <typename T>
using Generator = std::unique_ptr<const ValueGenerator<T>>;

// As many floats as the type has, to be turned into it by bit_cast; T must consist of nothing but
// floats.
template <typename T>
using Components = std::array<float, sizeof(T) / sizeof(float)>;

template <typename T>
constexpr const char* kindName = "floating point";
template <>
constexpr const char* kindName<CVector2> = "2D-vector";
template <>
constexpr const char* kindName<CVector3> = "3D-vector";

template <typename T>
struct Constant final : ValueGenerator<T> {
    explicit Constant(const T& constant) : value(constant) {}
    T evaluate(const ValueContext&) const override { return value; }

    T value;
};

template <typename T>
struct Reference final : ValueGenerator<T> {
    Reference(bool fromParticle, uint32_t first) : ofParticle(fromParticle), index(first) {}
    T evaluate(const ValueContext& context) const override {
        // The values are a flat row of floats, so a vector is put together from the ones that
        // start at index.
        Components<T> numbers;
        const float* const values = ofParticle ? context.particleValues : context.emitterValues;
        std::copy_n(values + index, numbers.size(), numbers.begin());
        return std::bit_cast<T>(numbers);
    }

    bool ofParticle;
    uint32_t index;
};

struct Random final : ValueGenerator<float> {
    Random(FloatGenerator from, FloatGenerator to) : a(std::move(from)), b(std::move(to)) {}
    float evaluate(const ValueContext& context) const override {
        const float x = a->evaluate(context), y = b->evaluate(context);
        // The parser can compare only constant bounds. Others are put in order here: 5 and 2 give
        // a number between 2 and 5.
        return randomFloatRange(particleRandom(), std::min(x, y), std::max(x, y));
    }

    FloatGenerator a, b;
};

template <typename T>
struct Switch final : ValueGenerator<T> {
    T evaluate(const ValueContext& context) const override {
        const float left = x->evaluate(context), right = y->evaluate(context);
        // Only the chosen branch is worked out, so a random value in the other one draws nothing.
        // Equal numbers take otherwise.
        return (right > left ? greater : otherwise)->evaluate(context);
    }

    FloatGenerator x, y;
    Generator<T> otherwise, greater;
};

// The middle of a cell, of which half the size is given.
struct TextureCell final : ValueGenerator<CVector2> {
    TextureCell(Float2Generator which, Float2Generator half) : cell(std::move(which)), halfSize(std::move(half)) {}
    CVector2 evaluate(const ValueContext& context) const override {
        // Cell 2 with a half size of 0.125 gives (2 * 2 + 1) * 0.125 = 0.625, the middle of the
        // third of four cells.
        return eachComponent([](float at, float half) { return (2 * at + 1) * half; }, cell->evaluate(context),
                             halfSize->evaluate(context));
    }

    Float2Generator cell, halfSize;
};

struct HalfCellSize final : ValueGenerator<CVector2> {
    explicit HalfCellSize(Float2Generator cells) : counts(std::move(cells)) {}
    CVector2 evaluate(const ValueContext& context) const override {
        // Four cells across the texture give 0.125, which is what TextureCell takes as its half
        // size.
        return eachComponent([](float count) { return 0.5f / count; }, counts->evaluate(context));
    }

    Float2Generator counts;
};

struct DirectionInCone final : ValueGenerator<CVector3> {
    CVector3 evaluate(const ValueContext& context) const override {
        const CVector3 middle = axis->evaluate(context);
        const float halfAngle = angle->evaluate(context), size = length->evaluate(context);
        // Drawn in statements of their own, since the order in which arguments are evaluated is
        // not fixed and would change which number is u.
        const float u = randomUnitFloat(particleRandom());
        const float v = randomUnitFloat(particleRandom());
        return size * randomDirectionInCone(middle, u, v, halfAngle);
    }

    Float3Generator axis;
    FloatGenerator angle, length;
};

// "pi", "-pi/4" and the like.
bool parseScaledPi(std::string_view text, float& number) {
    const bool negative = text.starts_with('-');
    float factor = 0;
    // The bool counts as the length of the sign. Of "-pi/4", "/4" is left for the scale, which
    // makes the number -pi * 0.25, about -0.785.
    if (!text.substr(negative).starts_with("pi") || !parseValueScale(text.substr(negative + 2), factor)) return false;
    number = factor * (negative ? -std::numbers::pi_v<float> : std::numbers::pi_v<float>);
    return true;
}

// Null stands for a text that is no value, until the one who knows its type complains.
class Parser {
public:
    Parser(const IValueNames& names, std::string_view subject) : names_(names), subject_(subject) {}

    template <typename T>
    Generator<T> parse(std::string_view text) {
        constexpr int deepest = 64, mostParts = 1000;  // each birth may work them all out
        ++depth_;
        // The depth limits nesting, the parts limit the whole text with its operands. Beyond
        // either the text is not even split, and the null leads to the same error as an invalid
        // value.
        Generator<T> value =
            depth_ > deepest || ++parts_ > mostParts ? nullptr : build<T>(splitValueText(text, subject_));
        --depth_;
        if (value) return value;
        // The type is that of the operand which failed, while the subject is the same for the
        // whole text.
        throw ParticleError("invalid " + std::string(kindName<T>) + " value in \"" + subject_ + "\"");
    }

private:
    template <typename T>
    Generator<T> build(const Tokens& tokens) {
        if (tokens.empty()) return nullptr;
        // Constants go first: three numbers are a 3D-vector before their first token is compared
        // with a keyword.
        if (auto constant = buildConstant<T>(tokens)) return constant;
        if (tokens[0] == "switch" && tokens.size() == 5) {
            auto value = std::make_unique<Switch<T>>();
            // An operand is a single token that parse() splits again, so one that is a vector has
            // to arrive as one token. A failing operand throws, so no member stays null.
            value->x = parse<float>(tokens[1]);
            value->y = parse<float>(tokens[2]);
            value->otherwise = parse<T>(tokens[3]);
            value->greater = parse<T>(tokens[4]);
            return value;
        }
        // The null pointer is never read; its type picks the overload for T.
        return buildSpecial(tokens, static_cast<T*>(nullptr));
    }

    template <typename T>
    static Generator<T> buildConstant(const Tokens& tokens) {
        Components<T> numbers;
        // The number of tokens must match exactly: a single number does not stand for a vector.
        if (tokens.size() != numbers.size()) return nullptr;
        for (size_t i = 0; i < numbers.size(); ++i) {
            // Pi is understood only where one number is wanted; the components of a vector must be
            // plain numbers.
            const bool scaled = std::same_as<T, float> && parseScaledPi(tokens[i], numbers[i]);
            if (!scaled && !parseStrict(tokens[i], numbers[i])) return nullptr;
        }
        return std::make_unique<Constant<T>>(std::bit_cast<T>(numbers));
    }

    template <typename T>
    Generator<T> buildReference(std::string_view name, ParticleValueType type) const {
        const std::optional<IValueNames::Place> place = names_.find(std::string(name));
        // A name of another type counts as invalid, as nothing is converted.
        if (!place || place->type != type) return nullptr;
        return std::make_unique<Reference<T>>(place->ofParticle, place->index);
    }

    FloatGenerator buildSpecial(const Tokens& tokens, float*) {
        if (tokens[0] == "rand" && tokens.size() == 3) {
            FloatGenerator from = parse<float>(tokens[1]), to = parse<float>(tokens[2]);
            // Null for bounds that are not constants, which can't be compared before they are
            // worked out.
            const auto* low = dynamic_cast<const Constant<float>*>(from.get());
            const auto* high = dynamic_cast<const Constant<float>*>(to.get());
            // Equal bounds are refused as well as reversed ones, and in this form also those that
            // are not a number.
            if (low && high && !(low->value < high->value)) return nullptr;
            return std::make_unique<Random>(std::move(from), std::move(to));
        }
        if (tokens.size() != 1) return nullptr;
        if (tokens[0] != "lifetime") return buildReference<float>(tokens[0], ParticleValueType::number);
        // Where values are worked out without a particle, there is no lifetime to read. Otherwise
        // it is the first of the particle's values.
        if (!names_.hasParticle()) return nullptr;
        return std::make_unique<Reference<float>>(true, 0);
    }

    Float2Generator buildSpecial(const Tokens& tokens, CVector2*) {
        if (tokens[0] == "tex" && tokens.size() == 3) {
            Float2Generator cell = parse<CVector2>(tokens[1]);
            return std::make_unique<TextureCell>(std::move(cell), parse<CVector2>(tokens[2]));
        }
        if (tokens[0] == "tsize" && tokens.size() == 2) {
            return std::make_unique<HalfCellSize>(parse<CVector2>(tokens[1]));
        }
        // Names are not looked up here: a 2D-vector comes from two numbers, a switch, tex or
        // tsize.
        return nullptr;
    }

    Float3Generator buildSpecial(const Tokens& tokens, CVector3*) {
        if (tokens[0] == "rcone" && tokens.size() == 4) {
            auto value = std::make_unique<DirectionInCone>();
            value->axis = parse<CVector3>(tokens[1]);
            value->angle = parse<float>(tokens[2]);
            value->length = parse<float>(tokens[3]);
            return value;
        }
        // A single token can only be a name, since a constant would have needed three.
        return tokens.size() == 1 ? buildReference<CVector3>(tokens[0], ParticleValueType::vector3) : nullptr;
    }

    const IValueNames& names_;
    const std::string subject_;
    int depth_ = 0, parts_ = 0;
};

}  // namespace

RandomGenerator& particleRandom() {
    static thread_local RandomGenerator generator;  // renderers may run on threads of their own
    return generator;
}

// The result consists of views, so the text has to stay alive as long as the tokens are used.
std::vector<std::string_view> splitValueText(std::string_view text, std::string_view subject) {
    Tokens tokens;
    try {
        for (CExpressionTokenizer t(text); !t.atEnd(); t.advance()) tokens.push_back(t.token());
    } catch (const std::runtime_error& error) {
        // The tokenizer doesn't know whose text it reads, so the subject is added to its message.
        throw ParticleError(std::string(error.what()) + " in \"" + std::string(subject) + "\"");
    }
    return tokens;
}

// The parser lives for one call, so its limits count anew for each text. The finished tree holds
// indexes and numbers but no reference to the names, which may go afterwards.
FloatGenerator parseFloatValue(std::string_view text, const IValueNames& names, std::string_view subject) {
    return Parser(names, subject).parse<float>(text);
}

Float2Generator parseFloat2Value(std::string_view text, const IValueNames& names, std::string_view subject) {
    return Parser(names, subject).parse<CVector2>(text);
}

Float3Generator parseFloat3Value(std::string_view text, const IValueNames& names, std::string_view subject) {
    return Parser(names, subject).parse<CVector3>(text);
}

}  // namespace renderer
