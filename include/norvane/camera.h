#pragma once

#include "norvane/base.h"

namespace renderer {

// The eye of a view. Cameras belong to their views: the host finds them there and never ends one. Without a
// view, the host implements one for `IRenderer::createDrawing`, which reads the two matrices, the angle and the
// distances. Angles are in radians.
struct ICamera : IBase {
    static constexpr uint32_t id = 0xc71288d6;

    virtual void getOrientation(CQuat* rotation, CVector3* translation) = 0;
    // The two together carry points of the world into the camera's space, where it looks along +z with +y up.
    virtual void setOrientation(const CQuat& rotation, const CVector3& translation) = 0;
    virtual void getViewMatrix(CMatrix* matrix) = 0;
    // To clip space: x to the right and y up from -w to w, z into the picture from 0 to w.
    virtual void getViewProjection(CMatrix4* matrix) = 0;
    // The ray into the world through a point of the screen; -1, -1 is the top left corner, 1, 1 the bottom right one.
    virtual void getRay(CRay3D* ray, float x, float y) = 0;
    virtual bool isPointVisible(const CVector3& point) = 0;
    virtual bool isDirectionVisible(const CVector3& direction) = 0;  // of something infinitely far away
    virtual void transformToView(CVector3* result, const CVector3& point) = 0;
    virtual void setFov(float angle) = 0;  // vertical
    virtual float getFov() = 0;
    virtual void setNear(float distance) = 0;
    virtual float getNear() = 0;
    virtual void setFar(float distance) = 0;
    virtual float getFar() = 0;
};

}  // namespace renderer
