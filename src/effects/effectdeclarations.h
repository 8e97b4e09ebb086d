#pragma once

#include "effects/effectgraph.h"

#include <functional>

namespace renderer {

// The values of one type that an effect offers to its materials.
template <typename T>
class EffectDeclarations final : public IEffectParametersDesc {
public:
    struct Declaration {
        T value;  // until a material has another one
        CRefString displayName, keyName;
        const Parameter* parameter;  // of the first node that has it
        CEffectNode* node;
        uint32_t index;  // among the node's parameters of this type
        bool selectsCode = false;
    };

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getCount() override { return static_cast<uint32_t>(list.size()); }
    void getDisplayName(uint32_t index, ISafeString* name) override { name->assign(list[index].displayName.c_str()); }
    void getKeyName(uint32_t index, ISafeString* name) override { name->assign(list[index].keyName.c_str()); }

    std::vector<Declaration> list;
};

// What materials can set of an effect, and where each node finds its values. Parameters of nodes that have the same key
// are one for materials. When their values differ, they are none: each node keeps its own.
struct EffectValues {
    explicit EffectValues(const EffectGraph& graph);

    EffectDeclarations<bool> bools;
    EffectDeclarations<int32_t> longs;
    EffectDeclarations<float> floats;
    EffectDeclarations<CVector3> vectors;
    EffectDeclarations<uint64_t> textures;
    std::vector<NodeBindings> bindings;   // by node
    std::vector<uint64_t> fixedTextures;  // of nodes alone, from Binding::firstFixed on
};

// Makes the values of a material those of another effect: what `previous` has under the same key stays.
using FindTexture = std::function<TexturePtr(uint64_t)>;
void adaptValues(const EffectValues& effect, IEffectBase* previous, CEffectStatParameters& values,
                 const FindTexture& findTexture);

}  // namespace renderer
