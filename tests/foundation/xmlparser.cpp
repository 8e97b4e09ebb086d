/*
 * Checks the reader nodes that the parser builds: how texts and attributes turn into values, and
 * how references to other files are replaced by what those files hold. The fixture writes small
 * files to a scratch folder, parses a main document through a resolver, and flattens the result to
 * one line or to the message of the fault. Several tests let references multiply, to see that the
 * limits on elements and text stop them. The last test leaves XML and follows reports through
 * nested validators.
 */
#include "foundation/xmlparser.h"

#include "foundation/errors.h"
#include "foundation/subvalidator.h"
#include "foundation/text.h"
#include "host/filesystem.h"
#include "scratch.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <optional>

namespace {

// Files that refer to each other, in a folder of their own.
class XmlReferences : public testing::Test {
protected:
    // The stream is a temporary, so the file is closed and complete when this returns. Folders in
    // the name are made on the way.
    void write(const std::string& name, const std::string& text) {
        const std::filesystem::path path = folder_ / name;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << text;
    }

    // The elements and texts of a document: "root(a[text] b())". Or the message of the fault.
    std::string read(const std::string& text) {
        try {
            // File names in the main document are looked up in lib: other.xml there means
            // lib/other.xml.
            CStdXmlResolver resolver(files_, u"lib");
            CXmlParser parser(text, &resolver, u"main.xml");
            return outline(*parser.getRoot());
        } catch (const xml::document_error& error) {
            return error.what();
        }
    }

    static std::string outline(IXmlReaderNode& node) {
        WText name;
        CSafeStringW safeName(name);
        node.getName(&safeName);
        // The node's own text follows its name directly, so root with the text own reads rootown.
        std::string result = wideToUtf8(name + node.getText()) + "(";
        for (uint32_t i = 0; i < node.getChildCount(); ++i) result += outline(*node.getChild(static_cast<int32_t>(i)));
        return result + ")";
    }

private:
    const std::filesystem::path folder_ = scratchFolder();
    // Built from folder_, so it has to stay declared after it: members are initialised in the
    // order of their declaration.
    host::FolderFileSystem files_{folder_};
};

template <typename T>
std::optional<T> value(IXmlReaderNode& node, const WChar* attribute, bool (IXmlReaderNode::*read)(int32_t, T*)) {
    T result;
    // The result of the search goes to the getter unchecked, so the getter also has to refuse the
    // index of an attribute that does not exist. The uninitialised result is returned only after a
    // successful read.
    if (!(node.*read)(node.findAttribute(attribute, true), &result)) return {};
    return result;
}

}  // namespace

TEST(XmlParser, ReadsTextsAndAttributesAsValues) {
    CXmlParser parser(
        "<n f='1.5 ' bad='1.5x' minus='-1' id='zz' yes='true' YES='TRUE' v='1, 2,3' c='#00ff00' q='0,0,0,2' e='\xe9'>"
        "  12  <empty/><Item>a</Item>lost<item>b</item></n>");
    IXmlReaderNode& node = *parser.getRoot();
    using Node = IXmlReaderNode;
    EXPECT_EQ(value(node, u"f", &Node::getAttributeFloat), 1.5f);
    EXPECT_EQ(value(node, u"bad", &Node::getAttributeFloat), std::nullopt);
    EXPECT_EQ(value(node, u"missing", &Node::getAttributeFloat), std::nullopt);
    // A minus is accepted for unsigned values and wraps: -1 gives 2^32 - 1.
    EXPECT_EQ(value(node, u"minus", &Node::getAttributeULong), 4294967295u);
    // This getter reads digits in base 36, where z is 35: 35 * 36 + 35 = 1295.
    EXPECT_EQ(value(node, u"id", &Node::getAttributeUInt64), 1295u);
    EXPECT_EQ(value(node, u"yes", &Node::getAttributeBool), true);
    EXPECT_EQ(value(node, u"YES", &Node::getAttributeBool), std::nullopt);
    EXPECT_EQ(value(node, u"v", &Node::getAttributeVector3), (CVector3{1, 2, 3}));
    EXPECT_EQ(value(node, u"c", &Node::getAttributeColor), (ColorRGB{0, 1, 0}));
    // The quaternion is brought to unit length, so 0, 0, 0, 2 becomes 0, 0, 0, 1.
    EXPECT_EQ(value(node, u"q", &Node::getAttributeQuat), (CQuat{0, 0, 0, 1}));

    std::string narrow = "unchanged";
    CSafeString safeNarrow(narrow);
    EXPECT_FALSE(node.getAttributeStringA(node.findAttribute(u"E", false), &safeNarrow));
    EXPECT_EQ(narrow, "unchanged");

    int32_t number = 0;
    // Only the text before the first child counts, without its blanks; the later text does not
    // spoil the number.
    EXPECT_TRUE(node.getLong(&number));
    EXPECT_EQ(number, 12);
    // An empty element reads as the number 0 but is refused as a bool.
    EXPECT_TRUE(node.getChildLong(u"empty", &number));
    EXPECT_EQ(number, 0);
    bool flag;
    EXPECT_FALSE(node.getChildBool(u"empty", &flag));

    EXPECT_EQ(node.countChildren(u"item"), 1u);
    // The indices count elements only: empty is 0, Item is 1 and item is 2. With the last argument
    // false, case is ignored and Item comes first.
    EXPECT_EQ(node.findChildIndex(u"item", -1, true), 2);
    EXPECT_EQ(node.findChildIndex(u"item", -1, false), 1);
    EXPECT_EQ(WText(node.getChildText(u"item")), u"b");
    EXPECT_EQ(node.getChild(-1), nullptr);
    EXPECT_EQ(node.getChild(3), nullptr);
}

TEST_F(XmlReferences, IncludeWhatAnElementOfAnotherFileHolds) {
    // A reference is replaced by the children of the element it leads to, not by that element. The
    // attribute on a does not show in the outline.
    write("lib/other.xml", "<root><lib><item>text<a x='1'><b/></a><refer filename='../more.xml'/></item></lib></root>");
    write("more.xml", "<more>ignored<c/></more>");
    // The path starts below the root of the file, so it does not name root. The text of item goes
    // to the main root, which has none, whereas the text of more.xml is dropped because item
    // already has one.
    EXPECT_EQ(read("<root><x/><refer filename='other.xml' path='lib/item'/><y/></root>"), "roottext(x()a(b())c()y())");
    // Here the main root keeps its own text. A leading slash in the file name still leads to lib,
    // and the path may use a backslash.
    EXPECT_EQ(read("<root>own<refer filename='/other.xml' path='\\lib'/></root>"), "rootown(itemtext(a(b())c()))");
}

TEST_F(XmlReferences, FaultsAreToldWithTheirPlace) {
    write("lib/self.xml", "<a><refer filename='self.xml'/></a>");
    write("lib/broken.xml", "<a>");
    write("lib/good.xml", "<a/>");
    // The place is that of the refer element, right after the three characters of the opening tag.
    // Faults inside the other file are appended as the reason, so a message can carry several
    // places.
    const std::string place = "\"main.xml\" at row: 1, column: 4", failure = "can't resolve reference in " + place;
    const struct {
        std::string reference, message;
    } cases[] = {
        {"path='x'", "filename was not found in reference in " + place},
        {"filename='none.xml'", failure + ", reason:\ncan't open file \"lib/none.xml\""},
        {"filename='good.xml' path='x'", failure + ", because node 'x' was not found"},
        {"filename='broken.xml'",
         failure + ", reason:\nno ending tag found for element at row: 1, column: 1 at row: 1, column: 1"},
        {"filename='self.xml'", failure +
                                    ", reason:\ncan't resolve reference in \"lib/self.xml\" at row: 1, column: 4, "
                                    "reason:\nfile \"lib/self.xml\" refers to itself"},
    };
    for (const auto& [reference, message] : cases) EXPECT_EQ(read("<a><refer " + reference + "/></a>"), message);

    // Without a resolver a reference is itself a fault. A document without a root is one too,
    // although the XML layer beneath accepts it.
    EXPECT_THROW(CXmlParser parser("<a><refer filename='x'/></a>"), xml::document_error);
    EXPECT_THROW(CXmlParser parser("<?xml version=\"1.0\"?>"), xml::document_error);
}

// Each file takes the next one in twice.
TEST_F(XmlReferences, MultiplyingReferencesEnd) {
    // The copies double at each of the 30 files, so the last one would be taken in 2^30 times,
    // over a billion elements from a few short files. No file refers back to itself, so only a
    // limit on the total can end this.
    for (int i = 0; i < 30; ++i) {
        const std::string next = "<refer filename='" + std::to_string(i + 1) + ".xml'/>";
        write("lib/" + std::to_string(i) + ".xml", "<a>" + next + next + "</a>");
    }
    write("lib/30.xml", "<a><b/></a>");
    EXPECT_NE(read("<a><refer filename='0.xml'/></a>").find("there are too many elements"), std::string::npos);
}

// A large file may be taken in again and again, whatever holds its text.
TEST_F(XmlReferences, MultiplyingTextsEnd) {
    const std::string text(1'000'000, 'x');
    write("lib/root.xml", "<a>" + text + "</a>");
    write("lib/child.xml", "<a><b>" + text + "</b></a>");
    write("lib/attribute.xml", "<a><b c='" + text + "'/></a>");
    for (const std::string name : {"root", "child", "attribute"}) {
        std::string document = "<a>";
        // Each reference gets an x of its own, because an element keeps just the first text it is
        // given. Otherwise the root case would not add up to 25 million characters.
        for (int i = 0; i < 25; ++i) document += "<x><refer filename='" + name + ".xml'/></x>";
        EXPECT_NE(read(document + "</a>").find("there is too much text"), std::string::npos) << name;
    }
}

TEST_F(XmlReferences, ManyPartsOfALargeFileAreNotTooMuch) {
    std::string items;
    // The file has 300,000 elements beside the wanted part. If each of the 200 references counted
    // the whole file, that would be 60 million; each one adds just a single c.
    for (int i = 0; i < 300'000; ++i) items += "<x/>";
    write("lib/large.xml", "<a><b><c/></b>" + items + "</a>");
    std::string document = "<a>", outline = "a(";
    for (int i = 0; i < 200; ++i) {
        document += "<refer filename='large.xml' path='b'/>";
        outline += "c()";
    }
    EXPECT_EQ(read(document + "</a>"), outline + ")");
}

TEST(SubValidator, ReportsSayWhereAPartBelongs) {
    struct Parent : engine::IValidator {
        WText location;
        void* query(uint32_t) override { return nullptr; }
        void getContext(ISafeStringW* context) override { context->assign(u"top|"); }
        void report(uint32_t, const WChar* where, const WChar*, const WChar*) override { location = where; }
    } parent;
    // The inner validator reports to the outer one, and each puts its own name in front: x becomes
    // a|x, then b|a|x.
    CSubValidator outer(u"b", parent), inner(u"a", outer);
    inner.report(engine::IValidator::error, u"x", u"", u"");
    EXPECT_EQ(parent.location, u"b|a|x");
    // An empty place adds no separator at the end, so the location stops at the name of the part.
    inner.report(engine::IValidator::error, u"", u"", u"");
    EXPECT_EQ(parent.location, u"b|a");
    WText context;
    CSafeStringW safeContext(context);
    // The context is built from the outside in and, unlike a location, ends with a separator.
    inner.getContext(&safeContext);
    EXPECT_EQ(context, u"top|b|a|");
}
