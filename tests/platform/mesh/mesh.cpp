/*
 * Tests meshes through the D3DX interface: creating, sorting, cloning, joining, intersecting and
 * drawing them, and what happens with bad sizes, bad indices or too little memory. Most tests
 * start from makeRow, whose triangles share no vertices, so that vertex and index numbers can be
 * worked out from the number of the face. verticesOf and tableOf copy the results out of the mesh
 * for comparison. The test of rays takes its closed surfaces from the shape functions instead.
 */
#include "mesh/mesh.h"
#include "mesh/shapes.h"
#include "platform/device/fixture.h"

#include <d3dx9.h>

#include <algorithm>
#include <cstring>

namespace {

constexpr DWORD format = D3DFVF_XYZ | D3DFVF_NORMAL;

// Has to match the format above, position first and then normal, because locked vertex buffers are
// read and written through this type.
struct Vertex {
    D3DXVECTOR3 position, normal;
};

// A row of triangles on the plane z = 0 with the given attributes. Triangle i reaches from x = i to x = i + 1.
ComPtr<ID3DXMesh> makeRow(const std::vector<DWORD>& attributes, DWORD options, IDirect3DDevice9* device = nullptr) {
    const auto faces = static_cast<DWORD>(attributes.size());
    ComPtr<ID3DXMesh> mesh;
    // Three vertices per face and none shared, so index i is simply i, and face f owns the
    // vertices 3f to 3f + 2.
    EXPECT_EQ(D3DXCreateMeshFVF(faces, faces * 3, options, format, device, mesh.put()), S_OK);
    void* vertices = nullptr;
    mesh->LockVertexBuffer(0, &vertices);
    for (DWORD i = 0; i < faces; ++i) {
        const float x = static_cast<float>(i);
        const D3DXVECTOR3 normal = {0, 0, -1};
        // The order of the corners agrees with the normal: the cross product of the edges to the
        // second and the third corner points to negative z.
        const Vertex corners[] = {{{x, 0, 0}, normal}, {{x, 1, 0}, normal}, {{x + 1, 0, 0}, normal}};
        std::ranges::copy(corners, static_cast<Vertex*>(vertices) + i * 3);
    }
    mesh->UnlockVertexBuffer();
    void* indices = nullptr;
    mesh->LockIndexBuffer(0, &indices);
    for (DWORD i = 0; i < faces * 3; ++i) {
        // The option decides how wide the indices in the locked buffer are, so the type written
        // must follow it.
        if (options & D3DXMESH_32BIT) {
            static_cast<uint32_t*>(indices)[i] = i;
        } else {
            static_cast<uint16_t*>(indices)[i] = static_cast<uint16_t>(i);
        }
    }
    mesh->UnlockIndexBuffer();
    DWORD* target = nullptr;
    mesh->LockAttributeBuffer(0, &target);
    std::ranges::copy(attributes, target);
    mesh->UnlockAttributeBuffer();
    return mesh;
}

// Returns a copy, which stays valid after the buffer is unlocked.
std::vector<Vertex> verticesOf(ID3DXMesh& mesh) {
    void* data = nullptr;
    mesh.LockVertexBuffer(D3DLOCK_READONLY, &data);
    const std::vector<Vertex> vertices(static_cast<Vertex*>(data), static_cast<Vertex*>(data) + mesh.GetNumVertices());
    mesh.UnlockVertexBuffer();
    return vertices;
}

std::vector<D3DXATTRIBUTERANGE> tableOf(ID3DXMesh& mesh) {
    DWORD count = 0;
    // Without a table the call only reports how many entries there are; the second call then fills
    // a table of that size.
    mesh.GetAttributeTable(nullptr, &count);
    std::vector<D3DXATTRIBUTERANGE> table(count);
    mesh.GetAttributeTable(table.data(), nullptr);
    return table;
}

void expectOptimized(ID3DXMesh& mesh) {
    // Sorts the faces by attribute, while the last flag keeps vertices from being duplicated for
    // attributes whose ranges overlap. The numbers expected by the callers depend on this.
    ASSERT_EQ(mesh.OptimizeInplace(D3DXMESHOPT_ATTRSORT | D3DXMESHOPT_VERTEXCACHE | D3DXMESHOPT_DONOTSPLIT, nullptr,
                                   nullptr, nullptr, nullptr),
              S_OK);
}

}  // namespace

TEST(Mesh, ListsEachAttributeOnceAfterSorting) {
    for (const DWORD options : {D3DXMESH_SYSTEMMEM, D3DXMESH_SYSTEMMEM | D3DXMESH_32BIT}) {
        const auto mesh = makeRow({7, 2, 7, 0, 2, 7}, options);
        expectOptimized(*mesh);
        const auto table = tableOf(*mesh);
        ASSERT_EQ(table.size(), 3u);
        // Faces are sorted by attribute, but the vertices stay in place. Attribute 2 belonged to
        // faces 1 and 4, that is to the vertices 3 to 5 and 12 to 14. Its range therefore starts
        // at 3 and spans 12 vertices, including those in between that other attributes use.
        const struct {
            DWORD attribute, start, count, firstVertex, vertices;
        } expected[] = {{0, 0, 1, 9, 3}, {2, 1, 2, 3, 12}, {7, 3, 3, 0, 18}};
        for (size_t i = 0; i < 3; ++i) {
            EXPECT_EQ(table[i].AttribId, expected[i].attribute);
            EXPECT_EQ(table[i].FaceStart, expected[i].start);
            EXPECT_EQ(table[i].FaceCount, expected[i].count);
            EXPECT_EQ(table[i].VertexStart, expected[i].firstVertex);
            EXPECT_EQ(table[i].VertexCount, expected[i].vertices);
        }
    }
}

TEST(Mesh, CloneTakesTheOtherIndexWidth) {
    const auto mesh = makeRow({1, 0}, D3DXMESH_SYSTEMMEM);
    ComPtr<ID3DXMesh> clone;
    ASSERT_EQ(mesh->CloneMeshFVF(D3DXMESH_SYSTEMMEM | D3DXMESH_32BIT, format, nullptr, clone.put()), S_OK);
    void* indices = nullptr;
    clone->LockIndexBuffer(D3DLOCK_READONLY, &indices);
    // The source has 16 bit indices. Had they been copied as they were, two of them would be read
    // as one here.
    for (uint32_t i = 0; i < 6; ++i) EXPECT_EQ(static_cast<uint32_t*>(indices)[i], i);
    // Vertex 4 is the second corner of face 1, which starts at x = 1.
    EXPECT_EQ(verticesOf(*clone)[4].position.x, 1);
    // Cloning does not sort: face 0 has attribute 1, so the table begins with 1 and not with 0.
    EXPECT_EQ(tableOf(*clone)[0].AttribId, 1u);
}

TEST(Mesh, JoinsMovedAndStretchedMeshes) {
    const auto first = makeRow({0}, D3DXMESH_SYSTEMMEM), second = makeRow({3, 3}, D3DXMESH_SYSTEMMEM);
    // Vectors are rows multiplied from the left, so the last row is the shift. The second matrix
    // maps (x, y, z) to (4z + 10, 2y, -x).
    const D3DXMATRIX transforms[] = {
        {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 5, 1}}},   // five further away
        {{{0, 0, -1, 0}, {0, 2, 0, 0}, {4, 0, 0, 0}, {10, 0, 0, 1}}}  // a quarter turn about y, stretched
    };
    ID3DXMesh* parts[] = {first.get(), second.get()};
    ComPtr<ID3DXMesh> joined;
    ASSERT_EQ(D3DXConcatenateMeshes(parts, 2, D3DXMESH_SYSTEMMEM, transforms, nullptr, nullptr, nullptr, joined.put()),
              S_OK);
    EXPECT_EQ(joined->GetNumFaces(), 3u);
    const auto vertices = verticesOf(*joined);
    // Vertex 7 is number 4 of the second mesh, after the three of the first: (1, 1, 0) goes to
    // (10, 2, -1). Its normal (0, 0, -1) turns towards negative x and must have length 1 again in
    // spite of the stretching by 4.
    const Vertex expected[] = {{{0, 1, 5}, {0, 0, -1}}, {{10, 2, -1}, {-1, 0, 0}}};
    for (const auto& [index, vertex] : {std::pair(1, expected[0]), std::pair(7, expected[1])}) {
        for (const auto axis : {&D3DXVECTOR3::x, &D3DXVECTOR3::y, &D3DXVECTOR3::z}) {
            EXPECT_FLOAT_EQ(vertices[index].position.*axis, vertex.position.*axis);
            EXPECT_FLOAT_EQ(vertices[index].normal.*axis, vertex.normal.*axis);
        }
    }
    // The second mesh used vertices from 0 on; its indices must grow by the 3 vertices that now
    // stand before them.
    EXPECT_EQ(tableOf(*joined)[1].VertexStart, 3u) << "indices follow their vertices";
}

TEST(Mesh, TellsTheNearestHit) {
    const auto near = makeRow({0, 0}, D3DXMESH_SYSTEMMEM), far = makeRow({0, 0}, D3DXMESH_SYSTEMMEM);
    const D3DXMATRIX transforms[] = {{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 9, 1}}},
                                     {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 4, 1}}}};
    // The far row, at z = 9, comes before the near one at z = 4, so that taking the first hit
    // instead of the nearest would fail.
    ID3DXMesh* parts[] = {far.get(), near.get()};
    ComPtr<ID3DXMesh> mesh;
    D3DXConcatenateMeshes(parts, 2, D3DXMESH_SYSTEMMEM, transforms, nullptr, nullptr, nullptr, mesh.put());
    // Distances count in lengths of the direction: from z = 0 to 4 with a step of 2 makes 2. Faces
    // are hit from both sides, as "from behind" shows with the row at 9 seen from 10. The point of
    // "beside" lies past the slanted edge, since 0.8 + 0.8 exceeds 1.
    const struct {
        const char* name;
        D3DXVECTOR3 origin, direction;
        BOOL hit;
        float distance;
    } cases[] = {
        {"front", {1.2f, 0.2f, 0}, {0, 0, 1}, TRUE, 4},
        {"in lengths of the direction", {1.2f, 0.2f, 0}, {0, 0, 2}, TRUE, 2},
        {"from behind", {0.2f, 0.2f, 10}, {0, 0, -1}, TRUE, 1},
        {"only the one ahead", {0.2f, 0.2f, 5}, {0, 0, 1}, TRUE, 4},
        {"beside", {0.8f, 0.8f, 0}, {0, 0, 1}, FALSE, -1},
        {"away from it", {0.2f, 0.2f, 0}, {0, 0, -1}, FALSE, -1},
        {"along its plane", {-1, 0.2f, 4}, {1, 0, 0}, FALSE, -1},
    };
    for (const auto& [name, origin, direction, expected, expectedDistance] : cases) {
        BOOL hit = FALSE;
        // A miss must leave this value alone, which is why the cases without a hit expect -1.
        float distance = -1;
        ASSERT_EQ(D3DXIntersect(mesh.get(), &origin, &direction, &hit, nullptr, nullptr, nullptr, &distance, nullptr,
                                nullptr),
                  S_OK);
        EXPECT_EQ(hit, expected) << name;
        EXPECT_FLOAT_EQ(distance, expectedDistance) << name;
    }
}

// From inside a closed surface there is no way out, not even exactly along an edge or through a corner.
TEST(Mesh, LetsNoRaySlipThroughBetweenFaces) {
    const mesh::Shape shapes[] = {mesh::makeBox(2, 1, 3), mesh::makeSphere(2, 12, 8),
                                  mesh::makeCylinder(1, 0.45F, 2, 9, 3)};
    for (const mesh::Shape& shape : shapes) {
        ComPtr<ID3DXMesh> mesh;
        ASSERT_EQ(
            D3DXCreateMeshFVF(static_cast<DWORD>(shape.indices.size() / 3), static_cast<DWORD>(shape.vertices.size()),
                              D3DXMESH_SYSTEMMEM, format, nullptr, mesh.put()),
            S_OK);
        void* vertices = nullptr;
        mesh->LockVertexBuffer(0, &vertices);
        // Copies the vertices byte by byte, which needs the shapes to lay out position and normal
        // just as Vertex does.
        std::memcpy(vertices, shape.vertices.data(), shape.vertices.size() * sizeof(Vertex));
        // The cast is unchecked and holds only as long as D3DXCreateMeshFVF creates a mesh::Mesh.
        static_cast<mesh::Mesh&>(*mesh).setCorners(shape.indices);

        // Lies inside all three shapes but off their axes and planes of symmetry.
        const D3DXVECTOR3 origin = {0.1F, 0.03F, -0.07F};
        int rays = 0, hits = 0;
        for (size_t i = 0; i < shape.indices.size(); ++i) {
            const D3DXVECTOR3 a = shape.vertices[shape.indices[i]].position;
            // The third corner of a face is followed by its first, hence the step back by two.
            const D3DXVECTOR3 b = shape.vertices[shape.indices[i % 3 == 2 ? i - 2 : i + 1]].position;
            // 1/64 is exact in binary, so there are exactly 64 rays per edge. The first goes
            // through the corner itself; the far corner is left to the next edge.
            for (float part = 0; part < 1; part += 1 / 64.0F, ++rays) {
                const D3DXVECTOR3 direction = {a.x + (b.x - a.x) * part - origin.x, a.y + (b.y - a.y) * part - origin.y,
                                               a.z + (b.z - a.z) * part - origin.z};
                BOOL hit = FALSE;
                D3DXIntersect(mesh.get(), &origin, &direction, &hit, nullptr, nullptr, nullptr, nullptr, nullptr,
                              nullptr);
                hits += hit;
            }
        }
        EXPECT_EQ(hits, rays) << "shape " << &shape - shapes;
    }
}

TEST(Mesh, RefusesIndicesThatPointNowhere) {
    const auto mesh = makeRow({0, 0}, D3DXMESH_SYSTEMMEM);
    void* indices = nullptr;
    mesh->LockIndexBuffer(0, &indices);
    // The row has the vertices 0 to 5, so 6 is the first index that is too large.
    static_cast<uint16_t*>(indices)[4] = 6;
    mesh->UnlockIndexBuffer();
    DWORD adjacency[6];
    EXPECT_EQ(mesh->GenerateAdjacency(0, adjacency), D3DERR_INVALIDCALL);
    const D3DXVECTOR3 origin = {}, direction = {0, 0, 1};
    BOOL hit = FALSE;
    EXPECT_EQ(
        D3DXIntersect(mesh.get(), &origin, &direction, &hit, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
        D3DERR_INVALIDCALL);
}

TEST(Mesh, RefusesSizesThatDoNotFitItsIndices) {
    // 0x10000 is the first count of vertices that does not fit into 16 bits. 0x60000000 faces
    // would need 0x120000000 indices, which wraps to 0x20000000 in 32 bits, so the product must
    // not be trusted unchecked.
    const struct {
        DWORD faces, vertices, options;
    } cases[] = {
        {0, 3, D3DXMESH_SYSTEMMEM},
        {1, 0, D3DXMESH_SYSTEMMEM},
        {1, 0x10000, D3DXMESH_SYSTEMMEM},
        {0x60000000, 3, D3DXMESH_SYSTEMMEM | D3DXMESH_32BIT},
    };
    for (const auto& [faces, vertices, options] : cases) {
        ComPtr<ID3DXMesh> mesh;
        EXPECT_EQ(D3DXCreateMeshFVF(faces, vertices, options, format, nullptr, mesh.put()), D3DERR_INVALIDCALL);
        EXPECT_FALSE(mesh);
    }
}

TEST(Mesh, DrawsTheFacesOfOneAttribute) {
    const auto device = makeDevice(D3DDEVTYPE_NULLREF);
    const auto mesh = makeRow({7, 2, 7, 0}, D3DXMESH_MANAGED | D3DXMESH_32BIT, device.get());
    expectOptimized(*mesh);
    // vs_1_1; dcl_position v0; mov oPos, v0
    constexpr DWORD tokens[] = {0xFFFE0101, 0x1F, 0x80000000, 0x900F0000, 1, 0xC00F0000, 0x90E40000, 0xFFFF};
    ComPtr<IDirect3DVertexShader9> shader;
    ASSERT_EQ(device->CreateVertexShader(tokens, shader.put()), D3D_OK);
    device->SetVertexShader(shader.get());
    // Throws away the calls recorded during the setup, so that the next list holds only those of
    // DrawSubset.
    devicehooks::takeCalls(device.get());
    EXPECT_EQ(mesh->DrawSubset(7), S_OK);
    const auto calls = devicehooks::takeCalls(device.get());
    // After sorting, attribute 7 has the faces 2 and 3, so drawing starts at index 6 with 2
    // triangles. They came from the faces 0 and 2 and use vertices between 0 and 8, hence a range
    // of 9 from 0. The leading 4 is the triangle list.
    EXPECT_EQ(std::ranges::count(calls, "DrawIndexedPrimitive 4 0 0 9 6 2"), 1);
    EXPECT_EQ(std::ranges::count(calls, "SetFVF 18"), 1);
    // An attribute that no face has is no error, but nothing may be drawn for it.
    EXPECT_EQ(mesh->DrawSubset(5), S_OK);
    for (const std::string& call : devicehooks::takeCalls(device.get())) EXPECT_FALSE(call.starts_with("Draw")) << call;
}

TEST(Mesh, ReportsThatMemoryRanOut) {
    // Created before the device and therefore destroyed after it.
    const HookGuard guard;
    const auto device = makeDevice(D3DDEVTYPE_NULLREF);
    for (const auto kind : {devicehooks::Kind::vertexBuffer, devicehooks::Kind::indexBuffer}) {
        devicehooks::failCreations(kind, 1);
        ComPtr<ID3DXMesh> sphere;
        EXPECT_EQ(D3DXCreateSphere(device.get(), 1, 8, 8, sphere.put(), nullptr), D3DERR_OUTOFVIDEOMEMORY);
        EXPECT_FALSE(sphere);
        // The one failure is used up, so the same call now has to work on the same device.
        EXPECT_EQ(D3DXCreateSphere(device.get(), 1, 8, 8, sphere.put(), nullptr), S_OK);
    }
}
