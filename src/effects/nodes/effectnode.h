#pragma once

#include "effects/nodes/node.h"

#include <vector>

namespace renderer {

// A kind of node as hosts and graphs see it: an entry of the library's list. Some kinds have two entries, whose numbers
// and pins differ: for lit colours, or for what mirrors and water show.
class CEffectNode final : public IEffectNode {
public:
    enum Twin : uint8_t { plain, lit, planar };

    CEffectNode(const NodeKind& kind, Twin twin);
    ~CEffectNode() override;

    const NodeKind& kind() const { return kind_; }
    RenderKind renders() const { return twin_ == planar ? RenderKind::planarColor : kind_.renders; }
    size_t inputCount() const;
    size_t outputCount() const;
    PinType inputType(size_t input) const;
    PinType outputType(size_t output) const;
    bool accepts(size_t input, const CEffectNode& source, size_t output) const;

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getDisplayName(ISafeString* name) override;
    void getCategory(ISafeString* name) override;
    uint32_t getTypeID() override { return kind_.typeId + twin_; }
    uint32_t getInputCount() override { return static_cast<uint32_t>(inputCount()); }
    IEffectNodeInput* getInputPin(uint32_t index) override;
    bool isInputRequired(uint32_t index) override { return index < inputCount() && kind_.inputs[index].required; }
    uint32_t getOutputCount() override { return static_cast<uint32_t>(outputCount()); }
    IEffectNodeOutput* getOutputPin(uint32_t index) override;
    IEffectNodeParameters* getBoolParameters() override { return parameters(ParameterType::boolean); }
    IEffectNodeParameters* getIntParameters() override { return parameters(ParameterType::integer); }
    IEffectNodeParameters* getFloatParameters() override { return parameters(ParameterType::number); }
    IEffectNodeParameters* getVectorParameters() override { return parameters(ParameterType::vector); }
    IEffectNodeParameters* getTextureParameters() override { return parameters(ParameterType::texture); }
    IEffectIntParamInfo* getIntParameterInfo(uint32_t index) override;
    IEffectVectorParamInfo* getVectorParameterInfo(uint32_t index) override;
    uint32_t getInternalParamCount() override;
    void getInternalParamName(uint32_t index, ISafeString* name) override;
    uint32_t getInternalParamType(uint32_t index) override { return setting(index).type; }
    IBase* getInternalParamInfo(uint32_t index) override;
    int32_t findInternalParam(const char* name) override;

private:
    class Input;
    class Output;
    class Parameters;
    IEffectNodeParameters* parameters(ParameterType type);
    const Setting& setting(uint32_t index) const;  // an empty one when the kind has fewer

    const NodeKind& kind_;
    const Twin twin_;
    std::vector<Input> inputs_;
    std::vector<Output> outputs_;
    std::vector<Parameters> parameters_;  // by type
    std::array<std::unique_ptr<IBase>, 4> settingInfos_;
};

// All of them, in the order of the library.
std::span<const std::unique_ptr<CEffectNode>> effectNodes();
CEffectNode* findEffectNode(uint32_t typeId);  // null when there is none

}  // namespace renderer
