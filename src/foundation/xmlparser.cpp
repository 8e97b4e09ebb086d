/*
 * Turns XML text into a tree of nodes with typed getters, and puts the contents of other files in
 * place of "refer" elements. CXmlParser lets xml::parseText() build a document and then moves its
 * texts into CXmlParserNodes. For a reference, include() asks the resolver's open(), which parses
 * the file with another CXmlParser and an inner resolver that is linked to the outer one. The
 * first resolver of such a chain keeps the files that were read and the counters, so the limits in
 * findExcess() hold for all of them together.
 */
#include "foundation/xmlparser.h"

#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/paths.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "foundation/xmldocument.h"

#include <algorithm>
#include <vector>

namespace {

// What is known of the document while its nodes are built.
struct Source {
    // May be null; a reference in the document then fails.
    IXmlResolver* resolver;
    std::u16string_view name;
    // Belongs to the caller, so that counting goes on from file to file.
    CXmlParser::Size& size;
};

// A reference that cannot be followed. The message names its place.
[[noreturn]] void failReference(const WText& place, const WText& why) {
    // `why` brings its own comma or blank, since it follows the place directly.
    throw xml::document_error(u"can't resolve reference in " + place + why);
}

// What a document with references may hold, and all files that they lead to: each may double what it includes. Null
// when it is no more, else what there is too much of.
const WChar* findExcess(const CXmlParser::Size& size) {
    // The length of a chain is not enough of a limit: when each file includes the next one twice,
    // 20 steps make 1,048,576 copies of the last, already more than the elements allowed.
    constexpr uint64_t mostElements = 1'000'000, mostCharacters = 20'000'000, mostPassed = 1'000'000'000;
    if (size.passed > mostPassed) return u"it takes too long to find its parts";
    if (size.elements > mostElements) return u"there are too many elements";
    return size.characters > mostCharacters ? u"there is too much text" : nullptr;
}

// Values as texts hold them.

template <TextValue T>
bool readValue(const WText& text, T* value) {
    return parseLenient(std::u16string_view(text), *value);
}

// Chosen before the template for this type: 64-bit numbers in XML are identifiers in base 36, so
// "10" reads as 36.
bool readValue(const WText& text, uint64_t* value) {
    return parseBase36(text, *value);
}

bool readValue(const WText& text, CQuat* value) {
    if (!parseLenient(std::u16string_view(text), *value)) return false;
    *value = normalizeQuat(*value);
    return true;
}

bool readValue(const WText& text, ISafeString* value) {
    std::string narrow;
    // One character outside ASCII makes the whole text unreadable here; the caller's string is
    // then not touched.
    if (!wideToAscii(text, narrow)) return false;
    value->assign(narrow.data(), static_cast<uint32_t>(narrow.size()));
    return true;
}

bool readValue(const WText& text, ISafeStringW* value) {
    value->assign(text.data(), static_cast<uint32_t>(text.size()));
    return true;
}

}  // namespace

// One element with its text, attributes and children. Children are stored by value and added only
// while the constructors run, so pointers from getChild() and getText() hold as long as the tree
// does.
class detail::CXmlParserNode final : public IXmlReaderNode {
public:
    // Takes the texts out of the element. Depths count from 1.
    CXmlParserNode(xml::CXmlNodeElement& element, Source& source, uint32_t depth)
        : name_(std::move(element.name)), attributes_(std::move(element.attributes)) {
        ++source.size.elements;
        auto child = element.children.begin();
        bool hasText = false;
        // Only a text that comes before all other children becomes the node's text:
        // "<a>x<b/>y</a>" has "x", and "<a><b/>y</a>" has none.
        if (child != element.children.end() && (*child)->asText()) {
            text_ = std::move((*child)->asText()->text);
            hasText = true;
            ++child;
        }
        // Enough when there are no references; one of those may add many children, and the list
        // then grows.
        children_.reserve(static_cast<size_t>(element.children.end() - child));
        for (; child != element.children.end(); ++child) {
            xml::CXmlNodeElement* inner = (*child)->asElement();
            if (!inner) continue;
            if (inner->name == u"refer") {
                // Included children land where the reference stood, between its neighbours.
                include(*inner, source, depth, hasText);
            } else {
                // The depth needs no check here, because parseText() has already limited it for
                // the document's own elements.
                children_.emplace_back(*inner, source, depth + 1);
            }
            child->reset();  // its memory serves the next ones
        }
    }

    // A copy of a node of another document, for the reference at `place`.
    CXmlParserNode(IXmlReaderNode& original, Source& source, uint32_t depth, const WText& place)
        : text_(original.getText()) {
        // Inclusion can go deeper than either file alone: a reference in an element at depth 200
        // to contents of 100 levels would reach 300.
        if (depth > xml::deepestElement) failReference(place, u", because its elements are nested too deeply");

        CSafeStringW name(name_);
        // The original is read through its interface alone, as a resolver may supply nodes of
        // another class.
        original.getName(&name);
        ++source.size.elements;
        // Copies are counted by their texts. The other constructor counts no characters, since
        // CXmlParser has added the whole length of its file.
        source.size.characters += name_.size() + text_.size();
        attributes_.resize(original.getAttributeCount());
        for (size_t i = 0; i < attributes_.size(); ++i) {
            CSafeStringW attributeName(attributes_[i].name), value(attributes_[i].value);
            original.getAttributeName(static_cast<uint32_t>(i), &attributeName);
            original.getAttributeString(static_cast<int32_t>(i), &value);
            source.size.characters += attributes_[i].name.size() + attributes_[i].value.size();
        }
        // Checked before the children are copied, so that copying stops soon after a limit is
        // passed and not when everything is in memory.
        if (const WChar* const excess = findExcess(source.size)) failReference(place, u", because " + WText(excess));
        copyChildren(original, source, depth, place);
    }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }

    void getName(ISafeStringW* name) override { readValue(name_, name); }
    bool isName(const WChar* name) override { return name_ == name; }

    uint32_t countChildren(const WChar* name) override {
        return static_cast<uint32_t>(std::ranges::count(children_, name, &CXmlParserNode::name_));
    }
    uint32_t getChildCount() override { return static_cast<uint32_t>(children_.size()); }
    IXmlReaderNode* getChild(int32_t index) override { return at(children_, index); }
    int32_t findChildIndex(const WChar* name, int32_t after, bool caseSensitive) override {
        return find(children_, &CXmlParserNode::name_, name, after, caseSensitive);
    }
    IXmlReaderNode* findChild(const WChar* name, bool caseSensitive) override {
        // A child that was not found has index -1, for which getChild() gives null.
        return getChild(findChildIndex(name, -1, caseSensitive));
    }

    // clang-format off
    bool getChildUInt64(const WChar* name, uint64_t* value) override  { return readChild(name, value); }
    bool getUInt64(uint64_t* value) override                          { return readValue(text_, value); }
    bool getChildColor(const WChar* name, ColorRGB* value) override   { return readChild(name, value); }
    bool getColor(ColorRGB* value) override                           { return readValue(text_, value); }
    bool getChildQuat(const WChar* name, CQuat* value) override       { return readChild(name, value); }
    bool getQuat(CQuat* value) override                               { return readValue(text_, value); }
    bool getChildVector3(const WChar* name, CVector3* value) override { return readChild(name, value); }
    bool getVector3(CVector3* value) override                         { return readValue(text_, value); }
    bool getChildVector2(const WChar* name, CVector2* value) override { return readChild(name, value); }
    bool getVector2(CVector2* value) override                         { return readValue(text_, value); }
    bool getChildFloat(const WChar* name, float* value) override      { return readChild(name, value); }
    bool getFloat(float* value) override                              { return readValue(text_, value); }
    bool getChildULong(const WChar* name, uint32_t* value) override   { return readChild(name, value); }
    bool getULong(uint32_t* value) override                           { return readValue(text_, value); }
    bool getChildLong(const WChar* name, int32_t* value) override     { return readChild(name, value); }
    bool getLong(int32_t* value) override                             { return readValue(text_, value); }
    bool getChildBool(const WChar* name, bool* value) override        { return readChild(name, value); }
    bool getBool(bool* value) override                                { return readValue(text_, value); }
    bool getChildStringA(const WChar* name, ISafeString* v) override  { return readChild(name, v); }
    bool getStringA(ISafeString* value) override                      { return readValue(text_, value); }
    // clang-format on

    const WChar* getChildText(const WChar* name) override {
        // Null means that there is no such child; a child without text gives an empty string.
        const CXmlParserNode* child = at(children_, findChildIndex(name, -1, true));
        return child ? child->text_.c_str() : nullptr;
    }
    const WChar* getText() override { return text_.c_str(); }

    uint32_t getAttributeCount() override { return static_cast<uint32_t>(attributes_.size()); }
    void getAttributeName(uint32_t index, ISafeStringW* name) override {
        // With an index out of range the caller's string stays as it was.
        if (index < attributes_.size()) readValue(attributes_[index].name, name);
    }
    int32_t findAttribute(const WChar* name, bool caseSensitive) override {
        return find(attributes_, &xml::CXmlAttribute::name, name, -1, caseSensitive);
    }

    // clang-format off
    bool getAttributeUInt64(int32_t index, uint64_t* value) override     { return readAttribute(index, value); }
    bool getAttributeColor(int32_t index, ColorRGB* value) override      { return readAttribute(index, value); }
    bool getAttributeQuat(int32_t index, CQuat* value) override          { return readAttribute(index, value); }
    bool getAttributeVector3(int32_t index, CVector3* value) override    { return readAttribute(index, value); }
    bool getAttributeVector2(int32_t index, CVector2* value) override    { return readAttribute(index, value); }
    bool getAttributeFloat(int32_t index, float* value) override         { return readAttribute(index, value); }
    bool getAttributeULong(int32_t index, uint32_t* value) override      { return readAttribute(index, value); }
    bool getAttributeLong(int32_t index, int32_t* value) override        { return readAttribute(index, value); }
    bool getAttributeBool(int32_t index, bool* value) override           { return readAttribute(index, value); }
    bool getAttributeStringA(int32_t index, ISafeString* value) override { return readAttribute(index, value); }
    bool getAttributeString(int32_t index, ISafeStringW* value) override { return readAttribute(index, value); }
    // clang-format on

private:
    // Null for -1 and every other index that there is not.
    template <typename Item>
    static Item* at(std::vector<Item>& items, int32_t index) {
        // As a size_t, -1 is the largest number, so one comparison catches negative indices as
        // well.
        return static_cast<size_t>(index) < items.size() ? &items[static_cast<size_t>(index)] : nullptr;
    }

    template <typename Item>
    static int32_t find(const std::vector<Item>& items, WText Item::*itemName, std::u16string_view name, int32_t after,
                        bool caseSensitive) {
        for (size_t i = static_cast<size_t>(after + 1); i < items.size(); ++i) {
            const WText& found = items[i].*itemName;
            if (caseSensitive ? found == name : equalIgnoringCase(found, name)) return static_cast<int32_t>(i);
        }
        return -1;
    }

    template <typename T>
    bool readChild(const WChar* name, T* value) {
        const CXmlParserNode* child = at(children_, findChildIndex(name, -1, true));
        // False when the child is missing or its text is no such value. A child that is there but
        // empty reads as the number 0 and gives true.
        return child && readValue(child->text_, value);
    }

    template <typename T>
    bool readAttribute(int32_t index, T* value) {
        const xml::CXmlAttribute* attribute = at(attributes_, index);
        // An index of -1 from findAttribute() may be passed on unchecked: it finds nothing and
        // gives false.
        return attribute && readValue(attribute->value, value);
    }

    // Adds what a "refer" element stands for.
    void include(const xml::CXmlNodeElement& reference, Source& source, uint32_t depth, bool hasText) {
        const WText place = u"\"" + WText(source.name) + u"\" at " + xml::positionText(reference.position);
        const WText* fileName = reference.findNamedEntry(u"filename");
        if (!fileName) throw xml::document_error(u"filename was not found in reference in " + place);
        if (!source.resolver) failReference(place, u" because no resolver was specified");

        WText reason;
        CSafeStringW safeReason(reason);
        // The nodes reached through `target` belong to `data`, so what is wanted of them must be
        // copied before this function ends.
        const ReleasePtr<IXmlResolver::IXmlData> data(source.resolver->open(fileName->c_str(), nullptr, &safeReason));
        if (!data) failReference(place, u", reason:\n" + reason);

        constexpr size_t elementCost = 16;  // looking at one takes as long as comparing so many characters
        IXmlReaderNode* target = data->getReader()->getRoot();
        const WText* path = reference.findNamedEntry(u"path");
        // The path starts below the root, whose own name is not part of it. At each step the first
        // child with exactly that name is taken.
        for (const std::u16string_view part : splitPath(path ? std::u16string_view(*path) : u"")) {
            const WText name(part);
            const int32_t index = target->findChildIndex(name.c_str(), -1, true);
            if (index < 0) failReference(place, u", because node '" + name + u"' was not found");
            target = target->getChild(index);
            // The index is the number of siblings that were compared in vain. Finding a child with
            // a name of 4 characters at index 1000 adds 1000 * (4 + 16) = 20000; one at index 0
            // adds nothing.
            source.size.passed += static_cast<uint32_t>(index) * (name.size() + elementCost);
        }
        // Many references with long searches can take much time and still add few elements, so
        // this is checked even before anything is copied.
        if (const WChar* const excess = findExcess(source.size)) failReference(place, u", because " + WText(excess));
        // The element's own text has priority. Without one, the text of the target is taken, and
        // with several references that of the last.
        if (!hasText) {
            text_ = target->getText();
            source.size.characters += text_.size();
        }
        // Just the contents come over: the target's name and attributes are left behind.
        copyChildren(*target, source, depth, place);
    }

    void copyChildren(IXmlReaderNode& original, Source& source, uint32_t depth, const WText& place) {
        const uint32_t count = original.getChildCount();
        for (uint32_t i = 0; i < count; ++i) {
            // These arguments select the copying constructor, which calls this function again for
            // the next level.
            children_.emplace_back(*original.getChild(static_cast<int32_t>(i)), source, depth + 1, place);
        }
    }

    WText name_, text_;
    std::vector<xml::CXmlAttribute> attributes_;
    std::vector<CXmlParserNode> children_;
};

CXmlParser::CXmlParser(std::string_view text, IXmlResolver* resolver, std::u16string_view sourceName, Size* size) {
    const xml::CXmlDocumentData document = xml::parseText(text);
    // The text held no element at all, perhaps just a declaration.
    if (!document.root) throw xml::document_error("malformed Xml document");
    Size own;
    // Without counters from the caller, this document and its references are counted on their own.
    Source source{resolver, sourceName, size ? *size : own};
    // Added before the nodes are made, so that the first reference is already measured with this
    // file included. The limits are not tested here but where references are followed.
    source.size.characters += text.size();
    root_ = std::make_unique<detail::CXmlParserNode>(*document.root, source, 1);
}

// Defined here, where CXmlParserNode is complete: the unique_ptr must be able to delete it.
CXmlParser::~CXmlParser() = default;

IXmlReaderNode* CXmlParser::getRoot() {
    return root_.get();
}

// References

namespace {

struct CXmlData final : IXmlResolver::IXmlData {
    explicit CXmlData(std::shared_ptr<CXmlParser> read) : parser(std::move(read)) {}
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    IXmlReader* getReader() override { return parser.get(); }

    // Shared with the resolver's list of read files, so the nodes last until the data is released,
    // even if the resolver is gone by then.
    const std::shared_ptr<CXmlParser> parser;
};

constexpr uint32_t longestChain = 32, mostReferences = 4000;

}  // namespace

// Serves the references inside the file at `path`: relative names start from that file's folder.
// It points to its parent, which must live longer.
CStdXmlResolver::CStdXmlResolver(CStdXmlResolver& parent, const WText& path)
    : files_(parent.files_), folder_(getParentFolder(path)), parent_(&parent), path_(path), depth_(parent.depth_ + 1) {}

IXmlResolver::IXmlData* CStdXmlResolver::open(const WChar* fileName, const WChar* folder, ISafeStringW* reason) {
    const WText path = combinePath(folder ? folder : folder_, fileName);
    const auto refuse = [reason](const WText& why) {
        if (reason) reason->assign(why.c_str());
        return nullptr;
    };

    CStdXmlResolver* first = this;
    // Goes up through the files that are being read right now. If a refers to b and b to a, then a
    // is found here and refused, where reading would otherwise go round in circles. The loop ends
    // at the resolver without a parent, which holds the list and counters for all.
    for (; first->parent_; first = first->parent_) {
        if (first->path_ == path) return refuse(u"file \"" + path + u"\" refers to itself");
    }
    // Files that were read before count again, since their contents are copied for each reference.
    if (depth_ == longestChain || ++first->references_ > mostReferences)
        return refuse(u"there are too many references");

    try {
        // Nested files are added to read_ while this reference is in use, so read_ must be a
        // container whose entries stay in place. After a failure the entry stays empty, and the
        // next request tries again.
        std::shared_ptr<CXmlParser>& parser = first->read_[path];
        if (!parser) {
            const ReleasePtr<IVfsReader> file(files_.openReader(path.c_str()));
            if (!file) return refuse(u"can't open file \"" + path + u"\"");
            // Needed just while the file is parsed, because the finished parser does not keep its
            // resolver.
            CStdXmlResolver inner(*this, path);
            parser = std::make_shared<CXmlParser>(fileToMemory(*file), &inner, path, &first->readSize_);
        }
        // Tested for files from the list too, as the counters have grown since those were read.
        if (const WChar* const excess = findExcess(first->readSize_)) return refuse(excess);
        // The caller has to release this; include() does so with its ReleasePtr.
        return new CXmlData(parser);
    } catch (const std::exception& error) {
        // Errors in a nested file become the reason that include() adds to its own message, so the
        // final text leads from the outermost reference to the actual fault.
        return refuse(errorTextToWide(error));
    }
}
