#pragma once

#include "host/layeredfilesystem.h"
#include "host/logger.h"
#include "host/owned.h"
#include "host/reports.h"
#include "host/services.h"
#include "norvane/renderer.h"

#include <memory>
#include <string_view>

class CXmlParser;

namespace host {

// The folder of the program that runs, wherever it was started.
std::filesystem::path programFolder();

// Everything that a renderer asks of the program that opens it:
//
//     const host::Module module;
//     host::Host host(host::programFolder() / "data", host::programFolder() / "user");
//     const auto renderer = host.createRenderer(*module.factory(), {.width = 1280, .height = 720}, window);
//
// It must outlive its renderers.
class Host {
public:
    // The renderer reads its content from `data` and writes into `user`, for one its caches; that folder is made when
    // it is missing. A tool that makes content gives the same one twice. A game that comes with the shaders of its
    // tools has them in `data/cache`: a user who has no `cache` yet gets a copy. Throws std::runtime_error without
    // content. The configuration is the XML text of its options, see `IFactory::createRenderer`.
    Host(const std::filesystem::path& data, const std::filesystem::path& user,
         std::string_view configuration = "<renderer/>");
    ~Host();

    // Null when the renderer cannot start: `sink.lastText()` then says why, and the log where to look.
    ReleasePtr<renderer::IRenderer> createRenderer(renderer::IFactory& factory,
                                                   const renderer::DisplaySettings& display, uint32_t window = 0,
                                                   bool windowed = true);

    Logger logger{LogLevel::error};
    ErrorSink sink;
    LayeredFileSystem files;
    HostServices services{&logger};

private:
    std::unique_ptr<CXmlParser> configuration_;
};

}  // namespace host
