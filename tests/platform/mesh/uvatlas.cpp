/*
 * Checks how D3DXUVAtlasPartition lays meshes flat and how D3DXComputeIMTFromPerTexelSignal
 * measures a picture. makeSheet bends a grid of squares into a surface, adjacencyOf finds which
 * faces touch, and partition runs the call and gathers its results in an Atlas for the tests to
 * measure. Corners are numbered face * 3 plus 0 to 2 in the input, the result and the adjacency
 * alike, so the checks need faces to keep their order. The casts to Mesh assume that
 * D3DXCreateMeshFVF and the partition hand out objects of that class.
 */
#include "mesh/mesh.h"
#include "mesh/shapes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ctime>
#include <numbers>

namespace {

using mesh::Mesh;

constexpr DWORD format = D3DFVF_XYZ | D3DFVF_TEX1;
constexpr double pi = std::numbers::pi;

// Locked vertex buffers are written through this struct, so its members must follow the order and
// sizes that format declares.
struct Vertex {
    D3DXVECTOR3 position;
    D3DXVECTOR2 place;
};

// A sheet of squares, bent by a function of the two coordinates, each from 0 to 1.
template <typename Bend>
ComPtr<ID3DXMesh> makeSheet(uint32_t columns, uint32_t rows, Bend bend) {
    ComPtr<ID3DXMesh> sheet;
    // Long sheets need 32-bit indices: the road of 60000 by 1 squares has 60001 * 2 = 120002
    // vertices.
    EXPECT_EQ(D3DXCreateMeshFVF(columns * rows * 2, (columns + 1) * (rows + 1), D3DXMESH_SYSTEMMEM | D3DXMESH_32BIT,
                                format, nullptr, sheet.put()),
              S_OK);
    void* vertices = nullptr;
    sheet->LockVertexBuffer(0, &vertices);
    for (uint32_t i = 0; i < sheet->GetNumVertices(); ++i) {
        // Vertices run row by row, columns + 1 to a row. With 2 columns and 1 row, vertex 4 has 4
        // % 3 = 1 and 4 / 3 = 1, so x is 0.5 and y is 1. The leading double keeps the outer
        // division from cutting off the fraction.
        const double x = double{1} * (i % (columns + 1)) / columns, y = double{1} * (i / (columns + 1)) / rows;
        const auto [u, v, w] = bend(x, y);
        static_cast<Vertex*>(vertices)[i] = {
            {static_cast<float>(u), static_cast<float>(v), static_cast<float>(w)},
            {static_cast<float>(x), static_cast<float>(y)},
        };
    }
    std::vector<uint32_t> corners;
    for (uint32_t row = 0; row < rows; ++row) {
        for (uint32_t column = 0; column < columns; ++column) {
            const uint32_t first = row * (columns + 1) + column, above = first + columns + 1;
            // Square n becomes faces 2n and 2n + 1. Their common diagonal is edge 1 of the first,
            // from first + 1 to above, and edge 2 of the second. Tests that write adjacency by
            // hand rely on this.
            corners.insert(corners.end(), {first, first + 1, above, first + 1, above + 1, above});
        }
    }
    static_cast<Mesh&>(*sheet).setCorners(corners);
    return sheet;
}

struct Corner {
    double x, y, z;
};

// Radius 1 and height 10. The columns at x = 0 and x = 1 have separate vertices that coincide up
// to rounding, so the tube is closed only through adjacency found by position.
ComPtr<ID3DXMesh> makeTube(uint32_t sides) {
    return makeSheet(sides, 20, [](double x, double y) {
        return Corner{std::cos(x * 2 * pi), std::sin(x * 2 * pi), y * 10};
    });
}

ComPtr<ID3DXMesh> makeBall() {
    const mesh::Shape shape = mesh::makeSphere(1, 48, 24);
    ComPtr<ID3DXMesh> ball;
    EXPECT_EQ(D3DXCreateMeshFVF(static_cast<DWORD>(shape.indices.size() / 3), static_cast<DWORD>(shape.vertices.size()),
                                D3DXMESH_SYSTEMMEM, format, nullptr, ball.put()),
              S_OK);
    void* vertices = nullptr;
    ball->LockVertexBuffer(0, &vertices);
    for (size_t i = 0; i < shape.vertices.size(); ++i) {
        static_cast<Vertex*>(vertices)[i] = {shape.vertices[i].position, {}};
    }
    static_cast<Mesh&>(*ball).setCorners(shape.indices);
    return ball;
}

struct Atlas {
    ComPtr<ID3DXMesh> mesh;
    std::vector<DWORD> charts;     // of the faces
    std::vector<DWORD> adjacency;  // what is left of it
    float stretch = 0;
    UINT count = 0;

    // Takes a corner counted through the faces, not a vertex: corner 7 is the second one of face
    // 2. The index buffer leads from there to the vertex.
    D3DXVECTOR2 place(size_t corner) const {
        const auto& faces = static_cast<const Mesh&>(*mesh);
        return faces.texturePlace(faces.corner(corner), 0);
    }
};

std::vector<DWORD> numbersOf(ID3DXBuffer& buffer) {
    const auto* first = static_cast<const DWORD*>(buffer.GetBufferPointer());
    return {first, first + buffer.GetBufferSize() / sizeof(DWORD)};
}

// Passes 0 as the number of charts, which leaves it to maxStretch to decide how many are made.
// adjacency needs three entries per face, and so does metric if there is one.
HRESULT partition(ID3DXMesh& mesh, float maxStretch, const std::vector<DWORD>& adjacency, Atlas& atlas,
                  const float* metric = nullptr) {
    ComPtr<ID3DXBuffer> charts, left;
    const HRESULT result = D3DXUVAtlasPartition(&mesh, 0, maxStretch, 0, adjacency.data(), nullptr, metric, nullptr, 0,
                                                nullptr, D3DXUVATLAS_GEODESIC_QUALITY, atlas.mesh.put(), charts.put(),
                                                nullptr, left.put(), &atlas.stretch, &atlas.count);
    // The buffers are read only after success. On failure, charts and adjacency in the atlas keep
    // what they held before.
    if (FAILED(result)) return result;
    atlas.charts = numbersOf(*charts);
    atlas.adjacency = numbersOf(*left);
    return result;
}

// Joins edges whose ends lie within 1e-5 of each other, even if the faces share no vertices. Each
// face has three entries, one per edge, with 0xFFFFFFFF where there is no neighbour.
std::vector<DWORD> adjacencyOf(ID3DXMesh& mesh) {
    std::vector<DWORD> adjacency(mesh.GetNumFaces() * 3);
    EXPECT_EQ(mesh.GenerateAdjacency(1e-5F, adjacency.data()), S_OK);
    return adjacency;
}

// Half the cross product of two edges, so the sign shows the winding: (0,0), (1,0), (0,1) give
// 0.5, and swapping two corners gives -0.5. A negative area thus means a mirrored face.
double flatArea(const Atlas& atlas, size_t face) {
    const D3DXVECTOR2 a = atlas.place(face * 3), b = atlas.place(face * 3 + 1), c = atlas.place(face * 3 + 2);
    return (double{b.x - a.x} * (c.y - a.y) - double{c.x - a.x} * (b.y - a.y)) / 2;
}

// How often the faces of one chart cover the same spot, tried on a fine grid of spots.
int countCovered(const Atlas& atlas, DWORD chart) {
    constexpr double spacing = 0.07;
    std::vector<std::pair<int, int>> spots;
    for (size_t face = 0; face < atlas.charts.size(); ++face) {
        if (atlas.charts[face] != chart) continue;
        const D3DXVECTOR2 corners[] = {atlas.place(face * 3), atlas.place(face * 3 + 1), atlas.place(face * 3 + 2)};
        const auto [left, right] = std::ranges::minmax(corners, {}, &D3DXVECTOR2::x);
        const auto [low, high] = std::ranges::minmax(corners, {}, &D3DXVECTOR2::y);
        // Walks the spots in the face's bounding box. They are kept as whole multiples of the
        // spacing, so that the same spot found through two faces compares equal.
        for (int x = static_cast<int>(left.x / spacing); x <= right.x / spacing; ++x) {
            for (int y = static_cast<int>(low.y / spacing); y <= high.y / spacing; ++y) {
                const auto isInside = [&](int i) {
                    const D3DXVECTOR2 a = corners[i], b = corners[(i + 1) % 3];
                    // Positive if the spot lies to the left of the edge from a to b. The margin
                    // leaves out spots on the edge itself, which two neighbours could otherwise
                    // both claim.
                    return (b.x - a.x) * (y * spacing - a.y) - (b.y - a.y) * (x * spacing - a.x) > 1e-4;
                };
                if (isInside(0) && isInside(1) && isInside(2)) spots.emplace_back(x, y);
            }
        }
    }
    std::ranges::sort(spots);
    // std::ranges::unique returns the tail of surplus entries, not the unique ones: three spots of
    // which two are equal give 1.
    return static_cast<int>(std::ranges::unique(spots).size());
}

}  // namespace

TEST(UVAtlas, LaysSurfacesFlatInFewCharts) {
    const struct {
        const char* name;
        ComPtr<ID3DXMesh> mesh;
        float maxStretch;
        UINT mostCharts;
    } cases[] = {
        {"corrugated iron",
         makeSheet(60, 5,
                   [](double x, double y) {
                       return Corner{x * 9, y, std::sin(x * 30)};
                   }),
         0, 1},
        {"tube", makeTube(24), 0.16F, 2},
        {"ball", makeBall(), 0.16F, 2},
        {"ball that may hardly stretch", makeBall(), 0.01F, 16},
        {"spiral staircase",
         makeSheet(200, 4,
                   [](double x, double y) {
                       // Four full turns between radius 1 and 2, so seen from above the stairs
                       // cover the same ring four times.
                       const double turn = x * 8 * pi;
                       return Corner{std::cos(turn) * (1 + y), std::sin(turn) * (1 + y), x * 6};
                   }),
         0.16F, 8},
        {"hills",
         makeSheet(40, 40,
                   [](double x, double y) {
                       return Corner{x * 8, y * 8, std::sin(x * 12) * std::cos(y * 9) / 2};
                   }),
         0.16F, 1},
        {"rubble",
         makeSheet(20, 20,
                   [](double x, double y) {
                       // The fraction of a large sine jumps from corner to corner but is the same
                       // on each run. Heights reach up to 4 on squares that are 2 wide.
                       const double height = std::sin(x * 127 + y * 311) * 43758;
                       return Corner{x * 40, y * 40, (height - std::floor(height)) * 4};
                   }),
         0.16F, 16},
        {"boulders",  // the smallest hole between charts can turn over
         makeSheet(4, 4,
                   [](double x, double y) {
                       const auto noise = [&](double which) {
                           const double wave = std::sin(x * 127 + y * 311 + which * 74 + 1678) * 43758;
                           return wave - std::floor(wave);
                       };
                       return Corner{x * 20 + noise(1) * 4, y * 20 + noise(2) * 4, noise(3) * 5};
                   }),
         0.16F, 6},
        {"plane with a narrow strip",
         makeSheet(6, 6,
                   [](double x, double y) {
                       // Column 2 lies at 2 and column 3 at 3 - 0.9999 = 2.0001, which leaves a
                       // strip 0.0001 wide between squares of width 1.
                       return Corner{x < 0.4 ? x * 6 : x * 6 - 0.9999, y * 6, 0};
                   }),
         0, 1},
        {"faces hardly larger than what counts as one place",
         makeSheet(2, 2,
                   [](double x, double y) {
                       // The middle column moves from 0.5 to 0.00001, the very distance within
                       // which adjacencyOf joins corners, while the last one stays at 1.
                       return Corner{x > 0.5 ? x : x * 2e-5, y > 0.5 ? y : y * 2e-5, 0};
                   }),
         0.16F, 5},
        {"cone with a corner on the edge of another face",  // and twelve faces without area at its top
         makeSheet(12, 1,
                   [](double x, double y) {
                       // Column 7 moves onto the edge from the top to the rim corner of column 6:
                       // at half a turn and radius 0.5 its height is 1.5, midway between 3 and 0.
                       const bool isOnEdge = std::abs(x - 7 / 12.0) < 0.01;
                       const double turn = (isOnEdge ? 0.5 : x) * 2 * pi, radius = isOnEdge ? y / 2 : y;
                       return Corner{std::cos(turn) * radius, std::sin(turn) * radius, 3 - 3 * radius};
                   }),
         0.16F, 14},
    };
    for (const auto& [name, mesh, maxStretch, mostCharts] : cases) {
        SCOPED_TRACE(name);
        Atlas atlas;
        std::vector<DWORD> adjacency = adjacencyOf(*mesh);
        ASSERT_EQ(partition(*mesh, maxStretch, adjacency, atlas), S_OK);
        EXPECT_LE(atlas.count, mostCharts);
        EXPECT_LE(atlas.stretch, maxStretch + 1e-3F);
        ASSERT_EQ(atlas.charts.size(), mesh->GetNumFaces());

        const auto &before = static_cast<const Mesh&>(*mesh), &after = static_cast<const Mesh&>(*atlas.mesh);
        double area = 0;
        int mirrored = 0, moved = 0;
        for (size_t face = 0; face < atlas.charts.size(); ++face) {
            area += flatArea(atlas, face);
            mirrored += flatArea(atlas, face) < 0;
            for (size_t corner = face * 3; corner < face * 3 + 3; ++corner) {
                // Vertices may be split and renumbered where charts part, so positions are
                // compared corner by corner.
                const D3DXVECTOR3 a = before.position(before.corner(corner)), b = after.position(after.corner(corner));
                moved += std::hypot(a.x - b.x, a.y - b.y, a.z - b.z) > 1e-5;
            }
        }
        EXPECT_EQ(mirrored, 0);
        EXPECT_EQ(moved, 0);
        // If all texture places were zero, no face would count as mirrored or covered twice; this
        // catches that.
        EXPECT_GT(area, 0);
        // Charts are tested one at a time, since arranging them beside each other is the work of
        // D3DXUVAtlasPack.
        for (DWORD chart = 0; chart < atlas.count; ++chart) EXPECT_EQ(countCovered(atlas, chart), 0);

        for (size_t edge = 0; edge < adjacency.size(); ++edge) {
            DWORD& other = adjacency[edge];
            // Builds the adjacency to expect: links between different charts are cut, the others
            // stay. The comparison with 0xFFFFFFFF comes first because that value must not be used
            // as an index.
            if (other != 0xFFFFFFFF && atlas.charts[other] != atlas.charts[edge / 3]) other = 0xFFFFFFFF;
        }
        EXPECT_EQ(atlas.adjacency, adjacency);
    }
}

// Faces that lie side by side can have vertices of their own there, which differ in all but the position.
TEST(UVAtlas, KeepsAllButOneTexturePlace) {
    struct Painted {
        D3DXVECTOR3 position;
        D3DXVECTOR2 places[2];
    };
    ComPtr<ID3DXMesh> square;
    ASSERT_EQ(D3DXCreateMeshFVF(2, 6, D3DXMESH_SYSTEMMEM, D3DFVF_XYZ | D3DFVF_TEX2, nullptr, square.put()), S_OK);
    void* vertices = nullptr;
    DWORD* attributes = nullptr;
    square->LockVertexBuffer(0, &vertices);
    square->LockAttributeBuffer(0, &attributes);
    constexpr D3DXVECTOR3 corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    for (int i = 0; i < 6; ++i) static_cast<Painted*>(vertices)[i] = {corners[i], {{static_cast<float>(i), 7}, {}}};
    attributes[1] = 5;
    static_cast<Mesh&>(*square).setCorners(std::vector<uint32_t>{0, 1, 2, 3, 4, 5});

    ComPtr<ID3DXMesh> result;
    UINT charts = 0;
    // Texture index 1 is to be written, so the vertex numbers stored at index 0 must survive.
    // Vertices 1 and 3 coincide, as do 2 and 5, so the adjacency joins both faces into one chart.
    ASSERT_EQ(D3DXUVAtlasPartition(square.get(), 0, 0.16F, 1, adjacencyOf(*square).data(), nullptr, nullptr, nullptr, 0,
                                   nullptr, 0, result.put(), nullptr, nullptr, nullptr, nullptr, &charts),
              S_OK);
    EXPECT_EQ(charts, 1u);
    const auto& faces = static_cast<const Mesh&>(*result);
    for (size_t i = 0; i < 6; ++i) EXPECT_EQ(faces.texturePlace(faces.corner(i), 0).x, static_cast<float>(i));
    result->LockAttributeBuffer(D3DLOCK_READONLY, &attributes);
    EXPECT_EQ(attributes[0], 0u);
    EXPECT_EQ(attributes[1], 5u);
}

// Edges of the border must not all be compared with each other, whichever way the road leads.
TEST(UVAtlas, TakesLongRoadsQuickly) {
    constexpr uint32_t length = 60000;
    for (const bool turned : {false, true}) {
        const auto road = makeSheet(length, 1, [&](double x, double y) {
            const double along = x * length, across = y * 3 + std::sin(along * 7);
            // The quarter turn swaps the axes, so a search ordered along one axis alone would be
            // quick for only one of the roads. The border has 120002 edges, which make about 7
            // billion pairs.
            return turned ? Corner{-across, along, 0} : Corner{along, across, 0};
        });
        const std::vector<DWORD> adjacency = adjacencyOf(*road);
        Atlas atlas;
        const std::clock_t start = std::clock();  // the processor's time: other programs may be busy
        ASSERT_EQ(partition(*road, 0.16F, adjacency, atlas), S_OK);
        EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);  // a tenth; comparing all takes 25 seconds
    }
}

// Edges of a chart that can be unrolled are as long on the texture as they are in space.
TEST(UVAtlas, KeepsTheLengthsOfWhatUnrolls) {
    const auto mesh = makeTube(24);
    Atlas atlas;
    ASSERT_EQ(partition(*mesh, 0.16F, adjacencyOf(*mesh), atlas), S_OK);
    const auto& faces = static_cast<const Mesh&>(*mesh);
    for (size_t corner = 0; corner < atlas.charts.size() * 3; ++corner) {
        // Goes round within one face: 3 leads to 4, 4 to 5, and 5 back to 3.
        const size_t next = corner % 3 == 2 ? corner - 2 : corner + 1;
        const D3DXVECTOR3 a = faces.position(faces.corner(corner)), b = faces.position(faces.corner(next));
        const D3DXVECTOR2 from = atlas.place(corner), to = atlas.place(next);
        ASSERT_NEAR(std::hypot(to.x - from.x, to.y - from.y), std::hypot(b.x - a.x, b.y - a.y, b.z - a.z), 1e-3);
        ASSERT_GE(std::min(from.x, from.y), 0);
    }
}

TEST(UVAtlas, EndsChartsAtHardEdges) {
    const auto mesh = makeSheet(2, 1, [](double x, double y) { return Corner{x, y, 0}; });
    std::vector<DWORD> adjacency = adjacencyOf(*mesh);
    std::ranges::replace_if(
        adjacency, [](DWORD) { return true; }, 0xFFFFFFFF);
    // The diagonal has to be entered from both sides, as edge 1 of face 0 and edge 2 of face 1.
    adjacency[0 * 3 + 1] = 1;  // only the first square stays whole
    adjacency[1 * 3 + 2] = 0;
    Atlas atlas;
    ASSERT_EQ(partition(*mesh, 1, adjacency, atlas), S_OK);
    EXPECT_EQ(atlas.count, 3u);
    EXPECT_EQ(atlas.charts[0], atlas.charts[1]);
    EXPECT_NE(atlas.charts[2], atlas.charts[3]);
    // Charts share no vertices: the whole square takes 4 and the two single faces 3 each, where
    // the sheet had 6 in all.
    EXPECT_EQ(atlas.mesh->GetNumVertices(), 10u);
}

TEST(UVAtlas, GivesMoreRoomToFacesWithMoreToShow) {
    const auto mesh = makeSheet(20, 10, [](double x, double y) { return Corner{x * 2, y, 0}; });
    // Three floats per face stand for the symmetric matrix (a, b; b, c). With 9 in place of 1 the
    // signal changes three times as much over the same length.
    std::vector<std::array<float, 3>> metric(mesh->GetNumFaces(), {1, 0, 1});
    for (size_t face = 0; face < metric.size(); ++face) {
        if (face % 40 < 20) metric[face] = {9, 0, 9};  // the left half
    }
    Atlas atlas;
    ASSERT_EQ(partition(*mesh, 0.16F, adjacencyOf(*mesh), atlas, metric[0].data()), S_OK);
    double busy = 0, plain = 0;
    for (size_t face = 0; face < metric.size(); ++face) (face % 40 < 20 ? busy : plain) += flatArea(atlas, face);
    EXPECT_EQ(atlas.count, 1u);
    // Both halves have an area of 1 in space, so a difference between the sums comes from the
    // metric.
    EXPECT_GT(busy, plain * 1.4);
    EXPECT_LE(atlas.stretch, 0.16F);
}

// A face on its own cannot lend room to others: it lies with its true area, whatever it shows.
TEST(UVAtlas, KeepsFacesThatShowMuchAlone) {
    const auto mesh = makeSheet(40, 20, [](double x, double y) { return Corner{x * 40, y * 20, 0}; });
    std::vector<std::array<float, 3>> metric(mesh->GetNumFaces());
    for (size_t face = 0; face < metric.size(); ++face) {
        const double turn = static_cast<double>(face);
        const double a = std::exp(6 * std::sin(turn)), c = std::exp(6 * std::sin(turn * 1.7));
        // b is never larger than sqrt(a * c) in size, so a * c - b * b does not fall below zero
        // and the matrix stays a possible metric, even as a and c range from about 0.0025 to 403.
        metric[face] = {static_cast<float>(a), static_cast<float>(std::sin(turn * 2.3) * std::sqrt(a * c)),
                        static_cast<float>(c)};
    }
    Atlas atlas;
    // Without neighbours each face becomes its own chart. The squares have sides of 1, hence the
    // area of 0.5 below.
    ASSERT_EQ(partition(*mesh, 0.16F, std::vector<DWORD>(metric.size() * 3, 0xFFFFFFFF), atlas, metric[0].data()),
              S_OK);
    for (size_t face = 0; face < metric.size(); ++face) ASSERT_NEAR(flatArea(atlas, face), 0.5, 1e-4) << face;
}

TEST(UVAtlas, RefusesWhatIsNoSurface) {
    const auto flat = [](double x, double y) { return Corner{x, y, 0}; };
    Atlas atlas;
    const auto mesh = makeSheet(2, 1, flat);
    for (const DWORD wrong : {0u, 3u, 4u}) {  // itself, one that lies elsewhere, one that does not exist
        std::vector<DWORD> adjacency = adjacencyOf(*mesh);
        // Entry 0 belongs to an edge on the border of the sheet, where 0xFFFFFFFF is right. The
        // sheet has faces 0 to 3.
        adjacency[0] = wrong;
        EXPECT_EQ(partition(*mesh, 0.16F, adjacency, atlas), D3DERR_INVALIDCALL) << wrong;
    }
    std::vector<DWORD> shifted = adjacencyOf(*mesh);
    // Each entry now stands one edge too early, so the face numbers exist but do not fit their
    // edges.
    std::ranges::rotate(shifted, shifted.begin() + 1);
    EXPECT_EQ(partition(*mesh, 0.16F, shifted, atlas), D3DERR_INVALIDCALL);
    const auto broken = makeSheet(1, 1, [](double x, double y) { return Corner{x, y, x > 0 ? NAN : 0}; });
    EXPECT_EQ(partition(*broken, 0.16F, std::vector<DWORD>(6, 0xFFFFFFFF), atlas), D3DERR_INVALIDCALL);
    // Faces without area are none of the callers' fault.
    const auto line = makeSheet(4, 4, [](double x, double) { return Corner{x, 0, 0}; });
    EXPECT_EQ(partition(*line, 0.16F, std::vector<DWORD>(96, 0xFFFFFFFF), atlas), S_OK);
}

// A face of 2 by 3 shows a picture of 16 by 16 texels, or a part of it.
TEST(SignalMetric, MeasuresHowMuchThePictureChangesAlongTheFace) {
    const auto mesh = makeSheet(1, 1, [](double x, double y) { return Corner{x * 2, 0, y * 3}; });
    // The 16 texels span 2 units to the right, or 8 per unit, so a change of 1 per texel gives a =
    // 8 * 8 = 64. Downwards there are 16 / 3 per unit, which gives c = 256 / 9, and b is the
    // product of the two slopes.
    const struct {
        float right, down;  // change of the signal per texel
        float a, b, c;      // for the face whose first edge runs to the right
    } cases[] = {
        {0, 0, 0, 0, 0},
        {1, 0, 64, 0, 0},
        {0, 1, 0, 0, 256 / 9.F},
        {1, 1, 64, 8 * 16 / 3.F, 256 / 9.F},
    };
    for (const auto& [right, down, a, b, c] : cases) {
        constexpr UINT edge = 16;
        std::vector<std::array<float, 4>> texels(edge * edge);
        for (UINT i = 0; i < texels.size(); ++i) {
            const float value = static_cast<float>(i % edge) * right + static_cast<float>(i / edge) * down;
            texels[i] = {0, value, 5, value * 100};  // the last number does not count
        }
        ComPtr<ID3DXBuffer> metric;
        ASSERT_EQ(D3DXComputeIMTFromPerTexelSignal(mesh.get(), 0, texels[0].data(), edge, edge, 3, 4, 0, nullptr,
                                                   nullptr, metric.put()),
                  S_OK);
        ASSERT_EQ(metric->GetBufferSize(), 2 * 3 * sizeof(float));
        const auto* found = static_cast<const float*>(metric->GetBufferPointer());
        // Only the first face is compared, because the first edge of the second runs along y and
        // would give the numbers for other axes.
        EXPECT_NEAR(found[0], a, 1e-3);
        EXPECT_NEAR(found[1], b, 1e-3);
        EXPECT_NEAR(found[2], c, 1e-3);
    }
}
