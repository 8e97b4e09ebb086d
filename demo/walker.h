#pragma once

#include "host/walkmap.h"
#include "scene.h"

// Somebody who walks through a place.
class Walker {
public:
    explicit Walker(const host::WalkMap& map) : map_(map) {}

    // From the nearest place where one can stand, with a look at something.
    void begin(const CVector3& eye, const CVector3& look);
    void move(const Input& input, float seconds);

    CVector3 eye() const;
    CVector3 look() const;

private:
    const host::WalkMap& map_;
    CVector3 feet_;
    float height_ = 0;           // of the eye, which follows the steps of a staircase softly
    float turn_ = 0, lift_ = 0;  // in radians: from north to east, and up
};
