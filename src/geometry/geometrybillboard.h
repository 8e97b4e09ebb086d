/*
 * Holds what the host says about a billboard: place, optional axis, size and texture. The setters
 * merely store their values; the view reads them anew in its setCamera and render, so a change
 * shows with the next frame and nothing has to be told to the scene.
 */
#pragma once

#include "scene/geometrybase.h"
#include "shaders/staticshaders.h"
#include "textures/texturebase.h"

#include <optional>

namespace renderer {

class Scenes;

// A picture that turns to the camera. It needs no place in the scene: what is always drawn, and so small, is not worth
// looking for.
class CGeometryBillboard final : public CGeometryBase<IGeometryBillboard> {
public:
    CGeometryBillboard(Scenes& scenes, uint64_t texture);

    void* query(uint32_t wanted) override;
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    bool supportsBackground() const override { return true; }
    void sceneChanged(CScene*) override {}

    bool isVisibleInPlanarViews() override { return false; }
    void setVisibleInPlanarViews(bool) override {}
    void getPosition(CVector3* position) override { *position = position_; }
    void setPosition(const CVector3& position) override { position_ = position; }
    // Need not have unit length, because the view normalizes what it derives from it.
    void setAxis(const CVector3& axis) override { axis_ = axis; }
    void clearAxis() override { axis_.reset(); }
    void getSize(float* width, float* height) override;
    void setSize(float width, float height) override { size_ = {width, height}; }
    bool isScreenSized() override { return screenSized_; }
    void setScreenSized(bool on) override { screenSized_ = on; }
    uint64_t getTexture() override;
    void setTexture(uint64_t texture) override;
    void advanceTextures(uint32_t nanoseconds) override { texture_->advance(nanoseconds); }

private:
    class View;

    Scenes& scenes_;
    CVector3 position_;
    // When empty, the picture takes the camera's right and up directions.
    std::optional<CVector3> axis_;
    // A size of (0.5, 1) spans 1 by 2 world units, or these times the depth when screenSized_ is
    // on.
    CVector2 size_;  // half of it
    bool screenSized_ = false;
    TextureSourcePtr texture_;
    std::shared_ptr<const CStaticVertexShader> shader_;
};

}  // namespace renderer
