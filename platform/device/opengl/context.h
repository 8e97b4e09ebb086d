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

    // OpenGL calls reach the context from here to `giveBack`, whatever the host did with contexts of its own before.
    // Who has it may take it again: within a scene each call counts, and only another device can have come in between.
    void take() {
        if (turns_++ == 0 || current != this) makeCurrent();
    }
    // The last time, the thread lets go of it, and the host has its own context again.
    void giveBack() {
        if (--turns_ == 0 || current != this) leaveThread();
    }

    class Turn {
    public:
        explicit Turn(Context& context) : context_(context) { context.take(); }
        ~Turn() { context_.giveBack(); }
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;

    private:
        Context& context_;
    };

private:
    explicit Context(void* handle) : handle_(handle) {}

    void makeCurrent();
    void leaveThread();

    static thread_local Context* current;
    void* handle_;
    unsigned turns_ = 0;
    bool isRefused_ = false;  // said once
};

// How the machine's OpenGL calls itself. Empty without one.
struct Identity {
    std::string renderer;
    std::string version;
};
const Identity& identity();

}  // namespace device::opengl
