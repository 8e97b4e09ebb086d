/*
 * Turns a mesh into flat charts by trial and division. The adjacency first becomes pairs of
 * opposite edges, and the faces are gathered into connected parts. Each part is made into a patch
 * for `flatten`; where that fails, the part is cut in two and both halves are tried again,
 * otherwise its vertices join the result. The steps share one list of faces, of which a part is a
 * range, and a part number for each face, which decides which edges count as joined. The edges
 * must be connected before the run.
 */
#include "mesh/charts.h"

#include "mesh/adjacency.h"
#include "mesh/flatten.h"
#include "mesh/vector.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <queue>

namespace mesh {
namespace {

constexpr uint32_t none = Patch::none;

class ChartMaker {
public:
    // Members are initialised in the order of their declaration, and three vectors take their size
    // from `faces_`, so it has to stay declared ahead of them. The spans are views: what they show
    // must outlive the object.
    ChartMaker(std::span<const D3DXVECTOR3> positions, std::span<const uint32_t> corners,
               std::span<const Metric> metrics, double maxStretch)
        : positions_(positions),
          corners_(corners),
          metrics_(metrics),
          maxStretch_(maxStretch),
          faces_(corners.size() / 3),
          partOf_(faces_.size()),
          places_(faces_.size()),
          isTaken_(faces_.size()) {}

    // False when it does not fit to the faces.
    bool connect(std::span<const DWORD> adjacency);
    Charts run();

private:
    struct Face {
        D3DXVECTOR3 normal, center;
        float area;
    };
    // Faces that belong together, as a range of `order_`.
    struct Part {
        // The faces are `order_[first]` up to, but not including, `order_[end]`. Dividing a part
        // reorders only this range, so the ranges of other parts stay valid.
        uint32_t first, end;
        int depth;  // how often it was divided before
    };
    // What the faces of a part have in common.
    struct Likeness {
        D3DXVECTOR3 normal, center;
    };

    D3DXVECTOR3 position(size_t corner) const { return positions_[corners_[corner]]; }
    float longestEdge(size_t face) const {
        const D3DXVECTOR3 a = position(face * 3), b = position(face * 3 + 1), c = position(face * 3 + 2);
        return std::max({length(b - a), length(c - b), length(a - c)});
    }
    std::span<const uint32_t> facesOf(const Part& part) const {
        return std::span(order_).subspan(part.first, part.end - part.first);
    }
    // The face on the other side of an edge, if it is of the same part.
    uint32_t neighbour(uint32_t edge) const {
        // Edges between parts stay in `opposite_` and are hidden by comparing part numbers. A cut
        // therefore needs nothing but new numbers to become a border for both sides.
        const uint32_t other = opposite_[edge];
        return other != none && partOf_[other / 3] == partOf_[edge / 3] ? other / 3 : none;
    }

    void measureFaces();
    std::vector<Part> findConnected();
    Part addPart(uint32_t first, uint32_t end, int depth);
    Patch makePatch(const Part& part);
    std::vector<Triangle> wantedShapes(const Part& part, const Patch& patch) const;
    void addChart(const Part& part, const Patch& patch, const FlatPatch& flat);

    Likeness likeness(std::span<const uint32_t> faces) const;
    float difference(uint32_t face, const Likeness& other, float nearness) const;
    std::array<Part, 2> divide(const Part& part);
    std::array<std::vector<uint32_t>, 2> grow(std::span<const uint32_t> faces, const std::array<uint32_t, 2>& seeds,
                                              const std::array<Likeness, 2>& kinds, float nearness);

    std::span<const D3DXVECTOR3> positions_;
    std::span<const uint32_t> corners_;
    std::span<const Metric> metrics_;
    double maxStretch_;
    std::vector<Face> faces_;
    std::vector<uint32_t> opposite_;  // the edge that runs along each in the opposite direction, or `none`
    std::vector<uint32_t> order_;     // of the faces, part after part
    // The number of the part each face is in now, counted from 1.
    std::vector<uint32_t> partOf_;
    std::vector<uint32_t> places_;  // of the faces in the patch that is being made
    std::vector<bool> isTaken_;     // while a part is divided
    uint32_t partCount_ = 0;
    Charts charts_;
};

// Reads one entry of `adjacency` for each corner without checking its length. The gap between two
// edges is the same from either side, so faces end up as neighbours of each other or not at all,
// which the searches over the mesh rely on.
bool ChartMaker::connect(std::span<const DWORD> adjacency) {
    opposite_.assign(corners_.size(), none);
    for (uint32_t edge = 0; edge < corners_.size(); ++edge) {
        const uint32_t face = edge / 3, other = adjacency[edge];
        if (other == noFace) continue;
        if (other >= faces_.size() || other == face) return false;
        // Two faces can share more than one edge: the nearest is meant, and it must lie where this one does. Callers
        // may have joined vertices that lie farther apart than a short edge is long.
        const D3DXVECTOR3 from = position(edge), to = position(face * 3 + (edge + 1) % 3);
        // Limits the distances at both ends together to half the longest edge of the two faces.
        // With a longest edge of 10, ends that lie 1 and 2 apart give a gap of 3 and pass; 3 and 4
        // give 7 and do not.
        float least = std::max(longestEdge(face), longestEdge(other)) / 2;
        for (uint32_t i = 0; i < 3; ++i) {
            const uint32_t candidate = other * 3 + i;
            if (adjacency[candidate] != face) continue;
            // Opposite edges run against each other, so the start of one is compared with the end
            // of the other.
            const float gap = length(position(candidate) - to) + length(position(other * 3 + (i + 1) % 3) - from);
            if (gap > least) continue;
            least = gap;
            opposite_[edge] = candidate;
        }
        // This also catches an adjacency that is not mutual, where the other face does not name
        // this one.
        if (opposite_[edge] == none) return false;
    }
    return true;
}

void ChartMaker::measureFaces() {
    for (uint32_t i = 0; i < faces_.size(); ++i) {
        const D3DXVECTOR3 a = position(i * 3), b = position(i * 3 + 1), c = position(i * 3 + 2);
        // The cross product of two edges is as long as twice the area, and its direction follows
        // the order of the corners.
        const D3DXVECTOR3 across = cross(b - a, c - a);
        faces_[i] = {normalize(across), (a + b + c) * (1.F / 3), length(across) / 2};
    }
}

// The faces must already stand in `order_`. Each call takes a fresh number, so the halves of a
// divided part differ from each other and from all earlier parts.
ChartMaker::Part ChartMaker::addPart(uint32_t first, uint32_t end, int depth) {
    ++partCount_;
    for (uint32_t i = first; i < end; ++i) partOf_[order_[i]] = partCount_;
    return {first, end, depth};
}

std::vector<ChartMaker::Part> ChartMaker::findConnected() {
    std::vector<Part> parts;
    std::vector<bool> isFound(faces_.size());
    for (uint32_t start = 0; start < faces_.size(); ++start) {
        if (isFound[start]) continue;
        isFound[start] = true;
        const auto first = static_cast<uint32_t>(order_.size());
        order_.push_back(start);
        // `order_` is itself the queue of a breadth-first search: it grows while it is read, and
        // the search ends when nothing was added behind the last face.
        for (uint32_t next = first; next < order_.size(); ++next) {
            for (uint32_t edge = order_[next] * 3; edge < order_[next] * 3 + 3; ++edge) {
                if (opposite_[edge] == none || isFound[opposite_[edge] / 3]) continue;
                isFound[opposite_[edge] / 3] = true;
                order_.push_back(opposite_[edge] / 3);
            }
        }
        parts.push_back({first, static_cast<uint32_t>(order_.size()), 0});
    }
    for (Part& part : parts) part = addPart(part.first, part.end, 0);
    return parts;
}

Patch ChartMaker::makePatch(const Part& part) {
    const std::span<const uint32_t> faces = facesOf(part);
    Patch patch;
    patch.faces.resize(faces.size());
    // Other faces may keep places from earlier patches. That does no harm, as `neighbour` leads
    // only to faces of this part.
    for (uint32_t i = 0; i < faces.size(); ++i) places_[faces[i]] = i;

    // Corners that lie side by side are one vertex. Each tells of another one, the first of itself.
    std::vector<uint32_t> same(faces.size() * 3);
    std::iota(same.begin(), same.end(), 0);
    const auto find = [&](uint32_t corner) {
        while (same[corner] != corner) corner = same[corner] = same[same[corner]];
        return corner;
    };
    const auto join = [&](uint32_t a, uint32_t b) {
        const auto [low, high] = std::minmax({find(a), find(b)});
        // The lower corner stays the root, so the first corner of a group is also its lowest. The
        // numbering of vertices below depends on it.
        same[high] = low;
    };
    for (uint32_t i = 0; i < faces.size(); ++i) {
        for (uint32_t k = 0; k < 3; ++k) {
            const uint32_t other = neighbour(faces[i] * 3 + k);
            patch.faces[i].neighbours[k] = other == none ? none : places_[other];
            if (other == none) continue;
            // This edge starts where the opposite one ends. If this is edge 0 and the opposite one
            // is edge 2, corner 0 joins the other face's corner 0, and corner 1 its corner 2.
            const uint32_t edge = opposite_[faces[i] * 3 + k] % 3, place = places_[other] * 3;
            join(i * 3 + k, place + (edge + 1) % 3);
            join(i * 3 + (k + 1) % 3, place + edge);
        }
    }

    const D3DXVECTOR3 up = likeness(faces).normal;
    // An axis nearly parallel to `up` would leave a product with almost no length to normalise. X
    // serves while `up` leans little towards it; otherwise the y part of `up` is at most about
    // 0.71, so y serves.
    const D3DXVECTOR3 right = normalize(cross(std::abs(up.x) < 0.7F ? D3DXVECTOR3{1, 0, 0} : D3DXVECTOR3{0, 1, 0}, up));
    const D3DXVECTOR3 forward = cross(up, right);
    const D3DXVECTOR3 origin = position(faces[0] * 3);
    for (uint32_t i = 0; i < faces.size(); ++i) {
        Patch::Face& face = patch.faces[i];
        face.shape = layDown(position(faces[i] * 3), position(faces[i] * 3 + 1), position(faces[i] * 3 + 2));
        // A thin face enters the patch with area 0, while `faces_` keeps the measured one for the
        // weights used elsewhere.
        const bool isThin = faces_[faces[i]].area * 2 < longestSquare(face.shape) * thinnest;
        face.area = isThin ? 0 : faces_[faces[i]].area;
        for (uint32_t k = 0; k < 3; ++k) {
            // The first corner of a group makes a new vertex. Any other has its first corner
            // earlier in this loop, so the number it copies is already set.
            const uint32_t first = find(i * 3 + k);
            if (first == i * 3 + k) {
                face.vertices[k] = static_cast<uint32_t>(patch.fromAbove.size());
                const D3DXVECTOR3 offset = position(faces[i] * 3 + k) - origin;
                patch.fromAbove.emplace_back(dot(offset, right), dot(offset, forward));
            } else {
                face.vertices[k] = patch.faces[first / 3].vertices[first % 3];
            }
        }
    }
    return patch;
}

// The faces with room for what they show: measured by the part's mean, between half and twice their lengths. Nothing
// where all show alike.
std::vector<Triangle> ChartMaker::wantedShapes(const Part& part, const Patch& patch) const {
    const std::span<const uint32_t> faces = facesOf(part);
    double area = 0, content = 0;
    for (const uint32_t face : faces) {
        area += faces_[face].area;
        // Half of a + c is the mean square length over all directions. `unit` brings its mean over
        // the part to 1, so that only differences within the part count.
        content += faces_[face].area * (metrics_[face].a + metrics_[face].c) / 2;
    }
    // Written this way, the test also stops a sum that is not a number.
    if (!(content > 0)) return {};
    const double unit = area / content;
    const auto growth = [](double square) { return std::clamp(std::sqrt(std::max(square, 0.0)), 0.5, 2.0); };
    std::vector<Triangle> shapes(faces.size());
    bool differ = false;
    for (size_t i = 0; i < faces.size(); ++i) {
        // Along its two axes the metric is longest and shortest.
        const Metric& metric = metrics_[faces[i]];
        // Middle plus and minus reach are the squares of the greatest and least stretch. With a
        // unit of 1 and a metric of 2.25, 0, 0.25 they are 1.25 + 1 and 1.25 - 1, so `most` is 1.5
        // and `least` 0.5.
        const double middle = unit * (metric.a + metric.c) / 2;
        const Point skew = unit * Point((metric.a - metric.c) / 2, metric.b);
        const double reach = std::abs(skew);
        const double most = growth(middle + reach), least = growth(middle - reach);
        differ |= most > 1.01 || least < 0.99;
        // The map that stretches along the axes, and turns nothing.
        const double whole = (most + least) / 2;
        // `skew` points at twice the angle of the long axis, as the product with the conjugate
        // requires. In the example `whole` is 1 and `folded` 0.5, so (1, 0) goes to (1.5, 0) and
        // (0, 1) to (0, 0.5). Without reach there is no axis, and nothing to divide by.
        const Point folded = reach > 0 ? (most - least) / 2 * skew / reach : 0;
        std::ranges::transform(patch.faces[i].shape, shapes[i].begin(),
                               [&](Point corner) { return whole * corner + folded * std::conj(corner); });
    }
    return differ ? shapes : std::vector<Triangle>();
}

ChartMaker::Likeness ChartMaker::likeness(std::span<const uint32_t> faces) const {
    Likeness sum{};
    float area = 0;
    for (const uint32_t face : faces) {
        // Without a least weight, faces that all lack area would leave a sum of 0 to divide by.
        const float weight = std::max(faces_[face].area, 1e-20F);
        sum.normal = sum.normal + faces_[face].normal * weight;
        sum.center = sum.center + faces_[face].center * weight;
        area += weight;
    }
    return {normalize(sum.normal), sum.center * (1 / area)};
}

// `nearness` is how much distance counts beside direction.
float ChartMaker::difference(uint32_t face, const Likeness& other, float nearness) const {
    // For unit normals the first term is 0 for the same direction, 2 at a right angle and 4 for
    // opposite directions.
    const D3DXVECTOR3 turned = faces_[face].normal - other.normal, away = faces_[face].center - other.center;
    return dot(turned, turned) + nearness * dot(away, away);
}

// Cuts a part in two, each around a face of its own, by the direction of the faces: so a tube falls into two gutters
// and a ball into two bowls. The more often that did not help, the more their places count: parts then halve, and an
// end is in sight.
std::array<ChartMaker::Part, 2> ChartMaker::divide(const Part& part) {
    const auto faces = std::span(order_).subspan(part.first, part.end - part.first);
    const Likeness middle = likeness(faces);
    double size = 0;
    for (const uint32_t face : faces) {
        const D3DXVECTOR3 away = faces_[face].center - middle.center;
        size += dot(away, away);
    }
    // This is what a face at the root mean square distance from the middle adds for its place: 1/8
    // at depth 0, 1 at depth 3, 8 at depth 6, which exceeds the 4 that direction can reach.
    const double weight = std::exp2(std::min(part.depth, 20) - 3);
    // Dividing by the mean square distance makes the choice independent of the part's size; the
    // floor covers centers that all coincide.
    const auto nearness = static_cast<float>(weight / std::max(size / static_cast<double>(faces.size()), 1e-30));
    const auto farthest = [&](const Likeness& from) {
        return *std::ranges::max_element(faces, {}, [&](uint32_t face) { return difference(face, from, nearness); });
    };
    std::array<uint32_t, 2> seeds;
    seeds[0] = farthest(middle);
    seeds[1] = farthest({faces_[seeds[0]].normal, faces_[seeds[0]].center});
    // Equal seeds would leave one side empty, and `min_element` below with nothing to point to.
    // The part must have at least two faces.
    if (seeds[0] == seeds[1]) seeds[1] = faces[0] == seeds[0] ? faces[1] : faces[0];

    std::array<Likeness, 2> kinds;
    for (int side = 0; side < 2; ++side) kinds[side] = {faces_[seeds[side]].normal, faces_[seeds[side]].center};
    std::array<std::vector<uint32_t>, 2> grown;
    for (int round = 0; round < 3; ++round) {
        // Each round starts from the most typical face of either side found before. The sides have
        // no face in common, so the seeds stay different.
        grown = grow(faces, seeds, kinds, nearness);
        for (int side = 0; side < 2; ++side) {
            kinds[side] = likeness(grown[side]);
            seeds[side] = *std::ranges::min_element(
                grown[side], {}, [&](uint32_t face) { return difference(face, kinds[side], nearness); });
        }
    }
    // `grown` holds copies, so the range can be overwritten. The part is connected, so the two
    // sides together hold each of its faces once and fill the range exactly.
    const auto border = std::ranges::copy(grown[0], faces.begin()).out;
    std::ranges::copy(grown[1], border);
    const auto middleOfPart = static_cast<uint32_t>(part.first + grown[0].size());
    return {addPart(part.first, middleOfPart, part.depth + 1), addPart(middleOfPart, part.end, part.depth + 1)};
}

// Lets both sides take one face after the other, always the one that fits best.
std::array<std::vector<uint32_t>, 2> ChartMaker::grow(std::span<const uint32_t> faces,
                                                      const std::array<uint32_t, 2>& seeds,
                                                      const std::array<Likeness, 2>& kinds, float nearness) {
    struct Step {
        float difference;
        uint32_t face;
        int side;
        bool operator<(const Step& other) const { return difference > other.difference; }  // the least comes first
    };
    std::priority_queue<Step> next;
    for (const uint32_t face : faces) isTaken_[face] = false;
    // Real differences are never below 0, so -1 has both seeds taken first and neither side stays
    // empty.
    for (int side = 0; side < 2; ++side) next.push({-1, seeds[side], side});
    std::array<std::vector<uint32_t>, 2> grown;
    while (!next.empty()) {
        const auto [ignored, face, side] = next.top();
        next.pop();
        // A free face is queued again for each neighbour taken, by either side. The entry with the
        // least difference wins, and the rest are dropped here.
        if (isTaken_[face]) continue;
        isTaken_[face] = true;
        grown[side].push_back(face);
        for (uint32_t edge = face * 3; edge < face * 3 + 3; ++edge) {
            const uint32_t other = neighbour(edge);
            // A side only gains faces next to its own, so each half is connected again.
            if (other != none && !isTaken_[other]) next.push({difference(other, kinds[side], nearness), other, side});
        }
    }
    return grown;
}

void ChartMaker::addChart(const Part& part, const Patch& patch, const FlatPatch& flat) {
    const std::span<const uint32_t> faces = facesOf(part);
    Point corner = flat.places[0];
    for (const Point place : flat.places) {
        // The least x and the least y may come from different vertices.
        corner = {std::min(corner.real(), place.real()), std::min(corner.imag(), place.imag())};
    }
    const auto first = static_cast<uint32_t>(charts_.vertices.size());
    for (const Point place : flat.places) charts_.vertices.push_back({none, place - corner});
    // Vertices that the adjacency joins can differ in all but their position: each stays, at the same place.
    std::vector<uint32_t> others(flat.places.size(), none);  // the next of the same place
    const auto vertexFor = [&](uint32_t vertex, uint32_t original) {
        while (charts_.vertices[first + vertex].original != original) {
            if (charts_.vertices[first + vertex].original == none) {
                charts_.vertices[first + vertex].original = original;
                break;
            }
            // `others` and the chart's vertices grow together, so one index serves both. Say
            // vertex 3 of 10 stands for originals 7 and 9: the first to come, 7, claims entry 3,
            // then 9 adds entry 10, linked from 3, where later corners with 9 find it.
            if (others[vertex] == none) {
                others[vertex] = static_cast<uint32_t>(others.size());
                others.push_back(none);
                charts_.vertices.push_back({original, charts_.vertices[first + vertex].place});
            }
            vertex = others[vertex];
        }
        return first + vertex;
    };
    for (size_t i = 0; i < faces.size(); ++i) {
        charts_.faceCharts[faces[i]] = charts_.count;
        for (uint32_t k = 0; k < 3; ++k) {
            charts_.corners[faces[i] * 3 + k] = vertexFor(patch.faces[i].vertices[k], corners_[faces[i] * 3 + k]);
        }
    }
    ++charts_.count;
    charts_.stretch = std::max(charts_.stretch, flat.stretch);
}

// Works once for each object, as it fills `order_` and moves the result out. Open parts wait on a
// stack, so charts are numbered in the order in which parts succeed.
Charts ChartMaker::run() {
    measureFaces();
    charts_.faceCharts.resize(faces_.size());
    charts_.corners.resize(corners_.size());
    std::vector<Part> open = findConnected();
    while (!open.empty()) {
        const Part part = open.back();
        open.pop_back();
        const Patch patch = makePatch(part);
        std::optional<FlatPatch> flat = flatten(patch, maxStretch_);
        if (!flat) {
            // The halves carry a greater depth, which shifts the next cut from direction towards
            // place. A single face cannot be divided, so the loop relies on `flatten` accepting
            // one.
            for (const Part& half : divide(part)) open.push_back(half);
            continue;
        }
        std::vector<Triangle> wanted = wantedShapes(part, patch);
        if (!wanted.empty()) redistribute(patch, std::move(wanted), maxStretch_, *flat);
        addChart(part, patch, *flat);
    }
    return std::move(charts_);
}

}  // namespace

// `corners` needs three entries a face, `adjacency` one a corner and `metrics` one a face; these
// lengths are not checked.
std::optional<Charts> makeCharts(std::span<const D3DXVECTOR3> positions, std::span<const uint32_t> corners,
                                 std::span<const DWORD> adjacency, std::span<const Metric> metrics, double maxStretch) {
    ChartMaker maker(positions, corners, metrics, maxStretch);
    if (!maker.connect(adjacency)) return std::nullopt;
    return maker.run();
}

}  // namespace mesh
