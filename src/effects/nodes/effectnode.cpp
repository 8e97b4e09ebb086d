/*
 * Presents the library's kinds of nodes to hosts and graphs through the node interfaces.
 * effectNodes builds the list once from four tables of kinds, with further entries for the lit and
 * planar twins, and findEffectNode searches it by number. A CEffectNode refers to its kind, which
 * must outlive it, and its constructor wraps pins, parameters and settings in small objects; the
 * pointers that its getters return belong to the node or to static storage. Whether two pins fit
 * is decided by the type names in pinTypes.
 */
#include "effects/nodes/effectnode.h"

#include "effects/nodes/kindtables.h"

#include <algorithm>
#include <string>

namespace renderer {

namespace {

// By Category.
constexpr std::string_view categoryNames[] = {
    "Inputs",           "Outputs",      "Lighting", "Color modifiers", "Scalar modifiers", "Normal modifiers",
    "BumpUV Modifiers", "UV Modifiers", "Mergers",  "Splitters",       "Switchers",        "Other",
    "Debugging",
};

// By PinType. Inputs that take lit colours alone say so in their label.
struct PinTypeText {
    std::string_view name, inputLabel;
    std::array<std::string_view, 2> accepted;  // names of outputs
};
// clang-format off
constexpr PinTypeText pinTypes[] = {
    {},
    {"Scalar",  "Scalar",  {"Scalar"}},
    {"RGB",     "RGB",     {"RGB"}},
    {"RGBA",    "RGBA",    {"RGBA"}},
    {"LitRGB",  "LitRGB",  {"LitRGB", "RGB"}},
    {"LitRGB",  "LitRGB+", {"LitRGB"}},
    {"LitRGBA", "LitRGBA", {"LitRGBA", "RGBA"}},
    {"Normal",  "Normal",  {"Normal"}},
    {"UV",      "UV",      {"UV"}},
    {"BumpUV",  "BumpUV",  {"BumpUV"}},
};
// clang-format on
static_assert(std::size(pinTypes) == static_cast<size_t>(PinType::bumpUV) + 1);

void assign(ISafeString* text, std::string_view value) {
    text->assign(value.data(), static_cast<uint32_t>(value.size()));
}

// Only dual pins change, and only in the lit twin: rgb becomes litRGB and anything else litRGBA,
// so a dual pin has to be rgb or rgba. The planar twin keeps the plain types.
PinType pinType(const Pin& pin, CEffectNode::Twin twin) {
    if (!pin.isDual || twin != CEffectNode::lit) return pin.type;
    return pin.type == PinType::rgb ? PinType::litRGB : PinType::litRGBA;
}

class ValueNames final : public IEffectEnumInfo {
public:
    explicit ValueNames(std::span<const std::string_view> names) : names_(names) {}
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    // An index out of range leaves the caller's string as it was.
    void getValueName(ISafeString* name, uint32_t index) override {
        if (index < names_.size()) assign(name, names_[index]);
    }

private:
    std::span<const std::string_view> names_;
};

class Range final : public IEffectIntParamInfo {
public:
    Range(int32_t min, int32_t max, std::span<const std::string_view> names)
        : min_(min), max_(max), names_(names), isNamed_(!names.empty()) {}
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    int32_t getMin() override { return min_; }
    int32_t getMax() override { return max_; }
    // The names lie inside the range, so this pointer is good only as long as the range is. Null
    // tells that the values are plain numbers.
    IEffectEnumInfo* getEnumInfo() override { return isNamed_ ? &names_ : nullptr; }

private:
    int32_t min_, max_;
    ValueNames names_;
    bool isNamed_;
};

// Tells that a vector parameter is a place. It has no state, so getVectorParameterInfo can hand
// out one object for all nodes.
class PlaceInfo final : public IEffectVectorParamInfo {
public:
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getMeaning() override { return 0; }
};

// A range comes before names and carries them along, to be had through getEnumInfo. An offeredMax
// of 0 means that there is no range; names alone then give ValueNames, and a setting with neither
// gives null.
std::unique_ptr<IBase> makeSettingInfo(const Setting& setting) {
    if (setting.offeredMax != 0) return std::make_unique<Range>(setting.min, setting.offeredMax, setting.valueNames);
    if (!setting.valueNames.empty()) return std::make_unique<ValueNames>(setting.valueNames);
    return nullptr;
}

}  // namespace

class CEffectNode::Input final : public IEffectNodeInput {
public:
    Input(const Pin& pin, Twin twin)
        : type_(pinType(pin, twin)), text_(pinTypes[static_cast<size_t>(type_)]), label_(pin.label) {}

    // Editors tell the inputs for lit colours from all others by this.
    void* query(uint32_t wanted) override {
        // type_ is already that of the twin, so a dual input can answer to IEffectNodePin::id in
        // the plain entry and refuse it in the lit one.
        const bool takesLit = text_.name.starts_with("Lit");
        return wanted == IEffectNodeInput::id || (wanted == IEffectNodePin::id && !takesLit) ? this : nullptr;
    }
    void getTypeName(ISafeString* name) override { assign(name, text_.name); }
    void getLabel(ISafeString* label) override { assign(label, label_.empty() ? text_.inputLabel : label_); }
    bool accepts(IEffectNodeOutput* source) override {
        // The source is known only by its interface here, so its type name is fetched into a
        // string. CEffectNode::accepts has the output itself and compares without this copy.
        std::string name;
        CSafeString out(name);
        source->getTypeName(&out);
        return accepts(std::string_view(name));
    }
    bool accepts(std::string_view typeName) const {
        // Types that accept a single name leave the second place of the array empty. Without the
        // first test, an output with an empty type name would match that place.
        return !typeName.empty() && std::ranges::find(text_.accepted, typeName) != text_.accepted.end();
    }

private:
    PinType type_;
    const PinTypeText& text_;
    std::string_view label_;
};

class CEffectNode::Output final : public IEffectNodeOutput {
public:
    Output(const Pin& pin, Twin twin)
        : typeName(pinTypes[static_cast<size_t>(pinType(pin, twin))].name), label_(pin.label) {}

    void* query(uint32_t wanted) override {
        return wanted == IEffectNodeOutput::id || wanted == IEffectNodePin::id ? this : nullptr;
    }
    void getTypeName(ISafeString* name) override { assign(name, typeName); }
    void getLabel(ISafeString* label) override { assign(label, label_.empty() ? typeName : label_); }

    const std::string_view typeName;

private:
    std::string_view label_;
};

class CEffectNode::Parameters final : public IEffectNodeParameters {
public:
    Parameters(const NodeKind& kind, ParameterType type) {
        // Entries without a name are unused places. An index counts the named parameters of this
        // type alone, so a number that stands behind a texture in the table still has index 0.
        for (const Parameter& parameter : kind.parameters)
            if (!parameter.name.empty() && parameter.type == type) add(parameter);
    }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getCount() override { return static_cast<uint32_t>(list_.size()); }
    void getName(uint32_t index, ISafeString* name) override {
        if (index < list_.size()) assign(name, list_[index]->name);
    }
    int32_t findParameter(const char* name) override {
        // The name must not be null, since string_view measures its length.
        const auto found = std::ranges::find(list_, std::string_view(name), &Parameter::name);
        return found == list_.end() ? -1 : static_cast<int32_t>(found - list_.begin());
    }

    IEffectIntParamInfo* range(uint32_t index) const { return index < ranges_.size() ? ranges_[index].get() : nullptr; }
    bool isPlace(uint32_t index) const { return index < list_.size() && list_[index]->isPlace; }

private:
    void add(const Parameter& parameter) {
        // Both lists grow together, so that one index serves for both. A parameter whose max is 0
        // has no range, but still takes a place in ranges_, as null.
        list_.push_back(&parameter);
        ranges_.push_back(
            parameter.max == 0 ? nullptr : std::make_unique<Range>(0, parameter.max, std::span<std::string_view>()));
    }

    std::vector<const Parameter*> list_;
    std::vector<std::unique_ptr<Range>> ranges_;
};

// Unused pins are left out of inputs_ and outputs_, while inputType and outputType index the
// kind's own arrays. The used pins must therefore come first in a kind, or the numbers would no
// longer agree.
CEffectNode::CEffectNode(const NodeKind& kind, Twin twin) : kind_(kind), twin_(twin) {
    for (const Pin& pin : kind.inputs)
        if (pin.type != PinType::none) inputs_.emplace_back(pin, twin);
    for (const Pin& pin : kind.outputs)
        if (pin.type != PinType::none) outputs_.emplace_back(pin, twin);
    // The lists are later found by the value of their ParameterType, so this order must be that of
    // the enum.
    for (const ParameterType type : {ParameterType::boolean, ParameterType::integer, ParameterType::number,
                                     ParameterType::vector, ParameterType::texture})
        parameters_.emplace_back(kind, type);
    // settingInfos_ has four places, which the settings of a kind must not exceed. Infos keep the
    // positions of their settings, with null for those that have none.
    std::ranges::transform(kind.settings, settingInfos_.begin(), makeSettingInfo);
}

CEffectNode::~CEffectNode() = default;

size_t CEffectNode::inputCount() const {
    return inputs_.size();
}

size_t CEffectNode::outputCount() const {
    return outputs_.size();
}

PinType CEffectNode::inputType(size_t input) const {
    return pinType(kind_.inputs[input], twin_);
}

PinType CEffectNode::outputType(size_t output) const {
    return pinType(kind_.outputs[output], twin_);
}

bool CEffectNode::accepts(size_t input, const CEffectNode& source, size_t output) const {
    // Both indexes must be below the pin counts of their nodes, as they are not checked here.
    return inputs_[input].accepts(source.outputs_[output].typeName);
}

void CEffectNode::getDisplayName(ISafeString* name) {
    // Indexed by Twin, so the order must stay plain, lit, planar.
    constexpr std::string_view suffixes[] = {"", " [LIT version]", " (SR)"};
    assign(name, std::string(kind_.name).append(suffixes[twin_]));
}

void CEffectNode::getCategory(ISafeString* name) {
    assign(name, categoryNames[static_cast<size_t>(kind_.category)]);
}

IEffectNodeInput* CEffectNode::getInputPin(uint32_t index) {
    return index < inputs_.size() ? &inputs_[index] : nullptr;
}

IEffectNodeOutput* CEffectNode::getOutputPin(uint32_t index) {
    return index < outputs_.size() ? &outputs_[index] : nullptr;
}

IEffectNodeParameters* CEffectNode::parameters(ParameterType type) {
    Parameters& list = parameters_[static_cast<size_t>(type)];
    // A type without parameters gives null, not an empty list.
    return list.getCount() == 0 ? nullptr : &list;
}

IEffectIntParamInfo* CEffectNode::getIntParameterInfo(uint32_t index) {
    return parameters_[static_cast<size_t>(ParameterType::integer)].range(index);
}

IEffectVectorParamInfo* CEffectNode::getVectorParameterInfo(uint32_t index) {
    static PlaceInfo place;
    return parameters_[static_cast<size_t>(ParameterType::vector)].isPlace(index) ? &place : nullptr;
}

uint32_t CEffectNode::getInternalParamCount() {
    // Only named settings count, but indexes run over all places, so the named ones must come
    // first: with names in places 0 and 2, the count of 2 would end before the last one.
    return static_cast<uint32_t>(
        std::ranges::count_if(kind_.settings, [](const Setting& setting) { return !setting.name.empty(); }));
}

void CEffectNode::getInternalParamName(uint32_t index, ISafeString* name) {
    assign(name, setting(index).name);
}

IBase* CEffectNode::getInternalParamInfo(uint32_t index) {
    return index < settingInfos_.size() ? settingInfos_[index].get() : nullptr;
}

const Setting& CEffectNode::setting(uint32_t index) const {
    // Static, because a reference to it is returned.
    static constexpr Setting none;
    return index < kind_.settings.size() ? kind_.settings[index] : none;
}

int32_t CEffectNode::findInternalParam(const char* name) {
    const std::string_view wanted = name;
    const auto found = std::ranges::find(kind_.settings, wanted, &Setting::name);
    // Unused settings have empty names, so an empty name could match one of them and is refused.
    return wanted.empty() || found == kind_.settings.end() ? -1 : static_cast<int32_t>(found - kind_.settings.begin());
}

namespace {

// Editors show the kinds in this order.
constexpr uint16_t libraryOrder[] = {
    1,   3,   2,   4,   5,   6,   7,   8,   9,   15,  11,  12,  13,  14,  16,  17,  18,  100, 101, 102, 103, 104, 105,
    106, 107, 108, 109, 110, 111, 112, 113, 114, 115, 116, 117, 118, 119, 120, 121, 122, 123, 124, 125, 126, 127, 128,
    129, 130, 131, 132, 133, 134, 135, 136, 137, 138, 140, 139, 141, 142, 143, 144, 145, 146, 147, 148, 149, 300, 301,
    302, 150, 154, 155, 156, 157, 158, 159, 201, 202, 203, 204, 205, 206, 211, 207, 208, 209, 210, 250, 251,
};

// getTypeID adds the twin to the kind's number: a kind numbered 300 has 301 for its lit entry and
// 302 for its planar one. The tables must leave those numbers free, or findEffectNode would find
// only one of the two nodes.
std::vector<std::unique_ptr<CEffectNode>> makeNodes() {
    std::vector<std::unique_ptr<CEffectNode>> nodes;
    for (const auto& table : {kinds::inputs(), kinds::modifiers(), kinds::lighting(), kinds::outputs()})
        for (const NodeKind& kind : table) {
            nodes.push_back(std::make_unique<CEffectNode>(kind, CEffectNode::plain));
            // The first output alone decides whether there is a lit entry.
            if (kind.outputs[0].isDual) nodes.push_back(std::make_unique<CEffectNode>(kind, CEffectNode::lit));
            if (kind.renders == RenderKind::color)
                nodes.push_back(std::make_unique<CEffectNode>(kind, CEffectNode::planar));
        }
    // A number that is missing from libraryOrder gets the position behind the last one, so its
    // node goes to the end of the list.
    std::ranges::sort(nodes, {}, [](const std::unique_ptr<CEffectNode>& node) {
        return std::ranges::find(libraryOrder, node->getTypeID()) - libraryOrder;
    });
    return nodes;
}

}  // namespace

std::span<const std::unique_ptr<CEffectNode>> effectNodes() {
    // Built on the first call and not changed afterwards, so pointers to the nodes stay good while
    // the program runs.
    static const std::vector<std::unique_ptr<CEffectNode>> nodes = makeNodes();
    return nodes;
}

CEffectNode* findEffectNode(uint32_t typeId) {
    const auto nodes = effectNodes();
    const auto found = std::ranges::find(nodes, typeId, [](const auto& node) { return node->getTypeID(); });
    return found == nodes.end() ? nullptr : found->get();
}

}  // namespace renderer
