#pragma once

#include <cstdint>
#include <string_view>

#include "shader/instructions.h"

namespace shader::hlsl {

// What one kind of shader may hold, and which freedoms its instructions have. Counts are those of the published format.
struct Profile {
    std::string_view name;
    Model model;
    Stage stage;
    uint8_t major;
    uint16_t instructions;   // slots; in ps_2_0 without texture reads
    uint16_t textureReads;   // 0: they count as instructions
    uint8_t dependentReads;  // a chain of reads, each at a place that the one before gave; 0: any
    uint8_t temporaries;
    uint16_t constants;
    uint8_t inputs;       // all, or below 3.0 pixel shaders only texture coordinates
    uint8_t colorInputs;  // 0: they count among the inputs
    uint8_t outputs;      // texture coordinates, or in 3.0 all
    uint8_t samplers;
    uint8_t loopDepth;  // 0: every loop is unrolled
    bool anySwizzle;
    bool absolute;   // as a modifier
    bool saturates;  // as a modifier
    bool predicates;
    bool gradients;         // ddx, ddy and reads with gradients
    uint8_t constantPorts;  // different constant registers in one instruction

    bool isPixel() const { return stage != Stage::vertex; }
    // Newer ones write each component of an output for itself.
    bool writesWholeOutputs() const { return isPixel() && major < 3; }
};

const Profile* findProfile(std::string_view name);

}  // namespace shader::hlsl
