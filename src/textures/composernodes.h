#pragma once

#include "shaders/cachekeys.h"

#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace renderer {

// The numbers of the values that a graph reads.
struct ComposerValues {
    std::set<uint8_t> floats, colors, images;
};

// The statements of a composer's shader, while its nodes write them.
struct ComposerCode {
    // Constants that several nodes use stand in the shader once.
    void declareOnce(std::string_view declaration) {
        if (declared.insert(declaration).second) text += declaration;
    }

    std::string text;
    std::set<std::string_view> declared;
};

// What one node adds to a composer's shader. It never changes.
class CComposerNode {
public:
    virtual ~CComposerNode() = default;
    virtual uint32_t getOutputCount() const = 0;
    // What tells this node from others in the key under which the shader is kept.
    virtual void appendKey(CIDBuilder& key) const = 0;
    virtual void collectValues(ComposerValues& values) const = 0;
    // `index` is the node's place in its graph.
    virtual void generateCode(uint32_t index, ComposerCode& code) const = 0;
};

using ComposerNodes = std::vector<std::unique_ptr<const CComposerNode>>;

// The variable that holds an output.
std::string outputName(uint32_t node, uint32_t output);

// The kinds that every graph can use, as the keys of shaders number them.
enum class ComposerNodeKind : uint8_t {
    floatValue,
    colorValue,
    image,
    sum,
    modulateByColor,
    colorInterpolate,
    channelToChannels,
    colorMerge,
    averageChannel,
    scale,
    step,
    yuv12Conversion,
    toHSVConversion,
    hsvConversion,
    toYIQConversion,
    yiqConversion,
    setChannel,
    sepia,
};

// The parameters are those of the operation of IImageComposerBuilder, in its order.
std::unique_ptr<const CComposerNode> makeComposerNode(ComposerNodeKind kind, std::span<const uint8_t> parameters);

}  // namespace renderer
