#include "effects/shadowreceivershader.h"

#include "core/defaultstates.h"
#include "foundation/bytebuffer.h"
#include "foundation/math.h"
#include "shaders/registerlist.h"
#include "shaders/shadercompiler.h"

#include <algorithm>

namespace renderer {

namespace {

constexpr uint32_t mapsPerBatch = 2;

// One shadow of a pass, with the numbers that names in its shaders are made of.
struct ShadowNumbers {
    uint32_t batch = 0, shadow = 0;  // of the coordinates: in the receiver's key, and in its run
    uint32_t maps = 0;               // of the textures: the runs are counted
    uint32_t constants = 0;          // all shadows of the pass are counted
};

// Texts with "$c" for the name of the coordinates, "$t" for the number of the textures, "$g" for that of the constants.
std::string fillIn(std::string_view text, const ShadowNumbers& numbers) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '$') {
            result += text[i];
            continue;
        }
        switch (text[++i]) {
            case 'c': result += "SGCoord" + std::to_string(numbers.batch) + "_" + std::to_string(numbers.shadow); break;
            case 't': result += std::to_string(numbers.maps); break;
            case 'g': result += std::to_string(numbers.constants); break;
        }
    }
    return result;
}

template <typename Use>
void forEachShadow(const ShadowPass& pass, Use&& use) {
    uint32_t constants = 0;
    for (uint32_t maps = 0; maps < pass.size(); ++maps) {
        for (uint32_t i = 0; i < pass[maps].count; ++i) use(ShadowNumbers{pass[maps].batch, i, maps, constants++});
    }
}

constexpr std::string_view textureDeclarations = R"(sampler SGTexture_$t;
sampler SGTexture2_$t;
)";

constexpr std::string_view pixelDeclarations = R"(float4 SGTransform_$g;
float4 SGTransform2_$g;
float3 SGShadowForm_$g;
)";

// A place lies in the shadow between the caster's front and back. The farthest depth that a map can hold means that
// there is no caster, so places beyond it count as a little nearer. Green is 0 there: texels are read together, and at
// the caster's edge a farther front would darken what has faded.
constexpr std::string_view pixelCode = R"({
half2 ccoord = saturate(inp.$c.xy);
half2 coord = ccoord * SGTransform_$g.xy + SGTransform_$g.wz;
half2 coord2 = ccoord * SGTransform2_$g.xy + SGTransform2_$g.wz;
half inpz = inp.$c.z;
half2 minz = tex2D(SGTexture_$t, coord).rg;
half maxz = tex2D(SGTexture2_$t, coord2).r;
half dist11 = (half)(min(inpz, (half)0.99) > minz.r && inpz <= maxz) * (half)saturate((inpz - minz.g) * SGShadowForm_$g.x + SGShadowForm_$g.y) * (half)SGShadowForm_$g.z;
result += dist11;
}
)";

// From the object to the map, where the middle is 0.5, and to the depth in it.
CMatrix mapTransform(const ShadowGroup& shadow, const CMatrix& world) {
    CMatrix transform = transformToFrame(shadow.frame, world);
    for (CVector3& row : transform.rows) row = {row.x * 0.5f, row.y * 0.5f, row.z};
    transform.rows[3] += CVector3{0.5f, 0.5f, -shadow.depthBias};
    return transform;
}

// Maps and textures count their rows from opposite ends. The offset stands in reverse: the shader reads it as ".wz".
CVector4 regionTransform(const ShadowRegion& region) {
    return {region.right - region.left, region.top - region.bottom, region.bottom, region.left};
}

// How the shadow fades behind its caster, as factors for a difference of depths.
CVector3 shadowForm(const ShadowGroup& shadow) {
    constexpr float shortestFade = 1e-4f;
    const float depthRange = 1 / length(shadow.frame.depthAxis);
    const float fadeLength = std::max(shadow.fadeLength, shortestFade);
    return {-depthRange / fadeLength, shadow.solidLength / fadeLength + 1, shadow.intensity};
}

}  // namespace

std::vector<ShadowPass> divideShadows(std::span<const uint32_t> shadowsOfBatches, uint32_t shadowsPerPass) {
    std::vector<ShadowPass> passes;
    uint32_t room = 0;
    for (uint32_t batch = 0; batch < shadowsOfBatches.size(); ++batch) {
        for (uint32_t first = 0; first < shadowsOfBatches[batch];) {
            if (room == 0) {
                passes.emplace_back();
                room = shadowsPerPass;
            }
            const uint32_t count = std::min(room, shadowsOfBatches[batch] - first);
            passes.back().push_back({batch, first, count});
            first += count;
            room -= count;
        }
    }
    return passes;
}

ShadowReceiverCode writeShadowReceiverCode(const ShadowPass& pass, uint32_t firstTexcoord) {
    ShadowReceiverCode code;
    std::string vertexBody, pixelBody;
    for (uint32_t maps = 0; maps < pass.size(); ++maps) code.pixel += fillIn(textureDeclarations, {.maps = maps});
    forEachShadow(pass, [&](const ShadowNumbers& numbers) {
        const std::string texcoord = std::to_string(firstTexcoord + numbers.constants);
        code.interpolators += fillIn("float3 $c: TEXCOORD", numbers) + texcoord + ";\n";
        code.vertex += fillIn("float4x3 SGTransform_$g;\n", numbers);
        code.pixel += fillIn(pixelDeclarations, numbers);
        vertexBody += fillIn("result.$c = mul(Pos, SGTransform_$g);\n", numbers);
        pixelBody += fillIn(pixelCode, numbers);
    });
    code.vertex += "void SetSGCoords(float4 Pos, out VSSG_OUTPUT result) {\n" + vertexBody + "}\n";
    code.pixel += "half CalculateShadow(PS_INPUT inp) {\nhalf result = 0;\n" + pixelBody + "return result;\n}\n";
    return code;
}

// For each run its numbers (the batch plus 1), the lists of its two textures, and those of each shadow; then a 0.
void writeShadowProgram(CByteBuffer& program, const ShadowPass& pass, const CShaderCompiler& vertexShader,
                        const CShaderCompiler& pixelShader) {
    uint32_t constants = 0;
    for (uint32_t maps = 0; maps < pass.size(); ++maps) {
        program.writeListCount(pass[maps].batch + 1);
        program.writeListCount(pass[maps].first);
        program.writeListCount(pass[maps].count);
        for (const char* name : {"SGTexture_", "SGTexture2_"})
            writeSamplerList(program, pixelShader.findConstant(name + std::to_string(maps)));
        for (uint32_t i = 0; i < pass[maps].count; ++i, ++constants) {
            const std::string number = std::to_string(constants);
            writeMatrixRegisterList(program, vertexShader.findConstant("SGTransform_" + number));
            for (const char* name : {"SGTransform_", "SGTransform2_", "SGShadowForm_"})
                writeRegisterList(program, pixelShader.findConstant(name + number));
        }
    }
    program.writeListCount(0);
}

void setShadowConstants(IDirect3DDevice9& device, RegisterListReader& program, CShadowReceiverGroup& shadows,
                        const CMatrix& world) {
    const std::vector<CShadowReceiverGroup::Batch>& batches = shadows.batches();
    while (const uint32_t batchNumber = program.readListCount()) {
        const uint32_t first = program.readListCount(), count = program.readListCount();
        // Programs come from cache files, which may be damaged.
        if (batchNumber > batches.size()) return;
        const auto& [maps, all] = batches[batchNumber - 1];
        if (first > all.size() || count > all.size() - first) return;

        setTextureOnSamplers(device, program, maps.firstDepth);
        setTextureOnSamplers(device, program, maps.secondDepth);
        for (const ShadowGroup& shadow : std::span(all).subspan(first, count)) {
            setConstant(device, ShaderStage::vertex, program, mapTransform(shadow, world));
            setConstant(device, ShaderStage::pixel, program, regionTransform(shadow.firstRegion));
            setConstant(device, ShaderStage::pixel, program, regionTransform(shadow.secondRegion));
            setConstant(device, ShaderStage::pixel, program, shadowForm(shadow));
        }
    }
}

ScopedShadowFilters::ScopedShadowFilters(RendererDevice& device, CShadowReceiverGroup& shadows) : device_(device) {
    constexpr size_t pixelSamplers = 16;
    samplerCount_ = static_cast<DWORD>(std::min(shadows.batches().size() * mapsPerBatch, pixelSamplers));
    constexpr unsigned linear = 1;
    setFilters(device.filters(linear).minification, device.filters(linear).magnification);
}

ScopedShadowFilters::~ScopedShadowFilters() {
    setFilters(getDefaultSamplerState(device_, D3DSAMP_MINFILTER), getDefaultSamplerState(device_, D3DSAMP_MAGFILTER));
}

void ScopedShadowFilters::setFilters(DWORD minification, DWORD magnification) {
    for (DWORD sampler = 0; sampler < samplerCount_; ++sampler) {
        device_.device()->SetSamplerState(sampler, D3DSAMP_MINFILTER, minification);
        device_.device()->SetSamplerState(sampler, D3DSAMP_MAGFILTER, magnification);
    }
}

}  // namespace renderer
