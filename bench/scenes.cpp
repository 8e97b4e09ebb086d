/*
 * Times frames of a scene full of boxes, once against bare OpenGL calls that draw the same boxes
 * and once against a scene that holds just the visible ones. placeInView and placeBehind lay out
 * the boxes, and BoxScene renders them and checks the number of draws. PlainBoxes takes the matrix
 * of the scene's own camera and does its preparation in the constructor, so that frame() is left
 * with little but draws. Both kinds of frame wait for the device before they return.
 */
#include "benchhost.h"
#include "crates.h"
#include "device/opengl/context.h"
#include "figure.h"
#include "foundation/math.h"
#include "norvane/camera.h"
#include "norvane/scene.h"

#include <epoxy/gl.h>

#include <cstring>

// What a scene costs beside the drawing: it finds what is in view, sorts it, and sets the device.

namespace {

using namespace renderer;

constexpr uint32_t width = 640, height = 480;
constexpr size_t materialCount = Crates::materialCount;

// Side by side in the view, or one after another behind the camera.
CVector3 placeInView(size_t i) {
    // With a hundred columns, 5000 boxes fill 50 rows centred on x = y = 0. Box 250 has column 50
    // and row 2 and stands at (0.5, -22.5, 100) * 1.7 = (0.85, -38.25, 170).
    constexpr float spacing = 1.7f;
    return CVector3{static_cast<float>(i % 100) - 49.5f, static_cast<float>(i / 100) - 24.5f, 100} * spacing;
}
CVector3 placeBehind(size_t i) {
    // The offset is added after the scaling: the first 5000 stand at z = 170 - 250 = -80, and each
    // further 5000 another 2 behind. Box 12000 gets -84.
    return placeInView(i % 5000) + CVector3{0, 0, -250.0f - 2 * static_cast<float>(i / 5000)};
}

struct BoxScene {
    BoxScene(IRenderer& renderer, size_t seen)
        : renderer(renderer),
          seen(seen),
          scene(renderer.createScene()),
          view(scene->createView(renderer.getPrimarySurface(), nullptr, nullptr)) {
        scene->setAmbientColor({1, 1, 1});
        view->setShadowMode(ShadowMode::off);
    }

    void render() {
        renderer.beginScene();
        SCENE_RENDER_STAT statistics;
        view->render({}, nullptr, false, &statistics);
        finish(*static_cast<CRenderer&>(renderer).core().device());
        renderer.endScene();
        // Each box in view has to come to one draw; with another count the two sides of a figure
        // would be timed for different work. The check follows endScene, so the frame is closed
        // when it throws.
        if (statistics.draws != seen)
            throw std::runtime_error("not all boxes were drawn, or too many: " + std::to_string(statistics.draws));
    }

    IRenderer& renderer;
    size_t seen;
    ReleasePtr<IScene> scene;
    ReleasePtr<ISceneView> view;
};

constexpr size_t vertexCount = 24, indexCount = 36;
struct Vertex {
    CVector3 position;
    D3DCOLOR normal;
    CVector2 texCoords;
};
struct Mesh {
    std::array<Vertex, vertexCount> vertices;
    std::array<uint16_t, indexCount> indices;
};

Mesh makeMesh() {
    Mesh mesh;
    size_t vertex = 0, index = 0;
    for (size_t axis = 0; axis < 3; ++axis) {
        for (const float side : {-1.0f, 1.0f}) {
            const size_t first = vertex;
            for (const auto& [u, v] : {CVector2{-1, -1}, {1, -1}, {-1, 1}, {1, 1}}) {
                CVector3 position;
                position[axis] = side;
                // Turning u over on the negative sides keeps the same sense of rotation, seen from
                // outside, on all six faces. The culling set in createTarget relies on it.
                position[(axis + 1) % 3] = side * u;
                position[(axis + 2) % 3] = v;
                // Shrinks the cube from -1 to 1 to the size of a crate and lifts it by half an
                // edge, so the origin lies in the middle of its bottom.
                position = position * (Crates::edge / 2) + CVector3{0, Crates::edge / 2, 0};
                mesh.vertices[vertex++] = {position, 0, {(u + 1) / 2, (v + 1) / 2}};
            }
            for (const size_t corner : {0, 1, 2, 2, 1, 3})
                mesh.indices[index++] = static_cast<uint16_t>(first + corner);
        }
    }
    return mesh;
}

// The same boxes by a program that does nothing else: it has its matrices ready, in the order in which they are drawn.
// Its shaders do what those of the crates do: a texture, the ambient light, and the shadows that lie on the screen.
class PlainBoxes {
public:
    PlainBoxes(size_t count, const CMatrix4& viewProjection) : context_(device::opengl::Context::create()) {
        if (!context_) throw std::runtime_error("no OpenGL");
        for (size_t material = 0; material < materialCount; ++material) {
            // Gathers the boxes by material: material 1 takes box 1, then 1 + materialCount, and
            // so on. The count has to be a multiple of materialCount, because frame() finds the
            // texture by cutting the matrices into equal groups.
            for (size_t i = material; i < count; i += materialCount) {
                const CMatrix4 world = expandAffineMatrix(Crates::worldAt(placeInView(i)));
                // The vertex shader takes the dot product of the position with each column of this
                // product. Transposed, the columns lie one after another, as the four vec4 of the
                // uniform block.
                matrices_.push_back(transposeMatrix4(multiplyMatrix4(world, viewProjection)));
            }
        }
        const device::opengl::Context::Turn turn(*context_);
        createProgram();
        createMesh();
        createTarget();
        // 512 halves nine times down to 1, which makes ten levels.
        constexpr GLsizei edge = 512, levels = 10;
        glCreateTextures(GL_TEXTURE_2D, materialCount, textures_);
        for (const GLuint texture : textures_) createTexture(texture, edge, levels, 0xFF);
        GLuint shadow;
        glCreateTextures(GL_TEXTURE_2D, 1, &shadow);
        // A single texel with alpha 0: the fragment shader still pays for reading it, but lit -
        // lit * 0 leaves the colour as it was.
        createTexture(shadow, 1, 1, 0);
        glBindTextureUnit(1, shadow);
    }

    void frame() {
        const device::opengl::Context::Turn turn(*context_);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        const size_t each = matrices_.size() / materialCount;
        for (size_t i = 0; i < matrices_.size(); ++i) {
            if (i % each == 0) glBindTextureUnit(0, textures_[i / each]);
            // Overwrites the matrix at the start of the buffer; the ambient colour behind it stays
            // as createMesh wrote it.
            glNamedBufferSubData(constants_, 0, sizeof matrices_[i], &matrices_[i]);
            glDrawElements(GL_TRIANGLES, indexCount, GL_UNSIGNED_SHORT, nullptr);
        }
        // The fence is signalled once the GPU has completed the draws before it. The flush bit in
        // the wait makes sure that the fence is sent off; without it the loop could turn for ever.
        const GLsync done = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        while (glClientWaitSync(done, GL_SYNC_FLUSH_COMMANDS_BIT, 0) == GL_TIMEOUT_EXPIRED) {
        }
        glDeleteSync(done);
    }

private:
    static void createProgram() {
        // The vertex text comes first, as the comparison below gives 0 for that stage. Its screen
        // value, divided by w in the fragment shader, maps -1 to 1 onto texture coordinates from 0
        // to 1, so the middle of the picture reads the shadow at 0.5.
        constexpr const char* texts[] = {
            R"(#version 450
layout(std140, binding = 0) uniform Constants { vec4 column[4]; vec4 ambient; };
layout(location = 0) in vec4 position;
layout(location = 1) in vec2 texCoords;
out vec2 place;
out vec3 light;
out vec4 screen;
void main() {
    gl_Position = vec4(dot(position, column[0]), dot(position, column[1]), dot(position, column[2]),
                       dot(position, column[3]));
    place = texCoords;
    light = ambient.rgb;
    screen = vec4((gl_Position.xy + gl_Position.w) * 0.5, gl_Position.ww);
})",
            R"(#version 450
layout(binding = 0) uniform sampler2D picture;
layout(binding = 1) uniform sampler2D shadow;
in vec2 place;
in vec3 light;
in vec4 screen;
out vec4 color;
void main() {
    vec3 lit = texture(picture, place).rgb * light;
    color = vec4(lit - lit * texture(shadow, screen.xy / screen.w).a, 1);
})"};
        const GLuint program = glCreateProgram();
        for (const GLenum stage : {GL_VERTEX_SHADER, GL_FRAGMENT_SHADER}) {
            const GLuint shader = glCreateShader(stage);
            glShaderSource(shader, 1, &texts[stage == GL_FRAGMENT_SHADER], nullptr);
            glCompileShader(shader);
            glAttachShader(program, shader);
            // Marks the shader for deletion; it lives on as long as it is attached to the program.
            glDeleteShader(shader);
        }
        glLinkProgram(program);
        GLint linked = 0;
        glGetProgramiv(program, GL_LINK_STATUS, &linked);
        // A shader that does not compile ends here too, since the program cannot link with it.
        if (!linked) throw std::runtime_error("the plain program does not link");
        glUseProgram(program);
    }

    static void createTexture(GLuint texture, GLsizei edge, GLsizei levels, uint8_t value) {
        const std::vector<uint8_t> texels(size_t{4} * edge * edge, value);
        glTextureStorage2D(texture, levels, GL_RGBA8, edge, edge);
        glTextureSubImage2D(texture, 0, 0, 0, edge, edge, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
        glGenerateTextureMipmap(texture);
        glTextureParameteri(texture, GL_TEXTURE_MIN_FILTER, levels > 1 ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR);
    }

    void createMesh() {
        const Mesh mesh = makeMesh();
        GLuint buffers[3], layout;
        glCreateBuffers(3, buffers);
        glNamedBufferData(buffers[0], sizeof mesh.vertices, mesh.vertices.data(), GL_STATIC_DRAW);
        glNamedBufferData(buffers[1], sizeof mesh.indices, mesh.indices.data(), GL_STATIC_DRAW);
        constants_ = buffers[2];
        constexpr ColorRGBA ambient = {1, 1, 1, 1};
        glNamedBufferData(constants_, sizeof(CMatrix4) + sizeof ambient, nullptr, GL_DYNAMIC_DRAW);
        glNamedBufferSubData(constants_, sizeof(CMatrix4), sizeof ambient, &ambient);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, constants_);
        glCreateVertexArrays(1, &layout);
        glBindVertexArray(layout);
        glBindVertexBuffer(0, buffers[0], 0, sizeof(Vertex));
        glVertexArrayElementBuffer(layout, buffers[1]);
        for (const GLuint attribute : {0U, 1U}) {
            glEnableVertexAttribArray(attribute);
            glVertexAttribBinding(attribute, 0);
        }
        // Three floats feed a vec4, and OpenGL fills in w = 1, which the translation in the matrix
        // needs. The normal is bound to no attribute.
        glVertexAttribFormat(0, 3, GL_FLOAT, GL_FALSE, 0);
        glVertexAttribFormat(1, 2, GL_FLOAT, GL_FALSE, offsetof(Vertex, texCoords));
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
        // Takes clip depth from 0 to 1, as Direct3D matrices give it, instead of OpenGL's default
        // from -1 to 1.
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
    const Crates crates(*renderer);
    BoxScene boxes(*renderer, count);
    for (size_t i = 0; i < count; ++i) boxes.scene->addGeometry(crates.create(placeInView(i), i % materialCount));
    CMatrix4 viewProjection;
    boxes.view->getCamera()->getViewProjection(&viewProjection);
    PlainBoxes plain(count, viewProjection);
    // One frame of each goes before the timing; the scene's frame also throws here if it does not
    // draw all 5000 boxes.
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
    const Crates crates(*renderer);
    BoxScene all(*renderer, seen), alone(*renderer, seen);
    for (size_t i = 0; i < count; ++i) {
        const size_t stride = count / seen;
        const bool isSeen = i % stride == 0;
        // With a stride of 20, box 40 goes to place 40 / 20 * 5 = 10. The seen boxes thus take
        // every fifth place up to 4995 and spread over the whole grid, while the others go behind
        // the camera.
        const CVector3 place = isSeen ? placeInView(i / stride * 5) : placeBehind(i);
        all.scene->addGeometry(crates.create(place, i % materialCount));
        // Gets the same place and material as its twin, so the scenes differ by the 19,000 boxes
        // out of view.
        if (isSeen) alone.scene->addGeometry(crates.create(place, i % materialCount));
    }
    all.render();
    alone.render();
    return bench::ratio([&] { all.render(); }, [&] { alone.render(); }, 31);
}
