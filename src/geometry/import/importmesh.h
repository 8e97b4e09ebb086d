#pragma once

#include "geometry/import/importdata.h"

class CGenFileNode;

namespace renderer {

struct ImportedMaterial {
    std::string name;
    uint64_t diffuseTexture = 0;  // of the library; 0 for none, or for one that it does not know
    MaterialMesh mesh;            // each corner of each face has a vertex of its own
};

// What a description of a mesh says. All errors are a CImportMeshError.
//
//     Transform           may be missing: a quaternion, a place, a scale, whether to flip the mesh
//     Mesh
//         Materials       for each: Name; Type, always "std"; DiffuseMap with the Name of a texture's file
//         Vertices        positions
//         Normals
//         Coords          may be missing
//             Diffuse     one entry that is not read, then for each face three texture coordinates
//         Faces           for each: three vertices, the normals of its corners, its material, all by number
//
// Clockwise seen from outside is the front. Materials without a texture have no coordinates.
struct ImportedMesh {
    std::vector<ImportedMaterial> materials;  // those with faces
    CQuat rotation;
    CVector3 translation;
    CSimpleMesh outside;  // of a level: what lies around it and is never drawn
};

enum class MeshUse { object, level };

// The callback, which may be null, hears of textures that the library does not know.
ImportedMesh importMesh(const CGenFileNode& root, MeshUse use, CTextureLibrary& textures,
                        IMissingTextureCallback* missingTexture);

}  // namespace renderer
