#pragma once

#include "norvane/texturebuilder.h"

// The game's named textures. Everything that shows a texture, from materials to billboards, knows it by a 64-bit
// identifier; the library says what that is, and loads the file when it is first needed.
//
// Each texture has a file "tex/NAME.tex", and beside the originals, under "root/working/MasterTextures/", two texts:
// "NAME#desc.xml" repeats its registration, "NAME.xml" says how the file was made from "NAME.dds", the original that
// the host's tools put there. That may be an image file of any kind; for an animation it is a saved pack, followed by
// the frames per second, in 32 bits, and a byte that is 1 to blend them.
//
// Where the library's own file, "tex/library.xml", is missing, the renderer makes it from the registrations, except
// those in sub-folders.
//
// A game shows an image file of its own, a PNG say, by adding it once:
//
//     const ReleasePtr<ITBImage> file(renderer->getTextureBuilder()->loadImageFromFile(u"logo.png", nullptr));
//     if (!file) throw std::runtime_error("There is no picture logo.png in the current folder");
//     file->generateMipmaps();
//     ITextureLibrary& library = *renderer->getTextureLibrary();
//     library.addColor(static_cast<uint32_t>(TextureFormat::argb), file.get(), u"logo");
//     library.save();
//
// and from then on, also when it runs again:
//
//     const ReleasePtr<IImage> logo(renderer->loadImage(u"logo", &sink));
//     renderer->getDrawing2D()->drawImageAt(logo.get(), {20, 20});

namespace renderer {

enum class TextureType : uint32_t {
    color = 0,
    hdrColor = 1,
    animated = 2,
    video = 3,  // its name is that of a video, for the host's IVideoHandler
    normalMap = 4,
};

// How colours are stored in a texture's file.
enum class TextureFormat : uint32_t {
    dxt1 = 0,  // also for every value that is none of these
    dxt3 = 1,
    dxt5 = 2,
    argb = 3,   // 32 bits, not compressed
    alpha = 4,  // 8 bits; the colour is black
};

// What tools show of a texture's file. Which of the three there is depends on the texture.
struct ITexAdditionalInfo : IGeneric {
    static constexpr uint32_t id = 0x1f6d8239;

    virtual void getFileFormat(ISafeString* name) = 0;  // "DDS"; "animated"
    virtual void getFormatName(ISafeString* name) = 0;  // "DXT5"; "<multiple>" for frames that differ
    virtual uint32_t getLevelCount() = 0;               // 0 for an animation
    virtual uint32_t getMemorySize() = 0;               // bytes of video memory
};

struct ITexAdditionalInfo2D : ITexAdditionalInfo {
    static constexpr uint32_t id = 0xef18bfbc;

    virtual uint32_t getWidth() = 0;
    virtual uint32_t getHeight() = 0;
    // The colours, four floats a texel: red, green, blue, alpha. Zeros when the texture cannot be read.
    virtual void readTexelsResized(float* texels, uint32_t width, uint32_t height) = 0;
    virtual void readTexels(float* texels) = 0;  // in the texture's own size
};

struct ITexAdditionalInfoCube : ITexAdditionalInfo {
    static constexpr uint32_t id = 0xd232bc66;

    virtual uint32_t getWidth() = 0;
};

struct ITexAdditionalInfoAnim : ITexAdditionalInfo {
    static constexpr uint32_t id = 0x4f0da509;

    virtual uint32_t getFrameCount() = 0;
};

// An entry of the library. It lives until the entry is removed.
struct ITextureInfo : IBase {
    static constexpr uint32_t id = 0x35c48321;

    virtual void getID(uint64_t* identifier) = 0;
    virtual uint32_t getType() = 0;  // TextureType
    virtual void getCategory(ISafeStringW* category) = 0;
    virtual void getFilename(ISafeStringW* name) = 0;
    // The caller releases it. Null for a video, and for a file that is missing or cannot be read.
    virtual ITexAdditionalInfo* getAdditionalInfo() = 0;
};

// Textures that are added or removed while it is in use do not disturb it.
struct ILibTextureEnum : IGeneric {
    static constexpr uint32_t id = 0x3f9494c9;

    virtual void reset() = 0;
    virtual ITextureInfo* next() = 0;  // null at the end
};

// `IRenderer::getTextureLibrary`.
//
// The adding operations give the texture's identifier. A name that the library has already, in whatever letter case,
// keeps its identifier and its category: its file is replaced, and whoever shows the texture shows the new one. They
// throw std::exception when the file cannot be made; the old one then stays as it was, and a new name is in the library
// without a file. Names may contain folders, but nothing that leads out of "tex/".
//
// A texture has the levels of its image. Without `ITBImage::generateMipmaps` it flickers where it is drawn smaller.
//
// Every change is told to the callbacks of the renderer. The library's own file changes only with `save`.
struct ITextureLibrary : IBase {
    static constexpr uint32_t id = 0xbe29a1ad;

    virtual bool isModified() = 0;                          // since it was saved
    virtual uint64_t findTextureID(const WChar* name) = 0;  // 0: none
    // Formats are those of TextureFormat.
    virtual uint64_t addColor(uint32_t format, ITBImage* image, const WChar* name) = 0;
    virtual uint64_t addHdrColor(ITBHImage* image, const WChar* name) = 0;
    // From a pack of frames. `interpolate` blends each frame into the next.
    virtual uint64_t addAnimated(uint32_t format, ITBImage* frames, const WChar* name, uint32_t framesPerSecond,
                                 bool interpolate) = 0;
    // Normals of a moving surface, from frames that hold its heights.
    virtual uint64_t addAnimatedHeightMap(float heightScale, ITBImage* frames, const WChar* name,
                                          uint32_t framesPerSecond, bool interpolate) = 0;
    virtual uint64_t addVideo(const WChar* name) = 0;
    // These two change the image. Heights make steeper normals on smaller levels, see `ITBImage::computeNormalMap`.
    virtual uint64_t addHeightMap(float heightScale, ITBImage* image, const WChar* name) = 0;
    // Red grows to the right and green downwards, as u and v do. Turn green round in maps that were made for OpenGL.
    virtual uint64_t addNormalMap(ITBImage* image, const WChar* name) = 0;
    virtual void setCategory(uint64_t identifier, const WChar* category) = 0;
    // Deletes its files too, except the original. Whoever shows it shows from now on that it is missing, also when its
    // name is added again: that gives another identifier.
    virtual void removeTexture(uint64_t identifier) = 0;
    virtual bool hasTexture(uint64_t identifier) = 0;
    virtual ITextureInfo* getTextureInfo(uint64_t identifier) = 0;  // or null
    // Makes its file again from the original, with the levels that this has. False, with the old file in place, when
    // that failed; an original of frames that breaks off raises std::exception. Shown only after `reloadTexture`.
    virtual bool rebuildFromMaster(uint64_t identifier) = 0;
    virtual ILibTextureEnum* createEnumerator() = 0;  // the caller releases it
    virtual void reloadTexture(uint64_t identifier) = 0;
    virtual bool save() = 0;
};

}  // namespace renderer
