/*
 * Ties meshes to the one Embree scene that is searched for them. Whoever calls createMesh() owns
 * the mesh; the System keeps only plain pointers, which the mesh enters and removes itself. So
 * every mesh must be gone before its System. The two are friends because each writes the other's
 * state: the System gives a mesh its numbers, and a mesh marks the scene as changed.
 */
#pragma once

#include "tarvix/embree.h"
#include "tarvix/tarvix.h"

#include <array>
#include <memory>
#include <type_traits>
#include <vector>

namespace tarvix {

// Embree is built with its assertions on: a coordinate beyond this would end the process.
constexpr float maxCoordinate = 1e18f;

struct ReleaseDevice {
    void operator()(RTCDevice device) const { rtcReleaseDevice(device); }
};
// Embree counts references. An attached geometry is also held by its scene, so it has to be
// detached as well as released here.
struct ReleaseGeometry {
    void operator()(RTCGeometry geometry) const { rtcReleaseGeometry(geometry); }
};
struct ReleaseScene {
    void operator()(RTCScene scene) const { rtcReleaseScene(scene); }
};
using Device = std::unique_ptr<std::remove_pointer_t<RTCDevice>, ReleaseDevice>;
using Geometry = std::unique_ptr<std::remove_pointer_t<RTCGeometry>, ReleaseGeometry>;
using Scene = std::unique_ptr<std::remove_pointer_t<RTCScene>, ReleaseScene>;

class Mesh;

// All meshes of a bake, as Embree searches them.
class System final : public ISystem {
public:
    System();

    void* query(uint32_t) override { return nullptr; }
    // Bad input gives a mesh without vertices and faces, not null.
    IMesh* createMesh(uint32_t vertexCount, const CVector3* positions, uint32_t faceCount, const uint32_t* indices,
                      const CMatrix& placement) override;
    // Takes the middle and the full size. Coordinates out of range give false.
    bool testBox(const CVector3& center, const CVector3& size) override;

    // Brought up to date when meshes have changed.
    RTCScene scene();

private:
    friend class Mesh;
    void add(Mesh& mesh);
    void remove(const Mesh& mesh);

    // Declared before scene_, so that the scene is released first and the device after it.
    Device device_;
    Scene scene_;
    // True from the start, so that a scene without any mesh is committed too before its first
    // search.
    bool changed_ = true;
    std::vector<Mesh*> meshes_;  // that live, by their index
};

class Mesh final : public IMesh {
public:
    Mesh(System& system, std::vector<CVector3> vertices, std::vector<uint32_t> faces, const CMatrix& placement);
    ~Mesh() override;

    void* query(uint32_t) override { return nullptr; }
    // Holds only until a mesh with a lower index is destroyed; then it drops by one.
    uint32_t getIndex() override { return index_; }
    bool isValid() override { return valid_; }
    void setValid(bool valid) override;
    void getMatrix(CMatrix* placement) override { *placement = placement_; }
    uint32_t getVertexCount() override { return static_cast<uint32_t>(vertices_.size()); }
    // As given to createMesh(), before the placement. The pointer lives as long as the mesh.
    const CVector3* getVertices() override { return vertices_.data(); }
    uint32_t getFaceCount() override { return static_cast<uint32_t>(flags_.size()); }
    const uint32_t* getFaces() override { return faces_.data(); }
    // One byte for each face, zero at first, for the caller to write in place. letsLightThrough()
    // reads the same bytes, so a change needs no commit.
    uint8_t* getFaceFlags() override { return flags_.data(); }
    void getBounds(CAabb3D* bounds) override;

    uint32_t index() const { return index_; }
    const CMatrix& placement() const { return placement_; }
    bool letsLightThrough(uint32_t face) const { return flags_[face] != 0; }
    std::array<CVector3, 3> corners(uint32_t face) const;  // before the placement

private:
    friend class System;
    void createGeometry();

    // A reference that the destructor still uses.
    System& system_;
    std::vector<CVector3> vertices_;
    std::vector<uint32_t> faces_;
    // Sized from faces_, so it must stay declared after it.
    std::vector<uint8_t> flags_;
    CMatrix placement_;
    // The place in the system's list, unlike number_, which names the geometry to Embree.
    uint32_t index_ = 0;
    Geometry geometry_;    // null for a mesh without faces
    uint32_t number_ = 0;  // Embree's, which stays when others go
    // True at first for a mesh with faces; without geometry it stays false.
    bool valid_;
};

}  // namespace tarvix
