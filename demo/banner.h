#pragma once

#include "norvane/geometry.h"
#include "norvane/renderer.h"
#include "norvane/scene.h"

// Cloth in the wind, which the host writes in every frame.
class Banner {
public:
    struct Cloth {
        const WChar* effect;
        float width, height;
        CVector2 pictures = {1, 1};  // of its texture, side by side and above each other
    };
    // `place` has the middle of its upper edge at 0, and its front in the south.
    Banner(renderer::IRenderer& renderer, renderer::IScene& scene, const CMatrix& place, const Cloth& cloth);

    void wave(float time);

private:
    static constexpr uint16_t columns = 24, rows = 16;
    static constexpr uint32_t vertexCount = (columns + 1) * (rows + 1), faceCount = 2 * columns * rows;

    CVector3 findPlace(float x, float y, float time) const;

    Cloth cloth_;
    renderer::IMaterialDynamic* material_;  // belongs to the scene, with its geometry
};
