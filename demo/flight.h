#pragma once

#include "host/description.h"

#include <vector>

// A way through a place that the camera takes by itself, over and over.
class Flight {
public:
    explicit Flight(const host::Element& description);

    struct Moment {
        CVector3 at, look;
    };
    Moment find(double seconds) const;

private:
    struct Point {
        Moment moment;
        float seconds;  // to the next one
    };
    std::vector<Point> points_;
    float duration_ = 0;
};
