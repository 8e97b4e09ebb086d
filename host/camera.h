#pragma once

#include "norvane/camera.h"

#include <memory>

namespace host {

// Moves any camera, as that of a view, to a place where it looks at another one. `up` shows upwards in the picture;
// looking along it, any direction may.
void lookAt(renderer::ICamera& camera, const CVector3& place, const CVector3& target, const CVector3& up = {0, 1, 0});

// A camera for `IRenderer::createDrawing`:
//
//     host::Camera camera(16.0f / 9);
//     camera.lookAt({0, 2, -5}, {0, 0, 0});
//     const ReleasePtr<renderer::IDrawing> drawing(renderer->createDrawing(&camera));
//
// Its lens sees 55 degrees from top to bottom, and from 0.1 to 200 in depth, until `setFov`, `setNear` and `setFar` say
// otherwise.
class Camera final : public renderer::ICamera {
public:
    explicit Camera(float aspect);  // width over height
    ~Camera() override;

    void lookAt(const CVector3& place, const CVector3& target, const CVector3& up = {0, 1, 0}) {
        host::lookAt(*this, place, target, up);
    }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getOrientation(CQuat* rotation, CVector3* translation) override;
    void setOrientation(const CQuat& rotation, const CVector3& translation) override;
    void getViewMatrix(CMatrix* matrix) override;
    void getViewProjection(CMatrix4* matrix) override;
    void getRay(CRay3D* ray, float x, float y) override;
    bool isPointVisible(const CVector3& point) override;
    bool isDirectionVisible(const CVector3& direction) override;
    void transformToView(CVector3* result, const CVector3& point) override;
    void setFov(float angle) override;
    float getFov() override;
    void setNear(float distance) override;
    float getNear() override;
    void setFar(float distance) override;
    float getFar() override;

private:
    std::unique_ptr<renderer::ICamera> camera_;
};

}  // namespace host
