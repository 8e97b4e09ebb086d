#pragma once

#include "foundation/xmldocument.h"
#include "norvane/textures.h"

namespace renderer {

// What the files of the texture library hold, as bytes: nothing here touches a disk, so that a picture that cannot be
// compressed costs no file.

// A file below "tex/", and how to make it again from its original.
struct TextureFile {
    std::string content;
    xml::CXmlNodeElement descriptor{u"Descriptor"};
};

struct Animation {
    uint32_t framesPerSecond;
    bool interpolate;  // blends each frame into the next
};

// Formats are those of TextureFormat. All throw what the texture builder throws, write_error for pictures that cannot
// be saved, and gen_exception for those that nobody could show.
TextureFile makeColorFile(uint32_t format, ITBImage& image);
TextureFile makeHdrFile(ITBHImage& image);
TextureFile makeAnimatedFile(uint32_t format, ITBImage& frames, const Animation& animation);
TextureFile makeAnimatedHeightMapFile(float heightScale, ITBImage& frames, const Animation& animation);
TextureFile makeHeightMapFile(float heightScale, ITBImage& image);  // changes the image
TextureFile makeNormalMapFile(ITBImage& image);                     // changes the image

// As the descriptor says, from the original on the disk. Nothing when one of them is missing or wrong or makes another
// kind of file than wanted, and when the file cannot be made. Throws read_error for an animation that is cut off.
std::optional<TextureFile> makeFileFromMaster(const xml::CXmlNodeElement& descriptor, const WText& nativeSource,
                                              bool animated, ITextureBuilder& builder);

// An animated file, read. Frames are image files.
//
//     u32 count    u32 sizes[count]    frames    u32 frames per second    u8 interpolate
struct AnimatedFile : Animation {
    std::vector<std::string_view> frames;
};

// The frames lie in `content`. Throws read_error for what is no animation that could be shown.
AnimatedFile readAnimatedFile(std::string_view content);

}  // namespace renderer
