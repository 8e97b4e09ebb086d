#pragma once

#include "geomath/lightmaptriangle.h"
#include "norvane/base.h"

#include <array>
#include <compare>
#include <memory>
#include <string>
#include <string_view>

// What lightmaps hold, and how baked light gets into them.

namespace renderer {

class CFaceLighting;
struct TexelLighting;

// What a bake can compute for the front of a surface, as bits. Those for its reverse side follow, `sideBits` higher.
struct LightQuantities {
    enum : uint32_t { basisColor0 = 1, basisColor1 = 2, basisColor2 = 4, allLight = 8, mainDirection = 16 };
    static constexpr uint32_t basisColors = basisColor0 | basisColor1 | basisColor2;
    static constexpr uint32_t sideBits = 5, side = (1 << sideBits) - 1;
};

// One of the quantities of baked light that an effect samples.
struct LightmapType {
    enum Kind : int32_t {
        normalColor = 0,   // light that arrives along the normal
        allColor = 1,      // all of it
        direction = 2,     // where most of it comes from, in the object's space
        tangentColor = 3,  // light along the tangent and along the binormal; it has a sign
        binormalColor = 4,
        tangentDirection = 5,  // as `direction`, in the space of the surface
    };
    // Of the reverse side of the surface. The other bits are the number of the bump stream with the tangents.
    static constexpr uint32_t reverseSide = 0x80000000;

    Kind type = normalColor;
    uint32_t flags = 0;

    auto operator<=>(const LightmapType&) const = default;

    bool isReverse() const { return flags & reverseSide; }
    uint32_t stream() const { return flags & ~reverseSide; }
    bool isDirection() const { return type == direction || type == tangentDirection; }
    bool isSigned() const { return type == tangentColor || type == binormalColor; }

    // What a bake has to compute for it: `LightQuantities`, to be joined for all types of a material.
    uint32_t getTexelSize() const;

    // The frame of a vertex.
    struct ITexelInfo {
        virtual CVector3 getNormal() const = 0;
        virtual CVector3 getTangent(uint32_t stream) const = 0;
        virtual CVector3 getBinormal(uint32_t stream) const = 0;

    protected:
        ~ITexelInfo() = default;
    };
};

// A lightmap as a shader reads it: colours have two forms, one with an exponent for HDR and one without.
struct LightInput {
    LightmapType type;
    bool lowRange = false;  // without the exponent; false for directions, which have one form

    auto operator<=>(const LightInput&) const = default;
};

// The statement that decodes a value which a vertex carries.
std::string emitLightmapSampleCode(const LightmapType& type, std::string_view target, std::string_view source);

// The light of a texel or vertex, as the passes of a bake leave it. Each pair has the front first, then the reverse
// side.
struct TexelLighting {
    std::array<std::array<ColorRGB, 3>, 2> basisColors;
    std::array<CVector3, 3> basis;  // in the world; the last one is the normal
    std::array<ColorRGB, 2> allColor;
    std::array<CVector3, 2> direction;  // towards the light, of length 1 or 0
};
static_assert(sizeof(TexelLighting) == 39 * sizeof(float));

// The object whose light is baked, as far as conversions ask it. `u` and `v` weigh the first and the second corner of a
// face.
struct ILightmapSurface {
    virtual const CMatrix& placement() const = 0;
    virtual CVector3 getNormal(uint32_t face, float u, float v) const = 0;
    virtual CVector3 getTangent(uint32_t stream, uint32_t face, float u, float v) const = 0;
    virtual CVector3 getBinormal(uint32_t stream, uint32_t face, float u, float v) const = 0;

protected:
    ~ILightmapSurface() = default;
};

// The value of a vertex for a type. `w` is 1, or 0 for a direction where no light arrives.
CVector4 rasterizeLightmapTexels(const TexelLighting& texel, const LightmapType& type,
                                 const LightmapType::ITexelInfo& vertex, const CMatrix& placement);

// Stored colours, as A8R8G8B8: without an exponent, and with one in alpha.
uint32_t convertLightmapTexel(const CVector3& value, const LightmapType& type);
uint32_t packSharedExponentColor(const ColorRGB& value, bool biased);

// The picture of one face; without texels when the face has no light that is worth a place.
ColorGrid convertTexels(const LightmapType& type, CFaceLighting& face, const ILightmapSurface& surface,
                        uint32_t faceIndex);

// A lightmap with its smaller versions.
using LightmapLevels = std::array<ColorGrid, 4>;

struct FaceSignal;

// Puts the pictures of faces on a page, and fills the gaps between them for `passes` texels. Faces without one are
// dark. Coordinates are in texels, three for each face.
LightmapLevels rasterizeLightmapPage(const LightmapType& type, uint32_t width, uint32_t height,
                                     std::span<const FaceSignal> faces, std::span<const CVector2> coords,
                                     uint32_t passes);

}  // namespace renderer
