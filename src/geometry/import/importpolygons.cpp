/*
 * Reads polygons from a description, either as portals, each with its own list of points, or as
 * one mesh whose faces share numbered vertices. Both ways start with a Description, which finds
 * the required nodes or throws, and get their corners from readCorners. Portals are carried
 * through the transform into the level's space; a bound keeps its vertices as they are written and
 * takes only the flip from the transform.
 */
#include "geometry/import/importpolygons.h"

#include "foundation/math.h"
#include "geometry/import/meshdescription.h"

namespace renderer {

namespace {

struct Description {
    explicit Description(const CGenFileNode& root)
        : transform(importTransformation(requireNode(root, "Transform", "invalid portals mesh transformation"))),
          mesh(requireNode(root, "Mesh", "no mesh information found")),
          vertices(requireNode(mesh, "Vertices", "no vertices found")),
          faces(requireNode(mesh, "PolyFaces", "no polygon faces found")) {}

    // The order matters: members are initialised as declared, and vertices and faces are looked up
    // in mesh. The references lead into the root's tree, which must outlive this.
    MeshTransform transform;
    const CGenFileNode& mesh;
    const CGenFileNode& vertices;
    const CGenFileNode& faces;
};

// The last entry of a face is no corner.
std::vector<uint32_t> readCorners(const CGenFileNode& face, uint32_t vertexCount, const std::string& fault) {
    std::vector<uint32_t> corners;
    // Written as a sum because getCount() - 1 would wrap round for an empty face. Five entries
    // give four corners.
    for (uint32_t entry = 0; entry + 1 < face.getCount(); ++entry) {
        int32_t vertex;
        if (!face.getInt(static_cast<int32_t>(entry), vertex) || static_cast<uint32_t>(vertex) >= vertexCount)
            throw CImportMeshError(fault);
        corners.push_back(static_cast<uint32_t>(vertex));
    }
    return corners;
}

}  // namespace

Portals importPortals(const CGenFileNode& root, const CMatrix& toLevel) {
    const Description description(root);
    // The description's own transform comes first and leads into the world; toLevel goes on from
    // there.
    const CMatrix matrix = multiplyAffineMatrix(description.transform.matrix(), toLevel);
    Portals portals;
    for (uint32_t i = 0; i < description.faces.getCount(); ++i) {
        const CGenFileNode* const face = description.faces.getNode(static_cast<int32_t>(i));
        if (!face || face->getCount() == 0) throw CImportMeshError("invalid portal data");
        std::vector<CVector3>& portal = portals.emplace_back();
        for (const uint32_t vertex :
             readCorners(*face, description.vertices.getCount(), "invalid index of portal's vertex")) {
            CVector3 point;
            const bool isVector = description.vertices.getVector3(static_cast<int32_t>(vertex), point);
            point = transformPoint(point, matrix);
            // One NaN or infinity makes the whole sum not finite, and opposite infinities add up
            // to NaN, so a single test covers three components. It follows the transform, so it
            // also catches a matrix that spoils the point.
            if (!isVector || !std::isfinite(point.x + point.y + point.z))
                throw CImportMeshError(numbered("invalid vertex #", static_cast<uint32_t>(portal.size())));
            portal.push_back(point);
        }
    }
    return portals;
}

PolygonMesh importBound(const CGenFileNode& root) {
    const Description description(root);
    PolygonMesh mesh;
    mesh.vertices = readPositions(description.vertices, "invalid vertex #", [](const CVector3& p) { return p; });
    for (uint32_t i = 0; i < description.faces.getCount(); ++i) {
        const CGenFileNode& face = requireNode(description.faces, i, "invalid polyface #", i);
        const std::string fault = numbered("invalid polyface #", i) + " data";
        // readCorners would take a face without entries for one without corners, so it is turned
        // away here.
        if (face.getCount() == 0) throw CImportMeshError(fault);
        mesh.faces.push_back(readCorners(face, description.vertices.getCount(), fault));
        // Turns the face to its other side: 0, 1, 2, 3 becomes 3, 2, 1, 0.
        if (description.transform.flip) std::ranges::reverse(mesh.faces.back());
    }
    return mesh;
}

}  // namespace renderer
