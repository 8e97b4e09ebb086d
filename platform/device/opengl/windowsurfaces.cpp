/*
 * Lets OpenGL draw straight to X11 windows by way of EGL surfaces. `select` opens a window's
 * surface at first use, makes it the context's target and remembers it for `show`, which swaps its
 * buffers. A window that fails keeps an entry without a surface, so later calls answer false at
 * once and the caller can go another way.
 */
#include "device/opengl/windowsurfaces.h"

#include "device/opengl/functions.h"

#include <epoxy/egl.h>
#include <system.h>

#include <algorithm>

namespace device::opengl {

namespace {

// The one with the least beside colour; null without any.
EGLConfig findConfig(EGLDisplay display, uint32_t visual) {
    constexpr EGLint attributes[] = {EGL_SURFACE_TYPE, EGL_WINDOW_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_NONE};
    EGLint count = 0;
    // The first call only counts. EGL sorts configs with small depth and stencil buffers ahead of
    // larger ones, so the first with the window's visual will do.
    eglChooseConfig(display, attributes, nullptr, 0, &count);
    std::vector<EGLConfig> configs(static_cast<size_t>(count));
    eglChooseConfig(display, attributes, configs.data(), count, &count);
    const auto found = std::ranges::find_if(configs, [&](EGLConfig config) {
        EGLint its = 0;
        eglGetConfigAttrib(display, config, EGL_NATIVE_VISUAL_ID, &its);
        return static_cast<uint32_t>(its) == visual;
    });
    return found == configs.end() ? nullptr : *found;
}

}  // namespace

// The display comes from `context_`, which therefore has to outlive this object.
WindowSurfaces::~WindowSurfaces() {
    for (const Entry& entry : entries_) close(entry);
}

bool WindowSurfaces::select(HWND window, uint32_t visual) {
    auto entry = std::ranges::find(entries_, window, &Entry::window);
    // A failed `open` is stored as well; otherwise each picture would try and warn again.
    if (entry == entries_.end()) entry = entries_.insert(entry, {window, open(window, visual)});
    if (!entry->surface) return false;
    if (!context_.drawTo(entry->surface)) {
        giveUp(*entry);
        return false;
    }
    // This points into the vector, so it holds only until an entry is added or removed.
    selected_ = &*entry;
    // A driver only gets a window's memory ready when it is bound. A context that began without a window draws to none.
    gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    gl::DrawBuffer(GL_BACK);
    return true;
}

void* WindowSurfaces::open(HWND window, uint32_t visual) const {
    const EGLDisplay display = context_.display();
    const EGLConfig config = findConfig(display, visual);
    const EGLSurface surface =
        config ? eglCreateWindowSurface(display, config, static_cast<EGLNativeWindowType>(window), nullptr)
               : EGL_NO_SURFACE;
    if (!surface) {
        platform::showWarning(u"OpenGL", u"the driver does not draw to a window: its pictures go through memory");
    }
    return surface;
}

void WindowSurfaces::close(const Entry& entry) const {
    if (entry.surface) eglDestroySurface(context_.display(), entry.surface);
}

void WindowSurfaces::giveUp(Entry& entry) const {
    close(entry);
    entry.surface = nullptr;
    platform::showWarning(u"OpenGL", u"the driver draws to a window no more: its pictures go through memory");
}

void WindowSurfaces::show(bool atRefresh) {
    // The interval belongs to the surface that the current context draws to, so `select` has to
    // come first.
    eglSwapInterval(context_.display(), atRefresh ? 1 : 0);
    if (!eglSwapBuffers(context_.display(), selected_->surface)) giveUp(*selected_);
}

void WindowSurfaces::forget(HWND window) {
    // The surface is destroyed as its entry goes. Should the same handle turn up again, `select`
    // starts afresh.
    std::erase_if(entries_, [&](const Entry& entry) {
        if (entry.window != window) return false;
        close(entry);
        return true;
    });
}

}  // namespace device::opengl
