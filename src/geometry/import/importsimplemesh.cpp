/*
 * Builds a small textured mesh with 16-bit indices from a description, and also orders, reads and
 * writes such meshes. The importer transforms the positions, then goes through the faces and
 * merges corners with equal position number and texture coordinates into one vertex. Beside the
 * mesh it collects the distinct positions, for which texture coordinates do not count. Reordering
 * is a separate step that the import does not take.
 */
#include "geometry/import/importsimplemesh.h"

#include "core/indexbuffers.h"
#include "foundation/chunks.h"
#include "foundation/math.h"
#include "geometry/vertexsearch.h"

#include <d3dx9.h>

namespace renderer {

namespace {

// Vertices are the same when all of this is.
struct Corner {
    // The number in the description, not the place: two entries with equal places still give two
    // vertices.
    uint32_t position;
    CVector2 uv;
    bool operator==(const Corner&) const = default;
};

uint32_t hashOfCorner(const Corner& corner) {
    // As a float the number loses precision above 16777216, so different corners can get the same
    // hash. That costs only time, as the comparison in findOrAdd decides.
    return hashOf(CVector3{corner.uv.x, corner.uv.y, static_cast<float>(corner.position)});
}

// The constructor does all the reading, and finish moves the result out, so it can be called once.
// The description in the result points into the root's tree and is valid as long as that is.
class SimpleMeshImporter {
public:
    explicit SimpleMeshImporter(const CGenFileNode& root) : transform_(readTransform(root)) {
        description_ = &requireNode(root, "Mesh", "invalid mesh data");
        const CGenFileNode& vertices = requireNode(*description_, "Vertices", "no vertex positions found");
        const CGenFileNode& faces = requireNode(*description_, "Faces", "no face indices found");
        constexpr const char* noCoords = "no texture coordinates found";
        const CGenFileNode& coords = requireNode(requireNode(*description_, "Coords", noCoords), "Diffuse", noCoords);

        const CMatrix matrix = transform_.matrix();
        positions_ =
            readPositions(vertices, "invalid vertex #", [&](const CVector3& p) { return transformPoint(p, matrix); });
        for (uint32_t face = 0; face < faces.getCount(); ++face) {
            constexpr const char* fault = "invalid face #";
            // The first entry of the coordinates is not for a face.
            readFace(requireNode(faces, face, fault, face), requireNode(coords, face + 1, fault, face), face);
        }
    }

    ImportedSimpleMesh finish() {
        return {std::move(mesh_), std::move(distinct_), transform_.rotation, transform_.translation, description_};
    }

private:
    void readFace(const CGenFileNode& indices, const CGenFileNode& coords, uint32_t face) {
        TexturedMesh::Face& result = mesh_.faces.emplace_back();
        for (int32_t k = 0; k < 3; ++k) {
            int32_t position;
            Corner corner;
            if (!indices.getInt(k, position) || static_cast<uint32_t>(position) >= positions_.size() ||
                !coords.getVector2(k, corner.uv))
                throw CImportMeshError(numbered("invalid face #", face) + " data");
            corner.position = static_cast<uint32_t>(position);
            // Nothing is cut off here: findOrAdd throws before a number can exceed 16 bits.
            result[k] = static_cast<uint16_t>(findOrAdd(corner));
        }
    }

    uint32_t findOrAdd(const Corner& corner) {
        // The search gives the number of an equal corner or, for a new one, the next free number.
        // That is the size of corners_, so each new vertex must add exactly one entry there, and
        // the comparison relies on the same numbering.
        const uint32_t vertex =
            vertexSearch_.findOrAdd(hashOfCorner(corner), [&](uint32_t other) { return corners_[other] == corner; });
        if (vertex < corners_.size()) return vertex;
        // Numbers start at 0, so 65535 is the last that fits and the 65537th vertex fails.
        if (vertex > std::numeric_limits<uint16_t>::max())
            throw CImportMeshError("too many vertices: a simple mesh can have 65536");

        const CVector3& position = positions_[corner.position];
        corners_.push_back(corner);
        mesh_.vertices.push_back({position, corner.uv});
        // Compares places by value. A cube with separate texture coordinates on each side has 24
        // vertices here but 8 distinct positions.
        const uint32_t place =
            positionSearch_.findOrAdd(hashOf(position), [&](uint32_t other) { return distinct_[other] == position; });
        if (place == distinct_.size()) distinct_.push_back(position);
        return vertex;
    }

    MeshTransform transform_;
    const CGenFileNode* description_;
    std::vector<CVector3> positions_;  // of the description

    VertexSearch vertexSearch_{1 << 16}, positionSearch_{1 << 16};
    std::vector<Corner> corners_;  // behind the vertices of the mesh
    std::vector<CVector3> distinct_;
    TexturedMesh mesh_;
};

}  // namespace

// Orders the faces first and then the vertices, because a good order of vertices depends on the
// order in which the faces use them.
void optimizeMesh(TexturedMesh& mesh) {
    const auto vertexCount = static_cast<uint32_t>(mesh.vertices.size());
    const auto faceCount = static_cast<uint32_t>(mesh.faces.size());
    std::vector<uint32_t> faceMoves(faceCount), vertexMoves(vertexCount);
    if (optimizeFaces16({mesh.faces.data()->data(), size_t{faceCount} * 3}, vertexCount, faceMoves)) {
        // Faces are written back over the list they come from, so a copy is needed. If no better
        // order was found, the old one stays and the vertices still get their turn.
        const std::vector<TexturedMesh::Face> faces = mesh.faces;
        for (uint32_t i = 0; i < faceCount; ++i) mesh.faces[faceMoves[i]] = faces[i];
    }
    // On failure neither vertices nor corners have been touched, so the mesh is still whole, with
    // its faces perhaps in a new order.
    if (FAILED(D3DXOptimizeVertices(mesh.faces.data(), faceCount, vertexCount, FALSE, vertexMoves.data()))) return;
    const std::vector<TexturedMesh::Vertex> vertices = mesh.vertices;  // each is a corner of some face
    // Vertices and corners must go through the same table: if vertexMoves[5] is 0, vertex 5 moves
    // to the front and each corner that said 5 says 0.
    for (uint32_t i = 0; i < vertexCount; ++i) mesh.vertices[vertexMoves[i]] = vertices[i];
    for (TexturedMesh::Face& face : mesh.faces)
        for (uint16_t& corner : face) corner = static_cast<uint16_t>(vertexMoves[corner]);
}

TexturedMesh readTexturedMesh(CChunkReader& reader) {
    const auto vertexCount = reader.readValue<uint32_t>();
    const auto faceCount = reader.readValue<uint32_t>();
    TexturedMesh mesh;
    mesh.vertices = reader.readArray<TexturedMesh::Vertex>(vertexCount);
    mesh.faces = reader.readArray<TexturedMesh::Face>(faceCount);
    // The highest corner decides for the whole face. With 4 vertices, 3 passes and 4 is an error,
    // so later code can use corners as indices unchecked.
    for (const TexturedMesh::Face& face : mesh.faces)
        if (std::ranges::max(face) >= vertexCount) throw read_error();
    return mesh;
}

void writeTexturedMesh(CChunkWriter& writer, const TexturedMesh& mesh) {
    // Both counts go before the arrays, as readTexturedMesh needs them for the lengths. Neither
    // function opens a chunk; that is left to the caller.
    writer.writeValue<uint32_t>(static_cast<uint32_t>(mesh.vertices.size()));
    writer.writeValue<uint32_t>(static_cast<uint32_t>(mesh.faces.size()));
    writer.writeArray(mesh.vertices);
    writer.writeArray(mesh.faces);
}

ImportedSimpleMesh importSimpleMesh(const CGenFileNode& root) {
    return SimpleMeshImporter(root).finish();
}

}  // namespace renderer
