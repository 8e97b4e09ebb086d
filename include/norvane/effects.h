#pragma once

#include "norvane/host.h"
#include "norvane/variant.h"

// Materials. An effect is a graph of nodes that says how a surface looks; the renderer writes the shaders for it. All
// effects lie in the library "effect/library.xml". A material binds one of them and sets the values that it leaves
// open.
//
// The library owns its effects and lends them; so do effects and nodes with what their `get...` operations give.

namespace renderer {

struct IImage;

// Values

// The parameters of one type that an effect offers to materials, by number.
struct IEffectParametersDesc : IBase {
    static constexpr uint32_t id = 0x768ab4f4;

    virtual uint32_t getCount() = 0;
    virtual void getDisplayName(uint32_t index, ISafeString* name) = 0;
    virtual void getKeyName(uint32_t index, ISafeString* name) = 0;  // by which saved materials find their values again
};

// The values of one material. A number that the effect does not have gives false and changes nothing.
struct IEffectParameters : IBase {
    static constexpr uint32_t id = 0x747d9238;

    virtual bool getBool(uint32_t index, bool* value) = 0;
    virtual bool getLong(uint32_t index, int32_t* value) = 0;
    virtual bool getFloat(uint32_t index, float* value) = 0;
    virtual bool getVector(uint32_t index, CVector3* value) = 0;
    virtual bool getTextureID(uint32_t index, uint64_t* texture) = 0;
    virtual bool setBool(uint32_t index, bool value) = 0;
    virtual bool setLong(uint32_t index, int32_t value) = 0;
    virtual bool setFloat(uint32_t index, float value) = 0;
    virtual bool setVector(uint32_t index, const CVector3& value) = 0;
    virtual bool setTexture(uint32_t index, IImage* image) = 0;
    virtual bool setTextureID(uint32_t index, uint64_t texture) = 0;  // one of the texture library
};

// Values of one object that shares its materials with others: each is the material's until it is set here.
struct ILocalEffectParameters : IEffectParameters {
    static constexpr uint32_t id = 0x8170a571;

    // Back to the material's value. Only values that were ever set here can be read here.
    virtual void resetBool(uint32_t index) = 0;
    virtual void resetLong(uint32_t index) = 0;
    virtual void resetFloat(uint32_t index) = 0;
    virtual void resetVector(uint32_t index) = 0;
    virtual void resetTexture(uint32_t index) = 0;
};

// Kinds of nodes

struct IEffectNodePin : IBase {
    static constexpr uint32_t id = 0xf4898e19;

    virtual void getTypeName(ISafeString* name) = 0;  // "RGB", "Scalar", "LitRGB"...
    virtual void getLabel(ISafeString* label) = 0;
};

struct IEffectNodeOutput : IEffectNodePin {
    static constexpr uint32_t id = 0x580aa24c;
};

struct IEffectNodeInput : IEffectNodePin {
    static constexpr uint32_t id = 0x4bec9457;

    virtual bool accepts(IEffectNodeOutput* source) = 0;
};

struct IEffectEnumInfo : IBase {
    static constexpr uint32_t id = 0x31129bc8;

    virtual void getValueName(ISafeString* name, uint32_t index) = 0;  // of the smallest value + index
};

struct IEffectIntParamInfo : IBase {
    static constexpr uint32_t id = 0xa90fb5f2;

    virtual int32_t getMin() = 0;
    virtual int32_t getMax() = 0;
    virtual IEffectEnumInfo* getEnumInfo() = 0;  // null for plain numbers
};

// There for positions and directions; colours have none.
struct IEffectVectorParamInfo : IBase {
    static constexpr uint32_t id = 0xb2779ec3;

    virtual uint32_t getMeaning() = 0;  // 0, so far
};

// The parameters of one type that a kind of node has.
struct IEffectNodeParameters : IBase {
    static constexpr uint32_t id = 0x4ce2abc6;

    virtual uint32_t getCount() = 0;
    virtual void getName(uint32_t index, ISafeString* name) = 0;
    virtual int32_t findParameter(const char* name) = 0;  // -1 when there is none
};

// What a node can be. docs/effects.md describes all of them.
//
// Parameters can be offered to materials, see IEffectNodeInstParameters. Internal parameters belong to the graph: which
// texture coordinates a node reads, how an output blends.
struct IEffectNode : IBase {
    static constexpr uint32_t id = 0xa26d9435;

    virtual void getDisplayName(ISafeString* name) = 0;
    virtual void getCategory(ISafeString* name) = 0;
    virtual uint32_t getTypeID() = 0;  // its number in the library's file
    virtual uint32_t getInputCount() = 0;
    virtual IEffectNodeInput* getInputPin(uint32_t index) = 0;
    virtual bool isInputRequired(uint32_t index) = 0;
    virtual uint32_t getOutputCount() = 0;
    virtual IEffectNodeOutput* getOutputPin(uint32_t index) = 0;

    // Null for a type that the kind has no parameters of.
    virtual IEffectNodeParameters* getBoolParameters() = 0;
    virtual IEffectNodeParameters* getIntParameters() = 0;
    virtual IEffectNodeParameters* getFloatParameters() = 0;
    virtual IEffectNodeParameters* getVectorParameters() = 0;
    virtual IEffectNodeParameters* getTextureParameters() = 0;
    virtual IEffectIntParamInfo* getIntParameterInfo(uint32_t index) = 0;        // null when any number will do
    virtual IEffectVectorParamInfo* getVectorParameterInfo(uint32_t index) = 0;  // null for a colour

    virtual uint32_t getInternalParamCount() = 0;
    virtual void getInternalParamName(uint32_t index, ISafeString* name) = 0;
    virtual uint32_t getInternalParamType(uint32_t index) = 0;  // 0 true or false, 1 whole number, 2 number, 5 text
    // An IEffectIntParamInfo, or null. With type 0 it can be an IEffectEnumInfo: then the value is a number.
    virtual IBase* getInternalParamInfo(uint32_t index) = 0;
    virtual int32_t findInternalParam(const char* name) = 0;  // -1 when there is none
};

// Nodes

// The values of one type of a node. One with a display name is offered to materials; several with the same alias, or
// without one with the same display name, are offered as one, as long as their values agree. Names are in ASCII.
template <typename T>
struct IEffectNodeInstParameters {
    virtual void getValue(uint32_t index, T* value) = 0;
    virtual void setValue(uint32_t index, const T& value) = 0;
    virtual void getDisplayName(uint32_t index, ISafeString* name) = 0;
    virtual void setDisplayName(uint32_t index, const char* name) = 0;
    virtual void getAlias(uint32_t index, ISafeString* alias) = 0;
    virtual void setAlias(uint32_t index, const char* alias) = 0;

protected:
    ~IEffectNodeInstParameters() = default;
};

struct IEffectNodeInstance : IBase {
    static constexpr uint32_t id = 0x42028cc7;

    virtual IEffectNode* getNode() = 0;
    virtual void getPosition(int32_t* x, int32_t* y) = 0;  // in the editor
    // Null for a type that the kind has no parameters of.
    virtual IEffectNodeInstParameters<bool>* getBoolParameters() = 0;
    virtual IEffectNodeInstParameters<int32_t>* getIntParameters() = 0;
    virtual IEffectNodeInstParameters<float>* getFloatParameters() = 0;
    virtual IEffectNodeInstParameters<CVector3>* getVectorParameters() = 0;
    virtual IEffectNodeInstParameters<uint64_t>* getTextureParameters() = 0;
    virtual IStdVariant* getInternalParamValue(uint32_t index) = 0;  // the caller releases it
    virtual bool setInternalParamValue(uint32_t index, IStdVariant* value) = 0;
};

// Effects

// Which shaders are made ahead of use, when the host asks for it (`IEffectBase::pregenerate`). What is not set has its
// default: one directional light, four point lights, four lightmaps, and everything else true.
struct IEffectPregen : IBase {
    static constexpr uint32_t id = 0x346b8a9d;

    virtual bool isEnabled() = 0;
    virtual void setEnabled(bool value) = 0;
    virtual bool getFog() = 0;
    virtual void setFog(bool value) = 0;
    virtual void resetFog() = 0;
    virtual bool hasFog() = 0;
    virtual uint32_t getDirLights() = 0;
    virtual void setDirLights(uint32_t value) = 0;
    virtual void resetDirLights() = 0;
    virtual bool hasDirLights() = 0;
    virtual uint32_t getPointLights() = 0;
    virtual void setPointLights(uint32_t value) = 0;
    virtual void resetPointLights() = 0;
    virtual bool hasPointLights() = 0;
    virtual uint32_t getLightmaps() = 0;
    virtual void setLightmaps(uint32_t value) = 0;
    virtual void resetLightmaps() = 0;
    virtual bool hasLightmaps() = 0;
    virtual bool getPerTexel() = 0;
    virtual void setPerTexel(bool value) = 0;
    virtual void resetPerTexel() = 0;
    virtual bool hasPerTexel() = 0;
    virtual bool getPerVertex() = 0;
    virtual void setPerVertex(bool value) = 0;
    virtual void resetPerVertex() = 0;
    virtual bool hasPerVertex() = 0;
};

struct IEffectBuilder;
struct IEffectLibrary;

struct IEffectBase : IBase {
    static constexpr uint32_t id = 0xa177b05d;

    virtual IEffectLibrary* getLibrary() = 0;
    virtual uint64_t getID() = 0;
    virtual uint64_t getVersionID() = 0;  // another one for each version of the graph
    virtual void getName(ISafeString* name) = 0;
    virtual void getDescription(ISafeStringW* description) = 0;
    virtual IEffectParametersDesc* getBoolParameters() = 0;
    virtual IEffectParametersDesc* getLongParameters() = 0;
    virtual IEffectParametersDesc* getFloatParameters() = 0;
    virtual IEffectParametersDesc* getVectorParameters() = 0;
    virtual IEffectParametersDesc* getTextureParameters() = 0;
    virtual IEffectIntParamInfo* getIntParamInfo(uint32_t index) = 0;        // null when any number will do
    virtual IEffectVectorParamInfo* getVectorParamInfo(uint32_t index) = 0;  // null for a colour
    virtual IEffectBuilder* edit() = 0;  // a copy to change; the caller releases it. Null for built-in effects
    virtual bool pregenerate() = 0;      // may take minutes
    virtual bool isBlended() = 0;
};

// Those that every library has. They lead to IEffectBase by query.
struct IEffectBuiltin : IBase {
    static constexpr uint32_t id = 0xa896b196;
};

struct IEffectDiffuse : IBase {
    static constexpr uint32_t id = 0x0cde890b;
};

struct IEffectCustom : IBase {
    static constexpr uint32_t id = 0xed00a3b0;

    virtual IEffectPregen* getPregen() = 0;  // changes count at once
};

// A graph while it is edited. Every link leads from an earlier node to a later one: an operation that makes a link may
// renumber the nodes, and says so in `newNumbers`, which has room for a number for each node.
struct IEffectBuilder : IGeneric {
    static constexpr uint32_t id = 0xced3b530;

    virtual IEffectLibrary* getLibrary() = 0;
    virtual bool isModified() = 0;  // the graph: code that changes values and names of its nodes says so itself
    virtual void setModified(bool modified) = 0;
    virtual void getName(ISafeString* name) = 0;
    virtual void setName(const char* name) = 0;  // ASCII
    virtual void getDescription(ISafeStringW* description) = 0;
    virtual void setDescription(const WChar* description) = 0;
    virtual uint32_t getNodeCount() = 0;
    virtual IEffectNodeInstance* getNodeInstance(uint32_t node) = 0;
    virtual int32_t findNode(IEffectNodeInstance* instance) = 0;  // -1 when it is none of these
    virtual uint32_t addNode(IEffectNode* kind) = 0;              // its number
    virtual void removeNode(uint32_t node) = 0;
    virtual void setNodePosition(uint32_t node, int32_t x, int32_t y) = 0;
    virtual bool getLink(uint32_t node, uint32_t input, uint32_t* source, uint32_t* output) = 0;  // false without one
    virtual bool link(uint32_t target, uint32_t input, uint32_t source, uint32_t output, uint32_t* newNumbers,
                      IErrorSink* sink) = 0;
    virtual bool moveLink(uint32_t oldTarget, uint32_t oldInput, uint32_t newTarget, uint32_t newInput, uint32_t source,
                          uint32_t output, uint32_t* newNumbers, IErrorSink* sink) = 0;
    virtual void unlink(uint32_t node, uint32_t input) = 0;
    virtual uint32_t countLinksFrom(uint32_t source, uint32_t output) = 0;
    virtual void unlinkAllFrom(uint32_t source, uint32_t output) = 0;
    virtual IEffectPregen* getPregen() = 0;
};

// The custom effects, in no particular order. It ends before they change.
struct ILibEffectEnum : IGeneric {
    static constexpr uint32_t id = 0xcd20a955;

    virtual void reset() = 0;
    virtual IEffectCustom* next() = 0;  // null at the end
};

struct IEffectLibrary : IBase {
    static constexpr uint32_t id = 0xc67880df;

    virtual bool isModified() = 0;
    virtual bool hasModifiedAttribute() = 0;  // the file was marked "Modified" when it was read
    virtual uint32_t getRevision() = 0;
    virtual bool isEffectUsed(IBase* effect) = 0;  // by a material
    virtual uint32_t getBuiltinCount() = 0;
    virtual IEffectBuiltin* getBuiltin(uint32_t index) = 0;
    virtual IEffectDiffuse* getDiffuse() = 0;
    virtual ILibEffectEnum* createEnumerator() = 0;
    virtual uint32_t getNodeKindCount() = 0;
    virtual IEffectNode* getNodeKind(uint32_t index) = 0;
    virtual IEffectBase* getEffect(uint64_t effect) = 0;  // null when there is none; the file has the number in base 36
    virtual IEffectBuilder* createBuilder() = 0;
    virtual IEffectCustom* addEffect(IEffectBuilder* builder, IErrorSink* sink) = 0;
    // The effect keeps its identifier. Refused, as removing is, while a material uses it. To replace one in use, add
    // the new graph as another effect, give that to the materials, replace, give them the first one again, and remove
    // the other.
    virtual IEffectCustom* replaceEffect(IBase* effect, IEffectBuilder* builder, IErrorSink* sink) = 0;
    virtual bool removeEffect(IBase* effect) = 0;
    virtual bool save() = 0;                 // the old file stays when that fails
    virtual bool pregenerateBuiltins() = 0;  // the shaders of shadows; may take minutes
};

}  // namespace renderer
