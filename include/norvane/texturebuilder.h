#pragma once

#include "norvane/host.h"

// Pictures in memory that tools load, change and save: what the texture library makes its files from. Every picture
// belongs to whoever received it. Nothing here is ever drawn.

namespace renderer {

struct ITBImage;

// The contents of a picture, by its kind. They belong to the picture and end when an operation changes its format.

// One picture with its levels, each half the size of the one before.
struct ITBImage2D : IBase {
    static constexpr uint32_t id = 0xcc88a627;

    virtual void getSize(uint32_t* width, uint32_t* height) = 0;
    // The pixels of a level, or null; `pitch` is the bytes from one row to the next. They have the format that the file
    // had, until `ITBImage::convert` gives them a known one.
    virtual void* lock(uint32_t level, bool readOnly, uint32_t* pitch) = 0;
    virtual void unlock(uint32_t level) = 0;
    virtual bool savePNG(const WChar* nativePath) = 0;
};

struct ITBImageCube : IBase {
    static constexpr uint32_t id = 0x070d873d;
};

// The frames of an animation.
struct ITBImagePack : IBase {
    static constexpr uint32_t id = 0x587c8840;

    virtual uint32_t getCount() = 0;
    virtual void add(ITBImage* image) = 0;  // the pack owns it from then on
    virtual void remove(uint32_t index) = 0;
};

// What all pictures can do.
struct ITBImageBase : IGeneric {
    static constexpr uint32_t id = 0x9f5dbb6d;

    enum Kind : uint32_t { flat = 0, cube = 1, pack = 2 };

    virtual uint32_t getKind() = 0;
    virtual ITBImageBase* clone() = 0;
    // As a DDS file; a pack as the count of its pictures, their sizes and their DDS files. False when that failed.
    virtual bool saveToStream(IWOStream* stream) = 0;
    virtual bool saveToFile(const WChar* nativePath) = 0;
    virtual IBase* getStorageInterface() = 0;  // ITBImage2D, ITBImageCube or ITBImagePack
};

// A picture with colours from 0 to 1. Operations work on all levels, sides and frames. One that cannot be done throws
// std::exception, and the picture keeps its format and its contents.
struct ITBImage : ITBImageBase {
    enum Format : uint32_t {
        automatic = 0,  // DXT5 when something in it is translucent, else DXT1
        rgb = 1,        // 32 bits each
        argb = 2,
        alpha = 3,  // 8 bits
        dxt1 = 4,
        dxt3 = 5,
        dxt5 = 6,
    };

    ITBImage* clone() override = 0;
    // Transparent texels count like others: with the colour of what they border on, they leave no dark edges around it.
    virtual void generateMipmaps() = 0;
    // The DXT formats are made by a tool, "Tools/Brenmoc" beside the host's program. "can't start process" means that
    // it is missing there.
    virtual void convert(uint32_t format) = 0;
    // From the brightness as a height, in texels of each level: so make the levels afterwards, or the smaller ones get
    // steeper.
    virtual void computeNormalMap(float amplitude) = 0;
    // Turns the normals of a map from object space into that of each triangle. Six coordinates a triangle, u and v of
    // each corner, and nine rows: the tangent frames of its corners.
    virtual void remapNormalMap(uint32_t triangleCount, const float* coordinates, const float* frames) = 0;
    virtual void scaleNormalMap(float factor) = 0;  // a larger one makes it steeper
    virtual void convertToNormalMapDXT() = 0;       // as materials read normal maps
    virtual void setAlphaFromColour() = 0;          // from the brightness
    virtual void applyGamma(float gamma) = 0;
};

// A picture whose colours have no upper limit.
struct ITBHImage : ITBImageBase {
    ITBHImage* clone() override = 0;
};

// `IRenderer::getTextureBuilder`. What cannot be made is null.
struct ITextureBuilder : IBase {
    static constexpr uint32_t id = 0xec7fb20a;

    // From BMP, JPEG, TGA, PNG, DDS, PPM, DIB, HDR and PFM files. `wasDDS` may be null; it tells whether the file was
    // one that may have levels of its own.
    virtual ITBImage* loadImageFromMemory(const void* data, uint32_t size, bool* wasDDS) = 0;
    virtual ITBImage* loadImageFromFile(const WChar* nativePath, bool* wasDDS) = 0;
    // 32 bits a pixel, alpha in the highest byte, then red, green and blue; rows without padding.
    virtual ITBImage* createImageFromPixels(const void* pixels, uint32_t width, uint32_t height, bool hasAlpha) = 0;
    // Copies six square pictures of one size and format, for the sides +X, -X, +Y, -Y, +Z, -Z.
    virtual ITBImage* createCubeImage(ITBImage* const* images) = 0;
    virtual ITBImage* loadImagePack(IReadStream* stream) = 0;
    virtual ITBImage* loadImagePackFromFile(const WChar* nativePath) = 0;
    virtual ITBImage* createImagePack() = 0;  // empty
    // `wasFloat`, which may be null, tells whether the file itself had such colours.
    virtual ITBHImage* loadHDRImageFromMemory(const void* data, uint32_t size, bool* wasDDS, bool* wasFloat) = 0;
    virtual ITBHImage* loadHDRImageFromFile(const WChar* nativePath, bool* wasDDS, bool* wasFloat) = 0;
};

}  // namespace renderer
