#pragma once

#include <vector>

#include "shader/hlsl/token.h"

namespace shader::hlsl {

// The value of what stands after #if. Names that are left are 0.
int64_t evaluate(const std::vector<Token>& tokens, Place place, Messages& messages);

}  // namespace shader::hlsl
