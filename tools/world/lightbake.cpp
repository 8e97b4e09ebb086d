/*
 * Bakes the light of one place into its geometry and into a grid for things that move. The
 * constructor opens the descriptions and an empty light scene; `run` adds the lights, then the
 * geometry as pieces, and then calls the function that each piece carries for baking and saving
 * itself. The scene must be complete before the first piece is baked, because the photons are shot
 * once and shared by all pieces and the grid. The journal holds a hash for each result, and work
 * whose hash still fits is skipped. Entries and files of pieces that are gone are removed at the
 * end.
 */
#include "lightbake.h"

#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "host/host.h"
#include "host/module.h"
#include "host/xmlwriter.h"
#include "norvane/detailedobjects.h"
#include "norvane/geometry.h"
#include "norvane/occluder.h"
#include "norvane/textures.h"
#include "placement.h"
#include "skylight.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <span>
#include <utility>

using namespace renderer;

namespace {

constexpr uint32_t channel = 0;  // the one that always shines
// How far around a point photons count, in metres. Beams and columns are narrow, and get less of them the farther one
// looks around.
constexpr float gatherRadius = 0.18f;

// What is being done, on one line; people at a terminal also see how far it is.
class ShownProgress final : public IProgressCallbackMsg {
public:
    explicit ShownProgress(std::string what) : what_(std::move(what)) {
        std::printf("%s", what_.c_str());
        std::fflush(stdout);
    }
    ~ShownProgress() {
        // Six blanks cover the longest progress text, " 100 %", so that the finished line shows
        // the name alone.
        if (isTerminal_) std::printf("\r%s%*s", what_.c_str(), 6, "");
        std::printf("\n");
    }
    ShownProgress(const ShownProgress&) = delete;
    ShownProgress& operator=(const ShownProgress&) = delete;

    void* query(uint32_t wanted) override { return wanted == IProgressCallback::id ? this : nullptr; }
    void report(float fraction) override {
        const int percent = static_cast<int>(fraction * 100);
        // Rewrites the line only when the whole number changes: 0.256 and 0.259 are both 25, so
        // the second prints nothing.
        if (!isTerminal_ || std::exchange(percent_, percent) == percent) return;
        std::printf("\r%s %d %%", what_.c_str(), percent);
        std::fflush(stdout);
    }
    uint32_t notify(uint32_t) override { return 0; }
    void setMessage(const WChar*) override {}
    void setStage(const WChar*) override {}

private:
    std::string what_;
    bool isTerminal_ = isatty(STDOUT_FILENO);
    int percent_ = -1;
};

// The open space that a lighting grid covers. Its sides face out of it.
class OpenBox final : public IPolygonSource {
public:
    // The bits of the index choose the coordinates: 1 for x, 2 for y, 4 for z. Corner 5 is thus at
    // `to.x`, `from.y`, `to.z`. The table of sides depends on this numbering.
    OpenBox(const CVector3& from, const CVector3& to) {
        for (uint32_t i = 0; i < 8; ++i)
            corners_[i] = {i & 1 ? to.x : from.x, i & 2 ? to.y : from.y, i & 4 ? to.z : from.z};
    }

    void* query(uint32_t) override { return nullptr; }
    uint32_t getFaceCount() override { return std::size(sides); }
    const uint32_t* getFace(uint32_t face) override { return sides[face]; }
    uint32_t getCornerCount(uint32_t) override { return 4; }
    uint32_t getVertexCount() override { return std::size(corners_); }
    const CVector3* getVertices() override { return corners_; }

private:
    // By the right-hand rule the normals point outwards when `from` is the lower corner: side 0
    // lies at `from.z` and faces towards lower z. Reversing the order of a row would turn its side
    // inwards.
    static constexpr uint32_t sides[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 4, 6, 2},
                                             {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}};
    CVector3 corners_[8];
};

// A surface as its geometry samples it, but for its gather radius.
class NarrowSurface final : public IGeomSampler {
public:
    // Takes over the sampler and releases it with itself. Calls are handed through unchanged
    // except for the radius, so a method added to the interface has to be forwarded here too.
    explicit NarrowSurface(IGeomSampler* surface) : surface_(surface) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool isVarying(uint32_t face) override { return surface_->isVarying(face); }
    float sampleWeight(uint32_t face, float u, float v) override { return surface_->sampleWeight(face, u, v); }
    void sampleColor(ColorRGB* color, uint32_t face, float u, float v) override {
        surface_->sampleColor(color, face, u, v);
    }
    void sampleWeightAndNormal(uint32_t face, float u, float v, float* weight, CVector3* normal) override {
        surface_->sampleWeightAndNormal(face, u, v, weight, normal);
    }
    void sampleTangent(CVector3* tangent, uint32_t stream, uint32_t face, float u, float v) override {
        surface_->sampleTangent(tangent, stream, face, u, v);
    }
    void sampleBinormal(CVector3* binormal, uint32_t stream, uint32_t face, float u, float v) override {
        surface_->sampleBinormal(binormal, stream, face, u, v);
    }
    void getCornerNormals(uint32_t face, CVector3* normals) override { surface_->getCornerNormals(face, normals); }
    float getGatherRadius() override { return gatherRadius; }

private:
    ReleasePtr<IGeomSampler> surface_;
};

// Holds the scene and its pieces for a single bake. `run` adds to the scene, the pieces and the
// lights, so it is meant to be called once per object.
class LightBake {
public:
    LightBake(const std::filesystem::path& data, const std::string& place, const std::filesystem::path& work,
              const Materials& materials, Journal& journal, const LightQuality& quality);

    void run();

private:
    // One geometry with what is needed to light it and to decide whether that is necessary.
    // `source` also enters the hashes of its neighbours, whereas `spread` concerns this piece
    // alone.
    struct Piece {
        ReleasePtr<IGeometry> geometry;
        ReleasePtr<IGeneric> importData;
        std::string file;    // in the folder "level", behind the name of the place
        std::string source;  // what it is, and where
        std::string spread;  // how its texels lie, which the flight decides
        CBounds3D bounds;
        // Refers to the geometry and import data by plain pointers, which stay valid because this
        // piece owns both.
        std::function<void(IProgressCallback&)> bake;
    };

    void addLights(const host::Element& description);
    void addSky(const host::Element& description);
    void addScenery(const host::Element& description);
    void addThing(const host::Element& description);
    void addMeadow(const host::Element& description);
    template <typename Geometry>
    void addSolid(Geometry& geometry, IGeneric* importData, const std::string& file, const std::string& source,
                  std::vector<float> densities);
    template <typename Geometry, typename Bake>
    void addPiece(Geometry& geometry, IGeneric* importData, const std::string& file, const std::string& source,
                  const std::string& spread, const CBounds3D& bounds, Bake bake);
    std::vector<float> findTexels(IMaterialList& materials) const;
    std::vector<float> spreadTexels(std::span<const float> texels, ISimpleMesh& mesh) const;

    std::string describeSurroundings(const Piece& piece) const;
    void shootPhotons();
    void bakeGrid(IProgressCallback& progress);
    void removeOldLight();
    std::string read(const std::string& file) const;
    void write(const std::string& file, std::string_view bytes) const {
        memoryToFile((data_ / "level" / place_ / file).u16string(), bytes);
    }
    [[noreturn]] void fail(const std::string& what) { throw std::runtime_error(what + ": " + host_.sink.lastText()); }

    std::filesystem::path data_;
    // Joined to file names without a separator, so a place that has a folder of its own must end
    // in a slash.
    std::string place_;
    const Materials& materials_;
    Journal& journal_;
    LightQuality quality_;
    // The order of the members from here on matters: the host makes the renderer from the module's
    // factory, the descriptions read through the host's files, and destruction runs the other way.
    host::Module module_;
    host::Host host_;
    ReleasePtr<IRenderer> renderer_;
    host::Description content_{host_.files, "level/" + place_ + "content.xml"},
        light_{host_.files, "world/" + place_ + "light.xml"};
    uint32_t lightCount_ = 0;
    // Part of each hash, so a change to one light causes the whole place to be baked again.
    std::string lights_;            // what they are
    std::vector<CVector3> flight_;  // where the camera passes
    std::vector<Piece> pieces_;
    ReleasePtr<ILightmapBuilder> builder_;
    // Declared last, so that it is destroyed before the pieces and the renderer.
    ReleasePtr<ILightmapBuilderScene> scene_;  // borrows the pieces' meshes
};

LightBake::LightBake(const std::filesystem::path& data, const std::string& place, const std::filesystem::path& work,
                     const Materials& materials, Journal& journal, const LightQuality& quality)
    : data_(data), place_(place), materials_(materials), journal_(journal), quality_(quality), host_(data, work) {
    renderer_ = host_.createRenderer(*module_.factory(), {.width = 64, .height = 64});
    if (!renderer_) fail("the renderer does not start");
    renderer_->getPrefabManager()->setKeepInitData(true);
    builder_.reset(renderer_->createLightmapBuilder());
    const host::Element grid = light_.root().child("Grid");
    // The quality scales the cells: a cell of 2 with a factor of 1.5 becomes 3, which gives fewer
    // cells and a faster bake.
    const float cellSize = grid.get<float>("cell") * quality.cells;
    const CVector3 size = absolute(grid.get<CVector3>("to") - grid.get<CVector3>("from"));
    // One minimum checks the cell size and the three extents together, so a grid that is flat
    // along one axis is rejected as well.
    if (std::min({cellSize, size.x, size.y, size.z}) <= 0) throw std::runtime_error("<Grid>: it has no size");
    scene_.reset(builder_->createScene(cellSize, 0, &host_.sink));
    if (!scene_) fail("no light can be baked");
    // The points of all flights are gathered into one list, as `spreadTexels` needs just the
    // nearest. It has to be filled before scenery is added.
    const host::Description walk = readWalk(host_.files, place_);
    for (const host::Element& flight : walk.root().children("Flight"))
        for (const host::Element& point : flight.children("Point")) flight_.push_back(point.get<CVector3>("at"));
}

// Lights

void LightBake::addSky(const host::Element& description) {
    const auto name = description.get<std::string>("texture");
    const auto strength = description.get<float>("light");
    // The sky becomes a set of directional lights that shine on the pieces. They are kept out of
    // the grid, which gets the sky from its textures in `bakeGrid`; otherwise it would count
    // twice.
    for (const auto& [direction, color] :
         measureSky(*renderer_, data_ / "tex", name, quality_.skyLights * description.get("smoothness", 1u))) {
        // The mean of the channels, scaled like the colour: strength 2 and colour (0.6, 0.9, 1.2)
        // give 1.8.
        const float brightness = strength * (color.r + color.g + color.b) / 3;
        scene_->addDirectionalLight("sky", direction, color * strength, brightness, 0, channel)->setAffectsGrid(false);
    }
    // The number of lights taken from the quality is left out here, because `run` puts the name of
    // the quality into the hash.
    lights_ += name + toText(strength) + description.get<std::string>("smoothness", "");
}

// Their numbers are those that host::Place gives them.
void LightBake::addLights(const host::Element& description) {
    for (const host::Element& light : description.children()) {
        if (light.name() == "Sky") addSky(light);
        // Skies were handled above without a number, and other elements are not lights. Suns and
        // lamps share one count that starts at 1, so their order in the descriptions decides their
        // numbers.
        if (light.name() != "Sun" && light.name() != "Lamp") continue;
        const auto color = light.get<ColorRGB>("color");
        const float brightness = (color.r + color.g + color.b) / 3;
        if (light.name() == "Sun") {
            const auto direction = normalizeVector3(light.get<CVector3>("direction"));
            scene_->addDirectionalLight("sun", direction, color, brightness, ++lightCount_, channel);
            lights_ += toText(direction) + toText(color);
        } else {
            const auto at = light.get<CVector3>("at");
            const auto range = light.get<float>("range");
            constexpr float lampShare = 0.02f;  // of the photons: a lamp lights little of the place
            // The share lowers just the brightness, not the colour: a white lamp shines at full
            // strength but enters with 0.02.
            scene_->addPointLight("lamp", at, color, range, brightness * lampShare, ++lightCount_, channel);
            lights_ += toText(at) + toText(color) + toText(range);
        }
    }
}

// What stands in the place

std::string LightBake::read(const std::string& file) const {
    const File stream = openFile((data_ / file).u16string(), "rb");
    if (!stream) throw std::runtime_error("there is no file " + file);
    return fileToMemory(stream.get());
}

void LightBake::addScenery(const host::Element& description) {
    const auto file = description.get<std::string>("file");
    const std::string bytes = read("level/" + place_ + file);
    CMemoryReadStream stream(bytes);
    IGeneric* importData = nullptr;
    // The cast gives both branches one type. The pointer must stay an IGeometryScenery, since
    // `addSolid` tests for exactly this type to tell scenery from things.
    IGeometryScenery* const scenery =
        description.name() == "Level"
            ? static_cast<IGeometryScenery*>(
                  renderer_->loadGeometryLevel(&stream, &description.node(), 0, &host_.sink, &importData))
            : renderer_->loadGeometryStatic(&stream, &description.node(), 0, &host_.sink, &importData);
    if (!scenery) fail(file);
    // Uses the hash the journal has for the mesh rather than the file's bytes, because baking
    // writes its result into that same file and would otherwise change its own source.
    std::string source = toHex(journal_.sourceOf("level/" + place_ + file));
    const std::vector<float> texels = findTexels(*scenery->getMaterials());
    for (const float count : texels) source += ' ' + toText(count);
    // Needed here for the distances of the faces; `addSolid` gets its own.
    const ReleasePtr<ISimpleMesh> mesh(scenery->createSimpleMesh(0, nullptr, importData));
    addSolid(*scenery, importData, file, source, spreadTexels(texels, *mesh));
}

// Things keep all light at their vertices.
void LightBake::addThing(const host::Element& description) {
    const auto prefab = description.get<std::string>("prefab");
    IGeneric* importData = nullptr;
    IGeometryRigid* const thing = renderer_->loadGeometryRigid(nullptr, &description.node(), utf8ToWide(prefab).c_str(),
                                                               0, nullptr, &host_.sink, &importData);
    if (!thing) fail(prefab);
    // Must precede `addSolid`, which reads the matrix back to place the object and to find its
    // bounds.
    thing->setWorldMatrix(description.get<CMatrix>("place"));
    for (uint32_t i = 0; i < thing->getMaterials()->getCount(); ++i)
        thing->getMaterialPV(i)->setPerVertex(true, importData);
    // The prefab's bytes can be hashed directly, as light is saved to a file of the thing's own.
    // Without texels there are no densities to pass.
    addSolid(*thing, importData, description.get<std::string>("file"), toHex(Journal::hash(read("prefab/" + prefab))),
             {});
}

// Plants are lit as the ground is under them, and throw no shadow.
void LightBake::addMeadow(const host::Element& description) {
    const auto file = description.get<std::string>("file");
    const std::string bytes = read("level/" + place_ + file);
    CMemoryReadStream stream(bytes);
    IGeneric* importData = nullptr;
    IGeometryDetailedObjectAnim* const meadow =
        renderer_->loadDetailedObjectAnim(&stream, &description.node(), 0, nullptr, &host_.sink, &importData);
    if (!meadow) fail(file);
    CAabb3D box;
    meadow->getMeshBounds(&box, importData);
    // Goes straight to `addPiece`, so the meadow never becomes an object in the scene. The box is
    // turned from centre and extents into corners: centre 5 and extent 2 reach from 3 to 7.
    addPiece(*meadow, importData, file, toHex(journal_.sourceOf("level/" + place_ + file)), "",
             {box.center - box.extents, box.center + box.extents}, [=, this](IProgressCallback& progress) {
                 return meadow->bakeLight(scene_.get(), channel, gatherRadius, importData, &progress);
             });
}

// Of each material.
std::vector<float> LightBake::findTexels(IMaterialList& materials) const {
    // Keeps the order of the material list, which `spreadTexels` takes as the order of the mesh's
    // groups.
    std::vector<float> texels;
    for (uint32_t i = 0; i < materials.getCount(); ++i) {
        std::string name;
        CSafeString out(name);
        materials.getMaterial(i)->getName(&out);
        texels.push_back(materials_.find(name).texels);
    }
    return texels;
}

// Over the faces: those that are far from the flight through the place get less.
std::vector<float> LightBake::spreadTexels(std::span<const float> texels, ISimpleMesh& mesh) const {
    constexpr float near = 12;  // metres
    std::vector<float> densities;
    for (size_t group = 0; group < texels.size(); ++group) {
        for (uint32_t i = 0; i < mesh.getGroupFaceCounts()[group]; ++i) {
            // The densities found so far count the faces over all groups, so their number is also
            // the index of the current face. This needs the faces to lie group after group.
            const uint32_t* const face = mesh.getFaces() + 3 * densities.size();
            const CVector3* const corners = mesh.getVertices();
            // Without a flight the distance is 0 and each face keeps its full density.
            float distance = flight_.empty() ? 0 : std::numeric_limits<float>::max();
            for (const CVector3& eye : flight_)
                for (size_t corner = 0; corner < 3; ++corner)
                    distance = std::min(distance, length(corners[face[corner]] - eye));
            // Full density up to 12 metres, then falling with the distance: 8 texels stay 8 at 6
            // metres and become 4 at 24.
            densities.push_back(texels[group] * near / std::max(distance, near));
        }
    }
    return densities;
}

// What light falls on, and what is in its way.
template <typename Geometry>
void LightBake::addSolid(Geometry& geometry, IGeneric* importData, const std::string& file, const std::string& source,
                         std::vector<float> densities) {
    const ReleasePtr<ISimpleMesh> mesh(geometry.createSimpleMesh(0, nullptr, importData));
    CMatrix place;
    geometry.getWorldMatrix(&place);
    // The bounds start from a real vertex, so that the origin does not slip into them. The mesh
    // must therefore have at least one.
    const CVector3 first = transformPoint(mesh->getVertices()[0], place);
    CBounds3D bounds = {first, first};
    for (const CVector3& vertex : std::span(mesh->getVertices(), mesh->getVertexCount())) {
        const CVector3 corner = transformPoint(vertex, place);
        bounds = {minimum(bounds.min, corner), maximum(bounds.max, corner)};
    }
    // The vertices go in untransformed, with the matrix beside them, whereas the bounds above are
    // already in the world.
    ILightmapObject* const object =
        scene_->addObject(mesh->getVertexCount(), mesh->getVertices(), mesh->getFaceCount(), mesh->getFaces(), place,
                          new NarrowSurface(geometry.createSampler(importData)));
    // What the open land throws back is lost in the sky, and would take most of the photons.
    if constexpr (std::is_same_v<Geometry, IGeometryScenery>)
        object->setNoPhotonFlag(!queryInterface<IOccluderList>(&geometry));
    const std::string_view bytes(reinterpret_cast<const char*>(densities.data()), densities.size() * sizeof(float));
    const std::string spread = bytes.empty() ? "" : toHex(Journal::hash(bytes));
    // Scaled after hashing, so that `spread` is the same for each quality. Otherwise `run` could
    // not recognise full light while working at a lower quality.
    for (float& density : densities) density *= quality_.texels;
    addPiece(geometry, importData, file, source + toText(place), spread, bounds,
             [=, this, &geometry](IProgressCallback& progress) {
                 // The lambda holds its own copy of the densities, so the pointer outlives
                 // `addSolid`. No densities means a null pointer, as for things lit at their
                 // vertices.
                 const AtlasParams atlas = {.density = densities.empty() ? nullptr : densities.data(), .border = 1};
                 return geometry.storeBakedLighting(scene_.get(), object, channel, atlas, quality_.detail, importData,
                                                    &progress, &host_.sink);
             });
}

// Takes ownership of the geometry and its import data, and wraps the bake so that it also saves.
// Nothing is baked yet; the scene is still being filled.
template <typename Geometry, typename Bake>
void LightBake::addPiece(Geometry& geometry, IGeneric* importData, const std::string& file, const std::string& source,
                         const std::string& spread, const CBounds3D& bounds, Bake bake) {
    const auto bakeAndSave = [=, this, &geometry](IProgressCallback& progress) {
        CMemoryWriteStream stream;
        host::XmlWriter description(u"Light");  // the place has it already
        // Saving is tried only after a successful bake, and writing comes after both, so a failure
        // leaves the former file untouched.
        if (!bake(progress) || !geometry.save(&stream, description.root(), &host_.sink, importData)) fail(file);
        write(file, stream.bytes);
    };
    pieces_.push_back({ReleasePtr<IGeometry>(&geometry), ReleasePtr<IGeneric>(importData), file, source, spread, bounds,
                       bakeAndSave});
}

// Baking

std::string LightBake::describeSurroundings(const Piece& piece) const {
    // Compares the bounds axis by axis. If this piece ends at x = 10, one that starts at 13 is
    // near and one that starts at 15 is not.
    constexpr float reach = 4;  // metres, in which shadows and bounced light are seen
    const auto isNear = [&](const Piece& other) {
        for (size_t axis = 0; axis < 3; ++axis)
            if (other.bounds.min[axis] > piece.bounds.max[axis] + reach ||
                other.bounds.max[axis] < piece.bounds.min[axis] - reach)
                return false;
        return true;
    };
    // The piece is near itself, so its own source is included. The others follow in the order of
    // `pieces_`, so reordering the content can also cause a new bake.
    std::string source = lights_;
    for (const Piece& other : pieces_)
        if (isNear(other)) source += other.source;
    return source;
}

// Covers the whole scene, whichever piece needs it. `run` calls it at most once, after the lights
// and objects have been added.
void LightBake::shootPhotons() {
    ShownProgress progress("photons");
    scene_->calculateGlobalLighting(
        channel, {.minGatherPhotons = 2, .photonsPerPower = quality_.photons, .powerScale = 2}, false, &progress);
}

// The sky itself lights the cells: many suns would be many lights for each thing that moves.
void LightBake::bakeGrid(IProgressCallback& progress) {
    const host::Element description = light_.root().child("Grid");
    OpenBox space(description.get<CVector3>("from"), description.get<CVector3>("to"));
    if (!scene_->createGridData(&space, {}, &host_.sink)) fail("the lighting grid");
    for (const host::Element& sky : light_.root().children("Sky")) {
        constexpr const char* sides[] = {"south", "north", "west", "east", "up", "down"};
        // The position in the list is the number of the side, so the order must stay. A texture
        // named "dusk" is looked up as "dusk_south", "dusk_north" and so on.
        for (uint32_t i = 0; i < std::size(sides); ++i) {
            const std::string name = sky.get<std::string>("texture") + "_" + sides[i];
            scene_->setSkyTexture(i, renderer_->getTextureLibrary()->findTextureID(utf8ToWide(name).c_str()));
        }
        // Cells keep the sum of what comes from above and from below. What stands there gets one or the other.
        scene_->setSkyScale(sky.get<float>("light") / 256 / 2);
    }
    // The grid is built up in the scene by these three steps and read out as a whole afterwards.
    // `run` has shot the photons before it gets here.
    scene_->computeGridSky(&progress);
    scene_->computeGridGlobalIllumination(channel, 32, &progress);
    scene_->addGridLights(&progress);
    const ReleasePtr<ILightingGrid> grid(scene_->createLightingGrid());
    CMemoryWriteStream stream;
    grid->write(&stream);
    write("light", stream.bytes);
}

void LightBake::run() {
    // Lights come first, from the content and then from the light description, because this order
    // sets their numbers. Their text must be complete before a hash is made.
    for (const host::Description* const description : {&content_, &light_}) addLights(description->root());
    for (const host::Element& element : content_.root().children()) {
        // Things that move get no piece, since their light comes from the grid.
        if (element.name() == "Thing" && !element.get<bool>("moves")) addThing(element);
        if (element.name() == "Meadow") addMeadow(element);
        if (element.name() == "Level" || element.name() == "Static") addScenery(element);
    }

    // Photons are costly and wait for the first result that is out of date. A run in which nothing
    // has changed shoots none.
    bool hasPhotons = false;
    const auto bake = [&](const std::string& name, const std::string& source, auto work) {
        const auto hashFor = [&](const LightQuality& quality) { return Journal::hash(quality.name + source); };
        const uint32_t last = journal_.sourceOf(name);
        // Full light satisfies any quality: after a full bake, a quick one finds the full hash and
        // leaves the better result alone. The other way round neither hash fits, and the piece is
        // baked anew.
        if (last == hashFor(fullLight) || last == hashFor(quality_)) return;
        if (!std::exchange(hasPhotons, true)) shootPhotons();
        ShownProgress progress(name);
        work(progress);
        // Noted only after the work has returned. If it throws, the old entry stays and the next
        // run tries again.
        journal_.note(name, hashFor(quality_));
    };
    // The grid depends on the lights and on what stands in the whole place, not just nearby. How
    // texels are spread does not matter to it, so `spread` is left out.
    std::string all = lights_;
    for (Piece& piece : pieces_) {
        bake(std::string(lightOf) + piece.file, describeSurroundings(piece) + piece.spread, piece.bake);
        all += piece.source;
    }
    bake("light for what moves", all, [&](IProgressCallback& progress) { bakeGrid(progress); });
    // Compares the journal with `pieces_`, which must be complete by now, or light that is still
    // in use would be deleted.
    removeOldLight();
}

// That of things which no longer stand there.
void LightBake::removeOldLight() {
    journal_.forget([&](const std::string& name) {
        if (!name.starts_with(lightOf)) return false;
        // What follows the prefix is the file name that `run` put there. Without a piece of that
        // name both the file and the entry go; a file that is already missing is no error.
        const std::string file = name.substr(lightOf.size());
        const bool isGone = std::ranges::find(pieces_, file, &Piece::file) == pieces_.end();
        if (isGone) std::filesystem::remove(data_ / "level" / place_ / file);
        return isGone;
    });
}

}  // namespace

void bakeLight(const std::filesystem::path& data, const std::string& place, const std::filesystem::path& work,
               const Materials& materials, Journal& journal, const LightQuality& quality) {
    // The temporary releases the renderer and the scene before this returns, and exceptions pass
    // on to the caller. Results finished before an exception remain written and noted.
    LightBake(data, place, work, materials, journal, quality).run();
}
