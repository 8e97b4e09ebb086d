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

    // Makes it the one that OpenGL calls reach. Costs nothing while no other device draws.
    void activate() {
        if (current != this) makeCurrent();
    }
    // The same, when a host may have drawn with a context of its own since the last time.
    void makeCurrent();

private:
    explicit Context(void* handle) : handle_(handle) {}

    static thread_local Context* current;
    void* handle_;
};

// How the machine's OpenGL calls itself. Empty without one.
struct Identity {
    std::string renderer;
    std::string version;
};
const Identity& identity();

}  // namespace device::opengl
