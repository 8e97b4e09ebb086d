#include "monk.h"

#include "foundation/math.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

namespace {

constexpr float pi = std::numbers::pi_v<float>;

constexpr float stride = 1.1f;        // from one print of a foot to its next one, in metres
constexpr float standing = 0.62f;     // the part of it while the foot is on the ground
constexpr float footDistance = 0.1f;  // from the middle

constexpr std::array boneNames = {"hips",    "chest",     "head",       "left arm",  "right arm", "right forearm",
                                  "lantern", "left robe", "right robe", "left foot", "right foot"};

float wave(float turns) {
    return std::sin(2 * pi * turns);
}

CVector3 toTheRight(const CVector3& ahead) {
    return {ahead.z, 0, -ahead.x};
}

}  // namespace

Monk::Monk(renderer::IRenderer& renderer, host::Place& place, const host::Element& round)
    : figure_(place.figure("monk")),
      speed_(round.get<float>("speed")),
      light_(renderer.createLightDynamicPoint({}, {1.0f, 0.62f, 0.28f}, 6, 0)) {
    place.scene().addLight(light_);
    std::ranges::transform(boneNames, bones_.begin(), [&](const char* name) { return figure_.findBone(name); });
    float length = 0;
    for (const host::Element& point : round.children("Point")) {
        round_.push_back(point.get<CVector3>("at"));
        if (round_.size() > 1) length += ::length(round_.back() - round_[round_.size() - 2]);
        lengths_.push_back(length);
    }
    if (round_.size() < 3) throw std::runtime_error("a round has three points or more");
    lengths_.push_back(length + ::length(round_.front() - round_.back()));
}

// On the straight lines from point to point.
CVector3 Monk::findCorner(float way) const {
    way -= std::floor(way / lengths_.back()) * lengths_.back();
    const size_t next = static_cast<size_t>(std::ranges::upper_bound(lengths_, way) - lengths_.begin());
    const size_t last = std::clamp<size_t>(next, 1, round_.size()) - 1;
    const CVector3 &from = round_[last], &to = round_[(last + 1) % round_.size()];
    return from + (to - from) * ((way - lengths_[last]) / (lengths_[last + 1] - lengths_[last]));
}

// He cuts the corners: he is at the mean of what lies a little before and behind him.
Monk::Spot Monk::findSpot(float way) const {
    constexpr float reach = 0.9f;
    constexpr int count = 6;
    CVector3 before, behind;
    for (int i = 1; i <= count; ++i) {
        const float distance = reach * static_cast<float>(i) / count;
        before += findCorner(way + distance);
        behind += findCorner(way - distance);
    }
    return {(before + behind) / (2 * count), normalizeVector3(before - behind)};
}

// A foot stands still on the ground, and then moves on to its next print. Returns how far it is ahead of the body.
CVector3 Monk::step(const Leg& leg, float way, const Spot& body) {
    const float phase = way / stride + leg.begin, number = std::floor(phase), part = phase - number;
    const auto print = [&](float step) {
        const Spot spot = findSpot((step + standing / 2 - leg.begin) * stride);  // passed in the middle of standing
        return Spot{spot.at + toTheRight(spot.ahead) * (leg.side * footDistance), spot.ahead};
    };
    const Spot from = print(number), to = print(number + 1);
    const float swing = std::max(0.0f, (part - standing) / (1 - standing)), smooth = swing * swing * (3 - 2 * swing);
    const CVector3 at = from.at + (to.at - from.at) * smooth - body.at;
    const CVector3 ahead = normalizeVector3(from.ahead + (to.ahead - from.ahead) * smooth);
    const CVector3 right = toTheRight(body.ahead);
    const CVector3 place = {dot(at, right), at.y + 0.04f * std::sin(pi * swing), dot(at, body.ahead)};

    // The heel leaves the ground first, and comes down first.
    const float lift = std::max(0.0f, (part - 0.45f) / (standing - 0.45f));
    const float tilt = part < standing ? 0.45f * lift * lift : 0.45f * std::cos(pi * swing) - 0.1f * smooth;
    const float heelDown = part < 0.08f ? -0.1f * (1 - part / 0.08f) : 0;
    const CVector3 rest = {leg.side * footDistance, 0, 0};
    figure_.turn(bones_[leg.foot], {tilt + heelDown, std::asin(dot(ahead, right)), 0},
                 place - rest + CVector3{0, 0.12f * std::max(tilt, 0.0f), 0});
    return place;
}

void Monk::walk(double seconds) {
    const float way = speed_ * static_cast<float>(std::fmod(seconds, double{lengths_.back() / speed_}));
    const Spot spot = findSpot(way);
    const float phase = way / stride - standing / 2;  // 0 when he is above his left foot
    const float rise = 0.012f * std::cos(4 * pi * phase), sway = 0.018f * std::cos(2 * pi * phase);

    figure_.turn(bones_[hips], {0.02f, 0.07f * wave(phase), 0.02f * std::cos(2 * pi * phase)}, {-sway, rise, 0});
    figure_.turn(bones_[chest], {0.06f, -0.1f * wave(phase), -0.03f * std::cos(2 * pi * phase)});
    figure_.turn(bones_[head],
                 {0.1f + 0.015f * std::cos(4 * pi * phase), 0.04f * wave(phase) + 0.1f * wave(way / 17), 0});
    figure_.turn(bones_[leftArm], {0.04f * wave(phase), 0, 0});
    figure_.turn(bones_[rightArm], {-0.05f + 0.05f * wave(phase - 0.05f), 0, -0.04f});
    figure_.turn(bones_[rightForearm], {0.03f * wave(phase - 0.1f), 0, 0});
    // It hangs from his hand, and follows a little late.
    figure_.turn(bones_[lantern], {-0.06f + 0.1f * wave(phase - 0.3f), 0, 0.05f * wave(phase - 0.2f)});

    // The robe goes along with his legs, but not all the way.
    constexpr Leg legs[] = {{leftFoot, leftRobe, -1, 0}, {rightFoot, rightRobe, 1, 0.5f}};
    for (const Leg& leg : legs) {
        const CVector3 foot = step(leg, way, spot);
        const float height = figure_.beginOf(bones_[leg.robe]).y;
        figure_.turn(bones_[leg.robe], {-0.75f * std::atan2(foot.z, height), 0, 0});
    }

    const CVector3 right = toTheRight(spot.ahead);
    figure_.pose({{right, {0, 1, 0}, spot.ahead, spot.at}});
    light_->setPosition(figure_.endOf(bones_[lantern]));
}
