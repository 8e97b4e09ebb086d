/*
 * Serves an effect graph to the shader generator through IShaderNodes. The constructor turns the
 * inputs of all nodes into links once, in the order of the nodes, so getLinks only looks them up.
 * writeCode joins a node with its bindings and the buffers of the run for writeNodeCode. Graph,
 * bindings, material and object are held by reference or pointer and must outlive this object.
 */
#include "effects/graphshaders.h"

#include <algorithm>

namespace renderer {

namespace {

using Link = IShaderNodes::Link;

Link toShaderLink(const EffectGraph& graph, const CEffectNode& target, size_t input, const EffectLink& link) {
    if (!link.isConnected()) return {};
    const PinType wanted = target.inputType(input);
    const PinType given = graph.nodes[link.node].instance->node().outputType(link.output);
    // Only plain colours are marked for conversion: an rgb output at an anyRGB or litRGBA input
    // gives Link::rgb, while a litRGB output passes as it is.
    const bool takesLight = wanted == PinType::anyRGB || wanted == PinType::litRGBA;
    const Link::Lit becomes = takesLight && given == PinType::rgb    ? Link::rgb
                              : takesLight && given == PinType::rgba ? Link::rgba
                                                                     : Link::asItIs;
    return {link.node, link.output, becomes};
}

}  // namespace

GraphShaders::GraphShaders(const EffectGraph& graph, const std::vector<NodeBindings>& bindings,
                           const CEffectStatParameters* material, const CEffectRenderData::ParamRemap* object)
    : graph_(graph), bindings_(bindings), material_(material), object_(object) {
    for (const EffectGraphNode& node : graph.nodes) {
        std::vector<Link>& links = links_.emplace_back();
        for (size_t i = 0; i < node.inputs.size(); ++i)
            links.push_back(toShaderLink(graph, node.instance->node(), i, node.inputs[i]));
    }
}

uint32_t GraphShaders::countOutputs(uint32_t node) const {
    return static_cast<uint32_t>(graph_.nodes[node].instance->node().outputCount());
}

void GraphShaders::writeCode(uint32_t node, Run& run) const {
    NodeCode code{*graph_.nodes[node].instance,
                  bindings_[node],
                  run.context,
                  run.vertex,
                  run.pixel,
                  run.inputs,
                  run.outputs,
                  object_,
                  material_};
    writeNodeCode(code);
}

}  // namespace renderer
