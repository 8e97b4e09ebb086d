#pragma once

#include "shader/tokens.h"

// What a program is given and what it gives, by semantic.
namespace shader {

struct Binding {
    Register reg;
    uint8_t mask;   // two semantics may share a register
    uint8_t usage;  // D3DDECLUSAGE
    uint8_t usageIndex;
    bool centroid = false;
};

// The inputs that the code really reads, in the order of their declarations.
std::vector<Binding> findInputs(const Program& program);

// Of a vertex shader.
std::vector<Binding> findOutputs(const Program& program);

}  // namespace shader
