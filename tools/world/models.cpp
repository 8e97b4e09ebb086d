/*
 * Turns the XML description of a model into a mesh. build() starts with an empty mesh, addModel()
 * reads the named description and hands each element below its root to add(), which sets up bones,
 * placement, repetition and wear around addOnce(). That either goes down into a Part or has one
 * function make the shape, so addModel(), add() and addOnce() call each other as deep as parts are
 * nested. Descriptions stay in read_ and are read once for each Models object, however many parts
 * use them. Errors travel up as exceptions and gain the element's text and the names of the models
 * on their way.
 */
#include "models.h"

#include "foundation/math.h"
#include "foundation/text.h"
#include "furnishing.h"
#include "paintedpicture.h"
#include "shapes.h"
#include "terrain.h"
#include "vocabulary.h"
#include "wall.h"

#include <algorithm>
#include <optional>
#include <sstream>
#include <stdexcept>

namespace {

// The corners may come in any order, since each coordinate is sorted on its own: from 2 0 5 to 1 3
// 4 gives the box from 1 0 4 to 2 3 5.
CBounds3D readSpace(const host::Element& element) {
    const auto from = element.get<CVector3>("from"), to = element.get<CVector3>("to");
    return {minimum(from, to), maximum(from, to)};
}

void addBox(MeshBuilder& builder, const host::Element& element) {
    builder.beginPiece(element.get<std::string>("material"));
    shapes::addBox(builder, readSpace(element), element.get("soft", 0.0f));
}

void addTurned(MeshBuilder& builder, const host::Element& element) {
    builder.beginPiece(element.get<std::string>("material"));
    shapes::addTurned(builder, element.getList<CVector2>("profile"), element.get<uint32_t>("sides", 12));
}

void addSwept(MeshBuilder& builder, const host::Element& element) {
    shapes::Sweep sweep = {.profile = element.getList<CVector2>("profile"),
                           .path = element.getList<CVector3>("path"),
                           .isClosed = element.get("closed", false),
                           .isSolid = element.get("solid", false)};
    // With a rise, the two points of the path are only the feet of an arch, and the points of
    // makeArch() take their place. Their x becomes a fraction of the way and their y is added
    // upright, so feet at different heights shear the arch and don't tilt it. Feet 2 apart with a
    // rise of 0.5 get a middle point halfway between them and 0.5 higher.
    if (const float rise = element.get("rise", 0.0f); rise > 0) {
        if (sweep.path.size() != 2) throw std::runtime_error("an arch leads from one place to another");
        const CVector3 from = sweep.path[0], way = sweep.path[1] - from;
        const float width = length(way);
        sweep.path.clear();
        for (const CVector2& point : shapes::makeArch(width, rise, element.get<uint32_t>("segments", 12)))
            sweep.path.push_back(from + way * (point.x / width) + CVector3{0, point.y, 0});
    }
    builder.beginPiece(element.get<std::string>("material"));
    shapes::addSwept(builder, sweep);
}

void addLofted(MeshBuilder& builder, const host::Element& element) {
    // In degrees, counted from a ring's up towards its right. The full 360 close the ring, less
    // leaves it open.
    const auto arc = element.get("arc", CVector2{0, 360});
    shapes::Loft loft = {.rings = {},
                         .sides = element.get<uint32_t>("sides", 12),
                         .from = arc.x,
                         .to = arc.y,
                         .folds = element.get("folds", 0u),
                         .showsInside = element.get("inside", false),
                         .showsEnds = element.get("ends", false)};
    // A ring without a depth of its own takes that of the whole element, and without either it is
    // 0, which makes the folds flat.
    for (const host::Element& ring : element.children("Ring"))
        loft.rings.push_back(
            {ring.get<CVector3>("at"), ring.get<CVector2>("size"), ring.get("depth", element.get("depth", 0.0f))});
    builder.beginPiece(element.get<std::string>("material"));
    shapes::addLofted(builder, loft);
}

// Whatever number people choose, also a negative one.
uint32_t readSeed(const host::Element& element) {
    // The sign decides which type is asked for. "-3" is read as signed and its bits are taken as
    // 4294967293, while 3000000000, too large for a signed number, is still read as unsigned. No
    // seed means 1.
    const bool isNegative = element.get<std::string>("seed", "").starts_with('-');
    return isNegative ? static_cast<uint32_t>(element.get<int32_t>("seed")) : element.get("seed", 1u);
}

void addBooks(MeshBuilder& builder, const host::Element& element) {
    builder.beginPiece(element.get<std::string>("material"));
    shapes::addBooks(builder, readSpace(element), readSeed(element));
}

void addCrown(MeshBuilder& builder, const host::Element& element) {
    builder.beginPiece(element.get<std::string>("material"));
    shapes::addCrown(builder, {.space = readSpace(element),
                               .widest = element.get("widest", 0.5f),
                               .twigs = element.get<uint32_t>("twigs"),
                               .size = element.get<float>("size"),
                               .seed = readSeed(element)});
}

void addSlab(MeshBuilder& builder, const host::Element& element) {
    builder.beginPiece(element.get<std::string>("material"));
    shapes::addSlab(builder, element.getList<CVector3>("corners"), element.get<float>("thickness"));
}

void addWallElement(MeshBuilder& builder, const host::Element& element) {
    Wall wall = {.from = element.get<CVector3>("from"),
                 .to = element.get<CVector3>("to"),
                 .height = element.get<float>("height"),
                 .thickness = element.get<float>("thickness"),
                 .material = element.get<std::string>("material"),
                 .inner = element.get<std::string>("inner", ""),
                 .openings = {}};
    // The children's names are not looked at: each child is taken for an opening, or for a row of
    // them. At 1 with a step of 1.5 and a count of 3 gives openings at 1, 2.5 and 4.
    for (const host::Element& child : element.children()) {
        const float step = child.get("step", 0.0f);
        for (uint32_t i = 0; i < child.get("count", 1u); ++i)
            wall.openings.push_back({.at = child.get<float>("at") + static_cast<float>(i) * step,
                                     .width = child.get<float>("width"),
                                     .sill = child.get("sill", 0.0f),
                                     .height = child.get<float>("height"),
                                     .rise = child.get("rise", 0.0f),
                                     .frame = child.get<std::string>("frame", ""),
                                     .isPortal = child.get("portal", true)});
    }
    addWall(builder, wall);
}

void addPortal(MeshBuilder& builder, const host::Element& element) {
    const std::vector<CVector3> corners = element.getList<CVector3>("corners");
    if (corners.size() != 4) throw std::runtime_error("a portal has four corners");
    builder.addPortal({corners[0], corners[1], corners[2], corners[3]});
}

void addBone(MeshBuilder& builder, const host::Element& element) {
    builder.addBone({.name = element.get<std::string>("name"),
                     .parent = element.get<std::string>("parent", ""),
                     .from = element.get<CVector3>("from"),
                     .to = element.get<CVector3>("to")});
}

// It stands where the element does.
void addLamp(MeshBuilder& builder, const host::Element& element) {
    // The place stays zero because "at" is read by add(), which sets up the placement around this
    // call.
    builder.addLamp({.at = {}, .color = element.get<ColorRGB>("color"), .range = element.get<float>("range")});
}

std::vector<std::string> splitNames(const std::string& list) {
    std::vector<std::string> names;
    std::istringstream text(list);
    // Blanks are dropped before a name but not after it: "hip, knee" gives "hip" and "knee". An
    // empty list gives no names, and a comma at the end adds none.
    for (std::string name; std::getline(text >> std::ws, name, ',');) names.push_back(name);
    return names;
}

// Those that need nothing but their own element.
const std::map<std::string_view, void (*)(MeshBuilder& builder, const host::Element& element)> kinds = {
    {"Box", addBox},     {"Turned", addTurned},    {"Swept", addSwept},   {"Lofted", addLofted},
    {"Slab", addSlab},   {"Wall", addWallElement}, {"Portal", addPortal}, {"Books", addBooks},
    {"Crown", addCrown}, {"Bone", addBone},        {"Lamp", addLamp},
};

}  // namespace

Mesh Models::build(const std::string& name) {
    Mesh mesh;
    MeshBuilder builder(mesh);
    addModel(builder, name);
    return mesh;
}

void Models::addTerrain(MeshBuilder& builder, const host::Element& element) {
    const CBounds3D space = readSpace(element);
    // Areas are given in plan, as x and z, so a box made here has no height: corners 4 9 and 2 7
    // give 2 0 7 to 4 0 9. Missing areas fall back in a chain, "near" to "part" and "part" to the
    // whole space, which is why "part" is read first.
    const auto readArea = [&](const char* name, const CBounds3D& otherwise) {
        if (!element.has(name)) return otherwise;
        const std::vector<CVector2> corners = element.getList<CVector2>(name);
        if (corners.size() != 2) throw std::runtime_error("an area has two corners");
        const CVector3 from = {corners[0].x, 0, corners[0].y}, to = {corners[1].x, 0, corners[1].y};
        return CBounds3D{minimum(from, to), maximum(from, to)};
    };
    const auto picture = element.get<std::string>("heights");
    // place_ is put before the picture's name as it stands, so it has to bring its own slash at
    // the end to mean a folder.
    const std::string own = "world/" + place_ + picture;
    const CBounds3D part = readArea("part", space);
    builder.beginPiece(element.get<std::string>("material"));
    shapes::addTerrain(
        builder, {.heights = readPicture(files_, files_.exists(utf8ToWide(own).c_str()) ? own : "world/" + picture),
                  .space = space,
                  .near = readArea("near", part),
                  .hidden = readArea("hidden", {}),
                  .part = part,
                  .cell = element.get<float>("cell")});
}

void Models::addModel(MeshBuilder& builder, const std::string& name) {
    // If a house has a part made of a roof, and the roof one made of a house, the second house is
    // found here; otherwise the calls would go on without end. The same model twice side by side
    // is allowed, as the first is closed before the second opens.
    if (std::ranges::find(open_, name) != open_.end())
        throw std::runtime_error("the model '" + name + "' is a part of itself");
    // Parts further down add to read_ while the loop below still goes through this description.
    // That works because a std::map leaves its entries where they are when others are added; a
    // container that moves them would break the loop.
    auto description = read_.find(name);
    if (description == read_.end())
        description = read_.emplace(name, readDescription(files_, "world/models/" + name + ".xml", "Model")).first;
    open_.push_back(name);
    try {
        for (const host::Element& element : description->second.root().children()) add(builder, element);
    } catch (const std::exception& error) {
        // Each model on the way up puts its name in front, so the message reads like a path:
        // "house: roof: " and then what went wrong.
        throw std::runtime_error(name + ": " + error.what());
    }
    open_.pop_back();
}

// All elements can be moved, turned and repeated, be worn, and follow bones.
void Models::add(MeshBuilder& builder, const host::Element& element) {
    // An optional lets this live until the end of the function and not just to the end of the if,
    // so that all copies and children are made while it is there.
    std::optional<MeshBuilder::Following> following;
    if (element.has("bones")) following.emplace(builder, splitNames(element.get<std::string>("bones")));
    // What the builder gets from here on belongs to this element, with all its copies and
    // children. wear() needs this mark after the loop.
    const size_t first = builder.positionCount();
    const auto at = element.get("at", CVector3()), step = element.get("step", CVector3());
    const float turn = element.get("turn", 0.0f), turnStep = element.get("turnstep", 0.0f);
    // With at 1 0 0, step 0 0 2 and turnstep 30, the third copy stands at 1 0 4 and is turned by
    // 60. Each copy's placement lives for one pass only, and elements inside a Part set up their
    // own within it.
    for (uint32_t i = 0; i < element.get("count", 1u); ++i) {
        const auto number = static_cast<float>(i);
        const MeshBuilder::Moved moved(builder, makePlacement(at + step * number, turn + turnStep * number));
        addOnce(builder, element);
    }
    builder.wear(first, element.get("worn", 0.0f));
}

void Models::addOnce(MeshBuilder& builder, const host::Element& element) {
    const std::string name = element.name();
    // A Part can bring a model, children or both. It returns before the test for places below, so
    // an empty one is no error.
    if (name == "Part") {
        if (element.has("model")) addModel(builder, element.get<std::string>("model"));
        for (const host::Element& child : element.children()) add(builder, child);
        return;
    }
    const size_t first = builder.positionCount();
    try {
        // Terrain is not among the kinds because it needs files_ and place_ of this object. An
        // unknown name makes at() throw, and inside the try that error gets the element's text
        // too.
        name == "Terrain" ? addTerrain(builder, element) : kinds.at(name)(builder, element);
        if (!builder.hasPlaces(first)) throw std::runtime_error("it ends where it begins, or lies on one line");
        // Looked up here, inside the try, so that an exception from find() is reported together
        // with the element being built.
        for (const std::string& material : builder.materials()) materials_.find(material);
    } catch (const std::exception& error) {
        // A message that begins with '<' is taken to name its element already and goes on
        // unchanged.
        const std::string what = error.what();
        throw std::runtime_error(what.starts_with('<') ? what : element.text() + ": " + what);
    }
}
