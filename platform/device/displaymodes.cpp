/*
 * Asks the X server through RandR for the modes of the default screen and gives them sorted and
 * without doubles, together with the current one. Without a connection it falls back to a fixed
 * list.
 */
#include "device/displaymodes.h"

#include "system/display.h"

#include <xcb/randr.h>

#include <algorithm>
#include <cmath>
#include <tuple>

namespace device {

namespace {

constexpr D3DDISPLAYMODE mode(UINT width, UINT height) {
    return {width, height, 60, displayFormat};
}

const DisplayModes usualModes{
    {mode(640, 480), mode(800, 600), mode(1024, 768), mode(1280, 720), mode(1280, 1024), mode(1920, 1080)},
    mode(1920, 1080)};

UINT refreshRate(const xcb_randr_mode_info_t& info) {
    // Starting from a double keeps the product of two 16-bit totals from overflowing an int. A dot
    // clock of 148500000 with totals of 2200 and 1125 gives 148500000 / 2475000 = 60.
    const double pixels = double{1} * info.htotal * info.vtotal;
    return pixels > 0 ? static_cast<UINT>(std::lround(info.dot_clock / pixels)) : 60;
}

auto order(const D3DDISPLAYMODE& mode) {
    return std::tuple(mode.Width, mode.Height, mode.RefreshRate);
}

}  // namespace

DisplayModes findDisplayModes() {
    int number = 0;  // of the screen, which DISPLAY may name
    const platform::Connection connection(xcb_connect(nullptr, &number));
    if (xcb_connection_has_error(connection.get())) return usualModes;
    // The loop below steps on from the first screen as many times as the number says, so 0 stays
    // at the first.
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection.get()));
    while (number-- > 0) xcb_screen_next(&screens);
    const xcb_screen_t* screen = screens.data;
    const auto request = xcb_randr_get_screen_resources_current(connection.get(), screen->root);
    const platform::Answer<xcb_randr_get_screen_resources_current_reply_t> resources(
        xcb_randr_get_screen_resources_current_reply(connection.get(), request, nullptr));

    DisplayModes modes;
    modes.current = mode(screen->width_in_pixels, screen->height_in_pixels);
    if (resources) {
        auto next = xcb_randr_get_screen_resources_current_modes_iterator(resources.get());
        for (; next.rem > 0; xcb_randr_mode_info_next(&next)) {
            modes.all.push_back({next.data->width, next.data->height, refreshRate(*next.data), displayFormat});
        }
    }
    // A display in the middle of a window has no modes, and one of several screens may have another size than the mode.
    const auto sameSize = [&](const D3DDISPLAYMODE& other) {
        return other.Width == modes.current.Width && other.Height == modes.current.Height;
    };
    const auto known = std::ranges::find_if(modes.all, sameSize);
    if (known != modes.all.end()) {
        // Until here the current mode has the assumed 60 Hz; the first listed mode of its size
        // brings a real rate.
        modes.current.RefreshRate = known->RefreshRate;
    } else {
        // This way the current mode is in the list even when RandR gave none.
        modes.all.push_back(modes.current);
    }
    std::ranges::sort(modes.all, {}, order);
    // unique only drops neighbours, hence the sort by the same key before it. Doubles arise when
    // rates such as 59.94 and 60 round to the same number.
    const auto doubles = std::ranges::unique(modes.all, {}, order);
    modes.all.erase(doubles.begin(), doubles.end());
    return modes;
}

}  // namespace device
