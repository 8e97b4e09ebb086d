#include <system.h>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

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

namespace {

// Gives up the lock on a file, and the file. Closing is not enough when the host has forked meanwhile: the child has
// the file open too.
void unlock(int file) {
    if (file < 0) return;
    flock(file, LOCK_UN);
    close(file);
}

constexpr std::string_view unfinishedEnding = ".new";

// Whether a file is called as UnfinishedFile calls those beside `target`: "target.123.new".
bool isUnfinished(const fs::path& file, const fs::path& target) {
    const std::string name = file.filename(), start = target.filename().string() + ".";
    if (!name.starts_with(start)) return false;
    const size_t end = name.find_first_not_of("0123456789", start.size());
    return end != name.npos && end > start.size() && name.substr(end) == unfinishedEnding;
}

// Nobody holds the lock of a process that died.
void removeAbandoned(const fs::path& target) {
    std::error_code error;
    const fs::path folder = target.has_parent_path() ? target.parent_path() : ".";
    std::vector<fs::path> found;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        if (isUnfinished(entry->path(), target)) found.push_back(entry->path());
    }
    for (const fs::path& path : found) {
        const int file = open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
        if (file < 0) continue;
        if (flock(file, LOCK_EX | LOCK_NB) == 0) fs::remove(path, error);
        unlock(file);
    }
}

bool isRemoved(int file) {
    struct stat status;
    return fstat(file, &status) == 0 && status.st_nlink == 0;
}

}  // namespace

UnfinishedFile::UnfinishedFile(const fs::path& target) : target_(target) {
    removeAbandoned(target);
    for (;;) {
        uint64_t number = 0;
        randomBytes(&number, sizeof number);
        path_ = fs::path(target) += "." + std::to_string(number) + std::string(unfinishedEnding);
        file_ = open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (file_ < 0) return;
        flock(file_, LOCK_EX);
        if (!isRemoved(file_)) return;
        unlock(file_);  // somebody else took it for abandoned before it was locked
    }
}

UnfinishedFile::~UnfinishedFile() {
    std::error_code ignored;
    if (!path_.empty()) fs::remove(path_, ignored);
    unlock(file_);
}

// Some file systems rename at once and write later: without waiting, a power cut would leave an empty file.
bool UnfinishedFile::finish() {
    if (file_ < 0 || fsync(file_) != 0) return false;
    std::error_code error;
    fs::rename(path_, target_, error);
    if (error) return false;
    path_.clear();
    unlock(std::exchange(file_, -1));
    return true;
}

// Network file systems lock a file only for whoever may write to it. Folders are open for reading alone.
FileLock::FileLock(const fs::path& path) : file_(open(path.c_str(), O_RDWR | O_CLOEXEC)) {
    if (file_ < 0) file_ = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    while (file_ >= 0 && flock(file_, LOCK_EX) != 0 && errno == EINTR) {
    }
}

FileLock::~FileLock() {
    unlock(file_);
}

}  // namespace platform
