/*
 * Opens an X11 window through XCB and turns its events into the input of a frame. Only isClosed
 * drains the event queue, so readInput reports what had arrived by the last call of isClosed, and
 * a loop needs both. Keys are kept as states until their release, while pointer motion adds up and
 * the latest digit waits until readInput hands them over and resets them. While the pointer is
 * held, readInput also sends it back to the middle, and movePointer keeps that jump out of the
 * turn.
 */
#include "window.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>
#include <utility>

namespace {

// XCB allocates events and replies with malloc, so they have to go to free and not to delete.
struct Free {
    void operator()(void* memory) const { std::free(memory); }
};

// The size hints of a window that keeps its size: flags, four unused values, the smallest and the largest size.
constexpr uint32_t keepsSize = 1 << 4 | 1 << 5;

// Keys by their places, whatever stands on them: W is above S on every keyboard.
enum Key : uint8_t {
    escape = 9,
    // pressKey needs the digit keys to be consecutive.
    one = 10,
    nine = 18,
    w = 25,
    a = 38,
    s = 39,
    d = 40,
    leftShift = 50,
    rightShift = 62,
    up = 111,
    left = 113,
    right = 114,
    down = 116,
};

}  // namespace

std::unique_ptr<Window> Window::open(uint32_t width, uint32_t height, const std::string& title) {
    int number = 0;  // of the screen
    // The object takes the connection before it is checked: xcb_connect returns a connection even
    // on failure, and that one has to be disconnected as well, which the destructor does.
    std::unique_ptr<Window> window(new Window(xcb_connect(nullptr, &number)));
    xcb_connection_t* connection = window->connection_;
    if (xcb_connection_has_error(connection)) return nullptr;

    auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection));
    while (number-- > 0) xcb_screen_next(&screens);
    const xcb_screen_t* screen = screens.data;
    window->window_ = xcb_generate_id(connection);
    window->middle_ = {static_cast<float>(width / 2), static_cast<float>(height / 2)};
    // receive gets key, pointer, focus and structure events only if they are selected here, so a
    // new case there may need its mask. Client messages come without one.
    const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE |
                            XCB_EVENT_MASK_POINTER_MOTION | XCB_EVENT_MASK_FOCUS_CHANGE;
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
    // XCB buffers requests; without the flush the window might not appear until something else
    // sends them.
    xcb_flush(connection);
    return window;
}

void Window::setTitle(const std::string& title) {
    xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window_, atom("_NET_WM_NAME"), atom("UTF8_STRING"), 8,
                        static_cast<uint32_t>(title.size()), title.data());
    xcb_flush(connection_);
}

// Polling does not wait: it gives null once no event is left or the connection has failed, and the
// second test tells the latter.
bool Window::isClosed() {
    while (const std::unique_ptr<xcb_generic_event_t, Free> event{xcb_poll_for_event(connection_)}) receive(*event);
    return closed_ || xcb_connection_has_error(connection_);
}

void Window::receive(const xcb_generic_event_t& event) {
    switch (event.response_type & 0x7F) {  // the highest bit marks events that other programs sent
        case XCB_DESTROY_NOTIFY: closed_ = true; break;
        case XCB_CLIENT_MESSAGE:
            // Or-ed, so that another client message in the same batch cannot undo a request to
            // close.
            closed_ |= reinterpret_cast<const xcb_client_message_event_t&>(event).data.data32[0] == closeMessage_;
            break;
        case XCB_KEY_PRESS: pressKey(reinterpret_cast<const xcb_key_press_event_t&>(event).detail); break;
        // A release has the same layout as a press, and its 8-bit key code fits the 256 entries of
        // keys_.
        case XCB_KEY_RELEASE: keys_[reinterpret_cast<const xcb_key_press_event_t&>(event).detail] = false; break;
        case XCB_FOCUS_OUT: keys_ = {}; break;  // others hear of their release
        case XCB_MOTION_NOTIFY: {
            const auto& motion = reinterpret_cast<const xcb_motion_notify_event_t&>(event);
            movePointer(motion.event_x, motion.event_y);
            break;
        }
        default: break;
    }
}

void Window::pressKey(uint8_t key) {
    keys_[key] = true;
    // Key 12 gives 12 - 10 + 1 = 3. A second digit before the next readInput replaces the first.
    if (key >= one && key <= nine) number_ = key - one + 1u;
}

void Window::movePointer(int x, int y) {
    constexpr float leap = 150;  // nobody is as fast: it entered the window, or was put back to its middle
    const CVector2 place = {static_cast<float>(x), static_cast<float>(y)};
    const CVector2 way = {place.x - pointer_.x, place.y - pointer_.y};
    if (knowsPointer_ && std::max(std::abs(way.x), std::abs(way.y)) < leap) {
        turn_.x += way.x;
        turn_.y += way.y;
    }
    // Stored after a leap too, so that the next step is measured from where the pointer landed.
    pointer_ = place;
    knowsPointer_ = true;
}

Input Window::readInput() {
    // Opposite keys cancel out to 0, and two keys for the same direction still count as 1.
    const auto axis = [&](Key more, Key alsoMore, Key less, Key alsoLess) {
        return static_cast<float>(keys_[more] || keys_[alsoMore]) - static_cast<float>(keys_[less] || keys_[alsoLess]);
    };
    const Input input = {.way = {axis(d, right, a, left), axis(w, up, s, down)},
                         .turn = std::exchange(turn_, {}),
                         .hurries = keys_[leftShift] || keys_[rightShift],
                         .leaves = keys_[escape],
                         .number = std::exchange(number_, 0)};
    const CVector2 away = {pointer_.x - middle_.x, pointer_.y - middle_.y};
    // In a window 720 high the limit is 180 pixels. It must not fall below the leap of 150 in
    // movePointer, or the way back to the middle would count as a turn; that takes a height of at
    // least 600.
    if (holdsPointer_ && std::max(std::abs(away.x), std::abs(away.y)) > middle_.y / 2) {
        xcb_warp_pointer(connection_, XCB_NONE, window_, 0, 0, 0, 0, static_cast<int16_t>(middle_.x),
                         static_cast<int16_t>(middle_.y));
        xcb_flush(connection_);
    }
    return input;
}

void Window::holdPointer(bool hold) {
    // Asking again for the present state sends nothing, so callers may repeat themselves.
    if (hold == holdsPointer_) return;
    holdsPointer_ = hold;
    if (hold) {
        const xcb_pixmap_t nothing = xcb_generate_id(connection_);
        const xcb_cursor_t cursor = xcb_generate_id(connection_);
        xcb_create_pixmap(connection_, 1, nothing, window_, 1, 1);
        xcb_create_cursor(connection_, cursor, nothing, nothing, 0, 0, 0, 0, 0, 0, 0, 0);
        // The second window_ is the one that the pointer is confined to.
        xcb_grab_pointer(connection_, true, window_, XCB_EVENT_MASK_POINTER_MOTION, XCB_GRAB_MODE_ASYNC,
                         XCB_GRAB_MODE_ASYNC, window_, cursor, XCB_CURRENT_TIME);
        // Only the names are given up here; the server keeps the cursor while the grab uses it.
        xcb_free_cursor(connection_, cursor);
        xcb_free_pixmap(connection_, nothing);
    } else {
        xcb_ungrab_pointer(connection_, XCB_CURRENT_TIME);
    }
    xcb_flush(connection_);
}

// Waits for the server's reply, so each call costs a round trip. An unknown name is created, and a
// failed request yields 0, which is no atom.
xcb_atom_t Window::atom(const std::string& name) {
    const auto request = xcb_intern_atom(connection_, 0, static_cast<uint16_t>(name.size()), name.data());
    const std::unique_ptr<xcb_intern_atom_reply_t, Free> reply(xcb_intern_atom_reply(connection_, request, nullptr));
    return reply ? reply->atom : 0;
}
