#pragma once

#include "norvane/imagecomposer.h"
#include "shaders/shaders.h"
#include "textures/composernodes.h"

namespace renderer {

// What a graph is compiled from.
struct ComposerShader {
    std::string text;
    ComposerValues values;
};
ComposerShader generateComposerShader(const ComposerNodes& nodes);

// A graph of image nodes as one pixel shader, drawn as a rectangle. Shaders are generated once: the custom cache keeps
// under the graph's key which shader it is and how it is fed.
class CImageComposer final : public IImageComposer {
public:
    // Throws std::runtime_error for nodes that make no shader.
    CImageComposer(Shaders& shaders, const ComposerNodes& nodes);

    // Whether the shader reads this image.
    bool usesImage(uint32_t image) const { return image < record_.imageCount && record_.imageMask >> image & 1; }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getFloatCount() override { return record_.floatCount; }
    uint32_t getColorCount() override { return record_.colorCount; }
    uint32_t getImageCount() override { return record_.imageCount; }
    void renderRectF(const RectFloat& rect, const IC_PARAMS& values, BlendFactor source, BlendFactor destination,
                     BlendOperation operation, const IC_ROTATION* rotation) override;
    void renderRect(const Rect& rect, const IC_PARAMS& values, BlendFactor source, BlendFactor destination,
                    BlendOperation operation, const IC_ROTATION* rotation) override;
    void render(const IC_PARAMS& values, BlendFactor source, BlendFactor destination, BlendOperation operation,
                const IC_ROTATION* rotation) override;

private:
    // The value in the cache, in this order and without gaps. The program says how the shader is fed; it is the count
    // of images and their numbers, the count of floats and for each its number and register list, the same for colours,
    // and the sampler lists of the images.
    struct Record {
        uint8_t shaderLevel = 0;  // Shaders::pixelShaders
        uint32_t shader = 0;
        uint32_t floatCount = 0, colorCount = 0, imageCount = 0;
        uint32_t imageMask = 0;  // of the images that are read
        std::string program;
    };

    static std::string write(const Record& record);
    static Record read(std::string_view bytes);
    static bool isSound(const Record& record);
    Record generate(const ComposerNodes& nodes);
    bool load(std::string_view bytes);
    void draw(const RectF& rect, const IC_PARAMS& values, BlendFactor source, BlendFactor destination,
              BlendOperation operation, const IC_ROTATION* rotation);

    Shaders& shaders_;
    Record record_;
    ComPtr<IDirect3DPixelShader9> shader_;
    std::unique_ptr<CVBManager::CDynamicRef> vertices_;
};

}  // namespace renderer
