#pragma once

#include "norvane/renderer.h"

#include <filesystem>
#include <vector>

// The light of a sky as that of many weak suns. They cast soft shadows together, and cost a ray each; the sky itself
// costs a look around from every texel.
struct SkyLight {
    CVector3 direction;  // in which it travels
    ColorRGB color;
};

// From the pictures of a sky box, "NAME_up" and so on. A white sky lights an open place with 1.
std::vector<SkyLight> measureSky(renderer::IRenderer& renderer, const std::filesystem::path& textures,
                                 const std::string& name, uint32_t count);
