/*
 * Gathers the calls that make geometries, together with the import system and the prefab manager
 * they share. The create calls for static and level geometry import a source, the load calls read
 * what was saved, and the importPrefab calls write a prefab out. Scenes are borrowed by reference
 * and must outlive the object.
 */
#pragma once

#include "geometry/import/importsystem.h"
#include "geometry/prefabmanager.h"
#include "norvane/geometry.h"

namespace renderer {

class Particles;
class Scenes;

// Everything that has vertices.
class Geometry {
public:
    // The particles are only handed on to the prefab manager and not kept here.
    Geometry(Scenes& scenes, Particles& particles) : scenes_(scenes), prefabs_(scenes, particles) {}

    Scenes& scenes() const { return scenes_; }
    CImportSystem& importSystem() { return importSystem_; }
    CPrefabManager& prefabs() { return prefabs_; }

    // As in IRenderer. What cannot be made is an exception.
    IGeometryStatic* createGeometryStatic(IReadStream& source, IMissingTextureCallback* missingTexture,
                                          IGeneric** importData);
    IGeometryStatic* loadGeometryStatic(IReadStream& stream, IXmlReaderNode* description, uint32_t identifier,
                                        IGeneric** importData);
    IGeometryLevel* createGeometryLevel(IReadStream& source, IMissingTextureCallback* missingTexture,
                                        IGeneric** importData);
    IGeometryLevel* loadGeometryLevel(IReadStream& stream, uint32_t identifier, IGeneric** importData);
    void importPrefabRigid(IWOStream& out, IReadStream& source, IMissingTextureCallback* missingTexture);
    void importPrefabBAnim(IWOStream& out, IReadStream& source, IMissingTextureCallback* missingTexture);
    void importPrefabPrimitive(IWOStream& out, IReadStream& source);
    // Both lightingInvalid and importData may be null, and they are written only after the load
    // has gone through.
    IGeometryRigid* loadGeometryRigid(IReadStream* stream, IXmlReaderNode* description, const WChar* prefab,
                                      uint32_t identifier, bool* lightingInvalid, IGeneric** importData);
    // Here the composite may be null.
    IGeometryRigid* createGeometryRigid(ICompositeGeometry* composite, const WChar* prefab, IGeneric** importData);
    // Here a null composite throws, as does a prefab that cannot be had.
    IGeometryBAnim* createGeometryBAnim(ICompositeGeometry* composite, const WChar* prefab, IGeneric** importData);
    IGeometryBillboard* createGeometryBillboard(uint64_t texture);
    IGeometryDynamic* loadGeometryDynamic(IReadStream& stream, IXmlReaderNode* description, uint32_t identifier);
    IGeometryDynamic* createGeometryDynamicEx();
    ICompositeGeometry* loadCompositeGeometry(IXmlReaderNode& description, uint32_t identifier);
    // Pass 0 to have an identifier generated.
    ICompositeGeometry* createCompositeGeometryEx(uint32_t identifier);

private:
    // A geometry that cannot be loaded is also named in the log.
    template <typename Load>
    auto orLog(const std::string& kind, const Load& load) -> decltype(load());

    Scenes& scenes_;
    // Declared before the prefabs and so destroyed after them.
    CImportSystem importSystem_;
    CPrefabManager prefabs_;
};

}  // namespace renderer
