/*
 * Holds the HLSL pieces that turn packed mesh input into object space, for rigid and for skinned
 * meshes, and carries the registers of the skinned constants through a render program. The skinned
 * set-up blends four bones into static shader variables that the other pieces read, so it has to
 * run first. writeProgram, setConstants and skipProgram must agree on two numbers: bones, then
 * scale.
 */
#include "effects/transformprovider.h"

#include "foundation/bytebuffer.h"
#include "shaders/registerlist.h"
#include "shaders/shadercompiler.h"

namespace renderer {

namespace {

// Normals and vectors are packed into 0 to 1, so 0.5 becomes 0 and 1 stays 1; the position needs
// no change.
constexpr CTransformProvider::Texts rigidTexts = {
    .inputMembers = "",
    .position = "return inp.Position;\n",
    .normal = "return inp.Normal * 2 - 1;\n",
    .vector = "return val * 2 - 1;\n",
    .declarations = "",
    .setUp = "",
};

// A bone is a unit dual quaternion in two rows: the rotation, and the part that moves. Blending them keeps joints from
// collapsing, as matrices would. A rotation and its negative are the same; of the two, the one nearer to the first
// bone's has to be taken, or the mix would turn the long way round.
constexpr CTransformProvider::Texts skinnedTexts = {
    .inputMembers =
        "int4 BlendIndices: BLENDINDICES;\n"
        "float4 BlendWeights: BLENDWEIGHT;\n",
    .position =
        "return float4((TransformProviderTransformVector(inp.Position.xyz) + TransformProviderTrans) * "
        "TransformProviderScaleMI.xyz, 1);\n",
    .normal = "return TransformProviderTransformVector(inp.Normal * 2 - 1);\n",
    .vector = "return TransformProviderTransformVector(val * 2 - 1);\n",
    .declarations = R"(float4 TransformProviderScaleMI;
row_major float2x4 TransformProviderBones[100];
static float2x4 TransformProviderDQ;
static float3 TransformProviderTrans;
float3 TransformProviderTransformVector(float3 v)
{
	return v - 2*cross(TransformProviderDQ[0].xyz, cross(v, TransformProviderDQ[0].xyz) + TransformProviderDQ[0].w*v);
}
)",
    .setUp = R"(float2x4 pq = TransformProviderBones[inp.BlendIndices[0]];
TransformProviderDQ = pq * inp.BlendWeights[0];
for (int i = 1; i < 4; ++i) {
	float2x4 q = TransformProviderBones[inp.BlendIndices[i]];
	float w = inp.BlendWeights[i];
	if (dot(pq[0], q[0]) < 0)
		w = -w;
	TransformProviderDQ += q * w;
}
TransformProviderDQ /= length(TransformProviderDQ[0]);
TransformProviderTrans = 2*(TransformProviderDQ[0].w*TransformProviderDQ[1].xyz - TransformProviderDQ[1].w*TransformProviderDQ[0].xyz - cross(TransformProviderDQ[0].xyz, TransformProviderDQ[1].xyz));
)",
};

// Writes one number even when the shader doesn't use the constant, because the readers take a
// fixed count and would otherwise read what follows as a register.
void writeRegister(CByteBuffer& program, const CShaderCompiler& vertexShader, const std::string& name) {
    const std::span<const CShaderCompiler::Constant> constant = vertexShader.findConstant(name);
    if (constant.size() > 1) throw std::runtime_error(name + " referenced multiple times in vertex shader");
    if (!constant.empty() && constant[0].registerSet != D3DXRS_FLOAT4)
        throw std::runtime_error("invalid " + name + " type in vertex shader");
    program.writeListCount(constant.empty() ? IBones::unusedRegister : constant[0].registerIndex);
}

}  // namespace

CTransformProviderSimple::CTransformProviderSimple() : CTransformProvider(rigidTexts) {}

// The set-up divides by the length of the blended rotation, so weights needn't sum to 1: two bones
// with the same rotation and weights of 0.2 each give a length of 0.4, which becomes 1 again.
CTransformProviderBones::CTransformProviderBones() : CTransformProvider(skinnedTexts) {}

void CTransformProviderBones::writeProgram(CByteBuffer& program, const CShaderCompiler& vertexShader) const {
    // Each bone takes two registers, so bone 3 begins six after the one written here.
    writeRegister(program, vertexShader, "TransformProviderBones");
    writeRegister(program, vertexShader, "TransformProviderScaleMI");
}

void CTransformProviderBones::setConstants(IDirect3DDevice9& device, RegisterListReader& program, IBones* bones,
                                           CEffectRenderData& object) const {
    const uint32_t bonesRegister = program.readListCount();
    const uint32_t scaleRegister = program.readListCount();
    // Both numbers are read by now, so a draw without bones still leaves the program at its next
    // part.
    if (bones) bones->setBoneConstants(device, bonesRegister, scaleRegister, object);
}

void CTransformProviderBones::skipProgram(RegisterListReader& program) const {
    program.readListCount();
    program.readListCount();
}

}  // namespace renderer
