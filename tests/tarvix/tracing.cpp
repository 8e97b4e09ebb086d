/*
 * Loads the ray tracing library from its DLL and checks it through its interfaces, on small scenes
 * whose hits can be worked out by hand. Tracing holds the system, which makes the meshes, and the
 * tracer, which takes rays along with a result object for each. Answers come as callbacks on these
 * objects, and flush(true) is called before a test looks at them. The results delete themselves in
 * their last callback; a counter of living ones shows whether the tracer frees the others after an
 * exception or a cancel.
 */
#include "foundation/math.h"
#include "system.h"
#include "tarvix/tarvix.h"

#include <gtest/gtest.h>

#include <random>

using tarvix::ITarvix;

namespace {

using Mesh = ReleasePtr<tarvix::IMesh>;

// The library, as the module loads it.
struct Tracing {
    explicit Tracing(uint32_t threads = 0) {
        // This object is gone at the end of the constructor while the code of the DLL stays in
        // use, so the library must never be unloaded.
        const platform::SharedLibrary library(platform::findProgramFile("Tarvix.dll"), nullptr,
                                              platform::SharedLibrary::Unloading::never);
        const auto create = reinterpret_cast<tarvix::IFactory* (*)()>(library.find("_createFactory@0"));
        const ReleasePtr<tarvix::IFactory> factory(create());
        system.reset(factory->createSystem());
        tracer.reset(factory->createTracer(system.get(), &threads));
    }

    // Three indices make a face. Callers pass temporary lists, so the mesh can't depend on these
    // arrays after the call.
    Mesh add(const std::vector<CVector3>& vertices, const std::vector<uint32_t>& faces, const CMatrix& placement = {}) {
        return Mesh(system->createMesh(static_cast<uint32_t>(vertices.size()), vertices.data(),
                                       static_cast<uint32_t>(faces.size() / 3), faces.data(), placement));
    }
    // A square of 10 x 10 around the y axis, which lets light through.
    Mesh addPane(float height) {
        // The two faces meet on the diagonal x = z, which the test of the edge relies on: (1, 1)
        // lies on it, while (1, 2) lies in face 1. The height is in the last row of the matrix,
        // which holds the translation.
        Mesh pane = add({{-5, 0, -5}, {5, 0, -5}, {5, 0, 5}, {-5, 0, 5}}, {0, 2, 1, 0, 3, 2},
                        {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, height, 0}}});
        pane->getFaceFlags()[0] = pane->getFaceFlags()[1] = 1;
        return pane;
    }

    ReleasePtr<tarvix::ISystem> system;
    // Comes after the system so that it is destroyed first, as it was created from that. Tests
    // likewise declare their meshes after the Tracing, to release them before the system.
    ReleasePtr<ITarvix> tracer;
};

// A plain number without a lock, so callbacks must not run at the same time. The same holds for
// the Room that photons share.
int resultsAlive = 0;

// Counts the surfaces in the way of a ray.
struct CountingResult : ITarvix::IIntersectionResult {
    // The count is written only at the end of the ray, so the variable behind the reference must
    // live until then.
    explicit CountingResult(int& count) : count(count) { ++resultsAlive; }
    ~CountingResult() override { --resultsAlive; }
    void* query(uint32_t) override { return nullptr; }
    bool onHit(ITarvix*, const CRay3D&, uint32_t, uint32_t, float, float, float) override {
        ++hits;
        // False lets the ray go on to further surfaces; otherwise two panes could not give 2.
        return false;
    }
    void onEnd(ITarvix*, const CRay3D&) override {
        count = hits;
        delete this;
    }

    int& count;
    int hits = 0;
};

int countHits(Tracing& tracing, const CRay3D& ray, uint32_t skipObject = ITarvix::none,
              uint32_t skipFace = ITarvix::none, ITarvix::Mode mode = ITarvix::fromLight) {
    // Stays at -1 if the ray never ends, which sets that apart from a ray without hits.
    int count = -1;
    tracing.tracer->castAny(new CountingResult(count), ray, 1000, skipObject, skipFace, mode);
    tracing.tracer->flush(true);
    return count;
}

constexpr CVector3 up = {0, 1, 0};

// What a closed room does with photons that bounce off its walls.
struct Room {
    static constexpr CVector3 halfSize = {3, 2, 4};

    std::mt19937 random{1};
    int lost = 0, stuck = 0;
    CVector3 sum;  // of all places where a photon arrived, in the order of the calls

    CVector3 randomDirection() {
        // Three normally distributed numbers, scaled to length 1, favor no direction. The
        // distribution is new in each call, so no number that it may keep back passes from one
        // call to the next.
        std::normal_distribution<float> distribution;
        const float x = distribution(random), y = distribution(random), z = distribution(random);
        return normalizeVector3({x, y, z});
    }
};

struct Photon : ITarvix::INearestIntersectionResult {
    explicit Photon(Room& room) : room(room) {}
    void* query(uint32_t) override { return nullptr; }
    void onHit(ITarvix* tracer, const CRay3D& ray, uint32_t, uint32_t, float distance, float, float) override {
        // A bounce this short means that the ray has met a wall right where it started.
        room.stuck += distance < 1e-4f;
        const CVector3 place = ray.origin + ray.direction * distance;
        room.sum += place;
        if (++bounces == 20) {
            delete this;
            return;
        }
        size_t wall = 0;
        // The wall is the one with the smallest gap: at (2.9, 0, -4) the gaps are 0.1, 2 and 0, so
        // it is the one across z.
        const CVector3 gap = Room::halfSize - absolute(place);
        for (size_t axis = 1; axis < 3; ++axis) {
            if (gap[axis] < gap[wall]) wall = axis;
        }
        CVector3 direction = room.randomDirection();
        // Turns the new direction into the room by giving it the opposite sign of the place: at z
        // = -4 its z becomes positive.
        direction[wall] = std::copysign(direction[wall], -place[wall]);
        // The same object goes on with the next ray, so flush(true) must also wait for rays cast
        // during callbacks. Otherwise photons would outlive the room they refer to.
        tracer->castNearest(this, {place, direction}, 1000);
    }
    void onMiss(ITarvix*, const CRay3D&) override {
        ++room.lost;
        delete this;
    }

    Room& room;
    int bounces = 0;
};

Room shootPhotons(Tracing& tracing, int count) {
    std::vector<CVector3> corners;
    // The bits of i choose the sides: 5 is binary 101, which gives (3, -2, 4).
    for (int i = 0; i < 8; ++i) corners.push_back({i & 1 ? 3.0f : -3, i & 2 ? 2.0f : -2, i & 4 ? 4.0f : -4});
    std::vector<uint32_t> faces = {0, 1, 2, 1, 3, 2, 4, 6, 5, 5, 6, 7, 0, 2, 4, 2, 6, 4,
                                   1, 5, 3, 3, 5, 7, 0, 4, 1, 1, 4, 5, 2, 3, 6, 3, 7, 6};
    // Reading the list backwards turns each face around, so the 12 triangles get 12 more that face
    // the other way. It is a separate vector because a vector can't insert a range of its own
    // elements.
    const std::vector<uint32_t> reverse(faces.rbegin(), faces.rend());
    faces.insert(faces.end(), reverse.begin(), reverse.end());
    // Needs a name although nothing uses it: releasing the mesh takes it out of the scene.
    const Mesh walls = tracing.add(corners, faces);
    Room room;
    for (int i = 0; i < count; ++i) tracing.tracer->castNearest(new Photon(room), {{}, room.randomDirection()}, 1000);
    tracing.tracer->flush(true);
    return room;
}

}  // namespace

TEST(RayTracing, CountsEachSurfaceInTheWayOnce) {
    Tracing tracing;
    const Mesh first = tracing.addPane(1), second = tracing.addPane(2);
    EXPECT_EQ(countHits(tracing, {{1, 0, 2}, up}), 2);
    EXPECT_EQ(countHits(tracing, {{1, 0, 1}, up}), 2) << "on the edge between two faces";
    EXPECT_EQ(countHits(tracing, {{7, 0, 1}, up}), 0) << "beside them";
    // The ray starts on the first pane itself. Object 0 and its face 1, which contains (1, 2), are
    // left out, so only the second pane counts.
    EXPECT_EQ(countHits(tracing, {{1, 1, 2}, up}, 0, 1, ITarvix::fromSurface), 1) << "from the first one";
    EXPECT_EQ(countHits(tracing, {{1, 0, 2}, up}, 1, 1), 1) << "without the face of the receiver";

    // The two sides of a leaf have vertices of their own.
    const Mesh leaf =
        tracing.add({{-1, 3, -1}, {1, 3, -1}, {0, 3, 1}, {-1, 3, -1}, {1, 3, -1}, {0, 3, 1}}, {0, 1, 2, 3, 5, 4});
    leaf->getFaceFlags()[0] = leaf->getFaceFlags()[1] = 1;
    EXPECT_EQ(countHits(tracing, {{0, 2.5f, 0}, up}), 2);
}

TEST(RayTracing, KnowsMeshesByTheirPlace) {
    Tracing tracing;
    Mesh first = tracing.addPane(1);
    const Mesh second = tracing.addPane(2), third = tracing.addPane(3);
    EXPECT_EQ(third->getIndex(), 2u);
    second->setValid(false);
    EXPECT_EQ(countHits(tracing, {{1, 0, 2}, up}), 2);
    // The meshes behind a released one move up: third goes from 2 to 1. As second is still
    // invalid, third is the only one left to hit.
    first.reset();
    EXPECT_EQ(third->getIndex(), 1u);
    EXPECT_EQ(countHits(tracing, {{1, 0, 2}, up}), 1);
    EXPECT_EQ(countHits(tracing, {{1, 0, 2}, up}, 1, 1), 0) << "the index is the new one for rays, too";
    second->setValid(true);
    EXPECT_EQ(countHits(tracing, {{1, 0, 2}, up}), 2);
}

TEST(RayTracing, TakesAnyNumbers) {
    Tracing tracing;
    const float none = std::numeric_limits<float>::quiet_NaN(), endless = std::numeric_limits<float>::infinity();
    for (const Mesh& wrong : {tracing.add({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}, {0, 1, 3}),
                              tracing.add({{0, 0, 0}, {1, none, 0}, {0, 0, 1}}, {0, 1, 2}), tracing.add({}, {})}) {
        // A mesh with an index beyond its vertices, with a coordinate that is no number or without
        // any faces can't be made valid afterwards.
        wrong->setValid(true);
        EXPECT_FALSE(wrong->isValid());
        EXPECT_EQ(wrong->getFaceCount(), 0u);
    }
    const Mesh pane = tracing.addPane(1);
    for (const float nowhere : {none, endless, 1e30f}) {
        // 0 and not -1: even such a ray has to end properly.
        EXPECT_EQ(countHits(tracing, {{nowhere, 0, 1}, up}), 0);
        EXPECT_EQ(countHits(tracing, {{1, 0, 2}, {0, nowhere, 0}}), 0);
    }
}

TEST(RayTracing, FindsWhatLiesInABox) {
    Tracing tracing;
    const Mesh triangle =
        tracing.add({{0, 0, 0}, {10, 0, 0}, {0, 0, 10}}, {0, 1, 2}, {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 5, 0}}});
    // The triangle lies at y = 5, and the box is given by its whole size: around 5.4 it reaches
    // down to 4.9, around 5.6 only to 5.1. The long edge is x + z = 10; the nearest corner of the
    // box has 4.9 + 4.9 = 9.8 in the third case, but 5.1 + 5.1 = 10.2 in the fourth.
    const struct {
        CVector3 center;
        bool found;
    } cases[] = {
        {{2, 5.4f, 2}, true},      // through the face
        {{2, 5.6f, 2}, false},     // above it
        {{5.4f, 5, 5.4f}, true},   // cut by the long edge
        {{5.6f, 5, 5.6f}, false},  // beyond that, though the box around the triangle is met
        {{-0.4f, 5, -0.4f}, true},
    };
    for (const auto& [center, found] : cases) {
        EXPECT_EQ(tracing.system->testBox(center, {1, 1, 1}), found) << center.x << ", " << center.y;
    }
}

TEST(RayTracing, KeepsPhotonsInAClosedRoomWithTheSameResultOnAnyNumberOfCores) {
    Tracing alone(1), together;
    const Room one = shootPhotons(alone, 20000), all = shootPhotons(together, 20000);
    EXPECT_EQ(one.lost, 0);
    EXPECT_LT(one.stuck, 400) << "of 400,000 bounces; some end in a corner";
    // Rounding makes a sum of floats depend on the order of its terms, and the photons draw from
    // one random sequence. Equal sums therefore need callbacks in the same order with any number
    // of threads.
    EXPECT_EQ(one.sum, all.sum);
}

TEST(RayTracing, StopsWhenACallbackThrows) {
    struct Failing : CountingResult {
        using CountingResult::CountingResult;
        void onEnd(ITarvix*, const CRay3D&) override {
            // Frees the object although the exception leaves the function.
            const std::unique_ptr<Failing> self(this);
            throw std::runtime_error("disk full");
        }
    };
    Tracing tracing;
    const Mesh pane = tracing.addPane(1);
    int count = 0;
    const auto castMany = [&] {
        for (int i = 0; i < 40000; ++i) {
            auto* const result = i == 20000 ? new Failing(count) : new CountingResult(count);
            tracing.tracer->castAny(result, {{1, 0, 2}, up}, 1000, ITarvix::none, ITarvix::none, ITarvix::fromLight);
        }
    };
    castMany();
    // The rays are cast outside of this check, so the exception has to come out of flush. The
    // results that had no callback yet must be freed by the tracer.
    EXPECT_THROW(tracing.tracer->flush(true), std::runtime_error);
    EXPECT_EQ(resultsAlive, 0);
    EXPECT_EQ(countHits(tracing, {{1, 0, 2}, up}), 1) << "the next pass begins anew";

    castMany();
    // Must free the waiting results without letting the exception of the failing one out.
    tracing.tracer->cancel();
    EXPECT_EQ(resultsAlive, 0);
}
