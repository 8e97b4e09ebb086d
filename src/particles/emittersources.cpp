/*
 * Picks random points where particles are born, and turns emission sources into chunks and back. A
 * region of one of four kinds sits in a variant; EmissionSource visits it for its size and its
 * points, and EmissionSources chooses among several sources by weight times size. The classes
 * derived from SourceBase put a host interface over one source, and createEmitterSource() takes
 * the one that matches the region. Variant index, source type and the kind byte in files are the
 * same number, so their orders have to agree.
 */
#include "particles/emittersources.h"

#include "foundation/errors.h"
#include "foundation/math.h"
#include "geomath/sampling.h"

#include <numbers>
#include <numeric>

namespace renderer {
namespace {

constexpr float pi = std::numbers::pi_v<float>;

float sum(const std::vector<float>& values) {
    return std::accumulate(values.begin(), values.end(), 0.0f);
}

float triangleArea(const CVector3& a, const CVector3& b, const CVector3& c) {
    return length(cross(b - a, c - a)) / 2;
}

// Boxes and spheres are written plainly, the others as chunks.

void writeRegion(CChunkWriter& writer, const BoxRegion& region) {
    writer.writeValue<CObb3D>(region.box);
}

void writeRegion(CChunkWriter& writer, const SphereRegion& region) {
    writer.writeValue<CVector3>(region.center);
    writer.writeValue<float>(region.radius);
}

// The counts come first because readSurface() needs them for the arrays. The indices have no count
// of their own: the reader takes three for each area.
void writeRegion(CChunkWriter& writer, const SurfaceRegion& region) {
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(region.vertices.size());
    writer.writeValue<uint32_t>(region.areas.size());
    writer.writeArray(region.vertices);
    writer.writeArray(region.indices);
    writer.writeArray(region.areas);
    writer.writeValue<float>(region.area);
    writer.endChunk();
}

void writeRegion(CChunkWriter& writer, const SplineRegion& region) {
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(region.points.size());
    writer.writeArray(region.points);
    writer.writeArray(region.lengths);
    writer.endChunk();
}

SphereRegion readSphere(CChunkReader& reader) {
    SphereRegion region;
    region.center = reader.readValue<CVector3>();
    region.radius = reader.readValue<float>();
    return region;
}

SurfaceRegion readSurface(CChunkReader& reader) {
    SurfaceRegion region;
    reader.openChunk();
    const auto vertexCount = reader.readValue<uint32_t>();
    const auto triangleCount = reader.readValue<uint32_t>();
    region.vertices = reader.readArray<CVector3>(vertexCount);
    // Counts in 64 bits, because the product in the next line has 32: there 1,431,655,766
    // triangles times 3 would wrap to 2 indices.
    reader.requireRemaining(uint64_t{triangleCount} * 3 * sizeof(uint16_t));
    region.indices = reader.readArray<uint16_t>(triangleCount * 3);
    region.areas = reader.readArray<float>(triangleCount);
    region.area = reader.readValue<float>();
    reader.closeChunk();
    // randomPoint() uses the indices without a check, so one that lies beyond the vertices has to
    // be stopped here.
    if (!region.isSound()) throw read_error();
    return region;
}

SplineRegion readSpline(CChunkReader& reader) {
    SplineRegion region;
    reader.openChunk();
    const auto count = reader.readValue<uint32_t>();
    // Without a point randomPoint() would have nothing to return, and `count - 1` below would wrap
    // to 4,294,967,295.
    if (count == 0) throw read_error();
    region.points = reader.readArray<CVector3>(count);
    region.lengths = reader.readArray<float>(count - 1);
    region.length = sum(region.lengths);
    reader.closeChunk();
    return region;
}

// Region has to be the kind that the source holds, or region() throws std::bad_variant_access.
// createEmitterSource() sees to that, and the setters of the derived classes keep the kind.
template <typename Interface, typename Region>
class SourceBase : public Interface, public CPSBEmmiterSource {
public:
    using CPSBEmmiterSource::CPSBEmmiterSource;

    IPSBEmmiterSource& asInterface() override { return *this; }
    void* query(uint32_t wanted) override {
        if (wanted == Interface::id) return static_cast<Interface*>(this);
        return wanted == IPSBEmmiterSource::id ? static_cast<IPSBEmmiterSource*>(this) : nullptr;
    }
    IPSBEmmiterSource::Type getType() override { return static_cast<IPSBEmmiterSource::Type>(source.region.index()); }
    float getWeight() override { return source.weight; }
    void setWeight(float weight) override { source.weight = weight; }

protected:
    Region& region() { return std::get<Region>(source.region); }
};

class CPSBEmmiterSourceOBB final : public SourceBase<IPSBEmmiterSourceOBB, BoxRegion> {
public:
    using SourceBase::SourceBase;
    void getBox(CObb3D* box) override { *box = region().box; }
    void setBox(const CObb3D& box) override { region().box = box; }
};

class CPSBEmmiterSourceSphere final : public SourceBase<IPSBEmmiterSourceSphere, SphereRegion> {
public:
    using SourceBase::SourceBase;
    void getSphere(CVector3* center, float* radius) override {
        *center = region().center;
        *radius = region().radius;
    }
    void setSphere(const CVector3& center, float radius) override { region() = {center, radius}; }
};

class CPSBEmmiterSourceSurface final : public SourceBase<IPSBEmmiterSourceSurface, SurfaceRegion> {
public:
    using SourceBase::SourceBase;
    uint32_t getTriangleCount() override { return static_cast<uint32_t>(region().areas.size()); }
};

class CPSBEmmiterSourceSpline final : public SourceBase<IPSBEmmiterSourceSpline, SplineRegion> {
public:
    using SourceBase::SourceBase;
    uint32_t getPointCount() override { return static_cast<uint32_t>(region().points.size()); }
};

}  // namespace

// Takes off one size after another until the distance falls inside a part. With sizes 2, 3, 5 a
// distance of 4 leaves 2 after the first part and gives index 1; a distance of exactly 2 belongs
// to index 1 as well. The last part is not compared, so a distance of 10, or one that rounding
// made too long, still gives index 2.
size_t findPart(std::span<const float> sizes, float distance) {
    size_t part = 0;
    for (; part + 1 < sizes.size() && distance >= sizes[part]; ++part) distance -= sizes[part];
    return part;
}

// Extents are half the edges, hence the 8: extents of 1, 2 and 3 make a box of 2 by 4 by 6 with a
// volume of 48.
float BoxRegion::size() const {
    return 8 * box.extents.x * box.extents.y * box.extents.z;
}

CVector3 BoxRegion::randomPoint(RandomGenerator& random) const {
    CVector3 point = box.center;
    for (size_t i = 0; i < 3; ++i) {
        const float extent = box.extents[i];
        // Stretches a number between 0 and 1 to the range from -extent to extent: with an extent
        // of 3, 0.25 gives -1.5.
        point += box.axes[i] * (2 * extent * randomUnitFloat(random) - extent);
    }
    return point;
}

float SphereRegion::size() const {
    return 4 * pi / 3 * radius * radius * radius;
}

CVector3 SphereRegion::randomPoint(RandomGenerator& random) const {
    // The square root makes the centre denser: a quarter of the points fall within half the
    // radius, which holds an eighth of the volume.
    const float distance = radius * std::sqrt(randomUnitFloat(random));
    const float azimuth = 2 * pi * randomUnitFloat(random);
    // An even height together with an even azimuth spreads the directions evenly over the sphere.
    // `around` is the radius of the unit sphere's circle at that height: 0.6 gives 0.8.
    const float height = 2 * randomUnitFloat(random) - 1;
    const float around = std::sqrt(1 - height * height);
    return center + distance * CVector3{around * std::cos(azimuth), around * std::sin(azimuth), height};
}

// The indices have to lead to vertices already, since the areas are computed from them at once.
// One or two left over at the end make no triangle: 7 indices give 2 areas.
SurfaceRegion::SurfaceRegion(std::vector<CVector3> corners, std::vector<uint16_t> threeForEach)
    : vertices(std::move(corners)), indices(std::move(threeForEach)) {
    for (size_t i = 0; i + 2 < indices.size(); i += 3) {
        areas.push_back(triangleArea(vertices[indices[i]], vertices[indices[i + 1]], vertices[indices[i + 2]]));
    }
    area = sum(areas);
}

bool SurfaceRegion::isSound() const {
    return std::ranges::all_of(indices, [this](uint16_t index) { return index < vertices.size(); });
}

CVector3 SurfaceRegion::randomPoint(RandomGenerator& random) const {
    if (areas.empty()) return {};
    // Triangles are hit in proportion to their areas: of two with areas 1 and 3, the second gets
    // three quarters of the points. Area number n belongs to the indices from 3n on.
    const uint16_t* const corners = &indices[3 * findPart(areas, area * randomUnitFloat(random))];
    return randomPointInTriangle(random, vertices[corners[0]], vertices[corners[1]], vertices[corners[2]]);
}

SplineRegion::SplineRegion(std::vector<CVector3> corners) : points(std::move(corners)) {
    for (size_t i = 1; i < points.size(); ++i) lengths.push_back(::length(points[i] - points[i - 1]));
    length = sum(lengths);
}

CVector3 SplineRegion::randomPoint(RandomGenerator& random) const {
    if (lengths.empty()) return points[0];
    const size_t segment = findPart(lengths, length * randomUnitFloat(random));
    // The first draw chose the segment by its length; a second one chooses the place on it.
    return points[segment] + (points[segment + 1] - points[segment]) * randomUnitFloat(random);
}

// Volume, area and length are compared as plain numbers: a box with extents of 1 and weight 1
// counts 8, as much as a line of length 4 with weight 2.
float EmissionSource::effectiveWeight() const {
    return weight * std::visit([](const auto& kind) { return kind.size(); }, region);
}

CVector3 EmissionSource::randomPoint(RandomGenerator& random) const {
    return std::visit([&](const auto& kind) { return kind.randomPoint(random); }, region);
}

void EmissionSource::write(CChunkWriter& writer) const {
    writer.writeValue<uint8_t>(static_cast<uint8_t>(region.index()));
    writer.beginChunk(0);
    writer.writeValue<float>(weight);
    writer.endChunk();
    std::visit([&](const auto& kind) { writeRegion(writer, kind); }, region);
}

EmissionSource readEmissionSource(CChunkReader& reader) {
    const auto kind = reader.readValue<uint8_t>();
    if (kind > IPSBEmmiterSource::spline) throw gen_exception("invalid particle source type");

    EmissionSource source;
    reader.openChunk();
    source.weight = reader.readValue<float>();
    reader.closeChunk();
    switch (kind) {
        case IPSBEmmiterSource::box: source.region = BoxRegion{reader.readValue<CObb3D>()}; break;
        case IPSBEmmiterSource::sphere: source.region = readSphere(reader); break;
        case IPSBEmmiterSource::surface: source.region = readSurface(reader); break;
        default: source.region = readSpline(reader); break;
    }
    return source;
}

EmissionSources::EmissionSources(std::vector<EmissionSource> sources) : sources_(std::move(sources)) {
    // Has one weight for each source in the same order, so that what findPart() returns can index
    // sources_.
    for (const EmissionSource& source : sources_) weights_.push_back(source.effectiveWeight());
    weight_ = sum(weights_);
}

CVector3 EmissionSources::randomPoint(RandomGenerator& random) const {
    // Covers the empty list too, where there would be no source to index.
    if (weight_ == 0) return {};
    return sources_[findPart(weights_, weight_ * randomUnitFloat(random))].randomPoint(random);
}

std::unique_ptr<CPSBEmmiterSource> createEmitterSource(EmissionSource&& source) {
    switch (source.region.index()) {
        case IPSBEmmiterSource::box: return std::make_unique<CPSBEmmiterSourceOBB>(std::move(source));
        case IPSBEmmiterSource::sphere: return std::make_unique<CPSBEmmiterSourceSphere>(std::move(source));
        case IPSBEmmiterSource::surface: return std::make_unique<CPSBEmmiterSourceSurface>(std::move(source));
        default: return std::make_unique<CPSBEmmiterSourceSpline>(std::move(source));
    }
}

}  // namespace renderer
