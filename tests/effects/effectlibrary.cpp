/*
 * Checks how the effect library is read from `effect/library.xml`, changed and saved. LibraryKit
 * writes the given elements into that file of a test folder, and the library is loaded while its
 * base is constructed; the tests then look at the effects found, the lines in the log, the
 * messages in the sink and the text of the saved file. What concerns a single effect is logged and
 * the rest still loads, while a file that cannot be read as a whole makes the construction throw.
 */
#include "effects/effectlibrary.h"

#include "effects/effectbuilder.h"
#include "fulldisk.h"
#include "host/reports.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// A wall: its texture, and the light on it.
std::string wall(std::string_view attributes, std::string_view texture = "BRICK") {
    // Inputs name nodes by their place in the list, from 0, and not by ID: Node="1" is the
    // texture, the second entry. The text takes six rows, which the row numbers in the tests rely
    // on.
    return "<Effect Name='Wall' " + std::string(attributes) + R"(><Nodes Count="4">
<Node ID="14"><Attributes/></Node>
<Node ID="1"><Attributes><Texture Value=")" +
           std::string(texture) + R"("/></Attributes><Inputs><Input Node="0" Output="0"/></Inputs></Node>
<Node ID="150"><Attributes/><Inputs><Input Node="1" Output="0"/></Inputs></Node>
<Node ID="202"><Attributes/><Inputs><Input Node="2" Output="0"/></Inputs></Node>
</Nodes></Effect>)";
}

// Identifiers are written in base 36: R is 27 and S is 28, so 27 * 36 + 28 = 1000. RT and RU are
// the next two.
constexpr uint64_t bricks = 1000;  // "RS" in the file

// The opening tag has the first row to itself, so the first effect given begins in row 2.
struct LibraryKit : TestRooms {
    explicit LibraryKit(const std::string& effects = {}, const std::string& attributes = "Revision='7'")
        : TestRooms({.files = {{"effect/library.xml", "<Effects " + attributes + ">\n" + effects + "</Effects>"}}}) {}

    std::string savedFile() const { return host.read("effect/library.xml"); }

    CEffectLibrary& library = effects.library();
    host::ErrorSink sink;
};

template <typename Get>
std::string textFrom(const Get& get) {
    std::string text;
    CSafeString out(text);
    get(&out);
    return text;
}

// Building the rooms loads the library, so that alone brings out the error. An empty result means
// that nothing was thrown.
std::string errorOf(const TestFolderHost::Files& files) {
    try {
        const TestRooms rooms{{.files = files}};
    } catch (const std::exception& error) {
        return error.what();
    }
    return {};
}

}  // namespace

TEST(EffectLibrary, HasEffectsThatAreAlwaysThere) {
    LibraryKit kit;
    // Number 0 has an implementation to draw with, but hosts do not get to see it.
    EXPECT_EQ(kit.library.getEffect(0), nullptr);
    EXPECT_EQ(kit.effects.findEffect(0)->getInterface(), nullptr);
    EXPECT_EQ(kit.effects.findEffect(2), nullptr);

    IEffectBase* const diffuse = kit.library.getEffect(1);
    EXPECT_EQ(queryInterface<IEffectBase>(kit.library.getDiffuse()), diffuse);
    EXPECT_EQ(queryInterface<IEffectBase>(kit.library.getBuiltin(0)), diffuse);
    EXPECT_EQ(queryInterface<CEffectImpl>(diffuse), kit.effects.findEffect(1));
    EXPECT_EQ(textFrom([&](ISafeString* name) { diffuse->getName(name); }), "Diffuse");
    EXPECT_EQ(diffuse->getTextureParameters()->getCount(), 1u);
    // Built-in effects can be neither edited nor removed.
    EXPECT_EQ(diffuse->edit(), nullptr);
    EXPECT_FALSE(kit.library.removeEffect(diffuse));
    EXPECT_TRUE(kit.logger.contains("No effects loaded"));
}

TEST(EffectLibrary, LeavesOutWhatItCannotReadButKeepsItInTheFile) {
    const std::string broken = "<Effect ID='RT' Name='Broken'/>";
    // The wall fills rows 2 to 7 and the broken effect row 8, so 'R!' is in row 9; having no
    // readable identifier, it is reported by its row. 'rs ' is accepted as RS and comes first, so
    // the later RS is the duplicate, and version 1 is the one that stays.
    LibraryKit kit(wall("ID='rs ' VersionID='1'") + "\n" + broken + "\n<Effect ID='R!' Name='Nobody'/>\n" +
                   wall("ID='RS' VersionID='2'") + wall("ID='RU'") + wall("ID='RV' VersionID='?'"));
    ASSERT_NE(kit.library.getEffect(bricks), nullptr);
    EXPECT_EQ(kit.library.getEffect(bricks)->getVersionID(), 1u);
    EXPECT_EQ(kit.library.getEffect(bricks + 1), nullptr);
    for (const char* line :
         {"Number of loaded effects: 1", "error in effect 'RT': no nodes found", "error in effect declaration, row: 9",
          "duplicated ID of effect \"Wall\"", "error in effect 'RU': no library identifier found",
          "error in effect 'RV': invalid library identifier"})
        EXPECT_TRUE(kit.logger.contains(line)) << line;

    ASSERT_TRUE(kit.library.save());
    const std::string saved = kit.savedFile();
    for (const char* text : {"Revision=\"7\"", "ID=\"RS\"", "Broken", "Nobody", "VersionID=\"2\"", "VersionID=\"?\""})
        EXPECT_NE(saved.find(text), saved.npos) << text;
    // Saving again must change nothing: elements that could not be read are neither lost nor
    // doubled.
    EXPECT_TRUE(kit.library.save());
    EXPECT_EQ(kit.savedFile(), saved);
}

// What is misspelt or no value has its default, and nobody sees why.
TEST(EffectLibrary, TellsWhatItOverlooks) {
    const LibraryKit kit(R"(<Effect ID='RS' VersionID='1' Name='Sea'><Nodes Count='2'>
<Node ID='14'><InternalAttributes><UVStream Value='0'/><UVSteam Value='1'/></InternalAttributes><Attributes/></Node>
<Node ID='143'><Attributes><Scale Value='2' value='3'/><scale/></Attributes><Inputs><Input Node='0' Output='0'/></Inputs></Node>
<Node ID='14'><Attributes/></Node>
<Node ID='14'><Attributes/></Node>
</Nodes></Effect>)");
    EXPECT_TRUE(kit.library.getEffect(bricks));
    // Names are told apart by case: `Scale` and `Value` are known, `scale` and `value` are not.
    // Nodes are counted from 0 and the first is in row 3, so node 2 in row 5 is the first beyond
    // the count of 2.
    for (const char* line : {"error in effect 'RS': node 0 (row: 3) has no parameter \"UVSteam\"",
                             "error in effect 'RS': node 1 (row: 4) has no parameter \"scale\"",
                             "error in effect 'RS': node 1 (row: 4): \"Scale\" has no \"value\"",
                             "error in effect 'RS': node 2 (row: 5) and all behind it are left out: \"Count\" is 2"})
        EXPECT_TRUE(kit.logger.contains(line)) << line;
    // The correct names beside the wrong ones must not be reported.
    EXPECT_FALSE(kit.logger.contains("\"UVStream\""));
    EXPECT_FALSE(kit.logger.contains("parameter \"Scale\""));
    EXPECT_FALSE(kit.logger.contains("\"Value\""));
}

TEST(EffectLibrary, TellsWhatIsNoValue) {
    const LibraryKit kit(R"(<Effect ID='RS' VersionID='1' Name='Sea'><Nodes Count='3'>
<Node ID='2'><Attributes><Color Value='0.1, 0.2'/></Attributes></Node>
<Node ID='4'><Attributes><Alpha Value='0,5'/></Attributes></Node>
<Node ID='14'><InternalAttributes><UVStream Value='two'/></InternalAttributes><Attributes/></Node>
</Nodes></Effect>)");
    EXPECT_TRUE(kit.library.getEffect(bricks));
    // A colour with too few numbers, a decimal comma and a word. The effect is loaded all the
    // same.
    for (const char* line : {"error in effect 'RS': node 0 (row: 3): \"0.1, 0.2\" is no value for \"Color\"",
                             "error in effect 'RS': node 2 (row: 5): \"two\" is no value for \"UVStream\"",
                             "error in effect 'RS': node 1 (row: 4): \"0,5\" is no value for \"Alpha\""})
        EXPECT_TRUE(kit.logger.contains(line)) << line;
}

TEST(EffectLibrary, SaysWhyItCannotBeRead) {
    const auto withFile = [](const char* text) { return TestFolderHost::Files{{"effect/library.xml", text}}; };
    EXPECT_EQ(errorOf(withFile("<Effects/>")), "invalid effects library revision number");
    EXPECT_EQ(errorOf(withFile("<Effects Revision='one'/>")), "invalid effects library revision number");
    // Broken XML: the wording is left to the parser, so any message will do.
    EXPECT_NE(errorOf(withFile("<Effects")), "");
}

TEST(EffectLibrary, TakesWhatHostsBuild) {
    LibraryKit kit;
    const ReleasePtr<IEffectBuilder> builder(kit.library.createBuilder());
    builder->setName("Glow");
    const uint32_t output = builder->addNode(findEffectNode(202));
    EXPECT_EQ(kit.library.addEffect(builder.get(), &kit.sink), nullptr);
    // An effect that is refused gives null and a reason, and leaves the library unmodified.
    EXPECT_EQ(kit.sink.lastText(), "some of the input pins are not connected: \"LitRGB\" of node 0, \"RGB output\"");
    EXPECT_FALSE(kit.library.isModified());

    const uint32_t color = builder->addNode(findEffectNode(2));
    uint32_t numbers[2];
    // Linking can give the nodes new numbers. `numbers` has one entry for each node and leads from
    // the old index to the new, so the colour is looked up through it.
    ASSERT_TRUE(builder->link(output, 0, color, 0, numbers, nullptr));
    auto& colors = *builder->getNodeInstance(numbers[color])->getVectorParameters();
    colors.setDisplayName(0, "T\xF6nung");  // files would forget it, and materials their colours
    EXPECT_EQ(kit.library.addEffect(builder.get(), &kit.sink), nullptr);
    EXPECT_EQ(kit.sink.lastText(), "invalid name, not in ASCII: \"T\u00F6nung\"");
    colors.setDisplayName(0, "Tint");
    IEffectCustom* const added = kit.library.addEffect(builder.get(), &kit.sink);
    ASSERT_NE(added, nullptr);
    EXPECT_TRUE(kit.library.isModified());
    IEffectBase* const effect = queryInterface<IEffectBase>(added);
    const uint64_t identifier = effect->getID(), version = effect->getVersionID();
    EXPECT_GE(identifier, 1000u);
    EXPECT_EQ(kit.library.getEffect(identifier), effect);
    ASSERT_TRUE(kit.library.save());
    EXPECT_FALSE(kit.library.isModified());
    // The settings for making shaders ahead are saved with the effect, so a change to them counts
    // as a change to the library.
    added->getPregen()->setFog(false);
    EXPECT_TRUE(kit.library.isModified());

    // Another version takes its place, but not while somebody draws with it.
    const ReleasePtr<IEffectBuilder> copy(effect->edit());
    copy->setName("Dim glow");
    CEffectImpl& used = *kit.effects.findEffect(identifier);
    // While the count of uses is above zero, the effect can be neither replaced nor removed. Each
    // addUse needs its removeUse.
    used.addUse();
    EXPECT_TRUE(kit.library.isEffectUsed(added));
    EXPECT_EQ(kit.library.replaceEffect(added, copy.get(), &kit.sink), nullptr);
    EXPECT_EQ(kit.sink.lastText(), "can't replace effect that is being used");
    EXPECT_FALSE(kit.library.removeEffect(added));
    used.removeUse();
    IEffectCustom* const replaced = kit.library.replaceEffect(added, copy.get(), &kit.sink);
    ASSERT_NE(replaced, nullptr);
    IEffectBase* const newEffect = kit.library.getEffect(identifier);
    EXPECT_EQ(textFrom([&](ISafeString* name) { newEffect->getName(name); }), "Dim glow");
    // The identifier stays, so materials still find the effect, but the version is new. The
    // settings for making shaders ahead are carried over: fog is still off.
    EXPECT_NE(newEffect->getVersionID(), version);
    EXPECT_FALSE(replaced->getPregen()->getFog());

    const ReleasePtr<ILibEffectEnum> all(kit.library.createEnumerator());
    EXPECT_EQ(all->next(), replaced);
    // The enumerator leaves out the built-in effects, so one is all there is.
    EXPECT_EQ(all->next(), nullptr);
    EXPECT_TRUE(kit.library.removeEffect(replaced));
    EXPECT_EQ(kit.library.getEffect(identifier), nullptr);
}

TEST(EffectLibrary, KeepsItsFileWhenTheDiskIsFull) {
    LibraryKit kit(wall("ID='RS' VersionID='1'"));
    const std::string before = kit.savedFile();
    // Makes a change, so that there is something to save.
    queryInterface<IEffectCustom>(kit.library.getEffect(bricks))->getPregen()->setLightmaps(2);
    {
        const FullDisk disk(100);
        EXPECT_FALSE(kit.library.save());
    }
    // A failed save has to leave the library marked as modified, or the change would be lost
    // without a later attempt. The block ends the shortage, and then the same call succeeds.
    EXPECT_TRUE(kit.library.isModified());
    EXPECT_EQ(kit.savedFile(), before);
    EXPECT_TRUE(kit.library.save());
    EXPECT_NE(kit.savedFile().find("PGLightmaps=\"2\""), before.npos);
}

// Somebody who copies an element of the file, or edits one, may leave its version as it is.
TEST(EffectLibrary, TellsShadersOfDifferentGraphsApart) {
    LibraryKit kit(wall("ID='RS' VersionID='5'") + wall("ID='RT' VersionID='5'") +
                   wall("ID='RU' VersionID='5'", "STONE"));
    kit.openCaches();
    const auto shortIdentifier = [&](uint64_t effect) {
        return dynamic_cast<const CEffectCustomBase&>(*kit.effects.findEffect(effect)).shortIdentifier();
    };
    // RS and RT have the same graph and version, and share a short identifier in spite of their
    // different IDs. RU has the same version but another texture, and must not share it.
    EXPECT_EQ(shortIdentifier(bricks), shortIdentifier(bricks + 1));
    EXPECT_NE(shortIdentifier(bricks), shortIdentifier(bricks + 2));
    // Looks for the third effect, since the short identifier of the first two would fit either of
    // them.
    const auto named = kit.library.findEffectByShortIdentifier(shortIdentifier(bricks + 2));
    ASSERT_TRUE(named);
    EXPECT_EQ(named->name, "Wall");
    EXPECT_EQ(named->identifier, bricks + 2);
    EXPECT_FALSE(kit.library.findEffectByShortIdentifier(12345));
}
