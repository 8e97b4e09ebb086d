/*
 * Picks a scene by name, creates it and draws it until its window closes. Without a window it
 * draws one fixed moment over and over, saves the picture and prints the mean time of a frame. The
 * arguments are checked before anything is opened, then run opens the window first, because the
 * scene is given its id. Unknown scenes and views end the program with 2, exceptions with 1.
 */
#include "scene.h"
#include "window.h"

#include <malloc.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <exception>
#include <iterator>
#include <string>
#include <string_view>

namespace {

struct SceneEntry {
    // Printed with %s through data(), so it has to view a whole literal with its null character.
    std::string_view name;
    std::unique_ptr<Scene> (*create)(const Display& display);
    bool hasViews = false;
};

// The last one is what people see first.
constexpr SceneEntry scenes[] = {
    {"testcard", createTestCard},   {"shapes", createShapes},       {"composer", createComposer},
    {"textures", createTextures},   {"geometry", createGeometry},   {"meadow", createMeadow},
    {"particles", createParticles}, {"materials", createMaterials}, {"baked", createBakedRoom},
    {"world", createWorld, true},
};

constexpr uint32_t width = 1280;
constexpr uint32_t height = 720;

// The mean of the last frames, which a person can read.
class FrameTimer {
public:
    // Ends a frame and begins the next.
    void next() {
        const auto now = std::chrono::steady_clock::now();
        const double last = std::chrono::duration<double, std::milli>(now - frame_).count();
        // Zero stands for no frame yet, so the first one counts whole. Later ones move the mean by
        // a tenth of the difference: 10 ms and then a frame of 20 ms give 11 ms.
        mean_ = mean_ == 0 ? last : mean_ + (last - mean_) / 10;
        frame_ = now;
    }
    double mean() const { return mean_; }
    // Up to the last next(), not up to now, so it is 0 for the whole first frame.
    double seconds() const { return std::chrono::duration<double>(frame_ - start_).count(); }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    std::chrono::steady_clock::time_point frame_ = start_;
    double mean_ = 0;
};

void showInWindow(Scene& scene, Window& window) {
    FrameTimer timer;
    while (!window.isClosed()) {
        scene.control(window.readInput());
        window.holdPointer(scene.wantsPointer());
        scene.draw(timer.seconds(), timer.mean());
        timer.next();
    }
}

void drawPicture(Scene& scene) {
    constexpr int frames = 30;
    scene.draw(pictureMoment, 0);  // the first frame still loads
    // Started after the loading frame, which would otherwise begin the mean and still weigh
    // 0.9^30, about 4 %, at the end.
    FrameTimer timer;
    for (int frame = 0; frame < frames; ++frame) {
        scene.draw(pictureMoment, timer.mean());
        timer.next();
    }
    scene.save("demo.png");
    std::printf("No display: see demo.png. A frame takes %.1f ms.\n", timer.mean());
}

bool readNumber(std::string_view text, uint32_t& number) {
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    // Both tests are needed: "2x" gives no error but stops early, with number already set to 2,
    // and an empty text stops at its end but with an error.
    return stop == end && error == std::errc();
}

void run(const SceneEntry& entry, uint32_t view) {
    // Declared before the scene and so destroyed after it, as the scene draws into the window by
    // its id.
    const std::unique_ptr<Window> window = Window::open(width, height, "Norvane");
    const std::unique_ptr<Scene> scene = entry.create({window ? window->id() : 0, width, height, view});
    window ? showInWindow(*scene, *window) : drawPicture(*scene);
}

}  // namespace

// norvane_demo [SCENE [VIEW]]
int main(int argc, char** argv) {
    // Drivers that draw in software allocate large blocks for each frame. Kept, they cost nothing.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    // Blocks under 32 MiB now come from the heap, which keeps up to 512 MiB free at its top
    // instead of giving it back.
    mallopt(M_TRIM_THRESHOLD, 512 << 20);

    const SceneEntry* entry =
        argc > 1 ? std::ranges::find(scenes, std::string_view(argv[1]), &SceneEntry::name) : std::end(scenes) - 1;
    // Only a failed search gives the end, so argv[1] exists here.
    if (entry == std::end(scenes)) {
        std::fprintf(stderr, "There is no scene %s. There are:", argv[1]);
        for (const SceneEntry& known : scenes) std::fprintf(stderr, " %s", known.name.data());
        std::fputc('\n', stderr);
        return 2;
    }
    uint32_t view = 1;
    if (argc > 2 && !(entry->hasViews && readNumber(argv[2], view))) {
        std::fprintf(stderr, "The scene %s has no view '%s'\n", entry->name.data(), argv[2]);
        return 2;
    }
    try {
        run(*entry, view);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
