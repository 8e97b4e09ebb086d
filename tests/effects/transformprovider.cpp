/*
 * Compiles small vertex shaders from the texts of the transform providers and checks what they do
 * with bones. A provider writes a program that lists the registers its shader uses; setConstants()
 * reads it back and asks the pose to fill them. The first test draws a small square and looks for
 * its edges in the picture, the second compares the registers that the pose was asked for.
 */
#include "effects/transformprovider.h"

#include "effects/smalltarget.h"
#include "foundation/bytebuffer.h"
#include "picture.h"
#include "shaders/registerlist.h"
#include "shaders/shadercompiler.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// A unit dual quaternion that does not turn. The negative one moves as far.
struct Bone {
    CVector4 rotation, movement;

    // The second part of a dual quaternion is half the movement times the rotation; without a turn
    // that leaves x / 2.
    static Bone movedBy(float x) { return {{0, 0, 0, 1}, {x / 2, 0, 0, 0}}; }
    // Both parts must change sign together to mean the same motion.
    Bone negative() const { return {rotation * -1.0f, movement * -1.0f}; }
};

struct Pose final : IBones {
    void setBoneConstants(IDirect3DDevice9& device, uint32_t bonesRegister, uint32_t scaleRegister,
                          CEffectRenderData&) override {
        registers = {bonesRegister, scaleRegister};
        // Sends each bone as two registers in a row, so Bone must hold just its two vectors. The
        // two bones here fill four registers.
        if (bonesRegister != unusedRegister)
            device.SetVertexShaderConstantF(bonesRegister, &bones[0].rotation.x, static_cast<UINT>(2 * bones.size()));
        if (scaleRegister != unusedRegister) device.SetVertexShaderConstantF(scaleRegister, &scale.x, 1);
    }

    // One moves right and one left. The second has the opposite sign, so a blend that merely adds
    // the two would not come out as the middle.
    std::vector<Bone> bones = {Bone::movedBy(0.5f), Bone::movedBy(-0.5f).negative()};
    CVector4 scale = {1, 1, 1, 0};
    std::pair<uint32_t, uint32_t> registers;
};

// Fills the object argument of setConstants(); Pose does not look at it.
struct NoObject final : CEffectRenderData {
    std::string getName() const override { return {}; }
    IRenderChunkNormal* getNormalChunk() override { return nullptr; }
    IRenderChunkSorted* getSortedChunk() override { return nullptr; }
    const TextureSourcePtr* getTextureSlot(uint32_t) override { return nullptr; }
    LightmapPage getLightmapPage(uint32_t, const LightInput&) override { return {}; }
    CVertexBuffer* getVertexLighting(uint32_t, const LightInput&) override { return nullptr; }
    IDirect3DVertexBuffer9* getDefaultLightmapCoords() override { return nullptr; }
    void drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo&, const CObb3D&) override {}
};

// The result is an HLSL expression that decides which functions are reached, and thereby which
// constants the compiled shader needs.
std::string vertexShader(const CTransformProvider& provider, std::string_view result) {
    // Binds by position, so the names must keep the order of the members of texts.
    const auto& [inputMembers, position, normal, vector, declarations, setUp] = provider.texts;
    std::string text = "struct VS_INPUT {\nfloat4 Position: POSITION;\nfloat3 Normal: NORMAL;\n";
    text.append(inputMembers).append("};\n").append(declarations);
    text.append("float4 CalcPosition(const VS_INPUT inp) {\n").append(position).append("}\n");
    text.append("float3 CalcNormal(const VS_INPUT inp) {\n").append(normal).append("}\n");
    text.append("float3 CalcVector(const VS_INPUT inp, float3 val) {\n").append(vector).append("}\n");
    // The set-up has a block of its own, so the names it declares are not visible to the result.
    text.append("float4 main(VS_INPUT inp): POSITION {\n{\n").append(setUp).append("}\nreturn ").append(result);
    return text + ";\n}\n";
}

}  // namespace

TEST(TransformProviders, MoveVerticesWithTheirBones) {
    TestRooms rooms({.configuration = TestRooms::drawing});
    IDirect3DDevice9& device = *rooms.core.device();
    const CTransformProviderBones provider;
    CShaderCompiler compiler(rooms.core, rooms.host.vfs);
    ASSERT_TRUE(compiler.chooseVertexProfile(vertexShader(provider, "CalcPosition(inp)"), rooms.core.getProfile()));
    CByteBuffer program;
    // Must follow the compilation, since the registers are known only from its outcome.
    provider.writeProgram(program, compiler);
    ComPtr<IDirect3DVertexShader9> shader;
    device.CreateVertexShader(compiler.code().data(), shader.put());

    // A square of 4 pixels in the middle of 64.
    struct Vertex {
        // The members lie at 0, 12 and 16, as the elements below declare them.
        CVector3 position;
        uint8_t bones[4];
        CVector4 weights;
    };
    const D3DVERTEXELEMENT9 elements[] = {{0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0},
                                          {0, 12, D3DDECLTYPE_UBYTE4, 0, D3DDECLUSAGE_BLENDINDICES, 0},
                                          {0, 16, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_BLENDWEIGHT, 0},
                                          D3DDECL_END()};
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    device.CreateVertexDeclaration(elements, declaration.put());
    struct Case {
        const char* what;
        CVector4 weights;
        float scale;
        uint32_t middle;
    };
    // Clip space from -1 to 1 spans 64 pixels, so a movement of 0.5 is 16 pixels from the middle
    // at 32: 48 or 16. Scaling by 0.5 after the movement gives 0.25, thus 40; scaling before it
    // would leave the square at 48.
    const Case cases[] = {
        {"with the first", {1, 0, 0, 0}, 1, 48},
        {"with the second", {0, 1, 0, 0}, 1, 16},
        {"halfway between opposite forms", {0.5f, 0.5f, 0, 0}, 1, 32},
        {"scaled afterwards", {1, 0, 0, 0}, 0.5f, 40},
    };
    for (const auto& [what, weights, scale, middle] : cases) {
        std::vector<Vertex> vertices;
        // Half the target is 32 by 24 pixels, so 1/16 and 1/12 are both 2 pixels. All vertices
        // name bones 0 and 1, and the weights choose between them.
        for (const auto& [x, y] : {std::pair(-1, -1), {-1, 1}, {1, -1}, {1, 1}})
            vertices.push_back({{x / 16.0f, y / 12.0f, 0.5f}, {0, 1, 0, 0}, weights});
        const ComPtr<IDirect3DSurface9> surface = setSmallTarget(device);
        device.BeginScene();
        device.Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
        device.SetVertexDeclaration(declaration.get());
        device.SetVertexShader(shader.get());
        device.SetPixelShader(rooms.core.internals().simpleColor());
        const CVector4 white = {1, 1, 1, 1};
        device.SetPixelShaderConstantF(0, &white.x, 1);
        Pose pose;
        pose.scale = CVector4{1, 1, 1, 0} * scale;
        NoObject object;
        RegisterListReader reader(program.bytes);
        provider.setConstants(device, reader, &pose, object);
        // The reader must have used up all that writeProgram() wrote, or the two disagree about
        // the format.
        EXPECT_TRUE(reader.atEnd());
        device.DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, vertices.data(), sizeof(Vertex));
        device.EndScene();

        const Picture picture = takePicture(surface.get());
        // The scale shrinks the square too: its half width is 2 pixels, or 1 at a scale of 0.5.
        const auto halfWidth = static_cast<uint32_t>(2 * scale);
        // For the first case, pixels 46 to 49 are white and 45 and 50 are black, which fixes both
        // edges exactly.
        EXPECT_EQ(colorAt(picture, middle - halfWidth - 1, 24), 0u) << what;
        EXPECT_EQ(colorAt(picture, middle - halfWidth, 24), 0xFFFFFFFF) << what;
        EXPECT_EQ(colorAt(picture, middle + halfWidth - 1, 24), 0xFFFFFFFF) << what;
        EXPECT_EQ(colorAt(picture, middle + halfWidth, 24), 0u) << what;
    }
}

TEST(TransformProviders, AskForNoMoreThanTheShaderReads) {
    TestRooms rooms;
    const CTransformProviderSimple rigid;
    const CTransformProviderBones skinned;
    CShaderCompiler compiler(rooms.core, rooms.host.vfs);
    CByteBuffer program;
    ASSERT_TRUE(compiler.chooseVertexProfile(vertexShader(rigid, "float4(CalcNormal(inp) + CalcVector(inp, 1), 1)"),
                                             rooms.core.getProfile()));
    rigid.writeProgram(program, compiler);
    // Without bones there are no registers to list. The program is still empty when the skinned
    // provider writes to it below.
    EXPECT_EQ(program.bytes, "");

    // Directions are turned, not scaled.
    ASSERT_TRUE(compiler.chooseVertexProfile(vertexShader(skinned, "float4(CalcNormal(inp) + CalcVector(inp, 1), 1)"),
                                             rooms.core.getProfile()));
    skinned.writeProgram(program, compiler);
    Pose pose;
    NoObject object;
    RegisterListReader reader(program.bytes);
    skinned.setConstants(*rooms.core.device(), reader, &pose, object);
    // The pose must be given the register that the compiler chose, not a fixed one.
    EXPECT_EQ(pose.registers.first, compiler.findConstant("TransformProviderBones")[0].registerIndex);
    EXPECT_EQ(pose.registers.second, IBones::unusedRegister);
}
