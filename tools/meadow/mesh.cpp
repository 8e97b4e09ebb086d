/*
 * Turns the measures of a grown plant into triangles, and a mesh into the text that hosts import.
 * A plant with sides becomes a closed ring of walls, any other a set of upright panels cut to the
 * outline of its growth. Both builders append vertices row by row and find the row before or after
 * by index, so the order of the vertices must match the faces. `describe` then rounds the numbers
 * and hands them on.
 */
#include "mesh.h"

#include "foundation/math.h"
#include "host/meshdescription.h"
#include "samples/noise.h"

#include <numbers>

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Pictures of the plant, around its middle. No two stand in one plane, and together they lean to no side.
MeshSource makePanels(const Plant& plant, const Growth& growth) {
    const std::vector<float> outline = growth.outline(plant.pieces);
    const CVector2& size = growth.size();
    MeshSource mesh;
    for (uint32_t panel = 0; panel < plant.panels; ++panel) {
        const auto count = static_cast<float>(plant.panels), pieces = static_cast<float>(plant.pieces);
        // Each panel turns by half a circle and a share of another. With 3 panels the turns are 0,
        // 240 and 480 degrees, the last being 120, so they point evenly to all sides.
        const float turn = pi * static_cast<float>(panel) * (count + 1) / count;
        const CVector3 outwards = {std::sin(turn), 0, std::cos(turn)};
        // Each second panel runs the other way, which mirrors its picture and turns its front
        // around.
        const CVector3 side = CVector3{outwards.z, 0, -outwards.x} * (panel % 2 ? -1.0f : 1.0f);
        CVector3 middle = outwards * plant.apart;
        for (uint32_t row = 0; row <= plant.pieces; ++row) {
            const float height = static_cast<float>(row) / pieces;
            const auto first = static_cast<uint32_t>(mesh.vertices.size());
            // `reach` is in metres from the middle of the picture, so half of size.x to either
            // side gives 0 and 1. Each row adds two vertices, which is why the next one starts at
            // first + 2.
            for (const float reach : {-outline[row], outline[row]})
                mesh.vertices.push_back({middle + side * reach, {0.5f + reach / size.x, 1 - height}});
            if (row < plant.pieces) {
                mesh.faces.push_back({first, first + 2, first + 3});
                mesh.faces.push_back({first, first + 3, first + 1});
            }
            // The angle is taken at the middle of the piece: with 2 pieces, a lean of 10 and a
            // bend of 20 they stand at 15 and 25 degrees. Each step is size.y / pieces long
            // however it leans, so bending does not stretch the plant.
            const float lean = (plant.lean + plant.bend * (height + 0.5f / pieces)) * pi / 180;
            middle += (outwards * std::sin(lean) + CVector3{0, std::cos(lean), 0}) * (size.y / pieces);
        }
    }
    return mesh;
}

// The picture runs around it, from its foot, a little below the ground, to its top.
MeshSource makeStone(const Plant& plant, const Growth& growth) {
    struct Ring {
        float height, radius;
    };
    const CVector2& size = growth.size();
    constexpr Ring rings[] = {{-0.1f, 0.46f}, {0.35f, 0.5f}, {0.8f, 0.38f}, {1, 0.1f}};
    MeshSource mesh;
    for (const Ring& ring : rings) {
        // The index where the ring below starts. With 6 sides a ring has 7 vertices, so the second
        // ring finds 0 and the third 7. For the first ring the number wraps around, but it is not
        // used.
        const auto below = static_cast<uint32_t>(mesh.vertices.size()) - plant.sides - 1;
        // One vertex more than there are sides: the last lies where the first does, but has 1 and
        // not 0 as its place in the picture.
        for (uint32_t side = 0; side <= plant.sides; ++side) {
            // The modulo gives the last vertex the random numbers of the first, or the stone would
            // have a gap there. As the ring plays no part, a bulge runs from the foot to the top.
            const auto corner = static_cast<int32_t>(side % plant.sides);
            const float around = static_cast<float>(side) / static_cast<float>(plant.sides);
            const float radius = ring.radius * (0.8f + 0.35f * random(corner, 0, 1)), turn = 2 * pi * around;
            const float height = ring.height * (0.85f + 0.3f * random(corner, 1, 1));
            mesh.vertices.push_back(
                {{radius * size.x * std::cos(turn), height * size.y, radius * size.x * 0.75f * std::sin(turn)},
                 {around, std::min(1 - ring.height, 1.0f)}});
            // The first ring has nothing below it, and the extra vertex has no neighbour to its
            // right.
            if (&ring == rings || side == plant.sides) continue;
            const uint32_t from = below + side, above = from + plant.sides + 1;
            mesh.faces.push_back({from, above, above + 1});
            mesh.faces.push_back({from, above + 1, from + 1});
        }
    }
    return mesh;
}

}  // namespace

MeshSource shapePlant(const Plant& plant, const Growth& growth) {
    return plant.sides > 0 ? makeStone(plant, growth) : makePanels(plant, growth);
}

std::string MeshSource::describe(const std::string& texture) const {
    host::MeshDescription description = {.materials = {{texture, texture + ".tga"}}};
    // Four decimals keep the text short: 0.33333334 becomes 0.3333.
    const auto shorter = [](float value) { return std::round(value * 10000) / 10000; };
    for (const Vertex& vertex : vertices) {
        description.positions.push_back(eachComponent(shorter, vertex.position));
        // Panels and stones set no normal, so theirs point straight up.
        description.normals.push_back(eachComponent(shorter, vertex.normal));
    }
    // Position and normal share an index, as the loop above adds one of each per vertex.
    const auto corner = [&](uint32_t vertex) {
        return host::MeshDescription::Corner{vertex, vertex, eachComponent(shorter, vertices[vertex].coordinates)};
    };
    for (const auto& [a, b, c] : faces) description.faces.push_back({{corner(a), corner(b), corner(c)}});
    return description.text();
}
