/*
 * Times the library's tests of a ray against triangles and boxes, compared with the same tests
 * written out plainly. One fixed ray meets 200,000 random triangles and as many boxes, and both
 * sides count their hits. The counts keep the results in use, and after the timing they are
 * compared: when they lie too far apart, the figure fails instead of giving a ratio.
 */
#include "figure.h"
#include "geomath/raytests.h"

#include <random>
#include <vector>

namespace {

constexpr size_t count = 200000;

struct Float3 {
    float x, y, z;
};

// The common test of a ray against the front of a triangle, as one writes it down.
bool hitsTriangle(const Float3& o, const Float3& d, const Float3& a, const Float3& b, const Float3& c, float& t) {
    const Float3 e1 = {b.x - a.x, b.y - a.y, b.z - a.z}, e2 = {c.x - a.x, c.y - a.y, c.z - a.z};
    const Float3 p = {d.y * e2.z - d.z * e2.y, d.z * e2.x - d.x * e2.z, d.x * e2.y - d.y * e2.x};
    const float det = e1.x * p.x + e1.y * p.y + e1.z * p.z;
    // Drops triangles seen from behind, where det is negative, and those nearly edge-on, so the
    // division below is by a positive number.
    if (det < 1e-6f) return false;
    const Float3 s = {o.x - a.x, o.y - a.y, o.z - a.z};
    const float u = s.x * p.x + s.y * p.y + s.z * p.z;
    if (u < 0 || u > det) return false;
    const Float3 q = {s.y * e1.z - s.z * e1.y, s.z * e1.x - s.x * e1.z, s.x * e1.y - s.y * e1.x};
    const float v = d.x * q.x + d.y * q.y + d.z * q.z;
    // u and v are still multiplied by det. With det = 2, u = 1.5 and v = 1 the sum 2.5 is over
    // det: the ray passes beyond the third side.
    if (v < 0 || u + v > det) return false;
    t = (e2.x * q.x + e2.y * q.y + e2.z * q.z) / det;
    return t >= 0;
}

// By the distances at which the ray enters and leaves the space between each pair of sides.
bool hitsBox(const Float3& o, const Float3& d, const Float3& center, const Float3& half) {
    // Starting at 0 rules out boxes that lie wholly behind the origin.
    float enter = 0, leave = 1e30f;
    const float origin[] = {o.x - center.x, o.y - center.y, o.z - center.z}, way[] = {d.x, d.y, d.z},
                size[] = {half.x, half.y, half.z};
    for (int i = 0; i < 3; ++i) {
        // From origin -3 along +1, a half size of 1 gives near = 2 and far = 4; for a negative way
        // the two swap, hence min and max below. The ray used here has no zero component to divide
        // by.
        const float near = (-size[i] - origin[i]) / way[i], far = (size[i] - origin[i]) / way[i];
        enter = std::max(enter, std::min(near, far));
        leave = std::min(leave, std::max(near, far));
    }
    return enter <= leave;
}

}  // namespace

// One ray against a mesh's triangles and as many boxes.
FIGURE("geomath.tests", 1.5) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(-1, 1);
    std::vector<CVector3> corners(count * 3);
    for (CVector3& corner : corners) corner = {number(random), number(random), number(random)};
    std::vector<CAabb3D> boxes(count);
    for (CAabb3D& box : boxes) {
        box = {{number(random), number(random), number(random)}, {0.2f, 0.3f, std::abs(number(random))}};
    }
    const CRay3D ray = {{0.1f, 0.2f, -3}, normalizeVector3({0.05f, -0.1f, 1})};

    size_t ourHits = 0, theirHits = 0;
    const auto ours = [&] {
        ourHits = 0;
        float distance;
        for (size_t i = 0; i < count; ++i) ourHits += intersectRayTriangleDist(ray, &corners[3 * i], distance);
        for (const CAabb3D& box : boxes) ourHits += testRayAabb(ray, box);
    };
    const auto theirs = [&] {
        theirHits = 0;
        const auto plain = [](const CVector3& v) { return Float3{v.x, v.y, v.z}; };
        const Float3 origin = plain(ray.origin), direction = plain(ray.direction);
        float distance;
        for (size_t i = 0; i < count; ++i) {
            theirHits += hitsTriangle(origin, direction, plain(corners[3 * i]), plain(corners[3 * i + 1]),
                                      plain(corners[3 * i + 2]), distance);
        }
        for (const CAabb3D& box : boxes) theirHits += hitsBox(origin, direction, plain(box.center), plain(box.extents));
    };
    const double result = bench::ratio(ours, theirs);
    // The two may differ on edges.
    if (ourHits < 1000 || std::max(ourHits, theirHits) - std::min(ourHits, theirHits) > 10) {
        // The floor of 1000 stops two counts near zero from passing as agreement; 5000 against
        // 5011 hits also ends here.
        throw std::runtime_error("the tests disagree");
    }
    bench::remark("geomath.tests: " + std::to_string(bench::milliseconds(ours)) + " ms for " +
                  std::to_string(2 * count) + " tests");
    return result;
}
