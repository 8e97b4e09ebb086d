/*
 * Grows the graph node by node and returns each new node's index, by which later nodes name it as
 * an input. Building compiles the list and leaves it in place, so the graph can grow further and
 * be built again.
 */
#include "textures/imagecomposerbuilder.h"

#include "foundation/errors.h"
#include "foundation/text.h"
#include "textures/imagecomposer.h"
#include "textures/imagecomposerlibrary.h"

namespace renderer {

uint8_t CImageComposerBuilder::add(Kind kind, std::initializer_list<uint8_t> parameters) {
    // Indices 0 to 254 are nodes; a 256th node would get the index that means refusal.
    if (nodes_.size() == refused) return refused;
    nodes_.push_back(makeComposerNode(kind, parameters));
    return static_cast<uint8_t>(nodes_.size() - 1);
}

uint8_t CImageComposerBuilder::addLibraryNode(const char* name, const IC_NODE_DESC& description, ISafeStringW* error) {
    const auto refuse = [&](const std::string& reason) {
        if (error) error->assign(latin1ToWide(reason).c_str());
        return refused;
    };
    if (nodes_.size() == refused) return refuse("too many nodes");
    for (uint32_t i = 0; i < description.inputCount; ++i) {
        // Inputs come as pairs, so input 2 is at bytes 4 and 5. Only nodes already added pass,
        // which rules out cycles.
        const uint8_t node = description.inputs[2 * i], output = description.inputs[2 * i + 1];
        if (node >= nodes_.size()) return refuse("invalid node index in input #" + std::to_string(i));
        if (output >= nodes_[node]->getOutputCount()) return refuse("invalid pin index in input #" + std::to_string(i));
    }
    std::unique_ptr<const CComposerNode> node = library_.findNode(error, name, description);
    if (!node) return refused;
    nodes_.push_back(std::move(node));
    return static_cast<uint8_t>(nodes_.size() - 1);
}

IImageComposer* CImageComposerBuilder::build(ISafeStringW* error) {
    try {
        return new CImageComposer(shaders_, nodes_);
    } catch (const std::exception& failure) {
        if (error) error->assign(errorTextToWide(failure).c_str());
        return nullptr;
    }
}

}  // namespace renderer
