/*
 * Checks which EGL driver the device's context ends up with when a second driver is installed
 * beside Mesa's, with a screen, without one, and when that driver is told to fail. Each case runs
 * in a child process, which sets the environment before it creates a context and reports through
 * its exit code.
 */
#include "device/opengl/context.h"
#include "platform/xserver.h"
#include "scratch.h"

#include <epoxy/egl.h>
#include <epoxy/gl.h>

#include <fstream>
#include <thread>

namespace {

// For a process of its own: the choice is made once.
void installCard() {
    const std::filesystem::path folder = scratchFolder();
    std::string drivers;
    const std::string card = (platform::programFolder() / "libotherdriver.so").string();
    for (const std::string& library : {card, std::string("libEGL_mesa.so.0")}) {
        // The length of the list so far serves as a file name. It grows with each driver, so the
        // names differ, and the first is 0.json.
        const std::string file = folder / (std::to_string(drivers.size()) + ".json");
        std::ofstream(file) << R"({"file_format_version": "1.0.0", "ICD": {"library_path": ")" << library << "\"}}";
        drivers += (drivers.empty() ? "" : ":") + file;
    }
    // EGL's vendor library takes a list separated by colons and tries the drivers in that order,
    // so the card comes before Mesa.
    setenv("__EGL_VENDOR_LIBRARY_FILENAMES", drivers.c_str(), 1);
}

}  // namespace

TEST(Cards, AreFoundWithAndWithoutAScreen) {
    if (!XServer::isInstalled()) GTEST_SKIP() << "no display";
    const auto findsCard = [](bool hasScreen) {
        installCard();
        // Declared before the context, so that the server is still there when the context is
        // destroyed.
        std::optional<XServer> screen;
        hasScreen ? (void)screen.emplace() : (void)unsetenv("DISPLAY");
        const auto context = device::opengl::Context::create();
        const EGLDisplay screens = eglGetPlatformDisplayEXT(EGL_PLATFORM_X11_EXT, EGL_DEFAULT_DISPLAY, nullptr);
        // EGL returns the same display for the same platform and native display, so equality tells
        // whether the context was made on the screen.
        return device::opengl::identity().renderer == "A graphics card" && (context->display() == screens) == hasScreen;
    };
    // In this style the child starts the program anew, so it inherits no EGL state from earlier
    // tests.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const bool hasScreen : {true, false}) {
        EXPECT_EXIT(std::_Exit(!findsCard(hasScreen)), testing::ExitedWithCode(0), "") << hasScreen;
    }
}

TEST(Cards, LeaveTheDrawingToTheProcessorWhenTheyFail) {
    if (!XServer::isInstalled()) GTEST_SKIP() << "no display";
    const auto draws = [](const char* fault) {
        installCard();
        setenv("CARD_FAULT", fault, 1);
        // Code 2 differs from the expected 0, so a warning during the creation or the first turn
        // fails the case.
        platform::setWarningHook([](auto, auto) { std::_Exit(2); });  // it blames the host
        const XServer screen;
        const auto context = device::opengl::Context::create();
        if (!context) return false;
        const device::opengl::Context::Turn turn(*context);
        if (eglGetCurrentDisplay() != context->display() || !glGetString(GL_RENDERER)) return false;
        // From here a warning is allowed: the second thread asks for a turn while this one still
        // holds its own.
        platform::setWarningHook([](auto, auto) {});
        bool isBorne = false;
        std::thread([&] {
            const device::opengl::Context::Turn refused(*context);
            // The current context belongs to a thread, so this asks whether the second thread was
            // given one too.
            isBorne = eglGetCurrentContext();
        }).join();
        return isBorne;
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const char* fault : {"mute", "idle", "full", "crowded", "old"}) {
        EXPECT_EXIT(std::_Exit(!draws(fault)), testing::ExitedWithCode(0), "") << fault;
    }
}
