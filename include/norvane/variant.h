#pragma once

#include "norvane/base.h"

// A value that one component hands to another who does not know its type: parameters of effects and of their nodes.
struct IStdVariant : IGeneric {
    static constexpr uint32_t id = 0x31ba81ca;
    // Whole numbers of 32 bits have one code, signed or not.
    enum Type : uint32_t { typeBool = 0, typeInteger = 1, typeFloat = 2, typeText = 3, typeColor = 4, typeUInt64 = 5 };

    virtual uint32_t getType() = 0;
    virtual bool getTextW(ISafeStringW* text) = 0;
    virtual bool getText(ISafeString* text) = 0;

    // The value as the type that the caller wants. False, with `value` unchanged, when it has no such form.
    virtual bool getColorRGBA(ColorRGBA* value) = 0;
    virtual bool getColorRGB(ColorRGB* value) = 0;
    virtual bool getVector3(CVector3* value) = 0;
    virtual bool getFloat(float* value) = 0;
    virtual bool getUInt64(uint64_t* value) = 0;
    virtual bool getLong(int32_t* value) = 0;
    virtual bool getULong(uint32_t* value) = 0;
    virtual bool getBool(bool* value) = 0;
};
