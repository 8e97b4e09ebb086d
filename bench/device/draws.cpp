/*
 * Draws the same 5,000 small boxes through a Direct3D 9 device and through OpenGL directly, and
 * gives the ratio of the times of a frame. Both sides prepare the same rectangle, an equal size of
 * target and 20 pairs of shaders with the same arithmetic in their constructors. Their frames then
 * take the same list of boxes and wait until the drawing is done. One figure uses a list that
 * changes shaders at every draw, the other a list sorted by them.
 */
#include "figure.h"

#include "device/opengl/context.h"

#include <comptr.h>
#include <d3d9.h>
#include <d3dx9.h>
#include <epoxy/gl.h>

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

// What a frame of many small draws costs, each with a place of its own, a colour and one of 20 pairs of shaders,
// against plain OpenGL that does just that and nothing else.
namespace {

constexpr int drawCount = 5000;
constexpr int pairCount = 20;
constexpr UINT width = 640, height = 480;

struct Vertex {
    float position[3];
    float texture[2];
};

constexpr Vertex vertices[] = {{{-1, -1, 0}, {0, 1}}, {{1, -1, 0}, {1, 1}}, {{-1, 1, 0}, {0, 0}}, {{1, 1, 0}, {1, 0}}};
// Both triangles run clockwise on the screen. Direct3D culls the other direction by default, and
// no cull mode is set here.
constexpr uint16_t triangles[] = {0, 2, 1, 1, 2, 3};

// One little rectangle: the rows of the matrix that places it, its colour and its shaders.
struct Box {
    // The translation stands in the last column, because the shaders take the dot product of the
    // position with each row.
    float matrix[4][4];
    float color[4];
    int pair;
};

// Each with another pair of shaders than the one before, and a colour of its own.
std::vector<Box> mixedBoxes() {
    std::vector<Box> all;
    for (int i = 0; i < drawCount; ++i) {
        // A grid of 100 columns and 50 rows that fills the view, from -0.99 to 0.99 across and
        // from -0.98 to 0.98 upwards. Its cells measure 0.02 x 0.04 and the boxes 0.016 x 0.03, so
        // they don't overlap.
        const float x = static_cast<float>(i % 100) / 50 - 0.99f, y = static_cast<float>(i / 100) / 25 - 0.98f;
        const float shade = static_cast<float>(i) / drawCount;
        all.push_back({{{0.008f, 0, 0, x}, {0, 0.015f, 0, y}, {0, 0, 1, 0.5f}, {0, 0, 0, 1}},
                       {shade, 1 - shade, 0.5f, 1},
                       i % pairCount});
    }
    return all;
}

// As a renderer draws them: those of one material, which is a colour and a pair of shaders, one after another.
std::vector<Box> sortedBoxes() {
    std::vector<Box> all = mixedBoxes();
    for (int i = 0; i < drawCount; ++i) {
        // Integer division makes 20 runs of 250 boxes: box 249 gets pair 0 and box 250 gets pair
        // 1. The multiplication has to come first, as i / drawCount alone would be 0 throughout.
        all[i].pair = i * pairCount / drawCount;
        // Comes from the pair, so the colour stays the same within a run too. The places remain
        // those of the mixed boxes.
        all[i].color[0] = static_cast<float>(all[i].pair) / pairCount;
        all[i].color[1] = 1 - all[i].color[0];
    }
    return all;
}

void check(HRESULT result) {
    if (FAILED(result)) throw std::runtime_error("a call of the device failed");
}

class WithDevice {
public:
    WithDevice() {
        const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
        D3DPRESENT_PARAMETERS parameters{};
        parameters.BackBufferWidth = width;
        parameters.BackBufferHeight = height;
        parameters.Windowed = TRUE;
        parameters.SwapEffect = D3DSWAPEFFECT_COPY;
        check(direct3D->CreateDevice(0, D3DDEVTYPE_HAL, 0, 0, &parameters, device_.put()));
        check(device_->CreateVertexBuffer(sizeof vertices, 0, 0, D3DPOOL_MANAGED, vertexBuffer_.put(), nullptr));
        check(device_->CreateIndexBuffer(sizeof triangles, 0, D3DFMT_INDEX16, D3DPOOL_MANAGED, indexBuffer_.put(),
                                         nullptr));
        fill(vertexBuffer_, vertices, sizeof vertices);
        fill(indexBuffer_, triangles, sizeof triangles);
        check(device_->CreateQuery(D3DQUERYTYPE_EVENT, done_.put()));
        for (int i = 0; i < pairCount; ++i) {
            // Writes another constant into each pair, from 0.50 to 0.69, so that no two pairs are
            // the same shader.
            const std::string factor = "def c9, 0." + std::to_string(50 + i) + ", 1, 1, 1\n";
            check(device_->CreateVertexShader(
                tokens("vs_2_0\n" + factor +
                       "dcl_position v0\ndcl_texcoord v1\ndp4 oPos.x, v0, c0\ndp4 oPos.y, v0, c1\ndp4 oPos.z, v0, c2\n"
                       "dp4 oPos.w, v0, c3\nmul oT0, v1, c9\n"),
                vertexShaders_[i].put()));
            check(device_->CreatePixelShader(
                tokens("ps_2_0\n" + factor + "dcl t0\nmul r0, t0, c9\nadd r0, r0, c0\nmov oC0, r0\n"),
                pixelShaders_[i].put()));
        }
    }

    // Sets all that a draw depends on, as programs do that keep no account of it.
    void frame(const std::vector<Box>& all) {
        device_->BeginScene();
        device_->Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
        // Describes Vertex as it lies in memory, three floats of position and then one pair of
        // texture coordinates. The two must change together.
        device_->SetFVF(D3DFVF_XYZ | D3DFVF_TEX1);
        device_->SetStreamSource(0, vertexBuffer_.get(), 0, sizeof(Vertex));
        device_->SetIndices(indexBuffer_.get());
        for (const Box& box : all) {
            device_->SetVertexShader(vertexShaders_[box.pair].get());
            device_->SetPixelShader(pixelShaders_[box.pair].get());
            // The four rows go to c0 to c3, which the vertex shader reads. The colour goes to c0
            // of the pixel shader, which has registers of its own.
            device_->SetVertexShaderConstantF(0, box.matrix[0], 4);
            device_->SetPixelShaderConstantF(0, box.color, 1);
            device_->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 0, 2);
        }
        device_->EndScene();
        done_->Issue(D3DISSUE_END);
        // The query answers S_FALSE until the device has passed the end of the frame. The flush
        // makes sure that the waiting commands are sent at all.
        while (done_->GetData(nullptr, 0, D3DGETDATA_FLUSH) == S_FALSE) {
        }
    }

private:
    template <typename Buffer>
    static void fill(const ComPtr<Buffer>& buffer, const void* data, size_t size) {
        void* memory;
        check(buffer->Lock(0, 0, &memory, 0));
        std::copy_n(static_cast<const char*>(data), size, static_cast<char*>(memory));
        buffer->Unlock();
    }

    // The result points into assembled_, which the next call replaces, so it must be used up
    // before that. Creating a shader right away does so.
    const DWORD* tokens(const std::string& assembly) {
        check(D3DXAssembleShader(assembly.data(), static_cast<UINT>(assembly.size()), nullptr, nullptr, 0,
                                 assembled_.put(), nullptr));
        return static_cast<const DWORD*>(assembled_->GetBufferPointer());
    }

    ComPtr<IDirect3DDevice9> device_;
    ComPtr<ID3DXBuffer> assembled_;
    ComPtr<IDirect3DVertexBuffer9> vertexBuffer_;
    ComPtr<IDirect3DIndexBuffer9> indexBuffer_;
    ComPtr<IDirect3DQuery9> done_;
    ComPtr<IDirect3DVertexShader9> vertexShaders_[pairCount];
    ComPtr<IDirect3DPixelShader9> pixelShaders_[pairCount];
};

// Keeps its objects bound in a context of its own from construction on, so that frame need not
// bind the target, the layout or the buffers again.
class WithOpenGL {
public:
    WithOpenGL() : context_(device::opengl::Context::create()) {
        if (!context_) throw std::runtime_error("no OpenGL");
        // Calls of OpenGL act on the current context, so the turn has to last to the end of the
        // constructor. Each frame takes another one.
        const device::opengl::Context::Turn turn(*context_);
        for (int i = 0; i < pairCount; ++i) programs_[i] = link("0." + std::to_string(50 + i));
        GLuint names[4], target, framebuffer, layout;
        glCreateBuffers(4, names);
        glNamedBufferData(names[0], sizeof vertices, vertices, GL_STATIC_DRAW);
        glNamedBufferData(names[1], sizeof triangles, triangles, GL_STATIC_DRAW);
        glCreateVertexArrays(1, &layout);
        glBindVertexArray(layout);
        glBindVertexBuffer(0, names[0], 0, sizeof(Vertex));
        // The layout remembers the index buffer. That is why frame can draw with a null pointer,
        // which then means offset 0 in this buffer.
        glVertexArrayElementBuffer(layout, names[1]);
        for (const GLuint attribute : {0U, 1U}) {
            glEnableVertexAttribArray(attribute);
            glVertexAttribBinding(attribute, 0);
        }
        // Position lies at byte 0 and the texture coordinates at byte 12 of a vertex of 20 bytes.
        // The shader declares both as vec4, and OpenGL fills in a w of 1, which the translation
        // needs.
        glVertexAttribFormat(0, 3, GL_FLOAT, GL_FALSE, 0);
        glVertexAttribFormat(1, 2, GL_FLOAT, GL_FALSE, sizeof(Vertex::position));
        vertexConstants_ = names[2];
        pixelConstants_ = names[3];
        // 64 bytes for the rows and 16 for the colour. An array of vec4 is packed without gaps in
        // std140, so the fields of a Box can be copied as they are.
        glNamedBufferData(vertexConstants_, sizeof(Box::matrix), nullptr, GL_DYNAMIC_DRAW);
        glNamedBufferData(pixelConstants_, sizeof(Box::color), nullptr, GL_DYNAMIC_DRAW);
        // The numbers 0 and 1 are the bindings that the text of the shaders names.
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, vertexConstants_);
        glBindBufferBase(GL_UNIFORM_BUFFER, 1, pixelConstants_);
        glCreateTextures(GL_TEXTURE_2D, 1, &target);
        glTextureStorage2D(target, 1, GL_RGBA8, width, height);
        glCreateFramebuffers(1, &framebuffer);
        glNamedFramebufferTexture(framebuffer, GL_COLOR_ATTACHMENT0, target, 0);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glViewport(0, 0, width, height);
    }

    // Sets only what differs from the draw before.
    void frame(const std::vector<Box>& all) {
        const device::opengl::Context::Turn turn(*context_);
        glClear(GL_COLOR_BUFFER_BIT);
        // Null for the first box, which therefore sets everything, whatever the frame before has
        // left. Mixed boxes change program and colour 5,000 times a frame, sorted ones 20 times.
        const Box* before = nullptr;
        for (const Box& box : all) {
            if (!before || box.pair != before->pair) glUseProgram(programs_[box.pair]);
            // Needs no comparison, since no two boxes share a place.
            glNamedBufferSubData(vertexConstants_, 0, sizeof box.matrix, box.matrix);
            if (!before || !std::ranges::equal(box.color, before->color))
                glNamedBufferSubData(pixelConstants_, 0, sizeof box.color, box.color);
            glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr);
            before = &box;
        }
        // Stands behind the last draw, so it is signalled once the whole frame is done. The loop
        // asks with no timeout and flushes, much as the other side does with its query.
        const GLsync done = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        while (glClientWaitSync(done, GL_SYNC_FLUSH_COMMANDS_BIT, 0) == GL_TIMEOUT_EXPIRED) {
        }
        glDeleteSync(done);
    }

private:
    // Builds one pair with the arithmetic of the Direct3D shaders: a dot product for each row,
    // then the texture coordinates scaled by factor once in each stage, plus the colour.
    static GLuint link(const std::string& factor) {
        const std::string vertex =
            "#version 450\nlayout(std140, binding = 0) uniform Matrix { vec4 row[4]; };\n"
            "layout(location = 0) in vec4 position; layout(location = 1) in vec4 texture; out vec4 coordinates;\n"
            "void main() {\n"
            "    gl_Position = vec4(dot(position, row[0]), dot(position, row[1]), dot(position, row[2]), "
            "dot(position, row[3]));\n    coordinates = texture * vec4(" +
            factor + ", 1, 1, 1);\n}\n";
        const std::string pixel =
            "#version 450\nlayout(std140, binding = 1) uniform Color { vec4 color; };\n"
            "in vec4 coordinates; out vec4 target;\nvoid main() { target = coordinates * vec4(" +
            factor + ", 1, 1, 1) + color; }\n";
        const GLuint program = glCreateProgram();
        for (const auto& [stage, text] : {std::pair(GL_VERTEX_SHADER, &vertex), {GL_FRAGMENT_SHADER, &pixel}}) {
            const GLuint shader = glCreateShader(stage);
            const char* source = text->c_str();
            glShaderSource(shader, 1, &source, nullptr);
            glCompileShader(shader);
            glAttachShader(program, shader);
            // A shader that is attached is just marked here and goes when its program does.
            glDeleteShader(shader);
        }
        glLinkProgram(program);
        GLint linked = 0;
        glGetProgramiv(program, GL_LINK_STATUS, &linked);
        // A shader that failed to compile makes the linking fail as well, so this one check covers
        // both.
        if (!linked) throw std::runtime_error("the plain program does not link");
        return program;
    }

    std::unique_ptr<device::opengl::Context> context_;
    GLuint programs_[pairCount];
    GLuint vertexConstants_, pixelConstants_;
};

// Keeps both sides alive together and also tells the time of plain OpenGL, since the ratio alone
// doesn't show how large it is.
double againstOpenGL(const std::string& name, const std::vector<Box>& all) {
    WithDevice device;
    WithOpenGL plain;
    const double milliseconds = bench::milliseconds([&] { plain.frame(all); });
    bench::remark(name + ": a frame of plain OpenGL takes " + std::to_string(milliseconds) + " ms");
    return bench::ratio([&] { device.frame(all); }, [&] { plain.frame(all); });
}

}  // namespace

FIGURE("device.draws", 1.25) {
    return againstOpenGL("device.draws", mixedBoxes());
}

FIGURE("device.sorteddraws", 1.25) {
    return againstOpenGL("device.sorteddraws", sortedBoxes());
}
