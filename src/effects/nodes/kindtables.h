/*
 * Shorthand for writing rows of the node tables as constant data. Small constexpr functions build
 * pins, parameters and settings, and the pin modifiers take and return a Pin by value, so they
 * nest. Two ready-made evaluators cover nodes whose CPU value is a constant or their first input.
 * The functions declared at the end hand out one table per family of nodes as a span.
 */
#pragma once

#include "effects/nodes/node.h"

// What the tables of kinds are written with.

namespace renderer::kinds {

constexpr Pin scalar{PinType::scalar}, rgb{PinType::rgb}, rgba{PinType::rgba}, anyRGB{PinType::anyRGB},
    litRGB{PinType::litRGB}, normal{PinType::normal}, uv{PinType::uv}, bumpUV{PinType::bumpUV};

// Works on its own copy, so shared constants such as `rgb` stay as they are and calls can be
// chained, as in optional(labelled(rgb, "RGB (N; L)")).
constexpr Pin dual(Pin pin) {
    pin.isDual = true;
    return pin;
}
constexpr Pin labelled(Pin pin, std::string_view label) {
    pin.label = label;
    return pin;
}
constexpr Pin optional(Pin pin) {
    pin.required = false;
    return pin;
}

// A number fills only the first component of the vector value: a power of 8 becomes {8, 0, 0}, and
// readers take it from x.
constexpr Parameter number(std::string_view name, float value, std::string_view serialName = {}) {
    return {.type = ParameterType::number, .name = name, .serialName = serialName, .value = {value, 0, 0}};
}
constexpr Parameter color(std::string_view name, const CVector3& value) {
    return {.type = ParameterType::vector, .name = name, .value = value};
}
constexpr Parameter place(std::string_view name, const CVector3& value) {
    return {.type = ParameterType::vector, .name = name, .value = value, .isPlace = true};
}
constexpr Parameter texture(std::string_view name) {
    return {.type = ParameterType::texture, .name = name};
}
constexpr Parameter normalMap{
    .type = ParameterType::texture, .name = "Normal Map", .serialName = "NormalMap", .isNormalMap = true};

constexpr Setting flag(std::string_view name, std::string_view serialName = {}, bool value = false) {
    return {.type = Setting::flag, .name = name, .serialName = serialName, .value = value};
}
constexpr Setting formula(std::string_view name, std::string_view serialName, std::string_view text) {
    return {.type = Setting::string, .name = name, .serialName = serialName, .text = text};
}
constexpr Setting textureName(std::string_view text) {
    return {.type = Setting::string, .name = "Texture", .text = text, .role = Setting::textureName};
}
constexpr Setting stream(std::string_view name, std::string_view serialName, Setting::Role role) {
    return {.type = Setting::integer, .name = name, .serialName = serialName, .max = 100, .role = role};
}
constexpr Setting uvStream = stream("UV Stream", "UVStream", Setting::uvStream);
constexpr Setting bumpUVStream = stream("BumpUV Stream", "BumpUVStream", Setting::bumpUVStream);
constexpr Setting colorStream = stream("VColors Stream", "VColorsStream", Setting::colorStream);

// Values on the CPU.
template <int value>
bool constant(const Evaluation&, NodeValue* outputs) {
    // The template argument goes into all four components, alpha included, so constant<0> gives
    // {0, 0, 0, 0}.
    outputs[0].color = {value, value, value, value};
    return true;
}
// Dereferences the first input without a check, so it suits kinds whose first pin is required.
inline bool firstInput(const Evaluation& in, NodeValue* outputs) {
    outputs[0] = *in.inputs[0];
    return true;
}

std::span<const NodeKind> inputs();
std::span<const NodeKind> modifiers();
std::span<const NodeKind> lighting();
std::span<const NodeKind> outputs();

}  // namespace renderer::kinds
