#include "benchhost.h"
#include "device/opengl/context.h"
#include "figure.h"
#include "scene/geometrybase.h"
#include "scene/rootsceneview.h"
#include "scene/visibilityobjects.h"

#include <epoxy/gl.h>

#include <cstring>

// What a scene costs beside the drawing: it finds what is in view, sorts it, and sets the device.

namespace {

using namespace renderer;

constexpr uint32_t width = 640, height = 480;
constexpr size_t materialCount = 20;

struct Vertex {
    CVector3 position;
    CVector2 texCoords;
};

constexpr size_t vertexCount = 24, indexCount = 36;
struct Mesh {
    std::array<Vertex, vertexCount> vertices;
    std::array<uint16_t, indexCount> indices;
};

constexpr CAabb3D boxShape = {{}, {0.3f, 0.3f, 0.3f}};

Mesh makeMesh() {
    Mesh mesh;
    size_t vertex = 0, index = 0;
    for (size_t axis = 0; axis < 3; ++axis) {
        for (const float side : {-1.0f, 1.0f}) {
            const size_t first = vertex;
            for (const auto& [u, v] : {CVector2{-1, -1}, {1, -1}, {-1, 1}, {1, 1}}) {
                CVector3 position;
                position[axis] = side * boxShape.extents.x;
                position[(axis + 1) % 3] = side * u * boxShape.extents.x;
                position[(axis + 2) % 3] = v * boxShape.extents.x;
                mesh.vertices[vertex++] = {position, {(u + 1) / 2, (v + 1) / 2}};
            }
            for (const size_t corner : {0, 1, 2, 2, 1, 3})
                mesh.indices[index++] = static_cast<uint16_t>(first + corner);
        }
    }
    return mesh;
}

// All materials have the same shaders, and a texture each.
D3DCOLOR colorOf(size_t material) {
    return 0xFF004080 + static_cast<D3DCOLOR>(material << 19);
}

// What the boxes of a scene are drawn with.
struct Resources {
    explicit Resources(Core& core) : core(core) {
        const Mesh mesh = makeMesh();
        vertices = core.vertexBuffers().createStaticOrThrow(sizeof mesh.vertices, true);
        std::memcpy(vertices->lock(), mesh.vertices.data(), sizeof mesh.vertices);
        vertices->unlock();
        indices = core.indexBuffers().createStaticOrThrow(sizeof mesh.indices, true);
        std::memcpy(indices->lock(), mesh.indices.data(), sizeof mesh.indices);
        indices->unlock();
        for (size_t material = 0; material < materialCount; ++material) {
            ComPtr<IDirect3DTexture9> texture;
            core.device()->CreateTexture(1, 1, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture.put(), nullptr);
            D3DLOCKED_RECT locked;
            texture->LockRect(0, &locked, nullptr, 0);
            *static_cast<D3DCOLOR*>(locked.pBits) = colorOf(material);
            texture->UnlockRect(0);
            materials[material] = keys.get({.vertexShader = ComPtr(core.internals().simpleTransformTexture()),
                                            .pixelShader = ComPtr(core.internals().textureColor()),
                                            .textures = {ComPtr<IDirect3DBaseTexture9>(texture.get())}});
        }
    }

    Core& core;
    std::shared_ptr<CVertexBuffer> vertices;
    std::shared_ptr<CIndexBuffer> indices;
    RenderKeys keys{core};
    std::array<RenderKeyPtr, materialCount> materials;
};

// A geometry of its own, which does for each view and frame what all geometries do.
class StandingBox final : public CGeometryBase<IGeometry> {
public:
    StandingBox(Resources& resources, const CVector3& place, size_t material)
        : CGeometryBase(0), resources_(resources), key_(resources.materials[material]) {
        world_.rows[3] = place;
    }

    std::unique_ptr<CGeometryView> createView(CSceneView& view) override { return std::make_unique<View>(view, *this); }
    void sceneChanged(CScene*) override {
        visibility_.reset();
        entity_.reset();
        if (!scene()) return;
        entity_ = std::make_unique<CGeomEntity>(*scene(), transformAabbToObb(world_, boxShape));
        visibility_ = std::make_unique<CVisObjBox>(*entity_, true);
    }

private:
    struct View final : CGeometryView, IRenderChunkView, IRenderNormalCallback {
        View(CSceneView& view, StandingBox& box) : CGeometryView(view), box(box) {}

        CGeometryImpl& getGeometry() override { return box; }
        void render(CScenePassQueue& queue, CViewRenderInfo&) override {
            if (box.visibility_->isVisible(sceneView()))
                queue.bucket(CScenePassQueue::opaque).addItem(box.key_, box.world_.rows[3], *this, *this);
        }
        void draw(IRenderChunkView&, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) override {
            Resources& resources = box.resources_;
            IDirect3DDevice9& device = *resources.core.device();
            setVertexShaderMatrix(device, multiplyMatrix4(expandAffineMatrix(box.world_), view.viewProjection));
            device.SetFVF(D3DFVF_XYZ | D3DFVF_TEX1);
            device.SetStreamSource(0, resources.vertices->get(), 0, sizeof(Vertex));
            device.SetIndices(resources.indices->get());
            device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, vertexCount, 0, indexCount / 3);
            ++view.draws;
            view.triangles += indexCount / 3;
        }
        IEffectSceneView& getSceneView() override { return sceneView(); }
        bool getWorldMatrix(CMatrix* matrix) override {
            *matrix = box.world_;
            return true;
        }

        StandingBox& box;
    };

    Resources& resources_;
    RenderKeyPtr key_;
    CMatrix world_;
    std::unique_ptr<CGeomEntity> entity_;
    std::unique_ptr<CVisObjBox> visibility_;
};

// Side by side in the view, or one after another behind the camera.
CVector3 placeInView(size_t i) {
    return {static_cast<float>(i % 100) - 49.5f, static_cast<float>(i / 100) - 24.5f, 100};
}
CVector3 placeBehind(size_t i) {
    return placeInView(i % 5000) + CVector3{0, 0, -150.0f - static_cast<float>(i / 5000)};
}

struct BoxScene {
    BoxScene(IRenderer& renderer, size_t seen)
        : renderer(renderer),
          seen(seen),
          resources(static_cast<CRenderer&>(renderer).core()),
          scene(renderer.createScene()),
          view(scene->createView(renderer.getPrimarySurface(), nullptr, nullptr)) {}

    void add(const CVector3& place, size_t material) {
        scene->addGeometry(static_cast<IGeometry*>(new StandingBox(resources, place, material)));  // the scene ends it
    }
    void render() {
        renderer.beginScene();
        SCENE_RENDER_STAT statistics;
        view->render({}, nullptr, false, &statistics);
        renderer.endScene();
        finish(*resources.core.device());
        if (statistics.draws != seen) throw std::runtime_error("not all boxes were drawn, or too many");
    }

    IRenderer& renderer;
    size_t seen;
    Resources resources;
    ReleasePtr<IScene> scene;
    ReleasePtr<ISceneView> view;
};

// The same boxes by a program that does nothing else: it has its matrices ready, in the order in which they are drawn.
class PlainBoxes {
public:
    PlainBoxes(size_t count, const CMatrix4& viewProjection) : context_(device::opengl::Context::create()) {
        if (!context_) throw std::runtime_error("no OpenGL");
        for (size_t material = 0; material < materialCount; ++material) {
            for (size_t i = material; i < count; i += materialCount) {
                CMatrix world;
                world.rows[3] = placeInView(i);
                matrices_.push_back(transposeMatrix4(multiplyMatrix4(expandAffineMatrix(world), viewProjection)));
            }
        }
        const device::opengl::Context::Turn turn(*context_);
        createProgram();
        createMesh();
        createTarget();
        glCreateTextures(GL_TEXTURE_2D, materialCount, textures_);
        for (size_t material = 0; material < materialCount; ++material) {
            const D3DCOLOR color = colorOf(material);
            glTextureStorage2D(textures_[material], 1, GL_RGBA8, 1, 1);
            glTextureSubImage2D(textures_[material], 0, 0, 0, 1, 1, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, &color);
        }
    }

    void frame() {
        const device::opengl::Context::Turn turn(*context_);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        const size_t each = matrices_.size() / materialCount;
        for (size_t i = 0; i < matrices_.size(); ++i) {
            if (i % each == 0) glBindTextureUnit(0, textures_[i / each]);
            glNamedBufferSubData(constants_, 0, sizeof matrices_[i], &matrices_[i]);
            glDrawElements(GL_TRIANGLES, indexCount, GL_UNSIGNED_SHORT, nullptr);
        }
        const GLsync done = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        while (glClientWaitSync(done, GL_SYNC_FLUSH_COMMANDS_BIT, 0) == GL_TIMEOUT_EXPIRED) {
        }
        glDeleteSync(done);
    }

private:
    static void createProgram() {
        constexpr const char* texts[] = {
            R"(#version 450
layout(std140, binding = 0) uniform Matrix { vec4 column[4]; };
layout(location = 0) in vec4 position;
layout(location = 1) in vec2 texCoords;
out vec2 place;
void main() {
    gl_Position = vec4(dot(position, column[0]), dot(position, column[1]), dot(position, column[2]),
                       dot(position, column[3]));
    place = texCoords;
})",
            R"(#version 450
layout(binding = 0) uniform sampler2D picture;
in vec2 place;
out vec4 color;
void main() { color = texture(picture, place); })"};
        const GLuint program = glCreateProgram();
        for (const GLenum stage : {GL_VERTEX_SHADER, GL_FRAGMENT_SHADER}) {
            const GLuint shader = glCreateShader(stage);
            glShaderSource(shader, 1, &texts[stage == GL_FRAGMENT_SHADER], nullptr);
            glCompileShader(shader);
            glAttachShader(program, shader);
            glDeleteShader(shader);
        }
        glLinkProgram(program);
        GLint linked = 0;
        glGetProgramiv(program, GL_LINK_STATUS, &linked);
        if (!linked) throw std::runtime_error("the plain program does not link");
        glUseProgram(program);
    }

    void createMesh() {
        const Mesh mesh = makeMesh();
        GLuint buffers[3], layout;
        glCreateBuffers(3, buffers);
        glNamedBufferData(buffers[0], sizeof mesh.vertices, mesh.vertices.data(), GL_STATIC_DRAW);
        glNamedBufferData(buffers[1], sizeof mesh.indices, mesh.indices.data(), GL_STATIC_DRAW);
        constants_ = buffers[2];
        glNamedBufferData(constants_, sizeof(CMatrix4), nullptr, GL_DYNAMIC_DRAW);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, constants_);
        glCreateVertexArrays(1, &layout);
        glBindVertexArray(layout);
        glBindVertexBuffer(0, buffers[0], 0, sizeof(Vertex));
        glVertexArrayElementBuffer(layout, buffers[1]);
        for (const GLuint attribute : {0U, 1U}) {
            glEnableVertexAttribArray(attribute);
            glVertexAttribBinding(attribute, 0);
        }
        glVertexAttribFormat(0, 3, GL_FLOAT, GL_FALSE, 0);
        glVertexAttribFormat(1, 2, GL_FLOAT, GL_FALSE, sizeof(CVector3));
    }

    static void createTarget() {
        GLuint color, depth, framebuffer;
        glCreateTextures(GL_TEXTURE_2D, 1, &color);
        glTextureStorage2D(color, 1, GL_RGBA8, width, height);
        glCreateRenderbuffers(1, &depth);
        glNamedRenderbufferStorage(depth, GL_DEPTH24_STENCIL8, width, height);
        glCreateFramebuffers(1, &framebuffer);
        glNamedFramebufferTexture(framebuffer, GL_COLOR_ATTACHMENT0, color, 0);
        glNamedFramebufferRenderbuffer(framebuffer, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, depth);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glViewport(0, 0, width, height);
        glClipControl(GL_LOWER_LEFT, GL_ZERO_TO_ONE);
        glEnable(GL_DEPTH_TEST);
        glEnable(GL_CULL_FACE);
        glFrontFace(GL_CW);
    }

    std::unique_ptr<device::opengl::Context> context_;
    std::vector<CMatrix4> matrices_;
    GLuint textures_[materialCount];
    GLuint constants_;
};

}  // namespace

FIGURE("scene.boxes", 1.4) {
    constexpr size_t count = 5000;
    BenchHost host;
    const auto renderer = host.open(width, height);
    BoxScene boxes(*renderer, count);
    for (size_t i = 0; i < count; ++i) boxes.add(placeInView(i), i % materialCount);
    CMatrix4 viewProjection;
    boxes.view->getCamera()->getViewProjection(&viewProjection);
    PlainBoxes plain(count, viewProjection);
    plain.frame();
    boxes.render();
    bench::remark("scene.boxes: a frame of plain OpenGL takes " +
                  std::to_string(bench::milliseconds([&] { plain.frame(); })) + " ms");
    return bench::ratio([&] { boxes.render(); }, [&] { plain.frame(); }, 31);
}

// Of 20,000 boxes a thousand are in view, against these alone.
FIGURE("scene.culled", 1.5) {
    constexpr size_t seen = 1000, count = 20000;
    BenchHost host;
    const auto renderer = host.open(width, height);
    BoxScene all(*renderer, seen), alone(*renderer, seen);
    for (size_t i = 0; i < count; ++i) {
        const size_t stride = count / seen;
        const bool isSeen = i % stride == 0;
        const CVector3 place = isSeen ? placeInView(i / stride * 5) : placeBehind(i);
        all.add(place, i % materialCount);
        if (isSeen) alone.add(place, i % materialCount);
    }
    all.render();
    alone.render();
    return bench::ratio([&] { all.render(); }, [&] { alone.render(); }, 31);
}
