#pragma once

#include <d3dx9.h>

#include <array>
#include <complex>
#include <cstdint>
#include <optional>
#include <vector>

namespace mesh {

// A point of the plane. Multiplied, it turns and scales another.
using Point = std::complex<double>;
using Triangle = std::array<Point, 3>;

// Thinner faces than this share of their longest edge count as that thick, so that each has a shape.
constexpr double thinnest = 1e-3;

// A face on its own in the plane: the first corner at 0, the second on the right, the third above.
Triangle layDown(const D3DXVECTOR3& a, const D3DXVECTOR3& b, const D3DXVECTOR3& c);

// The square of its longest edge.
double longestSquare(const Triangle& face);

// A connected piece of a surface, ready to be laid flat.
struct Patch {
    struct Face {
        std::array<uint32_t, 3> vertices;    // counted within the patch
        Triangle shape;                      // laid down on its own: the first corner at 0, the second on the right
        double area;                         // 0 for a face too thin to count
        std::array<uint32_t, 3> neighbours;  // over the edges that begin at each corner; `none` at the border
    };
    static constexpr uint32_t none = 0xFFFFFFFF;

    std::vector<Face> faces;
    std::vector<Point> fromAbove;  // the vertices as seen along the mean normal
};

struct FlatPatch {
    std::vector<Point> places;  // of the vertices, in the surface's own lengths
    double stretch;             // 0 where all lengths are true, towards 1 without bound
};

// Lays a patch into the plane so that no face covers another. Nothing when that takes more stretch than allowed.
std::optional<FlatPatch> flatten(const Patch& patch, double maxStretch);

// Gives more room to some faces and less to others, as far as the allowed stretch permits. `wanted` are the faces as
// they should lie, in the patch's order.
void redistribute(const Patch& patch, std::vector<Triangle> wanted, double maxStretch, FlatPatch& flat);

}  // namespace mesh
