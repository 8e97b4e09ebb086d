#pragma once

#include "effects/nodes/node.h"
#include "shaders/shadercompiler.h"

namespace renderer {

class CFogProvider;
class CTransformProvider;

// The graph of an effect, as far as shaders are concerned. Each node comes behind those that it reads.
struct IShaderNodes {
    struct Link {
        // Passes behind the first one add light. Colours that do not come from lights are there already: where a node
        // takes both kinds, they count as black.
        enum Lit : uint8_t { asItIs, rgb, rgba };

        int32_t node = -1;  // none: nothing is connected
        uint32_t output = 0;
        Lit becomes = asItIs;
    };
    // One node, while it writes its code.
    struct Run {
        CShaderGenContext& context;
        std::string& vertex;
        std::string& pixel;
        std::array<NodeVariable, 4> inputs = {};
        std::array<NodeVariable, 4> outputs = {};  // the node says which of them are there at the vertices
    };

    virtual std::span<const Link> getLinks(uint32_t node) const = 0;  // one for each input
    virtual uint32_t countOutputs(uint32_t node) const = 0;
    virtual void writeCode(uint32_t node, Run& run) const = 0;

protected:
    ~IShaderNodes() = default;
};

// What all passes of a variant have in common.
struct ShaderInputs {
    const IShaderNodes& nodes;
    const CShaderGenContext::Inputs& inputs;
    std::optional<uint32_t> normalNode = {};  // bends the normals of the mesh
    std::span<const uint32_t> streams = {};   // of vertices, that the outputs read
    uint32_t boolCount = 0, longCount = 0, floatCount = 0, vectorCount = 0, textureCount = 0;  // values of materials
    const CProfile& profile;
    const CFogProvider& fog;
    const CTransformProvider& transform;
    LightCounts lights = {};  // of all passes
};

// The output node that a pass draws, and how.
struct ShaderOutput {
    uint32_t node = 0;
    bool isOpaque = true;  // its alpha is no opacity, and is there once the first pass is drawn
    bool isPremultiplied = false;
    bool isAlphaOnly = false;
    bool isBackSide = false;
    bool hasDistancePlane = false;  // alpha is the distance from "DistancePlane"
};

struct GeneratedPass {
    CShaderCompiler pixelShader, vertexShader;  // with code and constants
    CShaderCompiler::ChosenProfile pixelProfile, vertexProfile;
    // Mirrors turn triangles round. Compiled with the macro "mirrored_view", the sides of a surface stay what they are.
    std::string pixelText;
    std::vector<uint32_t> textureUses;  // by the textures of the material: CShaderGenContext::TextureUse
    std::vector<uint32_t> projections;  // entries behind the samplers "SceneRender0" and so on
};

// Writes the shaders of one pass and compiles them. None when they don't fit the profile: then fewer lights may. With
// `throwErrors` this throws CShaderCompiler::CompileError instead, for people who look for the cause.
std::optional<GeneratedPass> generatePass(const RendererDevice& device, IVfs& vfs, const ShaderInputs& variant,
                                          const ShaderOutput& output, const CPassDesc& pass, bool throwErrors = false);

}  // namespace renderer
