/*
 * Tests the auxiliary shapes: their geometry as plain vertex and index lists, their bounds and
 * picking, and the device calls, render states and pixels that come of drawing them. The first two
 * tests need no device. The others get a whole kit from their fixture and create shapes through
 * its manager; those that draw do so through a CDrawing, mostly one per test. One fixture runs on
 * a recording device, whose calls can be compared as text; the fixture derived from it runs on a
 * drawing device and compares pictures.
 */
#include "mesh/shapes.h"
#include "geomath/edgemeshbuilder.h"
#include "geomath/rotation.h"
#include "mesh/adjacency.h"
#include "overlay/drawing.h"
#include "overlay/overlaykit.h"
#include "scene/testcamera.h"

using namespace renderer;

namespace {

constexpr ColorRGB white = {1, 1, 1};

class Shapes : public testing::Test {
protected:
    explicit Shapes(const char* configuration = TestRooms::recording)
        : kit({.configuration = configuration,
               .display = {.width = 240, .height = 160},
               .files = {{"tex/library.xml", "<Textures><Texture ID='RS' Filename='cube'/></Textures>"}}}) {
        kit.host.write("tex/cube.tex", kit.cubeImage(0xFF807F7D));  // of half brightness, number 1000

        const CVector3 eye = {2, 2.5f, -5}, forward = normalizeVector3(-eye);  // looks at the origin
        const CVector3 right = normalizeVector3(cross({0, 1, 0}, forward));
        // Transposing puts right, up and forward into the columns, so that a row vector times this
        // matrix gives its coordinates along the three. The eye is sqrt(4 + 6.25 + 25) = 5.94 from
        // the origin and becomes (0, 0, -5.94). Negated, that is the translation which puts the
        // origin 5.94 in front of the camera.
        const CMatrix3 axes = transposeMatrix3({{right, cross(forward, right), forward}});
        camera.setOrientation(matrixToQuat(axes), -transformDirection(eye, axes));
    }

    ReleasePtr<CDrawing> startDrawing() { return ReleasePtr<CDrawing>(new CDrawing(manager, camera)); }

    // The drawing calls that reach the device.
    std::string drawsOf(const std::function<void()>& draw) {
        // Drops what was recorded before, so that only the calls made by draw count. They are
        // joined without a separator: a test that expects the text of one call also proves that
        // there was no second, and an empty text means that nothing was drawn.
        kit.takeCalls();
        draw();
        std::string text;
        for (const std::string& call : kit.takeCalls()) {
            if (call.starts_with("Draw")) text += call;
        }
        return text;
    }

    // Has to stay above manager, which is bound to an object inside it: members are initialised in
    // the order of their declaration.
    OverlayKit kit;
    // The same ratio as the display's 240 / 160, so the two change together.
    TestCamera camera{1.5f};
    CAuxGeometryManager& manager = kit.overlay.shapes();
};

// One face, then two, of a square with a middle.
struct GroupedMesh final : ISimpleMesh {
    CVector3 vertices[5] = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}, {0.5f, 0.5f, 0}};
    // Three of the four triangles around the middle; 3, 0, 4 is left out. The group sizes below
    // have to add up to these three and agree with getGroupOfFace, which puts face 0 into group 0
    // and faces 1 and 2 into group 1. Not const, because a test breaks an index.
    uint32_t faces[9] = {0, 1, 4, 1, 2, 4, 2, 3, 4};
    uint32_t groups[2] = {1, 2};

    void* query(uint32_t) override { return nullptr; }
    uint32_t getFaceCount() override { return 3; }
    const uint32_t* getFaces() override { return faces; }
    uint32_t getVertexCount() override { return 5; }
    const CVector3* getVertices() override { return vertices; }
    uint32_t getGroupCount() override { return 2; }
    const uint32_t* getGroupFaceCounts() override { return groups; }
    uint32_t getGroupOfFace(uint32_t face) override { return face > 0; }
};

class ShapePictures : public Shapes {
protected:
    ShapePictures() : Shapes(TestRooms::drawing) {}
};

}  // namespace

TEST(Capsule, IsClosedAroundItsStretchedMiddle) {
    const mesh::Shape source = mesh::makeSphere(1, 8, 6);
    ShapeGeometry sphere;
    sphere.indices = source.indices;
    for (const auto& [p, n] : source.vertices) sphere.vertices.push_back({{p.x, p.y, p.z}, {n.x, n.y, n.z}});
    const ShapeGeometry capsule = makeCapsule(sphere, 3);
    // The ring on the plane y = 0 has two poles and five vertices between them on either side.
    EXPECT_EQ(capsule.vertices.size(), sphere.vertices.size() + 12);
    // Splitting the ring doubles its 12 vertices, and each of its 12 edges is stretched into a
    // quad of two triangles: 24 more, with three indices each.
    EXPECT_EQ(capsule.indices.size(), sphere.indices.size() + 24 * 3);

    std::vector<D3DXVECTOR3> positions;
    for (const ShapeVertex& vertex : capsule.vertices) {
        positions.push_back({vertex.position.x, vertex.position.y, vertex.position.z});
        // Either half moves 3 / 2 away from the middle. On a sphere of radius 1 the normal equals
        // the position, so normal.y is the height over the moved centre: 0 on the ring, which lies
        // at 1.5, and 1 at the very top, which would lie at 2.5.
        EXPECT_NEAR(std::abs(vertex.position.y), 1.5f + std::abs(vertex.normal.y), 1e-5f);
    }
    EXPECT_EQ(std::ranges::count(mesh::findAdjacency(positions, capsule.indices, 0), mesh::noFace), 0) << "open edges";
    for (size_t i = 0; i < capsule.indices.size(); i += 3) {
        const auto corner = [&](size_t k) { return capsule.vertices[capsule.indices[i + k]].position; };
        // The cross product is the normal that follows from the winding, and the sum of the
        // corners points from the origin towards the middle of the face. The capsule is convex and
        // surrounds the origin, so the product is positive for faces that look outwards. A face
        // without area gives 0 and fails too.
        EXPECT_GT(dot(cross(corner(1) - corner(0), corner(2) - corner(0)), corner(0) + corner(1) + corner(2)), 0)
            << "face " << i / 3 << " looks inwards";
    }
}

TEST(DisplacedSphere, LeavesOutWhatIsBlack) {
    // A tetrahedron: three of its corners are at the points of the axes.
    const ShapeGeometry shape = {{{{1, 0, 0}, {}}, {{0, 1, 0}, {}}, {{0, 0, 1}, {}}, {{-1, -1, -1}, {}}},
                                 {0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2}};
    // Lights only the corner exactly on the x axis. The three faces that use it stay, which makes
    // 3 x 3 = 9 corners; their black corners fall to the origin. Face 1, 3, 2 has black corners
    // only and is dropped. The red of 6 puts the lit corner at a distance of 2.
    const auto onlyAlongX = [](const CVector3& direction) { return ColorRGB{direction.x == 1 ? 6.0f : 0, 0, 0}; };
    const std::vector<CVector3> corners = displaceByBrightness(shape, onlyAlongX);
    ASSERT_EQ(corners.size(), 9u) << "the face without its point on the x axis is gone";
    EXPECT_LT(length(corners[0] - CVector3{2, 0, 0}), 1e-5f);
    EXPECT_EQ(corners[1], CVector3());
    EXPECT_TRUE(displaceByBrightness(shape, [](const CVector3&) { return ColorRGB(); }).empty());
}

TEST_F(Shapes, HaveTheirBounds) {
    // No face uses the corner at (9, 9, 9), so it must not widen the bounds, which end at (3, 1,
    // 0). The second face repeats a single point and adds nothing.
    const CVector3 corners[] = {{0, 0, 0}, {0, 1, 0}, {3, 0, 0}, {9, 9, 9}};
    const uint16_t faces[] = {0, 1, 2, 0, 0, 0};
    const uint64_t halfBright = 1000, missing = 1001;
    ReleasePtr<IAuxGeomSphere> sphere(manager.createSphere(2, 8));
    // The expected sizes follow from the arguments: the capsule reaches 4 / 2 + 1 = 3 up and down,
    // the cylinder is 6 long along z and as wide as its wider end, and the arrow is 5 long,
    // starting at 0 or, when centred, at -2.5.
    const struct {
        const char* name;
        ReleasePtr<IAuxGeometry> shape;
        CVector3 low, high;
    } cases[] = {
        {"sphere", ReleasePtr<IAuxGeometry>(manager.createSphere(2, 8)), {-2, -2, -2}, {2, 2, 2}},
        {"box", ReleasePtr<IAuxGeometry>(manager.createBox({1, 2, 3})), {-1, -2, -3}, {1, 2, 3}},
        {"capsule", ReleasePtr<IAuxGeometry>(manager.createCapsule(1, 4, 8)), {-1, -3, -1}, {1, 3, 1}},
        {"cylinder", ReleasePtr<IAuxGeometry>(manager.createCylinder(6, 1, 2)), {-2, -2, -3}, {2, 2, 3}},
        {"arrow", ReleasePtr<IAuxGeometry>(manager.createArrow(4, 0.5f, 1, 2, false)), {-1, -1, 0}, {1, 1, 5}},
        {"centred arrow",
         ReleasePtr<IAuxGeometry>(manager.createArrow(4, 0.5f, 1, 2, true)),
         {-1, -1, -2.5f},
         {1, 1, 2.5f}},
        {"mesh", ReleasePtr<IAuxGeometry>(manager.createMesh16(4, corners, 2, faces, 12)), {0, 0, 0}, {3, 1, 0}},
        {"half bright sphere",
         ReleasePtr<IAuxGeometry>(sphere->createCubeTextureMesh(halfBright)),
         {-1, -1, -1},
         {1, 1, 1}},
    };
    for (const auto& [name, shape, low, high] : cases) {
        ASSERT_NE(shape, nullptr) << name;
        CAabb3D bounds;
        shape->getBounds(&bounds);
        const CBounds3D found = boundsFromAabb(bounds);
        EXPECT_LT(length(found.min - low), 0.01f)
            << name << " " << found.min.x << " " << found.min.y << " " << found.min.z;
        EXPECT_LT(length(found.max - high), 0.01f)
            << name << " " << found.max.x << " " << found.max.y << " " << found.max.z;
    }
    // What cannot be built comes back as null: a texture that is not there, a mesh without faces,
    // a sphere with 0 divisions.
    EXPECT_EQ(sphere->createCubeTextureMesh(missing), nullptr);
    EXPECT_EQ(manager.createMesh16(4, corners, 0, faces, 12), nullptr);
    EXPECT_EQ(manager.createSphere(1, 0), nullptr);
}

TEST_F(Shapes, ArePickedByFacesAndByEdges) {
    const ReleasePtr<IAuxGeometry> box(manager.createBox({1, 1, 1})), capsule(manager.createCapsule(1, 4, 8));
    // The third placement turns its box by a quarter: local z runs along -x, so the half sizes (1,
    // 1, 3) become (3, 1, 1) around (10, 0, 9). That box spans x from 7 to 13 and z from 8 to 10,
    // and a ray at x = 12.5 that starts at z = -5 enters it after 13.
    const CMatrix placements[] = {
        {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {10, 0, 0}}}, {}, {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}, {10, 0, 9}}}};
    // The second part is null, as a sphere with 0 divisions is refused. The complex has to pass
    // over it and still pair the third part with the third placement.
    IAuxGeometry* parts[] = {manager.createBox({1, 1, 1}), manager.createSphere(1, 0), manager.createBox({1, 1, 3})};
    const ReleasePtr<IAuxGeometry> both(manager.createComplex(3, parts, placements));
    const struct {
        const char* name;
        IAuxGeometry* shape;
        CRay3D ray;
        bool edges;
        bool hit;
        float distance;
    } cases[] = {
        {"face", box.get(), {{0.2f, 0.5f, -5}, {0, 0, 1}}, false, true, 4},
        {"beside", box.get(), {{1.2f, 0.5f, -5}, {0, 0, 1}}, false, false, -1},
        {"edge", box.get(), {{0.99f, 0.5f, -5}, {0, 0, 1}}, true, true, 4},
        {"face without an edge", box.get(), {{0.2f, 0.5f, -5}, {0, 0, 1}}, true, false, -1},
        {"capsule's side", capsule.get(), {{0, 1.9f, -5}, {0, 0, 1}}, false, true, 4},
        {"capsule's edge", capsule.get(), {{0, 1, -5}, {0, 0, 1}}, true, true, 4},
        {"first part", both.get(), {{10.2f, 0.5f, -5}, {0, 0, 1}}, false, true, 4},
        {"turned part", both.get(), {{12.5f, 0.5f, -5}, {0, 0, 1}}, false, true, 13},
        {"between the parts", both.get(), {{12.5f, 1.5f, -5}, {0, 0, 1}}, false, false, -1},
    };
    for (const auto& [name, shape, ray, edges, hit, expected] : cases) {
        // A miss has to leave the distance alone, so this -1 is what the missing cases expect to
        // find.
        float distance = -1;
        EXPECT_EQ(shape->pick(ray, edges, &distance), hit) << name;
        EXPECT_NEAR(distance, expected, 1e-4f) << name;
        EXPECT_EQ(shape->pick(ray, edges, nullptr), hit) << name;
    }
}

TEST_F(Shapes, KeepTheGroupsOfTheirMesh) {
    GroupedMesh mesh;
    const ReleasePtr<IAuxGeometry> grouped(manager.createMeshFromSimpleMesh(&mesh));
    const ReleasePtr<IAuxGeometry> whole(manager.createMeshFromBaseMesh(&mesh));
    const ReleasePtr<CDrawing> drawing = startDrawing();
    // The numbers are the call's arguments in Direct3D's order: primitive type (4 is a triangle
    // list), base vertex, lowest vertex, vertex count, first index, primitive count. Faces share
    // no vertices, so the mesh's five become 3 x 3 = 9, and group 1 starts at vertex 3 and index
    // 3.
    EXPECT_EQ(drawsOf([&] { grouped->drawSubset(1, drawing.get(), white, {}, false); }),
              "DrawIndexedPrimitive 4 0 3 6 3 2");
    EXPECT_EQ(drawsOf([&] { grouped->drawSubset(2, drawing.get(), white, {}, false); }), "");
    EXPECT_EQ(drawsOf([&] { whole->draw(drawing.get(), white, {}, false); }), "DrawIndexedPrimitive 4 0 0 9 0 3");
    // With five vertices, 5 is the first index out of range, and the whole mesh is refused.
    mesh.faces[8] = 5;
    EXPECT_EQ(manager.createMeshFromBaseMesh(&mesh), nullptr);
}

TEST_F(Shapes, EdgesComeInGroups) {
    CEdgeMeshBuilder triangle, square;
    triangle.points = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    triangle.edges = {0, 1, 1, 2, 2, 0};
    square.points = {{5, 0, 0}, {6, 0, 0}, {6, 1, 0}, {5, 1, 0}};
    square.edges = {0, 1, 1, 2, 2, 3, 3, 0};
    IEdgeMesh* meshes[] = {&triangle, &square};
    const ReleasePtr<IAuxGeometryEdges> edges(manager.createEdgesFromMeshes(2, meshes));
    const ReleasePtr<CDrawing> drawing = startDrawing();
    // Both meshes lie in one buffer of 3 + 4 = 7 points and 7 lines; type 2 is a line list. The
    // base vertex stays 0, so the square's indices must already be moved up by the triangle's 3
    // points. Its group starts behind the triangle's 3 x 2 = 6 indices.
    EXPECT_EQ(drawsOf([&] { edges->draw(drawing.get(), white, {}); }), "DrawIndexedPrimitive 2 0 0 7 0 7");
    EXPECT_EQ(drawsOf([&] { edges->drawGroup(1, drawing.get(), white, {}); }), "DrawIndexedPrimitive 2 0 0 7 6 4");
    EXPECT_EQ(drawsOf([&] { edges->drawGroup(2, drawing.get(), white, {}); }), "");
    float distance = 0;
    // Passes 0.01 above the square's lower edge, which is near enough. The second ray goes through
    // the middle of the square and finds nothing, as only edges count.
    EXPECT_TRUE(edges->pick({{5.5f, 0.01f, -4}, {0, 0, 1}}, &distance));
    EXPECT_NEAR(distance, 4, 1e-3f);
    EXPECT_FALSE(edges->pick({{5.5f, 0.5f, -4}, {0, 0, 1}}, &distance));

    CAabb3D bounds;
    ReleasePtr<IAuxGeometryEdges>(manager.createCircles(2, 16))->getBounds(&bounds);
    EXPECT_LT(length(bounds.extents - CVector3{2, 2, 2}), 1e-5f);
    const uint32_t nowhere[] = {0, 3}, one = 1;
    EXPECT_EQ(manager.createEdges(3, triangle.getPoints(), nowhere, 1, &one), nullptr);
    EXPECT_EQ(manager.createCircles(2, 0), nullptr);
}

TEST_F(Shapes, SurviveAShortageOfVideoMemory) {
    devicehooks::failCreations(devicehooks::Kind::vertexBuffer, 1);
    EXPECT_NE(ReleasePtr<IAuxGeometry>(manager.createArrow(1, 1, 1, 1, true)), nullptr);
}

// Afterwards the device has the states that other drawing expects, whatever it had before.
TEST_F(Shapes, PutFixedStatesBack) {
    const ReleasePtr<IAuxGeometry> box(manager.createBox({1, 1, 1}));
    const ReleasePtr<CDrawing> drawing = startDrawing();
    IDirect3DDevice9& device = *kit.core.device();
    const CVector3 points[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    const struct {
        D3DRENDERSTATETYPE state;
        // Where both are equal, the draw must not touch the state. Elsewhere it has to end with a
        // fixed value, not with the one it found.
        DWORD before, after;
        std::function<void()> draw;
    } cases[] = {
        {D3DRS_ZWRITEENABLE, 0, 1, [&] { drawing->drawPoints(points, 3, white, DepthMode::noWriting); }},
        {D3DRS_ZENABLE, 0, 1, [&] { drawing->drawSphere({}, white, DepthMode::noTest); }},
        {D3DRS_ZENABLE, 0, 0, [&] { drawing->drawLine(points[0], points[1], white, DepthMode::standard); }},
        {D3DRS_FILLMODE, D3DFILL_POINT, D3DFILL_SOLID,
         [&] { drawing->drawTriangles(points, 1, white, true, DepthMode::standard); }},
        {D3DRS_CULLMODE, D3DCULL_CW, D3DCULL_CW, [&] { box->draw(drawing.get(), white, {}, false); }},
        {D3DRS_CULLMODE, D3DCULL_CW, D3DCULL_CCW,
         [&] {
             // The box is shared and keeps this mode, so the case has to come after the one that
             // draws it with its first mode.
             box->setCullMode(CullMode::none);
             box->drawLit(drawing.get(), white, {}, {0, -1, 0}, white, false);
         }},
    };
    for (const auto& [state, before, after, draw] : cases) {
        device.SetRenderState(state, before);
        draw();
        DWORD now = 0;
        device.GetRenderState(state, &now);
        EXPECT_EQ(now, after) << "render state " << state;
    }
}

TEST_F(ShapePictures, ShowWireSpheresWhereTheyAre) {
    const ReleasePtr<CDrawing> drawing = startDrawing();
    const ReleasePtr<IAuxGeometry> shape(manager.createSphere(1.25f, 8));
    kit.clear();
    drawing->drawSphere({{0.5f, 0, 1}, 1.25f}, white, DepthMode::noTest);
    const Picture picture = kit.picture();
    kit.clear();
    // This draw takes no depth mode, and the noTest draw before it has left the depth test on, so
    // it is turned off by hand to match.
    kit.core.device()->SetRenderState(D3DRS_ZENABLE, FALSE);
    shape->draw(drawing.get(), white, {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.5f, 0, 1}}}, true);
    EXPECT_TRUE(matches(picture, kit.picture(), {.outliers = 0.001}));
}

TEST_F(ShapePictures, ShowAllKinds) {
    const ReleasePtr<CDrawing> drawing = startDrawing();
    kit.clear(0xFF203040);
    // The kit's clear fills only the colours, so the depth needs its own.
    kit.core.device()->Clear(0, nullptr, D3DCLEAR_ZBUFFER, 0, 1, 0);
    kit.core.device()->BeginScene();
    const auto at = [](float x, float y, float z) { return CMatrix{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {x, y, z}}}; };
    const auto lit = [&](IAuxGeometry* shape, const CMatrix& place, const ColorRGB& color) {
        // Takes over the caller's reference: the shape is released once it is drawn.
        shape->drawLit(drawing.get(), color * 0.3f, place, normalizeVector3({1, -2, 1}), color, false);
        shape->release();
    };
    lit(manager.createSphere(1, 24), at(-2, 0, 0), {1, 0.3f, 0.2f});
    lit(manager.createBox({0.8f, 0.8f, 0.8f}), at(0, 0, 0), {0.3f, 0.9f, 0.3f});
    lit(manager.createCapsule(0.5f, 1.2f, 16), at(2, 0, 0), {0.3f, 0.5f, 1});
    lit(manager.createArrow(2, 0.2f, 0.7f, 0.6f, true), {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}, {0.5f, 1.6f, 0}}},
        {1, 0.9f, 0.2f});
    // An end of radius 0 makes a cone. Its local z is turned upwards, and being 1 long around y =
    // -0.7 it stands on the grid at -1.2.
    lit(manager.createCylinder(1, 0.5f, 0), {{{1, 0, 0}, {0, 0, -1}, {0, 1, 0}, {1.8f, -0.7f, -2}}},
        {0.8f, 0.4f, 0.9f});

    const ReleasePtr<IAuxGeometry> wire(manager.createSphere(0.9f, 8));
    wire->draw(drawing.get(), {0.9f, 0.9f, 0.9f}, at(-3, 1.5f, 2), true);
    const ReleasePtr<IAuxGeometryEdges> circles(manager.createCircles(1.05f, 32));
    circles->draw(drawing.get(), {1, 1, 1}, at(-2, 0, 0));
    drawing->drawObbCorners({{0, 0, 0}, {1, 1, 1}}, {1, 1, 1}, 0.5f, DepthMode::standard);
    for (int i = -4; i <= 4; ++i) {
        const auto line = static_cast<float>(i);
        drawing->drawLine({line, -1.2f, -4}, {line, -1.2f, 4}, {0.5f, 0.5f, 0.5f}, DepthMode::standard);
        drawing->drawLine({-4, -1.2f, line}, {4, -1.2f, line}, {0.5f, 0.5f, 0.5f}, DepthMode::standard);
    }
    // Seen through everything, and only from its front.
    drawing->drawTriangle({-1, -1.1f, -3}, {0, -1.1f, -2}, {1, -1.1f, -3}, {1, 0, 0}, false, DepthMode::noTest);
    // Wound the other way round, so the camera above sees its back. Any white triangle in the
    // picture means that it was not culled.
    drawing->drawTriangle({-1, -0.9f, -3}, {1, -0.9f, -3}, {0, -0.9f, -2}, {1, 1, 1}, false, DepthMode::noTest);
    kit.core.device()->EndScene();
    EXPECT_TRUE(matchesStored(kit.picture(), "shapes", {.difference = 8, .outliers = 0.02}));
}
