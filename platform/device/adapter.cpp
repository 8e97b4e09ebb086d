/*
 * Answers what a program asks Direct3D 9 before it has a device, then makes that device, on OpenGL
 * unless it only records. Direct3DCreate9 hands out an Adapter, whose queries draw on the OpenGL
 * driver's identity, the kernel's files about the card and the table of pixel formats. Hooks can
 * replace or restrict the modes, capabilities, formats and shader profiles that are reported. Only
 * D3DADAPTER_DEFAULT is accepted as an adapter.
 */
#include "device/adapter.h"

#include "device/device.h"
#include "device/hooks.h"
#include "device/opengl/context.h"
#include "device/opengl/driver.h"
#include "device/recording.h"
#include "image/pixelformat.h"

#include <d3dx9.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>

namespace device {

namespace {

// Shared gate of the queries that take a display format: any other pair has no modes, and the
// format checks refuse it with D3DERR_INVALIDCALL.
bool isDisplay(UINT adapter, D3DFORMAT format) {
    return adapter == D3DADAPTER_DEFAULT && format == displayFormat;
}

// A number that the kernel tells about a card, by default the first; 0 where there is none.
DWORD readIdentity(const std::string& card, const char* file) {
    std::error_code error;
    // With the error code given, a missing directory yields an empty loop instead of an exception,
    // and the result is 0.
    for (const auto& entry : std::filesystem::directory_iterator("/sys/class/drm", error)) {
        if (!card.empty() && entry.path().filename() != card) continue;
        DWORD value = 0;
        std::ifstream text(entry.path() / "device" / file);
        // An entry without a readable number is passed over, which matters when no card is named.
        // Hexadecimal reading also takes a leading "0x".
        if (text >> std::hex >> value || text.good()) return value;
    }
    return 0;
}

}  // namespace

// The object deletes itself with its last reference, so an Adapter must come from `new`, and the
// count is kept in a local because the member is gone by then.
ULONG Adapter::Release() {
    const ULONG left = --references_;
    if (left == 0) delete this;
    return left;
}

const DisplayModes& Adapter::modes() {
    // Looked up once, at the first need, and kept: later calls return the same lists. Callers ask
    // the hooks first, so given modes make this search unnecessary.
    if (!modes_) modes_ = findDisplayModes();
    return *modes_;
}

HRESULT Adapter::GetAdapterIdentifier(UINT adapter, DWORD /*flags*/, D3DADAPTER_IDENTIFIER9* identifier) {
    if (adapter != D3DADAPTER_DEFAULT || !identifier) return D3DERR_INVALIDCALL;
    const opengl::Identity& opengl = opengl::identity();
    *identifier = {};
    std::snprintf(identifier->Driver, sizeof(identifier->Driver), "%s", opengl.version.c_str());
    std::snprintf(identifier->Description, sizeof(identifier->Description), "%s", opengl.renderer.c_str());
    std::snprintf(identifier->DeviceName, sizeof(identifier->DeviceName), "DISPLAY1");
    // "4.5 (Core Profile) Mesa 22.3.6": the driver's own version comes last.
    unsigned parts[4] = {};
    // Only the text after the last space is parsed; without a space it is the whole string.
    // Numbers that are missing stay 0.
    const size_t last = opengl.version.find_last_of(' ');
    std::sscanf(opengl.version.c_str() + (last == std::string::npos ? 0 : last + 1), "%u.%u.%u.%u", &parts[0],
                &parts[1], &parts[2], &parts[3]);
    // Packs four numbers of 16 bits, the first one highest: 22.3.6 becomes 22, 3, 6, 0, or
    // 0x0016000300060000. It relies on the identifier having been cleared above.
    for (const unsigned part : parts) {
        identifier->DriverVersion.QuadPart = identifier->DriverVersion.QuadPart << 16 | (part & 0xFFFF);
    }
    identifier->VendorId = readIdentity(opengl.card, "vendor");
    identifier->DeviceId = readIdentity(opengl.card, "device");
    // The shift binds tighter than the bar: device in the upper 16 bits, vendor in the lower.
    identifier->SubSysId =
        readIdentity(opengl.card, "subsystem_device") << 16 | readIdentity(opengl.card, "subsystem_vendor");
    identifier->Revision = readIdentity(opengl.card, "revision");
    return D3D_OK;
}

UINT Adapter::GetAdapterModeCount(UINT adapter, D3DFORMAT format) {
    if (!isDisplay(adapter, format)) return 0;
    const auto& given = hooks::displayModes();
    return static_cast<UINT>(given.empty() ? modes().all.size() : given.size());
}

HRESULT Adapter::EnumAdapterModes(UINT adapter, D3DFORMAT format, UINT index, D3DDISPLAYMODE* mode) {
    // The count is 0 for a foreign adapter or format, so this one test refuses those too. Count
    // and list must choose their source alike, or an index could pass here and miss there.
    if (index >= GetAdapterModeCount(adapter, format) || !mode) return D3DERR_INVALIDCALL;
    const auto& given = hooks::displayModes();
    *mode = given.empty() ? modes().all[index] : given[index];
    return D3D_OK;
}

HRESULT Adapter::GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) {
    if (adapter != D3DADAPTER_DEFAULT || !mode) return D3DERR_INVALIDCALL;
    // Where hooks give a list of modes, its last one counts as the current mode.
    const auto& given = hooks::displayModes();
    *mode = given.empty() ? modes().current : given.back();
    return D3D_OK;
}

HRESULT Adapter::GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* caps) {
    if (adapter != D3DADAPTER_DEFAULT || !caps) return D3DERR_INVALIDCALL;
    *caps = {.DeviceType = type,
             .AdapterOrdinal = adapter,
             .Caps2 = D3DCAPS2_FULLSCREENGAMMA | D3DCAPS2_CANAUTOGENMIPMAP,
             .PrimitiveMiscCaps = D3DPMISCCAPS_BLENDOP,
             .TextureCaps = 0,
             .StencilCaps = 0xFF | D3DSTENCILCAPS_TWOSIDED,  // all eight operations
             .MaxTextureWidth = maximumTextureEdge,
             .MaxTextureHeight = maximumTextureEdge,
             .MaxAnisotropy = 16,
             .MaxStreams = streamCount,
             .VertexShaderVersion = D3DVS_VERSION(3, 0),
             .MaxVertexShaderConst = 256,
             .PixelShaderVersion = D3DPS_VERSION(3, 0),
             .NumSimultaneousRTs = 1};
    // Must come last, since it works on the finished values. Capabilities not named above are
    // zero.
    hooks::hideFrom(*caps);
    return D3D_OK;
}

HRESULT Adapter::CheckDeviceFormat(UINT adapter, D3DDEVTYPE /*type*/, D3DFORMAT adapterFormat, DWORD usage,
                                   D3DRESOURCETYPE resource, D3DFORMAT format) {
    if (!isDisplay(adapter, adapterFormat)) return D3DERR_INVALIDCALL;
    const image::PixelFormat* known = image::findPixelFormat(format);
    // A format that the hooks refuse looks just like one that the table does not know.
    if (!known || hooks::isRefused(format)) return D3DERR_NOTAVAILABLE;
    const bool texture = resource == D3DRTYPE_TEXTURE || resource == D3DRTYPE_CUBETEXTURE;
    if (!texture && resource != D3DRTYPE_SURFACE) return D3DERR_NOTAVAILABLE;

    // What is asked for, and what the format has to be good for then. Whatever is drawn to can be blended.
    struct Demand {
        DWORD usage;
        uint8_t uses;
    };
    constexpr Demand demands[] = {
        {D3DUSAGE_RENDERTARGET, image::drawn},   {D3DUSAGE_QUERY_POSTPIXELSHADER_BLENDING, image::drawn},
        {D3DUSAGE_AUTOGENMIPMAP, image::drawn},  {D3DUSAGE_DEPTHSTENCIL, image::depth},
        {D3DUSAGE_QUERY_FILTER, image::sampled},
    };
    // Collects every use that the request implies. A texture with D3DUSAGE_RENDERTARGET needs
    // sampled and drawn; a surface with D3DUSAGE_DEPTHSTENCIL needs depth alone; a surface without
    // usage must be sampled. Usage bits outside the table add no demand.
    uint8_t needed = texture || usage == 0 ? image::sampled : 0;
    for (const Demand& demand : demands) {
        if (usage & demand.usage) needed |= demand.uses;
    }
    // All needed uses must be present, not just one of them.
    return (known->uses & needed) == needed ? D3D_OK : D3DERR_NOTAVAILABLE;
}

HRESULT Adapter::CheckDepthStencilMatch(UINT adapter, D3DDEVTYPE /*type*/, D3DFORMAT adapterFormat, D3DFORMAT target,
                                        D3DFORMAT depthStencil) {
    if (!isDisplay(adapter, adapterFormat)) return D3DERR_INVALIDCALL;
    const image::PixelFormat* color = image::findPixelFormat(target);
    const image::PixelFormat* depth = image::findPixelFormat(depthStencil);
    const bool match = color && depth && color->uses & image::drawn && depth->uses & image::depth;
    return match ? D3D_OK : D3DERR_NOTAVAILABLE;
}

HRESULT Adapter::CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE /*type*/, D3DFORMAT format, BOOL /*windowed*/,
                                            D3DMULTISAMPLE_TYPE multiSample, DWORD* qualities) {
    const image::PixelFormat* known = image::findPixelFormat(format);
    if (adapter != D3DADAPTER_DEFAULT || !known) return D3DERR_INVALIDCALL;
    if (!(known->uses & (image::drawn | image::depth))) return D3DERR_NOTAVAILABLE;
    // Without multisampling there is a single quality level. The caller may pass null when only
    // the result matters.
    if (qualities) *qualities = multiSample == D3DMULTISAMPLE_NONE ? 1 : multiSampleQualities;
    return D3D_OK;
}

HRESULT Adapter::CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD /*behaviour*/,
                              D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device) {
    if (adapter != D3DADAPTER_DEFAULT || !parameters || !device) return D3DERR_INVALIDCALL;
    *device = nullptr;
    std::unique_ptr<Device> created;
    // This kind gets no OpenGL driver, so it can be made where createDriver would fail.
    if (type == D3DDEVTYPE_NULLREF) {
        created = std::make_unique<RecordingDevice>(*this, focusWindow);
    } else {
        std::unique_ptr<Driver> driver = opengl::createDriver();
        if (!driver) return D3DERR_NOTAVAILABLE;
        created = std::make_unique<Device>(*this, type, focusWindow, std::move(driver));
    }
    const HRESULT result = created->open(*parameters);
    // When opening fails, `created` still owns the device and destroys it, and the caller's
    // pointer stays null. Otherwise ownership passes on through `give`.
    return FAILED(result) ? result : give(created.release(), device);
}

}  // namespace device

IDirect3D9* Direct3DCreate9(UINT sdkVersion) {
    // Null is the only sign of failure here: for another SDK version, or when hooks hide Direct3D.
    if (sdkVersion != D3D_SDK_VERSION || device::hooks::isDirect3DHidden()) return nullptr;
    return new device::Adapter;
}

void D3DPERF_SetOptions(DWORD /*options*/) {}

const char* D3DXGetVertexShaderProfile(IDirect3DDevice9* device) {
    // A profile named by the hooks wins; an empty one means the default, which agrees with the
    // shader version in GetDeviceCaps. The device is only tested for null.
    const std::string& wanted = device::hooks::vertexProfile();
    return !device ? nullptr : wanted.empty() ? "vs_3_0" : wanted.c_str();
}

const char* D3DXGetPixelShaderProfile(IDirect3DDevice9* device) {
    const std::string& wanted = device::hooks::pixelProfile();
    return !device ? nullptr : wanted.empty() ? "ps_3_0" : wanted.c_str();
}
