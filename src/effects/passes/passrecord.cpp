/*
 * Writes the record of a generated pass: its shaders, the states of its samplers, and a byte
 * program that says which registers take which values. ProgramWriter is led through the shape by
 * visitProgram(), as PassProgram::Reader is when the program is read, so the two must write and
 * read the same things in the same order. The states are gathered on the way, as the samplers are
 * met. A change to what one function writes needs the same change in its counterpart, and makes
 * programs already in caches unreadable.
 */
#include "effects/passes/passrecord.h"

#include "effects/fogproviders.h"
#include "effects/transformprovider.h"
#include "foundation/bytebuffer.h"
#include "shaders/shaders.h"

#include <algorithm>
#include <bit>

namespace renderer {

namespace {

using Constants = std::span<const CShaderCompiler::Constant>;
// One setting, which addStates() repeats for every sampler of a texture.
struct StateValue {
    D3DSAMPLERSTATETYPE state;
    DWORD value;  // of filters, see EffectRecord::SamplerState
};

// What samplers have besides the device's settings.
constexpr StateValue lightmapFilter[] = {{D3DSAMP_MINFILTER, 1}, {D3DSAMP_MAGFILTER, 1}, {D3DSAMP_MIPFILTER, 1}};
// Each pixel has a shadow of its own. That of the next one may belong to something that stands before it.
constexpr StateValue sceneImageFilter[] = {{D3DSAMP_MINFILTER, 4}, {D3DSAMP_MAGFILTER, 4}};
constexpr StateValue normalMapFilter[] = {{D3DSAMP_MINFILTER, 2}, {D3DSAMP_MAGFILTER, 2}};
// For the extra textures of an effect, whose edges must not wrap around.
constexpr StateValue clamped[] = {{D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP}};
// Pictures for mirrors and water are small, and never looked at closely.
constexpr StateValue coarse[] = {{D3DSAMP_MIPMAPLODBIAS, std::bit_cast<DWORD>(1.0f)}, {D3DSAMP_MAXMIPLEVEL, 1}};
constexpr StateValue coarseFilter[] = {{D3DSAMP_MINFILTER, 3}, {D3DSAMP_MAGFILTER, 3}};

// Writes a render program, and notes the states of the samplers that it meets.
class ProgramWriter {
public:
    // Keeps a reference to the pass, which must outlive the writer.
    ProgramWriter(const GeneratedPass& pass, bool isPlanar) : pass_(pass), isPlanar_(isPlanar) {}

    uint32_t lightCount(uint32_t LightCounts::*kind, const CPassDesc& pass) { return count(pass.counts.*kind); }
    // Returns what it wrote, as the reader returns what it read. The visitor thus sees the same
    // number on both sides.
    uint32_t count(uint32_t value) {
        program.writeListCount(value);
        return value;
    }
    // A list is written even if the shader doesn't have the constant, because the reader expects
    // one at this place.
    void constant(ShaderStage stage, const ConstantName& name, const NumberedValue&) {
        writeRegisterList(program, find(stage, name));
    }
    void matrix(ShaderStage stage, const ConstantName& name, const NumberedValue&) {
        writeMatrixRegisterList(program, find(stage, name));
    }
    // Looks the same as a matrix in the program. Only the reader treats them differently, by the
    // function that the visitor calls.
    void array(ShaderStage stage, const ConstantName& name, const NumberedValue&) {
        writeMatrixRegisterList(program, find(stage, name));
    }
    void fog(ShaderStage stage, const CFogProvider& fog) {
        stage == ShaderStage::pixel ? fog.writePixelProgram(program, pass_.pixelShader)
                                    : fog.writeVertexProgram(program, pass_.vertexShader);
    }
    void transform(const CTransformProvider& transform) { transform.writeProgram(program, pass_.vertexShader); }
    void lightmap(uint32_t, uint32_t number, uint32_t input) {
        // Number 1 with input 2 is "Lightmap1_2".
        const std::string name = "Lightmap" + std::to_string(number) + "_" + std::to_string(input);
        const Constants samplers = pass_.pixelShader.findConstant(name);
        writeSamplerList(program, samplers);
        addStates(samplers, lightmapFilter);
        if (isPlanar_) addStates(samplers, coarse);
    }
    void vertexLightmap(uint32_t, uint32_t) {}

    // Writes the part into a buffer of its own first, as its length has to stand before it: a part
    // of 12 bytes becomes the count 12 and then these bytes. The member is swapped meanwhile, so
    // that the functions called on the way need not know.
    void samplers(const ProgramShape& shape) {
        CByteBuffer whole = std::move(program);
        program = {};
        visitSamplers(*this, shape);
        whole.writeListCount(static_cast<uint32_t>(program.bytes.size()));
        whole.bytes += program.bytes;
        program = std::move(whole);
    }
    void texture(uint32_t number) {
        const Constants samplers = addTexture({"Texture", number});
        // Planar passes have got coarseFilter from addTexture() already, which sets the same two
        // states.
        if (!isPlanar_ && pass_.textureUses[number] == CShaderGenContext::asNormalMap)
            addStates(samplers, normalMapFilter);
    }
    void extraTexture(uint32_t number) {
        addStates(addTexture({"Texture", CShaderGenContext::firstExtraTexture + number}), clamped);
    }
    void normalizationCube() { addTexture("BTextureNormalize"); }
    // The next one that the shader reads.
    bool beginProjection() {
        // Passes over projections of which the shader reads no picture. If 0 is unused and 1 is
        // used with entry 4, this writes 5 and leaves projection_ at 2.
        while (projection_ < pass_.projections.size()) {
            const uint32_t number = projection_++;
            if (std::ranges::any_of(projectionPictures, [&](const ProjectionPicture& picture) {
                    return !find(ShaderStage::pixel, {picture.sampler, number}).empty();
                }))
                return count(pass_.projections[number] + 1);
        }
        // The zero that ends the list for the reader.
        return count(0);
    }
    // Shaders name their samplers by the place in pass_.projections, not by the entry that is
    // stored there.
    void projection(const ProjectionPicture& picture) {
        writeSamplerList(program, find(ShaderStage::pixel, {picture.sampler, projection_ - 1}));
    }
    void sceneImage();

    CByteBuffer program;
    std::vector<EffectRecord::SamplerState> states;

private:
    Constants find(ShaderStage stage, const ConstantName& name) const;
    Constants addTexture(const ConstantName& name);
    void addStates(Constants samplers, std::span<const StateValue> values);

    const GeneratedPass& pass_;
    const bool isPlanar_;
    uint32_t projection_ = 0;  // behind the current one
};

void ProgramWriter::sceneImage() {
    const Constants samplers = find(ShaderStage::pixel, "ShadowTex");
    // The program has a single byte for this sampler, so a second one could not be recorded.
    if (samplers.size() > 1) throw std::runtime_error("Shadow texture is used in several samplers");
    program.writeValue<uint8_t>(samplers.empty() ? noSceneImage : samplers[0].registerIndex);
    addStates(samplers, sceneImageFilter);
}

// A negative number means that the name has none and is used as it is.
Constants ProgramWriter::find(ShaderStage stage, const ConstantName& name) const {
    const CShaderCompiler& shader = stage == ShaderStage::pixel ? pass_.pixelShader : pass_.vertexShader;
    return shader.findConstant(name.number < 0 ? name.text : name.text + std::to_string(name.number));
}

Constants ProgramWriter::addTexture(const ConstantName& name) {
    const Constants samplers = find(ShaderStage::pixel, name);
    writeTextureSamplerList(program, samplers);
    if (isPlanar_) {
        addStates(samplers, coarse);
        addStates(samplers, coarseFilter);
    }
    return samplers;
}

// Two samplers with three values give six entries. Nothing looks for earlier ones with the same
// state.
void ProgramWriter::addStates(Constants samplers, std::span<const StateValue> values) {
    for (const CShaderCompiler::Constant& sampler : samplers)
        for (const auto& [state, value] : values)
            states.push_back({static_cast<uint8_t>(sampler.registerIndex), state, value});
}

}  // namespace

EffectRecord makePassRecord(Shaders& shaders, const GeneratedPass& generated, const ProgramShape& shape,
                            const CPassDesc& pass, bool isPlanar) {
    ProgramWriter writer(generated, isPlanar);
    // Must come before the record is put together, since it fills both the states and the program
    // that are moved out below.
    visitProgram(writer, shape, pass);
    const uint8_t vertexLevel = generated.vertexProfile.level, pixelLevel = generated.pixelProfile.level;
    return {.vertexLevel = vertexLevel,
            .pixelLevel = pixelLevel,
            .vertexShader = shaders.vertexShaders(vertexLevel).findOrAddCode(generated.vertexShader.code()),
            .pixelShader = shaders.pixelShaders(pixelLevel).findOrAddCode(generated.pixelShader.code()),
            .renderStates = {},
            .samplerStates = std::move(writer.states),
            .program = std::move(writer.program.bytes)};
}

}  // namespace renderer
