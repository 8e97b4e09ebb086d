/*
 * Brings a device up, resets it, presents its frames and counts what keeps it alive. open() does
 * the work for both creation and Reset: it completes the parameters, drops the old buffers, makes
 * new ones, switches the screen mode and sets the first states. Reset guards that with the loss
 * state and the count of objects that must be gone, and Present refuses to run until the loss is
 * over. References that callers hold to the device's objects count as references to the device
 * too.
 */
#include "device/device.h"

#include "device/adapter.h"
#include "device/hooks.h"
#include "image/pixelformat.h"

#include <system.h>

#include <cstring>

namespace device {

namespace {

D3DGAMMARAMP linearRamp() {
    D3DGAMMARAMP ramp{};
    // Multiplying by 257 spreads 8 bits over the full 16: 0 stays 0, 128 becomes 32896 and 255
    // becomes 65535.
    for (int i = 0; i < 256; ++i) ramp.red[i] = ramp.green[i] = ramp.blue[i] = static_cast<WORD>(i * 257);
    return ramp;
}

// Answers what the caller left open. False for parameters that no device can have.
bool complete(D3DPRESENT_PARAMETERS& parameters, HWND focusWindow) {
    if (parameters.BackBufferFormat == D3DFMT_UNKNOWN && parameters.Windowed) {
        parameters.BackBufferFormat = displayFormat;
    }
    // Only the edge left at zero is filled in; one that was given stays. A window without a known
    // size counts as 1 by 1, which still passes the check for empty buffers below.
    if (parameters.Windowed && (parameters.BackBufferWidth == 0 || parameters.BackBufferHeight == 0)) {
        const HWND window = parameters.hDeviceWindow ? parameters.hDeviceWindow : focusWindow;
        const auto size = platform::windowSize(window).value_or(platform::WindowSize{1, 1});
        if (parameters.BackBufferWidth == 0) parameters.BackBufferWidth = size.width;
        if (parameters.BackBufferHeight == 0) parameters.BackBufferHeight = size.height;
    }
    if (parameters.BackBufferCount == 0) parameters.BackBufferCount = 1;

    const image::PixelFormat* format = image::findPixelFormat(parameters.BackBufferFormat);
    const image::PixelFormat* depth = image::findPixelFormat(parameters.AutoDepthStencilFormat);
    // An unknown depth format matters only when a depth buffer was asked for.
    if (parameters.EnableAutoDepthStencil && !(depth && depth->uses & image::depth)) return false;
    // A quality other than 0 needs the nonmaskable type: type none with quality 1 is refused,
    // nonmaskable with quality 2 passes.
    return format && format->uses & image::drawn && parameters.BackBufferWidth > 0 && parameters.BackBufferHeight > 0 &&
           parameters.BackBufferWidth <= maximumTextureEdge && parameters.BackBufferHeight <= maximumTextureEdge &&
           parameters.MultiSampleQuality < multiSampleQualities &&
           (parameters.MultiSampleType == D3DMULTISAMPLE_NONMASKABLE || parameters.MultiSampleQuality == 0);
}

}  // namespace

Device::Device(IDirect3D9& direct3D, D3DDEVTYPE type, HWND focusWindow, std::unique_ptr<Driver> driver)
    : direct3D_(&direct3D), type_(type), focusWindow_(focusWindow), driver_(std::move(driver)), gamma_(linearRamp()) {}

// The window is the host's again, which may open another device for it.
Device::~Device() {
    // window() reads parameters_, which is still alive in the destructor's body, as is the driver.
    if (fullScreen_) driver_->setFullScreen(window(), false);
}

HRESULT Device::open(D3DPRESENT_PARAMETERS& parameters) {
    // Refused before anything is dropped, so the old buffers and states remain. The caller's
    // structure may already have been filled in by then.
    if (!complete(parameters, focusWindow_)) return D3DERR_INVALIDCALL;
    // The old ones go first: there may be no room for both.
    state_ = State();
    // The state held the depth buffer as well, so it had to be emptied first for the surface to
    // go.
    backBuffer_ = frontBuffer_ = depthBuffer_ = {};
    const HRESULT made = withinMemory([&] {
        makeBuffers(parameters);
        return D3D_OK;
    });
    // The old buffers are gone by now and parameters_ still describes them, so the device cannot
    // be used until a later open succeeds.
    if (FAILED(made)) return made;

    // Has to precede the switch of screen mode, because window() takes the device window from
    // here.
    parameters_ = parameters;
    // Equal values mean that the current mode is the wrong one: not in full screen and Windowed
    // FALSE are both false, so the mode flips.
    if (fullScreen_ == (parameters.Windowed != FALSE)) {
        fullScreen_ = !fullScreen_;
        driver_->setFullScreen(window(), fullScreen_);
    }
    // Depth testing starts enabled only if there is a depth buffer to test against.
    state_.render[D3DRS_ZENABLE] = parameters.EnableAutoDepthStencil ? TRUE : FALSE;
    state_.depthStencil = depthBuffer_;
    setTarget(backBuffer_.get());
    return D3D_OK;
}

void Device::makeBuffers(const D3DPRESENT_PARAMETERS& parameters) {
    const auto make = [&](D3DFORMAT format, DWORD usage, UINT quality) {
        const ImageShape shape{.format = image::findPixelFormat(format),
                               .width = parameters.BackBufferWidth,
                               .height = parameters.BackBufferHeight,
                               .quality = quality,
                               .usage = usage};
        // The device's own hold on these surfaces must not count in mustBeGone_, or no reset could
        // pass.
        return Held(new Surface(*this, shape, false, Lifetime::AtReset::mustBeGone));
    };
    const UINT quality = parameters.MultiSampleQuality;
    backBuffer_ = make(parameters.BackBufferFormat, D3DUSAGE_RENDERTARGET, quality);
    if (parameters.EnableAutoDepthStencil) {
        depthBuffer_ = make(parameters.AutoDepthStencilFormat, D3DUSAGE_DEPTHSTENCIL, quality);
    }
    // Made with quality 0, as it receives the finished picture that Present copies from the back
    // buffer.
    if (!parameters.Windowed) frontBuffer_ = make(parameters.BackBufferFormat, D3DUSAGE_RENDERTARGET, 0);
}

ULONG Device::Release() {
    // Kept in a local because the member is gone after the delete.
    const ULONG left = --references_;
    if (left == 0) delete this;
    return left;
}

void Device::callerTook(bool mustBeGoneAtReset) {
    ++references_;
    if (mustBeGoneAtReset) ++mustBeGone_;
}

void Device::callerGaveBack(bool mustBeGoneAtReset) {
    // Has to come before the release, which may delete the device. The qualified call there also
    // bypasses any override in a derived class.
    if (mustBeGoneAtReset) --mustBeGone_;
    Device::Release();
}

HRESULT Device::TestCooperativeLevel() {
    switch (loss_) {
        case Loss::none: return D3D_OK;
        case Loss::lost: return D3DERR_DEVICELOST;
        case Loss::restorable: return D3DERR_DEVICENOTRESET;
    }
    return D3D_OK;
}

HRESULT Device::Reset(D3DPRESENT_PARAMETERS* parameters) {
    if (!parameters) return D3DERR_INVALIDCALL;
    if (loss_ == Loss::lost) return D3DERR_DEVICELOST;
    // Until a reset succeeds the device is of no use.
    loss_ = Loss::restorable;
    // The caller can let go of its objects, or end the recording, and try again. Until then
    // TestCooperativeLevel answers that a reset is needed.
    if (mustBeGone_ > 0 || recorded_) return D3DERR_INVALIDCALL;
    const HRESULT result = open(*parameters);
    if (SUCCEEDED(result)) loss_ = Loss::none;
    return result;
}

HRESULT Device::Present(const RECT* source, const RECT* destination, HWND other, const void* /*dirtyRegion*/) {
    if (loss_ != Loss::none) return D3DERR_DEVICELOST;
    const bool partial = source || destination;
    // Only the copy swap effect can present a part of the picture or place it in a part of the
    // window.
    if (partial && parameters_.SwapEffect != D3DSWAPEFFECT_COPY) return D3DERR_INVALIDCALL;
    if (source && !isPart(*source, *backBuffer_)) return D3DERR_INVALIDCALL;
    const RECT area = backBuffer_->area();
    if (frontBuffer_) driver_->copy(*backBuffer_, area, *frontBuffer_, area, false);

    D3DDISPLAYMODE mode{};
    // The mode starts zeroed, so if nothing is filled in the rate is 0, the same as for immediate
    // presentation.
    GetDisplayMode(0, &mode);
    const bool atOnce = parameters_.PresentationInterval == D3DPRESENT_INTERVAL_IMMEDIATE;
    return withinMemory([&] {
        // The gamma ramp applies only where a front buffer exists, which is in full screen; a
        // linear ramp is passed as null.
        driver_->present({.picture = frontBuffer_ ? *frontBuffer_ : *backBuffer_,
                          .source = source ? *source : area,
                          .destination = destination,
                          .window = other ? other : window(),
                          .gamma = frontBuffer_ && !gammaIsLinear_ ? &gamma_ : nullptr,
                          .refreshRate = atOnce ? 0 : mode.RefreshRate});
        return D3D_OK;
    });
}

HRESULT Device::GetDeviceCaps(D3DCAPS9* caps) {
    return direct3D_->GetDeviceCaps(D3DADAPTER_DEFAULT, type_, caps);
}

HRESULT Device::GetDisplayMode(UINT swapChain, D3DDISPLAYMODE* mode) {
    if (swapChain != 0 || !mode) return D3DERR_INVALIDCALL;
    const HRESULT result = direct3D_->GetAdapterDisplayMode(D3DADAPTER_DEFAULT, mode);
    // A windowed device reports the adapter's mode unchanged. In full screen the size is the back
    // buffer's, while the format stays the adapter's.
    if (FAILED(result) || !fullScreen_) return result;
    mode->Width = parameters_.BackBufferWidth;
    mode->Height = parameters_.BackBufferHeight;
    if (parameters_.FullScreen_RefreshRateInHz) mode->RefreshRate = parameters_.FullScreen_RefreshRateInHz;
    return D3D_OK;
}

HRESULT Device::GetDirect3D(IDirect3D9** direct3D) {
    return give(direct3D_.get(), direct3D);
}

UINT Device::GetAvailableTextureMem() {
    return 512U << 20;  // OpenGL does not tell
}

HRESULT Device::ValidateDevice(DWORD* passes) {
    if (passes) *passes = 1;
    return D3D_OK;
}

void Device::SetGammaRamp(UINT swapChain, DWORD /*flags*/, const D3DGAMMARAMP* ramp) {
    if (swapChain != 0 || !ramp) return;
    const D3DGAMMARAMP linear = linearRamp();
    gamma_ = *ramp;
    // The ramp is nothing but 16-bit values without padding, so comparing bytes is exact. Present
    // reads the result, so a new ramp shows with the next frame.
    gammaIsLinear_ = std::memcmp(&gamma_, &linear, sizeof(linear)) == 0;
}

// No format here has a palette, so there is nothing that one could change.
HRESULT Device::SetPaletteEntries(UINT /*palette*/, const void* entries) {
    return entries ? D3D_OK : D3DERR_INVALIDCALL;
}

HRESULT Device::SetCurrentTexturePalette(UINT /*palette*/) {
    return D3D_OK;
}

}  // namespace device
