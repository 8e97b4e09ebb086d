/*
 * Holds the meshes of a bake in an Embree scene and tells whether a box meets any of their faces.
 * A mesh keeps its vertices as given, while Embree gets a copy that the placement has already
 * moved, so searches run in the space of the placed meshes. Adding, removing or switching a mesh
 * only sets changed_; scene() commits the changes at once before the next search. testBox() has
 * Embree collect the faces near the box and then tests each exactly.
 */
#include "tarvix/system.h"

#include "foundation/math.h"
#include "tarvix/tracer.h"

#include <algorithm>
#include <new>
#include <stdexcept>

namespace tarvix {

namespace {

bool isUsable(const CVector3& position) {
    return std::abs(position.x) < maxCoordinate && std::abs(position.y) < maxCoordinate &&
           std::abs(position.z) < maxCoordinate;  // false for NaN
}

// A triangle and a box around the origin are apart when one of these axes separates them: those of the box, the
// triangle's normal, and what is perpendicular to an edge of each.
bool meetsBox(const std::array<CVector3, 3>& corners, const CVector3& halfSize) {
    // Along the axis the box reaches from -reach to reach. With a half size of 1 each way and the
    // x axis, reach is 1, and corners at 1.5, 2 and 3 are apart from it. Touching counts as
    // meeting. Parallel edges give a zero axis, where all is 0 and nothing is separated, so they
    // need no special case.
    const auto separates = [&](const CVector3& axis) {
        const float places[] = {dot(corners[0], axis), dot(corners[1], axis), dot(corners[2], axis)};
        const float reach = dot(absolute(axis), halfSize);
        return std::ranges::min(places) > reach || std::ranges::max(places) < -reach;
    };
    const CVector3 edges[] = {corners[1] - corners[0], corners[2] - corners[1], corners[0] - corners[2]};
    // With this one there are 13 axes: the normal, three of the box, and nine from three box axes
    // with three edges.
    if (separates(cross(edges[0], edges[1]))) return false;
    for (const CVector3& axis : {CVector3{1, 0, 0}, CVector3{0, 1, 0}, CVector3{0, 0, 1}}) {
        if (separates(axis)) return false;
        for (const CVector3& edge : edges) {
            if (separates(cross(axis, edge))) return false;
        }
    }
    return true;
}

struct BoxSearch {
    RTCScene scene;
    CVector3 center, halfSize;
    bool found = false;
};

// Embree calls it for each face near the middle of the box.
bool searchBox(RTCPointQueryFunctionArguments* arguments) {
    BoxSearch& search = *static_cast<BoxSearch*>(arguments->userPtr);
    // The user data is the mesh itself, as createGeometry() stored it.
    const auto& mesh =
        *static_cast<const Mesh*>(rtcGetGeometryUserData(rtcGetGeometry(search.scene, arguments->geomID)));
    std::array<CVector3, 3> corners = mesh.corners(arguments->primID);
    // corners() gives them before the placement, so they are placed here, then moved so that the
    // box lies around the origin, as meetsBox() needs it.
    for (CVector3& corner : corners) corner = transformPoint(corner, mesh.placement()) - search.center;
    if (search.found || !meetsBox(corners, search.halfSize)) return false;
    search.found = true;
    arguments->query->radius = 0;  // nothing more to look for
    // True tells Embree that the radius has changed; without it the search would go on with the
    // old one.
    return true;
}

}  // namespace

System::System() : device_(rtcNewDevice(nullptr)) {
    if (!device_) throw std::runtime_error("can't start Embree");
    scene_.reset(rtcNewScene(device_.get()));
    rtcSetSceneFlags(scene_.get(), RTC_SCENE_FLAG_ROBUST);  // no ray slips through between two faces
}

IMesh* System::createMesh(uint32_t vertexCount, const CVector3* positions, uint32_t faceCount, const uint32_t* indices,
                          const CMatrix& placement) {
    std::vector<CVector3> vertices(positions, positions + vertexCount);
    // Multiplied as size_t, since 32 bits would wrap: 1431655766 faces would come out as 2
    // indices.
    std::vector<uint32_t> faces(indices, indices + size_t{3} * faceCount);
    // Positions are checked before and after the placement, as either can leave the range. One bad
    // index or vertex empties the whole mesh: with 4 vertices, an index of 4 is enough.
    const bool usable = std::ranges::all_of(faces, [&](uint32_t index) { return index < vertexCount; }) &&
                        std::ranges::all_of(vertices, [&](const CVector3& vertex) {
                            return isUsable(vertex) && isUsable(transformPoint(vertex, placement));
                        });
    // The empty mesh is still a mesh with an index, so the caller's numbering holds, but no search
    // finds it.
    if (!usable) return new Mesh(*this, {}, {}, placement);
    return new Mesh(*this, std::move(vertices), std::move(faces), placement);
}

bool System::testBox(const CVector3& center, const CVector3& size) {
    if (!isUsable(center) || !isUsable(size)) return false;
    // scene() commits waiting changes first, so the search sees the meshes as they are now. The
    // size is the full one, hence the half.
    BoxSearch search = {scene(), center, size * 0.5f};
    RTCPointQueryContext context;
    rtcInitPointQueryContext(&context);
    // A little more than half the diagonal, so that rounding loses no face at a corner.
    RTCPointQuery query = {center.x, center.y, center.z, 0, length(search.halfSize) * 1.0001f};
    rtcPointQuery(search.scene, &query, &context, searchBox, &search);
    return search.found;
}

RTCScene System::scene() {
    // Embree must not search a scene with uncommitted changes. Committing here, and not at each
    // change, builds once for many new meshes.
    if (changed_) rtcCommitScene(scene_.get());
    changed_ = false;
    return scene_.get();
}

void System::add(Mesh& mesh) {
    mesh.index_ = static_cast<uint32_t>(meshes_.size());
    meshes_.push_back(&mesh);
    // A mesh without faces has its place in the list but nothing to attach.
    if (!mesh.geometry_) return;
    mesh.number_ = rtcAttachGeometry(scene_.get(), mesh.geometry_.get());
    changed_ = true;
}

void System::remove(const Mesh& mesh) {
    meshes_.erase(meshes_.begin() + mesh.index_);
    // Later meshes move down: when 1 of 0 to 3 goes, 2 and 3 become 1 and 2. Embree's numbers do
    // not move, which is why number_ is kept apart for detaching.
    for (uint32_t i = mesh.index_; i < meshes_.size(); ++i) meshes_[i]->index_ = i;
    if (!mesh.geometry_) return;
    rtcDetachGeometry(scene_.get(), mesh.number_);
    changed_ = true;
}

Mesh::Mesh(System& system, std::vector<CVector3> vertices, std::vector<uint32_t> faces, const CMatrix& placement)
    : system_(system),
      vertices_(std::move(vertices)),
      faces_(std::move(faces)),
      flags_(faces_.size() / 3),
      placement_(placement),
      valid_(!faces_.empty()) {
    // The geometry must exist before add(), which attaches it. If making it throws, the destructor
    // does not run, and the system has not yet heard of the mesh.
    if (valid_) createGeometry();
    system.add(*this);
}

Mesh::~Mesh() {
    // The members still live here, so remove() can use geometry_ and the numbers.
    system_.remove(*this);
}

void Mesh::createGeometry() {
    geometry_.reset(rtcNewGeometry(system_.device_.get(), RTC_GEOMETRY_TYPE_TRIANGLE));
    const RTCGeometry geometry = geometry_.get();
    void* const vertices = rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3,
                                                   sizeof(CVector3), vertices_.size());
    void* const faces = rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                                                3 * sizeof(uint32_t), flags_.size());
    if (!vertices || !faces) throw std::bad_alloc();
    // Placing the vertices once here spares every ray a transformation. vertices_ stays as it was
    // given.
    std::ranges::transform(vertices_, static_cast<CVector3*>(vertices),
                           [&](const CVector3& vertex) { return transformPoint(vertex, placement_); });
    std::ranges::copy(faces_, static_cast<uint32_t*>(faces));
    rtcSetGeometryUserData(geometry, this);
    // The same filter serves both kinds of search, so nearest and any hits follow one rule.
    rtcSetGeometryOccludedFilterFunction(geometry, filterHit);
    rtcSetGeometryIntersectFilterFunction(geometry, filterHit);
    // A geometry has to be committed itself, before the scene that holds it is.
    rtcCommitGeometry(geometry);
}

void Mesh::setValid(bool valid) {
    // A mesh without geometry can never become valid, and an unchanged state must not cause a new
    // commit.
    if (!geometry_ || valid == valid_) return;
    valid_ = valid;
    valid ? rtcEnableGeometry(geometry_.get()) : rtcDisableGeometry(geometry_.get());
    system_.changed_ = true;
}

// From the vertices before the placement, as middle and half size: x from 2 to 6 gives 4 and 2.
// Vertices that no face uses count too.
void Mesh::getBounds(CAabb3D* bounds) {
    *bounds = {};
    if (vertices_.empty()) return;
    CVector3 low = vertices_[0], high = low;
    for (const CVector3& vertex : vertices_) {
        low = minimum(low, vertex);
        high = maximum(high, vertex);
    }
    *bounds = {(low + high) * 0.5f, (high - low) * 0.5f};
}

// Face 2 has the indices 6, 7 and 8. The face is not checked and must be below getFaceCount().
std::array<CVector3, 3> Mesh::corners(uint32_t face) const {
    const uint32_t* const indices = &faces_[size_t{3} * face];
    return {vertices_[indices[0]], vertices_[indices[1]], vertices_[indices[2]]};
}

}  // namespace tarvix
