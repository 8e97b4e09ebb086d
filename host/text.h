#pragma once

#include "norvane/base.h"

#include <string_view>

namespace host {

// UTF-8 as the renderer wants its texts:
//
//     font->drawText(20, 20, host::toWide("Score: " + std::to_string(score)).c_str(), nullptr, {1, 1, 1});
//
// Bytes that are no text become U+FFFD.
WText toWide(std::string_view text);

}  // namespace host
