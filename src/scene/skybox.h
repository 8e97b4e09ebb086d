#pragma once

#include "effects/effects.h"
#include "effects/viewrenderinfo.h"

namespace renderer {

// Six pictures on a box around the camera.
class CSkyBox {
public:
    explicit CSkyBox(Effects& effects) : effects_(effects) {}

    void setTexture(uint32_t face, TextureSourcePtr texture);  // null leaves the face out
    void setBottom(float extent);                              // how far down the sides reach, 0 to 1
    void setRotation(float angle);
    void advance(uint32_t nanoseconds);

    // With a projection that has no far distance, nor the near plane of a mirror.
    void render(const CMatrix& view, const CMatrix4& projection, float near, bool isMirrored);

private:
    Effects& effects_;
    std::array<TextureSourcePtr, 6> textures_;
    float bottom_ = 1;
    float rotation_ = 0;
};

}  // namespace renderer
