/*
 * Supplies meshes, a scene, lights and an effect, and the surface that brings them together for a
 * draw. TestSurface takes its parameter values from the effect and packs the mesh into a vertex
 * buffer laid out by the effect's output streams. During a draw it answers the effect's questions
 * about textures, matrices and fog from public fields that a test may set. Call place() after
 * changing world or the view, and set scene before anything asks for the scene view.
 */
#pragma once

#include "core/streamdescriptor.h"
#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "foundation/math.h"

#include <cstring>

// Surfaces to draw effects on, without geometries and scenes.

struct TestScene final : renderer::IRenderedScene {
    ColorRGB getAmbientColor() const override { return ambient; }
    // Every channel has the same colour.
    ColorRGB getChannelColor(uint32_t) const override { return channel; }

    ColorRGB ambient, channel = {1, 1, 1};
};

struct TestLight final : renderer::IEffectLightData {
    TestLight(const CVector4& position, const CVector4& color) : position(position), color(color) {}
    CVector4 getPosition4() const override { return position; }
    CVector4 getColor4() const override { return color; }

    CVector4 position, color;
};

// An effect without a library. Those of one version share their shaders.
class GraphEffect final : public renderer::CEffectCustomBase {
public:
    // Give a different graph another version, or it would be drawn with the shaders of the first.
    GraphEffect(renderer::Effects& effects, renderer::EffectGraph graph, uint64_t version = 1)
        : CEffectCustomBase(effects, 1, std::move(graph), version) {}

    renderer::PregenOptions pregenOptions() const override { return options; }
    renderer::IEffectBuilder* edit() override { return nullptr; }

    // Read anew at each call of pregenOptions(), so a test can change it after construction.
    renderer::PregenOptions options;
};

// The defaults suit a face in the plane of z = 0 that is seen from negative z, with u growing
// along x.
struct TestCorner {
    CVector3 position, normal = {0, 0, -1}, tangent = {1, 0, 0};
    CVector2 uv;
};
using TestMesh = std::vector<TestCorner>;  // three for each triangle

// Facing the camera, from -1 to 1.
inline TestMesh makeQuad() {
    // Maps -1 to 1 onto 0 to 1, with v growing downwards: the corner (-1, 1) gets (0, 0), and (1,
    // -1) gets (1, 1).
    const auto corner = [](float x, float y) {
        return TestCorner{.position = {x, y, 0}, .uv = {(x + 1) / 2, (1 - y) / 2}};
    };
    // Both triangles run clockwise when seen from negative z, which Direct3D takes as the front by
    // default.
    return {corner(-1, 1), corner(1, 1), corner(1, -1), corner(-1, 1), corner(1, -1), corner(-1, -1)};
}

// Its faces look outwards.
inline TestMesh makeBox(const CVector3& extents = {1, 1, 1}) {
    // Each face is the quad of makeQuad(), turned by its own axes: 6 faces of 6 corners make 36.
    TestMesh mesh;
    for (const auto& [normal, right] : {std::pair(CVector3{0, 0, -1}, CVector3{1, 0, 0}),
                                        {{0, 0, 1}, {-1, 0, 0}},
                                        {{-1, 0, 0}, {0, 0, -1}},
                                        {{1, 0, 0}, {0, 0, 1}},
                                        {{0, 1, 0}, {1, 0, 0}},
                                        {{0, -1, 0}, {1, 0, 0}}}) {
        // The sign makes up point upwards on the front: the normal (0, 0, -1) and right (1, 0, 0)
        // have the cross product (0, -1, 0), so up is (0, 1, 0). It also keeps the winding of the
        // quad on every face.
        const CVector3 up = cross(normal, right) * -1.0f;
        for (const TestCorner& corner : makeQuad()) {
            // Lies on a cube from -1 to 1 until the extents scale it, so these are half sizes: an
            // extent of 1 gives a width of 2. The normals need no correction, as each face stays
            // square to its axis.
            const CVector3 place = normal + right * corner.position.x + up * corner.position.y;
            mesh.push_back({.position = {place.x * extents.x, place.y * extents.y, place.z * extents.z},
                            .normal = normal,
                            .tangent = right,
                            .uv = corner.uv});
        }
    }
    return mesh;
}

// The radius is 1. With 48 segments there are 24 rows of 48 cells, thus 2304 triangles and 6912
// corners. At the poles one triangle of each cell has no area.
inline TestMesh makeSphere(int segments = 48) {
    const auto corner = [&](int column, int row) {
        constexpr float pi = 3.14159265f;
        const float u = static_cast<float>(column) / static_cast<float>(segments);
        const float v = static_cast<float>(row) / static_cast<float>(segments / 2);
        const float longitude = u * 2 * pi, latitude = v * pi;
        // Longitude 0 faces negative z, where the texture's seam lies; a quarter of the way round,
        // the normal points along positive x.
        const CVector3 normal = {std::sin(latitude) * std::sin(longitude), std::cos(latitude),
                                 -std::sin(latitude) * std::cos(longitude)};
        // The tangent is the direction in which the longitude grows, and so u. The texture repeats
        // 4 times around and twice from pole to pole; the first and last columns share a place but
        // have u of 0 and 4.
        return TestCorner{.position = normal,
                          .normal = normal,
                          .tangent = {std::cos(longitude), 0, std::sin(longitude)},
                          .uv = {u * 4, v * 2}};
    };
    TestMesh mesh;
    for (int row = 0; row < segments / 2; ++row)
        for (int column = 0; column < segments; ++column)
            for (const auto& [x, y] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 0}, {1, 1}, {0, 1}})
                mesh.push_back(corner(column + x, row + y));
    return mesh;
}

// A material with the faces that it covers, as an effect sees them.
class TestSurface final : public renderer::CEffectParameters,
                          public renderer::CEffectRenderData,
                          public renderer::IMaterialRenderChunkView,
                          public renderer::IRenderChunkNormal,
                          public renderer::IRenderChunkSorted {
public:
    // The effect and the effects are kept by reference and must outlive the surface. The mesh is
    // copied, as enumFaces() needs the positions later.
    TestSurface(renderer::Effects& effects, renderer::CEffectImpl& effect, const TestMesh& mesh)
        : sceneImage(effects.core().internals().transparent()),
          effects_(effects),
          effect_(effect),
          mesh_(mesh),
          triangleCount_(static_cast<uint32_t>(mesh.size() / 3)) {
        // Must come first: the loop below makes one source for each texture that stands in the
        // parameters by then.
        effect.initParameterValues(*this, nullptr, effects.textures());
        for (const renderer::TexturePtr& texture : textures) sources_.push_back(texture->createInstance());
        makeVertices(mesh);
    }

    // Many things of one form have one buffer.
    void shareVertices(const TestSurface& other) { vertices_ = other.vertices_; }
    // And one material, which stays where it is.
    void shareMaterial(const TestSurface& other) { material_ = &other; }

    // Values of the draw
    void place(const renderer::CViewRenderInfo& view) {
        // The product is stored, not worked out on request, so getWorldViewProjection() tells of
        // the last call here even if world has changed since.
        transform_ = multiplyMatrix4(expandAffineMatrix(world), view.viewProjection);
    }
    CMatrix world;
    ColorRGB lighting;
    // Declared before effects_ and so initialised before it, which is why the constructor reads
    // its argument here and not the member.
    IDirect3DBaseTexture9* sceneImage;
    Fog fog = {0, nullptr};
    // getSceneView() dereferences this without a check.
    renderer::IEffectSceneView* scene = nullptr;

    // CEffectParameters
    renderer::Textures& getTextures() const override { return effects_.textures(); }
    renderer::CEffectImpl* getEffect() const override { return &effect_; }
    Transform getTransformProvider() override { return transform; }
    Declaration getVertexDeclaration() override { return {layout_, 1}; }
    // Whatever is asked for, the answer is the plain grey texture, so no scene has to be rendered
    // first.
    IDirect3DBaseTexture9* getSceneRenderTexture(uint32_t, uint32_t, IMaterialRenderChunkView&) override {
        return effects_.core().internals().grey();
    }
    Transform transform;

    // CEffectRenderData
    std::string getName() const override { return "test"; }
    IRenderChunkNormal* getNormalChunk() override { return this; }
    renderer::IRenderChunkSorted* getSortedChunk() override { return this; }
    // The slot may belong to another surface after shareMaterial(), which must then outlive this
    // one. The index is not checked.
    const renderer::TextureSourcePtr* getTextureSlot(uint32_t parameter) override {
        return &material_->sources_[parameter];
    }
    LightmapPage getLightmapPage(uint32_t, const renderer::LightInput&) override { return {}; }
    renderer::CVertexBuffer* getVertexLighting(uint32_t, const renderer::LightInput&) override { return nullptr; }
    IDirect3DVertexBuffer9* getDefaultLightmapCoords() override { return nullptr; }
    // Draws the whole mesh whatever the box is, and counts it in the view like an ordinary draw.
    void drawShadowFaces(IMaterialRenderChunkView*, renderer::CViewRenderInfo& view, const CObb3D&) override {
        draw(*this, view, nullptr);
    }

    // IMaterialRenderChunkView
    renderer::IEffectSceneView& getSceneView() override { return *scene; }
    bool getWorldMatrix(CMatrix* matrix) override {
        *matrix = world;
        // Tells the caller that the matrix was filled in.
        return true;
    }
    const CMatrix4& getWorldViewProjection() override { return transform_; }
    ColorRGB getLightingColor() override { return lighting; }
    IDirect3DBaseTexture9* getSceneImage() override { return sceneImage; }
    bool mayHaveShadows(const CObb3D&) override { return true; }
    Fog getFog() override { return fog; }

    // IRenderChunkNormal
    void draw(IMaterialRenderChunkView&, renderer::CViewRenderInfo& view, const renderer::CGeomClipper*) override {
        // The declaration, shaders and constants must be set by the caller; only the stream is
        // bound here. The clipper is ignored and all triangles are drawn.
        IDirect3DDevice9& device = *effects_.core().device();
        device.SetStreamSource(0, vertices_->get(), 0, stride_);
        device.DrawPrimitive(D3DPT_TRIANGLELIST, 0, triangleCount_);
        ++view.draws;
        view.triangles += triangleCount_;
    }

    // IRenderChunkSorted
    void enumFaces(IMaterialRenderChunkView&, renderer::IFacesCallback& callback) override {
        // Corner numbers have 16 bits, so a mesh for sorted drawing may have at most 65535
        // corners. makeSphere() stays below that up to 147 segments.
        for (uint16_t first = 0; first < mesh_.size(); first += 3) {
            const uint16_t corners[] = {first, static_cast<uint16_t>(first + 1), static_cast<uint16_t>(first + 2)};
            // The mean of the three corners, in the mesh's own space: world is not applied.
            const CVector3 center =
                (mesh_[first].position + mesh_[first + 1].position + mesh_[first + 2].position) / 3.0f;
            callback.addTriangles(1, corners, &center);
        }
    }
    // The caller must have bound an index buffer with the numbers that enumFaces() gave out; first
    // is a position in that buffer, and count is in triangles.
    void drawFaces(IMaterialRenderChunkView&, renderer::CViewRenderInfo& view, uint32_t first,
                   uint32_t count) override {
        IDirect3DDevice9& device = *effects_.core().device();
        device.SetStreamSource(0, vertices_->get(), 0, stride_);
        // The range covers the whole mesh, because sorted triangles can refer to corners anywhere
        // in it.
        device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, static_cast<UINT>(mesh_.size()), first, count);
        ++view.draws;
        view.triangles += count;
    }

protected:
    void onBoolChanged(uint32_t) override {}
    void onLongChanged(uint32_t) override {}
    void onFloatChanged(uint32_t) override {}
    void onVectorChanged(uint32_t) override {}
    // Sources and textures are paired by index, so a replaced texture needs a new source in the
    // same place.
    void onTextureChanged(uint32_t index) override { sources_[index] = textures[index]->createInstance(); }

private:
    // The position, then what the effect reads. Every vertex follows its first bone.
    void makeVertices(const TestMesh& mesh) {
        using renderer::CStreamDescriptor;
        // The offsets here must match the order and sizes of the bytes appended below: 12 for the
        // position, 4 for the bone indices and 4 for the weights, which makes the first free
        // offset 20.
        renderer::CVertexDeclarationDesc layout;
        layout.addElement(0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
        layout.addElement(12, D3DDECLTYPE_UBYTE4, D3DDECLUSAGE_BLENDINDICES, 0);
        layout.addElement(16, D3DDECLTYPE_UBYTE4N, D3DDECLUSAGE_BLENDWEIGHT, 0);
        stride_ = 20;
        CStreamDescriptor::UsageCounters usages;
        for (const uint32_t stream : effect_.getOutputStreams()) {
            const auto descriptor = CStreamDescriptor::createById(stream);
            // Each stream starts where the one before ended; the stride is complete only after the
            // last.
            descriptor->addToDeclaration(layout, static_cast<uint16_t>(stride_), usages);
            stride_ += descriptor->getRenderSize();
        }
        layout_ = effects_.core().vertexDeclarations().getDeclaration(layout);

        std::string bytes;
        const auto add = [&](const auto& value) { bytes.append(reinterpret_cast<const char*>(&value), sizeof value); };
        for (const TestCorner& corner : mesh) {
            add(corner.position);
            add(uint32_t(0));
            // In little-endian order the first byte is 255 and the rest are 0, which UBYTE4N reads
            // as weights of 1, 0, 0 and 0.
            add(uint32_t(255));
            // The same streams in the same order as in the layout, or the shader would read the
            // wrong bytes.
            for (const uint32_t stream : effect_.getOutputStreams()) {
                // Tested from the highest range of numbers down. A bump stream is also at least
                // firstUV, so it takes the coordinates and then adds the tangent.
                if (stream >= CStreamDescriptor::firstColor) {
                    add(D3DCOLOR(0xFF80C0FF));
                } else if (stream >= CStreamDescriptor::firstUV) {
                    add(corner.uv);
                    if (stream >= CStreamDescriptor::firstBump) add(renderer::packVector(corner.tangent, 255));
                } else {
                    add(renderer::packVector(corner.normal));
                }
            }
        }
        vertices_ = effects_.core().vertexBuffers().createStaticOrThrow(static_cast<uint32_t>(bytes.size()), true);
        std::memcpy(vertices_->lock(), bytes.data(), bytes.size());
        vertices_->unlock();
    }

    renderer::Effects& effects_;
    renderer::CEffectImpl& effect_;
    TestMesh mesh_;
    uint32_t triangleCount_;
    std::vector<renderer::TextureSourcePtr> sources_;
    // Points to this very object until shareMaterial() is called.
    const TestSurface* material_ = this;
    uint32_t stride_ = 0;
    renderer::VDeclManager::Reference layout_;
    // After shareVertices() several surfaces hold it, while stride_ and triangleCount_ remain
    // their own. The other surface must therefore have the same mesh size and vertex layout.
    std::shared_ptr<renderer::CVertexBuffer> vertices_;
    CMatrix4 transform_;
};
