/*
 * Checks the image composer on three levels: the shader text and key made from a graph of nodes,
 * the pixels that a built composer draws, and the library that adds nodes from files. A test
 * describes a graph through the builder, where adding a node gives its number and later nodes
 * refer to earlier ones by it; the last node gives the result. Pixel tests draw to a small target
 * and compare with known colours. Other tests check that unusable graphs and files lead to a
 * message, and damaged cache records to a new shader.
 */
#include "textures/imagecomposer.h"

#include "testdevice.h"
#include "textures/composerkit.h"
#include "textures/imagecomposerbuilder.h"

#include <numbers>

using namespace renderer;

namespace {

// Spreads the coordinates over the 32 bits, so that a swapped, shifted or rounded texel shows up.
// The products are signed: x must stay below 30 and y below 111 to keep them from overflowing.
D3DCOLOR noise(int x, int y) {
    uint32_t value = static_cast<uint32_t>(x * 73856093 ^ y * 19349663);
    value = (value ^ value >> 13) * 1274126177;
    return value ^ value >> 15;
}

std::string keyOf(const ComposerNodes& nodes) {
    // The parts need no separator between them, since each starts with a slash.
    CIDBuilder key;
    for (const auto& node : nodes) node->appendKey(key);
    return std::string(key.text());
}

}  // namespace

// Shaders and cached ones are found again by these texts.
TEST(ComposerGraph, MakesOneTextAndOneKey) {
    ComposerKit kit(TestRooms::recording);
    // Made directly and not through the textures, so that the test can get at the nodes.
    CImageComposerBuilder graph(kit.shaders, kit.textures.composerNodes());

    graph.addImage(0);
    EXPECT_EQ(keyOf(graph.nodes()), "/2/");
    EXPECT_EQ(generateComposerShader(graph.nodes()).text, R"(sampler Image0;

struct PS_INPUT {
half2 Coord[16]: TEXCOORD0;
};

half4 calcColor(const PS_INPUT inp) {
half4 output0_0 = tex2D(Image0, inp.Coord[0]);
return output0_0;
}

half4 main(PS_INPUT inp): COLOR {
return calcColor(inp);
}
)");

    // Numbers start at 0 again after this, so image 3 becomes node 0.
    graph.clear();
    graph.addImage(3);
    graph.addChannelToChannels(0, 0);
    graph.addStep(1, 3, 0, 17);
    graph.addModulateByColor(2, 0, 1);
    // Numbers are hexadecimal, and 0 leaves its place empty. The parts are "/2/3" for image 3,
    // "/6//" for the channels of node 0, "/a/1/3//11" for the step on node 1, pin 3, with float
    // 17, and "/4/2//1" for node 2 times colour 1.
    EXPECT_EQ(keyOf(graph.nodes()), "/2/3/6///a/1/3//11/4/2//1");
    // Outputs are named by node and pin, so output1_3 is the alpha that node 1 took from the
    // image. Floats, colours and images keep the numbers that the caller gave, as in FloatValue17.
    EXPECT_EQ(generateComposerShader(graph.nodes()).text, R"(half FloatValue17;
half3 ColorValue1;
sampler Image3;

struct PS_INPUT {
half2 Coord[16]: TEXCOORD0;
};

half4 calcColor(const PS_INPUT inp) {
half4 output0_0 = tex2D(Image3, inp.Coord[3]);
half4 output1_0 = output0_0.r;
half4 output1_1 = output0_0.g;
half4 output1_2 = output0_0.b;
half4 output1_3 = output0_0.a;
half4 output2_0 = (half)(output1_3[0] > FloatValue17);
half4 output3_0 = half4(output2_0.rgb * ColorValue1, output2_0.a);
return output3_0;
}

half4 main(PS_INPUT inp): COLOR {
return calcColor(inp);
}
)");
}

// Texel by pixel, without a single bit lost on the way.
TEST(ImageComposer, CopiesExactly) {
    for (const std::string profile : {"fx_2_0", "fx_2_b", "fx_3_0"}) {
        ComposerKit kit("<renderer><Profile force='" + profile + "'/></renderer>");
        const auto source = kit.image(8, 8, noise);
        const auto copy = kit.compose([](IImageComposerBuilder& graph) { graph.addImage(0); });
        const IC_IMAGE images[] = {{source.get()}};
        // Source and target have the same size, so each pixel must hit the middle of one texel.
        // Noise shows it when a profile is off by a fraction.
        EXPECT_TRUE(matches(kit.picture(8, 8, [&] { copy->render({.images = images}); }), computePicture(8, 8, noise)))
            << profile;
    }
}

TEST(ImageComposer, ComputesEveryKindOfNode) {
    // Plain function pointers keep the table constexpr. The lambdas therefore capture nothing and
    // refer to nodes, floats and colours by fixed numbers.
    struct Case {
        const char* name;
        D3DCOLOR image;
        D3DCOLOR expected;
        void (*add)(IImageComposerBuilder& graph);  // nodes 0 and 1 are the images
    };
    // clang-format off
    static constexpr Case cases[] = {
        {"float",              0x804080C0, 0x40404040, [](auto& graph) { graph.addFloat(0); }},
        {"colour",             0x804080C0, 0xFFFF8000, [](auto& graph) { graph.addColor(0); }},
        {"image",              0x804080C0, 0x804080C0, [](auto& graph) { graph.addImage(0); }},
        {"sum",                0x804080C0, 0xFF6090C8, [](auto& graph) { graph.addSum(0, 0, 1, 0); }},
        {"modulate",           0x804080C0, 0x80404000, [](auto& graph) { graph.addModulateByColor(0, 0, 0); }},
        {"interpolate",        0x804080C0, 0xA0386492, [](auto& graph) { graph.addColorInterpolate(0, 0, 1, 0, 0); }},
        {"one channel",        0x804080C0, 0x80C0C0C0, [](auto& graph) { graph.addColorMerge(graph.addChannelToChannels(0, 0), 2, 2, 1); }},
        {"merge",              0x804080C0, 0xFF4080C0, [](auto& graph) { graph.addColorMerge(0, 0, 1, 0); }},
        {"average",            0x804080C0, 0x80808080, [](auto& graph) { graph.addAverageChannel(0, 0); }},
        {"scale",              0x804080C0, 0x80080806, [](auto& graph) { graph.addScale(0, 0, 1, 0); }},
        {"step up",            0x804080C0, 0xFFFFFFFF, [](auto& graph) { graph.addStep(0, 0, 1, 0); }},
        {"step down",          0x804080C0, 0x00000000, [](auto& graph) { graph.addStep(0, 0, 1, 1); }},
        {"video, white",       0xFF8080EB, 0xFFFFFFFF, [](auto& graph) { graph.addYUV12Conversion(0, 0); }},
        {"video, red",         0xFFF05A51, 0xFFE60A0B, [](auto& graph) { graph.addYUV12Conversion(0, 0); }},
        {"to HSV, green",      0x8000FF00, 0x8055FFFF, [](auto& graph) { graph.addToHSVConversion(0, 0); }},
        {"to HSV, grey",       0xFF808080, 0xFFA00080, [](auto& graph) { graph.addToHSVConversion(0, 0); }},
        {"to HSV, black",      0xFF000000, 0xFFA00000, [](auto& graph) { graph.addToHSVConversion(0, 0); }},
        {"from HSV, green",    0xFF55FFFF, 0xFF00FF00, [](auto& graph) { graph.addHSVConversion(0, 0); }},
        {"from HSV, purple",   0xFFD58080, 0xFF804080, [](auto& graph) { graph.addHSVConversion(0, 0); }},
        {"to HSV and back",    0x80C04080, 0x80C04080, [](auto& graph) { graph.addHSVConversion(graph.addToHSVConversion(0, 0), 0); }},
        {"to YIQ",             0x80FF0000, 0x804C9836, [](auto& graph) { graph.addToYIQConversion(0, 0); }},
        {"from YIQ",           0x80804000, 0x80BD6F39, [](auto& graph) { graph.addYIQConversion(0, 0); }},
        {"set channel",        0x804080C0, 0x404080C0, [](auto& graph) { graph.addSetChannel(0, 0, 3, 0); }},
        {"sepia",              0x804080C0, 0x807C7F82, [](auto& graph) { graph.addSepia(0, 0, 0, 1, 0, 1); }},
        // Constants that two nodes share.
        {"to YIQ and back, twice", 0x80C04080, 0x80C04080, [](auto& graph) {
            // The first round works on node 0 and adds nodes 2 and 3; the second works on node 3
            // and adds 4 and 5.
            for (uint8_t node = 0, i = 0; i < 2; ++i) node = graph.addYIQConversion(graph.addToYIQConversion(node, 0), 0);
        }},
    };
    // clang-format on
    ComposerKit kit;
    // The expected colours follow from these. Float 0 is 0.25 * 255, about 64 or 0x40.
    // Interpolating from red 0x40 towards 0x20 by 0.25 gives 48 + 8 = 56, or 0x38. The steps
    // compare green 0x80, about 0.5: above 0.25 it gives white, and not above 0.75 it gives zero.
    const float floats[] = {0.25f, 0.75f};
    const ColorRGB colors[] = {{1, 0.5f, 0}, {0, 0.5f, 1}};
    const auto second = kit.flat(0xFF201008);
    for (const Case& test : cases) {
        const auto first = kit.flat(test.image);
        const IC_IMAGE images[] = {{first.get()}, {second.get()}};
        const auto composer = kit.compose([&](IImageComposerBuilder& graph) {
            graph.addImage(0);
            graph.addImage(1);
            test.add(graph);
        });
        ASSERT_TRUE(composer) << test.name;
        const Picture picture = kit.picture(2, 2, [&] { composer->render({floats, colors, images}); });
        // One step of 255 either way is allowed, because shader arithmetic and the target both
        // round.
        EXPECT_TRUE(matches(picture, computePicture(2, 2, [&](int, int) { return test.expected; }), {.difference = 1}))
            << test.name << std::hex << ", gives " << colorAt(picture, 0, 0);
    }
}

TEST(ImageComposer, BlendsWithWhatIsThere) {
    ComposerKit kit;
    const auto composer = kit.compose([](IImageComposerBuilder& graph) { graph.addImage(0); });
    const auto source = kit.flat(0x80FF4080);
    const IC_IMAGE images[] = {{source.get()}};
    using enum BlendFactor;
    using enum BlendOperation;
    // The target starts as 0xFF408020. Adding gives red 0xFF + 0x40, held at 0xFF, and green 0x40
    // + 0x80 = 0xC0; subtracting stops at 0. Minimum and maximum disregard the factors, so zero
    // and zero still compare the full colours. With a factor or operation that the enumeration
    // doesn't have, nothing may be drawn, which leaves the background.
    const struct {
        BlendFactor source, destination;
        BlendOperation operation;
        D3DCOLOR expected;
    } cases[] = {
        {one, zero, add, 0x80FF4080},
        {one, one, add, 0xFFFFC0A0},
        {sourceAlpha, inverseSourceAlpha, add, 0xBFA06050},
        {one, one, subtract, 0x00BF0060},
        {zero, zero, max, 0xFFFF8080},
        {zero, zero, min, 0x80404020},
        {static_cast<BlendFactor>(4), one, add, 0xFF408020},
        {one, zero, static_cast<BlendOperation>(~0u), 0xFF408020},
    };
    for (const auto& test : cases) {
        const Picture picture = kit.picture(
            2, 2, [&] { composer->render({.images = images}, test.source, test.destination, test.operation); },
            {64 / 255.0f, 128 / 255.0f, 32 / 255.0f, 1});
        EXPECT_TRUE(matches(picture, computePicture(2, 2, [&](int, int) { return test.expected; }), {.difference = 1}))
            << std::hex << test.expected << ", gives " << colorAt(picture, 0, 0);
    }
}

TEST(ImageComposer, PlacesItsImages) {
    ComposerKit kit;
    const auto composer = kit.compose([](IImageComposerBuilder& graph) { graph.addImage(0); });
    const auto source = kit.image(4, 4, noise);
    const auto draw = [&](const RectFloat* part, bool clamp, const IC_ROTATION* rotation) {
        const IC_IMAGE images[] = {{source.get(), part, clamp}};
        return kit.picture(8, 8, [&] {
            // Left, top, right and bottom: 4x4 pixels for a 4x4 image, so one texel falls on each
            // pixel and can be compared exactly.
            composer->renderRect({2, 1, 6, 5}, {.images = images}, BlendFactor::one, BlendFactor::zero,
                                 BlendOperation::add, rotation);
        });
    };
    // Where the image lies on the target, and nothing around it.
    const auto expect = [&](const std::function<D3DCOLOR(int x, int y)>& texel) {
        return computePicture(
            8, 8, [&](int x, int y) { return x >= 2 && x < 6 && y >= 1 && y < 5 ? texel(x - 2, y - 1) : D3DCOLOR(0); });
    };
    // Begins two texels left of the image and ends one below it. The first column is texel -2,
    // which repeats as 2 and is clamped to 0; the last row is texel 4, which repeats as 0 and is
    // clamped to 3.
    const RectFloat outside = {-2, 1, 2, 5};
    EXPECT_TRUE(matches(draw(nullptr, false, nullptr), expect(noise)));
    EXPECT_TRUE(
        matches(draw(&outside, false, nullptr), expect([](int x, int y) { return noise((x + 2) % 4, (y + 1) % 4); })));
    EXPECT_TRUE(matches(draw(&outside, true, nullptr),
                        expect([](int x, int y) { return noise(std::max(x - 2, 0), std::min(y + 1, 3)); })));
    EXPECT_TRUE(
        matches(draw(&outside, false, nullptr), expect([](int x, int y) { return noise((x + 2) % 4, (y + 1) % 4); })))
        << "clamping ends with its drawing";

    constexpr float quarter = std::numbers::pi_v<float> / 2;
    // A quarter turn puts texel (3, 0) at the upper left pixel, as 3 - y and x give for (0, 0).
    // With an angle of 0 the offset must have no effect.
    const IC_ROTATION turned = {.angle = quarter}, still = {.angle = 0, .offsetX = 3};
    EXPECT_TRUE(matches(draw(nullptr, false, &turned), expect([](int x, int y) { return noise(3 - y, x); })));
    EXPECT_TRUE(matches(draw(nullptr, false, &still), expect(noise)));

    // An entry without an image is drawn as opaque black.
    const IC_IMAGE none[1] = {};
    EXPECT_TRUE(matches(kit.picture(2, 2, [&] { composer->render({.images = none}); }),
                        computePicture(2, 2, [](int, int) { return 0xFF000000; })));
}

TEST(ImageComposer, TellsWhichGraphsMakeNoShader) {
    ComposerKit kit(TestRooms::recording);
    // The caller gets the same message in each case; the particular reason goes to the log.
    const struct {
        const char* name;
        void (*add)(IImageComposerBuilder& graph);
    } cases[] = {
        {"nothing", [](auto&) {}},
        {"a node that comes later", [](auto& graph) { graph.addAverageChannel(1, 0); }},
        {"a fifth channel", [](auto& graph) { graph.addStep(graph.addImage(0), 0, 4, 0); }},
        {"more images than coordinates", [](auto& graph) { graph.addImage(8); }},
    };
    const auto graph = host::owned(kit.textures.createImageComposerBuilder());
    for (const auto& test : cases) {
        // The builder is reused, so what the last case added must go first.
        graph->clear();
        test.add(*graph);
        WText error;
        CSafeStringW holder(error);
        EXPECT_FALSE(host::owned(graph->build(&holder))) << test.name;
        EXPECT_EQ(wideToUtf8(error), "can't generate shader") << test.name;
    }
    EXPECT_TRUE(kit.logger.contains("'output1_0' is not known here")) << "the compiler's reason is lost";

    graph->clear();
    // 255 stands for failure, so a graph holds nodes 0 to 254. The refused node leaves the graph
    // usable, and since its nodes all read image 0, the composer wants one image.
    for (int node = 0; node < 255; ++node) ASSERT_EQ(graph->addImage(0), node);
    EXPECT_EQ(graph->addImage(0), 255);
    // The message is optional, so null is accepted.
    const auto composer = host::owned(graph->build(nullptr));
    ASSERT_TRUE(composer);
    EXPECT_EQ(composer->getImageCount(), 1u);
}

// A record leads into arrays of the host. Damaged ones are made again.
TEST(ImageComposer, KeepsItsShadersAndMistrustsThem) {
    ComposerKit kit("<renderer><NullDev/><Profile force='fx_2_0'/></renderer>");
    CDBCustom& cache = kit.shaders.customCache();
    // Counts the shaders made so far by their lines in the log. One taken from the cache adds no
    // line, so the count shows whether a record was accepted.
    const auto made = [&] {
        return std::ranges::count(kit.logger.lines(), "New image composer shader: 20/2//1//5///1//2",
                                  &host::Logger::Line::text);
    };
    const auto graph = host::owned(kit.textures.createImageComposerBuilder());
    graph->addImage(0);
    graph->addColor(0);
    // Uses float 2 although nothing uses 0 and 1. The composer still wants 3 floats, since the
    // array must reach the highest number.
    graph->addColorInterpolate(0, 0, 1, 0, 2);
    const auto build = [&] { return host::owned(graph->build(nullptr)); };
    ASSERT_TRUE(build());
    // Comes from the cache, so the count stays at 1.
    ASSERT_TRUE(build());
    EXPECT_EQ(made(), 1);

    // The key starts with the same 20 that the record is filed under. The nodes follow as "/2/",
    // "/1/" and "/5///1//2".
    const std::string key = "20/2//1//5///1//2", record = *cache.find(20, key);
    EXPECT_EQ(record.substr(21), std::string("\1\0\1\2\1\0\0\1\0\1\1\0\1", 13)) << "an image, a float, a colour";
    // Exactly as many values as the graph needs, so a damaged record that led to a higher number
    // would read past them.
    const float floats[3] = {};
    const ColorRGB colors[1] = {};
    const IC_IMAGE images[1] = {};
    const auto drawFrom = [&](const std::string& damaged) {
        // Put in anew for each build, so it doesn't matter what the build before left in the
        // cache.
        cache.replaceEntry(20, key, damaged);
        const auto composer = build();
        ASSERT_TRUE(composer);
        EXPECT_EQ(composer->getFloatCount(), 3u);
        composer->render({floats, colors, images});
    };
    // A record cut at whatever length must be refused, so each round adds one shader to the first.
    for (size_t length = 0; length < record.size(); ++length) drawFrom(record.substr(0, length));
    EXPECT_EQ(made(), static_cast<long>(1 + record.size()));
    std::string lost = record;
    lost[2] = 1;  // a number that no shader has
    drawFrom(lost);
    EXPECT_EQ(made(), static_cast<long>(2 + record.size()));
    // New shaders aren't counted here, because a value may be the one the byte held already, and
    // such a record is still good. What must hold is that the composer still wants 3 floats and
    // draws.
    for (size_t i = 21; i < record.size(); ++i)
        for (const char value : {'\0', '\3', '\x7F', '\x80', '\xFF'}) {
            std::string damaged = record;
            damaged[i] = value;
            drawFrom(damaged);
        }
}

// The library

TEST(ComposerLibrary, PutsNodesBetweenOthers) {
    TestFolderHost host;
    // Element and attribute names are in lower case here and capitalised in the next test; both
    // are read. An element of another name is skipped.
    host.write("effect/iclibrary.xml", "<Nodes><node id='37' name='glow' filename='glow.hlsl'/><Other/></Nodes>");
    // Leading spaces, double spaces and a carriage return don't matter to a directive, but its
    // case does: #inputcount stays in the code as ordinary text.
    host.write("effect/glow.hlsl",
               "  #InputCount  1 \r\n#ImageCount 1\n#ColorCount 1\n#FloatCount 1\n#OutputCount 2\n"
               "#inputcount 7\n\tOUTPUT0 = OUTPUT1 = INPUT0;");
    const TestDevice device;
    const CImageComposerLibrary library(device, host.vfs);

    // An input is a pair of node and pin, so {3, 1} becomes output3_1.
    const uint8_t input[] = {3, 1}, image = 2, color = 4, number = 0;
    const IC_NODE_DESC right = {1, 1, 1, 1, input, &image, &color, &number};
    const auto node = library.findNode(nullptr, "glow", right);
    ASSERT_TRUE(node);
    EXPECT_EQ(node->getOutputCount(), 2u);
    CIDBuilder key;
    node->appendKey(key);
    // After the asterisk come input 3/1, image 2, colour 4 and an empty place for float 0.
    EXPECT_EQ(key.text(), "/11/*/3/1/2/4/");
    ComposerCode code;
    // The names used in the node's file are macros around its code. They are undefined at the end,
    // so that another library node in the same shader can define them for itself, and braces keep
    // local names apart. The five directives leave empty lines, so the code behind them keeps its
    // line numbers.
    node->generateCode(5, code);
    EXPECT_EQ(code.text, R"(half4 output5_0;
half4 output5_1;
{
#define OUTPUT0 output5_0
#define OUTPUT1 output5_1
#define INPUT0 output3_1
#define IMAGE0 Image2
#define IMAGECOORD0 inp.Coord[2]
#define COLOR0 ColorValue4
#define FLOAT0 FloatValue0





#inputcount 7
OUTPUT0 = OUTPUT1 = INPUT0;
#undef OUTPUT0
#undef OUTPUT1
#undef INPUT0
#undef IMAGE0
#undef IMAGECOORD0
#undef COLOR0
#undef FLOAT0
}
)");

    // Counts are checked in the order inputs, images, colours, floats, and the first mismatch is
    // told: with 2 inputs and 7 images just the inputs are mentioned. Names must match in case.
    const struct {
        const char* name;
        IC_NODE_DESC description;
        const char* error;
    } refused[] = {
        {"Glow", right, "no IC-node with this name"},
        {"glow", {.inputCount = 2, .imageCount = 7}, "invalid number of inputs (2)"},
        {"glow", {.inputCount = 1, .imageCount = 7}, "invalid number of images (7)"},
        {"glow", {.inputCount = 1, .imageCount = 1}, "invalid number of color values (0)"},
        {"glow", {.inputCount = 1, .colorCount = 1, .imageCount = 1}, "invalid number of float values (0)"},
    };
    for (const auto& test : refused) {
        WText error;
        CSafeStringW holder(error);
        EXPECT_FALSE(library.findNode(&holder, test.name, test.description));
        EXPECT_EQ(wideToUtf8(error), test.error);
    }
}

TEST(ComposerLibrary, SaysWhatIsWrongWithItsFiles) {
    // &#1085; is the letter that names the node file written below, so these lists also need a
    // file name beyond ASCII to work. The ID is checked before the name: a second '7' is reported
    // although that node has no name either.
    const struct {
        const char* list;
        const char* node;
        const char* error;
    } cases[] = {
        {"<l><Node Name='a' Filename='&#1085;'/></l>", "", "invalid IC-node ID"},
        {"<l><Node ID='7' Name='a' Filename='&#1085;'/><Node ID='7'/></l>", "", "duplicated IC-node ID '7'"},
        {"<l><Node ID='7'/></l>", "", "invalid IC-node name"},
        {"<l><Node ID='7' Name='a' Filename='&#1085;'/><Node ID='8' Name='a'/></l>", "",
         "duplicated IC-node name \"a\""},
        {"<l><Node ID='7' Name='a'/></l>", "", "invalid IC-node filename"},
        {"<l><Node ID='7' Name='a' Filename='m'/></l>", "", "can't open IC-node data file \"m\""},
        {"<l><Node ID='7' Name='a' Filename='&#1085;'/></l>", "#FloatCount 1\n#FloatCount 1",
         "several FloatCount directives found"},
        {"<l><Node ID='7' Name='a' Filename='&#1085;'/></l>", "#InputCount 256", "invalid InputCount directive"},
        {"<l><Node ID='7' Name='a' Filename='&#1085;'/></l>", "#OutputCount x", "invalid OutputCount directive"},
    };
    const TestDevice device;
    for (const auto& test : cases) {
        // Each case gets a fresh folder, while the device collects the log of all of them for the
        // check at the end.
        TestFolderHost host;
        host.write("effect/iclibrary.xml", test.list);
        host.write("effect/н", test.node);
        try {
            const CImageComposerLibrary library(device, host.vfs);
            ADD_FAILURE() << test.error;
        } catch (const std::exception& error) {
            EXPECT_STREQ(error.what(), test.error);
        }
    }
    // The exception doesn't name the file, so the log has to.
    EXPECT_TRUE(device.logged().contains("Error in effect/н")) << "nobody knows which of all files it is";
}

TEST(ComposerLibrary, JoinsNodesOfEveryKind) {
    ComposerKit kit(TestRooms::recording);
    const auto graph = host::owned(kit.textures.createImageComposerBuilder());
    graph->addChannelToChannels(graph->addImage(0), 0);
    // The image is node 0 and its channels are node 1 with pins 0 to 3. The new node would be 2
    // and can't feed on itself, pin 4 is one too many, and pin 3 fits.
    const struct {
        uint8_t input[2];
        const char* error;  // null when it fits
    } cases[] = {
        {{2, 0}, "invalid node index in input #0"}, {{1, 4}, "invalid pin index in input #0"}, {{1, 3}, nullptr}};
    const uint8_t numbers[] = {0, 1, 2};
    for (const auto& test : cases) {
        WText error;
        CSafeStringW holder(error);
        const IC_NODE_DESC node = {.inputCount = 1, .floatCount = 3, .inputs = test.input, .floats = numbers};
        // A refused node takes no number, so the one that fits still becomes 2.
        EXPECT_EQ(graph->addLibraryNode("levels", node, &holder), test.error ? 255 : 2);
        EXPECT_EQ(wideToUtf8(error), test.error ? test.error : "");
    }
    EXPECT_TRUE(host::owned(graph->build(nullptr)));
}

// The nodes of the sample data, each over a picture of one colour.
TEST(SampleNodes, ComputeWhatTheirFilesSay) {
    constexpr float third = 2 * std::numbers::pi_v<float> / 3;
    // For levels, 0x66 is 0.4, which gives (0.4 - 0.2) / (0.6 - 0.2) = 0.5 and, raised to the
    // power 2, 0.25 or 0x40. A third of a turn moves the hue from red to green. Overlaying 0x20
    // with itself gives 2 * 0.125 * 0.125, or 8. Sharpen, soften and ripple have nothing to change
    // in a picture of one colour.
    const struct {
        const char* name;
        uint32_t inputs, images, colors;
        std::vector<float> floats;
        D3DCOLOR color, expected;
    } cases[] = {
        {"levels", 1, 0, 0, {0.2f, 0.6f, 2}, 0x80336699, 0x800040FF},
        {"hue", 1, 0, 0, {third}, 0x80FF8020, 0x8020FF80},
        {"vignette", 1, 1, 1, {0, 0.001f}, 0x80FF8020, 0x80FFFFFF},
        {"vignette", 1, 1, 1, {1, 2}, 0x80FF8020, 0x80FF8020},
        {"overlay", 2, 0, 0, {1}, 0x80FF8020, 0x80FF8108},
        {"sharpen", 0, 1, 0, {1, 0.5f, 0.5f}, 0x80FF8020, 0x80FF8020},
        {"soften", 0, 1, 0, {0.5f, 0.5f}, 0x80FF8020, 0x80FF8020},
        {"ripple", 0, 1, 0, {0.1f, 0.5f, 0}, 0x80FF8020, 0x80FF8020},
        {"relief", 1, 1, 2, {0, 0, 1000, 0}, 0x80FF8020, 0x80FFFF40},
    };
    ComposerKit kit("<renderer><Profile force='fx_2_0'/></renderer>");  // where shaders must be shortest
    for (const auto& test : cases) {
        const auto composer = kit.compose([&](IImageComposerBuilder& graph) {
            graph.addImage(0);
            // Two pairs of node and pin, both reading the image, are enough for the node with the
            // most inputs. Floats, colours and images are numbered from 0, so they match the
            // arrays given to render.
            const uint8_t inputs[] = {0, 0, 0, 0}, numbers[] = {0, 1, 2, 3};
            const auto floats = static_cast<uint32_t>(test.floats.size());
            WText error;
            CSafeStringW holder(error);
            graph.addLibraryNode(
                test.name, {test.inputs, floats, test.colors, test.images, inputs, numbers, numbers, numbers}, &holder);
            EXPECT_EQ(wideToUtf8(error), "");
        });
        ASSERT_TRUE(composer) << test.name;
        const auto image = kit.flat(test.color);
        const IC_IMAGE images[] = {{image.get()}};
        // Two colours, because relief asks for that many.
        const ColorRGB white[] = {{1, 1, 1}, {1, 1, 1}};
        const Picture picture = kit.picture(2, 2, [&] { composer->render({test.floats.data(), white, images}); });
        const Picture expected = computePicture(2, 2, [&](int, int) { return test.expected; });
        EXPECT_TRUE(matches(picture, expected, {.difference = 1})) << test.name;
    }
}
