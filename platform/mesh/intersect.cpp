#include "mesh/mesh.h"
#include "mesh/vector.h"

namespace mesh {
namespace {

// Where the ray meets a triangle from either side, in lengths of its direction; negative when it does not.
float intersectTriangle(const D3DXVECTOR3& origin, const D3DXVECTOR3& direction, const D3DXVECTOR3& a,
                        const D3DXVECTOR3& b, const D3DXVECTOR3& c) {
    constexpr float miss = -1;
    const D3DXVECTOR3 ab = b - a, ac = c - a, across = cross(direction, ac), from = origin - a;
    const float volume = dot(ab, across);
    if (volume == 0) return miss;
    const float u = dot(from, across) / volume;
    if (!(u >= 0 && u <= 1)) return miss;
    const D3DXVECTOR3 around = cross(from, ab);
    const float v = dot(direction, around) / volume;
    if (!(v >= 0 && u + v <= 1)) return miss;
    return dot(ac, around) / volume;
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
    float nearest = 0;
    for (size_t i = 0; i < size_t{mesh->GetNumFaces()} * 3; i += 3) {
        const float found =
            mesh::intersectTriangle(*origin, *direction, faces.position(faces.corner(i)),
                                    faces.position(faces.corner(i + 1)), faces.position(faces.corner(i + 2)));
        if (found < 0 || (*hit && found >= nearest)) continue;
        *hit = TRUE;
        nearest = found;
    }
    if (*hit && distance) *distance = nearest;
    return S_OK;
}
