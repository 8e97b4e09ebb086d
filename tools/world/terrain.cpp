/*
 * Builds a mesh of ground from a picture of heights. Grid lines are laid along x and z, close
 * together in the near part and ever wider outside it, and each cell between them becomes a face
 * with four corners. Heights and normals come from the same smoothed lookup, so cells that share a
 * corner agree there. Cells that lie wholly in the hidden part are left out.
 */
#include "terrain.h"

#include "foundation/math.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace shapes {

namespace {

// Pictures have but 256 heights. The mean of the sixteen texels around a place makes slopes of these steps.
float findHeight(const Terrain& terrain, float x, float z) {
    const CVector3 &low = terrain.space.min, &high = terrain.space.max;
    const auto [width, height, rgba] = std::tie(terrain.heights.width, terrain.heights.height, terrain.heights.rgba);
    // Weights of a cubic B-spline for four texels in a row. They add up to 1 and none is negative,
    // so a height cannot leave the space. For a rest of 0 they are 1/6, 4/6, 1/6 and 0.
    const auto weigh = [](float rest) {
        const float a = 1 - rest, b = rest;
        return std::array{a * a * a / 6, (4 - 6 * b * b + 3 * b * b * b) / 6, (4 - 6 * a * a + 3 * a * a * a) / 6,
                          b * b * b / 6};
    };
    // Texels have their centres at halves, hence the 0.5. Rows count from the north, where z is
    // highest.
    const float column = (x - low.x) / (high.x - low.x) * static_cast<float>(width) - 0.5f,
                row = (high.z - z) / (high.z - low.z) * static_cast<float>(height) - 0.5f;
    const float left = std::floor(column), upper = std::floor(row);
    const auto across = weigh(column - left), down = weigh(row - upper);
    float light = 0;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) {
            // The four texels go from one before the place to two after it. Beyond the border its
            // last texel is repeated.
            const int u = std::clamp(static_cast<int>(left) + j - 1, 0, static_cast<int>(width) - 1),
                      v = std::clamp(static_cast<int>(upper) + i - 1, 0, static_cast<int>(height) - 1);
            // Only the first of a texel's four bytes counts.
            light += across[static_cast<size_t>(j)] * down[static_cast<size_t>(i)] *
                     static_cast<float>(rgba[(static_cast<size_t>(v) * width + static_cast<size_t>(u)) * 4]);
        }
    return low.y + (high.y - low.y) * light / 255;
}

// Where the cells begin along one side: the farther away, the larger they are.
std::vector<float> layLines(float from, float to, float nearFrom, float nearTo, float cell) {
    constexpr float growth = 1.14f;
    nearFrom = std::clamp(nearFrom, from, to), nearTo = std::clamp(nearTo, from, to);
    // Rounded up, so that no cell here is larger than asked for: 10 metres with cells of 3 become
    // four of 2.5.
    const int count = std::max(1, static_cast<int>(std::ceil((nearTo - nearFrom) / cell)));
    std::vector<float> lines;
    for (int i = 0; i <= count; ++i)
        lines.push_back(nearFrom + (nearTo - nearFrom) * static_cast<float>(i) / static_cast<float>(count));
    // With a cell of 1 the steps are 1, 1.14, 1.2996 and so on; the last one is cut short to end
    // exactly at the border.
    for (float step = cell; lines.back() < to; step *= growth) lines.push_back(std::min(lines.back() + step, to));
    // Turned around so that the same growth can go on at the low end, then turned back into rising
    // order.
    std::ranges::reverse(lines);
    for (float step = cell; lines.back() > from; step *= growth) lines.push_back(std::max(lines.back() - step, from));
    std::ranges::reverse(lines);
    return lines;
}

}  // namespace

void addTerrain(MeshBuilder& builder, const Terrain& terrain) {
    const auto& [low, high] = terrain.space;
    // The lookup of heights divides by the extent of the space, and with a cell of 0 the steps in
    // layLines would never get anywhere.
    if (terrain.heights.width == 0 || terrain.cell <= 0 || low.x >= high.x || low.z >= high.z)
        throw std::runtime_error("ground without a size");
    const auto& [first, last] = terrain.part;
    const std::vector<float> columns = layLines(first.x, last.x, terrain.near.min.x, terrain.near.max.x, terrain.cell);
    const std::vector<float> rows = layLines(first.z, last.z, terrain.near.min.z, terrain.near.max.z, terrain.cell);
    const auto vertexAt = [&](float x, float z) {
        const float reach = terrain.cell / 2;
        // Differences over one cell's width, centred on the corner. A rise of 2 to the east over a
        // width of 2 gives (-2, 2, 0), a normal that leans west by 45 degrees.
        const float east = findHeight(terrain, x + reach, z) - findHeight(terrain, x - reach, z),
                    north = findHeight(terrain, x, z + reach) - findHeight(terrain, x, z - reach);
        return Vertex{{x, findHeight(terrain, x, z), z},
                      normalizeVector3({-east, 2 * reach, -north}),
                      {(x - first.x) / (last.x - first.x), (last.z - z) / (last.z - first.z)}};
    };
    // A cell that is only partly covered stays, so the ground reaches up to what stands on it
    // without a gap.
    const auto isHidden = [&](float west, float south, float east, float north) {
        return west >= terrain.hidden.min.x && east <= terrain.hidden.max.x && south >= terrain.hidden.min.z &&
               north <= terrain.hidden.max.z;
    };
    for (size_t row = 0; row + 1 < rows.size(); ++row)
        for (size_t column = 0; column + 1 < columns.size(); ++column) {
            const float west = columns[column], east = columns[column + 1], south = rows[row], north = rows[row + 1];
            if (isHidden(west, south, east, north)) continue;
            const Vertex corners[] = {vertexAt(west, north), vertexAt(east, north), vertexAt(east, south),
                                      vertexAt(west, south)};
            builder.addFace(corners);
        }
}

}  // namespace shapes
