#include "device/opengl/context.h"

#include "device/opengl/functions.h"
#include "device/opengl/hostcontext.h"

#include <epoxy/egl.h>
#include <system.h>

#include <utility>

namespace device::opengl {

namespace {

// Opened once and never closed: closing unloads the driver, and with it the names of its code in the reports of
// sanitizers.
EGLDisplay display() {
    static const EGLDisplay opened = [] {
        // Not every driver can do without a display, or says so.
        for (const EGLDisplay display :
             {eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr),
              eglGetDisplay(EGL_DEFAULT_DISPLAY)}) {
            if (display != EGL_NO_DISPLAY && eglInitialize(display, nullptr, nullptr)) return display;
        }
        return EGL_NO_DISPLAY;
    }();
    return opened;
}

EGLContext createHandle() {
    constexpr EGLint attributes[] = {
        EGL_CONTEXT_MAJOR_VERSION,           4,       EGL_CONTEXT_MINOR_VERSION, 5, EGL_CONTEXT_OPENGL_PROFILE_MASK,
        EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT, EGL_NONE};
    const EGLenum hostsApi = eglQueryAPI();
    if (display() == EGL_NO_DISPLAY || !eglBindAPI(EGL_OPENGL_API)) return EGL_NO_CONTEXT;
    const EGLContext handle = eglCreateContext(display(), EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
    eglBindAPI(hostsApi);
    return handle;
}

bool setCurrent(EGLContext handle) {
    return eglMakeCurrent(display(), EGL_NO_SURFACE, EGL_NO_SURFACE, handle);
}

thread_local HostContext hostContext;
// Turns on this thread of devices that are in the middle of a scene of another. What is meant for them must reach
// neither the host's context nor another device, and cannot do without any: it goes to one that nobody sees.
thread_local unsigned refusedTurns = 0;
thread_local EGLContext nobodys = EGL_NO_CONTEXT;

}  // namespace

thread_local Context* Context::current = nullptr;

std::unique_ptr<Context> Context::create() {
    const EGLContext handle = createHandle();
    return handle == EGL_NO_CONTEXT ? nullptr : std::unique_ptr<Context>(new Context(handle));
}

Context::~Context() {
    leaveThread();
    eglDestroyContext(display(), handle_);
}

void Context::makeCurrent() {
    if (current == this && eglGetCurrentContext() == handle_) return;
    if (!current) hostContext.stepAside();
    if (setCurrent(handle_)) {
        current = this;
        refusedTurns = 0;
        return;
    }
    if (!nobodys) nobodys = createHandle();
    setCurrent(nobodys);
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
    setCurrent(EGL_NO_CONTEXT);
    if (nobodys) eglDestroyContext(display(), std::exchange(nobodys, EGL_NO_CONTEXT));
    hostContext.comeBack();
}

const Identity& identity() {
    static const Identity found = [] {
        const std::unique_ptr<Context> context = Context::create();
        if (!context) return Identity();
        const Context::Turn turn(*context);
        const auto text = [](GLenum name) { return reinterpret_cast<const char*>(gl::GetString(name)); };
        return Identity{text(GL_RENDERER), text(GL_VERSION)};
    }();
    return found;
}

}  // namespace device::opengl
