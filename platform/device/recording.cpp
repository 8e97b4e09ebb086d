/*
 * Runs the rules of Device over a driver that draws nothing, and turns calls into lines of text.
 * The overrides of Direct3D calls pass the call on to Device and give note its name and arguments;
 * note picks an add overload by the type of each argument, which appends to the newest line. Calls
 * whose line needs the outcome, such as the creating ones, go to Device first. The rest are noted
 * before, so that one that then fails is in the record too. Lines collect in calls_ until
 * takeRecord hands them over.
 */
#include "device/recording.h"

#include "device/hooks.h"
#include "device/query.h"
#include "device/shader.h"
#include "image/image.h"

#include <charconv>
#include <cstring>
#include <type_traits>

namespace device {

namespace {

// Buffers have real memory even though nothing is drawn, because a lock must give the caller a
// place to write to. The bytes start as zeros, since make_unique clears the array, and they stay
// the same from one map to the next, whatever the flags.
struct MemoryBuffer final : DriverBuffer {
    explicit MemoryBuffer(UINT size) : bytes(std::make_unique<uint8_t[]>(size)) {}
    // The offset must lie within the size given at construction, for it is added to the start of
    // the memory as it is. The pointer stays valid after unmap, until the buffer is destroyed.
    void* map(UINT offset, UINT /*size*/, DWORD /*flags*/) override { return bytes.get() + offset; }
    void unmap() override {}
    void write(UINT /*offset*/, UINT /*size*/, const void* /*data*/) override {}

    std::unique_ptr<uint8_t[]> bytes;
};

// The result is there at the first ask, so a loop that polls Query::GetData while it returns
// S_FALSE ends at once. An occlusion query that was begun and ended gives S_OK and 0 pixels, which
// fits a device that draws nothing.
struct InstantQuery final : DriverQuery {
    void begin() override {}
    void end() override {}
    bool ready(bool /*flush*/, DWORD& result) override {
        result = 0;
        return true;
    }
};

// Nothing is drawn, so that whatever could be drawn to is black.
class IdleDriver final : public Driver {
public:
    // A plain base object will do, since no method of this driver ever looks into an image.
    std::unique_ptr<DriverImage> createImage(const ImageShape& /*shape*/) override {
        return std::make_unique<DriverImage>();
    }
    // Unlike an image, a buffer needs memory behind it, because map has to return some.
    std::unique_ptr<DriverBuffer> createBuffer(UINT size, DWORD /*usage*/) override {
        return std::make_unique<MemoryBuffer>(size);
    }
    // Any program is accepted here, so a shader that is to be refused must be refused before the
    // driver is reached.
    std::unique_ptr<DriverShader> createShader(const shader::Program& /*program*/) override {
        return std::make_unique<DriverShader>();
    }
    std::unique_ptr<DriverQuery> createQuery(D3DQUERYTYPE /*type*/) override {
        return std::make_unique<InstantQuery>();
    }
    void write(Surface& /*surface*/, const RECT& /*rect*/, const void* /*texels*/, size_t /*pitch*/) override {}
    // The caller expects data here, so its memory is filled with zeros instead of being left as it
    // was. Pitch times rows also covers the padding at the end of each row: 64 rows with a pitch
    // of 256 clear 16384 bytes. The number of rows depends on the format as well as on the height.
    void read(Surface& /*surface*/, const image::Texels& into) override {
        std::memset(into.bytes, 0, into.pitch * image::rowCount(*into.format, into.height));
    }
    void copy(Surface& /*source*/, const RECT& /*from*/, Surface& /*destination*/, const RECT& /*to*/,
              bool /*smooth*/) override {}
    void fill(Surface& /*surface*/, const RECT& /*rect*/, D3DCOLOR /*color*/) override {}
    void clear(State& /*state*/, const RECT& /*rect*/, DWORD /*flags*/, D3DCOLOR /*color*/, float /*z*/,
               DWORD /*stencil*/) override {}
    void draw(State& /*state*/, const DrawCall& /*call*/) override {}
    void present(const Presentation& /*presentation*/) override {}
    void setFullScreen(HWND /*window*/, bool /*on*/) override {}
};

// A tool may run for hours on this device, and nobody reads its record.
constexpr size_t longestRecord = 100'000;

// How arguments are written

void add(std::string& line, std::string_view text) {
    // The space goes in front of each argument, so the name of the call needs none after it. The
    // other overloads end up here.
    line.append(1, ' ').append(text);
}

// Numbers of all widths, signed or not, and floats. An enum is not arithmetic and finds no
// overload here, which is why callers write DWORD{format} and the like.
template <typename Number>
requires std::is_arithmetic_v<Number>
void add(std::string& line, Number value) {
    // to_chars does not depend on the locale and gives a float in the shortest form that reads
    // back as the same value: 1.0f becomes "1" and 0.5f becomes "0.5". No terminating zero is
    // written, so the view is cut at the returned end.
    char text[32];
    add(line, std::string_view(text, std::to_chars(text, std::end(text), value).ptr));
}

// An object is written by its number and not by its address, which would differ from run to run.
// Object 12 gives " #12": the number is appended directly, as another add would put a space after
// the sign.
void add(std::string& line, const Lifetime* object) {
    if (!object) return add(line, "null");
    add(line, "#");
    line.append(std::to_string(object->number()));
}

// Direct3D takes a null rectangle to mean the whole surface, hence "all". Otherwise the edges
// follow as left, top, right, bottom, not as a width and height: a rectangle from 8, 8 to 72, 40
// gives " 8 8 72 40".
void add(std::string& line, const RECT* rect) {
    if (!rect) return add(line, "all");
    for (const LONG edge : {rect->left, rect->top, rect->right, rect->bottom}) add(line, edge);
}

// The values follow one another without a count or brackets, so a span must be the last argument
// of a line to be told apart. An empty span adds nothing.
template <typename T>
void add(std::string& line, std::span<const T> values) {
    for (const T& value : values) add(line, value);
}

// A known state is written by name and one that the table does not have by number: D3DRS_ZENABLE
// gives " ZENABLE", while 10, which no state uses, gives " 10".
void add(std::string& line, D3DRENDERSTATETYPE state) {
    const RenderStateInfo* info = findRenderState(state);
    info ? add(line, info->name) : add(line, DWORD{state});
}

// Objects as what they are here.
// clang-format off
const Lifetime* object(IDirect3DSurface9* surface) { return static_cast<Surface*>(surface); }
// Flat and cube textures both convert to this base interface, so one overload serves them both.
const Lifetime* object(IDirect3DBaseTexture9* texture) { return texturePart(texture); }
// The casts down are unchecked: they hold only for objects made by this implementation. A null
// pointer stays null through such a cast and is then written as "null".
const Lifetime* object(IDirect3DVertexBuffer9* buffer) { return static_cast<VertexBuffer*>(buffer); }
const Lifetime* object(IDirect3DIndexBuffer9* buffer) { return static_cast<IndexBuffer*>(buffer); }
const Lifetime* object(IDirect3DVertexShader9* shader) { return static_cast<VertexShader*>(shader); }
const Lifetime* object(IDirect3DPixelShader9* shader) { return static_cast<PixelShader*>(shader); }
const Lifetime* object(IDirect3DVertexDeclaration9* layout) { return static_cast<VertexDeclaration*>(layout); }
const Lifetime* object(IDirect3DStateBlock9* block) { return static_cast<StateBlock*>(block); }
const Lifetime* object(IDirect3DQuery9* query) { return static_cast<Query*>(query); }
// clang-format on

// What a creating call gave, if anything.
template <typename Interface>
const Lifetime* created(HRESULT result, Interface** out) {
    // The result is tested first because *out may hold anything after a failure. The caller may
    // also have passed no out pointer at all; both cases give null, and the line ends in "null".
    return SUCCEEDED(result) && out ? object(*out) : nullptr;
}

}  // namespace

// Writes one line: the name of the call, then the arguments in the order given. The fold over the
// comma operator runs from left to right, so that order is certain.
template <typename... Arguments>
void RecordingDevice::note(const char* call, const Arguments&... arguments) {
    // Only the writing stops here. The override that called still passes its call on to Device, so
    // the state of the device is the same with or without a record.
    if (hooks::isRecordingStopped()) return;
    // The older half goes in one step: with 100000 lines, the first 50000 are erased and the new
    // line becomes number 50001. Erasing a single line each time would move all the others on
    // every call from then on.
    if (calls_.size() == longestRecord) calls_.erase(calls_.begin(), calls_.begin() + longestRecord / 2);
    // Taken after the erasing, which would have made the reference invalid. Nothing may be added
    // to calls_ until the arguments are written.
    std::string& line = calls_.emplace_back(call);
    (add(line, arguments), ...);
}

// The driver is handed to the base and owned there. D3DDEVTYPE_NULLREF is Direct3D's own name for
// a device that renders nothing.
RecordingDevice::RecordingDevice(IDirect3D9& direct3D, HWND focusWindow)
    : Device(direct3D, D3DDEVTYPE_NULLREF, focusWindow, std::make_unique<IdleDriver>()) {}

// The exchange leaves an empty list behind, so each call gives just the lines since the one
// before.
std::vector<std::string> RecordingDevice::takeRecord() {
    return std::exchange(calls_, {});
}

// The address is passed so that the overload for objects is chosen, which writes the number.
void RecordingDevice::noteLock(const char* call, const Lifetime& object, DWORD flags) {
    note(call, &object, flags);
}

// note makes the same test, but its arguments are worked out before it is entered. Testing here as
// well spares building the text of the block when nobody would get it.
void RecordingDevice::noteApply(const StateBlock& block) {
    if (!hooks::isRecordingStopped()) note("Apply", block.text());
}

// The record is not cleared by a reset, so lines from before and after stand in one list.
HRESULT RecordingDevice::Reset(D3DPRESENT_PARAMETERS* parameters) {
    note("Reset");
    return Device::Reset(parameters);
}

// Null rectangles show as "all". The dirty region is passed on but not written down.
HRESULT RecordingDevice::Present(const RECT* source, const RECT* destination, HWND window, const void* dirtyRegion) {
    note("Present", source, destination, window);
    return Device::Present(source, destination, window, dirtyRegion);
}

HRESULT RecordingDevice::BeginScene() {
    note("BeginScene");
    return Device::BeginScene();
}

HRESULT RecordingDevice::EndScene() {
    note("EndScene");
    return Device::EndScene();
}

HRESULT RecordingDevice::EvictManagedResources() {
    note("EvictManagedResources");
    return Device::EvictManagedResources();
}

// The ramp itself is left out of the line; two calls with different ramps look the same in the
// record.
void RecordingDevice::SetGammaRamp(UINT swapChain, DWORD flags, const D3DGAMMARAMP* ramp) {
    note("SetGammaRamp", swapChain, flags);
    Device::SetGammaRamp(swapChain, flags, ramp);
}

// Only the number of the palette is noted, not its colors.
HRESULT RecordingDevice::SetPaletteEntries(UINT palette, const void* entries) {
    note("SetPaletteEntries", palette);
    return Device::SetPaletteEntries(palette, entries);
}

HRESULT RecordingDevice::SetCurrentTexturePalette(UINT palette) {
    note("SetCurrentTexturePalette", palette);
    return Device::SetCurrentTexturePalette(palette);
}

// Levels are written as asked for, so a request for a full chain shows as 0 and not as the number
// of levels made. A 256 by 128 texture with one level, D3DFMT_A8R8G8B8 and the managed pool gives
// "CreateTexture 256 128 1 0 21 1 #7" if its number is 7.
HRESULT RecordingDevice::CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                                       D3DPOOL pool, IDirect3DTexture9** texture, void* shared) {
    // Creation comes first because the object has no number before it exists.
    const HRESULT result = Device::CreateTexture(width, height, levels, usage, format, pool, texture, shared);
    note("CreateTexture", width, height, levels, usage, DWORD{format}, DWORD{pool}, created(result, texture));
    return result;
}

HRESULT RecordingDevice::CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                           IDirect3DCubeTexture9** texture, void* shared) {
    const HRESULT result = Device::CreateCubeTexture(edge, levels, usage, format, pool, texture, shared);
    note("CreateCubeTexture", edge, levels, usage, DWORD{format}, DWORD{pool}, created(result, texture));
    return result;
}

// Writes the same kind of line as CreateTexture, with a usage of 0, so that the record does not
// tell whether a texture was made empty or from an image. The levels are those the image has.
HRESULT RecordingDevice::createTexture(const image::Image& image, D3DPOOL pool, IDirect3DTexture9** texture) {
    const HRESULT result = Device::createTexture(image, pool, texture);
    note("CreateTexture", image.width, image.height, image.levels, DWORD{0}, DWORD{image.format->format}, DWORD{pool},
         created(result, texture));
    return result;
}

// The faces of a cube are square, so the width of the image stands for the edge, and the height is
// not written.
HRESULT RecordingDevice::createCubeTexture(const image::Image& image, D3DPOOL pool, IDirect3DCubeTexture9** texture) {
    const HRESULT result = Device::createCubeTexture(image, pool, texture);
    note("CreateCubeTexture", image.width, image.levels, DWORD{0}, DWORD{image.format->format}, DWORD{pool},
         created(result, texture));
    return result;
}

HRESULT RecordingDevice::CreateVertexBuffer(UINT size, DWORD usage, DWORD fvf, D3DPOOL pool,
                                            IDirect3DVertexBuffer9** buffer, void* shared) {
    const HRESULT result = Device::CreateVertexBuffer(size, usage, fvf, pool, buffer, shared);
    note("CreateVertexBuffer", size, usage, fvf, DWORD{pool}, created(result, buffer));
    return result;
}

// An index buffer of 600 bytes, write only, with 16 bit indices in the default pool, gives
// "CreateIndexBuffer 600 8 101 0 #9" if its number is 9.
HRESULT RecordingDevice::CreateIndexBuffer(UINT size, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                           IDirect3DIndexBuffer9** buffer, void* shared) {
    const HRESULT result = Device::CreateIndexBuffer(size, usage, format, pool, buffer, shared);
    note("CreateIndexBuffer", size, usage, DWORD{format}, DWORD{pool}, created(result, buffer));
    return result;
}

// The multisample type is not in the line, although the quality is. A lockable target shows a 1
// before its number, another a 0.
HRESULT RecordingDevice::CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE multiSample,
                                            DWORD quality, BOOL lockable, IDirect3DSurface9** surface, void* shared) {
    const HRESULT result =
        Device::CreateRenderTarget(width, height, format, multiSample, quality, lockable, surface, shared);
    note("CreateRenderTarget", width, height, DWORD{format}, quality, lockable, created(result, surface));
    return result;
}

// Neither the multisample type nor the discard flag is written down.
HRESULT RecordingDevice::CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format,
                                                   D3DMULTISAMPLE_TYPE multiSample, DWORD quality, BOOL discard,
                                                   IDirect3DSurface9** surface, void* shared) {
    const HRESULT result =
        Device::CreateDepthStencilSurface(width, height, format, multiSample, quality, discard, surface, shared);
    note("CreateDepthStencilSurface", width, height, DWORD{format}, quality, created(result, surface));
    return result;
}

HRESULT RecordingDevice::CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                                     IDirect3DSurface9** surface, void* shared) {
    const HRESULT result = Device::CreateOffscreenPlainSurface(width, height, format, pool, surface, shared);
    note("CreateOffscreenPlainSurface", width, height, DWORD{format}, DWORD{pool}, created(result, surface));
    return result;
}

// Direct3D lets a caller pass a null pointer to ask whether a type is supported. Nothing is
// created then, so the line ends in "null" even if the answer is yes.
HRESULT RecordingDevice::CreateQuery(D3DQUERYTYPE type, IDirect3DQuery9** query) {
    const HRESULT result = Device::CreateQuery(type, query);
    note("CreateQuery", DWORD{type}, created(result, query));
    return result;
}

HRESULT RecordingDevice::GetRenderTargetData(IDirect3DSurface9* target, IDirect3DSurface9* systemMemory) {
    note("GetRenderTargetData", object(target), object(systemMemory));
    return Device::GetRenderTargetData(target, systemMemory);
}

// A null rectangle takes one word and a given one takes four, so the place of the second surface
// in the line depends on the first rectangle.
HRESULT RecordingDevice::StretchRect(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* destination,
                                     const RECT* destinationRect, D3DTEXTUREFILTERTYPE filter) {
    note("StretchRect", object(source), sourceRect, object(destination), destinationRect, DWORD{filter});
    return Device::StretchRect(source, sourceRect, destination, destinationRect, filter);
}

// The color is written as a decimal number: opaque black, 0xFF000000, shows as 4278190080.
HRESULT RecordingDevice::ColorFill(IDirect3DSurface9* surface, const RECT* rect, D3DCOLOR color) {
    note("ColorFill", object(surface), rect, color);
    return Device::ColorFill(surface, rect, color);
}

// A null position means the upper left corner, so it is noted as 0 0, just as if that point had
// been given.
HRESULT RecordingDevice::UpdateSurface(IDirect3DSurface9* source, const RECT* sourceRect,
                                       IDirect3DSurface9* destination, const POINT* position) {
    note("UpdateSurface", object(source), sourceRect, object(destination), position ? position->x : 0,
         position ? position->y : 0);
    return Device::UpdateSurface(source, sourceRect, destination, position);
}

HRESULT RecordingDevice::SetRenderTarget(DWORD index, IDirect3DSurface9* target) {
    note("SetRenderTarget", index, object(target));
    return Device::SetRenderTarget(index, target);
}

HRESULT RecordingDevice::SetDepthStencilSurface(IDirect3DSurface9* surface) {
    note("SetDepthStencilSurface", object(surface));
    return Device::SetDepthStencilSurface(surface);
}

// The values are read from the structure for the line, so a null pointer is not noted. It still
// goes on to Device, which decides what to return.
HRESULT RecordingDevice::SetViewport(const D3DVIEWPORT9* viewport) {
    if (viewport) {
        note("SetViewport", viewport->X, viewport->Y, viewport->Width, viewport->Height, viewport->MinZ,
             viewport->MaxZ);
    }
    return Device::SetViewport(viewport);
}

HRESULT RecordingDevice::SetScissorRect(const RECT* rect) {
    note("SetScissorRect", rect);
    return Device::SetScissorRect(rect);
}

// Only the number of rectangles is noted, not the rectangles. Clearing color, depth and stencil to
// opaque black, 1 and 0 gives "Clear 0 7 4278190080 1 0".
HRESULT RecordingDevice::Clear(DWORD count, const D3DRECT* rects, DWORD flags, D3DCOLOR color, float z, DWORD stencil) {
    note("Clear", count, flags, color, z, stencil);
    return Device::Clear(count, rects, flags, color, z, stencil);
}

// Values are written as plain DWORDs, so a state that holds a float shows its bits: 1.0f reads
// 1065353216.
HRESULT RecordingDevice::SetRenderState(D3DRENDERSTATETYPE state, DWORD value) {
    note("SetRenderState", state, value);
    return Device::SetRenderState(state, value);
}

// Passes the name and not the enum, which no add overload takes. Setting ADDRESSU of sampler 0 to
// clamp gives "SetSamplerState 0 ADDRESSU 3".
HRESULT RecordingDevice::SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) {
    note("SetSamplerState", sampler, samplerStateName(state), value);
    return Device::SetSamplerState(sampler, state, value);
}

HRESULT RecordingDevice::SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) {
    note("SetTexture", stage, object(texture));
    return Device::SetTexture(stage, texture);
}

// The calls up to EndStateBlock are noted like any others, although Direct3D then collects them in
// the block instead of applying them.
HRESULT RecordingDevice::BeginStateBlock() {
    note("BeginStateBlock");
    return Device::BeginStateBlock();
}

// The block comes into being here and not at BeginStateBlock, so this line is the one with its
// number.
HRESULT RecordingDevice::EndStateBlock(IDirect3DStateBlock9** block) {
    const HRESULT result = Device::EndStateBlock(block);
    note("EndStateBlock", created(result, block));
    return result;
}

// The tokens are not written down; only the number ties this line to a later SetVertexShader.
HRESULT RecordingDevice::CreateVertexShader(const DWORD* tokens, IDirect3DVertexShader9** shader) {
    const HRESULT result = Device::CreateVertexShader(tokens, shader);
    note("CreateVertexShader", created(result, shader));
    return result;
}

HRESULT RecordingDevice::CreatePixelShader(const DWORD* tokens, IDirect3DPixelShader9** shader) {
    const HRESULT result = Device::CreatePixelShader(tokens, shader);
    note("CreatePixelShader", created(result, shader));
    return result;
}

HRESULT RecordingDevice::SetVertexShader(IDirect3DVertexShader9* shader) {
    note("SetVertexShader", object(shader));
    return Device::SetVertexShader(shader);
}

HRESULT RecordingDevice::SetPixelShader(IDirect3DPixelShader9* shader) {
    note("SetPixelShader", object(shader));
    return Device::SetPixelShader(shader);
}

// Noted after the call and only on success: the line reads the values through the pointer, and a
// null pointer or a wild count has to be refused by Device first.
HRESULT RecordingDevice::SetVertexShaderConstantF(UINT first, const float* values, UINT registers) {
    const HRESULT result = Device::SetVertexShaderConstantF(first, values, registers);
    // A float register has four components, so two registers from 10 on give the number 10 and
    // eight values after it.
    if (SUCCEEDED(result)) note("SetVertexShaderConstantF", first, std::span(values, registers * 4));
    return result;
}

HRESULT RecordingDevice::SetVertexShaderConstantI(UINT first, const int32_t* values, UINT registers) {
    const HRESULT result = Device::SetVertexShaderConstantI(first, values, registers);
    if (SUCCEEDED(result)) note("SetVertexShaderConstantI", first, std::span(values, registers * 4));
    return result;
}

HRESULT RecordingDevice::SetVertexShaderConstantB(UINT first, const BOOL* values, UINT registers) {
    const HRESULT result = Device::SetVertexShaderConstantB(first, values, registers);
    // A boolean register is a single BOOL, so the count is not multiplied by four as it is for
    // float and integer registers.
    if (SUCCEEDED(result)) note("SetVertexShaderConstantB", first, std::span(values, registers));
    return result;
}

HRESULT RecordingDevice::SetPixelShaderConstantF(UINT first, const float* values, UINT registers) {
    const HRESULT result = Device::SetPixelShaderConstantF(first, values, registers);
    if (SUCCEEDED(result)) note("SetPixelShaderConstantF", first, std::span(values, registers * 4));
    return result;
}

HRESULT RecordingDevice::SetPixelShaderConstantI(UINT first, const int32_t* values, UINT registers) {
    const HRESULT result = Device::SetPixelShaderConstantI(first, values, registers);
    if (SUCCEEDED(result)) note("SetPixelShaderConstantI", first, std::span(values, registers * 4));
    return result;
}

HRESULT RecordingDevice::SetPixelShaderConstantB(UINT first, const BOOL* values, UINT registers) {
    const HRESULT result = Device::SetPixelShaderConstantB(first, values, registers);
    if (SUCCEEDED(result)) note("SetPixelShaderConstantB", first, std::span(values, registers));
    return result;
}

// The elements are left out, so what the layout holds cannot be read from the record.
HRESULT RecordingDevice::CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                                 IDirect3DVertexDeclaration9** declaration) {
    const HRESULT result = Device::CreateVertexDeclaration(elements, declaration);
    note("CreateVertexDeclaration", created(result, declaration));
    return result;
}

HRESULT RecordingDevice::SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) {
    note("SetVertexDeclaration", object(declaration));
    return Device::SetVertexDeclaration(declaration);
}

HRESULT RecordingDevice::SetFVF(DWORD fvf) {
    note("SetFVF", fvf);
    return Device::SetFVF(fvf);
}

// A null buffer, which unbinds the stream, shows as "null" in place of a number.
HRESULT RecordingDevice::SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) {
    note("SetStreamSource", stream, object(buffer), offset, stride);
    return Device::SetStreamSource(stream, buffer, offset, stride);
}

HRESULT RecordingDevice::SetIndices(IDirect3DIndexBuffer9* buffer) {
    note("SetIndices", object(buffer));
    return Device::SetIndices(buffer);
}

// Two triangles as a list from vertex 0 on give "DrawPrimitive 4 0 2": the last number counts
// primitives, not vertices.
HRESULT RecordingDevice::DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitives) {
    note("DrawPrimitive", DWORD{type}, firstVertex, primitives);
    return Device::DrawPrimitive(type, firstVertex, primitives);
}

// The base vertex is signed and may show with a minus; the numbers after it are unsigned.
HRESULT RecordingDevice::DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT baseVertex, UINT minVertex, UINT vertices,
                                              UINT firstIndex, UINT primitives) {
    note("DrawIndexedPrimitive", DWORD{type}, baseVertex, minVertex, vertices, firstIndex, primitives);
    return Device::DrawIndexedPrimitive(type, baseVertex, minVertex, vertices, firstIndex, primitives);
}

// The vertices lie in the caller's memory and are not written down, only their stride.
HRESULT RecordingDevice::DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* vertices, UINT stride) {
    note("DrawPrimitiveUP", DWORD{type}, primitives, stride);
    return Device::DrawPrimitiveUP(type, primitives, vertices, stride);
}

}  // namespace device
