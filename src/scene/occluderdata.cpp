/*
 * Turns a closed polygon mesh into face planes and edges, and derives from them the planes around
 * the space that the body hides from an eye. Building from a mesh checks that exactly two faces
 * meet in each edge and run through it in opposite directions, and the shadow planes rest on that.
 * A chunk brings the same arrays ready-made, so there only counts and indices are checked.
 * `appendShadowPlanes` works in the body's own space through the inverse that `setWorld` keeps,
 * and it writes to `isFacing_`, so calls for one object must not overlap.
 */
#include "scene/occluderdata.h"

#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "geomath/viewfrustum.h"
#include "scene/visibilitysystem.h"

#include <algorithm>
#include <unordered_map>

namespace renderer {

namespace {

constexpr uint32_t countLimit = 65536;  // edges name vertices and faces in 16 bits
constexpr uint32_t noFace = ~0u;

using Face = std::span<const uint32_t>;

// One that has no area, or corners that are not there, leaves a hole.
std::runtime_error notClosed() {
    return std::runtime_error("mesh must be closed");
}

// The sum of all corners' turns: three of them may lie on one line.
CPlane3D planeOf(Face face, const std::vector<CVector3>& vertices) {
    const CVector3& first = vertices[face[0]];
    CVector3 normal;
    for (size_t i = 2; i < face.size(); ++i) {
        // A fan from the first corner: the unit square (0,0), (1,0), (1,1), (0,1) gives (0,0,1)
        // twice, so the sum (0,0,2) becomes the normal (0,0,1). The order of the corners decides
        // which way it points.
        normal += cross(vertices[face[i - 1]] - first, vertices[face[i]] - first);
    }
    if (length(normal) == 0) throw notClosed();
    normal = normalizeVector3(normal);
    // With this sign, dot(normal, point) + d is zero on the face and positive on the side that the
    // normal points to.
    return {normal, -dot(normal, first)};
}

}  // namespace

COccluderData::COccluderData(IPolygonSource& mesh, const CMatrix& placement) {
    const uint32_t vertexCount = mesh.getVertexCount(), faceCount = mesh.getFaceCount();
    if (vertexCount >= countLimit) throw std::runtime_error("too many vertices");
    if (faceCount >= countLimit) throw std::runtime_error("too many faces");
    if (vertexCount == 0 || faceCount == 0) throw notClosed();

    const std::span positions(mesh.getVertices(), vertexCount);
    for (const CVector3& position : positions) vertices_.push_back(transformPoint(position, placement));
    // The box is measured before the placement and then moved with it, so it turns with the body.
    box_ = transformAabbToObb(placement, aabbFromBounds(boundsFromPoints(positions)));

    struct Sides {
        uint32_t downwardFace = noFace, upwardFace = noFace;
    };
    std::vector<Sides> sides;                          // of each edge
    std::unordered_map<uint32_t, size_t> edgeNumbers;  // by both vertices
    for (uint32_t i = 0; i < faceCount; ++i) {
        const Face face(mesh.getFace(i), mesh.getCornerCount(i));
        // The size is tested first because the largest element of an empty range is undefined.
        if (face.size() < 3 || std::ranges::max(face) >= vertexCount) throw notClosed();
        faces_.push_back(planeOf(face, vertices_));
        // Starting from the last corner includes the closing edge: corners 0, 1, 2 give 2-0, 0-1
        // and 1-2.
        uint32_t from = face.back();
        for (const uint32_t to : face) {
            const auto [low, high] = std::minmax({from, to});
            // Both directions of an edge give one key: 5 to 3 and 3 to 5 are both 5 * 65536 + 3 =
            // 327683. A new edge gets the next index, which `sides` shares with `edges_`.
            const auto [found, isNew] = edgeNumbers.try_emplace(high << 16 | low, edges_.size());
            if (isNew) {
                edges_.push_back({static_cast<uint16_t>(high), static_cast<uint16_t>(low), 0, 0});
                sides.emplace_back();
            }
            // Neighbours that are wound alike run through their common edge in opposite
            // directions, so each takes its own slot. A taken slot means a third face or one that
            // is wound the other way. A corner repeated in succession fills only the downward
            // slot, and the edge then fails the test below.
            uint32_t& side = from == high ? sides[found->second].downwardFace : sides[found->second].upwardFace;
            if (side != noFace) throw std::runtime_error("mesh is not 2-manifold");
            side = i;
            from = to;
        }
    }
    for (size_t i = 0; i < edges_.size(); ++i) {
        if (sides[i].downwardFace == noFace || sides[i].upwardFace == noFace) throw notClosed();
        edges_[i].downwardFace = static_cast<uint16_t>(sides[i].downwardFace);
        edges_[i].upwardFace = static_cast<uint16_t>(sides[i].upwardFace);
    }
    isFacing_.resize(faceCount);
}

// One chunk: name; numbers of vertices, faces and edges; vertices, planes of the faces, edges; box.
COccluderData::COccluderData(CChunkReader& reader) {
    reader.openChunk();
    name_ = reader.readString();
    const auto vertexCount = reader.readValue<uint32_t>();
    const auto faceCount = reader.readValue<uint32_t>();
    const auto edgeCount = reader.readValue<uint32_t>();
    if (vertexCount >= countLimit || faceCount >= countLimit) throw read_error();
    // Tested before anything is allocated. The edge count has no limit of its own, hence 64 bits:
    // 536870913 edges of 8 bytes would wrap to 8 in 32 bits.
    if (vertexCount * sizeof(CVector3) + faceCount * sizeof(CPlane3D) + uint64_t{edgeCount} * sizeof(Edge) >
        reader.remaining()) {
        throw read_error();
    }
    vertices_ = reader.readArray<CVector3>(vertexCount);
    faces_ = reader.readArray<CPlane3D>(faceCount);
    edges_ = reader.readArray<Edge>(edgeCount);
    box_ = reader.readValue<CObb3D>();
    reader.closeChunk();
    // `appendShadowPlanes` uses these numbers as indices without further tests.
    const auto isSound = [&](const Edge& edge) {
        return std::max(edge.high, edge.low) < vertexCount && std::max(edge.downwardFace, edge.upwardFace) < faceCount;
    };
    if (!std::ranges::all_of(edges_, isSound)) throw read_error();
    isFacing_.resize(faceCount);
}

COccluderData::~COccluderData() {
    // This lets an owner simply destroy an occluder that still stands in a scene, as
    // `COccluderList` does.
    if (scene_) scene_->removeOccluder(*this);
}

void COccluderData::write(CChunkWriter& writer) const {
    static_assert(sizeof(Edge) == 8 && sizeof(CPlane3D) == 16 && sizeof(CObb3D) == 60);
    writer.beginChunk(0);
    writer.writeString(name_);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(vertices_.size()));
    writer.writeValue<uint32_t>(static_cast<uint32_t>(faces_.size()));
    writer.writeValue<uint32_t>(static_cast<uint32_t>(edges_.size()));
    writer.writeArray(vertices_);
    writer.writeArray(faces_);
    writer.writeArray(edges_);
    writer.writeValue<CObb3D>(box_);
    writer.endChunk();
}

void COccluderData::appendShadowPlanes(const CVector3& eye, std::vector<CPlane3D>& planes) {
    // The caller's vector may already hold planes; giving up must remove only those added here.
    const size_t before = planes.size();
    const CVector3 localEye = transformPoint(eye, inverseWorld_);
    const auto append = [&](const CPlane3D& plane) { planes.push_back(transformPlaneByInverse(inverseWorld_, plane)); };
    for (size_t i = 0; i < faces_.size(); ++i) {
        constexpr float onPlane = 0.00001f;
        // An eye in the plane of a face, or within the tolerance, does not count as in front of
        // it. From inside the body no face is turned to the eye, so no plane is appended at all.
        isFacing_[i] = dot(faces_[i].normal, localEye) + faces_[i].d > onPlane;
        if (isFacing_[i]) append(faces_[i]);
    }
    for (const Edge& edge : edges_) {
        const bool isDownwardFacing = isFacing_[edge.downwardFace];
        // Only the outline matters, where one face is turned to the eye and the other is not. An
        // eye straight before one side of a cube gets 1 face and 4 edges, thus 5 planes; one that
        // sees three sides gets 3 + 6 = 9.
        if (isDownwardFacing == (isFacing_[edge.upwardFace] != 0)) continue;
        const CVector3 &high = vertices_[edge.high], &low = vertices_[edge.low];
        // The vertices go in the order in which the facing face runs through them, so that all
        // these planes look to the same side of the outline.
        const auto plane =
            isDownwardFacing ? planeThroughEye(localEye, high, low) : planeThroughEye(localEye, low, high);
        if (!plane) {  // without it, too much would count as hidden
            planes.resize(before);
            return;
        }
        append(*plane);
    }
}

void COccluderData::setWorld(const CMatrix& world) {
    // Both matrices must change together: the eye goes in through the inverse, and the planes come
    // out through it.
    world_ = world;
    inverseWorld_ = invertAffineMatrix(world);
}

std::unique_ptr<CEdgeMeshBuilder> COccluderData::createEdgeMesh() const {
    auto mesh = std::make_unique<CEdgeMeshBuilder>();
    mesh->points = vertices_;
    for (const Edge& edge : edges_) mesh->edges.insert(mesh->edges.end(), {edge.high, edge.low});
    return mesh;
}

}  // namespace renderer
