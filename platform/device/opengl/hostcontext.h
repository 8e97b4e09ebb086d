#pragma once

namespace device::opengl {

// The OpenGL context that the host has on a thread, made with EGL or GLX. It steps aside for a device's and comes back
// after it: window libraries remember which context they made current, and would not do it again.
class HostContext {
public:
    void stepAside();
    // Nothing happens unless it stepped aside.
    void comeBack();
    // The host has put another one in its place.
    void forget() { egl_ = glx_ = {}; }

private:
    struct Place {  // of a context: what it was made current with
        void* display = nullptr;
        void* context = nullptr;
    };

    Place egl_, glx_;
    void *eglDraw_ = nullptr, *eglRead_ = nullptr;
    unsigned long glxDraw_ = 0, glxRead_ = 0;
};

}  // namespace device::opengl
