/*
 * Carries out the work of a Direct3D 9 device in OpenGL. A draw first brings OpenGL up to date
 * with `state.changes` from the device and with `changes_`, where the driver notes what its own
 * calls have disturbed; then it sends the shader constants and makes the call. Copies, fills and
 * clears go past that state, so `open` lifts it and has it applied again before the next draw. A
 * picture reaches its window by a blit on the graphics card, or is read back into the presenter's
 * memory. Work on OpenGL is held together by counted turns of one context.
 */
#include "device/opengl/driver.h"

#include "device/image.h"
#include "device/opengl/framebuffers.h"
#include "device/opengl/inputs.h"
#include "device/opengl/programs.h"
#include "device/opengl/resources.h"
#include "device/opengl/settings.h"
#include "device/opengl/windowsurfaces.h"
#include "device/presenter.h"
#include "image/pixelformat.h"

#include <system.h>

#include <cstddef>
#include <span>

namespace device::opengl {

namespace {

constexpr float opaqueBlack[4] = {0, 0, 0, 1};

// The table is indexed by Direct3D's own values, which run from 1 to 6, so entry 0 is only filler.
// D3DPT_LINESTRIP is 3 and gives GL_LINE_STRIP. Nothing checks the range here.
GLenum primitiveMode(D3DPRIMITIVETYPE type) {
    constexpr GLenum modes[] = {GL_POINTS,    GL_POINTS,         GL_LINES,       GL_LINE_STRIP,
                                GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN};
    return modes[type];
}

// The fourth character tells where a read takes its alpha from: '1' is the constant one, which
// means that the format has no alpha of its own.
bool hasAlpha(const Surface& surface) {
    return surface.format().reads[3] != '1';
}

// A D3DCOLOR is 0xAARRGGBB: 0x80FF0000 becomes 1, 0, 0 and about 0.5. Where the format has no
// alpha the given one is dropped for 1, as the image in OpenGL may still hold an alpha that
// blending would see.
void setColor(float (&color)[4], D3DCOLOR value, const Surface& surface) {
    color[0] = static_cast<float>(value >> 16 & 0xFF) / 255;
    color[1] = static_cast<float>(value >> 8 & 0xFF) / 255;
    color[2] = static_cast<float>(value & 0xFF) / 255;
    color[3] = hasAlpha(surface) ? static_cast<float>(value >> 24) / 255 : 1;
}

// The ramp has 16 bits for each entry, of which the upper eight are kept: 0x8000 becomes 0x80. The
// fourth byte of each pixel stays as it is, and the size of `pixels` must be a multiple of four.
void applyGamma(std::span<uint8_t> pixels, const D3DGAMMARAMP& ramp) {
    uint8_t values[3][256];  // in the order of a pixel's bytes
    for (int i = 0; i < 256; ++i) {
        values[0][i] = static_cast<uint8_t>(ramp.blue[i] >> 8);
        values[1][i] = static_cast<uint8_t>(ramp.green[i] >> 8);
        values[2][i] = static_cast<uint8_t>(ramp.red[i] >> 8);
    }
    for (size_t pixel = 0; pixel < pixels.size(); pixel += 4) {
        for (size_t i = 0; i < 3; ++i) pixels[pixel + i] = values[i][pixels[pixel + i]];
    }
}

// A depth buffer that is smaller than the target would cut it off, and one with other samples cannot be used at all:
// drawing goes on without.
const Surface* usableDepth(const State& state) {
    const Surface* depth = state.depthStencil.get();
    if (!depth) return nullptr;
    const ImageShape& color = state.target->shape();
    // A larger one will do: 1024 by 768 serves a target of 800 by 600, since OpenGL draws within
    // the area that all attachments share.
    const bool usable = depth->shape().width >= color.width && depth->shape().height >= color.height &&
                        depth->shape().quality == color.quality;
    return usable ? depth : nullptr;
}

// The registers of one stage as a uniform buffer. No more than the program can read is bound: the software renderer
// copies all of it for each draw. It finds them at a fixed place, and only what changed is sent.
//
// A graphics card still reads there for earlier draws, and would have to finish them first. It finds all that the
// program can read at a new place.
class ConstantBuffer {
public:
    // With a graphics card there are 4 MiB to move through, otherwise just room for one set of
    // registers. `moves_` is declared before `size_` and so has its value when this reads it.
    ConstantBuffer(GLuint binding, GLsizeiptr size) : binding_(binding), size_(moves_ ? 4 << 20 : size) {
        gl::CreateBuffers(1, &name_);
        gl::NamedBufferData(name_, size_, nullptr, GL_DYNAMIC_DRAW);
    }
    ~ConstantBuffer() { gl::DeleteBuffers(1, &name_); }

    // `floatsRead` counts the float registers that the program reads. The range bound is what lies
    // before the floats and those registers, at least one of them even for a program that reads
    // none.
    template <typename Registers>
    void send(Constants<Registers>& constants, UINT floatsRead) {
        constexpr size_t floatsOffset = offsetof(Registers, floats);
        constexpr size_t floatSize = sizeof(constants.registers.floats[0]);
        const auto size = static_cast<GLsizeiptr>(floatsOffset + std::max(floatsRead, 1U) * floatSize);
        const UINT first = constants.firstChanged;
        // With registers 4 to 19 changed and a program that reads 10, `first` is 4 and `end` is
        // 10: six registers count as changed for this draw.
        const UINT end = std::min(constants.endChanged, floatsRead);
        if (moves_) {
            if (bound_ == floatsRead && !constants.othersChanged && first >= end) return;
            // The new place holds nothing from earlier draws, so the whole range goes there even
            // if a single register changed.
            sendToNextPlace(&constants.registers, size);
        } else {
            // The place stays at 0 here, so another binding is needed only when the length
            // differs. Data sent below reaches the bound range without one.
            if (bound_ != floatsRead) gl::BindBufferRange(GL_UNIFORM_BUFFER, binding_, name_, 0, size);
            if (constants.othersChanged) gl::NamedBufferSubData(name_, 0, floatsOffset, &constants.registers);
            if (first < end)
                gl::NamedBufferSubData(name_, static_cast<GLintptr>(floatsOffset + first * floatSize),
                                       static_cast<GLsizeiptr>((end - first) * floatSize),
                                       constants.registers.floats[first]);
        }
        bound_ = floatsRead;
        constants.othersChanged = false;
        // Changes beyond what this program reads were not sent. They must not be marked so, or a
        // later program that reads further would find old values.
        if (first < end) constants.markSent(end);
    }

private:
    void sendToNextPlace(const void* registers, GLsizeiptr size) {
        constexpr GLintptr alignment = 256;  // the largest that OpenGL may ask for
        // When the rest of the buffer is too short, new storage takes the place of the old, and
        // writing begins at 0 again. Draws already given to the card keep reading the old storage.
        if (next_ + size > size_) {
            gl::NamedBufferData(name_, size_, nullptr, GL_DYNAMIC_DRAW);  // other memory, while the card reads this
            next_ = 0;
        }
        gl::NamedBufferSubData(name_, next_, size, registers);
        gl::BindBufferRange(GL_UNIFORM_BUFFER, binding_, name_, next_, size);
        // Rounded up to the next multiple of 256, as a range may not begin just anywhere: after
        // 4112 bytes written at 0 the next place is 4352.
        next_ = (next_ + size + alignment - 1) / alignment * alignment;
    }

    const bool moves_ = hasCard();
    const GLuint binding_;
    const GLsizeiptr size_;
    GLintptr next_ = 0;
    GLuint name_ = 0;
    // Starts with a count that no program has, so that the first `send` binds.
    UINT bound_ = ~0U;  // float registers
};

class OpenGLDriver final : public Driver {
public:
    explicit OpenGLDriver(std::unique_ptr<Context> context) : context_(std::move(context)) {}
    // The parts are destroyed after this body and delete their OpenGL objects then, so the turn is
    // not given back here.
    ~OpenGLDriver() override { beginTurn(); }  // for the end of its parts

    std::unique_ptr<DriverImage> createImage(const ImageShape& shape) override;
    std::unique_ptr<DriverBuffer> createBuffer(UINT size, DWORD usage) override;
    std::unique_ptr<DriverShader> createShader(const shader::Program& program) override;
    std::unique_ptr<DriverQuery> createQuery(D3DQUERYTYPE type) override;

    void write(Surface& surface, const RECT& rect, const void* texels, size_t pitch) override;
    void read(Surface& surface, const image::Texels& into) override;
    void copy(Surface& source, const RECT& from, Surface& destination, const RECT& to, bool smooth) override;
    void fill(Surface& surface, const RECT& rect, D3DCOLOR color) override;

    // Turns are counted: those that the methods take within this one do not switch contexts again.
    void beginTurn() override { context_->take(); }
    void endTurn() override { context_->giveBack(); }
    void clear(State& state, const RECT& rect, DWORD flags, D3DCOLOR color, float z, DWORD stencil) override;
    void draw(State& state, const DrawCall& call) override;
    void present(const Presentation& presentation) override;
    void setFullScreen(HWND window, bool on) override { presenter_.setFullScreen(window, on); }

    // The counter belongs to the thread, not to this driver: the result is the number of calls the
    // thread made since it was last taken.
    unsigned takeCalls() override { return std::exchange(gl::calls, 0); }

private:
    void applyTargets(const State& state);
    void apply(State& state, bool callersVertices);
    static void drawVertices(const State& state, const DrawCall& call, GLenum mode, UINT first, GLsizei count);
    void drawLastPixels(const State& state, const DrawCall& call, GLsizei count);
    // For what is written past the state: nothing but the rectangle holds it back.
    void open(const RECT& rect);
    void markDrawn(const Surface& surface);
    // A target without alpha has one in OpenGL, which must stay 1.
    void makeOpaque(const Surface& surface, const RECT& rect);
    // Whether the graphics card does it, at the screen's refresh where that is wanted.
    bool show(const Presentation& presentation);
    void showInWindow(const Surface& picture, const RECT& source, bool atRefresh);

    // Declared first, so that it is made before the parts that refer to it and goes after them.
    std::unique_ptr<Context> context_;
    Framebuffers framebuffers_{*context_};
    Settings settings_;
    Programs programs_{*context_};
    VertexInputs vertices_;
    SamplerInputs samplers_;
    ConstantBuffer vertexConstants_{shader::vertexConstantsBinding, sizeof(shader::VertexConstants)};
    ConstantBuffer pixelConstants_{shader::pixelConstantsBinding, sizeof(shader::PixelConstants)};
    Presenter presenter_;
    const bool hasCard_ = hasCard();
    WindowSurfaces windows_{*context_};
    std::unique_ptr<Surface> stretched_;  // where pictures get the size of their window
    // The one of the current target as `applyTargets` last found it. It stays bound for drawing
    // between calls.
    GLuint framebuffer_ = 0;
    UINT samplesPerPixel_ = 1;
    uint32_t changes_ = 0;  // by other calls than those that change the state
    // What `programs_.use` last said. Draws are dropped while it is false.
    bool canDraw_ = false;
};

// A new render target starts as opaque black, on all its levels. Other images are left as they
// were created. Null where OpenGL gave the image no name.
std::unique_ptr<DriverImage> OpenGLDriver::createImage(const ImageShape& shape) {
    const Context::Turn turn(*context_);
    auto image = std::make_unique<Image>(*context_, framebuffers_, shape);
    if (!image->name()) return nullptr;
    if (!(shape.usage & D3DUSAGE_RENDERTARGET)) return image;
    // ClearTexImage takes textures only, so a renderbuffer is cleared through a framebuffer. Such
    // a clear obeys the scissor and the colour mask, which `open` has to lift first.
    if (image->isRenderbuffer()) {
        open({0, 0, static_cast<LONG>(shape.width), static_cast<LONG>(shape.height)});
        gl::ClearNamedFramebufferfv(framebuffers_.find({*image, 0, 0}), GL_COLOR, 0, opaqueBlack);
        return image;
    }
    // Without a framebuffer for each level, which costs a software renderer hundreds of times as much.
    for (UINT level = 0; level < shape.levels; ++level) {
        gl::ClearTexImage(image->name(), static_cast<GLint>(level), GL_RGBA, GL_FLOAT, opaqueBlack);
    }
    return image;
}

std::unique_ptr<DriverBuffer> OpenGLDriver::createBuffer(UINT size, DWORD usage) {
    auto buffer = std::make_unique<Buffer>(*context_, size, usage);
    return buffer->name() ? std::move(buffer) : nullptr;
}

std::unique_ptr<DriverShader> OpenGLDriver::createShader(const shader::Program& program) {
    return programs_.create(program);
}

// Whatever is not an event query becomes an occlusion query, whichever type was asked for.
std::unique_ptr<DriverQuery> OpenGLDriver::createQuery(D3DQUERYTYPE type) {
    return type == D3DQUERYTYPE_EVENT ? createEventQuery(*context_) : createOcclusionQuery(*context_, samplesPerPixel_);
}

void OpenGLDriver::write(Surface& surface, const RECT& rect, const void* texels, size_t pitch) {
    const Context::Turn turn(*context_);
    imageOf(surface).write(surface.face(), surface.level(), rect, texels, pitch);
    markDrawn(surface);
    // The texels may carry any alpha where the format has none, and blending on a target could
    // read it. Other images keep theirs until `copy` deals with it.
    if (surface.shape().usage & D3DUSAGE_RENDERTARGET && !hasAlpha(surface)) makeOpaque(surface, rect);
}

void OpenGLDriver::read(Surface& surface, const image::Texels& into) {
    const Context::Turn turn(*context_);
    gl::BindFramebuffer(GL_READ_FRAMEBUFFER, framebuffers_.find(&surface));
    // OpenGL counts the length of a row in pixels: a pitch of 1024 bytes at 4 bytes each is 256.
    // Alignment 1 keeps it from adding padding of its own. The pitch must be a multiple of the
    // pixel's size.
    gl::PixelStorei(GL_PACK_ALIGNMENT, 1);
    gl::PixelStorei(GL_PACK_ROW_LENGTH, static_cast<GLint>(into.pitch / into.format->bytes));
    gl::ReadPixels(0, 0, static_cast<GLsizei>(into.width), static_cast<GLsizei>(into.height),
                   into.format->transferFormat, into.format->transferType, into.bytes);
}

void OpenGLDriver::open(const RECT& rect) {
    settings_.open(rect);
    // The device's state has not changed, but OpenGL's has. Without this note the next draw would
    // run with the opened settings.
    changes_ |= Settings::changedByOpening;
}

void OpenGLDriver::markDrawn(const Surface& surface) {
    Image& image = imageOf(surface);
    image.markDrawn();
    // The bit makes the next `apply` run `refreshLevels`, even if the device binds no other
    // texture in between.
    if (image.isStale()) changes_ |= textures;
}

void OpenGLDriver::makeOpaque(const Surface& surface, const RECT& rect) {
    open(rect);
    // Bit 8 is alpha in Direct3D's write mask, so the clear leaves the colours alone. This has to
    // follow `open`, which lifts the mask.
    settings_.setColorMask(8);
    gl::ClearNamedFramebufferfv(framebuffers_.find(&surface), GL_COLOR, 0, opaqueBlack);
}

void OpenGLDriver::copy(Surface& source, const RECT& from, Surface& destination, const RECT& to, bool smooth) {
    const Context::Turn turn(*context_);
    const bool depth = source.format().uses & image::depth;
    const bool stretched = from.right - from.left != to.right - to.left || from.bottom - from.top != to.bottom - to.top;
    // A multisampled source of 800 by 600 that goes to 400 by 300 is first copied at its own size
    // into single pixels, then scaled. For a multisampled destination the scaling comes first. If
    // both are, the second call splits once more, and ends there because its source has single
    // pixels by then.
    if (stretched && (source.isMultisampled() || destination.isMultisampled())) {
        // OpenGL does not scale samples: pixels come in between.
        ImageShape shape = (source.isMultisampled() ? source : destination).shape();
        // The size is that of the multisampled surface, so its rectangle fits into the pixels at
        // the same coordinates.
        shape.quality = 0;
        Surface pixels(source.device(), shape, false, Lifetime::AtReset::survives);
        const RECT& place = source.isMultisampled() ? from : to;
        copy(source, from, pixels, place, smooth);
        return copy(pixels, place, destination, to, smooth);
    }
    open(to);
    // Depth surfaces are copied through a framebuffer without colour. OpenGL blits depth and
    // stencil with GL_NEAREST only, so `smooth` must be false for them.
    const GLuint read = depth ? framebuffers_.find({}, &source) : framebuffers_.find(&source);
    const GLuint draw = depth ? framebuffers_.find({}, &destination) : framebuffers_.find(&destination);
    const GLbitfield stencil = source.format().uses & image::stencil ? GL_STENCIL_BUFFER_BIT : 0;
    gl::BlitNamedFramebuffer(read, draw, from.left, from.top, from.right, from.bottom, to.left, to.top, to.right,
                             to.bottom, depth ? GL_DEPTH_BUFFER_BIT | stencil : GL_COLOR_BUFFER_BIT,
                             smooth ? GL_LINEAR : GL_NEAREST);
    markDrawn(destination);
    // What was written from memory has any alpha, whatever its format says.
    const bool drawn = source.shape().usage & D3DUSAGE_RENDERTARGET;
    // From a format with alpha to one without, the copied alpha must become 1. From a format
    // without alpha it is 1 already if the source is a render target, which `write` and `setColor`
    // see to; otherwise the destination is made opaque, even if its format has alpha.
    if (!depth && (hasAlpha(source) ? !hasAlpha(destination) : !drawn)) makeOpaque(destination, to);
}

void OpenGLDriver::fill(Surface& surface, const RECT& rect, D3DCOLOR color) {
    const Context::Turn turn(*context_);
    open(rect);
    float value[4];
    setColor(value, color, surface);
    // Only the colour is cleared, so whatever depth buffer the framebuffer in use has does no
    // harm.
    gl::ClearNamedFramebufferfv(framebuffers_.findToFill(&surface, framebuffer_), GL_COLOR, 0, value);
    markDrawn(surface);
}

void OpenGLDriver::clear(State& state, const RECT& rect, DWORD flags, D3DCOLOR color, float z, DWORD stencil) {
    const Context::Turn turn(*context_);
    // The target may have changed since the last draw. The change stays noted in `state.changes`,
    // because `apply` has more to do for it than this. A target must be set.
    applyTargets(state);
    open(rect);
    if (flags & D3DCLEAR_TARGET) {
        float value[4];
        setColor(value, color, *state.target);
        gl::ClearNamedFramebufferfv(framebuffer_, GL_COLOR, 0, value);
    }
    // Stencil buffers have eight bits: 0x1FF clears to 0xFF.
    const auto stencilValue = static_cast<GLint>(stencil & 0xFF);
    if (flags & D3DCLEAR_ZBUFFER && flags & D3DCLEAR_STENCIL) {
        // Depth and stencil lie together in one buffer, and a single call can clear both at once.
        gl::ClearNamedFramebufferfi(framebuffer_, GL_DEPTH_STENCIL, 0, z, stencilValue);
    } else if (flags & D3DCLEAR_ZBUFFER) {
        gl::ClearNamedFramebufferfv(framebuffer_, GL_DEPTH, 0, &z);
    } else if (flags & D3DCLEAR_STENCIL) {
        gl::ClearNamedFramebufferiv(framebuffer_, GL_STENCIL, 0, &stencilValue);
    }
}

void OpenGLDriver::applyTargets(const State& state) {
    if (!(state.changes & targets)) return;
    framebuffer_ = framebuffers_.find(state.target.get(), usableDepth(state));
    gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer_);
    Image& image = imageOf(*state.target);
    image.markDrawn();
    samplesPerPixel_ = image.samples();
}

// Puts everything in force that changed since the last draw.
void OpenGLDriver::apply(State& state, bool callersVertices) {
    // Taking `changes_` empties it. What is noted from here on counts for the next draw.
    uint32_t changes = state.changes | std::exchange(changes_, 0);
    applyTargets(state);
    settings_.apply(state, changes);
    if (changes & viewport) {
        const D3DVIEWPORT9& view = state.viewport;
        const float area[4] = {static_cast<float>(view.X), static_cast<float>(view.Y), static_cast<float>(view.Width),
                               static_cast<float>(view.Height)};
        std::ranges::copy(area, state.vertexConstants.registers.viewport);
        // The vertex program gets the viewport as constants, so `draw` must send these after
        // `apply`.
        state.vertexConstants.othersChanged = true;
    }
    if (changes & alphaTest) {
        state.pixelConstants.registers.alphaReference = static_cast<float>(state.render[D3DRS_ALPHAREF] & 0xFF);
        // Direct3D's comparisons less one are three bits: 1 passes less, 2 equal, 4 greater.
        // D3DCMP_LESSEQUAL is 4 and gives 3, less or equal; D3DCMP_ALWAYS is 8 and gives 7. The
        // reference stays in the range from 0 to 255.
        state.pixelConstants.registers.alphaPasses = (state.render[D3DRS_ALPHAFUNC] - 1) & 7;
        state.pixelConstants.othersChanged = true;
    }
    if (changes & programs_.dependencies()) {
        const Stage* before = programs_.vertexStage();
        canDraw_ = programs_.use(state);
        // Vertex inputs are set up for a particular vertex stage: another one needs them anew,
        // even with the same streams.
        if (programs_.vertexStage() != before) changes |= vertexLayout;
    }
    if (canDraw_ && changes & vertexLayout) {
        const Stage& stage = *programs_.vertexStage();
        vertices_.apply(state, stage, callersVertices);
        settings_.setOwnPointSize(stage.interface.pointSize);
    }
    if (changes & indices) {
        vertices_.setIndices(state.indices ? static_cast<Buffer*>(&state.indices->storage()) : nullptr);
    }
    if (changes & textures) samplers_.applyTextures(state);
    if (changes & Change::samplers) samplers_.applySamplers(state);
    // A change of target counts as well, since the image drawn to until now may be among the bound
    // textures.
    if (changes & (textures | targets)) samplers_.refreshLevels(state);
    // Last, because `applyTargets` still reads it above.
    state.changes = 0;
}

void OpenGLDriver::draw(State& state, const DrawCall& call) {
    const Context::Turn turn(*context_);
    // Two triangles of a list are 6 vertices. With a stride of 20, the caller's memory is read for
    // 120 bytes.
    const auto count = static_cast<GLsizei>(vertexCount(call.type, call.primitives));
    if (call.vertices) {
        vertices_.setCallersVertices(call.vertices, size_t{call.stride} * static_cast<size_t>(count), call.stride);
        changes_ |= vertexLayout;  // stream 0 becomes another, and behind the draw again
    }
    if (state.changes | changes_) apply(state, call.vertices != nullptr);
    // `apply` has emptied `changes_`, so the bit is set again for the next draw, which may want
    // the device's own stream 0.
    if (call.vertices) changes_ |= vertexLayout;
    if (!canDraw_) return;
    // Only now is it known which programs run and how many registers each reads, and `apply` may
    // have written to the constants.
    vertexConstants_.send(state.vertexConstants, programs_.vertexStage()->interface.floats);
    pixelConstants_.send(state.pixelConstants, programs_.pixelStage()->interface.floats);

    drawVertices(state, call, primitiveMode(call.type), call.first, count);
    const bool lines = call.type == D3DPT_LINELIST || call.type == D3DPT_LINESTRIP;
    if (lines && state.render[D3DRS_LASTPIXEL] && samplesPerPixel_ == 1) drawLastPixels(state, call, count);
}

void OpenGLDriver::drawVertices(const State& state, const DrawCall& call, GLenum mode, UINT first, GLsizei count) {
    if (!call.indexed) return gl::DrawArrays(mode, static_cast<GLint>(first), count);
    const UINT size = state.indices->bytesPerIndex();
    // With indices, `first` counts indices and OpenGL wants bytes: 100 indices of 2 bytes each are
    // an offset of 200. `baseVertex` is added to each index read.
    gl::DrawElementsBaseVertex(mode, count, size == 4 ? GL_UNSIGNED_INT : GL_UNSIGNED_SHORT,
                               reinterpret_cast<const void*>(size_t{first} * size), call.baseVertex);
}

// OpenGL leaves out the pixel where a line ends: it is drawn as a point.
void OpenGLDriver::drawLastPixels(const State& state, const DrawCall& call, GLsizei count) {
    settings_.setPointSize(1);
    // The point size was set past the state, and the next draw must get the device's own back.
    changes_ |= rasterizing;
    if (call.type == D3DPT_LINESTRIP) {
        // Within a strip each line begins where the one before ended, so just the last vertex is
        // missing: for 5 vertices from 10 on, it is 14.
        drawVertices(state, call, GL_POINTS, call.first + static_cast<UINT>(count) - 1, 1);
    } else if (call.indexed) {
        drawVertices(state, call, GL_POINTS, call.first, count);  // where lines begin, too: there is no way around
    } else {
        // Every second vertex, from the second on, ends a line: for 6 vertices from 0 on, the
        // three points are vertices 1, 3 and 5. The usual step has to return at once, as no change
        // is noted for it.
        vertices_.setStep(2, call.first + 1);
        gl::DrawArrays(GL_POINTS, 0, count / 2);
        vertices_.setStep(1, 0);
    }
}

void OpenGLDriver::present(const Presentation& presentation) {
    const Context::Turn turn(*context_);
    const bool byCard = show(presentation);
    // At 60 the wait is for 60 when the processor showed the picture, and for 66 when the card
    // did. A rate of 0 means no wait at all.
    if (presentation.refreshRate == 0) return;
    // Not every card's driver waits for the screen when it is told to. One that does is never held up by a higher rate.
    presenter_.waitForRefresh(presentation.refreshRate + (byCard ? presentation.refreshRate / 10 : 0));
}

bool OpenGLDriver::show(const Presentation& presentation) {
    const auto window = presenter_.prepare(presentation.window);
    if (!window) {
        windows_.forget(presentation.window);
        return false;
    }
    // Without a destination the picture fills the window. An empty or too large place shows
    // nothing, but `present` still waits.
    const RECT place = presentation.destination
                           ? *presentation.destination
                           : RECT{0, 0, static_cast<LONG>(window->width), static_cast<LONG>(window->height)};
    const auto width = static_cast<UINT>(place.right - place.left);
    const auto height = static_cast<UINT>(place.bottom - place.top);
    if (place.left >= place.right || place.top >= place.bottom || width > maximumTextureEdge ||
        height > maximumTextureEdge) {
        return false;
    }
    Surface* picture = &presentation.picture;
    RECT source = presentation.source;
    // Both ways to the window below copy pixel for pixel, so samples and other sizes are dealt
    // with here. The intermediate surface stays for the next picture and is made anew when the
    // size differs.
    if (picture->isMultisampled() || width != static_cast<UINT>(source.right - source.left) ||
        height != static_cast<UINT>(source.bottom - source.top)) {
        if (!stretched_ || stretched_->shape().width != width || stretched_->shape().height != height) {
            ImageShape shape = picture->shape();
            shape.width = width;
            shape.height = height;
            shape.quality = 0;
            stretched_ = std::make_unique<Surface>(picture->device(), shape, false, Lifetime::AtReset::survives);
        }
        copy(*picture, source, *stretched_, stretched_->area(), true);
        picture = stretched_.get();
        source = picture->area();
    }
    // A window keeps nothing of what it showed before, and gamma is the processor's work.
    if (hasCard_ && !presentation.destination && !presentation.gamma &&
        windows_.select(presentation.window, presenter_.visual())) {
        showInWindow(*picture, source, presentation.refreshRate > 0);
        return true;
    }
    uint8_t* pixels = presenter_.memory(width, height);
    gl::BindFramebuffer(GL_READ_FRAMEBUFFER, framebuffers_.find(picture));
    // Rows follow each other without gaps; `read` may have left another length. The format gives
    // blue, green, red and alpha in this order in memory, as `applyGamma` expects.
    gl::PixelStorei(GL_PACK_ROW_LENGTH, 0);
    gl::ReadPixels(source.left, source.top, static_cast<GLsizei>(width), static_cast<GLsizei>(height), GL_BGRA,
                   GL_UNSIGNED_INT_8_8_8_8_REV, pixels);
    if (presentation.gamma) applyGamma({pixels, size_t{width} * height * 4}, *presentation.gamma);
    presenter_.show(place.left, place.top, width, height);
    return false;
}

// The picture has the size of the selected window.
void OpenGLDriver::showInWindow(const Surface& picture, const RECT& source, bool atRefresh) {
    const GLint width = source.right - source.left, height = source.bottom - source.top;
    // The areas remembered are those for the device's target. They are forgotten before `open`,
    // and noted below, so that they are set again for the window and then for the next draw.
    settings_.forgetAreas();
    open({0, 0, width, height});
    // Rows of windows begin at the bottom.
    gl::BlitNamedFramebuffer(framebuffers_.find(&picture), 0, source.left, source.top, source.right, source.bottom, 0,
                             height, width, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    changes_ |= Settings::forgottenAreas;
    windows_.show(atRefresh);
    // `applyTargets` binds only when the target changes, so the next draw relies on this binding.
    gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer_);
}

}  // namespace

std::unique_ptr<Driver> createDriver() {
    std::unique_ptr<Context> context = Context::create();
    if (!context) {
        platform::showWarning(u"OpenGL", u"no driver of this machine has version 4.5");
        return nullptr;
    }
    // The parts of the driver call OpenGL while they are constructed. The turn refers to the
    // context itself, which stays where it is when its pointer moves into the driver.
    const Context::Turn turn(*context);
    return std::make_unique<OpenGLDriver>(std::move(context));
}

}  // namespace device::opengl
