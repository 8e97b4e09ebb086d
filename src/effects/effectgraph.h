#pragma once

#include "effects/nodes/nodeinstance.h"
#include "foundation/refstring.h"

#include <stdexcept>
#include <vector>

namespace renderer {

// A graph that cannot be an effect, in the words that people read.
struct EffectError : std::runtime_error {
    using runtime_error::runtime_error;
};

// Where an input takes its value from.
struct EffectLink {
    int32_t node = -1;  // none: nothing is connected
    uint32_t output = 0;

    bool isConnected() const { return node >= 0; }
    bool operator==(const EffectLink&) const = default;
};

struct EffectGraphNode {
    explicit EffectGraphNode(CEffectNode& kind)
        : instance(std::make_unique<CEffectNodeInstance>(kind)), inputs(kind.inputCount()) {}
    EffectGraphNode(const EffectGraphNode& other)
        : instance(std::make_unique<CEffectNodeInstance>(*other.instance)), inputs(other.inputs) {}
    EffectGraphNode(EffectGraphNode&&) = default;
    EffectGraphNode& operator=(EffectGraphNode&&) = default;

    std::unique_ptr<CEffectNodeInstance> instance;  // hosts hold on to it while the graph changes
    std::vector<EffectLink> inputs;                 // one for each pin
};

// The nodes of an effect. Each stands behind those that it reads, so walks go through the list and not from link to
// link.
struct EffectGraph {
    CRefString name;
    CRefStringW description;
    std::vector<EffectGraphNode> nodes;
};

// The form of the library's file: attributes and the element "Nodes" of an element "Effect". Reading throws
// EffectError.
EffectGraph readEffectGraph(const xml::CXmlNodeElement& effect);
void writeEffectGraph(const EffectGraph& graph, xml::CXmlNodeElement& effect);
// What reading has passed over, in the words that people read: values that a node does not have, and nodes too many.
std::vector<std::string> findOverlooked(const EffectGraph& graph, const xml::CXmlNodeElement& effect);

// Throws EffectError for a graph that could not be read again, or lacks a link that it needs.
void checkEffectGraph(const EffectGraph& graph);

// The node and all that it reads, directly or not: true for each.
std::vector<bool> findSources(const EffectGraph& graph, uint32_t node);

}  // namespace renderer
