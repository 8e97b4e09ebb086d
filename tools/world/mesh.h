#pragma once

#include "norvane/base.h"

#include <array>
#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

// The mesh that a description becomes, and that the renderer imports.

struct Vertex {
    CVector3 position, normal;
    CVector2 uv;  // in metres: how large a texture is, its material says
};

// Something that stands at a place, turned by degrees: 90 from north to east.
CMatrix makePlacement(const CVector3& at, float turn);

// Coordinates of a texture that is laid on a place from the nearest side: walls have it from theirs, floors and
// ceilings from above. So whatever lies in one plane fits together.
CVector2 layTexture(const CVector3& position, const CVector3& normal);

struct Mesh {
    struct Lamp {
        CVector3 at;
        ColorRGB color;
        float range;  // where half of its light is left
    };
    // Of a character: it turns around its beginning, with all bones that hang on it.
    struct Bone {
        std::string name, parent;
        CVector3 from, to;
    };
    struct Face {
        std::array<uint32_t, 3> positions;
        std::array<CVector3, 3> normals;
        std::array<CVector2, 3> uvs;
        uint32_t material;
    };

    std::vector<CVector3> positions;
    std::vector<Face> faces;
    std::vector<std::string> materials;            // names
    std::vector<Bone> bones;                       // parents come first
    std::vector<std::vector<uint32_t>> followed;   // by each position: the bones that can move it
    std::vector<std::array<CVector3, 4>> portals;  // in openings between rooms: docs/levels.md
    std::vector<Lamp> lamps;
};

// Puts faces into a mesh, each as its shape wants it: moved, and turned so that its normals show to the front.
class MeshBuilder {
public:
    explicit MeshBuilder(Mesh& mesh) : mesh_(mesh) {}

    // What follows is another piece, whose vertices are its own. A piece is a surface where no more than two faces have
    // an edge in common; a face that would be the third gets vertices of its own.
    void beginPiece(const std::string& material);

    // Flat, convex, with any number of corners.
    void addFace(std::span<const Vertex> corners);
    // The same with one normal, and with a texture that is laid on it.
    void addFlatFace(std::span<const CVector3> corners, const CVector3& normal);
    // One that may have corners which point inwards.
    void addOutline(std::span<const CVector3> corners, const CVector3& normal);

    void addBone(const Mesh::Bone& bone);
    void addLamp(const Mesh::Lamp& lamp);
    void addPortal(const std::array<CVector3, 4>& corners);
    const std::vector<std::string>& materials() const { return mesh_.materials; }
    size_t positionCount() const { return mesh_.positions.size(); }
    // Whether the positions from `first` on are places: what ends where it begins leads nowhere.
    bool hasPlaces(size_t first) const;
    // What is old is nowhere quite straight: moves the positions from `first` on, by up to so many metres.
    void wear(size_t first, float most);

    // Moves all that is added while it exists.
    class Moved {
    public:
        Moved(MeshBuilder& builder, const CMatrix& matrix);
        ~Moved() { builder_.matrix_ = before_; }
        Moved(const Moved&) = delete;
        Moved& operator=(const Moved&) = delete;

    private:
        MeshBuilder& builder_;
        CMatrix before_;
    };

    // The same for the bones that it follows, by their names.
    class Following {
    public:
        Following(MeshBuilder& builder, std::span<const std::string> bones);
        ~Following() { builder_.followed_ = before_; }
        Following(const Following&) = delete;
        Following& operator=(const Following&) = delete;

    private:
        MeshBuilder& builder_;
        std::vector<uint32_t> before_;
    };

private:
    uint32_t findBone(const std::string& name) const;
    void addTriangle(const Vertex& a, const Vertex& b, const Vertex& c);
    uint32_t findPosition(const CVector3& position);
    uint32_t addPosition(const CVector3& position);

    Mesh& mesh_;
    CMatrix matrix_;
    uint32_t material_ = 0;
    std::vector<uint32_t> followed_;
    std::map<std::array<int32_t, 3>, uint32_t> positions_;  // of the piece, by their tenths of a millimetre
    std::set<std::pair<uint32_t, uint32_t>> sides_;         // of its faces, from corner to corner
};
