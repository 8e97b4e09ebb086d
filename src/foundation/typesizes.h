#pragma once

#include <set>
#include <string>

// How much memory objects of notable classes take, one line a class: the renderer logs it when it starts. Lines are
// added by static initialisers, so the set is made on first use.
inline std::set<std::string>& typeSizeRegistry() {
    static std::set<std::string> lines;
    return lines;
}

inline void reportTypeSize(const std::string& name, size_t size) {
    typeSizeRegistry().insert("Size of " + name + ": " + std::to_string(size) + " bytes");
}
