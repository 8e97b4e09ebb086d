/*
 * Blends coloured triangles, given in pixels, over the current render target. A draw makes the two
 * pixel shaders if they do not exist yet, picks one by whether there is a coverage texture, and
 * passes the vertices straight from main memory. A guard around the draw call sets the states from
 * the tables below and afterwards puts back the values it read.
 */
#include "mesh/screentriangles.h"

#include <iterator>

namespace mesh {
namespace {

// Positions are already in screen space, so vertex processing is skipped. The fields of
// ScreenVertex must keep the order that this format lays down: 16 bytes of position, 4 of colour,
// 8 of texture coordinates.
constexpr DWORD vertexFormat = D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1;
static_assert(sizeof(ScreenVertex) == 28);

// clang-format off
constexpr DWORD plainShader[] = {
    0xFFFF0101,                                      // ps_1_1
    0x00000001, 0x800F0000, 0x90E40000,              // mov r0, v0
    0x0000FFFF,
};
// Only the alpha is multiplied; the colour reaches the blending unchanged. Vertex alpha 0.5 and
// texel alpha 0.5 leave 0.25.
constexpr DWORD coveredShader[] = {
    0xFFFF0101,                                      // ps_1_1
    0x00000042, 0xB00F0000,                          // tex t0
    0x00000001, 0x800F0000, 0x90E40000,              // mov r0, v0
    0x00000005, 0x80080000, 0x90E40000, 0xB0E40000,  // mul r0.a, v0, t0
    0x0000FFFF,
};

// StateGuard sizes its array by this table and pairs entries by position, so a further state needs
// only a line here. With alpha 0.25 the blending takes a quarter of the new colour and three
// quarters of the old. Culling is off, so corners may run either way round.
constexpr struct { D3DRENDERSTATETYPE state; DWORD value; } renderStates[] = {
    {D3DRS_ZENABLE,                  FALSE},
    {D3DRS_FILLMODE,                 D3DFILL_SOLID},
    {D3DRS_CULLMODE,                 D3DCULL_NONE},
    {D3DRS_ALPHATESTENABLE,          FALSE},
    {D3DRS_STENCILENABLE,            FALSE},
    {D3DRS_FOGENABLE,                FALSE},
    {D3DRS_COLORWRITEENABLE,         0xF},
    {D3DRS_ALPHABLENDENABLE,         TRUE},
    {D3DRS_SEPARATEALPHABLENDENABLE, FALSE},
    {D3DRS_BLENDOP,                  D3DBLENDOP_ADD},
    {D3DRS_SRCBLEND,                 D3DBLEND_SRCALPHA},
    {D3DRS_DESTBLEND,                D3DBLEND_INVSRCALPHA},
};
constexpr struct { D3DSAMPLERSTATETYPE state; DWORD value; } samplerStates[] = {
    {D3DSAMP_MINFILTER, D3DTEXF_POINT},
    {D3DSAMP_MAGFILTER, D3DTEXF_POINT},
};
// clang-format on

// Sets what the triangles need, and the earlier values at the end.
class StateGuard {
public:
    StateGuard(IDirect3DDevice9& device, IDirect3DPixelShader9* shader, IDirect3DTexture9* texture) : device_(device) {
        for (size_t i = 0; i < std::size(renderStates); ++i) {
            // Each value is read before it is replaced; the other order would save the new one.
            device.GetRenderState(renderStates[i].state, &earlierRenderStates_[i]);
            device.SetRenderState(renderStates[i].state, renderStates[i].value);
        }
        for (size_t i = 0; i < std::size(samplerStates); ++i) {
            device.GetSamplerState(0, samplerStates[i].state, &earlierSamplerStates_[i]);
            device.SetSamplerState(0, samplerStates[i].state, samplerStates[i].value);
        }
        // The Get calls add references, so the earlier shader, texture and declaration stay alive
        // until they are set again.
        device.GetPixelShader(earlierShader_.put());
        device.SetPixelShader(shader);
        device.GetTexture(0, earlierTexture_.put());
        device.SetTexture(0, texture);
        // SetFVF replaces the vertex declaration, so the declaration is what has to be kept.
        device.GetVertexDeclaration(earlierDeclaration_.put());
        device.SetFVF(vertexFormat);
    }
    ~StateGuard() {
        for (size_t i = 0; i < std::size(renderStates); ++i) {
            device_.SetRenderState(renderStates[i].state, earlierRenderStates_[i]);
        }
        for (size_t i = 0; i < std::size(samplerStates); ++i) {
            device_.SetSamplerState(0, samplerStates[i].state, earlierSamplerStates_[i]);
        }
        device_.SetPixelShader(earlierShader_.get());
        device_.SetTexture(0, earlierTexture_.get());
        device_.SetVertexDeclaration(earlierDeclaration_.get());
    }
    StateGuard(const StateGuard&) = delete;
    StateGuard& operator=(const StateGuard&) = delete;

private:
    IDirect3DDevice9& device_;
    DWORD earlierRenderStates_[std::size(renderStates)] = {};
    DWORD earlierSamplerStates_[std::size(samplerStates)] = {};
    ComPtr<IDirect3DPixelShader9> earlierShader_;
    ComPtr<IDirect3DBaseTexture9> earlierTexture_;
    ComPtr<IDirect3DVertexDeclaration9> earlierDeclaration_;
};

}  // namespace

// Made at the first drawing and kept. If one is still lacking, the next call starts again with the
// plain one.
HRESULT ScreenTriangles::createShaders() {
    if (plain_ && covered_) return S_OK;
    const HRESULT result = device_->CreatePixelShader(plainShader, plain_.put());
    return FAILED(result) ? result : device_->CreatePixelShader(coveredShader, covered_.put());
}

HRESULT ScreenTriangles::draw(std::span<const ScreenVertex> vertices, IDirect3DTexture9* coverage) {
    if (vertices.size() < 3) return S_OK;
    if (const HRESULT result = createShaders(); FAILED(result)) return result;
    // Needs a name: a temporary would restore the state before the drawing. This one lasts until
    // the draw call has returned.
    const StateGuard guard(*device_, coverage ? covered_.get() : plain_.get(), coverage);
    // Vertices beyond the last full triangle are left out: 7 draw two triangles.
    return device_->DrawPrimitiveUP(D3DPT_TRIANGLELIST, static_cast<UINT>(vertices.size() / 3), vertices.data(),
                                    sizeof(ScreenVertex));
}

}  // namespace mesh
