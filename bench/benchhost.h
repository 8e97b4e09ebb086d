#pragma once

#include "host/host.h"
#include "module/factory.h"
#include "module/renderer.h"

#include <stdexcept>

// A host whose renderers draw with OpenGL, unless the configuration says otherwise. Their caches stay from one run to
// the next.
class BenchHost : public host::Host {
public:
    explicit BenchHost(std::string_view configuration = "<renderer/>")
        : Host(SAMPLE_DATA, cacheFolder(), configuration) {}

    ReleasePtr<renderer::IRenderer> open(uint32_t width = 64, uint32_t height = 64) {
        auto renderer = createRenderer(renderer::factory(), {.width = width, .height = height});
        if (!renderer) throw std::runtime_error(sink.lastText());
        return renderer;
    }

private:
    static std::filesystem::path cacheFolder() {
        std::filesystem::create_directories(USER_FOLDER);
        return USER_FOLDER;
    }
};

// Waits until everything is drawn. Within a scene, where it costs no change of OpenGL's context each time that it asks.
inline void finish(IDirect3DDevice9& device) {
    ComPtr<IDirect3DQuery9> query;
    device.CreateQuery(D3DQUERYTYPE_EVENT, query.put());
    query->Issue(D3DISSUE_END);
    while (query->GetData(nullptr, 0, D3DGETDATA_FLUSH) == S_FALSE) {
    }
}
