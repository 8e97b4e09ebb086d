/*
 * Keeps a graph and its shader options while they are edited, and addresses nodes by their
 * position. removeNode, link and moveLink can change these positions, so numbers that a host has
 * kept may need an update after them. Edits raise one flag, which the host reads and resets.
 */
#pragma once

#include "effects/effectgraph.h"
#include "effects/effectpregen.h"

namespace renderer {

// A graph while a host edits it. The library makes effects of it.
class CEffectBuilder final : public IEffectBuilder {
public:
    explicit CEffectBuilder(IEffectLibrary* library, const EffectGraph& graph = {}, const PregenOptions& options = {});

    // Refers to the graph being edited, so later edits show through it.
    const EffectGraph& graph() const { return graph_; }
    const PregenOptions& pregenOptions() const { return pregen_.options(); }

    void* query(uint32_t wanted) override;
    IEffectLibrary* getLibrary() override { return library_; }
    bool isModified() override { return isModified_; }
    // Nothing else in the class lowers the flag: whoever has stored the graph must do it.
    void setModified(bool modified) override { isModified_ = modified; }
    void getName(ISafeString* name) override { name->assign(graph_.name.c_str()); }
    void setName(const char* name) override;
    void getDescription(ISafeStringW* description) override { description->assign(graph_.description.c_str()); }
    void setDescription(const WChar* description) override;
    uint32_t getNodeCount() override { return static_cast<uint32_t>(graph_.nodes.size()); }
    IEffectNodeInstance* getNodeInstance(uint32_t node) override { return graph_.nodes[node].instance.get(); }
    int32_t findNode(IEffectNodeInstance* instance) override;
    uint32_t addNode(IEffectNode* kind) override;
    void removeNode(uint32_t node) override;
    void setNodePosition(uint32_t node, int32_t x, int32_t y) override;
    bool getLink(uint32_t node, uint32_t input, uint32_t* source, uint32_t* output) override;
    // On success newNumbers[old] is the new position of each node. When the link is refused, the
    // array is not written.
    bool link(uint32_t target, uint32_t input, uint32_t source, uint32_t output, uint32_t* newNumbers,
              IErrorSink* sink) override;
    bool moveLink(uint32_t oldTarget, uint32_t oldInput, uint32_t newTarget, uint32_t newInput, uint32_t source,
                  uint32_t output, uint32_t* newNumbers, IErrorSink* sink) override;
    void unlink(uint32_t node, uint32_t input) override;
    uint32_t countLinksFrom(uint32_t source, uint32_t output) override;
    void unlinkAllFrom(uint32_t source, uint32_t output) override;
    // Part of the builder, and gone with it.
    IEffectPregen* getPregen() override { return &pregen_; }

private:
    // They throw EffectError.
    void requireInput(uint32_t node, uint32_t input) const;
    void requirePins(uint32_t target, uint32_t input, uint32_t source, uint32_t output) const;
    // Expects pins that requirePins has let through.
    void checkLink(uint32_t target, uint32_t input, const EffectLink& link) const;
    // Does no checks of its own, and may reorder the nodes.
    void setLink(uint32_t target, uint32_t input, const EffectLink& link, uint32_t* newNumbers);

    // Only handed back by getLibrary, never released here.
    IEffectLibrary* library_;
    EffectGraph graph_;
    CEffectPregen pregen_;
    bool isModified_ = false;
};

}  // namespace renderer
