#pragma once

#include "foundation/streams.h"
#include "foundation/text.h"
#include "host/owned.h"
#include "image/png.h"

#include <stdexcept>
#include <string>

// A PNG file of a data folder, which somebody has painted.
inline image::Picture readPicture(IVfs& files, const std::string& path) {
    const auto file = host::owned(files.openReader(utf8ToWide(path).c_str()));
    if (!file) throw std::runtime_error("there is no picture " + path);
    const std::string bytes = fileToMemory(*file);
    return image::readPng({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}
