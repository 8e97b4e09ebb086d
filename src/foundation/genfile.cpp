/*
 * Reads a whole stream into memory, tells the binary form from XML by the first byte, and builds a
 * tree of entries by recursion. Both forms share the numbering of types in readValue and the limit
 * on depth; the binary one also draws on a budget of entries that the whole tree has in common. A
 * finished tree replaces the node in one assignment, so a failure on the way leaves the old
 * content. Afterwards the getters go through get(), which chooses a conversion by the stored and
 * the wanted type.
 */
#include "foundation/genfile.h"

#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "foundation/xmlreader.h"
#include "foundation/zlibstreams.h"

namespace {

// Trees are read and deleted by functions that call themselves. Known files nest some ten levels.
constexpr uint32_t deepestNode = 256;

// For values in XML, and for stored texts that a getter wants as something else. Four zeros have
// no length to divide by, so they give the default quaternion. Quaternions of binary files do not
// pass through here and keep the length they have.
template <TextValue T>
bool parse(const WText& text, T& value) {
    if (!parseStrict(std::u16string_view(text), value)) return false;
    if constexpr (std::same_as<T, CQuat>) value = value == CQuat{0, 0, 0, 0} ? CQuat() : normalizeQuat(value);
    return true;
}

// The byte that was read already, and all behind it.
std::string readRest(char first, CStreamReader& reader) {
    std::string bytes(1, first);
    size_t size = 1;
    // Goes on as long as the buffer was filled to the brim; a short read counts as the end. The
    // first pass has room for 65536 bytes behind the first one. If they all come, the size is
    // 65537 and the next pass doubles the buffer to 131074.
    do {
        bytes.resize(size + std::max<size_t>(size, 1 << 16));
        size += reader.readAvailable(bytes.data() + size, bytes.size() - size);
    } while (size == bytes.size());
    bytes.resize(size);
    return bytes;
}

// Of a binary file. Empty entries and long texts can be packed a thousandfold, and would fill the memory. Meshes have
// one entry for each byte and 8 bytes behind the compression; up to five times as many if they are perfectly regular.
uint64_t mostEntries(size_t fileSize) {
    // A file of 1000 bytes may have 106,000 entries, and by the function below unpack to 1,064,000
    // bytes.
    return 100'000 + uint64_t{6} * fileSize;
}
uint64_t mostBytes(size_t fileSize) {
    return 1'000'000 + uint64_t{64} * fileSize;
}

}  // namespace

void CGenFileNode::load(CStreamReader& reader) {
    const char first = reader.readValue<char>();
    const std::string text = readRest(first, reader);
    // A zero byte marks the binary form; no XML text can begin with one. It is not part of the
    // compressed data and is cut off. The streams below only view `text`, which therefore has to
    // stay until the tree is read.
    if (first == 0) {
        CMemoryReadStream packed(std::string_view(text).substr(1));
        CStreamReader packedReader(packed);
        CZlibReaderIOS unpacked(packedReader, mostBytes(text.size()));
        uint64_t entriesLeft = mostEntries(text.size());
        *this = readBinary(unpacked, 1, entriesLeft);
        return;
    }

    // Two nested handlers, because the errors know different things. The inner one runs while the
    // reader still exists and adds its position to a bad_format that has none. The outer one takes
    // the position that a parse_error brings along, so callers see bad_format for either.
    try {
        xml::CXmlReader xmlReader(text);
        if (!xmlReader.next()) {
            *this = {};
            return;
        }
        try {
            if (xmlReader.token() != xml::CXmlReader::TokenStart) throw except::bad_format();
            *this = readXml(xmlReader, 1);
        } catch (const except::bad_format&) {
            throw except::bad_format(xmlReader.position());
        }
    } catch (const xml::parse_error& error) {
        throw except::bad_format(error.position);
    }
}

// Calls `read` with an empty value of the type that a number in a file stands for.
template <typename Read>
CGenFileNode::Value CGenFileNode::readValue(uint32_t type, Read read) {
    // The argument given to `read` carries a type and no information: the callers' generic lambdas
    // deduce T from it. 0 is no value type. readBinary treats it as a node before it comes here,
    // while t="0" in XML ends in bad_format. A matrix must still be read in full, or what follows
    // it would be read from the wrong place; only its conversion to Value drops the numbers.
    switch (type) {
        case 1: return read(bool());
        case 2: return read(uint32_t());
        case 3: return read(int32_t());
        case 4: return read(float());
        case 5: return read(WText());
        case 6: return read(CVector2());
        case 7: return read(CVector3());
        case 8: return read(CVector4());
        case 9: return read(CQuat());
        case 10: return read(CMatrix());
        default: throw except::bad_format();
    }
}

// A count of entries, 32 bits; for each its name, the number of its type in a byte, and the value.
CGenFileNode CGenFileNode::readBinary(BinaryReader& reader, uint32_t depth, uint64_t& entriesLeft) {
    // The root has depth 1, so 256 levels pass and the next is refused before the stack grows
    // further.
    if (depth > deepestNode) throw except::bad_format();
    CGenFileNode node;
    // Nothing is reserved for the count, which may be false; memory grows only with entries that
    // are really read.
    for (auto count = reader.readValue<uint32_t>(); count > 0; --count) {
        if (entriesLeft-- == 0) throw except::bad_format();
        // The reference survives the recursion below, since a child fills its own list and not
        // this one.
        Entry& entry = node.entries_.emplace_back();
        entry.name = reader.readString();
        const auto type = reader.readValue<uint8_t>();
        if (type == 0) {
            entry.value = std::make_unique<CGenFileNode>(readBinary(reader, depth + 1, entriesLeft));
            continue;
        }
        entry.value = readValue(type, [&reader]<typename T>(T) -> Value {
            if constexpr (std::same_as<T, bool>) {
                return reader.readBool();
            } else if constexpr (std::same_as<T, WText>) {
                return reader.readWideString();
            } else {
                return reader.readValue<T>();
            }
        });
    }
    return node;
}

// Each element is an entry: <Name t="5">wall</Name> a value, with the number of its type; one without "t" a node. An
// <e> has no name, unless it is <e named="">.
CGenFileNode CGenFileNode::readXml(xml::CXmlReader& reader, uint32_t depth) {
    using Reader = xml::CXmlReader;
    const auto require = [](bool valid) {
        if (!valid) throw except::bad_format();
    };
    require(depth <= deepestNode);
    // This view, like `name` below, is compared after further calls of next(); the reader must
    // keep its names valid that long.
    const std::string_view nodeName = reader.name();
    CGenFileNode node;
    for (;;) {
        require(reader.next());
        if (reader.token() == Reader::TokenEnd) {
            require(reader.name() == nodeName);
            return node;
        }
        // Directly inside a node only elements may stand. Text there is refused.
        require(reader.token() == Reader::TokenStart);

        const std::string_view name = reader.name();
        bool named = name != "e", isValue = false;
        uint32_t type = 0;
        std::string_view attribute;
        // The mere presence of "named" counts, not its value. "t" may have blanks before its
        // number, and an attribute with another name makes the file invalid.
        for (WText value; reader.nextAttribute(attribute, value);) {
            if (attribute == "named") {
                named = true;
            } else {
                const auto number = std::ranges::find_if_not(value, isSpace<WChar>);
                require(attribute == "t" && parseStrict(std::u16string_view(number, value.end()), type));
                isValue = true;
            }
        }

        Entry& entry = node.entries_.emplace_back();
        if (named) entry.name = name;
        if (!isValue) {
            entry.value = std::make_unique<CGenFileNode>(readXml(reader, depth + 1));
            continue;
        }
        // An element without text leaves this empty, which is a valid value for type 5. Behind a
        // text the end tag must follow at once, so a value cannot contain elements.
        WText text;
        require(reader.next());
        if (reader.token() == Reader::TokenText) {
            text = reader.text();
            require(reader.next());
        }
        require(reader.token() == Reader::TokenEnd && reader.name() == name);
        entry.value = readValue(type, [&]<typename T>(T value) -> Value {
            if constexpr (std::same_as<T, WText>) {
                return std::move(text);
            } else {
                require(parse(text, value));
                return value;
            }
        });
    }
}

int32_t CGenFileNode::findEntry(std::string_view name, int32_t after) const {
    // The default of -1 starts at entry 0. Passing the last result as `after` walks through
    // entries of the same name in file order.
    for (size_t i = static_cast<size_t>(after + 1); i < entries_.size(); ++i) {
        if (equalIgnoringCase(entries_[i].name, name)) return static_cast<int32_t>(i);
    }
    return -1;
}

template <typename T>
bool CGenFileNode::get(int32_t index, T& value) const {
    // The cast makes a negative index huge, so one comparison also refuses the -1 of findEntry.
    if (static_cast<size_t>(index) >= entries_.size()) return false;
    // The order of the branches matters: equal types are copied first, nodes and matrices drop out
    // before the conversions to text, and only numbers and bools reach the casts at the end.
    const auto convert = [&value]<typename Stored>(const Stored& stored) {
        if constexpr (std::same_as<Stored, T>) {
            value = stored;
        } else if constexpr (std::same_as<Stored, std::unique_ptr<CGenFileNode>> || std::same_as<Stored, Matrix>) {
            return false;
        } else if constexpr (std::same_as<Stored, WText>) {
            if constexpr (std::same_as<T, std::string>) {
                std::string narrow;
                if (!wideToAscii(stored, narrow)) return false;
                value = std::move(narrow);
            } else {
                return parse(stored, value);
            }
        } else if constexpr (std::same_as<T, std::string>) {
            value = toText(stored);
        } else if constexpr (std::same_as<T, WText>) {
            value = toWideText(stored);
        } else if constexpr (!std::is_arithmetic_v<Stored> || !std::is_arithmetic_v<T>) {
            // Vectors and quaternions convert to text, but not to one another or to numbers.
            return false;
        } else if constexpr (std::same_as<T, int32_t> && std::same_as<Stored, float>) {
            // Kept apart from the cast below, which C++ leaves undefined for NaN and for floats
            // beyond the range of int32_t.
            value = truncToInt(stored);
        } else {
            // As bool, 0.5 is true; as int32_t, the unsigned 4294967295 is -1.
            value = static_cast<T>(stored);
        }
        return true;
    };
    return std::visit(convert, entries_[static_cast<size_t>(index)].value);
}

bool CGenFileNode::getBool(int32_t index, bool& value) const {
    return get(index, value);
}

bool CGenFileNode::getInt(int32_t index, int32_t& value) const {
    return get(index, value);
}

bool CGenFileNode::getFloat(int32_t index, float& value) const {
    return get(index, value);
}

bool CGenFileNode::getVector2(int32_t index, CVector2& value) const {
    return get(index, value);
}

bool CGenFileNode::getVector3(int32_t index, CVector3& value) const {
    return get(index, value);
}

bool CGenFileNode::getQuat(int32_t index, CQuat& value) const {
    return get(index, value);
}

bool CGenFileNode::getString(int32_t index, std::string& value) const {
    return get(index, value);
}

bool CGenFileNode::getWString(int32_t index, WText& value) const {
    return get(index, value);
}

// The tree keeps ownership: the pointer is good until this node is loaded again or destroyed. An
// index of -1 gives null, so the result of findEntry can be passed on unchecked.
const CGenFileNode* CGenFileNode::getNode(int32_t index) const {
    if (static_cast<size_t>(index) >= entries_.size()) return nullptr;
    const auto* node = std::get_if<std::unique_ptr<CGenFileNode>>(&entries_[static_cast<size_t>(index)].value);
    return node ? node->get() : nullptr;
}
