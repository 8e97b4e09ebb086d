// Builds the place that a data folder's "world" describes.

#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "host/walkmap.h"
#include "host/xmlwriter.h"
#include "import.h"
#include "models.h"
#include "placement.h"
#include "usage.h"
#include "workfolder.h"

#include <cstdio>
#include <set>

namespace {

constexpr const char* usage = R"(norvane_makeworld DATA

Builds the place that the folder "world" describes; docs/world.md tells how:

    norvane_makeworld data

  DATA  a folder with the content of a game: models become prefabs in its folder prefab, and all else goes into its
        folder level
)";

class Workshop {
public:
    // All new files go into the folder `work`.
    Workshop(const std::filesystem::path& data, const std::filesystem::path& work)
        : data_(data),
          work_(work),
          materials_(host::Description(data_, "world/materials.xml").root()),
          models_(data_),
          importer_(data, work, materials_) {
        for (const char* const folder : {"prefab", "level"}) std::filesystem::create_directories(work / folder);
    }

    void makeAll();

private:
    void makeBuilding(const host::Element& description);
    void makeScenery(const host::Element& description);
    void makeThings(const host::Element& description);
    void makeCharacters(const host::Element& description);
    void makeFloor();
    void saveContent();

    static void tell(const std::string& what);
    void save(const Importer::Scenery& scenery, const WChar* kind, const std::string& name);
    Mesh build(const std::string& model, const CMatrix& place = {});

    host::FolderFileSystem data_;
    std::filesystem::path work_;
    Materials materials_;
    Models models_;
    Importer importer_;
    host::XmlWriter content_{u"Content"};  // what there is, for those who load it
    std::vector<CVector3> solids_;         // three corners each
};

void Workshop::tell(const std::string& what) {
    std::printf("%s\n", what.c_str());
    std::fflush(stdout);
}

void Workshop::save(const Importer::Scenery& scenery, const WChar* kind, const std::string& name) {
    const ReleasePtr<IXmlWriterNode> node(content_.root()->addChild(kind));
    node->setAttributeString(u"file", utf8ToWide(name).c_str());
    CMemoryWriteStream stream;
    if (!scenery.geometry->save(&stream, node.get(), nullptr, scenery.importData.get())) throw write_error();
    memoryToFile((work_ / "level" / name).u16string(), stream.bytes);
}

// A mesh that people stand on or bump into.
Mesh Workshop::build(const std::string& model, const CMatrix& place) {
    Mesh mesh = models_.build(model);
    for (const Mesh::Face& face : mesh.faces)
        for (const uint32_t corner : face.positions) solids_.push_back(transformPoint(mesh.positions[corner], place));
    return mesh;
}

void Workshop::makeBuilding(const host::Element& description) {
    const auto model = description.get<std::string>("model");
    tell(model);
    save(importer_.importLevel(build(model)), u"Level", model);
}

void Workshop::makeScenery(const host::Element& description) {
    const auto model = description.get<std::string>("model");
    tell(model);
    const Importer::Scenery scenery =
        importer_.importStatic(description.get("solid", true) ? build(model) : models_.build(model));
    if (description.has("mirror")) {
        auto* const pictures = queryInterface<renderer::ISceneRenderList>(scenery.geometry.get());
        pictures->setSceneRenderCount(1);
        pictures->setSceneRender(0, description.get<uint32_t>("mirror"));
    }
    save(scenery, u"Static", model);
}

void Workshop::makeThings(const host::Element& description) {
    std::set<std::string> known;
    for (const auto& [model, place, moves] : readThings(description)) {
        const Mesh mesh = build(model, place);
        if (known.insert(model).second) {
            tell(model);
            importer_.importPrefab(model, mesh);
        }
        const ReleasePtr<IXmlWriterNode> node(content_.root()->addChild(u"Thing"));
        node->setAttributeString(u"prefab", utf8ToWide(model).c_str());
        node->setAttributeString(u"place", toWideText(place).c_str());
        node->setAttributeBool(u"moves", moves);
        const ReleasePtr<IXmlWriterNode> shadows(node->addChild(u"Shadows"));
        shadows->setAttributeBool(u"cast", moves);
    }
}

// With their bones, which the host moves.
void Workshop::makeCharacters(const host::Element& description) {
    for (const host::Element& character : description.children("Character")) {
        const auto model = character.get<std::string>("model");
        tell(model);
        const Mesh mesh = models_.build(model);
        importer_.importPrefab(model, mesh);
        const ReleasePtr<IXmlWriterNode> node(content_.root()->addChild(u"Character"));
        node->setAttributeString(u"prefab", utf8ToWide(model).c_str());
        for (const Mesh::Bone& bone : mesh.bones) {
            const ReleasePtr<IXmlWriterNode> child(node->addChild(u"Bone"));
            child->setAttributeString(u"name", utf8ToWide(bone.name).c_str());
            if (!bone.parent.empty()) child->setAttributeString(u"parent", utf8ToWide(bone.parent).c_str());
            child->setAttributeString(u"from", toWideText(bone.from).c_str());
            child->setAttributeString(u"to", toWideText(bone.to).c_str());
        }
    }
}

void Workshop::makeFloor() {
    tell("where one can walk");
    const host::Description description(data_, "world/walk.xml");
    const host::Element area = description.root().children("Floor").at(0);
    const host::WalkMap map(
        solids_,
        {.from = area.get<CVector3>("from"), .to = area.get<CVector3>("to"), .start = area.get<CVector3>("start")});
    CMemoryWriteStream stream;
    map.save(stream);
    memoryToFile((work_ / "level/floor").u16string(), stream.bytes);
}

void Workshop::makeAll() {
    const host::Description things(data_, "world/things.xml");
    for (const host::Element& building : things.root().children("Building")) makeBuilding(building);
    for (const host::Element& scenery : things.root().children("Scenery")) makeScenery(scenery);
    makeThings(things.root());
    makeCharacters(things.root());
    makeFloor();
    saveContent();
}

void Workshop::saveContent() {
    memoryToFile((work_ / "level/content.xml").u16string(), content_.text());
}

void makeWorld(const std::filesystem::path& data) {
    const WorkFolder temporary;
    const std::filesystem::path& work = temporary.path;
    {
        Workshop workshop(data, work);
        workshop.makeAll();
    }
    constexpr auto replacing =
        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing;
    for (const char* const folder : {"prefab", "level"}) std::filesystem::copy(work / folder, data / folder, replacing);
}

}  // namespace

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 1, 1, usage)) return *exitCode;
    try {
        makeWorld(argv[1]);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
