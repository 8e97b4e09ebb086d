#pragma once

#include "effects/effectdeclarations.h"
#include "effects/nodes/outputs.h"
#include "effects/viewrenderinfo.h"

#include <map>

// What others need to know of a graph, so that they never walk it again.

namespace renderer {

// How a graph is drawn on a profile. An output that it does not have is -1.
struct EffectSummary {
    struct ColorOutput {
        int32_t node = -1;
        AlphaMode alpha = AlphaMode::opaque;
        bool isPremultiplied = false;
        Sides sides = Sides::one;
        bool usesLighting = false;  // without it, no light gets a pass
    };

    EffectSummary(const EffectGraph& graph, const CProfile& profile);

    ColorOutput color, planarColor;
    int32_t fog = -1, normal = -1, rBuffer = -1;
    // Of all that these outputs read.
    std::vector<uint32_t> streams;                                // of vertices, ascending
    std::vector<LightInput> lightInputs;                          // ascending
    std::map<uint32_t, uint32_t> projections;                     // entries, with bits 1, 2 and 4 for their views
    std::map<std::string, uint32_t, std::less<>> customTextures;  // names, numbered

    const ColorOutput& colorFor(const CViewRenderInfo& view) const { return view.isPlanar ? planarColor : color; }
    bool rendersBlended() const;
    bool rendersOpaque() const;  // in the passes of opaque surfaces

private:
    ColorOutput findColor(const EffectGraph& graph, RenderKind kind, const CProfile& profile) const;
    void addSources(const EffectGraph& graph, int32_t output, const CProfile& profile);
    void addCustomTextures(const EffectGraph& graph, int32_t output);
};

// Of all nodes, also of those that no output reads.
std::vector<uint32_t> getStreams(const EffectGraph& graph);
std::vector<LightmapType> getLightmapTypes(const EffectGraph& graph);

// Computes on the CPU what an output gives at points of a surface, with the values of one material.
class EffectProgram {
public:
    EffectProgram(const EffectGraph& graph, RenderKind output, const std::vector<NodeBindings>& bindings,
                  const CEffectStatParameters& material, CTextureLibrary& textures);

    bool isEmpty() const { return steps_.empty(); }  // the graph has no such output
    // None where a node has no value.
    std::optional<ColorRGBA> run(const CEffectSampler::ICoordSource& point) const;

private:
    struct Step {
        Evaluate evaluate;
        NodeData data;
        std::array<int32_t, 4> inputs;  // numbers of values; -1 where nothing is connected
        uint32_t firstOutput;
    };

    std::vector<Step> steps_;
    uint32_t valueCount_ = 0;
};

}  // namespace renderer
