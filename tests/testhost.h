#pragma once

#include "folders.h"
#include "foundation/text.h"
#include "host/host.h"
#include "module/factory.h"
#include "module/renderer.h"
#include "scratch.h"

#include <devicehooks.h>

using TestRendererPtr = ReleasePtr<renderer::IRenderer>;

// A host with the sample data and a cache of its own, which opens whole renderers: on the device that records, unless
// its configuration says otherwise.
class TestHost : public host::Host {
public:
    explicit TestHost(std::u16string_view configuration = u"<renderer><NullDev/></renderer>")
        : Host(sampleDataFolder, scratchFolder(), wideToUtf8(configuration)) {}
    ~TestHost() { devicehooks::reset(); }

    // Null when it cannot start; `failure` then says why.
    TestRendererPtr createRenderer(const renderer::DisplaySettings& display = {.width = 64, .height = 48}) {
        return Host::createRenderer(renderer::factory(), display);
    }
    std::string failure() const { return sink.lastText(); }

    static IDirect3DDevice9* device(renderer::IRenderer& renderer) {
        return static_cast<renderer::CRenderer&>(renderer).core().device();
    }
};
