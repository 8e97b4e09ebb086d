#pragma once

#include "particles/emittersources.h"

// Lines and points of an emitter that runs, which the host may change at any time.

namespace renderer {

// A place on a line. On its last point, the segment is the number of segments.
struct PathCursor {
    uint32_t segment = 0;
    float offset = 0;  // from the segment's beginning
};

// Has a point or more.
class PathPolyline {
public:
    explicit PathPolyline(std::vector<CVector3> points);

    float length() const { return length_; }
    PathCursor end() const { return {static_cast<uint32_t>(segments_.size()), 0}; }
    CVector3 pointAt(const PathCursor& cursor) const;
    CVector3 directionAt(const PathCursor& cursor) const;  // of length 1; 0 where the line has no length
    float distanceOf(const PathCursor& cursor) const;      // from the beginning of the line
    // Back for a negative distance. What is left of it when the line ends.
    float advance(PathCursor& cursor, float distance) const;

private:
    struct Segment {
        CVector3 direction;
        float length;
    };

    std::vector<CVector3> points_;
    std::vector<Segment> segments_;
    float length_ = 0;
};

// Places where particles are born beside the sources of the description.
class CParticlesCustomShapes final : public IParticlesSpline, public IParticlesCustomShapes {
public:
    bool empty() const { return points_.empty() && splines_.empty(); }
    float weight() const { return pointWeight_ + splineWeight_; }
    CVector3 randomPoint(RandomGenerator& random) const;  // there is one

    void* query(uint32_t wanted) override;
    uint32_t getCount() override { return static_cast<uint32_t>(splines_.size()); }
    void add(uint32_t pointCount, const CVector3* points) override;  // without points: nothing
    void setWeight(uint32_t index, float weight) override;
    void set(uint32_t index, uint32_t pointCount, const CVector3* points) override;  // without points: stays as it is
    void clear() override;

    uint32_t getPointCount() override { return static_cast<uint32_t>(points_.size()); }
    void getPoint(uint32_t index, CVector3* point, float* weight) override;
    void setPoint(uint32_t index, const CVector3* point, const float* weight) override;
    void addPoint(const CVector3& point, float weight) override;
    void removePoint(uint32_t index) override;
    void clearPoints() override;

private:
    void sumWeights();

    std::vector<CVector3> points_;
    std::vector<SplineRegion> splines_;
    std::vector<float> pointWeights_, splineWeights_;
    float pointWeight_ = 0, splineWeight_ = 0;
};

}  // namespace renderer
