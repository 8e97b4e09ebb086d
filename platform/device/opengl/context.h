#pragma once

#include <memory>
#include <string>

namespace device::opengl {

// An OpenGL context of a device's own, that needs no display and draws to no surface.
class Context {
public:
    // Null on a machine without OpenGL 4.5.
    static std::unique_ptr<Context> create();
    ~Context();
    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;

    // Makes it the one that OpenGL calls reach, whatever the host did with contexts of its own since the last time.
    void makeCurrent();
    // The same where each call counts and the other has been made already: within a scene, and at the end of a lock.
    // Only another device can have come in between.
    void activate() {
        if (current != this) makeCurrent();
    }

    // A context that is current on one thread is out of reach of all others.
    void leaveThread();

private:
    explicit Context(void* handle) : handle_(handle) {}

    static thread_local Context* current;
    void* handle_;
    bool isRefused_ = false;  // said once
};

// How the machine's OpenGL calls itself. Empty without one.
struct Identity {
    std::string renderer;
    std::string version;
};
const Identity& identity();

}  // namespace device::opengl
