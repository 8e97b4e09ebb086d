/*
 * Checks how places for render targets are cut out of textures that a manager shares among caches.
 * A cache hands out targets with one place per layer, by default two layers in different textures.
 * The tests go through frames in a fixed order: resetUse() frees the places, acquire() takes them
 * again, and trim() gives back what is not in use. The last test ends a cache while it is at work.
 */
#include "core/rendertargetpool.h"

#include "testdevice.h"

#include <gtest/gtest.h>
#include <random>

using namespace renderer;

namespace {

bool operator==(const RECT& a, const RECT& b) {
    return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}

// Edges are half open, so neighbours that only touch do not overlap: a place that ends at x = 256
// and one that begins there fail 256 < 256.
bool overlap(const CPooledTarget::Layer& a, const CPooledTarget::Layer& b) {
    return a.texture.color == b.texture.color && a.rect.left < b.rect.right && b.rect.left < a.rect.right &&
           a.rect.top < b.rect.bottom && b.rect.top < a.rect.bottom;
}

constexpr D3DFORMAT format = D3DFMT_R32F;

}  // namespace

TEST(RenderTargetPool, PacksTightlyAndSharesSquaresAmongStrips) {
    TestDevice device;
    CRTManager manager(device);
    CRTTargetCache cache(manager, format, 1);
    const auto rect = [](CPooledTarget* target) { return target->layers()[0].rect; };

    EXPECT_TRUE(rect(cache.acquire(256, 256)) == (RECT{0, 0, 256, 256}));
    EXPECT_TRUE(rect(cache.acquire(512, 512)) == (RECT{512, 0, 1024, 512}));
    // A strip takes half of a 512 square: its 200 rows are rounded up to 256, so the next strip
    // starts at 512 + 256 = 768.
    EXPECT_TRUE(rect(cache.acquire(512, 200)) == (RECT{0, 512, 512, 712}));
    EXPECT_TRUE(rect(cache.acquire(512, 256)) == (RECT{0, 768, 512, 1024}));
    EXPECT_TRUE(rect(cache.acquire(128, 128)) == (RECT{256, 0, 384, 128}));
    EXPECT_EQ(manager.textureCount(format), 1u);
    cache.acquire(1024, 1024);
    EXPECT_EQ(manager.textureCount(format), 2u);
    EXPECT_EQ(cache.acquire(1025, 1), nullptr);
}

TEST(RenderTargetPool, HandsOutTheSamePlacesInEveryFrame) {
    TestDevice device;
    CRTManager manager(device);
    CRTTargetCache cache(manager, format);
    CPooledTarget* first = cache.acquire(300, 200);
    ASSERT_EQ(first->layers().size(), 2u);
    EXPECT_FALSE(first->layers()[0].texture.color == first->layers()[1].texture.color);
    cache.acquire(300, 200);
    cache.resetUse();
    device.takeCalls();
    EXPECT_EQ(cache.acquire(290, 180), first);
    EXPECT_TRUE(device.takeCalls().empty());
    cache.trim();
    // With no target in use any more, the second trim() has nothing to keep and the textures go.
    cache.resetUse();
    cache.trim();
    EXPECT_EQ(manager.textureCount(format), 0u);
}

// Whatever comes and goes, in two pools that share their textures: no two targets of a pool overlap.
TEST(RenderTargetPool, NeverGivesAPlaceTwice) {
    TestDevice device;
    CRTManager manager(device);
    std::mt19937 random(1);
    {
        // The inner block ends both caches before the manager is asked for its count, which must
        // then be zero.
        CRTTargetCache caches[] = {{manager, format, 1}, {manager, format, 2}};
        for (int frame = 0; frame < 200; ++frame) {
            CRTTargetCache& cache = caches[frame % 2];
            cache.resetUse();
            std::vector<CPooledTarget*> targets;
            for (unsigned count = random() % 12; count-- > 0;)
                targets.push_back(cache.acquire(1 + random() % 700, 1 + random() % 700));
            cache.trim();
            for (size_t i = 0; i < targets.size(); ++i)
                for (size_t j = 0; j < i; ++j)
                    for (const auto& a : targets[i]->layers())
                        for (const auto& b : targets[j]->layers()) ASSERT_FALSE(overlap(a, b)) << "frame " << frame;
        }
    }
    EXPECT_EQ(manager.textureCount(format), 0u);
}

namespace {

// Gives its targets up with the device, as shadow passes do.
struct Owner final : IDiscardable {
    Owner(RendererDevice& device, CRTManager& manager) : manager(manager), registration(device, this) { restore(); }
    void* query(uint32_t) override { return nullptr; }
    void discard() override { cache.reset(); }
    void restore() override { cache = std::make_unique<CRTTargetCache>(manager, format); }

    CRTManager& manager;
    std::unique_ptr<CRTTargetCache> cache;
    // Declared last and so destroyed first, before the cache that discard() resets.
    DiscardableRegistration registration;
};

}  // namespace

TEST(RenderTargetPool, SurvivesARecoveryThatEndsTheCacheInUse) {
    TestDevice device;
    CRTManager manager(device);
    Owner owner(device, manager);
    owner.cache->acquire(64, 64);
    devicehooks::failCreations(devicehooks::Kind::texture, 1);
    // The failed creation makes the device discard and restore its objects, so discard() destroys
    // this very cache while its acquire() still runs. It has to return null without touching its
    // members again.
    EXPECT_EQ(owner.cache->acquire(1024, 1024), nullptr);
    EXPECT_EQ(manager.textureCount(format), 0u);
    EXPECT_NE(owner.cache->acquire(1024, 1024), nullptr);
}
