#pragma once

#include "norvane/lighting.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

namespace renderer {

struct CLightingGridBuildData;

// Cells of the grid, both ends included.
struct CellRange {
    std::array<uint32_t, 3> first, last;
};

// The baked light of a level's open space. Cells that are alike are one leaf of a tree; the light of each lighting
// channel that bounces has a tree of its own, a group.
class CLightingGrid final : public ILightingGrid {
public:
    // Below `split` along `axis` lie the cells of the first child. Children count as in a CABTree: nodes, then leaves.
    struct Node {
        uint32_t first, second;
        uint16_t split, axis;
    };
    struct Leaf {
        uint32_t lightList;  // place in the pool; the highest bit is set when shares follow the entries
        uint32_t color;      // RGBE
    };
    struct Group {
        uint32_t channel;
        std::vector<Node> nodes;
        std::vector<uint32_t> colors;  // of the leaves, RGBE
    };
    // How much of a leaf a light reaches: a bit for each eighth that lies in its shadow, and the share of the rest.
    struct LeafLight {
        uint32_t light;  // index into `lightIdentifiers`
        uint8_t shadowMask;
        float share;
    };

    // None is finer: nodes split at 16 bits.
    static constexpr uint32_t mostCellsOnAxis = 0xFFFF, mostCells = 0x7FFFFFFF;

    explicit CLightingGrid(IReadStream& stream);  // throws read_error
    CLightingGrid(const CLightingGridBuildData& data, std::span<const uint32_t> lightIdentifiers);

    // ILightingGrid
    void* query(uint32_t wanted) override { return wanted == ILightingGrid::id ? this : nullptr; }
    void write(IWOStream* stream) override;
    void getCellCounts(uint32_t* x, uint32_t* y, uint32_t* z) override;
    uint32_t getNodeCount() override { return static_cast<uint32_t>(nodes_.size()); }
    uint32_t getLightCount() override { return static_cast<uint32_t>(lights_.size()); }
    uint32_t getLightListCount() override { return lightListCount_; }
    uint32_t getMemorySize() override;
    uint32_t getGroupCount() override { return static_cast<uint32_t>(groups_.size()); }
    uint32_t getGroupId(uint32_t group) override;
    uint32_t getGroupMemorySize(uint32_t group) override;

    // The scene finds its lights by these.
    std::span<const uint32_t> lightIdentifiers() const { return lights_; }
    std::span<const Group> groups() const { return groups_; }
    const CVector3& origin() const { return origin_; }
    const CVector3& cellSize() const { return cellSize_; }
    const std::array<uint32_t, 3>& cellCounts() const { return cellCounts_; }

    std::span<const Node> nodes() const { return nodes_; }
    const Leaf& leaf(uint32_t index) const { return leaves_[index]; }
    template <typename Visit>
    void forEachLight(const Leaf& leaf, Visit&& visit) const;  // visit(LeafLight)

    // visit(index of the leaf, its part of the range): of the main tree, and of a group's.
    template <typename Visit>
    void forEachLeaf(const CellRange& range, Visit&& visit) const {
        walk(nodes_, 0, range, visit);
    }
    template <typename Visit>
    static void forEachLeaf(const Group& group, const CellRange& range, Visit&& visit) {
        walk(group.nodes, 0, range, visit);
    }

private:
    template <typename Visit>
    static void walk(std::span<const Node> nodes, uint32_t index, const CellRange& range, Visit& visit);

    // A list in the pool: the number of its lights, the entries, and a byte for the share of each where the reference
    // says so. An entry is the light's index and its mask.
    static constexpr uint32_t listHasShares = 0x80000000, lightCountSize = 2, lightEntrySize = 3;
    void checkLightLists() const;

    std::vector<uint32_t> lights_;
    CVector3 origin_, cellSize_;
    std::array<uint32_t, 3> cellCounts_{};
    uint32_t lightListCount_ = 0;
    std::vector<uint8_t> lightLists_;
    std::vector<Node> nodes_;
    std::vector<Leaf> leaves_;
    std::vector<Group> groups_;
};

// The light around a box: sums over the volume of what it touches, to be divided by `volume`. One object serves many
// queries.
struct LightingGridQuery {
    struct Reach {
        float reached = 0, lit = 0;  // volumes: what the light could reach, and what of that it does
    };

    struct TouchedLeaf {
        const CLightingGrid::Leaf* leaf;
        CBounds3D box;
        float volume;
    };

    std::vector<Reach> lights;  // for each of the grid's lights
    ColorRGB color;
    float volume = 0;
    std::vector<TouchedLeaf> leaves;  // kept for the next query, which needs their memory
};
void queryLightingGridObb(const CLightingGrid& grid, const CObb3D& box, LightingGridQuery& result);

struct LightingGridGroupQuery {
    ColorRGB color;
    float volume = 0;
};
LightingGridGroupQuery queryLightingGridGroupObb(const CLightingGrid& grid, uint32_t group, const CObb3D& box);

template <typename Visit>
void CLightingGrid::forEachLight(const Leaf& leaf, Visit&& visit) const {
    const uint8_t* const list = lightLists_.data() + (leaf.lightList & ~listHasShares);
    const uint32_t count = list[0] | list[1] << 8;
    const uint8_t* const entries = list + lightCountSize;
    const uint8_t* const shares = entries + count * lightEntrySize;
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* const entry = entries + i * lightEntrySize;
        const float share = leaf.lightList & listHasShares ? static_cast<float>(shares[i]) / 32 : 1;
        visit(LeafLight{static_cast<uint32_t>(entry[0] | entry[1] << 8), entry[2], share});
    }
}

template <typename Visit>
void CLightingGrid::walk(std::span<const Node> nodes, uint32_t index, const CellRange& range, Visit& visit) {
    if (index >= nodes.size()) return visit(static_cast<uint32_t>(index - nodes.size()), range);
    const Node& node = nodes[index];
    if (range.first[node.axis] < node.split) {
        CellRange below = range;
        below.last[node.axis] = std::min<uint32_t>(below.last[node.axis], node.split - 1);
        walk(nodes, node.first, below, visit);
    }
    if (range.last[node.axis] >= node.split) {
        CellRange above = range;
        above.first[node.axis] = std::max<uint32_t>(above.first[node.axis], node.split);
        walk(nodes, node.second, above, visit);
    }
}

}  // namespace renderer
