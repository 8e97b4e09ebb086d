#pragma once

#include <xcb/xcb.h>

#include <cstdint>
#include <memory>
#include <string>

// A window of fixed size on the person's screen.
class Window {
public:
    // Null without a display.
    static std::unique_ptr<Window> open(uint32_t width, uint32_t height, const std::string& title);

    ~Window() { xcb_disconnect(connection_); }
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    uint32_t id() const { return window_; }
    void setTitle(const std::string& title);
    // True from the moment when the person closes the window, or the display goes away.
    bool isClosed();

private:
    explicit Window(xcb_connection_t* connection) : connection_(connection) {}
    xcb_atom_t atom(const std::string& name);

    xcb_connection_t* connection_;
    xcb_window_t window_ = 0;
    xcb_atom_t closeMessage_ = 0;
    bool closed_ = false;
};
