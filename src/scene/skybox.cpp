/*
 * Draws up to six textured faces around the eye. `render` prepares the textures, has
 * `writeVertices` fill the buffer anew with the current rotation and bottom, and then draws one
 * strip for each face that has a texture. Of the view it takes the turn but not the place, so the
 * box moves along with the camera.
 */
#include "scene/skybox.h"

#include "core/core.h"
#include "foundation/math.h"

namespace renderer {

namespace {

struct SkyVertex {
    CVector3 position;
    CVector2 texCoords;
};
static_assert(sizeof(SkyVertex) == 20);

constexpr uint32_t cornerCount = 4;
// 6 faces * 4 corners * 20 bytes = 480.
constexpr uint32_t verticesSize = CSkyBox::faceCount * cornerCount * sizeof(SkyVertex);

// Each face is a strip. Its corners stand on the upright edges of the box, which are numbered around it.
struct Corner {
    uint8_t edge;
    bool isTop;
    float u, v;
};
// clang-format off
constexpr Corner faces[CSkyBox::faceCount][cornerCount] = {
    {{0, true,  1, 0}, {1, true,  0, 0}, {0, false, 1, 1}, {1, false, 0, 1}},  // -z
    {{3, true,  0, 0}, {2, true,  1, 0}, {3, false, 0, 1}, {2, false, 1, 1}},  // +z
    {{0, true,  0, 0}, {3, true,  1, 0}, {0, false, 0, 1}, {3, false, 1, 1}},  // -x
    {{1, true,  1, 0}, {2, true,  0, 0}, {1, false, 1, 1}, {2, false, 0, 1}},  // +x
    {{0, true,  0, 0}, {1, true,  1, 0}, {3, true,  0, 1}, {2, true,  1, 1}},  // up
    {{0, false, 0, 0}, {1, false, 1, 0}, {3, false, 0, 1}, {2, false, 1, 1}},  // down
};
// clang-format on
constexpr CVector2 edges[] = {{-0.5f, -0.5f}, {0.5f, -0.5f}, {0.5f, 0.5f}, {-0.5f, 0.5f}};  // x and z

// The near plane must not cut into the box.
float edgeLength(float near) {
    // Seen from its centre, a box looks the same at any size, so the edge is free to follow the
    // near plane. With near at 1 it is 8, and the sides are 4 away; up to 0.625 it stays 5.
    return std::max(5.0f, 8 * near);
}

}  // namespace

void CSkyBox::advance(uint32_t nanoseconds) {
    for (const TextureSourcePtr& texture : textures_)
        if (texture) texture->advance(nanoseconds);
}

bool CSkyBox::writeVertices() {
    if (!vertices_) vertices_ = core_.vertexBuffers().getDynamicRef(verticesSize);
    CVertexBufferDynamic* const buffer = vertices_->buffer();
    auto* vertex = buffer ? static_cast<SkyVertex*>(buffer->lockDiscard()) : nullptr;
    // Without memory to write to, `render` draws no sky in this frame.
    if (!vertex) return false;
    const float sine = std::sin(rotation_), cosine = std::cos(rotation_);
    for (const auto& face : faces) {
        for (const auto& [edge, isTop, u, v] : face) {
            // The top stays at 0.5 while the bottom moves: an extent of 0.6 puts it at -0.1, and 0
            // folds the sides flat.
            const auto [x, z] = edges[edge];
            *vertex++ = {{x * cosine + z * sine, isTop ? 0.5f : 0.5f - bottom_, z * cosine - x * sine}, {u, v}};
        }
    }
    buffer->unlock();
    core_.device()->SetStreamSource(0, buffer->get(), 0, sizeof(SkyVertex));
    return true;
}

void CSkyBox::render(const CMatrix& view, const CMatrix4& projection, float near, bool isMirrored) {
    if (std::ranges::none_of(textures_, [](const TextureSourcePtr& texture) { return texture != nullptr; })) return;
    for (const TextureSourcePtr& texture : textures_)
        if (texture) texture->prepare(TextureKind::flat);
    if (!writeVertices()) return;

    CMatrix around = view;  // the camera's turn alone, with the box made larger
    // Vectors are rows here, so scaling the first three rows enlarges the box before it is turned.
    // Row 3 holds the place and is cleared.
    for (int row = 0; row < 3; ++row) around.rows[row] *= edgeLength(near);
    around.rows[3] = {};

    IDirect3DDevice9& device = *core_.device();
    const ScopedStateGroup states(core_.stateBlocks(), StateGroup::skyBox, isMirrored);
    device.SetVertexShader(core_.internals().simpleTransformTexture());
    setVertexShaderMatrix(device, multiplyMatrix4(expandAffineMatrix(around), projection));
    device.SetPixelShader(core_.internals().textureColor());
    for (uint32_t face = 0; face < faceCount; ++face) {
        // Faces keep their places in the buffer even when some have no texture: face 2 starts at
        // vertex 8 in either case.
        if (!textures_[face]) continue;
        device.SetTexture(0, textures_[face]->getD3DTexture(TextureKind::flat));
        device.DrawPrimitive(D3DPT_TRIANGLESTRIP, face * cornerCount, 2);
    }
}

}  // namespace renderer
