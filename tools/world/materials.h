#pragma once

#include "host/description.h"

#include <map>
#include <optional>

// What models are made of.
struct Material {
    uint64_t effect;    // of the library
    float size;         // in metres: how much its textures cover
    float texels = 0;   // of baked light for a metre; 0 keeps the light at the vertices
    float opacity = 1;  // how much of the light it stops, beside what its textures let through

    std::optional<CVector3> tint = {};  // in place of its effect's own
};

class Materials {
public:
    explicit Materials(const host::Element& description);

    const Material& find(const std::string& name) const;

private:
    std::map<std::string, Material> materials_;
};
