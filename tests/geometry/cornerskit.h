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
        ComPtr<IDirect3DTexture9> texture;
        core.device()->CreateTexture(size, size, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, texture.put(), nullptr);
        D3DLOCKED_RECT locked;
        texture->LockRect(0, &locked, nullptr, 0);
        for (UINT y = 0; y < size; ++y)
            for (UINT x = 0; x < size; ++x)
                reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + y * locked.Pitch)[x] =
                    upright[y / (size / 2) * 2 + x / (size / 2)];
        texture->UnlockRect(0);
        return addTexture(save(*texture));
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
