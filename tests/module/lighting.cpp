/*
 * Loads a lighting grid from a stream through a renderer, then tries again with a stream that ends
 * after 60 bytes, which must give null and the message "read error" instead of half a grid.
 */
#include "lighting/gridfile.h"
#include "testhost.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(RendererLighting, LoadsGridsOrTellsWhyNot) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    ASSERT_TRUE(renderer) << host.failure();

    const std::string bytes = GridFile().bytes();
    CMemoryReadStream whole(bytes), cut(std::string_view(bytes).substr(0, 60));
    const ReleasePtr<ILightingGrid> grid(renderer->loadLightingGrid(&whole, &host.sink));
    ASSERT_TRUE(grid) << host.failure();
    EXPECT_EQ(grid->getNodeCount(), 2u);
    EXPECT_EQ(queryInterface<ILightingGrid>(grid.get()), grid.get());

    EXPECT_EQ(renderer->loadLightingGrid(&cut, &host.sink), nullptr);
    EXPECT_EQ(host.failure(), "read error");
}
