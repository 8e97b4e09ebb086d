#include "foundation/packedvalues.h"
#include "lighting/lightinggrid.h"
#include "lighting/lightinggridbuilddata.h"

#include <bit>
#include <unordered_map>

namespace renderer {

namespace {

using LightList = CLightingGridBuildData::LightList;

// Colours that are this close to each other pass for one.
constexpr float sameInBox = 10.0f / 255, sameInNeighbours = 20.0f / 255;

ColorRGB colorOf(uint32_t rgbe) {
    return rgbeToColor(std::bit_cast<RgbePixel>(rgbe));
}

bool isClose(const ColorRGB& a, const ColorRGB& b, float limit) {
    const ColorRGB difference = absolute(a - b);
    return difference.r <= limit && difference.g <= limit && difference.b <= limit;
}

struct Region {
    const LightList* lights;  // null in trees of groups
    ColorRGB color;
};

// Halves the grid until the cells of each part are alike. `regionOf` gives the light of a cell by its index.
template <typename RegionOf>
class GridTreeBuilder {
public:
    GridTreeBuilder(const std::array<uint32_t, 3>& counts, RegionOf regionOf) : counts_(counts), regionOf_(regionOf) {
        add({{}, {counts[0] - 1, counts[1] - 1, counts[2] - 1}});
        const auto nodeCount = static_cast<uint32_t>(nodes.size());
        for (CLightingGrid::Node& node : nodes) {
            for (uint32_t* const child : {&node.first, &node.second}) {
                if (*child & leafFlag) *child = nodeCount + (*child & ~leafFlag);
            }
        }
    }

    std::vector<CLightingGrid::Node> nodes;
    std::vector<Region> leaves;

private:
    static constexpr uint32_t leafFlag = 1u << 31;  // until the number of nodes is known

    uint32_t addLeaf(const Region& region) {
        leaves.push_back(region);
        return static_cast<uint32_t>(leaves.size() - 1) | leafFlag;
    }

    uint32_t add(const CellRange& box) {
        Region common = regionOf_(indexOf(box.first[0], box.first[1], box.first[2]));
        if (isUniform(box, common)) return addLeaf(common);

        const std::array size = {box.last[0] - box.first[0], box.last[1] - box.first[1], box.last[2] - box.first[2]};
        const uint16_t axis = size[0] > size[1] && size[0] > size[2]    ? 0
                              : size[1] >= size[0] && size[1] > size[2] ? 1
                                                                        : 2;
        const uint32_t split = box.first[axis] + size[axis] / 2 + 1;
        CellRange below = box, above = box;
        below.last[axis] = split - 1;
        above.first[axis] = split;
        const size_t index = nodes.size();
        nodes.push_back({0, 0, static_cast<uint16_t>(split), axis});
        const uint32_t first = add(below), second = add(above);
        if (first & second & leafFlag) {
            const Region a = leaves[leaves.size() - 2], b = leaves.back();
            if (a.lights == b.lights && isClose(a.color, b.color, sameInNeighbours)) {
                nodes.pop_back();
                leaves.resize(leaves.size() - 2);
                return addLeaf({a.lights, (a.color + b.color) * 0.5f});
            }
        }
        nodes[index].first = first;
        nodes[index].second = second;
        return static_cast<uint32_t>(index);
    }

    // Leaves the average colour in `common`.
    bool isUniform(const CellRange& box, Region& common) const {
        ColorRGB sum;
        float count = 0;
        bool sameLights = true;
        forEachCell(box, [&](const Region& region) {
            sameLights = sameLights && region.lights == common.lights;
            sum += region.color;
            ++count;
        });
        common.color = sum / count;
        bool close = sameLights;
        if (close) {
            forEachCell(box,
                        [&](const Region& region) { close = close && isClose(region.color, common.color, sameInBox); });
        }
        return close || count == 1;
    }

    template <typename Visit>
    void forEachCell(const CellRange& box, Visit visit) const {
        for (uint32_t z = box.first[2]; z <= box.last[2]; ++z) {
            for (uint32_t y = box.first[1]; y <= box.last[1]; ++y) {
                for (uint32_t x = box.first[0]; x <= box.last[0]; ++x) visit(regionOf_(indexOf(x, y, z)));
            }
        }
    }
    size_t indexOf(uint32_t x, uint32_t y, uint32_t z) const { return (size_t{z} * counts_[1] + y) * counts_[0] + x; }

    std::array<uint32_t, 3> counts_;
    RegionOf regionOf_;
};

std::string packLightList(const LightList& list, bool withShares) {
    std::string bytes;
    const auto add16 = [&](size_t value) {
        bytes += static_cast<char>(value);
        bytes += static_cast<char>(value >> 8);
    };
    add16(list.size());
    for (const auto& entry : list) {
        add16(entry.light);
        bytes += static_cast<char>(entry.shadowMask);
    }
    if (withShares)
        for (const auto& entry : list) bytes += static_cast<char>(entry.share);
    return bytes;
}

// Packed lists, one behind the other. A list may also lie within others. There can be tens of thousands, so that each
// is looked up by its beginning.
class LightListPool {
public:
    const std::string& bytes() const { return bytes_; }

    // The first place of a list. One that is nowhere is added.
    uint32_t findOrAdd(const std::string& list) {
        for (const uint32_t place : places_[list.substr(0, keySize)])
            if (bytes_.compare(place, list.size(), list) == 0) return place;
        const auto end = static_cast<uint32_t>(bytes_.size());
        bytes_ += list;
        for (; known_ + keySize <= bytes_.size(); ++known_) places_[bytes_.substr(known_, keySize)].push_back(known_);
        return end;
    }

private:
    // The number of lights and the first one. Only the empty list is shorter, and comes before all others.
    static constexpr size_t keySize = 5;

    std::string bytes_;
    std::unordered_map<std::string, std::vector<uint32_t>> places_;  // by the bytes that stand there
    uint32_t known_ = 0;                                             // how many places it has
};

}  // namespace

CLightingGrid::CLightingGrid(const CLightingGridBuildData& data, std::span<const uint32_t> lightIdentifiers)
    : lights_(lightIdentifiers.begin(), lightIdentifiers.end()),
      origin_(data.origin),
      cellSize_(data.cellSize),
      cellCounts_(data.cellCounts),
      lightListCount_(static_cast<uint32_t>(data.lightLists.size())) {
    for (const auto& [channel, colors] : data.layers) {
        GridTreeBuilder tree(cellCounts_, [&](size_t cell) { return Region{nullptr, colorOf(colors[cell])}; });
        Group& group = groups_.emplace_back(Group{channel, std::move(tree.nodes), {}});
        for (const Region& leaf : tree.leaves) group.colors.push_back(packColor(leaf.color));
    }

    LightListPool pool;
    std::map<const LightList*, uint32_t> references;
    for (const auto& [list, cellCount] : data.lightLists) {
        const bool withShares = std::ranges::any_of(list, [](const auto& entry) { return entry.shadowMask != 255; });
        references[&list] = pool.findOrAdd(packLightList(list, withShares)) | (withShares ? listHasShares : 0);
    }
    lightLists_.assign(pool.bytes().begin(), pool.bytes().end());

    GridTreeBuilder tree(cellCounts_, [&](size_t index) {
        const CLightingGridBuildData::Cell& cell = data.cells[index];
        return Region{cell.lights, colorOf(cell.skyColor) + colorOf(cell.indirectColor)};
    });
    nodes_ = std::move(tree.nodes);
    for (const Region& leaf : tree.leaves) leaves_.push_back({references.at(leaf.lights), packColor(leaf.color)});
}

}  // namespace renderer
