#include "shaders/shaderinspection.h"

#include "shaders/shaderdatabase.h"
#include "testhost.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

struct Library final : EffectNames {
    std::optional<Effect> findEffectByShortIdentifier(uint32_t identifier) const override {
        return identifier == 100 ? std::optional(Effect{"Marble", 1296}) : std::nullopt;
    }
};

}  // namespace

TEST(EffectKey, IsDescribedInWords) {
    const std::string marble = "Effect: Marble (100)\n";
    const struct {
        const char* key;
        std::optional<std::string> text;  // none for what is no key
    } cases[] = {
        {"2S////2/1////3", marble + "Fog: none\nTransformation: biased\nRender type: normal\n"
                                    "Directional/Point lights: 2\nDynamic point lights: 1\nLow quality rendering\n"
                                    "Distance to alpha\nRendering of back side\n"},
        {"1/4/1/1///ff/10/-/",
         "Effect: unknown\nFog: height exponential\nTransformation: bones\n"
         "Render type: projection\nPer-Texel Lightmaps: 255\nPer-Vertex Lightmaps: 16\n"},
        {"2s/*/1/0", marble + "Render without color\nTransformation: biased\n"},
        {"2s/*//1/further", marble + "Render to R-Buffer\nTransformation: bones\n"},
        {"2s", {}},
        {"", {}},
        {"?/*//", {}},
        {"2s/*/1", {}},
        {"2s/*/2/", {}},
        {"2s/5////////", {}},
        {"2s//2///////", {}},
        {"2s///2//////", {}},
        {"2s///////", {}},
        {"2s/////100////", {}},
        {"2s////////x/", {}},
    };
    const Library library;
    for (const auto& [key, text] : cases) EXPECT_EQ(describeEffectKey(key, &library), text) << key;
    EXPECT_EQ(describeEffectKey("2s/*//", nullptr), "Effect: unknown\nRender to R-Buffer\nTransformation: biased\n");
}

TEST(ShaderInspection, ShowsWhatTheRendererHolds) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    ASSERT_TRUE(renderer) << host.failure();
    const auto count = [&](uint32_t kind) {
        const ReleasePtr<IDBShaderEnum> shaders(renderer->createShaderEnumerator(kind));
        IDBShaderEnum::Digest digest;
        int number = 0;
        while (shaders->next(&digest)) ++number;
        return number;
    };
    const auto textOf = [&](auto&& operation) {
        std::string text;
        CSafeString holder(text);
        operation(&holder);
        return text;
    };
    const int ownShaders = count(4);  // of the renderer, which uses model 3 here
    EXPECT_EQ(count(3), 0);
    constexpr DWORD code[] = {0xFFFF0200, 0x0000FFFF};
    static_cast<CRenderer&>(*renderer).pixelShaders(0).findOrAddCode(code);
    EXPECT_EQ(count(3), 1);
    EXPECT_EQ(count(4), ownShaders);
    const auto cached = [&](uint32_t kind, uint32_t index) {
        return textOf([&](ISafeString* text) { renderer->disassembleCachedShader(kind, index, false, text); });
    };
    EXPECT_NE(cached(3, 0).find("ps_2_0"), std::string::npos);
    EXPECT_EQ(cached(3, 1), "");
    EXPECT_EQ(cached(3, ~0u), "");
    EXPECT_EQ(cached(5, 0), "");
    EXPECT_EQ(renderer->createShaderEnumerator(5), nullptr);

    const ReleasePtr<IDBEffectEnum> effects(renderer->createEffectEnumerator(0));
    ASSERT_TRUE(effects);
    EXPECT_EQ(effects->next(), nullptr);
    EXPECT_EQ(renderer->createEffectEnumerator(8), nullptr);
    EXPECT_EQ(textOf([&](ISafeString* text) { EXPECT_TRUE(renderer->describeEffect("1/*//", text)); }),
              "Effect: unknown\nRender to R-Buffer\nTransformation: biased\n");

    ASSERT_EQ(renderer->getStaticVertexShaderCount(), 1u);
    EXPECT_EQ(textOf([&](ISafeString* text) { renderer->getStaticVertexShaderName(0, text); }), "Billboard");
    EXPECT_NE(textOf([&](ISafeString* text) {
                  EXPECT_TRUE(renderer->disassembleStaticPixelShader(0, true, text));
              }).find("ps_2_"),
              std::string::npos);
    EXPECT_FALSE(renderer->disassembleStaticPixelShader(renderer->getStaticPixelShaderCount(), true, nullptr));
}

TEST(ShaderInspection, HasNothingToShowOfADamagedDatabase) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    WText path;
    CSafeStringW holder(path);
    host.files.getNativePath(u"cache/ps2_0.db", &holder);
    const ReleasePtr<IDatabase> database(host.services.openDatabase(path.c_str()));
    ASSERT_TRUE(database->execute("DROP TABLE data"));
    // The connection of the renderer only finds out when it reads.
    IDBShaderEnum::Digest digest;
    EXPECT_FALSE(host::owned(renderer->createShaderEnumerator(3))->next(&digest));
    EXPECT_EQ(renderer->createShaderEnumerator(3), nullptr);
}
