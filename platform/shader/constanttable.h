#pragma once

#include <comptr.h>
#include <d3dx9.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

// The table of constants that a compiled shader carries in its first comment block, "CTAB".
namespace shader {

// Of a structure. A template, because `Type` holds members itself: it is complete when they are first looked at.
template <typename Type>
struct MemberOf {
    std::string name;
    Type type;

    bool operator==(const MemberOf& other) const { return name == other.name && type == other.type; }
};

struct ConstantType {
    D3DXPARAMETER_CLASS parameterClass = D3DXPC_SCALAR;
    D3DXPARAMETER_TYPE type = D3DXPT_FLOAT;  // VOID for a structure
    uint16_t rows = 1;
    uint16_t columns = 1;
    uint16_t elements = 1;  // of an array
    std::vector<MemberOf<ConstantType>> members{};

    bool operator==(const ConstantType&) const;
};

using ConstantMember = MemberOf<ConstantType>;

struct Constant {
    std::string name;
    D3DXREGISTER_SET set = D3DXRS_FLOAT4;
    uint16_t registerIndex = 0;
    uint16_t registerCount = 1;
    ConstantType type{};
    // What the registers hold when nobody sets them: four words each, one for a boolean. Empty without a default.
    std::vector<uint32_t> defaultValue{};

    bool operator==(const Constant&) const = default;
};

struct ConstantTable {
    std::string creator{};
    std::string target{};  // the profile, "ps_2_0"
    uint32_t version = 0;  // the version token
    uint32_t flags = 0;    // of the compilation
    std::vector<Constant> constants{};

    bool operator==(const ConstantTable&) const = default;
};

// The comment block for Program::comments. Empty when the table is too large for one.
std::vector<uint32_t> encodeConstantTable(const ConstantTable& table);

// From such a block; none when it is damaged.
std::optional<ConstantTable> decodeConstantTable(std::span<const uint32_t> comment);

// What D3DX functions hand out.
ComPtr<ID3DXConstantTable> makeConstantTable(ConstantTable table);

}  // namespace shader
