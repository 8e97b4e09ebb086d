/*
 * Chooses for a path which of two folders answers. Reading goes through layerOf, which takes the
 * user's folder if the path exists there or lies in the cache, and the data otherwise; list merges
 * what both folders hold.
 */
#include "host/layeredfilesystem.h"

#include "host/owned.h"

#include <system.h>

#include <algorithm>

namespace host {

namespace {

// Files and folders alike.
bool holds(IVfs& files, const WChar* path) {
    WText native;
    CSafeStringW holder(native);
    std::error_code ignored;
    // getNativePath succeeds for names that do not exist as well, so existence is checked apart.
    return files.getNativePath(path, &holder) && std::filesystem::exists(platform::nativePath(native), ignored);
}

bool isInCache(const WChar* path) {
    // Normalized first: "x/../Cache/a" is in the cache, "cached/a" is not.
    const std::filesystem::path normal = platform::nativePath(path).lexically_normal();
    const WText folder = normal.empty() ? WText() : platform::toUtf16(normal.begin()->native());
    return std::ranges::equal(folder, std::u16string_view(u"cache"), {}, platform::foldCase);
}

}  // namespace

IVfs& LayeredFileSystem::layerOf(const WChar* path) {
    return isInCache(path) || holds(user_, path) ? user_ : data_;
}

// What does not exist yet will be written by the user.
bool LayeredFileSystem::getNativePath(const WChar* path, ISafeStringW* nativePath) {
    IVfs& layer = layerOf(path);
    // layerOf names the data when neither layer has the path; the second look sends that case to
    // the user's folder.
    return (holds(layer, path) ? layer : user_).getNativePath(path, nativePath);
}

// The files of both layers, each once.
IVfsFileList* LayeredFileSystem::list(const WChar* folder, const WChar* pattern) {
    const ReleasePtr<IVfsFileList> lists[] = {owned(user_.list(folder, pattern)),
                                              owned(isInCache(folder) ? nullptr : data_.list(folder, pattern))};
    if (!lists[0] && !lists[1]) return nullptr;
    std::vector<WText> names;
    for (const ReleasePtr<IVfsFileList>& list : lists) {
        for (uint32_t i = 0; list && i < list->count(); ++i) {
            WText name;
            CSafeStringW holder(name);
            list->getName(i, &holder);
            // Names of the user's own list are not checked, or they would hide themselves.
            const bool hidden = list == lists[1] && user_.exists((WText(folder) + u"/" + name).c_str());
            if (!hidden) names.push_back(std::move(name));
        }
    }
    std::ranges::sort(names);
    return new FileList(std::move(names));
}

}  // namespace host
