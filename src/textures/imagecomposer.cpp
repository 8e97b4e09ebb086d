/*
 * Turns a graph of nodes into one pixel shader and draws it over a rectangle. The constructor
 * looks for a record under the graph's key and, if none can be used, generates the text, compiles
 * it and keeps a new record. That record carries a byte program telling which images, floats and
 * colours the shader reads and from which registers. Since it is read front to back with no
 * offsets, generate, isSound and draw must agree on its order.
 */
#include "textures/imagecomposer.h"

#include "core/profile.h"
#include "core/scopedrenderstate.h"
#include "foundation/binarystreams.h"
#include "foundation/bytebuffer.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "shaders/shadercompiler.h"
#include "textures/renderimage.h"

#include <array>
#include <cmath>
#include <cstring>

namespace renderer {

namespace {

constexpr uint32_t cacheKind = 20;
// Each has texture coordinates of its own, and a vertex carries no more.
constexpr uint32_t mostImages = 8;

struct Vertex {
    float x, y, z, rhw;
    CVector2 texCoords[mostImages];
};
// Position and rhw take 16 bytes and the eight coordinate pairs 64. Padding would break the layout
// that vertexFormat promises the device.
static_assert(sizeof(Vertex) == 80);
constexpr DWORD vertexFormat = D3DFVF_XYZRHW | D3DFVF_TEX8;
constexpr uint8_t triangles[] = {0, 1, 2, 0, 2, 3};

// The host's arrays are indexed by these numbers, so gaps count too: {0, 3} gives 4. The set is
// sorted, which puts the highest number last.
uint32_t countFor(const std::set<uint8_t>& numbers) {
    return numbers.empty() ? 0 : *numbers.rbegin() + 1u;
}

// The host's numbers to Direct3D's. Zero for one that is unknown.
DWORD toDevice(BlendFactor factor) {
    static constexpr DWORD factors[] = {D3DBLEND_ONE, D3DBLEND_ZERO, D3DBLEND_SRCALPHA, D3DBLEND_INVSRCALPHA};
    // No Direct3D blend factor is zero, so draw can tell an unknown number by it.
    return static_cast<size_t>(factor) < std::size(factors) ? factors[static_cast<size_t>(factor)] : 0;
}

DWORD toDevice(BlendOperation operation) {
    static constexpr DWORD operations[] = {D3DBLENDOP_ADD, D3DBLENDOP_SUBTRACT, D3DBLENDOP_MAX, D3DBLENDOP_MIN};
    return static_cast<size_t>(operation) < std::size(operations) ? operations[static_cast<size_t>(operation)] : 0;
}

// Turns the corners about the rectangle's middle moved by the offset; the angle is in radians. At
// a quarter turn c is 0 and s is 1, so a point 10 to the right of the pivot lands at pivot.y - 10,
// above it on the screen: positive angles turn anticlockwise.
QuadCorners makeCorners(const RectF& rect, const IC_ROTATION* rotation) {
    if (!rotation || rotation->angle == 0) return makeQuadFromRect(rect);
    const CVector2 pivot = {(rect.left + rect.right) * 0.5f + rotation->offsetX,
                            (rect.top + rect.bottom) * 0.5f + rotation->offsetY};
    const float c = std::cos(rotation->angle), s = std::sin(rotation->angle);
    const auto turn = [&](float x, float y) {
        x -= pivot.x;
        y -= pivot.y;
        return CVector2{pivot.x + c * x + s * y, pivot.y + c * y - s * x};
    };
    return makeQuadFromCorners(turn(rect.left, rect.top), turn(rect.left, rect.bottom), turn(rect.right, rect.bottom),
                               turn(rect.right, rect.top));
}

// No depth surface for one scope: the target may be larger than it.
class ScopedNoDepth {
public:
    explicit ScopedNoDepth(IDirect3DDevice9& device) : device_(device) {
        device_.GetDepthStencilSurface(depth_.put());
        device_.SetDepthStencilSurface(nullptr);
    }
    ~ScopedNoDepth() { device_.SetDepthStencilSurface(depth_.get()); }
    ScopedNoDepth(const ScopedNoDepth&) = delete;
    ScopedNoDepth& operator=(const ScopedNoDepth&) = delete;

private:
    IDirect3DDevice9& device_;
    ComPtr<IDirect3DSurface9> depth_;
};

// Samplers that repeat the border of their textures for one scope.
class ClampedSamplers {
public:
    explicit ClampedSamplers(IDirect3DDevice9& device) : device_(device) {}
    // Puts wrapping back, not the mode found before, so code around it has to expect wrapping. A
    // mask of 0b101 resets samplers 0 and 2 and ends the loop at 3.
    ~ClampedSamplers() {
        for (uint32_t sampler = 0; samplers_ >> sampler; ++sampler)
            if (samplers_ >> sampler & 1) setAddressing(sampler, D3DTADDRESS_WRAP);
    }
    ClampedSamplers(const ClampedSamplers&) = delete;
    ClampedSamplers& operator=(const ClampedSamplers&) = delete;

    void add(uint32_t sampler) {
        samplers_ |= 1u << sampler;
        setAddressing(sampler, D3DTADDRESS_CLAMP);
    }

private:
    void setAddressing(uint32_t sampler, D3DTEXTUREADDRESS mode) {
        device_.SetSamplerState(sampler, D3DSAMP_ADDRESSU, mode);
        device_.SetSamplerState(sampler, D3DSAMP_ADDRESSV, mode);
    }

    IDirect3DDevice9& device_;
    uint32_t samplers_ = 0;  // a bit each
};

}  // namespace

// Making shaders

ComposerShader generateComposerShader(const ComposerNodes& nodes) {
    // Declarations must stand before the nodes' code, so all numbers are collected first; the sets
    // leave one declaration for a value that several nodes read.
    ComposerValues values;
    for (const auto& node : nodes) node->collectValues(values);

    ComposerCode code;
    const auto declare = [&](const char* type, const std::set<uint8_t>& numbers) {
        for (const uint8_t number : numbers) code.text += type + std::to_string(number) + ";\n";
    };
    declare("half FloatValue", values.floats);
    declare("half3 ColorValue", values.colors);
    declare("sampler Image", values.images);
    code.text += "\nstruct PS_INPUT {\nhalf2 Coord[16]: TEXCOORD0;\n};\n\nhalf4 calcColor(const PS_INPUT inp) {\n";
    // A node's index is part of the names of its outputs, and code is written in graph order, so a
    // node can read what earlier ones have set. The result is output 0 of the last node.
    for (uint32_t i = 0; i < nodes.size(); ++i) nodes[i]->generateCode(i, code);
    code.text += "return " + outputName(static_cast<uint32_t>(nodes.size()) - 1, 0) +
                 ";\n}\n\nhalf4 main(PS_INPUT inp): COLOR {\nreturn calcColor(inp);\n}\n";
    return {std::move(code.text), std::move(values)};
}

CImageComposer::CImageComposer(Shaders& shaders, const ComposerNodes& nodes)
    : shaders_(shaders),
      vertices_(shaders.core().vertexBuffers().getDynamicRef(sizeof(Vertex) * std::size(triangles))) {
    // The profile's name leads the key, as the same graph may compile to different code for
    // another profile.
    CIDBuilder key;
    key.appendRaw(shaders.core().getProfile().baseShortName());
    for (const auto& node : nodes) node->appendKey(key);

    CDBCustom& cache = shaders.customCache();
    // An entry that is damaged or names a missing shader fails in load, and the code below
    // replaces it.
    if (const std::string* known = cache.find(cacheKind, key.text()); known && load(*known)) return;
    shaders.core().log("New image composer shader: " + std::string(key.text()), LogLevel::statistics);
    const std::string generated = write(generate(nodes));
    cache.replaceEntry(cacheKind, key.text(), generated);
    if (!load(generated)) throw std::runtime_error("can't generate shader");
}

CImageComposer::Record CImageComposer::generate(const ComposerNodes& nodes) {
    const auto [text, values] = generateComposerShader(nodes);
    Record record;
    record.floatCount = countFor(values.floats);
    record.colorCount = countFor(values.colors);
    record.imageCount = countFor(values.images);
    // Must come before the mask: with numbers below 8 the shift stays within 32 bits.
    if (record.imageCount > mostImages) throw std::runtime_error("can't generate shader");
    for (const uint8_t image : values.images) record.imageMask |= 1u << image;

    Core& core = shaders_.core();
    CShaderCompiler compiler(core, core.vfs());
    const CProfile& profile = core.getProfile();
    const bool isPS30 = profile.allowsPS30();
    try {
        compiler.compileOrThrow(text, isPS30 ? "ps_3_0" : profile.pixelProfile2x());
    } catch (const CShaderCompiler::CompileError& error) {
        core.log(error.what(), LogLevel::shaderError);  // whoever writes library nodes needs to know
        throw std::runtime_error("can't generate shader");
    }

    // Only what the compiler left in.
    CByteBuffer program;
    // Writes how many of the values still have registers after compiling, and returns these for
    // the lists that follow. The counts in the record cover the dropped ones as well, as the host
    // fills its arrays by the graph.
    const auto findUsed = [&](const char* name, const std::set<uint8_t>& numbers) {
        std::vector<std::pair<uint8_t, std::span<const CShaderCompiler::Constant>>> used;
        for (const uint8_t number : numbers)
            if (const auto registers = compiler.findConstant(name + std::to_string(number)); !registers.empty())
                used.emplace_back(number, registers);
        program.writeValue<uint8_t>(used.size());
        return used;
    };
    const auto writeValueList = [&](const char* name, const std::set<uint8_t>& numbers) {
        for (const auto& [number, registers] : findUsed(name, numbers)) {
            program.writeValue<uint8_t>(number);
            writeRegisterList(program, registers);
        }
    };
    // The images' numbers go first and their samplers last, because draw prepares the images
    // before it sets anything on the device. A shader reading image 0 and float 2 gets the bytes
    // 1, 0, then 1, 2 and the float's registers, then 0 for no colours, then the samplers of image
    // 0.
    const auto images = findUsed("Image", values.images);
    for (const auto& [image, samplers] : images) program.writeValue<uint8_t>(image);
    writeValueList("FloatValue", values.floats);
    writeValueList("ColorValue", values.colors);
    for (const auto& [image, samplers] : images) writeSamplerList(program, samplers);
    record.program = std::move(program.bytes);

    record.shaderLevel = isPS30 ? 1 : 0;
    shaders_.pixelShaders(record.shaderLevel).addShader(compiler.code(), &record.shader);
    return record;
}

// The cache

std::string CImageComposer::write(const Record& record) {
    CByteBuffer buffer;
    // One byte and five numbers of four bytes: the program starts at byte 21 and runs to the end,
    // so its length needs no field. The function read must take the same order.
    buffer.writeValue<uint8_t>(record.shaderLevel);
    for (const uint32_t value :
         {record.shader, record.floatCount, record.colorCount, record.imageCount, record.imageMask})
        buffer.writeValue<uint32_t>(value);
    return buffer.bytes + record.program;
}

CImageComposer::Record CImageComposer::read(std::string_view bytes) {
    CMemoryReadStream stream(bytes);
    CStreamReader reader(stream);
    Record record;
    record.shaderLevel = reader.readValue<uint8_t>();
    for (uint32_t* value :
         {&record.shader, &record.floatCount, &record.colorCount, &record.imageCount, &record.imageMask})
        *value = reader.readValue<uint32_t>();
    record.program = bytes.substr(stream.tell());
    return record;
}

// Drawing trusts the program, whose numbers lead into arrays of the host.
bool CImageComposer::isSound(const Record& record) {
    constexpr uint8_t another = 0x80, end = 0x7F, samplers = 16;
    // The added byte is the next to be read only if the lists use up the program exactly.
    const std::string bytes = record.program + static_cast<char>(end);  // what must be left in the end
    RegisterListReader program(bytes);
    const uint32_t images = program.readListByte();
    if (record.shaderLevel > 1 || record.imageCount > mostImages || images > mostImages) return false;
    for (uint32_t i = 0; i < images; ++i)
        if (program.readListByte() >= record.imageCount) return false;
    for (const uint32_t count : {record.floatCount, record.colorCount}) {
        for (uint32_t left = program.readListByte(); left > 0; --left) {
            if (program.readListByte() >= count) return false;
            // Each entry is a byte of kind and a register, and the high bit says that one more
            // follows: 0x81, register, 0x02, register are two entries. The register is read after
            // the check, in the loop's step, for the last entry too. Kind 0 is refused.
            for (uint8_t kind = another; kind & another; program.readRegister())
                if (!((kind = program.readListByte()) & ~another)) return false;
        }
    }
    // The low bits must be 1 to 16: 0x81 passes and asks for another byte, 0x10 passes as the
    // last. Zero wraps round to a huge number in the unsigned subtraction and is refused as well.
    for (uint32_t i = 0; i < images; ++i)
        for (uint8_t sampler = another; sampler & another;)
            if (((sampler = program.readListByte()) & ~another) - 1u >= samplers) return false;
    return program.readListByte() == end && program.atEnd();
}

// False for what is damaged, or names a shader that is gone.
bool CImageComposer::load(std::string_view bytes) {
    try {
        record_ = read(bytes);
    } catch (const read_error&) {
        return false;
    }
    if (!isSound(record_)) return false;
    shader_ = shaders_.pixelShaders(record_.shaderLevel).getShader(record_.shader);
    return shader_ != nullptr;
}

// Drawing

void CImageComposer::renderRectF(const RectFloat& rect, const IC_PARAMS& values, BlendFactor source,
                                 BlendFactor destination, BlendOperation operation, const IC_ROTATION* rotation) {
    draw({rect.left, rect.top, rect.right, rect.bottom}, values, source, destination, operation, rotation);
}

void CImageComposer::renderRect(const Rect& rect, const IC_PARAMS& values, BlendFactor source, BlendFactor destination,
                                BlendOperation operation, const IC_ROTATION* rotation) {
    draw(RectF(rect), values, source, destination, operation, rotation);
}

void CImageComposer::render(const IC_PARAMS& values, BlendFactor source, BlendFactor destination,
                            BlendOperation operation, const IC_ROTATION* rotation) {
    draw(RectF(shaders_.core().getTargetArea()), values, source, destination, operation, rotation);
}

// Everything is taken from the program in one pass: images, floats, colours, samplers. The arrays
// in `values` must reach as far as the counts the host was told, since only the numbers in the
// program have been checked. Unknown blend numbers draw nothing.
void CImageComposer::draw(const RectF& rect, const IC_PARAMS& values, BlendFactor source, BlendFactor destination,
                          BlendOperation operation, const IC_ROTATION* rotation) {
    const DWORD sourceBlend = toDevice(source), destinationBlend = toDevice(destination);
    const DWORD blendOperation = toDevice(operation);
    if (!sourceBlend || !destinationBlend || !blendOperation) return;

    RegisterListReader program(record_.program);
    std::array<uint8_t, mostImages> numbers;
    const std::span<uint8_t> images(numbers.data(), program.readListByte());
    // All images are prepared before the first constant is set, since one that draws itself could
    // overwrite the state of this draw.
    for (uint8_t& image : images) {
        image = program.readListByte();
        // Some draw themselves now, perhaps with a composer.
        if (auto* picture = queryInterface<CRImageImpl>(values.images[image].image)) picture->prepare();
    }

    IDirect3DDevice9& device = *shaders_.core().device();
    for (uint32_t left = program.readListByte(); left > 0; --left) {
        const float value = values.floats[program.readListByte()];
        // setConstant takes the registers from the program and so leaves it at the next value's
        // number.
        setConstant(device, ShaderStage::pixel, program, value);
    }
    for (uint32_t left = program.readListByte(); left > 0; --left) {
        const ColorRGB& value = values.colors[program.readListByte()];
        setConstant(device, ShaderStage::pixel, program, value);
    }

    const QuadCorners corners = makeCorners(rect, rotation);
    Vertex quad[4] = {};
    for (size_t i = 0; i < 4; ++i) {
        quad[i].x = corners.points[i].x;
        quad[i].y = corners.points[i].y;
        quad[i].z = quad[i].rhw = 1;
    }
    ClampedSamplers clamped(device);
    // Sampler lists stand in the order of the image numbers read above. They are read for an image
    // without a texture too: that clears its samplers and keeps the program in step for the next
    // image.
    for (const uint8_t image : images) {
        const IC_IMAGE& slot = values.images[image];
        auto* picture = queryInterface<CRImageImpl>(slot.image);
        const ComPtr<IDirect3DTexture9> texture = picture ? picture->getD3DTexture() : ComPtr<IDirect3DTexture9>();
        if (texture) {
            TextureSize size;
            slot.image->getSize(&size.width, &size.height);
            RectF part(size.width, size.height);
            if (slot.sourceRect)
                part = {slot.sourceRect->left, slot.sourceRect->top, slot.sourceRect->right, slot.sourceRect->bottom};
            // Measured on the unrotated rectangle moved to the origin, so a rotation turns the
            // picture along with its corners.
            const QuadTexCoords coordinates =
                mapRectToTexCoords({{0, 0, rect.right - rect.left, rect.bottom - rect.top}, part, size});
            // Indexed by the image's number, as the shader reads inp.Coord with the same number.
            for (size_t i = 0; i < 4; ++i) quad[i].texCoords[image] = coordinates.points[i];
        }
        forEachSampler(program, [&](uint32_t sampler) {
            device.SetTexture(sampler, texture.get());
            if (slot.clamp) clamped.add(sampler);
        });
    }

    CVertexBufferDynamic* buffer = vertices_->buffer();
    auto* vertex = buffer ? static_cast<Vertex*>(buffer->lockDiscard()) : nullptr;
    if (!vertex) return;
    for (const uint8_t corner : triangles) *vertex++ = quad[corner];
    buffer->unlock();

    // One, zero and add just replace the target, which needs no blending.
    const bool blends =
        source != BlendFactor::one || destination != BlendFactor::zero || operation != BlendOperation::add;
    const ScopedNoDepth noDepth(device);
    const ScopedRenderState states[] = {
        {device, D3DRS_ZENABLE, FALSE, TRUE},
        {device, D3DRS_CULLMODE, D3DCULL_NONE, D3DCULL_CCW},
        {device, D3DRS_ALPHABLENDENABLE, TRUE, FALSE, blends},
        {device, D3DRS_BLENDOP, blendOperation, D3DBLENDOP_ADD, blends},
        {device, D3DRS_SRCBLEND, sourceBlend, D3DBLEND_ONE, blends},
        {device, D3DRS_DESTBLEND, destinationBlend, D3DBLEND_ONE, blends},
    };
    device.SetStreamSource(0, buffer->get(), 0, sizeof(Vertex));
    device.SetFVF(vertexFormat);
    device.SetPixelShader(shader_.get());
    device.DrawPrimitive(D3DPT_TRIANGLELIST, 0, 2);
}

}  // namespace renderer
