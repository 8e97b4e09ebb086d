#pragma once

#include "core/vertexbuffers.h"
#include "textures/texturebase.h"

#include <array>

namespace renderer {

class Core;

// Six pictures on a box around the camera.
class CSkyBox {
public:
    static constexpr uint32_t faceCount = 6;

    explicit CSkyBox(Core& core) : core_(core) {}

    void setTexture(uint32_t face, TextureSourcePtr texture) { textures_[face] = std::move(texture); }  // null: no face
    void setBottom(float extent) { bottom_ = extent; }  // how far down the sides reach, 0 to 1
    void setRotation(float angle) { rotation_ = angle; }
    void advance(uint32_t nanoseconds);

    // With a projection that has no far distance, nor the near plane of a mirror.
    void render(const CMatrix& view, const CMatrix4& projection, float near, bool isMirrored);

private:
    bool writeVertices();

    Core& core_;
    std::array<TextureSourcePtr, faceCount> textures_;
    float bottom_ = 1;
    float rotation_ = 0;
    std::unique_ptr<CVBManager::CDynamicRef> vertices_;
};

}  // namespace renderer
