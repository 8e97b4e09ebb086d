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

    // When the camera passes a point that is a view, counted from 1.
    double whenAt(uint32_t view) const;

private:
    struct Point {
        Moment moment;
        float seconds;  // to the next one
        bool isView;
    };
    std::vector<Point> points_;
    float duration_ = 0;
};
