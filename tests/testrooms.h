#pragma once

#include "detailed/detailed.h"
#include "effects/effects.h"
#include "foundation/text.h"
#include "foundation/xmlparser.h"
#include "geometry/geometry.h"
#include "host/logger.h"
#include "host/owned.h"
#include "lighting/lighting.h"
#include "overlay/overlay.h"
#include "particles/particles.h"
#include "scene/scenes.h"
#include "testfolderhost.h"
#include "textures/textures.h"

#include <devicehooks.h>
#include <gtest/gtest.h>

namespace renderer {
class CScene;
}

// The rooms of the renderer, put together as it does that itself. A test has them at hand, without what the host sees
// of them.
struct TestRooms {
    static constexpr const char* recording = "<renderer><NullDev/></renderer>";
    static constexpr const char* drawing = "<renderer/>";

    struct Settings {
        std::string configuration = recording;                            // as hosts write it
        renderer::DisplaySettings display = {.width = 64, .height = 48};  // a full screen when it has a refresh rate
        TestFolderHost::Files files = {};                                 // that are there before the rooms open
        std::filesystem::path content = {};  // with the sample data, for one; without, all lists are empty
    };

    TestRooms() : TestRooms(Settings{}) {}
    explicit TestRooms(const Settings& settings)
        : host(filesOf(settings), settings.content),
          parser(settings.configuration),
          core({&host.services, &host.vfs, nullptr}, {&logger, 0, settings.display.refreshRate == 0, settings.display},
               renderer::readOptions(configuration)) {}
    ~TestRooms() { devicehooks::reset(); }

    // Takes longer than all the rest, so only those who need caches open them.
    void openCaches() {
        shaders.openCaches([&] { textures.makeMovingTools(); });
    }

    // A world without anything. Code that calls it includes "scene/scene.h": most tests do without.
    template <typename Scene = renderer::CScene>
    ReleasePtr<Scene> createScene() {
        return ReleasePtr<Scene>(static_cast<Scene*>(scenes.createScene()));
    }

    std::vector<std::string> takeCalls() { return devicehooks::takeCalls(core.device()); }

    TestFolderHost host;
    host::Logger logger{LogLevel::error};
    CXmlParser parser;
    IXmlReaderNode& configuration = *parser.getRoot();

    renderer::Core core;
    renderer::Shaders shaders{core};
    renderer::Textures textures{core, shaders, configuration};
    renderer::Overlay overlay{core, textures};
    renderer::Lighting lighting{shaders, textures};
    renderer::Effects effects{core, shaders, textures};
    renderer::Scenes scenes{effects};
    renderer::Particles particles{scenes};
    renderer::Geometry geometry{scenes, particles};
    renderer::Detailed detailed{geometry};

private:
    static TestFolderHost::Files filesOf(const Settings& settings) {
        TestFolderHost::Files files = settings.files;
        if (settings.content.empty())
            files.merge(TestFolderHost::Files{{"effect/iclibrary.xml", "<Nodes/>"},
                                              {"effect/library.xml", "<Effects Revision='1'/>"},
                                              {"effect/static.xml", "<Shaders/>"},
                                              {"tex/library.xml", "<Textures/>"},
                                              {"tex/procedural.xml", "<textures/>"}});
        return files;
    }
};
