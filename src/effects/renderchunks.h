#pragma once

#include "effects/viewrenderinfo.h"
#include "geomath/boxes.h"
#include "norvane/scene.h"

#include <d3d9.h>
#include <numbers>

// What geometries give to be drawn, and who calls whom: an effect puts a chunk into a queue; the queue, sorted, calls
// the effect back; the effect sets the device and lets the chunk draw its faces.

namespace renderer {

class CFogParametersImpl;
class CRenderQueueSimple;

// Things matter only in this sphere of the world: a way to draw less.
struct CGeomClipper {
    CVector3 center;
    float radius;

    // Around it in the space that the matrix leads to, however that turns.
    CObb3D getBox(const CMatrix& matrix) const {
        const float extent = radius * std::numbers::sqrt3_v<float>;
        return {transformPoint(center, matrix), {extent, extent, extent}};
    }
};

// The space of a fog, and how deep it is along the view.
struct FogVolume {
    CObb3D box;
    float near, far;
};

// What effects ask of the view that a chunk is drawn into.
struct IEffectSceneView {
    // Scratch for the thickness of a fog: it is drawn into the surface, if there is one, and then copied into the
    // texture.
    struct FogDepthTarget {
        IDirect3DTexture9* texture;
        IDirect3DSurface9* surface;
    };

    virtual FogDepthTarget getFogDepthTarget() = 0;
    // Lets all that stands in the fog queue its depth.
    virtual void renderFogVolume(const FogVolume& fog, CRenderQueueSimple& queue, CViewRenderInfo& view) = 0;
    virtual IDirect3DPixelShader9* getFogShader() = 0;  // "VFog"; null when there is none

protected:
    ~IEffectSceneView() = default;
};

// One geometry in one view.
struct IRenderChunkView {
    virtual IEffectSceneView& getSceneView() = 0;
    virtual bool getWorldMatrix(CMatrix* matrix) = 0;  // false for what has none

protected:
    ~IRenderChunkView() = default;
};

// One that is drawn by material effects.
struct IMaterialRenderChunkView : IRenderChunkView {
    struct Fog {
        uint32_t type;                     // a FogType
        const CFogParametersImpl* values;  // null without fog
    };

    virtual const CMatrix4& getWorldViewProjection() = 0;
    virtual ColorRGB getLightingColor() = 0;              // what the lighting grid gives to a thing that moves
    virtual IDirect3DBaseTexture9* getSceneImage() = 0;   // the shadows on the screen; nothing in its alpha without any
    virtual bool mayHaveShadows(const CObb3D& part) = 0;  // some of these may lie on this part of it
    virtual Fog getFog() = 0;

protected:
    ~IMaterialRenderChunkView() = default;
};

// The faces of a material. Each draw counts itself in the view.
struct IRenderChunkNormal {
    // A clipper only saves work: the picture is the same without it.
    virtual void draw(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const CGeomClipper* clipper) = 0;

protected:
    ~IRenderChunkNormal() = default;
};

// Takes faces to be sorted: vertices of the chunk, and the middle of each face.
struct IFacesCallback {
    virtual void addTriangles(uint32_t count, const uint16_t* indices, const CVector3* centers) = 0;
    virtual void addQuads(uint32_t count, const uint16_t* indices, const CVector3* centers) = 0;

protected:
    ~IFacesCallback() = default;
};

struct IRenderChunkSorted {
    virtual void enumFaces(IMaterialRenderChunkView& chunk, IFacesCallback& callback) = 0;
    // Triangles of the index buffer that is set.
    virtual void drawFaces(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, uint32_t first, uint32_t count) = 0;

protected:
    ~IRenderChunkSorted() = default;
};

// Draws what a queue holds. `data` is what came with the item.
struct IRenderNormalCallback {
    virtual void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data,
                      SCENE_RENDER_STAT* statistics) = 0;

protected:
    ~IRenderNormalCallback() = default;
};

struct ISortedCallback {
    virtual void enumFaces(IRenderChunkView& chunk, IFacesCallback& callback) = 0;

protected:
    ~ISortedCallback() = default;
};

struct IRenderSortedCallback : ISortedCallback {
    virtual void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, uint32_t firstIndex,
                      uint32_t triangleCount) = 0;

protected:
    ~IRenderSortedCallback() = default;
};

}  // namespace renderer
