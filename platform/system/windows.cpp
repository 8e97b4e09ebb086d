#include "system/brokenpipes.h"

#include <system.h>

#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>
#include <mutex>

namespace platform {

namespace {

struct Disconnect {
    void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
};

struct Free {
    void operator()(void* reply) const { std::free(reply); }
};

// Held from asking for the connection to the last answer. When a display goes while several threads wait for it, the
// XCB library never lets them go, and a broken connection must not be closed under anybody.
class Turn {
    static inline std::mutex oneAtATime_;
    const std::lock_guard<std::mutex> lock_{oneAtATime_};
    const ScopedBrokenPipes displayMayEnd_;
};

// The connection that hidden windows live on: they go when it is closed. Null without a display. A display that went
// away may come back, so a broken connection is replaced.
xcb_connection_t* display() {
    static std::unique_ptr<xcb_connection_t, Disconnect> connection;
    if (!connection || xcb_connection_has_error(connection.get())) {
        connection.reset(xcb_connect(nullptr, nullptr));
    }
    return xcb_connection_has_error(connection.get()) ? nullptr : connection.get();
}

}  // namespace

uint32_t createHiddenWindow() {
    const Turn turn;
    xcb_connection_t* connection = display();
    if (!connection) return 0;
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
    const uint32_t window = xcb_generate_id(connection);
    const auto created = xcb_create_window_checked(connection, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, 1, 1,
                                                   0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
    const std::unique_ptr<xcb_generic_error_t, Free> error(xcb_request_check(connection, created));
    return error ? 0 : window;
}

void destroyWindow(uint32_t window) {
    const Turn turn;
    xcb_connection_t* connection = window ? display() : nullptr;
    if (!connection) return;
    const auto destroyed = xcb_destroy_window_checked(connection, window);
    const std::unique_ptr<xcb_generic_error_t, Free> alreadyGone(xcb_request_check(connection, destroyed));
}

std::optional<WindowSize> windowSize(uint32_t window) {
    const Turn turn;
    xcb_connection_t* connection = window ? display() : nullptr;
    if (!connection) return std::nullopt;
    const std::unique_ptr<xcb_get_geometry_reply_t, Free> geometry(
        xcb_get_geometry_reply(connection, xcb_get_geometry(connection, window), nullptr));
    if (!geometry) return std::nullopt;
    return WindowSize{geometry->width, geometry->height};
}

}  // namespace platform
