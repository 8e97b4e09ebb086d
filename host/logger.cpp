/*
 * Keeps each line before it decides about printing, so contains also finds lines below the level
 * that reaches the error stream.
 */
#include "host/logger.h"

#include <algorithm>
#include <cstdio>

namespace host {

void Logger::log(const char* text, LogLevel level) {
    lines_.push_back({text, level});
    if (level >= printFrom_) std::fprintf(stderr, "%s\n", text);
}

bool Logger::contains(std::string_view text) const {
    return std::ranges::any_of(lines_, [&](const Line& line) { return line.text.find(text) != std::string::npos; });
}

}  // namespace host
