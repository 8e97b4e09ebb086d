#pragma once

#include "norvane/base.h"

#include <cstdint>
#include <filesystem>
#include <memory>

// Where a scene appears.
struct Display {
    uint32_t window;  // 0 without a screen: the scene then draws for a picture alone
    uint32_t width, height;
    uint32_t view = 1;  // of a scene with several: the first one that people see
};

// What the person at the keys and the mouse wants.
struct Input {
    CVector2 way;   // to the right and forwards: -1, 0 or 1
    CVector2 turn;  // how far the mouse has moved since the last frame, in pixels to the right and down
    bool hurries = false;
    bool leaves = false;  // has pressed Escape
    uint32_t number = 0;  // the key from 1 to 9 that was pressed since the last frame; 0 for none
};

// When the picture is taken that stands for a scene.
constexpr double pictureMoment = 2;

// One thing that the demo shows. Each has a file of its own here and a line in demo.cpp.
struct Scene {
    virtual ~Scene() = default;
    // Before a frame, where there is somebody.
    virtual void control(const Input&) {}
    // Whether the mouse is for it alone.
    virtual bool wantsPointer() const { return false; }
    // Draws and presents the moment `seconds` after the start. `frameTime` is what a frame takes, in milliseconds.
    virtual void draw(double seconds, double frameTime) = 0;
    // Writes the last frame as a PNG file.
    virtual void save(const std::filesystem::path& path) = 0;
};

std::unique_ptr<Scene> createTestCard(const Display& display);
std::unique_ptr<Scene> createShapes(const Display& display);
std::unique_ptr<Scene> createTextures(const Display& display);
std::unique_ptr<Scene> createComposer(const Display& display);
std::unique_ptr<Scene> createWorld(const Display& display);
std::unique_ptr<Scene> createMaterials(const Display& display);
std::unique_ptr<Scene> createGeometry(const Display& display);
std::unique_ptr<Scene> createMeadow(const Display& display);
std::unique_ptr<Scene> createParticles(const Display& display);
std::unique_ptr<Scene> createBakedRoom(const Display& display);
