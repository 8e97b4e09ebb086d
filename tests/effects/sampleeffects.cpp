#include "effects/effectlibrary.h"
#include "effects/surfacekit.h"
#include "folders.h"
#include "foundation/values.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// The effects that come with the renderer, for people to copy.
struct SampleEffects : testing::Test, TestRooms {
    SampleEffects() : TestRooms({.content = sampleDataFolder}) {}

    CEffectCustomBase& find(std::u16string_view identifier) {
        uint64_t effect = 0;
        EXPECT_TRUE(parseBase36(identifier, effect));
        return dynamic_cast<CEffectCustomBase&>(*effects.findEffect(effect));
    }
};

// Vertices with one set of texture coordinates.
struct SurfacePoint final : CEffectSampler::ICoordSource {
    explicit SurfacePoint(const CVector2& uv) : uv(uv) {}
    bool getUV(uint32_t set, CVector2* value) const override {
        *value = uv;
        return set == 0;
    }
    bool getColor(uint32_t, ColorRGB*) const override { return false; }

    CVector2 uv;
};

}  // namespace

// What a baker of light asks, without drawing anything.
TEST_F(SampleEffects, KnowTheirColorOnTheCpu) {
    const auto makeSampler = [&](CEffectImpl& effect) {
        const TestSurface surface(effects, effect, makeQuad());
        return effect.createSampler(surface);
    };
    const auto fence = makeSampler(find(u"FENCE")), wall = makeSampler(find(u"BRICKS"));
    const SurfacePoint wire({0, 0}), gap({1.0f / 12, 0}), brick({0.125f, 0.06f});
    EXPECT_TRUE(fence->isVarying());
    EXPECT_EQ(fence->sampleAlpha(wire), 1);
    EXPECT_EQ(fence->sampleAlpha(gap), 0);
    EXPECT_FALSE(wall->isVarying());
    EXPECT_EQ(wall->sampleAlpha(brick), 1);
    EXPECT_GT(wall->sampleColor(brick).r, 1.3f * wall->sampleColor(brick).b);
    EXPECT_EQ(makeSampler(*effects.findEffect(0))->sampleAlpha(brick), 0);
}

// Materials begin with the built-in effect, which has no texture of its own.
TEST_F(SampleEffects, BringTheirTexturesToNewMaterials) {
    CEffectImpl &first = *effects.findEffect(1), &wall = find(u"BRICKS"), &cloth = find(u"TARTAN");
    TestSurface surface(effects, first, makeQuad());
    const auto changeEffect = [&](CEffectImpl& from, CEffectImpl& to) {
        to.initParameterValues(surface, &from, textures);
        uint64_t texture = 0;
        EXPECT_TRUE(surface.getTextureID(0, &texture));
        return uint64ToBase36(texture);
    };
    EXPECT_EQ(changeEffect(first, wall), "BRICK");
    EXPECT_EQ(changeEffect(wall, cloth), "BRICK");  // as people have chosen it
}
