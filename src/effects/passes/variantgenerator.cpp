/*
 * Spreads the lights of a variant over as few passes as it can and makes records of them. `run`
 * asks for all lights that are left, generateLargest finds how many of them still give a valid
 * pass, and makePass turns the result into one record, or two where mirrored views need other
 * faces. Counts that failed are kept in `tooMany_`, so that later attempts need not generate them
 * again.
 */
#include "effects/passes/variantgenerator.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "shaders/shaders.h"

#include <algorithm>

namespace renderer {

namespace {

CShaderGenContext::Inputs inputsOf(const PassVariant& variant) {
    return {variant.summary.customTextures, variant.summary.lightInputs,
            static_cast<uint32_t>(variant.effect.values().fixedTextures.size())};
}

// The shape of pass 0 serves for all passes, since only the counts of the material's values are
// taken from it.
ShaderInputs shadersOf(const PassVariant& variant, const GraphShaders& nodes, const CShaderGenContext::Inputs& inputs) {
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

// The variant must have an output: -1 would become a huge index here.
ShaderOutput outputOf(const PassVariant& variant) {
    const auto node = static_cast<uint32_t>(variant.output());
    return {.node = node,
            .isOpaque = variant.colorOutput().alpha == AlphaMode::opaque,
            .isPremultiplied = isPremultiplied(*variant.effect.graph().nodes[node].instance),
            .isAlphaOnly = variant.singlePass == SinglePass::alphaOnly,
            .isBackSide = variant.request.isBackSide,
            .hasDistancePlane = variant.request.hasDistancePlane};
}

}  // namespace

// Later members are built from `nodes_` and `inputs_`, so the class must declare those two before
// `shaders_`.
VariantGenerator::VariantGenerator(const PassVariant& variant)
    : variant_(variant),
      effects_(variant.effect.effects()),
      nodes_(variant.effect.graph(), variant.effect.values().bindings, &variant.material, variant.object),
      inputs_(inputsOf(variant)),
      shaders_(shadersOf(variant, nodes_, inputs_)),
      output_(outputOf(variant)) {}

bool VariantGenerator::run() {
    LightCounts taken;
    // The body runs at least once, so a variant without lights still gets a pass.
    do {
        // Reached only while lights are left over; the passes made so far stay in the list.
        if (passes.size() == maxPasses) return false;
        CPassDesc pass = {.isFirst = variant_.hasAmbient && passes.empty(),
                          .hdr = variant_.profile.variant() != CProfile::plain && !variant_.singlePass,
                          .offsets = taken};
        LightCounts wanted;
        // With 7 lights of which the first pass took 4, the second wants 3 and has offset 4.
        for (const auto kind : lightKinds) wanted.*kind = variant_.lights.*kind - taken.*kind;

        // generateLargest writes the counts it settled on into `pass`; makePass and the sums below
        // rely on them.
        passes.push_back(makePass(generateLargest(pass, wanted), pass));
        for (const auto kind : lightKinds) taken.*kind += pass.counts.*kind;
        if (pass.isFirst) tooMany_.clear();  // passes without the ambient light have more room
    } while (taken != variant_.lights);
    return true;
}

// Passes are fewer the more each one takes. Whatever fits, fewer lights of a kind fit too.
GeneratedPass VariantGenerator::generateLargest(CPassDesc& pass, const LightCounts& wanted) {
    if (auto all = tryCounts(pass, wanted)) return std::move(*all);

    std::optional<GeneratedPass> largest;
    LightCounts taken;
    // Bisects one kind after the other, keeping what earlier kinds took, so these come first when
    // room is short. `taken` fits and `tooMany` does not. For 5 wanted and room for 3: 3 of 0 to 6
    // fits, 4 of 3 to 6 does not, and 3 remains.
    for (const auto kind : lightKinds) {
        uint32_t tooMany = wanted.*kind + 1;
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
    // The first pass has the ambient light, too. Later ones without any light would add nothing.
    if (!largest && pass.isFirst) largest = tryCounts(pass, {});
    // The last attempt may have been one that failed, so the counts are set anew.
    pass.counts = largest ? taken : wanted;
    // When nothing fits, the wanted counts are generated once more, this time to throw the error.
    return largest ? std::move(*largest) : generate(pass, true).value();
}

std::optional<GeneratedPass> VariantGenerator::tryCounts(CPassDesc& pass, const LightCounts& counts) {
    // A failure rules out counts that are at least as high in every kind. After 4 lights failed, 5
    // lights with a lightmap are skipped, but 3 lights with two lightmaps are tried.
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

// Must run before the pass is appended: the size of `passes` is its index, and tells the shape
// whether it has the ambient light.
VariantGenerator::Pass VariantGenerator::makePass(GeneratedPass generated, const CPassDesc& pass) {
    const auto makeRecord = [&](DWORD faces) {
        EffectRecord record = makePassRecord(effects_.shaders(), generated, variant_.shapeOf(passes.size()), pass,
                                             variant_.request.isPlanar);
        // Even numbers replace or blend, the odd ones above them add: mode 1 gives 2 for the first
        // pass and 3 for later ones. Without ambient light no pass is the first, so all get odd
        // numbers.
        record.blendKind =
            static_cast<uint8_t>(static_cast<uint32_t>(variant_.colorOutput().alpha) * 2 + !pass.isFirst);
        if (variant_.choosesFaces()) record.renderStates = {{D3DRS_CULLMODE, faces}};
        return record;
    };
    if (!variant_.choosesFaces()) return {makeRecord(0), {}};
    // A mirrored view turns the triangles round, so its record culls the opposite winding.
    if (!variant_.request.isTwoSided) return {makeRecord(D3DCULL_CW), makeRecord(D3DCULL_CCW)};

    // The shader asks which face it draws.
    EffectRecord record = makeRecord(D3DCULL_NONE);
    generated.pixelShader.addMacro("mirrored_view", "1");
    generated.pixelShader.compileOrThrow(generated.pixelText, generated.pixelProfile.name);
    return {std::move(record), makeRecord(EffectRecord::mirrored | D3DCULL_NONE)};
}

}  // namespace renderer
