/*
 * Tests the reading of generic files in their XML and binary forms. The sample is written as XML,
 * and toBinary() derives the binary form from it, so both can be held against one expected
 * outline. Further tests cover the conversions of the getters, files that must be refused, and
 * copies with random or systematic damage that may fail only with the two expected kinds of error.
 */
#include "foundation/genfile.h"

#include "damage.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "foundation/xmldocument.h"
#include "foundation/zlibstreams.h"

#include <gtest/gtest.h>

namespace {

CGenFileNode load(std::string_view file) {
    CMemoryReadStream stream(file);
    CStreamReader reader(stream);
    CGenFileNode node;
    node.load(reader);
    return node;
}

// An empty result means that the file was loaded.
std::string faultOf(std::string_view file) {
    try {
        load(file);
        return "";
    } catch (const std::exception& error) {
        return error.what();
    }
}

template <TextValue T>
void writeValue(BinaryWriter& writer, const WText& text) {
    T value{};
    // A mistake in a test's own XML stops the test here and does not become a wrong binary file.
    if (!parseStrict(std::u16string_view(text), value)) throw except::bad_format();
    if constexpr (std::same_as<T, bool>) {
        writer.writeBool(value);
    } else {
        writer.writeValue<T>(value);
    }
}

// The module only reads generic files. These two write the binary form of what stands in the XML form.
void writeNode(BinaryWriter& writer, const xml::CXmlNodeElement& element) {
    // Indexed by the type number in the attribute t. Types 0 and 5, a nested node and a text, are
    // written by writeNode() itself and have no entry.
    constexpr decltype(&writeValue<bool>) writers[] = {nullptr,
                                                       writeValue<bool>,
                                                       writeValue<uint32_t>,
                                                       writeValue<int32_t>,
                                                       writeValue<float>,
                                                       nullptr,
                                                       writeValue<CVector2>,
                                                       writeValue<CVector3>,
                                                       writeValue<CVector4>,
                                                       writeValue<CQuat>,
                                                       writeValue<CMatrix>};
    writer.writeValue<uint32_t>(static_cast<uint32_t>(element.children.size()));
    for (const auto& child : element.children) {
        const xml::CXmlNodeElement& entry = *child->asElement();
        // In XML an element called e has no name, unless the attribute named says that this is its
        // real name. The binary form stores the name itself, empty for the nameless.
        writer.writeString(entry.name == u"e" && !entry.hasAttribute(u"named") ? "" : wideToUtf8(entry.name));
        uint32_t type = 0;
        // Without the attribute the type stays 0, which makes the entry a nested node.
        if (const WText* number = entry.findNamedEntry(u"t")) parseStrict(std::u16string_view(*number), type);
        writer.writeValue<uint8_t>(static_cast<uint8_t>(type));
        const WText text = type == 0 || entry.children.empty() ? WText() : entry.children[0]->asText()->text;
        if (type == 0) {
            writeNode(writer, entry);
        } else if (type == 5) {
            writer.writeWideString(text);
        } else {
            writers[type](writer, text);
        }
    }
}

std::string toBinary(std::string_view xmlForm) {
    CMemoryWriteStream stream;
    CSStreamWriter writer(stream);
    // This byte marks the binary form and stays outside the compression.
    writer.writeValue<uint8_t>(0);
    CZlibWriterIOS packed(writer);
    writeNode(packed, *xml::parseText(xmlForm).root);
    // The end of the compressed data reaches the stream only here, so the bytes must not be taken
    // earlier.
    packed.finish();
    return stream.bytes;
}

// Everything that the getters tell, entry by entry.
std::string outline(const CGenFileNode& node) {
    std::string result;
    for (int32_t i = 0; i < static_cast<int32_t>(node.getCount()); ++i) {
        // The dash remains where a value cannot be told as text, as for the matrix in the sample.
        WText text = u"-";
        if (const CGenFileNode* inner = node.getNode(i)) {
            result += "{" + outline(*inner) + "}";
        } else {
            node.getWString(i, text);
            result += "[" + wideToUtf8(text) + "]";
        }
    }
    return result;
}

// Has each type from 0 to 10 at least once, with an empty text, an empty node and names that
// differ only in case.
const std::string sample =
    "<mesh><flag t='1'>true</flag><e t='2'>4000000000</e><E t='3'>-7</E><e t='4'>-2.7</e>"
    "<Name t='5'>wall</Name><e named='' t='5'/><Inner><e t='6'>1,2</e><e t='7'>1, 2, 3</e><name/></Inner>"
    "<e t='8'>0,0,0,2</e><e t='9'>0,0,0,1</e><e t='10'>1,0,0,0,1,0,0,0,1,5,6,7</e><name t='5'>1.5</name></mesh>";

}  // namespace

TEST(GenFile, BothFormsHoldTheSameValues) {
    for (const std::string& file : {sample, toBinary(sample)}) {
        const CGenFileNode root = load(file);
        EXPECT_EQ(outline(root),
                  "[true][4000000000][-7][-2.7][wall][]{[1, 2][1, 2, 3]{}}[0, 0, 0, 2][0, 0, 0, 1][-][1.5]");
        EXPECT_EQ(root.findEntry("NAME"), 4);
        // The search starts after the given entry and ignores case, so from Name at 4 it finds
        // name at 10, and from there nothing.
        EXPECT_EQ(root.findEntry("name", 4), 10);
        EXPECT_EQ(root.findEntry("name", 10), -1);
        EXPECT_EQ(root.findEntry("e"), 2);  // the others of that name have none
        // This entry is called e in earnest, by its attribute named.
        EXPECT_EQ(root.findEntry("e", 2), 5);
    }
    // One entry "a" of 1.5, and an empty file, as other programs wrote them.
    const CGenFileNode foreign =
        load(std::string_view("\0\x78\xda\x63\x64\x60\x60\x60\x4c\x64\x61\x60\x38\x60\x0f\0\x04\x36\x01\x67", 20));
    EXPECT_EQ(foreign.findEntry("A"), 0);
    EXPECT_EQ(outline(foreign), "[1.5]");
    EXPECT_EQ(load("<root/>").getCount(), 0u);
}

TEST(GenFile, GettersConvertWhatMakesSense) {
    const CGenFileNode root = load(
        "<r><e t='4'>-2.7</e><e t='5'>false</e><e t='5'>12</e><e t='5'>0,0,0,2</e><e t='8'>0,0,0,1</e><e "
        "t='5'>&#233;</e>"
        "<e t='2'>4294967295</e><e t='9'>0,0,0,0</e></r>");
    int32_t number = 5;
    EXPECT_TRUE(root.getInt(0, number));
    // The fraction is cut off towards zero; rounding would give -3.
    EXPECT_EQ(number, -2);
    EXPECT_FALSE(root.getInt(1, number));
    EXPECT_FALSE(root.getInt(-1, number));
    EXPECT_FALSE(root.getInt(7, number));
    // A getter that fails leaves the variable as it was.
    EXPECT_EQ(number, -2);
    EXPECT_TRUE(root.getInt(6, number));
    // The largest unsigned number keeps its bits and so becomes -1.
    EXPECT_EQ(number, -1);
    bool flag = true;
    EXPECT_TRUE(root.getBool(1, flag));
    EXPECT_FALSE(flag);
    EXPECT_FALSE(root.getBool(2, flag));
    float real;
    EXPECT_TRUE(root.getFloat(2, real));
    EXPECT_EQ(real, 12);
    CQuat rotation;
    EXPECT_TRUE(root.getQuat(3, rotation));
    // The text 0,0,0,2 is brought to a length of 1.
    EXPECT_EQ(rotation, (CQuat{0, 0, 0, 1}));
    // A vector of four is not taken for a rotation, though a text with four numbers is.
    EXPECT_FALSE(root.getQuat(4, rotation));
    EXPECT_TRUE(root.getQuat(7, rotation));
    EXPECT_EQ(rotation, (CQuat{0, 0, 0, 1})) << "no rotation has a length of 0";
    std::string text = "unchanged";
    EXPECT_FALSE(root.getString(5, text));
    EXPECT_EQ(text, "unchanged");
}

TEST(GenFile, InvalidFiles) {
    const auto pack = [](const std::string& content) {
        return '\0' + compressToBuffer(content.data(), content.size());
    };
    const auto one = [&](char type, const std::string& value) {
        // A count of 1 in four bytes, an empty name, then the type and its value. The length of 5
        // is given because the literal contains zeros, at which it would otherwise end.
        return pack(std::string("\1\0\0\0\0", 5) + type + value);
    };
    std::string deep;
    // Each 6 bytes are a node whose single entry is again a node, so this nests 100,000 deep. It
    // must be refused before the recursion exhausts the stack.
    for (int i = 0; i < 100'000; ++i) deep += std::string("\1\0\0\0\0\0", 6);
    // 200,000 flags, which take some kilobytes in the file.
    std::string crowd("\x40\x0D\x03\0", 4);
    // An entry takes 3 bytes: an empty name, the type and the flag. The loop sets the types, at 5,
    // 8 and so on, and leaves the flags 0.
    crowd.resize(4 + 200'000 * 3);
    for (size_t type = 5; type < crowd.size(); type += 3) crowd[type] = 1;
    // The last four bytes of the prefix are 1,000,000 in little-endian order, and two bytes follow
    // for each character. Nothing is missing from the text, so it is its length that must be
    // refused.
    const std::string longText = std::string("\xFF\xFF\x40\x42\x0F\0", 6) + std::string(2'000'000, 'x');
    // An empty message means that the file must load, as the last one does despite the space in
    // its type and the text after the root.
    const struct {
        std::string file, message;
    } cases[] = {
        {"", "read error"},
        {one(1, "\2"), "read error"},
        {one(11, ""), "invalid file format"},
        {one(5, "\xff\xff\xff\xff\xff\xff"), "read error"},
        {one(5, longText), "read error"},
        {pack("\xff\xff\xff\xff"), "read error"},
        {pack(deep), "invalid file format"},
        {pack(crowd), "invalid file format"},
        {"text", "invalid file format"},
        {"<r><e t='1'>TRUE</e></r>", "invalid file format"},
        {"<r><e t='11'>1</e></r>", "invalid file format"},
        {"<r><e t='4x'>1</e></r>", "invalid file format"},
        {"<r><e x='4'>1</e></r>", "invalid file format"},
        {"<r><e t='4'>1<e/></e></r>", "invalid file format"},
        {"<r>text</r>", "invalid file format"},
        {"<r><e></r>", "invalid file format"},
        {"<r><e t='1'>1</e><e t=' 1'>1</e></r> trailing", ""},
    };
    // In XML, it also says where.
    for (const auto& [file, message] : cases) {
        const std::string fault = faultOf(file);
        // Without a position in the message, find() gives npos and the whole of it is compared.
        EXPECT_EQ(fault.substr(0, fault.find(", row")), message) << file.substr(0, 80);
    }
}

TEST(GenFile, DamagedFilesEndInAnError) {
    // Any other exception escapes and fails the test. The outline makes the getters run on
    // whatever could still be loaded.
    const auto tryLoading = [](const std::string& file) {
        try {
            outline(load(file));
        } catch (const read_error&) {
        } catch (const except::bad_format&) {
        }
    };
    forEachDamagedCopy(sample, 5000, tryLoading);
    forEachDamagedCopy(toBinary(sample), 2000, tryLoading);

    // Damage behind the compression, whose checksum would hide the rest.
    std::string content(4096, 0);
    const std::string binary = toBinary(sample);
    // Skips the mark of the binary form, as only the rest is compressed.
    CMemoryReadStream stream(std::string_view(binary).substr(1));
    CStreamReader reader(stream);
    CZlibReaderIOS unpacked(reader);
    size_t size = 0;
    try {
        // One byte at a time, so that size is exact when the data end and the reader throws.
        for (; size < content.size(); ++size) unpacked.readBlock(&content[size], 1);
    } catch (const read_error&) {
    }
    content.resize(size);
    // Compressing after the damage gives a matching checksum, so the damage gets as far as the
    // node's own reading.
    forEachDamagedCopy(content, 2000, [&](const std::string& damaged) {
        tryLoading('\0' + compressToBuffer(damaged.data(), damaged.size()));
    });
}
