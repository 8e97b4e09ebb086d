/*
 * Converts a ConstantTable to and from the comment block that a shader carries, and presents one
 * through ID3DXConstantTable. Writer appends records and texts to one growing array and links them
 * by offsets. Reader follows those offsets back and refuses a block as soon as one leads outside
 * or the content grows out of proportion. ConstantTableObject owns its table and hands out
 * pointers into it, so these are good only as long as the object lives.
 */
#include "shader/constanttable.h"

#include <algorithm>
#include <cstring>

#include "counted.h"
#include "shader/tokens.h"

namespace shader {

namespace {

// The block: its four letters, then the header, then whatever the header leads to. Offsets count bytes from the header
// on, and lead to texts that end with a zero, to types and to default values.
constexpr uint32_t letters = makeFourCC('C', 'T', 'A', 'B');

// This and the records below are copied byte for byte, so the order and width of their fields are
// the format itself. The assertions on size make sure that no padding slips in.
struct Header {
    uint32_t size;  // of the header itself
    uint32_t creator;
    uint32_t version;
    uint32_t constants;
    uint32_t firstConstant;
    uint32_t flags;
    uint32_t target;
};
static_assert(sizeof(Header) == 28);

struct ConstantRecord {
    uint32_t name;
    uint16_t registerSet;
    uint16_t registerIndex;
    uint16_t registerCount;
    uint16_t reserved;
    uint32_t type;
    // Offset 0 is where the header lies, so no default value can begin there and 0 is free to mean
    // none.
    uint32_t defaultValue;  // 0 without one
};
static_assert(sizeof(ConstantRecord) == 20);

// A structure leads to its members, and each of them leads to a type again, so types form a tree.
// For other types the number of members is 0.
struct TypeRecord {
    uint16_t parameterClass;
    uint16_t type;
    uint16_t rows;
    uint16_t columns;
    uint16_t elements;
    uint16_t members;
    uint32_t firstMember;
};
static_assert(sizeof(TypeRecord) == 16);

struct MemberRecord {
    uint32_t name;
    uint32_t type;
};
static_assert(sizeof(MemberRecord) == 8);

// Works with offsets instead of pointers, because the array moves when it grows. It serves for one
// table, as the data is not cleared afterwards.
class Writer {
public:
    std::vector<uint32_t> write(const ConstantTable& table) {
        // The header must be reserved first to lie at offset 0, and the constant records next so
        // that they follow each other without gaps. Both are filled in once the offsets of their
        // texts and types are known.
        const uint32_t header = reserve(sizeof(Header));
        const auto count = static_cast<uint32_t>(table.constants.size());
        const uint32_t first = reserve(count * sizeof(ConstantRecord));
        for (uint32_t i = 0; i < count; ++i) {
            const Constant& constant = table.constants[i];
            // The braces are evaluated from left to right before put runs, so the array has
            // stopped growing when the record is copied into it.
            put(first + i * sizeof(ConstantRecord),
                ConstantRecord{write(constant.name), static_cast<uint16_t>(constant.set), constant.registerIndex,
                               constant.registerCount, 0, write(constant.type), writeDefault(constant.defaultValue)});
        }
        put(header, Header{sizeof(Header), write(table.creator), table.version, count, first, table.flags,
                           write(table.target)});
        std::vector<uint32_t> comment{letters};
        // reserve keeps the size a multiple of 4, so the division loses nothing; the extra word is
        // for the letters.
        comment.resize(1 + data_.size() / 4);
        std::memcpy(comment.data() + 1, data_.data(), data_.size());
        return comment;
    }

private:
    // Rounds up to whole words, so 5 bytes take 8 and each record or text begins at a multiple of
    // 4. The new bytes are zero.
    uint32_t reserve(size_t bytes) {
        const size_t begin = data_.size();
        data_.resize(begin + (bytes + 3) / 4 * 4);
        return static_cast<uint32_t>(begin);
    }

    template <typename Record>
    void put(uint32_t offset, const Record& record) {
        std::memcpy(data_.data() + offset, &record, sizeof(record));
    }

    // The zero at the end is not copied: the extra byte reserved for it is zero already.
    uint32_t write(const std::string& text) {
        const uint32_t offset = reserve(text.size() + 1);
        std::memcpy(data_.data() + offset, text.c_str(), text.size());
        return offset;
    }

    // The type's own record is reserved before its members but filled in after them, when the
    // offset of the first member is known. The member records are reserved together, since the
    // reader expects them side by side.
    uint32_t write(const ConstantType& type) {
        const uint32_t offset = reserve(sizeof(TypeRecord));
        const auto count = static_cast<uint16_t>(type.members.size());
        const uint32_t first = count > 0 ? reserve(count * sizeof(MemberRecord)) : 0;
        for (uint32_t i = 0; i < count; ++i) {
            const MemberRecord member{write(type.members[i].name), write(type.members[i].type)};
            put(first + i * sizeof(MemberRecord), member);
        }
        put(offset, TypeRecord{static_cast<uint16_t>(type.parameterClass), static_cast<uint16_t>(type.type), type.rows,
                               type.columns, type.elements, count, first});
        return offset;
    }

    uint32_t writeDefault(const std::vector<uint32_t>& values) {
        if (values.empty()) return 0;
        const uint32_t offset = reserve(values.size() * 4);
        std::memcpy(data_.data() + offset, values.data(), values.size() * 4);
        return offset;
    }

    std::vector<char> data_;
};

// The outermost type has depth 0, so depth 32 is still read and depth 33 refused.
constexpr int deepestType = 32;  // structures in structures

// Trusts nothing: every record and text must lie within the block. They may share parts of it, as equal types do, but
// only within reason: a small block could otherwise stand for endless names, or for structures that contain themselves.
class Reader {
public:
    // left_ is what may still be copied out of the block, 16 times its size at first: a block of
    // 1000 bytes may yield 16000 bytes of names, members and default values, counting shared parts
    // each time they are read.
    explicit Reader(std::span<const uint32_t> block)
        : data_(reinterpret_cast<const char*>(block.data())), size_(block.size_bytes()), left_(16 * size_) {}

    // On failure the table may be partly filled, so the caller must discard it.
    bool read(ConstantTable& table) {
        Header header;
        if (!get(0, header) || !read(header.creator, table.creator) || !read(header.target, table.target)) return false;
        // Checked before the resize, so that the count cannot demand more memory than the block
        // justifies: 100 bytes hold at most 5 records.
        if (header.constants > size_ / sizeof(ConstantRecord)) return false;
        table.version = header.version;
        table.flags = header.flags;
        table.constants.resize(header.constants);
        for (uint32_t i = 0; i < header.constants; ++i) {
            ConstantRecord record;
            // Calculated in 64 bits, as an offset near the end of 32 bits would otherwise wrap
            // round to the beginning of the block.
            if (!get(uint64_t{header.firstConstant} + i * sizeof(record), record)) return false;
            if (!read(record, table.constants[i])) return false;
        }
        return true;
    }

private:
    template <typename Record>
    bool get(uint64_t offset, Record& record) const {
        // The first comparison keeps the subtraction in the second from going below zero. Copying
        // with memcpy means that records need no alignment.
        if (offset > size_ || size_ - offset < sizeof(record)) return false;
        std::memcpy(&record, data_ + offset, sizeof(record));
        return true;
    }

    // What is spent is never given back, so the limit holds for the whole table and not for each
    // constant.
    bool spend(size_t bytes) {
        if (bytes > left_) return false;
        left_ -= bytes;
        return true;
    }

    bool read(uint32_t offset, std::string& text) {
        if (offset >= size_) return false;
        const size_t length = strnlen(data_ + offset, size_ - offset);
        // If the length reaches the end of the block, no zero was found and the text is refused.
        if (offset + length == size_ || !spend(length)) return false;
        text.assign(data_ + offset, length);
        return true;
    }

    bool read(const ConstantRecord& record, Constant& constant) {
        if (record.registerSet > D3DXRS_SAMPLER || !read(record.name, constant.name)) return false;
        constant.set = static_cast<D3DXREGISTER_SET>(record.registerSet);
        constant.registerIndex = record.registerIndex;
        constant.registerCount = record.registerCount;
        // Registers hold four words, those of the bool set one: a default value for 3 float
        // registers has 12 words, or 48 bytes.
        const size_t words = record.registerCount * (constant.set == D3DXRS_BOOL ? 1 : 4);
        if (record.defaultValue != 0 && words > 0) {
            const size_t bytes = words * 4;
            if (record.defaultValue > size_ || size_ - record.defaultValue < bytes || !spend(bytes)) return false;
            constant.defaultValue.resize(words);
            std::memcpy(constant.defaultValue.data(), data_ + record.defaultValue, bytes);
        }
        return read(record.type, constant.type);
    }

    // A structure that contains itself would never end, so it is stopped by the depth or by what
    // is left to spend, whichever comes first.
    bool read(uint32_t offset, ConstantType& type, int depth = 0) {
        TypeRecord record;
        if (depth > deepestType) return false;
        if (!get(offset, record) || record.parameterClass > D3DXPC_STRUCT || record.type > D3DXPT_SAMPLERCUBE) {
            return false;
        }
        // Paid before the vector is made, so a large number of members fails here and not in the
        // allocation.
        if (!spend(record.members * sizeof(MemberRecord))) return false;
        type = {static_cast<D3DXPARAMETER_CLASS>(record.parameterClass),
                static_cast<D3DXPARAMETER_TYPE>(record.type),
                record.rows,
                record.columns,
                record.elements,
                std::vector<ConstantMember>(record.members)};
        for (uint32_t i = 0; i < record.members; ++i) {
            MemberRecord member;
            if (!get(uint64_t{record.firstMember} + i * sizeof(member), member)) return false;
            if (!read(member.name, type.members[i].name) || !read(member.type, type.members[i].type, depth + 1)) {
                return false;
            }
        }
        return true;
    }

    const char* data_;
    size_t size_;
    size_t left_;
};

// A handle is the name that the table holds; a caller's own text of that name serves as well.
class ConstantTableObject final : public platform::Counted<ID3DXConstantTable> {
public:
    explicit ConstantTableObject(ConstantTable table) : table_(std::move(table)) {}

    HRESULT GetDesc(D3DXCONSTANTTABLE_DESC* desc) override {
        if (!desc) return D3DERR_INVALIDCALL;
        *desc = {table_.creator.c_str(), table_.version, static_cast<UINT>(table_.constants.size())};
        return D3D_OK;
    }

    // Only the constants themselves can be listed: asking with a parent gives null, as does an
    // index past the end.
    D3DXHANDLE GetConstant(D3DXHANDLE parent, UINT index) override {
        return !parent && index < table_.constants.size() ? table_.constants[index].name.c_str() : nullptr;
    }

    HRESULT GetConstantDesc(D3DXHANDLE handle, D3DXCONSTANT_DESC* descs, UINT* count) override {
        const Constant* constant = find(handle);
        if (!constant) return D3DERR_INVALIDCALL;
        // On entry `count` says how much room there is, and without it room for one is assumed.
        // With 0 nothing is written, but the caller still learns that there is one description.
        if (descs && (!count || *count > 0)) *descs = makeDesc(*constant);
        if (count) *count = 1;
        return D3D_OK;
    }

private:
    const Constant* find(D3DXHANDLE handle) const {
        const auto& constants = table_.constants;
        // Comparing pointers first matters when two constants share a name: a handle then finds
        // its own constant, while a caller's text finds the first of them.
        auto found = std::ranges::find_if(constants, [&](const Constant& c) { return c.name.c_str() == handle; });
        // A null handle must not reach the comparison with the names, which would read it as text.
        if (found == constants.end() && handle) found = std::ranges::find(constants, handle, &Constant::name);
        return found == constants.end() ? nullptr : &*found;
    }

    static D3DXCONSTANT_DESC makeDesc(const Constant& constant) {
        return {constant.name.c_str(),        constant.set,
                constant.registerIndex,       constant.registerCount,
                constant.type.parameterClass, constant.type.type,
                constant.type.rows,           constant.type.columns,
                constant.type.elements,       static_cast<UINT>(constant.type.members.size()),
                countBytes(constant.type),    constant.defaultValue.empty() ? nullptr : constant.defaultValue.data()};
    }

    // Four bytes for each cell, or the sum of the members for a structure, times the elements: a
    // structure of a 4x4 matrix and a 1x3 vector, in an array of 2, has (64 + 12) * 2 = 152 bytes.
    static UINT countBytes(const ConstantType& type) {
        UINT bytes = type.members.empty() ? 4u * type.rows * type.columns : 0;
        for (const ConstantMember& member : type.members) bytes += countBytes(member.type);
        return bytes * type.elements;
    }

    // Constant, because handles and descriptions point into its names and default values; a change
    // could move them.
    const ConstantTable table_;
};

}  // namespace

// Types contain members and members contain types, so this compares the whole tree.
bool ConstantType::operator==(const ConstantType&) const = default;

// A table too long for a comment gives an empty result. Any other has at least the letters and the
// header, so empty can only mean that.
std::vector<uint32_t> encodeConstantTable(const ConstantTable& table) {
    std::vector<uint32_t> comment = Writer().write(table);
    if (comment.size() > longestComment) comment.clear();
    return comment;
}

std::optional<ConstantTable> decodeConstantTable(std::span<const uint32_t> comment) {
    ConstantTable table;
    // The letters are left out of what the reader sees, because offsets count from the header
    // after them.
    if (comment.empty() || comment[0] != letters || !Reader(comment.subspan(1)).read(table)) return std::nullopt;
    return table;
}

ComPtr<ID3DXConstantTable> makeConstantTable(ConstantTable table) {
    // The table is moved into the object before any pointer into it is handed out.
    return ComPtr<ID3DXConstantTable>::adopt(new ConstantTableObject(std::move(table)));
}

}  // namespace shader
