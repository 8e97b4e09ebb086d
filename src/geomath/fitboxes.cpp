#include "geomath/fitboxes.h"

#include "geomath/convexhull.h"
#include "geomath/eigensymmetric3.h"

namespace {

// How points spread about their mean, divided by the largest spread along an axis of the world: squares of large
// coordinates fit into no float.
CMatrix3 relativeCovariance(std::span<const CVector3> points, const double (&mean)[3]) {
    double sums[3][3] = {};
    for (const CVector3& point : points) {
        for (int a = 0; a < 3; ++a) {
            for (int b = a; b < 3; ++b) sums[a][b] += (point[a] - mean[a]) * (point[b] - mean[b]);
        }
    }
    CMatrix3 covariance;
    const double largest = std::max({sums[0][0], sums[1][1], sums[2][2]});
    const double scale = largest > 0 ? 1 / largest : 0;
    for (int a = 0; a < 3; ++a) {
        for (int b = 0; b < 3; ++b) {
            covariance.rows[a][b] = static_cast<float>(sums[std::min(a, b)][std::max(a, b)] * scale);
        }
    }
    return covariance;
}

// It has a side in common with the polygon. Calipers that turn around the polygon need fewer steps than a look at all
// corners for each side, but lose their way where sides hardly turn.
CObb2D smallestRectangle(const std::vector<CVector2>& corners) {
    std::vector<PreciseVector2> sides = {{1, 0}};
    for (size_t i = 0; i < corners.size(); ++i) {
        const CVector2 &from = corners[i], &to = corners[i + 1 == corners.size() ? 0 : i + 1];
        const double x = double{to.x} - from.x, y = double{to.y} - from.y, size = std::hypot(x, y);
        // Of the four directions in which the rectangle has sides, the one that leads right and up.
        sides.push_back(x * y > 0 || y == 0 ? PreciseVector2{std::abs(x) / size, std::abs(y) / size}
                                            : PreciseVector2{std::abs(y) / size, std::abs(x) / size});
    }
    // Of equally small rectangles the one that is turned least is taken.
    std::ranges::sort(sides, {}, &PreciseVector2::y);

    CObb2D best;
    double leastArea = std::numeric_limits<double>::infinity();
    for (const auto& [x, y] : sides) {
        PreciseVector2 min = {std::numeric_limits<double>::max(), std::numeric_limits<double>::max()};
        PreciseVector2 max = {-min.x, -min.y};
        for (const CVector2& corner : corners) {
            const double along = x * corner.x + y * corner.y, up = x * corner.y - y * corner.x;
            min = {std::min(min.x, along), std::min(min.y, up)};
            max = {std::max(max.x, along), std::max(max.y, up)};
        }
        const double width = max.x - min.x, height = max.y - min.y;
        if (width * height >= leastArea) continue;
        leastArea = width * height;
        const double along = (min.x + max.x) / 2, up = (min.y + max.y) / 2;
        const CVector2 axis = {static_cast<float>(x), static_cast<float>(y)};
        best = {{static_cast<float>(x * along - y * up), static_cast<float>(y * along + x * up)},
                {static_cast<float>(width / 2), static_cast<float>(height / 2)},
                {axis, {-axis.y, axis.x}}};
    }
    return best;
}

}  // namespace

CObb3D fitObbToPoints(std::span<const CVector3> points) {
    std::vector<CVector3> corners;
    for (const uint32_t index : collectHullVertexIndices(buildConvexHull3D(points))) corners.push_back(points[index]);
    if (corners.empty()) return {};

    double mean[3] = {};
    for (const CVector3& corner : corners) {
        for (int axis = 0; axis < 3; ++axis) mean[axis] += corner[axis];
    }
    for (double& coordinate : mean) coordinate /= static_cast<double>(corners.size());
    const CMatrix3 axes = eigenSymmetric3(relativeCovariance(corners, mean)).vectors;

    CObb3D box;
    double center[3] = {mean[0], mean[1], mean[2]};
    for (int i = 0; i < 3; ++i) {
        const CVector3& axis = box.axes[i] = axes.rows[i];
        double min = std::numeric_limits<double>::max(), max = -min;
        for (const CVector3& corner : corners) {
            const double distance =
                (corner.x - mean[0]) * axis.x + (corner.y - mean[1]) * axis.y + (corner.z - mean[2]) * axis.z;
            min = std::min(min, distance);
            max = std::max(max, distance);
        }
        for (int a = 0; a < 3; ++a) center[a] += axis[a] * (min + max) / 2;
        box.extents[i] = static_cast<float>((max - min) / 2);
    }
    box.center = {static_cast<float>(center[0]), static_cast<float>(center[1]), static_cast<float>(center[2])};
    return box;
}

CObb2D fitOrientedRect2D(std::span<const CVector2> points) {
    std::vector<CVector2> corners;
    for (const uint32_t index : convexHull2DOfPoints(points)) corners.push_back(points[index]);
    if (corners.empty()) return {};
    if (corners.size() == 1) return {corners[0], {0, 0}};
    if (corners.size() == 2) {
        const CVector2 side = corners[1] - corners[0];
        const float size = std::hypot(side.x, side.y);
        const CVector2 along = side / size;
        return {(corners[0] + corners[1]) * 0.5f, {size / 2, 0}, {along, {along.y, -along.x}}};
    }
    return smallestRectangle(corners);
}
