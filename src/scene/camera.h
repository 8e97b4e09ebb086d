#pragma once

#include "foundation/math.h"
#include "norvane/camera.h"

namespace renderer {

// What is drawn reaches as far as depth does; the far distance limits only what is looked for in the scene.
class CCamera : public ICamera {
public:
    explicit CCamera(float aspect);  // width over height

    const CMatrix& viewMatrix() const { return view_; }
    const CMatrix4& infiniteProjection() const { return infiniteProjection_; }
    const CMatrix4& finiteProjection() const { return finiteProjection_; }
    const CMatrix4& viewProjection();

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getOrientation(CQuat* rotation, CVector3* translation) override;
    void setOrientation(const CQuat& rotation, const CVector3& translation) override;
    void getViewMatrix(CMatrix* matrix) override { *matrix = view_; }
    void getViewProjection(CMatrix4* matrix) override { *matrix = viewProjection(); }
    void getRay(CRay3D* ray, float x, float y) override;
    bool isPointVisible(const CVector3& point) override;
    bool isDirectionVisible(const CVector3& direction) override;
    void transformToView(CVector3* result, const CVector3& point) override { *result = transformPoint(point, view_); }
    void setFov(float angle) override { setLens(fov_, angle); }
    float getFov() override { return fov_; }
    void setNear(float distance) override { setLens(near_, distance); }
    float getNear() override { return near_; }
    void setFar(float distance) override { setLens(far_, distance); }
    float getFar() override { return far_; }

protected:
    // After each change, for the view that the camera belongs to.
    virtual void onChanged() = 0;

private:
    void setLens(float& setting, float value);
    void updateProjections();

    float aspect_;
    CQuat rotation_;
    CVector3 translation_;
    CMatrix view_;
    CMatrix4 infiniteProjection_;
    CMatrix4 finiteProjection_;
    float fov_ = 0.9599311f;  // 55 degrees
    float near_ = 0.1f;
    float far_ = 200;
    bool dirty_ = true;
    CMatrix4 viewProjection_;  // unless `dirty_`
};

}  // namespace renderer
