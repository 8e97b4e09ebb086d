// A look into the caches, as tools take it.

#include "norvane/shaders.h"
#include "testhost.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(ShaderInspection, ShowsWhatTheRendererHolds) {
    TestHost host(u"<renderer><NullDev/><Profile force='fx_2_0'/></renderer>");
    const TestRendererPtr renderer = host.createRenderer();
    ASSERT_TRUE(renderer) << host.failure();
    // Each call makes a new enumerator, so every count starts at the first shader.
    const auto count = [&](uint32_t kind) {
        const ReleasePtr<IDBShaderEnum> shaders(renderer->createShaderEnumerator(kind));
        IDBShaderEnum::Digest digest;
        int number = 0;
        while (shaders->next(&digest)) ++number;
        return number;
    };
    // The holder writes into the string that it was made with, so the text is complete once the
    // operation returns.
    const auto textOf = [&](auto&& operation) {
        std::string text;
        CSafeString holder(text);
        operation(&holder);
        return text;
    };
    // The count serves below as the first index that is out of range.
    const int ownShaders = count(3);  // of the renderer, which uses model 2 here
    EXPECT_GT(ownShaders, 0);
    EXPECT_EQ(count(4), 0);
    const auto cached = [&](uint32_t kind, uint32_t index) {
        return textOf([&](ISafeString* text) { renderer->disassembleCachedShader(kind, index, false, text); });
    };
    EXPECT_NE(cached(3, 0).find("ps_2_0"), std::string::npos);
    // One past the last index, the largest index and an unknown kind all leave the text empty
    // instead of failing.
    EXPECT_EQ(cached(3, ownShaders), "");
    EXPECT_EQ(cached(3, ~0u), "");
    EXPECT_EQ(cached(5, 0), "");
    EXPECT_EQ(renderer->createShaderEnumerator(5), nullptr);

    const ReleasePtr<IDBEffectEnum> effects(renderer->createEffectEnumerator(0));
    ASSERT_TRUE(effects);
    // A known kind with no effects gives an enumerator that ends at once, while an unknown kind
    // gives null.
    EXPECT_EQ(effects->next(), nullptr);
    EXPECT_EQ(renderer->createEffectEnumerator(8), nullptr);
    EXPECT_EQ(textOf([&](ISafeString* text) { EXPECT_TRUE(renderer->describeEffect("1/*//", text)); }),
              "Effect: Diffuse (1)\nRender to R-Buffer\nTransformation: biased\n");

    // An assertion, since the next line asks for the name at index 0.
    ASSERT_EQ(renderer->getStaticVertexShaderCount(), 1u);
    EXPECT_EQ(textOf([&](ISafeString* text) { renderer->getStaticVertexShaderName(0, text); }), "Billboard");
    EXPECT_NE(textOf([&](ISafeString* text) {
                  EXPECT_TRUE(renderer->disassembleStaticPixelShader(0, true, text));
              }).find("ps_2_"),
              std::string::npos);
    // The count is itself one past the last index, so the call returns false and has no text to
    // write to the null pointer.
    EXPECT_FALSE(renderer->disassembleStaticPixelShader(renderer->getStaticPixelShaderCount(), true, nullptr));
}

TEST(ShaderInspection, HasNothingToShowOfADamagedDatabase) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    WText path;
    CSafeStringW holder(path);
    host.files.getNativePath(u"cache/ps2_0.db", &holder);
    // This second connection to the same file drops the table behind the renderer's back.
    const ReleasePtr<IDatabase> database(host.services.openDatabase(path.c_str()));
    ASSERT_TRUE(database->execute("DROP TABLE data"));
    // The connection of the renderer only finds out when it reads.
    IDBShaderEnum::Digest digest;
    // The order matters: the enumerator can still be made and fails at its first read. Once the
    // renderer has met the damage, it gives no enumerator at all.
    EXPECT_FALSE(host::owned(renderer->createShaderEnumerator(3))->next(&digest));
    EXPECT_EQ(renderer->createShaderEnumerator(3), nullptr);
}
