#pragma once

#include "effects/drawnmaterial.h"
#include "effects/fixedshaders.h"
#include "effects/scenepassqueue.h"
#include "geomath/viewfrustum.h"

namespace renderer {

// Fills a closed mesh with fog: the farther one looks through it, the more of its colour is added. How far that is, for
// each pixel, is the way from the front of the mesh, or the eye, to its back, or a thing that stands in it.
class CEffectCustomInstFog final : private IRenderNormalCallback {
public:
    explicit CEffectCustomInstFog(const DrawnMaterial& drawn);
    CEffectCustomInstFog(const CEffectCustomInstFog&) = delete;
    CEffectCustomInstFog& operator=(const CEffectCustomInstFog&) = delete;

    void submit(const CObb3D& box, IMaterialRenderChunkView& chunk, float opacity, CScenePassQueue& queue);

private:
    struct Draw {
        IMaterialRenderChunkView& chunk;
        CViewRenderInfo& view;
        FogVolume fog;
    };

    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT* statistics) override;
    void writeDepths(const Draw& draw, const IEffectSceneView::FogDepthTarget& target, const ScreenRect& rectangle,
                     SCENE_RENDER_STAT* statistics);
    void writeMesh(const Draw& draw);
    void writeThings(const Draw& draw, SCENE_RENDER_STAT* statistics);
    void writeEye(const Draw& draw);
    void drawMesh(const Draw& draw);
    void drawQuad(const CViewRenderInfo& view, IDirect3DPixelShader9& shader, const CVector4& constant);
    CVector4 colorConstant(const FogVolume& fog) const;

    const DrawnMaterial& drawn_;
    Core& core_;
    const bool drawsBothSides_;  // of the mesh at once
    CObb3D box_;
    float opacity_ = 1;
    CRenderQueueSimple things_;  // that stand in the fog
};

}  // namespace renderer
