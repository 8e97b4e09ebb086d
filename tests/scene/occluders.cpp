/*
 * Checks occluders: closed meshes that hide what lies behind them as seen from an eye. The tests
 * work out shadow planes and classify small boxes against them, refuse meshes that are not closed,
 * and send single occluders and whole lists through their saved form. Damaged and shortened data
 * belong to the tests: loading must either give an occluder that can be used or throw read_error.
 */
#include "scene/occluders.h"

#include "damage.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "host/reports.h"
#include "norvane/mesh.h"
#include "polygonbox.h"
#include "scene/worldboxes.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

const CBounds3D unit{{}, {1, 1, 1}};
// Five units up, so the unit box spans y from 5 to 6.
const CMatrix raised{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 5, 0}}};

std::string saved(IOccluder& occluder) {
    CMemoryWriteStream stream;
    EXPECT_TRUE(occluder.save(&stream, nullptr));
    return stream.bytes;
}

// The stream and the reader end here, so the constructor has to read everything at once.
std::unique_ptr<COccluderObj> loaded(std::string_view bytes) {
    CMemoryReadStream stream(bytes);
    CChunkReader reader(stream);
    return std::make_unique<COccluderObj>(reader);
}

}  // namespace

TEST(Occluders, ShadeWhatLiesBehindThem) {
    PolygonBox box(unit);
    COccluderData occluder(box, raised);
    const struct {
        CVector3 eye;
        // Faces turned to the eye plus edges on the outline. Two faces have eight edges, but the
        // shared one is inside the outline and drops out of both: 2 + 6. Three faces share three
        // edges: 12 - 6 = 6.
        size_t planes;
        CVector3 hidden, seen;
    } cases[] = {
        {{0.5f, 5.5f, -2}, 1 + 4, {0.5f, 5.5f, 3}, {0.5f, 5.5f, -1}},  // one face, and the edges around it
        {{-2, 5.5f, -2}, 2 + 6, {2, 5.5f, 2}, {2, 5.5f, 0}},
        {{-2, 8, -2}, 3 + 6, {1.5f, 4.5f, 1.5f}, {1.5f, 7, 1.5f}},
        {{0, 5.5f, -2}, 1 + 4, {0.5f, 5.5f, 3}, {-0.5f, 5.5f, 3}},  // in the plane of a face
        {{0.5f, 5.5f, 0.5f}, 0, {}, {}},                            // in the box
    };
    for (const auto& [eye, planeCount, hidden, seen] : cases) {
        std::vector<CPlane3D> planes;
        occluder.appendShadowPlanes(eye, planes);
        EXPECT_EQ(planes.size(), planeCount) << eye.x;
        // From inside the box no face is turned to the eye, so there is no shadow to test against.
        if (planes.empty()) continue;
        EXPECT_EQ(classifyObb({hidden, {0.1f, 0.1f, 0.1f}}, planes), -1) << eye.x;
        EXPECT_EQ(classifyObb({seen, {0.1f, 0.1f, 0.1f}}, planes), 1) << eye.x;
    }
}

TEST(Occluders, AreClosedOrRefused) {
    const auto with = [](auto change) {
        PolygonBox box(unit);
        change(box);
        return box;
    };
    // Each edge must belong to two faces that run along it in opposite directions. A missing face
    // leaves edges alone, a repeated or reversed one runs along them the same way as another.
    // Corner 8 is one past the last vertex, and 65536 is one more than 16 bits can count.
    const std::pair<PolygonBox, const char*> cases[] = {
        {with([](PolygonBox& box) { box.faces.pop_back(); }), "mesh must be closed"},
        {with([](PolygonBox& box) { box.faces.clear(); }), "mesh must be closed"},
        {with([](PolygonBox& box) { box.faces[0][0] = 8; }), "mesh must be closed"},
        {with([](PolygonBox& box) { box.faces[0].resize(2); }), "mesh must be closed"},
        {with([](PolygonBox& box) { box.faces.push_back(box.faces[0]); }), "mesh is not 2-manifold"},
        {with([](PolygonBox& box) { std::ranges::reverse(box.faces[0]); }), "mesh is not 2-manifold"},
        {with([](PolygonBox& box) { box.vertices.resize(65536); }), "too many vertices"},
        {with([](PolygonBox& box) { box.faces.resize(65536); }), "too many faces"},
    };
    for (const auto& [mesh, reason] : cases) {
        struct List final : COccluderList {
        } list;
        host::ErrorSink sink;
        EXPECT_FALSE(list.addOccluder(const_cast<PolygonBox*>(&mesh), {}, &sink));
        EXPECT_EQ(sink.lastText(), reason);
        EXPECT_EQ(list.getOccluderCount(), 0u);
    }

    // Three corners on one line are no fault, if the face has more.
    PolygonBox box(unit);
    box.vertices.push_back({0, 0, 0.5f});
    // The new vertex is put into both faces at that edge, so the halves still pair up. Corners 0,
    // 8 and 4 span no area, so the normal has to come from the others.
    box.faces[0] = {0, 8, 4, 6, 2};
    box.faces[2] = {0, 1, 5, 4, 8};
    COccluderData occluder(box, {});
    std::vector<CPlane3D> planes;
    occluder.appendShadowPlanes({-2, 0.5f, 0.5f}, planes);
    EXPECT_EQ(planes[0], (CPlane3D{{-1, 0, 0}, 0}));
}

TEST(Occluders, ComeBackFromFiles) {
    PolygonBox box(unit);
    COccluderObj occluder(box, raised);
    occluder.setName(std::string(200, 'n').c_str());
    const std::string bytes = saved(occluder);
    // The length comes in groups of seven bits, lowest first: 200 = 72 + 128 gives 0xC8 with the
    // mark that more follows, then 1. The escape ends before the n only because n is no hex digit.
    EXPECT_EQ(bytes.substr(8, 3), "\xc8\x01n");
    const auto copy = loaded(bytes);
    EXPECT_EQ(saved(*copy), bytes);
    CObb3D place;
    copy->getBox(&place);
    // No matrix is given when loading, so the raised place must come from the file.
    EXPECT_EQ(place, (CObb3D{{0.5f, 5.5f, 0.5f}, {0.5f, 0.5f, 0.5f}}));
    const ReleasePtr<IEdgeMesh> edges(copy->createEdgeMesh());
    EXPECT_EQ(edges->getEdgeCount(), 12u);
    EXPECT_EQ(edges->getPointCount(), 8u);

    occluder.setName("wall");
    forEachDamagedCopy(saved(occluder), 3000, [](const std::string& damaged) {
        try {
            const auto survivor = loaded(damaged);
            std::vector<CPlane3D> planes;
            // A copy that loads in spite of the damage must also stand being used, for example
            // with no index out of range.
            survivor->data().appendShadowPlanes({-2, 8, -2}, planes);
        } catch (const read_error&) {
        }
    });
}

TEST(Occluders, FormListsThatLevelsSave) {
    struct List final : COccluderList {
    } list, copy;
    PolygonBox small(unit), large({{}, {9, 9, 9}});
    EXPECT_TRUE(list.addOccluder(&small, {}, nullptr));
    EXPECT_TRUE(list.addOccluder(&large, {}, nullptr));
    list.setName(1, "large");
    // There are only entries 0 and 1, so this name goes nowhere.
    list.setName(2, "none");
    CMemoryWriteStream stream;
    CChunkWriter writer(stream);
    list.write(writer);

    CMemoryReadStream source(stream.bytes), half(std::string_view(stream.bytes).substr(0, 400));
    CChunkReader reader(source), halfReader(half);
    EXPECT_TRUE(copy.addOccluder(&small, {}, nullptr));
    EXPECT_THROW(copy.read(halfReader), read_error);
    // The failed read leaves the list as it was.
    EXPECT_EQ(copy.getOccluderCount(), 1u);
    copy.read(reader);
    copy.removeOccluder(0);
    // Reading replaced the list, so after the first removal only the large one is left, at 0.
    // Entry 1 no longer exists, and removing it does nothing.
    copy.removeOccluder(1);
    std::string name;
    CSafeString safe(name);
    copy.getName(0, &safe);
    EXPECT_EQ(name, "large");
    EXPECT_EQ(copy.getFaceCount(0), 6u);
    EXPECT_EQ(copy.getFaceCount(1), 0u);
}
