#pragma once

#include "foundation/math.h"
#include "foundation/random.h"
#include "geomath/rotation.h"
#include "norvane/detailedobjects.h"

#include <numbers>

// How the four kinds of meadow differ. A transformer says how a plant stands, an animator whether it sways.

namespace renderer {

// Leans with the ground.
struct CDOTransformerBent {
    using Orientation = CQuat;
    static constexpr const WChar* name = u"bent";  // in descriptions, as hosts save them
    static constexpr uint8_t code = 1;             // in the keys of shaders
    static constexpr bool leans = true;

    static CQuat orient(const CVector3& normal, RandomGenerator& random) {
        const auto [u, v] = buildOrthonormalBasis(normal);
        const float half = randomUnitFloat(random) * std::numbers::pi_v<float>;
        return multiplyQuat(matrixToQuat({{v, normal, u}}), {0, std::sin(half), 0, std::cos(half)});
    }
    static CMatrix3 toMatrix(const CQuat& orientation) { return quatToMatrix3(orientation); }
};

// Stands upright, turned by one of 256 angles.
struct CDOTransformerVertical {
    using Orientation = uint8_t;
    static constexpr const WChar* name = u"vertical";
    static constexpr uint8_t code = 0;
    static constexpr bool leans = false;

    static uint8_t orient(const CVector3&, RandomGenerator& random) {
        return static_cast<uint8_t>(std::min(randomUnitFloat(random) * 255 + 0.5f, 255.0f));
    }
    static CMatrix3 toMatrix(uint8_t orientation) {
        const float angle = static_cast<float>(orientation) * (2 * std::numbers::pi_v<float> / 255);
        const float sine = std::sin(angle), cosine = std::cos(angle);
        return {{{cosine, 0, -sine}, {0, 1, 0}, {sine, 0, cosine}}};
    }
};

struct CDOStaticAnimator {
    using Interface = IGeometryDetailedObjectStatic;
    static constexpr bool sways = false;
    static constexpr uint8_t code = 0;
};

// The sine of an angle in full turns, right to six digits. Swaying meadows need tens of thousands of them in a frame,
// and this is several times as fast as std::sin.
inline float sineOfTurns(float turns) {
    constexpr float rounding = 3 << 22;  // what is added to it loses its fraction
    const float fromTop = turns - 0.25f;
    const float x = 0.25f - std::abs(fromTop - ((fromTop + rounding) - rounding));  // a quarter turn at most
    const float square = x * x;
    return x *
           (6.2831853f +
            square * (-41.341702f +
                      square * (81.605249f + square * (-76.705860f + square * (42.058694f - square * 15.094643f)))));
}

// All plants sway alike, each a little earlier or later than its neighbours.
struct CDOLoopAnimator {
    using Interface = IGeometryDetailedObjectAnim;
    static constexpr bool sways = true;
    static constexpr uint8_t code = 1;

    float amplitude = std::numbers::pi_v<float> / 180;
    float speed = 0.5f;                // times a second
    float runningPhase = drawPhase();  // where it is now, 0 to 1. Meadows begin at different moments
    float shownPhase = runningPhase;   // what is drawn
    uint32_t countdown = 0;            // microseconds until that is brought up to date

    static float drawPhase() {
        RandomGenerator random;
        return randomUnitFloat(random);
    }

    // Plants are written anew for each step, so there are no more than some 30 a second. True when there was one.
    bool advance(uint32_t microseconds) {
        constexpr uint32_t step = 33000;
        runningPhase = std::fmod(runningPhase + speed * static_cast<float>(microseconds) * 1e-6f, 1.0f);
        if (microseconds < countdown) {
            countdown -= microseconds;
            return false;
        }
        countdown = step;
        shownPhase = runningPhase;
        return true;
    }
    // The sine of half the angle by which a plant leans.
    float getAngle(float phase) const {
        constexpr float turn = 2 * std::numbers::pi_v<float>;
        return sineOfTurns(amplitude / (2 * turn) * sineOfTurns(phase + shownPhase));
    }
};

}  // namespace renderer
