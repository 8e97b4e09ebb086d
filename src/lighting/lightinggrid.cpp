#include "lighting/lightinggrid.h"

#include "foundation/chunks.h"
#include "foundation/packedvalues.h"
#include "foundation/streams.h"
#include "foundation/zlibstreams.h"
#include "geomath/boxtests.h"
#include "geomath/storedtree.h"

#include <bit>
#include <functional>
#include <optional>
#include <unordered_set>

namespace renderer {

namespace {

static_assert(sizeof(CLightingGrid::Node) == 12 && sizeof(CLightingGrid::Leaf) == 8);

void checkTree(std::span<const CLightingGrid::Node> nodes, size_t leafCount) {
    constexpr uint16_t maxDepth = 64;  // halving 65,536 cells along each axis takes 48 levels
    if (leafCount == 0) throw read_error();
    StoredTreeCheck check(nodes.size() + leafCount, maxDepth);
    for (size_t i = 0; i < nodes.size(); ++i) {
        if (nodes[i].axis > 2) throw read_error();
        check.addChild(i, nodes[i].first);
        check.addChild(i, nodes[i].second);
    }
}

ColorRGB colorOf(uint32_t rgbe) {
    return rgbeToColor(std::bit_cast<RgbePixel>(rgbe));
}

float commonVolume(const CBounds3D& a, const CBounds3D& b) {
    const CVector3 size = maximum(minimum(a.max, b.max) - maximum(a.min, b.min), CVector3());
    return size.x * size.y * size.z;
}

// The box that a query is about, and the smallest one around it that lies along the axes: volumes are measured in that.
struct QueryBox {
    const CObb3D& exact;
    CBounds3D bounds = boundsFromAabb(aabbFromObb(exact));

    bool touches(const CBounds3D& box) const { return testAabbObb(aabbFromBounds(box), exact); }
};

// Calls visit(index of the leaf, its box) for each leaf of a tree that the query touches.
template <typename Visit>
class TouchedLeaves {
public:
    TouchedLeaves(const CLightingGrid& grid, std::span<const CLightingGrid::Node> nodes, const QueryBox& query,
                  Visit visit)
        : grid_(grid), nodes_(nodes), query_(query), visit_(std::move(visit)) {
        CBounds3D box = {grid.origin(), {}};
        for (uint32_t axis = 0; axis < 3; ++axis) box.max[axis] = border(axis, grid.cellCounts()[axis]);
        walk(0, box);
    }

private:
    float border(uint32_t axis, uint32_t cell) const {
        return grid_.origin()[axis] + static_cast<float>(cell) * grid_.cellSize()[axis];
    }

    void walk(uint32_t index, const CBounds3D& box) {
        if (!query_.touches(box)) return;
        if (index >= nodes_.size()) return visit_(static_cast<uint32_t>(index - nodes_.size()), box);
        const CLightingGrid::Node& node = nodes_[index];
        CBounds3D below = box, above = box;
        below.max[node.axis] = above.min[node.axis] = border(node.axis, node.split);
        walk(node.first, below);
        walk(node.second, above);
    }

    const CLightingGrid& grid_;
    std::span<const CLightingGrid::Node> nodes_;
    const QueryBox& query_;
    Visit visit_;
};

// What of each eighth of a box lies in the query. Bits 0, 1 and 2 of an eighth's number are its half along x, y and z.
std::array<float, 8> octantVolumes(const CBounds3D& box, const QueryBox& query) {
    const CVector3 half = (box.max - box.min) * 0.5f;
    std::array<float, 8> volumes{};
    for (uint32_t i = 0; i < volumes.size(); ++i) {
        const CVector3 offset = {i & 1 ? half.x : 0, i & 2 ? half.y : 0, i & 4 ? half.z : 0};
        const CBounds3D octant = {box.min + offset, box.min + offset + half};
        if (query.touches(octant)) volumes[i] = commonVolume(octant, query.bounds);
    }
    return volumes;
}

}  // namespace

// One chunk:
//
//     number of lights and their identifiers; origin; size of a cell; number of cells
//     a chunk with a zlib stream:
//         number of different light lists, size of their pool, the pool
//         number of nodes, number of leaves, nodes, leaves
//         number of groups; for each its channel, number of nodes, number of leaves, nodes, colours
CLightingGrid::CLightingGrid(IReadStream& stream) {
    CChunkReader reader(stream);
    reader.openChunk();
    lights_ = reader.readArray<uint32_t>(reader.readValue<uint32_t>());
    origin_ = reader.readValue<CVector3>();
    cellSize_ = reader.readValue<CVector3>();
    cellCounts_ = reader.readValue<std::array<uint32_t, 3>>();
    uint64_t cellCount = 1;
    for (uint32_t axis = 0; axis < 3; ++axis) {
        if (!std::isfinite(origin_[axis]) || !std::isfinite(cellSize_[axis])) throw read_error();
        if (cellSize_[axis] <= 0 || cellCounts_[axis] == 0 || cellCounts_[axis] > mostCellsOnAxis) throw read_error();
        cellCount *= cellCounts_[axis];
    }
    if (cellCount > mostCells) throw read_error();

    // Lists of a thousand lights take a hundredth of their size in the file. That counts by what is there: a damaged
    // chunk may claim to be larger.
    constexpr uint64_t alwaysRead = 1 << 28, bestCompression = 256;
    reader.openChunk();
    const std::string content = reader.readString(reader.remaining());
    CMemoryReadStream contentStream(content);
    CStreamReader contentReader(contentStream);
    CZlibReaderIOS packed(contentReader, std::max(alwaysRead, content.size() * bestCompression));
    lightListCount_ = packed.readValue<uint32_t>();
    lightLists_ = packed.readArray<uint8_t>(packed.readValue<uint32_t>());
    const auto nodeCount = packed.readValue<uint32_t>();
    const auto leafCount = packed.readValue<uint32_t>();
    nodes_ = packed.readArray<Node>(nodeCount);
    leaves_ = packed.readArray<Leaf>(leafCount);
    checkTree(nodes_, leaves_.size());
    checkLightLists();

    for (auto left = packed.readValue<uint32_t>(); left > 0; --left) {
        Group& group = groups_.emplace_back();
        group.channel = packed.readValue<uint32_t>();
        const auto groupNodeCount = packed.readValue<uint32_t>();
        const auto colorCount = packed.readValue<uint32_t>();
        group.nodes = packed.readArray<Node>(groupNodeCount);
        group.colors = packed.readArray<uint32_t>(colorCount);
        checkTree(group.nodes, group.colors.size());
    }
    reader.closeChunk();
    reader.closeChunk();
}

// Each list lies in the pool as a whole, and names lights that there are; in older grids as often as the host had added
// them. Many leaves share one, but lists hardly share bytes.
void CLightingGrid::checkLightLists() const {
    size_t bytesLeft = 2 * lightLists_.size() + 1'000'000;
    std::unordered_set<uint32_t> checked;
    for (const Leaf& leaf : leaves_) {
        if (!checked.insert(leaf.lightList).second) continue;
        const size_t start = leaf.lightList & ~listHasShares;
        if (start + lightCountSize > lightLists_.size()) throw read_error();
        const size_t count = lightLists_[start] | lightLists_[start + 1] << 8;
        const size_t size = lightCountSize + count * (lightEntrySize + (leaf.lightList & listHasShares ? 1 : 0));
        if (start + size > lightLists_.size() || size > bytesLeft) throw read_error();
        bytesLeft -= size;
        forEachLight(leaf, [&](const LeafLight& light) {
            if (light.light >= lights_.size()) throw read_error();
        });
    }
}

// In one go: the sizes of chunks are known only at their ends, and a host's stream need not go back.
void CLightingGrid::write(IWOStream* stream) {
    CMemoryWriteStream content;
    CChunkWriter writer(content);
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(lights_.size());
    writer.writeArray(lights_);
    writer.writeValue<CVector3>(origin_);
    writer.writeValue<CVector3>(cellSize_);
    writer.writeValue<std::array<uint32_t, 3>>(cellCounts_);

    writer.beginChunk(0);
    CZlibWriterIOS packed(writer);
    packed.writeValue<uint32_t>(lightListCount_);
    packed.writeValue<uint32_t>(lightLists_.size());
    packed.writeArray(lightLists_);
    packed.writeValue<uint32_t>(nodes_.size());
    packed.writeValue<uint32_t>(leaves_.size());
    packed.writeArray(nodes_);
    packed.writeArray(leaves_);
    packed.writeValue<uint32_t>(groups_.size());
    for (const Group& group : groups_) {
        packed.writeValue<uint32_t>(group.channel);
        packed.writeValue<uint32_t>(group.nodes.size());
        packed.writeValue<uint32_t>(group.colors.size());
        packed.writeArray(group.nodes);
        packed.writeArray(group.colors);
    }
    packed.finish();
    writer.endChunk();
    writer.endChunk();
    CSStreamWriter(*stream).writeBlock(content.bytes.data(), content.bytes.size());
}

void CLightingGrid::getCellCounts(uint32_t* x, uint32_t* y, uint32_t* z) {
    *x = cellCounts_[0];
    *y = cellCounts_[1];
    *z = cellCounts_[2];
}

uint32_t CLightingGrid::getMemorySize() {
    return static_cast<uint32_t>(leaves_.size() * sizeof(Leaf) + nodes_.size() * sizeof(Node) + lightLists_.size());
}

uint32_t CLightingGrid::getGroupId(uint32_t group) {
    return groups_[group].channel;
}

uint32_t CLightingGrid::getGroupMemorySize(uint32_t group) {
    const Group& tree = groups_[group];
    return static_cast<uint32_t>(tree.nodes.size() * sizeof(Node) + tree.colors.size() * sizeof(uint32_t));
}

void queryLightingGridObb(const CLightingGrid& grid, const CObb3D& box, LightingGridQuery& result) {
    using Touched = LightingGridQuery::TouchedLeaf;
    result.lights.assign(grid.lightIdentifiers().size(), {});
    result.color = {};
    result.volume = 0;
    result.leaves.clear();

    const QueryBox query{box};
    TouchedLeaves(grid, grid.nodes(), query, [&](uint32_t index, const CBounds3D& leafBox) {
        const CLightingGrid::Leaf& leaf = grid.leaf(index);
        const float volume = commonVolume(leafBox, query.bounds);
        result.color += colorOf(leaf.color) * volume;
        result.volume += volume;
        result.leaves.push_back({&leaf, leafBox, volume});
    });

    // A list names all lights of the level, and many leaves share it: each is read once.
    const auto listOf = [](const Touched& touched) { return touched.leaf->lightList; };
    std::ranges::sort(result.leaves, {}, listOf);
    for (auto first = result.leaves.begin(); first != result.leaves.end();) {
        const std::span sharing(first,
                                std::ranges::upper_bound(first, result.leaves.end(), listOf(*first), {}, listOf));
        first += std::ssize(sharing);
        float volume = 0;
        for (const Touched& touched : sharing) volume += touched.volume;

        std::optional<std::array<float, 8>> octants;  // measured for the first light that needs them
        grid.forEachLight(*sharing.front().leaf, [&](const CLightingGrid::LeafLight& light) {
            LightingGridQuery::Reach& reach = result.lights[light.light];
            if (light.shadowMask == 0 || light.shadowMask == 255) {
                reach.reached += volume;
                if (light.shadowMask == 0) reach.lit += light.share * volume;
                return;
            }
            if (!octants) {
                octants.emplace();
                for (const Touched& touched : sharing)
                    std::ranges::transform(*octants, octantVolumes(touched.box, query), octants->begin(), std::plus());
            }
            for (uint32_t i = 0; i < octants->size(); ++i) {
                reach.reached += (*octants)[i];
                if (!(light.shadowMask >> i & 1)) reach.lit += light.share * (*octants)[i];
            }
        });
    }
}

LightingGridGroupQuery queryLightingGridGroupObb(const CLightingGrid& grid, uint32_t group, const CObb3D& box) {
    LightingGridGroupQuery result;
    const QueryBox query{box};
    const CLightingGrid::Group& tree = grid.groups()[group];
    TouchedLeaves(grid, tree.nodes, query, [&](uint32_t leaf, const CBounds3D& leafBox) {
        const float volume = commonVolume(leafBox, query.bounds);
        result.color += colorOf(tree.colors[leaf]) * volume;
        result.volume += volume;
    });
    return result;
}

}  // namespace renderer
