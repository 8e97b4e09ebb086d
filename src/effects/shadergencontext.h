#pragma once

#include "core/profile.h"
#include "lighting/lightmaptype.h"

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace renderer {

// Numbers of lights of each kind.
struct LightCounts {
    uint32_t lights = 0;           // static ones, and those that the host moves
    uint32_t pointLights = 0;      // that move
    uint32_t lightmaps = 0;        // on pages
    uint32_t vertexLightmaps = 0;  // at the vertices

    bool operator==(const LightCounts&) const = default;
};

// One pass of an effect: what does not fit into the first one is added by others.
struct CPassDesc {
    bool isFirst = true;  // with the ambient light
    bool hdr = false;
    LightCounts counts = {};
    LightCounts offsets = {};  // that passes before it have taken
};

// What the vertex stage computes and the pixel stage reads, by its width.
enum class Interpolator : uint8_t { color, one, two, three, four };

struct InterpolatorKind {
    const char* name;         // with a number behind it, what pixel code reads; "set" before it is how vertices fill it
    const char* disableName;  // defined for one that no pixel reads
    uint8_t width;
};
inline constexpr InterpolatorKind interpolatorKinds[] = {
    {"ColorInterpolator", "DISABLE_COLOR_INTERPOLATOR", 3}, {"Interpolator1D", "DISABLE_INTERPOLATOR1D", 1},
    {"Interpolator2D", "DISABLE_INTERPOLATOR2D", 2},        {"Interpolator3D", "DISABLE_INTERPOLATOR3D", 3},
    {"Interpolator4D", "DISABLE_INTERPOLATOR4D", 4},
};
using InterpolatorCounts = std::array<uint32_t, std::size(interpolatorKinds)>;

std::string interpolatorName(Interpolator kind, uint32_t number);   // "Interpolator2D3"
std::string interpolatorGuard(Interpolator kind, uint32_t number);  // "DISABLE_INTERPOLATOR2D3"

// Vectors that the pixel stage can be given.
enum Needs : uint8_t {
    needsPosition = 1,
    needsNormal = 2,
    needsWorldNormal = 4,
    needsIVector = 8,  // from the eye
    needsWorldIVector = 16,
    needsReflection = 32,
};

// What the nodes of a pass ask for while they write their code.
class CShaderGenContext {
public:
    struct Inputs {
        std::map<std::string, uint32_t, std::less<>> customTextures;  // by name
        std::span<const LightInput> lightInputs;
        uint32_t fixedTextureCount = 0;
    };

    // Textures that the effect itself has, and not its materials, are numbered from here on.
    static constexpr uint32_t firstExtraTexture = 1000;

    CShaderGenContext(const Inputs& inputs, const CProfile& profile, const CPassDesc& pass);

    const CProfile& profile() const { return profile_; }
    const CPassDesc& pass() const { return pass_; }

    uint32_t allocate(Interpolator kind) { return counts_[static_cast<size_t>(kind)]++; }
    const InterpolatorCounts& counts() const { return counts_; }
    // One for each stream, however many nodes read it.
    uint32_t uvStream(uint32_t stream) { return streamInterpolator(uvStreams_, stream); }
    uint32_t bumpUVStream(uint32_t stream) { return streamInterpolator(bumpUVStreams_, stream); }

    // The number of a lightmap's sampler, "Lightmap0_2", behind that of the lightmap.
    uint32_t findLightInput(const LightInput& input) const;
    uint32_t lightInterpolator2D(uint32_t lightmap, uint32_t input) const;
    // "Interpolator2D3": the coordinates of a lightmap, or its value where vertices carry it.
    std::string lightInterpolator2DName(uint32_t lightmap, const LightInput& input) const;
    std::string lightInterpolator3DName(uint32_t lightmap, const LightInput& input);

    // The number behind "Texture" for a texture that a node names; none when the effect does not know the name.
    std::optional<uint32_t> customTexture(std::string_view name) const;
    // The number behind "SceneRender" and its kin.
    uint32_t projectionSampler(uint32_t entry);
    std::span<const uint32_t> projections() const { return projections_; }  // by that number

    enum TextureUse : uint32_t { asColor = 1, asNormalMap = 2 };
    void addTextureUse(uint32_t sampler, TextureUse use) { textureUses_[sampler] |= use; }
    uint32_t textureUse(uint32_t sampler) const;

    void require(uint8_t needs) { needs_ |= needs; }
    uint8_t needs() const { return needs_; }

    // Fills the interpolators of streams and vertex light.
    void writeStreamAndPVLightmapCode(std::string& vertexCode) const;

    // Only the back of the surface is drawn.
    bool isBackSide = false;

private:
    using StreamMap = std::map<uint32_t, uint32_t>;
    uint32_t streamInterpolator(StreamMap& streams, uint32_t stream);

    static constexpr uint32_t unread = 0xFFFFFFFF;

    const Inputs& inputs_;
    const CProfile& profile_;
    const CPassDesc& pass_;
    InterpolatorCounts counts_ = {};
    std::vector<uint32_t> vertexLights_;  // interpolators, a row for each lightmap at the vertices
    StreamMap uvStreams_, bumpUVStreams_;
    std::map<uint32_t, uint32_t> textureUses_;
    std::vector<uint32_t> projections_;
    uint8_t needs_ = 0;
};

// Structures and functions that all generated shaders begin with.
extern const std::string_view shaderPrelude;

}  // namespace renderer
