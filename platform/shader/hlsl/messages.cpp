/*
 * Collects messages as lines of text and, for an error, ends the compilation by throwing once its
 * line is stored. A place holds an index into the file list, so a file must be added before
 * anything is reported, even by limit, which falls back on file 0.
 */
#include "shader/hlsl/messages.h"

#include <algorithm>

namespace shader::hlsl {

namespace {

constexpr int mostWarnings = 100;

}  // namespace

uint16_t Messages::addFile(std::string_view name) {
    const auto found = std::ranges::find(files_, name);
    if (found != files_.end()) return static_cast<uint16_t>(found - files_.begin());
    // With 65535 names held, each further new one is reported as file 0.
    if (files_.size() == UINT16_MAX) return 0;
    files_.emplace_back(name);
    return static_cast<uint16_t>(files_.size() - 1);
}

void Messages::error(Place place, const std::string& text) {
    add(place, "error", text);
    throw CompileFailure{CompileFailure::Reason::Text};
}

void Messages::limit(const std::string& text, CompileFailure::Reason reason) {
    add(whole_, "error", text);
    throw CompileFailure{reason};
}

void Messages::warning(Place place, const std::string& text) {
    // From the 101st on, warnings are counted but not written.
    if (++warnings_ <= mostWarnings) add(place, "warning", text);
}

void Messages::add(Place place, std::string_view kind, std::string_view text) {
    text_ += files_[place.file];
    text_ += '(';
    text_ += std::to_string(place.line);
    text_ += ',';
    text_ += std::to_string(place.column);
    text_ += "): ";
    text_ += kind;
    text_ += ": ";
    text_ += text;
    text_ += '\n';
}

}  // namespace shader::hlsl
