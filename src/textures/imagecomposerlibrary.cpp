/*
 * Loads the list of custom nodes and the code file of each, then makes graph nodes from them by
 * name. A code file is shader text in which directives give the counts of inputs, images, colours,
 * floats and outputs. When a shader is generated, a node surrounds this text with macros that tie
 * INPUT0, IMAGE0 and the like to the variables of its graph. Graph nodes keep a reference to the
 * loaded information, so the library has to outlive them.
 */
#include "textures/imagecomposerlibrary.h"

#include "core/contentplace.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "foundation/xmlparser.h"

#include <system.h>
#include <algorithm>

namespace renderer {

namespace {

using Info = CImageComposerLibrary::CICNodeInfo;

// Ties a directive's name to the member that takes its count, so one loop handles them all.
struct Directive {
    std::string_view name;
    uint32_t Info::*count;
};

constexpr Directive directives[] = {{"InputCount", &Info::inputCount},
                                    {"ImageCount", &Info::imageCount},
                                    {"ColorCount", &Info::colorCount},
                                    {"FloatCount", &Info::floatCount},
                                    {"OutputCount", &Info::outputCount}};

// The directive of a line, with what follows its name and a blank.
std::pair<const Directive*, std::string_view> findDirective(std::string_view line) {
    // The line has to be trimmed already. "#InputCount 2" gives the directive and "2", cut after
    // '#', ten letters and the blank. A name with no blank behind it is not a directive and stays
    // in the code.
    if (line.starts_with('#'))
        for (const Directive& directive : directives)
            if (line.substr(1).starts_with(directive.name) && line.substr(1 + directive.name.size()).starts_with(' '))
                return {&directive, line.substr(directive.name.size() + 2)};
    return {};
}

std::string_view trim(std::string_view line) {
    while (!line.empty() && isSpace(line.front())) line.remove_prefix(1);
    while (!line.empty() && isSpace(line.back())) line.remove_suffix(1);
    return line;
}

// A node of the library in a graph.
class CICNode final : public CComposerNode {
public:
    // The counts come from the library; findNode has checked that the description gives as many.
    // Inputs take two bytes each, node and output.
    CICNode(const Info& info, const IC_NODE_DESC& description)
        : info_(info),
          inputs_(copy(description.inputs, 2 * info.inputCount)),
          images_(copy(description.images, info.imageCount)),
          colors_(copy(description.colors, info.colorCount)),
          floats_(copy(description.floats, info.floatCount)) {}

    uint32_t getOutputCount() const override { return info_.outputCount; }
    void appendKey(CIDBuilder& key) const override;
    void collectValues(ComposerValues& values) const override;
    void generateCode(uint32_t index, ComposerCode& code) const override;

private:
    using Numbers = std::vector<uint8_t>;

    static Numbers copy(const uint8_t* numbers, uint32_t count) {
        // With a count of zero the pointer is not touched, so it may be null.
        return count ? Numbers(numbers, numbers + count) : Numbers();
    }

    const Info& info_;
    Numbers inputs_, images_, colors_, floats_;
};

void CICNode::appendKey(CIDBuilder& key) const {
    // The identifier stands for the node's code and fixes how many numbers follow, so the lists
    // need no marks between them.
    key.appendNumber(info_.identifier);
    key.appendStar();
    for (const Numbers* numbers : {&inputs_, &images_, &colors_, &floats_})
        for (const uint8_t number : *numbers) key.addCode(number);
}

void CICNode::collectValues(ComposerValues& values) const {
    values.images.insert(images_.begin(), images_.end());
    values.colors.insert(colors_.begin(), colors_.end());
    values.floats.insert(floats_.begin(), floats_.end());
}

// The node's code knows its connections by macros. Its outputs stand outside the block, where later nodes see them.
void CICNode::generateCode(uint32_t index, ComposerCode& code) const {
    std::string& text = code.text;
    // Collects the #undef lines while the macros are defined, so the next node can give the same
    // names another meaning.
    std::string end;
    const auto define = [&](const char* name, size_t number, const std::string& meaning) {
        const std::string macro = name + std::to_string(number);
        text += "#define " + macro + ' ' + meaning + '\n';
        end += "#undef " + macro + '\n';
    };
    for (uint32_t i = 0; i < info_.outputCount; ++i) text += "half4 " + outputName(index, i) + ";\n";
    text += "{\n";
    for (uint32_t i = 0; i < info_.outputCount; ++i) define("OUTPUT", i, outputName(index, i));
    for (size_t i = 0; i < info_.inputCount; ++i) define("INPUT", i, outputName(inputs_[2 * i], inputs_[2 * i + 1]));
    for (size_t i = 0; i < images_.size(); ++i) {
        // If the node's first image is number 5 in the graph, IMAGE0 becomes Image5 and
        // IMAGECOORD0 becomes inp.Coord[5], the coordinates that CImageComposer::draw fills for
        // that image.
        const std::string image = std::to_string(images_[i]);
        define("IMAGE", i, "Image" + image);
        define("IMAGECOORD", i, "inp.Coord[" + image + ']');
    }
    for (size_t i = 0; i < colors_.size(); ++i) define("COLOR", i, "ColorValue" + std::to_string(colors_[i]));
    for (size_t i = 0; i < floats_.size(); ++i) define("FLOAT", i, "FloatValue" + std::to_string(floats_[i]));
    // The code has a line break after every line read, even the last, so the first #undef starts a
    // line of its own.
    text += info_.code + end + "}\n";
}

}  // namespace

// Node files

Info::CICNodeInfo(IVfsReader& file, uint32_t identifier) : identifier(identifier) {
    std::string content;
    try {
        content = fileToMemory(file);
    } catch (const except::cant_read_file&) {
        throw gen_exception("error reading IC-shader at line 0");  // all lines come at once
    }
    std::set<const Directive*> seen;
    for (std::string_view rest = content; !rest.empty();) {
        // A last line without a line break runs to the end of the content, where the bounds here
        // and below keep both cuts inside the text.
        const size_t length = std::min(rest.find('\n'), rest.size());
        const std::string_view line = trim(rest.substr(0, length));
        rest.remove_prefix(std::min(length + 1, rest.size()));

        // A directive leaves an empty line, so that messages of the compiler count as the file does.
        if (const auto [directive, value] = findDirective(line); directive) {
            const std::string name(directive->name);
            uint32_t count;
            if (!seen.insert(directive).second) throw gen_exception("several " + name + " directives found");
            // Numbers in a graph are single bytes, so no count may go beyond 255.
            if (!parseLenient(value, count) || count > 0xFF) throw gen_exception("invalid " + name + " directive");
            this->*directive->count = count;
        } else {
            code += line;
        }
        code += '\n';
    }
}

// The list

CImageComposerLibrary::CImageComposerLibrary(const RendererDevice& device, IVfs& vfs) {
    const ReleasePtr<IVfsReader> file(vfs.openReader(u"effect/iclibrary.xml"));
    if (!file) throw gen_exception("can't open effect/iclibrary.xml");
    const ContentPlace list(device, "effect/iclibrary.xml");
    CStdXmlResolver resolver(vfs, u"effect/");
    CXmlParser document(fileToMemory(*file), &resolver, u"iclibrary.xml");
    IXmlReaderNode& root = *document.getRoot();

    std::set<uint32_t> identifiers;
    // Starts before the first child and goes on behind the last one found, until a negative index
    // ends it.
    for (int32_t i = -1; (i = root.findChildIndex(u"Node", i, false)) >= 0;) {
        IXmlReaderNode& element = *root.getChild(i);
        uint32_t identifier;
        std::string name;
        WText fileName;
        CSafeString nameHolder(name);
        CSafeStringW fileNameHolder(fileName);
        if (!element.getAttributeULong(element.findAttribute(u"ID", false), &identifier))
            throw gen_exception("invalid IC-node ID");
        // Identifiers stand in the keys of cached shaders: two nodes sharing one could be given
        // each other's shader.
        if (!identifiers.insert(identifier).second)
            throw gen_exception("duplicated IC-node ID '" + std::to_string(identifier) + '\'');
        if (!element.getAttributeStringA(element.findAttribute(u"Name", false), &nameHolder))
            throw gen_exception("invalid IC-node name");
        // Graphs ask for nodes by name, so a name must lead to one node.
        if (nodes_.contains(name)) throw gen_exception("duplicated IC-node name \"" + name + '"');
        if (!element.getAttributeString(element.findAttribute(u"Filename", false), &fileNameHolder))
            throw gen_exception("invalid IC-node filename");
        const ReleasePtr<IVfsReader> nodeFile(vfs.openReader((u"effect/" + fileName).c_str()));
        if (!nodeFile) throw gen_exception(u"can't open IC-node data file \"" + fileName + u'"');
        const ContentPlace node(device, "effect/" + platform::toUtf8(fileName));
        nodes_.emplace(name, CICNodeInfo(*nodeFile, identifier));
    }
}

// Gives null and, where `error` is given, a reason if the name is unknown or a count differs.
// Whether the inputs exist is checked by CImageComposerBuilder::addLibraryNode beforehand.
std::unique_ptr<const CComposerNode> CImageComposerLibrary::findNode(ISafeStringW* error, const char* name,
                                                                     const IC_NODE_DESC& description) const {
    const auto refuse = [&](const std::string& reason) {
        if (error) error->assign(latin1ToWide(reason).c_str());
        return nullptr;
    };
    const auto found = nodes_.find(std::string_view(name));
    if (found == nodes_.end()) return refuse("no IC-node with this name");
    const Info& info = found->second;
    const struct {
        const char* what;
        uint32_t given, wanted;
    } counts[] = {{"inputs", description.inputCount, info.inputCount},
                  {"images", description.imageCount, info.imageCount},
                  {"color values", description.colorCount, info.colorCount},
                  {"float values", description.floatCount, info.floatCount}};
    // The first mismatch is reported: two images for a node that wants one give "invalid number of
    // images (2)".
    for (const auto& [what, given, wanted] : counts)
        if (given != wanted)
            return refuse(std::string("invalid number of ") + what + " (" + std::to_string(given) + ')');
    return std::make_unique<const CICNode>(info, description);
}

}  // namespace renderer
