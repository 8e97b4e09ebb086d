/*
 * Moves cursors along polylines and picks random birth places from weighted points and lines.
 * PathPolyline works out directions and lengths once, and its cursors are then read and moved
 * against these. CParticlesCustomShapes keeps a weight list beside its points and another beside
 * its splines, and the methods that change a weight list end in sumWeights(), because
 * randomPoint() draws from the sums.
 */
#include "particles/particlepaths.h"

#include "foundation/math.h"

#include <numeric>

namespace renderer {

PathPolyline::PathPolyline(std::vector<CVector3> points) : points_(std::move(points)) {
    for (size_t i = 1; i < points_.size(); ++i) {
        const CVector3 way = points_[i] - points_[i - 1];
        const float size = ::length(way);
        // Points that coincide make a segment of length 0 with no direction, which avoids dividing
        // by 0 and keeps segment i between points i and i + 1.
        segments_.push_back({size > 0 ? way / size : CVector3(), size});
        length_ += size;
    }
}

CVector3 PathPolyline::pointAt(const PathCursor& cursor) const {
    // The end cursor has no segment to read, and with a single point it is the only cursor.
    if (cursor.segment == segments_.size()) return points_.back();
    return points_[cursor.segment] + segments_[cursor.segment].direction * cursor.offset;
}

CVector3 PathPolyline::directionAt(const PathCursor& cursor) const {
    if (segments_.empty()) return {};
    // At the end of the line, the last segment's direction still holds.
    return segments_[std::min<size_t>(cursor.segment, segments_.size() - 1)].direction;
}

float PathPolyline::distanceOf(const PathCursor& cursor) const {
    float distance = cursor.offset;
    for (uint32_t i = 0; i < cursor.segment; ++i) distance += segments_[i].length;
    return distance;
}

float PathPolyline::advance(PathCursor& cursor, float distance) const {
    if (distance > 0) {
        for (; cursor.segment < segments_.size(); cursor = {cursor.segment + 1, 0}) {
            const float rest = segments_[cursor.segment].length - cursor.offset;
            // An exact hit on a joint goes on to the next segment. With lengths 2 and 3, going 4
            // from {0, 1} uses up 1, then 3, and ends at {2, 0} with nothing left.
            if (distance < rest) {
                cursor.offset += distance;
                return 0;
            }
            distance -= rest;
        }
        return distance;
    }
    while (distance < 0) {
        if (-distance < cursor.offset) {
            cursor.offset += distance;
            return 0;
        }
        // The distance is negative, so adding the offset brings it closer to 0. With lengths 2 and
        // 3, going -2 from {1, 1} leaves -1 at the joint and ends at {0, 1}.
        distance += cursor.offset;
        cursor.offset = 0;
        if (cursor.segment == 0) return distance;
        --cursor.segment;
        cursor.offset = segments_[cursor.segment].length;
    }
    return 0;
}

void* CParticlesCustomShapes::query(uint32_t wanted) {
    // Cast to the wanted base before it becomes void*, since the two bases lie at different
    // addresses in the object.
    if (wanted == IParticlesSpline::id) return static_cast<IParticlesSpline*>(this);
    return wanted == IParticlesCustomShapes::id ? static_cast<IParticlesCustomShapes*>(this) : nullptr;
}

// Points take the first part of the total weight and splines the rest. With points of weight 1 and
// 2 and a spline of 1, a draw of 3.5 is past the points' 3, and the splines are searched with 0.5.
CVector3 CParticlesCustomShapes::randomPoint(RandomGenerator& random) const {
    const float at = weight() * randomUnitFloat(random);
    if (!splines_.empty() && (points_.empty() || at >= pointWeight_)) {
        return splines_[findPart(splineWeights_, at - pointWeight_)].randomPoint(random);
    }
    return points_[findPart(pointWeights_, at)];
}

void CParticlesCustomShapes::sumWeights() {
    pointWeight_ = std::accumulate(pointWeights_.begin(), pointWeights_.end(), 0.0f);
    splineWeight_ = std::accumulate(splineWeights_.begin(), splineWeights_.end(), 0.0f);
}

void CParticlesCustomShapes::add(uint32_t pointCount, const CVector3* points) {
    if (pointCount == 0) return;
    splines_.emplace_back(std::vector(points, points + pointCount));
    splineWeights_.push_back(1);
    sumWeights();
}

void CParticlesCustomShapes::setWeight(uint32_t index, float weight) {
    splineWeights_[index] = weight;
    sumWeights();
}

void CParticlesCustomShapes::set(uint32_t index, uint32_t pointCount, const CVector3* points) {
    // The weight stays with the index, so the sums need no update.
    if (pointCount > 0) splines_[index] = SplineRegion({points, points + pointCount});
}

// Removes the lines only; clearPoints() does the same for the points.
void CParticlesCustomShapes::clear() {
    splines_.clear();
    splineWeights_.clear();
    sumWeights();
}

void CParticlesCustomShapes::getPoint(uint32_t index, CVector3* point, float* weight) {
    *point = points_[index];
    if (weight) *weight = pointWeights_[index];
}

// A null pointer leaves that half of the entry as it is.
void CParticlesCustomShapes::setPoint(uint32_t index, const CVector3* point, const float* weight) {
    if (point) points_[index] = *point;
    if (weight) pointWeights_[index] = *weight;
    sumWeights();
}

void CParticlesCustomShapes::addPoint(const CVector3& point, float weight) {
    points_.push_back(point);
    pointWeights_.push_back(weight);
    sumWeights();
}

void CParticlesCustomShapes::removePoint(uint32_t index) {
    // Both lists lose the same index to stay paired, and later points move down by one.
    points_.erase(points_.begin() + index);
    pointWeights_.erase(pointWeights_.begin() + index);
    sumWeights();
}

void CParticlesCustomShapes::clearPoints() {
    points_.clear();
    pointWeights_.clear();
    sumWeights();
}

}  // namespace renderer
