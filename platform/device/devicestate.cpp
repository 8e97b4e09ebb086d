/*
 * Keeps the current state of the device and passes clears and draws on to the driver. Setters
 * check their argument, store it in state_ and mark in state_.changes what kind of thing is now
 * different; the driver gets that same state with each clear and draw. While recorded_ holds a
 * state block, render states, sampler states and vertex declarations go into the block instead,
 * and the setters of textures, shaders, streams and indices refuse. On a lost device clears and
 * draws are still checked, but do not reach the driver.
 */
#include "device/device.h"
#include "device/shader.h"

#include <algorithm>

// State and drawing.
namespace device {

namespace {

RECT intersection(const RECT& a, const RECT& b) {
    // Rectangles that do not meet give one with crossed edges: {0, 0, 10, 10} and {20, 0, 30, 10}
    // give {20, 0, 10, 10}. The result therefore needs isEmpty before it is used.
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

bool isEmpty(const RECT& rect) {
    return rect.left >= rect.right || rect.top >= rect.bottom;
}

}  // namespace

HRESULT Device::SetRenderTarget(DWORD index, IDirect3DSurface9* surface) {
    // There is one target only. Clearing slots 1 to 3 is accepted because they are empty anyway;
    // setting a surface there, or naming slot 4 or above, is refused.
    if (index != 0) return index < 4 && !surface ? D3D_OK : D3DERR_INVALIDCALL;
    auto* target = static_cast<Surface*>(surface);
    if (!target || isForeign(target) || !(target->shape().usage & D3DUSAGE_RENDERTARGET)) return D3DERR_INVALIDCALL;
    setTarget(target);
    return D3D_OK;
}

void Device::setTarget(Surface* target) {
    // Setting the same target again spares the driver a change of targets, but viewport and
    // scissor below still go back to the whole surface. A caller with a smaller viewport has to
    // set it after the target.
    if (state_.target.get() != target) {
        state_.target = Held(target);
        state_.changes |= targets | colorMask;
    }
    state_.viewport = {0, 0, target->shape().width, target->shape().height, 0, 1};
    state_.scissor = target->area();
    state_.changes |= viewport | scissoring;
}

HRESULT Device::GetRenderTarget(DWORD index, IDirect3DSurface9** target) {
    if (target) *target = nullptr;
    // The caller's pointer has been cleared already, so for the other slots it is null beside
    // D3DERR_NOTFOUND.
    return index == 0 ? give(state_.target.get(), target) : D3DERR_NOTFOUND;
}

HRESULT Device::SetDepthStencilSurface(IDirect3DSurface9* surface) {
    auto* depthStencil = static_cast<Surface*>(surface);
    // Null is allowed and takes the depth buffer away.
    if (depthStencil && !(depthStencil->shape().usage & D3DUSAGE_DEPTHSTENCIL)) return D3DERR_INVALIDCALL;
    if (isForeign(depthStencil)) return D3DERR_INVALIDCALL;
    if (state_.depthStencil.get() == depthStencil) return D3D_OK;
    state_.depthStencil = Held(depthStencil);
    state_.changes |= targets | rasterizing;  // the unit of a depth bias is the format's
    return D3D_OK;
}

HRESULT Device::GetDepthStencilSurface(IDirect3DSurface9** surface) {
    const HRESULT result = give(state_.depthStencil.get(), surface);
    // With no depth buffer set, give can succeed and leave null behind; the caller is told
    // D3DERR_NOTFOUND then. The order of the test matters, since surface is only looked into after
    // a success.
    return SUCCEEDED(result) && !*surface ? D3DERR_NOTFOUND : result;
}

HRESULT Device::SetViewport(const D3DVIEWPORT9* wanted) {
    // After a reset that failed there is no target.
    if (!wanted || wanted->Width == 0 || wanted->Height == 0 || !state_.target) return D3DERR_INVALIDCALL;
    const ImageShape& target = state_.target->shape();
    // Subtracting after the first comparison cannot wrap around, while X + Width could. On a
    // target 640 wide, X = 600 leaves 40, so a Width of 100 is refused.
    if (wanted->X > target.width || wanted->Width > target.width - wanted->X || wanted->Y > target.height ||
        wanted->Height > target.height - wanted->Y) {
        return D3DERR_INVALIDCALL;
    }
    state_.viewport = *wanted;
    state_.changes |= viewport;
    return D3D_OK;
}

HRESULT Device::GetViewport(D3DVIEWPORT9* current) {
    if (!current) return D3DERR_INVALIDCALL;
    *current = state_.viewport;
    return D3D_OK;
}

HRESULT Device::SetScissorRect(const RECT* rect) {
    // An empty rectangle is allowed, one with crossed edges is not. The target's size is not
    // looked at, so the scissor may reach beyond it.
    if (!rect || rect->left > rect->right || rect->top > rect->bottom) return D3DERR_INVALIDCALL;
    state_.scissor = *rect;
    state_.changes |= scissoring;
    return D3D_OK;
}

HRESULT Device::GetScissorRect(RECT* rect) {
    if (!rect) return D3DERR_INVALIDCALL;
    *rect = state_.scissor;
    return D3D_OK;
}

HRESULT Device::Clear(DWORD count, const D3DRECT* rects, DWORD flags, D3DCOLOR color, float z, DWORD stencil) {
    constexpr DWORD all = D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL;
    if (flags == 0 || flags & ~all || (count > 0 && !rects)) return D3DERR_INVALIDCALL;
    // Depth or stencil can only be cleared where there is a depth buffer; a clear of colour alone
    // goes without.
    if (flags & (D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL) && !state_.depthStencil) return D3DERR_INVALIDCALL;

    const D3DVIEWPORT9& view = state_.viewport;
    // A viewport at 100, 50 that is 200 wide and 100 high becomes {100, 50, 300, 150}.
    RECT limits{static_cast<LONG>(view.X), static_cast<LONG>(view.Y), static_cast<LONG>(view.X + view.Width),
                static_cast<LONG>(view.Y + view.Height)};
    // The scissor narrows the clear only while its test is switched on. Since it is cut with the
    // viewport, a scissor larger than the target does no harm.
    if (state_.render[D3DRS_SCISSORTESTENABLE]) limits = intersection(limits, state_.scissor);
    const auto clear = [&](const RECT& rect) {
        const RECT inside = intersection(rect, limits);
        // Rectangles wholly outside the limits are skipped without an error.
        if (!isEmpty(inside) && loss_ == Loss::none) driver_->clear(state_, inside, flags, color, z, stencil);
    };
    // No rectangles means the whole of the limits. The loop below then runs over an empty span,
    // for which rects may be null.
    if (count == 0) clear(limits);
    for (const D3DRECT& rect : std::span(rects, count)) clear({rect.x1, rect.y1, rect.x2, rect.y2});
    return D3D_OK;
}

HRESULT Device::SetRenderState(D3DRENDERSTATETYPE state, DWORD value) {
    // The lookup also guards the index into state_.render, and its entry tells which change bits
    // the state belongs to.
    const RenderStateInfo* info = findRenderState(state);
    if (!info) return D3DERR_INVALIDCALL;
    if (recorded_) {
        // A recorded value does not touch state_, so GetRenderState still answers the old one.
        recorded_->recordRender(state, value);
    } else {
        state_.setRender(state, value, info->change);
    }
    return D3D_OK;
}

HRESULT Device::GetRenderState(D3DRENDERSTATETYPE state, DWORD* value) {
    if (!findRenderState(state) || !value) return D3DERR_INVALIDCALL;
    *value = state_.render[state];
    return D3D_OK;
}

HRESULT Device::SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) {
    // Sampler states count from 1, and both numbers serve directly as indices, so this line is
    // what keeps them inside the arrays.
    if (sampler >= samplerCount || state == 0 || state >= samplerStateCount) return D3DERR_INVALIDCALL;
    if (recorded_) {
        recorded_->recordSampler(sampler, state, value);
    } else {
        state_.setSampler(sampler, state, value);
    }
    return D3D_OK;
}

HRESULT Device::GetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD* value) {
    if (sampler >= samplerCount || state == 0 || state >= samplerStateCount || !value) return D3DERR_INVALIDCALL;
    *value = state_.samplers[sampler][state];
    return D3D_OK;
}

// Of what follows nothing goes into a state block, so that setting it while one is recorded would be lost.

HRESULT Device::SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) {
    if (stage >= samplerCount || recorded_) return D3DERR_INVALIDCALL;
    // state_ holds the part that textures and cube textures share, not the interface pointer;
    // GetTexture goes the other way with callersPart.
    TextureImages* images = texturePart(texture);
    // Setting what is already set marks nothing, which spares the driver work at the next draw.
    if (state_.textures[stage].get() == images) return D3D_OK;
    if (isForeign(images)) return D3DERR_INVALIDCALL;
    if (images && !images->storage()) return D3DERR_INVALIDCALL;  // scratch textures are never drawn with
    state_.textures[stage] = Held(images);
    state_.changes |= textures;
    // One bit a stage: stage 3 adds 8. Bits of earlier calls stay set beside it.
    state_.changedTextures |= 1 << stage;
    return D3D_OK;
}

HRESULT Device::GetTexture(DWORD stage, IDirect3DBaseTexture9** texture) {
    if (stage >= samplerCount) return D3DERR_INVALIDCALL;
    return give(callersPart(state_.textures[stage].get()), texture);
}

HRESULT Device::SetVertexShader(IDirect3DVertexShader9* shader) {
    if (recorded_) return D3DERR_INVALIDCALL;
    auto* wanted = static_cast<VertexShader*>(shader);
    if (state_.vertexShader.get() == wanted) return D3D_OK;
    if (isForeign(wanted)) return D3DERR_INVALIDCALL;
    // It is held as its base class Shader; GetVertexShader casts it back, which relies on nothing
    // but vertex shaders ever being put in this slot.
    state_.vertexShader = Held<Shader>(wanted);
    state_.changes |= shaders;
    return D3D_OK;
}

HRESULT Device::GetVertexShader(IDirect3DVertexShader9** shader) {
    return give(static_cast<VertexShader*>(state_.vertexShader.get()), shader);
}

HRESULT Device::SetPixelShader(IDirect3DPixelShader9* shader) {
    if (recorded_) return D3DERR_INVALIDCALL;
    auto* wanted = static_cast<PixelShader*>(shader);
    if (state_.pixelShader.get() == wanted) return D3D_OK;
    if (isForeign(wanted)) return D3DERR_INVALIDCALL;
    state_.pixelShader = Held<Shader>(wanted);
    state_.changes |= shaders;
    return D3D_OK;
}

HRESULT Device::GetPixelShader(IDirect3DPixelShader9** shader) {
    return give(static_cast<PixelShader*>(state_.pixelShader.get()), shader);
}

HRESULT Device::SetVertexShaderConstantF(UINT first, const float* values, UINT registers) {
    // The range is not checked here: a false answer from the constants becomes D3DERR_INVALIDCALL.
    // The setters for integers, booleans and the pixel shader work alike.
    return state_.vertexConstants.setFloats(first, values, registers) ? D3D_OK : D3DERR_INVALIDCALL;
}

HRESULT Device::SetVertexShaderConstantI(UINT first, const int32_t* values, UINT registers) {
    return state_.vertexConstants.setIntegers(first, values, registers) ? D3D_OK : D3DERR_INVALIDCALL;
}

HRESULT Device::SetVertexShaderConstantB(UINT first, const BOOL* values, UINT registers) {
    return state_.vertexConstants.setBooleans(first, values, registers) ? D3D_OK : D3DERR_INVALIDCALL;
}

HRESULT Device::SetPixelShaderConstantF(UINT first, const float* values, UINT registers) {
    return state_.pixelConstants.setFloats(first, values, registers) ? D3D_OK : D3DERR_INVALIDCALL;
}

HRESULT Device::SetPixelShaderConstantI(UINT first, const int32_t* values, UINT registers) {
    return state_.pixelConstants.setIntegers(first, values, registers) ? D3D_OK : D3DERR_INVALIDCALL;
}

HRESULT Device::SetPixelShaderConstantB(UINT first, const BOOL* values, UINT registers) {
    return state_.pixelConstants.setBooleans(first, values, registers) ? D3D_OK : D3DERR_INVALIDCALL;
}

HRESULT Device::SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) {
    auto* wanted = static_cast<VertexDeclaration*>(declaration);
    if (isForeign(wanted)) return D3DERR_INVALIDCALL;
    if (recorded_) {
        recorded_->recordDeclaration(wanted);
    } else {
        state_.setDeclaration(wanted);
    }
    return D3D_OK;
}

HRESULT Device::GetVertexDeclaration(IDirect3DVertexDeclaration9** declaration) {
    return give(state_.declaration.get(), declaration);
}

HRESULT Device::SetFVF(DWORD fvf) {
    // Declarations made from a format code are kept, so setting the same code again finds the same
    // object instead of building another.
    const auto known =
        std::ranges::find(formatDeclarations_, fvf, [](const auto& declaration) { return declaration->fvf(); });
    // Going through SetVertexDeclaration means that a format code set during a recording is
    // recorded too. The qualified name calls this class's own method, not an override.
    if (known != formatDeclarations_.end()) return Device::SetVertexDeclaration(known->get());
    auto elements = declarationOfFormat(fvf);
    // A code that no declaration can be made from leaves both the list and the current declaration
    // as they were.
    if (!elements) return D3DERR_INVALIDCALL;
    formatDeclarations_.push_back(Held(new VertexDeclaration(*this, std::move(*elements), fvf)));
    return Device::SetVertexDeclaration(formatDeclarations_.back().get());
}

HRESULT Device::SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) {
    if (stream >= streamCount || recorded_) return D3DERR_INVALIDCALL;
    auto* wanted = static_cast<VertexBuffer*>(buffer);
    Stream& current = state_.streams[stream];
    // Buffer, offset and stride all have to match for the call to be skipped, because a new offset
    // alone already changes the vertex layout.
    if (current.buffer.get() == wanted && current.offset == offset && current.stride == stride) return D3D_OK;
    if (isForeign(wanted)) return D3DERR_INVALIDCALL;
    if (current.buffer.get() != wanted) current.buffer = Held(wanted);
    current.offset = offset;
    current.stride = stride;
    state_.changes |= vertexLayout;
    return D3D_OK;
}

HRESULT Device::SetIndices(IDirect3DIndexBuffer9* buffer) {
    if (recorded_) return D3DERR_INVALIDCALL;
    auto* wanted = static_cast<IndexBuffer*>(buffer);
    if (state_.indices.get() == wanted) return D3D_OK;
    if (isForeign(wanted)) return D3DERR_INVALIDCALL;
    state_.indices = Held(wanted);
    state_.changes |= Change::indices;
    return D3D_OK;
}

HRESULT Device::BeginScene() {
    // emplace replaces a scene still open, and EndScene without one resets nothing, so both calls
    // answer D3D_OK in any order.
    scene_.emplace(*driver_);
    return D3D_OK;
}

HRESULT Device::EndScene() {
    scene_.reset();
    return D3D_OK;
}

// There is no fixed lighting pipeline: only vertices in pixels can do without a vertex shader.
bool Device::canDraw() const {
    // Without a declaration nothing is drawn, whatever shader is set.
    return state_.declaration && (state_.declaration->isTransformed() || state_.vertexShader);
}

void Device::draw(const DrawCall& call) {
    // Draws on a lost device vanish here, and the calls below still answer D3D_OK.
    if (loss_ == Loss::none) driver_->draw(state_, call);
}

HRESULT Device::DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitives) {
    // vertexCount is 0 both for no primitives and for an unknown type, so one comparison refuses
    // either.
    if (!canDraw() || vertexCount(type, primitives) == 0) return D3DERR_INVALIDCALL;
    draw({.type = type, .primitives = primitives, .first = firstVertex});
    return D3D_OK;
}

HRESULT Device::DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT baseVertex, UINT /*minVertex*/, UINT /*vertices*/,
                                     UINT firstIndex, UINT primitives) {
    const uint64_t count = vertexCount(type, primitives);
    if (!canDraw() || !state_.indices || count == 0) return D3DERR_INVALIDCALL;
    // The count has 64 bits, so neither sum nor product can wrap. With 100 triangles of a list
    // from index 30 on and 2 bytes an index, (30 + 300) * 2 = 660 bytes have to be in the buffer.
    if ((firstIndex + count) * state_.indices->bytesPerIndex() > state_.indices->size()) return D3DERR_INVALIDCALL;
    draw({.type = type, .primitives = primitives, .first = firstIndex, .baseVertex = baseVertex, .indexed = true});
    return D3D_OK;
}

HRESULT Device::DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* vertices, UINT stride) {
    if (!canDraw() || vertexCount(type, primitives) == 0 || !vertices || stride == 0) {
        return D3DERR_INVALIDCALL;
    }
    // The vertices stay the caller's; the driver gets only their address and stride, in place of
    // stream 0.
    draw({.type = type, .primitives = primitives, .vertices = vertices, .stride = stride});
    // Direct3D leaves stream 0 empty behind such a draw.
    return Device::SetStreamSource(0, nullptr, 0, 0);
}

}  // namespace device
