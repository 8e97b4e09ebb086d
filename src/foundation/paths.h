#pragma once

#include "norvane/base.h"

#include <string_view>
#include <vector>

// Virtual paths: with "/" or "\" between their parts, as data files write them and the host's file system takes them.
// For files of the machine there is std::filesystem.

// A file seen from a folder, whatever separators it begins with: "tex/a.dds" for "tex/old" and "..\a.dds". Nothing
// climbs above the start of the path: "../../x" seen from "tex" is "x".
WText combinePath(std::u16string_view folder, std::u16string_view file);

// What stands before the last separator; empty without one.
WText getParentFolder(std::u16string_view path);

WText getFileName(std::u16string_view path);
WText makeFileTitle(std::u16string_view path);  // the file's name without its extension

// The names between the separators, leaving out empty ones.
std::vector<std::u16string_view> splitPath(std::u16string_view path);
