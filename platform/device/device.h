/*
 * Declares the device that callers talk to and that its resources report back to. Public calls
 * work on one shared State and hand the remaining work to the Driver. Objects reach the driver,
 * the state and the reference counts through the section for objects. A device is of use only
 * after open() has succeeded, and a reset runs open() again on the same object. The order of the
 * data members matters, since they are destroyed from last to first.
 */
#pragma once

#include "device/driver.h"
#include "device/image.h"
#include "device/imagetextures.h"
#include "device/state.h"
#include "device/stateblock.h"

#include <comptr.h>
#include <devicehooks.h>

#include <memory>
#include <optional>
#include <vector>

namespace device {

// Direct3D's side of a device: it checks what it is asked, keeps the state, counts the objects, and knows when it is
// lost and may be reset. What is left to do, its driver does.
class Device : public IDirect3DDevice9, public ImageTextures {
public:
    // Takes over the driver but makes no buffers. open() has to succeed before anything is drawn
    // or presented.
    Device(IDirect3D9& direct3D, D3DDEVTYPE type, HWND focusWindow, std::unique_ptr<Driver> driver);
    // Virtual because Release deletes through a Device pointer, while derived classes may override
    // the note methods.
    virtual ~Device();

    // Makes the back buffer and puts all states to their first values: the second half of creating a device, and all of
    // resetting it. What the caller left open in the parameters is answered there.
    HRESULT open(D3DPRESENT_PARAMETERS& parameters);

    ULONG AddRef() override { return ++references_; }
    // Deletes the device at zero. Objects still held by callers count here as well, so the device
    // outlives the caller's last direct reference as long as such objects remain.
    ULONG Release() override;

    // The frame, the display and the loss of the device
    HRESULT TestCooperativeLevel() override;
    // Needs every object that cannot survive a reset to be released and no state block to be
    // recording. A failed attempt with parameters leaves the device waiting for another reset.
    HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) override;
    // Answers that the device is lost in both loss states, even when a reset would already be
    // possible; TestCooperativeLevel tells the two apart.
    HRESULT Present(const RECT* source, const RECT* destination, HWND window, const void* dirtyRegion) override;
    HRESULT BeginScene() override;
    HRESULT EndScene() override;
    HRESULT GetDeviceCaps(D3DCAPS9* caps) override;
    HRESULT GetDisplayMode(UINT swapChain, D3DDISPLAYMODE* mode) override;
    HRESULT GetDirect3D(IDirect3D9** direct3D) override;
    // A fixed 512 MB whatever has been allocated, so it cannot show that memory is running out.
    UINT GetAvailableTextureMem() override;
    HRESULT EvictManagedResources() override { return D3D_OK; }
    HRESULT ValidateDevice(DWORD* passes) override;
    // Has no result to report with: a null ramp or another swap chain than 0 is ignored and the
    // earlier ramp stays.
    void SetGammaRamp(UINT swapChain, DWORD flags, const D3DGAMMARAMP* ramp) override;
    HRESULT SetPaletteEntries(UINT palette, const void* entries) override;
    HRESULT SetCurrentTexturePalette(UINT palette) override;

    // Resources
    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9** texture, void* shared) override;
    HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture9** texture, void* shared) override;
    // The names in lower case belong to ImageTextures and start from an image, where the Direct3D
    // calls above take sizes and a format.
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

    // Copies between surfaces
    HRESULT GetBackBuffer(UINT swapChain, UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface9** surface) override;
    HRESULT GetRenderTargetData(IDirect3DSurface9* target, IDirect3DSurface9* systemMemory) override;
    HRESULT GetFrontBufferData(UINT swapChain, IDirect3DSurface9* destination) override;
    HRESULT StretchRect(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* destination,
                        const RECT* destinationRect, D3DTEXTUREFILTERTYPE filter) override;
    HRESULT ColorFill(IDirect3DSurface9* surface, const RECT* rect, D3DCOLOR color) override;
    HRESULT UpdateSurface(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* destination,
                          const POINT* position) override;

    // Targets
    HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* target) override;
    HRESULT GetRenderTarget(DWORD index, IDirect3DSurface9** target) override;
    HRESULT SetDepthStencilSurface(IDirect3DSurface9* surface) override;
    HRESULT GetDepthStencilSurface(IDirect3DSurface9** surface) override;
    HRESULT SetViewport(const D3DVIEWPORT9* viewport) override;
    HRESULT GetViewport(D3DVIEWPORT9* viewport) override;
    HRESULT SetScissorRect(const RECT* rect) override;
    HRESULT GetScissorRect(RECT* rect) override;
    HRESULT Clear(DWORD count, const D3DRECT* rects, DWORD flags, D3DCOLOR color, float z, DWORD stencil) override;

    // State
    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override;
    HRESULT GetRenderState(D3DRENDERSTATETYPE state, DWORD* value) override;
    HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) override;
    HRESULT GetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD* value) override;
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) override;
    HRESULT GetTexture(DWORD stage, IDirect3DBaseTexture9** texture) override;
    HRESULT BeginStateBlock() override;
    HRESULT EndStateBlock(IDirect3DStateBlock9** block) override;

    // Shaders
    HRESULT CreateVertexShader(const DWORD* tokens, IDirect3DVertexShader9** shader) override;
    HRESULT CreatePixelShader(const DWORD* tokens, IDirect3DPixelShader9** shader) override;
    HRESULT SetVertexShader(IDirect3DVertexShader9* shader) override;
    HRESULT GetVertexShader(IDirect3DVertexShader9** shader) override;
    HRESULT SetPixelShader(IDirect3DPixelShader9* shader) override;
    HRESULT GetPixelShader(IDirect3DPixelShader9** shader) override;
    HRESULT SetVertexShaderConstantF(UINT first, const float* values, UINT registers) override;
    HRESULT SetVertexShaderConstantI(UINT first, const int32_t* values, UINT registers) override;
    HRESULT SetVertexShaderConstantB(UINT first, const BOOL* values, UINT registers) override;
    HRESULT SetPixelShaderConstantF(UINT first, const float* values, UINT registers) override;
    HRESULT SetPixelShaderConstantI(UINT first, const int32_t* values, UINT registers) override;
    HRESULT SetPixelShaderConstantB(UINT first, const BOOL* values, UINT registers) override;

    // Vertices and drawing
    HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                    IDirect3DVertexDeclaration9** declaration) override;
    HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) override;
    HRESULT GetVertexDeclaration(IDirect3DVertexDeclaration9** declaration) override;
    HRESULT SetFVF(DWORD fvf) override;
    HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) override;
    HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) override;
    HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitives) override;
    HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT baseVertex, UINT minVertex, UINT vertices, UINT firstIndex,
                                 UINT primitives) override;
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* vertices, UINT stride) override;

    // For the objects of the device

    Driver& driver() { return *driver_; }
    // Gives out the live state, not a copy, so a write through it bypasses the Set methods.
    State& state() { return state_; }
    bool isRecordingStates() const { return recorded_ != nullptr; }
    // The first number is 1, which leaves 0 free until the counter wraps.
    unsigned nextNumber() { return ++lastNumber_; }
    // The caller's first and last reference to an object.
    void callerTook(bool mustBeGoneAtReset);
    // Needs the same flag that callerTook was given, or mustBeGone_ drifts. It may delete the
    // device, so nothing of the device may be used afterwards.
    void callerGaveBack(bool mustBeGoneAtReset);
    // For devices that write down what is done with their objects.
    virtual void noteLock(const char* /*call*/, const Lifetime& /*object*/, DWORD /*flags*/) {}
    virtual void noteApply(const StateBlock& /*block*/) {}

    // For tests

    void lose(bool restorable) { loss_ = restorable ? Loss::restorable : Loss::lost; }
    // Counts objects, not references. Reset is refused while this is above zero.
    unsigned objectsThatKeepFromReset() const { return mustBeGone_; }
    const D3DGAMMARAMP& gammaRamp() const { return gamma_; }
    virtual std::vector<std::string> takeRecord() { return {}; }

private:
    // A lost device cannot be reset yet; a restorable one can. Reset itself moves to restorable
    // before it tries, and to none on success.
    enum class Loss { none, lost, restorable };

    template <typename Make, typename Interface>
    HRESULT create(devicehooks::Kind kind, Interface** out, Make make);
    template <typename Shader, typename Interface>
    HRESULT createShader(const DWORD* tokens, DWORD kind, Interface** out);
    // An overload of the ImageTextures method above; the argument list tells them apart.
    template <typename Kind, typename Interface>
    HRESULT createTexture(ImageShape shape, D3DFORMAT format, UINT levels, devicehooks::Kind kind, Interface** out);
    HRESULT createTarget(ImageShape shape, D3DFORMAT format, bool lockable, devicehooks::Kind kind,
                         IDirect3DSurface9** surface);
    // The default pool is gone with the device.
    bool isLostFor(D3DPOOL pool) const { return loss_ != Loss::none && pool == D3DPOOL_DEFAULT; }
    // Another device may end before this one lets go of its objects.
    bool isForeign(const Lifetime* object) const { return object && &object->device() != this; }
    // Expects parameters that are already completed and buffers that are already empty. It assigns
    // the depth and front buffers only when they are wanted, so old ones would otherwise stay.
    void makeBuffers(const D3DPRESENT_PARAMETERS& parameters);
    // The device window wins over the focus window. Before the first successful open the
    // parameters are zero, so the focus window is the answer.
    HWND window() const { return parameters_.hDeviceWindow ? parameters_.hDeviceWindow : focusWindow_; }
    void setTarget(Surface* target);
    bool canDraw() const;
    void draw(const DrawCall& call);

    // Keeps the adapter available for the capability and display mode queries that are passed on
    // to it.
    ComPtr<IDirect3D9> direct3D_;
    D3DDEVTYPE type_;
    HWND focusWindow_;
    std::unique_ptr<Driver> driver_;  // outlives the objects that the members below hold
    // Declared after the driver, so an open turn ends while the driver still exists.
    std::optional<DriverTurn> scene_;
    // The parameters of the last successful open, with the gaps filled in: a width given as 0 is
    // stored as the width that was chosen.
    D3DPRESENT_PARAMETERS parameters_{};
    // What the driver was last told, not what was asked for. open() compares it with the new
    // parameters, and the destructor uses it to give the window back.
    bool fullScreen_ = false;
    // Null before the first open and after one that failed while making buffers. Present
    // dereferences it, and relies on the loss state to stop it after a failed reset.
    Held<Surface> backBuffer_;
    Held<Surface> frontBuffer_;  // what was presented last; only in full screen, where it can be asked for
    // Null unless the parameters asked for an automatic depth buffer.
    Held<Surface> depthBuffer_;
    // Not cleared by open(), as declarations survive a reset.
    std::vector<Held<VertexDeclaration>> formatDeclarations_;  // of SetFVF
    // Replaced as a whole by open(), which lets go of everything bound. Being declared after the
    // buffers, it is also destroyed before them.
    State state_;
    std::unique_ptr<StateBlock> recorded_;  // between BeginStateBlock and EndStateBlock
    D3DGAMMARAMP gamma_;
    // Spares Present a comparison of the whole ramp for each frame. It starts true because the
    // constructor fills in a linear ramp, and open() changes neither.
    bool gammaIsLinear_ = true;
    Loss loss_ = Loss::none;
    // Starts at zero, unlike the adapter's count, so whoever creates the device has to take the
    // first reference.
    ULONG references_ = 0;
    // Goes up with a caller's first reference to such an object and down with the last: two held
    // buffers of the default pool make 2, however many references each has.
    unsigned mustBeGone_ = 0;
    // A reset does not set it back, so objects made afterwards do not repeat the numbers of older
    // ones.
    unsigned lastNumber_ = 0;
};

}  // namespace device
