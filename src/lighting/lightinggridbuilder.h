#pragma once

#include "foundation/random.h"
#include "geomath/bsptree.h"
#include "lighting/lightinggrid.h"
#include "lighting/lightinggridbuilddata.h"
#include "lighting/tarvix.h"

#include <functional>

namespace renderer {

class CGIData;
class CLightmapLightPoint;

// Finds out which lights reach the cells of a level's open space.
class CLightingGridBuilder {
public:
    // The polygons enclose the open space and face out of it. Throws std::runtime_error for a size or a level that
    // gives no grid.
    CLightingGridBuilder(IPolygonSource& polygons, CTarvix& tarvix, float cellSize, const CMatrix& placement);

    // Whether the polygons face inwards: then all that is beyond them counts as open.
    bool isOpenBeyond() const { return isOpenBeyond_; }

    // Forgets the lights.
    void darken();
    // `light` is its place among the lights of the bake. `progress` may be null.
    void addDirLight(uint16_t light, const CVector3& direction, IProgressCallback* progress);

    void addPointLight(uint16_t light, const CLightmapLightPoint& lamp, IProgressCallback* progress);

    // Answers what light arrives at a point from the half sphere around a direction.
    using SkyQuery = std::function<ColorRGB(const CVector3& position, const CVector3& direction)>;
    void addSky(const SkyQuery& querySky, IProgressCallback* progress);

    // Light that bounced, from `rayCount` directions for each cell. Channel 0 gives the grid its own colours, others a
    // group.
    void addIndirectLight(uint32_t channel, uint32_t rayCount, const CGIData& photons, IProgressCallback* progress);

    const CLightingGridBuildData& data() const { return data_; }

private:
    enum class Space : uint8_t { solid, open, partial };  // partial: open, with surfaces in it

    void divide(const CBounds3D& bounds, float cellSize);
    void findSpaces(const CBSPTree& openSpace, const CMatrix& toSource);
    CVector3 cellCorner(size_t cell) const;
    CVector3 cellCenter(size_t cell) const;
    template <typename Visit>
    void forEachBlock(uint32_t edge, Visit visit) const;
    template <typename Cast>
    void addLight(uint16_t light, const CellRange& range, IProgressCallback* progress, Cast castSample);
    // From a list, by what a light adds to it, to the longer one. Most cells take the same steps.
    using ListPlace = decltype(CLightingGridBuildData::lightLists)::iterator;
    using ListSteps = std::map<std::pair<const CLightingGridBuildData::LightList*, CLightingGridBuildData::CellLight>,
                               std::pair<ListPlace, ListPlace>>;
    void addToList(size_t cell, const CLightingGridBuildData::CellLight& light, ListSteps& steps);

    CTarvix& tarvix_;
    CLightingGridBuildData data_;
    std::vector<Space> spaces_;  // of each cell
    bool isOpenBeyond_;
    RandomGenerator random_;
};

}  // namespace renderer
