#pragma once

#include "core/renderer.h"
#include "foundation/text.h"
#include "foundation/xmlparser.h"
#include "host/layeredfilesystem.h"
#include "host/logger.h"
#include "host/reports.h"
#include "host/services.h"
#include "module/factory.h"
#include "scratch.h"

#include <devicehooks.h>

using TestRendererPtr = std::unique_ptr<renderer::IRenderer, ReleaseGeneric>;

// A host with the sample data and a cache of its own, which opens whole renderers: on the device that records, unless
// its configuration says otherwise.
class TestHost {
public:
    explicit TestHost(std::u16string_view configuration = u"<renderer><NullDev/></renderer>")
        : files(SAMPLE_DATA, scratchFolder()), services(&logger), configuration_(wideToUtf8(configuration)) {}
    ~TestHost() { devicehooks::reset(); }

    // Null when it cannot start; `failure` then says why.
    TestRendererPtr createRenderer(const renderer::DisplaySettings& display = {.width = 64, .height = 48}) {
        return TestRendererPtr(renderer::factory().createRenderer(&services, &logger, &files, nullptr, 0, true, display,
                                                                  configuration_.getRoot(), &sink));
    }
    std::string failure() const { return sink.texts.empty() ? "" : wideToUtf8(sink.texts.back()); }

    static IDirect3DDevice9* device(renderer::IRenderer& renderer) {
        return static_cast<renderer::CRenderer&>(renderer).device();
    }

    host::Logger logger{3};
    host::ErrorSink sink;
    host::LayeredFileSystem files;
    host::HostServices services;

private:
    CXmlParser configuration_;
};
