/*
 * Gives the program the Direct3D 9 types, constants and interfaces without the Windows headers.
 * Direct3DCreate9 yields the IDirect3D9 object, whose CreateDevice yields the device, and the
 * device in turn creates textures, buffers, shaders, queries and state blocks. Most calls answer
 * with an HRESULT whose sign tells failure and hand objects out through a pointer argument. The
 * interfaces are purely abstract and hold no state, so counting and behaviour belong to the
 * classes that implement them.
 */
#pragma once

// Direct3D 9 as the module uses it: the calls, flags, formats and result codes with their real names and values, and
// nothing that nobody calls. Two devices implement it: one draws with OpenGL, one only records (see devicehooks.h).
//
// Objects are counted: who receives one owns a reference and gives it back with Release. ComPtr does so by itself.

#include <cstdint>

using BOOL = int32_t;
using BYTE = uint8_t;
using WORD = uint16_t;
using DWORD = uint32_t;
using UINT = uint32_t;
using INT = int32_t;
using LONG = int32_t;
using ULONG = uint32_t;
using FLOAT = float;
using HRESULT = int32_t;
using D3DCOLOR = uint32_t;  // 0xAARRGGBB
using HWND = uint32_t;      // an X11 window; 0 is none

// BOOL is a 32-bit integer, so arrays of it, as SetVertexShaderConstantB takes them, have four
// bytes a value and cannot be replaced by arrays of bool.
constexpr BOOL TRUE = 1;
constexpr BOOL FALSE = 0;

// By Direct3D's convention right and bottom lie just outside: {0, 0, 256, 128} covers 256 by 128
// pixels, and the width is right - left.
struct RECT {
    LONG left, top, right, bottom;
};

struct POINT {
    LONG x, y;
};

// Two views of the same eight bytes. On a little-endian machine LowPart is the lower half: a
// QuadPart of 0x0000000100000002 shows LowPart 2 and HighPart 1.
union LARGE_INTEGER {
    struct {
        DWORD LowPart;
        LONG HighPart;
    } u;
    int64_t QuadPart;
};

// Result codes

constexpr HRESULT hresult(uint32_t code) {
    // Failure codes have the top bit set and do not fit a positive int32_t; the cast keeps their
    // bits. 0x80004005 becomes -2147467259, which is what makes the sign tests below work.
    return static_cast<HRESULT>(code);
}
// Every code that is not negative counts as success, S_FALSE too. Code that must tell S_OK from
// S_FALSE has to compare the value itself.
constexpr bool SUCCEEDED(HRESULT result) {
    return result >= 0;
}
constexpr bool FAILED(HRESULT result) {
    return result < 0;
}

constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;
constexpr HRESULT D3D_OK = S_OK;
constexpr HRESULT E_NOTIMPL = hresult(0x80004001);
constexpr HRESULT E_FAIL = hresult(0x80004005);
constexpr HRESULT E_OUTOFMEMORY = hresult(0x8007000E);
constexpr HRESULT E_INVALIDARG = hresult(0x80070057);
// The Direct3D codes share the upper half 0x8876 and differ in the lower one: 0x8876086C is
// failure bit, facility 0x876 and code 2156.
constexpr HRESULT D3DERR_OUTOFVIDEOMEMORY = hresult(0x8876017C);
constexpr HRESULT D3DERR_WRONGTEXTUREFORMAT = hresult(0x88760818);
constexpr HRESULT D3DERR_NOTFOUND = hresult(0x88760866);
constexpr HRESULT D3DERR_MOREDATA = hresult(0x88760867);
// In Direct3D 9 this code means that the device cannot be reset yet, while DEVICENOTRESET means
// that Reset may now be tried.
constexpr HRESULT D3DERR_DEVICELOST = hresult(0x88760868);
constexpr HRESULT D3DERR_DEVICENOTRESET = hresult(0x88760869);
constexpr HRESULT D3DERR_NOTAVAILABLE = hresult(0x8876086A);
constexpr HRESULT D3DERR_INVALIDDEVICE = hresult(0x8876086B);
constexpr HRESULT D3DERR_INVALIDCALL = hresult(0x8876086C);
constexpr HRESULT D3DERR_DRIVERINVALIDCALL = hresult(0x8876086D);

// Formats and kinds of resources

constexpr uint32_t makeFourCC(char a, char b, char c, char d) {
    // The casts to uint8_t keep a negative char from spreading its sign over the other bytes, and
    // the one to uint32_t keeps the shift by 24 out of an int's sign bit. 'D', 'X', 'T', '1' give
    // 0x31545844, which lies in little-endian memory as the text DXT1.
    return static_cast<uint8_t>(a) | static_cast<uint8_t>(b) << 8 | static_cast<uint8_t>(c) << 16 |
           static_cast<uint32_t>(static_cast<uint8_t>(d)) << 24;
}

// The names of the packed colour formats list the channels from the highest bit down. A8R8G8B8 is
// thus 0xAARRGGBB as a number but blue, green, red, alpha as bytes in little-endian memory. The
// type is 32 bits wide because the DXT codes need all of them.
enum D3DFORMAT : uint32_t {
    D3DFMT_UNKNOWN = 0,
    D3DFMT_R8G8B8 = 20,
    D3DFMT_A8R8G8B8 = 21,
    // X marks bits that take up room but carry no value; a pixel here is still four bytes.
    D3DFMT_X8R8G8B8 = 22,
    D3DFMT_R5G6B5 = 23,
    D3DFMT_X1R5G5B5 = 24,
    D3DFMT_A1R5G5B5 = 25,
    D3DFMT_A4R4G4B4 = 26,
    D3DFMT_R3G3B2 = 27,
    D3DFMT_A8 = 28,
    D3DFMT_A8R3G3B2 = 29,
    D3DFMT_X4R4G4B4 = 30,
    D3DFMT_A2B10G10R10 = 31,
    // Red is in the lowest bits here, so the bytes in memory run red, green, blue, alpha, unlike
    // A8R8G8B8.
    D3DFMT_A8B8G8R8 = 32,
    D3DFMT_X8B8G8R8 = 33,
    D3DFMT_G16R16 = 34,
    D3DFMT_A2R10G10B10 = 35,
    D3DFMT_A16B16G16R16 = 36,
    D3DFMT_A8P8 = 40,
    D3DFMT_P8 = 41,
    D3DFMT_L8 = 50,
    D3DFMT_A8L8 = 51,
    D3DFMT_A4L4 = 52,
    // U, V, W and Q channels are signed, unlike the colour channels above.
    D3DFMT_V8U8 = 60,
    D3DFMT_L6V5U5 = 61,
    D3DFMT_X8L8V8U8 = 62,
    D3DFMT_Q8W8V8U8 = 63,
    D3DFMT_V16U16 = 64,
    D3DFMT_A2W10V10U10 = 67,
    D3DFMT_D16_LOCKABLE = 70,
    D3DFMT_D32 = 71,
    D3DFMT_D15S1 = 73,
    D3DFMT_D24S8 = 75,
    D3DFMT_D24X8 = 77,
    D3DFMT_D24X4S4 = 79,
    D3DFMT_D16 = 80,
    D3DFMT_L16 = 81,
    D3DFMT_D32F_LOCKABLE = 82,
    D3DFMT_D24FS8 = 83,
    D3DFMT_VERTEXDATA = 100,
    // The two index formats fix the size of an index: two bytes here, four for INDEX32.
    D3DFMT_INDEX16 = 101,
    D3DFMT_INDEX32 = 102,
    // The F at the end marks floating point: 16 bits a channel are half floats, 32 bits are
    // ordinary ones.
    D3DFMT_R16F = 111,
    D3DFMT_G16R16F = 112,
    D3DFMT_A16B16G16R16F = 113,
    D3DFMT_R32F = 114,
    D3DFMT_G32R32F = 115,
    D3DFMT_A32B32G32R32F = 116,
    // DXT formats store blocks of 4 by 4 pixels, eight bytes a block for DXT1 and sixteen for the
    // others. A 256 by 256 level in DXT1 has 64 * 64 blocks, or 32768 bytes.
    D3DFMT_DXT1 = makeFourCC('D', 'X', 'T', '1'),
    // DXT2 and DXT4 have the same layout as DXT3 and DXT5, but their colours are already
    // multiplied by alpha.
    D3DFMT_DXT2 = makeFourCC('D', 'X', 'T', '2'),
    D3DFMT_DXT3 = makeFourCC('D', 'X', 'T', '3'),
    D3DFMT_DXT4 = makeFourCC('D', 'X', 'T', '4'),
    D3DFMT_DXT5 = makeFourCC('D', 'X', 'T', '5'),
};

// In Direct3D 9 resources of the DEFAULT pool must be released before Reset, while MANAGED ones
// live through it.
enum D3DPOOL : uint32_t { D3DPOOL_DEFAULT = 0, D3DPOOL_MANAGED = 1, D3DPOOL_SYSTEMMEM = 2, D3DPOOL_SCRATCH = 3 };

// The numbers for volumes exist here without an interface to go with them.
enum D3DRESOURCETYPE : uint32_t {
    D3DRTYPE_SURFACE = 1,
    D3DRTYPE_VOLUME = 2,
    D3DRTYPE_TEXTURE = 3,
    D3DRTYPE_VOLUMETEXTURE = 4,
    D3DRTYPE_CUBETEXTURE = 5,
    D3DRTYPE_VERTEXBUFFER = 6,
    D3DRTYPE_INDEXBUFFER = 7,
};

// Usages are single bits and are combined with |.
constexpr DWORD D3DUSAGE_RENDERTARGET = 0x1;
constexpr DWORD D3DUSAGE_DEPTHSTENCIL = 0x2;
constexpr DWORD D3DUSAGE_WRITEONLY = 0x8;
constexpr DWORD D3DUSAGE_DYNAMIC = 0x200;
constexpr DWORD D3DUSAGE_AUTOGENMIPMAP = 0x400;
// The QUERY bits are questions for CheckDeviceFormat and do not belong in a creating call.
constexpr DWORD D3DUSAGE_QUERY_FILTER = 0x20000;
constexpr DWORD D3DUSAGE_QUERY_POSTPIXELSHADER_BLENDING = 0x80000;

// With a dynamic buffer, NOOVERWRITE promises to leave alone what earlier draws still read, and
// DISCARD asks for fresh memory. The usual pattern appends with the first and starts again at
// offset 0 with the second.
constexpr DWORD D3DLOCK_READONLY = 0x10;
constexpr DWORD D3DLOCK_NOOVERWRITE = 0x1000;
constexpr DWORD D3DLOCK_DISCARD = 0x2000;

enum D3DMULTISAMPLE_TYPE : uint32_t { D3DMULTISAMPLE_NONE = 0, D3DMULTISAMPLE_NONMASKABLE = 1 };

// The order makes opposite faces neighbours: face ^ 1 turns 4, positive Z, into 5, negative Z.
// Loops over faces 0 to 5 rely on these numbers.
enum D3DCUBEMAP_FACES : uint32_t {
    D3DCUBEMAP_FACE_POSITIVE_X = 0,
    D3DCUBEMAP_FACE_NEGATIVE_X = 1,
    D3DCUBEMAP_FACE_POSITIVE_Y = 2,
    D3DCUBEMAP_FACE_NEGATIVE_Y = 3,
    D3DCUBEMAP_FACE_POSITIVE_Z = 4,
    D3DCUBEMAP_FACE_NEGATIVE_Z = 5,
};

struct D3DSURFACE_DESC {
    D3DFORMAT Format;
    D3DRESOURCETYPE Type;
    DWORD Usage;
    D3DPOOL Pool;
    D3DMULTISAMPLE_TYPE MultiSampleType;
    DWORD MultiSampleQuality;
    UINT Width;
    UINT Height;
};

struct D3DVERTEXBUFFER_DESC {
    D3DFORMAT Format;
    D3DRESOURCETYPE Type;
    DWORD Usage;
    D3DPOOL Pool;
    UINT Size;  // in bytes
    DWORD FVF;
};

struct D3DINDEXBUFFER_DESC {
    D3DFORMAT Format;
    D3DRESOURCETYPE Type;
    DWORD Usage;
    D3DPOOL Pool;
    UINT Size;  // in bytes
};

struct D3DLOCKED_RECT {
    // May be larger than the pixels need, so rows must be stepped by Pitch and not by width: 100
    // pixels of A8R8G8B8 take 400 bytes, yet the next row may start at 512.
    INT Pitch;  // bytes from one row to the next; for DXT from one row of blocks to the next
    void* pBits;
};

// Vertices

enum D3DDECLTYPE : uint8_t {
    // The values fit one byte because D3DVERTEXELEMENT9 stores them in a BYTE.
    D3DDECLTYPE_FLOAT1 = 0,
    D3DDECLTYPE_FLOAT2 = 1,
    D3DDECLTYPE_FLOAT3 = 2,
    D3DDECLTYPE_FLOAT4 = 3,
    D3DDECLTYPE_D3DCOLOR = 4,  // read as x = red, y = green, z = blue, w = alpha
    D3DDECLTYPE_UBYTE4 = 5,    // 0 to 255, not normalised
    // Reaches the shader as whole numbers, as with the other types without N: 300 is read as
    // 300.0.
    D3DDECLTYPE_SHORT2 = 6,
    D3DDECLTYPE_SHORT4 = 7,
    D3DDECLTYPE_UBYTE4N = 8,
    // N means normalised: signed shorts are divided by 32767, so 32767 is read as 1.0. The
    // unsigned ones are divided by 65535.
    D3DDECLTYPE_SHORT2N = 9,
    D3DDECLTYPE_SHORT4N = 10,
    D3DDECLTYPE_USHORT2N = 11,
    D3DDECLTYPE_USHORT4N = 12,
    D3DDECLTYPE_UDEC3 = 13,
    D3DDECLTYPE_DEC3N = 14,
    // Two half floats, four bytes together; the next type has four of them in eight bytes.
    D3DDECLTYPE_FLOAT16_2 = 15,
    D3DDECLTYPE_FLOAT16_4 = 16,
    D3DDECLTYPE_UNUSED = 17,
};

// A usage and its UsageIndex together name a shader input: TEXCOORD with index 1 is TEXCOORD1.
enum D3DDECLUSAGE : uint8_t {
    D3DDECLUSAGE_POSITION = 0,
    D3DDECLUSAGE_BLENDWEIGHT = 1,
    D3DDECLUSAGE_BLENDINDICES = 2,
    D3DDECLUSAGE_NORMAL = 3,
    D3DDECLUSAGE_PSIZE = 4,
    D3DDECLUSAGE_TEXCOORD = 5,
    D3DDECLUSAGE_TANGENT = 6,
    D3DDECLUSAGE_BINORMAL = 7,
    D3DDECLUSAGE_TESSFACTOR = 8,
    // A position that is already in screen space, which passes by the vertex shader.
    D3DDECLUSAGE_POSITIONT = 9,
    D3DDECLUSAGE_COLOR = 10,
    D3DDECLUSAGE_FOG = 11,
    D3DDECLUSAGE_DEPTH = 12,
    D3DDECLUSAGE_SAMPLE = 13,
};

constexpr BYTE D3DDECLMETHOD_DEFAULT = 0;

// One entry says where one vertex input lies. FLOAT3 position at offset 0, FLOAT3 normal at 12 and
// FLOAT2 texture coordinates at 24 make a vertex of 32 bytes. Offsets count from the start of the
// vertex within its own stream.
struct D3DVERTEXELEMENT9 {
    WORD Stream;
    WORD Offset;
    BYTE Type;    // D3DDECLTYPE
    BYTE Method;  // D3DDECLMETHOD_DEFAULT
    BYTE Usage;   // D3DDECLUSAGE
    BYTE UsageIndex;
};
// Two WORDs and four BYTEs leave no padding, so arrays of elements can be copied or compared as
// plain bytes.
static_assert(sizeof(D3DVERTEXELEMENT9) == 8);

constexpr D3DVERTEXELEMENT9 D3DDECL_END() {
    // Declarations are passed without a length, so this entry must close each array; stream 0xFF
    // is what marks it.
    return {0xFF, 0, D3DDECLTYPE_UNUSED, 0, 0, 0};
}

// The closing entry is not counted, so an array for the longest declaration needs 65 places.
constexpr UINT MAXD3DDECLLENGTH = 64;

// An FVF code is a sum of such bits. XYZ | NORMAL | TEX1 is 0x112 and describes 12 + 12 + 8 = 32
// bytes a vertex.
constexpr DWORD D3DFVF_XYZ = 0x002;
// Four floats already in screen space; it takes the place of XYZ and is not combined with it.
constexpr DWORD D3DFVF_XYZRHW = 0x004;
constexpr DWORD D3DFVF_NORMAL = 0x010;
constexpr DWORD D3DFVF_DIFFUSE = 0x040;
constexpr DWORD D3DFVF_TEX1 = 0x100;  // n sets of texture coordinates, two floats each, are n << 8
constexpr DWORD D3DFVF_TEX2 = 0x200;
constexpr DWORD D3DFVF_TEX8 = 0x800;

// Draw calls count primitives, not vertices. 100 triangles need 300 vertices as a list but 102 as
// a strip or fan; 100 lines need 200 as a list and 101 as a strip.
enum D3DPRIMITIVETYPE : uint32_t {
    D3DPT_POINTLIST = 1,
    D3DPT_LINELIST = 2,
    D3DPT_LINESTRIP = 3,
    D3DPT_TRIANGLELIST = 4,
    D3DPT_TRIANGLESTRIP = 5,
    D3DPT_TRIANGLEFAN = 6,
};

// State

enum D3DRENDERSTATETYPE : uint32_t {
    // All states travel as a DWORD, whatever they mean. States that are floats, such as FOGSTART
    // or POINTSIZE, pass the float's bits: 1.0f is 0x3F800000, not 1.
    D3DRS_ZENABLE = 7,
    D3DRS_FILLMODE = 8,
    D3DRS_SHADEMODE = 9,
    D3DRS_ZWRITEENABLE = 14,
    D3DRS_ALPHATESTENABLE = 15,
    D3DRS_LASTPIXEL = 16,
    D3DRS_SRCBLEND = 19,
    D3DRS_DESTBLEND = 20,
    D3DRS_CULLMODE = 22,
    D3DRS_ZFUNC = 23,
    // A number from 0 to 255 in the low byte, compared with alpha on the same scale.
    D3DRS_ALPHAREF = 24,
    D3DRS_ALPHAFUNC = 25,
    D3DRS_DITHERENABLE = 26,
    D3DRS_ALPHABLENDENABLE = 27,
    D3DRS_FOGENABLE = 28,
    D3DRS_SPECULARENABLE = 29,
    D3DRS_FOGCOLOR = 34,
    D3DRS_FOGTABLEMODE = 35,
    D3DRS_FOGSTART = 36,
    D3DRS_FOGEND = 37,
    D3DRS_FOGDENSITY = 38,
    D3DRS_RANGEFOGENABLE = 48,
    D3DRS_STENCILENABLE = 52,
    D3DRS_STENCILFAIL = 53,
    D3DRS_STENCILZFAIL = 54,
    D3DRS_STENCILPASS = 55,
    D3DRS_STENCILFUNC = 56,
    D3DRS_STENCILREF = 57,
    D3DRS_STENCILMASK = 58,
    D3DRS_STENCILWRITEMASK = 59,
    D3DRS_TEXTUREFACTOR = 60,
    // WRAP0 to WRAP7 are consecutive, so state 128 + n belongs to coordinate set n: set 3 is 131.
    // From set 8 on the numbers go on at 198.
    D3DRS_WRAP0 = 128,
    D3DRS_WRAP7 = 135,
    D3DRS_CLIPPING = 136,
    D3DRS_LIGHTING = 137,
    D3DRS_AMBIENT = 139,
    D3DRS_FOGVERTEXMODE = 140,
    D3DRS_COLORVERTEX = 141,
    D3DRS_LOCALVIEWER = 142,
    D3DRS_NORMALIZENORMALS = 143,
    D3DRS_DIFFUSEMATERIALSOURCE = 145,
    D3DRS_SPECULARMATERIALSOURCE = 146,
    D3DRS_AMBIENTMATERIALSOURCE = 147,
    D3DRS_EMISSIVEMATERIALSOURCE = 148,
    D3DRS_VERTEXBLEND = 151,
    // A mask with bit n for clip plane n, not a plain switch.
    D3DRS_CLIPPLANEENABLE = 152,
    D3DRS_POINTSIZE = 154,
    D3DRS_POINTSIZE_MIN = 155,
    D3DRS_POINTSPRITEENABLE = 156,
    D3DRS_POINTSCALEENABLE = 157,
    D3DRS_POINTSCALE_A = 158,
    D3DRS_POINTSCALE_B = 159,
    D3DRS_POINTSCALE_C = 160,
    D3DRS_MULTISAMPLEANTIALIAS = 161,
    D3DRS_MULTISAMPLEMASK = 162,
    D3DRS_PATCHEDGESTYLE = 163,
    D3DRS_DEBUGMONITORTOKEN = 165,
    D3DRS_POINTSIZE_MAX = 166,
    D3DRS_INDEXEDVERTEXBLENDENABLE = 167,
    // A mask of channels: red 1, green 2, blue 4, alpha 8, so 15 writes them all and 7 leaves
    // alpha untouched.
    D3DRS_COLORWRITEENABLE = 168,
    D3DRS_TWEENFACTOR = 170,
    D3DRS_BLENDOP = 171,
    D3DRS_POSITIONDEGREE = 172,
    D3DRS_NORMALDEGREE = 173,
    D3DRS_SCISSORTESTENABLE = 174,
    D3DRS_SLOPESCALEDEPTHBIAS = 175,
    D3DRS_ANTIALIASEDLINEENABLE = 176,
    D3DRS_MINTESSELLATIONLEVEL = 178,
    D3DRS_MAXTESSELLATIONLEVEL = 179,
    D3DRS_ADAPTIVETESS_X = 180,
    D3DRS_ADAPTIVETESS_Y = 181,
    D3DRS_ADAPTIVETESS_Z = 182,
    D3DRS_ADAPTIVETESS_W = 183,
    D3DRS_ENABLEADAPTIVETESSELLATION = 184,
    // Once this is on, the four CCW states that follow serve counterclockwise faces and the plain
    // stencil states the clockwise ones.
    D3DRS_TWOSIDEDSTENCILMODE = 185,
    D3DRS_CCW_STENCILFAIL = 186,
    D3DRS_CCW_STENCILZFAIL = 187,
    D3DRS_CCW_STENCILPASS = 188,
    D3DRS_CCW_STENCILFUNC = 189,
    // Targets 1 to 3 have state 189 + n, while target 0 keeps the older number 168, so a loop over
    // targets must treat 0 apart.
    D3DRS_COLORWRITEENABLE1 = 190,
    D3DRS_COLORWRITEENABLE2 = 191,
    D3DRS_COLORWRITEENABLE3 = 192,
    // Holds a D3DCOLOR, used by the BLENDFACTOR and INVBLENDFACTOR factors.
    D3DRS_BLENDFACTOR = 193,
    D3DRS_SRGBWRITEENABLE = 194,
    D3DRS_DEPTHBIAS = 195,  // a float's bits
    D3DRS_WRAP8 = 198,
    D3DRS_WRAP15 = 205,
    // While this is off, the colour factors and operation apply to alpha as well and the three
    // states below have no effect.
    D3DRS_SEPARATEALPHABLENDENABLE = 206,
    D3DRS_SRCBLENDALPHA = 207,
    D3DRS_DESTBLENDALPHA = 208,
    // The highest state here. The numbers have gaps, so a table indexed by state needs 210 places,
    // some of them unused.
    D3DRS_BLENDOPALPHA = 209,
};

enum D3DFILLMODE : uint32_t { D3DFILL_POINT = 1, D3DFILL_WIREFRAME = 2, D3DFILL_SOLID = 3 };
enum D3DSHADEMODE : uint32_t { D3DSHADE_FLAT = 1, D3DSHADE_GOURAUD = 2 };
// Names the winding that is thrown away, not the one that is kept. As in most of these state enums
// counting starts at 1, so a zeroed value is no valid setting.
enum D3DCULL : uint32_t { D3DCULL_NONE = 1, D3DCULL_CW = 2, D3DCULL_CCW = 3 };

// Each side is multiplied by its factor before the operation. With SRCALPHA and INVSRCALPHA a
// source alpha of 0.25 gives 0.25 of the source plus 0.75 of the destination.
enum D3DBLEND : uint32_t {
    D3DBLEND_ZERO = 1,
    D3DBLEND_ONE = 2,
    D3DBLEND_SRCCOLOR = 3,
    D3DBLEND_INVSRCCOLOR = 4,
    D3DBLEND_SRCALPHA = 5,
    D3DBLEND_INVSRCALPHA = 6,
    D3DBLEND_DESTALPHA = 7,
    D3DBLEND_INVDESTALPHA = 8,
    D3DBLEND_DESTCOLOR = 9,
    D3DBLEND_INVDESTCOLOR = 10,
    D3DBLEND_SRCALPHASAT = 11,
    D3DBLEND_BLENDFACTOR = 14,
    D3DBLEND_INVBLENDFACTOR = 15,
};

enum D3DBLENDOP : uint32_t {
    D3DBLENDOP_ADD = 1,
    D3DBLENDOP_SUBTRACT = 2,  // source minus destination
    // Destination minus source.
    D3DBLENDOP_REVSUBTRACT = 3,
    D3DBLENDOP_MIN = 4,  // MIN and MAX ignore the factors
    D3DBLENDOP_MAX = 5,
};

// The new value stands on the left: LESS passes when it is smaller than the stored one. Less one,
// each value is a mask of less 1, equal 2 and greater 4: LESSEQUAL is 4 - 1 = 3 = 1 | 2.
enum D3DCMPFUNC : uint32_t {
    D3DCMP_NEVER = 1,
    D3DCMP_LESS = 2,
    D3DCMP_EQUAL = 3,
    D3DCMP_LESSEQUAL = 4,
    D3DCMP_GREATER = 5,
    D3DCMP_NOTEQUAL = 6,
    D3DCMP_GREATEREQUAL = 7,
    D3DCMP_ALWAYS = 8,
};

enum D3DSTENCILOP : uint32_t {
    D3DSTENCILOP_KEEP = 1,
    D3DSTENCILOP_ZERO = 2,
    // The SAT operations stop at the ends of the range: with 8 stencil bits 255 stays 255, whereas
    // INCR turns it into 0.
    D3DSTENCILOP_REPLACE = 3,
    D3DSTENCILOP_INCRSAT = 4,
    D3DSTENCILOP_DECRSAT = 5,
    D3DSTENCILOP_INVERT = 6,
    D3DSTENCILOP_INCR = 7,  // these two wrap around
    D3DSTENCILOP_DECR = 8,
};

enum D3DSAMPLERSTATETYPE : uint32_t {
    D3DSAMP_ADDRESSU = 1,
    D3DSAMP_ADDRESSV = 2,
    D3DSAMP_ADDRESSW = 3,
    // A D3DCOLOR, seen where the addressing mode is BORDER.
    D3DSAMP_BORDERCOLOR = 4,
    D3DSAMP_MAGFILTER = 5,
    D3DSAMP_MINFILTER = 6,
    D3DSAMP_MIPFILTER = 7,
    D3DSAMP_MIPMAPLODBIAS = 8,  // a float's bits
    D3DSAMP_MAXMIPLEVEL = 9,    // the largest level that may be read, 0 the whole texture
    D3DSAMP_MAXANISOTROPY = 10,
    D3DSAMP_SRGBTEXTURE = 11,
    D3DSAMP_ELEMENTINDEX = 12,
    // The highest sampler state; a table indexed by state needs 14 places, with place 0 unused.
    D3DSAMP_DMAPOFFSET = 13,
};

// Decides what lies outside 0 to 1. A coordinate of 1.25 reads at 0.25 with WRAP, at 0.75 with
// MIRROR and at the edge with CLAMP.
enum D3DTEXTUREADDRESS : uint32_t {
    D3DTADDRESS_WRAP = 1,
    D3DTADDRESS_MIRROR = 2,
    D3DTADDRESS_CLAMP = 3,
    D3DTADDRESS_BORDER = 4,
    D3DTADDRESS_MIRRORONCE = 5,
};

enum D3DTEXTUREFILTERTYPE : uint32_t {
    // As MIPFILTER this switches the smaller levels off, so just one level is read.
    D3DTEXF_NONE = 0,
    D3DTEXF_POINT = 1,
    D3DTEXF_LINEAR = 2,
    D3DTEXF_ANISOTROPIC = 3,
};

// These are bits: TARGET | ZBUFFER is 3 and clears colour and depth in one call.
constexpr DWORD D3DCLEAR_TARGET = 1;
constexpr DWORD D3DCLEAR_ZBUFFER = 2;
constexpr DWORD D3DCLEAR_STENCIL = 4;

// The same four numbers as RECT but a type of its own, so the two cannot be passed for each other
// without a cast.
struct D3DRECT {
    LONG x1, y1, x2, y2;
};

struct D3DVIEWPORT9 {
    DWORD X, Y, Width, Height;
    float MinZ, MaxZ;
};

// Maps each 8-bit level to a 16-bit one. The ramp that changes nothing has i * 257 at place i, as
// 255 * 257 is 65535.
struct D3DGAMMARAMP {
    WORD red[256], green[256], blue[256];
};

// Queries

enum D3DQUERYTYPE : uint32_t {
    D3DQUERYTYPE_VERTEXSTATS = 6,
    D3DQUERYTYPE_EVENT = 8,
    D3DQUERYTYPE_OCCLUSION = 9,
};

// An EVENT query is issued with END alone, while OCCLUSION takes BEGIN before the draws and END
// after them.
constexpr DWORD D3DISSUE_END = 1;
constexpr DWORD D3DISSUE_BEGIN = 2;
// Pushes waiting commands to the driver. A loop that polls GetData without it may wait for work
// that was never sent.
constexpr DWORD D3DGETDATA_FLUSH = 1;

// The adapter and the device

constexpr UINT D3D_SDK_VERSION = 32;
constexpr UINT D3DADAPTER_DEFAULT = 0;

enum D3DDEVTYPE : uint32_t {
    D3DDEVTYPE_HAL = 1,
    D3DDEVTYPE_REF = 2,
    D3DDEVTYPE_NULLREF = 4,  // the recording device: creates everything, draws nothing
};

constexpr DWORD D3DCREATE_PUREDEVICE = 0x10;
constexpr DWORD D3DCREATE_SOFTWARE_VERTEXPROCESSING = 0x20;
constexpr DWORD D3DCREATE_HARDWARE_VERTEXPROCESSING = 0x40;

// With DISCARD the content of the back buffer is undefined after Present, so a frame must not
// count on the one before.
enum D3DSWAPEFFECT : uint32_t { D3DSWAPEFFECT_DISCARD = 1, D3DSWAPEFFECT_FLIP = 2, D3DSWAPEFFECT_COPY = 3 };

// Zero does not mean without waiting: it waits for the display much like ONE. IMMEDIATE is the
// value that does not wait.
constexpr DWORD D3DPRESENT_INTERVAL_DEFAULT = 0;
constexpr DWORD D3DPRESENT_INTERVAL_ONE = 1;
constexpr DWORD D3DPRESENT_INTERVAL_IMMEDIATE = 0x80000000;

enum D3DBACKBUFFER_TYPE : uint32_t { D3DBACKBUFFER_TYPE_MONO = 0 };

// CreateDevice and Reset take it through a pointer that is not const and may write to it, so it
// must not be a shared constant.
struct D3DPRESENT_PARAMETERS {
    UINT BackBufferWidth;
    UINT BackBufferHeight;
    D3DFORMAT BackBufferFormat;  // in a window UNKNOWN is answered with the format that was chosen
    UINT BackBufferCount;
    D3DMULTISAMPLE_TYPE MultiSampleType;
    DWORD MultiSampleQuality;
    D3DSWAPEFFECT SwapEffect;
    HWND hDeviceWindow;
    BOOL Windowed;
    // AutoDepthStencilFormat has a meaning just when this is set.
    BOOL EnableAutoDepthStencil;
    D3DFORMAT AutoDepthStencilFormat;
    DWORD Flags;
    // In a window this must be 0 in Direct3D 9.
    UINT FullScreen_RefreshRateInHz;
    UINT PresentationInterval;
};

struct D3DDISPLAYMODE {
    UINT Width;
    UINT Height;
    UINT RefreshRate;
    D3DFORMAT Format;
};

struct D3DADAPTER_IDENTIFIER9 {
    char Driver[512];
    char Description[512];
    char DeviceName[32];
    LARGE_INTEGER DriverVersion;  // four parts of 16 bits, the most significant first
    DWORD VendorId;
    DWORD DeviceId;
    DWORD SubSysId;
    DWORD Revision;
};

// The prefix tells which field of D3DCAPS9 a bit belongs to: D3DCAPS2 to Caps2, D3DPMISCCAPS to
// PrimitiveMiscCaps, D3DPTEXTURECAPS to TextureCaps. Testing it against another field compiles but
// means nothing.
constexpr DWORD D3DCAPS2_FULLSCREENGAMMA = 0x00020000;
constexpr DWORD D3DCAPS2_CANAUTOGENMIPMAP = 0x40000000;
constexpr DWORD D3DPMISCCAPS_BLENDOP = 0x00000800;
constexpr DWORD D3DPTEXTURECAPS_ALPHAPALETTE = 0x00000080;
constexpr DWORD D3DSTENCILCAPS_TWOSIDED = 0x00000100;

constexpr DWORD D3DVS_VERSION(DWORD major, DWORD minor) {
    // Version 3.0 gives 0xFFFE0300. The major number stands above the minor one, so versions of
    // one kind can be compared with < and >=.
    return 0xFFFE0000 | major << 8 | minor;
}
constexpr DWORD D3DPS_VERSION(DWORD major, DWORD minor) {
    // The upper half differs from that of vertex shaders, so 3.0 is 0xFFFF0300 here and the two
    // kinds must not be compared with each other.
    return 0xFFFF0000 | major << 8 | minor;
}

struct D3DCAPS9 {
    D3DDEVTYPE DeviceType;
    UINT AdapterOrdinal;
    DWORD Caps2;
    DWORD PrimitiveMiscCaps;
    DWORD TextureCaps;
    DWORD StencilCaps;
    // The largest size of level 0. The loading calls compare the fitted edges with this and
    // MaxTextureHeight before they read the picture.
    DWORD MaxTextureWidth;
    DWORD MaxTextureHeight;
    DWORD MaxAnisotropy;
    DWORD MaxStreams;
    DWORD VertexShaderVersion;
    DWORD MaxVertexShaderConst;
    DWORD PixelShaderVersion;
    DWORD NumSimultaneousRTs;
};

// Just the counting; there is no QueryInterface, so another interface of an object must be reached
// by a C++ cast.
struct IUnknown {
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;

protected:
    // Protected and not virtual, so deleting through an interface pointer does not compile. An
    // object ends through Release, and the implementing class must see to the right destructor, as
    // Counted does.
    ~IUnknown() = default;
};

// Named early because GetDevice needs the type before the device interface is defined.
struct IDirect3DDevice9;

struct IDirect3DResource9 : IUnknown {
    virtual HRESULT GetDevice(IDirect3DDevice9** device) = 0;
    virtual D3DRESOURCETYPE GetType() = 0;
};

struct IDirect3DSurface9 : IDirect3DResource9 {
    virtual HRESULT GetDesc(D3DSURFACE_DESC* desc) = 0;
    // A null rect locks the whole surface. A lock must be matched by UnlockRect before the device
    // uses the surface again.
    virtual HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) = 0;
    virtual HRESULT UnlockRect() = 0;
};

struct IDirect3DBaseTexture9 : IDirect3DResource9 {
    // Returns the count itself, not an HRESULT, so it must not go through SUCCEEDED or FAILED.
    virtual DWORD GetLevelCount() = 0;
};

struct IDirect3DTexture9 : IDirect3DBaseTexture9 {
    virtual HRESULT GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) = 0;
    virtual HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) = 0;
    virtual HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) = 0;
    virtual HRESULT UnlockRect(UINT level) = 0;
};

// Six square faces, each with its own chain of levels, so locking and surfaces need a face beside
// the level. The shared base is what lets code handle both kinds of texture.
struct IDirect3DCubeTexture9 : IDirect3DBaseTexture9 {
    virtual HRESULT GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) = 0;
    virtual HRESULT GetCubeMapSurface(D3DCUBEMAP_FACES face, UINT level, IDirect3DSurface9** surface) = 0;
    virtual HRESULT LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked, const RECT* rect,
                             DWORD flags) = 0;
    virtual HRESULT UnlockRect(D3DCUBEMAP_FACES face, UINT level) = 0;
};

struct IDirect3DVertexBuffer9 : IDirect3DResource9 {
    virtual HRESULT GetDesc(D3DVERTEXBUFFER_DESC* desc) = 0;
    virtual HRESULT Lock(UINT offset, UINT size, void** data, DWORD flags) = 0;  // size 0: to the end
    virtual HRESULT Unlock() = 0;
};

struct IDirect3DIndexBuffer9 : IDirect3DResource9 {
    virtual HRESULT GetDesc(D3DINDEXBUFFER_DESC* desc) = 0;
    virtual HRESULT Lock(UINT offset, UINT size, void** data, DWORD flags) = 0;  // size 0: to the end
    virtual HRESULT Unlock() = 0;
};

struct IDirect3DVertexDeclaration9 : IUnknown {
    virtual HRESULT GetDeclaration(D3DVERTEXELEMENT9* elements, UINT* count) = 0;
};

struct IDirect3DVertexShader9 : IUnknown {
    // The size is in bytes although tokens are DWORDs: 100 tokens are 400 bytes.
    virtual HRESULT GetFunction(void* tokens, UINT* size) = 0;
};

struct IDirect3DPixelShader9 : IUnknown {
    virtual HRESULT GetFunction(void* tokens, UINT* size) = 0;
};

// The states that were set between BeginStateBlock and EndStateBlock, and no others.
struct IDirect3DStateBlock9 : IUnknown {
    virtual HRESULT Apply() = 0;
};

struct IDirect3DQuery9 : IUnknown {
    virtual HRESULT Issue(DWORD flags) = 0;
    // S_FALSE counts as success, so a waiting loop must compare with S_OK or S_FALSE and treat
    // negative codes, such as a lost device, as its end.
    virtual HRESULT GetData(void* data, DWORD size, DWORD flags) = 0;  // S_FALSE while the answer is not there
};

// All methods are pure, so a new one here must be added to each implementing class before that
// class can be created again.
struct IDirect3DDevice9 : IUnknown {
    // The frame, the display and the loss of the device
    virtual HRESULT TestCooperativeLevel() = 0;
    virtual HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) = 0;
    virtual HRESULT Present(const RECT* source, const RECT* destination, HWND window, const void* dirtyRegion) = 0;
    virtual HRESULT BeginScene() = 0;
    virtual HRESULT EndScene() = 0;
    virtual HRESULT GetDeviceCaps(D3DCAPS9* caps) = 0;
    virtual HRESULT GetDisplayMode(UINT swapChain, D3DDISPLAYMODE* mode) = 0;
    // The word struct introduces IDirect3D9 on the spot, since it is defined further down.
    virtual HRESULT GetDirect3D(struct IDirect3D9** direct3D) = 0;
    // A byte count in 32 bits, so 4 GiB or more cannot be expressed.
    virtual UINT GetAvailableTextureMem() = 0;
    virtual HRESULT EvictManagedResources() = 0;
    virtual HRESULT ValidateDevice(DWORD* passes) = 0;
    virtual void SetGammaRamp(UINT swapChain, DWORD flags, const D3DGAMMARAMP* ramp) = 0;
    virtual HRESULT SetPaletteEntries(UINT palette, const void* entries) = 0;
    virtual HRESULT SetCurrentTexturePalette(UINT palette) = 0;

    // Resources
    virtual HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                  IDirect3DTexture9** texture, void* shared) = 0;
    virtual HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DCubeTexture9** texture, void* shared) = 0;
    virtual HRESULT CreateVertexBuffer(UINT size, DWORD usage, DWORD fvf, D3DPOOL pool, IDirect3DVertexBuffer9** buffer,
                                       void* shared) = 0;
    virtual HRESULT CreateIndexBuffer(UINT size, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DIndexBuffer9** buffer, void* shared) = 0;
    virtual HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE multiSample,
                                       DWORD quality, BOOL lockable, IDirect3DSurface9** surface, void* shared) = 0;
    virtual HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format,
                                              D3DMULTISAMPLE_TYPE multiSample, DWORD quality, BOOL discard,
                                              IDirect3DSurface9** surface, void* shared) = 0;
    virtual HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                                IDirect3DSurface9** surface, void* shared) = 0;
    virtual HRESULT CreateQuery(D3DQUERYTYPE type, IDirect3DQuery9** query) = 0;  // null asks whether the type exists

    // Copies between surfaces
    virtual HRESULT GetBackBuffer(UINT swapChain, UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface9** surface) = 0;
    // Copies without scaling or conversion in Direct3D 9, so both surfaces need the same size and
    // format.
    virtual HRESULT GetRenderTargetData(IDirect3DSurface9* target, IDirect3DSurface9* systemMemory) = 0;
    virtual HRESULT GetFrontBufferData(UINT swapChain, IDirect3DSurface9* destination) = 0;
    virtual HRESULT StretchRect(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* destination,
                                const RECT* destinationRect, D3DTEXTUREFILTERTYPE filter) = 0;
    virtual HRESULT ColorFill(IDirect3DSurface9* surface, const RECT* rect, D3DCOLOR color) = 0;
    virtual HRESULT UpdateSurface(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* destination,
                                  const POINT* position) = 0;

    // Targets
    virtual HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* target) = 0;  // also resets viewport and scissor
    // The caller gets a reference of its own and must release it, even when it just wants to put
    // the target back later. The other Get calls that return objects work alike.
    virtual HRESULT GetRenderTarget(DWORD index, IDirect3DSurface9** target) = 0;
    virtual HRESULT SetDepthStencilSurface(IDirect3DSurface9* surface) = 0;  // null: none
    virtual HRESULT GetDepthStencilSurface(IDirect3DSurface9** surface) = 0;
    virtual HRESULT SetViewport(const D3DVIEWPORT9* viewport) = 0;
    virtual HRESULT GetViewport(D3DVIEWPORT9* viewport) = 0;
    virtual HRESULT SetScissorRect(const RECT* rect) = 0;
    virtual HRESULT GetScissorRect(RECT* rect) = 0;
    // With count 0 and null rects the whole viewport is cleared, not the whole target, so the
    // viewport must be set first.
    virtual HRESULT Clear(DWORD count, const D3DRECT* rects, DWORD flags, D3DCOLOR color, float z, DWORD stencil) = 0;

    // State
    virtual HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) = 0;
    virtual HRESULT GetRenderState(D3DRENDERSTATETYPE state, DWORD* value) = 0;
    virtual HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) = 0;
    virtual HRESULT GetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD* value) = 0;
    // Null takes the texture off the stage.
    virtual HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) = 0;
    virtual HRESULT GetTexture(DWORD stage, IDirect3DBaseTexture9** texture) = 0;
    // Until EndStateBlock, state calls are recorded instead of taking effect, so the two must stay
    // paired on every path.
    virtual HRESULT BeginStateBlock() = 0;
    virtual HRESULT EndStateBlock(IDirect3DStateBlock9** block) = 0;

    // Shaders
    virtual HRESULT CreateVertexShader(const DWORD* tokens, IDirect3DVertexShader9** shader) = 0;
    virtual HRESULT CreatePixelShader(const DWORD* tokens, IDirect3DPixelShader9** shader) = 0;
    virtual HRESULT SetVertexShader(IDirect3DVertexShader9* shader) = 0;
    virtual HRESULT GetVertexShader(IDirect3DVertexShader9** shader) = 0;
    virtual HRESULT SetPixelShader(IDirect3DPixelShader9* shader) = 0;
    virtual HRESULT GetPixelShader(IDirect3DPixelShader9** shader) = 0;
    virtual HRESULT SetVertexShaderConstantF(UINT first, const float* values, UINT registers) = 0;
    virtual HRESULT SetVertexShaderConstantI(UINT first, const int32_t* values, UINT registers) = 0;
    virtual HRESULT SetVertexShaderConstantB(UINT first, const BOOL* values, UINT registers) = 0;
    virtual HRESULT SetPixelShaderConstantF(UINT first, const float* values, UINT registers) = 0;
    virtual HRESULT SetPixelShaderConstantI(UINT first, const int32_t* values, UINT registers) = 0;
    virtual HRESULT SetPixelShaderConstantB(UINT first, const BOOL* values, UINT registers) = 0;

    // Vertices and drawing
    virtual HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                            IDirect3DVertexDeclaration9** declaration) = 0;
    virtual HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) = 0;
    virtual HRESULT GetVertexDeclaration(IDirect3DVertexDeclaration9** declaration) = 0;
    // Describes the vertices by a code instead of a declaration; of SetFVF and
    // SetVertexDeclaration the later call wins.
    virtual HRESULT SetFVF(DWORD fvf) = 0;
    // Offset and stride are in bytes; the stride is the step from one vertex to the next.
    virtual HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) = 0;
    virtual HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) = 0;
    virtual HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitives) = 0;
    // baseVertex is added to each index and may be negative: index 5 with base 100 reads vertex
    // 105. minVertex and vertices give the range of indices in use, counted before the base is
    // added.
    virtual HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT baseVertex, UINT minVertex, UINT vertices,
                                         UINT firstIndex, UINT primitives) = 0;
    // Reads the vertices straight from the caller's memory. In Direct3D 9 it leaves stream 0
    // unset, so a later draw from a buffer must set its stream again.
    virtual HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* vertices, UINT stride) = 0;
};

struct IDirect3D9 : IUnknown {
    virtual UINT GetAdapterCount() = 0;
    virtual HRESULT GetAdapterIdentifier(UINT adapter, DWORD flags, D3DADAPTER_IDENTIFIER9* identifier) = 0;
    virtual UINT GetAdapterModeCount(UINT adapter, D3DFORMAT format) = 0;
    // The index runs from 0 to one less than GetAdapterModeCount answers for the same format.
    virtual HRESULT EnumAdapterModes(UINT adapter, D3DFORMAT format, UINT index, D3DDISPLAYMODE* mode) = 0;
    virtual HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) = 0;
    virtual HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* caps) = 0;
    // The answer is the result code itself: success means that the format can be used in this way.
    virtual HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat, DWORD usage,
                                      D3DRESOURCETYPE resource, D3DFORMAT format) = 0;
    virtual HRESULT CheckDepthStencilMatch(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat, D3DFORMAT target,
                                           D3DFORMAT depthStencil) = 0;
    // Answers how many qualities there are: 0 draws one sample a pixel, each further one twice as many.
    virtual HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT format, BOOL windowed,
                                               D3DMULTISAMPLE_TYPE multiSample, DWORD* qualities) = 0;
    virtual HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD behaviour,
                                 D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device) = 0;
};

// Null for another version. Whether anything can draw here, CreateDevice shows.
IDirect3D9* Direct3DCreate9(UINT sdkVersion);

// Options for performance tools; there are none here.
void D3DPERF_SetOptions(DWORD options);
