/*
 * Gathers the renderer's subsystems in one object behind IRenderer. CRenderer holds them by value
 * and hands earlier ones to the constructors of later ones, so the declaration order of the
 * private members is also their dependency order. A start first builds the core from the host's
 * services, window and options, then the shaders, the textures and the rest. Once all members
 * exist, the constructor body opens the shader caches, with a callback that uses the textures. The
 * destructor logs statistics while the members are still there to ask.
 */
#pragma once

#include "detailed/detailed.h"
#include "effects/effects.h"
#include "geometry/geometry.h"
#include "lighting/lighting.h"
#include "overlay/overlay.h"
#include "particles/particles.h"
#include "scene/scenes.h"
#include "textures/textures.h"

namespace renderer {

// The renderer as the host knows it: it owns an object for each room and hands on to them what it is asked. Only what
// speaks of several rooms is written here.
class CRenderer final : public IRenderer {
public:
    // Everything the host supplies for a start. The constructor only reads it: the database, the
    // vfs, the logger and the window settings go to the core, while the configuration serves both
    // the options and the textures.
    struct Arguments {
        IDatabaseService* database;
        ILogger* logger;
        IVfs* vfs;
        void* hostOpaque;
        // Passed to the core by position, between the logger and the windowed flag and followed by
        // the display settings, so the constructor's braces must keep that order.
        HWND focusWindow;
        bool windowed;
        DisplaySettings display;
        // Must not be null: the constructor dereferences it unchecked, first for readOptions while
        // core_ is being built and again for textures_.
        IXmlReaderNode* configuration;
    };

    // Throws InitError, or the exception of what could not be loaded.
    explicit CRenderer(const Arguments& arguments);
    // The body runs while all members are still alive. It does not run when the constructor
    // throws; then only the members already built are destroyed, and no statistics are logged.
    ~CRenderer() override;

    // For measurements and tests, which draw beside the renderer.
    Core& core() { return core_; }
    // Returns the member itself, not a copy, so the reference must not be kept beyond the life of
    // the renderer.
    Effects& effects() { return effects_; }
    Geometry& geometry() { return geometry_; }

    // IRenderer
    void* query(uint32_t wanted) override;
    IFactory* getFactory() override;
    void getEffectsProfileName(ISafeString* name) override;
    IImportSystem* getImportSystem() override;
    bool isMultisampleSupported(uint8_t level) override;
    bool isHdrSupported() override;
    uint32_t getUserValue() override;
    void setUserValue(uint32_t value) override;
    IGeneric* getHandler() override;
    void setHandler(IGeneric* handler) override;
    void getMemoryStats(MemoryStats* stats) override;
    IAuxGeometryManager* getAuxGeometryManager() override;
    IEffectLibrary* getEffectLibrary() override;
    ITextureLibrary* getTextureLibrary() override;
    ITextureBuilder* getTextureBuilder() override;
    IPrefabManager* getPrefabManager() override;
    IParticleSystemBuilder* createParticleSystemBuilder() override;
    IParticleSystemBuilder* loadParticleSystem(const WChar* name, IErrorSink* sink) override;
    IImageComposerBuilder* createImageComposerBuilder() override;
    bool beginScene() override;
    bool pushTarget(IBase* surface) override;
    IBase* getCurrentTarget() override;
    bool popTarget(IBase* surface) override;
    bool endScene() override;
    bool isInScene() override;
    bool isDeviceLost() override;
    bool tryRestoreDevice() override;
    IPresentableSurface* getPrimarySurface() override;
    ITargetSurface* createTargetSurface(uint32_t width, uint32_t height, uint8_t antialiasing) override;
    float getGamma() override;
    void setGamma(float gamma) override;
    IScene* createScene() override;
    IDrawing* createDrawing(ICamera* camera) override;
    IDrawing2D* getDrawing2D() override;
    ITBImage* createImageFromFrontBuffer() override;
    IDBShaderEnum* createShaderEnumerator(uint32_t kind) override;
    void disassembleCachedShader(uint32_t kind, uint32_t index, bool colorCode, ISafeString* text) override;
    IDBEffectEnum* createEffectEnumerator(uint8_t cacheIndex) override;
    bool describeEffect(const char* key, ISafeString* text) override;
    uint32_t getStaticVertexShaderCount() override;
    void getStaticVertexShaderName(uint32_t index, ISafeString* name) override;
    bool disassembleStaticVertexShader(uint32_t index, bool colorCode, ISafeString* text) override;
    uint32_t getStaticPixelShaderCount() override;
    void getStaticPixelShaderName(uint32_t index, ISafeString* name) override;
    bool disassembleStaticPixelShader(uint32_t index, bool colorCode, ISafeString* text) override;
    bool importPrefabRigid(IWOStream* out, IReadStream* source, IMissingTextureCallback* missingTexture,
                           IErrorSink* sink) override;
    bool importPrefabBAnim(IWOStream* out, IReadStream* source, IMissingTextureCallback* missingTexture,
                           IErrorSink* sink) override;
    bool importPrefabPrimitive(IWOStream* out, IReadStream* source, IErrorSink* sink) override;
    // Two results are possible: the geometry is returned, while importData is the address of a
    // pointer through which a second object can be handed out.
    IGeometryStatic* createGeometryStatic(IReadStream* source, IMissingTextureCallback* missingTexture,
                                          IErrorSink* sink, IGeneric** importData) override;
    IGeometryStatic* loadGeometryStatic(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier,
                                        IErrorSink* sink, IGeneric** importData) override;
    IGeometryLevel* createGeometryLevel(IReadStream* source, IMissingTextureCallback* missingTexture, IErrorSink* sink,
                                        IGeneric** importData) override;
    IGeometryLevel* loadGeometryLevel(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier,
                                      IErrorSink* sink, IGeneric** importData) override;
    IGeometryRigid* loadGeometryRigid(IReadStream* stream, IXmlReaderNode* description, const WChar* prefab,
                                      uint32_t identifier, bool* lightingInvalid, IErrorSink* sink,
                                      IGeneric** importData) override;
    IGeometryRigid* createGeometryRigid(ICompositeGeometry* composite, const WChar* prefab, IErrorSink* sink,
                                        IGeneric** importData) override;
    IGeometryRigid* createGeometryRigidEx(const WChar* prefab, IErrorSink* sink, IGeneric** importData) override;
    IGeometryBAnim* createGeometryBAnim(ICompositeGeometry* composite, const WChar* prefab, IErrorSink* sink,
                                        IGeneric** importData) override;
    IGeometryParticles* createGeometryParticles(IParticleSystemData* data, uint32_t identifier) override;
    IGeometryParticles* createGeometryParticlesEx(const WChar* name, uint32_t identifier, IErrorSink* sink) override;
    IGeometryDetailedObjectStatic* createDetailedObjectStatic(bool bent, IReadStream* source, IErrorSink* sink,
                                                              IGeneric** importData) override;
    IGeometryDetailedObjectStatic* loadDetailedObjectStatic(IReadStream* stream, IXmlReaderNode* description,
                                                            uint32_t identifier, bool* prefabsChanged, IErrorSink* sink,
                                                            IGeneric** importData) override;
    IGeometryDetailedObjectAnim* createDetailedObjectAnim(bool bent, IReadStream* source, IErrorSink* sink,
                                                          IGeneric** importData) override;
    IGeometryDetailedObjectAnim* loadDetailedObjectAnim(IReadStream* stream, IXmlReaderNode* description,
                                                        uint32_t identifier, bool* prefabsChanged, IErrorSink* sink,
                                                        IGeneric** importData) override;
    IGeometryBillboard* createGeometryBillboard(uint64_t texture) override;
    IGeometryDynamic* loadGeometryDynamic(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier,
                                          IErrorSink* sink) override;
    IGeometryDynamic* createGeometryDynamicEx() override;
    ICompositeGeometry* loadCompositeGeometry(IXmlReaderNode* description, uint32_t identifier,
                                              IErrorSink* sink) override;
    ICompositeGeometry* createCompositeGeometryEx(uint32_t identifier) override;
    IOccluder* createOccluder(IPolygonSource* mesh, const CMatrix& placement, IErrorSink* sink) override;
    IOccluder* createOccluderEx(IReadStream* stream, IErrorSink* sink) override;
    ILightDirectional* createLightDirectional(const CVector3& direction, const ColorRGB& color,
                                              uint32_t identifier) override;
    ILightPoint* createLightPoint(const CVector3& position, const ColorRGB& color, float range,
                                  uint32_t identifier) override;
    ILightDynamicDir* createLightDynamicDir(const CVector3& direction, const ColorRGB& color,
                                            uint32_t identifier) override;
    ILightDynamicPoint* createLightDynamicPoint(const CVector3& position, const ColorRGB& color, float range,
                                                uint32_t identifier) override;
    ILightGeneric* createLightGeneric(uint32_t identifier) override;
    ILightFake* createLightFake(const CVector3& position, const ColorRGB& color, float range,
                                uint32_t identifier) override;
    ILightingGrid* loadLightingGrid(IReadStream* stream, IErrorSink* sink) override;
    ILensFlare* createLensFlare(const CVector3& position, bool directional) override;
    ISceneRender* createSceneRender(uint32_t identifier) override;
    IImage* loadImage(const WChar* name, IErrorSink* sink) override;
    IImage* createImage(uint64_t texture, IErrorSink* sink) override;
    IImageRT* createImageRT(uint32_t width, uint32_t height, bool alpha) override;
    IImageCustom* createImageCustom(uint32_t width, uint32_t height, bool alpha) override;
    IFont* loadBitmapFont(const WChar* name) override;
    IFont* createWindowsFont(const char* face, uint32_t size, bool bold, bool italic) override;
    void addCallback(ICallback* callback) override;
    void removeCallback(ICallback* callback) override;
    ILightmapBuilder* createLightmapBuilder() override;
    bool isFloatTargetBlendable() override;

private:
    // The rooms in their order, each made from those above it. They end in the reverse order, also when a start-up
    // fails half-way.
    Core core_;
    // Built from the core alone. Its caches are opened later, in the constructor body, because the
    // callback given to openCaches uses textures_, which does not exist yet at this point.
    Shaders shaders_{core_};
    // Has no initializer here because it needs the configuration, which only the constructor has.
    // It is still built at this place, after shaders_ and before overlay_, since C++ follows the
    // declaration order and not that of the initializer list.
    Textures textures_;
    // Must stay below textures_: declared above it, Overlay would be handed an object whose
    // constructor has not run yet.
    Overlay overlay_{core_, textures_};
    // Neither this nor overlay_ is given to the other; what binds both is that textures_ comes
    // first, and here shaders_ too.
    Lighting lighting_{shaders_, textures_};
    // Start of a chain: effects_ goes into scenes_, scenes_ into particles_ and geometry_, and
    // geometry_ into detailed_. If particles_ throws, for example, scenes_ and effects_ are
    // destroyed first, then the members above them, while geometry_ and detailed_ never came to
    // exist.
    Effects effects_{core_, shaders_, textures_};
    Scenes scenes_{effects_};
    Particles particles_{scenes_};
    Geometry geometry_{scenes_, particles_};
    // Built last and so destroyed first: its destructor can still use geometry_ and all above it,
    // but no other member may touch detailed_ while ending.
    Detailed detailed_{geometry_};
};

}  // namespace renderer
