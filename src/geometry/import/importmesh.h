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
