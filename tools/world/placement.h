#pragma once

#include "host/description.h"

#include <string>
#include <vector>

// What stands in a place.

struct Thing {
    std::string model;
    CMatrix place;
    bool moves;  // the host moves it: its light and its shadow can't be baked
};

// From a description, with all rows and all disorder.
std::vector<Thing> readThings(const host::Element& description);

// The flight through a place, and where people can walk: empty where nobody has described it.
host::Description readWalk(IVfs& files, const std::string& place);
