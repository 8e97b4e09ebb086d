/*
 * Turns the light baked for single cells into compact trees. One builder template serves the
 * layers of groups, where just colours count, and the main tree, where cells must also share a
 * light list to be joined. It divides from the top and joins similar leaves again on the way back
 * up. The grid's constructor packs the light lists into one pool of bytes before it makes the main
 * leaves, as these hold offsets into that pool.
 */
#include "foundation/errors.h"
#include "foundation/packedvalues.h"
#include "lighting/lightinggrid.h"
#include "lighting/lightinggridbuilddata.h"

#include <bit>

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
    const LightList* lights;  // null within walls, and in trees of groups
    ColorRGB color;
};

// Halves the grid until the cells of each part are alike. `regionOf` gives the light of a cell by its index.
template <typename RegionOf>
class GridTreeBuilder {
public:
    GridTreeBuilder(const std::array<uint32_t, 3>& counts, RegionOf regionOf) : counts_(counts), regionOf_(regionOf) {
        // Boxes include their last cell, so each count must be at least 1. A grid that is alike
        // throughout gives no nodes and one leaf.
        add({{}, {counts[0] - 1, counts[1] - 1, counts[2] - 1}});
        const auto nodeCount = static_cast<uint32_t>(nodes.size());
        // Leaves are numbered on from the nodes: with 3 nodes, leaf 2 becomes child 5. This has to
        // wait for the whole tree, since joining takes nodes away again.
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
        // The longest side is cut; among equal ones, that of the later axis.
        const uint16_t axis = size[0] > size[1] && size[0] > size[2]    ? 0
                              : size[1] >= size[0] && size[1] > size[2] ? 1
                                                                        : 2;
        // A box that gets here has several cells, so its longest size is at least 1 and neither
        // half is empty: cells 0 to 4 split at 3 into 0 to 2 and 3 to 4.
        const uint32_t split = box.first[axis] + size[axis] / 2 + 1;
        CellRange below = box, above = box;
        below.last[axis] = split - 1;
        above.first[axis] = split;
        // An index, as the recursion may reallocate `nodes`.
        const size_t index = nodes.size();
        nodes.push_back({0, 0, static_cast<uint16_t>(split), axis});
        const uint32_t first = add(below), second = add(above);
        // Halves that are both leaves have left no nodes behind, so this node is the last one and
        // theirs are the last two leaves. The joined leaf may be joined again one level up.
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
        // Colours are compared with the average, not with each other: reds of 0.50 and 0.56 pass,
        // being 0.03 from their mean.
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
        // A single cell passes whatever its colour, or the division would not end.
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
    // Widened first, so that large grids don't overflow 32 bits. With counts of 4, 3 and 2, cell
    // (1, 2, 1) has index 21.
    size_t indexOf(uint32_t x, uint32_t y, uint32_t z) const { return (size_t{z} * counts_[1] + y) * counts_[0] + x; }

    std::array<uint32_t, 3> counts_;
    RegionOf regionOf_;
};

// As a leaf finds it in the pool: with all lights that were asked.
std::string packLightList(const LightList& list, std::span<const uint16_t> lights) {
    // For lights 3 and 7, of which the list has 7 with mask 1 and share 200, the bytes are 2 0, 3
    // 0 255, 7 0 1, then the shares 0 200.
    std::string bytes, shares;
    const auto add16 = [&](size_t value) {
        bytes += static_cast<char>(value);
        bytes += static_cast<char>(value >> 8);
    };
    add16(lights.size());
    // One pass suffices because the list keeps the order of `lights`; an entry out of order would
    // hold up those after it.
    for (auto next = list.begin(); const uint16_t light : lights) {
        const bool isReached = next != list.end() && next->light == light;
        add16(light);
        bytes += static_cast<char>(isReached ? next->shadowMask : 255);
        shares += static_cast<char>(isReached ? next->share : 0);
        next += isReached;
    }
    return list.empty() ? bytes : bytes + shares;
}

}  // namespace

CLightingGrid::CLightingGrid(const CLightingGridBuildData& data, std::span<const uint32_t> lightIdentifiers)
    : lights_(lightIdentifiers.begin(), lightIdentifiers.end()),
      origin_(data.origin),
      cellSize_(data.cellSize),
      cellCounts_(data.cellCounts) {
    for (const auto& [channel, colors] : data.layers) {
        GridTreeBuilder tree(cellCounts_, [&](size_t cell) { return Region{nullptr, colorOf(colors[cell])}; });
        Group& group = groups_.emplace_back(Group{channel, std::move(tree.nodes), {}});
        for (const Region& leaf : tree.leaves) group.colors.push_back(packColor(leaf.color));
    }

    // Without a light, open space is like a wall.
    const auto listOf = [&](const CLightingGridBuildData::Cell& cell) {
        return data.lights.empty() ? nullptr : cell.lights;
    };
    std::map<const LightList*, uint32_t> references;
    const auto addList = [&](const LightList* list, const std::string& packed, uint32_t flags) {
        // Keeps offsets below the flag that is combined with them.
        if (lightLists_.size() + packed.size() > listHasShares)
            throw gen_exception("the lighting grid has too many regions and lights");
        references[list] = static_cast<uint32_t>(lightLists_.size()) | flags;
        lightLists_.insert(lightLists_.end(), packed.begin(), packed.end());
    };
    if (std::ranges::any_of(data.cells, [&](const auto& cell) { return !listOf(cell); }))
        addList(nullptr, packLightList({}, {}), 0);
    // Lists are told apart by address, so cells must point to the keys of this map. A list without
    // cells is left out; a leaf that named it would make the lookup below throw.
    for (const auto& [list, cellCount] : data.lightLists)
        if (!data.lights.empty() && cellCount > 0)
            addList(&list, packLightList(list, data.lights), list.empty() ? 0 : listHasShares);
    lightListCount_ = static_cast<uint32_t>(references.size());

    GridTreeBuilder tree(cellCounts_, [&](size_t index) {
        const CLightingGridBuildData::Cell& cell = data.cells[index];
        return Region{listOf(cell), colorOf(cell.skyColor) + colorOf(cell.indirectColor)};
    });
    nodes_ = std::move(tree.nodes);
    for (const Region& leaf : tree.leaves) leaves_.push_back({references.at(leaf.lights), packColor(leaf.color)});
}

}  // namespace renderer
