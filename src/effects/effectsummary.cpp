/*
 * Works out what an effect graph needs and can do. EffectSummary picks the best output node for
 * each kind of rendering, then walks back through the nodes that feed it to collect streams, light
 * inputs, projections and custom textures. EffectProgram instead turns the nodes behind one output
 * into a list of steps, which run() evaluates for a single point. Both rely on nodes standing
 * after those that they read from.
 */
#include "effects/effectsummary.h"

#include <algorithm>
#include <set>

namespace renderer {

namespace {

// Gives -1 when no node can serve. Of equal ratings the first wins: with none, 2, 5 and 5 the
// result is node 2.
int32_t findOutput(const EffectGraph& graph, RenderKind kind, const CProfile& profile) {
    int32_t best = -1;
    std::optional<int32_t> bestRating;
    for (size_t i = 0; i < graph.nodes.size(); ++i) {
        const std::optional<int32_t> rating = rateOutput(*graph.nodes[i].instance, kind, profile);
        if (rating <= bestRating) continue;  // none is less than any
        best = static_cast<int32_t>(i);
        bestRating = rating;
    }
    return best;
}

// Keeps the list sorted and free of duplicates, which the search relies on at the next call.
template <typename T>
void insertSorted(std::vector<T>& values, const T& value) {
    const auto place = std::ranges::lower_bound(values, value);
    if (place == values.end() || *place != value) values.insert(place, value);
}

template <typename Visit>
void forEachSource(const EffectGraph& graph, int32_t output, const Visit& visit) {
    if (output < 0) return;
    const std::vector<bool> isSource = findSources(graph, output);
    // Goes from the output down to node 0, so the output itself comes first. The numbers of custom
    // textures depend on this order.
    for (uint32_t i = output + 1; i-- > 0;)
        if (isSource[i]) visit(*graph.nodes[i].instance);
}

}  // namespace

EffectSummary::EffectSummary(const EffectGraph& graph, const CProfile& profile)
    : color(findColor(graph, RenderKind::color, profile)),
      planarColor(findColor(graph, RenderKind::planarColor, profile)),
      fog(findOutput(graph, RenderKind::fog, profile)),
      normal(findOutput(graph, RenderKind::normal, profile)),
      rBuffer(findOutput(graph, RenderKind::rBuffer, profile)) {
    for (const int32_t output : {color.node, planarColor.node, fog, normal, rBuffer})
        addSources(graph, output, profile);
    // Textures are numbered across these three outputs in this order. Changing it would give the
    // same names other numbers.
    for (const int32_t output : {color.node, planarColor.node, rBuffer}) addCustomTextures(graph, output);
}

EffectSummary::ColorOutput EffectSummary::findColor(const EffectGraph& graph, RenderKind kind,
                                                    const CProfile& profile) const {
    ColorOutput output{.node = findOutput(graph, kind, profile)};
    // Without a node the other members keep their defaults, and the node stays -1 as a sign of
    // that.
    if (output.node < 0) return output;
    const CEffectNodeInstance& node = *graph.nodes[output.node].instance;
    output.alpha = getAlphaMode(node);
    output.isPremultiplied = isPremultiplied(node);
    output.sides = getSides(node, profile);
    forEachSource(graph, output.node,
                  [&](const CEffectNodeInstance& source) { output.usesLighting |= !source.kind().bakedLight.empty(); });
    return output;
}

void EffectSummary::addSources(const EffectGraph& graph, int32_t output, const CProfile& profile) {
    forEachSource(graph, output, [&](const CEffectNodeInstance& node) {
        for (const uint32_t stream : node.getStreams()) insertSorted(streams, stream);
        for (const LightmapType& type : node.getLightmapTypes())
            insertSorted(lightInputs, {type, profile.variant() == CProfile::plain && !type.isDirection()});
        // Projections count from 1 in the node and from 0 here. Uses are bits that add up: nodes
        // with uses 1 and 2 on the same projection leave 3.
        if (node.kind().projectionUse != 0) projections[node.number("Projection") - 1] |= node.kind().projectionUse;
    });
}

void EffectSummary::addCustomTextures(const EffectGraph& graph, int32_t output) {
    forEachSource(graph, output, [&](const CEffectNodeInstance& node) {
        for (const Setting& setting : node.kind().settings)
            if (setting.role == Setting::textureName)
                customTextures.try_emplace(std::string(node.text(setting.name)),
                                           static_cast<uint32_t>(customTextures.size()));
    });
}

bool EffectSummary::rendersBlended() const {
    return color.alpha == AlphaMode::blended || planarColor.alpha == AlphaMode::blended;
}

// Not the opposite of rendersBlended: an effect with blended color and a fog output is both. A
// normal output alone doesn't count.
bool EffectSummary::rendersOpaque() const {
    const auto isOpaque = [](const ColorOutput& output) {
        return output.node >= 0 && output.alpha != AlphaMode::blended;
    };
    return isOpaque(color) || isOpaque(planarColor) || fog >= 0 || rBuffer >= 0;
}

// Unlike the summary, this takes in every node of the graph, whether or not an output uses it.
std::vector<uint32_t> getStreams(const EffectGraph& graph) {
    std::vector<uint32_t> streams;
    for (const EffectGraphNode& node : graph.nodes)
        for (const uint32_t stream : node.instance->getStreams()) insertSorted(streams, stream);
    return streams;
}

std::vector<LightmapType> getLightmapTypes(const EffectGraph& graph) {
    std::vector<LightmapType> types;
    for (const EffectGraphNode& node : graph.nodes)
        for (const LightmapType& type : node.instance->getLightmapTypes()) insertSorted(types, type);
    return types;
}

// Takes the first node that renders the output, without rating by profile. If there is none, no
// steps are made and run() has no color to give. The bindings are indexed like the nodes of the
// graph.
EffectProgram::EffectProgram(const EffectGraph& graph, RenderKind output, const std::vector<NodeBindings>& bindings,
                             const CEffectStatParameters& material, CTextureLibrary& textures) {
    const auto found = std::ranges::find(graph.nodes, output,
                                         [](const EffectGraphNode& node) { return node.instance->node().renders(); });
    if (found == graph.nodes.end()) return;
    const auto last = static_cast<uint32_t>(found - graph.nodes.begin());
    const std::vector<bool> isSource = findSources(graph, last);

    // Where the values of each node begin in one common array. If nodes 0 and 1 have one and two
    // outputs, node 1 begins at 1 and node 2 at 3, and a link to output 1 of node 1 becomes index
    // 2. The entry of a linked node must be filled before it is read.
    std::vector<uint32_t> firstOutputs(last + 1);
    for (uint32_t i = 0; i <= last; ++i) {
        if (!isSource[i]) continue;
        const EffectGraphNode& node = graph.nodes[i];
        Step step{node.instance->kind().evaluate,
                  prepareNode(*node.instance, bindings[i], material, textures),
                  {-1, -1, -1, -1},
                  valueCount_};
        std::ranges::transform(node.inputs, step.inputs.begin(), [&](const EffectLink& link) {
            return link.isConnected() ? static_cast<int32_t>(firstOutputs[link.node] + link.output) : -1;
        });
        steps_.push_back(std::move(step));
        firstOutputs[i] = valueCount_;
        valueCount_ += static_cast<uint32_t>(node.instance->node().outputCount());
    }
    // The output node comes last and adds nothing to the count itself, so it writes into this
    // extra place, where run() picks up the color.
    ++valueCount_;  // outputs have no pin for their value
}

std::optional<ColorRGBA> EffectProgram::run(const CEffectSampler::ICoordSource& point) const {
    std::vector<NodeValue> values(valueCount_);
    for (const Step& step : steps_) {
        Evaluation evaluation{{}, step.data, point};
        // Unconnected inputs become null. The array keeps its size throughout, so pointers into it
        // hold while the steps fill it.
        std::ranges::transform(step.inputs, evaluation.inputs.begin(),
                               [&](int32_t input) { return input < 0 ? nullptr : &values[input]; });
        // A node without an evaluation function, or one that fails, leaves the whole point without
        // a color.
        if (!step.evaluate || !step.evaluate(evaluation, &values[step.firstOutput])) return std::nullopt;
    }
    if (values.empty()) return std::nullopt;
    return values.back().color;
}

}  // namespace renderer
