/*
 * Opens a Direct3D 9 device, finds out what it can do, and brings it and the objects that depend
 * on it back after a loss or a shortage of video memory. The constructor runs the start-up steps
 * in a fixed order, because each leaves members that later ones read: the present parameters feed
 * the format checks, the HDR format feeds the choice of profile, and the profile decides on soft
 * shadows. Afterwards, one pair of discard and restore functions serves both a lost device and
 * exhausted memory. The flags discarded_ and restoring_ tell these situations apart and keep
 * recovery from calling itself.
 */
#include "core/rendererdevice.h"

#include "core/profile.h"
#include "foundation/scopedflag.h"
#include "foundation/text.h"
#include "foundation/typesizes.h"
#include "foundation/values.h"

#include <d3dx9.h>
#include <system.h>
#include <algorithm>
#include <bit>
#include <cstdlib>

namespace renderer {

// The order of the calls is part of the contract. Format checks need direct3D_ and the back buffer
// format from openDevice(), chooseEffectsProfile() reads hdrFormat, and probeTargetFormats()
// dereferences profile_ through isSoftShadowSupported(). A step that throws ends construction; the
// destructor body does not run then, but the members built so far are destroyed.
RendererDevice::RendererDevice(const Settings& settings, const RendererOptions& options)
    : logger_(settings.logger), window_(settings.window), display_(settings.display), options_(options) {
    // Must be set before openDevice(), which reads it back to choose format, swap effect,
    // antialiasing and refresh rate.
    presentParameters_.Windowed = settings.windowed;
    logTypeSizes();
    if (options_.legacyShaderCompiler) log("Legacy shader compiler enabled", LogLevel::setting);
    openDevice();
    probeCapabilities();
    chooseEffectsProfile();
    probeTargetFormats();
    createStateBlocks();
    createEventQuery({"renderer", 675});
}

// Every DiscardableRegistration shares this pointer and tests it before it unregisters. Clearing
// it lets objects outlive the device without calling into freed memory.
RendererDevice::~RendererDevice() {
    *link_ = nullptr;
}

// Start-up

void RendererDevice::logTypeSizes() const {
    if (typeSizeRegistry().empty()) return;
    log("Renderer internal statistics:", LogLevel::statistics);
    for (const std::string& line : typeSizeRegistry()) log("    " + line, LogLevel::statistics);
}

// Fills presentParameters_ in place instead of using a local structure, because tryRestoreDevice()
// passes the same member to Reset().
void RendererDevice::openDevice() {
    direct3D_ = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    if (!direct3D_) throw InitError("can't initialize Direct3D");

    D3DPRESENT_PARAMETERS& parameters = presentParameters_;
    const bool windowed = parameters.Windowed;
    parameters.BackBufferWidth = display_.width;
    parameters.BackBufferHeight = display_.height;
    // In a window, UNKNOWN leaves the format to the current display mode; full screen has to name
    // one.
    parameters.BackBufferFormat = windowed ? D3DFMT_UNKNOWN : D3DFMT_X8R8G8B8;
    parameters.BackBufferCount = 1;
    // Direct3D 9 allows multisampling only with the DISCARD swap effect, which is chosen below for
    // full screen alone. A windowed device therefore ignores the antialiasing setting here.
    if (!windowed && display_.antialiasing) {
        parameters.MultiSampleType = D3DMULTISAMPLE_NONMASKABLE;
        parameters.MultiSampleQuality = display_.antialiasing;
        log("Antialiasing: " + std::to_string(display_.antialiasing), LogLevel::information);
    }
    // COPY requires exactly one back buffer, so BackBufferCount cannot be raised without changing
    // this too.
    parameters.SwapEffect = windowed ? D3DSWAPEFFECT_COPY : D3DSWAPEFFECT_DISCARD;
    parameters.EnableAutoDepthStencil = TRUE;
    parameters.AutoDepthStencilFormat = D3DFMT_D24S8;
    // Direct3D demands a refresh rate of 0 for a windowed device.
    parameters.FullScreen_RefreshRateInHz = windowed ? 0 : display_.refreshRate;
    parameters.PresentationInterval = display_.vsync ? D3DPRESENT_INTERVAL_ONE : D3DPRESENT_INTERVAL_IMMEDIATE;

    switch (options_.device) {
        case RendererOptions::Device::hardware: deviceType_ = D3DDEVTYPE_HAL; break;
        case RendererOptions::Device::reference: deviceType_ = D3DDEVTYPE_REF; break;
        case RendererOptions::Device::nullReference: deviceType_ = D3DDEVTYPE_NULLREF; break;
    }
    logAdapter();
    D3DPERF_SetOptions(1);

    // A pure device refuses to read back most states. Debug mode leaves the flag out, so that the
    // Get calls for device states work there.
    const DWORD behaviour = D3DCREATE_HARDWARE_VERTEXPROCESSING | (options_.debug ? 0 : D3DCREATE_PUREDEVICE);
    const HRESULT result =
        direct3D_->CreateDevice(D3DADAPTER_DEFAULT, deviceType_, window_, behaviour, &parameters, device_.put());
    if (FAILED(result)) {
        explainSize(display_.width, display_.height);
        throw InitError("can't create Direct3D device", result);
    }
    // With a null pointer CreateQuery() creates nothing and only tells whether the type is
    // supported. Vertex statistics are a query of the debug runtime, hence the conclusion.
    if (SUCCEEDED(device_->CreateQuery(D3DQUERYTYPE_VERTEXSTATS, nullptr)))
        log("Direct3D Debug Runtime detected", LogLevel::information);
    // It may still come, so this is no failure; but nobody should have to wonder about an empty window.
    if (window_ && !platform::windowSize(window_))
        log("Nothing is shown: there is no window " + std::to_string(window_) + " on the display", LogLevel::error);
}

// To the device, a picture that is too large is an invalid call like any other.
void RendererDevice::explainSize(uint32_t width, uint32_t height) const {
    D3DCAPS9 caps = {};
    direct3D_->GetDeviceCaps(D3DADAPTER_DEFAULT, deviceType_, &caps);
    // Both sides must fit. With a limit of 4096 x 4096, 4096 x 4096 passes silently and 4097 x 16
    // is reported. Silence means that the failure had another reason, so callers can ask after any
    // failure.
    if (width <= caps.MaxTextureWidth && height <= caps.MaxTextureHeight) return;
    log("A picture of " + std::to_string(width) + " x " + std::to_string(height) + " is too large: the largest has " +
            std::to_string(caps.MaxTextureWidth) + " x " + std::to_string(caps.MaxTextureHeight),
        LogLevel::error);
}

// Only informs: if the adapter can't be identified, start-up goes on without these lines.
void RendererDevice::logAdapter() const {
    D3DADAPTER_IDENTIFIER9 adapter;
    if (FAILED(direct3D_->GetAdapterIdentifier(D3DADAPTER_DEFAULT, 0, &adapter))) return;
    if (!*adapter.Driver) return log("Driver: none has OpenGL 4.5", LogLevel::information);
    const uint64_t version = static_cast<uint64_t>(adapter.DriverVersion.QuadPart);
    std::string versionText;
    // The version packs four 16-bit parts, highest first. The shift binds tighter than the mask,
    // so 0x0006000E000A1234 gives 6, 14, 10 and 4660 for the shifts 48, 32, 16 and 0, which reads
    // "6.14.10.4660".
    for (int shift = 48; shift >= 0; shift -= 16)
        versionText += std::to_string(version >> shift & 0xFFFF) + (shift ? "." : "");

    log(std::string("Driver: ") + adapter.Driver, LogLevel::information);
    log("Driver version: " + versionText, LogLevel::information);
    log("Vendor ID: 0x" + toHex(adapter.VendorId), LogLevel::information);
    log("Device ID: 0x" + toHex(adapter.DeviceId), LogLevel::information);
    log("SubSys ID: 0x" + toHex(adapter.SubSysId), LogLevel::information);
    log("Revision: " + std::to_string(adapter.Revision), LogLevel::information);
}

// Fills most of capabilities_ from the device and the host's options. Missing features are only
// logged, except for blend operations, without which start-up fails.
void RendererDevice::probeCapabilities() {
    D3DCAPS9 caps = {};
    device_->GetDeviceCaps(&caps);
    // D3DX returns null where the device has no such shaders, and a std::string must not be built
    // from null.
    const auto profileText = [](const char* profile) { return std::string(profile ? profile : "none"); };
    log("Vertex shader profile: " + profileText(D3DXGetVertexShaderProfile(device_.get())), LogLevel::information);
    log("Pixel shader profile: " + profileText(D3DXGetPixelShaderProfile(device_.get())), LogLevel::information);

    if (!options_.hdr) {
        log("HDR is disabled", LogLevel::information);
    } else {
        if (options_.hdrForce32) log("32-bit HDR forced", LogLevel::information);
        // The first format that passes wins, so the smaller 16-bit one is preferred. With
        // hdrForce32 it is skipped and only the 32-bit one can be chosen. If none passes,
        // hdrFormat stays D3DFMT_UNKNOWN, which is 0 and so counts as false in the log line below.
        for (const D3DFORMAT format : {D3DFMT_A16B16G16R16F, D3DFMT_A32B32G32R32F}) {
            if (options_.hdrForce32 && format == D3DFMT_A16B16G16R16F) continue;
            if (!checkFormat(D3DUSAGE_RENDERTARGET, D3DRTYPE_TEXTURE, format)) continue;
            // A float format may be usable as a target and still not allow blending after the
            // pixel shader, so this is asked separately.
            if (!checkFormat(D3DUSAGE_RENDERTARGET | D3DUSAGE_QUERY_POSTPIXELSHADER_BLENDING, D3DRTYPE_TEXTURE, format))
                continue;
            capabilities_.hdrFormat = format;
            break;
        }
        log(capabilities_.hdrFormat ? "HDR is supported" : "HDR is not supported", LogLevel::information);
    }
    capabilities_.p8Texture = checkFormat(0, D3DRTYPE_TEXTURE, D3DFMT_P8);
    capabilities_.a8l8Texture = checkFormat(0, D3DRTYPE_TEXTURE, D3DFMT_A8L8);

    if (!(caps.PrimitiveMiscCaps & D3DPMISCCAPS_BLENDOP))
        throw InitError("required blend operations are not supported");

    capabilities_.alphaPalettes = caps.TextureCaps & D3DPTEXTURECAPS_ALPHAPALETTE;
    log(capabilities_.alphaPalettes ? "Alpha palettes are supported" : "Alpha palettes are not supported",
        LogLevel::information);

    // The option beats the device: the capability bit counts only if the host has not switched the
    // feature off. The bit mask binds tighter than the logical operator, so no parentheses are
    // needed.
    capabilities_.twoSidedStencil = !options_.noTwoSidedStencil && caps.StencilCaps & D3DSTENCILCAPS_TWOSIDED;
    log(options_.noTwoSidedStencil      ? "Two-sided stencil is disabled"
        : capabilities_.twoSidedStencil ? "Two-sided stencil is supported"
                                        : "Two-sided stencil is not supported",
        LogLevel::information);

    capabilities_.autoGenMipmap = !options_.noAutoGenMipmap && caps.Caps2 & D3DCAPS2_CANAUTOGENMIPMAP;
    log(options_.noAutoGenMipmap      ? "Mipmap autogeneration is disabled"
        : capabilities_.autoGenMipmap ? "Mipmap autogeneration is supported"
                                      : "Mipmap autogeneration is not supported",
        LogLevel::information);

    // A device without these queries is found out by those who create one.
    capabilities_.occlusionQuery = !options_.noOcclusionQuery;
    if (options_.noOcclusionQuery)
        log("Occlusion queries disabled", LogLevel::information);
    else if (FAILED(device_->CreateQuery(D3DQUERYTYPE_OCCLUSION, nullptr)))
        log("Occlusion queries are not supported", LogLevel::information);

    // The lower limit holds: 16 from the device and 8 from the host give 8. A 0 on either side
    // turns anisotropic filtering off.
    capabilities_.anisotropy = std::min<uint32_t>(caps.MaxAnisotropy, display_.maxAnisotropy);
}

// Either sets profile_ or throws, so code that runs after this step can dereference it without a
// test.
void RendererDevice::chooseEffectsProfile() {
    const bool hasHdrFormat = capabilities_.hdrFormat != D3DFMT_UNKNOWN;
    // A forced name skips chooseProfile() and the shader versions handed to it; an unknown name
    // ends start-up instead of falling back to the automatic choice.
    if (options_.forcedProfile) {
        profile_ = findForcedProfile(*options_.forcedProfile, hasHdrFormat);
        if (!profile_) {
            log("There is no effects profile \"" + wideToUtf8(*options_.forcedProfile) +
                    "\", but fx_2_0, fx_2_a, fx_2_b and fx_3_0, and each with an h behind it for HDR",
                LogLevel::error);
            throw InitError("invalid name of forced profile");
        }
        log(std::string("Effects profile (forced): ") + profile_->name(), LogLevel::information);
        return;
    }
    profile_ = chooseProfile({.vertexProfile = D3DXGetVertexShaderProfile(device_.get()),
                              .pixelProfile = D3DXGetPixelShaderProfile(device_.get()),
                              .hdr = options_.hdr,
                              .hdrSimple = options_.hdrSimple,
                              .hasHdrFormat = hasHdrFormat});
    if (!profile_) throw InitError("vertex and/or pixel shaders of required version are not supported");
    log(std::string("Effects profile: ") + profile_->name(), LogLevel::information);
}

void RendererDevice::probeTargetFormats() {
    Capabilities& can = capabilities_;
    // The lists are in order of preference. G16R16 is a candidate here but not for soft shadows,
    // so the two formats can differ: a device with only G16R16 and R32F gets the first for shadows
    // and the second for soft shadows.
    can.shadowFormat = findTargetFormat({D3DFMT_G16R16, D3DFMT_R16F, D3DFMT_R32F, D3DFMT_G16R16F, D3DFMT_G32R32F,
                                         D3DFMT_A16B16G16R16F, D3DFMT_A32B32G32R32F});
    log(can.shadowFormat ? "Shadows are supported" : "Shadows are not supported", LogLevel::information);

    can.softShadowFormat = findTargetFormat(
        {D3DFMT_R16F, D3DFMT_R32F, D3DFMT_G16R16F, D3DFMT_G32R32F, D3DFMT_A16B16G16R16F, D3DFMT_A32B32G32R32F});
    log(isSoftShadowSupported() ? "Soft shadows are supported" : "Soft shadows are not supported",
        LogLevel::information);

    // Other device types take the first candidate without asking; only hardware is searched for a
    // match.
    can.target16Format = options_.device != RendererOptions::Device::hardware
                             ? D3DFMT_X1R5G5B5
                             : findTargetFormat({D3DFMT_X1R5G5B5, D3DFMT_A1R5G5B5, D3DFMT_R5G6B5});
    // Unlike the shadow formats, this one is indispensable.
    if (!can.target16Format) throw InitError("can't find compatible 16-bit render target format");

    // Only set 0 follows the configured anisotropy. Sets 1 and 2 keep linear minification, and set
    // 2 also picks the nearest mip level.
    if (can.anisotropy) {
        filters_[0].minification = D3DTEXF_ANISOTROPIC;
        log("Anisotropic filtering: " + std::to_string(can.anisotropy), LogLevel::information);
    }
    filters_[2].mip = D3DTEXF_POINT;
}

void RendererDevice::createStateBlocks() {
    device_->SetFVF(D3DFVF_XYZ);
    log("Number of init objects: " + std::to_string(StateBlocks::count()), LogLevel::statistics);
    // StateBlocks receives this object while its constructor is still running. Device,
    // capabilities and profile are ready by now, but the event query is not.
    stateBlocks_ = std::make_unique<StateBlocks>(*this);
    applyDefaultStates();
    DWORD passes;
    device_->ValidateDevice(&passes);

    // What follows only writes log lines, so leaving early skips no set-up.
    if (!capabilities_.autoGenMipmap) return;
    if (canAutoGenMipmap(D3DFMT_X8R8G8B8)) log("32-bit mipmap autogeneration is supported", LogLevel::information);
    if (capabilities_.hdrFormat && canAutoGenMipmap(capabilities_.hdrFormat))
        log("Fast HDR is supported", LogLevel::information);
}

// Runs at start-up and again on each restore. In a restore, restoring_ is set, so that a shortage
// of video memory ends the process instead of starting another recovery.
void RendererDevice::createEventQuery(CreationSite site) {
    createWithRecovery(Recovery::retry, site,
                       [&] { return device_->CreateQuery(D3DQUERYTYPE_EVENT, eventQuery_.put()); });
}

// What the device can create

bool RendererDevice::checkFormat(DWORD usage, D3DRESOURCETYPE resource, D3DFORMAT format) const {
    return SUCCEEDED(direct3D_->CheckDeviceFormat(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL,
                                                  presentParameters_.BackBufferFormat, usage, resource, format));
}

// Returns the first candidate that can be a render target texture. UNKNOWN is 0, so callers can
// test the result like a bool.
D3DFORMAT RendererDevice::findTargetFormat(std::initializer_list<D3DFORMAT> candidates) const {
    const auto found = std::ranges::find_if(
        candidates, [&](D3DFORMAT format) { return checkFormat(D3DUSAGE_RENDERTARGET, D3DRTYPE_TEXTURE, format); });
    return found == candidates.end() ? D3DFMT_UNKNOWN : *found;
}

// Needs profile_, so it must not be called before chooseEffectsProfile() has succeeded.
bool RendererDevice::isSoftShadowSupported() const {
    return capabilities_.shadowFormat && capabilities_.softShadowFormat && profile_->allowsPS30();
}

bool RendererDevice::canAutoGenMipmap(D3DFORMAT format) const {
    return capabilities_.autoGenMipmap &&
           checkFormat(D3DUSAGE_AUTOGENMIPMAP | D3DUSAGE_QUERY_FILTER, D3DRTYPE_TEXTURE, format);
}

// A format must both exist as a depth surface and go with the target's colour format. With
// stencil, D24X4S4 and D15S1 are passed over as well, although they have stencil bits.
D3DFORMAT RendererDevice::findDepthFormat(D3DFORMAT target, bool stencil) const {
    static constexpr D3DFORMAT candidates[] = {D3DFMT_D16,   D3DFMT_D32,     D3DFMT_D24X8,
                                               D3DFMT_D24S8, D3DFMT_D24X4S4, D3DFMT_D15S1};
    for (const D3DFORMAT format : candidates) {
        if (stencil && format != D3DFMT_D24S8) continue;
        if (checkFormat(D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, format) &&
            SUCCEEDED(direct3D_->CheckDepthStencilMatch(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL,
                                                        presentParameters_.BackBufferFormat, target, format)))
            return format;
    }
    return D3DFMT_UNKNOWN;
}

// Quality levels count from 0, so the reported number itself is already out of range: if 4 are
// reported, levels up to 3 pass. The question is put for full screen, the mode in which
// openDevice() uses antialiasing. A profile with float HDR needs the level for its HDR format too.
bool RendererDevice::isMultisampleSupported(uint8_t level) const {
    if (level == 0) return true;
    const auto supports = [&](D3DFORMAT format) {
        DWORD qualities = 0;
        return SUCCEEDED(direct3D_->CheckDeviceMultiSampleType(D3DADAPTER_DEFAULT, deviceType_, format, FALSE,
                                                               D3DMULTISAMPLE_NONMASKABLE, &qualities)) &&
               level < qualities;
    };
    return supports(D3DFMT_X8R8G8B8) &&
           (profile_->variant() != CProfile::hdrFloat || supports(capabilities_.hdrFormat));
}

// Asks about the 16-bit float format itself, whatever hdrFormat holds, so the answer does not
// depend on the HDR options.
bool RendererDevice::isFloatTargetBlendable() const {
    return profile_->allowsPS30() && checkFormat(D3DUSAGE_RENDERTARGET | D3DUSAGE_QUERY_POSTPIXELSHADER_BLENDING,
                                                 D3DRTYPE_TEXTURE, D3DFMT_A16B16G16R16F);
}

// Loss and recovery

void RendererDevice::registerDiscardable(IDiscardable* object) {
    // Duplicates are not filtered out: an object registered twice would be called twice, and one
    // unregistration would remove only one entry.
    discardables_.push_back(object);
}

// An unknown object is ignored. Erasing keeps the order of the rest, on which discarding and
// restoring rely.
void RendererDevice::unregisterDiscardable(IDiscardable* object) {
    const auto found = std::ranges::find(discardables_, object);
    if (found != discardables_.end()) discardables_.erase(found);
}

// Objects may leave, or end others, while they are called; those that have left are not called any more.
template <typename Call>
void RendererDevice::forEachDiscardable(std::vector<IDiscardable*> objects, Call&& call) {
    // The list is a copy, so calls may change discardables_ freely. Each pointer is looked up
    // again before it is used: if A, B and C are registered and the call to A destroys B, B is
    // skipped and C still gets its turn. Objects registered meanwhile are not in the copy and are
    // not called.
    for (IDiscardable* object : objects)
        if (std::ranges::find(discardables_, object) != discardables_.end()) call(*object);
}

void RendererDevice::discardDeviceObjects() {
    if (discarded_) return;
    // Set before any object is called, so that a nested call returns at once.
    discarded_ = true;
    forEachDiscardable({discardables_.rbegin(), discardables_.rend()}, [](IDiscardable& object) { object.discard(); });
    // Null if memory ran out while the state blocks were still being created at start-up.
    if (stateBlocks_) stateBlocks_->discard();
    eventQuery_.reset();
}

// Rebuilds the device's own query and state blocks first and then the registered objects, the
// mirror image of discarding. Objects already see isDeviceLost() as false while they are being
// restored.
void RendererDevice::restoreDeviceObjects() {
    discarded_ = false;
    // As long as this is set, recoverVideoMemory() ends the process. Without it, an object that
    // runs out of memory while being restored would start discarding and restoring all over again.
    const ScopedFlag restoring(restoring_);
    createEventQuery({"renderer", 1580});
    if (stateBlocks_) stateBlocks_->restore();

    // One object that fails does not keep the others from coming back; its failure is passed on in the end.
    std::exception_ptr failure;
    forEachDiscardable(discardables_, [&](IDiscardable& object) {
        try {
            object.restore();
        } catch (...) {
            if (!failure) failure = std::current_exception();
        }
    });
    // Only the first failure is passed on. By now every object still registered has had its turn,
    // and discarded_ is already false.
    if (failure) std::rethrow_exception(failure);
}

bool RendererDevice::tryRestoreDevice() {
    // Looks only at the flag, not at the device: a loss counts from the moment
    // discardDeviceObjects() has been called.
    if (!discarded_) return true;
    // DEVICENOTRESET means that the device is ready for a reset. While it is still lost, the
    // answer is false and the caller has to ask again later.
    if (device_->TestCooperativeLevel() != D3DERR_DEVICENOTRESET) return false;
    // Reset() fails while resources in the default pool exist, which is why discarding comes
    // first. After a failure discarded_ stays true, so the next call tries again.
    if (FAILED(device_->Reset(&presentParameters_))) return false;
    // A reset throws away all device states, so the base state must be back before objects build
    // on it.
    applyDefaultStates();
    restoreDeviceObjects();
    return true;
}

// Frees memory by making every registered object give up and rebuild its resources. Returning
// means that createWithRecovery() may try the creation once more; with Recovery::final this
// function does not return.
void RendererDevice::recoverVideoMemory(Recovery form, CreationSite site) {
    if (restoring_) outOfVideoMemory(site);
    if (!discarded_) {  // a lost device has given up everything already, and can restore nothing yet
        discardDeviceObjects();
        restoreDeviceObjects();
    }
    if (form == Recovery::final) outOfVideoMemory(site);
}

HRESULT RendererDevice::createTexture(Recovery form, CreationSite site, const TextureForm& wanted,
                                      ComPtr<IDirect3DTexture9>& texture) {
    const HRESULT result = createWithRecovery(form, site, [&] {
        return device_->CreateTexture(wanted.width, wanted.height, wanted.levels, wanted.usage, wanted.format,
                                      wanted.pool, texture.put(), nullptr);
    });
    // Stays silent if the size is within the limits, so it can follow a failure of any kind.
    if (FAILED(result)) explainSize(wanted.width, wanted.height);
    return result;
}

HRESULT RendererDevice::createTexture(Recovery form, CreationSite site, const TextureForm& wanted,
                                      ComPtr<IDirect3DCubeTexture9>& texture) {
    // A cube has a single edge length, so wanted.height is ignored.
    return createWithRecovery(form, site, [&] {
        return device_->CreateCubeTexture(wanted.width, wanted.levels, wanted.usage, wanted.format, wanted.pool,
                                          texture.put(), nullptr);
    });
}

void RendererDevice::outOfVideoMemory(CreationSite site) {
    log("Out of video memory: " + std::string(site.module) + "(" + std::to_string(site.line) + ")", LogLevel::error);
    const std::filesystem::path folder = platform::programFolder();
    try {
        platform::ChildProcess(platform::findProgramFile("config.exe"), {"/outofvideomem"}, folder, false);
    } catch (const std::exception&) {
        // A host without the tool just ends.
    }
    // Ends the process without unwinding the stack: destructors of local objects in the callers do
    // not run. Nothing after a call to this function is reached.
    std::exit(1);
}

// Drawing

Rect RendererDevice::getTargetArea() const {
    // GetRenderTarget() adds a reference to the surface, which the ComPtr gives back on return.
    // GetDesc() is called only if there is a surface.
    ComPtr<IDirect3DSurface9> target;
    D3DSURFACE_DESC desc;
    if (FAILED(device_->GetRenderTarget(0, target.put())) || FAILED(target->GetDesc(&desc))) return {};
    return {0, 0, static_cast<int32_t>(desc.Width), static_cast<int32_t>(desc.Height)};
}

// A bias of practically nothing: it only decides between equal depths.
void RendererDevice::pushDepthBias() {
    constexpr uint32_t divisor = 0xFFFF00;
    constexpr float bias = 0.003f / static_cast<float>(divisor);
    // SetRenderState() takes a DWORD, but this state expects the bits of a float. The bias is
    // about 1.8e-10, and an ordinary conversion would turn it into 0. Only the outermost scope
    // sets it: of two nested ones, the first raises the counter from 0 to 1 and sets the state,
    // the second just counts on to 2.
    if (depthBiasNesting_++ == 0) device_->SetRenderState(D3DRS_DEPTHBIAS, std::bit_cast<DWORD>(bias));
}

void RendererDevice::popDepthBias() {
    // Going from 2 to 1 changes nothing; the step to 0 clears the bias, as 0 is also the bit
    // pattern of 0.0f. The counter is unsigned and would wrap on an unpaired call, so
    // ScopedDepthBias pairs each pop with a push.
    if (--depthBiasNesting_ == 0) device_->SetRenderState(D3DRS_DEPTHBIAS, 0);
}

}  // namespace renderer
