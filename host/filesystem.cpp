/*
 * Maps the renderer's UTF-16 paths onto one real folder. Each operation on a path first goes
 * through locate, which finds its names one after the other and yields nothing if the path leads
 * out; the result then goes to LoadedFile, OpenFile or std::filesystem. The constructor throws
 * when there is no folder, while a path that leads out is answered with null or false. The folder
 * is made canonical once, and staysInside relies on that.
 */
#include "host/filesystem.h"

#include "host/file.h"

#include <system.h>

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

namespace host {

namespace fs = std::filesystem;

namespace {

std::u16string foldCase(std::u16string name) {
    std::ranges::transform(name, name.begin(), platform::foldCase);
    return name;
}

// The names in a folder, in a stable order.
std::vector<std::string> namesIn(const fs::path& folder) {
    std::vector<std::string> names;
    std::error_code ignored;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, ignored)) {
        names.push_back(entry.path().filename());
    }
    // The iterator's order is unspecified. Sorted, findEntry picks the same one of "A.tga" and
    // "a.tga" each time: the first, as capitals come earlier.
    std::ranges::sort(names);
    return names;
}

// The entry of a folder that a name means: the one spelled so, or the first that differs only in letter case.
fs::path findEntry(const fs::path& folder, const std::string& name) {
    std::error_code ignored;
    // symlink_status does not follow links, so one whose target is missing is found too, and
    // staysInside can turn it down.
    if (fs::symlink_status(folder / name, ignored).type() != fs::file_type::not_found) return folder / name;
    const std::u16string wanted = foldCase(platform::toUtf16(name));
    for (const std::string& candidate : namesIn(folder)) {
        if (foldCase(platform::toUtf16(candidate)) == wanted) return folder / candidate;
    }
    return folder / name;
}

// Whether a name matches a pattern, in which "*" stands for any characters.
bool matches(std::u16string_view name, std::u16string_view pattern) {
    if (pattern.empty()) return name.empty();
    // A star either ends here or takes one character and stays: for "a.tga" and "*.tga" it takes
    // "a", then ends, and ".tga" is compared unit by unit.
    if (pattern[0] == u'*' && matches(name, pattern.substr(1))) return true;
    return !name.empty() && (pattern[0] == u'*' ? matches(name.substr(1), pattern)
                                                : name[0] == pattern[0] && matches(name.substr(1), pattern.substr(1)));
}

// The system's own reason, for people who look at the wrong folder, names it as they wrote it.
fs::path existingFolder(const fs::path& folder) {
    const fs::path path = fs::absolute(folder).lexically_normal();
    std::error_code ignored;
    if (!fs::is_directory(path, ignored)) throw std::runtime_error("There is no folder " + path.string());
    return fs::canonical(path);
}

}  // namespace

FolderFileSystem::FolderFileSystem(const fs::path& folder) : folder_(existingFolder(folder)) {}

// Only the last name is checked for being a link, because locate has checked those before it.
// Whole names are compared: with the folder /g/data, a link to /g/data2/x fails at "data2", though
// the texts begin alike. A link that cannot be resolved counts as outside.
bool FolderFileSystem::staysInside(const fs::path& path) const {
    std::error_code error;
    if (!fs::is_symlink(path, error)) return true;
    const fs::path target = fs::canonical(path, error);
    return !error && std::ranges::mismatch(folder_, target).in1 == folder_.end();
}

std::optional<fs::path> FolderFileSystem::locate(std::u16string_view path) const {
    // Normalizing turns "a/../b" into "b", so a ".." that leads out can only be left at the front.
    const fs::path wanted = platform::nativePath(path).lexically_normal();
    if (wanted.is_absolute() || (!wanted.empty() && *wanted.begin() == "..")) return std::nullopt;
    fs::path found = folder_;
    for (const fs::path& name : wanted) {
        // A final slash leaves an empty name; an empty path means the folder itself.
        if (name.empty() || name == ".") continue;
        found = findEntry(found, name);
        if (!staysInside(found)) return std::nullopt;
    }
    return found;
}

IVfsReader* FolderFileSystem::openReader(const WChar* path) {
    const auto file = locate(path);
    return file ? LoadedFile::open(*file).release() : nullptr;
}

IVfsWriter* FolderFileSystem::openWriter(const WChar* path, bool truncate) {
    const auto file = locate(path);
    return file ? OpenFile::open(*file, truncate ? OpenFile::Mode::replace : OpenFile::Mode::keep).release() : nullptr;
}

IVfsStream* FolderFileSystem::openStream(const WChar* path, bool truncate) {
    const auto file = locate(path);
    return file ? OpenFile::open(*file, truncate ? OpenFile::Mode::truncate : OpenFile::Mode::keep).release() : nullptr;
}

IVfsMemory* FolderFileSystem::openView(const WChar* path) {
    const auto file = locate(path);
    return file ? LoadedFile::open(*file).release() : nullptr;
}

bool FolderFileSystem::exists(const WChar* path) {
    const auto file = locate(path);
    std::error_code error;
    return file && fs::exists(*file, error);
}

IVfsFileList* FolderFileSystem::list(const WChar* folder, const WChar* pattern) {
    const auto path = locate(folder);
    std::error_code error;
    if (!path || !fs::is_directory(*path, error)) return nullptr;
    const std::u16string wanted = foldCase(pattern);
    std::vector<std::u16string> names;
    for (const std::string& entry : namesIn(*path)) {
        std::u16string name = platform::toUtf16(entry);
        // is_regular_file follows links, so a link to a file elsewhere needs the second check.
        const bool isFile = fs::is_regular_file(*path / entry, error) && staysInside(*path / entry);
        if (isFile && matches(foldCase(name), wanted)) names.push_back(std::move(name));
    }
    return new FileList(std::move(names));
}

bool FolderFileSystem::remove(const WChar* path) {
    const auto file = locate(path);
    std::error_code error;
    // fs::remove would also delete an empty folder, hence the test for a file.
    return file && fs::is_regular_file(*file, error) && fs::remove(*file, error);
}

bool FolderFileSystem::getNativePath(const WChar* path, ISafeStringW* nativePath) {
    const auto file = locate(path);
    if (file) nativePath->assign(platform::toUtf16(file->native()).c_str());
    return file.has_value();
}

}  // namespace host
