#include "window.h"

#include <cstdlib>

namespace {

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};

// The size hints of a window that keeps its size: flags, four unused values, the smallest and the largest size.
constexpr uint32_t keepsSize = 1 << 4 | 1 << 5;

}  // namespace

std::unique_ptr<Window> Window::open(uint32_t width, uint32_t height, const std::string& title) {
    std::unique_ptr<Window> window(new Window(xcb_connect(nullptr, nullptr)));
    xcb_connection_t* connection = window->connection_;
    if (xcb_connection_has_error(connection)) return nullptr;

    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
    window->window_ = xcb_generate_id(connection);
    const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_create_window(connection, XCB_COPY_FROM_PARENT, window->window_, screen->root, 0, 0,
                      static_cast<uint16_t>(width), static_cast<uint16_t>(height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &events);
    window->setTitle(title);
    const uint32_t hints[18] = {keepsSize, 0, 0, 0, 0, width, height, width, height};
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window->window_, XCB_ATOM_WM_NORMAL_HINTS,
                        XCB_ATOM_WM_SIZE_HINTS, 32, 18, hints);

    // Without this the window's close button ends the connection, and the program with it.
    window->closeMessage_ = window->atom("WM_DELETE_WINDOW");
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window->window_, window->atom("WM_PROTOCOLS"), XCB_ATOM_ATOM,
                        32, 1, &window->closeMessage_);
    xcb_map_window(connection, window->window_);
    xcb_flush(connection);
    return window;
}

void Window::setTitle(const std::string& title) {
    xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window_, atom("_NET_WM_NAME"), atom("UTF8_STRING"), 8,
                        static_cast<uint32_t>(title.size()), title.data());
    xcb_flush(connection_);
}

bool Window::isClosed() {
    while (const std::unique_ptr<xcb_generic_event_t, Free> event{xcb_poll_for_event(connection_)}) {
        const int type = event->response_type & 0x7F;  // the highest bit marks events that other programs sent
        const auto* message = reinterpret_cast<const xcb_client_message_event_t*>(event.get());
        closed_ |=
            type == XCB_DESTROY_NOTIFY || (type == XCB_CLIENT_MESSAGE && message->data.data32[0] == closeMessage_);
    }
    return closed_ || xcb_connection_has_error(connection_);
}

xcb_atom_t Window::atom(const std::string& name) {
    const auto request = xcb_intern_atom(connection_, 0, static_cast<uint16_t>(name.size()), name.data());
    const std::unique_ptr<xcb_intern_atom_reply_t, Free> reply(xcb_intern_atom_reply(connection_, request, nullptr));
    return reply ? reply->atom : 0;
}
