/*
 * Finds out for the cells of a grid over a level which lights, sky and bounced light reach them.
 * The constructor cuts the level's bounds into cells, sorts these into solid, open and partial
 * ones, and gives all but the solid ones the same empty list of lights. A light then casts its
 * rays, waits for them in flush, and moves the cells it reaches to longer lists, which `data_`
 * holds once however many cells share them. Sky and bounced light write colours straight into
 * cells or layers. Solid cells get no rays.
 */
#include "lighting/lightinggridbuilder.h"

#include "foundation/errors.h"
#include "geomath/boxes.h"
#include "geomath/boxtests.h"
#include "geomath/bsptree.h"
#include "geomath/bsptreetests.h"
#include "geomath/sampling.h"
#include "lighting/countedprogress.h"
#include "lighting/lightinggrid.h"
#include "lighting/lightmaplight.h"
#include "lighting/photonmap.h"

#include <bit>

namespace renderer {

namespace {

constexpr float sunDistance = 10000;

CBSPVolume buildOpenSpace(IPolygonSource& polygons) {
    std::vector<std::span<const uint32_t>> faces;
    for (uint32_t i = 0; i < polygons.getFaceCount(); ++i) {
        faces.emplace_back(polygons.getFace(i), polygons.getCornerCount(i));
    }
    return buildBspVolume({polygons.getVertices(), polygons.getVertexCount()}, faces);
}

// What the rays of a cell find.
struct CellLighting {
    uint8_t shadowMask = 0;
    uint16_t share = 0;  // the sum over its eighths, in 32nds
};

// Made with new for one ray and gone after `finish`, which must therefore run just once. The cell
// and the progress must outlive it.
struct SampleResult final : CTarvix::CIntersectionResult {
    SampleResult(CellLighting& cell, uint8_t eighths, CCountedProgress& progress)
        : cell(cell), eighths(eighths), progress(progress) {}
    void finish(const CRay3D&, float opacity) override {
        const std::unique_ptr<SampleResult> self(this);  // the progress may throw
        const int count = std::popcount(eighths);
        if (opacity >= 0.9f) {
            cell.shadowMask |= eighths;
        } else {
            // An opacity of 0.25 becomes 8 of 32 and leaves 24; a ray for all eight eighths then
            // adds 192.
            cell.share = static_cast<uint16_t>(cell.share + (32 - truncToInt(opacity * 32 + 0.5f)) * count);
        }
        progress.countDone(static_cast<uint64_t>(count));
    }

    CellLighting& cell;
    uint8_t eighths;  // a bit for each that the ray stands for
    CCountedProgress& progress;
};

}  // namespace

CLightingGridBuilder::CLightingGridBuilder(IPolygonSource& polygons, CTarvix& tarvix, float cellSize,
                                           const CMatrix& placement)
    : tarvix_(tarvix) {
    if (polygons.getVertexCount() == 0) throw gen_exception("the level has no open space");
    const CBSPVolume space = buildOpenSpace(polygons);
    std::vector<CVector3> vertices(polygons.getVertices(), polygons.getVertices() + polygons.getVertexCount());
    const CBounds3D bounds = boundsFromPoints(vertices);
    // Asked while the bounds are still in the tree's space. The point lies as far beyond the upper
    // corner as the level is large: at 20 for one from 0 to 10.
    isOpenBeyond_ = treeSearchSphere(space.tree, {bounds.max + (bounds.max - bounds.min), 0.001f});
    // Only the vertices move. The tree stays in the source's space, which is why findSpaces gets
    // the inverse placement.
    for (CVector3& vertex : vertices) vertex = transformPoint(vertex, placement);
    divide(boundsFromPoints(vertices), cellSize);

    data_.cells.resize(spaces_.size());
    findSpaces(space.tree, invertRigidMatrix(placement));
    darken();
}

// Takes all lights back but leaves the spaces and colours. The cells' old pointers die with the
// cleared map, so each is set anew.
void CLightingGridBuilder::darken() {
    data_.lights.clear();
    data_.lightLists.clear();
    // Map keys keep their address while others come and go, so cells may point at them. The count
    // starts at 0.
    auto& [unlit, count] = *data_.lightLists.try_emplace({}).first;
    for (size_t cell = 0; cell < spaces_.size(); ++cell) {
        data_.cells[cell].lights = spaces_[cell] == Space::solid ? nullptr : &unlit;
        count += spaces_[cell] != Space::solid;
    }
}

void CLightingGridBuilder::findSpaces(const CBSPTree& openSpace, const CMatrix& toSource) {
    // Most cells lie far from any surface: whole blocks are ruled out at once.
    constexpr uint32_t blockEdge = 5;
    tarvix::ISystem& rays = tarvix_.system();
    forEachBlock(blockEdge, [&](const CVector3& middle, std::span<const size_t> cells) {
        const bool crowded = rays.testBox(middle, data_.cellSize * float{blockEdge});
        for (const size_t cell : cells) {
            const CVector3 center = cellCenter(cell);
            // The centre alone decides: a cell whose centre lies outside the open space keeps the
            // value it had, even if a corner of it is open.
            if (!treeSearchSphere(openSpace, {transformPoint(center, toSource), 0.001f})) continue;
            spaces_[cell] = crowded && rays.testBox(center, data_.cellSize) ? Space::partial : Space::open;
        }
    });
}

void CLightingGridBuilder::divide(const CBounds3D& bounds, float cellSize) {
    if (!(cellSize > 0)) throw gen_exception("the cells of a lighting grid need a size");
    data_.origin = bounds.min;
    uint64_t total = 1;
    for (size_t axis = 0; axis < 3; ++axis) {
        // Rounded up, then the cells shrink to fill the bounds: 10 units at a wanted size of 3
        // give 4 cells of 2.5. There are at least 2 along each axis.
        const float size = bounds.max[axis] - bounds.min[axis], count = std::max(std::ceil(size / cellSize), 2.0f);
        if (!(size > 0)) throw gen_exception("the level is flat");
        // Comes before the conversion, which is undefined for a float beyond the integer's range.
        if (!(count <= CLightingGrid::mostCellsOnAxis)) throw gen_exception("the lighting grid has too many cells");
        data_.cellCounts[axis] = static_cast<uint32_t>(count);
        data_.cellSize[axis] = size / count;
        total *= data_.cellCounts[axis];
    }
    if (total > CLightingGrid::mostCells) throw gen_exception("the lighting grid has too many cells");
    spaces_.resize(total);
}

CVector3 CLightingGridBuilder::cellCorner(size_t cell) const {
    const auto& [width, height, depth] = data_.cellCounts;
    // x runs first, then y, then z: in a grid 4 wide and 3 high, cell 17 is at 1, 1, 1.
    const CVector3 place = {static_cast<float>(cell % width), static_cast<float>(cell / width % height),
                            static_cast<float>(cell / width / height)};
    return data_.origin + eachComponent([](float a, float b) { return a * b; }, place, data_.cellSize);
}

CVector3 CLightingGridBuilder::cellCenter(size_t cell) const {
    return cellCorner(cell) + data_.cellSize * 0.5f;
}

// visit(middle, cells) for each block of `edge` cells along each axis. The last ones reach beyond the grid.
template <typename Visit>
void CLightingGridBuilder::forEachBlock(uint32_t edge, Visit visit) const {
    const auto& [width, height, depth] = data_.cellCounts;
    std::vector<size_t> cells;
    for (uint32_t z = 0; z < depth; z += edge) {
        for (uint32_t y = 0; y < height; y += edge) {
            for (uint32_t x = 0; x < width; x += edge) {
                cells.clear();
                for (uint32_t i = 0; i < edge * edge * edge; ++i) {
                    const uint32_t cellX = x + i % edge, cellY = y + i / edge % edge, cellZ = z + i / edge / edge;
                    if (cellX < width && cellY < height && cellZ < depth)
                        cells.push_back((size_t{cellZ} * height + cellY) * width + cellX);
                }
                // cells[0] is the block's lowest corner, which always lies in the grid, so the
                // list is never empty here. The list is reused: the span holds only during the
                // visit.
                visit(cellCorner(cells[0]) + data_.cellSize * (static_cast<float>(edge) / 2), std::span(cells));
            }
        }
    }
}

void CLightingGridBuilder::addDirLight(uint16_t light, const CVector3& direction, IProgressCallback* progress) {
    const auto& [width, height, depth] = data_.cellCounts;
    const CellRange everywhere = {{}, {width - 1, height - 1, depth - 1}};
    addLight(light, everywhere, progress, [&](SampleResult* result, const CVector3&, const CVector3& place) {
        tarvix_.castShadow(result, {place, -direction}, sunDistance, nullptr, tarvix::ITarvix::none,
                           tarvix::ITarvix::fromSurface);
    });
}

void CLightingGridBuilder::addPointLight(uint16_t light, const CLightmapLightPoint& lamp, IProgressCallback* progress) {
    // Things that move get light only where it is stronger than what surfaces store.
    const float excess = averageColor(lamp.description().color) * 25.5f - 1;
    const float reach = excess > 0 ? lamp.radius() * std::sqrt(excess) : 0;
    CellRange reached;
    for (size_t axis = 0; axis < 3; ++axis) {
        const float middle = (lamp.position()[axis] - data_.origin[axis]) / data_.cellSize[axis],
                    cells = reach / data_.cellSize[axis] + 1, last = static_cast<float>(data_.cellCounts[axis] - 1);
        // Clamped before the conversion, as a lamp may lie outside the grid. For one at 10.4 with
        // a reach of 3 cells, 6 to 14 are taken.
        reached.first[axis] = static_cast<uint32_t>(std::clamp(middle - cells, 0.0f, last));
        reached.last[axis] = static_cast<uint32_t>(std::clamp(middle + cells, 0.0f, last));
    }
    addLight(light, reached, progress, [&](SampleResult* result, const CVector3& center, const CVector3& place) {
        // A cell more on each side, so that the light does not end within one.
        const float gap = sqDistPointAabb(lamp.position(), {center, data_.cellSize});
        // Every path must finish the result or hand it to a ray, since it frees itself and counts
        // its progress there. An opacity of 1 means shadow.
        if (reach == 0 || gap > reach * reach) return result->finish({}, 1);
        const CVector3 way = place - lamp.position();
        const float distance = length(way);
        if (distance == 0) return result->finish({}, 0);
        const CVector3 direction = way / distance;
        if (averageColor(lamp.colorTowards(direction)) < weakestLight) return result->finish({}, 1);
        tarvix_.castShadow(result, {lamp.position(), direction}, distance, nullptr, tarvix::ITarvix::none,
                           tarvix::ITarvix::fromLight);
    });
}

void CLightingGridBuilder::addSky(const SkyQuery& querySky, IProgressCallback* progress) {
    constexpr uint32_t blockEdge = 2;  // asking takes long, and the sky changes little
    CCountedProgress counted(progress, spaces_.size());
    forEachBlock(blockEdge, [&](const CVector3& middle, std::span<const size_t> cells) {
        if (std::ranges::any_of(cells, [&](size_t cell) { return spaces_[cell] != Space::solid; })) {
            const uint32_t color = packColor(querySky(middle, {0, -1, 0}) + querySky(middle, {0, 1, 0}));
            for (const size_t cell : cells) data_.cells[cell].skyColor = color;
        }
        counted.countDone(cells.size());
    });
}

namespace {

// The light that a surface sends back to the middle of a cell.
struct IndirectResult final : CTarvix::CNearestIntersectionResult {
    IndirectResult(const CGIData& photons, ColorRGB& sum) : photons(photons), sum(sum) {}
    void hit(const CRay3D& ray, const Surface& surface) override {
        const ColorRGB arriving =
            photons.gatherPhotons(ray.origin + ray.direction * surface.distance, surface.normal,
                                  surface.object.getGatherRadius(), true, Photon::ofGridLight, Photon::ofGridLight);
        // The direction points downwards, so -y is the cosine to the vertical: light from straight
        // below counts most.
        sum += surface.color * arriving * -ray.direction.y;
        delete this;
    }
    void miss(const CRay3D&) override { delete this; }

    const CGIData& photons;
    ColorRGB& sum;
};

}  // namespace

void CLightingGridBuilder::addIndirectLight(uint32_t channel, uint32_t rayCount, const CGIData& photons,
                                            IProgressCallback* progress) {
    constexpr float farthest = 1000;
    // The results keep references into this, so it must not change its size while rays are under
    // way.
    std::vector<ColorRGB> sums(spaces_.size());
    CCountedProgress counted(progress, spaces_.size());
    // Declared after the sums and the progress, so it is destroyed before them when an exception
    // leaves the function.
    const CTarvix::CancelOnExit guard(tarvix_);
    for (size_t cell = 0; cell < spaces_.size(); ++cell) {
        for (uint32_t i = 0; i < rayCount && spaces_[cell] != Space::solid; ++i) {
            const CVector3 direction = randomDirectionAbove(random_, {0, -1, 0});  // what lies below shines up
            tarvix_.castNearest(new IndirectResult(photons, sums[cell]), {cellCenter(cell), direction}, farthest);
        }
        counted.countDone();
    }
    tarvix_.flush();

    // Channel 0 belongs to the cells themselves, any other to a layer, which starts out with 0 for
    // each cell.
    std::vector<uint32_t>* const layer = channel ? &data_.layers[channel] : nullptr;
    if (layer) layer->resize(spaces_.size());
    for (size_t cell = 0; cell < spaces_.size(); ++cell) {
        if (spaces_[cell] == Space::solid || rayCount == 0) continue;
        uint32_t& color = layer ? (*layer)[cell] : data_.cells[cell].indirectColor;
        color = packColor(sums[cell] / static_cast<float>(rayCount));
    }
}

// castSample(result, middle of the cell, place) for each sample of the open cells in a range. The others are dark.
template <typename Cast>
void CLightingGridBuilder::addLight(uint16_t light, const CellRange& range, IProgressCallback* progress,
                                    Cast castSample) {
    // Noted even if it reaches no cell. Lights are appended to the lists, so these follow the
    // order of the calls.
    data_.lights.push_back(light);
    std::vector<size_t> cells;
    for (uint32_t z = range.first[2]; z <= range.last[2]; ++z)
        for (uint32_t y = range.first[1]; y <= range.last[1]; ++y)
            for (uint32_t x = range.first[0]; x <= range.last[0]; ++x) {
                const size_t cell = (size_t{z} * data_.cellCounts[1] + y) * data_.cellCounts[0] + x;
                if (spaces_[cell] != Space::solid) cells.push_back(cell);
            }

    std::vector<CellLighting> lighting(cells.size());
    CCountedProgress counted(progress, uint64_t{8} * cells.size());
    const CTarvix::CancelOnExit guard(tarvix_);
    for (size_t i = 0; i < cells.size(); ++i) {
        const CVector3 corner = cellCorner(cells[i]), center = cellCenter(cells[i]), quarter = data_.cellSize * 0.25f;
        const auto cast = [&](const CVector3& place, uint8_t eighths) {
            castSample(new SampleResult(lighting[i], eighths, counted), center, place);
        };
        if (spaces_[cells[i]] == Space::open) {
            // No surface within: one ray for the centre speaks for all eight eighths.
            cast(center, 255);
            continue;
        }
        for (uint32_t eighth = 0; eighth < 8; ++eighth) {
            // Centres of the eighths, numbered as queries of the finished grid number them: eighth
            // 5 lies at 3/4, 1/4, 3/4 of the cell.
            const CVector3 offset = {quarter.x * (eighth & 1 ? 3.0f : 1.0f), quarter.y * (eighth & 2 ? 3.0f : 1.0f),
                                     quarter.z * (eighth & 4 ? 3.0f : 1.0f)};
            cast(corner + offset, static_cast<uint8_t>(1 << eighth));
        }
    }
    tarvix_.flush();

    // For this light only: lists may be erased on the way, and a later light must not meet
    // pointers or iterators to them.
    ListSteps steps;
    for (size_t i = 0; i < cells.size(); ++i) {
        const auto& [mask, sum] = lighting[i];
        const int reached = 8 - std::popcount(mask);
        // The average over the lit eighths, not over all: with two in shadow, five clear and one
        // at half opacity it is 176 / 6, so 29.
        const auto share = static_cast<uint8_t>(reached ? sum / reached : 0);
        if (share) addToList(cells[i], {light, mask, share}, steps);
    }
}

// Moves a cell to the list that is its old one plus this light. The copy and the search happen
// once for each pair of old list and light; later cells reuse the step. The cell must not be
// solid, as those have no list.
void CLightingGridBuilder::addToList(size_t cell, const CLightingGridBuildData::CellLight& light, ListSteps& steps) {
    const CLightingGridBuildData::LightList*& lights = data_.cells[cell].lights;
    const auto [step, isNew] = steps.try_emplace({lights, light});
    auto& [previous, next] = step->second;
    if (isNew) {
        CLightingGridBuildData::LightList longer = *lights;
        longer.push_back(light);
        previous = data_.lightLists.find(*lights);
        next = data_.lightLists.try_emplace(std::move(longer)).first;
    }
    ++next->second;
    lights = &next->first;
    // Comes last, when the cell no longer points at the old list. If 60 of 100 cells on a list
    // leave it, its count falls to 40 and it stays.
    if (--previous->second == 0) data_.lightLists.erase(previous);
}

}  // namespace renderer
