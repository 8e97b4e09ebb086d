#pragma once

#include "norvane/base.h"

#include <array>
#include <span>
#include <string>
#include <vector>

namespace renderer {
struct IMaterialList;
}

namespace host {

// A mesh on its way into the description that the renderer imports, for programs that make content:
//
//     host::MeshDescription flag;
//     flag.materials = {{"cloth", "flag.tga"}};
//     flag.positions = {{0, 0, 0}, {0, 1, 0}, {2, 0.5f, 0}};
//     flag.normals = {{0, 0, -1}};
//     flag.faces = {{{{0, 0, {0, 1}}, {1, 0, {0, 0}}, {2, 0, {1, 0.5f}}}}};
//     std::ofstream("flag.xml") << flag.text();
//
// x is to the right, y up, z ahead; v grows downwards. From a right-handed mesh, such as an OBJ file: -z, 1 - v, and
// the corners in reverse order. Numbers keep six digits. Texts are in UTF-8.
//
// The renderer refuses some meshes that others draw:
//
// - "mesh is not 2-manifold": two faces have the same two positions in the same order, as two leaves on one stalk, or a
//   face that is there twice. One of them needs positions of its own, at the same places.
// - "Face #4 is too thin": its corners lie on a line, or in one place. It shows nothing and can be left out. The number
//   counts the faces of the first material, then those of the second...
// - A material has at most 65,536 vertices, a position of a character at most four bones.
struct MeshDescription {
    struct Material {
        std::string name;
        // A picture's file, known to the texture library by its name without folders and ending. Empty where the effect
        // brings its textures.
        std::string texture;
    };
    struct Corner {
        uint32_t position, normal;
        CVector2 uv;
    };
    struct Face {
        Corner corners[3];  // clockwise, seen from the front
        uint32_t material = 0;
    };
    struct Bone {
        std::string name;  // in ASCII
        CVector3 at;
    };
    struct Weight {
        uint32_t bone;
        float share;  // those of a position are 1 together
    };

    std::string text() const;

    std::vector<Material> materials = {};
    std::vector<CVector3> positions = {};
    std::vector<CVector3> normals = {};  // none where the materials get theirs as a stream: corners then say 0
    std::vector<Face> faces = {};
    std::vector<Bone> bones = {};                   // of a character
    std::vector<std::vector<Weight>> weights = {};  // by each position, if there are bones
};

// Effects with bumps need tangents, for which descriptions have no place. Computes them from the coordinates, and gives
// the materials of the imported mesh all that their corners have. They find their faces by name, so each needs one of
// its own. Throws when a material has more vertices than the renderer takes, or is of another mesh.
void importTangents(renderer::IMaterialList& materials, const MeshDescription& mesh, IGeneric* importData);

// The openings between the rooms of a level, which `importPortals` reads: docs/levels.md.
std::string describePortals(std::span<const std::array<CVector3, 4>> portals);

}  // namespace host
