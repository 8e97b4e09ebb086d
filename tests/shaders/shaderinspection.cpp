#include "shaders/shaderinspection.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

struct Library final : EffectNames {
    std::optional<Effect> findEffectByShortIdentifier(uint32_t identifier) const override {
        // The first field of a key is a number in base 36, and its letters may be of either case:
        // "2S" and "2s" give 2 * 36 + 28 = 100. A key that starts with "1" finds nothing here and
        // is described as unknown.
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
    // Without a library the same identifier 100 stays unknown, but the rest of the key is still
    // described.
    EXPECT_EQ(describeEffectKey("2s/*//", nullptr), "Effect: unknown\nRender to R-Buffer\nTransformation: biased\n");
}
