#pragma once

#include "effects/effectdeclarations.h"
#include "effects/nodes/nodecode.h"
#include "effects/shadergenerator.h"

namespace renderer {

// The graph of an effect, as the generator of shaders reads it. Some nodes write other code for other values: those of
// the object that is drawn, else those of its material, else the nodes' own.
class GraphShaders final : public IShaderNodes {
public:
    GraphShaders(const EffectGraph& graph, const std::vector<NodeBindings>& bindings,
                 const CEffectStatParameters* material = nullptr,
                 const CEffectRenderData::ParamRemap* object = nullptr);

    std::span<const Link> getLinks(uint32_t node) const override { return links_[node]; }
    uint32_t countOutputs(uint32_t node) const override;
    void writeCode(uint32_t node, Run& run) const override;

private:
    const EffectGraph& graph_;
    const std::vector<NodeBindings>& bindings_;
    const CEffectStatParameters* material_;
    const CEffectRenderData::ParamRemap* object_;
    std::vector<std::vector<Link>> links_;
};

}  // namespace renderer
