#pragma once

#include "image/image.h"

#include <d3dx9.h>

#include <filesystem>
#include <functional>
#include <span>
#include <vector>

// Reading and writing of image files. Every file may be hostile: nothing is allocated for a picture that cannot be in
// it. What is wrong with a file arrives as std::runtime_error.
namespace image {

// The content of a file. With `memory`, which holds it, an image that lies in the file as textures do keeps that
// memory; otherwise it gets its own.
struct FileContent {
    std::span<const uint8_t> bytes;
    std::shared_ptr<uint8_t[]> memory;
};

FileContent loadFile(const std::filesystem::path& path);

// A file whose beginning has been understood, and the way to its picture, which can be gone once and may still fail.
// The content must live on until then. Only DDS files have levels that can be left out.
struct ImageFile {
    D3DXIMAGE_INFO info;
    std::function<Image(uint32_t skippedLevels)> read;
};

ImageFile openImage(const FileContent& content);

std::vector<uint8_t> writeDds(const Image& image);
// The top level of the first face, in 8 bits a channel.
std::vector<uint8_t> writePng(const Image& image);

}  // namespace image
