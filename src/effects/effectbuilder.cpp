/*
 * Edits a graph of nodes in place for a host. A link is kept at the input that reads it and names
 * its source by position, so whatever moves nodes must also renumber links. link and moveLink
 * check everything first, with EffectError thrown inside orReport, and only then call setLink,
 * which keeps sources ahead of their readers and tells the host the new positions. The other calls
 * that take a node or input index the graph directly and need numbers that exist.
 */
#include "effects/effectbuilder.h"

#include "foundation/errors.h"

#include <algorithm>
#include <numeric>

namespace renderer {

namespace {

template <typename Visit>
void forEachLink(EffectGraph& graph, const Visit& visit) {
    for (EffectGraphNode& node : graph.nodes)
        for (EffectLink& link : node.inputs) visit(link);
}

EffectLink linkFrom(uint32_t source, uint32_t output) {
    return {static_cast<int32_t>(source), output};
}

}  // namespace

CEffectBuilder::CEffectBuilder(IEffectLibrary* library, const EffectGraph& graph, const PregenOptions& options)
    : library_(library), graph_(graph), pregen_(options, [this] { isModified_ = true; }) {}

// What is not the builder itself is asked of pregen_, so a host can get from the builder to its
// shader options.
void* CEffectBuilder::query(uint32_t wanted) {
    return wanted == id ? static_cast<void*>(this) : pregen_.query(wanted);
}

void CEffectBuilder::setName(const char* name) {
    graph_.name = name;
    isModified_ = true;
}

void CEffectBuilder::setDescription(const WChar* description) {
    graph_.description = description;
    isModified_ = true;
}

int32_t CEffectBuilder::findNode(IEffectNodeInstance* instance) {
    const auto found =
        std::ranges::find(graph_.nodes, instance, [](const EffectGraphNode& node) { return node.instance.get(); });
    return found == graph_.nodes.end() ? -1 : static_cast<int32_t>(found - graph_.nodes.begin());
}

// Only the type ID of `kind` is used: the node is made from the entry that findEffectNode has for
// it. It goes to the end, so earlier numbers stay valid.
uint32_t CEffectBuilder::addNode(IEffectNode* kind) {
    graph_.nodes.emplace_back(*findEffectNode(kind->getTypeID()));
    isModified_ = true;
    return getNodeCount() - 1;
}

void CEffectBuilder::removeNode(uint32_t node) {
    graph_.nodes.erase(graph_.nodes.begin() + node);
    const auto removed = static_cast<int32_t>(node);
    // Links to the removed node are cleared, and those to later nodes move down by one. With node
    // 2 removed, a link to 4 becomes 3, one to 2 is reset and one to 1 stays.
    forEachLink(graph_, [&](EffectLink& link) {
        if (link.node == removed)
            link = {};
        else if (link.node > removed)
            --link.node;
    });
    isModified_ = true;
}

void CEffectBuilder::setNodePosition(uint32_t node, int32_t x, int32_t y) {
    CEffectNodeInstance& instance = *graph_.nodes[node].instance;
    // A host may report the same place again: that does not count as a change.
    if (instance.x == x && instance.y == y) return;
    instance.x = x;
    instance.y = y;
    isModified_ = true;
}

bool CEffectBuilder::getLink(uint32_t node, uint32_t input, uint32_t* source, uint32_t* output) {
    const EffectLink& link = graph_.nodes[node].inputs[input];
    // Without a link, `source` and `output` are left as they were.
    if (!link.isConnected()) return false;
    *source = static_cast<uint32_t>(link.node);
    *output = link.output;
    return true;
}

void CEffectBuilder::requireInput(uint32_t node, uint32_t input) const {
    if (node >= graph_.nodes.size() || input >= graph_.nodes[node].inputs.size())
        throw EffectError("there is no such pin");
}

void CEffectBuilder::requirePins(uint32_t target, uint32_t input, uint32_t source, uint32_t output) const {
    requireInput(target, input);
    if (source >= graph_.nodes.size() || output >= graph_.nodes[source].instance->node().outputCount())
        throw EffectError("there is no such pin");
    if (target == source) throw EffectError("can't link pins of the same node");
}

// Indexes by both ends of the link without looking, so requirePins has to come first.
void CEffectBuilder::checkLink(uint32_t target, uint32_t input, const EffectLink& link) const {
    const CEffectNode& source = graph_.nodes[link.node].instance->node();
    if (!graph_.nodes[target].instance->node().accepts(input, source, link.output))
        throw EffectError("can't connect pins of these types");
    // The flags mark what the source node reads, directly or through others. If the target is
    // among them, the new link would close a circle.
    const std::vector<bool> isSource = findSources(graph_, link.node);
    if (isSource[target]) throw EffectError("this will create cyclic dependency");
}

bool CEffectBuilder::link(uint32_t target, uint32_t input, uint32_t source, uint32_t output, uint32_t* newNumbers,
                          IErrorSink* sink) {
    return orReport(sink, [&] {
        requirePins(target, input, source, output);
        if (graph_.nodes[target].inputs[input].isConnected())
            throw EffectError("can't link more than one node to input pin");
        checkLink(target, input, linkFrom(source, output));
        setLink(target, input, linkFrom(source, output), newNumbers);
        return true;
    });
}

bool CEffectBuilder::moveLink(uint32_t oldTarget, uint32_t oldInput, uint32_t newTarget, uint32_t newInput,
                              uint32_t source, uint32_t output, uint32_t* newNumbers, IErrorSink* sink) {
    return orReport(sink, [&] {
        requireInput(oldTarget, oldInput);
        requirePins(newTarget, newInput, source, output);
        checkLink(newTarget, newInput, linkFrom(source, output));
        // The old link goes only when all checks have passed, so a refused move leaves the graph
        // as it was.
        graph_.nodes[oldTarget].inputs[oldInput] = {};
        setLink(newTarget, newInput, linkFrom(source, output), newNumbers);
        return true;
    });
}

// Where the target stands before its new source, the source moves in front of it, with all that it reads.
void CEffectBuilder::setLink(uint32_t target, uint32_t input, const EffectLink& link, uint32_t* newNumbers) {
    // order[i] is the old number of the node that will stand at i.
    std::vector<uint32_t> order(graph_.nodes.size());
    std::iota(order.begin(), order.end(), 0);
    const std::vector<bool> isSource = findSources(graph_, link.node);
    // The partition is stable, so both groups keep their inner order. With target 1, source 3 and
    // 3 reading 2, the order 0 1 2 3 4 becomes 0 2 3 1 4. Nodes between that read the target are
    // no sources, or there would be a cycle, and so they stay behind it.
    if (static_cast<int32_t>(target) < link.node)
        std::stable_partition(order.begin() + target, order.begin() + link.node + 1,
                              [&](uint32_t node) { return isSource[node]; });

    // Stored with the old number of its source, before the nodes move: the pass over all links
    // below renumbers it with the rest.
    graph_.nodes[target].inputs[input] = link;
    std::vector<EffectGraphNode> nodes;
    nodes.reserve(order.size());
    for (uint32_t i = 0; i < order.size(); ++i) {
        nodes.push_back(std::move(graph_.nodes[order[i]]));
        // Indexed by old number, so the array needs a place for each node. It is filled even when
        // nothing moves.
        newNumbers[order[i]] = i;
    }
    graph_.nodes = std::move(nodes);
    forEachLink(graph_, [&](EffectLink& moved) {
        if (moved.isConnected()) moved.node = static_cast<int32_t>(newNumbers[moved.node]);
    });
    isModified_ = true;
}

void CEffectBuilder::unlink(uint32_t node, uint32_t input) {
    graph_.nodes[node].inputs[input] = {};
    isModified_ = true;
}

uint32_t CEffectBuilder::countLinksFrom(uint32_t source, uint32_t output) {
    uint32_t count = 0;
    forEachLink(graph_, [&](const EffectLink& link) { count += link == linkFrom(source, output); });
    return count;
}

void CEffectBuilder::unlinkAllFrom(uint32_t source, uint32_t output) {
    forEachLink(graph_, [&](EffectLink& link) {
        if (link == linkFrom(source, output)) link = {};
    });
    isModified_ = true;
}

}  // namespace renderer
