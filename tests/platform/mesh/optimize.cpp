/*
 * Tests D3DXOptimizeFaces and D3DXOptimizeVertices, which change no indices but return a table
 * from old to new numbers. The large test applies the table to a shuffled grid and counts with
 * misses how often a small vertex cache has to compute a vertex, before and after. The small ones
 * fix the order of equal faces, the numbering of vertices and the refusal of bad input.
 */
#include <d3dx9.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>

namespace {

// A grid of quads whose faces come in a random order, with some faces twice and some without area.
std::vector<uint32_t> shuffledGrid(uint32_t edge) {
    // edge counts vertices, so a row has edge - 1 quads of two triangles each.
    std::vector<std::array<uint32_t, 3>> faces;
    for (uint32_t y = 0; y + 1 < edge; ++y) {
        for (uint32_t x = 0; x + 1 < edge; ++x) {
            const uint32_t corner = y * edge + x;
            faces.push_back({corner, corner + edge, corner + 1});
            faces.push_back({corner + 1, corner + edge, corner + edge + 1});
            if (x % 7 == 0) faces.push_back(faces.back());
            if (x % 11 == 0) faces.push_back({corner, corner, corner + 1});
        }
    }
    std::ranges::shuffle(faces, std::mt19937(1));
    std::vector<uint32_t> indices;
    for (const auto& face : faces) indices.insert(indices.end(), face.begin(), face.end());
    return indices;
}

// Vertices that a graphics card with room for 16 has to compute, for each face.
double misses(const std::vector<uint32_t>& indices) {
    std::deque<uint32_t> cache;
    double computed = 0;
    for (const uint32_t vertex : indices) {
        // A hit does not move the vertex to the back: the cache drops the oldest entry, not the
        // one unused for longest.
        if (std::ranges::find(cache, vertex) != cache.end()) continue;
        cache.push_back(vertex);
        if (cache.size() > 16) cache.pop_front();
        ++computed;
    }
    return computed * 3 / indices.size();
}

}  // namespace

TEST(OptimizeFaces, IsAPermutationThatServesTheVertexCache) {
    constexpr uint32_t edge = 60, vertices = edge * edge;
    const std::vector<uint32_t> indices = shuffledGrid(edge);
    const auto faces = static_cast<uint32_t>(indices.size() / 3);
    // Starts with a number that is no valid face, so an entry left unwritten fails the check
    // below.
    std::vector<DWORD> remap(faces, faces);
    ASSERT_EQ(D3DXOptimizeFaces(indices.data(), faces, vertices, TRUE, remap.data()), S_OK);

    // No index reaches this value, so it marks places still free. If no face lands outside or on a
    // taken place, the table is a permutation.
    std::vector<uint32_t> moved(indices.size(), vertices);
    for (uint32_t face = 0; face < faces; ++face) {
        ASSERT_LT(remap[face], faces);
        ASSERT_EQ(moved[remap[face] * 3], vertices) << "two faces at one place";
        std::copy_n(&indices[face * 3], 3, &moved[remap[face] * 3]);
    }
    EXPECT_GT(misses(indices), 2);
    EXPECT_LT(misses(moved), 0.8);

    // 60 * 60 = 3600 vertices fit into 16 bits, and the width of the indices must not change the
    // result.
    const std::vector<uint16_t> narrow(indices.begin(), indices.end());
    std::vector<DWORD> narrowRemap(faces);
    ASSERT_EQ(D3DXOptimizeFaces(narrow.data(), faces, vertices, FALSE, narrowRemap.data()), S_OK);
    EXPECT_EQ(narrowRemap, remap);
}

TEST(OptimizeFaces, KeepsTheOrderOfEqualFaces) {
    // Faces 0, 2 and 4 are equal, and so are 3 and 5, which have no area.
    const std::vector<uint32_t> indices = {0, 1, 2, 2, 1, 3, 0, 1, 2, 3, 3, 3, 0, 1, 2, 3, 3, 3};
    std::vector<DWORD> remap(6);
    ASSERT_EQ(D3DXOptimizeFaces(indices.data(), 6, 4, TRUE, remap.data()), S_OK);
    EXPECT_LT(remap[0], remap[2]);
    EXPECT_LT(remap[2], remap[4]);
    EXPECT_LT(remap[3], remap[5]);
}

TEST(OptimizeVertices, NumbersThemAsTheyAreUsed) {
    const std::vector<uint16_t> indices = {4, 2, 5, 5, 2, 0};
    std::vector<DWORD> remap(6);
    ASSERT_EQ(D3DXOptimizeVertices(indices.data(), 2, 6, FALSE, remap.data()), S_OK);
    constexpr DWORD unused = 0xFFFFFFFF;
    // Reading the indices in order, 4 becomes 0, 2 becomes 1, 5 becomes 2 and 0 becomes 3. The
    // vertices 1 and 3 are not used.
    EXPECT_EQ(remap, (std::vector<DWORD>{3, unused, 1, unused, 0, 2}));
}

TEST(OptimizeFaces, RefusesWhatIsNoMesh) {
    const std::vector<uint32_t> indices = {0, 1, 7};
    DWORD remap[8];
    for (const auto optimize : {D3DXOptimizeFaces, D3DXOptimizeVertices}) {
        EXPECT_EQ(optimize(indices.data(), 1, 7, TRUE, remap), D3DERR_INVALIDCALL) << "a vertex that does not exist";
        EXPECT_EQ(optimize(indices.data(), 0, 7, TRUE, remap), D3DERR_INVALIDCALL) << "no face";
    }
}
