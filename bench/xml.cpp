/*
 * Times CXmlParser on a generated library of about ten megabytes, against expat with handlers that
 * build a simple tree. The text is made once, before the timing, and both sides read the same
 * string. Each run also frees the tree that it has built.
 */
#include "figure.h"
#include "foundation/xmlparser.h"

#include <expat.h>

#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Reading a material library into nodes, against a plain tree made by expat.

namespace {

// Some ten megabytes of effects: graphs of nodes with short attributes and a few texts.
std::string makeLibrary() {
    std::string library = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<Library Revision=\"12\">\n";
    // The size is tested before each effect, so the text ends less than one effect past the ten
    // million.
    for (int effect = 0; library.size() < 10'000'000; ++effect) {
        const std::string number = std::to_string(effect);
        library += "\t<Effect ID=\"" + number + "K3ZQ\" Name=\"Walls: brick " + number +
                   "\" VersionID=\"3W5E11264SG\">\n" + "\t\t<Description>Bricks &amp; mortar, seen from " + number +
                   " metres</Description>\n\t\t<Nodes>\n";
        for (int node = 0; node < 8; ++node) {
            library += "\t\t\t<Node ID=\"" + std::to_string(node) + "\" X=\"120\" Y=\"-45\">\n" +
                       "\t\t\t\t<Attributes><Float Name=\"Specular power\" Value=\"0.25\" /></Attributes>\n" +
                       "\t\t\t\t<Link Source=\"3\" Pin=\"1\" />\n\t\t\t</Node>\n";
        }
        library += "\t\t</Nodes>\n\t</Effect>\n";
    }
    return library + "</Library>\n";
}

// Children are held by pointer so that a node keeps its address when the list of its siblings
// grows; the stack of open nodes relies on that.
struct PlainNode {
    std::string name, text;
    std::vector<std::pair<std::string, std::string>> attributes;
    std::vector<std::unique_ptr<PlainNode>> children;
};

std::unique_ptr<PlainNode> readWithExpat(const std::string& document) {
    // Stands above the root element, so the first start handler already finds a parent on the
    // stack.
    PlainNode top;
    std::vector<PlainNode*> open{&top};
    const std::unique_ptr<std::remove_pointer_t<XML_Parser>, decltype(&XML_ParserFree)> parser(
        XML_ParserCreate(nullptr), XML_ParserFree);
    // The handlers are plain functions that capture nothing, so the stack reaches them as user
    // data. Its last entry is the innermost open element.
    XML_SetUserData(parser.get(), &open);
    XML_SetElementHandler(
        parser.get(),
        [](void* user, const char* name, const char** attributes) {
            auto& nodes = *static_cast<std::vector<PlainNode*>*>(user);
            PlainNode& node = *nodes.back()->children.emplace_back(std::make_unique<PlainNode>());
            node.name = name;
            // Names and values alternate, and a null pointer ends them.
            for (; *attributes; attributes += 2) node.attributes.emplace_back(attributes[0], attributes[1]);
            nodes.push_back(&node);
        },
        [](void* user, const char*) { static_cast<std::vector<PlainNode*>*>(user)->pop_back(); });
    XML_SetCharacterDataHandler(parser.get(), [](void* user, const char* text, int length) {
        const std::string_view part(text, static_cast<size_t>(length));
        if (part.find_first_not_of(" \t\n") == part.npos) return;  // what lies between elements
        // Appended, not assigned: expat may deliver one text in several pieces, as it does around
        // the `&amp;` in the descriptions.
        static_cast<std::vector<PlainNode*>*>(user)->back()->text += part;
    });
    // The last argument says that nothing follows, so an element left open is an error too.
    if (XML_Parse(parser.get(), document.data(), static_cast<int>(document.size()), true) != XML_STATUS_OK) {
        throw std::runtime_error("expat refuses the library");
    }
    // A document that expat accepts has exactly one root element, so there is a first child.
    return std::move(top.children.front());
}

}  // namespace

FIGURE("xml.parse", 1.5) {
    const std::string library = makeLibrary();
    return bench::ratio([&] { CXmlParser parser(library); }, [&] { readWithExpat(library); });
}
