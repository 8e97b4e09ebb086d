#pragma once

#include "system/display.h"

#include <d3d9.h>
#include <system.h>

#include <array>
#include <chrono>
#include <cstddef>
#include <optional>

namespace device {

// Shows pictures in X11 windows, over a connection of its own.
class Presenter {
public:
    Presenter() = default;
    ~Presenter();

    // The inner size of the window, when it can show something. What was shown before is on the screen by then, and the
    // memory free again.
    std::optional<platform::WindowSize> prepare(HWND window);
    // How the prepared window keeps its pixels, as X11 numbers it.
    uint32_t visual() const { return target_.visual; }
    // Room for a picture, a blue, a green, a red and an unused byte each pixel, rows from the top.
    uint8_t* memory(UINT width, UINT height);
    // Puts the picture in that memory into the prepared window, its corner at `x`, `y`.
    void show(INT x, INT y, UINT width, UINT height);

    // Lets the window cover the screen, or be a window again.
    void setFullScreen(HWND window, bool on);

    // Returns as many times a second as the rate says at most.
    void waitForRefresh(UINT refreshRate);

private:
    struct Target {
        uint32_t window;
        uint32_t context;  // X11's graphics context for it
        uint8_t depth;
        uint32_t visual;
        UINT bitsPerPixel;
        std::array<uint32_t, 3> colors;  // the bits of red, green and blue
    };

    bool connect();
    void forgetMemory();
    void reserve(size_t size);
    void send(INT x, INT y, UINT width, UINT height);
    template <typename Pixel>
    void convert(UINT width, UINT height);
    size_t rowBytes(UINT width) const;  // of the window's pixels

    platform::Connection connection_;
    Target target_{};
    uint8_t* memory_ = nullptr;
    size_t size_ = 0;
    uint32_t segment_ = 0;  // the memory as X11 knows it; 0 where it does not share any
    std::chrono::steady_clock::time_point nextRefresh_{};
};

}  // namespace device
