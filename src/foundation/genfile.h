#pragma once

#include "foundation/refstring.h"
#include "norvane/base.h"

#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

class BinaryReader;
class CStreamReader;

namespace xml {
class CXmlReader;
}

// The descriptions of meshes and plants that other programs export: a tree of named values, in XML or compressed. The
// module only reads it.
//
//     const CGenFileNode* mesh = root.getNode(root.findEntry("Mesh"));
//
// Getters convert the value when that makes sense; they give false, and leave the result alone, when it does not, or
// when there is no such entry.
class CGenFileNode {
public:
    // Reads the whole stream. Raises except::bad_format or read_error; the node is then unchanged.
    void load(CStreamReader& reader);

    uint32_t getCount() const { return static_cast<uint32_t>(entries_.size()); }
    // The next entry with this name behind the index `after`, whatever the case of its letters; -1 without one.
    int32_t findEntry(std::string_view name, int32_t after = -1) const;

    bool getBool(int32_t index, bool& value) const;
    bool getInt(int32_t index, int32_t& value) const;
    bool getFloat(int32_t index, float& value) const;
    bool getVector2(int32_t index, CVector2& value) const;
    bool getVector3(int32_t index, CVector3& value) const;
    bool getQuat(int32_t index, CQuat& value) const;
    bool getString(int32_t index, std::string& value) const;  // false for a text that is not ASCII
    bool getWString(int32_t index, WText& value) const;
    const CGenFileNode* getNode(int32_t index) const;  // null when the entry is no node

private:
    // Files have matrices, too. Nobody asks for them, and large meshes have millions of entries: they are not kept.
    struct Matrix {
        Matrix(const CMatrix&) {}
    };
    using Value = std::variant<bool, uint32_t, int32_t, float, WText, CVector2, CVector3, CVector4, CQuat, Matrix,
                               std::unique_ptr<CGenFileNode>>;
    struct Entry {
        CRefString name;
        Value value;
    };

    // `entriesLeft` is what the file may still have.
    static CGenFileNode readBinary(BinaryReader& reader, uint32_t depth, uint64_t& entriesLeft);
    static CGenFileNode readXml(xml::CXmlReader& reader, uint32_t depth);
    template <typename Read>
    static Value readValue(uint32_t type, Read read);
    template <typename T>
    bool get(int32_t index, T& value) const;

    std::vector<Entry> entries_;
};
