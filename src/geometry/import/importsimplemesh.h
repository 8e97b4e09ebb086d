#pragma once

#include "geometry/import/meshdescription.h"

#include <array>
#include <vector>

class CChunkReader;
class CChunkWriter;

namespace renderer {

// A mesh with one texture and nothing else: the shape of primitives and of plants.
struct TexturedMesh {
    struct Vertex {
        CVector3 position;
        CVector2 uv;
        bool operator==(const Vertex&) const = default;
    };
    static_assert(sizeof(Vertex) == 20);
    using Face = std::array<uint16_t, 3>;

    std::vector<Vertex> vertices;
    std::vector<Face> faces;
};

// Better orders of its faces and vertices for the device's caches.
void optimizeMesh(TexturedMesh& mesh);

// In files: the number of vertices and that of faces, the vertices, the faces.
TexturedMesh readTexturedMesh(CChunkReader& reader);
void writeTexturedMesh(CChunkWriter& writer, const TexturedMesh& mesh);

struct ImportedSimpleMesh {
    TexturedMesh mesh;                // moved by the transformation
    std::vector<CVector3> positions;  // those of its vertices, each once
    CQuat rotation;
    CVector3 translation;
    const CGenFileNode* description;  // the "Mesh" within the description, where its materials stand
};

// Reads a description whose faces all have texture coordinates. Flipping it turns no face round: plants are drawn from
// both sides. All errors are a CImportMeshError.
ImportedSimpleMesh importSimpleMesh(const CGenFileNode& root);

}  // namespace renderer
