/*
 * Sets up a small scene for tests, with a library of textures, a target surface and a view, and
 * reads back what a frame leaves on the surface. A test fills the scene, aims a camera of the view
 * and calls render, which makes the view if there is none yet. The members are declared so that
 * the view ends before the surface, and the surface before the scene.
 */
#pragma once

#include "folders.h"
#include "foundation/values.h"
#include "geomath/rotation.h"
#include "host/reports.h"
#include "picture.h"
#include "scene/rootsceneview.h"
#include "textures/texturekit.h"

// What a host says of a frame.
struct FrameSettings {
    ColorRGB clearColor = {};
    renderer::IImage* background = nullptr;
    bool wireframe = false;
    renderer::SCENE_RENDER_STAT* statistics = nullptr;
    renderer::ISceneView::IRenderCallback* callback = nullptr;
};

// A scene, and a view of it in a small picture.
struct SceneKit : TextureKit {
    static constexpr uint64_t firstTexture = 1000;
    static constexpr size_t textureCount = 8;

    explicit SceneKit(const std::string& configuration = drawing, uint8_t antialiasing = 0)
        : TextureKit(Settings{.configuration = configuration,
                              .files = {{"tex/library.xml", listTextures()}},
                              .content = sampleDataFolder}),
          scene(createScene()),
          surface(core.createTargetSurface(64, 48, antialiasing)) {
        openCaches();
    }

    // A picture of the library, from an image file.
    uint64_t addTexture(const std::string& image) {
        // The library is listed when the kit is built, with textureCount identifiers from
        // firstTexture on, so only that many pictures can be added. The name must be the one in
        // that list.
        const uint64_t identifier = firstTexture + textureNumber_++;
        host.write("tex/" + uint64ToBase36(identifier) + ".tex", image);
        return identifier;
    }

    std::string image(UINT width, UINT height, const std::function<D3DCOLOR(UINT x, UINT y)>& color) {
        return paintImage(*core.device(), width, height, color);
    }

    renderer::CRootSceneView& createView(const renderer::HdrSettings* hdr = nullptr) {
        // The old view ends before the next one is made on the same surface.
        view.reset();
        view.reset(static_cast<renderer::CRootSceneView*>(scene->createView(surface.get(), hdr, &sink)));
        if (!view) throw std::runtime_error(sink.lastText());
        return *view;
    }

    // Of cameras that look along `forward`.
    static void aim(renderer::ICamera& camera, const CVector3& eye, const CVector3& forward,
                    const CVector3& up = {0, 1, 0}) {
        // The rows are right, up, forward and eye, which lead from the camera to the world, so the
        // inverse is the view matrix. Up and forward must be perpendicular and of length 1. An eye
        // at z 1 looking along z gives a translation of -1.
        const CMatrix view = invertRigidMatrix({{cross(up, forward), up, forward, eye}});
        camera.setOrientation(matrixToQuat(linearPart(view)), view.rows[3]);
    }

    Picture render(const FrameSettings& frame = {}) {
        if (!view) createView();
        core.beginScene();
        core.pushTarget(surface.get());
        view->render(frame.clearColor, frame.background, frame.wireframe, frame.statistics, frame.callback);
        core.popTarget(surface.get());
        core.endScene();
        return takePicture();
    }
    Picture takePicture() {
        Picture picture;
        surface->getSize(&picture.width, &picture.height);
        std::vector<uint32_t> pixels(picture.width * picture.height);
        surface->readPixels(pixels.data());
        for (const uint32_t pixel : pixels)
            for (const int shift : {16, 8, 0, 24}) picture.rgba.push_back(static_cast<uint8_t>(pixel >> shift));
        return picture;
    }

    host::ErrorSink sink;
    ReleasePtr<renderer::CScene> scene;
    ReleasePtr<renderer::ITargetSurface> surface;
    ReleasePtr<renderer::CRootSceneView> view;

private:
    static std::string listTextures() {
        std::string list = "<Textures>\n";
        for (uint64_t i = firstTexture; i < firstTexture + textureCount; ++i)
            list += "<Texture ID='" + uint64ToBase36(i) + "' Filename='" + uint64ToBase36(i) + "'/>\n";
        return list + "</Textures>";
    }

    size_t textureNumber_ = 0;
};
