#include "device/opengl/context.h"

#include "device/hooks.h"
#include "device/opengl/functions.h"
#include "device/opengl/hostcontext.h"

#include <epoxy/egl.h>
#include <system.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <span>
#include <string_view>
#include <utility>

namespace device::opengl {

namespace {

// Without any, the library that looks for its functions would end the process.
bool hasDriver() {
    return epoxy_has_egl() && epoxy_has_egl_extension(EGL_NO_DISPLAY, "EGL_EXT_platform_base");
}

// What is opened is never closed: closing unloads the driver, and with it the names of its code in the reports of
// sanitizers.
EGLDisplay open(EGLDisplay display) {
    return display != EGL_NO_DISPLAY && eglInitialize(display, nullptr, nullptr) ? display : EGL_NO_DISPLAY;
}

// Where no window is needed.
EGLDisplay ownDisplay() {
    static const EGLDisplay opened = [] {
        // Not every driver can do without a display, or says so.
        const EGLDisplay display =
            open(eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr));
        return display != EGL_NO_DISPLAY ? display : open(eglGetDisplay(EGL_DEFAULT_DISPLAY));
    }();
    return opened;
}

// Of several cards that of the screen draws to windows, and its driver may know no display without one.
EGLDisplay screensDisplay() {
    return open(eglGetPlatformDisplayEXT(EGL_PLATFORM_X11_EXT, EGL_DEFAULT_DISPLAY, nullptr));
}

bool knowsDevices() {
    return epoxy_has_egl_extension(EGL_NO_DISPLAY, "EGL_EXT_device_base");
}

// NVIDIA's driver draws without a screen only where it is told the card. Mesa offers the processor as one, too, which
// helps where the card's driver takes all other displays and is too old, or full.
EGLDisplay devicesDisplay(bool isProcessor) {
    if (!knowsDevices()) return EGL_NO_DISPLAY;
    EGLDeviceEXT devices[16];
    EGLint count = 0;
    eglQueryDevicesEXT(std::size(devices), devices, &count);
    for (const EGLDeviceEXT device : std::span(devices, static_cast<size_t>(count))) {
        const char* extensions = eglQueryDeviceStringEXT(device, EGL_EXTENSIONS);
        if (!extensions || isProcessor != !!std::strstr(extensions, "EGL_MESA_device_software")) continue;
        const EGLDisplay display = open(eglGetPlatformDisplayEXT(EGL_PLATFORM_DEVICE_EXT, device, nullptr));
        if (display != EGL_NO_DISPLAY) return display;
    }
    return EGL_NO_DISPLAY;
}

EGLContext createHandle(EGLDisplay display) {
    constexpr EGLint attributes[] = {
        EGL_CONTEXT_MAJOR_VERSION,           4,       EGL_CONTEXT_MINOR_VERSION, 5, EGL_CONTEXT_OPENGL_PROFILE_MASK,
        EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT, EGL_NONE};
    if (display == EGL_NO_DISPLAY) return EGL_NO_CONTEXT;
    const EGLenum hostsApi = eglQueryAPI();
    if (!eglBindAPI(EGL_OPENGL_API)) return EGL_NO_CONTEXT;
    const EGLContext handle = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
    eglBindAPI(hostsApi);
    return handle;
}

bool setCurrent(EGLDisplay display, EGLContext handle) {
    return eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, handle);
}

// "card0", as the kernel calls the card behind a display; empty where nobody tells.
std::string findCard(EGLDisplay display) {
    EGLAttrib device = 0;
    if (!knowsDevices() || !eglQueryDisplayAttribEXT(display, EGL_DEVICE_EXT, &device)) return {};
    const char* file = eglQueryDeviceStringEXT(reinterpret_cast<EGLDeviceEXT>(device), EGL_DRM_DEVICE_FILE_EXT);
    return file ? std::filesystem::path(file).filename().string() : std::string();
}

// Empty for a driver that gives a context and then fails.
Identity identityOf(Context& context) {
    const Context::Turn turn(context);
    const auto text = [](GLenum name) { return reinterpret_cast<const char*>(gl::GetString(name)); };
    if (eglGetCurrentDisplay() != context.display() || !text(GL_RENDERER) || !text(GL_VERSION)) return {};
    return {text(GL_RENDERER), text(GL_VERSION), findCard(context.display()), context.display()};
}

bool isCard(const Identity& identity) {
    constexpr std::string_view programs[] = {"llvmpipe", "softpipe", "swrast", "Software Rasterizer"};
    return !identity.renderer.empty() && std::ranges::none_of(programs, [&](std::string_view program) {
        return identity.renderer.find(program) != std::string::npos;
    });
}

thread_local HostContext hostContext;
// Turns on this thread of devices that are in the middle of a scene of another. What is meant for them must reach
// neither the host's context nor another device, and cannot do without any: it goes to one that nobody sees.
thread_local unsigned refusedTurns = 0;
thread_local EGLContext nobodys = EGL_NO_CONTEXT;
thread_local EGLDisplay nobodysDisplay = EGL_NO_DISPLAY;

}  // namespace

thread_local Context* Context::current = nullptr;

std::unique_ptr<Context> Context::createOn(EGLDisplay display) {
    const EGLContext handle = createHandle(display);
    return handle == EGL_NO_CONTEXT ? nullptr : std::unique_ptr<Context>(new Context(display, handle));
}

std::unique_ptr<Context> Context::create() {
    if (hooks::isCardAssumed()) {
        if (auto context = createOn(screensDisplay())) return context;
    }
    auto context = createOn(identity().display);
    // A card may have no room for another one, or have gone with its screen.
    if (!context && isCard(identity())) {
        context = createOn(ownDisplay());
        if (!context) context = createOn(devicesDisplay(true));
    }
    return context;
}

Context::~Context() {
    leaveThread();
    eglDestroyContext(display_, handle_);
}

bool Context::drawTo(EGLSurface surface) {
    return current == this && eglMakeCurrent(display_, surface, surface, handle_);
}

void Context::makeCurrent() {
    if (current == this && eglGetCurrentContext() == handle_) return;
    if (!current) hostContext.stepAside();
    if (setCurrent(display_, handle_)) {
        current = this;
        refusedTurns = 0;
        return;
    }
    // A card's driver that is too old may have taken the usual display.
    if (!nobodys) nobodys = createHandle(nobodysDisplay = ownDisplay());
    if (!nobodys) nobodys = createHandle(nobodysDisplay = display_);
    setCurrent(nobodysDisplay, nobodys);
    current = nullptr;
    ++refusedTurns;
    if (!std::exchange(isRefused_, true)) {
        platform::showWarning(u"OpenGL", u"a device is called by one thread in the middle of a scene of another");
    }
}

void Context::leaveThread() {
    if (current == this) {
        current = nullptr;
        // A host may have put a context of its own in place of this one.
        if (eglGetCurrentContext() != handle_) return hostContext.forget();
    } else if (current || refusedTurns == 0 || --refusedTurns > 0) {
        return;
    }
    setCurrent(eglGetCurrentDisplay(), EGL_NO_CONTEXT);
    if (nobodys) eglDestroyContext(nobodysDisplay, std::exchange(nobodys, EGL_NO_CONTEXT));
    hostContext.comeBack();
}

// That of the first card found, else of the processor.
const Identity& identity() {
    static const Identity found = [] {
        Identity last;
        if (!hasDriver()) return last;
        const auto tryOn = [&last](EGLDisplay display) {
            const std::unique_ptr<Context> context = Context::createOn(display);
            if (context) context->isRefused_ = true;  // no call of the host is to blame when the driver fails
            Identity its = context ? identityOf(*context) : Identity();
            if (!its.renderer.empty()) last = std::move(its);
        };
        tryOn(screensDisplay());
        if (!isCard(last)) tryOn(ownDisplay());
        if (!isCard(last)) tryOn(devicesDisplay(false));
        if (last.renderer.empty()) tryOn(devicesDisplay(true));
        return last;
    }();
    return found;
}

bool hasCard() {
    return hooks::isCardAssumed() || isCard(identity());
}

}  // namespace device::opengl
