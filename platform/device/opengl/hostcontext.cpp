#include "device/opengl/hostcontext.h"

#include <dlfcn.h>
#include <epoxy/egl.h>
#include <link.h>

#include <initializer_list>

namespace device::opengl {

namespace {

// What X11's own way to OpenGL is called with, without its headers.
struct Glx {
    void* (*getContext)() = nullptr;
    void* (*getDisplay)() = nullptr;
    unsigned long (*getDraw)() = nullptr;
    unsigned long (*getRead)() = nullptr;
    int (*makeCurrent)(void* display, unsigned long draw, unsigned long read, void* context) = nullptr;
};

template <typename Function>
void find(Function& function, void* library, const char* name) {
    function = reinterpret_cast<Function>(dlsym(library, name));
}

// Grows whenever the process loads a library.
unsigned long long countLoadings() {
    unsigned long long count = 0;
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* result) {
            *static_cast<unsigned long long*>(result) = info->dlpi_adds;
            return 1;
        },
        &count);
    return count;
}

Glx searchGlx() {
    for (const char* name : {"libGLX.so.0", "libGL.so.1"}) {
        void* const library = dlopen(name, RTLD_NOW | RTLD_NOLOAD);
        if (!library) continue;
        Glx found;
        find(found.getContext, library, "glXGetCurrentContext");
        find(found.getDisplay, library, "glXGetCurrentDisplay");
        find(found.getDraw, library, "glXGetCurrentDrawable");
        find(found.getRead, library, "glXGetCurrentReadDrawable");
        find(found.makeCurrent, library, "glXMakeContextCurrent");
        if (found.getContext && found.getDisplay && found.getDraw && found.getRead && found.makeCurrent) return found;
    }
    return {};
}

// Without functions where the host has not loaded it, which it may still do. Once found it stays loaded. A search takes
// longer than many a draw, so there is none unless something was loaded since the last.
const Glx& findGlx() {
    static thread_local Glx found;
    static thread_local unsigned long long searchedAt = 0;
    if (!found.makeCurrent && searchedAt != countLoadings()) {
        searchedAt = countLoadings();
        found = searchGlx();
    }
    return found;
}

}  // namespace

void HostContext::stepAside() {
    if (void* const context = eglGetCurrentContext()) {
        egl_ = {eglGetCurrentDisplay(), context};
        eglDraw_ = eglGetCurrentSurface(EGL_DRAW);
        eglRead_ = eglGetCurrentSurface(EGL_READ);
        eglMakeCurrent(egl_.display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    }
    const Glx& glx = findGlx();
    if (void* const context = glx.getContext ? glx.getContext() : nullptr) {
        glx_ = {glx.getDisplay(), context};
        glxDraw_ = glx.getDraw();
        glxRead_ = glx.getRead();
        glx.makeCurrent(glx_.display, 0, 0, nullptr);  // EGL takes no thread from it
    }
}

void HostContext::comeBack() {
    if (egl_.context) eglMakeCurrent(egl_.display, eglDraw_, eglRead_, egl_.context);
    if (glx_.context) findGlx().makeCurrent(glx_.display, glxDraw_, glxRead_, glx_.context);
    forget();
}

}  // namespace device::opengl
