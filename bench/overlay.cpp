/*
 * Compares the module's drawing of text, lines and boxes with plain device calls, or with another
 * order of the same calls. Each figure prepares its data first and then hands two functions to
 * bench::ratio. Both sides draw through drawFrame, so clearing, the scene bracket and the wait for
 * the device cost them the same. Texts and lines come to ten thousand characters or lines a frame,
 * in a hundred calls of a hundred.
 */
#include "benchhost.h"
#include "figure.h"
#include "font/glyphcache.h"
#include "font/textline.h"
#include "mesh/screentriangles.h"
#include "norvane/drawing.h"
#include "norvane/drawing2d.h"
#include "norvane/font.h"
#include "tests/scene/testcamera.h"

using namespace renderer;

namespace {

constexpr int calls = 100, perCall = 100;

// Draws, and waits until everything stands in the target.
template <typename Draw>
void drawFrame(IDirect3DDevice9& device, Draw&& draw) {
    device.BeginScene();
    device.Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0, 1, 0);
    for (int call = 0; call < calls; ++call) draw(call);
    device.EndScene();
    // Without this wait the time would cover little more than the queueing of commands, as the
    // device works behind the program.
    finish(device);
}

// The vertices of a text, as a font draws them.
std::vector<mesh::ScreenVertex> glyphQuads(font::Typeface& typeface, font::GlyphCache& cache, std::u16string_view text,
                                           int x, int y) {
    std::vector<mesh::ScreenVertex> vertices;
    font::walkLine(typeface, text, [&](const font::Character& character, font::Fine pen, size_t) {
        if (!character.visible) return;
        // The pen counts in 64ths of a pixel, and adding 8 rounds it to the nearest quarter. A pen
        // of 100 gives 108 / 16 % 4 = 2 and 108 >> 6 = 1: the glyph shifted by two quarters, at
        // pixel 1. A pen of 60 gives 0 and 1, so it carries over to the next whole pixel.
        const font::GlyphCache::Glyph& glyph = *cache.find(character, (pen + 8) / 16 % 4);
        // Direct3D 9 has the centres of pixels at whole coordinates, so the half taken off here
        // and from the top lets each texel fall on one pixel.
        const float left = static_cast<float>(x + ((pen + 8) >> 6) + glyph.left) - 0.5f;
        const float top = static_cast<float>(y + typeface.ascent() - glyph.top) - 0.5f;
        const float scale = 1.0f / static_cast<float>(cache.edge());
        // Two triangles of a list without indices, so the corners (0, 1) and (1, 0) come twice:
        // six vertices for a visible character.
        for (const auto& [right, lower] : {std::pair(0, 0), {1, 0}, {0, 1}, {0, 1}, {1, 0}, {1, 1}}) {
            const auto column = static_cast<float>(right * glyph.width), row = static_cast<float>(lower * glyph.height);
            vertices.push_back({.x = left + column,
                                .y = top + row,
                                .color = 0xFFFFFFFF,
                                .u = (static_cast<float>(glyph.x) + column) * scale,
                                .v = (static_cast<float>(glyph.y) + row) * scale});
        }
    });
    return vertices;
}

}  // namespace

// Text in a system font, against the same quads in as many plain draws.
FIGURE("overlay.text", 1.5) {
    BenchHost host;
    const auto opened = host.open(1280, 720);
    Core& core = static_cast<CRenderer&>(*opened).core();
    IDirect3DDevice9& device = *core.device();
    WText text;
    // Runs through the codes from '!' to 'z', so no character is a space. As 7 and 90 have no
    // common divisor, the first 90 all differ, and the last ten repeat the first ten.
    for (int i = 0; i < perCall; ++i) text += static_cast<WChar>(u'!' + i * 7 % 90);

    const auto font = host::owned(opened->createWindowsFont("Arial", 14, false, false));
    if (!font) throw std::runtime_error("no font");
    font::Typeface typeface("Arial", 14, 400, false);
    font::GlyphCache cache(typeface, &device);
    std::vector<std::vector<mesh::ScreenVertex>> quads;
    // Laid out before anything is timed, so the plain side pays for no walk along the line and no
    // search in the cache.
    for (int call = 0; call < calls; ++call) quads.push_back(glyphQuads(typeface, cache, text, 5, 7 * call));

    const auto ours = [&] {
        drawFrame(device, [&](int call) { font->drawText(5, 7 * call, text.c_str(), nullptr, {1, 1, 1, 1}); });
    };
    const auto theirs = [&] {
        const ScopedStateGroup states(core.stateBlocks(), StateGroup::text);
        device.SetPixelShader(core.internals().textureColor());
        device.SetTexture(0, cache.texture());
        device.SetFVF(D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1);
        drawFrame(device, [&](int call) {
            device.DrawPrimitiveUP(D3DPT_TRIANGLELIST, static_cast<UINT>(quads[call].size() / 3), quads[call].data(),
                                   sizeof(mesh::ScreenVertex));
        });
    };
    bench::remark("overlay.text: a frame of plain draws takes " + std::to_string(bench::milliseconds(theirs)) + " ms");
    return bench::ratio(ours, theirs);
}

FIGURE("overlay.lines", 1.5) {
    BenchHost host;
    const auto opened = host.open(1280, 720);
    Core& core = static_cast<CRenderer&>(*opened).core();
    IDirect3DDevice9& device = *core.device();
    TestCamera camera(16.0f / 9);
    const auto drawing = host::owned(opened->createDrawing(&camera));
    std::vector<CVector3> points;
    for (int i = 0; i < calls * perCall * 2; ++i) {
        const auto turn = static_cast<float>(i);
        points.push_back({std::sin(turn * 0.37f) * 4, std::cos(turn * 0.61f) * 2, 6 + std::sin(turn)});
    }

    // A line takes two points, so call 3 starts at point 600.
    const auto part = [&](int call) { return &points[static_cast<size_t>(call) * perCall * 2]; };
    const auto ours = [&] {
        drawFrame(device, [&](int call) { drawing->drawLines(part(call), perCall, {1, 1, 1}, DepthMode::standard); });
    };
    const auto theirs = [&] {
        const CVector4 white = {1, 1, 1, 1};
        device.SetVertexShader(core.internals().simpleTransform());
        setVertexShaderMatrix(device, camera.viewProjection());
        device.SetPixelShader(core.internals().simpleColor());
        device.SetPixelShaderConstantF(0, &white.x, 1);
        device.SetFVF(D3DFVF_XYZ);
        drawFrame(device,
                  [&](int call) { device.DrawPrimitiveUP(D3DPT_LINELIST, perCall, part(call), sizeof(CVector3)); });
    };
    bench::remark("overlay.lines: a frame of plain draws takes " + std::to_string(bench::milliseconds(theirs)) + " ms");
    return bench::ratio(ours, theirs);
}

// Boxes with a text each, as programs draw their buttons, against all boxes before all texts.
FIGURE("overlay.boxes", 2) {
    BenchHost host;
    const auto opened = host.open(1280, 720);
    IDirect3DDevice9& device = *static_cast<CRenderer&>(*opened).core().device();
    const auto font = host::owned(opened->createWindowsFont("Arial", 14, false, false));
    if (!font) throw std::runtime_error("no font");

    // The boxes are 20 pixels high but 7 apart: box 1 covers y from 7 to 27, while box 0 ends at
    // 20. In the mixed order a box can therefore hide part of the text before it, and the order of
    // the calls shows in the picture.
    const auto box = [&](int call) {
        opened->getDrawing2D()->fillRect({5, 7 * call, 105, 7 * call + 20}, {0.2f, 0.3f, 0.4f});
    };
    const auto text = [&](int call) { font->drawText(5, 7 * call, u"Settings", nullptr, {1, 1, 1, 1}); };
    const auto mixed = [&](int call) {
        box(call);
        text(call);
    };
    // drawFrame calls this a hundred times; the first call draws everything and the others return
    // at once, so both sides draw the same boxes and texts.
    const auto apart = [&](int call) {
        if (call > 0) return;
        for (int i = 0; i < calls; ++i) box(i);
        for (int i = 0; i < calls; ++i) text(i);
    };
    return bench::ratio([&] { drawFrame(device, mixed); }, [&] { drawFrame(device, apart); });
}
