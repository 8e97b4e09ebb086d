#pragma once

#include "core/discardable.h"
#include "core/options.h"
#include "core/stateblocks.h"
#include "norvane/renderer.h"

#include <comptr.h>
#include <d3d9.h>
#include <initializer_list>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace renderer {

class CProfile;

// The place of a creation, as the log names it when video memory runs out. Support knows places by these numbers, so
// they stay when the code moves.
struct CreationSite {
    const char* module;
    unsigned line;
};

// What a texture shall be like.
struct TextureForm {
    uint32_t width, height;  // cubes have edges of `width`
    D3DFORMAT format;
    DWORD usage = 0;
    D3DPOOL pool = D3DPOOL_MANAGED;
    uint32_t levels = 1;  // 0: down to a single texel
};

// What the device can do and the host allows. Formats are D3DFMT_UNKNOWN where there is none.
struct Capabilities {
    D3DFORMAT shadowFormat = D3DFMT_UNKNOWN;
    D3DFORMAT softShadowFormat = D3DFMT_UNKNOWN;
    D3DFORMAT hdrFormat = D3DFMT_UNKNOWN;
    D3DFORMAT target16Format = D3DFMT_UNKNOWN;
    bool p8Texture = false;
    bool a8l8Texture = false;
    bool alphaPalettes = false;
    bool twoSidedStencil = false;
    bool autoGenMipmap = false;
    bool occlusionQuery = false;
    uint32_t anisotropy = 0;  // 0 is off
};

// How textures are filtered: for making smaller, for making larger, and between levels.
struct FilterSet {
    DWORD minification = D3DTEXF_LINEAR;
    DWORD magnification = D3DTEXF_LINEAR;
    DWORD mip = D3DTEXF_LINEAR;
};

// The device that everything draws on: opened once, lost and restored, and rebuilt when video memory runs out. It knows
// the objects that hold device resources, but none of them by name; so buffers, surfaces and shaders need no more than
// this, and can be tested with it alone.
class RendererDevice {
public:
    // A start-up that failed, with the Direct3D result behind it, or 0.
    struct InitError : std::runtime_error {
        explicit InitError(const std::string& text, HRESULT result = 0) : std::runtime_error(text), result(result) {}
        HRESULT result;
    };

    // What to do when a creation finds no video memory. Both release all device objects and build them again; `retry`
    // then tries the creation once more, `final` gives up.
    enum class Recovery { retry, final };

    struct Settings {
        ILogger* logger;
        HWND window;
        bool windowed;
        DisplaySettings display;
    };

    RendererDevice(const RendererDevice&) = delete;
    RendererDevice& operator=(const RendererDevice&) = delete;

    IDirect3DDevice9* device() const { return device_.get(); }
    IDirect3D9* direct3D() const { return direct3D_.get(); }
    const D3DPRESENT_PARAMETERS& presentParameters() const { return presentParameters_; }
    const RendererOptions& options() const { return options_; }
    const Capabilities& capabilities() const { return capabilities_; }
    const CProfile& getProfile() const { return *profile_; }
    // By what effects store: 0 as configured, 1 linear, 2 linear without blending between levels.
    const FilterSet& filters(unsigned set) const { return filters_[set]; }

    // One line.
    void log(const std::string& text, LogLevel level) const { logger_->log(text.c_str(), level); }

    // Objects are discarded in the reverse order of their registration, and restored in it.
    void registerDiscardable(IDiscardable* object);
    void unregisterDiscardable(IDiscardable* object);
    // Leads here for as long as the device is there, then to null.
    const std::shared_ptr<RendererDevice*>& link() const { return link_; }
    void discardDeviceObjects();
    void restoreDeviceObjects();
    bool isDeviceLost() const { return discarded_; }
    // True when the device draws again.
    bool tryRestoreDevice();

    // Every creation of a device object goes through here. `create` returns the Direct3D result and may run twice; all
    // other registered objects may have given up and rebuilt their resources in between. `report` hears of a first
    // failure of any kind before something is done about it.
    template <typename Create, typename Report>
    HRESULT createWithRecovery(Recovery form, CreationSite site, Create&& create, Report&& report) {
        HRESULT result = create();
        if (FAILED(result)) report(result);
        if (result != D3DERR_OUTOFVIDEOMEMORY) return result;
        recoverVideoMemory(form, site);
        result = create();
        if (result == D3DERR_OUTOFVIDEOMEMORY) outOfVideoMemory(site);
        return result;
    }
    template <typename Create>
    HRESULT createWithRecovery(Recovery form, CreationSite site, Create&& create) {
        return createWithRecovery(form, site, std::forward<Create>(create), [](HRESULT) {});
    }
    // The texture is null after a failure.
    HRESULT createTexture(Recovery form, CreationSite site, const TextureForm& wanted,
                          ComPtr<IDirect3DTexture9>& texture);
    HRESULT createTexture(Recovery form, CreationSite site, const TextureForm& wanted,
                          ComPtr<IDirect3DCubeTexture9>& texture);

    // Nothing can be done any more: logs the place, starts the host's configuration tool and ends the process.
    [[noreturn]] void outOfVideoMemory(CreationSite site);

    // Groups of device states that are switched together.
    StateBlocks& stateBlocks() { return *stateBlocks_; }
    // The base state that all drawing code returns to.
    void applyDefaultStates();
    // All pixels of the target that is drawn to; empty without one.
    Rect getTargetArea() const;

    // What the device can create. All ask for the format of the display in use.
    bool checkFormat(DWORD usage, D3DRESOURCETYPE resource, D3DFORMAT format) const;
    bool canAutoGenMipmap(D3DFORMAT format) const;
    // The first depth format that goes with a target, D24S8 alone where stencil is needed; UNKNOWN without one.
    D3DFORMAT findDepthFormat(D3DFORMAT target, bool stencil) const;
    bool isMultisampleSupported(uint8_t level) const;
    bool isFloatTargetBlendable() const;
    bool isSoftShadowSupported() const;

    IDirect3DQuery9* eventQuery() const { return eventQuery_.get(); }

protected:
    // Throws InitError.
    RendererDevice(const Settings& settings, const RendererOptions& options);
    ~RendererDevice();

private:
    // The steps of start-up, in this order.
    void logTypeSizes() const;
    void openDevice();
    void probeCapabilities();
    void chooseEffectsProfile();
    void probeTargetFormats();
    void createStateBlocks();
    void createEventQuery(CreationSite site);

    friend class ScopedDepthBias;
    void pushDepthBias();
    void popDepthBias();

    D3DFORMAT findTargetFormat(std::initializer_list<D3DFORMAT> candidates) const;
    template <typename Call>
    void forEachDiscardable(std::vector<IDiscardable*> objects, Call&& call);
    void logAdapter() const;
    void explainSize(uint32_t width, uint32_t height) const;
    void recoverVideoMemory(Recovery form, CreationSite site);

    ILogger* logger_;
    HWND window_;
    DisplaySettings display_;
    RendererOptions options_;
    ComPtr<IDirect3D9> direct3D_;
    ComPtr<IDirect3DDevice9> device_;
    D3DDEVTYPE deviceType_ = D3DDEVTYPE_HAL;
    D3DPRESENT_PARAMETERS presentParameters_ = {};
    Capabilities capabilities_;
    FilterSet filters_[3];
    const CProfile* profile_ = nullptr;
    std::unique_ptr<StateBlocks> stateBlocks_;
    ComPtr<IDirect3DQuery9> eventQuery_;
    std::vector<IDiscardable*> discardables_;
    bool discarded_ = false;
    bool restoring_ = false;
    unsigned depthBiasNesting_ = 0;
    std::shared_ptr<RendererDevice*> link_ = std::make_shared<RendererDevice*>(this);
};

// A bias that lets a surface win against an equal one, for one scope. Scopes nest.
class ScopedDepthBias {
public:
    explicit ScopedDepthBias(RendererDevice& device) : device_(device) { device_.pushDepthBias(); }
    ~ScopedDepthBias() { device_.popDepthBias(); }
    ScopedDepthBias(const ScopedDepthBias&) = delete;
    ScopedDepthBias& operator=(const ScopedDepthBias&) = delete;

private:
    RendererDevice& device_;
};

// Registers an object for as long as it lives; a member of every IDiscardable, declared last, so that nothing
// half-built is ever discarded. Objects that hosts hold may outlive the device.
class DiscardableRegistration {
public:
    DiscardableRegistration(RendererDevice& device, IDiscardable* object) : device_(device.link()), object_(object) {
        device.registerDiscardable(object_);
    }
    ~DiscardableRegistration() {
        if (*device_) (*device_)->unregisterDiscardable(object_);
    }
    DiscardableRegistration(const DiscardableRegistration&) = delete;
    DiscardableRegistration& operator=(const DiscardableRegistration&) = delete;

private:
    std::shared_ptr<RendererDevice*> device_;
    IDiscardable* object_;
};

}  // namespace renderer
