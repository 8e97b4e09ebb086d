/*
 * Makes geometries for the host: from a source through the import system, from a saved stream or
 * description, or as an instance of a prefab that prefabs_ finds by name. Instances of prefabs
 * stay in a smart pointer until the last step that can throw is done, and then pass to the caller
 * as a raw pointer. Prefabs that are imported are not kept here but written to the caller's
 * stream.
 */
#include "geometry/geometry.h"

#include "foundation/binarystreams.h"
#include "foundation/identifiers.h"
#include "geometry/compositegeometry.h"
#include "geometry/geometrybanim.h"
#include "geometry/geometrybillboard.h"
#include "geometry/geometrydynamic.h"
#include "geometry/geometrylevel.h"
#include "geometry/geometryrigid.h"
#include "geometry/geometrystatic.h"
#include "geometry/prefabprimitive.h"
#include "scene/scenes.h"
#include "textures/textures.h"

namespace renderer {

namespace {

// The whole content is built before the first write, so a prefab that fails in toFile leaves the
// stream as it was.
void writePrefab(IWOStream& out, const CGeometryPrefabImpl& prefab) {
    const std::string content = prefab.toFile();
    CSStreamWriter(out).writeBlock(content.data(), content.size());
}

}  // namespace

// Returns whatever the call makes, which the callers turn into the interface. A plain rethrow
// keeps the type of the exception; one that is not a std::exception passes without a log entry.
// The template is defined in this file, so it can only be used from here.
template <typename Load>
auto Geometry::orLog(const std::string& kind, const Load& load) -> decltype(load()) {
    try {
        return load();
    } catch (const std::exception& error) {
        scenes_.core().log("Error creating " + kind + " geometry (" + error.what() + ")", LogLevel::error);
        throw;
    }
}

IGeometryStatic* Geometry::createGeometryStatic(IReadStream& source, IMissingTextureCallback* missingTexture,
                                                IGeneric** importData) {
    return new CGeometryStatic(scenes_, importSystem_, source, missingTexture, importData);
}

IGeometryStatic* Geometry::loadGeometryStatic(IReadStream& stream, IXmlReaderNode* description, uint32_t identifier,
                                              IGeneric** importData) {
    return orLog("static", [&] { return new CGeometryStatic(scenes_, identifier, stream, description, importData); });
}

IGeometryLevel* Geometry::createGeometryLevel(IReadStream& source, IMissingTextureCallback* missingTexture,
                                              IGeneric** importData) {
    return new CGeometryLevel(scenes_, importSystem_, source, missingTexture, importData);
}

IGeometryLevel* Geometry::loadGeometryLevel(IReadStream& stream, uint32_t identifier, IGeneric** importData) {
    return orLog("level", [&] { return new CGeometryLevel(scenes_, identifier, stream, importData); });
}

void Geometry::importPrefabRigid(IWOStream& out, IReadStream& source, IMissingTextureCallback* missingTexture) {
    // The prefab is a temporary that lives just long enough to be written, and prefabs_ does not
    // learn of it.
    writePrefab(out, CGeometryPrefabRigid(scenes_, importSystem_, source, missingTexture));
}

void Geometry::importPrefabBAnim(IWOStream& out, IReadStream& source, IMissingTextureCallback* missingTexture) {
    writePrefab(out, CGeometryPrefabBAnim(scenes_, importSystem_, source, missingTexture));
}

void Geometry::importPrefabPrimitive(IWOStream& out, IReadStream& source) {
    writePrefab(out, CGeometryPrefabPrimitive(scenes_.effects().textures().library(), source));
}

IGeometryRigid* Geometry::loadGeometryRigid(IReadStream* stream, IXmlReaderNode* description, const WChar* prefab,
                                            uint32_t identifier, bool* lightingInvalid, IGeneric** importData) {
    auto instance = std::make_unique<CGeometryRigid>(prefabs_.get<CGeometryPrefabRigid>(prefab), identifier);
    // Import data is made only when the caller wants it; otherwise load gets null.
    std::unique_ptr<CRigidImportData> data = importData ? instance->createImportData() : nullptr;
    const bool fits = instance->load(stream, description, data.get());
    // A false answer from load does not stop the geometry from being returned. The flag is its
    // opposite: load returns false, the caller reads true.
    if (lightingInvalid) *lightingInvalid = !fits;
    // Ownership passes to the caller only now. Had load thrown, both smart pointers would have
    // freed their objects and the caller's pointer would be untouched.
    if (importData) *importData = data.release();
    return instance.release();
}

IGeometryRigid* Geometry::createGeometryRigid(ICompositeGeometry* composite, const WChar* prefab,
                                              IGeneric** importData) {
    auto instance = std::make_unique<CGeometryRigid>(prefabs_.get<CGeometryPrefabRigid>(prefab), generateUID32());
    // The cast relies on the composite being a CCompositeGeometry, as the two composite methods
    // below make them. With null the geometry stands for itself.
    if (composite) instance->join(static_cast<CCompositeGeometry&>(*composite));
    if (importData) *importData = instance->createImportData().release();
    return instance.release();
}

IGeometryBAnim* Geometry::createGeometryBAnim(ICompositeGeometry* composite, const WChar* prefab,
                                              IGeneric** importData) {
    // Checked before the prefab is fetched, so a refused call loads nothing.
    if (!composite) throw std::runtime_error("a skinned geometry needs a composite");
    auto instance = std::make_unique<CGeometryBAnim>(prefabs_.get<CGeometryPrefabBAnim>(prefab));
    // If a later step throws, the destructor takes the geometry out of the composite again.
    instance->join(static_cast<CCompositeGeometry&>(*composite));
    // The caller gets null here when the prefab has no source.
    if (importData) *importData = instance->createImportData().release();
    return instance.release();
}

IGeometryBillboard* Geometry::createGeometryBillboard(uint64_t texture) {
    return new CGeometryBillboard(scenes_, texture);
}

IGeometryDynamic* Geometry::loadGeometryDynamic(IReadStream& stream, IXmlReaderNode* description, uint32_t identifier) {
    return new CGeometryDynamic(scenes_, identifier, stream, description);
}

IGeometryDynamic* Geometry::createGeometryDynamicEx() {
    return new CGeometryDynamic(scenes_);
}

ICompositeGeometry* Geometry::loadCompositeGeometry(IXmlReaderNode& description, uint32_t identifier) {
    return new CCompositeGeometry(identifier, description);
}

ICompositeGeometry* Geometry::createCompositeGeometryEx(uint32_t identifier) {
    // An identifier of 0 asks for a new one: 7 stays 7, while 0 is replaced by a generated number.
    return new CCompositeGeometry(identifier ? identifier : generateUID32());
}

}  // namespace renderer
