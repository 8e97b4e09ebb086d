#include "mesh/adjacency.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <unordered_map>

namespace mesh {
namespace {

// Finds vertices by their place. Space is divided into cells larger than the distance that still counts as equal, so
// that what is near a point lies in its own cell, or in the next one when the point is close to the border.
class PointIndex {
public:
    PointIndex(float epsilon, size_t points) : epsilon_(epsilon) { cells_.reserve(points); }

    // The first vertex at this place, which is `vertex` itself when there was none.
    uint32_t find(const D3DXVECTOR3& point, uint32_t vertex) {
        const Cell low = cellOf(point, -epsilon_), high = cellOf(point, epsilon_);
        for (const double x : {low.x, high.x}) {
            for (const double y : {low.y, high.y}) {
                for (const double z : {low.z, high.z}) {
                    const auto [first, last] = cells_.equal_range({x, y, z});
                    for (auto known = first; known != last; ++known) {
                        if (isNear(known->second.point, point)) return known->second.vertex;
                    }
                    if (low.z == high.z) break;
                }
                if (low.y == high.y) break;
            }
            if (low.x == high.x) break;
        }
        cells_.insert({cellOf(point, 0), {point, vertex}});
        return vertex;
    }

private:
    struct Cell {
        double x, y, z;
        bool operator==(const Cell&) const = default;
    };
    struct Hash {
        size_t operator()(const Cell& cell) const {
            const std::hash<double> hash;
            return (hash(cell.x) * 31 + hash(cell.y)) * 31 + hash(cell.z);
        }
    };
    struct Entry {
        D3DXVECTOR3 point;
        uint32_t vertex;
    };

    Cell cellOf(const D3DXVECTOR3& point, double offset) const {
        if (epsilon_ <= 0) return {point.x, point.y, point.z};
        const double size = 4 * epsilon_;
        return {std::floor((point.x + offset) / size), std::floor((point.y + offset) / size),
                std::floor((point.z + offset) / size)};
    }

    bool isNear(const D3DXVECTOR3& a, const D3DXVECTOR3& b) const {
        return std::hypot(a.x - b.x, a.y - b.y, a.z - b.z) <= epsilon_;
    }

    double epsilon_;
    std::unordered_multimap<Cell, Entry, Hash> cells_;
};

struct Edge {
    uint32_t low, high;  // its vertices
    bool rising;         // runs from the low to the high one
    uint32_t corner;     // where it starts, counted over all faces
};

}  // namespace

std::vector<DWORD> findAdjacency(std::span<const D3DXVECTOR3> positions, std::span<const uint32_t> indices,
                                 float epsilon) {
    PointIndex index(epsilon, positions.size());
    std::vector<uint32_t> places(positions.size());
    for (uint32_t vertex = 0; vertex < positions.size(); ++vertex) {
        places[vertex] = index.find(positions[vertex], vertex);
    }

    std::vector<Edge> edges;
    edges.reserve(indices.size());
    for (uint32_t face = 0; face + 2 < indices.size(); face += 3) {
        const uint32_t corners[3] = {places[indices[face]], places[indices[face + 1]], places[indices[face + 2]]};
        // A face without area would be its own neighbour.
        if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
        for (uint32_t i = 0; i < 3; ++i) {
            const auto [low, high] = std::minmax({corners[i], corners[(i + 1) % 3]});
            edges.push_back({low, high, low == corners[i], face + i});
        }
    }
    std::ranges::sort(edges, {},
                      [](const Edge& edge) { return std::tuple(edge.low, edge.high, edge.rising, edge.corner); });

    std::vector<DWORD> neighbours(indices.size(), noFace);
    for (auto first = edges.begin(); first != edges.end();) {
        const auto sameEdge = [&](const Edge& edge) { return edge.low == first->low && edge.high == first->high; };
        const auto last = std::find_if_not(first, edges.end(), sameEdge);
        const auto rising = std::find_if(first, last, [](const Edge& edge) { return edge.rising; });
        for (auto down = first, up = rising; down != rising && up != last; ++down, ++up) {
            neighbours[down->corner] = up->corner / 3;
            neighbours[up->corner] = down->corner / 3;
        }
        first = last;
    }
    return neighbours;
}

}  // namespace mesh
