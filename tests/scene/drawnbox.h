/*
 * Provides a lit box that can be drawn into the picture, into depth buffers, into shadow maps and
 * as a receiver of shadows, together with the shaders for these. BoxShaders compiles its fixed
 * pairs when it is made and those for receiving shadows when they are first needed. For the
 * picture and depth buffers, the view of a box queues itself with a pair, which draw gets back
 * later. Shadow maps and received shadows are drawn at once. The view's setCamera must come before
 * its drawing on the screen, since it computes the transform used there.
 */
#pragma once

#include "effects/shadowreceivershader.h"
#include "foundation/bytebuffer.h"
#include "scene/litobject.h"
#include "scene/sceneview.h"
#include "shaders/registerlist.h"
#include "shaders/shadercompiler.h"
#include "testrooms.h"

#include <map>

// What boxes are drawn with: the passes of shadows, and a plain colour that the shadows on the screen darken.
class BoxShaders {
public:
    struct Pair {
        ComPtr<IDirect3DVertexShader9> vertex;
        ComPtr<IDirect3DPixelShader9> pixel;
        // Filled only where compile gets a shadow pass; drawShadow reads it to set the constants.
        std::string program;  // of shadows
    };

    explicit BoxShaders(TestRooms& rooms) : rooms_(rooms) {}

    IDirect3DDevice9& device() { return *rooms_.core.device(); }
    renderer::RenderKeyPtr keyOf(const Pair& pair) {
        return rooms_.effects.renderKeys().get({.vertexShader = pair.vertex, .pixelShader = pair.pixel});
    }

    // Compiles once for each key. A new entry of the map has no vertex shader yet, which marks it
    // as still to be filled. References into a std::map stay valid when others are added, so
    // callers may keep the result while the shaders live.
    const Pair& receiver(renderer::CShadowReceiverGroup& shadows) {
        Pair& pair = receivers_[shadows.key()];
        if (pair.vertex) return pair;
        renderer::ShadowPass pass;
        // The first number is the index of the batch, taken before the entry is added. Batches of
        // 4 and 2 shadows give {0, 0, 4} and {1, 0, 2}.
        for (const auto& batch : shadows.batches())
            pass.push_back({static_cast<uint32_t>(pass.size()), 0, static_cast<uint32_t>(batch.shadows.size())});
        const renderer::ShadowReceiverCode code = writeShadowReceiverCode(pass, 0);
        // The generated interpolators go into both the output of the vertex shader and the input
        // of the pixel shader, so the two always match. The result is stored in the map's entry,
        // and the reference returned is to that entry.
        return pair = compile(
                   "struct VSSG_OUTPUT {\n" + code.interpolators +
                       "};\nstruct VS_OUTPUT { float4 Position: POSITION; VSSG_OUTPUT SGOutput; };\n"
                       "float4x4 FullTransform: register(c0);\n" +
                       code.vertex +
                       "VS_OUTPUT main(float4 Position: POSITION) {\nVS_OUTPUT result;\n"
                       "result.Position = mul(Position, FullTransform);\nSetSGCoords(Position, result.SGOutput);\n"
                       "return result;\n}\n",
                   "struct PS_INPUT {\n" + code.interpolators + "};\n" + code.pixel +
                       "half4 main(PS_INPUT inp): COLOR {\nreturn CalculateShadow(inp);\n}\n",
                   &pass);
    }

    // A pixel shader can't read the POSITION output, so the projected place is passed a second
    // time as Seen. Its w is the depth that viewDepth writes.
    static constexpr const char* onScreen = R"(
float4x4 FullTransform: register(c0);
void main(float4 Position: POSITION, out float4 Place: POSITION, out float4 Seen: TEXCOORD0) {
    Place = mul(Position, FullTransform);
    Seen = Place;
})";
    // CoordTransform takes c0 to c2, one column each, as drawIntoMap sets them. CoordOffset
    // follows in c3 and is set only for the second map; the first ignores Coord.
    static constexpr const char* inMap = R"(
float4x3 CoordTransform: register(c0);
float4 CoordOffset: register(c3);
void main(float4 Position: POSITION, out float4 Place: POSITION, out float4 Depth: TEXCOORD0,
          out float2 Coord: TEXCOORD1) {
    Place = float4(mul(Position, CoordTransform), 1);
    Depth = Place.z;
    Coord = Place.xy * CoordOffset.xy + CoordOffset.zw;
})";

private:
    // Both compilers stay alive until the end because writeShadowProgram needs them after the
    // shaders are created. Without a pass the program stays empty.
    Pair compile(const std::string& vertexText, const std::string& pixelText, const renderer::ShadowPass* pass = {}) {
        renderer::CShaderCompiler vertex(rooms_.core, rooms_.host.vfs), pixel(rooms_.core, rooms_.host.vfs);
        vertex.compileOrThrow(vertexText, "vs_3_0");
        pixel.compileOrThrow(pixelText, "ps_3_0");
        Pair pair;
        device().CreateVertexShader(vertex.code().data(), pair.vertex.put());
        device().CreatePixelShader(pixel.code().data(), pair.pixel.put());
        CByteBuffer program;
        if (pass) writeShadowProgram(program, *pass, vertex, pixel);
        pair.program = program.bytes;
        return pair;
    }

    TestRooms& rooms_;
    std::map<std::string, Pair> receivers_;

public:
    // Members are initialised in the order of their declaration, and compile uses rooms_. These
    // pairs must therefore stay below it.
    const Pair depth = compile(onScreen, "float4 main(): COLOR { return 1; }");
    const Pair viewDepth = compile(onScreen, "float4 main(float4 Seen: TEXCOORD0): COLOR { return Seen.w; }");
    // Dividing by w gives -1 to 1, which becomes 0 to 1 with y turned over; the middle, 0, becomes
    // 0.5. Half a texel is added because Direct3D 9 puts pixel centres on whole numbers. A shadow
    // alpha of 0.25 leaves three quarters of the colour.
    const Pair picture = compile(onScreen, R"(
float4 Color: register(c0);
float4 Texel: register(c1);
sampler Shadows: register(s0);
float4 main(float4 Seen: TEXCOORD0): COLOR {
    float2 place = Seen.xy / Seen.w * float2(0.5, -0.5) + 0.5 + Texel.xy * 0.5;
    return Color * (1 - tex2D(Shadows, place).a);
})");
    const Pair firstMap = compile(inMap, "float4 main(float4 Depth: TEXCOORD0): COLOR { return Depth; }");
    // Drops what lies nearer than the first map and writes the rest 0.01 farther. Where the first
    // map has 5, a surface at 4.9 is dropped and one at 7 is written as 7.01.
    const Pair secondMap = compile(inMap, R"(
sampler First: register(s0);
float4 main(float4 Depth: TEXCOORD0, float2 Coord: TEXCOORD1): COLOR {
    clip(Depth.x - tex2D(First, Coord).r);
    return Depth + 0.01;
})");
};

// A lit object that is seen: a box of one colour. Several views may see it, one after the other.
class DrawnBox final : public LitObject {
public:
    // The base is built first, so shape can start as a copy of its box; a test may shrink shape
    // afterwards.
    DrawnBox(BoxShaders& shaders, const CVector3& place, const CVector3& halfSize, const ColorRGB& color = {1, 1, 1})
        : LitObject(place, halfSize), shape(box), color(color), shaders_(shaders) {}

    CAabb3D shape;  // what is drawn: less than the object takes up, perhaps
    ColorRGB color;
    bool shadowsItself = false;
    renderer::CLightImpl* sun = nullptr;  // a light of its own

    std::unique_ptr<renderer::CGeometryView> createView(renderer::CSceneView& view) override {
        return std::make_unique<View>(view, *this);
    }
    bool supportsForeground() const override { return true; }

private:
    class View final : public renderer::CGeometryView,
                       public renderer::ILightReceiverView,
                       renderer::IRenderChunkView,
                       renderer::IRenderNormalCallback {
    public:
        View(renderer::CSceneView& view, DrawnBox& box) : CGeometryView(view), box_(box), shaders_(box.shaders_) {
            // The box knows one view at a time, and the destructor clears the pointer whichever
            // view it names. An old view must be gone before the next one is made.
            box.view_ = this;
        }
        ~View() override { box_.view_ = nullptr; }

        renderer::CGeometryImpl& getGeometry() override { return box_; }
        void setCamera(renderer::CViewRenderInfo& view) override {
            // The box's own matrix comes first, then the camera's. Both draw and drawShadow use
            // the result, so it must be renewed when either matrix changes.
            transform_ = multiplyMatrix4(expandAffineMatrix(box_.world), view.viewProjection);
        }
        void render(renderer::CScenePassQueue& queue, renderer::CViewRenderInfo&) override {
            add(queue.bucket(renderer::CScenePassQueue::opaque), shaders_.picture);
        }
        void renderDepth(renderer::CScenePassQueue& queue, renderer::CViewRenderInfo&) override {
            add(queue.bucket(renderer::CScenePassQueue::opaque), shaders_.depth);
        }
        void renderShadowReceiver(renderer::CRenderQueueSimple2& queue, renderer::CViewRenderInfo&) override {
            add(queue.main(), shaders_.viewDepth);
        }

        // ILightReceiverView
        bool isReceiving() override { return true; }
        bool isInForeground() override { return box_.layer() == renderer::IScene::foreground; }
        void setShadowed(bool) override {}
        void drawSecondDepth(renderer::CViewRenderInfo&, const renderer::ShadowMapRecord& map) override {
            const auto& [left, top, right, bottom] = map.region;
            // Scale and offset from map coordinates to the region in the texture. For a region
            // from 0 to 1 both ways this is (0.5, -0.5, 0.5, 0.5): x = -1 gives 0, and y = 1 gives
            // 0, the top.
            const CVector4 toTexture = CVector4{right - left, top - bottom, right + left, top + bottom} * 0.5f;
            shaders_.device().SetVertexShaderConstantF(3, &toTexture.x, 1);
            // The second map's shader compares with this texture in sampler 0, so it must be set
            // before the box is drawn.
            shaders_.device().SetTexture(0, map.firstDepth);
            box_.drawIntoMap(shaders_.secondMap, map);
        }
        void drawShadow(renderer::CViewRenderInfo&, renderer::CShadowReceiverGroup& shadows, bool adds) override {
            IDirect3DDevice9& device = shaders_.device();
            const BoxShaders::Pair& pair = shaders_.receiver(shadows);
            // Only shadows that add to earlier ones are blended. The state is switched off again
            // below so that later draws don't blend by accident.
            device.SetRenderState(D3DRS_ALPHABLENDENABLE, adds);
            renderer::setVertexShaderMatrix(device, transform_);
            renderer::RegisterListReader program(pair.program);
            setShadowConstants(device, program, shadows, box_.world);
            box_.draw(pair);
            device.SetRenderState(D3DRS_ALPHABLENDENABLE, FALSE);
        }

    private:
        void add(renderer::CRenderQueueSimple& queue, const BoxShaders::Pair& pair) {
            // The queue carries the address of the pair until draw is called, so the pair must
            // outlive the queue; here it is always a member of BoxShaders. Row 3 of the matrix is
            // the place of the box.
            queue.addItem(shaders_.keyOf(pair), box_.world.rows[3], *this, *this, &pair);
        }
        void draw(renderer::IRenderChunkView&, renderer::CViewRenderInfo& view, const void* pair,
                  renderer::SCENE_RENDER_STAT*) override {
            IDirect3DDevice9& device = shaders_.device();
            const ColorRGB& color = box_.color;
            // c0 is the colour and c1 the size of a pixel, 1/64 by 1/48 in a picture of 64 by 48.
            // The depth shaders don't read them.
            const CVector4 constants[] = {{color.r, color.g, color.b, 1},
                                          {1 / static_cast<float>(view.width), 1 / static_cast<float>(view.height)}};
            renderer::setVertexShaderMatrix(device, transform_);
            device.SetPixelShaderConstantF(0, &constants[0].x, std::size(constants));
            device.SetTexture(0, sceneView().getShadowBufferTexture());
            box_.draw(*static_cast<const BoxShaders::Pair*>(pair));
        }
        renderer::IEffectSceneView& getSceneView() override { return sceneView(); }
        bool getWorldMatrix(CMatrix* matrix) override {
            *matrix = box_.world;
            return true;
        }

        DrawnBox& box_;
        BoxShaders& shaders_;
        CMatrix4 transform_;
    };

    // Null as long as no view of the box exists.
    renderer::ILightReceiverView* getReceiverView(renderer::CSceneView&) override { return view_; }
    bool receivesShadowFrom(const renderer::CShadowCaster& caster) override {
        // With shadowsItself every caster is accepted, the box included; otherwise the base
        // decides.
        return shadowsItself || LitObject::receivesShadowFrom(caster);
    }
    void enumLights(const Enumerator& callback) override {
        if (sun) callback(*sun, 1000);
    }
    void drawShadowDepth(renderer::CViewRenderInfo&, const renderer::ShadowMapRecord& map) override {
        drawIntoMap(shaders_.firstMap, map);
    }

    void drawIntoMap(const BoxShaders::Pair& pair, const renderer::ShadowMapRecord& map) {
        // The map's axes start at its origin, so the place is taken relative to that. Each column
        // holds an axis and, in w, the place along it: a box 3 along xAxis puts its vertex at 0.5
        // on that axis at 3.5. Only the translation of world enters here.
        const CVector3 place = world.rows[3] - map.frame.origin;
        CVector4 columns[3];
        const CVector3* const axes[] = {&map.frame.xAxis, &map.frame.yAxis, &map.frame.depthAxis};
        for (int i = 0; i < 3; ++i) columns[i] = {axes[i]->x, axes[i]->y, axes[i]->z, dot(place, *axes[i])};
        shaders_.device().SetVertexShaderConstantF(0, &columns[0].x, std::size(columns));
        draw(pair);
    }
    void draw(const BoxShaders::Pair& pair) {
        // Clockwise, seen from outside
        constexpr uint8_t sides[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4},
                                         {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
        // Each side holds one bit of the corner numbers fixed, such as 0, 2, 3, 1 with the bit 4
        // unset, and goes round the other two. Its corners a, b, c, d become the triangles a, b, c
        // and a, c, d, which makes 36 vertices.
        std::vector<CVector3> vertices;
        const auto corners = getObbCorners({shape.center, shape.extents});
        for (const auto& [a, b, c, d] : sides)
            for (const uint8_t corner : {a, b, c, a, c, d}) vertices.push_back(corners[corner]);
        IDirect3DDevice9& device = shaders_.device();
        device.SetFVF(D3DFVF_XYZ);
        // The shaders are set here because drawIntoMap and drawShadow come without a render key.
        device.SetVertexShader(pair.vertex.get());
        device.SetPixelShader(pair.pixel.get());
        device.DrawPrimitiveUP(D3DPT_TRIANGLELIST, 12, vertices.data(), sizeof(CVector3));
    }

    BoxShaders& shaders_;
    View* view_ = nullptr;
};
