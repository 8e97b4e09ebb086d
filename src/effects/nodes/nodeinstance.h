#pragma once

#include "effects/nodes/effectnode.h"
#include "foundation/refstring.h"
#include "foundation/xmldocument.h"

#include <tuple>

namespace renderer {

class CTextureLibrary;

// The values of one type that a node has, with the names under which materials see them.
template <typename T>
class NodeParameters final : public IEffectNodeInstParameters<T> {
public:
    struct Entry {
        const Parameter* parameter;
        T value;
        CRefString displayName, alias;
    };

    NodeParameters(const NodeKind& kind, ParameterType type);

    // What the node does not have can neither be read nor set.
    void getValue(uint32_t index, T* value) override {
        if (index < entries.size()) *value = entries[index].value;
    }
    void setValue(uint32_t index, const T& value) override {
        if (index < entries.size()) entries[index].value = value;
    }
    void getDisplayName(uint32_t index, ISafeString* name) override {
        if (index < entries.size()) name->assign(entries[index].displayName.c_str());
    }
    void setDisplayName(uint32_t index, const char* name) override {
        if (index < entries.size()) entries[index].displayName = name;
    }
    void getAlias(uint32_t index, ISafeString* alias) override {
        if (index < entries.size()) alias->assign(entries[index].alias.c_str());
    }
    void setAlias(uint32_t index, const char* alias) override {
        if (index < entries.size()) entries[index].alias = alias;
    }

    std::vector<Entry> entries;
};

// A node of a graph: its kind, and all that differs from one node of the kind to the next. Copies share their texts.
class CEffectNodeInstance final : public IEffectNodeInstance {
public:
    explicit CEffectNodeInstance(CEffectNode& node);

    CEffectNode& node() const { return node_; }
    const NodeKind& kind() const { return node_.kind(); }

    // A parameter by its place in the kind. A number stands in x.
    CVector3 value(size_t parameter) const;
    int32_t choice(size_t parameter) const;  // of one that is a whole number, or true or false
    uint64_t textureID(size_t parameter) const;
    // Settings by their names. 0 and empty for one that the kind does not have.
    int32_t number(std::string_view setting) const;
    std::string_view text(std::string_view setting) const;

    // What the node reads of a mesh: 0 the normal, else a set of vertex data, see Setting::Role.
    std::vector<uint32_t> getStreams() const;
    // The baked light that it samples.
    std::vector<LightmapType> getLightmapTypes() const;
    LightmapType lightmapType(LightmapType::Kind kind) const;

    // The names and aliases under which materials see its values.
    std::vector<CRefString> getMaterialNames() const;

    // The elements "Attributes" and "InternalAttributes" of a node in the library's file. What is missing there, or is
    // no value, has its default.
    void readParameters(const xml::CXmlNodeElement& element);
    void readSettings(const xml::CXmlNodeElement& element);
    // What the two pass over, as the kind has nothing of that name.
    std::vector<WText> findUnknownParameters(const xml::CXmlNodeElement& element) const;
    std::vector<WText> findUnknownSettings(const xml::CXmlNodeElement& element) const;
    // And those with a text that is no value of theirs.
    std::vector<std::pair<WText, WText>> findNoValues(const xml::CXmlNodeElement& element) const;
    std::vector<std::pair<WText, WText>> findNoSettings(const xml::CXmlNodeElement& element) const;
    void writeParameters(xml::CXmlNodeElement& element) const;
    void writeSettings(xml::CXmlNodeElement& element) const;

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    IEffectNode* getNode() override { return &node_; }
    void getPosition(int32_t* left, int32_t* top) override;
    IEffectNodeInstParameters<bool>* getBoolParameters() override { return parameters<bool>(); }
    IEffectNodeInstParameters<int32_t>* getIntParameters() override { return parameters<int32_t>(); }
    IEffectNodeInstParameters<float>* getFloatParameters() override { return parameters<float>(); }
    IEffectNodeInstParameters<CVector3>* getVectorParameters() override { return parameters<CVector3>(); }
    IEffectNodeInstParameters<uint64_t>* getTextureParameters() override { return parameters<uint64_t>(); }
    IStdVariant* getInternalParamValue(uint32_t index) override;
    bool setInternalParamValue(uint32_t index, IStdVariant* value) override;

    template <typename T>
    const std::vector<typename NodeParameters<T>::Entry>& entries() const {
        return std::get<NodeParameters<T>>(parameters_).entries;
    }

    int32_t x = 0, y = 0;  // in the editor

private:
    struct SettingValue {
        int32_t number = 0;
        CRefString text;
    };

    template <typename T>
    IEffectNodeInstParameters<T>* parameters() {
        NodeParameters<T>& list = std::get<NodeParameters<T>>(parameters_);
        return list.entries.empty() ? nullptr : &list;
    }
    const SettingValue* find(std::string_view setting) const;

    CEffectNode& node_;
    // By ParameterType, which is their order in files too.
    std::tuple<NodeParameters<bool>, NodeParameters<int32_t>, NodeParameters<float>, NodeParameters<CVector3>,
               NodeParameters<uint64_t>>
        parameters_;
    std::array<SettingValue, 4> settings_;
};

// What the CPU needs to evaluate a node: each value is the node's, or the material's where it is bound to one.
NodeData prepareNode(const CEffectNodeInstance& node, const NodeBindings& bindings,
                     const CEffectStatParameters& material, CTextureLibrary& textures);

}  // namespace renderer
