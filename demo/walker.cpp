/*
 * Keeps a walker's feet on the map's floor, two angles for the look and an eased eye height: begin
 * must set them, move advances them by the input, and eye and look derive their points from them.
 */
#include "walker.h"

#include "foundation/math.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float eyeHeight = 1.65f;  // in metres

}  // namespace

void Walker::begin(const CVector3& eye, const CVector3& look) {
    feet_ = map_.findFloor(eye - CVector3{0, eyeHeight, 0});
    height_ = feet_.y + eyeHeight;
    const CVector3 way = look - eye;
    turn_ = std::atan2(way.x, way.z);
    lift_ = std::atan2(way.y, std::hypot(way.x, way.z));
}

void Walker::move(const Input& input, float seconds) {
    constexpr float turnOfPixel = 0.0025f, highest = 1.4f;  // in radians
    turn_ += input.turn.x * turnOfPixel;
    lift_ = std::clamp(lift_ - input.turn.y * turnOfPixel, -highest, highest);

    const float speed = input.hurries ? 5.0f : 2.2f;  // in metres a second
    const CVector3 forwards = {std::sin(turn_), 0, std::cos(turn_)}, right = {forwards.z, 0, -forwards.x};
    const CVector3 way = forwards * input.way.y + right * input.way.x;
    // Normalized, so that a diagonal is no faster than a straight step; a zero way has no
    // direction to normalize.
    if (length(way) > 0) feet_ = map_.walk(feet_, normalizeVector3(way) * (speed * seconds));
    constexpr float softness = 0.08f;  // in seconds
    // Independent of the frame rate: while the feet rest, 0.08 seconds close 63 percent of the
    // gap, in one step or many.
    height_ += (feet_.y + eyeHeight - height_) * (1 - std::exp(-seconds / softness));
}

CVector3 Walker::eye() const {
    return {feet_.x, height_, feet_.z};
}

CVector3 Walker::look() const {
    return eye() + CVector3{std::sin(turn_) * std::cos(lift_), std::sin(lift_), std::cos(turn_) * std::cos(lift_)};
}
