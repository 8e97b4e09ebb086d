/*
 * Holds one value whose type is fixed at compile time and hands it out as whatever type the caller
 * asks for. The text getters use asText(); the others share convert(), which picks its branch from
 * the stored and the wanted type and leaves the result alone when there is no conversion.
 */
#pragma once

#include "foundation/math.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "norvane/variant.h"

#include <type_traits>

// The one implementation of IStdVariant. Numbers convert to each other, texts to whatever they can be read as.
template <AnyOf<bool, int32_t, uint32_t, float, std::string, ColorRGB, uint64_t> T>
class CStdVariantSmart final : public IStdVariant {
public:
    explicit CStdVariantSmart(const T& value) : value_(value) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }

    uint32_t getType() override {
        if (std::same_as<T, bool>) return typeBool;
        if (std::same_as<T, float>) return typeFloat;
        if (std::same_as<T, std::string>) return typeText;
        if (std::same_as<T, ColorRGB>) return typeColor;
        // int32_t and uint32_t both report typeInteger, so the type alone does not tell whether a
        // number is signed.
        return std::same_as<T, uint64_t> ? typeUInt64 : typeInteger;
    }
    bool getTextW(ISafeStringW* text) override {
        text->assign(latin1ToWide(asText()).c_str());
        return true;
    }
    bool getText(ISafeString* text) override {
        text->assign(asText().c_str());
        return true;
    }

    bool getColorRGBA(ColorRGBA* value) override { return convert(*value); }
    bool getColorRGB(ColorRGB* value) override { return convert(*value); }
    bool getVector3(CVector3* value) override { return convert(*value); }
    bool getFloat(float* value) override { return convert(*value); }
    bool getUInt64(uint64_t* value) override { return convert(*value); }
    bool getLong(int32_t* value) override { return convert(*value); }
    bool getULong(uint32_t* value) override { return convert(*value); }
    bool getBool(bool* value) override { return convert(*value); }

private:
    std::string asText() const {
        if constexpr (std::same_as<T, std::string>) {
            return value_;
        } else {
            return toText(value_);
        }
    }

    template <typename To>
    bool convert(To& result) const {
        if constexpr (std::same_as<T, std::string>) {
            // The whole text must be the value: "5" is a number, but "5 " and an empty text are
            // not.
            return parseStrict(value_, result);
        } else if constexpr (std::same_as<T, To>) {
            result = value_;
        } else if constexpr (std::same_as<T, ColorRGB> && std::same_as<To, ColorRGBA>) {
            result = {value_.r, value_.g, value_.b, 1};
        } else if constexpr (!std::is_arithmetic_v<T> || !std::is_arithmetic_v<To>) {
            // Colours do not become numbers or vectors, nor numbers colours or vectors. A CVector3
            // can therefore come only from a text.
            return false;
        } else if constexpr (std::same_as<T, float> && !std::same_as<To, bool>) {
            // Negative ones keep their bits, as they do between whole numbers.
            result = value_ < 0 ? static_cast<To>(truncToInt<std::make_signed_t<To>>(value_)) : truncToInt<To>(value_);
        } else {
            // Left are whole numbers and bools to other arithmetic types, and float to bool, where
            // everything but 0 is true. A narrower whole number keeps the low bits: 4294967297
            // becomes 1 as a uint32_t.
            result = static_cast<To>(value_);
        }
        return true;
    }

    T value_;
};
