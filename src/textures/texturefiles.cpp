/*
 * Turns pictures into the bytes of texture files with a descriptor beside them, makes such files
 * again from a descriptor and its original, and reads animations back. The make functions convert
 * a picture, save it into memory and note its type and, where one applies, its format or height.
 * In makeFileFromMaster the type picks a row of a table, whose flags say what must be read before
 * the same make functions run. Animations pass through readAnimatedFile before they are handed
 * out, so writing and reading keep to one layout.
 */
#include "textures/texturefiles.h"

#include "foundation/bytebuffer.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"

#include <d3dx9.h>
#include <algorithm>

namespace renderer {

namespace {

using ImagePtr = ReleasePtr<ITBImage>;

// In the order of TextureFormat.
struct ColorFormat {
    std::u16string_view name;
    ITBImage::Format format;
};
// A position in this table is the format number itself: colorFormat indexes with it, and
// readFormat gets it back from the name. Reordering the rows would change what a given number
// means.
constexpr ColorFormat colorFormats[] = {{u"DXT1", ITBImage::dxt1},
                                        {u"DXT3", ITBImage::dxt3},
                                        {u"DXT5", ITBImage::dxt5},
                                        {u"A8R8G8B8", ITBImage::argb},
                                        {u"A8", ITBImage::alpha}};

// A number beyond the table falls back to the first row, so 7 gives DXT1. Callers convert with
// this row and also write its name to the descriptor, which therefore tells the format really used
// and not the number asked for.
const ColorFormat& colorFormat(uint32_t format) {
    return colorFormats[format < std::size(colorFormats) ? format : 0];
}

std::string save(ITBImageBase& image) {
    CMemoryWriteStream stream;
    if (!image.saveToStream(&stream)) throw write_error();
    return std::move(stream.bytes);
}

// Conversion works in place, so the makers that use this leave the caller's picture as it was.
ImagePtr copyOf(ITBImage& image) {
    ImagePtr copy(image.clone());
    if (!copy) throw write_error();
    return copy;
}

TextureFile makeFile(std::u16string_view type, std::string content) {
    TextureFile file;
    file.content = std::move(content);
    file.descriptor.addAttribute(u"type", type);
    return file;
}

std::string savePicture(ITBImageBase& image) {
    if (image.getKind() == ITBImageBase::pack) throw gen_exception("frames can only be added as an animation");
    return save(image);
}

// The pack is followed by the rate and the flag. The finished bytes then go through
// readAnimatedFile, whose result is dropped: only its checks matter here, and what it refuses
// becomes a gen_exception.
TextureFile makeAnimation(std::u16string_view type, ITBImage& frames, const Animation& animation) {
    CByteBuffer content;
    content.bytes = save(frames);
    content.writeValue<uint32_t>(animation.framesPerSecond);
    content.writeBool(animation.interpolate);
    try {
        readAnimatedFile(content.bytes);
    } catch (const read_error&) {
        throw gen_exception("an animation needs a pack of frames and a rate, and cubes cannot be blended");
    }
    return makeFile(type, std::move(content.bytes));
}

// Nine significant digits are enough to tell any two floats apart, so readHeight can get the same
// height back when the file is made again.
void addHeight(TextureFile& file, float heightScale) {
    constexpr int allDigits = 9;
    file.descriptor.addAttribute(u"height", latin1ToWide(floatToText(heightScale, allDigits)));
}

}  // namespace

TextureFile makeColorFile(uint32_t format, ITBImage& image) {
    const ImagePtr copy = copyOf(image);
    copy->convert(colorFormat(format).format);
    TextureFile file = makeFile(u"color", savePicture(*copy));
    file.descriptor.addAttribute(u"format", colorFormat(format).name);
    return file;
}

TextureFile makeHdrFile(ITBHImage& image) {
    return makeFile(u"hcolor", save(image));
}

TextureFile makeAnimatedFile(uint32_t format, ITBImage& frames, const Animation& animation) {
    const ImagePtr copy = copyOf(frames);
    copy->convert(colorFormat(format).format);
    TextureFile file = makeAnimation(u"animated", *copy, animation);
    file.descriptor.addAttribute(u"format", colorFormat(format).name);
    return file;
}

TextureFile makeAnimatedHeightMapFile(float heightScale, ITBImage& frames, const Animation& animation) {
    const ImagePtr copy = copyOf(frames);
    // The normals are computed from the heights, so this has to come before the conversion that
    // packs them.
    copy->computeNormalMap(heightScale);
    copy->convertToNormalMapDXT();
    TextureFile file = makeAnimation(u"animated-hmap", *copy, animation);
    addHeight(file, heightScale);
    return file;
}

TextureFile makeHeightMapFile(float heightScale, ITBImage& image) {
    image.computeNormalMap(heightScale);
    image.convertToNormalMapDXT();
    TextureFile file = makeFile(u"height-map", savePicture(image));
    addHeight(file, heightScale);
    return file;
}

TextureFile makeNormalMapFile(ITBImage& image) {
    image.convertToNormalMapDXT();
    return makeFile(u"normal-map", savePicture(image));
}

// From masters

namespace {

// What a descriptor and its original give to work with.
struct Master {
    uint32_t format = 0;
    float height = 0;
    ImagePtr image;
    ReleasePtr<ITBHImage> hdrImage;
    Animation animation = {};
};

enum Needs : uint32_t { needsFormat = 1, needsHeight = 2, needsFrames = 4, needsHdr = 8 };

// One row for each type a descriptor may name. The needs tell makeFileFromMaster which members of
// Master to fill; make has to keep to those, since any other is still zero or null.
struct MasterKind {
    std::u16string_view type;
    uint32_t needs;
    TextureFile (*make)(const Master&);
};

// clang-format off
constexpr MasterKind masterKinds[] = {
    {u"color",         needsFormat,               [](const Master& m) { return makeColorFile(m.format, *m.image); }},
    {u"hcolor",        needsHdr,                  [](const Master& m) { return makeHdrFile(*m.hdrImage); }},
    {u"animated",      needsFormat | needsFrames, [](const Master& m) { return makeAnimatedFile(m.format, *m.image, m.animation); }},
    {u"animated-hmap", needsHeight | needsFrames, [](const Master& m) { return makeAnimatedHeightMapFile(m.height, *m.image, m.animation); }},
    {u"height-map",    needsHeight,               [](const Master& m) { return makeHeightMapFile(m.height, *m.image); }},
    {u"normal-map",    0,                         [](const Master& m) { return makeNormalMapFile(*m.image); }},
};
// clang-format on

bool readFormat(const xml::CXmlNodeElement& descriptor, uint32_t& format) {
    const WText* name = descriptor.findNamedEntry(u"format");
    const auto found =
        std::ranges::find_if(colorFormats, [&](const ColorFormat& f) { return name && f.name == *name; });
    format = static_cast<uint32_t>(found - std::begin(colorFormats));
    return found != std::end(colorFormats);
}

bool readHeight(const xml::CXmlNodeElement& descriptor, float& height) {
    const WText* text = descriptor.findNamedEntry(u"height");
    return text && !text->empty() && parseLenient(*text, height);
}

// The pack is followed by what the file of the animation ends with, too.
bool readFrames(const WText& nativeSource, ITextureBuilder& builder, Master& master) {
    File file = openFile(nativeSource, "rb");
    if (!file) return false;
    CReadStream stream(std::move(file));
    master.image.reset(builder.loadImagePack(&stream));
    if (!master.image) return false;
    // The reader goes on in the same stream that the pack was loaded from, so the loader has to
    // stop right behind the pack for the rate and the flag to be found.
    CStreamReader reader(stream);
    master.animation.framesPerSecond = reader.readValue<uint32_t>();
    master.animation.interpolate = reader.readBool();
    return true;
}

}  // namespace

std::optional<TextureFile> makeFileFromMaster(const xml::CXmlNodeElement& descriptor, const WText& nativeSource,
                                              bool animated, ITextureBuilder& builder) {
    const WText* type = descriptor.findNamedEntry(u"type");
    const auto kind = std::ranges::find_if(masterKinds, [&](const MasterKind& k) { return type && k.type == *type; });
    // A kind counts as animated when it needs frames. A caller that wants a still picture thus
    // gets nothing for "animated-hmap", even though the table knows it.
    if (kind == std::end(masterKinds) || animated != ((kind->needs & needsFrames) != 0)) return {};

    Master master;
    if (kind->needs & needsFormat && !readFormat(descriptor, master.format)) return {};
    if (kind->needs & needsHeight && !readHeight(descriptor, master.height)) return {};
    if (kind->needs & needsFrames) {
        if (!readFrames(nativeSource, builder, master)) return {};
    } else if (kind->needs & needsHdr) {
        master.hdrImage.reset(builder.loadHDRImageFromFile(nativeSource.c_str(), nullptr, nullptr));
        if (!master.hdrImage) return {};
    } else {
        master.image.reset(builder.loadImageFromFile(nativeSource.c_str(), nullptr));
        if (!master.image) return {};
    }
    try {
        return kind->make(master);
    } catch (const std::runtime_error&) {
        return {};
    }
}

// Reading

namespace {

bool isCube(std::string_view picture) {
    D3DXIMAGE_INFO info;
    return SUCCEEDED(D3DXGetImageInfoFromFileInMemory(picture.data(), static_cast<UINT>(picture.size()), &info)) &&
           info.ResourceType == D3DRTYPE_CUBETEXTURE;
}

}  // namespace

AnimatedFile readAnimatedFile(std::string_view content) {
    CMemoryReadStream stream(content);
    CStreamReader reader(stream);
    const auto count = reader.readValue<uint32_t>();
    const std::vector<uint32_t> sizes = reader.readArray<uint32_t>(count);

    AnimatedFile file;
    // With two frames of 10 and 20 bytes the head takes 4 + 8 = 12 bytes; the frames then start at
    // 12 and 22, and the rate at 42. The frames are views, so the content has to outlive them.
    std::string_view rest = content.substr(stream.tell());
    for (const uint32_t size : sizes) {
        // Checked before the cut: substr would quietly return a shorter frame, and remove_prefix
        // must not go beyond the end.
        if (size > rest.size()) throw read_error();
        file.frames.push_back(rest.substr(0, size));
        rest.remove_prefix(size);
    }
    CMemoryReadStream end(rest);
    CStreamReader endReader(end);
    file.framesPerSecond = endReader.readValue<uint32_t>();
    file.interpolate = endReader.readBool();

    // At a higher rate a frame would last less than one nanosecond, which is zero when counted in
    // whole ones.
    constexpr uint32_t shortestFrame = 1'000'000'000;  // a nanosecond
    if (count == 0 || file.framesPerSecond == 0 || file.framesPerSecond > shortestFrame) throw read_error();
    if (file.interpolate && std::ranges::any_of(file.frames, isCube)) throw read_error();
    return file;
}

}  // namespace renderer
