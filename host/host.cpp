#include "host/host.h"

#include "foundation/xmlparser.h"

#include <system.h>

namespace host {

namespace fs = std::filesystem;

namespace {

// Whole or not at all. Without them the renderer compiles what it needs, so nothing here is an error.
void copyShaders(const fs::path& data, const fs::path& user) {
    const platform::FileLock lock(user);  // somebody may start the game twice
    const fs::path unfinished = user / "cache.new";
    try {
        if (fs::exists(user / "cache") || !fs::is_directory(data / "cache")) return;
        fs::remove_all(unfinished);
        fs::create_directory(unfinished);
        for (const fs::directory_entry& file : fs::directory_iterator(data / "cache")) {
            const fs::path copy = unfinished / file.path().filename();
            fs::copy_file(file, copy);
            fs::permissions(copy, fs::perms::owner_write, fs::perm_options::add);  // installed files often lack it
        }
        fs::rename(unfinished, user / "cache");
    } catch (const fs::filesystem_error&) {
        std::error_code ignored;
        fs::remove_all(unfinished, ignored);
    }
}

// Without content somebody is in the wrong place, and nothing is left behind there.
const fs::path& madeUserFolder(const fs::path& data, const fs::path& user) {
    if (fs::is_directory(data)) {
        fs::create_directories(user);
        copyShaders(data, user);
    }
    return user;
}

}  // namespace

fs::path programFolder() {
    return platform::programFolder();
}

Host::Host(const fs::path& data, const fs::path& user, std::string_view configuration)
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
