#pragma once

#include "geomath/boxes.h"
#include "geometry/import/importsimplemesh.h"
#include "geometry/meshprefab.h"
#include "textures/texturebase.h"

class CChunkReader;

namespace renderer {

class CTextureLibrary;

// The shape of a plant, of which meadows draw thousands: one small mesh with one texture. It keeps all that it was made
// from, so that it can always be saved.
class CGeometryPrefabPrimitive final : public CPrefabBase<IGeometryPrefabPrimitive> {
public:
    static constexpr PrefabKind prefabKind = PrefabKind::primitive;

    // From the description of a mesh.
    CGeometryPrefabPrimitive(CTextureLibrary& textures, IReadStream& description);
    CGeometryPrefabPrimitive(CTextureLibrary& textures, CPrefabManager& manager, const WText& name,
                             CChunkReader& reader);

    const TexturedMesh& mesh() const { return mesh_; }
    const TexturePtr& texture() const { return texture_; }
    const CAabb3D& box() const { return box_; }
    const CObb3D& orientedBox() const { return orientedBox_; }
    const CSphere3D& sphere() const { return sphere_; }
    float computeSurfaceArea() const;

    // CGeometryPrefabImpl
    PrefabKind kind() const override { return prefabKind; }
    bool hasImportData() const override { return true; }
    void dropImportData() override {}

    // IGeometryPrefabPrimitive
    void validate(engine::IValidator* validator, IUsageCollector* usage) override;
    uint32_t getVertexCount() override { return static_cast<uint32_t>(mesh_.vertices.size()); }
    uint32_t getFaceCount() override { return static_cast<uint32_t>(mesh_.faces.size()); }
    uint64_t getTextureId() override { return textureId_; }

private:
    void write(CChunkWriter& writer) const override;

    CTextureLibrary& textures_;
    TexturedMesh mesh_;
    uint64_t textureId_;  // also when the library no longer has it
    TexturePtr texture_;
    CAabb3D box_;
    CObb3D orientedBox_;
    CSphere3D sphere_;
};

}  // namespace renderer
