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

CVector2 direction(const CVector2& from, const CVector2& to) {
    const CVector2 side = to - from;
    return side / std::hypot(side.x, side.y);
}
CVector2 turnedLeft(const CVector2& v) {
    return {-v.y, v.x};
}
CVector2 turnedRight(const CVector2& v) {
    return {v.y, -v.x};
}

// Lines that touch a polygon on four sides and turn around it together. The smallest rectangle has a side of the
// polygon on one of its own.
class Calipers {
public:
    explicit Calipers(const std::vector<CVector2>& corners) : corners_(corners) {
        for (size_t i = 0; i < corners.size(); ++i) edges_.push_back(direction(corners[i], corners[next(i)]));
        left_ = farthest({-1, 0});
        right_ = farthest({1, 0});
        bottom_ = farthest({0, -1});
        top_ = farthest({0, 1});
    }

    CObb2D smallestRectangle() {
        const CVector2 min = {corners_[left_].x, corners_[bottom_].y}, max = {corners_[right_].x, corners_[top_].y};
        CObb2D best = {(min + max) * 0.5f, (max - min) * 0.5f};
        std::vector<bool> visited(corners_.size());
        while (turn(visited)) {
            const CVector2 fromLeft = corners_[right_] - corners_[left_],
                           fromBottom = corners_[top_] - corners_[bottom_];
            const CVector2 extents = {0.5f * dot(along_, fromLeft), 0.5f * dot(up_, fromBottom)};
            if (extents.x * extents.y < best.extents.x * best.extents.y) {
                const float height = dot(up_, corners_[left_] - corners_[bottom_]);
                best = {corners_[left_] + along_ * extents.x + up_ * (extents.y - height), extents, {along_, up_}};
            }
            *touching_ = next(*touching_);
        }
        return best;
    }

private:
    size_t next(size_t corner) const { return corner + 1 == corners_.size() ? 0 : corner + 1; }

    // Of two corners that are equally far, the one that the calipers reach later.
    size_t farthest(const CVector2& direction) const {
        size_t result = 0;
        for (size_t i = 1; i < corners_.size(); ++i) {
            if (dot(direction, corners_[i]) >= dot(direction, corners_[result])) result = i;
        }
        const bool wraps =
            result + 1 == corners_.size() && dot(direction, corners_[0]) >= dot(direction, corners_[result]);
        return wraps ? 0 : result;
    }

    // To the edge that needs the smallest turn. False when they lie on the polygon on all sides, or have been there.
    bool turn(std::vector<bool>& visited) {
        const struct {
            size_t* corner;
            CVector2 side;
        } sides[] = {{&bottom_, along_}, {&right_, up_}, {&top_, -along_}, {&left_, -up_}};
        float closest = 0;
        for (const auto& candidate : sides) {
            const float cosine = dot(candidate.side, edges_[*candidate.corner]);
            if (cosine <= closest) continue;
            closest = cosine;
            touching_ = candidate.corner;
        }
        if (closest == 0 || visited[*touching_]) return false;
        visited[*touching_] = true;

        const bool opposite = touching_ == &top_ || touching_ == &left_;
        const CVector2 side = opposite ? -edges_[*touching_] : edges_[*touching_];
        along_ = touching_ == &bottom_ || touching_ == &top_ ? side : turnedRight(side);
        up_ = turnedLeft(along_);
        return true;
    }

    const std::vector<CVector2>& corners_;
    std::vector<CVector2> edges_;  // directions, each from the corner of its number to the next
    CVector2 along_ = {1, 0}, up_ = {0, 1};
    size_t left_, right_, bottom_, top_;
    size_t* touching_ = nullptr;  // the one of the four that has just found an edge
};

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
        const CVector2 side = corners[1] - corners[0], along = direction(corners[0], corners[1]);
        return {(corners[0] + corners[1]) * 0.5f, {std::hypot(side.x, side.y) / 2, 0}, {along, turnedRight(along)}};
    }
    return Calipers(corners).smallestRectangle();
}
