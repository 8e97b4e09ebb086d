#pragma once

#include <memory>
#include <string>

namespace device::opengl {

struct Identity;

// An OpenGL context of a device's own. It needs no display, and draws to windows only where a graphics card does the
// work.
class Context {
public:
    // Null on a machine without OpenGL 4.5.
    static std::unique_ptr<Context> create();
    ~Context();
    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;

    // OpenGL calls reach the context from here to `giveBack`, whatever the host did with contexts of its own before.
    // Whoever has it may take it again: within a scene each call counts, and only another device can have come in
    // between.
    void take() {
        if (turns_++ == 0 || current != this) makeCurrent();
    }
    // The last time, the thread lets go of it, and the host has its own context again.
    void giveBack() {
        if (--turns_ == 0 || current != this) leaveThread();
    }

    // Until the thread lets go of it, framebuffer 0 is that surface of its EGL display. False where it cannot be.
    bool drawTo(void* surface);
    void* display() const { return display_; }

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
    Context(void* display, void* handle) : display_(display), handle_(handle) {}

    static std::unique_ptr<Context> createOn(void* display);
    friend const Identity& identity();

    void makeCurrent();
    void leaveThread();

    static thread_local Context* current;
    void* display_;
    void* handle_;
    unsigned turns_ = 0;
    bool isRefused_ = false;  // said once
};

// Who draws on this machine. Empty without OpenGL.
struct Identity {
    std::string renderer;
    std::string version;
    std::string card;         // as the kernel calls it; empty where nobody tells
    void* display = nullptr;  // EGL's, on which it does
};
const Identity& identity();
// Whether pictures are made by a graphics card, not by the processor.
bool hasCard();

}  // namespace device::opengl
