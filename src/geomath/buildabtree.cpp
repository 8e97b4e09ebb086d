/*
 * Builds trees over triangles or points by giving buildGenABTree a function that either declines
 * to cut a part or picks a cut and reorders the part's items, left ones first. Both such functions
 * count items per cut with CutPositions and add the counts up from cut to cut. Leaves are ranges
 * of the reordered items, so buildTree takes leaf boxes and the callers' indices from the items
 * only after all cutting is done.
 */
#include "geomath/abtree.h"

#include <array>

// Both kinds of tree try many cuts for each part and take the best. Instead of sorting all items anew for each cut, one
// pass notes between which two cuts an item changes sides.

namespace {

// The places for cuts across a box, ascending.
template <int count>
class CutPositions {
public:
    // The cuts leave count + 1 gaps, and position gets numbers from 1 to count, so the ends of the
    // box are not meant as cuts.
    CutPositions(float min, float max, auto position) : min_(min), perUnit_((count + 1) / (max - min)) {
        for (int i = 0; i < count; ++i) positions_[i] = static_cast<float>(position(i + 1, max - min, min));
    }

    float operator[](int i) const { return positions_[i]; }

    // The two counts differ only for a value on a cut: with cuts at exactly 1, 2, 3 and so on, 5
    // has four cuts below it, but five up to it.
    int countBelow(float value) const {
        return countWhile(value, [value](float position) { return position < value; });
    }
    int countUpTo(float value) const {
        return countWhile(value, [value](float position) { return position <= value; });
    }

private:
    // The spacing tells the number, but for rounding.
    int countWhile(float value, auto holds) const {
        // Only a first guess, which the loops correct against the stored positions. It is clamped
        // before the cast to stay within 0 and count. In a box without extent the product can be
        // NaN, and std::max then returns its first argument, 0.
        int result = static_cast<int>(std::min<float>(count, std::max(0.0f, (value - min_) * perUnit_)));
        while (result > 0 && !holds(positions_[result - 1])) --result;
        while (result < count && holds(positions_[result])) ++result;
        return result;
    }

    std::array<float, count> positions_;
    float min_, perUnit_;
};

// The box stands for the triangle in all decisions; the index is its place in the caller's list,
// which would otherwise be lost when items are reordered.
struct Triangle {
    CBounds3D bounds;
    uint32_t index;
};

struct Point {
    CVector3 position;
    uint32_t index;
};

CBounds3D unite(const CBounds3D& a, const CBounds3D& b) {
    return {minimum(a.min, b.min), maximum(a.max, b.max)};
}

CBounds3D boundsOf(const Triangle& triangle) {
    return triangle.bounds;
}
CBounds3D boundsOf(const Point& point) {
    return {point.position, point.position};
}

template <typename Item>
CBounds3D boundsOf(std::span<const Item> items) {
    // There is no first item to start from, so an empty list gets a default box.
    if (items.empty()) return {};
    CBounds3D bounds = boundsOf(items.front());
    for (const Item& item : items.subspan(1)) bounds = unite(bounds, boundsOf(item));
    return bounds;
}

// Weighs the surface of both parts by the number of triangles in them: what a ray or a view has to look at.
class TriangleCut {
public:
    explicit TriangleCut(size_t leafThreshold) : leafThreshold_(leafThreshold) {}

    std::optional<ABTreeCut> operator()(std::span<Triangle> triangles, const CBounds3D& box, unsigned depth) const {
        constexpr unsigned maxDepth = 16;
        // A part at depth 16 can still be cut, one at 17 cannot. Past this check a cut is returned
        // in any case.
        if (triangles.size() < leafThreshold_ || depth > maxDepth) return {};

        const Positions positions[] = {across(box, 0), across(box, 1), across(box, 2)};
        Counts counts[3] = {};
        for (const Triangle& triangle : triangles) {
            for (int axis = 0; axis < 3; ++axis) {
                counts[axis].add(triangle.bounds.min[axis], triangle.bounds.max[axis], positions[axis]);
            }
        }

        int bestAxis = 0;
        float bestPosition = positions[0][0], bestCost = 0;
        for (int axis = 0; axis < 3; ++axis) {
            // Running sums over the changes noted by Counts::add. A straddling triangle weighs on
            // both sides in addition to being counted where it goes: of 10 triangles with 4 going
            // left and 2 straddling, 6 count for the left and 8 for the right.
            uint32_t left = 0, straddling = 0;
            for (int i = 0; i < cutCount; ++i) {
                left += counts[axis].toLeft[i];
                straddling += counts[axis].straddling[i];
                const float position = positions[axis][i];
                const float cost =
                    this->cost(box, axis, position, left + straddling, triangles.size() - left + straddling);
                // The very first cut is taken whatever it costs, since bestCost holds no real cost
                // yet. Among equals the earlier one stays.
                if ((axis > 0 || i > 0) && !(cost < bestCost)) continue;
                bestAxis = axis;
                bestPosition = position;
                bestCost = cost;
            }
        }
        return cutAt(triangles, bestAxis, bestPosition);
    }

private:
    static constexpr int cutCount = 32;
    using Positions = CutPositions<cutCount>;

    static Positions across(const CBounds3D& box, int axis) {
        return {box.min[axis], box.max[axis], [](int i, long double extent, long double min) {
                    // This factor is rounded to float before it is used, while cutPoints divides
                    // in long double, so the two formulas can differ in the last digits.
                    constexpr float spacing = 1 / 33.0f;
                    return min + i * extent * spacing;
                }};
    }

    // A triangle on both sides of a cut goes where the larger part of its extent lies, if in doubt to the left.
    static bool goesLeft(float min, float max, float position) {
        // Used for counting and for partitioning, so that both agree. The first test also sends a
        // triangle left that lies flat in the cut, where min equals position. An extent from 2 to
        // 6 goes left at 4, but right at 3.9.
        return max <= position || (min < position && max - position <= position - min);
    }

    // What changes from each cut to the next.
    struct Counts {
        // The extra last entry takes changes that come after the last cut; the sums never reach
        // it.
        uint32_t toLeft[cutCount + 1];
        uint32_t straddling[cutCount + 1];  // wraps when fewer do

        void add(float min, float max, const Positions& positions) {
            // With cuts at 1, 2, 3 and so on, an extent from 2.5 to 6.2 gives touched 2 and past
            // 6, so it straddles the cuts at 3 to 6, and turn stops at 4, the cut at 5. The
            // minimum matters for a flat triangle in a cut, which would otherwise have touched
            // above past.
            const int past = positions.countBelow(max), touched = std::min(past, positions.countUpTo(min));
            int turn = touched;
            while (turn < past && !goesLeft(min, max, positions[turn])) ++turn;
            ++toLeft[turn];
            ++straddling[touched];
            --straddling[past];
        }
    };

    static float cost(const CBounds3D& box, int axis, float position, size_t left, size_t right) {
        using Precise = long double;
        // Half the surface of one part, times its count. A box of 2 by 1 by 1 halved along its
        // length gives 3 for each half; with 3 triangles left and 1 right the cost is 2 * (9 + 3)
        // = 24.
        const auto weighed = [&](Precise min, Precise max, size_t count) {
            Precise sides[3];
            for (int i = 0; i < 3; ++i) sides[i] = i == axis ? max - min : Precise{box.max[i]} - box.min[i];
            return (sides[0] * sides[1] + sides[2] * (sides[0] + sides[1])) * count;
        };
        return static_cast<float>(2 *
                                  (weighed(box.min[axis], position, left) + weighed(position, box.max[axis], right)));
    }

    static ABTreeCut cutAt(std::span<Triangle> triangles, int axis, float position) {
        float leftOver = 0, rightOver = 0;  // how far the parts reach across the cut
        // The predicate also gathers the overhang, which works because stable_partition calls it
        // exactly once for each triangle.
        const auto right = std::stable_partition(triangles.begin(), triangles.end(), [&](const Triangle& triangle) {
            const float min = triangle.bounds.min[axis], max = triangle.bounds.max[axis];
            const bool left = goesLeft(min, max, position);
            if (left) {
                leftOver = std::max(leftOver, max - position);
            } else {
                rightOver = std::max(rightOver, position - min);
            }
            return left;
        });
        // The parts may overlap: if a triangle from 2.5 to 6.2 goes left at 5, the left part
        // reaches to at least 6.2. A part that stops short of the cut is still given space up to
        // it.
        return {static_cast<uint8_t>(axis), position + leftOver, position - rightOver,
                static_cast<size_t>(right - triangles.begin())};
    }

    size_t leafThreshold_;
};

// Looks for equal halves.
std::optional<ABTreeCut> cutPoints(std::span<Point> points, const CBounds3D& box, unsigned depth) {
    constexpr size_t maxLeafSize = 20;
    constexpr int cutCount = 64;
    if (points.size() <= maxLeafSize || depth == CABTree::maxDepth) return {};
    const auto isFirst = [&](const Point& point) { return point.position == points.front().position; };
    // No cut can separate points that all coincide.
    if (std::ranges::all_of(points, isFirst)) return {};

    int bestAxis = 0;
    float bestPosition = 0;
    // More than any real difference, so the first cut tried is always taken.
    size_t bestDifference = points.size() + 1;
    for (int axis = 0; axis < 3; ++axis) {
        const CutPositions<cutCount> positions(
            box.min[axis], box.max[axis],
            [](int i, long double extent, long double min) { return i * extent / (cutCount + 1) + min; });
        size_t toLeft[cutCount + 1] = {};
        // A point on a cut counts as left of it, just as the partition below decides with <=.
        for (const Point& point : points) ++toLeft[positions.countBelow(point.position[axis])];
        size_t left = 0;
        for (int i = 0; i < cutCount; ++i) {
            left += toLeft[i];
            const size_t right = points.size() - left, difference = std::max(left, right) - std::min(left, right);
            if (difference >= bestDifference) continue;
            bestDifference = difference;
            bestAxis = axis;
            bestPosition = positions[i];
        }
    }
    // A box can become too small to be cut before its points are told apart.
    if (!(bestPosition > box.min[bestAxis] && bestPosition < box.max[bestAxis])) return {};
    const auto right = std::stable_partition(
        points.begin(), points.end(), [&](const Point& point) { return point.position[bestAxis] <= bestPosition; });
    // Points have no extent, so both parts end at the cut itself.
    return ABTreeCut{static_cast<uint8_t>(bestAxis), bestPosition, bestPosition,
                     static_cast<size_t>(right - points.begin())};
}

template <typename Item>
FilledABTree buildTree(std::vector<Item>& items, const CBounds3D& bounds, auto cut) {
    CGenABTree tree = buildGenABTree(std::span(items), bounds, cut);

    FilledABTree result = {{aabbFromBounds(bounds), std::move(tree.nodes), {}}, {}, std::move(tree.leaves)};
    for (const auto& [first, count] : result.leaves) {
        // Computed from the items themselves, so it can be smaller than the space that the cuts
        // leave to the leaf.
        const CBounds3D leafBounds = boundsOf(std::span<const Item>(items).subspan(first, count));
        result.tree.leaves.push_back({1, aabbFromBounds(leafBounds)});
    }
    result.items.reserve(items.size());
    // A leaf with first 4 and count 2 thus finds its indices at items[4] and items[5].
    for (const Item& item : items) result.items.push_back(item.index);
    return result;
}

}  // namespace

FilledABTree buildTriangleTree(std::span<const CBounds3D> bounds, size_t leafThreshold) {
    std::vector<Triangle> triangles;
    triangles.reserve(bounds.size());
    for (const CBounds3D& triangle : bounds) triangles.push_back({triangle, static_cast<uint32_t>(triangles.size())});
    return buildTree(triangles, boundsOf(std::span<const Triangle>(triangles)), TriangleCut(leafThreshold));
}

FilledABTree buildPointTree(std::span<const CVector3> positions) {
    std::vector<Point> points;
    points.reserve(positions.size());
    for (const CVector3& position : positions) points.push_back({position, static_cast<uint32_t>(points.size())});
    // Cuts refer to the box as it is saved.
    const CAabb3D box = aabbFromBounds(boundsOf(std::span<const Point>(points)));
    return buildTree(points, boundsFromAabb(box), cutPoints);
}
