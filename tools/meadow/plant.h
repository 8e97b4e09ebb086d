#pragma once

#include "norvane/base.h"

#include <filesystem>
#include <string>
#include <vector>

// Plants as data/plants.xml describes them. Lengths are in metres, angles in degrees.

struct Range {
    float from = 0, to = 0;
    float at(float share) const { return from + (to - from) * share; }
};

// What grows: a blade, a stem, a leaf, a petal.
struct Shoot {
    uint32_t count = 1;
    Range place;             // along its parent, 0 to 1; on the ground, to the right of the middle
    Range lean;              // against the parent, to the right; from the first place to the last one
    bool isPaired = false;   // they lean to the right and to the left in turn
    Range length, width;     // anything between these
    Range bend;              // of what leans, further down
    float widest = 0;        // where: 0 at its root, 1 at its tip
    bool isPointed = false;  // its tip
    float longest = -1;      // the place of the longest one; the others are shorter the farther away they are
    float flatness = 0;      // as seen from the side: 1 shows the edge of what stands across its parent
    ColorRGB root, tip;      // colours
    ColorRGB other;          // which some of them have
    float otherShare = 0;    // how many
    std::vector<Shoot> shoots;
};

struct Plant {
    std::string name;
    uint32_t texels = 256;     // along each side of its picture
    uint32_t panels = 3;       // that show the picture, around the middle
    uint32_t pieces = 1;       // of each panel, one above the other, so that it can bend
    float apart = 0;           // from the middle to the foot of each panel
    float lean = 0, bend = 0;  // of the panels, outwards
    uint32_t sides = 0;        // of a stone, which has no panels
    float shade = 0.5f;        // how dark it is between the shoots, near the ground
    std::vector<Shoot> shoots;
};

// Throws std::runtime_error with the name of the plant that has a mistake.
std::vector<Plant> readPlants(const std::filesystem::path& file);
