#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <string_view>

// Remembers what things were made of, so that only what has changed is made again.
class Journal {
public:
    // A file, which need not exist yet.
    explicit Journal(std::filesystem::path file);

    static uint32_t hash(std::string_view source);
    uint32_t sourceOf(const std::string& name) const;  // its hash; 0 when it was never made
    // Written at once, for whoever stops the program here.
    void note(const std::string& name, uint32_t source);
    // Drops all for which `isGone` is true: it gets the name.
    template <typename Test>
    void forget(Test isGone) {
        if (std::erase_if(sources_, [&](const auto& entry) { return isGone(entry.first); })) write();
    }

private:
    void write() const;

    std::filesystem::path file_;
    std::map<std::string, uint32_t> sources_;
};
