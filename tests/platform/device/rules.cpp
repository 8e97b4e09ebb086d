// Direct3D's rules, on the device that only records.

#include "platform/device/fixture.h"

#include <functional>
#include <string>
#include <tuple>
#include <vector>

namespace {

// Gives each test a fresh device of the NULLREF type, which needs no window or display.
class DeviceRules : public testing::Test {
protected:
    // Makes square textures. The result code is dropped: a refused creation comes back as an empty
    // pointer, which is what the tests check.
    ComPtr<IDirect3DTexture9> makeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool) {
        ComPtr<IDirect3DTexture9> texture;
        device->CreateTexture(edge, edge, levels, usage, format, pool, texture.put(), nullptr);
        return texture;
    }

    // Stands before the device, so it is set up first and destroyed last.
    HookGuard guard;
    ComPtr<IDirect3DDevice9> device = makeDevice(D3DDEVTYPE_NULLREF);
};

TEST_F(DeviceRules, ObjectsLiveAsLongAsSomebodyUsesThem) {
    // detach() hands the only counted reference to the bare pointer, so the Release below is the
    // last one that the test owes.
    IDirect3DTexture9* texture = makeTexture(8, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED).detach();
    device->SetTexture(3, texture);
    // The count that callers see drops to 0, yet the texture lives on because it is bound to stage
    // 3.
    EXPECT_EQ(texture->Release(), 0U);

    ComPtr<IDirect3DBaseTexture9> bound;
    // Hands out a new reference to the texture whose count was 0 a moment ago.
    ASSERT_EQ(device->GetTexture(3, bound.put()), D3D_OK);
    EXPECT_EQ(bound->GetLevelCount(), 1U);

    // A level counts for its texture, and comes out as the same object each time.
    ComPtr<IDirect3DSurface9> level, again;
    static_cast<IDirect3DTexture9*>(bound.get())->GetSurfaceLevel(0, level.put());
    static_cast<IDirect3DTexture9*>(bound.get())->GetSurfaceLevel(0, again.put());
    EXPECT_EQ(level, again);
    bound.reset();
    // Now neither the test nor the device holds the texture. Only its level does, and that must be
    // enough for GetDesc.
    device->SetTexture(3, nullptr);
    D3DSURFACE_DESC desc;
    EXPECT_EQ(level->GetDesc(&desc), D3D_OK);
    EXPECT_EQ(desc.Width, 8U);

    // The device outlives its last reference while an object of it is held.
    IDirect3DDevice9* bare = device.detach();
    // The test's reference is gone, but `level` still counts for the device, so the result is not
    // 0. The fixture's pointer is empty from here on.
    EXPECT_GT(bare->Release(), 0U);
    ComPtr<IDirect3DDevice9> owner;
    // Gives a counted reference again, so the device is released properly when `owner` and `level`
    // end.
    level->GetDevice(owner.put());
    EXPECT_EQ(owner, bare);
}

TEST_F(DeviceRules, StateBlocksHoldWhatWasSetAndNothingElse) {
    const auto renderState = [&](D3DRENDERSTATETYPE state) {
        DWORD value = 0;
        device->GetRenderState(state, &value);
        return value;
    };
    const auto samplerState = [&](D3DSAMPLERSTATETYPE state) {
        DWORD value = 0;
        device->GetSamplerState(0, state, &value);
        return value;
    };
    ComPtr<IDirect3DStateBlock9> block;
    // From here to EndStateBlock the calls go into the block and not to the device. That is why
    // the culling read below is still the default.
    device->BeginStateBlock();
    device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    device->SetSamplerState(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
    device->SetFVF(D3DFVF_XYZ | D3DFVF_TEX1);
    EXPECT_EQ(renderState(D3DRS_CULLMODE), D3DCULL_CCW);
    ASSERT_EQ(device->EndStateBlock(block.put()), D3D_OK);
    EXPECT_EQ(samplerState(D3DSAMP_ADDRESSU), D3DTADDRESS_WRAP);

    // Two states that the block does not hold. Apply must leave them as they are, while the
    // recorded ones take effect.
    device->SetRenderState(D3DRS_ZENABLE, FALSE);
    device->SetSamplerState(0, D3DSAMP_ADDRESSV, D3DTADDRESS_MIRROR);
    ASSERT_EQ(block->Apply(), D3D_OK);
    EXPECT_EQ(renderState(D3DRS_CULLMODE), D3DCULL_NONE);
    EXPECT_EQ(renderState(D3DRS_ZENABLE), DWORD{FALSE});
    EXPECT_EQ(samplerState(D3DSAMP_ADDRESSU), D3DTADDRESS_CLAMP);
    EXPECT_EQ(samplerState(D3DSAMP_ADDRESSV), D3DTADDRESS_MIRROR);
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    device->GetVertexDeclaration(declaration.put());
    UINT elements = 0;
    ASSERT_TRUE(declaration);
    declaration->GetDeclaration(nullptr, &elements);
    // Position, one texture coordinate and the end marker: the vertex format in the block became
    // the current declaration, too.
    EXPECT_EQ(elements, 3U);
}

// Takes a reference of its own, so the object outlives the typed pointer it came from. A failed
// creation passes through as an empty pointer, on which the caller asserts.
ComPtr<IUnknown> any(IUnknown* object) {
    return ComPtr<IUnknown>(object);
}

// Returns a recipe instead of a texture, so the table can be built first and each object exists
// only during its own case.
auto texture(DWORD usage, D3DPOOL pool) {
    return [=](IDirect3DDevice9& device) {
        ComPtr<IDirect3DTexture9> made;
        device.CreateTexture(4, 4, 1, usage, D3DFMT_A8R8G8B8, pool, made.put(), nullptr);
        return any(made.get());
    };
}

auto vertexBuffer(D3DPOOL pool) {
    return [=](IDirect3DDevice9& device) {
        ComPtr<IDirect3DVertexBuffer9> made;
        device.CreateVertexBuffer(64, 0, 0, pool, made.put(), nullptr);
        return any(made.get());
    };
}

// Makes nothing new: the device's own target becomes an obstacle to Reset merely by being held
// from outside.
ComPtr<IUnknown> backBuffer(IDirect3DDevice9& device) {
    ComPtr<IDirect3DSurface9> target;
    device.GetRenderTarget(0, target.put());
    return any(target.get());
}

// Nothing is recorded in between. Even an empty block counts.
ComPtr<IUnknown> stateBlock(IDirect3DDevice9& device) {
    ComPtr<IDirect3DStateBlock9> block;
    device.BeginStateBlock();
    device.EndStateBlock(block.put());
    return any(block.get());
}

ComPtr<IUnknown> eventQuery(IDirect3DDevice9& device) {
    ComPtr<IDirect3DQuery9> query;
    device.CreateQuery(D3DQUERYTYPE_EVENT, query.put());
    return any(query.get());
}

TEST_F(DeviceRules, ResetWaitsForTheDefaultPool) {
    // `mustBeGone` tells whether holding the object has to block a Reset. Managed and scratch
    // objects survive one; what is in the default pool or tied to the device's state does not.
    const struct {
        const char* what;
        bool mustBeGone;
        std::function<ComPtr<IUnknown>(IDirect3DDevice9&)> make;
    } cases[] = {
        {"managed texture", false, texture(0, D3DPOOL_MANAGED)},
        {"scratch texture", false, texture(0, D3DPOOL_SCRATCH)},
        {"target texture", true, texture(D3DUSAGE_RENDERTARGET, D3DPOOL_DEFAULT)},
        {"managed buffer", false, vertexBuffer(D3DPOOL_MANAGED)},
        {"default buffer", true, vertexBuffer(D3DPOOL_DEFAULT)},
        {"back buffer", true, backBuffer},
        {"state block", true, stateBlock},
        {"query", true, eventQuery},
    };
    D3DPRESENT_PARAMETERS parameters = inWindow(64, 64);
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        ComPtr<IUnknown> object = one.make(*device);
        ASSERT_TRUE(object);
        // The objects of earlier cases are released by now, so the count is 1 or 0 for this one
        // alone.
        EXPECT_EQ(devicehooks::defaultPoolObjects(device.get()), one.mustBeGone ? 1U : 0U);
        EXPECT_EQ(SUCCEEDED(device->Reset(&parameters)), !one.mustBeGone);
        // A refused Reset leaves the device unusable until one succeeds, even though it was not
        // lost before.
        EXPECT_EQ(device->TestCooperativeLevel(), one.mustBeGone ? D3DERR_DEVICENOTRESET : D3D_OK);
        // The same Reset works once the last reference is gone. It also brings the device back
        // into order for the next case.
        object.reset();
        EXPECT_EQ(device->Reset(&parameters), D3D_OK);
    }
}

TEST_F(DeviceRules, ALostDeviceComesBackByReset) {
    D3DPRESENT_PARAMETERS parameters = inWindow(32, 16);
    device->SetRenderState(D3DRS_ZENABLE, FALSE);
    // With false the device is lost and cannot come back yet, so even Reset answers that it is
    // lost.
    devicehooks::loseDevice(device.get(), false);
    EXPECT_EQ(device->Present(nullptr, nullptr, 0, nullptr), D3DERR_DEVICELOST);
    EXPECT_EQ(device->TestCooperativeLevel(), D3DERR_DEVICELOST);
    EXPECT_EQ(device->Reset(&parameters), D3DERR_DEVICELOST);
    // Without the argument the device is ready to be reset. Only now does TestCooperativeLevel
    // tell the program to try.
    devicehooks::loseDevice(device.get());
    EXPECT_EQ(device->TestCooperativeLevel(), D3DERR_DEVICENOTRESET);
    ASSERT_EQ(device->Reset(&parameters), D3D_OK);
    EXPECT_EQ(device->Present(nullptr, nullptr, 0, nullptr), D3D_OK);
    DWORD depthTest = 0;
    device->GetRenderState(D3DRS_ZENABLE, &depthTest);
    // Reset brings back the defaults, so the FALSE from above is forgotten. The view likewise
    // follows the new back buffer, 32 wide.
    EXPECT_EQ(depthTest, DWORD{TRUE});
    D3DVIEWPORT9 viewport;
    device->GetViewport(&viewport);
    EXPECT_EQ(viewport.Width, 32U);
}

TEST_F(DeviceRules, CreationsFailAsToldTo) {
    // Lets one vertex buffer pass, refuses one, and then stops interfering. The texture below is
    // of another kind and must not use up the one that passes.
    devicehooks::failCreations(devicehooks::Kind::vertexBuffer, 1, 1);
    // The buffer is released on return; only the result code matters.
    const auto create = [&] {
        ComPtr<IDirect3DVertexBuffer9> buffer;
        return device->CreateVertexBuffer(16, 0, 0, D3DPOOL_MANAGED, buffer.put(), nullptr);
    };
    EXPECT_TRUE(makeTexture(4, 1, 0, D3DFMT_L8, D3DPOOL_MANAGED));
    EXPECT_EQ(create(), D3D_OK);
    EXPECT_EQ(create(), D3DERR_OUTOFVIDEOMEMORY);
    EXPECT_EQ(create(), D3D_OK);
}

TEST_F(DeviceRules, LocksReachTheRightTexels) {
    // All cases use a texture with an edge of 16 and four levels. DXT1 has 8 bytes for each block
    // of 4 by 4 texels, so a row of four blocks is 32 bytes; left 4 and top 8 mean block 1 in
    // block row 2, at 2 * 32 + 8 = 72. Level 3 is 2 by 2 texels but still takes one whole DXT5
    // block of 16 bytes.
    const struct {
        const char* what;
        D3DFORMAT format;
        UINT level;
        RECT rect;
        // Bytes from one row to the next, or from one row of blocks to the next in compressed
        // formats.
        INT pitch;
        ptrdiff_t offset;  // from the level's first texel; -1: refused
    } cases[] = {
        {"plain", D3DFMT_A8R8G8B8, 0, {3, 2, 5, 4}, 64, 2 * 64 + 3 * 4},
        {"lower level", D3DFMT_A8R8G8B8, 1, {1, 1, 8, 8}, 32, 32 + 4},
        {"blocks", D3DFMT_DXT1, 0, {4, 8, 8, 16}, 32, 2 * 32 + 8},
        {"level smaller than a block", D3DFMT_DXT5, 3, {0, 0, 2, 2}, 16, 0},
        {"inside a block", D3DFMT_DXT1, 0, {2, 0, 8, 8}, 0, -1},
        {"outside", D3DFMT_A8R8G8B8, 0, {8, 8, 17, 16}, 0, -1},
        {"level that is not there", D3DFMT_A8R8G8B8, 4, {0, 0, 1, 1}, 0, -1},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        const auto texture = makeTexture(16, 4, 0, one.format, D3DPOOL_MANAGED);
        ASSERT_TRUE(texture);
        D3DLOCKED_RECT whole{}, part{};
        // Locks the whole level first to learn where it begins, and unlocks it again because a
        // level can be locked only once at a time. A level that does not exist gives no address
        // and needs no unlock.
        const bool there = SUCCEEDED(texture->LockRect(one.level, &whole, nullptr, D3DLOCK_READONLY));
        if (there) texture->UnlockRect(one.level);
        const HRESULT result = texture->LockRect(one.level, &part, &one.rect, 0);
        // The refused cases start inside a block, end at 17 of 16 texels, or name level 4 where 3
        // is the last.
        ASSERT_EQ(SUCCEEDED(result), one.offset >= 0);
        if (FAILED(result)) continue;
        EXPECT_EQ(part.Pitch, one.pitch);
        EXPECT_EQ(static_cast<char*>(part.pBits) - static_cast<char*>(whole.pBits), one.offset);
        // Refused while the first lock is held, even though it asks for another area.
        EXPECT_EQ(texture->LockRect(one.level, &whole, nullptr, 0), D3DERR_INVALIDCALL) << "twice";
        EXPECT_EQ(texture->UnlockRect(one.level), D3D_OK);
    }
    // An edge of 16 halves to 8, 4, 2 and 1, which makes five levels. Asking for six is refused,
    // and asking for 0 gives the full five.
    EXPECT_FALSE(makeTexture(16, 6, 0, D3DFMT_L8, D3DPOOL_MANAGED)) << "more levels than there can be";
    EXPECT_EQ(makeTexture(16, 0, 0, D3DFMT_L8, D3DPOOL_SCRATCH)->GetLevelCount(), 5U);
}

TEST_F(DeviceRules, BuffersKeepTheirBytes) {
    for (const D3DPOOL pool : {D3DPOOL_MANAGED, D3DPOOL_DEFAULT}) {
        ComPtr<IDirect3DIndexBuffer9> buffer;
        ASSERT_EQ(device->CreateIndexBuffer(8, 0, D3DFMT_INDEX16, pool, buffer.put(), nullptr), D3D_OK);
        void* data = nullptr;
        // Size 0 means the whole buffer, here eight bytes or four indices.
        ASSERT_EQ(buffer->Lock(0, 0, &data, 0), D3D_OK);
        std::memcpy(data, "abcdefgh", 8);
        buffer->Unlock();
        // Three bytes from offset 2 on, which are "cde". What was written before the unlock must
        // still be there.
        ASSERT_EQ(buffer->Lock(2, 3, &data, D3DLOCK_READONLY), D3D_OK);
        EXPECT_EQ(std::memcmp(data, "cde", 3), 0);
        buffer->Unlock();
        // 4 + 5 = 9 goes past the eight bytes. The pointer is cleared as well, so the address from
        // the lock before does not linger.
        EXPECT_EQ(buffer->Lock(4, 5, &data, 0), D3DERR_INVALIDCALL);
        EXPECT_EQ(data, nullptr);
    }
    ComPtr<IDirect3DIndexBuffer9> empty;
    EXPECT_EQ(device->CreateIndexBuffer(0, 0, D3DFMT_INDEX16, D3DPOOL_MANAGED, empty.put(), nullptr),
              D3DERR_INVALIDCALL);
}

TEST_F(DeviceRules, VertexFormatsBecomeDeclarations) {
    // The offsets add up from the sizes: four floats take 16 bytes, the colour 4 more, and each
    // pair of coordinates 8, hence 0, 16, 20 and 28. A format without a position is legal, too.
    const struct {
        DWORD fvf;
        std::vector<D3DVERTEXELEMENT9> elements;
    } cases[] = {
        {D3DFVF_XYZ, {{0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0}}},
        {D3DFVF_TEX1, {{0, 0, D3DDECLTYPE_FLOAT2, 0, D3DDECLUSAGE_TEXCOORD, 0}}},
        {D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX2,
         {{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITIONT, 0},
          {0, 16, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0},
          {0, 20, D3DDECLTYPE_FLOAT2, 0, D3DDECLUSAGE_TEXCOORD, 0},
          {0, 28, D3DDECLTYPE_FLOAT2, 0, D3DDECLUSAGE_TEXCOORD, 1}}},
    };
    for (const auto& one : cases) {
        ASSERT_EQ(device->SetFVF(one.fvf), D3D_OK);
        ComPtr<IDirect3DVertexDeclaration9> declaration;
        device->GetVertexDeclaration(declaration.put());
        UINT count = 0;
        // Without an array only the count is returned, which then sizes the vector for the second
        // call.
        declaration->GetDeclaration(nullptr, &count);
        std::vector<D3DVERTEXELEMENT9> elements(count);
        declaration->GetDeclaration(elements.data(), &count);
        // One more than expected for the end marker, which the comparison below leaves out.
        ASSERT_EQ(count, one.elements.size() + 1);
        // The element has two words and four bytes without padding between them, so comparing raw
        // memory compares just the fields.
        EXPECT_EQ(std::memcmp(elements.data(), one.elements.data(), one.elements.size() * sizeof(elements[0])), 0);
    }
}

TEST_F(DeviceRules, BrokenShadersAreRefused) {
    const DWORD good[] = {0xFFFF0200, 0x02000001, 0x800F0800, 0xA0E40000, 0x0000FFFF};  // mov oC0, c0
    // Breaks off after the instruction's own token: the end token stands where the operands should
    // be.
    const DWORD cut[] = {0xFFFF0200, 0x02000001, 0x0000FFFF};
    ComPtr<IDirect3DPixelShader9> pixel;
    ComPtr<IDirect3DVertexShader9> vertex;
    EXPECT_EQ(device->CreatePixelShader(good, pixel.put()), D3D_OK);
    // The same tokens are refused here because the first one names a pixel shader. A vertex shader
    // begins with 0xFFFE.
    EXPECT_EQ(device->CreateVertexShader(good, vertex.put()), D3DERR_INVALIDCALL);
    ComPtr<IDirect3DPixelShader9> broken;
    EXPECT_EQ(device->CreatePixelShader(cut, broken.put()), D3DERR_INVALIDCALL);
    UINT size = 0;
    pixel->GetFunction(nullptr, &size);
    // In bytes and with the version and end tokens: five tokens of four bytes are 20.
    EXPECT_EQ(size, sizeof(good));
}

TEST_F(DeviceRules, ANewTargetTakesTheWholeView) {
    const auto texture = makeTexture(16, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT);
    ComPtr<IDirect3DSurface9> target;
    texture->GetSurfaceLevel(0, target.put());
    // Set at the end of each round, so the second round sees 16 again only if SetRenderTarget
    // resets the view for an unchanged target as well.
    const D3DVIEWPORT9 part{2, 2, 4, 4, 0, 1};
    for (int round = 0; round < 2; ++round) {  // also when the target is the same again
        ASSERT_EQ(device->SetRenderTarget(0, target.get()), D3D_OK);
        D3DVIEWPORT9 viewport;
        device->GetViewport(&viewport);
        EXPECT_EQ(viewport.Width, 16U);
        RECT scissor;
        device->GetScissorRect(&scissor);
        EXPECT_EQ(scissor.right, 16);
        device->SetViewport(&part);
    }
}

TEST_F(DeviceRules, ObjectsAreOfNoUseToOtherDevices) {
    // A render target in the default pool, so that one texture serves for all the calls below.
    // Each of them would be refused for its foreign object.
    const auto texture = makeTexture(8, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT);
    ComPtr<IDirect3DSurface9> target, depth, ownTarget;
    texture->GetSurfaceLevel(0, target.put());
    device->GetDepthStencilSurface(depth.put());
    // Of the same kind as the first device, so ownership is what makes the difference.
    const auto other = makeDevice(D3DDEVTYPE_NULLREF);
    other->GetRenderTarget(0, ownTarget.put());
    EXPECT_EQ(other->SetTexture(0, texture.get()), D3DERR_INVALIDCALL);
    EXPECT_EQ(other->SetRenderTarget(0, target.get()), D3DERR_INVALIDCALL);
    EXPECT_EQ(other->SetDepthStencilSurface(depth.get()), D3DERR_INVALIDCALL);
    // Once with the foreign surface as source and once as destination, since either one has to be
    // checked.
    EXPECT_EQ(other->StretchRect(target.get(), nullptr, ownTarget.get(), nullptr, D3DTEXF_NONE), D3DERR_INVALIDCALL);
    EXPECT_EQ(other->StretchRect(ownTarget.get(), nullptr, target.get(), nullptr, D3DTEXF_NONE), D3DERR_INVALIDCALL);
    EXPECT_EQ(other->ColorFill(target.get(), nullptr, 0), D3DERR_INVALIDCALL);
    // Belongs to `other`, which leaves the target as the only foreign object in the two calls that
    // follow.
    ComPtr<IDirect3DSurface9> memory;
    other->CreateOffscreenPlainSurface(8, 8, D3DFMT_A8R8G8B8, D3DPOOL_SYSTEMMEM, memory.put(), nullptr);
    EXPECT_EQ(other->GetRenderTargetData(target.get(), memory.get()), D3DERR_INVALIDCALL);
    EXPECT_EQ(other->UpdateSurface(memory.get(), nullptr, target.get(), nullptr), D3DERR_INVALIDCALL);

    ComPtr<IDirect3DVertexBuffer9> vertices;
    device->CreateVertexBuffer(64, 0, 0, D3DPOOL_DEFAULT, vertices.put(), nullptr);
    EXPECT_EQ(other->SetStreamSource(0, vertices.get(), 0, 16), D3DERR_INVALIDCALL);
    ComPtr<IDirect3DIndexBuffer9> indices;
    device->CreateIndexBuffer(64, 0, D3DFMT_INDEX16, D3DPOOL_DEFAULT, indices.put(), nullptr);
    EXPECT_EQ(other->SetIndices(indices.get()), D3DERR_INVALIDCALL);
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    // The declaration is not created directly; the first device derives it from the vertex format,
    // and it still belongs to that device.
    device->SetFVF(D3DFVF_XYZ);
    device->GetVertexDeclaration(declaration.put());
    EXPECT_EQ(other->SetVertexDeclaration(declaration.get()), D3DERR_INVALIDCALL);
    // The shortest shaders there are: a version token and the end token.
    constexpr DWORD vertexTokens[] = {0xFFFE0200, 0x0000FFFF}, pixelTokens[] = {0xFFFF0200, 0x0000FFFF};
    ComPtr<IDirect3DVertexShader9> vertexShader;
    ASSERT_EQ(device->CreateVertexShader(vertexTokens, vertexShader.put()), D3D_OK);
    EXPECT_EQ(other->SetVertexShader(vertexShader.get()), D3DERR_INVALIDCALL);
    ComPtr<IDirect3DPixelShader9> pixelShader;
    ASSERT_EQ(device->CreatePixelShader(pixelTokens, pixelShader.put()), D3D_OK);
    EXPECT_EQ(other->SetPixelShader(pixelShader.get()), D3DERR_INVALIDCALL);
}

TEST_F(DeviceRules, EachCallIsWrittenDown) {
    // Throws away what was written down so far. Taking the calls empties the list, so the
    // comparison below starts at the creation of the buffer.
    devicehooks::takeCalls(device.get());
    ComPtr<IDirect3DVertexBuffer9> buffer;
    device->CreateVertexBuffer(48, D3DUSAGE_DYNAMIC, 0, D3DPOOL_DEFAULT, buffer.put(), nullptr);
    void* data;
    buffer->Lock(0, 0, &data, D3DLOCK_DISCARD);
    buffer->Unlock();
    const float constant[] = {0.5f, -1, 0, 1};
    device->SetVertexShaderConstantF(4, constant, 1);
    // 1 << 30 registers of four floats are 2^32 floats, a number that wraps to 0 in 32 bits. The
    // range has to be refused before anything is multiplied or copied.
    EXPECT_EQ(device->SetVertexShaderConstantF(4, constant, 1 << 30), D3DERR_INVALIDCALL);  // nothing to write down
    EXPECT_EQ(device->SetPixelShaderConstantB(0, nullptr, 1), D3DERR_INVALIDCALL);
    device->SetRenderState(D3DRS_ZENABLE, FALSE);
    device->SetFVF(D3DFVF_XYZ);
    device->SetTexture(0, nullptr);
    device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 2);
    std::vector<std::string> calls = devicehooks::takeCalls(device.get());
    ASSERT_FALSE(calls.empty());
    // The object's number is taken from the first call, as the test cannot know it beforehand.
    // Later calls must name the same one.
    const std::string number = calls[0].substr(calls[0].find('#'));
    // Flags appear as plain numbers: 512 is D3DUSAGE_DYNAMIC, 8192 is D3DLOCK_DISCARD and the 4 of
    // the draw call is a triangle list. Unlock leaves no entry, and neither do the two refused
    // calls.
    EXPECT_EQ(calls, (std::vector<std::string>{"CreateVertexBuffer 48 512 0 0 " + number,
                                               "LockVertexBuffer " + number + " 8192",
                                               "SetVertexShaderConstantF 4 0.5 -1 0 1", "SetRenderState ZENABLE 0",
                                               "SetFVF 2", "SetTexture 0 null", "DrawPrimitive 4 0 2"}));

    const HookGuard guard;
    // While this is on, calls still work but are not kept. The one entry at the end proves that
    // recording resumes and that nothing was stored up in between.
    devicehooks::stopRecording(true);
    device->SetFVF(D3DFVF_XYZ);
    EXPECT_TRUE(devicehooks::takeCalls(device.get()).empty());
    devicehooks::stopRecording(false);
    device->SetFVF(D3DFVF_XYZ);
    EXPECT_EQ(devicehooks::takeCalls(device.get()).size(), 1u);
}

TEST(Adapter, AnswersByTheTableOfFormats) {
    const HookGuard guard;
    const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    // The same format can be accepted for one use and refused for another: DXT5 is fine to sample,
    // but cannot be drawn to.
    const struct {
        D3DFORMAT format;
        DWORD usage;
        D3DRESOURCETYPE resource;
        bool accepted;
    } cases[] = {
        {D3DFMT_A8L8, 0, D3DRTYPE_TEXTURE, true},
        {D3DFMT_P8, 0, D3DRTYPE_TEXTURE, false},
        {D3DFMT_DXT5, 0, D3DRTYPE_CUBETEXTURE, true},
        {D3DFMT_DXT5, D3DUSAGE_RENDERTARGET, D3DRTYPE_TEXTURE, false},
        {D3DFMT_A16B16G16R16F, D3DUSAGE_RENDERTARGET | D3DUSAGE_QUERY_POSTPIXELSHADER_BLENDING, D3DRTYPE_TEXTURE, true},
        {D3DFMT_X8R8G8B8, D3DUSAGE_AUTOGENMIPMAP | D3DUSAGE_QUERY_FILTER, D3DRTYPE_TEXTURE, true},
        {D3DFMT_D24S8, D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, true},
        {D3DFMT_A8R8G8B8, D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, false},
        {D3DFMT_A8R8G8B8, 0, D3DRTYPE_VOLUMETEXTURE, false},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(SUCCEEDED(direct3D->CheckDeviceFormat(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, one.usage, one.resource,
                                                        one.format)),
                  one.accepted)
            << one.format << " for usage " << one.usage;
    }
    // The display's format has to be known as well, even if the texture's format is a common one.
    EXPECT_TRUE(
        FAILED(direct3D->CheckDeviceFormat(0, D3DDEVTYPE_HAL, D3DFMT_UNKNOWN, 0, D3DRTYPE_TEXTURE, D3DFMT_A8R8G8B8)));
    // A8L8 was accepted in the table above, so the refusal comes from the hook alone. It works on
    // a Direct3D object that already exists.
    devicehooks::refuseFormats({D3DFMT_A8L8});
    EXPECT_TRUE(
        FAILED(direct3D->CheckDeviceFormat(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, 0, D3DRTYPE_TEXTURE, D3DFMT_A8L8)));
    devicehooks::hideDirect3D(true);
    // Programs then see what they would see on a machine without Direct3D 9: no object at all.
    EXPECT_EQ(Direct3DCreate9(D3D_SDK_VERSION), nullptr);
}

TEST(Adapter, AnswersWhatAWindowLeavesOpen) {
    const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    D3DPRESENT_PARAMETERS parameters = inWindow(20, 10);
    ComPtr<IDirect3DDevice9> device;
    // The parameters are read and written: the format that was left open is filled in with the one
    // chosen.
    ASSERT_EQ(direct3D->CreateDevice(0, D3DDEVTYPE_NULLREF, 0, 0, &parameters, device.put()), D3D_OK);
    EXPECT_EQ(parameters.BackBufferFormat, D3DFMT_X8R8G8B8);
    // A compressed format cannot be drawn to, so it is no back buffer either.
    parameters.BackBufferFormat = D3DFMT_DXT1;
    EXPECT_EQ(direct3D->CreateDevice(0, D3DDEVTYPE_NULLREF, 0, 0, &parameters, device.put()), D3DERR_INVALIDCALL);
    // The device from the first call must not remain in the pointer after a failure.
    EXPECT_FALSE(device);
}

TEST(Adapter, ListsModesInOrder) {
    const HookGuard guard;
    const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    const auto count = [&] { return direct3D->GetAdapterModeCount(0, D3DFMT_X8R8G8B8); };
    ASSERT_GT(count(), 0U);
    D3DDISPLAYMODE last{}, mode{};
    // `last` starts with zeros, so the first mode passes. Tuples compare by width first, then
    // height, then refresh rate; equal neighbours are allowed.
    for (UINT i = 0; i < count(); ++i, last = mode) {
        ASSERT_EQ(direct3D->EnumAdapterModes(0, D3DFMT_X8R8G8B8, i, &mode), D3D_OK);
        EXPECT_GE(std::tie(mode.Width, mode.Height, mode.RefreshRate),
                  std::tie(last.Width, last.Height, last.RefreshRate));
    }
    // The last valid index is count() - 1, so this one is just past the end.
    EXPECT_EQ(direct3D->EnumAdapterModes(0, D3DFMT_X8R8G8B8, count(), &mode), D3DERR_INVALIDCALL);
    // Replaces the whole list, also for the Direct3D object that was made before.
    devicehooks::setDisplayModes({{320, 200, 70, D3DFMT_X8R8G8B8}});
    EXPECT_EQ(count(), 1U);
}

}  // namespace
