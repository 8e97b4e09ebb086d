#pragma once

#include "norvane/host.h"

#include <string>
#include <vector>

namespace host {

// Keeps the lines that the renderer logs, and prints those from a level on to the error stream.
class Logger final : public ILogger {
public:
    struct Line {
        std::string text;
        LogLevel level;
    };

    static constexpr LogLevel printNothing{~0u};

    explicit Logger(LogLevel printFrom = printNothing) : printFrom_(printFrom) {}

    void* query(uint32_t) override { return nullptr; }
    void log(const char* text, LogLevel level) override;

    const std::vector<Line>& lines() const { return lines_; }
    // Whether a line holds this text.
    bool contains(std::string_view text) const;

private:
    LogLevel printFrom_;
    std::vector<Line> lines_;
};

}  // namespace host
