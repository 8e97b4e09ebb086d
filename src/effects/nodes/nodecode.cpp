/*
 * Turns one node into HLSL, appended to the texts of the vertex and pixel stages. writeNodeCode
 * tells the context what the kind needs, then leaves the writing to the kind's own function or
 * picks the stages from its Place and its inputs. Texts pass through fill, which replaces the
 * marks, and carry takes a vertex result over to the pixels in an interpolator from the shared
 * context. The numbers and atVertex flags of the inputs must be settled before a node is written.
 */
#include "effects/nodes/nodecode.h"

#include "foundation/values.h"

#include <algorithm>

namespace renderer {

namespace {

// Word and carrier have to agree in width, as writeCarried declares a variable with the one and
// fills it from the other.
struct CodeType {
    PinType type;
    std::string_view word;
    Interpolator carrier;
};
constexpr CodeType codeTypes[] = {
    {PinType::scalar, "half", Interpolator::one}, {PinType::uv, "half2", Interpolator::two},
    {PinType::rgb, "half3", Interpolator::three}, {PinType::litRGB, "half3", Interpolator::three},
    {PinType::rgba, "half4", Interpolator::four},
};

// The type must have a row above. Normals and BumpUVs have none, so a kind whose first output is
// one of them cannot be Place::carried.
const CodeType& codeType(PinType type) {
    return *std::ranges::find(codeTypes, type, &CodeType::type);
}

const Setting* findSetting(const NodeKind& kind, const auto& matches) {
    const auto found = std::ranges::find_if(kind.settings, matches);
    return found == kind.settings.end() ? nullptr : &*found;
}

std::string literal(float value) {
    return floatToText(value, 6);
}

// Once in the vertex stage, or in each pixel when an input is not there.
void writeCarried(NodeCode& code, bool atVertex) {
    const NodeKind& kind = code.instance.kind();
    if (!atVertex) return code.toPixel(kind.code);
    // The code has to come first, since carry adds a call that reads $0. Only the first output is
    // handed on, so kinds with several outputs use another Place, as RGBA splitter does with
    // repeated.
    code.toVertex(kind.code);
    const CodeType& type = codeType(kind.outputs[0].type);
    code.toPixel("%0 $0 = %1;\n", {std::string(type.word), code.carry(type.carrier, "$0")});
}

}  // namespace

std::string_view typeWord(PinType type) {
    return codeType(type).word;
}

bool NodeCode::areInputsAtVertex() const {
    // Only the inputs that the node has are asked: an unused place keeps atVertex at false and
    // would push the code into the pixels. With no inputs the answer is true.
    const size_t count = instance.node().inputCount();
    return std::ranges::all_of(inputs.begin(), inputs.begin() + count, &NodeVariable::atVertex);
}

int32_t NodeCode::choice(size_t place) const {
    const Binding binding = bindings[place];
    const bool isBool = instance.kind().parameters[place].type == ParameterType::boolean;
    if (binding.isMaterials() && object)
        return isBool ? *object->bools[binding.number] : *object->longs[binding.number];
    if (binding.isMaterials() && material)
        return isBool ? material->bools[binding.number] : material->longs[binding.number];
    return instance.choice(place);
}

// Each mark is two characters, so a text must not end in $ or %, and a modulo sign in it would be
// taken for a mark. What is put in is not searched again, so a formula may contain either. With
// output 7 and inputs 3 and 5, "$0 = $A * $B" becomes "output7 = input3 * input5".
std::string NodeCode::fill(std::string_view text, Values values) const {
    std::string result;
    for (size_t mark; (mark = text.find_first_of("$%")) != text.npos; text.remove_prefix(mark + 2)) {
        result += text.substr(0, mark);
        const char name = text[mark + 1];
        result += text[mark] == '%' ? std::data(values)[name - '0'].text : part(name);
    }
    return result.append(text);
}

std::string NodeCode::part(char name) const {
    const NodeKind& kind = instance.kind();
    if (name >= 'A' && name <= 'D') return "input" + std::to_string(inputs[name - 'A'].number);
    if (name >= '0' && name <= '3') return "output" + std::to_string(outputs[name - '0'].number);
    if (name >= 'p' && name <= 't') return parameter(name - 'p');
    if (name == 'm') return std::to_string(context.projectionSampler(instance.number("Projection") - 1));
    if (name == 'n') return "Texture" + std::to_string(context.customTexture(instance.text("Texture")).value());
    if (name == 'f')
        return formula(findSetting(kind, [](const Setting& setting) { return setting.type == Setting::string; })->name);

    // Only $k and $u are left here, and a kind that uses them must have a setting for a stream.
    const Setting& stream =
        *findSetting(kind, [](const Setting& setting) { return setting.role >= Setting::uvStream; });
    const uint32_t number = instance.number(stream.name);
    if (name == 'k') return std::to_string(number);
    return interpolatorName(Interpolator::two, stream.role == Setting::bumpUVStream ? context.bumpUVStream(number)
                                                                                    : context.uvStream(number));
}

std::string NodeCode::parameter(size_t place) const {
    const ParameterType type = instance.kind().parameters[place].type;
    const int32_t bound = bindings[place].number;
    if (type == ParameterType::texture) return "Texture" + std::to_string(bound);
    const bool isVector = type == ParameterType::vector;
    if (bound != Binding::own) return (isVector ? "VectorValue" : "FloatValue") + std::to_string(bound);
    // An unbound parameter is written into the text as a constant, so changing it means writing
    // the code again.
    const CVector3 value = instance.value(place);
    return isVector ? "half3(" + literal(value.x) + ", " + literal(value.y) + ", " + literal(value.z) + ")"
                    : "half(" + literal(value.x) + ")";
}

std::string NodeCode::carry(Interpolator kind, std::string_view value, Values values) const {
    const std::string name = interpolatorName(kind, context.allocate(kind));
    vertex += "set" + name + "(" + fill(value, values) + ");\n";
    return name;
}

std::string NodeCode::formula(std::string_view setting) const {
    const std::string_view text = instance.text(setting);
    return std::string(text.empty() ? "val" : text);
}

void writeNodeCode(NodeCode& code) {
    const NodeKind& kind = code.instance.kind();
    code.context.require(kind.needs);
    // This has to happen before the return for Place::own, whose kinds may use textures too.
    for (size_t i = 0; i < kind.parameters.size(); ++i)
        if (!kind.parameters[i].name.empty() && kind.parameters[i].type == ParameterType::texture)
            code.context.addTextureUse(code.bindings[i].number, kind.parameters[i].isNormalMap
                                                                    ? CShaderGenContext::asNormalMap
                                                                    : CShaderGenContext::asColor);
    if (kind.place == Place::own) return kind.write(code);

    // Carried and repeated kinds run at the vertices only if all their inputs are there; the other
    // two places are fixed.
    const bool atVertex = kind.place == Place::vertex || (kind.place != Place::pixel && code.areInputsAtVertex());
    for (NodeVariable& output : code.outputs) output.atVertex = atVertex;
    if (kind.place == Place::carried) return writeCarried(code, atVertex);
    if (atVertex) code.toVertex(kind.code);
    if (kind.place != Place::vertex) code.toPixel(kind.code);
}

}  // namespace renderer
