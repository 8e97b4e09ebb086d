#pragma once

#include "scene.h"

#include <xcb/xcb.h>

#include <array>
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
    // Since it was last asked.
    Input readInput();
    // Hides the pointer and keeps it here, so that the mouse can turn the view without end.
    void holdPointer(bool hold);

private:
    explicit Window(xcb_connection_t* connection) : connection_(connection) {}
    xcb_atom_t atom(const std::string& name);
    void receive(const xcb_generic_event_t& event);
    void pressKey(uint8_t key);
    void movePointer(int x, int y);

    xcb_connection_t* connection_;
    xcb_window_t window_ = 0;
    xcb_atom_t closeMessage_ = 0;
    bool closed_ = false;

    CVector2 middle_, pointer_;
    CVector2 turn_;
    bool holdsPointer_ = false, knowsPointer_ = false;
    std::array<bool, 256> keys_ = {};
    uint32_t number_ = 0;  // see Input
};
