/*
 * Reads a closed way of timed points and tells where the camera is and where it looks at a given
 * time. The constructor adds up the seconds, and find wraps the time by that sum and walks to the
 * stretch it falls in. Place and look then follow the same kind of curve through four neighbouring
 * points.
 */
#include "flight.h"

#include "foundation/math.h"

#include <cmath>
#include <stdexcept>

namespace {

// A curve through `b` and `c`, which are passed at its beginning and its end.
CVector3 curve(const CVector3& a, const CVector3& b, const CVector3& c, const CVector3& d, float part) {
    // A Catmull-Rom curve: part 0 leaves b, and part 1 gives b + (2c - 2b) / 2 = c.
    const CVector3 bend = a * 2 - b * 5 + c * 4 - d, swing = (b - c) * 3 + d - a;
    return b + ((c - a) + (bend + swing * part) * part) * (part / 2);
}

}  // namespace

Flight::Flight(const host::Element& description) {
    for (const host::Element& point : description.children("Point")) {
        points_.push_back({{point.get<CVector3>("at"), point.get<CVector3>("look")},
                           point.get<float>("seconds"),
                           point.get("view", false)});
        duration_ += points_.back().seconds;
    }
    if (duration_ <= 0) throw std::runtime_error("a flight leads nowhere");
}

Flight::Moment Flight::find(double seconds) const {
    // With stretches of 2 and 3 seconds, time 6 leaves 1, which is half of the first stretch. The
    // test of the index below keeps it in range if rounding leaves too much.
    auto rest = static_cast<float>(std::fmod(seconds, duration_));
    size_t point = 0;
    while (rest >= points_[point].seconds && point + 1 < points_.size()) rest -= points_[point++].seconds;
    const auto near = [&](size_t offset) -> const Moment& {
        // Offset 1 is the point itself and 0 the one before it. The size is added first because
        // size_t can't go below zero: point 0 of 5 gives 4.
        return points_[(point + points_.size() + offset - 1) % points_.size()].moment;
    };
    const float part = rest / points_[point].seconds;
    return {curve(near(0).at, near(1).at, near(2).at, near(3).at, part),
            curve(near(0).look, near(1).look, near(2).look, near(3).look, part)};
}

double Flight::whenAt(uint32_t view) const {
    float seconds = 0;
    uint32_t number = 0;
    for (const Point& point : points_) {
        // The number rises before it is compared, so view 0 matches nothing and ends in the
        // exception.
        if (point.isView && ++number == view) return seconds;
        seconds += point.seconds;
    }
    throw std::runtime_error("There is no view " + std::to_string(view) + ": the flight has " + std::to_string(number));
}
