#pragma once

#include "norvane/base.h"

#include <optional>
#include <string_view>

// Colours in one number, 0xAARRGGBB. What lies outside 0 to 1 is cut off; a colour without alpha is opaque.
uint32_t toARGB(const ColorRGB& color);
uint32_t toARGB(const ColorRGBA& color);
ColorRGBA colorFromARGB(uint32_t argb);

// The colour with this name, in lower case and in one word: "red", "darkolivegreen".
std::optional<uint32_t> findNamedColor(std::string_view name);
