/*
 * Checks the library of effect nodes: which kinds there are, what their pins accept, how settings,
 * parameters and XML behave, which mesh streams and light they need, and what they compute on the
 * CPU. Kinds are single shared objects found by number, while a CEffectNodeInstance holds the
 * values of one node in a graph. Settings are found by the name that is displayed and then used by
 * index. The tests at the end call the kinds directly with NodeData, without a graph or an
 * instance, and Surface stands for the mesh.
 */
#include "effects/nodes/outputs.h"
#include "foundation/variant.h"
#include "textures/texturedata.h"
#include "textures/texturekit.h"

#include <gtest/gtest.h>
#include <set>

using namespace renderer;

namespace {

// Turns a method that writes into a string interface into one that returns its text. The
// CSafeString writes through to the local string.
std::string textFrom(auto&& write) {
    std::string text;
    CSafeString out(text);
    write(&out);
    return text;
}

// The number must belong to a kind, as the result of the search is dereferenced at once.
CEffectNodeInstance makeNode(uint32_t typeId) {
    return CEffectNodeInstance(*findEffectNode(typeId));
}

template <typename T>
bool set(CEffectNodeInstance& node, const char* setting, const T& value) {
    // The type of the value decides the type of the variant, which is why texts are passed with an
    // explicit std::string. A name that is not found gives -1, an index that the instance refuses,
    // so the result is false.
    CStdVariantSmart<T> variant(value);
    return node.setInternalParamValue(node.node().findInternalParam(setting), &variant);
}

}  // namespace

// Editors show the kinds by their place, and files name them by their number.
TEST(EffectNodes, FormTheLibrarysList) {
    const auto nodes = effectNodes();
    ASSERT_EQ(nodes.size(), 90u);
    std::set<uint32_t> numbers;
    // A set swallows duplicates: fewer than 90 numbers would mean that two kinds have the same
    // one.
    for (const auto& node : nodes) numbers.insert(node->getTypeID());
    EXPECT_EQ(numbers.size(), 90u);

    const struct {
        size_t place;
        uint32_t typeId;
        const char *name, *category;
        uint32_t inputs, outputs;
    } entries[] = {
        {0, 1, "RGB sampler", "Inputs", 1, 1},
        {39, 122, "Color add", "Color modifiers", 2, 1},
        {40, 123, "Color add [LIT version]", "Color modifiers", 2, 1},
        {56, 140, "Sprout", "Other", 1, 1},
        {68, 301, "BumpUV to Color", "Debugging", 1, 4},
        {78, 202, "RGB output", "Outputs", 1, 0},
        {80, 204, "RGB output (SR)", "Outputs", 1, 0},
        {83, 211, "RBuffer output", "Outputs", 2, 0},
        {89, 251, "Sampler: Alpha", "Outputs", 1, 0},
    };
    for (const auto& entry : entries) {
        CEffectNode& node = *nodes[entry.place];
        EXPECT_EQ(node.getTypeID(), entry.typeId);
        EXPECT_EQ(textFrom([&](ISafeString* out) { node.getDisplayName(out); }), entry.name);
        EXPECT_EQ(textFrom([&](ISafeString* out) { node.getCategory(out); }), entry.category);
        EXPECT_EQ(node.getInputCount(), entry.inputs) << entry.name;
        EXPECT_EQ(node.getOutputCount(), entry.outputs) << entry.name;
        // Compares addresses: the search has to return the very object in the list and not an
        // equal one.
        EXPECT_EQ(findEffectNode(entry.typeId), &node);
    }
    EXPECT_EQ(findEffectNode(10), nullptr);
}

TEST(EffectNodes, AcceptLinksByTypeAndLight) {
    // Read a row as input of the target, then output of the source. 122 and 123 take the same
    // colour, one without light and one with it, so exactly one of them accepts 2 and the other
    // 150.
    const struct {
        uint32_t target, input, source, output;
        bool accepted;
    } links[] = {
        {122, 0, 2, 0, true},                           // "Color add" takes a colour,
        {122, 0, 150, 0, false},                        // but none that is lit
        {123, 0, 2, 0, false},                          // its lit twin only those
        {123, 0, 150, 0, true},  {109, 0, 3, 0, true},  // with alpha it takes both
        {109, 0, 111, 0, true},  {108, 0, 111, 0, false},
        {105, 1, 2, 0, true},                           // the factor of a lit colour is not lit
        {105, 1, 150, 0, false}, {202, 0, 2, 0, true},  // outputs take both
        {202, 0, 150, 0, true},  {208, 1, 150, 0, true},
        {202, 0, 3, 0, false},  // nothing is converted
        {127, 0, 2, 0, false},   {1, 0, 16, 0, false},
        {206, 0, 12, 0, true},
    };
    for (const auto& link : links) {
        CEffectNode &target = *findEffectNode(link.target), &source = *findEffectNode(link.source);
        EXPECT_EQ(target.accepts(link.input, source, link.output), link.accepted) << link.target << " " << link.source;
        // Editors may ask the pins instead of the nodes, and both have to give the same answer.
        EXPECT_EQ(target.getInputPin(link.input)->accepts(source.getOutputPin(link.output)), link.accepted);
    }
    const auto label = [](uint32_t typeId, uint32_t input) {
        return textFrom([&](ISafeString* out) { findEffectNode(typeId)->getInputPin(input)->getLabel(out); });
    };
    // The plus belongs to an input that insists on light. The output node 202 takes colours with
    // and without it, and its label has none.
    EXPECT_EQ(label(123, 0), "LitRGB+");
    EXPECT_EQ(label(202, 0), "LitRGB");
    EXPECT_EQ(label(208, 1), "LitRGB (BS)");
}

TEST(EffectNodes, KeepSettingsInTheirRange) {
    // Values outside the range are moved to its nearest end and still count as set: 250 becomes
    // 100, and 70000 becomes 65536. Values inside stay as they are, so 7 is not rounded to a power
    // of two.
    const struct {
        uint32_t typeId;
        const char* setting;
        int32_t value, kept;
    } cases[] = {
        {14, "UV Stream", 250, 100}, {14, "UV Stream", -3, 0}, {8, "Projection", 0, 1}, {8, "Projection", 70000, 65536},
        {8, "Projection", 7, 7},     {202, "Profile", 9, 5},   {207, "Blending", 2, 2}, {207, "Blending", 7, 2},
    };
    for (const auto& test : cases) {
        CEffectNodeInstance node = makeNode(test.typeId);
        EXPECT_TRUE(set(node, test.setting, test.value));
        // The value comes back as an object that the caller has to release.
        const ReleasePtr<IStdVariant> kept(node.getInternalParamValue(node.node().findInternalParam(test.setting)));
        int32_t value = 0;
        EXPECT_TRUE(kept->getLong(&value));
        EXPECT_EQ(value, test.kept) << test.setting << " " << test.value;
    }
    CEffectNodeInstance node = makeNode(14);
    // A text is refused for a number, unlike a number that is merely too large.
    EXPECT_FALSE(set<std::string>(node, "UV Stream", "second"));
    EXPECT_EQ(node.node().findInternalParam("UVStream"), -1);  // that is its name in files
    EXPECT_EQ(makeNode(13).text("Texture"), "fresnel_water");
}

// Hosts may count too far, or pass on the -1 of a search.
TEST(EffectNodes, HaveNothingToSayOfWhatTheyDoNotHave) {
    for (const uint32_t typeId : {14u, 133u, 135u, 156u}) {
        CEffectNodeInstance instance = makeNode(typeId);
        CEffectNode& node = instance.node();
        // The last one is -1 as an unsigned number. The kinds above are chosen to have fewer than
        // six of anything asked for here, so 5 is already too far.
        for (const uint32_t index : {5u, 1000u, ~0u}) {
            EXPECT_EQ(node.getInputPin(index), nullptr);
            EXPECT_EQ(node.getOutputPin(index), nullptr);
            EXPECT_FALSE(node.isInputRequired(index));
            EXPECT_EQ(node.getIntParameterInfo(index), nullptr);
            EXPECT_EQ(node.getVectorParameterInfo(index), nullptr);
            EXPECT_EQ(node.getInternalParamInfo(index), nullptr);
            EXPECT_EQ(textFrom([&](ISafeString* out) { node.getInternalParamName(index, out); }), "");
            EXPECT_EQ(instance.getInternalParamValue(index), nullptr);
            CStdVariantSmart<int32_t> one(1);
            EXPECT_FALSE(instance.setInternalParamValue(index, &one));
            // Kinds without numbers give null instead of an empty list.
            if (auto* const numbers = instance.getFloatParameters()) {
                float value = 7;
                numbers->setValue(index, 1);
                numbers->getValue(index, &value);
                // Reading behind the end leaves the caller's variable alone, so the 7 from before
                // is still there.
                EXPECT_EQ(value, 7);
            }
        }
        // The next one behind the last
        EXPECT_EQ(instance.getInternalParamValue(node.getInternalParamCount()), nullptr);
    }
}

TEST(EffectNodes, TellWhatTheyReadOfAMesh) {
    // A stream number is a base plus the chosen set. With set 3, coordinates give 1003, vertex
    // colours 2003 and bump coordinates 1103, the last together with stream 0.
    const struct {
        uint32_t typeId;
        const char* setting;
        std::vector<uint32_t> streams;
    } cases[] = {
        {14, "UV Stream", {1003}},         {16, "BumpUV Stream", {0, 1103}}, {7, "VColors Stream", {2003}},
        {156, "BumpUV Stream", {0, 1103}}, {133, "UV Stream", {1003}},
    };
    for (const auto& test : cases) {
        CEffectNodeInstance node = makeNode(test.typeId);
        set(node, test.setting, 3);
        EXPECT_EQ(node.getStreams(), test.streams) << test.typeId;
    }
    // Bump mapping needs light in three directions. The tangent and binormal carry the coordinate
    // set they are made for, 2 in this case, while the normal depends on no set and keeps 0.
    CEffectNodeInstance bump = makeNode(155), behind = makeNode(150);
    set(bump, "BumpUV Stream", 2);
    set(behind, "Opposite", true);
    EXPECT_EQ(bump.getLightmapTypes(),
              (std::vector<LightmapType>{
                  {LightmapType::normalColor, 0}, {LightmapType::tangentColor, 2}, {LightmapType::binormalColor, 2}}));
    EXPECT_EQ(behind.getLightmapTypes(),
              (std::vector<LightmapType>{{LightmapType::normalColor, LightmapType::reverseSide}}));
}

// A node comes back from the file as it was, and only what differs from the kind is written.
TEST(EffectNodes, KeepTheirValuesInXml) {
    CEffectNodeInstance node = makeNode(156);
    node.x = 120;
    node.y = 40;
    node.getFloatParameters()->setValue(0, 4.5f);
    node.getTextureParameters()->setValue(0, 35);
    node.getTextureParameters()->setDisplayName(0, "Relief");
    node.getTextureParameters()->setAlias(0, "relief");
    // Settings are addressed by the name shown in editors. In the file the same setting is called
    // NLFunc, as the texts expected below show.
    set<std::string>(node, "(N; L)", "val * val");
    set(node, "NClip", true);

    xml::CXmlDocumentData file;
    file.root = std::make_unique<xml::CXmlNodeElement>(u"Node");
    // Parameters and settings go into elements of their own and must be read from the same two
    // again.
    node.writeParameters(file.root->appendElement(u"Attributes"));
    node.writeSettings(file.root->appendElement(u"InternalAttributes"));
    const std::string text = xml::writeDocument(file);
    // Textures are written as text: the number 35 becomes Z, the last digit in base 36.
    for (const char* part : {R"(X="120" Y="40")", R"(<Power Value="4.5" />)",
                             R"(<NormalMap Value="Z" DisplayName="Relief" Alias="relief" />)",
                             R"(<NLFunc Value="val * val" />)", R"(<NClip Value="true" />)"})
        EXPECT_NE(text.find(part), text.npos) << part << "\n" << text;

    const xml::CXmlDocumentData again = xml::parseText(text);
    // Starts from a fresh node, so whatever differs from the defaults afterwards must have come
    // from the text.
    CEffectNodeInstance read = makeNode(156);
    read.readParameters(*again.root->findElement(u"Attributes"));
    read.readSettings(*again.root->findElement(u"InternalAttributes"));
    EXPECT_EQ(read.value(0).x, 4.5f);
    // Here the index runs through all parameters, the number first and the texture second. The
    // entries in the next line are counted for their type alone, so the same texture is at 0
    // there.
    EXPECT_EQ(read.textureID(1), 35u);
    EXPECT_EQ(read.entries<uint64_t>()[0].alias, "relief");
    EXPECT_EQ(read.text("(N; L)"), "val * val");
    // This setting was never changed and has its default after reading.
    EXPECT_EQ(read.text("(N; H)"), "val");
    EXPECT_EQ(read.number("NClip"), 1);
    EXPECT_EQ(read.x, 120);
}

TEST(EffectNodes, TakeTheirDefaultsForWhatFilesGetWrong) {
    const xml::CXmlDocumentData file = xml::parseText(
        R"(<?xml version="1.0" encoding="utf-8"?><A X="12a" Y="7 "><Switch Value="9" DisplayName="Wähle" Alias="way"/></A>)");
    CEffectNodeInstance node = makeNode(135);
    // Attributes are judged one by one, so a bad one does not spoil its neighbours. Letters behind
    // a number make it invalid, but a blank is allowed: X becomes 0 and Y becomes 7. The name with
    // an umlaut is replaced by the default, while the alias beside it is taken.
    node.readParameters(*file.root);
    EXPECT_EQ(node.x, 0);
    EXPECT_EQ(node.y, 7);
    EXPECT_EQ(node.value(0).x, 2);  // the last of three ways
    EXPECT_EQ(node.entries<int32_t>()[0].displayName, "Switch");
    EXPECT_EQ(node.entries<int32_t>()[0].alias, "way");
}

TEST(EffectNodes, ChooseOutputsByProfile) {
    const CProfile &fx20 = getAllProfiles()[0], &fx2b = getAllProfiles()[4], &fx30 = getAllProfiles()[6];
    // An empty rating means that the node cannot serve at all, which is not the same as 0, the
    // rating of a usable node that asks for no profile. A node made for exactly this profile gets
    // 100, one that fits less closely 50. Nodes like 122 are no outputs and have no rating.
    const struct {
        uint32_t typeId;
        int32_t setting;
        RenderKind wanted;
        const CProfile& profile;
        std::optional<int32_t> rating;
    } cases[] = {
        {201, 0, RenderKind::color, fx2b, 0},  {201, 1, RenderKind::color, fx2b, 50},
        {201, 1, RenderKind::color, fx30, {}}, {202, 5, RenderKind::color, fx30, 100},
        {202, 5, RenderKind::color, fx2b, {}}, {204, 0, RenderKind::planarColor, fx20, 0},
        {204, 0, RenderKind::color, fx20, {}}, {211, 2, RenderKind::rBuffer, fx20, 100},
        {205, 0, RenderKind::fog, fx20, 0},    {122, 0, RenderKind::color, fx20, {}},
    };
    for (const auto& test : cases) {
        CEffectNodeInstance node = makeNode(test.typeId);
        // Zero is left as the default. This also spares 122, which is rated without touching any
        // setting.
        if (test.setting != 0) set(node, "Profile", test.setting);
        EXPECT_EQ(rateOutput(node, test.wanted, test.profile), test.rating) << test.typeId << " " << test.setting;
    }

    CEffectNodeInstance twoSided = makeNode(207);
    // Both sides fit into one pass only if the profile can tell them apart in the pixel shader and
    // the node permits it. Without VFace even fx30 needs two passes.
    EXPECT_EQ(getSides(twoSided, fx20), Sides::twoPasses);
    EXPECT_EQ(getSides(twoSided, fx30), Sides::onePass);
    EXPECT_EQ(getAlphaMode(twoSided), AlphaMode::tested);
    set(twoSided, "VFace", false);
    set(twoSided, "Blending", 2);
    EXPECT_EQ(getSides(twoSided, fx30), Sides::twoPasses);
    EXPECT_EQ(getAlphaMode(twoSided), AlphaMode::blended);
    EXPECT_TRUE(isPremultiplied(twoSided));
    EXPECT_EQ(getSides(makeNode(202), fx30), Sides::one);
    EXPECT_EQ(getAlphaMode(makeNode(202)), AlphaMode::opaque);
}

namespace {

// A mesh that has coordinates and colours in set 1 only. Any other set gives false and leaves the
// result untouched, so a test can also ask for something that is absent.
struct Surface : CEffectSampler::ICoordSource {
    bool getUV(uint32_t set, CVector2* uv) const override {
        if (set != 1) return false;
        *uv = {1.25f, -0.25f};
        return true;
    }
    bool getColor(uint32_t set, ColorRGB* color) const override {
        if (set != 1) return false;
        *color = {0.1f, 0.2f, 0.3f};
        return true;
    }
};

}  // namespace

TEST(EffectNodes, ComputeTheirValuesOnTheCPU) {
    // The inputs have different numbers in red, green and blue, so mixed-up channels show. For 114
    // the third input is the factor: red is 0.2 + 0.25 * (0.5 - 0.2) = 0.275. For 130 the node's
    // own parameter multiplies: 2 * 0.2 = 0.4.
    const ColorRGBA a{0.2f, 0.4f, 0.6f, 0.8f}, b{0.5f, 0.25f, 2, 1};
    const struct {
        uint32_t typeId;
        float parameter;
        ColorRGBA first, second = {};  // outputs; an alpha of 1 is not compared
    } cases[] = {
        {2, 0.5f, {0.5f}},
        {4, 0.5f, {0.5f}},
        {100, 0, a, {0.8f}},
        {102, 0, {0.1f, 0.2f, 0.3f}},
        {104, 0, {0.1f, 0.1f, 1.2f}},
        {106, 0, a},
        {106, 1, b},
        {110, 0, {0.2f, 0.4f, 0.6f, 0.5f}},
        {114, 0, {0.275f, 0.3625f, 0.95f, 0.85f}},  // by a quarter
        {118, 0, {0.2f, 0.2f, 0.2f}},
        {122, 0, {0.7f, 0.65f, 2.6f}},
        {124, 0, {-0.3f, 0.15f, -1.4f}},
        {129, 0, {0.8f}},
        {130, 2, {0.4f, 0.8f, 1.2f}},
        {134, 0, {0.2f}, {0.4f}},
        {139, 0, {0}},
        {150, 0, a},
        {250, 0, a},
    };
    const NodeValue first{a, {}}, second{b, {}}, quarter{{0.25f}, {}};
    const Surface surface;
    for (const auto& test : cases) {
        NodeData data;
        data.parameters[0].x = test.parameter;
        // The kind writes through a plain pointer, so the array must have room for every output it
        // has.
        NodeValue outputs[4];
        ASSERT_TRUE(
            findEffectNode(test.typeId)->kind().evaluate({{&first, &second, &quarter}, data, surface}, outputs));
        // An expected value with neither green nor blue counts as a single number, and only its
        // red is compared.
        const bool isScalar = test.first.g == 0 && test.first.b == 0;
        EXPECT_FLOAT_EQ(outputs[0].color.r, test.first.r) << test.typeId;
        if (!isScalar) {
            EXPECT_FLOAT_EQ(outputs[0].color.g, test.first.g) << test.typeId;
            EXPECT_FLOAT_EQ(outputs[0].color.b, test.first.b) << test.typeId;
        }
        if (test.first.a != 1) {
            EXPECT_FLOAT_EQ(outputs[0].color.a, test.first.a) << test.typeId;
        }
        // For kinds with a single output this expects the second one to have kept a red of 0.
        EXPECT_FLOAT_EQ(outputs[1].color.r, test.second.r) << test.typeId;
    }
}

// Coordinates go through the nodes that change them, and the texture repeats.
TEST(EffectNodes, SampleTexturesOnTheCPU) {
    TextureKit kit;
    ComPtr<IDirect3DSurface9> picture;
    kit.core.device()->CreateOffscreenPlainSurface(4, 4, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, picture.put(), nullptr);
    D3DLOCKED_RECT locked;
    picture->LockRect(&locked, nullptr, 0);
    // Red tells the column and green the row, in steps of 51, which is 0.2 of 255. Rows are found
    // by the pitch, as they may be longer in memory than their pixels.
    for (uint32_t y = 0; y < 4; ++y)
        for (uint32_t x = 0; x < 4; ++x)
            reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + y * locked.Pitch)[x] =
                0xFF000000 + (x * 51 << 16) + (y * 51 << 8);
    picture->UnlockRect();

    const Surface surface;
    // Gives the kind one input only, which is enough for the nodes in this test.
    const auto run = [&](uint32_t typeId, const NodeValue& input, const NodeData& data, NodeValue& output) {
        return findEffectNode(typeId)->kind().evaluate({{&input}, data, surface}, &output);
    };
    NodeValue uv, moved, color;
    NodeData data;
    // Node 14 only notes which set to use. The coordinates themselves are fetched when the texture
    // is sampled, with the changes collected on the way.
    data.stream = 1;
    ASSERT_TRUE(run(14, {}, data, uv));
    data.parameters[0].x = 0.125f;
    ASSERT_TRUE(run(144, uv, data, moved));
    EXPECT_FALSE(run(1, moved, data, color));  // there is no texture
    data.texture = std::make_shared<CTextureData>(*picture);
    // Repeating turns the point into (0.375, 0.875), which is (1.5, 3.5) in pixels. That is the
    // centre of a pixel, where filtering mixes in no neighbour: red is 1 * 0.2 and green 3 * 0.2.
    ASSERT_TRUE(run(1, moved, data, color));  // at (1.375, -0.125): the middle of the second column and the last row
    EXPECT_FLOAT_EQ(color.color.r, 0.2f);
    EXPECT_FLOAT_EQ(color.color.g, 0.6f);
    data.parameters[0].x = 2;
    ASSERT_TRUE(run(143, moved, data, uv));
    // Scaling comes after the move and covers it as well: the factor becomes 2, and the offset of
    // 0.125 grows to 0.25.
    EXPECT_EQ(uv.uv.transform[0], 2);
    EXPECT_EQ(uv.uv.transform[4], 0.25f);
    // Surface knows only set 1, so sampling fails although there is a texture now.
    moved.uv.set = 0;
    EXPECT_FALSE(run(1, moved, data, color));  // the mesh has no such coordinates
}
