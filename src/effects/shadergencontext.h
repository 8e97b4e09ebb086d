#pragma once

#include "core/profile.h"
#include "lighting/lightmaptype.h"

#include <array>
#include <cstdint>
#include <map>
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
    LightCounts counts;
    LightCounts offsets;  // that passes before it have taken
};

// What the vertex stage computes and the pixel stage reads, by its width.
enum class Interpolator : uint8_t { color, one, two, three, four };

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

    CShaderGenContext(const Inputs& inputs, const CProfile& profile, const CPassDesc& pass);

    const CProfile& profile() const { return profile_; }
    const CPassDesc& pass() const { return pass_; }

    uint32_t allocate(Interpolator kind) { return counts_[static_cast<size_t>(kind)]++; }
    uint32_t count(Interpolator kind) const { return counts_[static_cast<size_t>(kind)]; }
    // One for each stream, however many nodes read it.
    uint32_t uvStream(uint32_t stream) { return streamInterpolator(uvStreams_, stream); }
    uint32_t bumpUVStream(uint32_t stream) { return streamInterpolator(bumpUVStreams_, stream); }

    // "Interpolator2D3": the coordinates of a lightmap, or its value where vertices carry it.
    std::string lightInterpolator2DName(uint32_t lightmap, const LightInput& input) const;
    std::string lightInterpolator3DName(uint32_t lightmap, const LightInput& input);

    // The number behind "Texture" for a texture that a node names.
    uint32_t customTexture(std::string_view name) const;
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

    Inputs inputs_;
    const CProfile& profile_;
    const CPassDesc& pass_;
    std::array<uint32_t, 5> counts_ = {};
    std::vector<uint32_t> lightmapCoords_;  // a row for each lightmap
    std::vector<int32_t> vertexLights_;     // likewise; -1 until it is read
    StreamMap uvStreams_, bumpUVStreams_;
    std::map<uint32_t, uint32_t> textureUses_;
    std::vector<uint32_t> projections_;
    uint8_t needs_ = 0;
};

// Structures and functions that all generated shaders begin with.
extern const std::string_view shaderPrelude;

}  // namespace renderer
