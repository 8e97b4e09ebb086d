/*
 * Builds a complete effect graph around one node under test. use() first makes suppliers for the
 * inputs with give(), then adds the node itself, then leads the chosen output through show() to a
 * node that ends the graph. Nodes are appended after those they read, so each link points back to
 * a lower index in nodes.
 */
#pragma once

#include "effects/effectgraph.h"

#include <algorithm>

namespace renderer {

// The smallest effect that has a node. What the node reads comes from the vertices where that can be, or all from the
// pixels; and its values from the material, or from itself.
struct SmallEffect : EffectGraph {
    explicit SmallEffect(bool fromPixels) : fromPixels(fromPixels) {}

    int32_t add(uint32_t typeId, std::vector<EffectLink> links = {}) {
        // The reference holds only until the next emplace_back. Links that need further nodes are
        // made by the caller, before this call begins.
        EffectGraphNode& node = nodes.emplace_back(*findEffectNode(typeId));
        std::ranges::copy(links, node.inputs.begin());
        if (fromPixels)
            if (auto* numbers = node.instance->getFloatParameters()) numbers->setDisplayName(0, "");
        return static_cast<int32_t>(nodes.size() - 1);
    }

    // Recurses until it reaches a node without inputs: from pixels, rgba adds 14 and then 3;
    // otherwise it adds 2, 4 and 110.
    EffectLink give(PinType type) {
        switch (type) {
            case PinType::scalar: return {fromPixels ? add(140, {scalar()}) : add(4)};
            case PinType::rgb: return {fromPixels ? add(1, {give(PinType::uv)}) : add(2)};
            case PinType::rgba:
                return {fromPixels ? add(3, {give(PinType::uv)}) : add(110, {give(PinType::rgb), scalar()})};
            case PinType::anyRGB:
            case PinType::litRGB: return {add(150, {give(PinType::rgb)})};
            case PinType::litRGBA: return {add(111, {give(PinType::litRGB), scalar()})};
            case PinType::normal: return {add(12)};
            case PinType::uv: return {add(14)};
            case PinType::bumpUV: return {add(16)};
            case PinType::none: break;
        }
        return {};
    }
    EffectLink scalar() { return {add(4)}; }

    // Until it can be seen.
    void show(PinType type, EffectLink value) {
        // Other types are first turned into rgb, which lands in the default branch, so the
        // recursion is one call deep.
        switch (type) {
            case PinType::scalar: return show(PinType::rgb, {add(118, {value})});
            case PinType::rgba: return show(PinType::rgb, {add(100, {value})});
            case PinType::litRGBA: return show(PinType::rgb, {add(101, {value})});
            case PinType::uv: return show(PinType::rgb, {add(1, {value})});
            case PinType::bumpUV: return show(PinType::rgb, {add(15, {value})});
            case PinType::normal:
                add(206, {value});
                return show(PinType::rgb, {add(147, {give(PinType::rgb), give(PinType::rgb)})});
            default: add(202, {value});
        }
    }

    void use(CEffectNode& kind, size_t output, bool hasOptional = true) {
        std::vector<EffectLink> links;
        // An input left out still gets an empty link, which keeps the later links at their own
        // positions.
        for (uint32_t i = 0; i < kind.inputCount(); ++i)
            links.push_back(hasOptional || kind.isInputRequired(i) ? give(kind.inputType(i)) : EffectLink());
        const int32_t node = add(kind.getTypeID(), links);
        if (kind.outputCount() != 0)
            show(kind.outputType(output), {node, static_cast<uint32_t>(output)});
        else if (kind.renders() == RenderKind::normal)
            add(202, {give(PinType::rgb)});
    }

    const bool fromPixels;
};

}  // namespace renderer
