/*
 * Offers the host a call for each kind of node and turns it into a kind and a flat list of bytes
 * for the graph. Such a call returns the index of its node, or 0xFF when the graph is full; later
 * calls take that index together with an output number to connect to the node. Numbers of floats,
 * colours and images are places in the arrays that the host passes when it draws, not the values
 * themselves, so one composer can be drawn with changing values.
 */
#pragma once

#include "norvane/imagecomposer.h"
#include "textures/composernodes.h"

namespace renderer {

class CImageComposerLibrary;
class Shaders;

// Collects the nodes of a graph for the host. What it builds does not need it any more.
class CImageComposerBuilder final : public IImageComposerBuilder {
public:
    CImageComposerBuilder(Shaders& shaders, const CImageComposerLibrary& library)
        : shaders_(shaders), library_(library) {}

    const ComposerNodes& nodes() const { return nodes_; }

    // The only interface it answers for is its own; anything else gets null.
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    // Indices start from 0 again, so those handed out before must not be used in the new graph.
    // Composers already built keep working, as they hold no nodes.
    void clear() override { nodes_.clear(); }

    uint8_t addFloat(uint8_t number) override { return add(Kind::floatValue, {number}); }
    uint8_t addColor(uint8_t color) override { return add(Kind::colorValue, {color}); }
    uint8_t addImage(uint8_t image) override { return add(Kind::image, {image}); }
    uint8_t addSetChannel(uint8_t node, uint8_t output, uint8_t channel, uint8_t number) override {
        return add(Kind::setChannel, {node, output, channel, number});
    }
    uint8_t addModulateByColor(uint8_t node, uint8_t output, uint8_t color) override {
        return add(Kind::modulateByColor, {node, output, color});
    }
    // Each input takes two bytes, the node and its output, A before B. Swapping them compiles just
    // as well, since all are uint8_t, but connects other pins.
    uint8_t addSum(uint8_t nodeA, uint8_t outputA, uint8_t nodeB, uint8_t outputB) override {
        return add(Kind::sum, {nodeA, outputA, nodeB, outputB});
    }
    uint8_t addColorInterpolate(uint8_t nodeA, uint8_t outputA, uint8_t nodeB, uint8_t outputB,
                                uint8_t number) override {
        return add(Kind::colorInterpolate, {nodeA, outputA, nodeB, outputB, number});
    }
    uint8_t addChannelToChannels(uint8_t node, uint8_t output) override {
        return add(Kind::channelToChannels, {node, output});
    }
    uint8_t addColorMerge(uint8_t nodeA, uint8_t outputA, uint8_t nodeB, uint8_t outputB) override {
        return add(Kind::colorMerge, {nodeA, outputA, nodeB, outputB});
    }
    uint8_t addAverageChannel(uint8_t node, uint8_t output) override {
        return add(Kind::averageChannel, {node, output});
    }
    uint8_t addScale(uint8_t nodeA, uint8_t outputA, uint8_t nodeB, uint8_t outputB) override {
        return add(Kind::scale, {nodeA, outputA, nodeB, outputB});
    }
    uint8_t addStep(uint8_t node, uint8_t output, uint8_t channel, uint8_t number) override {
        return add(Kind::step, {node, output, channel, number});
    }
    uint8_t addYUV12Conversion(uint8_t node, uint8_t output) override {
        return add(Kind::yuv12Conversion, {node, output});
    }
    uint8_t addToHSVConversion(uint8_t node, uint8_t output) override {
        return add(Kind::toHSVConversion, {node, output});
    }
    uint8_t addHSVConversion(uint8_t node, uint8_t output) override { return add(Kind::hsvConversion, {node, output}); }
    uint8_t addToYIQConversion(uint8_t node, uint8_t output) override {
        return add(Kind::toYIQConversion, {node, output});
    }
    uint8_t addYIQConversion(uint8_t node, uint8_t output) override { return add(Kind::yiqConversion, {node, output}); }
    uint8_t addSepia(uint8_t node, uint8_t output, uint8_t dark, uint8_t light, uint8_t muting,
                     uint8_t toning) override {
        return add(Kind::sepia, {node, output, dark, light, muting, toning});
    }
    uint8_t addLibraryNode(const char* name, const IC_NODE_DESC& description, ISafeStringW* error) override;
    IImageComposer* build(ISafeStringW* error) override;

private:
    using Kind = ComposerNodeKind;

    static constexpr uint8_t refused = 0xFF;  // so there are no more than 255 nodes

    uint8_t add(Kind kind, std::initializer_list<uint8_t> parameters);

    Shaders& shaders_;
    // Library nodes in nodes_ refer to descriptions that the library owns, so it has to outlive
    // them.
    const CImageComposerLibrary& library_;
    ComposerNodes nodes_;
};

}  // namespace renderer
