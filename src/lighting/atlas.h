#pragma once

#include "foundation/errors.h"
#include "norvane/lighting.h"

#include <d3d9.h>
#include <span>
#include <vector>

// How the faces of a mesh find their place on a lightmap page: cut into charts that lie flat, then packed.

namespace renderer {

constexpr uint32_t noChart = 0xFFFFFFFF;

struct Charts {
    std::vector<CVector2> coords;   // three for each face, in lengths on the surface
    std::vector<uint32_t> chartOf;  // for each face; `noChart` for those that were left out
    uint32_t count = 0;
    float maxStretch = 0;
};

// The detail that a face needs along and across its texture coordinates: a symmetric matrix.
struct FaceMetric {
    float uu = 1, uv = 0, vv = 1;
};

// How much the picture of each face changes along it. Those without a picture need nothing.
std::vector<FaceMetric> measureSignals(IDirect3DDevice9& device, IBaseMesh& mesh, std::span<const FaceSignal> signals);

// An empty mask takes all faces. Throws an exception for a mesh that is not 2-manifold or cannot be cut.
Charts partitionCharts(IDirect3DDevice9& device, IBaseMesh& mesh, float maxStretch, std::span<const uint8_t> faceMask,
                       std::span<const FaceMetric> metrics);

constexpr uint32_t largestPage = 1024;  // texels a side

struct AtlasPage {
    uint32_t width = 0, height = 0;  // 0 when no page is large enough
    std::vector<CVector2> coords;    // three for each face, in texels
};

struct AtlasSizeError : gen_exception {
    AtlasSizeError() : gen_exception("atlas is too big") {}
};

// Throws AtlasSizeError for a chart that no page could hold.
AtlasPage packCharts(IBaseMesh& mesh, const Charts& charts, const AtlasParams& params);

}  // namespace renderer
