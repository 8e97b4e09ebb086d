#pragma once

#include <d3dx9.h>

#include <array>
#include <complex>
#include <optional>
#include <span>
#include <vector>

namespace mesh {

// How many lengths of another space, such as colours, a step on a face is long: for a step (x, y) in the face's plane,
// with x along its first edge, the square of the length is a * x * x + 2 * b * x * y + c * y * y.
struct Metric {
    float a, b, c;
};

// A surface cut into charts, each of which lies flat in a plane of its own.
struct Charts {
    struct Vertex {
        uint32_t original;
        std::complex<double> place;  // in the surface's own lengths; the smallest of a chart are 0
    };

    uint32_t count = 0;
    double stretch = 0;                // the largest of all charts: 0 where lengths are true, 1 without bound
    std::vector<uint32_t> faceCharts;  // in the order of the faces
    std::vector<Vertex> vertices;
    std::vector<uint32_t> corners;  // the vertex of each, three a face
};

// Cuts a surface into few charts of at most that stretch, in none of which a face covers another. Faces can only share
// a chart across the edges that `adjacency` joins. Where `metrics`, one a face, tell of differences, faces with more to
// show get more room, as far as the stretch allows. Nothing for an adjacency that does not fit to the faces.
std::optional<Charts> makeCharts(std::span<const D3DXVECTOR3> positions, std::span<const uint32_t> corners,
                                 std::span<const DWORD> adjacency, std::span<const Metric> metrics, double maxStretch);

}  // namespace mesh
