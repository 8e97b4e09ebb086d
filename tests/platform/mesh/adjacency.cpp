/*
 * Checks mesh::findAdjacency, which takes positions, three indices per face and a distance within
 * which corners count as one. The result has three entries per face: entry face * 3 + i names the
 * face across the edge from corner i to the next, or noFace. The first test goes through the rules
 * on small hand-made meshes, the second moves a pair of faces to random places.
 */
#include "mesh/adjacency.h"

#include <gtest/gtest.h>

#include <random>

using mesh::noFace;

TEST(Adjacency, JoinsFacesWhoseEdgesMeet) {
    // Two triangles of a square, each with corners of its own, half a millimetre apart.
    const std::vector<D3DXVECTOR3> square = {{0, 0, 0},       {0, 1, 0},       {1, 0, 0},
                                             {1, 0.0005f, 0}, {0, 1.0005f, 0}, {1, 1, 0}};
    const struct {
        const char* name;
        std::vector<uint32_t> indices;
        float epsilon;
        // In "near enough", entry 1 is the edge from corner 1 to corner 2 of face 0, and entry 3
        // is the edge from 3 to 4 of face 1. They join because they run in opposite directions.
        // Where three faces share an edge, the first two pair up and the third stays alone.
        std::vector<DWORD> expected;
    } cases[] = {
        {"apart", {0, 1, 2, 3, 4, 5}, 0, {noFace, noFace, noFace, noFace, noFace, noFace}},
        {"near enough", {0, 1, 2, 3, 4, 5}, 0.001f, {noFace, 1, noFace, 0, noFace, noFace}},
        {"same corners", {0, 1, 2, 2, 1, 5}, 0, {noFace, 1, noFace, 0, noFace, noFace}},
        {"running the same way", {0, 1, 2, 1, 2, 5}, 0, {noFace, noFace, noFace, noFace, noFace, noFace}},
        {"a face without area between them",
         {0, 1, 2, 1, 1, 2, 2, 1, 5},
         0,
         {noFace, 2, noFace, noFace, noFace, noFace, 0, noFace, noFace}},
        {"three at an edge",
         {0, 1, 2, 2, 1, 5, 2, 1, 4},
         0,
         {noFace, 1, noFace, 0, noFace, noFace, noFace, noFace, noFace}},
    };
    for (const auto& [name, indices, epsilon, expected] : cases) {
        EXPECT_EQ(mesh::findAdjacency(square, indices, epsilon), expected) << name;
    }
}

// Each pair of neighbours is found whatever cells of the search their corners fall into, also far from the origin and
// for coordinates that are no numbers.
TEST(Adjacency, DoesNotDependOnThePlace) {
    // A fixed seed repeats the same places in each run.
    std::mt19937 random(1);
    for (const float distance : {0.0f, -7.0f, 1000.0f}) {
        // A corner moves by at most 0.0005 along an axis, about 0.00087 in all, which stays well
        // below the epsilon of 0.002.
        std::uniform_real_distribution<float> place(distance, distance + 1), shift(-0.0005f, 0.0005f);
        for (int round = 0; round < 200; ++round) {
            const D3DXVECTOR3 a = {place(random), place(random), place(random)}, b = {a.x + 1, a.y, a.z};
            const auto beside = [&](const D3DXVECTOR3& p) {
                return D3DXVECTOR3{p.x + shift(random), p.y + shift(random), p.z + shift(random)};
            };
            const std::vector<D3DXVECTOR3> positions = {a,         b,         {a.x, a.y + 1, a.z},
                                                        beside(b), beside(a), {a.x, a.y - 1, a.z}};
            ASSERT_EQ(mesh::findAdjacency(positions, std::vector<uint32_t>{0, 1, 2, 3, 4, 5}, 0.002f),
                      (std::vector<DWORD>{1, noFace, noFace, 0, noFace, noFace}));
        }
    }
    // Even 1e30 is finite but, divided by the epsilon of 1e-6, far beyond the range of a 64 bit
    // integer.
    const std::vector<D3DXVECTOR3> odd = {{NAN, 0, 0}, {INFINITY, 1, 0}, {1e30f, 0, 0}};
    EXPECT_EQ(mesh::findAdjacency(odd, std::vector<uint32_t>{0, 1, 2}, 1e-6f), std::vector<DWORD>(3, noFace));
}
