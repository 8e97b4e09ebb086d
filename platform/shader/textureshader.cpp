/*
 * Makes texture shaders out of token streams and fills two-dimensional and cube textures with
 * them. D3DXCreateTextureShader decodes and checks the tokens and wraps the program in a counted
 * object. Both fill functions end in one shared fill, which takes the faces and their levels in
 * turn. One Filler serves the whole texture, so its interpreter is built once and its limit on
 * steps covers the texels of all levels together.
 */
#include "counted.h"
#include "databuffer.h"
#include "image/convert.h"
#include "image/surfaces.h"
#include "shader/interpreter.h"

// Texture shaders: programs that fill a texture, run once for each texel on the CPU.
namespace shader {

namespace {

// For a whole texture, some ten seconds: nobody waits for a program that loops and loops.
constexpr uint64_t mostSteps = uint64_t{1} << 31;

class TextureShader final : public platform::Counted<ID3DXTextureShader> {
public:
    explicit TextureShader(Program program) : program(std::move(program)) {}

    // Encodes the program anew, as the original tokens are not kept. The caller owns the reference
    // to the buffer.
    HRESULT GetFunction(ID3DXBuffer** tokens) override {
        if (!tokens) return D3DERR_INVALIDCALL;
        const std::vector<uint32_t> stream = encode(program);
        *tokens = platform::makeBuffer(std::as_bytes(std::span(stream))).detach();
        return D3D_OK;
    }

    const Program program;
};

// Where a texel of a cube's face lies as seen from the middle: the coordinates go from -1 to 1, down and to the right.
Float4 directionOf(UINT face, float right, float down) {
    // The upper left corner of the first face, with right and down both -1, gives (1, 1, 1).
    // Directions are not normalized.
    switch (face) {
        case D3DCUBEMAP_FACE_POSITIVE_X: return {1, -down, -right, 1};
        case D3DCUBEMAP_FACE_NEGATIVE_X: return {-1, -down, right, 1};
        case D3DCUBEMAP_FACE_POSITIVE_Y: return {right, 1, down, 1};
        case D3DCUBEMAP_FACE_NEGATIVE_Y: return {right, -1, -down, 1};
        case D3DCUBEMAP_FACE_POSITIVE_Z: return {right, -down, 1, 1};
        default: return {-right, -down, -1, 1};
    }
}

class Filler {
public:
    Filler(const Program& program, bool cube) : interpreter_(program), cube_(cube) {}

    void fill(const image::Texels& texels, UINT face) {
        const image::Image exact(*image::findPixelFormat(D3DFMT_A32B32G32R32F), texels.width, texels.height);
        // Runs on from row to row without a pitch, so the rows of this image have to lie end to
        // end.
        auto* texel = reinterpret_cast<Float4*>(exact.bytes.get());
        const float width = 1.0f / static_cast<float>(texels.width), height = 1.0f / static_cast<float>(texels.height);
        // Of four texels in a row the first has its centre at 0.125; on a cube that becomes 2 *
        // 0.125 - 1 = -0.75, and a texel is 0.5 wide instead of 0.25.
        const float range = cube_ ? 2 : 1;  // of the coordinates
        interpreter_.setInput(D3DDECLUSAGE_PSIZE, 0, {range * width, range * height, 0, 1});
        for (uint32_t y = 0; y < texels.height; ++y) {
            for (uint32_t x = 0; x < texels.width; ++x) {
                const float u = (static_cast<float>(x) + 0.5f) * width, v = (static_cast<float>(y) + 0.5f) * height;
                *texel++ = compute(cube_ ? directionOf(face, 2 * u - 1, 2 * v - 1) : Float4{u, v, 0, 1});
            }
        }
        image::convert(exact.texels(0, 0), texels);
    }

private:
    Float4 compute(const Float4& position) {
        interpreter_.setInput(D3DDECLUSAGE_POSITION, 0, position);
        // A discarded texel ends the fill just as one that runs out of steps. run takes no more
        // than stepsLeft_, so the subtraction cannot wrap around.
        if (interpreter_.run(stepsLeft_) != Interpreter::Outcome::done) throw image::Failure{E_FAIL};
        stepsLeft_ -= interpreter_.steps();
        return interpreter_.output(D3DDECLUSAGE_COLOR, 0);
    }

    Interpreter interpreter_;
    const bool cube_;
    uint64_t stepsLeft_ = mostSteps;
};

HRESULT fill(IDirect3DBaseTexture9* texture, ID3DXTextureShader* shader) {
    return image::resultOf([&] {
        image::require(texture && shader);
        const UINT faces = image::faceCount(texture);
        // The cast relies on a shader that D3DXCreateTextureShader made. More than one face means
        // a cube.
        Filler filler(static_cast<TextureShader*>(shader)->program, faces > 1);
        for (UINT face = 0; face < faces; ++face) {
            for (UINT level = 0; level < texture->GetLevelCount(); ++level) {
                const auto surface = image::surfaceOf(texture, face, level);
                const image::LockedSurface locked(surface.get(), image::LockedSurface::Access::writing);
                filler.fill(locked.texels(), face);
            }
        }
    });
}

}  // namespace

}  // namespace shader

HRESULT D3DXCreateTextureShader(const DWORD* tokens, ID3DXTextureShader** shader) {
    if (!shader) return D3DERR_INVALIDCALL;
    *shader = nullptr;
    // The caller gives no length, so it has to come from measure.
    auto program = shader::decode({tokens, shader::measure(tokens)});
    if (!program || shader::describe(program->model).stage != shader::Stage::texture) return D3DXERR_INVALIDDATA;
    *shader = new shader::TextureShader(std::move(*program));
    return D3D_OK;
}

HRESULT D3DXFillTextureTX(IDirect3DTexture9* texture, ID3DXTextureShader* shader) {
    return shader::fill(texture, shader);
}

HRESULT D3DXFillCubeTextureTX(IDirect3DCubeTexture9* texture, ID3DXTextureShader* shader) {
    return shader::fill(texture, shader);
}
