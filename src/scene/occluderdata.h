#pragma once

#include "geomath/boxes.h"
#include "geomath/edgemeshbuilder.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CChunkReader;
class CChunkWriter;
struct IPolygonSource;

namespace renderer {

class CLevelInfo;
class CSceneVisibilityData;

// A closed body that hides what lies behind it. It stands in a scene from `CSceneVisibilityData::addOccluder` to the
// end of either.
class COccluderData {
public:
    // The placement moves the vertices themselves. Throws std::runtime_error for a mesh that is not closed, or too
    // large.
    COccluderData(IPolygonSource& mesh, const CMatrix& placement);
    explicit COccluderData(CChunkReader& reader);  // throws read_error
    ~COccluderData();
    COccluderData(const COccluderData&) = delete;
    COccluderData& operator=(const COccluderData&) = delete;

    void write(CChunkWriter& writer) const;  // all but its place in the world

    // Appends the planes around the space that it hides: what lies behind all of them cannot be seen. None for an eye
    // that stands in it.
    void appendShadowPlanes(const CVector3& eye, std::vector<CPlane3D>& planes);

    const std::string& name() const { return name_; }
    void setName(std::string name) { name_ = std::move(name); }
    const CMatrix& world() const { return world_; }
    void setWorld(const CMatrix& world);
    const CLevelInfo* level() const { return level_; }  // the one that it belongs to, and hides nothing of
    void setLevel(const CLevelInfo* level) { level_ = level; }

    uint32_t faceCount() const { return static_cast<uint32_t>(faces_.size()); }
    const CObb3D& box() const { return box_; }  // in its own space
    std::unique_ptr<CEdgeMeshBuilder> createEdgeMesh() const;

private:
    friend class CSceneVisibilityData;

    // As in files.
    struct Edge {
        uint16_t high, low;                 // vertices; `high` has the larger number
        uint16_t downwardFace, upwardFace;  // the one that runs from `high` to `low`, and the one that runs back
    };

    std::string name_;
    std::vector<CVector3> vertices_;
    std::vector<CPlane3D> faces_;  // they look outwards
    std::vector<Edge> edges_;
    std::vector<uint8_t> isFacing_;  // for each face, while planes are made
    CObb3D box_;
    CMatrix world_, inverseWorld_;
    const CLevelInfo* level_ = nullptr;
    CSceneVisibilityData* scene_ = nullptr;
};

}  // namespace renderer
