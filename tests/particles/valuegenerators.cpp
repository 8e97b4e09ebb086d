/*
 * Checks the small language in which descriptions give their numbers and vectors.
 * `parseFloatValue` and its two siblings for vectors turn a text into a generator, asking an
 * `IValueNames` where the value of a name lies, and `evaluate` then works out a value from the
 * emitter's and the particle's floats. Faulty texts are refused while they are parsed, before
 * there is anything to evaluate. Names become indices, so the two arrays of values must be laid
 * out as `Names` says.
 */
#include "particles/valuegenerators.h"

#include "foundation/math.h"

#include <gtest/gtest.h>

#include <numbers>

using namespace renderer;

namespace {

// Emitter: "strength", a number, then "wind", a vector. Particles: their life, then "size".
struct Names final : IValueNames {
    explicit Names(bool withParticle) : particle(withParticle) {}
    // A place gives the type, whether the value is the particle's, and the index of its first
    // float: wind takes floats 1 to 3 of `emitterValues`. `lifetime` is not found here, as the
    // parser knows that word itself and reads the particle's first float, 800.
    std::optional<Place> find(const std::string& name) const override {
        if (name == "strength") return Place{ParticleValueType::number, false, 0};
        if (name == "wind") return Place{ParticleValueType::vector3, false, 1};
        if (name == "size" && particle) return Place{ParticleValueType::number, true, 1};
        return std::nullopt;
    }
    bool hasParticle() const override { return particle; }

    bool particle;
};

constexpr float emitterValues[] = {7, 1, 2, 3};
constexpr float particleValues[] = {800, 0.25f};

// Gives 1, then rand 0 (1), then rand 0 (rand 0 (1)). The bare number is the first level, so 64
// levels have 63 pairs of parentheses.
std::string nested(int levels) {
    std::string text = "1";
    for (int i = 1; i < levels; ++i) text = "rand 0 (" + text + ")";
    return text;
}

template <typename Parse>
std::string messageOf(Parse parse) {
    try {
        parse();
    } catch (const ParticleError& error) {
        return error.what();
    }
    return {};
}

}  // namespace

TEST(ParticleValues, NumbersAreWhatTheirTextsSay) {
    constexpr float pi = std::numbers::pi_v<float>;
    // `switch` compares its first two values and gives the third if the first is at least the
    // second, otherwise the fourth: 800 against 900 gives 2, against 800 gives 1. In the last text
    // the inner one gives 6, since 0 is below 1, and 6 against 6 then gives pi.
    const struct {
        const char* text;
        float value;
    } cases[] = {
        {"12.5", 12.5f},
        {"-3e2", -300},
        {"pi", pi},
        {"pi*2", 2 * pi},
        {"-pi/2", -pi / 2},
        {"strength", 7},
        {"size", 0.25f},
        {"lifetime", 800},
        {"switch   lifetime 900 1 2", 2},
        {"switch lifetime 800 1 2", 1},
        {"switch (switch 0 1 5 6) 6 (pi) size", pi},
    };
    for (const auto& [text, value] : cases) {
        const FloatGenerator generator = parseFloatValue(text, Names(true), "x");
        EXPECT_FLOAT_EQ(generator->evaluate({emitterValues, particleValues}), value) << text;
    }
}

TEST(ParticleValues, RandomNumbersStayBetweenTheirEnds) {
    // In the last text the ends are 7 and -1. They may stand the wrong way round because the value
    // of a name isn't known while parsing; two plain numbers in that order are refused.
    const struct {
        const char* text;
        float least, most;
    } cases[] = {{"rand 1 2", 1, 2}, {"rand (rand 0 1) 2", 0, 2}, {"rand strength -1", -1, 7}};
    for (const auto& [text, least, most] : cases) {
        const FloatGenerator generator = parseFloatValue(text, Names(true), "x");
        // Each starts at the opposite end, so that the values have to pull them apart. A generator
        // that gave almost the same number each time would fail the last check, which asks for 80
        // percent of the range.
        float low = most, high = least;
        for (int i = 0; i < 1000; ++i) {
            const float value = generator->evaluate({emitterValues, particleValues});
            low = std::min(low, value);
            high = std::max(high, value);
        }
        EXPECT_GE(low, least) << text;
        EXPECT_LE(high, most) << text;
        EXPECT_GT(high - low, 0.8f * (most - least)) << text;
    }
}

TEST(ParticleValues, VectorsAreWhatTheirTextsSay) {
    const ValueContext context{emitterValues, particleValues};
    const Names names(true);
    EXPECT_EQ(parseFloat2Value("3 4", names, "x")->evaluate(context), (CVector2{3, 4}));
    // The centre of cell 3 out of 8 is (3 + 0.5) / 8 = 0.4375, and that of the only row is 0.5 /
    // 1.
    EXPECT_EQ(parseFloat2Value("tex (3 0) (tsize (8 1))", names, "x")->evaluate(context), (CVector2{0.4375f, 0.5f}));
    EXPECT_EQ(parseFloat2Value("switch 0 1 (3 4) (5 6)", names, "x")->evaluate(context), (CVector2{5, 6}));
    EXPECT_EQ(parseFloat3Value("0 1 -2", names, "x")->evaluate(context), (CVector3{0, 1, -2}));
    EXPECT_EQ(parseFloat3Value("wind", names, "x")->evaluate(context), (CVector3{1, 2, 3}));

    const Float3Generator cone = parseFloat3Value("rcone (0 1 0) 0.3 2", names, "x");
    float widest = 0;
    for (int i = 0; i < 1000; ++i) {
        const CVector3 direction = cone->evaluate(context);
        EXPECT_NEAR(length(direction), 2, 1e-4f);
        // y / 2 is the cosine of the angle to the axis. Rounding may bring it just above 1, where
        // `acos` gives no number.
        widest = std::max(widest, std::acos(std::min(direction.y / 2, 1.0f)));
    }
    // The widest of the thousand comes close to 0.3, so the cone is filled up to its edge.
    EXPECT_NEAR(widest, 0.3f, 0.01f);
}

// Each birth works them out.
TEST(ParticleValues, HaveNoThousandParts) {
    std::string text = "strength";
    // Each round doubles the text, so ten make 1024 copies of strength. They nest just 11 levels
    // deep, so it is the number of parts that is refused and not the depth.
    for (int i = 0; i < 10; ++i) text = "switch 0 1 (" + text + ") (" + text + ")";
    EXPECT_THROW(parseFloatValue(text, Names(true), "x"), ParticleError);
}

TEST(ParticleValues, WhatIsNoValueIsNamed) {
    // A text fits at most one of the three types. A tab doesn't separate parts as a space does. In
    // the last row the unknown word is refused although 0 is below 1 and the 2 would be chosen.
    const struct {
        const char* text;
        bool isNumber, isVector2, isVector3;
    } cases[] = {
        {"", false, false, false},
        {"1", true, false, false},
        {"1 2", false, true, false},
        {"1 2 3", false, false, true},
        {"1\t2", false, false, false},
        {"pi/0", false, false, false},
        {"rand 1 1", false, false, false},
        {"rand 2 1", false, false, false},
        {"rand 1 2 3", false, false, false},
        {"strength", true, false, false},
        {"wind", false, false, true},
        {"lifetime", false, false, false},  // no particle lives yet
        {"size", false, false, false},
        {"rcone (0 1) 1 1", false, false, false},
        {"switch 0 1 nothing 2", false, false, false},
    };
    // Without a particle, `lifetime` and size are unknown words.
    const Names names(false);
    for (const auto& [text, isNumber, isVector2, isVector3] : cases) {
        EXPECT_EQ(messageOf([&] { parseFloatValue(text, names, "Speed"); }),
                  isNumber ? "" : "invalid floating point value in \"Speed\"")
            << text;
        EXPECT_EQ(messageOf([&] { parseFloat2Value(text, names, "Speed"); }),
                  isVector2 ? "" : "invalid 2D-vector value in \"Speed\"")
            << text;
        EXPECT_EQ(messageOf([&] { parseFloat3Value(text, names, "Speed"); }),
                  isVector3 ? "" : "invalid 3D-vector value in \"Speed\"")
            << text;
    }
    // A missing parenthesis has a message of its own instead of the one for a bad value.
    EXPECT_EQ(messageOf([&] { parseFloatValue("rand (0 1", names, "Speed"); }), "no matching ')' found in \"Speed\"");
}

TEST(ParticleValues, ParenthesesMayNotNestWithoutEnd) {
    const Names names(false);
    EXPECT_NO_THROW(parseFloatValue(nested(64), names, "Speed"));
    EXPECT_EQ(messageOf([&] { parseFloatValue(nested(65), names, "Speed"); }),
              "invalid floating point value in \"Speed\"");
}
