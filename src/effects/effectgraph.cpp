/*
 * Turns the element "Effect" of an XML tree into a list of nodes and back, and checks such a list
 * before it is used. Reading goes through the nodes in order and appends each one only when it is
 * complete, so links are checked against the nodes read so far and lead to lower numbers. The
 * search for sources relies on that order. What cannot be read ends in an EffectError; what is
 * merely passed over can be listed afterwards from the same element.
 */
#include "effects/effectgraph.h"

#include "foundation/text.h"
#include "foundation/values.h"

#include <algorithm>

namespace renderer {

namespace {

std::vector<const xml::CXmlNodeElement*> findChildren(const xml::CXmlNodeElement& parent, std::u16string_view name) {
    std::vector<const xml::CXmlNodeElement*> found;
    // The search goes on behind the index it is given, so -1 begins with the first child, and a
    // negative result ends it. The pointers lead into the parent and last only as long as its
    // children do.
    for (int32_t i = -1; (i = parent.findChildElement(i, name)) >= 0;)
        found.push_back(std::as_const(*parent.children[i]).asElement());
    return found;
}

// A missing attribute and text that is no number both throw the caller's words, so the message
// does not tell them apart.
uint32_t readNumber(const xml::CXmlNodeElement& element, std::u16string_view attribute, const char* error) {
    const WText* text = element.findNamedEntry(attribute);
    uint32_t number = 0;
    if (!text || !parseLenient(std::u16string_view(*text), number)) throw EffectError(error);
    return number;
}

EffectLink readLink(const EffectGraph& graph, CEffectNode& kind, uint32_t input, const xml::CXmlNodeElement& element) {
    constexpr const char* invalid = "invalid effect node input";
    // Without "Node" the pin stays unconnected, which only an optional one may. Once "Node" is
    // there, "Output" must be there, too.
    if (!element.hasAttribute(u"Node")) {
        if (kind.isInputRequired(input)) throw EffectError(invalid);
        return {};
    }
    const uint32_t source = readNumber(element, u"Node", invalid), output = readNumber(element, u"Output", invalid);
    // The node being read is not in the graph yet, so this also turns away links to itself and to
    // later nodes: node 2 can name 0 and 1, but not 2. That keeps cycles out of the graph.
    if (source >= graph.nodes.size()) throw EffectError(invalid);
    const CEffectNode& sourceKind = graph.nodes[source].instance->node();
    if (output >= sourceKind.outputCount()) throw EffectError(invalid);
    if (!kind.accepts(input, sourceKind, output))
        throw EffectError("invalid link because input pin doesn't accept output pin");
    return {static_cast<int32_t>(source), output};
}

void readLinks(const EffectGraph& graph, const xml::CXmlNodeElement& element, EffectGraphNode& node) {
    if (node.inputs.empty()) return;
    const xml::CXmlNodeElement* inputs = element.findElement(u"Inputs");
    if (!inputs) throw EffectError("no effect node inputs specified");
    CEffectNode& kind = node.instance->node();
    const auto elements = findChildren(*inputs, u"Input");
    // Elements belong to pins by position. With three pins and two elements, the third pin stays
    // unconnected if it is optional and is an error if it is required. Elements beyond the last
    // pin are not looked at.
    for (uint32_t i = 0; i < node.inputs.size(); ++i) {
        if (i < elements.size())
            node.inputs[i] = readLink(graph, kind, i, *elements[i]);
        else if (kind.isInputRequired(i))
            throw EffectError("effect node input not found");
    }
}

// Nobody reads "value" for "Value".
std::vector<std::string> findUnknownAttributes(const xml::CXmlNodeElement& values) {
    std::vector<std::string> found;
    for (const auto& child : values.children)
        if (const xml::CXmlNodeElement* const value = std::as_const(*child).asElement())
            for (const xml::CXmlAttribute& attribute : value->attributes)
                if (attribute.name != u"Value" && attribute.name != u"DisplayName" && attribute.name != u"Alias")
                    found.push_back('"' + wideToUtf8(value->name) + "\" has no \"" + wideToUtf8(attribute.name) + '"');
    return found;
}

// Its number is that by which links name it.
std::string placeOf(size_t node, const xml::CXmlNodeElement& element) {
    return "node " + std::to_string(node) + " (row: " + std::to_string(element.position.row + 1) + ")";
}

// Its links can only lead to the nodes that the graph has so far.
EffectGraphNode readNode(const EffectGraph& graph, const xml::CXmlNodeElement& element) {
    const uint32_t typeId = readNumber(element, u"ID", "invalid effect node");
    CEffectNode* kind = findEffectNode(typeId);
    if (!kind) throw EffectError("effect node '" + std::to_string(typeId) + "' doesn't exist");
    const xml::CXmlNodeElement* attributes = element.findElement(u"Attributes");
    if (!attributes) throw EffectError("invalid effect node");

    EffectGraphNode node(*kind);
    node.instance->readParameters(*attributes);
    if (const xml::CXmlNodeElement* settings = element.findElement(u"InternalAttributes"))
        node.instance->readSettings(*settings);
    readLinks(graph, element, node);
    return node;
}

void writeNode(const EffectGraphNode& node, xml::CXmlNodeElement& element) {
    CEffectNode& kind = node.instance->node();
    element.addAttribute(u"ID", toWideText(kind.getTypeID()));
    if (kind.getInternalParamCount() != 0) node.instance->writeSettings(element.appendElement(u"InternalAttributes"));
    node.instance->writeParameters(element.appendElement(u"Attributes"));
    xml::CXmlNodeElement& inputs = element.appendElement(u"Inputs");
    for (const EffectLink& link : node.inputs) {
        xml::CXmlNodeElement& input = inputs.appendElement(u"Input");
        // The empty element stays, because it holds the place of its pin. If only the second of
        // two pins is connected, leaving out the first element would make reading give the link to
        // the first pin.
        if (!link.isConnected()) continue;
        input.addAttribute(u"Node", toWideText(link.node));
        input.addAttribute(u"Output", toWideText(link.output));
    }
}

}  // namespace

EffectGraph readEffectGraph(const xml::CXmlNodeElement& effect) {
    EffectGraph graph;
    const WText* name = effect.findNamedEntry(u"Name");
    std::string ascii;
    if (!name || !wideToAscii(*name, ascii)) throw EffectError("invalid effect name");
    graph.name = ascii;
    if (const WText* description = effect.findNamedEntry(u"Description")) graph.description = *description;

    const xml::CXmlNodeElement* nodes = effect.findElement(u"Nodes");
    if (!nodes) throw EffectError("no nodes found");
    const uint32_t count = readNumber(*nodes, u"Count", "invalid node count");
    const auto elements = findChildren(*nodes, u"Node");
    // More elements than "Count" are accepted and the rest is left unread; fewer are an error. As
    // this test comes before the reservation, a huge number in the file cannot ask for memory that
    // no node needs.
    if (count > elements.size()) throw EffectError("effect node not found");
    graph.nodes.reserve(count);
    for (uint32_t i = 0; i < count; ++i) {
        try {
            graph.nodes.push_back(readNode(graph, *elements[i]));
        } catch (const EffectError& error) {
            // Errors from inside a node say only what is wrong. Here they get the place in front,
            // as in "node 2 (row: 40): invalid effect node".
            throw EffectError(placeOf(i, *elements[i]) + ": " + error.what());
        }
    }
    return graph;
}

std::vector<std::string> findOverlooked(const EffectGraph& graph, const xml::CXmlNodeElement& effect) {
    std::vector<std::string> overlooked;
    // The element must be the one that the graph was read from. "Nodes" and "Attributes" are used
    // without a test, because reading throws if one is missing, and a node and its element have
    // the same index.
    const auto elements = findChildren(*effect.findElement(u"Nodes"), u"Node");
    for (size_t i = 0; i < graph.nodes.size(); ++i) {
        const CEffectNodeInstance& node = *graph.nodes[i].instance;
        const xml::CXmlNodeElement& parameters = *elements[i]->findElement(u"Attributes");
        std::vector<WText> names = node.findUnknownParameters(parameters);
        std::vector<std::string> attributes = findUnknownAttributes(parameters);
        std::vector<std::pair<WText, WText>> noValues = node.findNoValues(parameters);
        if (const xml::CXmlNodeElement* settings = elements[i]->findElement(u"InternalAttributes")) {
            std::ranges::move(node.findUnknownSettings(*settings), std::back_inserter(names));
            std::ranges::move(findUnknownAttributes(*settings), std::back_inserter(attributes));
            std::ranges::move(node.findNoSettings(*settings), std::back_inserter(noValues));
        }
        for (const auto& [name, text] : noValues)
            overlooked.push_back(placeOf(i, *elements[i]) + ": \"" + wideToUtf8(text) + "\" is no value for \"" +
                                 wideToUtf8(name) + '"');
        for (const std::string& text : attributes) overlooked.push_back(placeOf(i, *elements[i]) + ": " + text);
        for (const WText& name : names)
            overlooked.push_back(placeOf(i, *elements[i]) + " has no parameter \"" + wideToUtf8(name) + '"');
    }
    // Reading takes exactly "Count" nodes, so the size of the graph is that number and also the
    // index of the first element left out: with 3 of 5 read, the message names node 3.
    if (elements.size() > graph.nodes.size())
        overlooked.push_back(placeOf(graph.nodes.size(), *elements[graph.nodes.size()]) +
                             " and all behind it are left out: \"Count\" is " + std::to_string(graph.nodes.size()));
    return overlooked;
}

void writeEffectGraph(const EffectGraph& graph, xml::CXmlNodeElement& effect) {
    effect.addAttribute(u"Name", latin1ToWide(graph.name));
    if (!graph.description.empty()) effect.addAttribute(u"Description", graph.description);
    xml::CXmlNodeElement& nodes = effect.appendElement(u"Nodes");
    nodes.addAttribute(u"Count", toWideText(static_cast<uint32_t>(graph.nodes.size())));
    for (const EffectGraphNode& node : graph.nodes) writeNode(node, nodes.appendElement(u"Node"));
}

void checkEffectGraph(const EffectGraph& graph) {
    // Widens the name as writing does and narrows it as reading does, so a graph's name that
    // passes here is also accepted by readEffectGraph.
    const auto requireAscii = [](std::string_view name) {
        std::string ascii;
        if (!wideToAscii(latin1ToWide(name), ascii))
            throw EffectError("invalid name, not in ASCII: \"" + latin1OrUtf8ToUtf8(name) + '"');
    };
    requireAscii(graph.name);
    for (uint32_t n = 0; n < graph.nodes.size(); ++n) {
        const EffectGraphNode& node = graph.nodes[n];
        for (const CRefString& name : node.instance->getMaterialNames()) requireAscii(name);
        CEffectNode& kind = node.instance->node();
        for (uint32_t i = 0; i < node.inputs.size(); ++i) {
            // The first required pin that is open ends the check; optional ones may stay open.
            if (node.inputs[i].isConnected() || !kind.isInputRequired(i)) continue;
            std::string name, label;
            CSafeString safeName(name), safeLabel(label);
            kind.getDisplayName(&safeName);
            kind.getInputPin(i)->getLabel(&safeLabel);
            throw EffectError("some of the input pins are not connected: \"" + label + "\" of node " +
                              std::to_string(n) + ", \"" + name + '"');
        }
    }
}

std::vector<bool> findSources(const EffectGraph& graph, uint32_t node) {
    std::vector<bool> isSource(graph.nodes.size());
    isSource[node] = true;
    // One walk downwards is enough: when it comes to a node, all that could read it have had their
    // turn. If node 3 reads 2 and 2 reads 0, the walk from 3 marks 2 and then 0, while 1 and all
    // above 3 stay false. The start must be the number of a node in the graph.
    for (uint32_t i = node + 1; i-- > 0;)
        if (isSource[i])
            for (const EffectLink& link : graph.nodes[i].inputs)
                if (link.isConnected()) isSource[link.node] = true;
    return isSource;
}

}  // namespace renderer
