#include <system.h>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace platform {

namespace fs = std::filesystem;

fs::path nativePath(std::u16string_view path) {
    std::string name = toUtf8(path);
    std::ranges::replace(name, '\\', '/');
    return name;
}

fs::path programFolder() {
    return fs::read_symlink("/proc/self/exe").parent_path();
}

fs::path findProgramFile(std::string_view name) {
    std::string relative(name);
    std::ranges::replace(relative, '\\', '/');
    const fs::path given = programFolder() / relative;
    for (const fs::path& path :
         {given, fs::path(given).replace_extension(".so"), fs::path(given).replace_extension()}) {
        std::error_code ignored;
        if (fs::is_regular_file(path, ignored)) return path;
    }
    return {};
}

fs::path unfinishedFile(const fs::path& file) {
    uint64_t number = 0;
    randomBytes(&number, sizeof number);
    return fs::path(file) += "." + std::to_string(number) + ".new";
}

// Network file systems lock a file only for who may write to it. Folders are open for reading alone.
FileLock::FileLock(const fs::path& path) : file_(open(path.c_str(), O_RDWR | O_CLOEXEC)) {
    if (file_ < 0) file_ = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    while (file_ >= 0 && flock(file_, LOCK_EX) != 0 && errno == EINTR) {
    }
}

FileLock::~FileLock() {
    if (file_ < 0) return;
    flock(file_, LOCK_UN);  // closing is not enough when the host has forked meanwhile: the child has the file open too
    close(file_);
}

}  // namespace platform
