// Writes docs/effects.md, for people who make materials: what nodes there are, and how a file names them.

#include "effects/nodes/effectnode.h"
#include "foundation/errors.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "usage.h"

#include <fstream>
#include <map>

using namespace renderer;

namespace {

constexpr const char* usage = R"(norvane_describenodes FILE

Writes the page that describes all nodes of materials:

    norvane_describenodes docs/effects.md
)";

// Goes into the page word for word, and describeNodes adds the tables behind it. In the example,
// Input counts nodes by their place and not by their ID: Node="1" is the texture, which stands
// second, and Node="2" is the light with ID 150. Whoever adds a node in the middle must renumber
// the inputs behind it.
constexpr const char* introduction = R"(# Making materials

A material is drawn by an **effect**: a graph of nodes that says how its surface looks. The renderer writes the shaders
for it. All effects lie in `effect/library.xml`; those of the sample content are there to be copied, and
`./run demo materials` shows most. There are two ways to make one: in that file, or with a program, through the
`IEffectBuilder` of `norvane/effects.h`.

## An effect in the file

```xml
<Effect ID="BRICKS" Name="Bricks" VersionID="BRICKS1">
	<Nodes Count="6">
		<Node ID="14"><Attributes/></Node>
		<Node ID="1">
			<Attributes><Texture Value="BRICK"/></Attributes>
			<Inputs><Input Node="0" Output="0"/></Inputs>
		</Node>
		<Node ID="150"><Attributes/><Inputs><Input Node="1" Output="0"/><Input/></Inputs></Node>
		<Node ID="202"><Attributes/><Inputs><Input Node="2" Output="0"/></Inputs></Node>
		<Node ID="204"><Attributes/><Inputs><Input Node="2" Output="0"/></Inputs></Node>
		<Node ID="250"><Attributes/><Inputs><Input Node="1" Output="0"/></Inputs></Node>
	</Nodes>
</Effect>
```

- `ID` and `VersionID` are any numbers from 1000 on, in base 36: digits and capital letters. Scenes name the effect by
  its `ID`.
- Each `Node` is one of the kinds below. Its `Inputs` say in their order which node they read, counted from 0, and which
  of its outputs; a node reads only those that stand before it. An empty `Input` reads nothing, where that is allowed.
- **Parameters** stand in `Attributes`. Materials can change them, each under the name that it has there; `NormalMap` is
  their "Normal Map", `Near` and `Far` their "Near Distance" and "Far Distance". `DisplayName` gives it another name,
  `Alias` joins parameters of several nodes, and `DisplayName=""` keeps the value in the effect:
  `<Power Value="20" DisplayName="Shine"/>`. Parameters of one name and different values stay in the effect, too. Only
  textures that materials can change are repeated over a surface. Textures are the identifiers of `tex/library.xml`,
  colours look like `1, 0.5, 0`. Materials keep the values that they got with the effect: `norvane_makeworld` gives
  those of a place the new ones.
- **Settings** belong to the graph. They stand in `InternalAttributes`: `<Blending Value="1"/>`. Those that end in
  `Stream` choose a set of the mesh's vertex data, `ProjIndex` a scene render of the object. Of several outputs of one
  kind, the one counts whose `Profile` fits the graphics card best.
- What a file leaves out has the value that stands here. When an effect has a mistake, the log says where, and its
  materials flicker in all colours; with a mistake in a formula they are not drawn.

A surface has an output for what people see, another one for mirrors and water, and one for the baker of light: here
202, 204 and 250. Where one is missing, the surface is missing there.

## The nodes

Inputs in brackets may stay empty. Where there are two numbers, the second is the same node for lit colours, which must
be lit already (302 makes them so), or the same output for mirrors and water.
)";

// Turns a getter that writes into an ISafeString into one that returns text. CSafeString writes
// through to "text", so that must be declared first and outlive it.
std::string textOf(const auto& assign) {
    std::string text;
    CSafeString out(text);
    assign(&out);
    return text;
}

// The separator depends on whether there is text so far, not on the position: empty parts at the
// start leave no trace, while {"a", "", "b"} gives "a, , b". An empty list gives an empty cell.
std::string join(const std::vector<std::string>& parts, const char* separator = ", ") {
    std::string text;
    for (const std::string& part : parts) text += (text.empty() ? "" : separator) + part;
    return text;
}

// Serves parameters and settings alike. The name in a file wins; where there is none, it is the
// same as the visible name.
template <typename Described>
std::string elementName(const Described& value) {
    return "`" + std::string(value.serialName.empty() ? value.name : value.serialName) + "`";
}

// Textures show what they are, booleans and integers their range, vectors and numbers their
// default. Numbers leave the switch and use x, the first component of the value.
std::string describeParameter(const Parameter& parameter) {
    const std::string name = elementName(parameter);
    switch (parameter.type) {
        case ParameterType::texture: return name + (parameter.isNormalMap ? " a normal map" : " a texture");
        case ParameterType::vector: return name + ' ' + toText(parameter.value);
        case ParameterType::boolean: return name + " 0 or 1";
        case ParameterType::integer: return name + " 0 to " + std::to_string(parameter.max);
        case ParameterType::number: break;
    }
    return name + ' ' + floatToText(parameter.value.x, 6);
}

// Gives the default first and then the meaning of each value, counted from the smallest. With min
// 0, value 1 and the names A and B the text ends in "1 (0 A, 1 B)". A string shows its text, or
// the word empty, so that the cell doesn't look forgotten.
std::string describeSetting(const Setting& setting) {
    std::string text = elementName(setting) + ' ';
    if (setting.type == Setting::string) return text + (setting.text.empty() ? "empty" : std::string(setting.text));
    text += std::to_string(setting.value);
    std::vector<std::string> values;
    for (size_t i = 0; i < setting.valueNames.size(); ++i)
        values.push_back(std::to_string(setting.min + static_cast<int32_t>(i)) + ' ' +
                         std::string(setting.valueNames[i]));
    return values.empty() ? text : text + " (" + join(values) + ")";
}

// A kind in its one or two forms.
std::string describeKind(const std::vector<CEffectNode*>& forms) {
    // Pins, parameters and settings come from the first form alone; the others add just their
    // numbers. The list must not be empty, which describeNodes ensures by creating an entry only
    // to put a node into it.
    CEffectNode& node = *forms.front();
    const NodeKind& kind = node.kind();
    std::vector<std::string> numbers, inputs, outputs, parameters, settings;
    for (CEffectNode* form : forms) numbers.push_back(std::to_string(form->getTypeID()));
    for (uint32_t i = 0; i < node.getInputCount(); ++i) {
        const std::string label = textOf([&](ISafeString* text) { node.getInputPin(i)->getLabel(text); });
        // Brackets mark an input that may stay empty, as the introduction explains.
        inputs.push_back(node.isInputRequired(i) ? label : "[" + label + "]");
    }
    for (uint32_t i = 0; i < node.getOutputCount(); ++i)
        outputs.push_back(textOf([&](ISafeString* text) { node.getOutputPin(i)->getLabel(text); }));
    // Entries without a name are left out, here and among the settings.
    for (const Parameter& parameter : kind.parameters)
        if (!parameter.name.empty()) parameters.push_back(describeParameter(parameter));
    for (const Setting& setting : kind.settings)
        if (!setting.name.empty()) settings.push_back(describeSetting(setting));

    // The order of the cells must match the header that describeNodes writes: ID, node, inputs,
    // outputs, parameters, settings. Pins are joined by commas, but parameters and settings by
    // semicolons, because their own texts can hold commas.
    std::string row = "| " + join(numbers) + " | **" + std::string(kind.name) + "**: " + std::string(kind.purpose);
    for (const auto& pins : {inputs, outputs}) row += " | " + join(pins);
    for (const auto& values : {parameters, settings}) row += " | " + join(values, "; ");
    return row + " |\n";
}

std::string describeNodes() {
    // The key sorts by category first and by type second, which gives the order of the page. Nodes
    // that agree in both are forms of one kind and share a row, in the order in which
    // effectNodes() has them. The pointers are borrowed, not owned.
    std::map<std::pair<Category, uint32_t>, std::vector<CEffectNode*>> kinds;
    for (const auto& node : effectNodes()) kinds[{node->kind().category, node->kind().typeId}].push_back(node.get());

    std::string page = introduction, lastCategory;
    for (const auto& [place, forms] : kinds) {
        const std::string category = textOf([&](ISafeString* text) { forms.front()->getCategory(text); });
        // Nodes of one category follow each other in the map, so a change of the text is enough to
        // start a new heading and table. The first one differs from the empty text that
        // lastCategory begins with.
        if (category != lastCategory)
            page += "\n### " + category +
                    "\n\n| ID | node | inputs | outputs | parameters | settings |\n|---|---|---|---|---|---|\n";
        lastCategory = category;
        page += describeKind(forms);
    }
    return page;
}

}  // namespace

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 1, 1, usage)) return *exitCode;
    // Binary keeps the line ends as they are written, whatever the platform.
    std::ofstream file(argv[1], std::ios::binary);
    file << describeNodes();
    // Closing writes what is still buffered. Only after that does the state of the stream tell
    // whether the whole page arrived; a file that couldn't be opened ends with 1 here too.
    file.close();
    return file ? 0 : 1;
}
