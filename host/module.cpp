/*
 * Finds the renderer's library at run time and keeps the factory that it makes.
 */
#include "host/module.h"

#include <system.h>

#include <stdexcept>

namespace host {

namespace {

const char ownLibrary = 0;  // has an address there

}  // namespace

Module::Module() : Module(platform::libraryFolder(&ownLibrary) / "Norvane.so") {}

Module::Module(const std::filesystem::path& path) {
    std::string reason;
    // This object ends with the constructor, so the library must stay loaded, or factory_ would
    // lead into code that is gone.
    const platform::SharedLibrary library(path, &reason, platform::SharedLibrary::Unloading::never);
    if (!library) throw std::runtime_error(reason);
    const auto createFactory = reinterpret_cast<renderer::IFactory* (*)()>(library.find("_createFactory"));
    if (!createFactory) throw std::runtime_error(path.string() + " is no renderer");
    factory_ = createFactory();
}

}  // namespace host
