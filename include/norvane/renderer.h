#pragma once

#include "norvane/host.h"
#include "norvane/surface.h"

// The renderer's front door. A host loads the module, calls the exported function `_createFactory`, and gets everything
// else from there:
//
//     auto createFactory = reinterpret_cast<renderer::IFactory* (*)()>(dlsym(module, "_createFactory"));
//     renderer::IRenderer* renderer = createFactory()->createRenderer(...);
//
// Every object that an operation creates belongs to the host, which ends it with `release` before it releases the
// renderer. Operations named `get...` only lend. A renderer and its objects are used by one thread at a time, the
// same from `beginScene` to `endScene`. A host that uses OpenGL itself does so outside of that.
//
// Arguments are never null, unless an operation says that they may be. Objects work only with the renderer that made
// them: an image of another one is not drawn.
//
// How failures show: an operation with an `IErrorSink` reports the reason there and returns null or false; the sink may
// be null. One without a sink says at its place what it does; where it says nothing, only a lack of memory stops it,
// which raises std::bad_alloc.
//
// When video memory runs out, all that can be made again is discarded and rebuilt, and the creation tried once more. If
// that fails too, the process ends, with "Out of video memory: " in the log. Textures and shaders that files
// describe, the vertices of meshes, and what `createTargetSurface` makes get no other try; nor does anything while a
// lost device comes back.

namespace renderer {

// Those that this version has are in headers named after their subjects.
struct IAuxGeometryManager;
struct ICamera;
struct ICompositeGeometry;
struct IDBEffectEnum;
struct IDBShaderEnum;
struct IDrawing;
struct IDrawing2D;
struct IEffectLibrary;
struct IFont;
struct IGeometryBAnim;
struct IGeometryBillboard;
struct IGeometryDetailedObjectAnim;
struct IGeometryDetailedObjectStatic;
struct IGeometryDynamic;
struct IGeometryLevel;
struct IGeometryParticles;
struct IGeometryRigid;
struct IGeometryStatic;
struct IImage;
struct IImageComposerBuilder;
struct IImageCustom;
struct IImageRT;
struct IImportSystem;
struct ILensFlare;
struct ILightDirectional;
struct ILightDynamicDir;
struct ILightDynamicPoint;
struct ILightFake;
struct ILightGeneric;
struct ILightingGrid;
struct ILightmapBuilder;
struct ILightPoint;
struct IOccluder;
struct IParticleSystemBuilder;
struct IParticleSystemData;
struct IPrefabManager;
struct IScene;
struct ISceneRender;
struct ITBImage;
struct ITextureBuilder;
struct ITextureLibrary;
}  // namespace renderer

namespace renderer {

struct IFactory;

// The picture keeps its size and is stretched over the window. For another size the host opens a new renderer.
struct DisplaySettings {
    uint32_t width = 0;  // in a window, 0 takes the window's own
    uint32_t height = 0;
    uint32_t refreshRate = 0;  // full screen only
    bool vsync = false;
    uint8_t antialiasing = 0;   // quality level in full screen; 0 is off
    uint8_t maxAnisotropy = 0;  // 0 is off
};

struct MemoryStats {
    uint32_t loadedTextures;      // bytes of the textures that come from files
    uint32_t proceduralTextures;  // of those that are computed
    uint32_t createdTextures;     // of lightmaps, videos and fonts from files; what is drawn into counts nowhere
    uint32_t available;           // what the device says is left
    uint32_t vertexBuffers;
    uint32_t indexBuffers;
};

// What the first display adapter is and can do, for the host's settings page.
struct IRendererDesc : IGeneric {
    static constexpr uint32_t id = 0x265a9c2e;

    struct IModeCallback : IBase {
        virtual bool onMode(uint32_t width, uint32_t height) = 0;  // true stops
    };
    struct IRefreshRateCallback : IBase {
        virtual bool onRefreshRate(uint32_t rate) = 0;  // true stops
    };

    virtual uint32_t getVendorId() = 0;
    virtual uint32_t getDeviceId() = 0;
    virtual void getDescription(ISafeString* description) = 0;
    virtual bool enumModes(IModeCallback* callback) = 0;  // true when the callback stopped it
    virtual bool enumRefreshRates(IRefreshRateCallback* callback, uint32_t width, uint32_t height) = 0;
    virtual uint64_t getVideoMemory() = 0;  // in the driver's unit, megabytes as a rule; 0 when it is not known
    virtual bool isSM3HdrCapable() = 0;
    virtual uint32_t getMaxAntialiasing(bool hdr) = 0;  // number of quality levels, at least 1
    virtual uint32_t getMaxAnisotropy() = 0;
};

struct IRenderer : IGeneric {
    static constexpr uint32_t id = 0x32e596c7;

    // Is told when textures have changed.
    struct ICallback : IBase {
        static constexpr uint32_t id = 0xba2eba52;
        virtual void notify(uint32_t kind) = 0;
    };

    virtual IFactory* getFactory() = 0;
    virtual void getEffectsProfileName(ISafeString* name) = 0;
    virtual IImportSystem* getImportSystem() = 0;
    virtual bool isMultisampleSupported(uint8_t level) = 0;
    virtual bool isHdrSupported() = 0;

    // A value and an object that the renderer keeps for the host. It owns the object, and opens videos through it when
    // it is an IVideoHandler.
    virtual uint32_t getUserValue() = 0;
    virtual void setUserValue(uint32_t value) = 0;
    virtual IGeneric* getHandler() = 0;
    virtual void setHandler(IGeneric* handler) = 0;

    virtual void getMemoryStats(MemoryStats* stats) = 0;
    virtual IAuxGeometryManager* getAuxGeometryManager() = 0;
    virtual IEffectLibrary* getEffectLibrary() = 0;
    virtual ITextureLibrary* getTextureLibrary() = 0;
    virtual ITextureBuilder* getTextureBuilder() = 0;
    virtual IPrefabManager* getPrefabManager() = 0;

    virtual IParticleSystemBuilder* createParticleSystemBuilder() = 0;
    virtual IParticleSystemBuilder* loadParticleSystem(const WChar* name, IErrorSink* sink) = 0;
    virtual IImageComposerBuilder* createImageComposerBuilder() = 0;

    // The frame. Drawing happens between `beginScene` and `endScene`; in between, targets may be pushed and must be
    // popped in reverse. Misuse changes nothing and returns false.
    virtual bool beginScene() = 0;
    virtual bool pushTarget(IBase* surface) = 0;
    virtual IBase* getCurrentTarget() = 0;  // the primary surface when nothing is pushed
    virtual bool popTarget(IBase* surface) = 0;
    virtual bool endScene() = 0;
    virtual bool isInScene() = 0;

    // A lost device draws nothing. The host releases what it has from `createTargetSurface`, which would keep the
    // device from coming back, and calls `tryRestoreDevice` now and then, until it returns true.
    //
    // On OpenGL no device is ever lost by itself, so a game needs none of this, nor `IImageRT::isContentLost`. It
    // matters to hosts that are to run on other devices too.
    virtual bool isDeviceLost() = 0;
    virtual bool tryRestoreDevice() = 0;

    virtual IPresentableSurface* getPrimarySurface() = 0;
    // Null when the device refuses it. `antialiasing` is a level that `isMultisampleSupported` allows.
    virtual ITargetSurface* createTargetSurface(uint32_t width, uint32_t height, uint8_t antialiasing) = 0;
    virtual float getGamma() = 0;
    virtual void setGamma(float gamma) = 0;  // shows in full screen alone

    virtual IScene* createScene() = 0;
    virtual IDrawing* createDrawing(ICamera* camera) = 0;
    virtual IDrawing2D* getDrawing2D() = 0;
    virtual ITBImage* createImageFromFrontBuffer() = 0;  // null in a window: it works in full screen only

    // A look at the shader caches, for tools; see shaders.h. Code is text, or a page of HTML with `colorCode`. What is
    // not there gives null or false, and leaves the text alone.
    virtual IDBShaderEnum* createShaderEnumerator(uint32_t kind) = 0;
    virtual void disassembleCachedShader(uint32_t kind, uint32_t index, bool colorCode, ISafeString* text) = 0;
    virtual IDBEffectEnum* createEffectEnumerator(uint8_t cacheIndex) = 0;
    virtual bool describeEffect(const char* key, ISafeString* text) = 0;
    virtual uint32_t getStaticVertexShaderCount() = 0;
    virtual void getStaticVertexShaderName(uint32_t index, ISafeString* name) = 0;
    virtual bool disassembleStaticVertexShader(uint32_t index, bool colorCode, ISafeString* text) = 0;
    virtual uint32_t getStaticPixelShaderCount() = 0;
    virtual void getStaticPixelShaderName(uint32_t index, ISafeString* name) = 0;
    virtual bool disassembleStaticPixelShader(uint32_t index, bool colorCode, ISafeString* text) = 0;

    // Geometry. What is loaded keeps the identifier that it is given, also 0; what is created chooses one of its own
    // for 0. `importData` may be null; otherwise the caller releases what it receives. Saved objects know the prefabs
    // that they were saved with: when one has changed since, the light baked on it is dropped (`lightingInvalid`), and
    // plants stand where they stood (`prefabsChanged`).
    virtual bool importPrefabRigid(IWOStream* out, IReadStream* source, IMissingTextureCallback* missingTexture,
                                   IErrorSink* sink) = 0;
    virtual bool importPrefabBAnim(IWOStream* out, IReadStream* source, IMissingTextureCallback* missingTexture,
                                   IErrorSink* sink) = 0;
    virtual bool importPrefabPrimitive(IWOStream* out, IReadStream* source, IErrorSink* sink) = 0;
    virtual IGeometryStatic* createGeometryStatic(IReadStream* source, IMissingTextureCallback* missingTexture,
                                                  IErrorSink* sink, IGeneric** importData) = 0;
    virtual IGeometryStatic* loadGeometryStatic(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier,
                                                IErrorSink* sink, IGeneric** importData) = 0;
    virtual IGeometryLevel* createGeometryLevel(IReadStream* source, IMissingTextureCallback* missingTexture,
                                                IErrorSink* sink, IGeneric** importData) = 0;
    virtual IGeometryLevel* loadGeometryLevel(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier,
                                              IErrorSink* sink, IGeneric** importData) = 0;
    virtual IGeometryRigid* loadGeometryRigid(IReadStream* stream, IXmlReaderNode* description, const WChar* prefab,
                                              uint32_t identifier, bool* lightingInvalid, IErrorSink* sink,
                                              IGeneric** importData) = 0;
    virtual IGeometryRigid* createGeometryRigid(ICompositeGeometry* composite, const WChar* prefab, IErrorSink* sink,
                                                IGeneric** importData) = 0;
    virtual IGeometryRigid* createGeometryRigidEx(const WChar* prefab, IErrorSink* sink, IGeneric** importData) = 0;
    virtual IGeometryBAnim* createGeometryBAnim(ICompositeGeometry* composite, const WChar* prefab, IErrorSink* sink,
                                                IGeneric** importData) = 0;
    virtual IGeometryParticles* createGeometryParticles(IParticleSystemData* data, uint32_t identifier) = 0;
    virtual IGeometryParticles* createGeometryParticlesEx(const WChar* name, uint32_t identifier, IErrorSink* sink) = 0;
    virtual IGeometryDetailedObjectStatic* createDetailedObjectStatic(bool bent, IReadStream* source, IErrorSink* sink,
                                                                      IGeneric** importData) = 0;
    virtual IGeometryDetailedObjectStatic* loadDetailedObjectStatic(IReadStream* stream, IXmlReaderNode* description,
                                                                    uint32_t identifier, bool* prefabsChanged,
                                                                    IErrorSink* sink, IGeneric** importData) = 0;
    virtual IGeometryDetailedObjectAnim* createDetailedObjectAnim(bool bent, IReadStream* source, IErrorSink* sink,
                                                                  IGeneric** importData) = 0;
    virtual IGeometryDetailedObjectAnim* loadDetailedObjectAnim(IReadStream* stream, IXmlReaderNode* description,
                                                                uint32_t identifier, bool* prefabsChanged,
                                                                IErrorSink* sink, IGeneric** importData) = 0;
    virtual IGeometryBillboard* createGeometryBillboard(uint64_t texture) = 0;
    virtual IGeometryDynamic* loadGeometryDynamic(IReadStream* stream, IXmlReaderNode* description, uint32_t identifier,
                                                  IErrorSink* sink) = 0;
    virtual IGeometryDynamic* createGeometryDynamicEx() = 0;
    virtual ICompositeGeometry* loadCompositeGeometry(IXmlReaderNode* description, uint32_t identifier,
                                                      IErrorSink* sink) = 0;
    virtual ICompositeGeometry* createCompositeGeometryEx(uint32_t identifier) = 0;
    virtual IOccluder* createOccluder(IPolygonSource* mesh, const CMatrix& placement, IErrorSink* sink) = 0;
    virtual IOccluder* createOccluderEx(IReadStream* stream, IErrorSink* sink) = 0;

    // Lights
    virtual ILightDirectional* createLightDirectional(const CVector3& direction, const ColorRGB& color,
                                                      uint32_t identifier) = 0;
    virtual ILightPoint* createLightPoint(const CVector3& position, const ColorRGB& color, float range,
                                          uint32_t identifier) = 0;
    virtual ILightDynamicDir* createLightDynamicDir(const CVector3& direction, const ColorRGB& color,
                                                    uint32_t identifier) = 0;
    virtual ILightDynamicPoint* createLightDynamicPoint(const CVector3& position, const ColorRGB& color, float range,
                                                        uint32_t identifier) = 0;
    virtual ILightGeneric* createLightGeneric(uint32_t identifier) = 0;
    virtual ILightFake* createLightFake(const CVector3& position, const ColorRGB& color, float range,
                                        uint32_t identifier) = 0;
    virtual ILightingGrid* loadLightingGrid(IReadStream* stream, IErrorSink* sink) = 0;
    // A directional one is infinitely far away; its position is then the direction of its light.
    virtual ILensFlare* createLensFlare(const CVector3& position, bool directional) = 0;
    virtual ISceneRender* createSceneRender(uint32_t identifier) = 0;

    // Images to draw, and to draw into. `loadImage` takes the library's name of a texture, or that of a file
    // "tex/NAME.tex"; `createImage` the library's identifier. Textures that are computed, those of
    // "tex/procedural.xml", are for materials alone.
    virtual IImage* loadImage(const WChar* name, IErrorSink* sink) = 0;
    virtual IImage* createImage(uint64_t texture, IErrorSink* sink) = 0;
    virtual IImageRT* createImageRT(uint32_t width, uint32_t height, bool alpha) = 0;          // or null
    virtual IImageCustom* createImageCustom(uint32_t width, uint32_t height, bool alpha) = 0;  // or null

    // A font of the file "font/NAME", which the tool norvane_makefont writes. Null without such a file.
    virtual IFont* loadBitmapFont(const WChar* name) = 0;
    // A font of this machine, or the one that is most like it. `size` is the height of a line in pixels. Null for 0,
    // for sizes that no texture can hold, and on a machine without any font.
    virtual IFont* createWindowsFont(const char* face, uint32_t size, bool bold, bool italic) = 0;

    // Callbacks are called in the order in which they were added; the host removes each before it ends it.
    virtual void addCallback(ICallback* callback) = 0;
    virtual void removeCallback(ICallback* callback) = 0;

    virtual ILightmapBuilder* createLightmapBuilder() = 0;
    virtual bool isFloatTargetBlendable() = 0;
};

struct IFactory : IGeneric {
    static constexpr uint32_t id = 0x52c59ead;

    // Opens the display. All arguments are borrowed until the renderer is released. Null when it cannot start: `sink`
    // then hears why.
    //   hostOpaque     kept, never read
    //   focusWindow    an X11 window; 0 draws without one
    //   windowed       if not, the renderer lets the window cover the screen, and gives it back when it ends: the host
    //                  does neither. A window of fixed size stays as large as it is
    //   configuration  the options; null for none. Those without a value are on when they are there:
    //       <TextureQuality>1</TextureQuality>    how many of the largest levels of large textures are left out
    //       <LightmapQuality>1</LightmapQuality>  the same for lightmaps
    //       <HDR simple="true" force32="true"/>
    //       <Profile force="fx_2_0"/>             the shader level, or fx_2_a, fx_2_b, fx_3_0; with an h behind for HDR
    //       <Shaders legacy="true"/>
    //       <NoTwoSidedStencil/> <NoAutoGenMipmap/> <NoOcclusionQuery/>
    //       <Debug/> <NullDev/>                   the second draws nothing, but notes each call: it tells no speeds
    virtual IRenderer* createRenderer(IDatabaseService* database, ILogger* logger, IVfs* vfs, void* hostOpaque,
                                      uint32_t focusWindow, bool windowed, const DisplaySettings& settings,
                                      IXmlReaderNode* configuration, IErrorSink* sink) = 0;
    virtual IRendererDesc* createRendererDesc() = 0;  // null without anything to draw on
};

}  // namespace renderer
