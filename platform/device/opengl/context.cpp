#include "device/opengl/context.h"

#include "device/opengl/functions.h"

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

}  // namespace

thread_local Context* Context::current = nullptr;

std::unique_ptr<Context> Context::create() {
    constexpr EGLint attributes[] = {
        EGL_CONTEXT_MAJOR_VERSION,           4,       EGL_CONTEXT_MINOR_VERSION, 5, EGL_CONTEXT_OPENGL_PROFILE_MASK,
        EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT, EGL_NONE};
    if (display() == EGL_NO_DISPLAY || !eglBindAPI(EGL_OPENGL_API)) return nullptr;
    const EGLContext handle = eglCreateContext(display(), EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
    if (handle == EGL_NO_CONTEXT) return nullptr;
    return std::unique_ptr<Context>(new Context(handle));
}

Context::~Context() {
    leaveThread();
    eglDestroyContext(display(), handle_);
}

void Context::makeCurrent() {
    if (current == this && eglGetCurrentContext() == handle_) return;
    if (eglMakeCurrent(display(), EGL_NO_SURFACE, EGL_NO_SURFACE, handle_)) {
        current = this;
    } else if (!std::exchange(isRefused_, true)) {
        platform::showWarning(u"OpenGL", u"a device is called by one thread in the middle of a scene of another");
    }
}

void Context::leaveThread() {
    if (current != this) return;
    // A host may have put a context of its own in place of this one.
    if (eglGetCurrentContext() == handle_) {
        eglMakeCurrent(display(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    }
    current = nullptr;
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
