/*
 * Finds the shader records that draw a variant of an effect, one for each pass, and generates
 * those the cache lacks. A request becomes a key, and the cache is read pass by pass until the
 * records together take all lights. If that falls short, a generator spreads the lights over
 * passes, compiles them, and the result is stored under the same keys and read again. The key
 * builder is shared along this path: whoever appends the part for a pass cuts it off again before
 * the next use.
 */
#include "effects/shadervariant.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/graphshaders.h"
#include "effects/passrecord.h"
#include "shaders/cachekeys.h"
#include "shaders/shaders.h"

#include <algorithm>

namespace renderer {

namespace {

// Lookup and generator both stop here. A variant that fills all eight passes counts as complete
// even if lights are left over, so it is not searched any further.
constexpr uint32_t maxPasses = 8;

// In this order passes take them.
constexpr uint32_t LightCounts::*lightKinds[] = {&LightCounts::lights, &LightCounts::pointLights,
                                                 &LightCounts::lightmaps, &LightCounts::vertexLightmaps};

using PassRecord = std::shared_ptr<const DBEffectData>;

// Surfaces with one side leave it to the view which faces are drawn. All others
// have records of their own for mirrored views.
bool choosesFaces(const EffectVariant& variant) {
    return variant.request.isBackSide || variant.request.isTwoSided;
}

// Keys: a part for the variant, then one for the pass.

void appendVariant(CIDBuilder& key, const EffectVariant& variant) {
    const PassRequest& request = variant.request;
    // Variants with a single pass leave fog, lights and the planar flag out of the key, so
    // requests that differ only in these share their records.
    if (variant.singlePass) {
        key.appendStar();
        key.addCode(static_cast<uint8_t>(*variant.singlePass));
        key.addCode(static_cast<uint8_t>(variant.transformProvider));
    } else {
        key.addCode(static_cast<uint8_t>(request.fogType));
        key.addCode(static_cast<uint8_t>(variant.transformProvider));
        key.addCode(request.isPlanar);
        for (const auto kind : lightKinds) key.addCode(static_cast<uint8_t>(variant.lights.*kind));
        key.appendFlag(request.isPlanar);
        // Two flags in one code: 1 for the distance plane, 2 for the back side, 3 for both.
        key.addCode(static_cast<uint8_t>(request.hasDistancePlane | request.isBackSide << 1));
    }
    key.appendRaw(variant.switches);
}

// Where the variant does not choose faces, isMirrored is ignored, and both kinds of view read the
// same record.
void appendPass(CIDBuilder& key, const EffectVariant& variant, size_t pass, bool isMirrored) {
    if (!variant.singlePass) key.addCode(static_cast<uint8_t>(pass));
    if (choosesFaces(variant)) key.appendFlag(isMirrored);
}

// The cache

CDBEffects& cacheOf(const EffectVariant& variant) {
    return *variant.effect.effects().shaders().getEffectsDB(variant.profile.cacheIndex());
}

// The passes run from the first one without a gap. If isComplete is false, they are those before
// the first record that is absent or can't be used.
struct CachedVariant {
    std::vector<PassRecord> passes;
    bool isComplete = false;
};

// Nothing unless the record can be drawn: cache files may be damaged, and the
// shaders gone.
std::optional<LightCounts> checkRecord(const EffectVariant& variant, size_t pass, const EffectRecord& record) {
    Shaders& shaders = variant.effect.effects().shaders();
    if (!shaders.vertexShaders(record.vertexLevel).getShader(record.vertexShader)) return {};
    if (!shaders.pixelShaders(record.pixelLevel).getShader(record.pixelShader)) return {};
    return checkProgram(record.program, variant.shapeOf(pass), variant.lights);
}

CachedVariant findCached(const EffectVariant& variant, CIDBuilder& key) {
    CachedVariant found;
    LightCounts taken;
    const size_t length = key.text().size();
    while (!found.isComplete) {
        const size_t pass = found.passes.size();
        appendPass(key, variant, pass, variant.request.isMirrored);
        PassRecord record = cacheOf(variant).find(key.text());
        key.truncate(length);
        // The record itself tells how many lights its pass takes. With 7 lights and records for 3,
        // 3 and 1, the sum reaches 7 at the third pass and the search ends.
        const auto lights = record ? checkRecord(variant, pass, record->record) : std::nullopt;
        if (!lights) break;
        for (const auto kind : lightKinds) taken.*kind += (*lights).*kind;
        found.passes.push_back(std::move(record));
        found.isComplete = taken == variant.lights || found.passes.size() == maxPasses;
    }
    return found;
}

// Generating

CShaderGenContext::Inputs inputsOf(const EffectVariant& variant) {
    return {variant.summary.customTextures, variant.summary.lightInputs,
            static_cast<uint32_t>(variant.effect.values().fixedTextures.size())};
}

ShaderVariant shadersOf(const EffectVariant& variant, const GraphShaders& nodes,
                        const CShaderGenContext::Inputs& inputs) {
    const Effects& effects = variant.effect.effects();
    const ProgramShape shape = variant.shapeOf(0);
    const int32_t normal = variant.summary.normal;
    return {.nodes = nodes,
            .inputs = inputs,
            .normalNode = normal < 0 ? std::nullopt : std::optional<uint32_t>(normal),
            .streams = variant.summary.streams,
            .boolCount = shape.bools,
            .longCount = shape.longs,
            .floatCount = shape.floats,
            .vectorCount = shape.vectors,
            .textureCount = shape.textures,
            .profile = variant.profile,
            .fog = effects.fogProvider(variant.fogType()),
            .transform = effects.transformProvider(variant.transformProvider),
            .lights = variant.lights};
}

ShaderOutput outputOf(const EffectVariant& variant) {
    const auto node = static_cast<uint32_t>(variant.output());
    return {.node = node,
            .isOpaque = variant.colorOutput().alpha == AlphaMode::opaque,
            .isPremultiplied = isPremultiplied(*variant.effect.graph().nodes[node].instance),
            .isAlphaOnly = variant.singlePass == SinglePass::alphaOnly,
            .isBackSide = variant.request.isBackSide,
            .hasDistancePlane = variant.request.hasDistancePlane};
}

class VariantGenerator {
public:
    // The second record is for mirrored views, where the variant has one.
    struct Pass {
        EffectRecord record;
        std::optional<EffectRecord> mirrored;
    };

    explicit VariantGenerator(const EffectVariant& variant);

    // Adds passes until all lights are taken. False when there would be too many;
    // throws when a light fits into none.
    bool run();

    std::vector<Pass> passes;

private:
    // Gives it as many of the lights as fit. Throws when none does.
    GeneratedPass generateLargest(CPassDesc& pass, const LightCounts& wanted);
    std::optional<GeneratedPass> tryCounts(CPassDesc& pass, const LightCounts& counts);
    std::optional<GeneratedPass> generate(const CPassDesc& pass, bool throwErrors);
    Pass makePass(GeneratedPass generated, const CPassDesc& pass);

    const EffectVariant& variant_;
    Effects& effects_;
    // Members are set up in the order of their declaration. shaders_ is built from nodes_ and
    // inputs_, so these two must stay above it.
    const GraphShaders nodes_;
    const CShaderGenContext::Inputs inputs_;
    const ShaderVariant shaders_;
    const ShaderOutput output_;
    std::vector<LightCounts> tooMany_;  // neither these fit into a pass, nor more
};

VariantGenerator::VariantGenerator(const EffectVariant& variant)
    : variant_(variant),
      effects_(variant.effect.effects()),
      nodes_(variant.effect.graph(), variant.effect.values().bindings, &variant.material, variant.object),
      inputs_(inputsOf(variant)),
      shaders_(shadersOf(variant, nodes_, inputs_)),
      output_(outputOf(variant)) {}

bool VariantGenerator::run() {
    LightCounts taken;
    // The body runs before the test, so a variant without lights still gets one pass.
    do {
        if (passes.size() == maxPasses) return false;
        // Without ambient light no pass is the first one, not even the one at index 0. It then
        // blends like a later pass, see blendKind. The offsets make each pass start behind the
        // lights that earlier ones took.
        CPassDesc pass = {.isFirst = variant_.hasAmbient && passes.empty(),
                          .hdr = variant_.profile.variant() != CProfile::plain && !variant_.singlePass,
                          .offsets = taken};
        LightCounts wanted;
        for (const auto kind : lightKinds) wanted.*kind = variant_.lights.*kind - taken.*kind;

        // generateLargest writes the counts into the pass, and makePass reads them from there. The
        // list grows only after both are done, so its size is still the index of this pass, and an
        // exception leaves the finished passes as they were.
        passes.push_back(makePass(generateLargest(pass, wanted), pass));
        for (const auto kind : lightKinds) taken.*kind += pass.counts.*kind;
        if (pass.isFirst) tooMany_.clear();  // passes without the ambient light have more room
    } while (taken != variant_.lights);
    return true;
}

// Passes are fewer the more each one takes. Whatever fits, fewer lights of a
// kind fit too.
GeneratedPass VariantGenerator::generateLargest(CPassDesc& pass, const LightCounts& wanted) {
    if (auto all = tryCounts(pass, wanted)) return std::move(*all);

    std::optional<GeneratedPass> largest;
    LightCounts taken;
    for (const auto kind : lightKinds) {
        uint32_t tooMany = wanted.*kind + 1;
        // Halves the range between what fits and what doesn't, one kind after the other, keeping
        // what earlier kinds got. If 5 lights are wanted and 3 fit, it tries 3, which fits, then
        // 4, which doesn't, and stays at 3.
        while (tooMany - taken.*kind > 1) {
            LightCounts counts = taken;
            counts.*kind = (taken.*kind + tooMany) / 2;
            if (auto generated = tryCounts(pass, counts)) {
                largest = std::move(generated);
                taken = counts;
            } else {
                tooMany = counts.*kind;
            }
        }
    }
    // The first pass has the ambient light, too. Later ones without any light
    // would add nothing.
    if (!largest && pass.isFirst) largest = tryCounts(pass, {});
    // The last attempt may have failed and left its own counts in the pass, so they are set again.
    // If nothing fits, everything wanted is compiled once more, this time to throw the compiler's
    // error.
    pass.counts = largest ? taken : wanted;
    return largest ? std::move(*largest) : generate(pass, true).value();
}

std::optional<GeneratedPass> VariantGenerator::tryCounts(CPassDesc& pass, const LightCounts& counts) {
    // A failed attempt rules out all counts that are at least as high in every kind. After 3
    // lights and 1 point light failed, 4 and 1 are skipped without compiling, but 2 and 2 are
    // still tried.
    const auto isReached = [&](const LightCounts& limit) {
        return std::ranges::all_of(lightKinds, [&](auto kind) { return counts.*kind >= limit.*kind; });
    };
    if (std::ranges::any_of(tooMany_, isReached)) return {};
    pass.counts = counts;
    auto generated = generate(pass, false);
    if (!generated) tooMany_.push_back(counts);
    return generated;
}

std::optional<GeneratedPass> VariantGenerator::generate(const CPassDesc& pass, bool throwErrors) {
    return generatePass(effects_.core(), effects_.core().vfs(), shaders_, output_, pass, throwErrors);
}

VariantGenerator::Pass VariantGenerator::makePass(GeneratedPass generated, const CPassDesc& pass) {
    const auto makeRecord = [&](DWORD faces) {
        EffectRecord record = makePassRecord(effects_.shaders(), generated, variant_.shapeOf(passes.size()), pass,
                                             variant_.request.isPlanar);
        // Even for the first pass, odd for those that add to it: an alpha mode of value 1 gives 2
        // and 3.
        record.blendKind =
            static_cast<uint8_t>(static_cast<uint32_t>(variant_.colorOutput().alpha) * 2 + !pass.isFirst);
        if (choosesFaces(variant_)) record.renderStates = {{D3DRS_CULLMODE, faces}};
        return record;
    };
    if (!choosesFaces(variant_)) return {makeRecord(0), {}};
    // Mirroring reverses the winding of triangles, so the same side of the surface needs the
    // opposite cull mode.
    if (!variant_.request.isTwoSided) return {makeRecord(D3DCULL_CW), makeRecord(D3DCULL_CCW)};

    // The shader asks which face it draws.
    EffectRecord record = makeRecord(D3DCULL_NONE);
    generated.pixelShader.addMacro("mirrored_view", "1");
    generated.pixelShader.compileOrThrow(generated.pixelText, generated.pixelProfile.name);
    return {std::move(record), makeRecord(EffectRecord::mirrored | D3DCULL_NONE)};
}

// The first pass comes last: where it is, all others are.
void store(const EffectVariant& variant, CIDBuilder& key, const std::vector<VariantGenerator::Pass>& passes) {
    const size_t length = key.text().size();
    const auto add = [&](size_t pass, const EffectRecord& record, bool isMirrored) {
        appendPass(key, variant, pass, isMirrored);
        cacheOf(variant).add(key.text(), record);
        key.truncate(length);
    };
    // Counts down to 0, and does nothing if no pass was finished.
    for (size_t pass = passes.size(); pass-- > 0;) {
        if (passes[pass].mirrored) add(pass, *passes[pass].mirrored, true);
        add(pass, passes[pass].record, false);
    }
}

// One bad material must not end the frame.
void generate(const EffectVariant& variant, CIDBuilder& key) {
    const Core& core = variant.effect.effects().core();
    const std::string failure = "Error generating shader text for effect '" + std::string(key.text()) + "'";
    VariantGenerator generator(variant);
    try {
        if (!generator.run()) core.log(failure + ": too many passes", LogLevel::shaderError);
    } catch (const CShaderCompiler::CompileError& error) {
        core.log(failure, LogLevel::shaderError);
        core.log(error.what(), LogLevel::shaderError);
    } catch (const std::exception& error) {
        core.log(failure + ":\n" + error.what(), LogLevel::shaderError);
    }
    // Also reached after an error: the passes finished until then are stored, and the surface is
    // drawn with those.
    store(variant, key, generator.passes);
}

}  // namespace

// Single passes use the ordinary colour even if the request is planar.
const EffectSummary::ColorOutput& EffectVariant::colorOutput() const {
    return request.isPlanar && !singlePass ? summary.planarColor : summary.color;
}

int32_t EffectVariant::output() const {
    return singlePass == SinglePass::rBuffer ? summary.rBuffer : colorOutput().node;
}

// Records are made and checked with the same shape. Only pass 0 can have the ambient light, so the
// index must be that of the pass in question.
ProgramShape EffectVariant::shapeOf(size_t pass) const {
    const Effects& effects = effect.effects();
    return {effect.values(),
            summary,
            effects.fogProvider(fogType()),
            effects.transformProvider(transformProvider),
            hasAmbient && pass == 0,
            request.hasDistancePlane};
}

std::vector<std::shared_ptr<const DBEffectData>> findRecords(const EffectVariant& variant) {
    CEffectIDB key(variant.profile, false, variant.effect.shortIdentifier());
    appendVariant(key, variant);
    CachedVariant cached = findCached(variant, key);
    if (cached.isComplete) return std::move(cached.passes);
    // Each profile has a cache of its own, so keys don't name it.
    std::string name = variant.profile.shortName();
    // The name goes into the set before anything is generated. A variant that failed is therefore
    // not compiled again on each call, but gets the passes that the cache has.
    if (!variant.effect.effects().triedVariants().insert(name.append(key.text())).second)
        return std::move(cached.passes);
    generate(variant, key);
    // Reading again picks the records for this view, mirrored or not, and checks them like any
    // others.
    return findCached(variant, key).passes;
}

}  // namespace renderer
