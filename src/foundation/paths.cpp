/*
 * Takes virtual paths apart and joins them as plain text, without asking any file system. The work
 * is done on views into the caller's strings, and combinePath copies them into a new text at the
 * end. Both separators are understood, but joined paths are written with "/".
 */
#include "foundation/paths.h"

#include <algorithm>

namespace {

constexpr std::u16string_view separators = u"/\\";

}  // namespace

std::vector<std::u16string_view> splitPath(std::u16string_view path) {
    std::vector<std::u16string_view> parts;
    while (!path.empty()) {
        const size_t end = std::min(path.find_first_of(separators), path.size());
        if (end > 0) parts.push_back(path.substr(0, end));
        // Drops the part with its separator; the minimum covers the last part, which has none.
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return parts;
}

WText combinePath(std::u16string_view folder, std::u16string_view file) {
    std::vector<std::u16string_view> parts;
    for (const std::u16string_view path : {folder, file}) {
        for (const std::u16string_view part : splitPath(path)) {
            if (part == u"..") {
                // At the start there is nothing to take away, so ".." is dropped.
                if (!parts.empty()) parts.pop_back();
            } else if (part != u".") {
                parts.push_back(part);
            }
        }
    }

    WText result;
    // Only the folder decides whether the result begins with "/". "/data/fx" with "..\tex/a.dds"
    // gives "/data/tex/a.dds", but an empty folder with "/a" gives "a".
    const bool fromRoot = !folder.empty() && separators.find(folder[0]) != separators.npos;
    for (const std::u16string_view part : parts) {
        if (fromRoot || !result.empty()) result += u'/';
        result += part;
    }
    return result;
}

WText getParentFolder(std::u16string_view path) {
    const size_t last = path.find_last_of(separators);
    // A name behind two backslashes leaves a single one here, which does not count as a folder.
    if (last == path.npos || path.substr(0, last) == u"\\") return {};
    return WText(path.substr(0, last));
}

WText getFileName(std::u16string_view path) {
    // Without a separator npos + 1 wraps to 0, which keeps the whole path.
    return WText(path.substr(path.find_last_of(separators) + 1));
}

WText makeFileTitle(std::u16string_view path) {
    WText name = getFileName(path);
    // Only the last extension goes: "a.b.c" becomes "a.b".
    if (const size_t dot = name.rfind(u'.'); dot != name.npos) name.resize(dot);
    return name;
}
