#pragma once

#include "norvane/base.h"

#include <concepts>
#include <string_view>

// Values as texts, in data files and for people. None of this depends on a locale.

template <typename T, typename... Types>
concept AnyOf = (std::same_as<T, Types> || ...);

// Vectors, quaternions, matrices and colours are written as their components with commas between them. A colour may
// also be a name ("red", "darkolivegreen") or "#RRGGBB"; with alpha "#AARRGGBB".
template <typename T>
concept TextValue = AnyOf<T, bool, int32_t, uint32_t, uint64_t, float, CVector2, CVector3, CVector4, CQuat, CMatrix,
                          ColorRGB, ColorRGBA>;

// Reading. False, with `value` unchanged, when the text holds anything else.

// As XML attributes and texts are read: tabs, carriage returns and blanks may follow the value. An empty text is the
// number 0, and a whole number beyond the type's range becomes its limit.
template <TextValue T>
bool parseLenient(std::u16string_view text, T& value);
template <TextValue T>
bool parseLenient(std::string_view text, T& value);

// The whole text is the value, and the value fits the type. Only a bool may have white space around it.
template <TextValue T>
bool parseStrict(std::u16string_view text, T& value);
template <TextValue T>
bool parseStrict(std::string_view text, T& value);

// Lenient, in other bases. Files name textures, effects and the like by 64-bit identifiers in base 36.
bool parseBase36(std::u16string_view text, uint64_t& value);
bool parseHex(std::string_view text, uint32_t& value);

// Writing. Floats have 7 significant digits, components 6.

template <TextValue T>
std::string toText(const T& value);
template <TextValue T>
WText toWideText(const T& value);

// The general form: as few of the digits as the value needs, with an exponent where it is shorter.
std::string floatToText(float value, int digits);

std::string toHex(uint64_t value);  // lower case, without leading zeros
std::string uint64ToBase36(uint64_t value);
WText uint64ToBase36W(uint64_t value);
