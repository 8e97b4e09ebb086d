/*
 * Asks the system for two things: the size of the video memory, read from files below the given
 * folder, and random bytes from the kernel.
 */
#include <system.h>

#include <sys/random.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <fstream>

namespace platform {

namespace fs = std::filesystem;

std::string displayMemoryText(const fs::path& adapters) {
    std::vector<fs::path> files;
    std::error_code error;
    for (const fs::directory_entry& adapter : fs::directory_iterator(adapters, error)) {
        files.push_back(adapter.path() / "device/mem_info_vram_total");
    }
    // The order of a directory listing is unspecified; sorting makes the same adapter win each
    // time.
    std::ranges::sort(files);
    for (const fs::path& file : files) {
        uint64_t bytes = 0;
        // An entry without this file, or without a number in it, is passed over.
        if (!(std::ifstream(file) >> bytes)) continue;
        char text[32];
        // 8589934592 bytes become "8192.0 MB".
        const auto [end, failure] =
            std::to_chars(text, std::end(text), static_cast<double>(bytes) / (1 << 20), std::chars_format::fixed, 1);
        return std::string(text, end) + " MB";
    }
    return {};
}

bool randomBytes(void* data, size_t size) {
    char* next = static_cast<char*>(data);
    while (size > 0) {
        // The kernel may deliver less than asked, or be interrupted by a signal, so the loop goes
        // on with the rest.
        const ssize_t got = getrandom(next, size, 0);
        if (got < 0 && errno != EINTR) return false;
        if (got < 0) continue;
        next += got;
        size -= static_cast<size_t>(got);
    }
    return true;
}

}  // namespace platform
