// The example of a game, as somebody sees it who starts it.

#include "folders.h"
#include "picture.h"
#include "scratch.h"

#include <system.h>
#include <xcb/xcb.h>

#include <gtest/gtest.h>
#include <chrono>
#include <thread>

namespace {

constexpr uint16_t width = 640, height = 360;

template <typename Reply>
std::unique_ptr<Reply, decltype(&free)> owned(Reply* reply) {
    // XCB allocates a reply with malloc and leaves it to the caller, so free gives it back. A null
    // reply makes an empty pointer, for which free is not called.
    return {reply, free};
}

// What is in the window of that size, as soon as there is one; nothing before.
Picture seeWindow(xcb_connection_t* display) {
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(display)).data->root;
    const auto tree = owned(xcb_query_tree_reply(display, xcb_query_tree(display, root), nullptr));
    // A window can close between the list and the questions about it. Its reply is then null, and
    // the search goes on with the next window.
    for (int i = 0; tree && i < xcb_query_tree_children_length(tree.get()); ++i) {
        const xcb_window_t window = xcb_query_tree_children(tree.get())[i];
        const auto place = owned(xcb_get_geometry_reply(display, xcb_get_geometry(display, window), nullptr));
        if (!place || place->width != width || place->height != height) continue;
        const auto image = owned(xcb_get_image_reply(
            display, xcb_get_image(display, XCB_IMAGE_FORMAT_Z_PIXMAP, window, 0, 0, width, height, ~0U), nullptr));
        if (!image) continue;
        const auto* pixels = reinterpret_cast<const uint32_t*>(xcb_get_image_data(image.get()));
        // The top byte of such a pixel need not be an alpha value, so it is set to 0xFF. The
        // sights are compared with their alpha, and would not be found otherwise.
        return computePicture(width, height, [&](int x, int y) { return pixels[y * width + x] | 0xFF000000; });
    }
    return {};
}

struct Sight {
    const char* name;
    uint32_t left, top, right, bottom;  // where it is looked for
    uint32_t color;
};
constexpr Sight sights[] = {
    {"the game's triangle", 500, 250, 520, 280, 0xFFFF8000},
    {"the renderer's text", 20, 16, 200, 48, 0xFFFFFFFF},
    {"the renderer's background", 0, 100, 20, 300, 0xFF1A2640},
};

bool shows(const Picture& picture, const Sight& sight) {
    // One pixel of exactly this colour is enough. Right and bottom lie outside, so the triangle is
    // looked for in x from 500 to 519.
    for (uint32_t y = sight.top; y < sight.bottom; ++y)
        for (uint32_t x = sight.left; x < sight.right; ++x)
            if (colorAt(picture, x, y) == sight.color) return true;
    return false;
}

// Green all over, darker where the light does not reach.
bool showsBall(const Picture& picture) {
    const uint32_t color = colorAt(picture, width / 2, height / 2);
    // Green is in bits 8 to 15 and blue in bits 0 to 7. In 0xFF208030 green is 128, which is more
    // than twice the blue of 48 and more than 64. White fails, as 255 is not more than 510.
    return (color >> 8 & 0xFF) > 2 * (color & 0xFF) && (color >> 8 & 0xFF) > 0x40;
}

}  // namespace

TEST(Presenting, AGameShowsItsTriangleWithTheRenderersScene) {
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> display(xcb_connect(nullptr, nullptr),
                                                                               xcb_disconnect);
    // xcb_connect returns an object even when it fails, so the error must be asked for. That
    // object needs xcb_disconnect too.
    if (xcb_connection_has_error(display.get())) GTEST_SKIP() << "no display";
    // As from a menu: in some folder, while the content is beside the program.
    const std::filesystem::path folder = scratchFolder(), program = folder / "game";
    std::filesystem::copy_file(platform::programFolder() / "norvane_sdlwindow", program);
    std::filesystem::create_directory_symlink(sampleDataFolder, folder / "data");
    platform::ChildProcess game(program, {}, "/", false);

    Picture picture;
    const auto complete = [&] {
        // Must come first: colours are looked up only once there is a picture.
        return !picture.rgba.empty() && showsBall(picture) &&
               std::ranges::all_of(sights, [&](const Sight& sight) { return shows(picture, sight); });
    };
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    // When the time is up, the last picture stays, and the checks at the end tell which sight is
    // missing from it.
    while (!complete() && std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        picture = seeWindow(display.get());
    }
    // This comes before the checks, since ASSERT_FALSE leaves the test at once and nobody would
    // wait for the game.
    game.limitTime({});
    game.wait();
    ASSERT_FALSE(picture.rgba.empty()) << "no window came";
    EXPECT_TRUE(showsBall(picture));
    for (const Sight& sight : sights) EXPECT_TRUE(shows(picture, sight)) << sight.name;
}
