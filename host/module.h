#pragma once

#include <system.h>

namespace renderer {
struct IFactory;
}

namespace host {

// The renderer's module, as a program finds it at run time.
class Module {
public:
    // Throws std::runtime_error with the system's reason when there is no module at that place.
    explicit Module(const std::filesystem::path& path = platform::programFolder() / "Norvane.so");

    // Makes renderers. One object, which lives as long as the module.
    renderer::IFactory* factory() const { return factory_; }

private:
    platform::SharedLibrary library_;
    renderer::IFactory* factory_ = nullptr;
};

}  // namespace host
