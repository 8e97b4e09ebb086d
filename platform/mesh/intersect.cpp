#include "mesh/mesh.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace mesh {
namespace {

using Point = std::array<double, 3>;

// Six times the volume between three points and the origin. Two points that change places change its sign and nothing
// else, to the last bit.
double volume(const Point& a, const Point& b, const Point& c) {
    return a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) + a[2] * (b[0] * c[1] - b[1] * c[0]);
}

// Where a ray from the origin meets a triangle from either side, in lengths of its direction; negative when it does
// not. Faces that share an edge agree on which side of it the ray passes, so that none slips through between them.
double intersectTriangle(const Point& direction, const Point& a, const Point& b, const Point& c) {
    constexpr double miss = -1;
    const auto [least, most] = std::minmax({volume(direction, a, b), volume(direction, b, c), volume(direction, c, a)});
    if (!(least >= 0 || most <= 0)) return miss;
    const double whole = volume(direction, a, b) + volume(direction, b, c) + volume(direction, c, a);
    const double distance = volume(a, b, c) / whole;
    return std::isfinite(distance) ? distance : miss;
}

}  // namespace
}  // namespace mesh

// Callers want to know whether and how far away the mesh is hit; the face and the list of all hits are nobody's wish.
HRESULT D3DXIntersect(ID3DXMesh* mesh, const D3DXVECTOR3* origin, const D3DXVECTOR3* direction, BOOL* hit, DWORD* face,
                      float* u, float* v, float* distance, ID3DXBuffer** allHits, DWORD* hitCount) {
    if (!mesh || !origin || !direction || !hit || face || u || v || allHits || hitCount) return D3DERR_INVALIDCALL;
    const auto& faces = static_cast<const mesh::Mesh&>(*mesh);
    if (!faces.cornersAreValid()) return D3DERR_INVALIDCALL;
    *hit = FALSE;
    double nearest = 0;
    const mesh::Point along = {direction->x, direction->y, direction->z};
    const auto corner = [&](size_t i) -> mesh::Point {
        const D3DXVECTOR3 position = faces.position(faces.corner(i));
        return {double{position.x} - origin->x, double{position.y} - origin->y, double{position.z} - origin->z};
    };
    for (size_t i = 0; i < size_t{mesh->GetNumFaces()} * 3; i += 3) {
        const double found = mesh::intersectTriangle(along, corner(i), corner(i + 1), corner(i + 2));
        if (found < 0 || (*hit && found >= nearest)) continue;
        *hit = TRUE;
        nearest = found;
    }
    if (*hit && distance) *distance = static_cast<float>(nearest);
    return S_OK;
}
