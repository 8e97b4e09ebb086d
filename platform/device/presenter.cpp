/*
 * Brings finished pictures to X11 windows, through memory shared with the server or, where that is
 * refused, inside ordinary requests. For each picture the order is `prepare`, `memory`, filling
 * that memory, `show`. `prepare` describes the window in `target_` and waits until the server has
 * read the last picture; `show` turns the pixels into the window's format and sends them off.
 * Covering the screen is counted for each window across all presenters, since several devices may
 * share one.
 */
#include "device/presenter.h"

#include "system/brokenpipes.h"

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <mutex>
#include <span>
#include <string_view>
#include <thread>

namespace device {

namespace {

// This is for pictures as callers write them; the window's own pixels may take 2 bytes.
constexpr UINT bytesPerPixel = 4;
// A window with these masks and 32 bits a pixel takes our pixels as they are.
constexpr std::array<uint32_t, 3> ourColors = {0xFF0000, 0xFF00, 0xFF};

using platform::Answer;

xcb_atom_t findAtom(xcb_connection_t* connection, std::string_view name) {
    // The 1 asks only for an atom that exists already, so a name that no client has used gives
    // XCB_ATOM_NONE.
    const auto request = xcb_intern_atom(connection, 1, static_cast<uint16_t>(name.size()), name.data());
    const Answer<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(connection, request, nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

// Without one, windows are where their programs put them.
bool hasWindowManager(xcb_connection_t* connection, xcb_window_t root) {
    // A window manager that follows the common desktop conventions sets this property on the root
    // window.
    const xcb_atom_t manager = findAtom(connection, "_NET_SUPPORTING_WM_CHECK");
    if (manager == XCB_ATOM_NONE) return false;
    const auto request = xcb_get_property(connection, 0, root, manager, XCB_ATOM_WINDOW, 0, 1);
    const Answer<xcb_get_property_reply_t> reply(xcb_get_property_reply(connection, request, nullptr));
    return reply && reply->length > 0;
}

// Depth counts the bits that matter, not those stored: depth 24 usually takes 32. An unknown depth
// gives 0, which `prepare` turns down.
UINT bitsPerPixel(xcb_connection_t* connection, uint8_t depth) {
    auto format = xcb_setup_pixmap_formats_iterator(xcb_get_setup(connection));
    for (; format.rem > 0; xcb_format_next(&format)) {
        if (format.data->depth == depth) return format.data->bits_per_pixel;
    }
    return 0;
}

// The bits of red, green and blue; none where pixels are numbers of colours.
std::array<uint32_t, 3> findColors(xcb_connection_t* connection, xcb_visualid_t visual) {
    for (auto screen = xcb_setup_roots_iterator(xcb_get_setup(connection)); screen.rem > 0; xcb_screen_next(&screen)) {
        auto depth = xcb_screen_allowed_depths_iterator(screen.data);
        for (; depth.rem > 0; xcb_depth_next(&depth)) {
            const std::span visuals(xcb_depth_visuals(depth.data), depth.data->visuals_len);
            const auto found = std::ranges::find(visuals, visual, &xcb_visualtype_t::visual_id);
            if (found != visuals.end()) return {found->red_mask, found->green_mask, found->blue_mask};
        }
    }
    return {};
}

// Each value of one of our colours, where and as fine as the mask says.
std::array<uint32_t, 256> findShades(uint32_t mask) {
    // Scales 0 to 255 to the width of the mask, rounded to the nearest by the 127. For mask
    // 0xF800, `place` is 11 and the largest value 31: 128 becomes (3968 + 127) / 255 = 16, shifted
    // to 0x8000, and 255 becomes 0xF800. The mask must not be 0, as the shift would then be as
    // wide as the number.
    const int place = std::countr_zero(mask);
    std::array<uint32_t, 256> shades;
    for (uint32_t i = 0; i < shades.size(); ++i) shades[i] = (i * (mask >> place) + 127) / 255 << place;
    return shades;
}

// Asking also serves as waiting: the reply comes only after the server has dealt with the earlier
// requests of this connection. It is null where the window or the connection is gone.
Answer<xcb_get_geometry_reply_t> areaOf(xcb_connection_t* connection, xcb_window_t window) {
    return Answer<xcb_get_geometry_reply_t>(
        xcb_get_geometry_reply(connection, xcb_get_geometry(connection, window), nullptr));
}

using Area = std::array<uint32_t, 4>;  // x, y, width and height

// Notes that one device more, or less, lets the window cover the screen. Gives the place that it had before the first,
// and nothing while others still do: hosts may open the next device before they end the last one.
std::optional<Area> countCovering(HWND window, const Area& now, bool more) {
    struct Covering {
        unsigned devices = 0;
        Area before{};
    };
    // Devices may live in different threads, and all of them share this map.
    static std::mutex oneAtATime;
    static auto& all = *new std::map<HWND, Covering>;  // stays for devices of global objects, which end after main
    const std::lock_guard lock(oneAtATime);
    Covering& its = all[window];
    if (more) {
        // Only the first device sees the window's ordinary place; for the second, `now` is already
        // the whole screen. Two devices that come and then go get the place, the place, nothing
        // and the place.
        if (its.devices++ == 0) its.before = now;
        return its.before;
    }
    if (its.devices > 1) {
        --its.devices;
        return std::nullopt;
    }
    const Area before = its.before;
    all.erase(window);
    return before;
}

uint32_t visualOf(xcb_connection_t* connection, xcb_window_t window) {
    const auto request = xcb_get_window_attributes(connection, window);
    const Answer<xcb_get_window_attributes_reply_t> reply(
        xcb_get_window_attributes_reply(connection, request, nullptr));
    return reply ? reply->visual : 0;
}

}  // namespace

// The memory goes here, while `connection_` still exists for detaching it; members are destroyed
// only after this body.
Presenter::~Presenter() {
    const platform::ScopedBrokenPipes displayMayEnd;
    forgetMemory();
}

// False without a display. One that went away may come back, so a broken connection is replaced.
bool Presenter::connect() {
    if (connection_ && !xcb_connection_has_error(connection_.get())) return true;
    // The segment and the graphics context were numbers of the old connection and mean nothing to
    // a new one. Clearing `target_` makes `prepare` look the window up again.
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
    const auto geometry = areaOf(connection, window);
    if (!geometry) return std::nullopt;
    // Depth and visual are fixed when a window is created, so they are asked for once. The size
    // can change and is asked for every time.
    if (target_.window != window) {
        if (target_.context) xcb_free_gc(connection, target_.context);
        const uint32_t visual = visualOf(connection, window);
        target_ = {window,
                   xcb_generate_id(connection),
                   geometry->depth,
                   visual,
                   bitsPerPixel(connection, geometry->depth),
                   findColors(connection, visual)};
        xcb_create_gc(connection, target_.context, window, 0, nullptr);
    }
    // `convert` writes pixels of 2 or 4 bytes only, so windows with packed pixels of 3 bytes are
    // refused, as are those without colour masks.
    const bool hasColors = target_.colors[0] && (target_.bitsPerPixel == 16 || target_.bitsPerPixel == 32);
    return hasColors ? std::optional(platform::WindowSize{geometry->width, geometry->height}) : std::nullopt;
}

void Presenter::forgetMemory() {
    // Without detaching, the server would keep the pages after they are unmapped here. On a broken
    // connection there is nobody to tell.
    if (segment_ && !xcb_connection_has_error(connection_.get())) xcb_shm_detach(connection_.get(), segment_);
    if (memory_) munmap(memory_, size_);
    memory_ = nullptr;
    segment_ = 0;
    size_ = 0;
}

void Presenter::reserve(size_t size) {
    // The old memory goes first, with its picture. If what follows throws, `size_` is 0 and the
    // next call tries again.
    forgetMemory();
    const int file = memfd_create("picture", MFD_CLOEXEC);
    if (file < 0 || ftruncate(file, static_cast<off_t>(size)) != 0) throw std::bad_alloc();
    // The mapping has to be MAP_SHARED: in a private one the server would not see what is written
    // here.
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED) {
        close(file);
        throw std::bad_alloc();
    }
    memory_ = static_cast<uint8_t*>(memory);
    size_ = size;

    // A display on another machine has the extension too, and refuses.
    const auto* extension = xcb_get_extension_data(connection_.get(), &xcb_shm_id);
    // The mapping outlives the file descriptor. With `segment_` still 0, `show` sends the pixels
    // themselves.
    if (!extension || !extension->present) {
        close(file);
        return;
    }
    segment_ = xcb_generate_id(connection_.get());
    // The last argument lets the server read only. The check after it waits for the answer, which
    // is acceptable as it happens only when memory grows.
    const auto request = xcb_shm_attach_fd_checked(connection_.get(), segment_, file, 1);  // closes the file
    if (const Answer<xcb_generic_error_t> refused{xcb_request_check(connection_.get(), request)}) segment_ = 0;
}

// Memory grows but does not shrink: after a picture of 800 by 600, which takes 1,920,000 bytes,
// smaller ones reuse it. The pointer holds until a larger picture is asked for or the connection
// is replaced.
uint8_t* Presenter::memory(UINT width, UINT height) {
    const platform::ScopedBrokenPipes displayMayEnd;
    const size_t size = size_t{width} * height * bytesPerPixel;
    if (size > size_) reserve(size);
    return memory_;
}

// Makes the window's own pixels of ours, in the same place. Its rows take whole words.
template <typename Pixel>
void Presenter::convert(UINT width, UINT height) {
    // Working in place is possible because a converted pixel or row is no longer than ours, so
    // going forwards, writing does not overtake reading. Our picture is lost by it, so it has to
    // be filled anew before the next `show`.
    const auto red = findShades(target_.colors[0]), green = findShades(target_.colors[1]),
               blue = findShades(target_.colors[2]);
    for (UINT row = 0; row < height; ++row) {
        const uint8_t* from = memory_ + size_t{row} * width * bytesPerPixel;
        uint8_t* to = memory_ + row * rowBytes(width);
        for (UINT x = 0; x < width; ++x, from += bytesPerPixel, to += sizeof(Pixel)) {
            // Blue comes first in memory, hence the indices from 2 down to 0. Each shade already
            // lies at its own bits.
            const auto pixel = static_cast<Pixel>(red[from[2]] | green[from[1]] | blue[from[0]]);
            std::memcpy(to, &pixel, sizeof(pixel));
        }
    }
}

size_t Presenter::rowBytes(UINT width) const {
    // Rounds up to 32 bits, as the rows of an image do here: 3 pixels of 16 bits are 48 bits, (48
    // + 31) / 32 = 2 words, 8 bytes.
    return (size_t{width} * target_.bitsPerPixel + 31) / 32 * 4;
}

void Presenter::show(INT x, INT y, UINT width, UINT height) {
    const platform::ScopedBrokenPipes displayMayEnd;
    // Our pixels have 4 bytes, so 16 bits always need converting; 32 bits only where the colours
    // lie elsewhere.
    if (target_.bitsPerPixel == 16) {
        convert<uint16_t>(width, height);
    } else if (target_.colors != ourColors) {
        convert<uint32_t>(width, height);
    }
    if (segment_) {
        // The server reads the memory some time after this call, so nothing may write there until
        // the next `prepare` has had its answer.
        xcb_shm_put_image(connection_.get(), target_.window, target_.context, static_cast<uint16_t>(width),
                          static_cast<uint16_t>(height), 0, 0, static_cast<uint16_t>(width),
                          static_cast<uint16_t>(height), static_cast<int16_t>(x), static_cast<int16_t>(y),
                          target_.depth, XCB_IMAGE_FORMAT_Z_PIXMAP, 0, segment_, 0);
    } else {
        send(x, y, width, height);
    }
    // xcb collects requests; without this the picture could stay in its buffer.
    xcb_flush(connection_.get());
}

// The ordinary way, in as many rows at a time as a request can hold.
void Presenter::send(INT x, INT y, UINT width, UINT height) {
    const size_t rowBytes = this->rowBytes(width);
    // The limit counts units of 4 bytes and includes the request's header. With 65535 units,
    // 262140 - 24 = 262116 bytes remain, which is 34 rows of 7680 bytes. Width and height have to
    // be at least 1, for the division and the clamp.
    const size_t largest =
        size_t{xcb_get_maximum_request_length(connection_.get())} * 4 - sizeof(xcb_put_image_request_t);
    const UINT rowsAtOnce = static_cast<UINT>(std::clamp<size_t>(largest / rowBytes, 1, height));
    for (UINT row = 0; row < height; row += rowsAtOnce) {
        // The last strip takes what is left.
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
    const auto now = areaOf(connection, window);
    const Area own =
        now ? Area{static_cast<uint32_t>(now->x), static_cast<uint32_t>(now->y), now->width, now->height} : Area{};
    // This is counted even if the window is gone, or its entry would stay in the map. Without a
    // value, other devices still cover the screen and the window is left alone.
    const std::optional<Area> before = countCovering(window, own, on);
    const auto screen = now && before ? areaOf(connection, now->root) : nullptr;
    if (!screen) return;
    if (!hasWindowManager(connection, now->root)) {
        const Area area = on ? Area{0, 0, screen->width, screen->height} : *before;
        // The server takes the values in the order of these bits, which is that of `Area`.
        constexpr uint16_t all =
            XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT;
        xcb_configure_window(connection, window, all, area.data());
    } else {
        xcb_client_message_event_t message{};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = window;
        message.type = findAtom(connection, "_NET_WM_STATE");
        // 1 adds the state and 0 removes it. The manager itself puts the window back, so `before`
        // is not used here.
        message.data.data32[0] = on ? 1 : 0;
        message.data.data32[1] = findAtom(connection, "_NET_WM_STATE_FULLSCREEN");
        message.data.data32[3] = 1;  // an ordinary program asks
        // The message goes to the root window with these masks because that is where a window
        // manager listens.
        xcb_send_event(connection, 0, now->root,
                       XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                       reinterpret_cast<const char*>(&message));
    }
    areaOf(connection, window);  // the connection may end next, and take with it what the server has not read
}

// The rate must not be 0. At 60 a period is about 16.7 ms. The first call returns at once, as
// `nextRefresh_` starts at the clock's zero.
void Presenter::waitForRefresh(UINT refreshRate) {
    using Clock = std::chrono::steady_clock;
    const auto period = std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(1.0 / refreshRate));
    std::this_thread::sleep_until(nextRefresh_);
    // Counting on from the planned time keeps small delays from adding up. If 100 ms was planned,
    // returning at 101 plans 116.7; returning at 130 plans 130, so missed refreshes are dropped
    // rather than made up in a rush.
    nextRefresh_ = std::max(nextRefresh_ + period, Clock::now());
}

}  // namespace device
