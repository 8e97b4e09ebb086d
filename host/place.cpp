/*
 * Builds the scene of one place from its files and keeps it moving. The constructor reads
 * content.xml, then light.xml, and passes each element to the method for its name, which loads or
 * creates something and adds it to scene_; the light grid comes last. A load that fails ends in a
 * std::runtime_error, mostly with the text of an ErrorSink. Later, figure and thing find what was
 * added by its model, advance moves time on, and lookFrom adapts the lens flare to the eye.
 */
#include "host/place.h"

#include "foundation/math.h"
#include "foundation/text.h"
#include "host/reports.h"
#include "norvane/fog.h"
#include "norvane/geometry.h"
#include "norvane/textures.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <stdexcept>

using namespace renderer;

namespace host {

// The slash is part of place_: "harbour" leads to "level/harbour/content.xml", and an empty name
// to "level/content.xml". modelOf relies on it too.
Place::Place(IRenderer& renderer, IVfs& files, const std::string& name)
    : renderer_(renderer), files_(files), place_(name.empty() ? "" : name + '/'), scene_(renderer.createScene()) {
    const Description content(files, "level/" + place_ + "content.xml");
    // Names that are not listed here count as scenery, so their file must be one that addScenery
    // can load.
    for (const Element& element : content.root().children())
        element.name() == "Thing"       ? addThing(element)
        : element.name() == "Character" ? addFigure(element)
        : element.name() == "Lamp"      ? addLight(element)
        : element.name() == "Meadow"    ? addMeadow(element)
                                        : addScenery(element);
    const Description light(files, "world/" + place_ + "light.xml");
    for (const Element& element : light.root().children()) addLight(element);
    loadGrid();
}

WText Place::builtFile(const std::string& name) const {
    return utf8ToWide("level/" + place_ + name);
}

// The light for what moves.
void Place::loadGrid() {
    const auto file = owned(files_.openReader(builtFile("light").c_str()));
    // A place may lack this file and then has no grid; one that is there but cannot be loaded is
    // an error.
    if (!file) return;
    ErrorSink sink;
    ILightingGrid* const grid = renderer_.loadLightingGrid(queryInterface<IReadStream>(file.get()), &sink);
    if (!grid) throw std::runtime_error("the light for what moves: " + sink.lastText());
    scene_->setLightingGrid(grid);
}

void Place::addScenery(const Element& element) {
    const std::string name = element.get<std::string>("file");
    const auto file = owned(files_.openReader(builtFile(name).c_str()));
    if (!file) throw std::runtime_error("there is no file level/" + place_ + name);
    IReadStream* const stream = queryInterface<IReadStream>(file.get());
    ErrorSink sink;
    // The cast gives both branches one type. Every element but "Level" goes to the static loader.
    IGeometryScenery* const scenery =
        element.name() == "Level"
            ? static_cast<IGeometryScenery*>(renderer_.loadGeometryLevel(stream, &element.node(), 0, &sink, nullptr))
            : renderer_.loadGeometryStatic(stream, &element.node(), 0, &sink, nullptr);
    if (!scenery) throw std::runtime_error(name + ": " + sink.lastText());
    // Casting back is right because an element of this name took the second branch above.
    if (element.name() == "Static")  // mist ends at water and ground
        static_cast<IGeometryStatic*>(scenery)->setReceivesFogVolumes(true);
    scene_->addGeometry(scenery);
    // Kept besides the scene so that advance can reach it.
    scenery_.push_back(scenery);
}

void Place::addMeadow(const Element& element) {
    const std::string name = element.get<std::string>("file");
    const auto file = owned(files_.openReader(builtFile(name).c_str()));
    if (!file) throw std::runtime_error("there is no file level/" + place_ + name);
    ErrorSink sink;
    IGeometryDetailedObjectAnim* const meadow = renderer_.loadDetailedObjectAnim(
        queryInterface<IReadStream>(file.get()), &element.node(), 0, nullptr, &sink, nullptr);
    if (!meadow) throw std::runtime_error(name + ": " + sink.lastText());
    scene_->addGeometry(meadow);
    meadows_.push_back(meadow);
}

// With the place "harbour/", the prefab "harbour/boat" becomes "boat", the name that figure and
// thing take. Without a name for the place, place_ is empty, and each prefab passes whole.
std::string Place::modelOf(const std::string& prefab) const {
    if (!prefab.starts_with(place_)) throw std::runtime_error("the prefab " + prefab + " does not belong to " + place_);
    return prefab.substr(place_.size());
}

void Place::addThing(const Element& element) {
    const std::string prefab = element.get<std::string>("prefab"), model = modelOf(prefab);
    const bool moves = element.get<bool>("moves");
    // Only what stands still has light in a file. What moves gets a null stream here and becomes a
    // dynamic receiver below.
    const auto light = moves ? nullptr : owned(files_.openReader(builtFile(element.get<std::string>("file")).c_str()));
    ErrorSink sink;
    IGeometryRigid* const thing = renderer_.loadGeometryRigid(queryInterface<IReadStream>(light.get()), &element.node(),
                                                              utf8ToWide(prefab).c_str(), 0, nullptr, &sink, nullptr);
    if (!thing) throw std::runtime_error(prefab + ": " + sink.lastText());
    thing->setWorldMatrix(element.get<CMatrix>("place"));
    thing->setDynamicReceiver(moves);
    thing->setReceivesFogVolumes(true);
    scene_->addGeometry(thing);
    things_.emplace(model, thing);
}

void Place::addFigure(const Element& element) {
    // try_emplace makes a Figure only for a new model. A second element with the same prefab
    // changes nothing, and the geometry is not added twice.
    const auto [figure, isNew] = figures_.try_emplace(modelOf(element.get<std::string>("prefab")), renderer_, element);
    if (isNew) scene_->addGeometry(&figure->second.geometry());
}

Figure& Place::figure(const std::string& model) {
    const auto found = figures_.find(model);
    if (found == figures_.end()) throw std::runtime_error("there is no character " + model);
    return found->second;
}

IGeometryRigid& Place::thing(const std::string& model) {
    const auto found = things_.find(model);
    if (found == things_.end()) throw std::runtime_error("there is no " + model);
    return *found->second;
}

// Serves the elements of light.xml and the lamps of content.xml, with lightCount_ running on
// through both. "Grid" is let through without effect, while an unknown name throws.
void Place::addLight(const Element& element) {
    const std::string kind = element.name();
    // A function, so that the color is read only for the kinds that use it.
    const auto color = [&] { return element.get<ColorRGB>("color"); };
    if (kind == "Ambient")
        scene_->setAmbientColor(color());
    else if (kind == "Sun")
        scene_->addLight(renderer_.createLightDirectional(normalizeVector3(element.get<CVector3>("direction")), color(),
                                                          ++lightCount_));
    else if (kind == "Lamp")
        scene_->addLight(renderer_.createLightPoint(element.get<CVector3>("at"), color(), element.get<float>("range"),
                                                    ++lightCount_));
    else if (kind == "Mirror")
        addMirror(element);
    else if (kind == "Particles")
        addParticles(element);
    else if (kind == "Distortion")
        scene_->setRBufferTexture(findTexture(element.get<std::string>("texture")));
    else if (kind == "Sky")
        setSky(element);
    else if (kind == "Flare")
        setFlare(element);
    else if (kind == "Fog")
        setFog(element);
    else if (kind != "Grid")
        throw std::runtime_error("<" + kind + "> is no light");
}

void Place::addMirror(const Element& element) {
    mirrors_.push_back(owned(renderer_.createSceneRender(element.get<uint32_t>("number"))));
    const auto normal = normalizeVector3(element.get<CVector3>("normal"));
    // The plane is the normal and minus its product with a point on it: normal (0, 1, 0) at (3, 2,
    // 5) gives (0, 1, 0, -2), which is zero at height 2.
    mirrors_.back()->setPlane({normal.x, normal.y, normal.z, -dot(normal, element.get<CVector3>("at"))});
    // The number is taken as the kind directly, and is 0 if the element has none.
    mirrors_.back()->setKind(static_cast<ISceneRender::Kind>(element.get("halvings", 0u)));
    mirrors_.back()->setFullPrecision(true);  // its alpha says how far ripples may reach at the shore
    // mirrors_ keeps the ownership; the scene gets the bare pointer.
    scene_->addSceneRender(mirrors_.back().get());
}

void Place::addParticles(const Element& element) {
    const std::string name = element.get<std::string>("system");
    ErrorSink sink;
    IGeometryParticles* const particles = renderer_.createGeometryParticlesEx(utf8ToWide(name).c_str(), 0, &sink);
    if (!particles) throw std::runtime_error(name + ": " + sink.lastText());
    // The description gives degrees, while sine and cosine want radians.
    const float turn = element.get("turn", 0.0f) * std::numbers::pi_v<float> / 180;
    const float sine = std::sin(turn), cosine = std::cos(turn);
    // The rows are the turned axes, then the position. A turn of 90 degrees makes the first row
    // (0, 0, -1), so x comes to point along -z.
    particles->setWorldMatrix({{{cosine, 0, -sine}, {0, 1, 0}, {sine, 0, cosine}, element.get<CVector3>("at")}});
    particles->advanceByDescriptionTime();
    scene_->addGeometry(particles);
    particles_.push_back(particles);
}

// The seconds may go from 0 to about 4294, where microseconds fill 32 bits.
void Place::advance(double seconds) {
    const auto microseconds = static_cast<uint32_t>(seconds * 1e6);
    // Nanoseconds fill 32 bits after about 4.29 seconds, so a step has at most one second: 2.5 is
    // split into 1, 1 and 0.5.
    for (double left = seconds; left > 0; --left) {  // in steps that a number of nanoseconds can say
        const auto nanoseconds = static_cast<uint32_t>(std::min(left, 1.0) * 1e9);
        for (IGeometryScenery* const scenery : scenery_) scenery->advanceTextures(nanoseconds);
    }
    for (IGeometryDetailedObjectAnim* const meadow : meadows_) meadow->update(microseconds);
    for (IGeometryParticles* const particles : particles_) particles->advance(microseconds);
}

void Place::setSky(const Element& element) {
    // The order gives the index of the side: for the texture "dusk", "dusk_south" is 0 and
    // "dusk_down" 5.
    constexpr std::array sides = {"south", "north", "west", "east", "up", "down"};
    for (uint32_t i = 0; i < sides.size(); ++i)
        scene_->setSkyBoxTexture(i, findTexture(element.get<std::string>("texture") + "_" + sides[i]));
}

void Place::setFlare(const Element& element) {
    flare_.reset(renderer_.createLensFlare(normalizeVector3(element.get<CVector3>("direction")), true));
    flare_->getConfig()->setTexture(findTexture(element.get<std::string>("texture")));
    for (const Element& corona : element.children())
        flare_->getConfig()->addCorona({.index = corona.get<uint32_t>("picture"),
                                        .position = corona.get<float>("position"),
                                        .scale = corona.get<float>("scale"),
                                        .intensity = corona.get<float>("intensity")});
    // Two entries in a row are the corners of an area, the smaller one first. Their y is the z of
    // the world, as lookFrom reads it.
    flareAreas_ = element.getList<CVector2>("seen");
    if (flareAreas_.size() % 2 != 0) throw std::runtime_error("<Flare>: an area has two corners");
    // Comes after the check, so a flare with half an area does not get into the scene.
    scene_->addLensFlare(flare_.get());
}

void Place::lookFrom(const CVector3& eye) {
    if (!flare_) return;
    constexpr float border = 0.6f;  // metres, in which it fades
    // Stays 0 outside all areas, and also when none is given.
    float intensity = 0;
    for (size_t i = 0; i < flareAreas_.size(); i += 2) {
        const CVector2 &from = flareAreas_[i], &to = flareAreas_[i + 1];
        // The distance to the nearest edge, negative outside. In an area from (0, 0) to (4, 4), an
        // eye at x 0.3 and z 2 has 0.3, which gives the intensity 0.5.
        const float inside = std::min({eye.x - from.x, to.x - eye.x, eye.z - from.y, to.y - eye.z});
        // The largest value counts, so areas that overlap do not add up.
        intensity = std::max(intensity, std::clamp(inside / border, 0.0f, 1.0f));
    }
    flare_->setIntensity(intensity);
}

void Place::setFog(const Element& element) {
    const auto type = element.get<uint32_t>("type");
    scene_->setFogType(type);
    // The type is read back to notice one that the scene did not take.
    if (scene_->getFogType() != type) throw std::runtime_error("there is no fog of type " + std::to_string(type));
    // Without fog, no parameters are read from the element.
    if (type == static_cast<uint32_t>(FogType::none)) return;
    ErrorSink sink;
    if (!scene_->getFogParameters()->load(&element.node(), &sink)) throw std::runtime_error(sink.lastText());
}

uint64_t Place::findTexture(const std::string& name) {
    const uint64_t texture = renderer_.getTextureLibrary()->findTextureID(utf8ToWide(name).c_str());
    // An ID of 0 stands for a texture that was not found, so callers never get it.
    if (texture == 0) throw std::runtime_error("there is no texture " + name);
    return texture;
}

}  // namespace host
