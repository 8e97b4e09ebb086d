// What arrives in real windows. Without a display there is nothing to see.

#include "platform/device/drawing.h"
#include "platform/xserver.h"
#include "system/display.h"

#include <chrono>

namespace {

// Opens windows over a connection of its own and reads their pixels back from the X server. The
// tests give a window's id to the device as its HWND, so a comparison covers what really arrived
// in the window.
class Display {
public:
    // With nullptr the name comes from the DISPLAY variable as it stands at this moment.
    // xcb_connect returns an object even when it fails, so the destructor may always disconnect,
    // and exists() is what tells a failure.
    Display() : connection(xcb_connect(nullptr, nullptr)) {}
    ~Display() { xcb_disconnect(connection); }

    bool exists() const { return !xcb_connection_has_error(connection); }

    // A black one that is on the screen.
    uint32_t openWindow(uint16_t width, uint16_t height) {
        const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
        const uint32_t window = xcb_generate_id(connection);
        // The values must stand in the order of the mask's bits: first the background, then
        // override redirect, which keeps a window manager from moving or resizing the window.
        const uint32_t values[] = {screen->black_pixel, 1};
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, screen->root, nextX_, 0, width, height, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                          XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
        xcb_map_window(connection, window);
        // The device may use another connection, for which the order of requests here means
        // nothing. Once an answer has come back, the window exists for everybody.
        synchronize();
        // After a window 60 wide at x = 0, the next one starts at x = 60.
        nextX_ = static_cast<int16_t>(nextX_ + width);  // what is covered cannot be seen
        return window;
    }

    // Until the display has done all that anybody asked of it before.
    void synchronize() { free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr)); }

    // The window's own pixels.
    platform::Answer<xcb_get_image_reply_t> read(uint32_t window, uint16_t width, uint16_t height) {
        // All planes of each pixel are asked for. If the server refuses, for instance because the
        // window is gone, the answer is empty.
        const auto request = xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, window, 0, 0, width, height, ~0U);
        return platform::Answer<xcb_get_image_reply_t>(xcb_get_image_reply(connection, request, nullptr));
    }

    Picture see(uint32_t window, uint16_t width, uint16_t height) {
        const auto image = read(window, width, height);
        // An empty picture instead of a crash: the comparison in the test then fails, and a dead
        // connection can be asked again and again.
        if (!image) return {};
        const auto* pixels = reinterpret_cast<const D3DCOLOR*>(xcb_get_image_data(image.get()));
        // Counts on 32 bits for each pixel and on rows without padding. The top byte carries no
        // colour in such a window, so it is set to make pixels comparable.
        return computePicture(width, height, [&](int x, int y) { return pixels[y * width + x] | 0xFF000000; });
    }

    // Open to the tests, which destroy and resize windows or play the window manager over it.
    xcb_connection_t* connection;

private:
    // Left edge of the next window, the sum of the widths so far.
    int16_t nextX_ = 0;
};

// Through memory, and as with a graphics card.
class Presenting : public DeviceDrawing, public testing::WithParamInterface<bool> {
protected:
    void SetUp() override {
        // Skipping here also skips the test's body, so no test has to ask again.
        if (!display.exists()) GTEST_SKIP() << "no display";
        // The parameter picks the way: true with a card, false through memory.
        devicehooks::assumeCard(GetParam());
        // It would tell that the card's way is closed.
        platform::setWarningHook([](auto, auto text) { ADD_FAILURE() << platform::toUtf8(text); });
    }
    // Runs after a skipped test, too. Without it the hook would stay in place and report failures
    // into tests that follow.
    void TearDown() override { platform::setWarningHook({}); }

    // Binds noise of the back buffer's size and a shader that copies it unchanged, then draws it
    // once, so that the back buffer is ready to present. The local pointers to texture and shader
    // end here; the device keeps what is bound to it alive.
    void openDevice(const D3DPRESENT_PARAMETERS& parameters, HWND window) {
        device = makeDevice(D3DDEVTYPE_HAL, parameters, window);
        const auto picture = makeTexture(parameters.BackBufferWidth, parameters.BackBufferHeight, noise);
        device->SetPixelShader(pixelShader("ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0\n").get());
        device->SetTexture(0, picture.get());
        cover();
    }

    // A further picture only comes when the one before is on the screen.
    void present(const RECT* source = nullptr, const RECT* destination = nullptr, HWND window = 0) {
        // The second call therefore waits for the first, and a read right after it finds the
        // picture in the window. A failing ASSERT leaves only this helper, not the test that
        // called it.
        for (int i = 0; i < 2; ++i) ASSERT_EQ(device->Present(source, destination, window, nullptr), D3D_OK);
    }

    // What a window has to show: the noise from `x`, `y` on.
    static Picture opaqueNoise(uint32_t width, uint32_t height, int left = 0, int top = 0) {
        // Display::see sets the alpha in the same way, so only colours are compared. With `left` =
        // 7 and `top` = 5, pixel (0, 0) is noise(7, 5).
        return computePicture(width, height, [=](int x, int y) { return noise(x + left, y + top) | 0xFF000000; });
    }

    // As a member of the derived class it is destroyed before the device in the base class. The
    // windows can thus be gone while the device still exists.
    Display display;
};

// These tests start servers with screens of their own choice, so they need an installed server but
// no display that is already running.
class OtherDisplays : public DeviceDrawing {
protected:
    void SetUp() override {
        if (!XServer::isInstalled()) GTEST_SKIP() << "no display";
    }
};

}  // namespace

TEST_P(Presenting, ShowsEveryPixelInSeveralWindows) {
    const uint32_t first = display.openWindow(60, 40), second = display.openWindow(20, 30);
    openDevice(inWindow(60, 40), first);
    present();
    // 20 by 30 pixels, exactly the size of the second window, so nothing is scaled.
    const RECT part{7, 5, 27, 35};
    present(&part, nullptr, second);
    // Both are 10 by 8. Only this patch may change; the rest of the second window has to keep the
    // picture from before.
    const RECT corner{0, 0, 10, 8}, place{12, 3, 22, 11};
    present(&corner, &place, second);
    // Read last, to show that presenting into the second window left the first one alone.
    EXPECT_TRUE(matches(display.see(first, 60, 40), opaqueNoise(60, 40)));
    EXPECT_TRUE(matches(display.see(second, 20, 30), computePicture(20, 30, [](int x, int y) {
                            const bool patch = x >= 12 && x < 22 && y >= 3 && y < 11;
                            // Pixel (12, 3) is the patch's first and shows noise(0, 0), while its
                            // neighbour (11, 3) still shows noise(18, 8).
                            return 0xFF000000 | (patch ? noise(x - 12, y - 3) : noise(x + 7, y + 5));
                        })));
}

TEST_P(Presenting, FillsTheScreenWithGamma) {
    // Smaller than the back buffer on purpose: 64 by 48 pixels can only be read later if the
    // window has grown.
    const uint32_t window = display.openWindow(30, 20);
    D3DPRESENT_PARAMETERS parameters = inWindow(64, 48);
    parameters.Windowed = FALSE;
    parameters.BackBufferFormat = D3DFMT_X8R8G8B8;
    parameters.SwapEffect = D3DSWAPEFFECT_DISCARD;
    openDevice(parameters, window);
    D3DGAMMARAMP inverse;
    // 257 spreads eight bits over sixteen: 255 * 257 = 65535. Entry 0 becomes the brightest and
    // entry 255 becomes 0.
    for (int i = 0; i < 256; ++i) inverse.red[i] = inverse.green[i] = inverse.blue[i] = (255 - i) * 257;
    device->SetGammaRamp(0, 0, &inverse);
    device->Clear(0, nullptr, D3DCLEAR_TARGET, 0xFF204060, 1, 0);
    present();
    EXPECT_EQ(devicehooks::gammaRamp(device.get()).red[0], 255 * 257);
    // Each channel is turned round: 0x20 becomes 0xDF, 0x40 becomes 0xBF and 0x60 becomes 0x9F.
    // The pixel lies outside the window's first 30 by 20.
    EXPECT_EQ(colorAt(display.see(window, 64, 48), 63, 47), 0xFFDFBF9Fu);

    // The picture itself can be asked for, without gamma and whatever is drawn by now.
    cover();
    ComPtr<IDirect3DSurface9> front;
    device->CreateOffscreenPlainSurface(64, 48, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, front.put(), nullptr);
    ASSERT_EQ(device->GetFrontBufferData(0, front.get()), D3D_OK);
    // Neither the inverted colour nor the noise that was just drawn but not presented.
    EXPECT_EQ(colorAt(takePicture(front.get()), 10, 10), 0xFF204060u);

    // Back in the window, gamma is none of the device's business.
    front.reset();
    parameters = inWindow(30, 20);
    ASSERT_EQ(device->Reset(&parameters), D3D_OK);
    device->Clear(0, nullptr, D3DCLEAR_TARGET, 0xFF204060, 1, 0);
    present();
    EXPECT_EQ(colorAt(display.see(window, 30, 20), 5, 5), 0xFF204060u);
}

TEST_P(Presenting, GivesTheWindowBack) {
    const uint32_t window = display.openWindow(30, 20);
    D3DPRESENT_PARAMETERS parameters = inWindow(64, 48);
    parameters.Windowed = FALSE;
    parameters.BackBufferFormat = D3DFMT_X8R8G8B8;
    openDevice(parameters, window);
    // Two devices hold the same window. Letting go of the first must not shrink it under the
    // second; only the last one gives the old size back.
    auto next = makeDevice(D3DDEVTYPE_HAL, parameters, window);
    device.reset();
    EXPECT_GT(platform::windowSize(window)->width, 30u) << "the next one covers the screen, too";
    next.reset();
    EXPECT_EQ(platform::windowSize(window)->width, 30u);
}

TEST_P(Presenting, GivesTheWindowBackAfterMain) {
    const auto leave = [&] {
        // Being static, it is destroyed within std::exit, when main's work is over. That is the
        // moment under test.
        static ComPtr<IDirect3DDevice9> global;
        D3DPRESENT_PARAMETERS parameters = inWindow(64, 48);
        parameters.Windowed = FALSE;
        parameters.BackBufferFormat = D3DFMT_X8R8G8B8;
        global = makeDevice(D3DDEVTYPE_HAL, parameters, display.openWindow(30, 20));
        // Runs the destructors of static objects, unlike _Exit. A crash there ends the process by
        // a signal instead of code 0.
        std::exit(HasFailure());
    };
    // The child process starts the test program anew and runs this test up to the EXPECT_EXIT,
    // instead of going on from a fork of a process with threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

TEST_P(Presenting, KeepsToTheRefreshRate) {
    devicehooks::setDisplayModes({{640, 480, 100, D3DFMT_X8R8G8B8}});
    D3DPRESENT_PARAMETERS parameters = inWindow(8, 8);
    parameters.PresentationInterval = D3DPRESENT_INTERVAL_ONE;
    openDevice(parameters, display.openWindow(8, 8));
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 12; ++i) device->Present(nullptr, nullptr, 0, nullptr);
    // At 100 Hz a picture lasts 10 ms, and twelve calls have eleven intervals between them, 110
    // ms. The bound leaves more than one interval of slack. There is no upper bound, so a slow
    // machine does not fail.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(95));
}

TEST_P(Presenting, OutlivesItsWindow) {
    const uint32_t window = display.openWindow(8, 8);
    openDevice(inWindow(8, 8), window);
    device->Present(nullptr, nullptr, 0, nullptr);
    xcb_destroy_window(display.connection, window);
    // Waits until the window is really gone; otherwise the next Present might still find it.
    free(xcb_get_input_focus_reply(display.connection, xcb_get_input_focus(display.connection), nullptr));
    // A missing window is no error for the caller, and the device stays usable for another window.
    EXPECT_EQ(device->Present(nullptr, nullptr, 0, nullptr), D3D_OK);
    const uint32_t next = display.openWindow(8, 8);
    present(nullptr, nullptr, next);
    EXPECT_TRUE(matches(display.see(next, 8, 8), opaqueNoise(8, 8)));
}

TEST_P(Presenting, FollowsTheSizeOfItsWindow) {
    const uint32_t window = display.openWindow(40, 30);
    openDevice(inWindow(40, 30), window);
    present();
    const uint32_t size[] = {60, 50};
    xcb_configure_window(display.connection, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
    // The new size has to be in force before Reset, which goes over another path than this
    // connection.
    free(xcb_get_input_focus_reply(display.connection, xcb_get_input_focus(display.connection), nullptr));
    D3DPRESENT_PARAMETERS parameters = inWindow(60, 50);
    ASSERT_EQ(device->Reset(&parameters), D3D_OK);
    // Reset puts the device's state back to its defaults, so texture, shader and picture have to
    // be made again for the new size.
    const auto picture = makeTexture(60, 50, noise);
    device->SetPixelShader(pixelShader("ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0\n").get());
    device->SetTexture(0, picture.get());
    cover();
    present();
    EXPECT_TRUE(matches(display.see(window, 60, 50), opaqueNoise(60, 50)));
}

TEST_P(Presenting, LetsTwoDevicesShowAndDrawInTurn) {
    const uint32_t windows[] = {display.openWindow(16, 8), display.openWindow(24, 20)};
    openDevice(inWindow(16, 8), windows[0]);
    auto other = makeDevice(D3DDEVTYPE_HAL, inWindow(24, 20), windows[1]);
    // In two rounds each device works again after the other. One's clear is followed by the
    // other's drawing before either is shown, so mixed up state would come out in the wrong
    // window.
    for (const D3DCOLOR color : {0xFF204060, 0xFF00FF00}) {
        other->Clear(0, nullptr, D3DCLEAR_TARGET, color, 1, 0);
        cover();
        present();
        // Twice for the same reason as in present(): the second call waits for the first.
        for (int i = 0; i < 2; ++i) EXPECT_EQ(other->Present(nullptr, nullptr, 0, nullptr), D3D_OK);
        EXPECT_TRUE(matches(display.see(windows[0], 16, 8), opaqueNoise(16, 8)));
        EXPECT_EQ(colorAt(display.see(windows[1], 24, 20), 23, 19), color);
    }
}

// In a process of its own: OpenGL keeps to the display that it found first.
TEST_P(Presenting, OutlivesItsDisplay) {
    if (!XServer::isInstalled()) GTEST_SKIP() << "no display to end";
    // Drivers keep the first display that they see: the process that goes on without one begins with it.
    std::optional<XServer> server;
    // The child of the death test runs this body again from the top. It finds the variable
    // inherited from its parent and uses that server instead of starting a second one.
    if (!std::getenv("ENDING_SERVER")) {
        server.emplace();
        setenv("ENDING_SERVER", std::to_string(server->id).c_str(), 1);
    }
    const auto showAndEnd = [&] {
        Display ending;
        const uint32_t window = ending.openWindow(16, 8);
        openDevice(inWindow(16, 8), window);
        present();
        EXPECT_TRUE(matches(ending.see(window, 16, 8), opaqueNoise(16, 8)));
        // The server's id is its process id. SIGKILL leaves it no time to say goodbye to its
        // clients.
        kill(std::stoi(std::getenv("ENDING_SERVER")), SIGKILL);
        while (ending.exists()) ending.see(window, 1, 1);
        // Present must go on reporting success without a display, and the device must still draw:
        // the colour is read from its own target, not from a window.
        present();
        device->Clear(0, nullptr, D3DCLEAR_TARGET, 0xFF204060, 1, 0);
        EXPECT_EQ(colorAt(targetPicture(), 15, 7), 0xFF204060u);
        device.reset();
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // _Exit leaves out static destructors and exit handlers, so the code tells only what happened
    // in showAndEnd.
    EXPECT_EXIT((showAndEnd(), std::_Exit(HasFailure())), testing::ExitedWithCode(0), "");
    // The test runs once for each parameter. A variable left behind would send the next run to a
    // server that is dead.
    unsetenv("ENDING_SERVER");
}

INSTANTIATE_TEST_SUITE_P(, Presenting, testing::Bool(),
                         [](const auto& card) { return card.param ? "WithCard" : "ThroughMemory"; });

TEST_F(OtherDisplays, ShowColoursAsTheirPixelsHoldThem) {
    struct Case {
        const char* depth;
        std::vector<uint32_t> words;  // of two rows with three pixels, of which the last one has a colour
    };
    // 0x20, 0x80, 0xF0 scaled and rounded to five bits each are 4, 16, 29: 4 << 10 | 16 << 5 | 29
    // = 0x121D. With six bits for green it is 32, which gives 0x241D, and with ten bits each 128,
    // 514, 963. Three pixels of two bytes are padded to eight bytes a row, so the last pixel is in
    // the fourth word.
    for (const Case& c :
         {Case{"15", {0, 0, 0, 0x121D}}, Case{"16", {0, 0, 0, 0x241D}}, Case{"30", {0, 0, 0, 0, 0, 0x08080BC3}}}) {
        // Declared before the Display, so the connection closes before the server ends.
        const XServer server("-screen 0 64x64x" + std::string(c.depth));
        Display display;
        const uint32_t window = display.openWindow(3, 2);
        device = makeDevice(D3DDEVTYPE_HAL, inWindow(3, 2), window);
        device->Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
        // Right and bottom are exclusive: this is the single pixel (2, 1).
        const D3DRECT last = {2, 1, 3, 2};
        device->Clear(1, &last, D3DCLEAR_TARGET, 0xFF2080F0, 1, 0);
        for (int i = 0; i < 2; ++i) device->Present(nullptr, nullptr, 0, nullptr);
        const auto image = display.read(window, 3, 2);
        ASSERT_TRUE(image) << c.depth;
        const auto* words = reinterpret_cast<const uint32_t*>(xcb_get_image_data(image.get()));
        // The reply's length counts units of four bytes, which is just the number of words,
        // padding included.
        EXPECT_EQ(std::vector(words, words + image->length), c.words) << c.depth;
    }
}

TEST_F(OtherDisplays, HaveModesForEachScreen) {
    const XServer server("-screen 0 640x480x24 -screen 1 320x200x24");
    // The suffix picks the second screen as the default. It has to be set before Direct3D is
    // created, and the width then tells which screen was asked.
    setenv("DISPLAY", (server.name + ".1").c_str(), 1);
    const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    D3DDISPLAYMODE mode{};
    direct3D->GetAdapterDisplayMode(0, &mode);
    EXPECT_EQ(mode.Width, 320u);
}

// The test is the window manager.
TEST_F(OtherDisplays, GiveTheWholeScreenAndTakeItBack) {
    const XServer server;
    Display display;
    // Creates the name if it is not known yet, as on a fresh server. The atom is copied out before
    // the temporary reply is freed.
    const auto atom = [&](std::string_view name) {
        const auto request = xcb_intern_atom(display.connection, 0, static_cast<uint16_t>(name.size()), name.data());
        return platform::Answer<xcb_intern_atom_reply_t>(xcb_intern_atom_reply(display.connection, request, nullptr))
            ->atom;
    };
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(display.connection)).data->root;
    constexpr uint32_t wishes = XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT;
    // Only one client at a time may select this on the root window, and whoever does is the window
    // manager. Messages that clients send to the manager arrive here from now on.
    xcb_change_window_attributes(display.connection, root, XCB_CW_EVENT_MASK, &wishes);
    // By this property a manager makes itself known to clients. A window has to be named, and the
    // root serves for it.
    xcb_change_property(display.connection, XCB_PROP_MODE_REPLACE, root, atom("_NET_SUPPORTING_WM_CHECK"),
                        XCB_ATOM_WINDOW, 32, 1, &root);
    const xcb_atom_t state = atom("_NET_WM_STATE"), fullScreen = atom("_NET_WM_STATE_FULLSCREEN");

    const uint32_t window = display.openWindow(30, 20);
    D3DPRESENT_PARAMETERS parameters = inWindow(64, 48);
    parameters.Windowed = FALSE;
    parameters.BackBufferFormat = D3DFMT_X8R8G8B8;
    device = makeDevice(D3DDEVTYPE_HAL, parameters, window);
    // Creating and releasing at once leaves two wishes in the queue: full screen on, then off.
    device.reset();
    // Polling does not wait. What the server sent before this answer has been read together with
    // it.
    display.synchronize();
    // 1 adds the state and 0 removes it, and they must come in this order.
    for (const uint32_t isOn : {1, 0}) {
        const platform::Answer<xcb_generic_event_t> event(xcb_poll_for_event(display.connection));
        ASSERT_TRUE(event);
        const auto& wish = reinterpret_cast<const xcb_client_message_event_t&>(*event);
        // The top bit only marks events that were sent by another client, so it is masked out.
        EXPECT_EQ(wish.response_type & 0x7F, XCB_CLIENT_MESSAGE);
        EXPECT_EQ(wish.window, window);
        EXPECT_EQ(wish.type, state);
        EXPECT_EQ(wish.data.data32[0], isOn);
        EXPECT_EQ(wish.data.data32[1], fullScreen);
    }
}
