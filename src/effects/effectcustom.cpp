/*
 * Makes effects of node graphs. The base class derives parameter values, summary and streams from
 * the graph once, in its constructor, while the short identifier and the textures are worked out
 * when first asked for and then kept. As the graph stays the same, none of this has to be renewed.
 * CEffectCustom adds reading, saving and editing, where an edit begins with a builder made from
 * the graph, and CEffectDiffuse supplies a graph that is written in code.
 */
#include "effects/effectcustom.h"

#include "effects/effectbuilder.h"
#include "effects/effectlibrary.h"
#include "effects/effects.h"
#include "effects/passes/passprogram.h"
#include "effects/passes/pregeneration.h"
#include "foundation/hashes.h"
#include "foundation/identifiers.h"
#include "foundation/text.h"
#include "foundation/values.h"

#include <cstring>

namespace renderer {

namespace {

// The counterpart of what save writes. A missing entry and one that is not base 36 both end in
// EffectError, so no effect exists without a version.
uint64_t readVersion(const xml::CXmlNodeElement& effect) {
    const WText* text = effect.findNamedEntry(u"VersionID");
    if (!text) throw EffectError("no library identifier found");
    uint64_t version;
    if (!parseBase36(*text, version)) throw EffectError("invalid library identifier");
    return version;
}

PregenOptions readOptions(const xml::CXmlNodeElement& effect) {
    PregenOptions options;
    options.read(effect);
    return options;
}

// Throws for a graph that a host has not finished.
const EffectGraph& checked(const EffectGraph& graph) {
    checkEffectGraph(graph);
    return graph;
}

// A graph that is edited by hand, or copied to another effect, may keep its version: its shaders must not be taken for
// the old ones.
uint64_t digestOf(uint64_t version, const EffectGraph& graph) {
    xml::CXmlNodeElement effect(u"Effect");
    writeEffectGraph(graph, effect);
    // The version comes first in the hashed bytes, so equal nodes under two versions give
    // different digests.
    std::string bytes(reinterpret_cast<const char*>(&version), sizeof version);
    // Only the Nodes element is hashed: whatever else writeEffectGraph puts into the effect does
    // not alter the digest.
    bytes += xml::writeDocument({std::make_unique<xml::CXmlNodeElement>(*effect.findElement(u"Nodes"))});
    const MD5Digest digest = computeMD5(bytes.data(), bytes.size());
    uint64_t result;
    std::memcpy(&result, digest.data(), sizeof result);
    // The result is the first eight bytes of the MD5, with 0 turned into 1, so callers never get
    // 0.
    return result != 0 ? result : 1;
}

// What people know of an effect when they look at a surface.
class Sampler final : public CEffectSampler {
public:
    Sampler(const CEffectCustomBase& effect, const CEffectParameters& material)
        : alpha_(makeProgram(effect, RenderKind::sampledAlpha, material)),
          color_(makeProgram(effect, RenderKind::sampledColor, material)) {}

    // An empty alpha program means that alpha is the same everywhere. sampleAlpha then falls back
    // to 1 if the program yields nothing.
    bool isVarying() const override { return !alpha_.isEmpty(); }
    float sampleAlpha(const ICoordSource& point) const override {
        return alpha_.run(point).value_or(ColorRGBA{1, 1, 1, 1}).r;
    }
    ColorRGB sampleColor(const ICoordSource& point) const override {
        const ColorRGBA color = color_.run(point).value_or(ColorRGBA());
        return {color.r, color.g, color.b};
    }

private:
    static EffectProgram makeProgram(const CEffectCustomBase& effect, RenderKind output,
                                     const CEffectParameters& material) {
        // The bindings lead each node's parameters to the values of the material, or to the node's
        // own.
        return {effect.graph(), output, effect.values().bindings, material, effect.effects().textures().library()};
    }

    EffectProgram alpha_, color_;
};

}  // namespace

// The argument is moved into graph_, and what follows is derived from the member, not from the
// emptied argument. Members are initialized in the order of the class, so graph_ must stay
// declared before values_, summary_, streams_ and lightmapTypes_. getStreams is qualified because
// the method of that name would hide the function.
CEffectCustomBase::CEffectCustomBase(Effects& effects, uint64_t identifier, EffectGraph graph, uint64_t version)
    : effects_(effects),
      identifier_(identifier),
      version_(version),
      graph_(std::move(graph)),
      values_(graph_),
      summary_(graph_, effects.core().getProfile()),
      streams_(renderer::getStreams(graph_)),
      lightmapTypes_(getLightmapTypes(graph_)),
      passPrograms_(std::make_unique<PassPrograms>()) {}

// Defined here and not in the header, where PassPrograms is only declared: unique_ptr needs the
// whole type to delete it.
CEffectCustomBase::~CEffectCustomBase() = default;

uint32_t CEffectCustomBase::shortIdentifier() const {
    // The digest is computed and the log line written once for each effect object, as the result
    // is kept.
    if (!shortIdentifier_) {
        shortIdentifier_ = effects_.shaders().customCache().getShortIdentifier(digestOf(version_, graph_));
        effects_.core().log(
            "Effect '" + uint64ToBase36(identifier_) + "' short id: " + uint64ToBase36(*shortIdentifier_),
            LogLevel::statistics);
    }
    return *shortIdentifier_;
}

std::span<const TextureSourcePtr> CEffectCustomBase::textures() const {
    if (!textures_.empty()) return textures_;
    Textures& textures = effects_.textures();
    // Fixed textures come first, then the computed ones by their number. With two fixed textures,
    // computed number 1 goes to slot 3.
    std::vector<TextureSourcePtr> sources(values_.fixedTextures.size() + summary_.customTextures.size());
    std::ranges::transform(values_.fixedTextures, sources.begin(), [&](uint64_t texture) {
        return textures.library().getTexture(texture, true)->createInstance();
    });
    for (const auto& [name, number] : summary_.customTextures) {
        const TexturePtr texture = textures.manager().getProceduralTexture(name);
        if (!texture)
            effects_.core().log("Effect \"" + std::string(std::string_view(graph_.name)) +
                                    "\" shows the computed texture \"" + std::string(std::string_view(name)) +
                                    "\", which tex/procedural.xml does not have",
                                LogLevel::error);
        // A missing texture still takes its slot, with the placeholder in it, so the numbers that
        // shaders use for the others remain right.
        CTextureBase& shown = texture ? *texture : textures.manager().textureNotFoundPlaceholder();
        sources[values_.fixedTextures.size() + number] = shown.createInstance();
    }
    // Stored only when the list is complete. If loading throws halfway, the member is still empty
    // and the next call starts again.
    textures_ = std::move(sources);
    return textures_;
}

void CEffectCustomBase::initParameterValues(CEffectStatParameters& values, CEffectImpl* previous,
                                            Textures& textures) const {
    // Without a previous effect there are no old keys to match, and the material gets the defaults
    // of this one.
    adaptValues(values_, previous ? previous->getInterface() : nullptr, values,
                [&](uint64_t texture) { return textures.library().getTexture(texture, true); });
}

std::unique_ptr<CEffectSampler> CEffectCustomBase::createSampler(const CEffectParameters& material) {
    return std::make_unique<Sampler>(*this, material);
}

CEffectImpl::RenderKinds CEffectCustomBase::getRenderKinds() const {
    return {.opaque = summary_.rendersOpaque(), .blended = summary_.rendersBlended()};
}

// An entry that the graph does not project with has no record in the summary, and gives 0.
uint32_t CEffectCustomBase::getProjectionUsage(uint32_t entry) const {
    const auto found = summary_.projections.find(entry);
    return found == summary_.projections.end() ? 0 : found->second;
}

void* CEffectCustomBase::query(uint32_t wanted) {
    // The cast must come before the pointer turns into void*: with several base classes their
    // addresses within the object differ, and the caller takes the result for exactly the
    // interface it asked for.
    if (wanted == CEffectImpl::id) return static_cast<CEffectImpl*>(this);
    return wanted == IEffectBase::id ? static_cast<IEffectBase*>(this) : nullptr;
}

IEffectLibrary* CEffectCustomBase::getLibrary() {
    return &effects_.library();
}

IEffectIntParamInfo* CEffectCustomBase::getIntParamInfo(uint32_t index) {
    if (index >= values_.longs.list.size()) return nullptr;
    // The declaration remembers the first node that offered the key, and the place among that
    // node's parameters of this type. That node describes the parameter for all that share it.
    const auto& declaration = values_.longs.list[index];
    return declaration.node->getIntParameterInfo(declaration.index);
}

IEffectVectorParamInfo* CEffectCustomBase::getVectorParamInfo(uint32_t index) {
    if (index >= values_.vectors.list.size()) return nullptr;
    const auto& declaration = values_.vectors.list[index];
    return declaration.node->getVectorParameterInfo(declaration.index);
}

bool CEffectCustomBase::pregenerate() {
    // With pregeneration switched off there is nothing to do, which counts as success.
    return !pregenOptions().isEnabled || pregenerateShaders(*this);
}

// Custom effects

CEffectCustom::CEffectCustom(Effects& effects, uint64_t identifier, const xml::CXmlNodeElement& element,
                             std::function<void()> changed)
    // With braces it is read in this order: of two faults, that of the graph is told.
    : CEffectCustomBase{effects, identifier, readEffectGraph(element), readVersion(element)},
      pregen_(readOptions(element), std::move(changed)) {}

// Each effect made this way gets a newly generated version, even if its graph equals an older one.
// An unfinished graph throws in checked, before the base is built.
CEffectCustom::CEffectCustom(Effects& effects, uint64_t identifier, const EffectGraph& graph,
                             const PregenOptions& options, std::function<void()> changed)
    : CEffectCustomBase(effects, identifier, checked(graph), generateUID64Large()),
      pregen_(options, std::move(changed)) {}

void* CEffectCustom::query(uint32_t wanted) {
    if (wanted == IEffectCustom::id) return static_cast<IEffectCustom*>(this);
    // The options are a member and not a base class, so this answers with another object than the
    // effect.
    if (wanted == IEffectPregen::id) return getPregen();
    return CEffectCustomBase::query(wanted);
}

IEffectBuilder* CEffectCustom::edit() {
    // The builder is created for the caller, and the effect keeps no pointer to it.
    return new CEffectBuilder(getLibrary(), graph(), pregenOptions());
}

void CEffectCustom::save(xml::CXmlNodeElement& element) const {
    element.addAttribute(u"ID", uint64ToBase36W(getID()));
    writeEffectGraph(graph(), element);
    pregen_.options().write(element);
    // The version is written as it is, not renewed: a saved effect that is read again has the same
    // digest while its nodes stay the same.
    element.addAttribute(u"VersionID", uint64ToBase36W(version()));
}

// The built-in one

namespace {

EffectGraph makeDiffuseGraph() {
    struct Node {
        uint32_t kind;
        // A position in the table below, counted from 0, or -1 for a node without a link.
        int32_t source;  // of its first input
    };
    constexpr Node nodes[] = {
        {14, -1},  // "UV"
        {1, 0},    // "RGB sampler"
        {150, 1},  // "Lighting: Diffuse"
        {202, 2},  // "RGB output"
        {204, 2},  // the same for mirrors and water
        {250, 1},  // "Sampler: RGB"
    };
    EffectGraph graph;
    graph.name = "Diffuse";
    for (const auto& [kind, source] : nodes) {
        EffectGraphNode& node = graph.nodes.emplace_back(*findEffectNode(kind));
        // Only the node of the link is set, so its output stays the default one. The row {150, 1}
        // thus reads from the second row, and both {202, 2} and {204, 2} read from the third.
        if (source >= 0) node.inputs[0].node = source;
    }
    return graph;
}

}  // namespace

// The version is always 1, but the nodes are hashed as well, so a change of the table above still
// leads to another digest.
CEffectDiffuse::CEffectDiffuse(Effects& effects) : CEffectCustomBase(effects, identifier, makeDiffuseGraph(), 1) {}

// Made anew at each call, since this effect has no stored options that a host could change.
PregenOptions CEffectDiffuse::pregenOptions() const {
    PregenOptions options;
    options.dirLights = 4;
    return options;
}

void* CEffectDiffuse::query(uint32_t wanted) {
    if (wanted == IEffectDiffuse::id) return static_cast<IEffectDiffuse*>(this);
    if (wanted == IEffectBuiltin::id) return static_cast<IEffectBuiltin*>(this);
    return CEffectCustomBase::query(wanted);
}

}  // namespace renderer
