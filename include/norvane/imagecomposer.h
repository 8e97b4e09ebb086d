#pragma once

#include "norvane/host.h"
#include "norvane/image.h"

// Pictures that are computed from others while they are drawn. The host joins nodes to a graph, and the graph becomes
// one pixel shader, which is kept for later runs:
//
//     const ReleasePtr<IImageComposerBuilder> graph(renderer->createImageComposerBuilder());
//     const uint8_t picture = graph->addImage(0), clouds = graph->addImage(1);
//     graph->addColorInterpolate(picture, 0, clouds, 0, 0);
//     const ReleasePtr<IImageComposer> composer(graph->build(nullptr));
//
//     const float share = 0.25f;  // of the clouds
//     const IC_IMAGE images[] = {{.image = landscape}, {.image = sky}};
//     composer->render({.floats = &share, .images = images});

namespace renderer {

// What a graph reads, by the numbers that its nodes name. Each array has as many elements as the composer says, also
// where nothing reads some of them.
struct IC_IMAGE {
    IImage* image = nullptr;                // null reads as black
    const RectFloat* sourceRect = nullptr;  // the part to draw, in texels; null means all
    // Repeats the border outside the image, not the image. Without it the opposite border shows a little at the edges
    // of an image that is drawn smaller.
    bool clamp = false;
};

struct IC_PARAMS {
    const float* floats = nullptr;
    const ColorRGB* colors = nullptr;
    const IC_IMAGE* images = nullptr;
};

// Turns the rectangle, and the picture with it, about its middle or a point beside it.
struct IC_ROTATION {
    float angle = 0;                 // in radians, anticlockwise
    float offsetX = 0, offsetY = 0;  // from the middle, in pixels
};

// How the result meets what is there: each is taken times its factor, then they are joined. `subtract` takes what is
// there from the result; `max` and `min` use no factors.
enum class BlendFactor : uint32_t { one = 0, zero = 1, sourceAlpha = 2, inverseSourceAlpha = 3 };
enum class BlendOperation : uint32_t { add = 0, subtract = 1, max = 2, min = 3 };

// A graph, ready to be drawn. Draw between `beginScene` and `endScene`; as given here, the result replaces what was
// there.
struct IImageComposer : IGeneric {
    static constexpr uint32_t id = 0x8c5d8104;

    virtual uint32_t getFloatCount() = 0;
    virtual uint32_t getColorCount() = 0;
    virtual uint32_t getImageCount() = 0;
    // Over part of the current target, in its pixels. Images of the same size are read texel by pixel.
    virtual void renderRectF(const RectFloat& rect, const IC_PARAMS& values, BlendFactor source = BlendFactor::one,
                             BlendFactor destination = BlendFactor::zero,
                             BlendOperation operation = BlendOperation::add, const IC_ROTATION* rotation = nullptr) = 0;
    virtual void renderRect(const Rect& rect, const IC_PARAMS& values, BlendFactor source = BlendFactor::one,
                            BlendFactor destination = BlendFactor::zero, BlendOperation operation = BlendOperation::add,
                            const IC_ROTATION* rotation = nullptr) = 0;
    // Over all of it.
    virtual void render(const IC_PARAMS& values, BlendFactor source = BlendFactor::one,
                        BlendFactor destination = BlendFactor::zero, BlendOperation operation = BlendOperation::add,
                        const IC_ROTATION* rotation = nullptr) = 0;
};

// What a node of the library "effect/iclibrary.xml" is joined to. Each count must be the one that the node's file says;
// the README of the sample content tells how such files are written.
struct IC_NODE_DESC {
    uint32_t inputCount = 0;
    uint32_t floatCount = 0;
    uint32_t colorCount = 0;
    uint32_t imageCount = 0;
    const uint8_t* inputs = nullptr;  // pairs: a node, and which of its outputs
    const uint8_t* images = nullptr;
    const uint8_t* colors = nullptr;
    const uint8_t* floats = nullptr;
};

// A graph of nodes. Each gets the next number, from 0, reads nodes with smaller ones, and has one output, 0, unless it
// says more. The last one is the picture. Numbers of values are places in the arrays of IC_PARAMS; images have 0 to 7.
// A colour has red, green, blue and alpha; a node that computes one number gives it as all four.
//
// There is room for 255 nodes; after that an operation adds nothing and gives 255.
struct IImageComposerBuilder : IGeneric {
    static constexpr uint32_t id = 0x46a0beba;

    virtual void clear() = 0;
    virtual uint8_t addFloat(uint8_t number) = 0;
    virtual uint8_t addColor(uint8_t color) = 0;  // with alpha 1
    virtual uint8_t addImage(uint8_t image) = 0;
    // Channels are 0 red, 1 green, 2 blue and 3 alpha.
    virtual uint8_t addSetChannel(uint8_t node, uint8_t output, uint8_t channel, uint8_t number) = 0;
    virtual uint8_t addModulateByColor(uint8_t node, uint8_t output, uint8_t color) = 0;  // keeps alpha
    virtual uint8_t addSum(uint8_t nodeA, uint8_t outputA, uint8_t nodeB, uint8_t outputB) = 0;
    // From A, where the number is 0, to B at 1.
    virtual uint8_t addColorInterpolate(uint8_t nodeA, uint8_t outputA, uint8_t nodeB, uint8_t outputB,
                                        uint8_t number) = 0;
    virtual uint8_t addChannelToChannels(uint8_t node, uint8_t output) = 0;  // outputs 0 to 3 are one channel each
    // The colour of A with the alpha of B.
    virtual uint8_t addColorMerge(uint8_t nodeA, uint8_t outputA, uint8_t nodeB, uint8_t outputB) = 0;
    virtual uint8_t addAverageChannel(uint8_t node, uint8_t output) = 0;  // the mean of red, green and blue
    virtual uint8_t addScale(uint8_t nodeA, uint8_t outputA, uint8_t nodeB, uint8_t outputB) = 0;  // A times B
    virtual uint8_t addStep(uint8_t node, uint8_t output, uint8_t channel, uint8_t number) = 0;    // 1 above it, else 0
    // Video frames to colours: luma is in blue, red-difference chroma in red, blue-difference chroma in green.
    virtual uint8_t addYUV12Conversion(uint8_t node, uint8_t output) = 0;
    // To hue, saturation and value, and back. A full turn of the hue is 1.
    virtual uint8_t addToHSVConversion(uint8_t node, uint8_t output) = 0;
    virtual uint8_t addHSVConversion(uint8_t node, uint8_t output) = 0;
    // To luma and the two chromas of NTSC, which go below 0, and back.
    virtual uint8_t addToYIQConversion(uint8_t node, uint8_t output) = 0;
    virtual uint8_t addYIQConversion(uint8_t node, uint8_t output) = 0;
    // The colours of old photographs, from `dark` to `light`. `muting` takes the picture's own colours away, `toning`
    // puts the others in their place, both from 0 to 1.
    virtual uint8_t addSepia(uint8_t node, uint8_t output, uint8_t dark, uint8_t light, uint8_t muting,
                             uint8_t toning) = 0;
    // By its name in the library. Gives 255 and says why, unless `error` is null, when the description does not fit.
    virtual uint8_t addLibraryNode(const char* name, const IC_NODE_DESC& description, ISafeStringW* error) = 0;
    // The graph as it is now; the host may go on with it, or end it. Null when it makes no shader: the log then has the
    // compiler's message, with the line, and the text that was made of the graph.
    virtual IImageComposer* build(ISafeStringW* error) = 0;
};

}  // namespace renderer
