#pragma once

#include "norvane/base.h"

// What tools see of the renderer's shaders, and how a host sets the constants of those that it names.

namespace renderer {

// The compiled shaders lie in five databases. Their kinds: 0 vs_1_1, 1 vs_2_0, 2 vs_3_0, 3 ps_2_0, 4 ps_3_0. Within
// one, shaders count from 0. Effects have a cache for each profile: 0 fx_2_0, 2 fx_2_a, 4 fx_2_b, 6 fx_3_0, and the
// next number for the same with HDR.
struct IDBShaderEnum : IGeneric {
    static constexpr uint32_t id = 0x9d6f8c13;

    struct Digest {
        uint64_t low, high;  // halves of the MD5 digest of the byte code
    };

    virtual void reset() = 0;
    virtual bool next(Digest* digest) = 0;  // false at the end
};

struct IDBEffectEntry : IGeneric {
    static constexpr uint32_t id = 0x40189981;

    struct Record {
        uint32_t vertexShaderKind, vertexShaderIndex;
        uint32_t pixelShaderKind, pixelShaderIndex;
        uint32_t stateCount;   // render and sampler states
        uint32_t programSize;  // bytes that tell how constants and textures are set
    };

    virtual void getKey(ISafeString* key) = 0;   // for `IRenderer::describeEffect`
    virtual bool getRecord(Record* record) = 0;  // false for a damaged one
};

struct IDBEffectEnum : IGeneric {
    static constexpr uint32_t id = 0x4a0b9552;

    virtual void reset() = 0;
    virtual IDBEffectEntry* next() = 0;  // the caller releases it; null at the end
};

// The constants of one type that a shader lets others set: those whose names begin with "_" in its text, here without
// it. Indices must be below `count`.
template <typename T>
struct IShaderConstTable : IBase {
    static constexpr uint32_t id = 0xda8a99dd;

    virtual uint32_t count() = 0;
    virtual void getName(uint32_t index, ISafeString* name) = 0;
    virtual T get(uint32_t index) = 0;
    virtual void set(uint32_t index, T value) = 0;
    virtual int32_t find(const char* name) = 0;  // -1 when there is none
};

// One set of values for the constants of a shader.
struct IShaderConstants : IBase {
    static constexpr uint32_t id = 0xd6f89ed1;

    virtual IShaderConstTable<bool>* getBools() = 0;
    virtual IShaderConstTable<int32_t>* getLongs() = 0;
    virtual IShaderConstTable<float>* getFloats() = 0;
    virtual IShaderConstTable<ColorRGB>* getColors() = 0;
};

}  // namespace renderer
