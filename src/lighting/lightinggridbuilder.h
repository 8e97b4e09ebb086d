#pragma once

#include "lighting/lightinggridbuilddata.h"
#include "lighting/tarvix.h"

namespace renderer {

class CLightmapLightPoint;

// Finds out which lights reach the cells of a level's open space.
class CLightingGridBuilder {
public:
    // The polygons enclose the open space and face out of it. Throws std::runtime_error for a size or a level that
    // gives no grid.
    CLightingGridBuilder(IPolygonSource& polygons, CTarvix& tarvix, float cellSize, const CMatrix& placement);

    // `light` is its place among the lights of the bake. `progress` may be null.
    void addDirLight(uint16_t light, const CVector3& direction, IProgressCallback* progress);

    void addPointLight(uint16_t light, const CLightmapLightPoint& lamp, IProgressCallback* progress);

    const CLightingGridBuildData& data() const { return data_; }

private:
    enum class Space : uint8_t { solid, open, partial };  // partial: open, with surfaces in it

    void divide(const CBounds3D& bounds, float cellSize);
    CVector3 cellCorner(size_t cell) const;
    template <typename Cast>
    void addLight(uint16_t light, IProgressCallback* progress, Cast castSample);
    void addToList(size_t cell, const CLightingGridBuildData::CellLight& light);

    CTarvix& tarvix_;
    CLightingGridBuildData data_;
    std::vector<Space> spaces_;  // of each cell
};

}  // namespace renderer
