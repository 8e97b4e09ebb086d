#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct pollfd;

// What the module needs of the operating system and the standard library does not offer.
namespace platform {

// Text

// Between UTF-16 and UTF-8, for whatever leaves the process or enters it. What is no valid text becomes U+FFFD, so that
// neither direction fails.
std::string toUtf8(std::u16string_view text);
std::u16string toUtf16(std::string_view text);

// A letter without regard to its case, in any script, whatever language the process is set to.
char16_t foldCase(char16_t letter);

// Files

// A path as data files write it, with "/" or "\", as a native one.
std::filesystem::path nativePath(std::u16string_view path);

// The folder of the program that runs, not that of a library.
std::filesystem::path programFolder();

// A program or library by the name that data files give it ("Tools\Brenmoc.exe", "Tarvix.dll"): in the program's folder
// as given, then with ".so" in place of its extension, then without one. Empty when there is none.
std::filesystem::path findProgramFile(std::string_view name);

// A file beside another, whose place it takes when its content is complete: whatever happens meanwhile, one of the two
// is there and whole. What a process has left unfinished when it died goes when somebody replaces the same file.
class UnfinishedFile {
public:
    // Makes the file, empty. Where that fails, `finish` will.
    explicit UnfinishedFile(const std::filesystem::path& target);
    ~UnfinishedFile();  // without a successful `finish`, nothing stays
    UnfinishedFile(const UnfinishedFile&) = delete;
    UnfinishedFile& operator=(const UnfinishedFile&) = delete;

    // Where to write to.
    const std::filesystem::path& path() const { return path_; }

    // Call it once the content has been handed to the system. It waits until the disk has it.
    bool finish();

private:
    std::filesystem::path target_;
    std::filesystem::path path_;  // empty once it has taken the other's place
    int file_ = -1;               // locked, which tells others that somebody is at work
};

// Keeps everybody else who asks for the same lock waiting, in this process and in others, for as long as it lives. It
// is that of a file or folder; one that does not exist is not locked.
class FileLock {
public:
    explicit FileLock(const std::filesystem::path& path);
    ~FileLock();
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

private:
    int file_;
};

// Child processes

// A started program. Its standard input and output are pipes where `withPipes` was asked for. Whatever happens to the
// child, this process lives on: a write to a dead child fails, and an ended child is collected.
class ChildProcess {
public:
    // The program is a path, the folder where it runs may be empty for the current one. The child gets the standard
    // streams and no other descriptor of this process. Throws std::runtime_error: "can't create pipes", "can't start
    // process".
    ChildProcess(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                 const std::filesystem::path& folder, bool withPipes);
    ~ChildProcess();  // closes the pipes; a child that still runs is left to run and collected when it ends
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    // Ends a child that still runs after this time, counted from now. Whoever waits for it then goes on.
    void limitTime(std::chrono::milliseconds limit);
    // Bytes taken: all of them, unless the child no longer reads.
    size_t write(const void* data, size_t size);
    // Bytes delivered; 0 at the end.
    size_t read(void* data, size_t size);
    // The child sees the end of its input.
    void closeInput();
    // Closes the pipes, so that the child has nothing left to wait for, and waits for its end. Gives the exit code; -1
    // for a child that a signal ended.
    int wait();

private:
    bool waitForEvent(std::span<pollfd> events);
    void closePipes();

    int input_ = -1;
    int output_ = -1;
    int process_ = -1;
    int ended_ = -1;  // a descriptor that becomes readable when the child ends
    std::optional<std::chrono::steady_clock::time_point> deadline_;
    std::optional<int> exitCode_;
};

// Libraries that are loaded at run time

// The folder of the library, or program, that has this address among its code and constants.
std::filesystem::path libraryFolder(const void* address);

class SharedLibrary {
public:
    // What becomes of the library's code with the object. Only what stays has names in the reports that sanitizers
    // write at the end of the process.
    enum class Unloading { withObject, never };

    // A library that is not there, or cannot be loaded, is empty; `error` then says why.
    explicit SharedLibrary(const std::filesystem::path& path, std::string* error = nullptr,
                           Unloading unloading = Unloading::withObject);
    SharedLibrary() = default;
    ~SharedLibrary();
    SharedLibrary(SharedLibrary&& other) noexcept;
    SharedLibrary& operator=(SharedLibrary&& other) noexcept;

    explicit operator bool() const { return handle_ != nullptr; }

    // The address of an exported function, or null. "_createFactory@0" finds `_createFactory`.
    void* find(std::string_view name) const;

private:
    void* handle_ = nullptr;
};

// Windows and messages

struct WindowSize {
    uint32_t width, height;
};

// The inner size of a window; nothing when there is no such window.
std::optional<WindowSize> windowSize(uint32_t window);

// Shows a warning to the person at the machine, and to the hook when there is one.
void showWarning(std::u16string_view title, std::u16string_view text);
using WarningHook = std::function<void(std::u16string_view title, std::u16string_view text)>;
void setWarningHook(WarningHook hook);

// The rest

// The first display adapter's memory as people write it, "512.0 MB"; empty when it is not known. `adapters` is where
// the kernel describes them.
std::string displayMemoryText(const std::filesystem::path& adapters = "/sys/class/drm");

// False when the system has no random bytes to give.
bool randomBytes(void* data, size_t size);

// Lets the processor fetch what will be read soon, while it does something else. Any address does no harm.
inline void prefetch(const void* address) {
    __builtin_prefetch(address);
}

}  // namespace platform
