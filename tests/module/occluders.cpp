/*
 * Makes an occluder from a box, saves it and reads it back, then puts both into scenes that end
 * before they do. The occluders are held by the test, so a scene must let go of them without
 * ending them. A shortened file and a mesh with a hole must be refused with a message.
 */
#include "foundation/streams.h"
#include "norvane/occluder.h"
#include "norvane/scene.h"
#include "scene/polygonbox.h"
#include "testhost.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(RendererOccluders, OutliveTheirSceneAndTheirFile) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    ASSERT_TRUE(renderer) << host.failure();

    PolygonBox box({{}, {1, 1, 1}});
    const ReleasePtr<IOccluder> occluder(renderer->createOccluder(&box, {}, &host.sink));
    ASSERT_TRUE(occluder) << host.failure();
    CMemoryWriteStream file;
    EXPECT_TRUE(occluder->save(&file, nullptr));
    CMemoryReadStream whole(file.bytes), cut(std::string_view(file.bytes).substr(0, 60));
    const ReleasePtr<IOccluder> copy(renderer->createOccluderEx(&whole, &host.sink));
    ASSERT_TRUE(copy) << host.failure();
    EXPECT_EQ(copy->getFaceCount(), 6u);
    EXPECT_EQ(renderer->createOccluderEx(&cut, &host.sink), nullptr);
    EXPECT_EQ(host.failure(), "read error");
    // Five of six faces leave the box open.
    box.faces.pop_back();
    EXPECT_EQ(renderer->createOccluder(&box, {}, &host.sink), nullptr);
    EXPECT_EQ(host.failure(), "mesh must be closed");

    const ReleasePtr<IScene> next(renderer->createScene());
    {
        // Ends at the closing brace, while both occluders live on and copy has also been given to
        // the other scene.
        const ReleasePtr<IScene> scene(renderer->createScene());
        scene->addOccluder(occluder.get());
        scene->addOccluder(copy.get());
        next->removeOccluder(copy.get());  // it is not there
        next->addOccluder(copy.get());     // now it is
    }
}
