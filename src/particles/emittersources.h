#pragma once

#include "foundation/chunks.h"
#include "foundation/random.h"
#include "norvane/particles.h"

#include <memory>
#include <span>
#include <variant>
#include <vector>

// Where particles are born.

namespace renderer {

// Of the parts of a whole, the one at a distance from its start; the last one for what lies behind. There is one.
size_t findPart(std::span<const float> sizes, float distance);

struct BoxRegion {
    CObb3D box;

    float size() const;
    CVector3 randomPoint(RandomGenerator& random) const;
};

// Denser at its centre.
struct SphereRegion {
    CVector3 center;
    float radius = 0;

    float size() const;
    CVector3 randomPoint(RandomGenerator& random) const;
};

struct SurfaceRegion {
    SurfaceRegion() = default;
    SurfaceRegion(std::vector<CVector3> corners, std::vector<uint16_t> threeForEach);

    float size() const { return area; }
    CVector3 randomPoint(RandomGenerator& random) const;
    bool isSound() const;  // all indices lead to vertices

    std::vector<CVector3> vertices;
    std::vector<uint16_t> indices;
    std::vector<float> areas;
    float area = 0;
};

// Has a point or more.
struct SplineRegion {
    SplineRegion() = default;
    explicit SplineRegion(std::vector<CVector3> corners);

    float size() const { return length; }
    CVector3 randomPoint(RandomGenerator& random) const;

    std::vector<CVector3> points;
    std::vector<float> lengths;  // of the segments
    float length = 0;
};

struct EmissionSource {
    std::variant<BoxRegion, SphereRegion, SurfaceRegion, SplineRegion> region;  // as IPSBEmmiterSource::Type counts
    float weight = 1;

    float effectiveWeight() const;
    CVector3 randomPoint(RandomGenerator& random) const;
    void write(CChunkWriter& writer) const;
};
EmissionSource readEmissionSource(CChunkReader& reader);

// The sources of an emitter that runs. The larger and heavier ones get more particles.
class EmissionSources {
public:
    explicit EmissionSources(std::vector<EmissionSource> sources);

    bool empty() const { return sources_.empty(); }
    float weight() const { return weight_; }
    CVector3 randomPoint(RandomGenerator& random) const;  // the origin where nothing has a weight

private:
    std::vector<EmissionSource> sources_;
    std::vector<float> weights_;
    float weight_ = 0;
};

// A source as hosts see it: its interface is that of the region's kind.
class CPSBEmmiterSource {
public:
    explicit CPSBEmmiterSource(EmissionSource&& content) : source(std::move(content)) {}
    virtual ~CPSBEmmiterSource() = default;
    virtual IPSBEmmiterSource& asInterface() = 0;

    EmissionSource source;
};
std::unique_ptr<CPSBEmmiterSource> createEmitterSource(EmissionSource&& source);

}  // namespace renderer
