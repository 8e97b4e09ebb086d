/*
 * Bakes small scenes of rectangles through the same interfaces that hosts use, and compares
 * texels, vertices, points and grids with light that can be worked out by hand. Bake creates the
 * scene, adds shapes and lights them; two fixtures put it on a device without a sky, for lamps and
 * the sun, or on one that draws, for the sky. Tests add objects and lights first, call
 * calculateGlobalLighting where they want light that is sent on, and then ask for records. Most of
 * them guard edges: closed rooms must stay dark, and shadows must end where they fall.
 */
#include "lighting/lightmapbuilderscene.h"

#include "folders.h"
#include "foundation/random.h"
#include "foundation/streams.h"
#include "host/reports.h"
#include "lighting/atlas.h"
#include "lighting/bakescene.h"
#include "lighting/facelighting.h"
#include "lighting/lightinggrid.h"
#include "lighting/testmesh.h"
#include "testrooms.h"

#include <cstring>

using namespace renderer;

namespace {

constexpr CVector3 up = {0, 1, 0}, down = {0, -1, 0};
// The back has the same quantities as the front, shifted by `sideBits`. In the records, index 0 is
// the front and index 1 the back.
constexpr uint32_t allOfFront = LightQuantities::side,
                   allOfBothSides = allOfFront | allOfFront << LightQuantities::sideBits;

// A device that cannot draw the sky, and starts at once.
constexpr const char* withoutSky = "<renderer><NullDev/><Profile force=\"fx_2_0\"/></renderer>";

// A bake as hosts make it, of rectangles.
struct Bake {
    // A count of 0 threads means all cores, 1 only one.
    explicit Bake(TestRooms& rooms, uint32_t threads = 0)
        : builder(rooms.lighting.createLightmapBuilder()),
          scene(static_cast<CLightmapBuilderScene*>(builder->createScene(1, threads, &errors))) {
        // A scene that could not be made is null, and the reason lies in `errors`.
        if (!scene) throw std::runtime_error(errors.lastText());
    }

    ILightmapObject& add(const CVector3& corner, const CVector3& right, const CVector3& back, float opacity = 1,
                         const ColorRGB& color = {1, 1, 1}) {
        const CVector3 corners[] = {corner, corner + right, corner + right + back, corner + back};
        constexpr uint32_t faces[] = {0, 1, 2, 0, 2, 3};
        // The faces turn the same way: (right) x (right + back) is (right) x (back). So the order
        // of the two edges decides which side is the front.
        const CVector3 normal = normalizeVector3(cross(right, back));
        return *scene->addObject(4, corners, 2, faces, {}, new PlainSampler(opacity, color, normal));
    }
    // Of 10 x 10, around the y axis.
    ILightmapObject& addFloor(float height, float opacity = 1) {
        // (0, 0, 10) x (10, 0, 0) = (0, 100, 0): the front is above.
        return add({-5, height, -5}, {0, 0, 10}, {10, 0, 0}, opacity);
    }
    // A closed one above the origin; all sides face inwards. The one at negative x is red.
    std::vector<ILightmapObject*> addRoom(float width = 4, float height = 4) {
        constexpr ColorRGB white = {0.8f, 0.8f, 0.8f}, red = {0.8f, 0, 0};
        const float side = width / 2;
        const CVector3 x = {width, 0, 0}, y = {0, height, 0}, z = {0, 0, width};
        // In this order: floor, ceiling, the red wall at negative x, the one opposite, and the
        // walls at negative and positive z.
        return {&add({-side, 0, -side}, z, x, 1, white), &add({-side, height, -side}, x, z, 1, white),
                &add({-side, 0, -side}, y, z, 1, red),   &add({side, 0, -side}, z, y, 1, white),
                &add({-side, 0, -side}, x, y, 1, white), &add({-side, 0, side}, y, x, 1, white)};
    }

    // A closed one in one piece, 4 wide and 40 long, so that faces have sharp corners at the eaves. All its normals are
    // those of the floor, its first two faces.
    ILightmapObject& addAttic(float slope) {
        // The roof rises over half the width, 2, so a slope of 0.5 puts the ridge at 1.
        const float ridge = 2 * slope;
        const CVector3 corners[] = {{-2, 0, -20}, {-2, 0, 20},     {2, 0, 20},
                                    {2, 0, -20},  {0, ridge, -20}, {0, ridge, 20}};
        // Two faces each for the floor and both halves of the roof, then one for each gable.
        // Neighbours share vertices, so the eaves are real edges of the mesh.
        constexpr uint32_t faces[] = {0, 1, 2, 0, 2, 3, 0, 4, 5, 0, 5, 1, 3, 5, 4, 3, 2, 5, 0, 3, 4, 1, 5, 2};
        return *scene->addObject(6, corners, 8, faces, {}, new PlainSampler(1, {1, 1, 1}, up));
    }

    // All texels of the object's faces, `edge` of them along each side.
    std::vector<TexelLighting> light(ILightmapObject& object, float edge, uint32_t quantities = allOfFront,
                                     uint32_t channel = 0, IProgressCallback* progress = nullptr) {
        // The halves follow the faces 0, 1, 2 and 0, 2, 3 of a rectangle, with its first edge
        // along y. Of larger objects, such as the attic, only the first two faces are lit, which
        // are its floor.
        const std::array<CVector2, 3> halves[] = {{{{0, 0}, {0, edge}, {edge, edge}}},
                                                  {{{0, 0}, {edge, edge}, {edge, 0}}}};
        CFaceLighting first(halves[0], 1), second(halves[1], 1);
        const CLightmapBuilderScene::TexelFace faces[] = {{0, &first}, {1, &second}};
        scene->lightTexels(quantities, channel, object, faces, progress);
        std::vector<TexelLighting> texels;
        for (CFaceLighting* const face : {&first, &second}) {
            for (uint32_t i = 0; i < face->coverage().size(); ++i)
                if (face->coverage()[i]) texels.push_back(face->getTexel(i / face->width(), i % face->width()));
        }
        return texels;
    }

    // The vertices of the object, for each face anew.
    std::vector<TexelLighting> lightCorners(ILightmapObject& object) {
        IBaseMesh& mesh = *queryInterface<IBaseMesh>(&object);
        std::vector<TexelLighting> vertices(size_t{3} * mesh.getFaceCount());
        for (size_t first = 0; first < vertices.size(); first += 3) {
            std::array<CVector3, 3> corners;
            for (size_t i = 0; i < 3; ++i) corners[i] = mesh.getVertices()[mesh.getFaces()[first + i]];
            const auto& [a, b, c] = corners;
            // The normal comes from the face itself, not from the sampler. Vertices that faces
            // share are therefore lit once for each, and sharp corners are seen from both of their
            // sides.
            const std::vector<CVector3> normals(3, normalizeVector3(cross(b - a, c - a)));
            scene->lightVertexRecords(allOfFront, 0, object, std::span(vertices).subspan(first, 3), corners.data(),
                                      normals.data());
        }
        return vertices;
    }

    // Members are made in this order: the scene needs the builder, and writes its errors into the
    // sink.
    host::ErrorSink errors;
    ReleasePtr<ILightmapBuilder> builder;
    ReleasePtr<CLightmapBuilderScene> scene;
};

struct BakeWithoutSky : testing::Test {
    // Must stand before the bake, which takes its builder from here and has to go first.
    TestRooms rooms{{.configuration = withoutSky}};
    Bake bake{rooms};
};

}  // namespace

TEST_F(BakeWithoutSky, LightsTexelsVerticesAndPointsAlike) {
    ILightmapObject& floor = bake.addFloor(0);
    // The opacities of panes add up: 1 - 0.3 - 0.3 leaves 0.4, not 0.7 * 0.7 = 0.49. Green is half
    // of that, 0.2, as the sun has half as much of it.
    bake.addFloor(3, 0.3f);
    bake.addFloor(3.5f, 0.3f);
    bake.scene->addDirectionalLight("sun", down, {1, 0.5f, 0}, 1, 0, 4);
    // It hangs close above the floor and is strong, so any mixing of channels would show at once.
    bake.scene->addPointLight("other channel", {0, 1, 0}, {9, 9, 9}, 9, 1, 0, 5);
    // The rays of some texels meet the panes between two of their faces.
    const std::vector<TexelLighting> texels = bake.light(floor, 20, allOfBothSides, 4);
    ASSERT_GT(texels.size(), 400u);
    for (const TexelLighting& texel : texels) {
        EXPECT_NEAR(texel.basisColors[0][2].r, 0.4f, 1e-5f);
        EXPECT_NEAR(texel.allColor[0].g, 0.2f, 1e-5f);
        EXPECT_NEAR(texel.direction[0].y, 1, 1e-5f);
        // The sun shines on the front only, so all of the back stays at zero.
        EXPECT_EQ(texel.allColor[1], ColorRGB());
        EXPECT_EQ(texel.direction[1], CVector3());
    }

    const CVector3 place = {1, 0, 2};
    // The same sun through the other two ways to ask; both must agree with the texels.
    TexelLighting vertex;
    ColorRGB point;
    bake.scene->lightVertexRecords(allOfFront, 4, floor, {&vertex, 1}, &place, &up);
    bake.scene->lightVertexColors(4, {&point, 1}, &place, &up, 0);
    EXPECT_NEAR(vertex.basisColors[0][2].r, 0.4f, 1e-5f);
    EXPECT_NEAR(point.r, 0.4f, 1e-5f);
}

namespace {

// As a texture is read between its texels.
ColorRGB readBetween(const ColorGrid& page, const CVector2& place) {
    // Texels lie at whole coordinates: at x = 2.25, texel 2 counts for 0.75 and texel 3 for 0.25.
    // Behind the last row or column the last one is taken again.
    const auto x = static_cast<uint32_t>(place.x), y = static_cast<uint32_t>(place.y);
    const float right = place.x - static_cast<float>(x), down = place.y - static_cast<float>(y);
    const auto row = [&](uint32_t at) {
        const ColorRGB* const texels = &page.texels[size_t{std::min(at, page.height - 1)} * page.width];
        return texels[x] * (1 - right) + texels[std::min(x + 1, page.width - 1)] * right;
    };
    return row(y) * (1 - down) + row(y + 1) * down;
}

}  // namespace

// Their ends pass between the texels: of what is lit, of what a page keeps free, and of what is drawn there.
TEST_F(BakeWithoutSky, LightsNeedlesEvenlyToTheirEnds) {
    constexpr uint32_t count = 12;
    TestMesh needles;  // of 160 texels and 4 at most; every other one has no light
    std::vector<CFaceLighting> faces;
    std::vector<CLightmapBuilderScene::TexelFace> texels;
    Charts charts;
    charts.count = count;
    for (uint32_t i = 0; i < count; ++i) {
        // From 4 down to 0.7 texels, so the thinnest are narrower than the grid they are lit in.
        const float width = 4 - static_cast<float>(i) * 0.3f;
        std::array<CVector2, 3> corners = {{{0, 0}, {0, 160}, {width, 50}}};
        // Two needles in a row begin with the same corner, the next two with another one, so that
        // each edge gets its turn as the first.
        std::ranges::rotate(corners, corners.begin() + i / 2 % 3);
        for (const CVector2& corner : corners) {
            // The index of the vertex that the next line adds, so it has to be taken before. No
            // two needles share a vertex.
            needles.faces.push_back(needles.getVertexCount());
            needles.vertices.push_back({corner.x + 10 * static_cast<float>(i), 0, corner.y});
        }
        charts.coords.insert(charts.coords.end(), corners.begin(), corners.end());
        charts.chartOf.push_back(i);
        faces.emplace_back(corners, 2.0f);
    }
    // The pointers are taken only now, since `faces` may move its elements while it grows.
    for (uint32_t i = 0; i < count; i += 2) texels.push_back({i, &faces[i]});
    ILightmapObject& object = *bake.scene->addObject(needles.getVertexCount(), needles.getVertices(), count,
                                                     needles.getFaces(), {}, new PlainSampler(1, {1, 1, 1}, up));
    bake.scene->addDirectionalLight("sun", down, {1, 1, 1}, 1, 0, 0);
    bake.scene->lightTexels(allOfFront, 0, object, texels, nullptr);

    // Full size from the start: the signals point into the pictures, which must not move. Dark
    // needles keep an empty signal.
    std::vector<ColorGrid> pictures(count);
    std::vector<FaceSignal> signals(count);
    for (uint32_t i = 0; i < count; i += 2) {
        pictures[i] = convertTexels({LightmapType::allColor}, faces[i], CLightmapBuilderScene::surfaceOf(object), i);
        const auto& [a, b, c] = faces[i].corners();
        signals[i] = {pictures[i].width, pictures[i].height, &pictures[i].texels[0].r, {a, b, c}};
    }
    const AtlasPage page = packCharts(needles, charts, {.minChartSize = 0});
    const LightmapLevels levels =
        rasterizeLightmapPage({LightmapType::allColor}, page.width, page.height, signals, page.coords, 1);
    for (uint32_t i = 0; i < count; ++i) {
        const CVector2* const corners = &page.coords[3 * i];
        // 300 steps for each edge; step 900 is the first corner once more.
        for (int step = 0; step <= 900; ++step) {
            const CVector2 &from = corners[step / 300 % 3], &to = corners[(step / 300 + 1) % 3];
            const CVector2 place = from + (to - from) * (static_cast<float>(step % 300) / 300);
            // A dark neighbour on the page would pull a lit needle below 1, and a lit one would
            // raise a dark needle above 0.
            ASSERT_NEAR(readBetween(levels[0], place).g, i % 2 ? 0 : 1, 0.01f) << "needle " << i << ", step " << step;
        }
    }
}

TEST_F(BakeWithoutSky, EndsAShadowOnANarrowBoardWhereItFalls) {
    ILightmapObject& board = bake.add({0, 0, 0}, {0, 0, 2}, {0.02f, 0, 0});
    bake.add({-1, 1, -1}, {0, 0, 1.5f}, {2, 0, 0});  // hides it up to 0.5
    bake.scene->addDirectionalLight("sun", down, {1, 1, 1}, 1, 0, 0);
    // 200 texels for a length of 2, so row 50 lies at z = 0.5, where the shadow ends. The board is
    // 0.02 wide, but 10 texels across.
    const std::array<CVector2, 3> halves[] = {{{{0, 0}, {0, 200}, {10, 200}}}, {{{0, 0}, {10, 200}, {10, 0}}}};
    for (uint32_t half = 0; half < 2; ++half) {
        CFaceLighting face(halves[half], 1);
        const CLightmapBuilderScene::TexelFace texels[] = {{half, &face}};
        bake.scene->lightTexels(allOfFront, 0, board, texels, nullptr);
        for (uint32_t i = 0; i < face.coverage().size(); ++i) {
            const uint32_t column = i % face.width(), row = i / face.width();
            // The rows next to the end of the shadow may go either way.
            if (!face.coverage()[i] || (row >= 49 && row <= 51)) continue;
            EXPECT_EQ(face.getTexel(row, column).allColor[0].g, row < 50 ? 0 : 1)
                << half << ", " << column << ", " << row;
        }
    }
}

TEST_F(BakeWithoutSky, KeepsTheSunOutOfAClosedRoom) {
    // The sides show their backs to the sun, so these must hold it off as well as fronts do.
    const std::vector<ILightmapObject*> sides = bake.addRoom();
    bake.scene->addDirectionalLight("sun", normalizeVector3({1, -2, 0.5f}), {1, 1, 1}, 1, 0, 0);
    // Photons of the sun must not get in either; the light below holds both kinds.
    bake.scene->calculateGlobalLighting(0, {.photonsPerPower = 100000}, false, nullptr);
    for (ILightmapObject* const side : sides) {
        for (const TexelLighting& texel : bake.light(*side, 16)) {
            EXPECT_EQ(texel.allColor[0], ColorRGB());
            EXPECT_EQ(texel.basisColors[0][2], ColorRGB());
        }
    }
}

// Also where its walls are long and low.
TEST_F(BakeWithoutSky, KeepsTheSunFromTheCornersOfAClosedRoom) {
    bake.scene->addDirectionalLight("sun", normalizeVector3({1, -0.5f, 0.25f}), {1, 1, 1}, 1, 0, 0);
    // The room of one width is taken away before the next one is added, so it cannot shade the
    // other.
    for (const float width : {4.0f, 150.0f}) {
        for (ILightmapObject* const side : bake.addRoom(width, 3)) {
            const CVector3* const corners = queryInterface<IBaseMesh>(side)->getVertices();
            // lightVertexRecords wants a normal for each vertex; on a flat side all four are the
            // same.
            const std::vector<CVector3> normals(4, CLightmapBuilderScene::surfaceOf(*side).getNormal(0, 0, 0));
            std::array<TexelLighting, 4> vertices;
            bake.scene->lightVertexRecords(allOfFront, 0, *side, vertices, corners, normals.data());
            for (const TexelLighting& vertex : vertices) EXPECT_EQ(vertex.allColor[0], ColorRGB()) << width;
        }
        while (bake.scene->getObjectCount() > 0) bake.scene->removeObject(bake.scene->getObject(0));
    }
}

// What is in front of the floor is beyond the roof, where these meet.
TEST_F(BakeWithoutSky, KeepsTheSunOutOfAnAttic) {
    bake.scene->addDirectionalLight("noon", normalizeVector3({0.2f, -1, 0.1f}), {1, 1, 1}, 1, 0, 0);
    bake.scene->addDirectionalLight("evening", normalizeVector3({1, -0.5f, 0.25f}), {1, 1, 1}, 1, 0, 0);
    // With 0.5 the evening sun, which falls 0.5 for each unit in x, runs along the far half of the
    // roof exactly. The others are flatter or steeper than that.
    for (const float slope : {0.4f, 0.5f, 1.0f, 1.7f, 4.0f}) {
        ILightmapObject& attic = bake.addAttic(slope);
        for (const TexelLighting& vertex : bake.lightCorners(attic)) EXPECT_EQ(vertex.allColor[0], ColorRGB()) << slope;
        for (const TexelLighting& texel : bake.light(attic, 16)) EXPECT_EQ(texel.allColor[0], ColorRGB()) << slope;
        bake.scene->removeObject(&attic);
    }
}

TEST_F(BakeWithoutSky, LightsBothSidesOfACloth) {
    constexpr ColorRGB above = {1, 1, 1}, below = {0, 0.5f, 0};
    constexpr CVector3 corners[] = {{-1, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {1, 0, -1}}, normals[] = {up, up, up, up};
    // The second order turns the faces upside down while the sampler's normal still points up: the
    // sides must follow the normal, not the order of the corners.
    constexpr uint32_t faces[] = {0, 1, 2, 0, 2, 3}, mirrored[] = {0, 2, 1, 0, 3, 2};
    bake.scene->addDirectionalLight("above", down, above, 1, 0, 0);
    bake.scene->addDirectionalLight("below", up, below, 1, 0, 0);
    for (const uint32_t* const order : {faces, mirrored}) {
        ILightmapObject& cloth = *bake.scene->addObject(4, corners, 2, order, {}, new PlainSampler(1, {1, 1, 1}, up));
        std::array<TexelLighting, 4> vertices;
        bake.scene->lightVertexRecords(allOfBothSides, 0, cloth, vertices, corners, normals);
        // Each side has the light of one sun only: white on the front, from above, and green on
        // the back.
        for (const TexelLighting& vertex : vertices) EXPECT_EQ(vertex.allColor, (std::array{above, below}));
        for (const TexelLighting& texel : bake.light(cloth, 4, allOfBothSides))
            EXPECT_EQ(texel.allColor, (std::array{above, below}));
        bake.scene->removeObject(&cloth);
    }
}

// The sun stands below the floor, but not behind the normal that makes it look round.
TEST_F(BakeWithoutSky, KeepsTheSunBehindFacesThatLookRound) {
    constexpr CVector3 corners[] = {{-1, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {1, 0, -1}};
    constexpr uint32_t faces[] = {0, 1, 2, 0, 2, 3};
    const CVector3 leaning = normalizeVector3({1, 1, 0});
    ILightmapObject& floor = *bake.scene->addObject(4, corners, 2, faces, {}, new PlainSampler(1, {1, 1, 1}, leaning));
    // The light comes from (1, -0.5, 0). Against the leaning normal this gives a cosine of 0.32,
    // so the normal alone would let it in; the face itself has to hide it.
    bake.scene->addDirectionalLight("sun", normalizeVector3({-1, 0.5f, 0}), {1, 1, 1}, 1, 0, 0);
    for (const TexelLighting& texel : bake.light(floor, 4)) EXPECT_EQ(texel.allColor[0], ColorRGB());
}

TEST_F(BakeWithoutSky, LosesNoPhotonOfAClosedRoom) {
    bake.addRoom();
    bake.scene->addPointLight("lamp", {0, 2, 0}, {1, 1, 1}, 3, 1, 0, 0);
    host::Progress progress;
    constexpr uint32_t count = 200000;
    bake.scene->calculateGlobalLighting(0, {.photonsPerPower = count}, true, &progress);
    // In a closed room each photon must end on some surface. One that slips out between two walls
    // would be missing from the sum.
    EXPECT_EQ(bake.scene->getPhotonCount(0) + bake.scene->getPhotonCount(1), count);
    EXPECT_EQ(progress.stages, (std::vector<WText>{u"Shooting photons", u"Sorting photons"}));
}

// Each bake starts from the same seed; the second one works on all cores.
TEST_F(BakeWithoutSky, IsTheSameOnOneCoreAndOnAll) {
    const auto lightRoom = [&](uint32_t threads) {
        // Set again for each bake, as the first one uses up random numbers.
        seedAllGenerators(7);
        Bake room(rooms, threads);
        const std::vector<ILightmapObject*> sides = room.addRoom();
        // Lets half of the light through, so paths of photons and shadows depend on more than
        // opaque walls.
        room.add({-1, 1, -1}, {0, 0, 2}, {2, 0, 0}, 0.5f);
        room.scene->addPointLight("lamp", {0.5f, 3, 0}, {1, 1, 1}, 4, 1, 0, 0);
        room.scene->calculateGlobalLighting(0, {.photonsPerPower = 300000}, false, nullptr);
        std::vector<TexelLighting> texels;
        for (ILightmapObject* const side : sides)
            for (const TexelLighting& texel : room.light(*side, 8, allOfBothSides)) texels.push_back(texel);
        return texels;
    };
    const std::vector<TexelLighting> alone = lightRoom(1), together = lightRoom(0);
    ASSERT_EQ(alone.size(), together.size());
    // Bit by bit: even light that is added up in a different order would show, since sums of
    // floats depend on it.
    EXPECT_EQ(std::memcmp(alone.data(), together.data(), alone.size() * sizeof(TexelLighting)), 0);
}

TEST_F(BakeWithoutSky, TakesOnTheColourOfTheWallBeside) {
    const std::vector<ILightmapObject*> sides = bake.addRoom();
    bake.scene->addPointLight("lamp", {0, 2, 0}, {1, 1, 1}, 4, 1, 0, 0);
    const auto lightFloor = [&](float x) {
        // At -1.5 the red wall is 0.5 away, at 1.5 a white one.
        const CVector3 place = {x, 0, 0};
        ColorRGB color;
        bake.scene->lightVertexColors(0, {&color, 1}, &place, &up, 1);
        return color;
    };
    const ColorRGB direct = lightFloor(-1.5f);
    // Straight from a white lamp there is no trace of the wall yet.
    EXPECT_FLOAT_EQ(direct.r, direct.g);
    bake.scene->calculateGlobalLighting(0, {.photonsPerPower = 300000}, false, nullptr);
    const ColorRGB besideRed = lightFloor(-1.5f), besideWhite = lightFloor(1.5f);
    EXPECT_GT(besideRed.g, direct.g * 1.1f);
    // The red wall sends back no green, so beside it red gains more; the green that is gained
    // comes from the other sides.
    EXPECT_GT(besideRed.r, besideRed.g * 1.05f);
    EXPECT_LT(besideWhite.r / besideWhite.g, besideRed.r / besideRed.g);
    bake.scene->releaseGlobalIllumination();
    // Releasing the photons must bring back exactly what was there before them.
    EXPECT_EQ(lightFloor(-1.5f), direct);
}

TEST_F(BakeWithoutSky, LightsWhomMasksAndSwitchesName) {
    ILightmapObject& floor = bake.addFloor(0);
    ILightmapLight& sun = *bake.scene->addDirectionalLight("sun", down, {1, 1, 1}, 1, 0, 0);
    const auto lightVertex = [&](LightUses uses) {
        const CVector3 place = {1, 0, 2};
        TexelLighting vertex;
        bake.scene->lightVertexRecords(allOfFront, 0, floor, {&vertex, 1}, &place, &up, uses);
        return vertex.allColor[0].r;
    };
    EXPECT_EQ(lightVertex({}), 1);
    sun.setMasks({2, 0});
    // A light reaches an object when their masks have a bit in common: 5 & 2 is 0, while 6 & 2 is
    // 2.
    floor.setMasks({5, 0});
    EXPECT_EQ(lightVertex({}), 0);
    floor.setMasks({6, 0});
    EXPECT_EQ(lightVertex({}), 1);
    // Lightmaps and the grid have switches of their own, so the same light still counts when the
    // grid asks.
    sun.setAffectsLightmaps(false);
    EXPECT_EQ(lightVertex({}), 0);
    EXPECT_EQ(lightVertex({.grid = true}), 1);
}

TEST_F(BakeWithoutSky, CanBeEndedByItsHost) {
    struct Impatient final : IProgressCallback {
        void* query(uint32_t) override { return nullptr; }
        // An exception of the host has to come out of lightTexels, also when several threads are
        // at work.
        void report(float) override { throw std::runtime_error("enough"); }
        uint32_t notify(uint32_t) override { return 0; }
    } impatient;
    ILightmapObject& floor = bake.addFloor(0);
    bake.scene->addDirectionalLight("sun", down, {1, 1, 1}, 1, 0, 0);
    EXPECT_THROW(bake.light(floor, 200, allOfFront, 0, &impatient), std::runtime_error);
    // The scene stays usable, and the next light is neither too much nor too little.
    EXPECT_EQ(bake.light(floor, 4).front().allColor[0], (ColorRGB{1, 1, 1})) << "no ray of the first pass is left";
}

// What hosts add may be wrong: it gets no light, and does no harm.
TEST_F(BakeWithoutSky, LeavesMeshesAloneThatItCannotUse) {
    const CVector3 corners[] = {{0, 0, 0}, {1, 0, 0}, {NAN, 0, 0}};
    // The first face has a corner that is not a number; the second also names vertex 7, of three.
    const uint32_t faces[] = {0, 1, 2, 2, 1, 7};
    ILightmapObject& broken = *bake.scene->addObject(3, corners, 2, faces, {}, nullptr);
    ILightmapObject& floor = bake.addFloor(0);
    bake.scene->addDirectionalLight("sun", down, {1, 1, 1}, 1, 0, 0);
    // Hosts may switch objects on again, which must not bring an unusable mesh back.
    broken.setValid(true);
    // No texel is marked as covered, as none was lit.
    EXPECT_TRUE(bake.light(broken, 4).empty());
    const std::vector<CVector3> normals(3, up);
    std::array<TexelLighting, 3> vertices;
    bake.scene->lightVertexRecords(allOfFront, 0, broken, vertices, corners, normals.data());
    EXPECT_EQ(vertices[0].allColor[0], ColorRGB());
    EXPECT_EQ(bake.light(floor, 4).front().allColor[0], (ColorRGB{1, 1, 1}));
    // The floor takes index 0 now, so whatever refers to objects by their index has to follow.
    bake.scene->removeObject(&broken);
    EXPECT_EQ(bake.scene->getObject(0), &floor);
    EXPECT_EQ(bake.light(floor, 4).front().allColor[0], (ColorRGB{1, 1, 1})) << "it has moved up";
}

TEST_F(BakeWithoutSky, LogsThatTheWallsOfOpenSpaceFaceInwards) {
    OpenRoom room;
    // The right way comes first, because turning the faces changes `room` for good.
    for (const bool inwards : {false, true}) {
        if (inwards)
            for (auto& face : room.faces) std::ranges::reverse(face);
        // Both are accepted; faces that look inwards only leave a message in the log.
        EXPECT_TRUE(bake.scene->createGridData(&room, {}, &bake.errors));
        EXPECT_EQ(rooms.logger.contains("face inwards"), inwards);
    }
}

TEST_F(BakeWithoutSky, NamesTheChannelsOfItsLights) {
    for (const uint32_t channel : {3, 1, 3}) bake.scene->addPointLight("lamp", {}, {1, 1, 1}, 1, 1, 0, channel);
    // Channel 3 is named once though two lights use it, and the channels are sorted.
    ASSERT_EQ(bake.scene->getLightGroupCount(), 2u);
    EXPECT_EQ(bake.scene->getLightGroup(0), 1u);
    EXPECT_EQ(bake.scene->getLightGroup(1), 3u);
    // The light at index 1 was the only one of channel 1, so its channel goes with it.
    bake.scene->removeLight(bake.scene->getLight(1));
    EXPECT_EQ(bake.scene->getLightGroupCount(), 1u);
}

namespace {

struct BakeUnderSky : testing::Test {
    // The caches have to be open before the bake is made, which is why it is created here and not
    // with the members.
    BakeUnderSky() {
        rooms.openCaches();
        bake.emplace(rooms);
        // With this scale a white sky lights open ground with about 1.
        bake->scene->setSkyScale(1.0f / 256);
    }

    void paintSky(uint32_t color) {
        // One image of a single color serves all six faces, so the result does not depend on how
        // the sky is turned.
        const std::vector<uint32_t> pixels(16, color);
        const ReleasePtr<ITBImage> image(rooms.textures.builder().createImageFromPixels(pixels.data(), 4, 4, false));
        constexpr auto format = static_cast<uint32_t>(TextureFormat::argb);
        const uint64_t texture = rooms.textures.library().addColor(format, image.get(), u"painted");
        for (uint32_t face = 0; face < 6; ++face) bake->scene->setSkyTexture(face, texture);
    }
    ColorRGB lightPoint(const CVector3& place, const CVector3& normal = up) {
        ColorRGB color;
        bake->scene->lightVertexColors(0, {&color, 1}, &place, &normal, 0);
        return color;
    }

    TestRooms rooms{{.configuration = TestRooms::drawing, .content = sampleDataFolder}};
    std::optional<Bake> bake;
};

}  // namespace

TEST_F(BakeUnderSky, LightsOpenGroundInFullAndHalfOfItBesideAWall) {
    paintSky(0xFFFFFFFF);
    // There is no lamp yet, but the sky has a channel as well, here 0.
    EXPECT_EQ(bake->scene->getLightGroupCount(), 1u) << "that of the sky";
    ILightmapObject& ground = bake->add({-5, 0, -5}, {0, 0, 10}, {10, 0, 0});
    for (const TexelLighting& texel : bake->light(ground, 2)) EXPECT_NEAR(texel.basisColors[0][2].r, 1, 0.01f);
    EXPECT_EQ(bake->light(ground, 2, allOfFront, 1).front().basisColors[0][2], ColorRGB()) << "in another channel";

    // Seen from a point 0.009 in front of it, a wall 500 high and 1000 long hides nearly half of
    // the sky.
    ILightmapObject& wall = bake->add({0.001f, 0, -500}, {0, 500, 0}, {0, 0, 1000});
    EXPECT_NEAR(lightPoint({0.01f, 0, 0}).r, 0.5f, 0.01f);
    wall.setValid(false);
    EXPECT_NEAR(lightPoint({0.01f, 0, 0}).r, 1, 0.01f);
    wall.setValid(true);
    // The wall is valid again, but without shadows it hides nothing.
    bake->scene->setShadowsEnabled(false);
    EXPECT_NEAR(lightPoint({0.01f, 0, 0}).r, 1, 0.01f);
}

// Of the half sphere around the normal that makes it look round, a part lies below the floor.
TEST_F(BakeUnderSky, KeepsTheSkyBehindFacesThatLookRound) {
    paintSky(0xFFFFFFFF);
    constexpr CVector3 corners[] = {{-50, 0, -50}, {-50, 0, 50}, {50, 0, 50}, {50, 0, -50}};
    constexpr uint32_t faces[] = {0, 1, 2, 0, 2, 3};
    const CVector3 leaning = normalizeVector3({1, 1, 0});
    ILightmapObject& floor = *bake->scene->addObject(4, corners, 2, faces, {}, new PlainSampler(1, {1, 1, 1}, leaning));
    // A half sphere that leans by an angle sees the share (1 + cos) / 2 of the sky above the
    // floor. Here the cosine is 0.707, so 0.854 is left.
    const float open = (1 + leaning.y) / 2;
    float darkest = 1;  // that in the middle: at the edges one looks below the floor
    for (const TexelLighting& texel : bake->light(floor, 4)) darkest = std::min(darkest, texel.basisColors[0][2].r);
    EXPECT_NEAR(darkest, open, 0.02f);
}

// Also where the floor ends below its roof.
TEST_F(BakeUnderSky, KeepsTheSkyOutOfAnAttic) {
    paintSky(0xFFFFFFFF);
    constexpr CVector3 along = {0, 0, 8}, across = {4, 0, 0};
    for (const float slope : {0.5f, 1.0f, 1.7f}) {
        ILightmapObject& floor = bake->add({-2, 0, -4}, along, across);
        // Each half of the roof goes 1 past the ridge, so the two cross there and leave no gap.
        // The gables are 9 high, more than the 5.1 of the steepest roof.
        bake->add({-2, 0, -4}, {3, 3 * slope, 0}, along);
        bake->add({2, 0, -4}, along, {-3, 3 * slope, 0});
        for (const float gable : {-4.0f, 4.0f}) bake->add({-2, 0, gable}, across, {0, 9, 0});
        for (const TexelLighting& texel : bake->light(floor, 4))
            EXPECT_EQ(texel.basisColors[0][2], ColorRGB()) << slope;
        while (bake->scene->getObjectCount() > 0) bake->scene->removeObject(bake->scene->getObject(0));

        // Then the same as one closed mesh, where roof and floor share their vertices.
        ILightmapObject& attic = bake->addAttic(slope);
        for (const TexelLighting& vertex : bake->lightCorners(attic))
            EXPECT_EQ(vertex.basisColors[0][2], ColorRGB()) << slope;
        bake->scene->removeObject(&attic);
    }
}

// Light is looked for farther from the edges than its texels lie.
TEST_F(BakeUnderSky, EndsTheShadeOnANarrowBoardWhereItFalls) {
    paintSky(0xFFFFFFFF);
    ILightmapObject& board = bake->add({0, 0, 0}, {0, 0, 4}, {0.02f, 0, 0});
    bake->add({-2, 0.1f, -2}, {0, 0, 4}, {4, 0, 0});  // hides it up to the middle
    // 16 texels for a length of 4, so row 8 lies at z = 2, below the end of the cover. The row
    // there sees half the sky and is left out.
    const std::array<CVector2, 3> halves[] = {{{{0, 0}, {0, 16}, {1, 16}}}, {{{0, 0}, {1, 16}, {1, 0}}}};
    for (uint32_t half = 0; half < 2; ++half) {
        CFaceLighting face(halves[half], 1);
        const CLightmapBuilderScene::TexelFace texels[] = {{half, &face}};
        bake->scene->lightTexels(allOfFront, 0, board, texels, nullptr);
        for (uint32_t i = 0; i < face.coverage().size(); ++i) {
            const uint32_t column = i % face.width(), row = i / face.width();
            if (!face.coverage()[i] || row == 8) continue;
            // The tolerance is wide, since the cover hangs 0.1 above the board and some light gets
            // in below its edge.
            EXPECT_NEAR(face.getTexel(row, column).basisColors[0][2].g, row < 8 ? 0 : 1, 0.1f) << half << ", " << row;
        }
    }
}

TEST_F(BakeUnderSky, LeavesTheFrameOfItsHostOpen) {
    paintSky(0xFFFFFFFF);
    for (const bool inFrame : {false, true}) {
        // The sky is drawn on the host's device. A frame that the host has begun must still be
        // open afterwards, and one that the bake begins must be closed.
        if (inFrame) rooms.core.beginScene();
        EXPECT_NEAR(lightPoint({}).r, 1, 0.01f);
        EXPECT_EQ(rooms.core.isInScene(), inFrame);
    }
    // Closes the frame of the second pass.
    rooms.core.endScene();
}

TEST_F(BakeUnderSky, SeesTheLightsThatAreDisplayed) {
    ILightmapObject& shape = bake->add({-500, 1, -500}, {1000, 0, 0}, {0, 0, 1000});  // it faces down
    // The mesh only gives the light its shape. As an object of its own it would stand in the way.
    shape.setValid(false);
    ILightmapLight& window =
        *bake->scene->addVolumeLight("window", queryInterface<IBaseMesh>(&shape), {}, {2, 0, 0}, 1, 0, true, 0, 0);
    // No sky is painted here, so all light comes from the window, which fills the view upwards.
    EXPECT_NEAR(lightPoint({}).r, 2, 0.02f);
    EXPECT_EQ(lightPoint({0, 2, 0}, down), ColorRGB()) << "behind it";
    // Switched off for the whole scene first, then for this light alone; either is enough to make
    // it dark.
    bake->scene->setDisplayLightsEnabled(false);
    EXPECT_EQ(lightPoint({}), ColorRGB());
    bake->scene->setDisplayLightsEnabled(true);
    window.setAffectsLightmaps(false);
    EXPECT_EQ(lightPoint({}), ColorRGB());
}

TEST_F(BakeUnderSky, MakesAGridForWhatMoves) {
    CLightmapBuilderScene& scene = *bake->scene;
    paintSky(0xFF0000FF);
    bake->addFloor(0);
    bake->addFloor(2.5f);  // hides the sky and the sun from what lies below
    // It hangs between the two floors, so the upper one must keep it from the space above, just as
    // it keeps the sky and the sun from the space below.
    ILightmapLight* const lamp = scene.addPointLight("lamp", {-2, 1.5f, 0}, {4, 0, 0}, 4, 1, 70, 0);
    scene.addDirectionalLight("sun", down, {1, 1, 1}, 0, 80, 0);
    // Without data there is no grid: createGridData has to come first, then light can be added to
    // it.
    EXPECT_EQ(scene.createLightingGrid(), nullptr);
    OpenRoom room;
    ASSERT_TRUE(scene.createGridData(&room, {}, &bake->errors));
    scene.computeGridSky(nullptr);
    scene.calculateGlobalLighting(0, {.photonsPerPower = 50000}, true, nullptr);
    scene.computeGridGlobalIllumination(3, 20, nullptr);
    host::Progress progress;
    scene.addGridLights(nullptr);
    // Only the last call may count; lights that were added twice must not stand in the lists
    // twice.
    scene.addGridLights(&progress);  // in place of the first ones
    EXPECT_EQ(progress.fractions.back(), 1);

    const ReleasePtr<ILightingGrid> grid(scene.createLightingGrid());
    EXPECT_EQ(grid->getGroupId(0), 3u);
    for (const bool above : {false, true}) {
        LightingGridQuery found;
        // One box at a height of 1, below the upper floor, and one at 3.5 above it.
        queryLightingGridObb(static_cast<CLightingGrid&>(*grid), {{0, above ? 3.5f : 1, 0}, {1, 0.25f, 1}}, found);
        // The sky is pure blue and no other light here is, apart from the white sun, which also
        // stays above.
        EXPECT_EQ(found.color.b > 0.2f * found.volume, above);
        EXPECT_EQ(found.lights[0].lit > 0, !above) << "the lamp";
        EXPECT_EQ(found.lights[1].lit > 0, above) << "the sun";
    }

    CMemoryWriteStream first, second;
    grid->write(&first);
    CMemoryReadStream stored(first.bytes);
    // What was read must be written again byte by byte.
    ReleasePtr<ILightingGrid>(rooms.lighting.loadLightingGrid(stored))->write(&second);
    EXPECT_EQ(first.bytes, second.bytes);

    // The data names its lights, so removing one makes the data useless until it is built again.
    scene.removeLight(lamp);
    EXPECT_EQ(scene.createLightingGrid(), nullptr) << "it knows a light that is gone";
    OpenRoom flat;
    // A room without height has no open space, which must be reported and not end in a grid
    // without cells.
    for (CVector3& vertex : flat.vertices) vertex.y = 0;
    EXPECT_FALSE(scene.createGridData(&flat, {}, &bake->errors));
    EXPECT_FALSE(bake->errors.texts.empty());
}
