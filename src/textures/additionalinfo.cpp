// What tools show of a texture's file.

#include "core/formatinfo.h"
#include "foundation/errors.h"
#include "textures/libraryfiles.h"
#include "textures/texelinfo.h"
#include "textures/texturedata.h"
#include "textures/texturelibrary.h"
#include "textures/texturemanager.h"

#include <d3dx9.h>
#include <algorithm>
#include <cstring>

namespace renderer {

namespace {

// Holds the answers that flat, cube and animated textures have in common; `Interface` is the one
// of the three that a derived class implements. All values are fixed at construction, so asking
// for them doesn't open the file again.
template <typename Interface>
class CAdditionalInfo : public Interface {
public:
    CAdditionalInfo(std::string_view fileFormat, std::string_view formatName, uint32_t levels, uint32_t memorySize)
        : fileFormat_(fileFormat), formatName_(formatName), levels_(levels), memorySize_(memorySize) {}

    // Answers to the id of the common interface and to that of the derived one. Any other number
    // gives null, which lets a tool find out which kind of texture it holds.
    void* query(uint32_t wanted) override {
        return wanted == ITexAdditionalInfo::id || wanted == Interface::id ? this : nullptr;
    }
    void getFileFormat(ISafeString* name) override { name->assign(fileFormat_.c_str()); }
    void getFormatName(ISafeString* name) override { name->assign(formatName_.c_str()); }
    uint32_t getLevelCount() override { return levels_; }
    uint32_t getMemorySize() override { return memorySize_; }

private:
    std::string fileFormat_, formatName_;
    uint32_t levels_, memorySize_;
};

class CAdditionalInfo2D final : public CAdditionalInfo<ITexAdditionalInfo2D> {
public:
    // The numbers come from the header of the file, not from the texture on the device. The memory
    // size covers the whole chain of `MipLevels` levels, not just the largest one. The link and
    // the identifier are kept because texels are fetched only when somebody asks for them.
    CAdditionalInfo2D(const D3DXIMAGE_INFO& image, TextureLibraryLink library, uint64_t identifier)
        : CAdditionalInfo(image::imageFileFormatName(image.ImageFileFormat), renderer::formatName(image.Format),
                          image.MipLevels, getMipChainSize(image.Format, image.Width, image.Height, image.MipLevels)),
          library_(std::move(library)),
          identifier_(identifier),
          width_(image.Width),
          height_(image.Height) {}

    uint32_t getWidth() override { return width_; }
    uint32_t getHeight() override { return height_; }
    // The texture may be smaller than its file, and is another one when it was replaced.
    void readTexels(float* texels) override { readTexelsResized(texels, width_, height_); }
    void readTexelsResized(float* texels, uint32_t width, uint32_t height) override;

private:
    // What this points to may be null, so it is tested before the library is used.
    TextureLibraryLink library_;
    uint64_t identifier_;
    uint32_t width_, height_;
};

// Fills `texels` with four floats a texel, row after row without gaps. The caller provides room
// for 4 * width * height floats: a picture of 8 by 2 texels needs 64.
void CAdditionalInfo2D::readTexelsResized(float* texels, uint32_t width, uint32_t height) {
    // Zeros come first because the early returns below report no error: without a library, texture
    // data or surfaces the caller gets transparent black instead of whatever was in its memory.
    // `size_t{4}` stands first so that the product is formed in size_t.
    std::fill_n(texels, size_t{4} * width * height, 0.0f);
    const auto data = *library_ ? (*library_)->getTextureData(identifier_) : nullptr;
    if (!data) return;
    // At equal size the texels are copied as they are, with no surfaces and no filter.
    if (data->width() == width && data->height() == height) {
        std::memcpy(texels, data->texels().data(), data->texels().size() * sizeof(ColorRGBA));
        return;
    }

    // `data` can only be set when the library was there, so the link needs no second test.
    RendererDevice& device = (*library_)->textures().core();
    // Scratch surfaces can be locked and are never drawn with. The pointer stays null if creation
    // fails, which the test before the first lock relies on.
    const auto create = [&](UINT columns, UINT rows, unsigned line) {
        ComPtr<IDirect3DSurface9> surface;
        device.createWithRecovery(RendererDevice::Recovery::retry, {"texturelibrary", line}, [&] {
            return device.device()->CreateOffscreenPlainSurface(columns, rows, D3DFMT_A32B32G32R32F, D3DPOOL_SCRATCH,
                                                                surface.put(), nullptr);
        });
        return surface;
    };
    const ComPtr<IDirect3DSurface9> source = create(data->width(), data->height(), 200);
    const ComPtr<IDirect3DSurface9> scaled = create(width, height, 210);
    D3DLOCKED_RECT locked;
    if (!source || !scaled || FAILED(source->LockRect(&locked, nullptr, 0))) return;
    // Rows are copied one by one, since the pitch of a locked surface may be larger than the bytes
    // of its texels.
    for (size_t row = 0; row < data->height(); ++row)
        std::memcpy(static_cast<char*>(locked.pBits) + row * locked.Pitch, &data->texels()[row * data->width()],
                    data->width() * sizeof(ColorRGBA));
    source->UnlockRect();
    // The null rectangles mean the whole of both surfaces. The source has to be unlocked before
    // this call, and the result can be locked only after it.
    if (FAILED(D3DXLoadSurfaceFromSurface(scaled.get(), nullptr, nullptr, source.get(), nullptr, nullptr,
                                          D3DX_FILTER_TRIANGLE, 0)) ||
        FAILED(scaled->LockRect(&locked, nullptr, D3DLOCK_READONLY)))
        return;
    // The target has no padding, so row 3 of a picture 8 wide begins at float 4 * 3 * 8 = 96,
    // while the surface is stepped through by its pitch.
    for (size_t row = 0; row < height; ++row)
        std::memcpy(texels + 4 * row * width, static_cast<const char*>(locked.pBits) + row * locked.Pitch,
                    width * sizeof(ColorRGBA));
    scaled->UnlockRect();
}

class CAdditionalInfoCube final : public CAdditionalInfo<ITexAdditionalInfoCube> {
public:
    // Faces are square, so the width serves as height too. The chain of one face counts six times:
    // 1000 bytes a face are reported as 6000.
    explicit CAdditionalInfoCube(const D3DXIMAGE_INFO& image)
        : CAdditionalInfo(image::imageFileFormatName(image.ImageFileFormat), renderer::formatName(image.Format),
                          image.MipLevels,
                          6 * getMipChainSize(image.Format, image.Width, image.Width, image.MipLevels)),
          width_(image.Width) {}

    uint32_t getWidth() override { return width_; }

private:
    uint32_t width_;
};

class CAdditionalInfoAnim final : public CAdditionalInfo<ITexAdditionalInfoAnim> {
public:
    // An animation reports 0 levels. Its memory size is handed in, because it is not worked out
    // from an image header as for the other two kinds.
    CAdditionalInfoAnim(std::string_view formatName, uint32_t memorySize, uint32_t frameCount)
        : CAdditionalInfo("animated", formatName, 0, memorySize), frameCount_(frameCount) {}

    uint32_t getFrameCount() override { return frameCount_; }

private:
    uint32_t frameCount_;
};

// A frame that can't be recognised counts as D3DFMT_UNKNOWN rather than as an error, so it also
// differs from readable frames when they are compared.
D3DFORMAT imageFormat(std::string_view file) {
    D3DXIMAGE_INFO info;
    const bool known = SUCCEEDED(D3DXGetImageInfoFromFileInMemory(file.data(), static_cast<UINT>(file.size()), &info));
    return known ? info.Format : D3DFMT_UNKNOWN;
}

// Names a format only if all frames share that of the first; one DXT1 frame among DXT5 ones gives
// "<multiple>". The first frame is read without a test, so the file must hold at least one.
ITexAdditionalInfo* describeAnimation(std::string_view content, CTextureBase& texture) {
    const std::vector<std::string_view> frames = readAnimatedFile(content).frames;
    const D3DFORMAT format = imageFormat(frames[0]);
    const bool equal = std::ranges::all_of(frames, [&](std::string_view f) { return imageFormat(f) == format; });
    return new CAdditionalInfoAnim(equal ? formatName(format) : "<multiple>", texture.getMemorySize(),
                                   static_cast<uint32_t>(frames.size()));
}

}  // namespace

// Gives null for a video, a file that can't be read, an image that D3DX doesn't recognise, and a
// resource that is neither a flat nor a cube texture. Otherwise the result is a new object.
ITexAdditionalInfo* CTexInfo::getAdditionalInfo() {
    if (type == TextureType::video) return nullptr;
    CTextureManager& textures = library.textures();
    try {
        const std::optional<std::string> content = readFile(textures.core().vfs(), u"tex/" + name + u".tex");
        if (!content) return nullptr;
        if (type == TextureType::animated) {
            // Frames and formats are taken from the file, but the memory size from the texture, so
            // it has to be loaded as well.
            const TexturePtr texture = textures.loadAnimatedTexture(name + u".tex", false);
            return texture ? describeAnimation(*content, *texture) : nullptr;
        }
        D3DXIMAGE_INFO image;
        if (FAILED(D3DXGetImageInfoFromFileInMemory(content->data(), static_cast<UINT>(content->size()), &image)))
            return nullptr;
        if (image.ResourceType == D3DRTYPE_TEXTURE) return new CAdditionalInfo2D(image, library.link(), identifier);
        return image.ResourceType == D3DRTYPE_CUBETEXTURE ? new CAdditionalInfoCube(image) : nullptr;
    } catch (const std::runtime_error&) {
        return nullptr;  // a file that breaks off
    }
}

}  // namespace renderer
