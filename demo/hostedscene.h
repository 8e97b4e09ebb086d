#pragma once

#include "scene.h"

#include "host/host.h"
#include "host/module.h"
#include "norvane/font.h"

// A scene that loads the renderer as every host does, and knows only its public interfaces.
class HostedScene : public Scene {
public:
    void save(const std::filesystem::path& path) override;

protected:
    static constexpr ColorRGB background = {0.07f, 0.09f, 0.13f}, paper = {0.91f, 0.93f, 0.95f};

    // The configuration is the renderer's.
    explicit HostedScene(const Display& display, std::string_view configuration = "<renderer/>");

    IVfs& files() { return host_.files; }
    ReleasePtr<renderer::IFont> createFont(uint32_t size, bool bold);
    // As a game's tools do it, once, from the description of a mesh: the game then has the prefab's file alone.
    // Geometry finds it as "demo/NAME", where it hides none of the sample content.
    void importPrefab(const std::string& name, std::string_view mesh, bool hasBones);
    // Ends at `right`.
    void drawFrameTime(renderer::IFont& font, double frameTime, int32_t right, int32_t top);

    const Display display_;

private:
    host::Module module_;
    host::Host host_;

protected:
    const ReleasePtr<renderer::IRenderer> renderer_;  // ends before its host
};
