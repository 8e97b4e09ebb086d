#pragma once

#include "norvane/host.h"
#include "norvane/surface.h"

// What the host fills and looks at. A view of a scene draws a whole frame of it:
//
//     const ReleasePtr<IScene> scene(renderer->createScene());
//     const ReleasePtr<ISceneView> view(scene->createView(renderer->getPrimarySurface(), nullptr, &sink));
//     scene->addGeometry(level, IScene::normal);
//
//     renderer->beginScene();
//     view->getCamera()->setOrientation(rotation, translation);
//     view->render({0, 0, 0});
//     renderer->endScene();
//     renderer->getPrimarySurface()->present(nullptr, 0);
//
// `render` draws into the current target: push another surface before it (`IRenderer::pushTarget`) unless the view is
// the screen's. The surface of a view only gives it its size and samples. A view ends before its surface, and before
// its scene. When the device is lost, the host releases the views of its own target surfaces together with them.

namespace renderer {

struct ICamera;
struct IFogParameters;
struct IGeometry;
struct IImage;
struct IImageComposer;
struct ILensFlare;
struct ILight;
struct ILightingGrid;
struct IOccluder;
struct IRenderer;
struct IScene;
struct IShaderConstants;
struct IC_PARAMS;

// What a frame cost.
struct SCENE_RENDER_STAT {
    uint32_t stateGroups = 0;  // changes of shaders, textures or states
    uint32_t items = 0;        // materials of objects that were drawn
    uint32_t draws = 0;
    uint32_t triangles = 0;
};

// Views begin with sharp shadows. The edges of soft ones are some pixels wide, so that those of people vanish when they
// are seen from far above.
enum class ShadowMode : uint32_t { off = 0, sharp = 1, soft = 2 };

// A picture of the scene itself, which materials show: a mirror, or a surface of water. Materials name it by its place
// in the ISceneRenderList of their geometry.
struct ISceneRender : IGeneric {
    static constexpr uint32_t id = 0x938898ea;

    enum Kind : uint32_t { full = 0, half = 1, quarter = 2, eighth = 3 };  // its size, against the view's

    virtual uint32_t getId() = 0;
    virtual Kind getKind() = 0;
    virtual void setKind(Kind kind) = 0;
    virtual bool getFullPrecision() = 0;
    virtual void setFullPrecision(bool on) = 0;  // off at first: without HDR, dark rooms in a mirror show bands
    virtual void getPlane(CVector4* plane) = 0;  // normal and distance; only what is in front of it is shown
    virtual void setPlane(const CVector4& plane) = 0;
    // Moves the world before it is drawn: identity for a mirror, another place for a window into it.
    virtual void setTransform(const CQuat& rotation, const CVector3& position, bool mirror) = 0;
    virtual void getTransform(CMatrix* transform) = 0;
    virtual bool getMirror() = 0;
    virtual void setMirror(bool mirror) = 0;
};

// The steps from the scene's bright colours to the screen: static pixel shaders by their names, see data/README.md.
// Empty names leave a step out; without a composite there is no HDR.
struct HdrSettings {
    const char* downsample = "";
    const char* blurX = "";
    const char* blurY = "";
    const char* composite = "";
    bool requiresHdr = false;  // floating-point targets, or nothing
};

struct ISceneView : IGeneric {
    static constexpr uint32_t id = 0xabcaa81f;

    // Lets the host draw into the frame: lines, helpers. Nothing in the scene may leave or change meanwhile: no
    // geometry, material, light or fog.
    struct IRenderCallback : IBase {
        static constexpr uint32_t id = 0xb9b38fa6;

        virtual void drawNormal() = 0;   // behind all that is see-through
        virtual void drawRBuffer() = 0;  // what bends the finished picture
    };

    virtual IScene* getScene() = 0;
    virtual ICamera* getCamera() = 0;
    virtual ICamera* getForegroundCamera() = 0;  // for the foreground layer, as the weapon in a player's hand
    virtual ITargetSurface* getSurface() = 0;
    // Between `beginScene` and `endScene`. All but the colour may be null. The background image is stretched over the
    // clear colour; where it has alpha, its colours are multiplied by it.
    virtual bool render(const ColorRGB& clearColor, IImage* background = nullptr, bool wireframe = false,
                        SCENE_RENDER_STAT* statistics = nullptr, IRenderCallback* callback = nullptr) = 0;
    virtual ShadowMode getShadowMode() = 0;
    virtual void setShadowMode(ShadowMode mode) = 0;
    // A composer that draws over the finished frame. It gets the frame as image 0, and what it drew last as image 1.
    // The host ends it after the view, or sets another one before.
    virtual void setPostProcess(IImageComposer* composer) = 0;
    virtual void setPostProcessParameters(const IC_PARAMS& values) = 0;  // images from 2 on
    // The constants of the HDR shaders: 0 downsample, 1 and 2 blur, 3 composite. Null without.
    virtual IShaderConstants* getHDRConstants(uint32_t step) = 0;
};

struct IScene : IGeneric {
    static constexpr uint32_t id = 0x6eaabb69;

    // The foreground has a camera and a depth buffer of its own and takes prefabs and composites. Composites are lit
    // there, and throw their shadows, where they stand in the world; a prefab alone has the ambient light only. The
    // background lies behind everything and takes billboards.
    enum Layer : uint32_t { normal = 0, foreground = 1, background = 2 };

    // Hears when levels come, go or move.
    struct ILevelListener : IBase {
        virtual void onLevelsChanged() = 0;
    };

    // Ends the geometry and the lights that are still in it, too. Flares, occluders, scene renders and views stay the
    // host's.
    void release() override = 0;

    virtual IRenderer* getRenderer() = 0;
    virtual uint32_t getGeometryCount() = 0;
    virtual IGeometry* getGeometry(uint32_t index) = 0;
    virtual int32_t findGeometry(uint32_t identifier) = 0;  // -1 when there is none
    // False for one that is in a scene already, or that the layer does not take.
    virtual bool addGeometry(IBase* geometry, Layer layer = normal) = 0;
    virtual void removeGeometry(IBase* geometry) = 0;
    virtual void addLight(ILight* light) = 0;
    virtual void removeLight(ILight* light) = 0;
    virtual void addOccluder(IOccluder* occluder) = 0;
    virtual void removeOccluder(IOccluder* occluder) = 0;
    virtual ILightingGrid* getLightingGrid() = 0;
    virtual void setLightingGrid(ILightingGrid* grid) = 0;  // the scene's from now on; null for none
    virtual void addSceneRender(ISceneRender* sceneRender) = 0;
    virtual void removeSceneRender(ISceneRender* sceneRender) = 0;
    virtual void addLensFlare(ILensFlare* flare) = 0;
    virtual void removeLensFlare(ILensFlare* flare) = 0;
    // Null, with a report, for a surface without depth, or without what `hdr` needs. Without `hdr`, a renderer with
    // floating-point targets uses its own steps.
    virtual ISceneView* createView(ITargetSurface* surface, const HdrSettings* hdr, IErrorSink* sink) = 0;
    virtual void advanceTime(uint32_t nanoseconds) = 0;  // of the scene's own textures
    virtual void setLevelListener(ILevelListener* listener) = 0;

    // The light that is everywhere.
    virtual void getAmbientColor(ColorRGB* color) = 0;
    virtual void setAmbientColor(const ColorRGB& color) = 0;
    // The light of each of the 32 lighting channels, white at first: lamps that were baked are dimmed here.
    virtual uint32_t getChannelCount() = 0;
    virtual void getChannelColor(uint32_t channel, ColorRGB* color) = 0;
    virtual void setChannelColor(uint32_t channel, const ColorRGB& color) = 0;

    // The sky is a box around the camera. Its faces lie towards -z, +z, -x, +x, up and down, and are seen from inside;
    // the picture of the last one is a mirror image.
    virtual void setSkyBoxTexture(uint32_t face, uint64_t texture) = 0;  // 0 leaves it out
    virtual void setSkyBoxBottom(float extent) = 0;                      // how far down the sides reach, 0 to 1
    virtual void setSkyBoxRotation(float angle) = 0;                     // around the up axis, in radians
    // See fog.h.
    virtual uint32_t getFogType() = 0;
    virtual void setFogType(uint32_t type) = 0;
    virtual IFogParameters* getFogParameters() = 0;  // null without fog; others with each new type
    // Shadows of casters farther away fade from the first distance to the second: 10 and 15 at first, too near for a
    // street.
    virtual float getShadowFadeStart() = 0;
    virtual void setShadowFadeStart(float distance) = 0;
    virtual float getShadowFadeEnd() = 0;
    virtual void setShadowFadeEnd(float distance) = 0;
    // The pattern with which materials and particles bend the finished picture; 0 leaves that out.
    virtual uint64_t getRBufferTexture() = 0;
    virtual void setRBufferTexture(uint64_t texture) = 0;
};

}  // namespace renderer
