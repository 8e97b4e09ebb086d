#pragma once

#include <string_view>

namespace renderer {

// The factor behind a value in the texts of particle systems: "*2.5", or "/4" for a quarter; nothing for 1. False, with
// `factor` unchanged, for anything else.
bool parseValueScale(std::string_view text, float& factor);

}  // namespace renderer
