/*
 * Wraps the dynamic loader: a SharedLibrary owns one handle, looks up symbols through it and
 * closes it at the end, while libraryFolder finds the folder of the library that contains an
 * address.
 */
#include <system.h>

#include <dlfcn.h>

#include <utility>

namespace platform {

std::filesystem::path libraryFolder(const void* address) {
    Dl_info library = {};
    dladdr(address, &library);
    return std::filesystem::canonical(library.dli_fname).parent_path();
}

SharedLibrary::SharedLibrary(const std::filesystem::path& path, std::string* error, Unloading unloading)
    : handle_(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | (unloading == Unloading::never ? RTLD_NODELETE : 0))) {
    if (!handle_ && error) *error = dlerror();
}

SharedLibrary::~SharedLibrary() {
    if (handle_) dlclose(handle_);
}

SharedLibrary::SharedLibrary(SharedLibrary&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}

// The swap leaves our former library with the other object, whose destructor closes it.
SharedLibrary& SharedLibrary::operator=(SharedLibrary&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
}

void* SharedLibrary::find(std::string_view name) const {
    if (!handle_) return nullptr;
    // "Name@8" is looked up as "Name"; without an '@' find gives npos, and substr keeps the whole
    // name.
    const std::string symbol(name.substr(0, name.find('@')));  // no name in a library here can hold that character
    return dlsym(handle_, symbol.c_str());
}

}  // namespace platform
