/*
 * Declares the object that joins the host's drawing interface to the Direct3D device and to the
 * parts built on that device. Calls of the host come in through IRenderer, device state and
 * recovery come from the RendererDevice base, and the parts reach one another through accessors
 * that return references. A frame runs from beginScene through paired calls of pushTarget and
 * popTarget to endScene, with inScene_ and targets_ deciding which of these calls are accepted.
 */
#pragma once

#include "core/rendererdevice.h"

#include <array>
#include <memory>
#include <vector>

namespace renderer {

// Declarations are enough here, because the header holds these types only by pointer or reference.
// A source file that uses one of them includes its header itself.
class CAuxGeometryManager;
class CDBCustom;
class CDBEffects;
class CDBPixelShader;
class CDBVertexShader;
class CDrawing2D;
class CFontRegistry;
class CIBManager;
class CImageComposerLibrary;
class CPrimarySurface;
class CRTManager;
class CStaticShaderDB;
class CTextureBuilder;
class CTextureLibrary;
class CTextureManager;
class CVBManager;
class InternalResources;
class ScreenQuads;
class ShaderDatabase;
class VDeclManager;
struct EffectNames;
struct ID3DSurface;

// The one object through which the host draws, and where every room finds the others: it owns the managers, libraries
// and caches, in the order in which they build on each other.
//
// Constructor and destructor stand in module/startup.cpp; an operation that creates something stands in the room of
// what it creates.
class CRenderer final : public IRenderer, public RendererDevice {
public:
    struct Arguments {
        IDatabaseService* database;
        ILogger* logger;
        IVfs* vfs;
        void* hostOpaque;
        HWND focusWindow;
        bool windowed;
        DisplaySettings display;
        IXmlReaderNode* configuration;
    };

    // Throws InitError, or the exception of what could not be loaded.
    explicit CRenderer(const Arguments& arguments);
    // Defined where the owned types are complete, since a unique_ptr cannot delete a type that is
    // only declared.
    ~CRenderer() override;

    IDatabaseService& database() const { return *database_; }
    IVfs& vfs() const { return *vfs_; }

    // This accessor and those below that return references dereference their pointer without a
    // test. A part that calls one while it is being built may therefore ask only for parts that
    // exist already, which are those declared above it in the member list.
    CPrimarySurface& primarySurface() { return *primarySurface_; }
    VDeclManager& vertexDeclarations() { return *vertexDeclarations_; }
    CVBManager& vertexBuffers() { return *vertexBuffers_; }
    CIBManager& indexBuffers() { return *indexBuffers_; }
    // Shaders and textures that need no material, and quads in pixels to draw them with.
    InternalResources& internals() { return *internals_; }
    ScreenQuads& quads() { return *quads_; }
    CTextureManager& textures() { return *textures_; }
    CTextureLibrary& textureLibrary() { return *textureLibrary_; }
    CImageComposerLibrary& composerLibrary() { return *composerLibrary_; }
    CFontRegistry& fonts() { return *fonts_; }
    CRTManager& renderTargets() { return *renderTargets_; }
    CDBCustom& customCache() { return *customCache_; }
    // Levels: vertex 0 "1_1", 1 "2_0", 2 "3_0"; pixel 0 "2_0", 1 "3_0".
    CDBVertexShader& vertexShaders(unsigned level) { return *vertexShaders_.at(level); }
    // An index beyond the array throws std::out_of_range: pixel shaders have the levels 0 and 1,
    // so level 2, which is valid for vertex shaders, throws here.
    CDBPixelShader& pixelShaders(unsigned level) { return *pixelShaders_.at(level); }
    // The effect cache of a profile, made on first use; null for an index that no profile has.
    CDBEffects* getEffectsDB(uint32_t cacheIndex);
    CStaticShaderDB& staticShaders() { return *staticShaders_; }

    // Tells every registered callback that textures have changed.
    void notifyCallbacks();

    // IRenderer
    void* query(uint32_t wanted) override;
    IFactory* getFactory() override;
    // Gives the full name. The short one would not do to tell profiles apart, as "fx_3_0hs" and
    // "fx_3_0hf" are both "30h".
    void getEffectsProfileName(ISafeString* name) override;
    IImportSystem* getImportSystem() override;
    // Both bases have a function of this name. Without the qualifier the override would call
    // itself without end; the same holds for isDeviceLost, tryRestoreDevice and
    // isFloatTargetBlendable.
    bool isMultisampleSupported(uint8_t level) override { return RendererDevice::isMultisampleSupported(level); }
    // D3DFMT_UNKNOWN stands for a device on which no HDR format was found.
    bool isHdrSupported() override { return capabilities().hdrFormat != D3DFMT_UNKNOWN; }
    uint32_t getUserValue() override { return userValue_; }
    void setUserValue(uint32_t value) override { userValue_ = value; }
    IGeneric* getHandler() override { return handler_.get(); }
    // The renderer takes the handler over and gives up the one before. Setting the same one again
    // is left out, because a reset to the pointer already held could release the object that is to
    // stay.
    void setHandler(IGeneric* handler) override {
        if (handler != handler_.get()) handler_.reset(handler);
    }
    void getMemoryStats(MemoryStats* stats) override;
    IAuxGeometryManager* getAuxGeometryManager() override;
    IEffectLibrary* getEffectLibrary() override;
    ITextureLibrary* getTextureLibrary() override;
    ITextureBuilder* getTextureBuilder() override;
    IPrefabManager* getPrefabManager() override;
    IParticleSystemBuilder* createParticleSystemBuilder() override;
    IParticleSystemBuilder* loadParticleSystem(const WChar* name, IErrorSink* sink) override;
    IImageComposerBuilder* createImageComposerBuilder() override;
    // False when a scene is already open, since scenes do not nest.
    bool beginScene() override;
    // Accepted only inside a scene and only for a surface that this renderer made. Success binds
    // the surface at once and takes a lock on it, which the matching popTarget gives back, so each
    // successful push needs its pop.
    bool pushTarget(IBase* surface) override;
    // With nothing pushed this is the primary surface, so inside and outside a scene there is an
    // answer.
    IBase* getCurrentTarget() override;
    // Takes the surface only when it is the top of the stack. After pushes of A and B, popping A
    // fails and changes nothing; popping B binds A again, and popping A then binds the primary
    // surface. The new target is bound before the old one is unlocked, so the device is moved off
    // a surface before that surface may end.
    bool popTarget(IBase* surface) override;
    // Refused while a pushed target remains, and the scene then stays open. The host has to pop
    // everything first and call again.
    bool endScene() override;
    bool isInScene() override { return inScene_; }
    bool isDeviceLost() override { return RendererDevice::isDeviceLost(); }
    bool tryRestoreDevice() override { return RendererDevice::tryRestoreDevice(); }
    // The renderer keeps ownership; the pointer is good as long as the renderer lives.
    IPresentableSurface* getPrimarySurface() override;
    // Null when the surface cannot be made. A surface that is returned belongs to the caller.
    ITargetSurface* createTargetSurface(uint32_t width, uint32_t height, uint8_t antialiasing) override;
    float getGamma() override { return gamma_; }
    // Fills all three channels with one curve, pow(i / 255, 1 / gamma), so a value above 1
    // brightens the middle tones. With gamma 2, entry 64 becomes 127.7, is cut to 127 and stored
    // as 127 * 257 = 32639. getGamma returns the last value set here, or 1 before the first call.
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
                                        uint32_t identifier) override;
    IGeometryRigid* createGeometryRigidEx(const WChar* prefab, IErrorSink* sink, uint32_t identifier) override;
    IGeometryBAnim* createGeometryBAnim(ICompositeGeometry* composite, const WChar* prefab, IErrorSink* sink,
                                        uint32_t identifier) override;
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
    IOccluder* createOccluder(IBaseMesh* mesh, const CMatrix& placement, IErrorSink* sink) override;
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
    // The pointer is kept as it is, neither owned nor checked for duplicates. A callback has to be
    // removed before it ends, and one that was added twice is told twice.
    void addCallback(ICallback* callback) override;
    void removeCallback(ICallback* callback) override;
    ILightmapBuilder* createLightmapBuilder() override;
    bool isFloatTargetBlendable() override { return RendererDevice::isFloatTargetBlendable(); }

private:
    // One surface seen through two interfaces. popTarget compares the host's pointer with
    // `surface`, while locking and binding go through `target`; keeping both saves a second query
    // on the way back.
    struct PushedTarget {
        IBase* surface;  // as the host knows it
        ID3DSurface* target;
    };

    void createCacheFolder();
    void logTypeSizes();
    void createManagers();
    void createLibraries(IXmlReaderNode& configuration);
    void createEffectDatabases();
    // Binds colour and depth together, after each push and each pop. The colour target goes first
    // because setting it also resets the viewport to its full size. When the surface has no device
    // objects the device is left alone, although the stack has already changed.
    void activateTarget(ID3DSurface& target);
    // By the numbers of `createShaderEnumerator`; null for one that does not exist.
    ShaderDatabase* shaderDatabase(uint32_t kind);

    // Plain pointers to services that the renderer uses but does not own, so they have to outlive
    // it.
    IDatabaseService* database_;
    IVfs* vfs_;
    uint32_t userValue_ = 0;
    float gamma_ = 1;
    // True between a successful beginScene and the endScene that succeeds. Pushing and popping are
    // refused while it is false.
    bool inScene_ = false;
    ReleasePtr<IGeneric> handler_;
    // In the order of adding, which is also the order in which they are told.
    std::vector<ICallback*> callbacks_;

    // Each stands on those above it; they end in the reverse order, also when a start-up fails half-way.
    std::unique_ptr<CTextureBuilder> textureBuilder_;
    // What drawing falls back to when targets_ is empty, so it has to exist before the first
    // scene.
    std::unique_ptr<CPrimarySurface> primarySurface_;
    std::unique_ptr<VDeclManager> vertexDeclarations_;
    std::unique_ptr<CVBManager> vertexBuffers_;
    // Keeps a reference to the device and is registered there. That works because RendererDevice
    // is a base: it is complete before any member is made and ends after all of them.
    std::unique_ptr<CIBManager> indexBuffers_;
    // Its constructor throws when a shader or texture cannot be made. The members above it are
    // then destroyed on the way out, and the pointers below are still empty.
    std::unique_ptr<InternalResources> internals_;
    std::unique_ptr<ScreenQuads> quads_;
    std::unique_ptr<CTextureManager> textures_;
    std::unique_ptr<CTextureLibrary> textureLibrary_;
    std::unique_ptr<CImageComposerLibrary> composerLibrary_;
    std::unique_ptr<CFontRegistry> fonts_;
    std::unique_ptr<CRTManager> renderTargets_;
    std::unique_ptr<CDBCustom> customCache_;
    // The index is the level that vertexShaders takes: slot 0 is "1_1", slot 2 is "3_0".
    std::array<std::unique_ptr<CDBVertexShader>, 3> vertexShaders_;
    std::array<std::unique_ptr<CDBPixelShader>, 2> pixelShaders_;
    // Eight slots serve nine profiles, because the two HDR profiles of model 3 share cache index
    // 7. The index comes from CProfile::cacheIndex, not from the row in the table. A slot stays
    // empty until getEffectsDB is first asked for it.
    std::array<std::unique_ptr<CDBEffects>, 8> effectCaches_;
    const EffectNames* effectNames_ = nullptr;  // the effect library, when there is one
    std::unique_ptr<CStaticShaderDB> staticShaders_;
    std::unique_ptr<CDrawing2D> drawing2D_;
    std::unique_ptr<CAuxGeometryManager> auxGeometry_;
    // A stack with its top at the back; empty means that the primary surface is the target. Each
    // entry stands for one lock on its surface. Outside a scene the stack is empty, since a push
    // needs an open scene and endScene refuses to close one with entries left.
    std::vector<PushedTarget> targets_;
};

}  // namespace renderer
