#include "host/layeredfilesystem.h"

#include <system.h>

namespace host {

namespace {

// Files and folders alike.
bool holds(IVfs& files, const WChar* path) {
    WText native;
    CSafeStringW holder(native);
    std::error_code ignored;
    return files.getNativePath(path, &holder) && std::filesystem::exists(platform::nativePath(native), ignored);
}

}  // namespace

IVfs& LayeredFileSystem::layerOf(const WChar* path) {
    return holds(user_, path) ? user_ : data_;
}

// What does not exist yet will be written by the user.
bool LayeredFileSystem::getNativePath(const WChar* path, ISafeStringW* nativePath) {
    IVfs& layer = holds(data_, path) && !holds(user_, path) ? static_cast<IVfs&>(data_) : user_;
    return layer.getNativePath(path, nativePath);
}

}  // namespace host
