#include "device/presenter.h"

#include "system/brokenpipes.h"

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <thread>

namespace device {

namespace {

constexpr UINT bytesPerPixel = 4;

struct Free {
    void operator()(void* reply) const { std::free(reply); }
};
template <typename Reply>
using Answer = std::unique_ptr<Reply, Free>;

xcb_atom_t findAtom(xcb_connection_t* connection, std::string_view name) {
    const auto request = xcb_intern_atom(connection, 1, static_cast<uint16_t>(name.size()), name.data());
    const Answer<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(connection, request, nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

// Without one, windows are where their programs put them.
bool hasWindowManager(xcb_connection_t* connection, xcb_window_t root) {
    const xcb_atom_t manager = findAtom(connection, "_NET_SUPPORTING_WM_CHECK");
    if (manager == XCB_ATOM_NONE) return false;
    const auto request = xcb_get_property(connection, 0, root, manager, XCB_ATOM_WINDOW, 0, 1);
    const Answer<xcb_get_property_reply_t> reply(xcb_get_property_reply(connection, request, nullptr));
    return reply && reply->length > 0;
}

// Whether pixels of that depth have four bytes, as ours do.
bool hasOurPixels(xcb_connection_t* connection, uint8_t depth) {
    auto format = xcb_setup_pixmap_formats_iterator(xcb_get_setup(connection));
    for (; format.rem > 0; xcb_format_next(&format)) {
        if (format.data->depth == depth) return depth >= 24 && format.data->bits_per_pixel == 8 * bytesPerPixel;
    }
    return false;
}

uint32_t visualOf(xcb_connection_t* connection, xcb_window_t window) {
    const auto request = xcb_get_window_attributes(connection, window);
    const Answer<xcb_get_window_attributes_reply_t> reply(
        xcb_get_window_attributes_reply(connection, request, nullptr));
    return reply ? reply->visual : 0;
}

}  // namespace

void Presenter::Disconnect::operator()(xcb_connection_t* connection) const {
    xcb_disconnect(connection);
}

Presenter::Presenter() = default;

Presenter::~Presenter() {
    const platform::ScopedBrokenPipes displayMayEnd;
    forgetMemory();
}

// False without a display. One that went away may come back, so a broken connection is replaced.
bool Presenter::connect() {
    if (connection_ && !xcb_connection_has_error(connection_.get())) return true;
    forgetMemory();
    target_ = {};
    connection_.reset(xcb_connect(nullptr, nullptr));
    return !xcb_connection_has_error(connection_.get());
}

std::optional<platform::WindowSize> Presenter::prepare(HWND window) {
    const platform::ScopedBrokenPipes displayMayEnd;
    if (!window || !connect()) return std::nullopt;
    xcb_connection_t* connection = connection_.get();
    // Windows that went away leave errors behind, which nobody else takes.
    while (const Answer<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) {
    }
    // The answer comes after all that was sent before, so that the server is done with the last picture.
    const Answer<xcb_get_geometry_reply_t> geometry(
        xcb_get_geometry_reply(connection, xcb_get_geometry(connection, window), nullptr));
    if (!geometry || !hasOurPixels(connection, geometry->depth)) return std::nullopt;
    if (target_.window != window) {
        if (target_.context) xcb_free_gc(connection, target_.context);
        target_ = {window, xcb_generate_id(connection), geometry->depth, visualOf(connection, window)};
        xcb_create_gc(connection, target_.context, window, 0, nullptr);
    }
    return platform::WindowSize{geometry->width, geometry->height};
}

void Presenter::forgetMemory() {
    if (segment_ && !xcb_connection_has_error(connection_.get())) xcb_shm_detach(connection_.get(), segment_);
    if (memory_) munmap(memory_, size_);
    memory_ = nullptr;
    segment_ = 0;
    size_ = 0;
}

void Presenter::reserve(size_t size) {
    forgetMemory();
    const int file = memfd_create("picture", MFD_CLOEXEC);
    if (file < 0 || ftruncate(file, static_cast<off_t>(size)) != 0) throw std::bad_alloc();
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED) {
        close(file);
        throw std::bad_alloc();
    }
    memory_ = static_cast<uint8_t*>(memory);
    size_ = size;

    // A display on another machine has the extension too, and refuses.
    const auto* extension = xcb_get_extension_data(connection_.get(), &xcb_shm_id);
    if (!extension || !extension->present) {
        close(file);
        return;
    }
    segment_ = xcb_generate_id(connection_.get());
    const auto request = xcb_shm_attach_fd_checked(connection_.get(), segment_, file, 1);  // closes the file
    if (const Answer<xcb_generic_error_t> refused{xcb_request_check(connection_.get(), request)}) segment_ = 0;
}

uint8_t* Presenter::memory(UINT width, UINT height) {
    const platform::ScopedBrokenPipes displayMayEnd;
    const size_t size = size_t{width} * height * bytesPerPixel;
    if (size > size_) reserve(size);
    return memory_;
}

void Presenter::show(INT x, INT y, UINT width, UINT height) {
    const platform::ScopedBrokenPipes displayMayEnd;
    if (segment_) {
        xcb_shm_put_image(connection_.get(), target_.window, target_.context, static_cast<uint16_t>(width),
                          static_cast<uint16_t>(height), 0, 0, static_cast<uint16_t>(width),
                          static_cast<uint16_t>(height), static_cast<int16_t>(x), static_cast<int16_t>(y),
                          target_.depth, XCB_IMAGE_FORMAT_Z_PIXMAP, 0, segment_, 0);
    } else {
        send(x, y, width, height);
    }
    xcb_flush(connection_.get());
}

// The ordinary way, in as many rows at a time as a request can hold.
void Presenter::send(INT x, INT y, UINT width, UINT height) {
    const size_t rowBytes = size_t{width} * bytesPerPixel;
    const size_t largest =
        size_t{xcb_get_maximum_request_length(connection_.get())} * 4 - sizeof(xcb_put_image_request_t);
    const UINT rowsAtOnce = static_cast<UINT>(std::clamp<size_t>(largest / rowBytes, 1, height));
    for (UINT row = 0; row < height; row += rowsAtOnce) {
        const UINT rows = std::min(rowsAtOnce, height - row);
        xcb_put_image(connection_.get(), XCB_IMAGE_FORMAT_Z_PIXMAP, target_.window, target_.context,
                      static_cast<uint16_t>(width), static_cast<uint16_t>(rows), static_cast<int16_t>(x),
                      static_cast<int16_t>(y + static_cast<INT>(row)), 0, target_.depth,
                      static_cast<uint32_t>(rows * rowBytes), memory_ + row * rowBytes);
    }
}

void Presenter::setFullScreen(HWND window, bool on) {
    const platform::ScopedBrokenPipes displayMayEnd;
    if (!window || !connect()) return;
    xcb_connection_t* connection = connection_.get();
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
    if (!hasWindowManager(connection, screen->root)) {
        const uint32_t area[] = {0, 0, screen->width_in_pixels, screen->height_in_pixels};
        constexpr uint16_t all =
            XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT;
        if (on) xcb_configure_window(connection, window, all, area);
    } else {
        xcb_client_message_event_t message{};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = window;
        message.type = findAtom(connection, "_NET_WM_STATE");
        message.data.data32[0] = on ? 1 : 0;
        message.data.data32[1] = findAtom(connection, "_NET_WM_STATE_FULLSCREEN");
        message.data.data32[3] = 1;  // an ordinary program asks
        xcb_send_event(connection, 0, screen->root,
                       XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                       reinterpret_cast<const char*>(&message));
    }
    xcb_flush(connection);
}

void Presenter::waitForRefresh(UINT refreshRate) {
    using Clock = std::chrono::steady_clock;
    const auto period = std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(1.0 / refreshRate));
    std::this_thread::sleep_until(nextRefresh_);
    nextRefresh_ = std::max(nextRefresh_ + period, Clock::now());
}

}  // namespace device
