/*
 * Draws points, lines, triangles, box corners and spheres as one camera sees them, through
 * Direct3D 9. The constructor reads the camera's matrices once, so a camera that moves later needs
 * a new drawing. The methods for points, lines and triangles all end in drawPrimitives, which sets
 * depth and fill mode for the one call, has useColor set the shaders, and passes the caller's
 * points straight to the device. Spheres go to a shared unit shape instead, which gets this
 * drawing back as an argument.
 */
#include "overlay/drawing.h"

#include "core/scopedrenderstate.h"
#include "geomath/viewfrustum.h"
#include "norvane/camera.h"
#include "overlay/auxgeometrymanager.h"

namespace renderer {

namespace {

// The depth state for one drawing.
class ScopedDepthMode : ScopedRenderState {
public:
    // One state is enough for either case: without the depth test Direct3D 9 writes no depth
    // either, while the remaining mode keeps the test and stops only the writes. For the standard
    // mode the condition is false.
    ScopedDepthMode(IDirect3DDevice9& device, DepthMode mode)
        : ScopedRenderState(device, mode == DepthMode::noTest ? D3DRS_ZENABLE : D3DRS_ZWRITEENABLE, FALSE, TRUE,
                            mode != DepthMode::standard) {}
};

}  // namespace

CDrawing::CDrawing(CAuxGeometryManager& shapes, ICamera& camera) : shapes_(shapes), device_(*shapes.core().device()) {
    camera.getViewProjection(&viewProjection_);
    CMatrix view;
    camera.getViewMatrix(&view);
    // Its own projection has no far distance; the shape of the picture is in it.
    const CMatrix4 endless = multiplyMatrix4(expandAffineMatrix(invertRigidMatrix(view)), viewProjection_);
    // The inverse view cancels the view and leaves the projection, whose x scale is the y scale
    // divided by the aspect. Scales of 1 and 1.6 thus give 1.6 / 1 = 1.6, width over height.
    const float aspect = endless.m[1][1] / endless.m[0][0];
    viewFrustum_ =
        setupViewFrustum(view, setPerspectiveFov(camera.getFov(), aspect, camera.getNear(), camera.getFar()));
}

CMatrix4 CDrawing::projectionOf(const CMatrix& world) const {
    return findWorldViewProjection(world, viewProjection_);
}

IRenderer* CDrawing::getRenderer() {
    return shapes_.core().renderer();
}

void CDrawing::useColor(const CMatrix& world, const ColorRGB& color) {
    // A shader constant is four floats wide and the colour has three, so the alpha is filled in as
    // 1.
    const float opaque[] = {color.r, color.g, color.b, 1};
    device_.SetVertexShader(shapes_.core().internals().simpleTransform());
    setVertexShaderMatrix(device_, projectionOf(world));
    device_.SetPixelShader(shapes_.core().internals().simpleColor());
    device_.SetPixelShaderConstantF(0, opaque, 1);
}

// The count is of primitives, not of points: three separate lines read 6 points, a strip of three
// reads 4, and three triangles read 9.
void CDrawing::drawPrimitives(D3DPRIMITIVETYPE type, const CVector3* points, uint32_t count, const ColorRGB& color,
                              DepthMode depth, bool wireframe) {
    // Both state objects have to live until the draw call is done, so they stay named locals.
    const ScopedDepthMode depthState(device_, depth);
    const ScopedRenderState fillState(device_, D3DRS_FILLMODE, D3DFILL_WIREFRAME, D3DFILL_SOLID, wireframe);
    useColor({}, color);
    device_.SetFVF(D3DFVF_XYZ);
    device_.DrawPrimitiveUP(type, count, points, sizeof(CVector3));
}

void CDrawing::drawPoint(const CVector3& point, const ColorRGB& color, DepthMode depth) {
    drawPoints(&point, 1, color, depth);
}

void CDrawing::drawPoints(const CVector3* points, uint32_t count, const ColorRGB& color, DepthMode depth) {
    drawPrimitives(D3DPT_POINTLIST, points, count, color, depth);
}

void CDrawing::drawLine(const CVector3& start, const CVector3& end, const ColorRGB& color, DepthMode depth) {
    const CVector3 points[] = {start, end};
    drawLines(points, 1, color, depth);
}

void CDrawing::drawLines(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) {
    drawPrimitives(D3DPT_LINELIST, points, lineCount, color, depth);
}

void CDrawing::drawLineStrip(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) {
    drawPrimitives(D3DPT_LINESTRIP, points, lineCount, color, depth);
}

// Direct3D has no fan of lines, so it is spelled out as a list: three lines over a, b, c, d become
// a b, a c, a d. The caller supplies lineCount + 1 points.
void CDrawing::drawLineFan(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) {
    fan_.clear();
    for (uint32_t i = 1; i <= lineCount; ++i) fan_.insert(fan_.end(), {points[0], points[i]});
    drawLines(fan_.data(), lineCount, color, depth);
}

void CDrawing::drawSphere(const Sphere& sphere, const ColorRGB& color, DepthMode depth) {
    IAuxGeometry* shape = shapes_.unitSphere();
    if (!shape) return;
    const ScopedDepthMode depthState(device_, depth);
    const float radius = sphere.radius;
    // The rows are the three axes, stretched to the radius, and the centre, which turns the unit
    // sphere into the wanted one. The call takes no depth mode, hence the scoped state around it.
    shape->draw(this, color, {{{radius, 0, 0}, {0, radius, 0}, {0, 0, radius}, sphere.center}}, true);
}

void CDrawing::drawObbCorners(const CObb3D& box, const ColorRGB& color, float fraction, DepthMode depth) {
    const std::array<CVector3, 8> corners = getObbCorners(box);
    CVector3 lines[48];
    CVector3* end = lines;
    for (unsigned corner = 0; corner < 8; ++corner) {
        // This relies on corners being numbered so that flipping one bit leads along one edge:
        // corner 5 goes to 1, 7 and 4. Eight corners with three lines of two points fill the 48
        // places. A line covers half the fraction, so with 0.5 an edge of length 8 shows 2 at
        // either end, and with 1 the halves meet.
        for (const unsigned next : {corner ^ 4, corner ^ 2, corner ^ 1}) {
            *end++ = corners[corner];
            *end++ = corners[corner] + (corners[next] - corners[corner]) * (fraction / 2);
        }
    }
    drawLines(lines, 24, color, depth);
}

void CDrawing::drawTriangle(const CVector3& a, const CVector3& b, const CVector3& c, const ColorRGB& color,
                            bool wireframe, DepthMode depth) {
    const CVector3 points[] = {a, b, c};
    drawTriangles(points, 1, color, wireframe, depth);
}

void CDrawing::drawTriangles(const CVector3* points, uint32_t count, const ColorRGB& color, bool wireframe,
                             DepthMode depth) {
    drawPrimitives(D3DPT_TRIANGLELIST, points, count, color, depth, wireframe);
}

}  // namespace renderer
