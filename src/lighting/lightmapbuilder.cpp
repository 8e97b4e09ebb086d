/*
 * Cuts a mesh into charts, packs them on a lightmap page and opens the scenes that bake the light.
 * Both atlas methods end in layOut, which writes the texture coordinates into the host's buffer;
 * they differ in where the face mask comes from and in whether measured signals join the cut.
 */
#include "lighting/lightmapbuilder.h"

#include "core/core.h"
#include "foundation/errors.h"
#include "lighting/atlas.h"
#include "lighting/lightmapbuilderscene.h"
#include "shaders/shaders.h"

#include <cstring>

namespace renderer {

namespace {

bool layOut(const AtlasParams& params, IBaseMesh& mesh, const Charts& charts, CVector2* coords, uint32_t stride,
            AtlasResult& result) {
    const AtlasPage page = packCharts(mesh, charts, params);
    // Zero width means that there is no page; coordinates and result are then left as they were.
    if (page.width == 0) return false;
    auto* place = reinterpret_cast<std::byte*>(coords);
    // The stride counts bytes, so the corners can sit inside larger vertices: with 32, the third
    // one lands 64 bytes in. Copying bytes asks no alignment of that place.
    for (const CVector2& corner : page.coords) {
        std::memcpy(place, &corner, sizeof(corner));
        place += stride;
    }
    result = {page.width, page.height, charts.count, charts.maxStretch};
    return true;
}

}  // namespace

bool CLightmapBuilder::buildAtlas(const AtlasParams& params, IBaseMesh* mesh, CVector2* coords, uint32_t stride,
                                  const uint8_t* faceMask, AtlasResult* result) {
    const std::span mask(faceMask, faceMask ? mesh->getFaceCount() : 0);
    const Charts charts = partitionCharts(*shaders_.core().device(), *mesh, params.maxStretch, mask, {});
    return layOut(params, *mesh, charts, coords, stride, *result);
}

bool CLightmapBuilder::buildAtlasFromSignal(const AtlasParams& params, IBaseMesh* mesh, CVector2* coords,
                                            uint32_t stride, const FaceSignal* signals, AtlasResult* result) {
    IDirect3DDevice9& device = *shaders_.core().device();
    const std::span faces(signals, mesh->getFaceCount());
    std::vector<uint8_t> mask;
    // A face without a signal gets 0.
    for (const FaceSignal& face : faces) mask.push_back(face.signal != nullptr);
    const Charts charts = partitionCharts(device, *mesh, params.maxStretch, mask, measureSignals(device, *mesh, faces));
    return layOut(params, *mesh, charts, coords, stride, *result);
}

ILightmapBuilderScene* CLightmapBuilder::createScene(float gridCellSize, uint32_t threads, IErrorSink* sink) {
    return orReport(sink, [&] { return new CLightmapBuilderScene(*this, shaders_, textures_, gridCellSize, threads); });
}

}  // namespace renderer
