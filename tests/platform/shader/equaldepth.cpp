/*
 * Draws the same triangles twice with different vertex shaders and looks for pixels where the
 * depths disagree. The first pass fills the depth buffer and paints red, the second paints green
 * only where its depth is exactly equal, so red that is left over marks a mismatch. This is done
 * for each ordered pair of shaders, a shader with itself included.
 */
#include <gtest/gtest.h>

#include <random>

#include "picture.h"
#include "platform/device/fixture.h"
#include "shader/assembly.h"

// Lights are added pass after pass, each with a vertex shader of its own. All of them must place a triangle at the same
// depth, to the last bit, or the picture is speckled.
TEST(EqualDepth, OfShadersThatTransformAlike) {
    // The three compute the same position in different ways: with the m4x4 macro, with four dp4
    // straight into the output, and through a temporary register. The other instructions use the
    // same inputs and constants, which gives a compiler the chance to arrange the arithmetic
    // differently.
    constexpr std::string_view transforms[] = {
        "vs_1_1\ndcl_position v0\nm4x4 oPos, v0, c0",
        "vs_2_0\ndcl_position v0\ndp4 oPos.x, v0, c0\ndp4 oPos.y, v0, c1\ndp4 oPos.z, v0, c2\ndp4 oPos.w, v0, c3\n"
        "mul r0, v0, v0.w\nnrm r1.xyz, r0\nmad oT0, r1, c2, v0",
        "vs_3_0\ndcl_position v0\ndcl_position o0\ndcl_texcoord o1\nmul r1, v0, c3\nlrp r2, r1.x, v0, r1\n"
        "dp4 r0.x, v0, c0\ndp4 r0.y, v0, c1\ndp4 r0.z, v0, c2\ndp4 r0.w, v0, c3\nmov o0, r0\nadd o1, r2, r0",
    };
    const auto device = makeDevice(D3DDEVTYPE_HAL, inWindow(256, 256));
    ASSERT_TRUE(device);
    const auto makePixelShader = [&](std::string_view text) {
        ComPtr<IDirect3DPixelShader9> result;
        device->CreatePixelShader(shader::encode(*shader::assemble(text)).data(), result.put());
        return result;
    };
    const auto first = makePixelShader("ps_2_0\ndef c0, 1, 0, 0, 1\nmov oC0, c0");
    const auto second = makePixelShader("ps_2_0\ndef c0, 0, 1, 0, 1\nmov oC0, c0");

    // The fixed seed gives the same triangles on each run.
    std::minstd_rand random(3);
    std::uniform_real_distribution<float> place(-1, 1);
    float vertices[300][3];
    for (auto& vertex : vertices) {
        for (float& x : vertex) x = place(random);
    }
    // The last two rows differ only in their constant, so w is z + 1.24. For coordinates from -1
    // to 1, z lies between 0.06 and 1.80, so the depth z / w stays between about 0.05 and 0.59 and
    // nothing is clipped by depth.
    const float matrix[4][4] = {{1.31f, 0.17f, -0.23f, 0.01f},
                                {-0.11f, 1.43f, 0.29f, 0.02f},
                                {0.19f, -0.07f, 0.61f, 0.93f},
                                {0.19f, -0.07f, 0.61f, 2.17f}};
    device->SetVertexShaderConstantF(0, matrix[0], 4);
    device->SetFVF(D3DFVF_XYZ);
    // Random triangles face either way, and culling would drop those that face away.
    device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    device->SetRenderState(D3DRS_ZENABLE, TRUE);

    ComPtr<IDirect3DSurface9> target;
    device->GetRenderTarget(0, target.put());
    const auto draw = [&](std::string_view transform, const ComPtr<IDirect3DPixelShader9>& pixel, D3DCMPFUNC function) {
        ComPtr<IDirect3DVertexShader9> vertex;
        device->CreateVertexShader(shader::encode(*shader::assemble(transform)).data(), vertex.put());
        device->SetVertexShader(vertex.get());
        device->SetPixelShader(pixel.get());
        device->SetRenderState(D3DRS_ZFUNC, function);
        EXPECT_EQ(device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 100, vertices, sizeof(vertices[0])), D3D_OK);
    };
    for (const std::string_view one : transforms) {
        for (const std::string_view other : transforms) {
            device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF0000FF, 1, 0);
            device->BeginScene();
            draw(one, first, D3DCMP_LESSEQUAL);
            draw(other, second, D3DCMP_EQUAL);
            device->EndScene();
            int covered = 0, missed = 0;
            const Picture picture = takePicture(target.get());
            for (uint32_t i = 0; i < 256 * 256; ++i) {
                const D3DCOLOR color = colorAt(picture, i % 256, i / 256);
                covered += color != 0xFF0000FF;
                missed += color == 0xFFFF0000;
            }
            // Guards against an empty picture, which would have no red pixels either. The target
            // has 65536 pixels.
            EXPECT_GT(covered, 10000);
            EXPECT_EQ(missed, 0) << one << "\n" << other;
        }
    }
}
