/*
 * Turns a variant into cache keys and looks its passes up, one key for a pass, until their lights
 * add up to those of the variant. Where the cache falls short, the variant is generated once,
 * stored and looked up again, so that new records go through the same checks as old ones. The key
 * is shared by these steps: each appends its part for a pass and cuts it off again, so the part
 * for the variant must stand before any of them runs.
 */
#include "effects/passes/passcache.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/passes/variantgenerator.h"
#include "shaders/cachekeys.h"
#include "shaders/shaders.h"

namespace renderer {

namespace {

using PassRecord = std::shared_ptr<const DBEffectData>;

// Keys: a part for the variant, then one for the pass.

void appendVariant(CIDBuilder& key, const PassVariant& variant) {
    // Whatever changes the generated shaders has to be part of the key, or two variants would
    // share one record. Single passes leave out fog, lights and sides, so requests that differ
    // only there find the same record.
    const PassRequest& request = variant.request;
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
        // Two bits in one code: the distance plane counts 1 and the back side 2, so a back side
        // with a plane gives 3.
        key.addCode(static_cast<uint8_t>(request.hasDistancePlane | request.isBackSide << 1));
    }
    key.appendRaw(variant.switches);
}

// The side is an argument of its own because store() writes both sides of a pass, while
// findCached() asks only for the one requested.
void appendPass(CIDBuilder& key, const PassVariant& variant, size_t pass, bool isMirrored) {
    if (!variant.singlePass) key.addCode(static_cast<uint8_t>(pass));
    if (variant.choosesFaces()) key.appendFlag(isMirrored);
}

// The cache

CDBEffects& cacheOf(const PassVariant& variant) {
    return *variant.effect.effects().shaders().getEffectsDB(variant.profile.cacheIndex());
}

struct CachedVariant {
    std::vector<PassRecord> passes;
    bool isComplete = false;
};

// Nothing unless the record can be drawn: cache files may be damaged, and the shaders gone.
std::optional<LightCounts> checkRecord(const PassVariant& variant, size_t pass, const EffectRecord& record) {
    Shaders& shaders = variant.effect.effects().shaders();
    if (!shaders.vertexShaders(record.vertexLevel).getShader(record.vertexShader)) return {};
    if (!shaders.pixelShaders(record.pixelLevel).getShader(record.pixelShader)) return {};
    return checkProgram(record.program, variant.shapeOf(pass), variant.lights);
}

// Tries pass 0, 1 and so on, and stops at the first that is absent or unusable. The passes before
// it are still returned, with isComplete false.
CachedVariant findCached(const PassVariant& variant, CIDBuilder& key) {
    CachedVariant found;
    LightCounts taken;
    const size_t length = key.text().size();
    while (!found.isComplete) {
        const size_t pass = found.passes.size();
        appendPass(key, variant, pass, variant.request.isMirrored);
        PassRecord record = cacheOf(variant).find(key.text());
        // Back to the variant's part, also when the loop ends here: the caller goes on using the
        // key.
        key.truncate(length);
        const auto lights = record ? checkRecord(variant, pass, record->record) : std::nullopt;
        if (!lights) break;
        for (const auto kind : lightKinds) taken.*kind += (*lights).*kind;
        found.passes.push_back(std::move(record));
        // Tested only behind a found pass, so a variant without lights still needs its first one.
        // With three lights of a kind, passes that take two and one are complete after the second.
        found.isComplete = taken == variant.lights || found.passes.size() == maxPasses;
    }
    return found;
}

// The first pass comes last: where it is, all others are.
void store(const PassVariant& variant, CIDBuilder& key, const std::vector<VariantGenerator::Pass>& passes) {
    const size_t length = key.text().size();
    const auto add = [&](size_t pass, const EffectRecord& record, bool isMirrored) {
        appendPass(key, variant, pass, isMirrored);
        cacheOf(variant).add(key.text(), record);
        key.truncate(length);
    };
    // Counts down without going below zero: the test sees the old value, the body the lowered one.
    // No passes, no turns.
    for (size_t pass = passes.size(); pass-- > 0;) {
        // The mirrored record goes in before the plain one, so that the plain record of pass 0 is
        // the very last.
        if (passes[pass].mirrored) add(pass, *passes[pass].mirrored, true);
        add(pass, passes[pass].record, false);
    }
}

// One bad material must not end the frame.
void generate(const PassVariant& variant, CIDBuilder& key) {
    const Core& core = variant.effect.effects().core();
    const std::string failure = "Error generating shader text for effect '" + std::string(key.text()) + "' (\"" +
                                std::string(std::string_view(variant.effect.graph().name)) + "\")";
    VariantGenerator generator(variant);
    try {
        if (!generator.run()) core.log(failure + ": too many passes", LogLevel::shaderError);
    } catch (const CShaderCompiler::CompileError& error) {
        core.log(failure, LogLevel::shaderError);
        core.log(error.what(), LogLevel::shaderError);
    } catch (const std::exception& error) {
        core.log(failure + ":\n" + error.what(), LogLevel::shaderError);
    }
    // Reached after a failure too, with the passes that the generator holds by then.
    store(variant, key, generator.passes);
}

}  // namespace

std::vector<std::shared_ptr<const DBEffectData>> findRecords(const PassVariant& variant) {
    CEffectIDB key(variant.profile, false, variant.effect.shortIdentifier());
    appendVariant(key, variant);
    CachedVariant cached = findCached(variant, key);
    if (cached.isComplete) return std::move(cached.passes);
    // Each profile has a cache of its own, so keys don't name it. Those of single passes don't name the side either,
    // which stands behind them.
    std::string name = variant.profile.shortName();
    name.append(variant.request.isBackSide ? "-/" : "/").append(key.text());
    // The insertion fails for a name that is already there. Then nothing is generated or logged
    // again, and the caller gets what the cache had.
    if (!variant.effect.effects().triedVariants().insert(std::move(name)).second) return std::move(cached.passes);
    generate(variant, key);
    return findCached(variant, key).passes;
}

}  // namespace renderer
