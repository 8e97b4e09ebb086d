/*
 * Builds small worlds from descriptions with norvane_makeworld, and checks what the tool says and
 * what a host loads from its files. A world is a map from file names to their contents:
 * writeWorld() puts it into a data folder with the sample effects, build() runs the tool there,
 * and Visit does both and then loads the place. Most tests begin with the hut, or with a copy of
 * it in which they replace some text. The last three build nothing: they load files that they
 * write themselves, or those of the sample data.
 */
#include "folders.h"
#include "foundation/math.h"
#include "host/camera.h"
#include "host/host.h"
#include "host/module.h"
#include "host/place.h"
#include "host/walkmap.h"
#include "image/png.h"
#include "norvane/camera.h"
#include "norvane/geometry.h"
#include "scratch.h"

#include <gtest/gtest.h>
#include <system.h>

#include <fstream>
#include <map>
#include <numbers>
#include <optional>
#include <sstream>

namespace {

// A hut with a door, and two stools in it.
const std::map<std::string, std::string> hut = {
    {"materials.xml", R"(<Materials>
        <Material name="stone" effect="ASHLAR" size="4" texels="2"/><Material name="wood" effect="OAK" size="1"/>
        </Materials>)"},
    {"models/hut.xml", R"(<Model><Wall material="stone" from="-1.8, 0, 2" to="2.2, 0, 2" height="3" thickness="0.4">
        <Opening at="1.8" width="1" sill="0.02" height="2" rise="0.5" frame="wood"/></Wall>
        <Part model="side" count="3" turn="90" turnstep="90"/>
        <Box material="wood" from="-2.25, 2.95, -2.25" to="2.25, 3.1, 2.25"/>
        <Box material="wood" from="-1.8, -0.1, -1.8" to="1.8, 0.01, 1.8"/></Model>)"},
    {"models/side.xml",
     R"(<Model><Wall material="stone" from="-1.8, 0, 2" to="2.2, 0, 2" height="3" thickness="0.4"/></Model>)"},
    {"models/ground.xml", R"(<Model><Box material="stone" from="-9, -1, -9" to="9, 0, 9"/></Model>)"},
    {"models/stool.xml", R"(<Model><Turned material="wood" profile="0.1, 0; 0.1, 0.4; 0.2, 0.42; 0.2, 0.5; 0, 0.5"/>
        <Books material="wood" from="-0.1, 0.5, -0.1" to="0.1, 0.7, 0.1" seed="-7"/></Model>)"},
    {"models/puppet.xml", R"(<Model><Bone name="body" from="0, 0, 0" to="0, 1, 0"/>
        <Bone name="head" parent="body" from="0, 1, 0" to="0, 1.5, 0"/>
        <Lofted material="wood" bones="body, head"><Ring at="0, 0, 0" size="0.2, 0.2"/><Ring at="0, 1, 0" size="0.2, 0.1"/>
        <Ring at="0, 1.5, 0" size="0.1, 0.1"/></Lofted></Model>)"},
    {"things.xml",
     R"(<Things><Character model="puppet" at="1, 0, 1" turn="90"/><Building model="hut"/><Scenery model="ground"/>
        <Thing model="stool" at="-1, 0, -1" count="2" step="2, 0, 0" disorder="0.05"/></Things>)"},
    {"light.xml", R"(<Light><Ambient color="1, 1, 1"/><Lamp at="0, 2, 0" color="1, 1, 1" range="4"/>
        <Grid from="-4, 0, -4" to="4, 3, 4" cell="4"/></Light>)"},
    {"walk.xml", R"(<Walk><Floor from="-8, -1, -8" to="8, 2, 8" start="0, 0, 0"/></Walk>)"},
};

// A picture of one colour.
std::string paint(uint8_t red, uint8_t green, uint8_t blue) {
    const std::vector<uint8_t> file = image::writePng({1, 1, {red, green, blue, 0xFF}});
    // The bytes become a string, because the files of a world are kept as strings. Zeros among
    // them do no harm, since the string knows its length.
    return {file.begin(), file.end()};
}

// A data folder with the sample effects, and with this place.
std::filesystem::path writeWorld(const std::map<std::string, std::string>& files) {
    // The copies below, other than that of the effects, throw if their target exists, so the
    // folder must not hold these files yet.
    const std::filesystem::path data = scratchFolder(), samples = sampleDataFolder;
    for (const char* const folder : {"effect", "tex"}) std::filesystem::create_directories(data / folder);
    std::filesystem::copy(samples / "effect", data / "effect",
                          std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing);
    std::filesystem::copy(samples / "tex/procedural", data / "tex/procedural");
    for (const char* const file : {"tex/library.xml", "tex/procedural.xml"})
        std::filesystem::copy_file(samples / file, data / file);
    // A name may have folders in it, as "models/hut.xml" has, so they are created first. It may
    // also lead out of the world folder: "../tex/grey_south.tex" ends up beside the effects.
    for (const auto& [name, text] : files) {
        std::filesystem::create_directories((data / "world" / name).parent_path());
        std::ofstream(data / "world" / name) << text;
    }
    return data;
}

struct Answer {
    int exitCode;
    std::string text;
};
Answer build(const std::filesystem::path& data, const std::string& place = {}) {
    const std::string tool = (platform::programFolder() / "norvane_makeworld").string();
    // The shell joins the error output to the text, so that callers can look for messages in it.
    // The paths are quoted, but the place is not: it may be empty, which gives no argument at all,
    // or an option such as --quick.
    platform::ChildProcess process("/bin/sh", {"-c", "'" + tool + "' '" + data.string() + "' " + place + " 2>&1"}, data,
                                   true);
    Answer answer = {};
    char part[256];
    while (const size_t size = process.read(part, sizeof part)) answer.text.append(part, size);
    answer.exitCode = process.wait();
    return answer;
}

// A host that has loaded the hut, or another place in its world.
class Visit {
public:
    // The order is fixed: the files are written, the tool makes the place from them, and then the
    // host and its renderer can load it. If the tool or the renderer fails, an exception carries
    // the message out of the constructor, and the test fails with it.
    explicit Visit(const std::map<std::string, std::string>& world = hut, const std::string& name = {}) {
        const std::filesystem::path data = writeWorld(world);
        if (const Answer answer = build(data, name); answer.exitCode != 0) throw std::runtime_error(answer.text);
        host_.emplace(data, data / "user", "<renderer><NullDev/></renderer>");
        renderer_ = host_->createRenderer(*module_.factory(), {.width = 8, .height = 8});
        if (!renderer_) throw std::runtime_error(host_->sink.lastText());
        place_.emplace(*renderer_, host_->files, name);
    }

    host::Place& place() { return *place_; }
    IVfs& files() { return host_->files; }

private:
    // Members are destroyed from the last to the first: the place goes before the renderer, and
    // the renderer before its host and its module. The host and the place are optional because
    // they can be made only after the tool has run.
    host::Module module_;
    std::optional<host::Host> host_;
    ReleasePtr<renderer::IRenderer> renderer_;
    std::optional<host::Place> place_;
};

}  // namespace

TEST(World, BecomesWhatItsDescriptionSays) {
    Visit visit;
    renderer::IScene& scene = visit.place().scene();
    ASSERT_EQ(scene.getGeometryCount(), 6u) << "the hut, the ground, two stools, and a puppet with its body";
    // The building comes first in the scene, although things.xml names the puppet before it. The
    // cast below relies on this, as only a level has sectors.
    auto* const level = queryInterface<renderer::IGeometryScenery>(scene.getGeometry(0));
    EXPECT_EQ(static_cast<renderer::IGeometryLevel*>(level)->getSectorData()->getSectorCount(), 2u)
        << "the hut's room, and the open air";
    for (const uint32_t stool : {2, 3}) {
        CMatrix matrix;
        queryInterface<renderer::IGeometryRigid>(scene.getGeometry(stool))->getWorldMatrix(&matrix);
        // The stools begin at x = -1 and are 2 apart, so they are at -1 and 1. The disorder of
        // 0.05 may move each of them by that much, and the tolerance is a little more.
        EXPECT_NEAR(matrix.rows[3].x, stool == 2 ? -1 : 1, 0.051f);
    }

    const auto file = host::owned(visit.files().openReader(u"level/floor"));
    const host::WalkMap floor(*queryInterface<IReadStream>(file.get()));
    // The opening is 1.8 along a wall that begins at x = -1.8, so it is at x = 0, and the way
    // straight ahead leads through it.
    EXPECT_NEAR(floor.walk({0, 0, 0}, {0, 0, 5}).z, 5, 0.01f) << "out of the door";
    // The three sides are turned by 90, 180 and 270 degrees, so one of them closes the hut at z =
    // -2. With a thickness of 0.4, its inner face is at -1.8. The walk must stop before that face,
    // but not far from it.
    EXPECT_LT(floor.walk({0, 0, 0}, {0, 0, -5}).z, -1.2f);
    EXPECT_GT(floor.walk({0, 0, 0}, {0, 0, -5}).z, -1.8f);
}

TEST(World, HasCharactersWhoseBonesTurn) {
    Visit visit;
    host::Figure& puppet = visit.place().figure("puppet");
    const size_t body = puppet.findBone("body"), head = puppet.findBone("head");
    CMatrix place;
    puppet.geometry().getWorldMatrix(&place);
    // The puppet stands at (1, 0, 1). A point one step before it, at z = 1 in its own space, gets
    // to (2, 0, 1) by the turn of 90 degrees.
    EXPECT_LT(length(transformPoint({0, 0, 1}, place) - CVector3{2, 0, 1}), 0.001f) << "it looks to the east";
    EXPECT_LT(length(puppet.endOf(head) - CVector3{1, 1.5f, 1}), 0.001f);

    // It lies on its face, a step to the north, and looks to its right.
    constexpr float quarter = std::numbers::pi_v<float> / 2;
    // The body is 1 long and points up. The quarter turn lays it along z and the offset lifts it
    // by 0.1; with the pose at z = 3, it ends at (0, 0.1, 3 + 1). The head is 0.5 long and goes on
    // from there to the side, so it ends at x = 0.5.
    puppet.turn(body, {quarter, 0, 0}, {0, 0.1f, 0});
    puppet.turn(head, {0, 0, quarter});
    // This matrix replaces the place from things.xml: nothing of (1, 0, 1) is left in the ends of
    // the bones below.
    puppet.pose({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 3}}});
    EXPECT_LT(length(puppet.endOf(body) - CVector3{0, 0.1f, 4}), 0.001f);
    EXPECT_LT(length(puppet.endOf(head) - CVector3{0.5f, 0.1f, 4}), 0.001f);
    // A stool has no bones, so it is no figure, although the place has things of this name.
    EXPECT_THROW(visit.place().figure("stool"), std::runtime_error);

    // Its mesh follows.
    CAabb3D bounds;
    // The bones alone could be right while the mesh still stands. Upright it would reach a height
    // of 1.5; lying down it stays below 0.5, has its middle between z = 3 and z = 4, and reaches
    // to the side with its head.
    puppet.geometry().getBounds(&bounds);
    EXPECT_NEAR(bounds.center.z, 3.6f, 0.2f);
    EXPECT_GT(bounds.center.x + bounds.extents.x, 0.35f);
    EXPECT_LT(bounds.center.y + bounds.extents.y, 0.5f);

    // The count is taken before the end, since the puppet takes two geometries out of the scene:
    // itself and its body.
    const uint32_t count = visit.place().scene().getGeometryCount();
    puppet.end();
    EXPECT_EQ(visit.place().scene().getGeometryCount(), count - 2) << "its body goes with it";
}

// They share models, but each says what they are made of, and how high the ground is.
TEST(World, HasOtherPlacesBesideTheMainOne) {
    auto world = hut;
    world["shed/materials.xml"] = R"(<Materials><Material name="wood" effect="BARK" tint="0.1, 0.2, 0.9" size="1"/>
        </Materials>)";
    world["shed/things.xml"] = R"(<Things><Scenery model="hill"/><Thing model="stool" at="3, 0, 0" moves="true"/>
        </Things>)";
    world["models/hill.xml"] = R"(<Model><Terrain material="wood" heights="heights.png" from="-9, 0, -9" to="9, 5, 9"
        part="-2, -2; 2, 2" cell="1"/></Model>)";
    // The two pictures have the same name but opposite heights. Black would leave the hill at 0,
    // and white lifts it to the upper end of the terrain, which is 5. The check of its middle thus
    // shows which file was taken.
    world["heights.png"] = paint(0, 0, 0);
    world["shed/heights.png"] = paint(0xFF, 0xFF, 0xFF);
    world["shed/light.xml"] = R"(<Light><Grid from="-4, 0, -4" to="4, 3, 4" cell="4"/></Light>)";
    Visit visit(world, "shed");
    ASSERT_EQ(visit.place().scene().getGeometryCount(), 2u);
    CAabb3D hill;
    queryInterface<renderer::IGeometryScenery>(visit.place().scene().getGeometry(0))->getLocalBox(&hill);
    EXPECT_NEAR(hill.center.y, 5, 0.01f);
    // The terrain goes from -9 to 9, but only the part from -2 to 2 is made, so the box reaches 2
    // to each side.
    EXPECT_NEAR(hill.extents.x, 2, 0.01f);
    // The stool comes from the shared model, and its wood from the shed's own materials. In the
    // main place, wood has another effect and no tint.
    renderer::IMaterial& wood = *visit.place().thing("stool").getMaterials()->getMaterial(0);
    CVector3 tint;
    ASSERT_TRUE(wood.getParameters()->getVector(0, &tint));
    EXPECT_EQ(tint, (CVector3{0.1f, 0.2f, 0.9f}));
    EXPECT_FALSE(host::owned(visit.files().openReader(u"prefab/stool"))) << "the main place has its own";
}

// Materials keep what their effects gave them, so that things must be made anew when that has changed.
TEST(World, TakesNewValuesOfItsEffects) {
    const std::filesystem::path data = writeWorld(hut), effects = data / "effect/library.xml";
    const auto read = [](const std::filesystem::path& file) {
        return (std::stringstream() << std::ifstream(file, std::ios::binary).rdbuf()).str();
    };
    // Builds the world and returns the bytes of the stool's prefab, so that two builds can be
    // compared as strings.
    const auto makeStool = [&] {
        EXPECT_EQ(build(data).exitCode, 0);
        return read(data / "prefab/stool");
    };
    const std::string stool = makeStool();
    EXPECT_TRUE(makeStool() == stool) << "nothing has changed";

    // The text must be in the file, as replace() throws when find() has found nothing. The calls
    // depend on each other for this reason: the second looks for the CLAY that the first has
    // written.
    const auto replace = [&](std::string_view from, std::string_view to) {
        std::string text = read(effects);
        text.replace(text.find(from), from.size(), to);
        std::ofstream(effects, std::ios::binary) << text;
    };
    replace("Texture Value=\"OAK\"", "Texture Value=\"CLAY\"");
    const std::string clay = makeStool();
    EXPECT_TRUE(clay != stool);

    // The journal is read completely before the next line opens the same file for writing, which
    // empties it. The lines with the values of effects are then left out, so that the tool has
    // nothing to compare the new values with.
    std::istringstream journal(read(data / "level/made"));
    std::ofstream older(data / "level/made");
    for (std::string line; std::getline(journal, line);)
        if (line.find("values of") == line.npos) older << line << '\n';
    // The file must be complete on the disk before the tool reads it.
    older.close();
    replace("Texture Value=\"CLAY\"", "Texture Value=\"BRICK\"");
    EXPECT_TRUE(makeStool() != clay) << "the journal does not know what the stool had";
}

TEST(World, IsMadeOnceWhereSceneryBecomesAMeadow) {
    auto files = hut;
    files["red.png"] = paint(0xFF, 0, 0);
    const std::filesystem::path data = writeWorld(files);
    std::filesystem::create_directories(data / "prefab");
    // The plant of the meadow refers to this prefab, and writeWorld() copies none. Without it the
    // tool would refuse the description.
    std::filesystem::copy_file(std::filesystem::path(sampleDataFolder) / "prefab/grass", data / "prefab/grass");
    EXPECT_EQ(build(data, "--quick").exitCode, 0);

    std::string& things = files.at("things.xml");
    const std::string_view scenery = R"(<Scenery model="ground"/>)";
    things.replace(things.find(scenery), scenery.size(),
                   R"(<Meadow model="ground" picture="red.png" sway="0" speed="0"><Plant color="FF0000" prefab="grass"/>
                      </Meadow>)");
    // The other files stay as they were built, so the tool meets a ground that it has already made
    // as scenery.
    std::ofstream(data / "world/things.xml") << things;
    // The first build after the change must bake the light of the ground. The second finds it done
    // and must not bake it again, or each later build would take as long as the first.
    for (const bool isNew : {true, false}) {
        const Answer answer = build(data, "--quick");
        EXPECT_EQ(answer.exitCode, 0) << answer.text;
        EXPECT_EQ(answer.text.find("light of ground") != std::string::npos, isNew) << answer.text;
    }
}

// A host's own picture seldom has smaller ones with it, from which the light of a sky is measured.
TEST(World, IsLitByAnySquareSky) {
    auto files = hut;
    std::string& light = files.at("light.xml");
    // The sky goes before the grid, inside <Light>. Its texture "grey" stands for five pictures,
    // one for each side and one for above, which the loop below writes as "grey_south.tex" and so
    // on.
    light.insert(light.find("<Grid"), "<Sky texture=\"grey\" light=\"1\"/>");
    const auto buildUnder = [&](uint32_t edge) {
        // Four bytes for each texel, all of them 99, which gives an even grey.
        const std::vector<uint8_t> grey =
            image::writePng({edge, edge, std::vector<uint8_t>(size_t{4} * edge * edge, 99)});
        for (const char* const side : {"south", "north", "west", "east", "up"})
            files["../tex/grey_" + std::string(side) + ".tex"] = {grey.begin(), grey.end()};
        return build(writeWorld(files), "--quick");
    };
    // An edge of 128 is accepted, and one of 100 is refused with a message that names the file.
    // The world is written anew for each.
    const auto [exitCode, text] = buildUnder(128);
    EXPECT_EQ(exitCode, 0) << text;
    EXPECT_NE(buildUnder(100).text.find("grey_south.tex is no picture of a sky"), std::string::npos);
}

TEST(World, SaysWhatIsWrongWithItsDescription) {
    // In the named file, the first place that has the text "from" gets the text "to", and the
    // output must then contain the message. A case may check just a part of a long message: the
    // first two make the same change and look for different parts of one line.
    const struct {
        const char *file, *from, *to, *message;
    } cases[] = {
        {"models/side.xml", "stone", "wool", "hut: side: <Wall material=\"wool\" from=\"-1.8, 0, 2\" to="},
        {"models/side.xml", "stone", "wool", "\">: there is no material 'wool'"},
        {"models/stool.xml", "Turned", "Torned", "world/models/stool.xml: <Model> has no 'Torned', only: Box Turned"},
        {"models/stool.xml", " profile", " sides=\"9\" profil", "<Turned> has no 'profil', only: material profile"},
        {"models/stool.xml", "profile=\"", "profile=\"x",
         "profile=\"x0.1, 0; 0.1, 0.4; 0.2, 0.42; 0.2, 0.5; ...\">: 'profile' is missing, or has a value of another"},
        {"models/side.xml", "to=\"2.2, 0, 2\"", "to=\"-1.8, 0, 2\"", "thickness=\"0.4\">: it ends where it begins"},
        {"models/hut.xml", "height=\"2\"", "height=\"2.8\"",
         "thickness=\"0.4\">: an opening does not fit into its wall"},
        {"models/hut.xml", "count=\"3\"", "count=\"-3\"", "'count' is missing, or has a value of another kind"},
        {"models/side.xml", "<Wall", "<Part model=\"side\"/><Wall", "the model 'side' is a part of itself"},
        {"models/ground.xml", "Box material=\"stone\" from=\"-9, -1, -9\" to=\"9, 0, 9\"",
         "Lamp color=\"1, 1, 1\" range=\"1\"", "ground: invalid mesh"},
        {"models/puppet.xml", "bones=\"body", "bones=\"tail", "puppet: there is no bone 'tail' above"},
        {"models/puppet.xml", "parent=\"body", "parent=\"tail", "there is no bone 'tail' above"},
        {"things.xml", "\"ground\"", "\"grounds\"", "there is no file world/models/grounds.xml"},
        {"things.xml", "step", "stpe", "world/things.xml: <Thing> has no 'stpe', only: model at turn count step"},
        {"things.xml", R"(<Scenery model="ground"/>)",
         R"(<Meadow model="ground" picture="red.png" sway="0" speed="0"><Plant color="FF0000" prefab="rose"/></Meadow>)",
         "there is no prefab of a plant 'rose'"},
        {"things.xml", "Scenery model=\"ground", "Scenery model=\"hut", "the <Building> has a file of this name"},
        {"things.xml", "Thing model=\"stool", "Thing model=\"puppet", "the model 'puppet' has bones"},
        {"things.xml", "model=\"puppet", "model=\"stool", "the model 'stool' has no bones"},
        {"light.xml", "range", "rnage", "world/light.xml: <Lamp> has no 'rnage', only: at color range"},
        {"walk.xml", "<Floor", "<Flor", "world/walk.xml: <Walk> has no 'Flor', only: Flight Round Floor"},
        {"walk.xml", "start=\"0,", "start=\"2,", "nobody can walk from the start"},
        {"materials.xml", "size=\"1\"", "size=\"1\" tint=\"1, 0, 0\"",
         "the material 'wood' has a tint, but its effect"},
        {"materials.xml", "OAK", "OAKS", "the material 'wood' has an effect that is not in the library"},
    };
    for (const auto& [file, from, to, message] : cases) {
        // Each case begins with a new copy of the hut, so it has one fault and not those of the
        // cases before it.
        auto files = hut;
        files["red.png"] = paint(0xFF, 0, 0);
        std::string& text = files.at(file);
        // The text "from" must occur in the file, or replace() throws. Whoever changes the hut
        // must therefore look at these cases too. With a start of "2," for example, one would
        // stand inside the wall between x = 1.8 and x = 2.2.
        text.replace(text.find(from), std::string_view(from).size(), to);
        const auto [exitCode, output] = build(writeWorld(files));
        EXPECT_EQ(exitCode, 1) << message;
        EXPECT_NE(output.find(message), std::string::npos) << output;
    }
}

TEST(World, TellsWhatItPassesOver) {
    auto files = hut;
    const auto replace = [&](const char* file, std::string_view from, const char* to) {
        files.at(file).replace(files.at(file).find(from), from.size(), to);
    };
    // These changes are no errors: the tool ends with 0, but must name what has no effect. The
    // scenery asks for mirror 2, while the light describes number 1, so that there are mirrors,
    // but not this one.
    replace("models/hut.xml", "<Part", "<Part material=\"wood\"");
    replace("things.xml", "<Scenery", "<Scenery mirror=\"2\"");
    replace("light.xml", "<Grid", "<Mirror number=\"1\" at=\"0, 0, 0\" normal=\"0, 1, 0\"/><Grid");
    const auto [exitCode, output] = build(writeWorld(files), "--quick");
    EXPECT_EQ(exitCode, 0) << output;
    for (const char* line :
         {"world/models/hut.xml: <Part material=\"wood\"", "turnstep=\"90\">: 'material' is passed over here",
          "<Scenery mirror=\"2\" model=\"ground\">: light.xml has no such <Mirror>"})
        EXPECT_NE(output.find(line), std::string::npos) << output;
}

TEST(World, SaysWhatIsWrongWithItsFiles) {
    const std::filesystem::path user = scratchFolder();
    host::Host host(sampleDataFolder, user, "<renderer><NullDev/></renderer>");
    const host::Module module;
    const auto renderer = host.createRenderer(*module.factory(), {.width = 8, .height = 8});
    ASSERT_TRUE(renderer) << host.sink.lastText();
    const struct {
        // The message is the complete text of the exception. An empty one means that the place
        // must load without a fault, as with fog of type 0.
        const char *content, *light, *message;
    } cases[] = {
        {"", "<Fog type='0'/>", ""},
        {"", "<Fog type='9'/>", "there is no fog of type 9"},
        {"<Thing prefab='bench' moves='true' place='1,0,0, 0,1,0, 0,0,1, 0,0,0'/>", "",
         "the prefab bench does not belong to shed/"},
        {"<Character prefab='bench'/>", "", "the prefab bench does not belong to shed/"},
    };
    // The tool is not run: the files are written by hand to where the host looks for the place
    // "shed". They are in the user's folder, while the bench comes from the sample data.
    for (const char* const folder : {"level/shed", "world/shed"}) std::filesystem::create_directories(user / folder);
    for (const auto& [content, light, message] : cases) {
        std::ofstream(user / "level/shed/content.xml") << "<Content>" << content << "</Content>";
        std::ofstream(user / "world/shed/light.xml") << "<Light>" << light << "</Light>";
        std::string fault;
        // If the place can be loaded, the fault stays empty, which is what the first case expects.
        // The place is destroyed at the end of the block, before the next case writes its files
        // over these.
        try {
            host::Place place(*renderer, host.files, "shed");
        } catch (const std::runtime_error& error) {
            fault = error.what();
        }
        EXPECT_EQ(fault, message);
    }
}

// Its ripples come round every four seconds, also for a host that has waited longer than its clock can count.
TEST(World, HasWaterThatRipples) {
    constexpr uint32_t edge = 32;
    // This host has no NullDev, unlike the others here, because the pictures that are drawn are
    // compared.
    host::Host host(sampleDataFolder, scratchFolder(), "<renderer/>");
    const host::Module module;
    const auto renderer = host.createRenderer(*module.factory(), {.width = edge, .height = edge});
    ASSERT_TRUE(renderer) << host.sink.lastText();
    host::Place place(*renderer, host.files);
    renderer::IPresentableSurface* const screen = renderer->getPrimarySurface();
    const auto view = host::owned(place.scene().createView(screen, nullptr, nullptr));
    host::lookAt(*view->getCamera(), {-60, -1, -60}, {-61, -2.2f, -60});
    const auto takePicture = [&] {
        renderer->beginScene();
        view->render({});
        renderer->endScene();
        std::vector<uint32_t> pixels(edge * edge);
        EXPECT_TRUE(screen->readPixels(pixels.data()));
        return pixels;
    };

    const std::vector<uint32_t> first = takePicture();
    place.advance(1);
    const std::vector<uint32_t> second = takePicture();
    EXPECT_TRUE(second != first);
    // The time is now 1 + 8 = 9 seconds. The ripples repeat after 4, so after two full rounds they
    // are where they were at 1 second, and the picture must be the same in each pixel.
    place.advance(8);
    EXPECT_TRUE(takePicture() == second);
}

// No build makes their files: when a format changes, people must run the tool again.
TEST(World, ComesWithPlacesThatCanBeLoaded) {
    host::Host host(sampleDataFolder, scratchFolder(), "<renderer><NullDev/></renderer>");
    const host::Module module;
    const auto renderer = host.createRenderer(*module.factory(), {.width = 8, .height = 8});
    ASSERT_TRUE(renderer) << host.sink.lastText();
    // The empty name is the main place. A file that cannot be loaded makes the constructor throw,
    // which fails the test; the grid is asked for because a place could load without one.
    for (const char* const name : {"", "room"}) {
        host::Place place(*renderer, host.files, name);
        EXPECT_TRUE(place.scene().getLightingGrid()) << name;
    }
}
