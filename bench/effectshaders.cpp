/*
 * Times making the shaders of a pass from an effect graph against the compiler alone on the same
 * texts. One good pass yields the final pixel text and the two profiles. The other two texts come
 * from passes that are made to fail: a wrapper around the graph's node code slips in a line that
 * cannot compile, and the text is cut out of the error. These steps run once, before the timing.
 */
#include "effects/effectsummary.h"
#include "effects/fogproviders.h"
#include "effects/graphshaders.h"
#include "effects/transformprovider.h"

#include "benchhost.h"
#include "figure.h"

using namespace renderer;

namespace {

// A relief with highlights, whose shaders are among the longest.
EffectGraph makeGraph() {
    EffectGraph graph;
    // Gives back the index of the new node for later nodes to link to. Inner calls run first, so
    // kind 14 becomes node 0, kind 1 node 1, kind 156 node 2 and kind 202 node 3.
    const auto add = [&](uint32_t kind, std::initializer_list<int32_t> inputs) {
        EffectGraphNode& node = graph.nodes.emplace_back(*findEffectNode(kind));
        std::ranges::transform(inputs, node.inputs.begin(), [](int32_t source) { return EffectLink{source}; });
        return static_cast<int32_t>(graph.nodes.size() - 1);
    };
    const int32_t texture = add(1, {add(14, {})});
    add(202, {add(156, {texture, texture})});
    return graph;
}

struct Generator {
    GeneratedPass generate(const IShaderNodes& nodes) const {
        const CShaderGenContext::Inputs inputs = {summary.customTextures, summary.lightInputs, 0};
        const ShaderInputs variant = {.nodes = nodes,
                                      .inputs = inputs,
                                      .streams = summary.streams,
                                      .floatCount = static_cast<uint32_t>(values.floats.list.size()),
                                      .textureCount = static_cast<uint32_t>(values.textures.list.size()),
                                      .profile = core.getProfile(),
                                      .fog = fog,
                                      .transform = transform,
                                      .lights = lights};
        const auto output = static_cast<uint32_t>(summary.color.node);
        return generatePass(core, core.vfs(), variant, {.node = output}, {.counts = lights}, true).value();
    }

    Core& core;
    // Members are initialised in this order, so the graph has to stand before the values and the
    // summary, which are built from it. Generator{core} gives the core alone and leaves the rest
    // to these defaults.
    const EffectGraph graph = makeGraph();
    const EffectValues values{graph};
    const EffectSummary summary{graph, core.getProfile()};
    const CFogProvider fog{FogType::linear};
    const CTransformProviderSimple transform = {};
    const LightCounts lights = {.lights = 2};
};

// Adds a mistake to the code of one stage: the compiler then gives back the text that it was to compile.
class Mistake final : public IShaderNodes {
public:
    Mistake(const IShaderNodes& nodes, bool ofVertices) : nodes_(nodes), ofVertices_(ofVertices) {}

    std::string findText(const Generator& generator) const {
        try {
            generator.generate(*this);
        } catch (const CShaderCompiler::CompileError& error) {
            std::string text = error.what();
            // What stays begins on the line after the one with "Shader body". Without that heading
            // the result is empty, since erasing up to npos removes the whole text.
            text.erase(0, text.find("Shader body"));
            text.erase(0, text.find('\n') + 1);
            // The line went in once for each node written, so it is cut out until none is left.
            for (size_t at; (at = text.find(mistake)) != std::string::npos;) text.erase(at, mistake.size());
            return text;
        }
        throw std::runtime_error("a mistake was compiled");
    }

private:
    static constexpr std::string_view mistake = "mistake;\n";

    std::span<const Link> getLinks(uint32_t node) const override { return nodes_.getLinks(node); }
    uint32_t countOutputs(uint32_t node) const override { return nodes_.countOutputs(node); }
    void writeCode(uint32_t node, Run& run) const override {
        (ofVertices_ ? run.vertex : run.pixel) += mistake;
        // The node's own code follows the inserted line. Links and output counts pass through
        // unchanged, so the rest of the text stays as it was.
        nodes_.writeCode(node, run);
    }

    const IShaderNodes& nodes_;
    const bool ofVertices_;
};

}  // namespace

// The shaders of a pass from its graph, against the compiler with the same texts: all pixel code to find out what it
// reads, then what is left of it, then the vertex code.
FIGURE("effects.generate", 1.5) {
    BenchHost host;
    const auto opened = host.open();
    Core& core = static_cast<CRenderer&>(*opened).core();
    const Generator generator{core};
    const GraphShaders nodes(generator.graph, generator.values.bindings);
    const GeneratedPass pass = generator.generate(nodes);
    // A mistake in the pixel code already stops the first compile, so this is the full pixel text;
    // pass.pixelText is what is left of it.
    const std::string firstText = Mistake(nodes, false).findText(generator);
    const std::string vertexText = Mistake(nodes, true).findText(generator);

    const auto ours = [&] { generator.generate(GraphShaders(generator.graph, generator.values.bindings)); };
    const auto theirs = [&] {
        CShaderCompiler compiler(core, core.vfs());
        compiler.compileForMaxPixelProfile(firstText, true);
        compiler.compileOrThrow(pass.pixelText, pass.pixelProfile.name);
        compiler.compileOrThrow(vertexText, pass.vertexProfile.name);
    };
    bench::remark("effects.generate: the compiler alone takes " + std::to_string(bench::milliseconds(theirs)) + " ms");
    return bench::ratio(ours, theirs);
}
