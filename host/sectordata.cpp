#include "host/sectordata.h"

#include "foundation/math.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

namespace host {

namespace {

constexpr CVector3 boxAxes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

// Whether a plane across this axis lies between the box and the points.
bool separates(const CVector3& axis, const CAabb3D& box, std::span<const CVector3> points) {
    const float reach =
        std::abs(axis.x) * box.extents.x + std::abs(axis.y) * box.extents.y + std::abs(axis.z) * box.extents.z;
    float low = INFINITY;
    float high = -INFINITY;
    for (const CVector3& point : points) {
        const float at = dot(axis, point - box.center);
        low = std::min(low, at);
        high = std::max(high, at);
    }
    return low > reach || high < -reach;
}

// Whether a box and a convex body touch. Two such bodies are apart only if a face of one of them, or an edge of each,
// shows the direction.
bool touches(const CAabb3D& box, std::span<const CVector3> corners, std::span<const CVector3> normals,
             std::span<const CVector3> edges) {
    const auto separating = [&](const CVector3& axis) { return separates(axis, box, corners); };
    if (std::ranges::any_of(boxAxes, separating) || std::ranges::any_of(normals, separating)) return false;
    return std::ranges::none_of(boxAxes, [&](const CVector3& boxAxis) {
        return std::ranges::any_of(edges, [&](const CVector3& edge) { return separating(cross(boxAxis, edge)); });
    });
}

bool touches(const CAabb3D& box, const CObb3D& other) {
    const CVector3 u = other.axes[0] * other.extents.x;
    const CVector3 v = other.axes[1] * other.extents.y;
    const CVector3 w = other.axes[2] * other.extents.z;
    std::array<CVector3, 8> corners;
    for (int i = 0; i < 8; ++i) {
        corners[i] = other.center + u * (i & 1 ? 1.f : -1.f) + v * (i & 2 ? 1.f : -1.f) + w * (i & 4 ? 1.f : -1.f);
    }
    return touches(box, corners, other.axes, other.axes);
}

bool touches(const CAabb3D& box, const CVector3& a, const CVector3& b, const CVector3& c) {
    const CVector3 corners[] = {a, b, c};
    const CVector3 edges[] = {b - a, c - b, a - c};
    const CVector3 normal[] = {cross(edges[0], edges[1])};
    return touches(box, corners, normal, edges);
}

struct Sector final : engine::ISector {
    void* query(uint32_t) override { return nullptr; }
    uint32_t getLinkCount() override { return 0; }
    uint32_t getLinkIndex(uint32_t) override { return 0; }
};

// What `saveSectorData` writes.
struct Record {
    static constexpr uint32_t currentSignature = 0x31435331;  // "1SC1"

    uint32_t signature = currentSignature;
    CAabb3D box;
};
static_assert(sizeof(Record) == 28);

class SingleSector final : public engine::ISectorData {
public:
    explicit SingleSector(const CAabb3D& box) : box_(box) {}

    void* query(uint32_t) override { return nullptr; }
    CAabb3D getBounds() override { return box_; }
    uint32_t getSectorCount() override { return 1; }
    engine::ISector* getSector(uint32_t index) override { return index == 0 ? &sector_ : nullptr; }
    uint32_t getPortalCount() override { return 0; }
    uint32_t getExteriorLinkCount() override { return 0; }
    engine::ILink* getLink(uint32_t) override { return nullptr; }

    bool saveSectorData(IWOStream* stream, IErrorSink* sink) override {
        const Record record{.box = box_};
        const bool written = stream->write(&record, sizeof record);
        if (!written && sink) sink->report(u"can't write the level's sectors");
        return written;
    }

    void intersectMesh(const CObb3D& box, uint32_t, const CVector3* vertices, uint32_t faceCount,
                       const uint32_t* indices, IIntersectionCallback* callback) override {
        if (!touches(box_, box)) return;
        for (uint32_t face = 0; face < faceCount; ++face, indices += 3) {
            if (!touches(box_, vertices[indices[0]], vertices[indices[1]], vertices[indices[2]])) continue;
            callback->onSector(0);
            return;
        }
    }

    void intersectBox(const CObb3D& box, IIntersectionCallback* callback) override {
        if (touches(box_, box)) callback->onSector(0);
    }

    void findSectorsAt(const CVector3& point, IIntersectionCallback* callback) override {
        if (touches(box_, CObb3D{point, {}, {}})) callback->onSector(0);
    }

private:
    CAabb3D box_;
    Sector sector_;
};

engine::ISectorData* fail(ISafeStringW* error, const WChar* reason) {
    if (error) error->assign(reason);
    return nullptr;
}

}  // namespace

engine::ISectorData* createSectorData(const CAabb3D& box) {
    return new SingleSector(box);
}

engine::ISectorData* buildSectorData(const engine::SectorBuild& build, ISafeStringW* error) {
    const size_t faceCount = size_t{build.levelFaceCount} + build.outFaceCount;
    if (faceCount == 0) return fail(error, u"the level has no faces");
    CBounds3D bounds{{INFINITY, INFINITY, INFINITY}, {-INFINITY, -INFINITY, -INFINITY}};
    for (const uint32_t index : std::span(build.indices, faceCount * 3)) {
        if (index >= build.vertexCount) return fail(error, u"a face of the level has no such vertex");
        bounds = {minimum(bounds.min, build.positions[index]), maximum(bounds.max, build.positions[index])};
    }
    std::fill_n(build.faceSectors, faceCount, 0);
    return new SingleSector(aabbFromBounds(bounds));
}

engine::ISectorData* loadSectorData(IReadStream* stream, ISafeStringW* error) {
    Record record;
    const bool complete = stream->read(&record, sizeof record) == sizeof record;
    const CVector3& center = record.box.center;
    const CVector3& extents = record.box.extents;
    const bool valid = std::isfinite(center.x + center.y + center.z + extents.x + extents.y + extents.z) &&
                       extents.x >= 0 && extents.y >= 0 && extents.z >= 0;
    if (!complete || record.signature != Record::currentSignature || !valid) {
        return fail(error, u"the level's sectors can't be read");
    }
    return new SingleSector(record.box);
}

}  // namespace host
