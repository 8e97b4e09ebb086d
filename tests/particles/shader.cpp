/*
 * Checks how a shader's text becomes a `CPSysShader`, and how `ShaderData` then binds that shader
 * to one emitter. The text has a vertex part and a pixel part, split by a line with a single #,
 * and its #param lines declare the inputs of a vertex. A fault in the text surfaces when the
 * shader is made, a name that the emitter lacks only when `ShaderData` is made. The fixture's
 * emitter supplies parameters and a texture for those names to match, and both kinds of fault
 * arrive as a `ParticleError`.
 */
#include "particles/shaderdata.h"

#include "runningemitter.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// Billboards with a size and a tint.
constexpr const char* billboard = R"(#param Corner@2:TEXCOORD0
#param size@1:TEXCOORD1
#param tint@3:COLOR0
#aux half3 Tint: COLOR0
#aux half2 UV: TEXCOORD0
VS_OUTPUT main(const VS_INPUT inp) {
VS_OUTPUT r;
float3 p = inp.Position.xyz + (RightVector * inp.Corner.x + UpVector * inp.Corner.y) * inp.size;
r.Position = mul(float4(p, 1), FullTransform);
r.Tint = inp.tint; r.UV = inp.Corner * 0.5 + 0.5;
return r;
}
#
sampler Tex;
half4 calcColor(const PS_INPUT inp) { half4 c = tex2D(Tex, inp.UV); return half4(c.rgb * inp.Tint * c.a, c.a); }
)";

// Moves by what its parameters give, and shows what `color` computes.
std::string shaderText(const std::string& parameters, const std::string& move, const std::string& color = "1",
                       const std::string& globals = "") {
    // `move` is added to all four components of the output position, so a single number will do.
    // `globals` lands behind the # line and so belongs to the pixel part alone. `Unused` gives the
    // pixel shader something to read where a test needs an input.
    return parameters +
           "#aux half2 Unused: TEXCOORD0\n"
           "VS_OUTPUT main(const VS_INPUT inp) { VS_OUTPUT r; r.Unused = 0;\n"
           "r.Position = mul(float4(inp.Position.xyz, 1), FullTransform) + " +
           move + "; return r; }\n#\n" + globals + "half4 calcColor(const PS_INPUT inp) { return " + color + "; }\n";
}

struct Emitter : CPSBEmmiterSimple {
    Emitter() {
        // Texts give periods and lives in milliseconds while `advance` takes microseconds: this
        // 500 is the 500'000 of the vertex test.
        setPeriod("500");
        setLifetime("10000");
        setSpeed("0 2 0");
        // The sine of pi/6 is 0.5, which tells at once whether a sin_ prefix was applied.
        addParticleParameter("size", ParticleValueType::number)->setInitialValue("pi/6");
        addParticleParameter("tint", ParticleValueType::vector3)->setInitialValue("1 2 3");
        getParameters()->add("power", ParticleValueType::number);
        getParameters()->setValue(0, "pi/6");
        getTextures()->add();
        getTextures()->setName(0, u"Tex");
    }
};

struct ParticleShader : testing::Test {
    // Gives the text of the `ParticleError` that `make` throws, or an empty string when nothing is
    // thrown. An exception of another type passes through and fails the test.
    template <typename Make>
    static std::string messageOf(Make make) {
        try {
            make();
        } catch (const ParticleError& error) {
            return error.what();
        }
        return {};
    }
    // Makes the shader as well, so a text that doesn't compile gives its compile message here
    // instead of a binding one.
    std::string bindingMessage(const std::string& text) {
        return messageOf([&] { ShaderData(CPSysShader(rooms.core, text), *emitter.simulation, description.textures); });
    }

    // The order matters: members are made from the top down, and `emitter` is built from
    // `description`.
    TestRooms rooms;
    Emitter description;
    RunningEmitter emitter{description};
};

}  // namespace

TEST_F(ParticleShader, ReadsWhatItsTextSays) {
    const CPSysShader shader(rooms.core, billboard);
    // Nine floats: 3 for the position, then Corner 2, size 1 and tint 3. Offsets count floats and
    // not bytes, so tint stands at 3 + 2 + 1 = 6. The position itself is not among `inputs()`.
    EXPECT_EQ(shader.vertexSize(), 36u);
    ASSERT_EQ(shader.inputs().size(), 3u);
    EXPECT_EQ(shader.inputs()[2].offset, 6);
    ASSERT_EQ(shader.samplers().size(), 1u);
    EXPECT_EQ(shader.samplers()[0].name, "Tex");
    EXPECT_TRUE(shader.vertexShader() && shader.pixelShader() && shader.declaration());
    EXPECT_FALSE(shader.isLit());
}

TEST_F(ParticleShader, FaultsInItsTextAreNamed) {
    // Sizes of 0 and 5 are out of range, and a size with anything behind its digit, as in 2x, is
    // refused too. A semantic without a number means number 0: two inputs with plain COLOR clash
    // as COLOR0, and POSITION clashes with the position that a vertex has anyway.
    const struct {
        std::string text;
        const char* message;  // or how it begins
    } cases[] = {
        {"one\ntwo\n", "error reading vertex shader at line 2"},
        {"#param a@1\n", "no semantic specified in parameter \"a@1\""},
        {"#param a:COLOR\n", "no size specified in parameter \"a:COLOR\""},
        {"#param a@0:COLOR\n", "invalid size in parameter \"a@0:COLOR\""},
        {"#param a@5:COLOR\n", "invalid size in parameter \"a@5:COLOR\""},
        {"#param a@2x:COLOR\n", "invalid size in parameter \"a@2x:COLOR\""},
        {"#param a@2:HUE\n", "invalid semantic 'HUE'"},
        {shaderText("#param a@1:COLOR\n#param b@1:COLOR\n", "inp.a + inp.b"),
         "can't create vertex declaration: several inputs have the semantic COLOR0"},
        {shaderText("#param a@3:POSITION\n", "inp.a.x"),
         "can't create vertex declaration: several inputs have the semantic POSITION0"},
        {shaderText("", "nothing"), "can't compile vertex shader: "},
        {shaderText("", "0", "nothing"), "can't compile pixel shader: "},
        {shaderText("", "0", "texCUBE(Sky, half3(inp.Unused, 1))", "sampler Sky;\n"), "invalid parameter 'Sky' type"},
    };
    // The compile messages go on with the compiler's own words, so just the beginning is compared.
    for (const auto& [text, message] : cases) {
        const std::string heard = messageOf([&] { CPSysShader(rooms.core, text); });
        EXPECT_TRUE(heard.starts_with(message) && !heard.empty()) << heard << "\n instead of " << message;
    }
}

// Artists look for a mistake where the message says.
TEST_F(ParticleShader, CountsLinesAsItsFileDoes) {
    const std::string text =
        "#param size@1:TEXCOORD0\n"
        "#aux half2 UV: TEXCOORD0\n"
        "VS_OUTPUT main(const VS_INPUT inp) {\r\n"
        "    VS_OUTPUT r;\n"
        "    r.Position = inp.size; r.UV = 0;\n"
        "    return r;\n"
        "}\n"
        "#\n"
        "half4 calcColor(const PS_INPUT inp) {\n"
        "    return inp.UV.xyxy;\n"
        "}\n";
    const struct {
        const char *part, *mistake, *place;
    } cases[] = {
        {"size@", "si-ze@", "(1,"},
        {"half2 UV", "half2 U-V", "(2,"},
        {"VS_OUTPUT r;", "VS_OUTPUT q;", "(5,5)"},
        {"return r", "return s", "(6,12)"},
        {"return inp", "return out", "(10,12)"},
    };
    for (const auto& [part, mistake, place] : cases) {
        std::string wrong = text;
        wrong.replace(wrong.find(part), std::string_view(part).size(), mistake);
        const std::string heard = messageOf([&] { CPSysShader(rooms.core, wrong); });
        EXPECT_NE(heard.find(place), heard.npos) << mistake << ": " << heard;
    }
}

TEST_F(ParticleShader, HasRoomForSixteenInputs) {
    const auto textWith = [](int count) {
        std::string parameters, sum = "0";
        for (int i = 0; i < count; ++i) {
            // TEXCOORD0 to TEXCOORD7, then COLOR0 onwards: no semantic repeats, so the number of
            // inputs is all that can be refused.
            const std::string semantic = i < 8 ? "TEXCOORD" + std::to_string(i) : "COLOR" + std::to_string(i - 8);
            parameters += "#param p" + std::to_string(i) + "@1:" + semantic + "\n";
            // p0 stays out of the sum: an input that the shader never reads still takes its place
            // in the vertex, which makes 3 + 16 = 19 floats.
            if (i > 0) sum += " + inp.p" + std::to_string(i);
        }
        return shaderText(parameters, sum);
    };
    EXPECT_EQ(CPSysShader(rooms.core, textWith(16)).vertexSize(), 19 * sizeof(float));  // of which one is unused
    EXPECT_EQ(messageOf([&] { CPSysShader(rooms.core, textWith(17)); }), "too many inputs (17)");
}

TEST_F(ParticleShader, NamesThatDoNotFitAreNamed) {
    // An empty message means that the text binds. Velocity and Corner are known without being
    // declared by the emitter, with 3 and 2 floats. A prefix sin_ or cos_ is taken off before the
    // name is looked up, and is refused on Corner and on a 3D vector such as tint.
    const struct {
        std::string text;
        const char* message;
    } cases[] = {
        {billboard, ""},
        {shaderText("#param Velocity@3:COLOR\n", "inp.Velocity.x", "power", "half power;\n"), ""},
        {shaderText("#param Tangent@3:COLOR\n", "inp.Tangent.x"), "no particle parameter 'Tangent' found"},
        {shaderText("#param Corner@3:COLOR\n", "inp.Corner.x"), "size of particle parameter 'Corner' doesn't match"},
        {shaderText("#param sin_Corner@2:COLOR\n", "inp.sin_Corner.x"),
         "invalid modifier on 'Corner' particle parameter"},
        {shaderText("#param cos_tint@3:COLOR\n", "inp.cos_tint.x"),
         "invalid modifier on 3D-vector 'tint' particle parameter"},
        {shaderText("", "0", "glow", "half glow;\n"), "no effect parameter 'glow' found"},
        {shaderText("", "0", "tex2D(Smoke, inp.Unused)", "sampler Smoke;\n"),
         "no particle system texture \"Smoke\" found"},
    };
    for (const auto& [text, message] : cases) EXPECT_EQ(bindingMessage(text), message) << text;
}

TEST_F(ParticleShader, EachParticleHasFourVertices) {
    const std::string text = shaderText(
        "#param sin_size@1:TEXCOORD0\n#param Corner@2:TEXCOORD1\n#param Velocity@3:TEXCOORD2\n"
        "#param tint@3:COLOR\n",
        "inp.sin_size + inp.Corner.x + inp.Velocity.x + inp.tint.x", "sin_power", "half sin_power;\n");
    const CPSysShader shader(rooms.core, text);
    const ShaderData data(shader, *emitter.simulation, description.textures);
    // Births fall at 0 and 500 ms, so the step ends with one particle at height 2 * 0.5 = 1 and
    // one just born at the origin.
    emitter.advance(500'000);
    ASSERT_EQ(emitter.state->count(), 2u);

    // Position 3, sin_size 1, Corner 2, Velocity 3 and tint 3 floats.
    constexpr size_t stride = 12;
    ASSERT_EQ(shader.vertexSize(), stride * sizeof(float));
    std::vector<float> vertices(2 * 4 * stride);
    data.writeVertices(*emitter.state, vertices.data());
    constexpr float corners[4][2] = {{-1, -1}, {-1, 1}, {1, 1}, {1, -1}};
    for (size_t vertex = 0; vertex < 8; ++vertex) {
        const float height = vertex < 4 ? 1 : 0;  // the older one has flown for half a second
        const auto* const corner = corners[vertex % 4];
        const float expected[stride] = {0, height, 0, 0.5f, corner[0], corner[1], 0, 2, 0, 1, 2, 3};
        for (size_t i = 0; i < stride; ++i) {
            EXPECT_NEAR(vertices[vertex * stride + i], expected[i], 1e-4f) << vertex << ", " << i;
        }
    }

    // A register holds four floats. Looking for the largest value spares the test from knowing
    // which register `sin_power` got: the block starts as zeros, and sin(pi/6) is 0.5.
    std::vector<float> pixelBlock(4 * shader.pixelConstants().registerCount);
    std::vector<float> vertexBlock(4 * shader.vertexConstants().registerCount);
    data.writeConstants(emitter.state->emitterValues, vertexBlock.data(), pixelBlock.data());
    EXPECT_NEAR(*std::ranges::max_element(pixelBlock), 0.5f, 1e-6f);
    // The compiler picks the register of the matrix, so the test just asks that there is one. The
    // eye, which this shader doesn't use, has -1.
    EXPECT_GE(data.viewConstants().fullTransform, 0);
    EXPECT_EQ(data.viewConstants().fullTransformRegisters, 4);
    EXPECT_EQ(data.viewConstants().eye, -1);
}
