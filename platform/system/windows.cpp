#include "system/brokenpipes.h"
#include "system/display.h"

#include <system.h>

#include <mutex>

namespace platform {

namespace {

// Held from asking for the connection to the last answer. When a display goes while several threads wait for it, the
// XCB library never lets them go, and a broken connection must not be closed under anybody.
class Turn {
    static inline std::mutex oneAtATime_;
    const std::lock_guard<std::mutex> lock_{oneAtATime_};
    const ScopedBrokenPipes displayMayEnd_;
};

// Null without a display. One that went away may come back, so a broken connection is replaced.
xcb_connection_t* display() {
    static Connection connection;
    if (!connection || xcb_connection_has_error(connection.get())) {
        connection.reset(xcb_connect(nullptr, nullptr));
    }
    return xcb_connection_has_error(connection.get()) ? nullptr : connection.get();
}

}  // namespace

std::optional<WindowSize> windowSize(uint32_t window) {
    const Turn turn;
    xcb_connection_t* connection = window ? display() : nullptr;
    if (!connection) return std::nullopt;
    const Answer<xcb_get_geometry_reply_t> geometry(
        xcb_get_geometry_reply(connection, xcb_get_geometry(connection, window), nullptr));
    if (!geometry) return std::nullopt;
    return WindowSize{geometry->width, geometry->height};
}

}  // namespace platform
