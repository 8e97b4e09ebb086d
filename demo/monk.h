#pragma once

#include "host/place.h"

#include <array>

// Walks his round through a place, with a lantern.
class Monk {
public:
    // The way is in `round`: <Round speed="0.8"><Point at="8, 0, 8"/>...</Round>
    Monk(renderer::IRenderer& renderer, host::Place& place, const host::Element& round);

    void walk(double seconds);

private:
    struct Spot {
        CVector3 at, ahead;  // where, and which way he looks
    };
    enum Bone { hips, chest, head, leftArm, rightArm, rightForearm, lantern, leftRobe, rightRobe, leftFoot, rightFoot };
    struct Leg {
        Bone foot, robe;
        float side;   // of him: -1 is the left
        float begin;  // of its steps, as a part of a stride
    };

    CVector3 findCorner(float way) const;
    Spot findSpot(float way) const;
    CVector3 step(const Leg& leg, float way, const Spot& body);

    host::Figure& figure_;
    std::vector<CVector3> round_;
    std::vector<float> lengths_;  // of the way to each point, and back to the first
    float speed_;
    std::array<size_t, 11> bones_;
    renderer::ILightDynamicPoint* light_;  // belongs to the scene
};
