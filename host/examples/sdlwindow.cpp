// A game with a window of SDL and OpenGL of its own, which shows in one picture: a scene of the renderer, a line of
// text, and the game's own triangle in front of them. The folder `data` belongs beside the program.

#include "host/camera.h"
#include "host/host.h"
#include "host/module.h"
#include "host/text.h"
#include "norvane/auxgeometry.h"
#include "norvane/font.h"

#include <SDL.h>
#include <SDL_opengl.h>

#include <cmath>
#include <cstdio>
#include <exception>
#include <stdexcept>
#include <vector>

namespace {

constexpr int width = 640, height = 360;

class Window {
public:
    Window() {
        if (SDL_Init(SDL_INIT_VIDEO) != 0) throw std::runtime_error(SDL_GetError());
        window_ = SDL_CreateWindow("Norvane in a window of SDL", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width,
                                   height, SDL_WINDOW_OPENGL);
        if (!window_ || !SDL_GL_CreateContext(window_)) throw std::runtime_error(SDL_GetError());
    }
    ~Window() { SDL_Quit(); }

    bool isOpen() {
        for (SDL_Event event; SDL_PollEvent(&event);)
            if (event.type == SDL_QUIT) return false;
        return true;
    }
    void show() { SDL_GL_SwapWindow(window_); }

private:
    SDL_Window* window_ = nullptr;
};

// What the renderer draws. It has no window here: its picture becomes part of the game's own.
class Scene {
public:
    explicit Scene(renderer::IRenderer& renderer)
        : renderer_(renderer),
          ball_(renderer.getAuxGeometryManager()->createSphere(1, 32)),
          font_(renderer.createWindowsFont("Arial", 32, true, false)) {
        if (!ball_ || !font_) throw std::runtime_error("There is no ball, or no font");
    }

    // Row by row from the top: alpha in the highest byte, then red, green and blue.
    const std::vector<uint32_t>& draw(float seconds) {
        renderer::IPresentableSurface* screen = renderer_.getPrimarySurface();
        renderer_.beginScene();
        screen->clear({0.1f, 0.15f, 0.25f});
        camera_.lookAt({std::sin(seconds), 1, -5}, {0, 0, 0});
        const ReleasePtr<renderer::IDrawing> drawing(renderer_.createDrawing(&camera_));
        const CVector3 light = {0.6f, -0.64f, 0.48f};
        ball_->drawLit(drawing.get(), {0.1f, 0.3f, 0.1f}, {}, light, {0.2f, 0.7f, 0.2f}, false);

        char text[32];
        std::snprintf(text, sizeof text, "%.0f seconds", seconds);
        font_->drawText(20, 16, host::toWide(text).c_str(), nullptr, {1, 1, 1});
        renderer_.endScene();
        screen->readPixels(pixels_.data());
        return pixels_;
    }

private:
    renderer::IRenderer& renderer_;
    host::Camera camera_{static_cast<float>(width) / height};
    ReleasePtr<renderer::IAuxGeometry> ball_;
    ReleasePtr<renderer::IFont> font_;
    std::vector<uint32_t> pixels_ = std::vector<uint32_t>(width * height);
};

void drawBackground(const std::vector<uint32_t>& pixels) {
    glRasterPos2f(-1, 1);
    glPixelZoom(1, -1);  // OpenGL's first row is the lowest
    glDrawPixels(width, height, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, pixels.data());
}

void drawTriangle() {
    glBegin(GL_TRIANGLES);
    glColor3f(1, 0.5f, 0);
    glVertex2f(0.3f, -0.8f);
    glVertex2f(0.9f, -0.8f);
    glVertex2f(0.6f, 0.4f);
    glEnd();
}

void play() {
    Window window;
    const host::Module module;
    host::Host host(host::programFolder() / "data", host::programFolder() / "user");
    const auto renderer = host.createRenderer(*module.factory(), {.width = width, .height = height});
    if (!renderer) throw std::runtime_error(host.sink.lastText());
    Scene scene(*renderer);
    while (window.isOpen()) {
        drawBackground(scene.draw(static_cast<float>(SDL_GetTicks()) / 1000));
        drawTriangle();
        window.show();
    }
}

}  // namespace

int main(int, char**) {
    try {
        play();
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
