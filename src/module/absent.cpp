// Operations of the renderer whose rooms are not built yet: each reports that and gives nothing. The room that brings
// one takes it from here.

#include "core/renderer.h"
#include "foundation/errors.h"

namespace renderer {

namespace {

// Returns nullptr_t, which turns into any pointer type, so one helper can end every operation
// below. With a sink the message goes there alone; without one, or with a null one, it goes to the
// renderer's log as an error. The runtime_error only carries the text and is not thrown.
std::nullptr_t absent(const CRenderer& renderer, const std::string& subject, IErrorSink* sink = nullptr) {
    // The subject brings its own verb: "prefabs are" becomes "prefabs are not available in this
    // version".
    const std::string text = subject + " not available in this version";
    if (sink)
        reportError(sink, std::runtime_error(text));
    else
        renderer.log(text, LogLevel::error);
    return nullptr;
}

// Each ends in its verb, singular or plural, because absent() adds only the rest of the sentence.
// Operations that share a subject report the same text, so the message does not tell which of them
// was called.
constexpr const char* particles = "particle systems are";
constexpr const char* prefabs = "prefabs are";
constexpr const char* geometry = "geometry is";
constexpr const char* detailedObjects = "detailed objects are";
constexpr const char* scenes = "scenes are";
constexpr const char* lights = "lights are";
constexpr const char* baking = "light baking is";

}  // namespace

// clang-format off
IImportSystem* CRenderer::getImportSystem() { return absent(*this, geometry); }
// The getters take no sink, so each call logs an error, also when a host asks again and again.
IEffectLibrary* CRenderer::getEffectLibrary() { return absent(*this, "effects are"); }
IPrefabManager* CRenderer::getPrefabManager() { return absent(*this, prefabs); }

IParticleSystemBuilder* CRenderer::createParticleSystemBuilder() { return absent(*this, particles); }
// The name is not looked at: a file that exists and one that doesn't get the same report.
IParticleSystemBuilder* CRenderer::loadParticleSystem(const WChar*, IErrorSink* sink) { return absent(*this, particles, sink); }
// The data is not read, so even a null pointer ends in the log message and a null result.
IGeometryParticles* CRenderer::createGeometryParticles(IParticleSystemData*, uint32_t) { return absent(*this, particles); }
IGeometryParticles* CRenderer::createGeometryParticlesEx(const WChar*, uint32_t, IErrorSink* sink) { return absent(*this, particles, sink); }

// A nullptr_t does not convert to bool in a return statement, hence the comparison, which is
// always false. The report is made on the way; nothing is read from the source or written to the
// output stream.
bool CRenderer::importPrefabRigid(IWOStream*, IReadStream*, IMissingTextureCallback*, IErrorSink* sink) { return absent(*this, prefabs, sink) != nullptr; }
bool CRenderer::importPrefabBAnim(IWOStream*, IReadStream*, IMissingTextureCallback*, IErrorSink* sink) { return absent(*this, prefabs, sink) != nullptr; }
bool CRenderer::importPrefabPrimitive(IWOStream*, IReadStream*, IErrorSink* sink) { return absent(*this, prefabs, sink) != nullptr; }

// The last parameter has no name and is never set: a caller that reads its import data afterwards
// finds what it put there before the call.
IGeometryStatic* CRenderer::createGeometryStatic(IReadStream*, IMissingTextureCallback*, IErrorSink* sink, IGeneric**) { return absent(*this, geometry, sink); }
IGeometryStatic* CRenderer::loadGeometryStatic(IReadStream*, IXmlReaderNode*, uint32_t, IErrorSink* sink, IGeneric**) { return absent(*this, geometry, sink); }
IGeometryLevel* CRenderer::createGeometryLevel(IReadStream*, IMissingTextureCallback*, IErrorSink* sink, IGeneric**) { return absent(*this, geometry, sink); }
IGeometryLevel* CRenderer::loadGeometryLevel(IReadStream*, IXmlReaderNode*, uint32_t, IErrorSink* sink, IGeneric**) { return absent(*this, geometry, sink); }
// Neither the bool nor the import data is written, so both keep the caller's values.
IGeometryRigid* CRenderer::loadGeometryRigid(IReadStream*, IXmlReaderNode*, const WChar*, uint32_t, bool*, IErrorSink* sink, IGeneric**) { return absent(*this, geometry, sink); }
IGeometryRigid* CRenderer::createGeometryRigid(ICompositeGeometry*, const WChar*, IErrorSink* sink, uint32_t) { return absent(*this, geometry, sink); }
IGeometryRigid* CRenderer::createGeometryRigidEx(const WChar*, IErrorSink* sink, uint32_t) { return absent(*this, geometry, sink); }
IGeometryBAnim* CRenderer::createGeometryBAnim(ICompositeGeometry*, const WChar*, IErrorSink* sink, uint32_t) { return absent(*this, geometry, sink); }
IGeometryBillboard* CRenderer::createGeometryBillboard(uint64_t) { return absent(*this, geometry); }
IGeometryDynamic* CRenderer::loadGeometryDynamic(IReadStream*, IXmlReaderNode*, uint32_t, IErrorSink* sink) { return absent(*this, geometry, sink); }
IGeometryDynamic* CRenderer::createGeometryDynamicEx() { return absent(*this, geometry); }
ICompositeGeometry* CRenderer::loadCompositeGeometry(IXmlReaderNode*, uint32_t, IErrorSink* sink) { return absent(*this, geometry, sink); }
ICompositeGeometry* CRenderer::createCompositeGeometryEx(uint32_t) { return absent(*this, geometry); }

IGeometryDetailedObjectStatic* CRenderer::createDetailedObjectStatic(bool, IReadStream*, IErrorSink* sink, IGeneric**) { return absent(*this, detailedObjects, sink); }
// As in loadGeometryRigid(), the bool stays as the caller left it.
IGeometryDetailedObjectStatic* CRenderer::loadDetailedObjectStatic(IReadStream*, IXmlReaderNode*, uint32_t, bool*, IErrorSink* sink, IGeneric**) { return absent(*this, detailedObjects, sink); }
IGeometryDetailedObjectAnim* CRenderer::createDetailedObjectAnim(bool, IReadStream*, IErrorSink* sink, IGeneric**) { return absent(*this, detailedObjects, sink); }
IGeometryDetailedObjectAnim* CRenderer::loadDetailedObjectAnim(IReadStream*, IXmlReaderNode*, uint32_t, bool*, IErrorSink* sink, IGeneric**) { return absent(*this, detailedObjects, sink); }

IScene* CRenderer::createScene() { return absent(*this, scenes); }
ISceneRender* CRenderer::createSceneRender(uint32_t) { return absent(*this, scenes); }
// Flares and occluders count as scenes here, so their message speaks of scenes.
ILensFlare* CRenderer::createLensFlare(const CVector3&, bool) { return absent(*this, scenes); }
IOccluder* CRenderer::createOccluder(IBaseMesh*, const CMatrix&, IErrorSink* sink) { return absent(*this, scenes, sink); }
IOccluder* CRenderer::createOccluderEx(IReadStream*, IErrorSink* sink) { return absent(*this, scenes, sink); }

// No light operation has a sink, so all six report to the log alone.
ILightDirectional* CRenderer::createLightDirectional(const CVector3&, const ColorRGB&, uint32_t) { return absent(*this, lights); }
ILightPoint* CRenderer::createLightPoint(const CVector3&, const ColorRGB&, float, uint32_t) { return absent(*this, lights); }
ILightDynamicDir* CRenderer::createLightDynamicDir(const CVector3&, const ColorRGB&, uint32_t) { return absent(*this, lights); }
ILightDynamicPoint* CRenderer::createLightDynamicPoint(const CVector3&, const ColorRGB&, float, uint32_t) { return absent(*this, lights); }
ILightGeneric* CRenderer::createLightGeneric(uint32_t) { return absent(*this, lights); }
ILightFake* CRenderer::createLightFake(const CVector3&, const ColorRGB&, float, uint32_t) { return absent(*this, lights); }

// Grids and builders share one subject, but only the grid can report to a sink; the builder has
// none and uses the log.
ILightingGrid* CRenderer::loadLightingGrid(IReadStream*, IErrorSink* sink) { return absent(*this, baking, sink); }
ILightmapBuilder* CRenderer::createLightmapBuilder() { return absent(*this, baking); }
// clang-format on

}  // namespace renderer
