#include "host/host.h"

#include "foundation/xmlparser.h"

namespace host {

namespace {

// Without content somebody is in the wrong place, and nothing is left behind there.
const std::filesystem::path& madeUserFolder(const std::filesystem::path& data, const std::filesystem::path& user) {
    if (std::filesystem::is_directory(data)) std::filesystem::create_directories(user);
    return user;
}

}  // namespace

Host::Host(const std::filesystem::path& data, const std::filesystem::path& user, std::string_view configuration)
    : files(data, madeUserFolder(data, user)), configuration_(std::make_unique<CXmlParser>(configuration)) {}

Host::~Host() = default;

ReleasePtr<renderer::IRenderer> Host::createRenderer(renderer::IFactory& factory,
                                                     const renderer::DisplaySettings& display, uint32_t window,
                                                     bool windowed) {
    auto renderer = owned(factory.createRenderer(&services, &logger, &files, nullptr, window, windowed, display,
                                                 configuration_->getRoot(), &sink));
    if (!renderer) {
        const std::string user = files.userFolder().string(), data = files.dataFolder().string();
        logger.log(("The renderer looks for its files in " + user + ", then in " + data).c_str(), LogLevel::error);
    }
    return renderer;
}

}  // namespace host
