#pragma once

#include "device/opengl/context.h"

#include <d3d9.h>

#include <vector>

namespace device::opengl {

// The windows that a device shows its pictures in, as OpenGL draws to them. With a graphics card nothing then has to be
// read back, for which processor and card would wait for each other.
class WindowSurfaces {
public:
    explicit WindowSurfaces(Context& context) : context_(context) {}
    ~WindowSurfaces();

    // Makes the window framebuffer 0 of the context. False where the driver cannot: that is said once for each window.
    // `visual` is X11's number for how the window keeps its pixels.
    bool select(HWND window, uint32_t visual);
    // Shows what was drawn to the selected window: at the screen's next refresh, or at once.
    void show(bool atRefresh);
    // For a window that is gone.
    void forget(HWND window);

private:
    struct Entry {
        HWND window;
        void* surface;  // null where there is no way
    };

    void* open(HWND window, uint32_t visual) const;
    void close(const Entry& entry) const;
    void giveUp(Entry& entry) const;

    Context& context_;
    std::vector<Entry> entries_;
    Entry* selected_ = nullptr;  // from `select` to `show`
};

}  // namespace device::opengl
