/*
 * Maps names to hashes of what they were made from, and mirrors the map in a text file that is
 * read once and rewritten whole on a change.
 */
#include "journal.h"

#include "foundation/hashes.h"
#include "foundation/streams.h"
#include "foundation/values.h"

#include <fstream>

// Each line is a hash, and the name behind it.
Journal::Journal(std::filesystem::path file) : file_(std::move(file)) {
    // A missing file fails the first read and leaves the map empty.
    std::ifstream stream(file_);
    // Names run to the line's end and may contain spaces.
    std::string hash, name;
    while (stream >> hash && std::getline(stream >> std::ws, name)) parseHex(hash, sources_[name]);
}

uint32_t Journal::hash(std::string_view source) {
    return superFastHash(static_cast<uint32_t>(source.size()), source.data(), source.size());
}

uint32_t Journal::sourceOf(const std::string& name) const {
    const auto found = sources_.find(name);
    return found == sources_.end() ? 0 : found->second;
}

void Journal::note(const std::string& name, uint32_t source) {
    sources_[name] = source;
    write();
}

void Journal::write() const {
    std::string text;
    for (const auto& [known, hash] : sources_) text += toHex(hash) + ' ' + known + '\n';
    memoryToFile(file_.u16string(), text);
}
