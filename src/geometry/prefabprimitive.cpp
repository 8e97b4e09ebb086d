/*
 * Makes a primitive prefab from a mesh description or from its saved chunk, and writes, checks and
 * measures it. An import looks up its one diffuse texture in the library and computes the box, the
 * oriented box and the sphere from the imported positions; a load reads these as they were saved.
 * The fields of the chunk carry no tags, so the reading constructor and write must keep the same
 * order and types.
 */
#include "geometry/prefabprimitive.h"

#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/paths.h"
#include "geomath/boundingsphere.h"
#include "geomath/fitboxes.h"
#include "textures/texturelibrary.h"

namespace renderer {

namespace {

uint64_t findDiffuseTexture(const CGenFileNode& mesh, CTextureLibrary& textures) {
    const CGenFileNode& materials = requireNode(mesh, "Materials", "no materials found");
    if (materials.getCount() == 0) throw CImportMeshError("no materials found");
    if (materials.getCount() > 1) throw CImportMeshError("primitive prefab can't have more than one material");
    const CGenFileNode* const material = materials.getNode(0);
    std::string type;
    // The order matters: a missing node is caught before it is asked for its type.
    if (!material || !material->getString(material->findEntry("Type"), type) || type != "std")
        throw CImportMeshError("invalid object material");
    const CGenFileNode& map = requireNode(*material, "DiffuseMap", "no material diffuse map found");
    WText file;
    if (!map.getWString(map.findEntry("Name"), file)) throw CImportMeshError("invalid diffuse texture name");
    const WText title = makeFileTitle(file);
    // The library is searched by the title made from the file name, not by the name as it stands
    // in the description. An answer of 0 means that it has no such texture.
    const uint64_t texture = textures.findTextureID(title.c_str());
    if (texture == 0) throw gen_exception(u"diffuse texture \"" + title + u"\" not found");
    return texture;
}

}  // namespace

CGeometryPrefabPrimitive::CGeometryPrefabPrimitive(CTextureLibrary& textures, IReadStream& description)
    : CPrefabBase(nullptr, {}), textures_(textures) {
    CStreamReader reader(description);
    CGenFileNode root;
    root.load(reader);
    ImportedSimpleMesh imported = importSimpleMesh(root);
    // Comes before the bounds below, which need at least one point.
    if (imported.positions.empty()) throw CImportMeshError("mesh is empty");
    textureId_ = findDiffuseTexture(*imported.description, textures);
    texture_ = textures.getTexture(textureId_, true);
    // The positions are a list of their own beside the mesh, so they can still be used for the
    // bounds after the mesh has moved out.
    mesh_ = std::move(imported.mesh);
    optimizeMesh(mesh_);
    box_ = aabbFromBounds(boundsFromPoints(imported.positions));
    orientedBox_ = fitObbToPoints(imported.positions);
    sphere_ = computeMinimalBoundingSphere(imported.positions);
}

// Behind the byte with its kind, one chunk: the identifier, the mesh, the identifier of the texture, and what bounds
// the mesh: 24, 60 and 16 bytes.
CGeometryPrefabPrimitive::CGeometryPrefabPrimitive(CTextureLibrary& textures, CPrefabManager& manager,
                                                   const WText& name, CChunkReader& reader)
    : CPrefabBase(&manager, name), textures_(textures) {
    reader.openChunk();
    setIdentifier(reader.readValue<uint64_t>());
    mesh_ = readTexturedMesh(reader);
    textureId_ = reader.readValue<uint64_t>();
    texture_ = textures.getTexture(textureId_, true);
    box_ = reader.readValue<CAabb3D>();
    orientedBox_ = reader.readValue<CObb3D>();
    sphere_ = reader.readValue<CSphere3D>();
    reader.closeChunk();
}

void CGeometryPrefabPrimitive::write(CChunkWriter& writer) const {
    writer.beginChunk(0);
    writer.writeValue<uint64_t>(identifier());
    writeTexturedMesh(writer, mesh_);
    writer.writeValue<uint64_t>(textureId_);
    writer.writeValue<CAabb3D>(box_);
    writer.writeValue<CObb3D>(orientedBox_);
    writer.writeValue<CSphere3D>(sphere_);
    writer.endChunk();
}

void CGeometryPrefabPrimitive::validate(engine::IValidator* validator, IUsageCollector*) {
    // The identifier is kept even when the library has lost the texture, so the loss can be
    // reported here and the prefab still saved with its old reference.
    if (!textures_.hasTexture(textureId_))
        validator->report(engine::IValidator::error, u"Geometry", u"Invalid assigned texture", nullptr);
}

float CGeometryPrefabPrimitive::computeSurfaceArea() const {
    float area = 0;
    for (const auto& [a, b, c] : mesh_.faces) {
        const CVector3& origin = mesh_.vertices[a].position;
        // The cross product of two edges is as long as their parallelogram is large, and the
        // triangle is half of that. Corners (0,0,0), (2,0,0) and (0,3,0) give (0,0,6), so an area
        // of 3.
        area += length(cross(mesh_.vertices[b].position - origin, mesh_.vertices[c].position - origin)) / 2;
    }
    return area;
}

}  // namespace renderer
