#pragma once

#include "norvane/base.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

// Calls `visit(x, y)` for each whole-numbered position in a triangle, row by row, until it returns true; the result
// tells whether it did. The order of the corners does not matter.
//
// Corners snap to sixteenths. Positions on an edge count, so triangles that share an edge both visit what lies on it;
// only the last column and row that a triangle touches stay out. Not finite or immense triangles have no positions.
template <typename Visit>
bool rasterizeTriangle(const CVector2& p0, const CVector2& p1, const CVector2& p2, Visit&& visit) {
    constexpr float farthest = 1 << 27;   // so that sixteenths fit 32 bits, and products of them 64
    constexpr int64_t longest = 1 << 20;  // a side of the triangle's box, in sixteenths: more would take minutes
    const CVector2* corners[] = {&p0, &p1, &p2};
    int64_t x[3], y[3];
    for (int i = 0; i < 3; ++i) {
        if (!(std::abs(corners[i]->x) < farthest && std::abs(corners[i]->y) < farthest)) return false;
        x[i] = static_cast<int64_t>(std::floor(corners[i]->x * 16 + 0.5f));
        y[i] = static_cast<int64_t>(std::floor(corners[i]->y * 16 + 0.5f));
    }
    const auto [left, right] = std::minmax({x[0], x[1], x[2]});
    const auto [top, bottom] = std::minmax({y[0], y[1], y[2]});
    if (right - left > longest || bottom - top > longest) return false;
    const int64_t area = (x[1] - x[0]) * (y[2] - y[0]) - (x[2] - x[0]) * (y[1] - y[0]);
    if (area == 0) return false;

    // A position is on the inner side of an edge where a * x + b * y <= c.
    struct Edge {
        int64_t a, b, c;
    };
    const auto edge = [&, side = area > 0 ? 1 : -1](int from, int to) {
        const int64_t a = side * (y[to] - y[from]), b = side * (x[from] - x[to]);
        const bool wider = a > 0 || (a == 0 && b < 0);
        return Edge{a, b, a * x[from] + b * y[from] + wider};
    };
    const Edge edges[] = {edge(0, 1), edge(1, 2), edge(2, 0)};
    const auto isInside = [&](int64_t column, int64_t row) {
        return std::ranges::all_of(edges, [&](const Edge& e) { return 16 * (e.a * column + e.b * row) <= e.c; });
    };
    for (int64_t row = top >> 4; row < (bottom + 15) >> 4; ++row) {
        for (int64_t column = left >> 4; column < (right + 15) >> 4; ++column) {
            if (isInside(column, row) && visit(static_cast<int32_t>(column), static_cast<int32_t>(row))) return true;
        }
    }
    return false;
}

// Calls `visit(x, y, weights)` for the whole-numbered positions that the edges of a triangle are read from: those that
// a point of an edge lies between. The weights of the corners tell the point. Some positions come more than once.
template <typename Visit>
void forEachTexelAtEdges(const std::array<CVector2, 3>& corners, Visit&& visit) {
    constexpr float farthest = 1 << 16;   // from the origin: more would take minutes
    constexpr float nothing = 1.0f / 64;  // what is read with less weight does not count, or rounding would add it
    const auto isNear = [](const CVector2& p) { return std::abs(p.x) < farthest && std::abs(p.y) < farthest; };
    if (!std::ranges::all_of(corners, isNear)) return;
    for (size_t i = 0; i < 3; ++i) {
        const size_t next = (i + 1) % 3;
        const CVector2 &from = corners[i], &to = corners[next];
        const float longest = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
        const int steps = static_cast<int>(longest * 2) + 1;  // half a texel at most
        const float wayX = to.x - from.x, wayY = to.y - from.y, square = wayX * wayX + wayY * wayY;
        // Not with the point of the step that comes to a position first: light would move along the edge.
        const auto visitNearest = [&](int32_t x, int32_t y) {
            const float along = (static_cast<float>(x) - from.x) * wayX + (static_cast<float>(y) - from.y) * wayY;
            CVector3 weights;
            weights[next] = square > 0 ? std::clamp(along / square, 0.0f, 1.0f) : 0;
            weights[i] = 1 - weights[next];
            visit(x, y, weights);
        };
        for (int step = 0; step <= steps; ++step) {
            const float part = static_cast<float>(step) / static_cast<float>(steps);
            const float x = from.x + wayX * part, y = from.y + wayY * part;
            const auto left = static_cast<int32_t>(std::floor(x + nothing)),
                       right = static_cast<int32_t>(std::ceil(x - nothing));
            const auto top = static_cast<int32_t>(std::floor(y + nothing)),
                       bottom = static_cast<int32_t>(std::ceil(y - nothing));
            for (int32_t row = top; row <= bottom; ++row)
                for (int32_t column = left; column <= right; ++column) visitNearest(column, row);
        }
    }
}
