/*
 * Checks fog by drawing with the shader code that providers write, and by sending their parameters
 * through XML. A drawing test makes a provider, takes its parameters and its code, and hands both
 * to FogPicture, which wraps the code into a small vertex and pixel shader, fills the constants
 * from a register list and returns the colour of one pixel. The surface is white, so the pixel
 * tells how much of it the fog has left. The XML tests need no device: they save, load and compare
 * parameters, or read attributes that are wrong.
 */
#include "effects/fogproviders.h"

#include "core/surface.h"
#include "effects/shadergencontext.h"
#include "foundation/bytebuffer.h"
#include "foundation/math.h"
#include "foundation/xmlparser.h"
#include "host/reports.h"
#include "host/xmlwriter.h"
#include "picture.h"
#include "shaders/registerlist.h"
#include "shaders/shadercompiler.h"
#include "testdevice.h"
#include "testfolderhost.h"

#include <gtest/gtest.h>
#include <cmath>

using namespace renderer;

namespace {

// Draws a white surface that is all at one point, behind fog.
struct FogPicture {
    // The object has moved, and is turned by a quarter around the axis upwards.
    static constexpr CMatrix world{{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}, {1000, 20, 0}}};

    FogPicture() {
        device.device()->CreateRenderTarget(4, 4, D3DFMT_A8R8G8B8, D3DMULTISAMPLE_NONE, 0, FALSE, target.put(),
                                            nullptr);
    }

    // Positions are those of the object.
    D3DCOLOR draw(const CFogProvider& provider, const CFogProvider::Code& code, const std::string& members,
                  const std::string& defines, const CFogParametersImpl* fog, const CVector3& camera,
                  const CVector3& point, bool isFirstPass) {
        // The program is a list that is written while compiling and read back while drawing, so
        // both halves must take the constants in one order: world, camera, point, then what the
        // provider has for the vertex shader and for the pixel shader.
        IDirect3DDevice9& device9 = *device.device();
        CByteBuffer program;
        ComPtr<IDirect3DVertexShader9> vertexShader;
        ComPtr<IDirect3DPixelShader9> pixelShader;
        // Corners take their fog from Point and not from where they are drawn, so nothing varies
        // over the triangle and a single pixel can stand for the picture.
        compiler.compileOrThrow("struct Output {\nfloat4 Position: POSITION;\n" + members + "};\n" + defines +
                                    "float4x3 WorldTransform; float4 CameraPosition; float4 Point;\n" +
                                    code.vertexDeclarations +
                                    "Output main(float4 corner: POSITION) {\nOutput result = (Output)0;\n"
                                    "float4 position = Point;\n" +
                                    code.vertex + "result.Position = corner;\nreturn result;\n}\n",
                                "vs_2_0");
        // The compiler answers for the shader it compiled last. Registers and code of the vertex
        // shader have to be taken before the pixel shader is compiled below.
        writeMatrixRegisterList(program, compiler.findConstant("WorldTransform"));
        writeRegisterList(program, compiler.findConstant("CameraPosition"));
        writeRegisterList(program, compiler.findConstant("Point"));
        provider.writeVertexProgram(program, compiler);
        device9.CreateVertexShader(compiler.code().data(), vertexShader.put());
        compiler.compileOrThrow("struct PS_INPUT {\n" + members + "};\n" + defines + code.pixelDeclarations +
                                    "half3 calcFog(half3 color, half fog_alpha, const PS_INPUT inp) {\n" +
                                    code.calcFog +
                                    "}\nhalf4 main(const PS_INPUT inp): COLOR { return half4(calcFog(1, 1, inp), 1); }",
                                "ps_2_0");
        provider.writePixelProgram(program, compiler);
        device9.CreatePixelShader(compiler.code().data(), pixelShader.put());

        RegisterListReader list(program.bytes);
        setConstant(device9, ShaderStage::vertex, list, world);
        setConstant(device9, ShaderStage::vertex, list, camera);
        setConstant(device9, ShaderStage::vertex, list, point);
        provider.uploadVertex(device9, list, fog);
        provider.uploadPixel(device9, list, fog, isFirstPass);
        // An upload that reads fewer entries than its provider wrote leaves a rest, which shows
        // here.
        EXPECT_TRUE(list.atEnd());

        // One triangle covers the whole target: its long edge runs from (-1, 3) to (3, -1) through
        // (1, 1), the far corner of clip space.
        constexpr CVector3 corners[] = {{-1, 3, 0}, {3, -1, 0}, {-1, -1, 0}};
        device9.SetRenderTarget(0, target.get());
        device9.SetDepthStencilSurface(nullptr);
        device9.SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
        device9.SetFVF(D3DFVF_XYZ);
        device9.SetVertexShader(vertexShader.get());
        device9.SetPixelShader(pixelShader.get());
        device9.BeginScene();
        device9.DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners, sizeof(CVector3));
        device9.EndScene();
        return colorAt(takePicture(target.get()), 1, 1);
    }

    // Members are made in this order and released in reverse. The compiler needs the device and
    // the host's files, and the target goes before the device that made it.
    TestFolderHost host;
    TestDevice device{RendererOptions()};
    CShaderCompiler compiler{device, host.vfs};
    ComPtr<IDirect3DSurface9> target;
};

// The node belongs to the parser, so it lives only until the next call with the same pointer
// replaces that parser.
IXmlReaderNode& parse(std::unique_ptr<CXmlParser>& parser, std::string_view text) {
    parser = std::make_unique<CXmlParser>(text);
    return *parser->getRoot();
}

}  // namespace

TEST(FogProviders, HideWhatIsFarOrHigh) {
    FogPicture picture;
    constexpr CVector3 camera{100, 50, 200};  // as the object has it: 70 high in the world
    // Begin and end keep their defaults, 50 and 100. The point (0, 45, 60) is 75 away, halfway
    // between them, which leaves half of the white. Exponential fog starts at 50 too and reaches
    // an exponent of -1 at 150. Height counts from the camera if relative is set, otherwise from
    // zero in the world: 5 above the camera is 50 + 5 + 20 = 75, and 80 above it is 150.
    const struct {
        FogType type;
        bool relative;
        CVector3 point;  // from the camera
        double left;     // of the surface's white
    } cases[] = {
        {FogType::none, true, {0, 0, 500}, 1},
        {FogType::linear, true, {0, 0, 40}, 1},
        {FogType::linear, true, {0, 45, 60}, 0.5},
        {FogType::linear, true, {0, 0, 120}, 0},
        {FogType::linear, true, {37.5, 0, 0}, 0.5},  // along z in the world, where the fog is twice as dense
        {FogType::exponential, true, {0, 0, 50}, 1},
        {FogType::exponential, true, {0, 0, 150}, std::exp(-1)},
        {FogType::heightLinear, true, {500, 75, 0}, 0.5},
        {FogType::heightLinear, false, {500, 5, 0}, 0.5},
        {FogType::heightExponential, true, {500, 150, 0}, std::exp(-1)},
        {FogType::heightExponential, false, {500, 80, 0}, std::exp(-1)},
    };
    for (const auto& test : cases) {
        const CFogProvider provider(test.type);
        const auto fog = provider.createParameters();
        // The type none may have no parameters at all; the null pointer then goes on to the
        // uploads as it is.
        if (fog) {
            fog->color = {0, 0, 0};
            fog->anisotropy = {1, 1, 2};
            fog->relative = test.relative;
        }
        const CShaderGenContext::Inputs inputs;
        const CPassDesc pass;
        CShaderGenContext context(inputs, getAllProfiles()[0], pass);
        // This code reaches its interpolators through macros. One float3 serves both widths here:
        // a single number is spread over it when written and taken from x when read.
        const D3DCOLOR color = picture.draw(
            provider, provider.writeShaderCode(context), "float3 Fog: TEXCOORD0;\n",
            "#define setInterpolator3D0(val) result.Fog = val\n#define setInterpolator1D0(val) result.Fog = val\n"
            "#define Interpolator3D0 inp.Fog\n#define Interpolator1D0 inp.Fog.x\n",
            fog.get(), camera, camera + test.point, true);
        // Black fog adds nothing, so the blue channel alone gives the share of white. The
        // tolerance of 1 takes up rounding to 8 bits.
        EXPECT_NEAR(color & 0xFF, test.left * 255, 1) << provider.getName() << ", " << test.point.y;
    }
}

// Plants and the like have no interpolators to share, and stand in the world themselves.
TEST(FogProviders, FitShadersOfOneTexture) {
    FogPicture picture;
    for (const FogType type : {FogType::linear, FogType::heightLinear}) {
        const CFogProvider provider(type);
        const auto fog = provider.createParameters();
        fog->color = {0, 1, 0};
        const CFogProvider::TexcoordCode code = provider.writeShaderCodeTexcoord();
        // The point is 75 above the camera, so by distance and by height alike half of the white
        // is left. Green fog fills up the other half in green only, which makes 80, FF, 80. In
        // later passes the white is dimmed just the same, but no fog colour comes on top.
        const auto draw = [&](bool isFirstPass) {
            return picture.draw(provider, code, code.vertexMember, "", fog.get(), {10, 20, 30}, {10, 95, 30},
                                isFirstPass);
        };
        EXPECT_EQ(draw(true), 0xFF80FF80) << provider.getName();
        EXPECT_EQ(draw(false), 0xFF808080) << "what is added to the first pass has the fog already";
    }
}

// A fog without depth divides nothing by zero, and one that ends below its begin lies on the ground.
TEST(FogProviders, TakeEveryBeginAndEnd) {
    FogPicture picture;
    const CFogProvider provider(FogType::heightLinear);
    const auto fog = provider.createParameters();
    const auto code = provider.writeShaderCodeTexcoord();
    // The share of fog is (height - begin) / (end - begin), held between 0 and 1. From 20 down to
    // 0, a height of 30 gives -0.5 and stays white, -5 gives 1.25 and is black, and 10 gives a
    // half. Where begin equals end the fog becomes a step: white at 49, black at 51.
    const struct {
        float begin, end, height;
        D3DCOLOR color;
    } cases[] = {
        {50, 50, 49, 0xFFFFFFFF}, {50, 50, 51, 0xFF000000}, {20, 0, 30, 0xFFFFFFFF},
        {20, 0, -5, 0xFF000000},  {20, 0, 10, 0xFF808080},
    };
    for (const auto& test : cases) {
        fog->begin = test.begin;
        fog->end = test.end;
        EXPECT_EQ(picture.draw(provider, code, code.vertexMember, "", fog.get(), {}, {0, test.height, 0}, true),
                  test.color)
            << test.begin << " to " << test.end << " at " << test.height;
    }
}

TEST(FogProviders, KeepTheirValuesInFiles) {
    std::unique_ptr<CXmlParser> parser;
    for (const FogType type :
         {FogType::linear, FogType::exponential, FogType::heightLinear, FogType::heightExponential}) {
        const CFogProvider provider(type);
        const auto fog = provider.createParameters(), loaded = provider.createParameters();
        fog->color = {0.25f, 0.5f, 1};
        IFogParameters& parameters = fog->getParameters();
        parameters.setBegin(7);
        parameters.setRelative(false);
        // Only ranged fogs have this interface; for height fogs the query gives null.
        IFogAnisotropy* const anisotropy = queryInterface<IFogAnisotropy>(&parameters);
        EXPECT_EQ(anisotropy != nullptr, parameters.isRanged());
        if (anisotropy) anisotropy->setAnisotropy({1, 2, 3});
        // Set whatever the type is. A type need not save both, which is why the texts of two
        // savings are compared below and not these fields.
        fog->end = 9;
        fog->density = 0.5f;

        host::XmlWriter writer(u"fog");
        parameters.save(writer.root());
        ASSERT_TRUE(loaded->getParameters().load(&parse(parser, writer.text()), nullptr));
        host::XmlWriter again(u"fog");
        loaded->getParameters().save(again.root());
        EXPECT_EQ(again.text(), writer.text());
        EXPECT_EQ(loaded->begin, 7);
        // Relative was switched off above, but a ranged fog still comes back as relative. Height
        // fogs keep the false.
        EXPECT_EQ(loaded->getParameters().isRelative(), parameters.isRanged());

        // Loading into parameters that hold values already has to put defaults in place of absent
        // attributes; the 7 in begin must not survive.
        ASSERT_TRUE(loaded->getParameters().load(&parse(parser, "<fog/>"), nullptr));
        EXPECT_EQ(loaded->begin, 50);
        EXPECT_EQ(loaded->end, 100);
        EXPECT_EQ(loaded->anisotropy, (CVector3{1, 1, 1}));
        EXPECT_TRUE(loaded->relative);
    }
}

TEST(FogProviders, NameWhatCannotBeRead) {
    const struct {
        FogType type;
        const char* text;
        const char* message;
    } cases[] = {
        {FogType::linear, "<fog color='many'/>", "invalid fog 'color' parameter"},
        {FogType::linear, "<fog begin='near'/>", "invalid fog 'begin' parameter"},
        {FogType::linear, "<fog end='far'/>", "invalid fog 'end' parameter"},
        {FogType::exponential, "<fog density='thick'/>", "invalid fog 'density' parameter"},
        {FogType::exponential, "<fog anisotropy='1'/>", "invalid fog 'anisotropy' parameter"},
        {FogType::heightLinear, "<fog relative='maybe'/>", "invalid fog 'relative' parameter"},
    };
    std::unique_ptr<CXmlParser> parser;
    for (const auto& test : cases) {
        host::ErrorSink sink;
        const auto fog = CFogProvider(test.type).createParameters();
        EXPECT_FALSE(fog->getParameters().load(&parse(parser, test.text), &sink));
        EXPECT_EQ(sink.lastText(), test.message);
        // The sink is optional: without it the failure still shows in the result.
        EXPECT_FALSE(fog->getParameters().load(&parse(parser, test.text), nullptr));
    }
}
