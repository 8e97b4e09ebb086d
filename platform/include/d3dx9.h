#pragma once

// D3DX 9 as the module uses it: shaders, images, meshes, lines and fonts, with their real names, flags and values, and
// nothing that nobody calls.

#include <d3d9.h>

#include <memory>
#include <string_view>

constexpr UINT D3DX_DEFAULT = 0xFFFFFFFF;
constexpr UINT D3DX_DEFAULT_NONPOW2 = 0xFFFFFFFE;
constexpr UINT D3DX_FROM_FILE = 0xFFFFFFFD;
constexpr D3DFORMAT D3DFMT_FROM_FILE = static_cast<D3DFORMAT>(0xFFFFFFFD);

constexpr HRESULT D3DXERR_INVALIDDATA = hresult(0x88760B59);

struct ID3DXBuffer : IUnknown {
    virtual void* GetBufferPointer() = 0;
    virtual DWORD GetBufferSize() = 0;
};

// Result codes as texts

// The code's name, "D3DERR_DEVICELOST"; null for one that nobody knows.
const char* DXGetErrorString9A(HRESULT result);
// A sentence about it; null likewise.
const char* DXGetErrorDescription9A(HRESULT result);

// Shaders

struct D3DXMACRO {
    const char* Name;  // null ends the list
    const char* Definition;
};

enum D3DXINCLUDE_TYPE : uint32_t { D3DXINC_LOCAL = 0, D3DXINC_SYSTEM = 1 };

// Where the compiler gets included files. A failing Open makes the compilation fail.
struct ID3DXInclude {
    virtual HRESULT Open(D3DXINCLUDE_TYPE type, const char* fileName, const void* parentData, const void** data,
                         UINT* bytes) = 0;
    virtual HRESULT Close(const void* data) = 0;

protected:
    ~ID3DXInclude() = default;
};

constexpr DWORD D3DXSHADER_DEBUG = 1 << 0;
constexpr DWORD D3DXSHADER_SKIPVALIDATION = 1 << 1;  // the profile's limits do not count
constexpr DWORD D3DXSHADER_SKIPOPTIMIZATION = 1 << 2;
constexpr DWORD D3DXSHADER_PACKMATRIX_ROWMAJOR = 1 << 3;
constexpr DWORD D3DXSHADER_PACKMATRIX_COLUMNMAJOR = 1 << 4;
constexpr DWORD D3DXSHADER_AVOID_FLOW_CONTROL = 1 << 9;
constexpr DWORD D3DXSHADER_PREFER_FLOW_CONTROL = 1 << 10;
constexpr DWORD D3DXSHADER_OPTIMIZATION_LEVEL0 = 1 << 14;
constexpr DWORD D3DXSHADER_OPTIMIZATION_LEVEL3 = 1 << 15;
constexpr DWORD D3DXSHADER_USE_LEGACY_D3DX9_31_DLL = 1 << 16;

enum D3DXREGISTER_SET : uint32_t { D3DXRS_BOOL = 0, D3DXRS_INT4 = 1, D3DXRS_FLOAT4 = 2, D3DXRS_SAMPLER = 3 };

enum D3DXPARAMETER_CLASS : uint32_t {
    D3DXPC_SCALAR = 0,
    D3DXPC_VECTOR = 1,
    D3DXPC_MATRIX_ROWS = 2,
    D3DXPC_MATRIX_COLUMNS = 3,
    D3DXPC_OBJECT = 4,
    D3DXPC_STRUCT = 5,
};

enum D3DXPARAMETER_TYPE : uint32_t {
    D3DXPT_VOID = 0,
    D3DXPT_BOOL = 1,
    D3DXPT_INT = 2,
    D3DXPT_FLOAT = 3,
    D3DXPT_STRING = 4,
    D3DXPT_TEXTURE = 5,
    D3DXPT_TEXTURE1D = 6,
    D3DXPT_TEXTURE2D = 7,
    D3DXPT_TEXTURE3D = 8,
    D3DXPT_TEXTURECUBE = 9,
    D3DXPT_SAMPLER = 10,
    D3DXPT_SAMPLER1D = 11,
    D3DXPT_SAMPLER2D = 12,
    D3DXPT_SAMPLER3D = 13,
    D3DXPT_SAMPLERCUBE = 14,
};

using D3DXHANDLE = const char*;

struct D3DXCONSTANTTABLE_DESC {
    const char* Creator;
    DWORD Version;
    UINT Constants;
};

struct D3DXCONSTANT_DESC {
    const char* Name;
    D3DXREGISTER_SET RegisterSet;
    UINT RegisterIndex;
    UINT RegisterCount;
    D3DXPARAMETER_CLASS Class;
    D3DXPARAMETER_TYPE Type;
    UINT Rows;
    UINT Columns;
    UINT Elements;
    UINT StructMembers;
    UINT Bytes;
    const void* DefaultValue;  // null without one
};

// Which registers the constants of a shader live in. Constants that its code does not use are absent.
struct ID3DXConstantTable : IUnknown {
    virtual HRESULT GetDesc(D3DXCONSTANTTABLE_DESC* desc) = 0;
    virtual D3DXHANDLE GetConstant(D3DXHANDLE parent, UINT index) = 0;  // parent null: the constants themselves
    // One constant has a description for each register set that it is used in; `count` in: room, out: number.
    virtual HRESULT GetConstantDesc(D3DXHANDLE constant, D3DXCONSTANT_DESC* descs, UINT* count) = 0;
};

struct D3DXSEMANTIC {
    UINT Usage;  // D3DDECLUSAGE
    UINT UsageIndex;
};

constexpr UINT MAXD3DXSEMANTICS = 64;

// `code`, `messages` and `constants` may be null. Messages can come with a success; they end with a zero, which their
// size counts.
HRESULT D3DXCompileShader(const char* text, UINT length, const D3DXMACRO* defines, ID3DXInclude* include,
                          const char* entry, const char* profile, DWORD flags, ID3DXBuffer** code,
                          ID3DXBuffer** messages, ID3DXConstantTable** constants);
HRESULT D3DXCompileShaderFromFileA(const char* path, const D3DXMACRO* defines, ID3DXInclude* include, const char* entry,
                                   const char* profile, DWORD flags, ID3DXBuffer** code, ID3DXBuffer** messages,
                                   ID3DXConstantTable** constants);
// Assembly has no macros: `defines` must be empty. A final zero may belong to the text.
HRESULT D3DXAssembleShader(const char* text, UINT length, const D3DXMACRO* defines, ID3DXInclude* include, DWORD flags,
                           ID3DXBuffer** code, ID3DXBuffer** messages);
HRESULT D3DXDisassembleShader(const DWORD* tokens, BOOL colorCode, const char* comments, ID3DXBuffer** text);
HRESULT D3DXGetShaderConstantTable(const DWORD* tokens, ID3DXConstantTable** constants);
// The inputs that the code really reads; room for MAXD3DXSEMANTICS, or null to ask for the number alone.
HRESULT D3DXGetShaderInputSemantics(const DWORD* tokens, D3DXSEMANTIC* semantics, UINT* count);
// The newest profile of the device, "vs_3_0"; null when it has none.
const char* D3DXGetVertexShaderProfile(IDirect3DDevice9* device);
const char* D3DXGetPixelShaderProfile(IDirect3DDevice9* device);

// Texture shaders: a function of the position that fills a texture, run on the CPU

struct ID3DXTextureShader : IUnknown {
    virtual HRESULT GetFunction(ID3DXBuffer** tokens) = 0;
};

HRESULT D3DXCreateTextureShader(const DWORD* tokens, ID3DXTextureShader** shader);
HRESULT D3DXFillTextureTX(IDirect3DTexture9* texture, ID3DXTextureShader* shader);
HRESULT D3DXFillCubeTextureTX(IDirect3DCubeTexture9* texture, ID3DXTextureShader* shader);

// Images

enum D3DXIMAGE_FILEFORMAT : uint32_t {
    D3DXIFF_BMP = 0,
    D3DXIFF_JPG = 1,
    D3DXIFF_TGA = 2,
    D3DXIFF_PNG = 3,
    D3DXIFF_DDS = 4,
    D3DXIFF_PPM = 5,
    D3DXIFF_DIB = 6,
    D3DXIFF_HDR = 7,
    D3DXIFF_PFM = 8,
};

struct D3DXIMAGE_INFO {
    UINT Width;
    UINT Height;
    UINT Depth;
    UINT MipLevels;
    D3DFORMAT Format;
    D3DRESOURCETYPE ResourceType;
    D3DXIMAGE_FILEFORMAT ImageFileFormat;
};

namespace image {

// For people: "DDS".
std::string_view imageFileFormatName(D3DXIMAGE_FILEFORMAT format);

}  // namespace image

constexpr DWORD D3DX_FILTER_NONE = 1;
constexpr DWORD D3DX_FILTER_POINT = 2;
constexpr DWORD D3DX_FILTER_LINEAR = 3;
constexpr DWORD D3DX_FILTER_TRIANGLE = 4;
constexpr DWORD D3DX_FILTER_BOX = 5;
constexpr DWORD D3DX_FILTER_MIRROR = 7 << 16;
constexpr DWORD D3DX_FILTER_DITHER = 1 << 19;

// As a mip filter: leaves out the first `levels` of a DDS file, so that its next one becomes the top.
constexpr UINT D3DX_SKIP_DDS_MIP_LEVELS_MASK = 0x1F;
constexpr UINT D3DX_SKIP_DDS_MIP_LEVELS_SHIFT = 26;
constexpr DWORD D3DX_SKIP_DDS_MIP_LEVELS(UINT levels, DWORD filter) {
    return (levels & D3DX_SKIP_DDS_MIP_LEVELS_MASK) << D3DX_SKIP_DDS_MIP_LEVELS_SHIFT |
           (filter == D3DX_DEFAULT ? D3DX_FILTER_BOX : filter);
}

constexpr DWORD D3DX_CHANNEL_LUMINANCE = 1 << 4;

HRESULT D3DXGetImageInfoFromFileInMemory(const void* data, UINT size, D3DXIMAGE_INFO* info);
HRESULT D3DXCreateTextureFromFileInMemoryEx(IDirect3DDevice9* device, const void* data, UINT size, UINT width,
                                            UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                            DWORD filter, DWORD mipFilter, D3DCOLOR colorKey, D3DXIMAGE_INFO* info,
                                            void* palette, IDirect3DTexture9** texture);
HRESULT D3DXCreateCubeTextureFromFileInMemoryEx(IDirect3DDevice9* device, const void* data, UINT size, UINT edge,
                                                UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool, DWORD filter,
                                                DWORD mipFilter, D3DCOLOR colorKey, D3DXIMAGE_INFO* info, void* palette,
                                                IDirect3DCubeTexture9** texture);
// The same for a file whose memory the caller gives away: a texture that lies there as it is used keeps it, instead of
// copying it. Nobody may change it any more.
HRESULT D3DXCreateTextureFromFileInMemoryEx(IDirect3DDevice9* device, const std::shared_ptr<uint8_t[]>& data, UINT size,
                                            UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                                            D3DPOOL pool, DWORD filter, DWORD mipFilter, D3DCOLOR colorKey,
                                            D3DXIMAGE_INFO* info, void* palette, IDirect3DTexture9** texture);
HRESULT D3DXCreateCubeTextureFromFileInMemoryEx(IDirect3DDevice9* device, const std::shared_ptr<uint8_t[]>& data,
                                                UINT size, UINT edge, UINT levels, DWORD usage, D3DFORMAT format,
                                                D3DPOOL pool, DWORD filter, DWORD mipFilter, D3DCOLOR colorKey,
                                                D3DXIMAGE_INFO* info, void* palette, IDirect3DCubeTexture9** texture);
HRESULT D3DXCreateTextureFromFileExW(IDirect3DDevice9* device, const char16_t* path, UINT width, UINT height,
                                     UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool, DWORD filter,
                                     DWORD mipFilter, D3DCOLOR colorKey, D3DXIMAGE_INFO* info, void* palette,
                                     IDirect3DTexture9** texture);
// Sizes, levels and format as near to the wish as the device has them; null where there is no wish.
HRESULT D3DXCheckTextureRequirements(IDirect3DDevice9* device, UINT* width, UINT* height, UINT* levels, DWORD usage,
                                     D3DFORMAT* format, D3DPOOL pool);
HRESULT D3DXCheckCubeTextureRequirements(IDirect3DDevice9* device, UINT* edge, UINT* levels, DWORD usage,
                                         D3DFORMAT* format, D3DPOOL pool);
// Converts and scales from any format to any other; equal formats and sizes are copied as they are.
HRESULT D3DXLoadSurfaceFromSurface(IDirect3DSurface9* destination, const void* destinationPalette,
                                   const RECT* destinationRect, IDirect3DSurface9* source, const void* sourcePalette,
                                   const RECT* sourceRect, DWORD filter, D3DCOLOR colorKey);
// Fills the levels below `level` from it.
HRESULT D3DXFilterTexture(IDirect3DBaseTexture9* texture, const void* palette, UINT level, DWORD filter);
// Normals of the heights that a picture's brightness tells. Red leans to the right, green down the picture, so that the
// binormal of the tangent frame has to follow growing v.
HRESULT D3DXComputeNormalMap(IDirect3DTexture9* texture, IDirect3DTexture9* source, const void* palette, DWORD flags,
                             DWORD channel, float amplitude);
HRESULT D3DXSaveSurfaceToFileW(const char16_t* path, D3DXIMAGE_FILEFORMAT format, IDirect3DSurface9* surface,
                               const void* palette, const RECT* rect);
HRESULT D3DXSaveTextureToFileW(const char16_t* path, D3DXIMAGE_FILEFORMAT format, IDirect3DBaseTexture9* texture,
                               const void* palette);
HRESULT D3DXSaveTextureToFileInMemory(ID3DXBuffer** data, D3DXIMAGE_FILEFORMAT format, IDirect3DBaseTexture9* texture,
                                      const void* palette);

// Meshes. What nobody asks for is refused: pass null for adjacencies, remaps and lists of hits that a call could give
// besides its result.

struct D3DXVECTOR3 {
    float x, y, z;
};

struct D3DXMATRIX {
    float m[4][4];
};

struct D3DXATTRIBUTERANGE {
    DWORD AttribId;
    DWORD FaceStart;
    DWORD FaceCount;
    DWORD VertexStart;
    DWORD VertexCount;
};

constexpr DWORD D3DXMESH_32BIT = 0x001;
constexpr DWORD D3DXMESH_SYSTEMMEM = 0x110;
constexpr DWORD D3DXMESH_MANAGED = 0x220;

constexpr DWORD D3DXMESHOPT_ATTRSORT = 0x02000000;
constexpr DWORD D3DXMESHOPT_VERTEXCACHE = 0x04000000;
constexpr DWORD D3DXMESHOPT_DONOTSPLIT = 0x20000000;

struct ID3DXMesh : IUnknown {
    virtual HRESULT GetDevice(IDirect3DDevice9** device) = 0;
    virtual DWORD GetNumFaces() = 0;
    virtual DWORD GetNumVertices() = 0;
    virtual DWORD GetNumBytesPerVertex() = 0;
    virtual DWORD GetFVF() = 0;
    virtual DWORD GetOptions() = 0;
    virtual HRESULT DrawSubset(DWORD attribute) = 0;  // sets vertex format, stream and indices itself
    virtual HRESULT CloneMeshFVF(DWORD options, DWORD fvf, IDirect3DDevice9* device, ID3DXMesh** clone) = 0;
    virtual HRESULT LockVertexBuffer(DWORD flags, void** data) = 0;
    virtual HRESULT UnlockVertexBuffer() = 0;
    virtual HRESULT LockIndexBuffer(DWORD flags, void** data) = 0;
    virtual HRESULT UnlockIndexBuffer() = 0;
    virtual HRESULT LockAttributeBuffer(DWORD flags, DWORD** data) = 0;
    virtual HRESULT UnlockAttributeBuffer() = 0;
    virtual HRESULT GetAttributeTable(D3DXATTRIBUTERANGE* ranges, DWORD* count) = 0;
    virtual HRESULT GenerateAdjacency(float epsilon, DWORD* adjacency) = 0;  // three neighbours a face, -1 for none
    virtual HRESULT OptimizeInplace(DWORD flags, const DWORD* adjacency, DWORD* newAdjacency, DWORD* faceRemap,
                                    ID3DXBuffer** vertexRemap) = 0;
};

HRESULT D3DXCreateMeshFVF(DWORD faces, DWORD vertices, DWORD options, DWORD fvf, IDirect3DDevice9* device,
                          ID3DXMesh** mesh);
// Shapes have positions and normals, 16-bit indices, and lie around the origin.
HRESULT D3DXCreateSphere(IDirect3DDevice9* device, float radius, UINT slices, UINT stacks, ID3DXMesh** mesh,
                         ID3DXBuffer** adjacency);
HRESULT D3DXCreateBox(IDirect3DDevice9* device, float width, float height, float depth, ID3DXMesh** mesh,
                      ID3DXBuffer** adjacency);
HRESULT D3DXCreateCylinder(IDirect3DDevice9* device, float radius1, float radius2, float length, UINT slices,
                           UINT stacks, ID3DXMesh** mesh, ID3DXBuffer** adjacency);
HRESULT D3DXConcatenateMeshes(ID3DXMesh** meshes, UINT count, DWORD options, const D3DXMATRIX* transforms,
                              const D3DXMATRIX* textureTransforms, const D3DVERTEXELEMENT9* declaration,
                              IDirect3DDevice9* device, ID3DXMesh** result);
HRESULT D3DXIntersect(ID3DXMesh* mesh, const D3DXVECTOR3* origin, const D3DXVECTOR3* direction, BOOL* hit, DWORD* face,
                      float* u, float* v, float* distance, ID3DXBuffer** allHits, DWORD* hitCount);
// remap[old] = new, for both.
HRESULT D3DXOptimizeFaces(const void* indices, UINT faces, UINT vertices, BOOL indices32, DWORD* faceRemap);
HRESULT D3DXOptimizeVertices(const void* indices, UINT faces, UINT vertices, BOOL indices32, DWORD* vertexRemap);

constexpr DWORD D3DXUVATLAS_GEODESIC_QUALITY = 2;

// Cuts a mesh into charts that can lie flat side by side on a texture. The result has the same faces in the same order,
// with vertices of their own where charts end; its texture coordinates are lengths on the surface, from 0 on in each
// chart. `facePartitioning` has the chart of each face, as a DWORD; `resultAdjacency` the neighbours that are left to
// it within its chart. Charts end where the adjacency has no neighbour, and where the surface would have to stretch
// more than `maxStretch`: 0 lets it only unroll, 1 asks for nothing. The metric, three numbers a face as
// D3DXComputeIMTFromPerTexelSignal gives them, lends room within a chart to faces that show much, as far as the stretch
// allows; 1, 0, 1 for all faces is none.
HRESULT D3DXUVAtlasPartition(ID3DXMesh* mesh, UINT maxCharts, float maxStretch, DWORD textureIndex,
                             const DWORD* adjacency, const DWORD* falseEdgeAdjacency, const float* metric,
                             void* callback, float callbackFrequency, void* userContext, DWORD options,
                             ID3DXMesh** result, ID3DXBuffer** facePartitioning, ID3DXBuffer** vertexRemap,
                             ID3DXBuffer** resultAdjacency, float* stretch, UINT* charts);
// How much a picture changes along each face that shows it: a, b, c with a * x * x + 2 * b * x * y + c * y * y as the
// mean square of the change over a step (x, y) in the face's plane, x along its first edge. The first `dimension` of a
// texel's `components` numbers count.
HRESULT D3DXComputeIMTFromPerTexelSignal(ID3DXMesh* mesh, DWORD textureIndex, const float* texels, UINT width,
                                         UINT height, UINT dimension, UINT components, DWORD options, void* callback,
                                         void* userContext, ID3DXBuffer** metric);

// Lines and fonts

struct D3DXVECTOR2 {
    float x, y;
};

struct ID3DXLine : IUnknown {
    virtual HRESULT SetWidth(float width) = 0;
    virtual HRESULT Begin() = 0;
    virtual HRESULT Draw(const D3DXVECTOR2* points, DWORD count, D3DCOLOR color) = 0;  // pixels, one joined line
    virtual HRESULT End() = 0;
    virtual HRESULT OnLostDevice() = 0;
    virtual HRESULT OnResetDevice() = 0;
};

HRESULT D3DXCreateLine(IDirect3DDevice9* device, ID3DXLine** line);

constexpr DWORD DT_CALCRECT = 0x400;  // measures instead of drawing
constexpr DWORD DT_NOCLIP = 0x100;

constexpr UINT FW_NORMAL = 400;
constexpr UINT FW_BOLD = 700;
constexpr DWORD DEFAULT_CHARSET = 1;
constexpr DWORD OUT_DEFAULT_PRECIS = 0;
constexpr DWORD ANTIALIASED_QUALITY = 4;

struct TEXTMETRICA {
    LONG tmHeight;
    LONG tmAscent;
    LONG tmDescent;
    LONG tmAveCharWidth;
    LONG tmMaxCharWidth;
};

struct SIZE {
    LONG cx, cy;
};

struct FontContext;
using HDC = FontContext*;

struct ID3DXFont : IUnknown {
    virtual HDC GetDC() = 0;  // for measuring; lives as long as the font
    virtual BOOL GetTextMetricsA(TEXTMETRICA* metrics) = 0;
    virtual INT DrawTextW(void* sprite, const char16_t* text, INT count, RECT* rect, DWORD format, D3DCOLOR color) = 0;
    virtual HRESULT OnLostDevice() = 0;
    virtual HRESULT OnResetDevice() = 0;
};

// A positive height is that of a line: ascent and descent together.
HRESULT D3DXCreateFontA(IDirect3DDevice9* device, INT height, UINT width, UINT weight, UINT levels, BOOL italic,
                        DWORD charSet, DWORD precision, DWORD quality, DWORD pitchAndFamily, const char* face,
                        ID3DXFont** font);

BOOL GetTextExtentPoint32W(HDC context, const char16_t* text, INT count, SIZE* size);
// How many characters fit into `width`, and where each of them ends.
BOOL GetTextExtentExPointW(HDC context, const char16_t* text, INT count, INT width, INT* fit, INT* ends, SIZE* size);

// Black text on a plain ground, broken at words and centred: the labels that stand in for missing textures. The surface
// is an X8R8G8B8 or X1R5G5B5 one that can be locked; the height is that of a line.
HRESULT drawLabel(IDirect3DSurface9* surface, const char16_t* text, D3DCOLOR ground, const char* face, INT height,
                  UINT weight);
