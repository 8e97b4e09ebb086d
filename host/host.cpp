#include "host/host.h"

#include "foundation/xmlparser.h"

namespace host {

Host::Host(const std::filesystem::path& data, const std::filesystem::path& user, std::string_view configuration)
    : files(data, user), configuration_(std::make_unique<CXmlParser>(configuration)) {}

Host::~Host() = default;

ReleasePtr<renderer::IRenderer> Host::createRenderer(renderer::IFactory& factory,
                                                     const renderer::DisplaySettings& display, uint32_t window,
                                                     bool windowed) {
    return owned(factory.createRenderer(&services, &logger, &files, nullptr, window, windowed, display,
                                        configuration_->getRoot(), &sink));
}

}  // namespace host
