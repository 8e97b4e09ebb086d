#pragma once

#include <filesystem>

namespace renderer {
struct IFactory;
}

namespace host {

// The renderer's module, as a program finds it at run time. It stays loaded until the program ends.
class Module {
public:
    // The one beside the library that this class belongs to, which is right in a build, in an installation and in a
    // folder to give away.
    Module();
    // Throws std::runtime_error with the system's reason when there is no module at that place.
    explicit Module(const std::filesystem::path& path);

    // Makes renderers. One object for all.
    renderer::IFactory* factory() const { return factory_; }

private:
    renderer::IFactory* factory_ = nullptr;
};

}  // namespace host
