// Builds the place that a data folder's "world" describes.

#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "host/walkmap.h"
#include "host/xmlwriter.h"
#include "import.h"
#include "lightbake.h"
#include "models.h"
#include "placement.h"
#include "usage.h"
#include "vocabulary.h"
#include "workfolder.h"

#include <algorithm>
#include <cstdio>
#include <map>

namespace {

constexpr const char* usage = R"(norvane_makeworld DATA [PLACE] [--quick]

Builds a place that the folder "world" describes; docs/world.md tells how:

    norvane_makeworld data

  DATA   a folder with the content of a game: models become prefabs in its folder prefab, and all else goes into its
         folder level
  PLACE  another place than the main one: a folder in "world", whose content goes into folders of the same name

  --quick  bakes coarse light in a moment, for a first look
)";

// Both hashes of a file are noted under its name; this prefix keeps the second apart from the
// first.
const std::string valuesOf = "values of ";  // before the names of files, in the journal

// makeAll() writes into the work folder and gathers hashes in made_; install() then compares these
// with the journal and copies what differs. A mistake that throws in makeAll() therefore keeps
// install() from running at all.
class Workshop {
public:
    // All new files go into the folder `work`.
    Workshop(const std::filesystem::path& data, const std::string& place, const std::filesystem::path& work)
        : data_(data),
          place_(place),
          work_(work),
          materials_(readDescription(data_, "world/" + place + "materials.xml", "Materials").root()),
          models_(data_, place, materials_),
          importer_(data, work, materials_),
          journal_(data / "level" / place / "made") {
        // Both folders are needed even if nothing goes into them, because install() copies from
        // both and std::filesystem::copy fails when its source does not exist.
        for (const char* const folder : {"prefab", "level"}) std::filesystem::create_directories(work / folder / place);
    }

    void makeAll();
    // Puts what is new in its place. Prefabs that are the same keep their identifiers, by which baked light knows them.
    void install();

    const Materials& materials() const { return materials_; }
    // bakeLight() gets this same journal after install(), so it sees what install() has noted and
    // forgotten.
    Journal& journal() { return journal_; }

private:
    // The hashes of what a file was made of.
    struct Source {
        uint32_t mesh;        // with what materials.xml says
        uint32_t values = 0;  // of the effects; 0 for a meadow, whose plants have them
    };

    void makeBuilding(const host::Element& description);
    void makeScenery(const host::Element& description);
    void makePrefab(const std::string& model, const Mesh& mesh);
    void addLamps(const Mesh& mesh, const CMatrix& place);
    void makeMeadow(const host::Element& description);
    void makeThings(const host::Element& description);
    void makeCharacters(const host::Element& description);
    void makeFloor(const host::Element& area);
    void saveContent();

    static void tell(const std::string& what);
    void save(const Importer::Scenery& scenery, const WChar* kind, const std::string& name);
    Mesh build(const std::string& model, const CMatrix& place = {});

    // The order of these members matters: materials_ is read through data_, and models_ and
    // importer_ are constructed with materials_, so each has to stand behind what it needs.
    host::FolderFileSystem data_;
    std::string place_;  // the beginning of its files' names, behind the folder
    std::filesystem::path work_;
    Materials materials_;
    Models models_;
    Importer importer_;
    Journal journal_;
    // The names are relative to the data folder and serve as names in the journal, too. install()
    // erases what is unchanged, so afterwards only replaced files are left here.
    std::map<std::string, Source> made_;   // by the names of the files
    host::XmlWriter content_{u"Content"};  // what there is, for those who load it
    // build() fills this with corners where they are in the world, and makeFloor() reads it, so
    // all that is solid has to be built before the floor.
    std::vector<CVector3> solids_;         // three corners each
};

void Workshop::tell(const std::string& what) {
    std::printf("%s\n", what.c_str());
    // Output that goes to a pipe or a file is buffered, and without this the progress would show
    // up late.
    std::fflush(stdout);
}

// Adds an element of this kind to content.xml, and writes what the geometry saves into a file of
// the work folder. If saving fails, it throws before that file is written.
void Workshop::save(const Importer::Scenery& scenery, const WChar* kind, const std::string& name) {
    const ReleasePtr<IXmlWriterNode> node(content_.root()->addChild(kind));
    node->setAttributeString(u"file", utf8ToWide(name).c_str());
    CMemoryWriteStream stream;
    if (!scenery.geometry->save(&stream, node.get(), nullptr, scenery.importData.get())) throw write_error();
    memoryToFile((work_ / "level" / place_ / name).u16string(), stream.bytes);
}

// A mesh that people stand on or bump into.
Mesh Workshop::build(const std::string& model, const CMatrix& place) {
    Mesh mesh = models_.build(model);
    // Only the copies in solids_ are moved by `place`; the mesh is returned as the model has it. A
    // square of two triangles adds six points, and calling this twice adds them twice.
    for (const Mesh::Face& face : mesh.faces)
        for (const uint32_t corner : face.positions) solids_.push_back(transformPoint(mesh.positions[corner], place));
    return mesh;
}

void Workshop::makeBuilding(const host::Element& description) {
    const auto model = description.get<std::string>("model");
    tell(model);
    const Mesh mesh = build(model);
    save(importer_.importLevel(mesh), u"Level", model);
    // The mesh and the values of its effects are hashed apart, and install() keeps the old file
    // only if both are the same.
    made_["level/" + place_ + model] = {importer_.hash(mesh), importer_.hashValues(mesh)};
    addLamps(mesh, {});
}

void Workshop::makeScenery(const host::Element& description) {
    const auto model = description.get<std::string>("model");
    tell(model);
    // Scenery is solid unless it says otherwise. With "solid" off, its corners never reach
    // solids_, so the walk map knows nothing of it.
    const Mesh mesh = description.get("solid", true) ? build(model) : models_.build(model);
    const Importer::Scenery scenery = importer_.importStatic(model, mesh);
    made_["level/" + place_ + model] = {importer_.hash(mesh), importer_.hashValues(mesh)};
    // This has to come before save(), which stores the geometry in the state that it has then.
    if (description.has("mirror")) {
        auto* const pictures = queryInterface<renderer::ISceneRenderList>(scenery.geometry.get());
        pictures->setSceneRenderCount(1);
        pictures->setSceneRender(0, description.get<uint32_t>("mirror"));
    }
    save(scenery, u"Static", model);
    addLamps(mesh, {});
}

// They shine wherever their model stands.
void Workshop::addLamps(const Mesh& mesh, const CMatrix& place) {
    for (const Mesh::Lamp& lamp : mesh.lamps) {
        const ReleasePtr<IXmlWriterNode> node(content_.root()->addChild(u"Lamp"));
        node->setAttributeVector3(u"at", transformPoint(lamp.at, place));
        node->setAttributeColor(u"color", lamp.color);
        node->setAttributeFloat(u"range", lamp.range);
    }
}

// Only the prefab and its hashes are made here. The callers add the elements of content.xml, since
// many things can share one prefab.
void Workshop::makePrefab(const std::string& model, const Mesh& mesh) {
    tell(model);
    importer_.importPrefab(place_ + model, mesh);
    made_["prefab/" + place_ + model] = {importer_.hash(mesh), importer_.hashValues(mesh)};
}

void Workshop::makeMeadow(const host::Element& description) {
    const auto model = description.get<std::string>("model");
    tell(model);
    std::map<uint32_t, std::string> plants;
    for (const host::Element& plant : description.children("Plant")) {
        const auto text = plant.get<std::string>("color");
        uint32_t color = 0;
        if (text.empty() || !parseHex(text, color))
            throw std::runtime_error("<Plant>: '" + text + "' is no colour such as 5A8F3C");
        // The top byte is set, so 5A8F3C becomes the key FF5A8F3C. If two plants have the same
        // colour, the later one replaces the earlier.
        plants[0xFF000000 | color] = plant.get<std::string>("prefab");
    }
    const std::filesystem::path picture = data_.folder() / "world" / place_ / description.get<std::string>("picture");
    if (!std::filesystem::exists(picture)) throw std::runtime_error("there is no picture " + picture.string());
    const Mesh ground = models_.build(model);
    const auto& [meadow, importData] = importer_.importMeadow(ground, picture, plants);
    meadow->setAmplitude(description.get<float>("sway"));
    meadow->setSpeed(description.get<float>("speed"));

    const ReleasePtr<IXmlWriterNode> node(content_.root()->addChild(u"Meadow"));
    node->setAttributeString(u"file", utf8ToWide(model).c_str());
    CMemoryWriteStream stream;
    if (!meadow->save(&stream, node.get(), nullptr, importData.get())) throw write_error();
    memoryToFile((work_ / "level" / place_ / model).u16string(), stream.bytes);

    // The file depends on more than its ground, so the hash also takes in the bytes of the
    // picture, the plants with their colours, the sway and the speed. The map is sorted by colour,
    // so merely reordering <Plant> elements of different colours changes nothing.
    std::string source = toHex(importer_.hash(ground)) + fileToMemory(openFile(picture.u16string(), "rb").get());
    for (const auto& [color, plant] : plants) source += toHex(color) + plant;
    made_["level/" + place_ + model] = {
        Journal::hash(source + toText(meadow->getAmplitude()) + toText(meadow->getSpeed()))};
}

void Workshop::makeThings(const host::Element& description) {
    std::map<std::string, uint32_t> counts;
    for (const auto& [model, place, moves] : readThings(description)) {
        // Built anew for each thing, moving or not, because build() has to add the corners at the
        // place of this one.
        const Mesh mesh = build(model, place);
        if (!mesh.bones.empty())
            throw std::runtime_error("the model '" + model + "' has bones: it can only be a <Character>");
        // Counts from 1 for each model: if the third thing with the model "chair" stands still,
        // its file is "chair-3". Things that move use up numbers as well, so a new one in the
        // middle of the description shifts the names of those behind it.
        const uint32_t number = ++counts[model];
        // All things of a model refer to the same prefab, so the first one makes it for the rest.
        if (number == 1) makePrefab(model, mesh);
        const ReleasePtr<IXmlWriterNode> node(content_.root()->addChild(u"Thing"));
        node->setAttributeString(u"prefab", utf8ToWide(place_ + model).c_str());
        node->setAttributeString(u"place", toWideText(place).c_str());
        node->setAttributeBool(u"moves", moves);
        const ReleasePtr<IXmlWriterNode> shadows(node->addChild(u"Shadows"));
        shadows->setAttributeBool(u"cast", moves);
        // What moves gets no file of its own, and no lamps either, since addLamps() writes places
        // that are fixed.
        if (moves) continue;
        node->setAttributeString(u"file", utf8ToWide(model + "-" + std::to_string(number)).c_str());
        addLamps(mesh, place);
    }
}

// With their bones, which the host moves.
void Workshop::makeCharacters(const host::Element& description) {
    for (const host::Element& character : description.children("Character")) {
        const auto model = character.get<std::string>("model");
        // Built by models_ directly and not by build(), so that the body of a character does not
        // become an obstacle in the walk map.
        const Mesh mesh = models_.build(model);
        if (mesh.bones.empty())
            throw std::runtime_error("the model '" + model + "' has no bones: it can only be a <Thing>");
        makePrefab(model, mesh);
        const ReleasePtr<IXmlWriterNode> node(content_.root()->addChild(u"Character"));
        node->setAttributeString(u"prefab", utf8ToWide(place_ + model).c_str());
        const CMatrix place = makePlacement(character.get("at", CVector3()), character.get("turn", 0.0f));
        node->setAttributeString(u"place", toWideText(place).c_str());
        for (const Mesh::Bone& bone : mesh.bones) {
            const ReleasePtr<IXmlWriterNode> child(node->addChild(u"Bone"));
            child->setAttributeString(u"name", utf8ToWide(bone.name).c_str());
            // A bone that hangs on no other gets no such attribute at all, rather than an empty
            // one.
            if (!bone.parent.empty()) child->setAttributeString(u"parent", utf8ToWide(bone.parent).c_str());
            child->setAttributeString(u"from", toWideText(bone.from).c_str());
            child->setAttributeString(u"to", toWideText(bone.to).c_str());
        }
    }
}

void Workshop::makeFloor(const host::Element& area) {
    tell("where one can walk");
    // The map sees just what solids_ holds at this moment; whatever were built later would be
    // missing from it.
    const host::WalkMap map(
        solids_,
        {.from = area.get<CVector3>("from"), .to = area.get<CVector3>("to"), .start = area.get<CVector3>("start")});
    CMemoryWriteStream stream;
    map.save(stream);
    // Neither this file nor content.xml is in made_, so install() copies both on every run without
    // asking the journal.
    memoryToFile((work_ / "level" / place_ / "floor").u16string(), stream.bytes);
}

// Files in the folder "level" have the names of their models, but for two.
void requireOwnFiles(const host::Element& things, bool hasFloor) {
    // Buildings, scenery and meadows are saved under the bare names of their models in one folder,
    // where equal names would overwrite each other. The names that are taken from the start are in
    // here before the first model is.
    std::map<std::string, std::string> owners = {{"light", "Grid"}};
    if (hasFloor) owners["floor"] = "Floor";
    for (const std::string kind : {"Building", "Scenery", "Meadow"}) {
        for (const host::Element& element : things.children(kind)) {
            const auto [owner, isNew] = owners.try_emplace(element.get<std::string>("model"), kind);
            // Two buildings, or two pieces of scenery, may share a model. Two meadows may not,
            // since their pictures, plants or sway can differ. A <Scenery> "hall" after a
            // <Building> "hall" fails, because the name already belongs to another kind.
            if (!isNew && (owner->second != kind || kind == "Meadow"))
                throw std::runtime_error(element.text() + ": the <" + owner->second +
                                         "> has a file of this name, too: it needs another model");
        }
    }
}

void Workshop::makeAll() {
    const host::Description things = readDescription(data_, "world/" + place_ + "things.xml", "Things");
    const host::Description walk = readWalk(data_, place_);
    // Checked before anything is built, so that a clash of names shows up at once and not after
    // long work.
    requireOwnFiles(things.root(), !walk.root().children("Floor").empty());
    // Light is baked after all else, but mistakes in its description are known before.
    const host::Description light = readDescription(data_, "world/" + place_ + "light.xml", "Light");
    light.root().child("Grid");
    for (const host::Element& scenery : things.root().children("Scenery")) {
        const auto isIts = [&](const host::Element& mirror) {
            return mirror.get<uint32_t>("number") == scenery.get<uint32_t>("mirror");
        };
        // This only warns and goes on, because the game itself may provide the mirror with this
        // number.
        if (scenery.has("mirror") && std::ranges::none_of(light.root().children("Mirror"), isIts))
            std::fprintf(stderr, "%s: light.xml has no such <Mirror>; without one from the game, it stays dark\n",
                         scenery.text().c_str());
    }
    for (const host::Element& building : things.root().children("Building")) makeBuilding(building);
    for (const host::Element& scenery : things.root().children("Scenery")) makeScenery(scenery);
    for (const host::Element& meadow : things.root().children("Meadow")) makeMeadow(meadow);
    makeThings(things.root());
    makeCharacters(things.root());
    // The floor has to follow buildings, scenery and things, which fill solids_. content.xml is
    // written last, when all elements have been added to it.
    for (const host::Element& area : walk.root().children("Floor")) makeFloor(area);
    saveContent();
}

void Workshop::saveContent() {
    memoryToFile((work_ / "level" / place_ / "content.xml").u16string(), content_.text());
}

void Workshop::install() {
    // Drops what the journal knows with the same two hashes, from made_ as well as from the work
    // folder, so that the copying below leaves the old file untouched. A file that has vanished
    // from the data folder is put back even if its hashes agree.
    std::erase_if(made_, [&](const auto& entry) {
        const auto& [name, source] = entry;
        // Older journals have no values: nobody can tell whether these have changed, and all is made anew, once.
        const bool isSame = journal_.sourceOf(name) == source.mesh &&
                            journal_.sourceOf(valuesOf + name) == source.values &&
                            std::filesystem::exists(data_.folder() / name);
        if (isSame) std::filesystem::remove(work_ / name);
        return isSame;
    });
    // The folders are merged: a file that exists on both sides is replaced, and one that only the
    // data folder has stays there.
    constexpr auto replacing =
        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing;
    for (const char* const folder : {"prefab", "level"})
        std::filesystem::copy(work_ / folder, data_.folder() / folder, replacing);
    // The journal is changed only after the copying. If that throws, the old hashes remain, and
    // the next run still sees the difference.
    for (const auto& [name, source] : made_) {
        journal_.note(name, source.mesh);
        journal_.note(valuesOf + name, source.values);
        // The journal names light by the bare name of the file: "level/cave/wall" has "light of
        // wall". This entry belongs to the file that was just replaced and must not outlast it.
        const std::string lost = std::string(lightOf) + std::filesystem::path(name).filename().string();
        journal_.forget([&](const std::string& known) { return known == lost; });
    }
}

void makeWorld(const std::filesystem::path& data, const std::string& place, const LightQuality& quality) {
    // Declared before the workshop, so that the folder outlives the importer that works in it.
    const WorkFolder work;
    Workshop workshop(data, place, work.path);
    workshop.makeAll();
    workshop.install();
    // Baking comes after install(), so that it finds the new files in the data folder and the
    // journal up to date.
    bakeLight(data, place, work.path / "light", workshop.materials(), workshop.journal(), quality);
}

}  // namespace

int main(int argc, char** argv) {
    // The option may stand anywhere behind the program's name: "data --quick cave" becomes "data
    // cave", and argc falls from 4 to 3. The string_view makes this compare characters; two plain
    // pointers would be compared by address.
    char** const end = std::remove(argv + 1, argv + argc, std::string_view("--quick"));
    const bool isQuick = end != argv + argc;
    argc = static_cast<int>(end - argv);
    if (const auto exitCode = explain(argc, argv, 1, 2, usage)) return *exitCode;
    try {
        // Appending an empty path adds a separator, so "cave" becomes "cave/" and can be put right
        // before the name of a file. The main place has an empty string, which leaves names as
        // they are.
        makeWorld(argv[1], argc > 2 ? (std::filesystem::path(argv[2]) / "").string() : "",
                  isQuick ? quickLight : fullLight);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
