/*
 * Keeps a view matrix and two projections in step with the camera's orientation and lens, and
 * answers from them what is visible and where a screen point looks. setOrientation and setLens
 * finish with onChanged. The product of view and projection is computed when next asked for, while
 * `dirty_` is set.
 */
#include "scene/camera.h"

#include "geomath/viewfrustum.h"

namespace renderer {

namespace {

bool isInside(float value, float w) {
    return -1 < value / w && value / w < 1;
}

}  // namespace

CCamera::CCamera(float aspect) : aspect_(aspect) {
    // Not through setLens: onChanged is pure virtual and has no override yet while this base is
    // being constructed.
    updateProjections();
}

void CCamera::getOrientation(CQuat* rotation, CVector3* translation) {
    *rotation = rotation_;
    *translation = translation_;
}

void CCamera::setOrientation(const CQuat& rotation, const CVector3& translation) {
    rotation_ = rotation;
    translation_ = translation;
    view_ = matrixFromQuatTranslation(rotation, translation);
    dirty_ = true;
    onChanged();
}

void CCamera::setLens(float& setting, float value) {
    setting = value;
    updateProjections();
    onChanged();
}

void CCamera::updateProjections() {
    infiniteProjection_ = setPerspectiveInfinite(fov_, aspect_, near_);
    finiteProjection_ = setPerspectiveFov(fov_, aspect_, near_, far_);
    dirty_ = true;
}

const CMatrix4& CCamera::viewProjection() {
    if (dirty_) viewProjection_ = multiplyMatrix4(expandAffineMatrix(view_), infiniteProjection_);
    dirty_ = false;
    return viewProjection_;
}

void CCamera::getRay(CRay3D* ray, float x, float y) {
    const CMatrix camera = invertRigidMatrix(view_);
    const float slope = std::tan(fov_ / 2);
    // y counts downward: with an aspect of 2 and 55 degrees, the corner (1, -1) gives about (1.04,
    // 0.52, 1) before normalizing.
    const CVector3 direction = normalizeVector3({aspect_ * slope * x, -slope * y, 1});
    *ray = {camera.rows[3], transformDirection(direction, camera)};
}

bool CCamera::isPointVisible(const CVector3& point) {
    const auto [x, y, z, w] = transformVector4({point.x, point.y, point.z, 1}, viewProjection());
    // Far behind the camera the depth alone looks like one in front of it.
    return w > 0 && 0 < z / w && z / w < 1 && isInside(x, w) && isInside(y, w);
}

bool CCamera::isDirectionVisible(const CVector3& direction) {
    const auto [x, y, z, w] = transformVector4({direction.x, direction.y, direction.z, 0}, viewProjection());
    // At w near 0 the direction runs sideways, and the division would blow up.
    return w > 1e-6f && isInside(x, w) && isInside(y, w);
}

}  // namespace renderer
