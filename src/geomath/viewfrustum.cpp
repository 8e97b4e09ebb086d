#include "geomath/viewfrustum.h"

namespace {

CMatrix4 perspective(float fieldOfView, float aspect, float depthScale, float near) {
    const float cotangent = std::cos(fieldOfView / 2) / std::sin(fieldOfView / 2);
    return {
        {{cotangent / aspect, 0, 0, 0}, {0, cotangent, 0, 0}, {0, 0, depthScale, 1}, {0, 0, -depthScale * near, 0}}};
}

}  // namespace

CMatrix invertRigidMatrix(const CMatrix& matrix) {
    const CMatrix3 rotation = transposeMatrix3(linearPart(matrix));
    return matrixFromRotationTranslation(rotation, -transformDirection(matrix.rows[3], rotation));
}

CMatrix4 setPerspectiveFov(float fieldOfView, float aspect, float near, float far) {
    return perspective(fieldOfView, aspect, far / (far - near), near);
}

CMatrix4 setPerspectiveInfinite(float fieldOfView, float aspect, float near) {
    return perspective(fieldOfView, aspect, 0.999f, near);
}

CViewFrustum setupViewFrustum(const CMatrix& view, const CMatrix4& projection) {
    const auto& m = projection.m;
    const CMatrix camera = invertRigidMatrix(view);
    CViewFrustum frustum = {};
    frustum.eye = camera.rows[3];
    frustum.right = camera.rows[0];
    frustum.up = camera.rows[1];
    frustum.forward = camera.rows[2];
    if (dot(frustum.forward, cross(frustum.right, frustum.up)) >= 0) frustum.right = -frustum.right;
    frustum.near = -m[3][2] / m[2][2];
    frustum.far = m[3][2] / (1 - m[2][2]);
    frustum.halfWidth = frustum.near / m[0][0];
    frustum.halfHeight = frustum.near / m[1][1];
    frustum.invFar = 1 / frustum.far;
    frustum.farOverNear = frustum.far / frustum.near;
    frustum.depthScaleX = frustum.halfWidth * frustum.far * -2;
    frustum.depthScaleY = frustum.halfHeight * frustum.far * -2;
    return frustum;
}
