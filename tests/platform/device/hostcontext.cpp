/*
 * Checks that the device and a host that uses OpenGL itself do not disturb each other. HostContext
 * plays a host with an EGL context of its own, made current before groups of device calls, and
 * then looks for damage to its objects or state. Other tests move the device between threads.
 * PresentingBesideGames does the same with windows of SDL and GLFW, through GLX and EGL, and draws
 * around each of the device's frames without making its context current again.
 */
#include "device/opengl/hostcontext.h"
#include "platform/device/drawing.h"

#include <epoxy/egl.h>
#include <epoxy/gl.h>
#include <system.h>

#define GLFW_INCLUDE_NONE
#include <GLFW/glfw3.h>
#define SDL_MAIN_HANDLED
#include <SDL.h>

#include <array>
#include <cstdlib>
#include <future>
#include <thread>

// A host can use OpenGL itself, on the same thread and with the same names for its objects as the device has.
class HostContext : public DeviceDrawing {
protected:
    HostContext() {
        const EGLint attributes[] = {EGL_CONTEXT_MAJOR_VERSION, 4, EGL_CONTEXT_MINOR_VERSION, 5, EGL_NONE};
        eglInitialize(display_, nullptr, nullptr);  // with a graphics card the device may have another
        // Must come before the context is created: EGL makes contexts for the API that is bound,
        // and starts with OpenGL ES.
        eglBindAPI(EGL_OPENGL_API);
        context_ = eglCreateContext(display_, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
        takeTurn();
        // The base class has made the device by now. Many names make it likely that the device
        // uses the same numbers, so that a deletion in the wrong context would hit one of these.
        glGenTextures(std::size(textures_), textures_);
        glGenBuffers(std::size(buffers_), buffers_);
        // A generated name becomes an object only when it is first bound. Without this glIsTexture
        // and glIsBuffer would be false from the start.
        for (const GLuint name : textures_) glBindTexture(GL_TEXTURE_2D, name);
        for (const GLuint name : buffers_) glBindBuffer(GL_ARRAY_BUFFER, name);
    }
    ~HostContext() override {
        takeTurn();
        // Released here, while the host's context still exists. The base class would do it only
        // after that context was destroyed.
        device.reset();
        eglDestroyContext(display_, context_);
    }

    // Without surfaces, as the host only keeps objects and state and draws nothing.
    void takeTurn() { eglMakeCurrent(display_, EGL_NO_SURFACE, EGL_NO_SURFACE, context_); }

    const EGLDisplay display_ = eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    EGLContext context_;
    GLuint textures_[100], buffers_[100];
};

TEST_F(HostContext, KeepsItsObjectsAndLeavesTheDeviceItsOwn) {
    auto texture = makeTexture(1, 1, [](int, int) { return 0xFF00FF00; });
    ComPtr<IDirect3DVertexBuffer9> buffer;
    device->CreateVertexBuffer(64, D3DUSAGE_WRITEONLY, 0, D3DPOOL_DEFAULT, buffer.put(), nullptr);
    device->SetPixelShader(pixelShader("ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0\n").get());
    device->SetTexture(0, texture.get());

    // The host's context is made current before each group of device calls, so that each group has
    // to find the device's own context by itself.
    takeTurn();
    D3DLOCKED_RECT locked;
    texture->LockRect(0, &locked, nullptr, 0);
    *static_cast<D3DCOLOR*>(locked.pBits) = 0xFF0000FF;
    texture->UnlockRect(0);
    takeTurn();
    void* data;
    EXPECT_EQ(buffer->Lock(0, 0, &data, 0), D3D_OK);
    buffer->Unlock();
    takeTurn();
    device->BeginScene();
    cover();
    device->EndScene();
    takeTurn();
    // The texture began as green, 0xFF00FF00, and was locked and filled with blue. Reading blue
    // shows that the new texel reached the device's texture.
    EXPECT_EQ(colorAt(targetPicture(), 5, 5), 0xFF0000FFu);

    takeTurn();
    buffer.reset();
    takeTurn();
    // The device holds a reference to a texture that is set, so it must let go before the reset
    // below can free it.
    device->SetTexture(0, nullptr);
    texture.reset();
    takeTurn();
    for (const GLuint name : textures_) EXPECT_TRUE(glIsTexture(name)) << name;
    for (const GLuint name : buffers_) EXPECT_TRUE(glIsBuffer(name)) << name;
    // Had a device call gone wrong in the host's context, its error would still be waiting here.
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

// Else it would get what is meant for the device.
TEST_F(HostContext, StaysAsItIsWhenAnotherThreadHasTheDevice) {
    int warnings = 0;
    platform::setWarningHook([&](auto, auto) { ++warnings; });
    std::promise<void> begun, refused;
    std::thread scene([&] {
        // The scene stays open until the main thread has tried its Clear. The two promises fix
        // that order.
        device->BeginScene();
        begun.set_value();
        refused.get_future().wait();
        device->EndScene();
    });
    begun.get_future().wait();
    takeTurn();
    // Values that a clear of the whole target would not set, so a Clear that changed the scissor
    // here would show.
    glScissor(1, 2, 3, 4);
    device->Clear(0, nullptr, D3DCLEAR_TARGET, 0xFF00FF00, 1, 0);
    EXPECT_EQ(eglGetCurrentContext(), context_);
    std::array<GLint, 4> scissor;
    glGetIntegerv(GL_SCISSOR_BOX, scissor.data());
    EXPECT_EQ(scissor, (std::array<GLint, 4>{1, 2, 3, 4}));
    EXPECT_EQ(warnings, 1);
    // The checks above are EXPECT and not ASSERT, so this line is reached after a failure too.
    // Otherwise the thread would wait for ever and never be joined.
    refused.set_value();
    scene.join();
    // The hook refers to the local counter, so it has to go before the counter does.
    platform::setWarningHook({});
}

TEST_F(DeviceDrawing, GoesOnInAnotherThread) {
    const auto drawAs = [&](D3DCOLOR color) {
        device->Clear(0, nullptr, D3DCLEAR_TARGET, color, 1, 0);
        EXPECT_EQ(colorAt(targetPicture(), 5, 5), color);
    };
    auto texture = makeTexture(1, 1, [](int, int) { return 0xFF00FF00; });
    std::thread([&] {
        // Made in the main thread and released in this one, before the first drawing here.
        texture.reset();
        drawAs(0xFF00FF00);
        device->Present(nullptr, nullptr, 0, nullptr);
    }).join();
    drawAs(0xFF0000FF);
}

// SDL leaves what D-Bus keeps for the whole process.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libdbus";
}

// Windows as the libraries open them that most games use. Both remember what they made current.
struct GameWindow {
    virtual ~GameWindow() = default;
    virtual void swap() = 0;
};

constexpr int gameWidth = 64, gameHeight = 48;

class SdlWindow : public GameWindow {
public:
    explicit SdlWindow(bool egl) {
        // SDL reads the video driver when it starts and the choice of EGL when it loads OpenGL, so
        // both hints come first.
        SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11");
        SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, egl ? "1" : "0");
        SDL_Init(SDL_INIT_VIDEO);
        window_ = SDL_CreateWindow("", 0, 0, gameWidth, gameHeight, SDL_WINDOW_OPENGL);
        // SDL also makes the new context current, which GLFW leaves to a call of its own.
        context_ = SDL_GL_CreateContext(window_);
    }
    ~SdlWindow() override {
        SDL_GL_DeleteContext(context_);
        SDL_DestroyWindow(window_);
        SDL_Quit();
    }
    void swap() override { SDL_GL_SwapWindow(window_); }

private:
    SDL_Window* window_;
    SDL_GLContext context_;
};

class GlfwWindow : public GameWindow {
public:
    explicit GlfwWindow(bool egl) {
        glfwInit();
        // Hints can be set only after glfwInit, which gives them their defaults.
        glfwWindowHint(GLFW_CONTEXT_CREATION_API, egl ? GLFW_EGL_CONTEXT_API : GLFW_NATIVE_CONTEXT_API);
        window_ = glfwCreateWindow(gameWidth, gameHeight, "", nullptr, nullptr);
        glfwMakeContextCurrent(window_);
    }
    // Destroys the window and its context as well.
    ~GlfwWindow() override { glfwTerminate(); }
    void swap() override { glfwSwapBuffers(window_); }

private:
    GLFWwindow* window_;
};

// Gives both window classes one function type, so that the table of games can hold a plain
// pointer.
template <typename Window>
std::unique_ptr<GameWindow> open(bool egl) {
    return std::make_unique<Window>(egl);
}

struct Game {
    const char* name;
    std::unique_ptr<GameWindow> (*open)(bool egl);
    bool egl;
};

class PresentingBesideGames : public testing::TestWithParam<Game> {
protected:
    void SetUp() override { otherTests_.stepAside(); }
    // Runs even when the test is skipped for want of a display, so the two calls stay paired.
    void TearDown() override { otherTests_.comeBack(); }

    // The left half, in a window that is blue.
    static void drawTriangle() {
        // The clear colour and the drawing colour are set once by the test, so the triangle also
        // shows whether they survive the device's frames.
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(GL_TRIANGLES);
        glVertex2f(-1, -3);
        glVertex2f(-1, 3);
        glVertex2f(0, 0);
        glEnd();
    }
    static void expectTriangle() {
        uint32_t left = 0, right = 0;  // red in the lowest byte
        // Along the middle row the triangle reaches from the left edge to the centre. Pixel 2 lies
        // inside it, pixel 62 outside.
        glReadPixels(2, gameHeight / 2, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &left);
        glReadPixels(gameWidth - 2, gameHeight / 2, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &right);
        // The mask drops the alpha. Red is 0x0000FF and blue 0xFF0000 in this byte order.
        EXPECT_EQ(left & 0xFFFFFF, 0x0000FFu);
        EXPECT_EQ(right & 0xFFFFFF, 0xFF0000u);
    }

private:
    device::opengl::HostContext otherTests_;
};

// It makes its context current once, as games do, and draws before and after each of our frames.
TEST_P(PresentingBesideGames, LeavesThemTheirContext) {
    if (!std::getenv("DISPLAY")) GTEST_SKIP() << "no display";
    const std::unique_ptr<GameWindow> window = GetParam().open(GetParam().egl);
    glClearColor(0, 0, 1, 1);
    glColor3f(1, 0, 0);
    auto device = makeDevice(D3DDEVTYPE_HAL, inWindow(32, 20));
    ComPtr<IDirect3DSurface9> target;
    device->GetRenderTarget(0, target.put());
    for (const D3DCOLOR color : {0xFF00FF00, 0xFF204060}) {
        drawTriangle();
        device->BeginScene();
        device->Clear(0, nullptr, D3DCLEAR_TARGET, color, 1, 0);
        device->EndScene();
        device->Present(nullptr, nullptr, 0, nullptr);
        // First the triangle from before the frame must still be there, then one drawn after it
        // must arrive in the same window.
        expectTriangle();
        drawTriangle();
        expectTriangle();
        // Only after the checks, as a swap may leave the window's back buffer with any content.
        window->swap();
        // The last pixel of the 32 x 20 back buffer. It is read after Present, which the copying
        // swap effect permits.
        EXPECT_EQ(colorAt(takePicture(target.get()), 31, 19), color);
    }
    // A surface keeps its device alive, so it goes first and the next line really ends the device.
    // The triangle is then drawn once more, to see that this left the game's context current.
    target.reset();
    device.reset();
    drawTriangle();
    expectTriangle();
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

INSTANTIATE_TEST_SUITE_P(, PresentingBesideGames,
                         testing::Values(Game{"SdlWithGlx", open<SdlWindow>, false},
                                         Game{"SdlWithEgl", open<SdlWindow>, true},
                                         Game{"GlfwWithGlx", open<GlfwWindow>, false},
                                         Game{"GlfwWithEgl", open<GlfwWindow>, true}),
                         [](const auto& game) { return game.param.name; });
