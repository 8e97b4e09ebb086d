/*
 * Shows a still test card with a turning, shaded knot and two lines of text over it, directly
 * through Direct3D 9. The constructor opens the device, builds the knot's buffers and shaders, and
 * computes the card once into a texture. Each frame copies that texture over the back buffer,
 * draws the knot with depth testing, writes the text and presents; saving reads the back buffer
 * afterwards. The methods share the device's state, so each frame sets again what the card's quad
 * has replaced. Calls that create, draw or present report failure as an exception.
 */
#include "scene.h"

#include "foundation/math.h"

#include <comptr.h>
#include <d3dx9.h>
#include <system.h>

#include <cstdio>
#include <cstring>
#include <numbers>
#include <stdexcept>
#include <string>
#include <vector>

// A test card as television stations sent it, with a body in its middle that only a working device draws right.

namespace {

// The card itself: everything is computed from the pixel's place, on a ground of 1280 x 720.
constexpr char cardShader[] = R"hlsl(
// 1 inside a shape, 0 outside, and on its edge the share of the pixel. The distance is negative inside.
float covers(float distance) { return saturate(0.5 - distance); }

// The panels, each 240 x 160. `at` is the pixel within the panel.

float3 bars(float2 at) {
    float bar = floor(at.x / 30);
    return 0.75 * float3(frac(bar / 4) < 0.5, bar < 4, frac(bar / 2) < 0.5);
}

float3 rainbow(float2 at) {
    float3 hue = saturate(abs(frac(at.x / 240 + float3(0, 2.0 / 3, 1.0 / 3)) * 6 - 3) - 1);
    return lerp(lerp(1, hue, saturate(at.y / 80)), 0, saturate(at.y / 80 - 1));
}

float3 ramps(float2 at) {
    float row = floor(at.y / 40);
    return at.x / 240 * (row == 3 ? 1 : float3(row == 0, row == 1, row == 2));
}

float3 steps(float2 at) { return floor(at.x / 24) / 9; }

float3 stripes(float2 at) {
    float2 stripe = floor(at / exp2(floor(at.x / 60)));
    return frac((at.y < 80 ? stripe.x : stripe.y) / 2) < 0.25;
}

float3 rings(float2 at) {
    float2 center = at - float2(120, 80);
    return 0.5 + 0.5 * cos(dot(center, center) * 0.0131);
}

float4 main(float2 pixel : TEXCOORD0) : COLOR {
    float2 center = pixel + 0.5 - float2(640, 360);

    // The ground with its grid, and the border that tells whether the whole picture arrives.
    float2 grid = abs(frac(pixel / 80) - 0.5) * 80;
    float3 color = lerp(float3(0.10, 0.12, 0.16), float3(0.17, 0.20, 0.26), pixel.y / 720);
    color = lerp(color, float3(0.33, 0.38, 0.46), covers(min(grid.x, grid.y) - 0.5));
    if (abs(center.x) > 620 || abs(center.y) > 340) {
        float2 block = floor((pixel + 40) / 80);
        color = frac((block.x + block.y) / 2) < 0.25 ? float3(0.80, 0.83, 0.87) : float3(0.05, 0.06, 0.08);
    }

    // Colours on the left, sharpness on the right.
    float2 panel = float2(abs(center.x) - 280, pixel.y - 120);
    if (panel.x > 0 && panel.x < 240 && panel.y >= 0 && panel.y < 480) {
        bool left = center.x < 0;
        float row = floor(panel.y / 160);
        float2 at = float2(pixel.x - (left ? 120 : 920), panel.y - row * 160);
        if (row == 0) color = left ? bars(at) : steps(at);
        if (row == 1) color = left ? rainbow(at) : stripes(at);
        if (row == 2) color = left ? ramps(at) : rings(at);
    }

    // The stage in the middle.
    float light = 1 - saturate(length(center + float2(60, 90)) / 330);
    float radius = length(center);
    color = lerp(color, lerp(float3(0.03, 0.04, 0.07), float3(0.20, 0.27, 0.38), light), covers(radius - 240));
    color = lerp(color, float3(0.93, 0.94, 0.95), covers(abs(radius - 240) - 2));
    return float4(color, 1);
}
)hlsl";

// With point filtering and the half pixel shift in drawQuad, each pixel takes exactly one texel:
// in a width of 1280, pixel 0 reads at 0.5 / 1280, the middle of texel 0.
constexpr char copyShader[] = R"hlsl(
sampler picture : register(s0);
float4 main(float2 at : TEXCOORD0) : COLOR { return tex2D(picture, at); }
)hlsl";

// Holds both stages, compiled separately by their entry points place and shade. The knot's centre
// is 12 in front of the eye, and depth becomes 1 - 6 / distance: 0 at a distance of 6, 0.5 at the
// centre. The knot reaches at most 3.62 from its centre, so it stays clear of the near limit. The
// factor 9 / 16 fits a picture of that shape. The turns keep lengths, so normals can go through
// the same rotate as positions.
constexpr char knotShader[] = R"hlsl(
float4 turn : register(c0);  // cosine and sine of the turns about the upright and the level axis

struct Surface {
    float4 position : POSITION;
    float3 normal : TEXCOORD0;
    float3 view : TEXCOORD1;  // from the eye to the surface
    float paint : TEXCOORD2;  // from orange to red
};

float3 rotate(float3 v) {
    v = float3(v.x * turn.x + v.z * turn.y, v.y, v.z * turn.x - v.x * turn.y);
    return float3(v.x, v.y * turn.z - v.z * turn.w, v.z * turn.z + v.y * turn.w);
}

Surface place(float3 position : POSITION, float3 normal : NORMAL, float paint : TEXCOORD0) {
    Surface surface;
    surface.view = rotate(position) + float3(0, 0, 12);
    surface.normal = rotate(normal);
    surface.paint = paint;
    float depth = surface.view.z;
    surface.position = float4(surface.view.xy * 2.05 * float2(9.0 / 16, 1), depth - 6, depth);
    return surface;
}

static const float3 lamp = float3(-0.41, 0.81, -0.42);

// A studio: a dark floor, a bright ceiling, a warm lamp above and a cool one at the side.
float3 studio(float3 direction) {
    float3 light = lerp(float3(0.02, 0.025, 0.04), float3(0.25, 0.33, 0.45), direction.y * 0.5 + 0.5);
    light += float3(1.6, 1.54, 1.44) * smoothstep(0.75, 0.9, dot(direction, lamp));
    return light + float3(0.32, 0.54, 0.9) * smoothstep(0.7, 0.95, dot(direction, float3(0.97, 0.11, -0.22)));
}

float4 shade(Surface surface) : COLOR {
    float3 normal = normalize(surface.normal);
    float3 view = normalize(surface.view);
    float3 paint = lerp(float3(0.95, 0.33, 0.08), float3(0.85, 0.08, 0.30), surface.paint);
    float3 diffuse = paint * (0.9 * saturate(dot(normal, lamp)) + 0.18 + 0.12 * normal.y);
    float gloss = 0.08 + 0.92 * pow(1 - saturate(-dot(view, normal)), 5);
    return float4(diffuse + gloss * studio(reflect(view, normal)), 1);
}
)hlsl";

// Passes every success code, not just S_OK. The name of an error may be null, which a std::string
// must not be given.
void check(HRESULT result, const char* what) {
    if (SUCCEEDED(result)) return;
    const char* name = DXGetErrorString9A(result);
    throw std::runtime_error(std::string(what) + " failed: " + (name ? name : "unknown error"));
}

// The compiler's messages become the exception's text. It copies them, so the buffer may be
// released on the way out. On success any messages are dropped.
ComPtr<ID3DXBuffer> compile(std::string_view text, const char* entry, const char* profile) {
    ComPtr<ID3DXBuffer> code, messages;
    const HRESULT result = D3DXCompileShader(text.data(), static_cast<UINT>(text.size()), nullptr, nullptr, entry,
                                             profile, 0, code.put(), messages.put(), nullptr);
    if (FAILED(result)) {
        throw std::runtime_error(messages ? static_cast<const char*>(messages->GetBufferPointer()) : "no shader");
    }
    return code;
}

// The pointer leads into the buffer and is good only while that lives. A temporary is enough
// within one call, as in drawCard, because it lasts to the end of the full expression.
const DWORD* tokens(const ComPtr<ID3DXBuffer>& code) {
    return static_cast<const DWORD*>(code->GetBufferPointer());
}

// The layout is bound to the vertex declaration in createKnot, to the inputs of place in the
// shader and to the stride in draw; a change here has to be made there too.
struct KnotVertex {
    CVector3 position;
    CVector3 normal;
    float paint;  // changes smoothly all around the knot, also from the last ring to the first
};

// 384 rings of 32 give 12288 vertices, which must stay within the 65536 that a 16 bit index can
// reach.
constexpr int rings = 384;
constexpr int ringVertices = 32;

// A tube along a trefoil knot.
std::vector<KnotVertex> knotVertices() {
    constexpr float fullTurn = 2 * std::numbers::pi_v<float>;
    constexpr float thickness = 0.62f;
    // Winds twice about the z axis while its distance from that axis swings three times between 1
    // and 3. It is periodic, so t may run below 0 or past a full turn.
    const auto curve = [](float t) {
        const float radius = 2 + std::cos(3 * t);
        return CVector3{radius * std::cos(2 * t), radius * std::sin(2 * t), -std::sin(3 * t)};
    };
    std::vector<KnotVertex> vertices;
    // The last ring stops one step short of the first. knotIndices closes the gap, so no ring is
    // stored twice.
    for (int ring = 0; ring < rings; ++ring) {
        const float t = fullTurn * static_cast<float>(ring) / rings;
        const float paint = 0.5f + 0.5f * std::sin(t);
        const CVector3 center = curve(t);
        // The direction of the curve, from two points close by on either side. At ring 0 one of
        // them has a negative t, which the periodic curve allows.
        const CVector3 forward = normalizeVector3(curve(t + 0.01f) - curve(t - 0.01f));
        // The cross section is set up from the ring's own place and direction, not carried on from
        // the ring before, so the last ring meets the first without a twist. The curve never runs
        // straight towards or away from the origin, so this product does not vanish.
        const CVector3 side = normalizeVector3(cross(forward, center));
        // Already of length 1, being the product of two unit vectors at right angles. The normals
        // below are therefore unit vectors as well.
        const CVector3 up = cross(side, forward);
        for (int i = 0; i < ringVertices; ++i) {
            const float angle = fullTurn * static_cast<float>(i) / ringVertices;
            const CVector3 normal = up * std::cos(angle) + side * std::sin(angle);
            vertices.push_back({center + normal * thickness, normal, paint});
        }
    }
    return vertices;
}

// Joins each ring to the next by two triangles for each of its 32 sides, 24576 in all. Both run
// round in the same sense, with the outside in front under Direct3D's default culling; swapping
// two corners would hide the outside.
std::vector<uint16_t> knotIndices() {
    std::vector<uint16_t> indices;
    for (int ring = 0; ring < rings; ++ring) {
        for (int i = 0; i < ringVertices; ++i) {
            const auto vertex = [&](int r, int v) {
                // Both remainders wrap round. For ring 383 and i = 31, vertex(0, 0) is 12287 and
                // vertex(1, 1) is 0.
                return static_cast<uint16_t>((ring + r) % rings * ringVertices + (i + v) % ringVertices);
            };
            indices.insert(indices.end(), {vertex(0, 0), vertex(0, 1), vertex(1, 0)});
            indices.insert(indices.end(), {vertex(1, 0), vertex(0, 1), vertex(1, 1)});
        }
    }
    return indices;
}

// Locks the whole buffer, which must have been created with at least the size of the data. A
// failed lock throws before anything is copied.
template <typename Buffer, typename T>
void fill(Buffer& buffer, const std::vector<T>& data) {
    void* memory;
    check(buffer.Lock(0, 0, &memory, 0), "Filling a buffer");
    std::memcpy(memory, data.data(), data.size() * sizeof(T));
    buffer.Unlock();
}

class TestCard final : public Scene {
public:
    explicit TestCard(const Display& display);
    void draw(double seconds, double frameTime) override;
    void save(const std::filesystem::path& path) override;

private:
    void createKnot();
    void drawCard();
    // Over the whole target, with texture coordinates that begin at `low` and end at `high`.
    void drawQuad(CVector2 low, CVector2 high);
    void drawText(ID3DXFont& font, const std::u16string& text, LONG top);

    Display display_;
    // Members are released from the last to the first, so the device outlives what was created
    // from it, and direct3D_ outlives the device.
    ComPtr<IDirect3D9> direct3D_;
    ComPtr<IDirect3DDevice9> device_;
    ComPtr<IDirect3DTexture9> card_;
    ComPtr<IDirect3DPixelShader9> copy_;
    ComPtr<IDirect3DVertexBuffer9> vertices_;
    ComPtr<IDirect3DIndexBuffer9> indices_;
    ComPtr<IDirect3DVertexDeclaration9> declaration_;
    ComPtr<IDirect3DVertexShader9> place_;
    ComPtr<IDirect3DPixelShader9> shade_;
    ComPtr<ID3DXFont> title_;
    ComPtr<ID3DXFont> caption_;
};

TestCard::TestCard(const Display& display) : display_(display) {
    direct3D_ = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    if (!direct3D_) throw std::runtime_error("Nothing can draw here: there is no OpenGL 4.5");

    // Starts at 1 so that a query that leaves it alone leads to quality 0 below.
    DWORD qualities = 1;
    direct3D_->CheckDeviceMultiSampleType(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, TRUE, D3DMULTISAMPLE_NONMASKABLE,
                                          &qualities);
    D3DPRESENT_PARAMETERS parameters{};
    parameters.BackBufferWidth = display.width;
    parameters.BackBufferHeight = display.height;
    parameters.BackBufferFormat = D3DFMT_X8R8G8B8;
    parameters.MultiSampleType = D3DMULTISAMPLE_NONMASKABLE;
    parameters.MultiSampleQuality = std::min<DWORD>(qualities, 3) - 1;  // four samples a pixel, where there are so many
    parameters.SwapEffect = D3DSWAPEFFECT_DISCARD;
    parameters.hDeviceWindow = display.window;
    parameters.Windowed = TRUE;
    parameters.EnableAutoDepthStencil = TRUE;
    parameters.AutoDepthStencilFormat = D3DFMT_D24S8;
    // With a window, presenting waits for the screen's refresh. Without one there is nothing to
    // wait for, so frames follow at once.
    parameters.PresentationInterval = display.window ? D3DPRESENT_INTERVAL_ONE : D3DPRESENT_INTERVAL_IMMEDIATE;
    check(direct3D_->CreateDevice(0, D3DDEVTYPE_HAL, display.window, D3DCREATE_HARDWARE_VERTEXPROCESSING, &parameters,
                                  device_.put()),
          "Opening the display");

    // Set once here and relied on by every later copy of the card.
    device_->SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_POINT);
    device_->SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_POINT);
    const auto copy = compile(copyShader, "main", "ps_2_0");
    check(device_->CreatePixelShader(tokens(copy), copy_.put()), "Creating a shader");
    createKnot();
    drawCard();
    const auto createFont = [&](INT height, UINT weight, ComPtr<ID3DXFont>& font) {
        check(D3DXCreateFontA(device_.get(), height, 0, weight, 1, FALSE, DEFAULT_CHARSET, OUT_DEFAULT_PRECIS,
                              ANTIALIASED_QUALITY, 0, "Arial", font.put()),
              "Creating a font");
    };
    createFont(56, FW_BOLD, title_);
    createFont(24, FW_NORMAL, caption_);
}

// Creates all that the knot needs from the device. The buffers are managed, so they can be locked
// and filled directly, and their sizes are taken from the same vectors that fill them.
void TestCard::createKnot() {
    const std::vector<KnotVertex> vertices = knotVertices();
    const std::vector<uint16_t> indices = knotIndices();
    const auto bytes = [](const auto& data) { return static_cast<UINT>(data.size() * sizeof data[0]); };
    check(device_->CreateVertexBuffer(bytes(vertices), 0, 0, D3DPOOL_MANAGED, vertices_.put(), nullptr),
          "Creating vertices");
    check(device_->CreateIndexBuffer(bytes(indices), 0, D3DFMT_INDEX16, D3DPOOL_MANAGED, indices_.put(), nullptr),
          "Creating indices");
    fill(*vertices_, vertices);
    fill(*indices_, indices);

    // One stream with the members of KnotVertex at their own offsets. The usages must match the
    // semantics that place reads: POSITION, NORMAL and TEXCOORD0.
    const D3DVERTEXELEMENT9 elements[] = {
        {0, offsetof(KnotVertex, position), D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITION, 0},
        {0, offsetof(KnotVertex, normal), D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_NORMAL, 0},
        {0, offsetof(KnotVertex, paint), D3DDECLTYPE_FLOAT1, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_TEXCOORD, 0},
        D3DDECL_END(),
    };
    check(device_->CreateVertexDeclaration(elements, declaration_.put()), "Describing vertices");
    const auto place = compile(knotShader, "place", "vs_3_0");
    const auto shade = compile(knotShader, "shade", "ps_3_0");
    check(device_->CreateVertexShader(tokens(place), place_.put()), "Creating a shader");
    check(device_->CreatePixelShader(tokens(shade), shade_.put()), "Creating a shader");
}

// The card never changes: it is computed once, and each frame takes it from its texture.
void TestCard::drawCard() {
    ComPtr<IDirect3DSurface9> screen, depth, target;
    ComPtr<IDirect3DPixelShader9> shader;
    check(device_->CreatePixelShader(tokens(compile(cardShader, "main", "ps_3_0")), shader.put()), "Creating a shader");
    check(device_->CreateTexture(display_.width, display_.height, 1, D3DUSAGE_RENDERTARGET, D3DFMT_X8R8G8B8,
                                 D3DPOOL_DEFAULT, card_.put(), nullptr),
          "Creating a texture");
    check(card_->GetSurfaceLevel(0, target.put()), "Drawing into a texture");
    // Kept so that the back buffer and its depth buffer can be put back at the end; the frames
    // draw into them.
    check(device_->GetRenderTarget(0, screen.put()), "Drawing into a texture");
    check(device_->GetDepthStencilSurface(depth.put()), "Drawing into a texture");

    // The depth buffer is multisampled like the back buffer and the card's texture is not.
    // Direct3D 9 does not allow the two together, so depth is detached before the target changes
    // and comes back after it.
    device_->SetDepthStencilSurface(nullptr);
    device_->SetRenderTarget(0, target.get());
    device_->BeginScene();
    device_->SetPixelShader(shader.get());
    // Makes the shader's coordinate the number of the pixel itself: 0 in the first column and 1279
    // in the last of 1280. The shader adds the half for the centre.
    drawQuad({-0.5f, -0.5f}, {static_cast<float>(display_.width) - 0.5f, static_cast<float>(display_.height) - 0.5f});
    device_->EndScene();
    device_->SetRenderTarget(0, screen.get());
    device_->SetDepthStencilSurface(depth.get());
}

void TestCard::drawQuad(CVector2 low, CVector2 high) {
    // Pixels have their centres at whole numbers.
    const float right = static_cast<float>(display_.width) - 0.5f;
    const float bottom = static_cast<float>(display_.height) - 0.5f;
    const struct {
        CVector4 position;
        CVector2 coordinates;
    } corners[] = {
        {{-0.5f, -0.5f, 0, 1}, low},
        {{right, -0.5f, 0, 1}, {high.x, low.y}},
        {{-0.5f, bottom, 0, 1}, {low.x, high.y}},
        {{right, bottom, 0, 1}, high},
    };
    // The corners are already in pixels and skip vertex processing. This format also replaces the
    // vertex declaration, so draw has to set the knot's own again afterwards.
    device_->SetFVF(D3DFVF_XYZRHW | D3DFVF_TEX1);
    // Switching depth off also stops depth writes, so the card leaves the cleared depth buffer
    // untouched for the knot. It is switched on again because the knot hides parts of itself.
    device_->SetRenderState(D3DRS_ZENABLE, FALSE);
    check(device_->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners, sizeof corners[0]), "Drawing");
    device_->SetRenderState(D3DRS_ZENABLE, TRUE);
}

// The first call measures without drawing, the second draws. A text 200 pixels wide on a display
// of 1280 starts at column 540. The second rectangle is empty and marks just the corner, which
// works because clipping is off.
void TestCard::drawText(ID3DXFont& font, const std::u16string& text, LONG top) {
    RECT size{};
    font.DrawTextW(nullptr, text.c_str(), -1, &size, DT_CALCRECT, 0);
    const LONG left = (static_cast<LONG>(display_.width) - (size.right - size.left)) / 2;
    RECT place{left, top, left, top};
    font.DrawTextW(nullptr, text.c_str(), -1, &place, DT_NOCLIP, 0xFFE8ECF2);
}

void TestCard::draw(double seconds, double frameTime) {
    // Clears depth alone, as the card overwrites every pixel's colour.
    device_->Clear(0, nullptr, D3DCLEAR_ZBUFFER, 0, 1, 0);
    device_->BeginScene();
    device_->SetTexture(0, card_.get());
    device_->SetPixelShader(copy_.get());
    drawQuad({0, 0}, {1, 1});

    // At pictureMoment the angle is 0.6, so the saved picture shows the knot from a chosen side.
    // It grows by 0.7 a second: at the start it is -0.8.
    const float upright = 0.6f + static_cast<float>(seconds - pictureMoment) * 0.7f;
    const float level = -0.5f;
    // The order is that of turn in the shader: x and y for the upright axis, z and w for the level
    // one.
    const float turn[4] = {std::cos(upright), std::sin(upright), std::cos(level), std::sin(level)};
    device_->SetVertexShaderConstantF(0, turn, 1);
    device_->SetVertexShader(place_.get());
    device_->SetPixelShader(shade_.get());
    device_->SetVertexDeclaration(declaration_.get());
    // Needed in every frame: DrawPrimitiveUP, with which the card is drawn, leaves stream 0 empty.
    device_->SetStreamSource(0, vertices_.get(), 0, sizeof(KnotVertex));
    device_->SetIndices(indices_.get());
    check(device_->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, rings * ringVertices, 0, rings * ringVertices * 2),
          "Drawing");

    // The text comes after the knot and lies over it. The rows 40 and 632 suit a height of 720,
    // where the round stage reaches from 120 to 600.
    drawText(*title_, u"Norvane", 40);
    char caption[64];
    std::snprintf(caption, sizeof caption, "%u x %u, %.1f ms a frame", display_.width, display_.height, frameTime);
    drawText(*caption_, platform::toUtf16(caption), 632);
    device_->EndScene();
    check(device_->Present(nullptr, nullptr, 0, nullptr), "Showing the picture");
}

void TestCard::save(const std::filesystem::path& path) {
    // The device keeps what it has presented. The samples of each pixel become one on the way.
    ComPtr<IDirect3DSurface9> screen, picture;
    check(device_->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, screen.put()), "Taking the picture");
    // Has the size and format of the back buffer but one sample a pixel, so StretchRect only
    // merges samples and needs no filter.
    check(device_->CreateRenderTarget(display_.width, display_.height, D3DFMT_X8R8G8B8, D3DMULTISAMPLE_NONE, 0, FALSE,
                                      picture.put(), nullptr),
          "Taking the picture");
    check(device_->StretchRect(screen.get(), nullptr, picture.get(), nullptr, D3DTEXF_NONE), "Taking the picture");
    check(D3DXSaveSurfaceToFileW(path.u16string().c_str(), D3DXIFF_PNG, picture.get(), nullptr, nullptr),
          "Saving the picture");
}

}  // namespace

// Throws instead of returning null when the device, a shader or a font cannot be had.
std::unique_ptr<Scene> createTestCard(const Display& display) {
    return std::make_unique<TestCard>(display);
}
