#include "databuffer.h"
#include "mesh/charts.h"
#include "mesh/flatten.h"
#include "mesh/mesh.h"

#include <algorithm>
#include <cmath>

namespace mesh {
namespace {

// Numbers in a picture, read between texels as a texture is.
struct Signal {
    const float* texels;
    UINT width, height;
    UINT dimension;   // numbers that count
    UINT components;  // numbers of a texel

    // How fast one number changes to the right and downwards. Coordinates are texels, whole ones in their middle.
    Point slope(Point at, UINT number) const {
        const double x = std::clamp(at.real(), 0.0, width - 1.0), y = std::clamp(at.imag(), 0.0, height - 1.0);
        const UINT left = std::min(static_cast<UINT>(x), std::max(width, 2U) - 2),
                   right = std::min(left + 1, width - 1);
        const UINT top = std::min(static_cast<UINT>(y), std::max(height, 2U) - 2), low = std::min(top + 1, height - 1);
        const auto value = [&](UINT column, UINT row) {
            return double{texels[(size_t{row} * width + column) * components + number]};
        };
        return {std::lerp(value(right, top) - value(left, top), value(right, low) - value(left, low), y - top),
                std::lerp(value(left, low) - value(left, top), value(right, low) - value(right, top), x - left)};
    }
};

// The mean over a face, whose corners lie at `places` in the picture.
Metric measure(const Signal& signal, const Triangle& face, const Triangle& places) {
    // What steps of length 1 on the face, along its first edge and across, are in texels.
    const Point right = (places[1] - places[0]) / face[1].real();
    const Point up = (places[2] - places[0] - right * face[2].real()) / face[2].imag();

    // About one sample a texel: the middles of as many equal parts of the face.
    const double longest =
        std::max({std::abs(places[1] - places[0]), std::abs(places[2] - places[0]), std::abs(places[2] - places[1])});
    const int parts = static_cast<int>(std::clamp(std::ceil(longest), 1.0, 1024.0));
    double a = 0, b = 0, c = 0;
    const auto sample = [&](double along, double across) {
        const Point at =
            places[0] + (places[1] - places[0]) * (along / parts) + (places[2] - places[0]) * (across / parts);
        for (UINT number = 0; number < signal.dimension; ++number) {
            const Point slope = signal.slope(at, number);
            const double x = slope.real() * right.real() + slope.imag() * right.imag();
            const double y = slope.real() * up.real() + slope.imag() * up.imag();
            a += x * x;
            b += x * y;
            c += y * y;
        }
    };
    for (int row = 0; row < parts; ++row) {
        for (int column = 0; column < parts - row; ++column) {
            sample(column + 1 / 3.0, row + 1 / 3.0);
            if (column + row + 1 < parts) sample(column + 2 / 3.0, row + 2 / 3.0);
        }
    }
    const double samples = double{1} * parts * parts;
    return {static_cast<float>(a / samples), static_cast<float>(b / samples), static_cast<float>(c / samples)};
}

}  // namespace
}  // namespace mesh

HRESULT D3DXComputeIMTFromPerTexelSignal(ID3DXMesh* mesh, DWORD textureIndex, const float* texels, UINT width,
                                         UINT height, UINT dimension, UINT components, DWORD /*options*/,
                                         void* callback, void* /*userContext*/, ID3DXBuffer** metric) {
    if (!mesh || !texels || width == 0 || height == 0 || dimension == 0 || dimension > components || callback ||
        !metric) {
        return D3DERR_INVALIDCALL;
    }
    auto& faces = static_cast<mesh::Mesh&>(*mesh);
    if (textureIndex >= faces.textureSets() || !faces.cornersAreValid()) return D3DERR_INVALIDCALL;
    const mesh::Signal signal{texels, width, height, dimension, components};
    std::vector<mesh::Metric> metrics(mesh->GetNumFaces());
    for (size_t face = 0; face < metrics.size(); ++face) {
        mesh::Triangle places;
        for (size_t i = 0; i < 3; ++i) {
            const D3DXVECTOR2 place = faces.texturePlace(faces.corner(face * 3 + i), textureIndex);
            if (!std::isfinite(place.x + place.y)) return D3DERR_INVALIDCALL;
            places[i] = {double{place.x} * width - 0.5, double{place.y} * height - 0.5};
        }
        const auto position = [&](size_t i) { return faces.position(faces.corner(face * 3 + i)); };
        metrics[face] = measure(signal, mesh::layDown(position(0), position(1), position(2)), places);
    }
    *metric = platform::makeBuffer(std::as_bytes(std::span(metrics))).detach();
    return S_OK;
}
