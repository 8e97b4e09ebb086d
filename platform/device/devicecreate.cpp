/*
 * Makes the objects of a device. The calls check their arguments, most often by filling an
 * ImageShape and asking isPossible, and then go through create, which clears the caller's pointer
 * and turns lack of memory into a result code. Textures, surfaces on their own and shaders each
 * have a shared helper in between. State blocks go another way: BeginStateBlock keeps one in
 * recorded_, where the state setters find it, until EndStateBlock hands it out.
 */
#include "device/adapter.h"
#include "device/device.h"
#include "device/hooks.h"
#include "device/query.h"
#include "device/shader.h"
#include "image/pixelformat.h"
#include "shader/tokens.h"

// The creating calls of a device.
namespace device {

namespace {

bool isEdge(UINT edge) {
    // Edges from 1 to 16384 pass.
    return edge > 0 && edge <= maximumTextureEdge;
}

ImageShape shapeOf(const image::Image& image, D3DPOOL pool) {
    // The usage stays 0, so that isPossible asks of a loaded image only whether its format can be
    // sampled.
    return {.format = image.format,
            .width = image.width,
            .height = image.height,
            .levels = image.levels,
            .faces = image.faces,
            .pool = pool};
}

// Whether a texture or surface of that kind can exist.
bool isPossible(const ImageShape& shape) {
    // The format is null where findPixelFormat knows none, so this test has to come before the
    // lines that look into it.
    if (!shape.format || !isEdge(shape.width) || !isEdge(shape.height)) return false;
    const bool target = shape.usage & (D3DUSAGE_RENDERTARGET | D3DUSAGE_DEPTHSTENCIL);
    if (target && shape.pool != D3DPOOL_DEFAULT) return false;
    // Dynamic usage goes neither with targets nor with the managed pool.
    if (shape.usage & D3DUSAGE_DYNAMIC && (target || shape.pool == D3DPOOL_MANAGED)) return false;
    if (shape.usage & D3DUSAGE_RENDERTARGET) return shape.format->uses & image::drawn;
    if (shape.usage & D3DUSAGE_DEPTHSTENCIL) return shape.format->uses & image::depth;
    // Plain offscreen surfaces end here as well, since they carry no usage.
    return shape.format->uses & image::sampled;
}

}  // namespace

// Runs make only after the checks, and within withinMemory, so that a constructor that throws for
// lack of memory leaves the caller with null and an error code.
template <typename Make, typename Interface>
HRESULT Device::create(devicehooks::Kind kind, Interface** out, Make make) {
    if (!out) return D3DERR_INVALIDCALL;
    *out = nullptr;
    // The hook can make a creation fail as if video memory had run out, before anything is built.
    if (hooks::failsCreation(kind)) return D3DERR_OUTOFVIDEOMEMORY;
    // release() gives up the unique_ptr's ownership, so from here on the object is in the hands of
    // give.
    return withinMemory([&] { return give(make().release(), out); });
}

// The template's Kind is the class to build; the parameter kind only tells the hook what is being
// made.
template <typename Kind, typename Interface>
HRESULT Device::createTexture(ImageShape shape, D3DFORMAT format, UINT levels, devicehooks::Kind kind,
                              Interface** out) {
    shape.format = image::findPixelFormat(format);
    if (!isPossible(shape)) return D3DERR_INVALIDCALL;
    if (isLostFor(shape.pool)) return D3DERR_DEVICELOST;
    const UINT fullChain = image::fullLevelCount(shape.width, shape.height);
    const bool automatic = shape.usage & D3DUSAGE_AUTOGENMIPMAP;
    // With a full chain of 9 levels, a wish for 0 gives 9, for 3 gives 3, and for 10 is refused.
    // With automatic levels 0 and 1 both give 9, and 2 is refused.
    if (levels > fullChain || (automatic && levels > 1)) return D3DERR_INVALIDCALL;
    shape.levels = levels == 0 || automatic ? fullChain : levels;
    return create(kind, out, [&] { return std::make_unique<Kind>(*this, shape); });
}

HRESULT Device::CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DTexture9** texture, void* /*shared*/) {
    return createTexture<Texture>({.width = width, .height = height, .usage = usage, .pool = pool}, format, levels,
                                  devicehooks::Kind::texture, texture);
}

HRESULT Device::CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                  IDirect3DCubeTexture9** texture, void* /*shared*/) {
    // A cube has square faces, so the one edge serves as width and height.
    return createTexture<CubeTexture>({.width = edge, .height = edge, .faces = 6, .usage = usage, .pool = pool}, format,
                                      levels, devicehooks::Kind::cubeTexture, texture);
}

HRESULT Device::createTexture(const image::Image& image, D3DPOOL pool, IDirect3DTexture9** texture) {
    const ImageShape shape = shapeOf(image, pool);
    // Levels and faces come from the image itself, so a cube image is turned away here, as
    // createCubeTexture turns away one that has not six faces.
    if (!isPossible(shape) || image.faces != 1) return D3DERR_INVALIDCALL;
    return create(devicehooks::Kind::texture, texture, [&] { return std::make_unique<Texture>(*this, shape, image); });
}

HRESULT Device::createCubeTexture(const image::Image& image, D3DPOOL pool, IDirect3DCubeTexture9** texture) {
    const ImageShape shape = shapeOf(image, pool);
    if (!isPossible(shape) || image.faces != 6) return D3DERR_INVALIDCALL;
    return create(devicehooks::Kind::cubeTexture, texture,
                  [&] { return std::make_unique<CubeTexture>(*this, shape, image); });
}

HRESULT Device::CreateVertexBuffer(UINT size, DWORD usage, DWORD fvf, D3DPOOL pool, IDirect3DVertexBuffer9** buffer,
                                   void* /*shared*/) {
    if (size == 0 || pool == D3DPOOL_SCRATCH) return D3DERR_INVALIDCALL;
    if (isLostFor(pool)) return D3DERR_DEVICELOST;
    return create(devicehooks::Kind::vertexBuffer, buffer,
                  [&] { return std::make_unique<VertexBuffer>(*this, size, usage, pool, fvf); });
}

HRESULT Device::CreateIndexBuffer(UINT size, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                  IDirect3DIndexBuffer9** buffer, void* /*shared*/) {
    if (size == 0 || pool == D3DPOOL_SCRATCH) return D3DERR_INVALIDCALL;
    if (format != D3DFMT_INDEX16 && format != D3DFMT_INDEX32) return D3DERR_INVALIDCALL;
    if (isLostFor(pool)) return D3DERR_DEVICELOST;
    return create(devicehooks::Kind::indexBuffer, buffer,
                  [&] { return std::make_unique<IndexBuffer>(*this, size, usage, pool, format); });
}

HRESULT Device::createTarget(ImageShape shape, D3DFORMAT format, bool lockable, devicehooks::Kind kind,
                             IDirect3DSurface9** surface) {
    shape.format = image::findPixelFormat(format);
    if (!isPossible(shape)) return D3DERR_INVALIDCALL;
    // Quality counts from 0, so multiSampleQualities itself is already too high. Only surfaces
    // with quality 0 can be lockable.
    if (shape.quality >= multiSampleQualities || (lockable && shape.quality > 0)) return D3DERR_INVALIDCALL;
    if (isLostFor(shape.pool)) return D3DERR_DEVICELOST;
    // What lies in the default pool has to be released before a reset; surfaces in other pools
    // live through it.
    const auto atReset = shape.pool == D3DPOOL_DEFAULT ? Lifetime::AtReset::mustBeGone : Lifetime::AtReset::survives;
    return create(kind, surface, [&] { return std::make_unique<Surface>(*this, shape, lockable, atReset); });
}

HRESULT Device::CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE multiSample,
                                   DWORD quality, BOOL lockable, IDirect3DSurface9** surface, void* /*shared*/) {
    if (multiSample == D3DMULTISAMPLE_NONE && quality > 0) return D3DERR_INVALIDCALL;
    // The pool is left at its default, D3DPOOL_DEFAULT, the only one isPossible accepts for a
    // target.
    return createTarget({.width = width, .height = height, .quality = quality, .usage = D3DUSAGE_RENDERTARGET}, format,
                        lockable != FALSE, devicehooks::Kind::renderTarget, surface);
}

HRESULT Device::CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE multiSample,
                                          DWORD quality, BOOL /*discard*/, IDirect3DSurface9** surface,
                                          void* /*shared*/) {
    if (multiSample == D3DMULTISAMPLE_NONE && quality > 0) return D3DERR_INVALIDCALL;
    return createTarget({.width = width, .height = height, .quality = quality, .usage = D3DUSAGE_DEPTHSTENCIL}, format,
                        false, devicehooks::Kind::depthStencil, surface);
}

HRESULT Device::CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                            IDirect3DSurface9** surface, void* /*shared*/) {
    // What lies in the default pool is locked by reading it back, and that goes only for what can be drawn to.
    const image::PixelFormat* known = image::findPixelFormat(format);
    // An unknown format in another pool gets past this line, but createTarget refuses it.
    const bool readable = pool != D3DPOOL_DEFAULT || (known && known->uses & image::drawn);
    if (pool == D3DPOOL_MANAGED || !readable) return D3DERR_INVALIDCALL;
    return createTarget({.width = width, .height = height, .pool = pool}, format, true, devicehooks::Kind::any,
                        surface);
}

HRESULT Device::CreateQuery(D3DQUERYTYPE type, IDirect3DQuery9** query) {
    if (type != D3DQUERYTYPE_EVENT && type != D3DQUERYTYPE_OCCLUSION) return D3DERR_NOTAVAILABLE;
    // A null pointer only asks whether the type is supported, which the line before has settled.
    if (!query) return D3D_OK;
    // The driver's query is made inside the lambda, so running out of memory there is caught as
    // well.
    return create(devicehooks::Kind::query, query,
                  [&] { return std::make_unique<Query>(*this, type, driver_->createQuery(type)); });
}

template <typename Shader, typename Interface>
HRESULT Device::createShader(const DWORD* tokens, DWORD kind, Interface** out) {
    // The upper half of the first token tells the kind of shader: 0xFFFE0200 >> 16 is 0xFFFE, a
    // vertex shader, while pixel shaders have 0xFFFF.
    if (!tokens || tokens[0] >> 16 != kind) return D3DERR_INVALIDCALL;
    // The caller passes no length, so it is measured from the tokens. The span only looks into the
    // caller's memory.
    const std::span stream(tokens, shader::measure(tokens));
    const auto decoded = shader::decode(stream);
    if (!decoded) return D3DERR_INVALIDCALL;
    std::unique_ptr<DriverShader> program = driver_->createShader(*decoded);
    // The driver gives null for a program that cannot run here, and that is reported as a wrong
    // call rather than as lack of memory.
    if (!program) return D3DERR_INVALIDCALL;
    // If create fails before it runs the lambda, program is still owned here and is freed on
    // return.
    return create(devicehooks::Kind::shader, out,
                  [&] { return std::make_unique<Shader>(*this, stream, std::move(program)); });
}

HRESULT Device::CreateVertexShader(const DWORD* tokens, IDirect3DVertexShader9** shader) {
    return createShader<VertexShader>(tokens, 0xFFFE, shader);
}

HRESULT Device::CreatePixelShader(const DWORD* tokens, IDirect3DPixelShader9** shader) {
    return createShader<PixelShader>(tokens, 0xFFFF, shader);
}

HRESULT Device::CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements, IDirect3DVertexDeclaration9** declaration) {
    auto read = readDeclaration(elements);
    if (!read) return D3DERR_INVALIDCALL;
    return create(devicehooks::Kind::any, declaration,
                  [&] { return std::make_unique<VertexDeclaration>(*this, std::move(*read)); });
}

HRESULT Device::BeginStateBlock() {
    // Recordings do not nest: a second begin is refused and the first goes on.
    if (recorded_) return D3DERR_INVALIDCALL;
    recorded_ = std::make_unique<StateBlock>(*this);
    return D3D_OK;
}

HRESULT Device::EndStateBlock(IDirect3DStateBlock9** block) {
    if (!recorded_ || !block) return D3DERR_INVALIDCALL;
    // Releasing empties recorded_, which ends the recording: later setters write to state_ again.
    return give(recorded_.release(), block);
}

}  // namespace device
