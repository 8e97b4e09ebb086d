#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

// The component model that the renderer and its host share, and the plain records that pass between them.
//
// Every object that crosses the border is reached through an abstract interface. One interface of an object leads to
// another by a 32-bit identifier. There is no counting: who creates an object owns it, unless an operation says that it
// passes it on.

// Wide text is UTF-16 in interfaces and in files.
using WChar = char16_t;
using WText = std::u16string;

struct IBase {
    // The part of the object that implements the interface with this identifier, or null. Lives as long as the object.
    virtual void* query(uint32_t id) = 0;
    virtual ~IBase() = default;
};

// An object that is handed to another component, which ends its life with `release`.
struct IGeneric : IBase {
    virtual void release() { delete this; }
};

// The interface `T` of an object, or null.
template <typename T>
T* queryInterface(IBase* object) {
    return object ? static_cast<T*>(object->query(T::id)) : nullptr;
}

// Owns an object that another component created, and ends it as its interface wants:
//
//     const ReleasePtr<IScene> scene(renderer->createScene());
struct ReleaseGeneric {
    void operator()(IGeneric* object) const { object->release(); }
};
template <typename T>
using ReleasePtr = std::unique_ptr<T, ReleaseGeneric>;

// Texts that one component gives to another. The caller wraps its own string (CSafeString), so that no memory changes
// its owner.
struct ISafeString : IBase {
    static constexpr uint32_t id = 0x399e898f;
    virtual void assign(const char* data, uint32_t length) = 0;
    virtual void assign(const char* text) = 0;
};

struct ISafeStringW : IBase {
    static constexpr uint32_t id = 0xd1ec8035;
    virtual void assign(const WChar* data, uint32_t length) = 0;
    virtual void assign(const WChar* text) = 0;
};

class CSafeString final : public ISafeString {
public:
    explicit CSafeString(std::string& text) : text_(text) {}
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void assign(const char* data, uint32_t length) override { text_.assign(data, length); }
    void assign(const char* text) override { text_ = text; }

private:
    std::string& text_;
};

class CSafeStringW final : public ISafeStringW {
public:
    explicit CSafeStringW(WText& text) : text_(text) {}
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void assign(const WChar* data, uint32_t length) override { text_.assign(data, length); }
    void assign(const WChar* text) override { text_ = text; }

private:
    WText& text_;
};

// Records. All are single-precision, without padding, and start as zeros, but colours with an alpha as opaque ones.

struct CVector2 {
    float x = 0, y = 0;
    bool operator==(const CVector2&) const = default;
};

struct CVector3 {
    float x = 0, y = 0, z = 0;
    constexpr float& operator[](size_t axis) { return axis == 0 ? x : axis == 1 ? y : z; }
    constexpr float operator[](size_t axis) const { return axis == 0 ? x : axis == 1 ? y : z; }
    bool operator==(const CVector3&) const = default;
};

struct CVector4 {
    float x = 0, y = 0, z = 0, w = 0;
    bool operator==(const CVector4&) const = default;
};

struct CQuat {
    float x = 0, y = 0, z = 0, w = 1;
    bool operator==(const CQuat&) const = default;
};

// An affine transformation of row vectors: p' = p.x * rows[0] + p.y * rows[1] + p.z * rows[2] + rows[3].
struct CMatrix {
    CVector3 rows[4] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}};
    bool operator==(const CMatrix&) const = default;
};

// Row by row, for row vectors.
struct CMatrix4 {
    float m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    bool operator==(const CMatrix4&) const = default;
};

struct CAabb3D {
    CVector3 center, extents;  // half the size along each axis
    bool operator==(const CAabb3D&) const = default;
};

struct CBounds3D {
    CVector3 min, max;
    bool operator==(const CBounds3D&) const = default;
};

// The points center + t0 * axes[0] + t1 * axes[1] + t2 * axes[2] with |ti| no more than the extent.
struct CObb3D {
    CVector3 center, extents;
    CVector3 axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    bool operator==(const CObb3D&) const = default;
};

// The half-line origin + t * direction with t >= 0.
struct CRay3D {
    CVector3 origin, direction;
    bool operator==(const CRay3D&) const = default;
};

// What a camera sees, in the numbers that drawing needs.
struct CViewFrustum {
    CVector3 eye;
    CVector3 right, up, forward;             // `right` may be the opposite, so that the three turn the same way always
    float near = 0, far = 0;                 // distances
    float halfWidth = 0, halfHeight = 0;     // of the view, at the near distance
    float invFar = 0;                        // 1 / far
    float farOverNear = 0;                   // far / near
    float depthScaleX = 0, depthScaleY = 0;  // -2 * far * halfWidth and halfHeight
};

// Colours run from 0 to 1; brighter ones are legal.
struct ColorRGB {
    float r = 0, g = 0, b = 0;
    bool operator==(const ColorRGB&) const = default;
};

struct ColorRGBA {
    float r = 0, g = 0, b = 0, a = 1;
    bool operator==(const ColorRGBA&) const = default;
};

static_assert(sizeof(CMatrix) == 48 && sizeof(CObb3D) == 60 && sizeof(ColorRGB) == 12);
