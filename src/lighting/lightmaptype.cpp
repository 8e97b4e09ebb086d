/*
 * Turns the light that a bake has gathered for texels and vertices into the values that one type
 * of lightmap stores, and draws the pictures of many faces on a page. `valueOf` picks or combines
 * the quantities for a type; vertices get there through `rasterizeLightmapTexels`, faces through
 * `convertTexels`. Pictures of faces hold plain values, and directions are encoded once the whole
 * page is drawn. The table `forms` ties together what has to be baked for a type, how its value is
 * scaled for storage and the shader text that decodes it, so these must change together.
 */
#include "lighting/lightmaptype.h"

#include "foundation/colors.h"
#include "foundation/math.h"
#include "geomath/barycentric.h"
#include "lighting/facelighting.h"
#include "lighting/lightmaplevels.h"
#include "norvane/lighting.h"

namespace renderer {

namespace {

// What a type needs, and how its values fit between 0 and 1: value * scale + offset. Shaders undo that.
struct LightmapForm {
    uint32_t quantities;
    // Light up to 2 fits with a scale of 0.5. Values with a sign fit from -2 to 2 with 0.25 and
    // 0.5: -2 gives 0, 0 gives 0.5 and 2 gives 1.
    float scale, offset;
    std::string_view beforeSource, afterSource;  // of the statement that decodes a vertex
};

// clang-format off
constexpr LightmapForm forms[] = {  // by LightmapType::Kind
    {LightQuantities::basisColor2,   0.5f,  0,    "sampleLightmapPV(",       ")"},
    {LightQuantities::allLight,      0.5f,  0,    "sampleLightmapPV(",       ")"},
    {LightQuantities::mainDirection, 0.5f,  0.5f, "bx2(half3(",              ".rgb))"},
    {LightQuantities::basisColors,   0.25f, 0.5f, "sampleLightmapBiasedPV(", ")"},
    {LightQuantities::basisColors,   0.25f, 0.5f, "sampleLightmapBiasedPV(", ")"},
    {LightQuantities::mainDirection, 0.5f,  0.5f, "bx2(half3(",              ".rgb))"},
};
// clang-format on

// Below this, a face is as good as dark.
constexpr float significantLight = 0.01f;

CVector3 toVector(const ColorRGB& color) {
    return {color.r, color.g, color.b};
}

ColorRGB toColor(const CVector3& value) {
    return {value.x, value.y, value.z};
}

struct LightmapValue {
    CVector3 value;
    float strength;  // of the light: an average, or the length of a direction
};

LightmapValue directionValue(const TexelLighting& texel, const LightmapType& type,
                             const LightmapType::ITexelInfo& frame, const CMatrix& placement) {
    // The placement leads from the object to the world, and its transposed linear part takes the
    // direction back. For a rotation that is the inverse; with a scale the length changes too, and
    // `strength` is measured after that.
    const CMatrix3 toObject = transposeMatrix3(linearPart(placement));
    const CVector3 direction = transformDirection(texel.direction[type.isReverse()], toObject);
    const float strength = length(direction);
    if (type.type == LightmapType::direction) return {direction, strength};
    const uint32_t stream = type.stream();
    return {{dot(frame.getTangent(stream), direction), dot(frame.getBinormal(stream), direction),
             dot(frame.getNormal(), direction)},
            strength};
}

// Light along a direction of the surface, put together from the colours of the three basis directions.
ColorRGB colorAlong(const CVector3& direction, const TexelLighting& texel, const LightmapType& type) {
    ColorRGB color;
    for (size_t i = 0; i < texel.basis.size(); ++i) {
        // `direction` has to be in the world, as `basis` is. A basis direction that points away
        // from it takes light off, so the sum may fall below zero.
        color += texel.basisColors[type.isReverse()][i] * dot(texel.basis[i], direction);
    }
    return color;
}

LightmapValue valueOf(const TexelLighting& texel, const LightmapType& type, const LightmapType::ITexelInfo& frame,
                      const CMatrix& placement) {
    const auto colorValue = [](const ColorRGB& color) {
        return LightmapValue{toVector(color), (color.r + color.g + color.b) / 3};
    };
    // The axis is moved from the object to the world for `colorAlong`. An average of -0.3 counts
    // as a strength of 0.3, or a face lit from the opposite side would pass for dark.
    const auto signedValue = [&](const CVector3& axis) {
        LightmapValue value = colorValue(colorAlong(transformDirection(axis, placement), texel, type));
        value.strength = std::abs(value.strength);
        return value;
    };
    switch (type.type) {
        // The last basis direction is the normal, so its colour is the answer as it stands, and
        // the table asks the bake for `basisColor2` alone.
        case LightmapType::normalColor: return colorValue(texel.basisColors[type.isReverse()][2]);
        case LightmapType::allColor: return colorValue(texel.allColor[type.isReverse()]);
        case LightmapType::tangentColor: return signedValue(frame.getTangent(type.stream()));
        case LightmapType::binormalColor: return signedValue(frame.getBinormal(type.stream()));
        case LightmapType::direction:
        case LightmapType::tangentDirection: break;
    }
    return directionValue(texel, type, frame, placement);
}

// A point of a face, asked as if it were a vertex.
class PointOfFace final : public LightmapType::ITexelInfo {
public:
    PointOfFace(const ILightmapSurface& surface, uint32_t face, float u, float v)
        : surface_(surface), face_(face), u_(u), v_(v) {}

    CVector3 getNormal() const override { return surface_.getNormal(face_, u_, v_); }
    CVector3 getTangent(uint32_t stream) const override { return surface_.getTangent(stream, face_, u_, v_); }
    CVector3 getBinormal(uint32_t stream) const override { return surface_.getBinormal(stream, face_, u_, v_); }

private:
    const ILightmapSurface& surface_;
    uint32_t face_;
    float u_, v_;
};

}  // namespace

uint32_t LightmapType::getTexelSize() const {
    // The reverse side has the same bits five places higher: `basisColor2` is 4 for the front and
    // 4 << 5 = 128 for the reverse.
    return forms[type].quantities << (isReverse() ? LightQuantities::sideBits : 0);
}

std::string emitLightmapSampleCode(const LightmapType& type, std::string_view target, std::string_view source) {
    const LightmapForm& form = forms[type.type];
    std::string code(target);
    return code.append(" = ").append(form.beforeSource).append(source).append(form.afterSource).append(";\n");
}

CVector4 rasterizeLightmapTexels(const TexelLighting& texel, const LightmapType& type,
                                 const LightmapType::ITexelInfo& vertex, const CMatrix& placement) {
    const auto [value, strength] = valueOf(texel, type, vertex, placement);
    // A direction with almost no length becomes all zeros, w included. Colours keep w at 1 even
    // when they are black.
    if (type.isDirection() && strength <= 1e-5f) return {};
    return {value.x, value.y, value.z, 1};
}

uint32_t convertLightmapTexel(const CVector3& value, const LightmapType& type) {
    const LightmapForm& form = forms[type.type];
    return toARGB(toColor(value * form.scale + CVector3{1, 1, 1} * form.offset));
}

// Steps of the exponent are fine enough that eight bits of a channel lose nothing more to it.
uint32_t packSharedExponentColor(const ColorRGB& value, bool biased) {
    constexpr double step = 1.0273;
    // Absolute values, since colours along the tangent and the binormal may be negative and have
    // to fit as well.
    const float largest = std::max({std::abs(value.r), std::abs(value.g), std::abs(value.b)});
    uint32_t exponent = 0;
    ColorRGB mantissa = largest > 1e-6f ? value : ColorRGB();
    // Up to 1 the exponent stays 0. Above, it is rounded up so that the largest channel ends at 1
    // or just below: 2 needs 25.7 steps, gets 26 and is stored as about 0.993. With 255 steps the
    // range ends near 961.
    if (largest > 1) {
        const auto steps = static_cast<float>(std::log(largest) / std::log(step));
        exponent = std::min(truncToInt<uint32_t>(std::ceil(steps)), 255u);
        mantissa *= static_cast<float>(std::pow(step, -static_cast<double>(exponent)));
    }
    // Moves -1 to 1 into 0 to 1. This has to come after the exponent, which brings the channels
    // into that range.
    if (biased) mantissa = (mantissa + ColorRGB{1, 1, 1}) * 0.5f;
    return exponent << 24 | (toARGB(mantissa) & 0xFFFFFF);
}

ColorGrid convertTexels(const LightmapType& type, CFaceLighting& face, const ILightmapSurface& surface,
                        uint32_t faceIndex) {
    const auto& [p0, p1, p2] = face.corners();
    ColorGrid picture = {face.width(), face.height(), {}};
    picture.texels.reserve(size_t{picture.width} * picture.height);
    bool isLit = false;
    for (uint32_t y = 0; y < picture.height; ++y) {
        for (uint32_t x = 0; x < picture.width; ++x) {
            // Texels stand at whole coordinates. p2 goes first so that the two results weigh p0
            // and p1, as `ILightmapSurface` expects.
            const auto [u, v] = barycentric2D({static_cast<float>(x), static_cast<float>(y)}, p2, p0, p1);
            const PointOfFace point(surface, faceIndex, u, v);
            const auto [value, strength] = valueOf(face.getTexel(y, x), type, point, surface.placement());
            picture.texels.push_back(toColor(value));
            isLit |= strength > significantLight;
        }
    }
    if (!isLit) return {};
    fillUncoveredTexels(picture, face.coverage());
    return picture;
}

LightmapLevels rasterizeLightmapPage(const LightmapType& type, uint32_t width, uint32_t height,
                                     std::span<const FaceSignal> faces, std::span<const CVector2> coords,
                                     uint32_t passes) {
    const size_t size = size_t{width} * height;
    // Gaps start as an encoded zero direction, because the loop at the end encodes covered texels
    // only.
    const ColorRGB empty = type.isDirection() ? encodeDirection({}) : ColorRGB();
    ColorGrid page = {width, height, std::vector(size, empty)};
    CoverageMask covered(size);
    const ColorGrid dark = {1, 1, {ColorRGB()}};
    // All faces come before what their edges are read from, which may lie on a neighbour.
    for (const auto draw : {rasterizeTriangleLightmapSet, rasterizeLightmapEdges}) {
        for (size_t i = 0; i < faces.size(); ++i) {
            const FaceSignal& face = faces[i];
            const std::array corners = {coords[3 * i], coords[3 * i + 1], coords[3 * i + 2]};
            if (corners[0] == corners[1]) continue;  // it has no room
            // The signal is read as `width` * `height` colours, row by row. A null one is drawn as
            // a single black texel that spans the face.
            const auto* texels = reinterpret_cast<const ColorRGB*>(face.signal);
            const ColorGrid picture =
                texels ? ColorGrid{face.width, face.height, {texels, texels + size_t{face.width} * face.height}} : dark;
            draw(page, covered, corners, picture, {face.coords[0], face.coords[1], face.coords[2]});
        }
    }
    if (type.isDirection()) {
        for (size_t i = 0; i < size; ++i) {
            if (!covered[i]) continue;
            const CVector3 direction = toVector(page.texels[i]);
            // A direction without length is taken out of the coverage, so that it counts as a gap
            // from here on. The length has to be measured before the texel is encoded.
            covered[i] = length(direction) > 1e-6f;
            page.texels[i] = encodeDirection(direction);
        }
    }
    return finishLightmapLevels(type, std::move(page), std::move(covered), passes);
}

}  // namespace renderer
