#include "host/module.h"

#include <stdexcept>

namespace host {

Module::Module(const std::filesystem::path& path) {
    std::string reason;
    library_ = platform::SharedLibrary(path, &reason, platform::SharedLibrary::Unloading::never);
    if (!library_) throw std::runtime_error(reason);
    const auto createFactory = reinterpret_cast<renderer::IFactory* (*)()>(library_.find("_createFactory"));
    if (!createFactory) throw std::runtime_error(path.string() + " is no renderer");
    factory_ = createFactory();
}

}  // namespace host
