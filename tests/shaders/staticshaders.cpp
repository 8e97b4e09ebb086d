/*
 * Runs the database of static shaders against files that the tests write themselves, on a device
 * that records its calls. The fixture writes the list and two small sources, then opens the
 * database over them. The tests then look at the disassembly, the recorded calls or the log to see
 * which profile was taken, when shaders are created and shared, and how constants and defines
 * arrive. What the database reads must be written before it is opened or before the shader in
 * question is created.
 */
#include "shaders/staticshaders.h"

#include "testdevice.h"
#include "testfolderhost.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

constexpr char billboard[] = "float4 main(float4 corner : TEXCOORD0) : POSITION { return corner; }";
constexpr char plain[] = "float4 main() : COLOR { return 1; }";

struct StaticShaders : testing::Test {
    // Can be called repeatedly within a test, each time with a fresh device. The old database goes
    // first, because it was made from the device that emplace is about to destroy. The list must
    // be on disk before the new database opens, since its constructor fails without one.
    void open(const std::string& list, const char16_t* profile = u"fx_3_0") {
        RendererOptions options = TestDevice::recording();
        options.forcedProfile = profile;
        database.reset();
        device.emplace(options);
        host.write("effect/static.xml", list);
        host.write("effect/billboard.vs", billboard);
        host.write("effect/plain.ps", plain);
        database.emplace(*device, host.vfs);
    }

    // "vs_2_a": the first line of the disassembly.
    std::string compiledFor(ShaderStage stage, const std::string& name) {
        // Indices depend on which entries the device's profile lets into the list, so the shader
        // is looked up by its name. "nothing" means that an entry is listed but has no
        // disassembly, unlike "not listed" below.
        for (uint32_t i = 0; i < database->count(stage); ++i) {
            if (database->getName(stage, i) != name) continue;
            const std::string text = database->disassemble(stage, i, false).value_or("nothing");
            const size_t begin = text.find_first_not_of(" \t\r\n");
            // Without a line break the search gives npos, and substr then takes all that remains.
            return text.substr(begin, text.find_first_of("\r\n", begin) - begin);
        }
        return "not listed";
    }

    // The order matters: members are destroyed from the last to the first, so the database goes
    // before the device and the files that it was opened with.
    TestFolderHost host;
    std::optional<TestDevice> device;
    std::optional<CStaticShaderDB> database;
};

}  // namespace

TEST_F(StaticShaders, AreCompiledForTheBestProfileThatTheyAskFor) {
    // A ">" asks for the given profile or a better one: on fx_3_0, V2up becomes vs_3_0 while V2
    // stays at vs_2_0. Unknown names a pixel profile among the vertex shaders and NoFile has no
    // source, so neither gets into the list.
    const std::string list = R"(<?xml version="1.0"?><shaders>
        <Vertex>
            <V1 Filename="billboard.vs" Profile="vs_1_1"/>
            <V2 Filename="billboard.vs" Profile="vs_2_0"/>
            <V2up Filename="billboard.vs" Profile=">vs_2_0"/>
            <V3 Filename="billboard.vs" Profile="vs_3_0"/>
            <Unknown Filename="billboard.vs" Profile="ps_2_0"/>
            <NoFile Profile="vs_1_1"/>
        </Vertex>
        <Pixel>
            <P2 Filename="plain.ps" Profile="ps_2_0"/>
            <P2up Filename="plain.ps" Profile=">ps_2_0"/>
            <P3 Filename="plain.ps" Profile="ps_3_0"/>
        </Pixel></shaders>)";
    const struct {
        const char16_t* profile;
        // In the order of the loops below: V1, V2, V2up, V3, then P2, P2up, P3. The disassembly
        // writes the extended 2.0 profiles as 2_x, which on fx_2_b appears for pixel shaders but
        // not for vertex shaders.
        const char* expected[7];
    } cases[] = {
        {u"fx_2_0", {"vs_1_1", "vs_2_0", "vs_2_0", "not listed", "ps_2_0", "ps_2_0", "not listed"}},
        {u"fx_2_a", {"vs_1_1", "vs_2_x", "vs_2_x", "not listed", "ps_2_x", "ps_2_x", "not listed"}},
        {u"fx_2_b", {"vs_1_1", "vs_2_0", "vs_2_0", "not listed", "ps_2_x", "ps_2_x", "not listed"}},
        {u"fx_3_0", {"vs_1_1", "vs_2_0", "vs_3_0", "vs_3_0", "ps_2_0", "ps_3_0", "ps_3_0"}},
    };
    for (const auto& test : cases) {
        open(list, test.profile);
        // Moves on by one for each name in both loops, so a name added there needs an entry at the
        // same place in each row.
        const char* const* expected = test.expected;
        for (const char* name : {"V1", "V2", "V2up", "V3"})
            EXPECT_EQ(compiledFor(ShaderStage::vertex, name), *expected++) << name;
        for (const char* name : {"P2", "P2up", "P3"})
            EXPECT_EQ(compiledFor(ShaderStage::pixel, name), *expected++) << name;
        EXPECT_EQ(compiledFor(ShaderStage::vertex, "Unknown"), "not listed");
        EXPECT_EQ(compiledFor(ShaderStage::vertex, "NoFile"), "not listed");
    }
    // An index beyond the end gives an empty name and no text, not an exception.
    EXPECT_EQ(database->getName(ShaderStage::vertex, 100), "");
    EXPECT_FALSE(database->disassemble(ShaderStage::vertex, 100, false));
}

TEST_F(StaticShaders, LiveWhileSomebodyUsesThem) {
    // Plain is listed twice, and other.ps is never written: that Plain can be created at all shows
    // that its first entry counts. Wrong compiles a vertex shader as a pixel shader, and Lost has
    // no file.
    open(R"(<?xml version="1.0"?><shaders>
        <Vertex><Billboard Filename="billboard.vs" Profile="vs_1_1"/></Vertex>
        <Pixel>
            <Plain Filename="plain.ps" Profile="ps_2_0"/><Plain Filename="other.ps" Profile="ps_2_0"/>
            <Wrong Filename="billboard.vs" Profile="ps_2_0"/><Lost Filename="lost.ps" Profile="ps_2_0"/>
        </Pixel></shaders>)");
    const auto creations = [&] {
        // Taking the calls also empties the record, so this counts the creations since the last
        // time it was asked.
        return std::ranges::count_if(device->takeCalls(),
                                     [](const std::string& call) { return call.starts_with("CreatePixelShader"); });
    };
    EXPECT_TRUE(database->getBillboardShader()->shader);
    auto first = database->createPixelShader("Plain");
    ASSERT_TRUE(first && first->shader);
    EXPECT_EQ(database->createPixelShader("Plain"), first);
    EXPECT_EQ(creations(), 1);
    // Gives up the last pointer to the shader. The next request has to create it anew, which is
    // the one creation counted after it.
    first.reset();
    EXPECT_TRUE(database->createPixelShader("Plain"));
    EXPECT_EQ(creations(), 1);

    // Being listed is enough here, as the file isn't opened for this question. Billboard is listed
    // too, but among the vertex shaders, which are kept apart.
    EXPECT_TRUE(database->hasPixelShader("Lost"));
    EXPECT_FALSE(database->hasPixelShader("Billboard"));
    for (const char* name : {"Nothing", "Lost", "Wrong"}) EXPECT_FALSE(database->createPixelShader(name)) << name;
    EXPECT_TRUE(device->logged().contains("Static shader Lost (ps_2_0): can't open lost.ps"));
    // Only the start is compared, because the rest is up to the shader compiler.
    EXPECT_TRUE(device->logged().contains("Static shader Wrong (ps_2_0): "));
}

TEST_F(StaticShaders, LetTheirUsersSetConstants) {
    host.write("effect/tweaked.ps", R"(
        float _Scale = 2; float _Offset : register(c7); int _Steps = 3; bool _Inverse = true;
        float3 _Tint = {0.25, 0.5, 1}; float4x4 _Matrix; float3 Plain; float _Unused;
        float4 main(float4 t : TEXCOORD0) : COLOR {
            float3 color = (_Tint + Plain) * _Scale + _Offset + _Steps + mul(t, _Matrix).xyz;
            return float4(_Inverse ? 1 - color : color, 1);
        })");
    open(R"(<?xml version="1.0"?><shaders><Pixel>
        <Tweaked Filename="tweaked.ps" Profile="ps_2_0"/></Pixel></shaders>)");
    const auto shader = database->createPixelShader("Tweaked");
    ASSERT_TRUE(shader);
    CStaticShaderConstants constants(shader);
    // Scale and Offset. Plain lacks the leading underscore, _Unused has no part in the result, and
    // the matrix is no single float. A float3 counts as a color, and the names are given without
    // their underscore.
    ASSERT_EQ(constants.getFloats()->count(), 2u);
    ASSERT_EQ(constants.getColors()->count(), 1u);
    ASSERT_EQ(constants.getLongs()->count(), 1u);
    ASSERT_EQ(constants.getBools()->count(), 1u);
    EXPECT_EQ(constants.getFloats()->get(constants.getFloats()->find("Scale")), 2);
    EXPECT_EQ(constants.getLongs()->get(0), 3);
    EXPECT_EQ(constants.getBools()->get(0), true);
    EXPECT_EQ(constants.getColors()->get(0), (ColorRGB{0.25, 0.5, 1}));
    EXPECT_EQ(constants.getFloats()->find("Sca"), -1);
    // An index out of range is ignored when setting and reads as 0.
    constants.getFloats()->set(100, 1);
    EXPECT_EQ(constants.getFloats()->get(100), 0);

    constants.getFloats()->set(constants.getFloats()->find("Offset"), 0.5f);
    // Drops what was recorded while the shader was created, so that only the calls of apply are
    // counted.
    device->takeCalls();
    constants.apply(*device->device());
    const std::vector<std::string> calls = device->takeCalls();
    // One call for each constant: two floats, one color, one long and one bool.
    EXPECT_EQ(calls.size(), 5u);
    EXPECT_NE(std::ranges::find(calls, "SetPixelShaderConstantF 7 0.5 0 0 1"), calls.end())
        << testing::PrintToString(calls);
}

TEST_F(StaticShaders, AreCompiledWithTheirDefines) {
    host.write("effect/defines.ps", R"(
        #if defined(A) && B == 2
        float4 main(float y : TEXCOORD0) : COLOR { float x; C; return x; }
        #endif)");
    // Defines are separated by semicolons, and an empty one between two of them does no harm. The
    // first "=" ends the name, so C stands for "x=y", which gives x its value in the source. Wrong
    // differs by a second B, which must not pass unnoticed: with B=2 still in force it would
    // compile like Right.
    open(R"(<?xml version="1.0"?><shaders><Pixel>
        <Right Filename="defines.ps" Profile="ps_2_0" Defines="A;B=2;;C=x=y"/>
        <Wrong Filename="defines.ps" Profile="ps_2_0" Defines="A;B=2;C=x=y;B=1"/>
        </Pixel></shaders>)");
    EXPECT_TRUE(database->createPixelShader("Right"));
    EXPECT_FALSE(database->createPixelShader("Wrong"));
}

TEST_F(StaticShaders, NeedTheirList) {
    // Doesn't use open(), which would write the very list that has to be absent.
    device.emplace();
    try {
        CStaticShaderDB(*device, host.vfs);
        FAIL();
    } catch (const std::exception& error) {
        EXPECT_STREQ(error.what(), "can't open effect/static.xml");
    }
}
