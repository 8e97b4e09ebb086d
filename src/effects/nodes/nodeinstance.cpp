/*
 * Keeps the values of one node of an effect graph, reads and writes them as XML, and gives them
 * out through the node's interfaces and to the evaluation on the CPU. Parameters lie in one list
 * per type, so a place in the kind is first turned into an index within its type; settings lie in
 * an array in the kind's own order. The constructor fills both with the kind's defaults, so
 * reading has to touch just what a file gives. The functions that find unknown names or bad values
 * look at the same elements as reading does, but report instead of storing. prepareNode finally
 * merges a node's values with those of a material.
 */
#include "effects/nodes/nodeinstance.h"

#include "foundation/text.h"
#include "foundation/values.h"
#include "foundation/variant.h"
#include "textures/texturelibrary.h"

#include <algorithm>

namespace renderer {

namespace {

// Values in files. Texture identifiers are in base 36.

template <typename T>
WText valueText(const T& value) {
    return toWideText(value);
}
template <>
WText valueText(const float& value) {
    return latin1ToWide(floatToText(value, 6));
}
template <>
WText valueText(const uint64_t& value) {
    return uint64ToBase36W(value);
}

// False for what is no value.
template <typename T>
bool readValue(const WText& text, const Parameter&, T& value) {
    return parseLenient(std::u16string_view(text), value);
}
template <>
bool readValue(const WText& text, const Parameter&, uint64_t& value) {
    return parseBase36(text, value);
}
template <>
bool readValue(const WText& text, const Parameter& parameter, int32_t& value) {
    if (!parseLenient(std::u16string_view(text), value)) return false;
    // A maximum of 0 stands for no limit. Otherwise the number is held between 0 and the maximum:
    // with 5, a text of 9 gives 5 and -2 gives 0. Such a number still counts as a value, so
    // findNoValues does not report it.
    if (parameter.max != 0) value = std::clamp(value, 0, parameter.max);
    return true;
}

// Names for materials are ASCII; another text leaves the name as it is.
void readName(const xml::CXmlNodeElement& element, std::u16string_view attribute, CRefString& name) {
    std::string ascii;
    if (const WText* text = element.findNamedEntry(attribute); text && wideToAscii(*text, ascii)) name = ascii;
}

template <typename T>
T defaultValue(const Parameter& parameter) {
    // The kind holds each default as a vector, whatever the type. The other types take its x: 2.7
    // becomes 2 for an integer and true for a boolean.
    if constexpr (std::same_as<T, CVector3>) {
        return parameter.value;
    } else {
        return static_cast<T>(parameter.value.x);
    }
}

// Parameters and settings name their elements alike.
template <typename Described>
WText elementName(const Described& value) {
    // Reading, writing and the search for unknown elements all take the name from here, so that
    // they agree on it. The serial name goes first, which lets the other name change without
    // breaking files.
    return latin1ToWide(value.serialName.empty() ? value.name : value.serialName);
}

template <typename Described>
std::vector<WText> findUnknown(const xml::CXmlNodeElement& element, std::span<const Described> known) {
    std::vector<WText> names;
    for (const auto& child : element.children) {
        const xml::CXmlNodeElement* const value = std::as_const(*child).asElement();
        // The projection compares the element with the name that each description has in files,
        // not with its plain name.
        if (value && std::ranges::find(known, value->name, elementName<Described>) == known.end())
            names.push_back(value->name);
    }
    return names;
}

template <typename T>
void readEntry(const xml::CXmlNodeElement& attributes, typename NodeParameters<T>::Entry& entry) {
    const xml::CXmlNodeElement* element = attributes.findElement(elementName(*entry.parameter));
    // A missing element or attribute leaves the entry as it is. After construction that is the
    // default, so a node is best read right after it is made; a second reading would keep older
    // values.
    if (!element) return;
    if (const WText* text = element->findNamedEntry(u"Value")) readValue(*text, *entry.parameter, entry.value);
    readName(*element, u"DisplayName", entry.displayName);
    readName(*element, u"Alias", entry.alias);
}

template <typename T>
void writeEntry(xml::CXmlNodeElement& attributes, const typename NodeParameters<T>::Entry& entry) {
    xml::CXmlNodeElement& element = attributes.appendElement(elementName(*entry.parameter));
    // The element is written even if nothing in it differs, but a default value is left out, and
    // so are a display name equal to the parameter's and an empty alias. Reading gets these back
    // from the constructor. A default changed in the kind therefore also changes the nodes in
    // files that relied on it.
    if (!(entry.value == defaultValue<T>(*entry.parameter))) element.addAttribute(u"Value", valueText(entry.value));
    if (entry.displayName != entry.parameter->name)
        element.addAttribute(u"DisplayName", latin1ToWide(entry.displayName));
    if (!entry.alias.empty()) element.addAttribute(u"Alias", latin1ToWide(entry.alias));
}

// Its number among the parameters of the same type.
size_t indexInType(const NodeKind& kind, size_t parameter) {
    // Counts those of the same type that stand before it: in a kind with number, vector, number,
    // the last has index 1 among the numbers. The lists leave out parameters without a name while
    // this counts them, so the two agree as long as the nameless ones come last.
    return std::ranges::count(kind.parameters.begin(), kind.parameters.begin() + parameter,
                              kind.parameters[parameter].type, &Parameter::type);
}

// Flags with named values are numbers as well.
bool isFlag(const Setting& setting) {
    // The "Blending" of two-sided outputs is such a case: its type is flag, but it goes up to 2,
    // which a plain true or false would lose.
    return setting.type == Setting::flag && setting.valueNames.empty();
}

}  // namespace

template <typename T>
NodeParameters<T>::NodeParameters(const NodeKind& kind, ParameterType type) {
    // Entries keep the order of the kind, on which indexInType relies. Each points to its
    // parameter in the kind, which therefore has to outlive the instance.
    for (const Parameter& parameter : kind.parameters)
        if (!parameter.name.empty() && parameter.type == type)
            entries.push_back({&parameter, defaultValue<T>(parameter), parameter.name, {}});
}

CEffectNodeInstance::CEffectNodeInstance(CEffectNode& node)
    : node_(node),
      parameters_(NodeParameters<bool>(node.kind(), ParameterType::boolean),
                  NodeParameters<int32_t>(node.kind(), ParameterType::integer),
                  NodeParameters<float>(node.kind(), ParameterType::number),
                  NodeParameters<CVector3>(node.kind(), ParameterType::vector),
                  NodeParameters<uint64_t>(node.kind(), ParameterType::texture)) {
    // Value i belongs to setting i of the kind, and find relies on that. Nothing checks the size
    // here: a kind may have no more settings than the array has places, which is four.
    std::ranges::transform(node.kind().settings, settings_.begin(), [](const Setting& setting) {
        return SettingValue{setting.value, setting.text};
    });
}

std::vector<CRefString> CEffectNodeInstance::getMaterialNames() const {
    std::vector<CRefString> names;
    const auto addNames = [&](const auto& parameters) {
        // Two names go in for each entry, also when the alias is empty or equal to another name,
        // so callers have to expect empty and repeated ones.
        for (const auto& entry : parameters.entries) names.insert(names.end(), {entry.displayName, entry.alias});
    };
    std::apply([&](const auto&... parameters) { (addNames(parameters), ...); }, parameters_);
    return names;
}

CVector3 CEffectNodeInstance::value(size_t parameter) const {
    // The place has to be that of a named parameter of the kind; neither it nor the index is
    // checked.
    const size_t index = indexInType(kind(), parameter);
    switch (kind().parameters[parameter].type) {
        case ParameterType::boolean: return {static_cast<float>(entries<bool>()[index].value), 0, 0};
        case ParameterType::integer: return {static_cast<float>(entries<int32_t>()[index].value), 0, 0};
        case ParameterType::number: return {entries<float>()[index].value, 0, 0};
        case ParameterType::vector: return entries<CVector3>()[index].value;
        // Identifiers have 64 bits and would not survive in a float. A texture gives a zero vector
        // here; textureID returns the real value.
        case ParameterType::texture: break;
    }
    return {};
}

int32_t CEffectNodeInstance::choice(size_t parameter) const {
    const size_t index = indexInType(kind(), parameter);
    // Anything that is not boolean is looked up among the integers, so a number, vector or texture
    // must not be asked for here: its index would belong to another list.
    const bool isBool = kind().parameters[parameter].type == ParameterType::boolean;
    return isBool ? entries<bool>()[index].value : entries<int32_t>()[index].value;
}

uint64_t CEffectNodeInstance::textureID(size_t parameter) const {
    return entries<uint64_t>()[indexInType(kind(), parameter)].value;
}

const CEffectNodeInstance::SettingValue* CEffectNodeInstance::find(std::string_view setting) const {
    const auto found = std::ranges::find(kind().settings, setting, &Setting::name);
    // Both arrays have the same order, so the distance in the kind's settings is the index of the
    // value.
    return found == kind().settings.end() ? nullptr : &settings_[found - kind().settings.begin()];
}

int32_t CEffectNodeInstance::number(std::string_view setting) const {
    const SettingValue* value = find(setting);
    return value ? value->number : 0;
}

std::string_view CEffectNodeInstance::text(std::string_view setting) const {
    const SettingValue* value = find(setting);
    return value ? std::string_view(value->text) : std::string_view();
}

std::vector<uint32_t> CEffectNodeInstance::getStreams() const {
    std::vector<uint32_t> streams;
    if (kind().readsNormal) streams.push_back(0);
    // Roles from uvStream on are the first of a row of streams, and the setting's number counts on
    // from there: a value of 2 gives the role plus 2. The same stream can come out more than once
    // if several settings choose it.
    for (const Setting& setting : kind().settings)
        if (setting.role >= Setting::uvStream) streams.push_back(setting.role + number(setting.name));
    return streams;
}

LightmapType CEffectNodeInstance::lightmapType(LightmapType::Kind kind) const {
    // Only tangentColor and the kinds after it in the enumeration depend on the stream for bumps,
    // so the order of the enumeration matters here. A node without one of these settings gets 0
    // for it, and with that no flag.
    uint32_t flags = kind >= LightmapType::tangentColor ? number("BumpUV Stream") : 0;
    if (number("Opposite")) flags |= LightmapType::reverseSide;
    return {kind, flags};
}

std::vector<LightmapType> CEffectNodeInstance::getLightmapTypes() const {
    std::vector<LightmapType> types;
    for (const LightmapType::Kind light : kind().bakedLight) types.push_back(lightmapType(light));
    return types;
}

void CEffectNodeInstance::readParameters(const xml::CXmlNodeElement& element) {
    if (const WText* text = element.findNamedEntry(u"X")) parseLenient(std::u16string_view(*text), x);
    if (const WText* text = element.findNamedEntry(u"Y")) parseLenient(std::u16string_view(*text), y);
    // The lambda names T because readEntry cannot deduce it: there it stands only inside a nested
    // type. The same holds for writing.
    const auto readAll = [&]<typename T>(NodeParameters<T>& list) {
        for (auto& entry : list.entries) readEntry<T>(element, entry);
    };
    std::apply([&](auto&... lists) { (readAll(lists), ...); }, parameters_);
}

void CEffectNodeInstance::writeParameters(xml::CXmlNodeElement& element) const {
    element.addAttribute(u"X", toWideText(x));
    element.addAttribute(u"Y", toWideText(y));
    // The elements come out by type first and within a type in the kind's order, not in the order
    // in which the kind mixes its types.
    const auto writeAll = [&]<typename T>(const NodeParameters<T>& list) {
        for (const auto& entry : list.entries) writeEntry<T>(element, entry);
    };
    std::apply([&](const auto&... lists) { (writeAll(lists), ...); }, parameters_);
}

void CEffectNodeInstance::readSettings(const xml::CXmlNodeElement& element) {
    // The first setting without a name ends the list, so named ones have to stand before it.
    // writeSettings stops at the same place.
    for (size_t i = 0; i < settings_.size() && !kind().settings[i].name.empty(); ++i) {
        const Setting& setting = kind().settings[i];
        const xml::CXmlNodeElement* child = element.findElement(elementName(setting));
        const WText* text = child ? child->findNamedEntry(u"Value") : nullptr;
        if (!text) continue;
        SettingValue& value = settings_[i];
        bool isSet = false;
        if (setting.type == Setting::string) {
            // A text that is not ASCII leaves the default in place, as with names.
            readName(*child, u"Value", value.text);
        } else if (!isFlag(setting)) {
            // The limits matter beyond the file, since code uses such numbers as indexes: a
            // "Profile" of 9 becomes 5, the last rule that rateOutput can look up.
            if (parseLenient(std::u16string_view(*text), value.number))
                value.number = std::clamp(value.number, setting.min, setting.max);
        } else if (parseLenient(std::u16string_view(*text), isSet)) {
            value.number = isSet;
        }
    }
}

std::vector<WText> CEffectNodeInstance::findUnknownParameters(const xml::CXmlNodeElement& element) const {
    return findUnknown<Parameter>(element, kind().parameters);
}

std::vector<std::pair<WText, WText>> CEffectNodeInstance::findNoValues(const xml::CXmlNodeElement& element) const {
    std::vector<std::pair<WText, WText>> found;
    const auto check = [&]<typename T>(const NodeParameters<T>& list) {
        for (const auto& entry : list.entries) {
            const xml::CXmlNodeElement* const child = element.findElement(elementName(*entry.parameter));
            const WText* const text = child ? child->findNamedEntry(u"Value") : nullptr;
            // The value is read into a local that is thrown away, so the check changes nothing in
            // the node. It goes through the same readValue as reading does, and so reports exactly
            // the texts that reading refuses.
            T value = {};
            if (text && !readValue(*text, *entry.parameter, value)) found.emplace_back(child->name, *text);
        }
    };
    std::apply([&](const auto&... lists) { (check(lists), ...); }, parameters_);
    return found;
}

std::vector<std::pair<WText, WText>> CEffectNodeInstance::findNoSettings(const xml::CXmlNodeElement& element) const {
    std::vector<std::pair<WText, WText>> found;
    for (const Setting& setting : kind().settings) {
        const xml::CXmlNodeElement* const child = element.findElement(elementName(setting));
        const WText* const text = child ? child->findNamedEntry(u"Value") : nullptr;
        // A string has no form that it could fail, so it is never reported, not even when
        // readSettings passes over it for not being ASCII.
        if (!text || setting.type == Setting::string) continue;
        bool isSet = false;
        int32_t number = 0;
        const std::u16string_view value = *text;
        // A number outside the limits is no failure either; readSettings clamps it.
        if (!(isFlag(setting) ? parseLenient(value, isSet) : parseLenient(value, number)))
            found.emplace_back(child->name, *text);
    }
    return found;
}

std::vector<WText> CEffectNodeInstance::findUnknownSettings(const xml::CXmlNodeElement& element) const {
    return findUnknown<Setting>(element, kind().settings);
}

void CEffectNodeInstance::writeSettings(xml::CXmlNodeElement& element) const {
    for (size_t i = 0; i < settings_.size() && !kind().settings[i].name.empty(); ++i) {
        const Setting& setting = kind().settings[i];
        const SettingValue& value = settings_[i];
        // Each form is the one that readSettings expects for the type. Unlike parameters, settings
        // are written even when they have their default.
        const WText text = setting.type == Setting::string ? latin1ToWide(value.text)
                           : isFlag(setting)               ? toWideText(value.number != 0)
                                                           : toWideText(value.number);
        element.appendElement(elementName(setting)).addAttribute(u"Value", text);
    }
}

void CEffectNodeInstance::getPosition(int32_t* left, int32_t* top) {
    *left = x;
    *top = y;
}

IStdVariant* CEffectNodeInstance::getInternalParamValue(uint32_t index) {
    // The index is the setting's place in the kind. An index past the node's count gives null;
    // otherwise each call makes a new object.
    if (index >= node_.getInternalParamCount()) return nullptr;
    const Setting& setting = kind().settings[index];
    const SettingValue& value = settings_[index];
    if (setting.type == Setting::string) return new CStdVariantSmart<std::string>(value.text.c_str());
    if (isFlag(setting)) return new CStdVariantSmart<bool>(value.number != 0);
    return new CStdVariantSmart<int32_t>(value.number);
}

bool CEffectNodeInstance::setInternalParamValue(uint32_t index, IStdVariant* value) {
    if (index >= node_.getInternalParamCount()) return false;
    const Setting& setting = kind().settings[index];
    SettingValue& own = settings_[index];
    if (setting.type == Setting::string) {
        CSafeCString text(own.text);
        // For a string the result is whatever the variant reports.
        return value->getText(&text);
    }
    if (isFlag(setting)) {
        // The value goes into a local first, so a variant that cannot be converted leaves the
        // setting as it was and the caller gets false.
        bool isSet = false;
        if (!value->getBool(&isSet)) return false;
        own.number = isSet;
        return true;
    }
    int32_t number = 0;
    if (!value->getLong(&number)) return false;
    // Out of range is no error: 7 for a "Blending" that ends at 2 is stored as 2, and the call
    // still succeeds.
    own.number = std::clamp(number, setting.min, setting.max);
    return true;
}

NodeData prepareNode(const CEffectNodeInstance& node, const NodeBindings& bindings,
                     const CEffectStatParameters& material, CTextureLibrary& textures) {
    NodeData data;
    // Bindings are matched to parameters by place in the kind, up to the first parameter without a
    // name.
    for (size_t i = 0; i < bindings.size() && !node.kind().parameters[i].name.empty(); ++i) {
        const Binding binding = bindings[i];
        const ParameterType type = node.kind().parameters[i].type;
        if (type == ParameterType::texture) {
            // The material's slot can be empty, which gives identifier 0, the same as a node
            // without a texture.
            CTextureBase* texture = binding.isMaterials() ? material.textures[binding.number].get() : nullptr;
            const uint64_t identifier =
                binding.isMaterials() ? texture ? texture->getLibraryID() : 0 : node.textureID(i);
            // There is room for one texture: with several, the last that has an identifier stays,
            // and 0 does not overwrite an earlier one.
            if (identifier != 0) data.texture = textures.getTextureData(identifier);
        } else if (!binding.isMaterials()) {
            data.parameters[i] = node.value(i);
        } else if (type == ParameterType::vector) {
            data.parameters[i] = material.vectors[binding.number];
        } else {
            // All three go into x as floats, true as 1, just as value() does for the node's own.
            data.parameters[i].x = type == ParameterType::boolean   ? material.bools[binding.number]
                                   : type == ParameterType::integer ? static_cast<float>(material.longs[binding.number])
                                                                    : material.floats[binding.number];
        }
    }
    // The bare number is stored, without the role that getStreams adds. If several settings choose
    // a stream, the last one counts.
    for (const Setting& setting : node.kind().settings)
        if (setting.role >= Setting::uvStream) data.stream = node.number(setting.name);
    return data;
}

}  // namespace renderer
