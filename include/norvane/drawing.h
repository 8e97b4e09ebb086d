#pragma once

#include "norvane/base.h"

namespace renderer {

struct IRenderer;

struct Sphere {
    CVector3 center;
    float radius = 0;
};

// What drawings do with depth: as the device is set, without changing it, or without looking at it.
enum class DepthMode : uint32_t { standard = 0, noWriting = 1, noTest = 2 };

// Points, lines and triangles of one colour in the world of a camera, for looking at what a program computes. From
// `IRenderer::createDrawing`; it keeps the camera's place of that moment. Draw between `beginScene` and `endScene`.
// Shapes and edge sets (auxgeometry.h) take it to know where they are seen from.
struct IDrawing : IGeneric {
    static constexpr uint32_t id = 0xf18ab2cb;

    virtual IRenderer* getRenderer() = 0;
    virtual const CViewFrustum* getViewFrustum() = 0;
    virtual void drawPoint(const CVector3& point, const ColorRGB& color, DepthMode depth) = 0;
    virtual void drawPoints(const CVector3* points, uint32_t count, const ColorRGB& color, DepthMode depth) = 0;
    virtual void drawLine(const CVector3& start, const CVector3& end, const ColorRGB& color, DepthMode depth) = 0;
    // Lines of two points each; through the points; from the first point to each other one.
    virtual void drawLines(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) = 0;
    virtual void drawLineStrip(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) = 0;
    virtual void drawLineFan(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) = 0;
    virtual void drawSphere(const Sphere& sphere, const ColorRGB& color, DepthMode depth) = 0;  // of wire
    // The corners of a box, with this part of half an edge in each direction.
    virtual void drawObbCorners(const CObb3D& box, const ColorRGB& color, float fraction, DepthMode depth) = 0;
    // A triangle whose corners run clockwise on the screen; the other side shows where the device culls nothing.
    virtual void drawTriangle(const CVector3& a, const CVector3& b, const CVector3& c, const ColorRGB& color,
                              bool wireframe, DepthMode depth) = 0;
    virtual void drawTriangles(const CVector3* points, uint32_t count, const ColorRGB& color, bool wireframe,
                               DepthMode depth) = 0;
};

}  // namespace renderer
