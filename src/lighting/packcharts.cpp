/*
 * Packs the charts of a mesh on the smallest page, with powers of two as sides, on which the
 * packer gets them all. `prepareCharts` scales each chart to texels, turns it in several ways,
 * reduces the turns to outlines by columns and sorts the charts from large to small. For each page
 * size worth a try, a fresh `PagePacker` sets one chart after the other on a `Skyline` and gives
 * up when the largest one left has no place. The packer looks at outlines alone; the points of the
 * chosen turn then give the coordinates of the faces.
 */
#include "foundation/errors.h"
#include "foundation/math.h"
#include "geomath/fitboxes.h"
#include "geomath/rasterizetriangle.h"
#include "lighting/atlas.h"

#include <numbers>
#include <numeric>
#include <optional>

namespace renderer {

namespace {

constexpr uint32_t smallestPage = 32;
constexpr uint32_t reservedCorner = 3;  // texels each way, for the faces without a chart

float cross2D(const CVector2& a, const CVector2& b) {
    return a.x * b.y - a.y * b.x;
}

// Of all triangles, three points each.
float areaOf(std::span<const CVector2> points) {
    float area = 0;
    // Absolute values let triangles of either winding add up instead of cancelling each other.
    for (size_t i = 0; i < points.size(); i += 3)
        area += std::abs(cross2D(points[i + 1] - points[i], points[i + 2] - points[i])) / 2;
    return area;
}

// The outline of a chart in texels with its border: for each column the first and the last row that it covers.
struct ChartRaster {
    struct Column {
        // Both rows are inclusive, and mean nothing unless `covered` is set.
        uint32_t bottom = 0, top = 0;
        bool covered = false;
    };

    CVector2 offset;  // from the chart's points to the raster
    uint32_t height = 0;
    uint32_t holes = 0;  // texels that the chart encloses, and nobody else can use
    uint32_t taken = 0;  // these and its own
    std::vector<Column> columns;

    uint32_t width() const { return static_cast<uint32_t>(columns.size()); }
};

// A byte for each texel: set where a triangle is read from, or no more than `border` beside that.
std::vector<uint8_t> coverChart(std::span<const CVector2> points, const CVector2& offset, uint32_t width,
                                uint32_t height, uint32_t border) {
    std::vector<uint8_t> covered(size_t{width} * height);
    const auto cover = [&](int32_t x, int32_t y) {
        // A negative sum wraps to a huge unsigned number, so one comparison with the size rejects
        // texels on either side.
        const uint32_t column = x + border, row = y + border;
        if (column < width && row < height) covered[size_t{row} * width + column] = 1;
        return false;
    };
    for (size_t i = 0; i < points.size(); i += 3) {
        const std::array corners = {points[i] + offset, points[i + 1] + offset, points[i + 2] + offset};
        rasterizeTriangle(corners[0], corners[1], corners[2], cover);
        forEachTexelAtEdges(corners, [&](int32_t x, int32_t y, const CVector3&) { cover(x, y); });
    }
    // The border is a square around each texel: first along the rows, then along the columns.
    const auto spread = [&](uint32_t lines, size_t lineStep, uint32_t length, size_t step) {
        // The line is copied first: read from the line being written, new marks would spread again
        // up to its end. With a border of 2, a texel at 5 marks 3 to 7.
        std::vector<uint8_t> before(length);
        for (uint32_t line = 0; line < lines; ++line) {
            uint8_t* const texels = covered.data() + line * lineStep;
            for (uint32_t i = 0; i < length; ++i) before[i] = texels[i * step];
            for (uint32_t i = 0; i < length; ++i) {
                if (!before[i]) continue;
                const uint32_t last = std::min(i + border, length - 1);
                for (uint32_t near = i > border ? i - border : 0; near <= last; ++near) texels[near * step] = 1;
            }
        }
    };
    spread(height, width, width, 1);
    // This pass widens what the first one marked, which turns a single texel into a square of 2 *
    // border + 1 each way.
    spread(width, 1, height, width);
    return covered;
}

ChartRaster rasterizeChart(std::span<const CVector2> points, uint32_t border) {
    constexpr float largestChart = 2048;
    CVector2 low = points[0], high = points[0];
    for (const CVector2& point : points) {
        low = minimum(low, point);
        high = maximum(high, point);
    }
    // A length of 4.2 with a border of 2 is rounded up to 5 and gets 1 + 4 more, which makes 10
    // texels.
    const float rim = 1 + 2 * static_cast<float>(border);  // texels stand at both ends of a length
    const CVector2 size = {std::ceil(high.x - low.x) + rim, std::ceil(high.y - low.y) + rim};
    // Written as a negation so that a size that is not a number fails too. Charts that are too
    // large stop here, before memory for their texels is taken.
    if (!(size.x <= largestChart && size.y <= largestChart)) throw AtlasSizeError();

    ChartRaster raster;
    raster.offset = -low;
    raster.height = static_cast<uint32_t>(size.y);
    const auto width = static_cast<uint32_t>(size.x);
    const std::vector<uint8_t> covered = coverChart(points, raster.offset, width, raster.height, border);
    for (uint32_t x = 0; x < width; ++x) {
        ChartRaster::Column column;
        uint32_t count = 0;
        for (uint32_t y = 0; y < raster.height; ++y) {
            if (!covered[size_t{y} * width + x]) continue;
            if (count++ == 0) column.bottom = y;
            column.top = y;
        }
        column.covered = count > 0;
        if (column.covered) {
            raster.taken += column.top - column.bottom + 1;
            // If the outline runs from row 2 to row 6 and 3 texels are set, the column takes 5 and
            // has 2 holes.
            raster.holes += column.top - column.bottom + 1 - count;
        }
        raster.columns.push_back(column);
    }
    return raster;
}

// A chart as it lies in one direction.
struct TurnedChart {
    std::vector<CVector2> points;  // in texels, three for each face
    ChartRaster raster;
};

struct Chart {
    std::vector<uint32_t> faces;
    float area = 0;  // in texels
    std::vector<TurnedChart> turns;
};

// The chart's points at the density that its faces want, upright along its smaller side, and no smaller than allowed.
std::vector<CVector2> layOut(IBaseMesh& mesh, const Charts& charts, const AtlasParams& params,
                             std::span<const uint32_t> faces) {
    float density = 0, areaInSpace = 0;
    std::vector<CVector2> points;
    for (const uint32_t face : faces) {
        // The most demanding face decides for the whole chart, which has one scale. Without a
        // table of densities it is 1.
        density = std::max(density, params.density ? params.density[face] : 1);
        const uint32_t* corners = mesh.getFaces() + 3 * size_t{face};
        const CVector3* vertices = mesh.getVertices();
        const CVector3& origin = vertices[corners[0]];
        areaInSpace += length(cross(vertices[corners[1]] - origin, vertices[corners[2]] - origin)) / 2;
        for (size_t corner = 0; corner < 3; ++corner) points.push_back(charts.coords[3 * size_t{face} + corner]);
    }
    const float flatArea = areaOf(points);
    // The square root turns a ratio of areas into one of lengths. With a density of 8, an area of
    // 4 in space and of 1 on the chart, the scale is 8 * 2 = 16 and the chart gets 256 texels, 64
    // for each unit of surface. A chart with next to no area would divide by zero and takes the
    // density alone.
    const float scale = density * (flatArea < 1e-6f ? 1 : std::sqrt(areaInSpace / flatArea));
    for (CVector2& point : points) point *= scale;

    CObb2D box = fitOrientedRect2D(points);
    if (box.extents.x > box.extents.y) {
        std::swap(box.extents.x, box.extents.y);
        std::swap(box.axes[0], box.axes[1]);
    }
    // Extents are half sizes. Each side is stretched on its own: with a least size of 4, a side of
    // 1 becomes four times as long. A side of almost nothing stays as it is, since its factor
    // would be enormous.
    const auto stretch = [&](float extent) {
        const float size = 2 * extent;
        return size > 1e-4f && size < params.minChartSize ? params.minChartSize / size : 1;
    };
    const CVector2 stretched = {stretch(box.extents.x), stretch(box.extents.y)};
    for (CVector2& point : points)
        point = {dot(point, box.axes[0]) * stretched.x, dot(point, box.axes[1]) * stretched.y};
    return points;
}

std::vector<Chart> prepareCharts(IBaseMesh& mesh, const Charts& charts, const AtlasParams& params) {
    std::vector<Chart> result;
    for (uint32_t face = 0; face < charts.chartOf.size(); ++face) {
        const uint32_t chart = charts.chartOf[face];
        if (chart == noChart) continue;
        // For now a chart's number is its index. Numbers that no face uses leave empty entries,
        // which have to go because `rasterizeChart` reads a first point. After that and the
        // sorting, `faces` is the link back to the mesh.
        if (chart >= result.size()) result.resize(size_t{chart} + 1);
        result[chart].faces.push_back(face);
    }
    std::erase_if(result, [](const Chart& chart) { return chart.faces.empty(); });

    const uint32_t turnCount = params.extraRotations + 1;
    for (Chart& chart : result) {
        const std::vector<CVector2> upright = layOut(mesh, charts, params, chart.faces);
        chart.area = areaOf(upright);
        for (uint32_t turn = 0; turn < turnCount; ++turn) {
            // The first turn has the angle 0 and keeps the chart upright. Three extra ones give
            // 90, 180 and 270 degrees.
            const float angle =
                2 * std::numbers::pi_v<float> * static_cast<float>(turn) / static_cast<float>(turnCount);
            const float s = std::sin(angle), c = std::cos(angle);
            std::vector<CVector2> points;
            for (const CVector2& p : upright) points.push_back({p.x * c + p.y * s, p.y * c - p.x * s});
            ChartRaster raster = rasterizeChart(points, params.border);
            chart.turns.push_back({std::move(points), std::move(raster)});
        }
    }
    // `PagePacker` depends on falling areas. Equal ones keep their order, so the same input gives
    // the same page.
    std::ranges::stable_sort(result, std::ranges::greater(), &Chart::area);
    return result;
}

struct Place {
    uint32_t x = 0, y = 0;
    uint32_t waste = 0;  // texels below the chart that nobody can use any more
};

// A page that fills up from below: of each column only the first free row is known.
class Skyline {
public:
    Skyline(uint32_t width, uint32_t height, bool reservesCorner)
        : height_(height), reservesCorner_(reservesCorner), free_(width) {}

    uint32_t width() const { return static_cast<uint32_t>(free_.size()); }

    // The place with the least waste for x from `first` to `last`; of equal ones the leftmost.
    std::optional<Place> find(const ChartRaster& chart, uint32_t first, uint32_t last) const {
        // `last` plus the chart's width must not pass the page, or `tryAt` would read beyond
        // `free_`. The waste of the best place goes along as a limit that later ones have to beat,
        // which is why the leftmost of equals stays.
        std::optional<Place> best;
        for (uint32_t x = first; x <= last; ++x) {
            const std::optional<Place> place = tryAt(chart, x, best ? best->waste : UINT32_MAX);
            if (place) best = place;
            if (best && best->waste == 0) break;
        }
        return best;
    }

    void put(const ChartRaster& chart, const Place& place) {
        for (uint32_t i = 0; i < chart.width(); ++i) {
            // Free space under the chart is given up, since a column has just one number. With a
            // `top` of 4 at row 10, the next free row is 15.
            if (chart.columns[i].covered) free_[place.x + i] = chart.columns[i].top + place.y + 1;
        }
    }

private:
    // None that wastes `limit` or more.
    std::optional<Place> tryAt(const ChartRaster& chart, uint32_t x, uint32_t limit) const {
        Place place = {x, 0, 0};
        // Lifts the chart just enough to clear all its columns: free rows 5 and 3 under bottoms 0
        // and 1 give row 5, and a waste of 0 + 3 below. The test before the subtraction keeps the
        // unsigned result from wrapping.
        for (uint32_t i = 0; i < chart.width(); ++i) {
            const ChartRaster::Column& column = chart.columns[i];
            if (!column.covered || free_[x + i] <= column.bottom + place.y) continue;
            place.y = free_[x + i] - column.bottom;
            if (place.y + chart.height > height_) return {};
        }
        // The loop checks the height only when it lifts the chart; this catches one that stays on
        // the ground and is too tall.
        if (place.y + chart.height > height_) return {};
        for (uint32_t i = 0; i < chart.width(); ++i) {
            const ChartRaster::Column& column = chart.columns[i];
            if (!column.covered) continue;
            const bool isCorner = reservesCorner_ && x + i + reservedCorner >= width();
            if (isCorner && column.top + place.y + reservedCorner > height_) return {};
            place.waste += place.y + column.bottom - free_[x + i];
            if (place.waste >= limit) return {};
        }
        return place;
    }

    uint32_t height_;
    bool reservesCorner_;
    std::vector<uint32_t> free_;
};

struct Placement {
    size_t turn = 0;
    Place place;
};

// Packs charts on one page. Looking through a whole page for each chart after each step takes most of the time, so
// places are remembered, and only what has changed since is looked at again.
class PagePacker {
public:
    // The charts are borrowed: they must outlive the packer, and come sorted from large to small.
    PagePacker(std::span<const Chart> charts, uint32_t width, uint32_t height, bool reservesCorner)
        : charts_(charts), skyline_(width, height, reservesCorner), placements_(charts.size()) {
        for (const Chart& chart : charts) known_.emplace_back(chart.turns.size());
    }

    // One for each chart; none when they do not fit.
    std::optional<std::vector<Placement>> pack() {
        std::vector<size_t> left(charts_.size());
        std::iota(left.begin(), left.end(), 0);
        while (!left.empty()) {
            const std::optional<size_t> next = chooseNext(left);
            if (!next) return {};
            const size_t chart = left[*next];
            const Placement& placement = placements_[chart];
            const ChartRaster& raster = charts_[chart].turns[placement.turn].raster;
            skyline_.put(raster, placement.place);
            changes_.push_back({placement.place.x, placement.place.x + raster.width() - 1});
            // `erase` keeps the order of the others, on which the cut by size in `chooseNext`
            // relies.
            left.erase(left.begin() + *next);
        }
        // The result is moved out, so a packer serves for one call.
        return std::move(placements_);
    }

private:
    struct Columns {
        uint32_t first, last;
    };
    // Without `seen` no search has been made yet. With it but without `place`, the chart had no
    // room at that time.
    struct KnownPlace {
        std::optional<Place> place;
        std::optional<size_t> seen;  // how many changes it knows of
    };

    // Large charts go first; among those of similar size, the one that fits best. Its place is noted.
    std::optional<size_t> chooseNext(std::span<const size_t> left) {
        constexpr float similar = 1.2f;
        constexpr size_t mostCompared = 256;  // thousands may be of one size
        std::optional<size_t> best;
        uint32_t bestScore = UINT32_MAX;
        for (size_t i = 0; i < left.size(); ++i) {
            const Chart& chart = charts_[left[i]];
            // Areas fall along the list, so the first one that is too small ends the search. Next
            // to a best chart of 120, one of 100 still competes and one of 99 does not.
            if (best && (chart.area * similar < charts_[left[*best]].area || i == mostCompared)) break;
            for (size_t turn = 0; turn < chart.turns.size(); ++turn) {
                const uint32_t holes = chart.turns[turn].raster.holes;
                // Holes count like waste, so a turn whose holes alone reach the best score needs
                // no search.
                if (holes >= bestScore) continue;
                const std::optional<Place>& place = findPlace(left[i], turn);
                if (!place || place->waste + holes >= bestScore) continue;
                bestScore = place->waste + holes;
                best = i;
                // A chart that is beaten later in the loop keeps a stale note here, which is
                // written anew before that chart is chosen.
                placements_[left[i]] = {turn, *place};
            }
            // Reached without a best one only after the first chart, the largest. Free rows only
            // rise, so a chart without a place now would not get one later, and the page has
            // failed.
            if (!best) return {};
        }
        return best;
    }

    const std::optional<Place>& findPlace(size_t chart, size_t turn) {
        const ChartRaster& raster = charts_[chart].turns[turn].raster;
        KnownPlace& known = known_[chart][turn];
        if (raster.width() > skyline_.width()) return known.place;
        const uint32_t lastX = skyline_.width() - raster.width();
        if (!known.seen) {
            known.place = skyline_.find(raster, 0, lastX);
        } else if (*known.seen < changes_.size()) {
            // All changes since the last search are joined to one range of columns. A chart 4 wide
            // touches changed columns 10 to 12 when its x is from 7 to 12; elsewhere its row and
            // its waste are as before.
            Columns changed = changes_[*known.seen];
            for (const Columns& columns : std::span(changes_).subspan(*known.seen))
                changed = {std::min(changed.first, columns.first), std::max(changed.last, columns.last)};
            const uint32_t first = changed.first >= raster.width() ? changed.first - raster.width() + 1 : 0;
            const uint32_t last = std::min(changed.last, lastX);
            // The remembered place is touched itself, so the best one may now be anywhere.
            if (known.place && known.place->x >= first && known.place->x <= last) {
                known.place = skyline_.find(raster, 0, lastX);
            } else if (const std::optional<Place> place = skyline_.find(raster, first, last)) {
                // Raised rows can lessen the waste under a chart, so a place in the range may beat
                // the remembered one. The order is that of `Skyline::find`: waste first, then the
                // leftmost.
                const auto rank = [](const Place& p) { return std::pair(p.waste, p.x); };
                if (!known.place || rank(*place) < rank(*known.place)) known.place = place;
            }
        }
        known.seen = changes_.size();
        return known.place;
    }

    std::span<const Chart> charts_;
    Skyline skyline_;
    std::vector<Placement> placements_;
    std::vector<std::vector<KnownPlace>> known_;  // for each chart and turn
    std::vector<Columns> changes_;
};

// What charts need of a page at least, whichever way each of them is turned.
struct Need {
    uint32_t width = 0, height = 0;
    uint64_t texels = 0;

    // These are lower bounds, to reject a page before the costly packing. The smallest width,
    // height and texel count of a chart may come from different turns, so a page that passes can
    // still fail.
    explicit Need(std::span<const Chart> charts) {
        for (const Chart& chart : charts) {
            const auto least = [&](auto sizeOf) {
                uint32_t smallest = UINT32_MAX;
                for (const TurnedChart& turn : chart.turns) smallest = std::min(smallest, sizeOf(turn.raster));
                return smallest;
            };
            width = std::max(width, least([](const ChartRaster& raster) { return raster.width(); }));
            height = std::max(height, least([](const ChartRaster& raster) { return raster.height; }));
            texels += least([](const ChartRaster& raster) { return raster.taken; });
        }
    }
};

}  // namespace

AtlasPage packCharts(IBaseMesh& mesh, const Charts& charts, const AtlasParams& params) {
    const std::vector<Chart> prepared = prepareCharts(mesh, charts, params);
    const bool hasOtherFaces = std::ranges::count(charts.chartOf, noChart) > 0;
    const Need need(prepared);

    AtlasPage page;
    std::vector<Placement> placements;
    for (uint32_t height = smallestPage; height <= largestPage; height *= 2) {
        for (uint32_t width = smallestPage; width <= largestPage; width *= 2) {
            const uint32_t size = width * height;
            if (width < need.width || height < need.height || size < need.texels) continue;
            // A page replaces the one found before if it has fewer texels. Of equal ones the lower
            // and wider stays, as it is tried first: 64 by 32 comes before 32 by 64.
            if (page.width && size >= page.width * page.height) continue;
            if (auto packed = PagePacker(prepared, width, height, hasOtherFaces).pack()) {
                placements = std::move(*packed);
                page.width = width;
                page.height = height;
            }
        }
    }
    // A width of 0 tells the caller that no page size was enough.
    if (!page.width) return page;

    // Faces without a chart share the middle of the reserved corner.
    const CVector2 corner = {static_cast<float>(page.width) - 1.5f, static_cast<float>(page.height) - 1.5f};
    page.coords.assign(3 * charts.chartOf.size(), corner);
    for (size_t i = 0; i < prepared.size(); ++i) {
        const auto& [turn, place] = placements[i];
        const auto& [points, raster] = prepared[i].turns[turn];
        const CVector2 start = raster.offset + CVector2{static_cast<float>(place.x), static_cast<float>(place.y)};
        // Points come in threes, in the order of `faces`: point 7 is corner 1 of the chart's face
        // 2, counted from 0.
        for (size_t point = 0; point < points.size(); ++point)
            page.coords[3 * size_t{prepared[i].faces[point / 3]} + point % 3] = start + points[point];
    }
    return page;
}

}  // namespace renderer
