/*
 * Two figures for textures of 2048 by 2048. The first compresses a computed picture to DXT1, once
 * by a child process that is fed and read through its pipes, once by squish in this process. The
 * second loads a DXT5 file with all its levels through D3DX, and against that reads the same file
 * and uploads the levels to OpenGL by hand. The file lies in the temporary directory for as long
 * as the figure runs.
 */
#include "figure.h"

#include "device/opengl/context.h"
#include "image/imagefile.h"

#include <comptr.h>
#include <d3dx9.h>
#include <epoxy/gl.h>
#include <squish.h>
#include <system.h>
#include <unistd.h>

#include <cmath>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <vector>

namespace {

constexpr uint32_t edge = 2048;

// Soft stripes under fine grain, as photographs have them: blue, green, red and alpha in 8 bits each.
std::vector<uint8_t> makePicture() {
    std::vector<uint8_t> picture(size_t{edge} * edge * 4);
    uint32_t grain = 1;
    for (uint32_t y = 0; y < edge; ++y) {
        for (uint32_t x = 0; x < edge; ++x) {
            uint8_t* pixel = &picture[(size_t{y} * edge + x) * 4];
            for (int c = 0; c < 3; ++c) {
                // The product wraps at 32 bits, which is defined for unsigned numbers, and the
                // fixed start gives the same picture in each run. The upper byte is used because
                // the low bits of such a sequence repeat after a few steps.
                grain = grain * 1664525 + 1013904223;
                const double wave = std::sin(x * 0.01 * (c + 1) + y * 0.017);
                // Needs no clamping: the wave gives 20 to 220 and the grain adds at most 25.5, so
                // the sum stays below 246.
                pixel[c] = static_cast<uint8_t>(120 + 100 * wave + (grain >> 24) / 10.0);
            }
            pixel[3] = 255;
        }
    }
    return picture;
}

// A read may deliver less than was asked for, so this goes on until `size` bytes have come. A read
// of nothing means that no more will follow, and throws instead of looping for ever.
void readAll(platform::ChildProcess& process, void* data, size_t size) {
    for (auto* place = static_cast<uint8_t*>(data); size > 0;) {
        const size_t delivered = process.read(place, size);
        if (delivered == 0) throw std::runtime_error("the tool gave no answer");
        place += delivered;
        size -= delivered;
    }
}

// The name depends on the process number alone: benches that run side by side do not meet, but two
// of these at once in one process would share a file.
struct TemporaryFile {
    explicit TemporaryFile(const std::vector<uint8_t>& content)
        : path(std::filesystem::temp_directory_path() / ("norvane_bench_" + std::to_string(getpid()))) {
        // The stream is a temporary, so it is flushed and closed at the end of this statement,
        // before anybody reads the file.
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<const char*>(content.data()), static_cast<std::streamsize>(content.size()));
    }
    ~TemporaryFile() { std::filesystem::remove(path); }

    const std::filesystem::path path;
};

}  // namespace

// The texture builder's way to DXT, through a program of its own, against the library in this process.
FIGURE("texture.compress", 1.2) {
    const std::vector<uint8_t> picture = makePicture();
    // DXT1 packs 16 pixels, 64 bytes here, into 8.
    std::vector<uint8_t> blocks(picture.size() / 8);
    const auto withTool = [&] {
        // Started anew in each run, so that the start of the process counts as part of the tool's
        // time.
        platform::ChildProcess tool(platform::findProgramFile("Tools\\Brenmoc.exe"), {}, {}, true);
        const uint32_t head[] = {0, edge, edge};
        tool.write(head, sizeof(head));
        tool.write(picture.data(), picture.size());
        uint32_t size = 0;
        readAll(tool, &size, sizeof(size));
        // Must come before the second read, which trusts this size and writes into a buffer of
        // exactly that many bytes.
        if (size != blocks.size()) throw std::runtime_error("the answer has the wrong size");
        readAll(tool, blocks.data(), size);
        tool.wait();
    };
    const auto withLibrary = [&] { squish::CompressImage(picture.data(), edge, edge, blocks.data(), squish::kDxt1); };
    return bench::ratio(withTool, withLibrary, 5);
}

// Loading a compressed texture with all its levels, against reading the file, keeping its bytes and handing them to
// OpenGL.
FIGURE("texture.load", 1.3) {
    const image::Image texels(*image::findPixelFormat(D3DFMT_DXT5), edge, edge, image::fullLevelCount(edge, edge));
    const std::vector<uint8_t> file = writeDds(texels);
    const TemporaryFile path(file);

    const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    D3DPRESENT_PARAMETERS parameters{};
    parameters.BackBufferWidth = parameters.BackBufferHeight = 16;
    parameters.Windowed = TRUE;
    parameters.SwapEffect = D3DSWAPEFFECT_COPY;
    ComPtr<IDirect3DDevice9> device;
    direct3D->CreateDevice(0, D3DDEVTYPE_HAL, 0, 0, &parameters, device.put());
    const auto read = [&] {
        // Left uninitialised, as clearing the bytes just before they are overwritten would add to
        // both times.
        auto bytes = std::make_shared_for_overwrite<uint8_t[]>(file.size());
        std::ifstream(path.path, std::ios::binary)
            .read(reinterpret_cast<char*>(bytes.get()), static_cast<std::streamsize>(file.size()));
        return bytes;
    };
    const auto asTexture = [&] {
        ComPtr<IDirect3DTexture9> texture;
        // The file is read within the argument list and so is timed, as on the other side. Without
        // filters, and with size and level count given, nothing is scaled or generated.
        if (FAILED(D3DXCreateTextureFromFileInMemoryEx(
                device.get(), read(), static_cast<UINT>(file.size()), edge, edge, texels.levels, 0, D3DFMT_UNKNOWN,
                D3DPOOL_MANAGED, D3DX_FILTER_NONE, D3DX_FILTER_NONE, 0, nullptr, nullptr, texture.put()))) {
            throw std::runtime_error("the texture cannot be loaded");
        }
    };

    const auto context = device::opengl::Context::create();
    const auto plain = [&] {
        const device::opengl::Context::Turn turn(*context);
        const auto bytes = read();
        GLuint texture;
        glCreateTextures(GL_TEXTURE_2D, 1, &texture);
        glTextureStorage2D(texture, static_cast<GLsizei>(texels.levels), texels.format->storage, edge, edge);
        // The texels are the end of the file, so the difference of the sizes skips the header,
        // whatever its length.
        const uint8_t* next = bytes.get() + (file.size() - texels.size());
        for (uint32_t level = 0; level < texels.levels; ++level) {
            const auto size = static_cast<GLsizei>(edge >> level);
            // Not simply width times height: DXT5 stores blocks of 4 by 4 pixels in 16 bytes, so
            // the levels of 2 and 1 pixels still take a whole block.
            const auto levelBytes = image::levelSize(*texels.format, edge >> level, edge >> level);
            glCompressedTextureSubImage2D(texture, static_cast<GLint>(level), 0, 0, size, size, texels.format->storage,
                                          static_cast<GLsizei>(levelBytes), next);
            next += levelBytes;
        }
        glDeleteTextures(1, &texture);
    };
    return bench::ratio(asTexture, plain);
}
