#pragma once

#include "shader/tokens.h"

namespace shader {

// A pixel shader of model 1 as one of model 2, so that whoever runs programs need not know the old texture
// instructions: there a register of texture coordinates became the colour read with them, the sampler was that of the
// same number, r0 was the result, and two instructions could run at once. Models from 2 on come back unchanged.
//
// `cubeSamplers` has a bit for each sampler that reads a cube texture; the others read plane ones. None for a program
// that needs the bump matrices of texture stages, which do not exist here, or that is beyond its model; `error` then
// names the culprit.
std::optional<Program> upgradePixelShader(const Program& program, uint16_t cubeSamplers = 0,
                                          std::string* error = nullptr);

}  // namespace shader
