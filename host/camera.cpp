/*
 * Turns a place and a target into the rotation and translation that a camera takes, and wraps the
 * renderer's own camera for use without a view. Camera passes its lens and view calls on to a
 * FreeCamera. lookAt needs only the ICamera interface, so a view's camera and this one are aimed
 * by the same code.
 */
#include "host/camera.h"

#include "geomath/rotation.h"
#include "scene/camera.h"

namespace host {

namespace {

// That of the renderer's views. Here nobody has to hear of its moves.
class FreeCamera final : public renderer::CCamera {
public:
    using CCamera::CCamera;

private:
    void onChanged() override {}
};

// At right angles to where the camera looks.
CVector3 rightOf(const CVector3& forward, const CVector3& up) {
    constexpr float parallel = 1e-4f;
    CVector3 right = cross(up, forward);
    // The cross product shrinks with the angle between the two, so comparing it with the length of
    // `up` finds a look along `up` at any scale. The z axis then stands in, and if the look
    // follows that as well, x serves as the right side.
    if (length(right) < parallel * length(up)) right = cross({0, 0, 1}, forward);
    if (length(right) < parallel) right = {1, 0, 0};
    return normalizeVector3(right);
}

}  // namespace

void lookAt(renderer::ICamera& camera, const CVector3& place, const CVector3& target, const CVector3& up) {
    // The target must differ from the place, or there is no direction to normalize.
    const CVector3 forward = normalizeVector3(target - place), right = rightOf(forward, up);
    const CMatrix3 turn = transposeMatrix3({{right, cross(forward, right), forward}});
    // The translation is the negated place in the camera's own axes, so that the place itself
    // lands on the origin of the view.
    camera.setOrientation(matrixToQuat(turn), -transformDirection(place, turn));
}

Camera::Camera(float aspect) : camera_(std::make_unique<FreeCamera>(aspect)) {}

Camera::~Camera() = default;

// clang-format off

void Camera::getOrientation(CQuat* rotation, CVector3* translation) { camera_->getOrientation(rotation, translation); }
void Camera::setOrientation(const CQuat& rotation, const CVector3& translation) { camera_->setOrientation(rotation, translation); }
void Camera::getViewMatrix(CMatrix* matrix) { camera_->getViewMatrix(matrix); }
void Camera::getViewProjection(CMatrix4* matrix) { camera_->getViewProjection(matrix); }
void Camera::getRay(CRay3D* ray, float x, float y) { camera_->getRay(ray, x, y); }
bool Camera::isPointVisible(const CVector3& point) { return camera_->isPointVisible(point); }
bool Camera::isDirectionVisible(const CVector3& direction) { return camera_->isDirectionVisible(direction); }
void Camera::transformToView(CVector3* result, const CVector3& point) { camera_->transformToView(result, point); }
void Camera::setFov(float angle) { camera_->setFov(angle); }
float Camera::getFov() { return camera_->getFov(); }
void Camera::setNear(float distance) { camera_->setNear(distance); }
float Camera::getNear() { return camera_->getNear(); }
void Camera::setFar(float distance) { camera_->setFar(distance); }
float Camera::getFar() { return camera_->getFar(); }

// clang-format on

}  // namespace host
