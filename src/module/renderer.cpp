// What the host asks of the renderer, room by room. The line of an operation says how a failure reaches the host: as
// null or false, with a report, or as the exception that it is.

#include "module/renderer.h"

#include "core/profile.h"
#include "effects/effectlibrary.h"
#include "foundation/errors.h"
#include "module/factory.h"
#include "shaders/shaderinspection.h"

namespace renderer {

// Several rooms

void* CRenderer::query(uint32_t wanted) {
    // The cast picks the IRenderer part before the type is lost in void*, since the host casts the
    // pointer back to that interface. Any other identifier gives null.
    return wanted == id ? static_cast<IRenderer*>(this) : nullptr;
}

IFactory* CRenderer::getFactory() {
    // The same object for every renderer; the host borrows it and does not own it.
    return &factory();
}

// The assignment replaces the whole struct, so nothing that the host stored there survives. The
// texture manager counts texture bytes in three kinds and core_ counts buffer bytes; only the free
// memory is asked of the device, which gives an estimate.
void CRenderer::getMemoryStats(MemoryStats* stats) {
    *stats = {.loadedTextures = textures_.manager().loadedTextureBytes(),
              .proceduralTextures = textures_.manager().proceduralTextureBytes(),
              .createdTextures = textures_.manager().createdTextureBytes(),
              .available = core_.device()->GetAvailableTextureMem(),
              .vertexBuffers = core_.vertexBuffers().totalBytes(),
              .indexBuffers = core_.indexBuffers().totalBytes()};
}

bool CRenderer::describeEffect(const char* key, ISafeString* text) {
    const auto description = describeEffectKey(key, &effects_.library());
    // Without a description the text stays as it was, so the host must look at the result before
    // it reads the text. The length is passed along, so the description needs no final zero.
    if (description) text->assign(description->data(), static_cast<uint32_t>(description->size()));
    return description.has_value();
}

// clang-format off

// Core

void CRenderer::getEffectsProfileName(ISafeString* name) { name->assign(core_.getProfile().name()); }
// These lines hand on the answers of core_ unchanged, and an exception from it would reach the
// host.
bool CRenderer::isMultisampleSupported(uint8_t level) { return core_.isMultisampleSupported(level); }
// The format that core_ holds is the answer: D3DFMT_UNKNOWN means that there is none.
bool CRenderer::isHdrSupported() { return core_.capabilities().hdrFormat != D3DFMT_UNKNOWN; }
bool CRenderer::isFloatTargetBlendable() { return core_.isFloatTargetBlendable(); }
bool CRenderer::isDeviceLost() { return core_.isDeviceLost(); }
bool CRenderer::tryRestoreDevice() { return core_.tryRestoreDevice(); }

uint32_t CRenderer::getUserValue() { return core_.getUserValue(); }
void CRenderer::setUserValue(uint32_t value) { core_.setUserValue(value); }
IGeneric* CRenderer::getHandler() { return core_.getHandler(); }
void CRenderer::setHandler(IGeneric* handler) { core_.setHandler(handler); }
void CRenderer::addCallback(ICallback* callback) { core_.addCallback(callback); }
void CRenderer::removeCallback(ICallback* callback) { core_.removeCallback(callback); }

bool CRenderer::beginScene() { return core_.beginScene(); }
bool CRenderer::pushTarget(IBase* surface) { return core_.pushTarget(surface); }
IBase* CRenderer::getCurrentTarget() { return core_.getCurrentTarget(); }
bool CRenderer::popTarget(IBase* surface) { return core_.popTarget(surface); }
bool CRenderer::endScene() { return core_.endScene(); }
bool CRenderer::isInScene() { return core_.isInScene(); }
float CRenderer::getGamma() { return core_.getGamma(); }
void CRenderer::setGamma(float gamma) { core_.setGamma(gamma); }
// core_ returns a reference, so this pointer is not null; the surface remains with core_.
IPresentableSurface* CRenderer::getPrimarySurface() { return &core_.primarySurface(); }
// An exception while the surface is made becomes null here and does not reach the host. The lambda
// may capture the arguments by reference because it runs before this line returns.
ITargetSurface* CRenderer::createTargetSurface(uint32_t width, uint32_t height, uint8_t antialiasing) { return orNull([&] { return core_.createTargetSurface(width, height, antialiasing); }); }

// Shaders

IDBShaderEnum* CRenderer::createShaderEnumerator(uint32_t kind) { return shaders_.createShaderEnumerator(kind); }
// No wrapper here: an exception from shaders_ goes on to the host as it is.
void CRenderer::disassembleCachedShader(uint32_t kind, uint32_t index, bool colorCode, ISafeString* text) { shaders_.disassembleCachedShader(kind, index, colorCode, text); }
IDBEffectEnum* CRenderer::createEffectEnumerator(uint8_t cacheIndex) { return shaders_.createEffectEnumerator(cacheIndex); }
// The three vertex operations and the three pixel ones below are twins that differ only in the
// ShaderStage, so a change to one belongs in the other as well.
uint32_t CRenderer::getStaticVertexShaderCount() { return shaders_.staticShaders().count(ShaderStage::vertex); }
// Shaders are counted per stage, so an index within the vertex count need not fit the pixel
// shaders.
void CRenderer::getStaticVertexShaderName(uint32_t index, ISafeString* name) { shaders_.getStaticShaderName(ShaderStage::vertex, index, name); }
bool CRenderer::disassembleStaticVertexShader(uint32_t index, bool colorCode, ISafeString* text) { return shaders_.disassembleStaticShader(ShaderStage::vertex, index, colorCode, text); }
uint32_t CRenderer::getStaticPixelShaderCount() { return shaders_.staticShaders().count(ShaderStage::pixel); }
void CRenderer::getStaticPixelShaderName(uint32_t index, ISafeString* name) { shaders_.getStaticShaderName(ShaderStage::pixel, index, name); }
bool CRenderer::disassembleStaticPixelShader(uint32_t index, bool colorCode, ISafeString* text) { return shaders_.disassembleStaticShader(ShaderStage::pixel, index, colorCode, text); }

// Textures

ITextureLibrary* CRenderer::getTextureLibrary() { return &textures_.library(); }
ITextureBuilder* CRenderer::getTextureBuilder() { return &textures_.builder(); }
// orReport() runs the lambda, sends an exception to the sink and gives null in its place.
IImage* CRenderer::loadImage(const WChar* name, IErrorSink* sink) { return orReport(sink, [&] { return textures_.loadImage(name); }); }
// Takes a number for the texture where loadImage() takes a name; failures go the same way to the
// sink.
IImage* CRenderer::createImage(uint64_t texture, IErrorSink* sink) { return orReport(sink, [&] { return textures_.createImage(texture); }); }
// This and the next two have no sink, so null is all that the return value says about a failure.
IImageRT* CRenderer::createImageRT(uint32_t width, uint32_t height, bool alpha) { return orNull([&] { return textures_.createImageRT(width, height, alpha); }); }
IImageCustom* CRenderer::createImageCustom(uint32_t width, uint32_t height, bool alpha) { return orNull([&] { return textures_.createImageCustom(width, height, alpha); }); }
ITBImage* CRenderer::createImageFromFrontBuffer() { return orNull([&] { return textures_.createImageFromFrontBuffer(); }); }
IImageComposerBuilder* CRenderer::createImageComposerBuilder() { return textures_.createImageComposerBuilder(); }

// Overlay

IAuxGeometryManager* CRenderer::getAuxGeometryManager() { return &overlay_.shapes(); }
IDrawing2D* CRenderer::getDrawing2D() { return &overlay_.drawing2D(); }
// The camera is dereferenced here, so it must not be null.
IDrawing* CRenderer::createDrawing(ICamera* camera) { return overlay_.createDrawing(*camera); }
IFont* CRenderer::loadBitmapFont(const WChar* name) { return orNull([&] { return overlay_.fonts().loadBitmapFont(name); }); }
IFont* CRenderer::createWindowsFont(const char* face, uint32_t size, bool bold, bool italic) { return orNull([&] { return overlay_.fonts().createWindowsFont(face, size, bold, italic); }); }

// Lighting

ILightingGrid* CRenderer::loadLightingGrid(IReadStream* stream, IErrorSink* sink) { return orReport(sink, [&] { return lighting_.loadLightingGrid(*stream); }); }
ILightmapBuilder* CRenderer::createLightmapBuilder() { return lighting_.createLightmapBuilder(); }

// Effects

IEffectLibrary* CRenderer::getEffectLibrary() { return &effects_.library(); }

// Scene

IScene* CRenderer::createScene() { return scenes_.createScene(); }
// The scene operations without a sink are plain calls, so their exceptions reach the host; those
// with one, the occluders, are wrapped.
ISceneRender* CRenderer::createSceneRender(uint32_t identifier) { return scenes_.createSceneRender(identifier); }
ILensFlare* CRenderer::createLensFlare(const CVector3& position, bool directional) { return scenes_.createLensFlare(position, directional); }
IOccluder* CRenderer::createOccluder(IPolygonSource* mesh, const CMatrix& placement, IErrorSink* sink) { return orReport(sink, [&] { return scenes_.createOccluder(*mesh, placement); }); }
// The Ex form reads an occluder from a stream and gets no placement; the one above takes a mesh
// and its placement.
IOccluder* CRenderer::createOccluderEx(IReadStream* stream, IErrorSink* sink) { return orReport(sink, [&] { return scenes_.loadOccluder(*stream); }); }

// The six light operations are plain calls alike. The identifier comes last and is handed on as it
// is, with no check for duplicates here.
ILightDirectional* CRenderer::createLightDirectional(const CVector3& direction, const ColorRGB& color, uint32_t identifier) { return scenes_.createLightDirectional(direction, color, identifier); }
ILightPoint* CRenderer::createLightPoint(const CVector3& position, const ColorRGB& color, float range, uint32_t identifier) { return scenes_.createLightPoint(position, color, range, identifier); }
ILightDynamicDir* CRenderer::createLightDynamicDir(const CVector3& direction, const ColorRGB& color, uint32_t identifier) { return scenes_.createLightDynamicDir(direction, color, identifier); }
ILightDynamicPoint* CRenderer::createLightDynamicPoint(const CVector3& position, const ColorRGB& color, float range, uint32_t identifier) { return scenes_.createLightDynamicPoint(position, color, range, identifier); }
ILightGeneric* CRenderer::createLightGeneric(uint32_t identifier) { return scenes_.createLightGeneric(identifier); }
ILightFake* CRenderer::createLightFake(const CVector3& position, const ColorRGB& color, float range, uint32_t identifier) { return scenes_.createLightFake(position, color, range, identifier); }

// Particles

IParticleSystemBuilder* CRenderer::createParticleSystemBuilder() { return particles_.createParticleSystemBuilder(); }
// Loading by name reports to the sink; the builder above has no sink and is a plain call.
IParticleSystemBuilder* CRenderer::loadParticleSystem(const WChar* name, IErrorSink* sink) { return orReport(sink, [&] { return particles_.loadParticleSystem(name); }); }
// The data is dereferenced and must not be null, and exceptions pass to the host. The Ex form
// takes a name instead and reports its failures.
IGeometryParticles* CRenderer::createGeometryParticles(IParticleSystemData* data, uint32_t identifier) { return particles_.createGeometryParticles(*data, identifier); }
IGeometryParticles* CRenderer::createGeometryParticlesEx(const WChar* name, uint32_t identifier, IErrorSink* sink) { return orReport(sink, [&] { return particles_.createGeometryParticlesEx(name, identifier); }); }

// Geometry

IPrefabManager* CRenderer::getPrefabManager() { return &geometry_.prefabs(); }
// The import itself returns nothing, so the lambda adds true for success; an exception becomes
// false with a report. Nothing here takes back what was written to the output by then, so after
// false the host should not use it.
bool CRenderer::importPrefabRigid(IWOStream* out, IReadStream* source, IMissingTextureCallback* missingTexture, IErrorSink* sink) { return orReport(sink, [&] { geometry_.importPrefabRigid(*out, *source, missingTexture); return true; }); }
bool CRenderer::importPrefabBAnim(IWOStream* out, IReadStream* source, IMissingTextureCallback* missingTexture, IErrorSink* sink) { return orReport(sink, [&] { geometry_.importPrefabBAnim(*out, *source, missingTexture); return true; }); }
bool CRenderer::importPrefabPrimitive(IWOStream* out, IReadStream* source, IErrorSink* sink) { return orReport(sink, [&] { geometry_.importPrefabPrimitive(*out, *source); return true; }); }

IImportSystem* CRenderer::getImportSystem() { return &geometry_.importSystem(); }
// The source is dereferenced, while the callback and importData go on as pointers, so geometry_
// decides what null means for them.
IGeometryStatic* CRenderer::createGeometryStatic(IReadStream* source, IMissingTextureCallback* missingTexture, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return geometry_.createGeometryStatic(*source, missingTexture, importData); }); }
IGeometryStatic* CRenderer::loadGeometryStatic(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return geometry_.loadGeometryStatic(*stream, description, identifier, importData); }); }
IGeometryLevel* CRenderer::createGeometryLevel(IReadStream* source, IMissingTextureCallback* missingTexture, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return geometry_.createGeometryLevel(*source, missingTexture, importData); }); }
// The description is not used: a level is loaded from the stream and the identifier, unlike the
// static geometry above.
IGeometryLevel* CRenderer::loadGeometryLevel(IReadStream* stream, IXmlReaderNode*, uint32_t identifier, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return geometry_.loadGeometryLevel(*stream, identifier, importData); }); }
// The stream goes on as a pointer, unlike in the loaders around it, so a null stream gets as far
// as geometry_, which has to deal with it. The same goes for lightingInvalid, through which
// geometry_ can answer the host.
IGeometryRigid* CRenderer::loadGeometryRigid(IReadStream* stream, IXmlReaderNode* description, const WChar* prefab, uint32_t identifier, bool* lightingInvalid, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return geometry_.loadGeometryRigid(stream, description, prefab, identifier, lightingInvalid, importData); }); }
IGeometryRigid* CRenderer::createGeometryRigid(ICompositeGeometry* composite, const WChar* prefab, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return geometry_.createGeometryRigid(composite, prefab, importData); }); }
// Needs no wrapper of its own: createGeometryRigid() has one, so a failure is reported once. The
// null says that there is no composite.
IGeometryRigid* CRenderer::createGeometryRigidEx(const WChar* prefab, IErrorSink* sink, IGeneric** importData) { return createGeometryRigid(nullptr, prefab, sink, importData); }
IGeometryBAnim* CRenderer::createGeometryBAnim(ICompositeGeometry* composite, const WChar* prefab, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return geometry_.createGeometryBAnim(composite, prefab, importData); }); }
IGeometryBillboard* CRenderer::createGeometryBillboard(uint64_t texture) { return geometry_.createGeometryBillboard(texture); }
IGeometryDynamic* CRenderer::loadGeometryDynamic(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier, IErrorSink* sink) { return orReport(sink, [&] { return geometry_.loadGeometryDynamic(*stream, description, identifier); }); }
IGeometryDynamic* CRenderer::createGeometryDynamicEx() { return geometry_.createGeometryDynamicEx(); }
// Here the description itself is dereferenced and must exist; loadGeometryDynamic() above hands it
// on as a pointer.
ICompositeGeometry* CRenderer::loadCompositeGeometry(IXmlReaderNode* description, uint32_t identifier, IErrorSink* sink) { return orReport(sink, [&] { return geometry_.loadCompositeGeometry(*description, identifier); }); }
ICompositeGeometry* CRenderer::createCompositeGeometryEx(uint32_t identifier) { return geometry_.createCompositeGeometryEx(identifier); }

// Detailed objects

IGeometryDetailedObjectStatic* CRenderer::createDetailedObjectStatic(bool bent, IReadStream* source, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return detailed_.createDetailedObjectStatic(bent, *source, importData); }); }
// Nothing here sets or resets prefabsChanged, so after a failure it holds the caller's value or
// what detailed_ stored before the exception. The null result is what tells the host that loading
// failed.
IGeometryDetailedObjectStatic* CRenderer::loadDetailedObjectStatic(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier, bool* prefabsChanged, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return detailed_.loadDetailedObjectStatic(*stream, description, identifier, prefabsChanged, importData); }); }
IGeometryDetailedObjectAnim* CRenderer::createDetailedObjectAnim(bool bent, IReadStream* source, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return detailed_.createDetailedObjectAnim(bent, *source, importData); }); }
IGeometryDetailedObjectAnim* CRenderer::loadDetailedObjectAnim(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier, bool* prefabsChanged, IErrorSink* sink, IGeneric** importData) { return orReport(sink, [&] { return detailed_.loadDetailedObjectAnim(*stream, description, identifier, prefabsChanged, importData); }); }

// clang-format on

}  // namespace renderer
