/*
 * Turns both descriptions of a vertex, an element array or a format code, into one kind of element
 * list, which VertexDeclaration keeps and indexes by meaning. The lists carry no end marker;
 * GetDeclaration puts it back. The constructor indexes its table unchecked, so lists must come
 * from the two functions below or obey the same limits.
 */
#include "device/declaration.h"

#include <algorithm>

namespace device {

namespace {

constexpr WORD streamCount = 16;
constexpr WORD endOfDeclaration = 0xFF;

constexpr DWORD textureSetMask = 0xF00;
constexpr DWORD textureSetShift = 8;

bool isValid(const D3DVERTEXELEMENT9& element) {
    // The limits on usage and usage index match the dimensions of places_.
    return element.Stream < streamCount && element.Offset % 4 == 0 && element.Type < D3DDECLTYPE_UNUSED &&
           element.Method == D3DDECLMETHOD_DEFAULT && element.Usage <= D3DDECLUSAGE_SAMPLE && element.UsageIndex < 16;
}

// Where the parts of a vertex format stand, in this order.
struct FormatPart {
    DWORD flag;
    BYTE type;
    BYTE usage;
    WORD bytes;
};

// The order of the rows fixes the offsets: position, normal and diffuse colour land at 0, 12 and
// 24.
constexpr FormatPart formatParts[] = {
    {D3DFVF_XYZ, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 12},
    {D3DFVF_XYZRHW, D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT, 16},
    {D3DFVF_NORMAL, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL, 12},
    {D3DFVF_DIFFUSE, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 4},
};

}  // namespace

VertexDeclaration::VertexDeclaration(Device& device, std::vector<D3DVERTEXELEMENT9> elements, DWORD fvf)
    : Object(device, AtReset::survives),
      elements_(std::move(elements)),
      fvf_(fvf),
      transformed_(std::ranges::any_of(
          elements_, [](const D3DVERTEXELEMENT9& element) { return element.Usage == D3DDECLUSAGE_POSITIONT; })) {
    for (size_t i = 0; i < elements_.size(); ++i) {
        // Stored one higher than the index, so that zero can mean absent: element 0 is kept as 1.
        places_[elements_[i].Usage][elements_[i].UsageIndex] = static_cast<uint8_t>(i + 1);
    }
}

HRESULT VertexDeclaration::GetDeclaration(D3DVERTEXELEMENT9* elements, UINT* count) {
    if (!count) return D3DERR_INVALIDCALL;
    *count = static_cast<UINT>(elements_.size()) + 1;
    // The caller's array needs room for one element more than the list holds. Without an array,
    // only the count is answered.
    if (elements) *std::ranges::copy(elements_, elements).out = D3DDECL_END();
    return D3D_OK;
}

std::optional<std::vector<D3DVERTEXELEMENT9>> readDeclaration(const D3DVERTEXELEMENT9* elements) {
    if (!elements) return std::nullopt;
    std::vector<D3DVERTEXELEMENT9> read;
    for (; elements->Stream != endOfDeclaration; ++elements) {
        const bool known = std::ranges::any_of(read, [&](const D3DVERTEXELEMENT9& other) {
            return other.Usage == elements->Usage && other.UsageIndex == elements->UsageIndex;
        });
        // A meaning may occur once, as places_ has one slot for it. The length limit also stops
        // the walk through an array that has no end marker.
        if (known || !isValid(*elements) || read.size() == MAXD3DDECLLENGTH) return std::nullopt;
        read.push_back(*elements);
    }
    if (read.empty()) return std::nullopt;
    return read;
}

std::optional<std::vector<D3DVERTEXELEMENT9>> declarationOfFormat(DWORD fvf) {
    std::vector<D3DVERTEXELEMENT9> elements;
    WORD offset = 0;
    // Each part takes its flag out of this value; whatever remains at the end makes the format
    // invalid.
    DWORD left = fvf & ~textureSetMask;
    for (const FormatPart& part : formatParts) {
        if (!(left & part.flag)) continue;
        left &= ~part.flag;
        elements.push_back({0, offset, part.type, D3DDECLMETHOD_DEFAULT, part.usage, 0});
        offset += part.bytes;
    }
    const DWORD sets = (fvf & textureSetMask) >> textureSetShift;
    if (fvf == 0 || left || sets > 8) return std::nullopt;
    // Each set is two floats. Position, diffuse colour and two sets give sets at 16 and 24, and a
    // vertex of 32 bytes.
    for (DWORD set = 0; set < sets; ++set) {
        elements.push_back(
            {0, offset, D3DDECLTYPE_FLOAT2, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_TEXCOORD, static_cast<BYTE>(set)});
        offset += 8;
    }
    return elements;
}

}  // namespace device
