#pragma once

#include "journal.h"
#include "materials.h"

// How fine baked light is.
struct LightQuality {
    const char* name;
    float texels;        // against those that the materials want
    uint32_t detail;     // each texel is the mean of so many by so many
    uint32_t skyLights;  // by which the sky shines
    uint32_t photons;    // of a sun with a brightness of 1
    float cells;         // how large those of the grid are, against its description
};
constexpr LightQuality fullLight = {"full", 1, 2, 64, 6'000'000, 1}, quickLight = {"quick", 0.4f, 1, 16, 100'000, 2};

// How the journal names the light of a file in the folder "level".
constexpr std::string_view lightOf = "light of ";

// Bakes the light of "world/light.xml" onto all that stands still in a place that is built, and into a grid for what
// moves. Each piece is stored as soon as its light is there, and only those are baked that have changed, or their
// light, or what stands near them. `place` begins the names of its files. The renderer keeps its own files in the
// folder `work`.
void bakeLight(const std::filesystem::path& data, const std::string& place, const std::filesystem::path& work,
               const Materials& materials, Journal& journal, const LightQuality& quality);
