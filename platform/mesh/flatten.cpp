#include "mesh/flatten.h"

#include "mesh/vector.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <ranges>
#include <span>

namespace mesh {
namespace {

constexpr double hopeless = 0.2;  // share of the area that no relaxing turns over

double dot(Point a, Point b) {
    return a.real() * b.real() + a.imag() * b.imag();
}

double cross(Point a, Point b) {
    return a.real() * b.imag() - a.imag() * b.real();
}

// How the plane's lengths differ from the surface's, whatever the scale. Mean and worst are 1 where they do not.
struct Distortion {
    double mean = 1;      // of the squares of lengths on the surface by those in the plane, over the area
    double worst = 1;     // the same of a single face
    double mirrored = 0;  // share of the area that lies upside down
    double scale = 1;     // of the whole area in the plane

    // The mean as a part of 1: 0 when nothing is stretched.
    double stretch() const { return 1 - 1 / mean; }
    // Few faces may lie worse than the others, or a small dent would split a large plain. No face may vanish.
    bool isWithin(double maxStretch) const {
        const double limit = 1 / std::max(1 - maxStretch, 1e-9) + 1e-4;
        return mirrored == 0 && mean <= limit && worst <= limit * limit * limit * limit;
    }
    bool isBetterThan(const Distortion& other) const {
        return mirrored != other.mirrored ? mirrored < other.mirrored : mean < other.mean;
    }
};

Distortion measure(const Patch& patch, std::span<const Point> places) {
    double area = 0, flatArea = 0, mirrored = 0, sum = 0, worst = 0;
    for (const Patch::Face& face : patch.faces) {
        const Point a = face.shape[1], b = face.shape[2];
        const Point flatA = places[face.vertices[1]] - places[face.vertices[0]];
        const Point flatB = places[face.vertices[2]] - places[face.vertices[0]];
        if (face.area == 0) {
            // Its shape says little, but turned over and spread out it would cover other faces.
            const double least = thinnest * longestSquare(face.shape);
            if (cross(flatA, flatB) < -least) mirrored += least;
            continue;
        }
        // Every linear map of the plane is z -> turned * z + folded * conj(z).
        const Point whole(0, -2 * cross(a, b));
        const double turned = std::norm((flatA * std::conj(b) - flatB * std::conj(a)) / whole);
        const double folded = std::norm((a * flatB - b * flatA) / whole);
        const double scale = turned - folded;  // of areas
        area += face.area;
        if (!(scale > 0)) {
            mirrored += face.area;
            continue;
        }
        const double stretched = (turned + folded) / (scale * scale);
        flatArea += face.area * scale;
        sum += face.area * stretched;
        worst = std::max(worst, stretched);
    }
    if (area == 0) return {};
    if (flatArea == 0) return {.mirrored = 1};
    const double scale = flatArea / area;
    return {.mean = sum / area * scale, .worst = worst * scale, .mirrored = mirrored / area, .scale = scale};
}

// Rolls the faces out from the first one, each beside the one that led to it. True to size wherever the surface can be
// rolled out at all.
std::vector<Point> rollOut(const Patch& patch) {
    std::vector<Point> places(patch.fromAbove.size());
    std::vector<bool> isPlaced(places.size()), isSeen(patch.faces.size());
    std::vector<uint32_t> order{0};
    isSeen[0] = true;
    for (int i = 0; i < 3; ++i) {
        places[patch.faces[0].vertices[i]] = patch.faces[0].shape[i];
        isPlaced[patch.faces[0].vertices[i]] = true;
    }
    for (size_t next = 0; next < order.size(); ++next) {
        const uint32_t from = order[next];
        for (const uint32_t index : patch.faces[from].neighbours) {
            if (index == Patch::none || isSeen[index]) continue;
            isSeen[index] = true;
            order.push_back(index);
            const Patch::Face& face = patch.faces[index];
            const auto edge = std::ranges::find(face.neighbours, from) - face.neighbours.begin();
            const uint32_t left = face.vertices[edge], right = face.vertices[(edge + 1) % 3],
                           free = face.vertices[(edge + 2) % 3];
            if (isPlaced[free]) continue;
            const Point a = face.shape[edge], b = face.shape[(edge + 1) % 3], c = face.shape[(edge + 2) % 3];
            const Point turn = (places[right] - places[left]) / (b - a);
            const double scale = std::abs(turn);
            places[free] = (places[left] + places[right]) / 2.0 + (c - (a + b) / 2.0) * (scale > 0 ? turn / scale : 1);
            isPlaced[free] = true;
        }
    }
    return places;
}

// Moves vertices so that each face comes as near as possible to a wanted shape, turned as it lies. The method is known
// as "as rigid as possible": first each face chooses how it is turned, then all vertices move at once. Edges weigh as
// the cotangent of the angle across from them, so that the fineness of the faces does not matter.
class Relaxation {
public:
    Relaxation(const Patch& patch, std::span<const Triangle> shapes)
        : shapes_(shapes), faces_(shapes.size()), sums_(patch.fromAbove.size(), 1e-12) {
        for (size_t face = 0; face < shapes.size(); ++face) {
            for (int i = 0; i < 3; ++i) {
                const Point apex = shapes[face][(i + 2) % 3];
                const Point a = shapes[face][i] - apex, b = shapes[face][(i + 1) % 3] - apex;
                const double weight = dot(a, b) / cross(a, b);
                faces_[face].weights[i] = weight;
                sums_[patch.faces[face].vertices[i]] += weight;
                sums_[patch.faces[face].vertices[(i + 1) % 3]] += weight;
            }
            faces_[face].vertices = patch.faces[face].vertices;
        }
    }

    void step(std::vector<Point>& places) const {
        std::vector<Point> wanted(places.size());
        for (size_t face = 0; face < shapes_.size(); ++face) {
            Point turn;
            forEdges(face, [&](int i, uint32_t from, uint32_t to, double weight) {
                turn += weight * (places[to] - places[from]) * std::conj(edge(face, i));
            });
            const double size = std::abs(turn);
            if (size > 0) turn /= size;
            forEdges(face, [&](int i, uint32_t from, uint32_t to, double weight) {
                const Point pull = weight * turn * edge(face, i);
                wanted[to] += pull;
                wanted[from] -= pull;
            });
        }
        solve(wanted, places);
    }

private:
    struct Face {
        std::array<uint32_t, 3> vertices;
        std::array<double, 3> weights;  // of the edges that begin there
    };

    Point edge(size_t face, int i) const { return shapes_[face][(i + 1) % 3] - shapes_[face][i]; }

    template <typename Visit>
    void forEdges(size_t face, Visit visit) const {
        const auto& [vertices, weights] = faces_[face];
        for (int i = 0; i < 3; ++i) visit(i, vertices[i], vertices[(i + 1) % 3], weights[i]);
    }

    std::vector<Point> pulls(const std::vector<Point>& places) const {
        std::vector<Point> result(places.size());
        for (size_t face = 0; face < shapes_.size(); ++face) {
            forEdges(face, [&](int, uint32_t from, uint32_t to, double weight) {
                const Point pull = weight * (places[to] - places[from]);
                result[to] += pull;
                result[from] -= pull;
            });
        }
        return result;
    }

    double size(const std::vector<Point>& pulls) const {
        double sum = 0;
        for (size_t i = 0; i < pulls.size(); ++i) sum += std::norm(pulls[i]) / sums_[i];
        return sum;
    }

    // Conjugate gradients, from where the vertices are.
    void solve(const std::vector<Point>& wanted, std::vector<Point>& places) const {
        const size_t count = places.size();
        std::vector<Point> rest = pulls(places), direction(count);
        for (size_t i = 0; i < count; ++i) rest[i] = wanted[i] - rest[i];
        // What is left by rounding pulls nowhere: followed, it throws the vertices out to where they lose their digits.
        const double noise = 1e-24 * size(wanted);
        const double enough = std::max(size(rest) * 1e-3, noise);
        double before = 0;
        for (int round = 0; round < 100; ++round) {
            const double now = size(rest);
            if (!(now > enough)) return;
            const double keep = round == 0 ? 0 : now / before;
            for (size_t i = 0; i < count; ++i) direction[i] = rest[i] / sums_[i] + keep * direction[i];
            const std::vector<Point> change = pulls(direction);
            double along = 0;
            for (size_t i = 0; i < count; ++i) along += dot(direction[i], change[i]);
            if (!(along > 0)) return;
            const double step = now / along;
            for (size_t i = 0; i < count; ++i) {
                places[i] += step * direction[i];
                rest[i] -= step * change[i];
            }
            before = now;
        }
    }

    std::span<const Triangle> shapes_;
    std::vector<Face> faces_;
    std::vector<double> sums_;  // of the weights at each vertex
};

// An edge of the border, the faces on its left.
struct BorderEdge {
    uint32_t from, to;
    Point a, b;
    int layers = 0;  // of faces that cover the spot beside its middle

    double left() const { return std::min(a.real(), b.real()); }
    double right() const { return std::max(a.real(), b.real()); }
    int direction() const { return b.real() > a.real() ? 1 : -1; }
    // Straight above or below the middle, on the side of the faces.
    Point inside() const { return (a + b) / 2.0 + Point(0, 0.1 * direction() * std::abs(b - a)); }
    // What it adds to the layers at a spot: going up from there, a border that runs to the left is where a layer ends,
    // and one to the right is where another begins.
    int layersBelow(Point spot) const {
        if (spot.real() < left() || spot.real() >= right()) return 0;
        return cross(b - a, spot - a) * direction() < 0 ? -direction() : 0;
    }
};

// Whether two edges cut each other. Edges that only touch do not: a slit has two sides at one place.
bool areCrossed(const BorderEdge& one, const BorderEdge& other) {
    if (one.from == other.from || one.from == other.to || one.to == other.from || one.to == other.to) return false;
    const auto divides = [](const BorderEdge& edge, const BorderEdge& points) {
        const Point along = edge.b - edge.a;
        const double first = cross(along, points.a - edge.a), second = cross(along, points.b - edge.a);
        const double slack = 1e-5 * std::min(std::norm(along), std::abs(along) * std::abs(points.b - points.a));
        return (first > slack && second < -slack) || (first < -slack && second > slack);
    };
    return divides(one, other) && divides(other, one);
}

template <typename Coordinate>
double extent(std::span<const Point> places, Coordinate coordinate) {
    const auto [least, most] = std::ranges::minmax(places | std::views::transform(coordinate));
    return most - least;
}

// Whether the faces at one vertex take more than the whole round, as beside a small hole that was turned over.
bool isOverfull(const Patch& patch, std::span<const Point> places) {
    constexpr double whole = 2 * std::numbers::pi, slack = 1e-4;
    std::vector<double> taken(places.size());
    for (const Patch::Face& face : patch.faces) {
        for (int i = 0; i < 3; ++i) {
            const Point at = places[face.vertices[i]];
            const double angle = std::arg((places[face.vertices[(i + 2) % 3]] - at) *
                                          std::conj(places[face.vertices[(i + 1) % 3]] - at));
            // A thin face may be turned over a little, with half a round at its middle vertex all the same.
            taken[face.vertices[i]] += angle < -whole / 4 ? angle + whole : angle;
        }
    }
    return std::ranges::any_of(taken, [](double angle) { return angle > whole + slack; });
}

// Where no face is mirrored, faces cover others only if the border cuts itself, or lies on them: a spiral staircase
// does so exactly.
bool coversItself(const Patch& patch, std::span<const Point> places) {
    if (isOverfull(patch, places)) return true;
    // Only edges above each other are compared: few, when the patch lies on its long side.
    const auto width = extent(places, [](Point place) { return place.real(); });
    const auto height = extent(places, [](Point place) { return place.imag(); });
    const Point turn = height > width ? Point(0, 1) : 1;
    std::vector<BorderEdge> border;
    for (const Patch::Face& face : patch.faces) {
        for (int i = 0; i < 3; ++i) {
            if (face.neighbours[i] != Patch::none) continue;
            const uint32_t from = face.vertices[i], to = face.vertices[(i + 1) % 3];
            border.push_back({from, to, turn * places[from], turn * places[to]});
        }
    }
    std::ranges::sort(border, {}, &BorderEdge::left);
    for (auto edge = border.begin(); edge != border.end(); ++edge) {
        edge->layers += edge->layersBelow(edge->inside());
        for (auto other = edge + 1; other != border.end() && other->left() < edge->right(); ++other) {
            if (areCrossed(*edge, *other)) return true;
            edge->layers += other->layersBelow(edge->inside());
            other->layers += edge->layersBelow(other->inside());
        }
    }
    // Upright edges have not met all others.
    return std::ranges::any_of(border,
                               [](const BorderEdge& edge) { return edge.left() < edge.right() && edge.layers > 1; });
}

// Whether the places will do, and then their true size.
std::optional<FlatPatch> finish(const Patch& patch, std::vector<Point> places, double maxStretch) {
    const Distortion distortion = measure(patch, places);
    if (!distortion.isWithin(maxStretch) || coversItself(patch, places)) return std::nullopt;
    for (Point& place : places) place /= std::sqrt(distortion.scale);
    return FlatPatch{std::move(places), distortion.stretch()};
}

constexpr int mostSteps = 20;
constexpr double smallGain = 0.005;  // of a step, below which no other follows

// Moves the vertices until that hardly helps any more.
void relax(const Patch& patch, std::vector<Point>& places) {
    std::vector<Triangle> shapes(patch.faces.size());
    std::ranges::transform(patch.faces, shapes.begin(), &Patch::Face::shape);
    const Relaxation relaxation(patch, shapes);
    Distortion last = measure(patch, places);
    for (int i = 0; i < mostSteps; ++i) {
        relaxation.step(places);
        const Distortion now = measure(patch, places);
        if (now.mirrored == last.mirrored && now.mean > last.mean * (1 - smallGain)) return;
        last = now;
    }
}

}  // namespace

Triangle layDown(const D3DXVECTOR3& a, const D3DXVECTOR3& b, const D3DXVECTOR3& c) {
    const D3DXVECTOR3 right = b - a, other = c - a;
    const double least = thinnest * std::max({length(right), length(other), length(c - b), 1e-12F});
    const double width = length(right);
    if (width == 0) return {0, least, Point(length(other), least)};
    return {0, std::max(width, least),
            Point(dot(right, other) / width, std::max(length(cross(right, other)) / width, least))};
}

double longestSquare(const Triangle& face) {
    return std::max({std::norm(face[1] - face[0]), std::norm(face[2] - face[0]), std::norm(face[2] - face[1])});
}

std::optional<FlatPatch> flatten(const Patch& patch, double maxStretch) {
    std::vector<Point> places = patch.fromAbove;
    Distortion distortion = measure(patch, places);
    if (!distortion.isWithin(0)) {
        std::vector<Point> rolled = rollOut(patch);
        const Distortion other = measure(patch, rolled);
        if (other.isBetterThan(distortion)) {
            places = std::move(rolled);
            distortion = other;
        }
    }
    if (distortion.mirrored > hopeless) return std::nullopt;
    if (!distortion.isWithin(maxStretch / 8)) relax(patch, places);  // better is not worth the time
    return finish(patch, std::move(places), maxStretch);
}

void redistribute(const Patch& patch, std::vector<Triangle> wanted, double maxStretch, FlatPatch& flat) {
    for (int attempt = 0; attempt < 4; ++attempt) {
        const Relaxation relaxation(patch, wanted);
        std::vector<Point> places = flat.places;
        for (int i = 0; i < mostSteps / 2; ++i) relaxation.step(places);
        if (auto moved = finish(patch, std::move(places), maxStretch)) {
            flat = std::move(*moved);
            return;
        }
        // Half as much may do.
        for (size_t face = 0; face < wanted.size(); ++face) {
            for (int i = 0; i < 3; ++i) wanted[face][i] = (wanted[face][i] + patch.faces[face].shape[i]) / 2.0;
        }
    }
}

}  // namespace mesh
