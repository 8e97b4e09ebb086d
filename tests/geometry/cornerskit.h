#pragma once

#include "scene/scenekit.h"

// A view of pictures whose corners tell whether they stand upright: red and green above, blue and white below.
struct CornersKit : SceneKit {
    using Colors = std::vector<D3DCOLOR>;
    static constexpr D3DCOLOR red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, white = 0xFFFFFFFF,
                              black = 0xFF000000;
    const Colors upright = {red, green, blue, white}, nothing = Colors(4, black);

    CornersKit() { createView(); }

    uint64_t addCornersTexture() {
        constexpr UINT size = 64;
        return addTexture(
            image(size, size, [&](UINT x, UINT y) { return upright[y / (size / 2) * 2 + x / (size / 2)]; }));
    }

    // The colours at the four corners of a square around the middle of the screen, so many pixels away.
    Colors cornersAt(int distance) {
        const Picture picture = render();
        Colors colors;
        for (const int y : {24 - distance, 23 + distance})
            for (const int x : {32 - distance, 31 + distance}) colors.push_back(colorAt(picture, x, y));
        return colors;
    }
};
