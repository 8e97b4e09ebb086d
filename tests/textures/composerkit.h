/*
 * Sets up rooms with the sample data and helps composer tests to make small images from a function
 * of the coordinates, to build a composer from a graph, and to catch what a drawing leaves on a
 * target. Chained in this order, the helpers let a test compare the result with a computed
 * picture.
 */
#pragma once

#include "folders.h"
#include "norvane/imagecomposer.h"
#include "picture.h"
#include "testrooms.h"

// Rooms with the sample data, and small pictures to compose in them.
struct ComposerKit : TestRooms {
    explicit ComposerKit(const std::string& options = drawing)
        : TestRooms({.configuration = options, .content = sampleDataFolder}) {
        openCaches();
    }

    ReleasePtr<renderer::IImageCustom> image(uint32_t width, uint32_t height,
                                             const std::function<D3DCOLOR(int x, int y)>& color) {
        auto result = host::owned(textures.createImageCustom(width, height, true));
        uint32_t pitch;
        auto* row = static_cast<char*>(result->lock(&pitch));
        // The pitch is in bytes and may exceed width * 4, so rows are stepped as char and just the
        // texels within a row as colours.
        for (uint32_t y = 0; y < height; ++y, row += pitch)
            for (uint32_t x = 0; x < width; ++x)
                reinterpret_cast<D3DCOLOR*>(row)[x] = color(static_cast<int>(x), static_cast<int>(y));
        result->unlock();
        return result;
    }
    ReleasePtr<renderer::IImageCustom> flat(D3DCOLOR color) {
        return image(2, 2, [=](int, int) { return color; });
    }

    ReleasePtr<renderer::IImageComposer> compose(const std::function<void(renderer::IImageComposerBuilder&)>& add) {
        const auto builder = host::owned(textures.createImageComposerBuilder());
        add(*builder);
        WText error;
        CSafeStringW holder(error);
        auto result = host::owned(builder->build(&holder));
        // A failed build is reported with its message but still returns null, so callers that go
        // on to draw must check.
        EXPECT_TRUE(result) << wideToUtf8(error);
        return result;
    }

    // What `draw` leaves on a target of this size.
    Picture picture(uint32_t width, uint32_t height, const std::function<void()>& draw,
                    const ColorRGBA& background = {0, 0, 0, 0}) {
        const auto target = host::owned(textures.createImageRT(width, height, true));
        renderer::ITargetSurface* surface = target->getTargetSurface();
        core.beginScene();
        core.pushTarget(surface);
        surface->clear(background);
        draw();
        core.popTarget(surface);
        core.endScene();
        std::vector<uint32_t> pixels(size_t{width} * height);
        // Read after the scene has ended, when the drawing is complete. The pixels arrive row
        // after row without gaps.
        EXPECT_TRUE(surface->readPixels(pixels.data()));
        return computePicture(width, height, [&](int x, int y) { return pixels[static_cast<size_t>(y) * width + x]; });
    }
};
