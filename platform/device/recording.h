/*
 * Declares a Device that leaves a line of text for the calls it notes, to be driven like any other
 * device and then asked for its lines. The Direct3D overrides take in what is asked of the device
 * itself, while noteLock and noteApply take in what happens to other objects. All of them write
 * through note into calls_, and takeRecord empties it. Objects appear by number, so a line that
 * creates one can be matched with the later lines that use it.
 */
#pragma once

#include "device/device.h"

#include <string>
#include <vector>

namespace device {

// A device that draws nothing and writes down what it is asked: what tests of drawing code look at. All the rest is as
// with a device that draws: objects, their memory, the state, failures and the rules of a reset. Calls that only ask
// for something are not written down.
class RecordingDevice final : public Device {
public:
    // Needs no choice of driver or device type from the caller: both are fixed inside, and the
    // window is passed on to Device.
    RecordingDevice(IDirect3D9& direct3D, HWND focusWindow);

    // From here to SetCurrentTexturePalette the line is written before Device acts, so its
    // presence does not mean that the call succeeded.
    HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) override;
    HRESULT Present(const RECT* source, const RECT* destination, HWND window, const void* dirtyRegion) override;
    HRESULT BeginScene() override;
    HRESULT EndScene() override;
    HRESULT EvictManagedResources() override;
    void SetGammaRamp(UINT swapChain, DWORD flags, const D3DGAMMARAMP* ramp) override;
    HRESULT SetPaletteEntries(UINT palette, const void* entries) override;
    HRESULT SetCurrentTexturePalette(UINT palette) override;

    // The creating methods are noted after Device has acted. Their lines end in the number of the
    // new object, or in "null" if there is none, so here a failure can be seen in the record.
    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9** texture, void* shared) override;
    HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture9** texture, void* shared) override;
    // These two take a finished image and begin with a small letter, unlike the Direct3D methods.
    // Their lines carry the Direct3D names all the same.
    HRESULT createTexture(const image::Image& image, D3DPOOL pool, IDirect3DTexture9** texture) override;
    HRESULT createCubeTexture(const image::Image& image, D3DPOOL pool, IDirect3DCubeTexture9** texture) override;
    HRESULT CreateVertexBuffer(UINT size, DWORD usage, DWORD fvf, D3DPOOL pool, IDirect3DVertexBuffer9** buffer,
                               void* shared) override;
    HRESULT CreateIndexBuffer(UINT size, DWORD usage, D3DFORMAT format, D3DPOOL pool, IDirect3DIndexBuffer9** buffer,
                              void* shared) override;
    HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE multiSample,
                               DWORD quality, BOOL lockable, IDirect3DSurface9** surface, void* shared) override;
    HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE multiSample,
                                      DWORD quality, BOOL discard, IDirect3DSurface9** surface, void* shared) override;
    HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                        IDirect3DSurface9** surface, void* shared) override;
    HRESULT CreateQuery(D3DQUERYTYPE type, IDirect3DQuery9** query) override;

    // The copying calls write both surfaces by number, the rectangles edge by edge, and "all" for
    // a null rectangle.
    HRESULT GetRenderTargetData(IDirect3DSurface9* target, IDirect3DSurface9* systemMemory) override;
    HRESULT StretchRect(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* destination,
                        const RECT* destinationRect, D3DTEXTUREFILTERTYPE filter) override;
    HRESULT ColorFill(IDirect3DSurface9* surface, const RECT* rect, D3DCOLOR color) override;
    HRESULT UpdateSurface(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* destination,
                          const POINT* position) override;

    HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* target) override;
    HRESULT SetDepthStencilSurface(IDirect3DSurface9* surface) override;
    // The one setter that may leave no line: a null viewport is passed on without being noted.
    HRESULT SetViewport(const D3DVIEWPORT9* viewport) override;
    HRESULT SetScissorRect(const RECT* rect) override;
    HRESULT Clear(DWORD count, const D3DRECT* rects, DWORD flags, D3DCOLOR color, float z, DWORD stencil) override;

    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override;
    HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) override;
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) override;
    HRESULT BeginStateBlock() override;
    HRESULT EndStateBlock(IDirect3DStateBlock9** block) override;

    HRESULT CreateVertexShader(const DWORD* tokens, IDirect3DVertexShader9** shader) override;
    HRESULT CreatePixelShader(const DWORD* tokens, IDirect3DPixelShader9** shader) override;
    HRESULT SetVertexShader(IDirect3DVertexShader9* shader) override;
    HRESULT SetPixelShader(IDirect3DPixelShader9* shader) override;
    // The six constant setters are noted only if Device accepts them, with every value written
    // out. Setting many registers therefore makes long lines, and a refused call leaves no trace.
    HRESULT SetVertexShaderConstantF(UINT first, const float* values, UINT registers) override;
    HRESULT SetVertexShaderConstantI(UINT first, const int32_t* values, UINT registers) override;
    HRESULT SetVertexShaderConstantB(UINT first, const BOOL* values, UINT registers) override;
    HRESULT SetPixelShaderConstantF(UINT first, const float* values, UINT registers) override;
    HRESULT SetPixelShaderConstantI(UINT first, const int32_t* values, UINT registers) override;
    HRESULT SetPixelShaderConstantB(UINT first, const BOOL* values, UINT registers) override;

    HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                    IDirect3DVertexDeclaration9** declaration) override;
    HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) override;
    HRESULT SetFVF(DWORD fvf) override;
    HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) override;
    HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) override;
    HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitives) override;
    HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT baseVertex, UINT minVertex, UINT vertices, UINT firstIndex,
                                 UINT primitives) override;
    // The vertex pointer is needed only during the call; nothing of the data is kept in the
    // record.
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* vertices, UINT stride) override;

    // The name to write is given by the caller, so one method can serve different kinds of locks.
    // The object is only read for its number and not kept.
    void noteLock(const char* call, const Lifetime& object, DWORD flags) override;
    // Writes the whole text of the block, since the states it sets do not show up as calls of
    // their own in this line's place.
    void noteApply(const StateBlock& block) override;
    // Gives the lines away and starts a new record. Whoever wants to see one step alone calls it
    // before that step and drops what it returns.
    std::vector<std::string> takeRecord() override;

private:
    // A template defined in recording.cpp, so it can be used only there. Another source file would
    // compile a call to it but fail to link.
    template <typename... Arguments>
    void note(const char* call, const Arguments&... arguments);

    // Oldest line first. The length is bounded: note drops the older half when the limit is
    // reached, so the first line need not be the first call made.
    std::vector<std::string> calls_;
};

}  // namespace device
