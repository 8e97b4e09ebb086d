/*
 * Builds complete GLSL shaders around the code that GlslCode makes of the instructions. Each
 * translation first checks the program, then collects three pieces of text: declarations, a
 * beginning of main that loads registers from the stage's inputs, and an ending that hands
 * registers on to its outputs. Vertex and pixel shaders meet at locations taken from one table of
 * semantics. The uniform block is written last, because its size depends on the constants that
 * GlslCode came across. Vertices already in pixels get a small vertex shader made without any
 * program.
 */
#include "shader/glsl.h"

#include <algorithm>

#include "shader/glslcode.h"
#include "shader/interface.h"
#include "shader/upgrade.h"

namespace shader {

namespace {

struct Semantic {
    uint8_t usage;
    uint8_t usageIndex;

    bool operator==(const Semantic&) const = default;
};

// What can travel from stage to stage, by location.
constexpr auto interpolators = [] {
    // A semantic's location is the sum of the counts before it plus its index: TEXCOORD 3 is at 3,
    // COLOR 1 at 17, FOG at 20. Both stages rely on these numbers, so a change of order moves them
    // in both. The counts must add up to interpolatorCount, 30: with fewer, entries of zeros would
    // remain at the end and findInterpolator could find them as a usage of 0.
    constexpr Semantic counts[] = {
        {D3DDECLUSAGE_TEXCOORD, 16}, {D3DDECLUSAGE_COLOR, 4},       {D3DDECLUSAGE_FOG, 1},
        {D3DDECLUSAGE_NORMAL, 2},    {D3DDECLUSAGE_TANGENT, 2},     {D3DDECLUSAGE_BINORMAL, 2},
        {D3DDECLUSAGE_DEPTH, 1},     {D3DDECLUSAGE_BLENDWEIGHT, 1}, {D3DDECLUSAGE_BLENDINDICES, 1},
    };
    std::array<Semantic, interpolatorCount> all{};
    size_t location = 0;
    for (const auto& [usage, count] : counts) {
        for (uint8_t i = 0; i < count; ++i) all[location++] = {usage, i};
    }
    return all;
}();

// The block stays open here; begin adds the arrays and closes it. Its members have to follow
// VertexConstants in order and size. The invariant position lets different programs give the same
// depth for the same vertices.
constexpr std::string_view vertexBeginning = R"(#version 450 core
out gl_PerVertex {
    vec4 gl_Position;
    float gl_PointSize;
};
invariant gl_Position;
layout(std140, binding = 0) uniform Constants {
    vec4 viewport;
)";

// In std140 the array that follows starts at a multiple of 16 bytes, hence the padding after these
// two members in PixelConstants.
constexpr std::string_view pixelBeginning = R"(#version 450 core
layout(std140, binding = 1) uniform Constants {
    float alphaReference;
    uint alphaPasses;
)";

// From Direct3D's clip coordinates `p` to OpenGL's: rows run the other way, and pixel centres lie half a pixel further.
// A little less than half, so that what lies exactly on a border falls to the same side.
constexpr std::string_view placePosition =
    "    precise vec2 pixel = (1.0 - 1.0 / 1024.0) / viewport.zw;\n"
    "    gl_Position = vec4(p.x + pixel.x * p.w, pixel.y * p.w - p.y, p.z, p.w);\n";

// From pixels to clip coordinates, so that what follows is the same for all vertices.
constexpr std::string_view placePixels =
    "    precise vec4 p = vec4((attribute0.x - viewport.x) * 2.0 / viewport.z - 1.0,\n"
    "                  1.0 - (attribute0.y - viewport.y) * 2.0 / viewport.w, attribute0.z, 1.0)\n"
    "             / max(abs(attribute0.w), 1e-10);\n";

// Alpha is compared as a whole number from 0 to 255. With an alpha of 0.5 and a reference of 128,
// floor(127.5 + 0.5) is 128, the difference is 0 and side is 2. A mask of 6, equal or above, lets
// that pass; a mask of 1, below, discards it.
constexpr std::string_view testAlpha =
    "    float difference = floor(oC0.a * 255.0 + 0.5) - alphaReference;\n"
    "    uint side = difference < 0.0 ? 1u : difference == 0.0 ? 2u : 4u;\n"
    "    if ((alphaPasses & side) == 0u) discard;\n";

// The registers end with those that the shader reads: software renderers copy the block for each draw.
std::string begin(std::string_view beginning, const GlslShader& shader) {
    // Sixteen booleans are packed four to a vector. GLSL has no arrays of size 0, so a shader that
    // reads no float register still gets one element. The value of shader.floats must be final by
    // now.
    return std::string(beginning) + "    ivec4 i[16];\n    ivec4 b[4];\n    vec4 c[" +
           std::to_string(std::max<int>(shader.floats, 1)) + "];\n};\n";
}

std::string_view missingValue(int interpolator) {
    // Opaque white for colours, since black would darken whatever is multiplied by it.
    return interpolators[interpolator].usage == D3DDECLUSAGE_COLOR ? "vec4(1.0)" : "vec4(0.0, 0.0, 0.0, 1.0)";
}

std::string declareInterpolator(std::string_view direction, int interpolator) {
    const std::string number = std::to_string(interpolator);
    return "layout(location = " + number + ") " + std::string(direction) + " vec4 interpolator" + number + ";\n";
}

// What nobody writes still has to have a value.
std::string declareMissing(uint32_t missing, std::string& code) {
    // Gives back the declarations and appends the assignments to code, which has to end up inside
    // main.
    std::string declarations;
    for (int i = 0; i < interpolatorCount; ++i) {
        if (!(missing >> i & 1)) continue;
        declarations += declareInterpolator("out", i);
        code += "    interpolator" + std::to_string(i) + " = " + std::string(missingValue(i)) + ";\n";
    }
    return declarations;
}

// Whether a device can run it; what cannot be translated is found here, so that the rest need not ask.
bool check(const Program& program, Stage stage, std::string* error) {
    const auto refuse = [&](std::string text) {
        if (error) *error = std::move(text);
        return false;
    };
    // A program for the other stage is refused first, because the checks below and the translation
    // assume this one.
    if (describe(program.model).stage != stage) return refuse("it is for another stage");
    if (const auto excess = findExcess(program)) return refuse("there is no " + nameRegister(*excess));
    uint16_t samplers = 0;
    // Collected in a pass of its own, so that a declaration counts wherever it stands in the
    // program.
    for (const Instruction& instruction : program.instructions) {
        const Register& reg = instruction.destination.reg;
        if (instruction.opcode == Opcode::dcl && reg.kind == RegisterKind::sampler) samplers |= 1 << reg.index;
    }
    for (const Instruction& instruction : program.instructions) {
        const Register& sampler = instruction.sources[1].reg;
        // A destination, a source and a sampler, in this order, mark the instructions that sample.
        // Only for them is the second source a sampler register.
        const bool reads = describe(instruction, program.model).operands.starts_with("dsS");
        if (reads && !(samplers >> sampler.index & 1)) return refuse(nameRegister(sampler) + " is not declared");
    }
    return true;
}

// The registers that end up in render targets and in the depth buffer. There is always oC0.
std::vector<Register> findTargets(const Program& program) {
    // Present even if the program never writes it, because the alpha test reads it. Starting with
    // it also keeps it from being added twice.
    std::vector<Register> targets{{RegisterKind::colorOut, 0}};
    for (const Instruction& instruction : program.instructions) {
        const Register& reg = instruction.destination.reg;
        const bool target = reg.kind == RegisterKind::colorOut || reg.kind == RegisterKind::depthOut;
        if (target && std::ranges::find(targets, reg) == targets.end()) targets.push_back(reg);
    }
    return targets;
}

}  // namespace

int findInterpolator(uint8_t usage, uint8_t usageIndex) {
    // The position in the table is the location itself.
    const auto found = std::ranges::find(interpolators, Semantic{usage, usageIndex});
    return found == interpolators.end() ? -1 : static_cast<int>(found - interpolators.begin());
}

std::optional<GlslShader> translateVertexShader(const Program& program, uint32_t more, std::string* error) {
    if (!check(program, Stage::vertex, error)) return std::nullopt;
    GlslShader shader;
    // Keeps a reference to shader and fills in its samplers and counts of constants while code is
    // made.
    GlslCode code(program, shader);
    std::string declarations, beginning, ending;

    for (const Binding& input : findInputs(program)) {
        const std::string number = std::to_string(input.reg.index), mask = GlslCode::letters(input.mask);
        declarations += "layout(location = " + number + ") in vec4 attribute" + number + ";\n";
        // Only the declared components are loaded; the others keep the zero that the register's
        // variable starts with.
        beginning += "    " + code.variable(input.reg) + "." + mask + " = attribute" + number + "." + mask + ";\n";
        shader.inputs.push_back({input.usage, input.usageIndex, static_cast<uint8_t>(input.reg.index)});
    }

    const std::vector<Binding> outputs = findOutputs(program);
    const auto isPosition = [](const Binding& output) {
        return output.usage == D3DDECLUSAGE_POSITION && output.usageIndex == 0;
    };
    // Checked before any output is handled, as the ending takes p, and with it gl_Position, from
    // this output.
    if (std::ranges::none_of(outputs, isPosition)) {
        if (error) *error = "it gives no position";
        return std::nullopt;
    }
    // Models below 3.0 have colour outputs limited to 0 to 1. From 3.0 on they are ordinary
    // outputs and pass unchanged.
    const bool clampColors = describe(program.model).major < 3;
    for (const Binding& output : outputs) {
        const std::string name = code.variable(output.reg), mask = GlslCode::letters(output.mask);
        if (isPosition(output)) {
            ending += "    precise vec4 p = " + name + ";\n" + std::string(placePosition);
            continue;
        }
        if (output.usage == D3DDECLUSAGE_PSIZE) {
            // The size is a single number, taken from the first component in the output's mask.
            ending += "    gl_PointSize = " + name + "." + mask[0] + ";\n";
            shader.pointSize = true;
            continue;
        }
        const int interpolator = findInterpolator(output.usage, output.usageIndex);
        if (interpolator < 0) continue;  // a pixel shader could not ask for it either
        shader.interpolators |= 1u << interpolator;
        declarations += declareInterpolator("out", interpolator);
        // Filled before the program runs, so components that it leaves alone reach the pixel
        // shader with the defaults.
        beginning += "    " + name + " = " + std::string(missingValue(interpolator)) + ";\n";
        const bool clamped = clampColors && output.usage == D3DDECLUSAGE_COLOR;
        ending += "    interpolator" + std::to_string(interpolator) + " = " +
                  (clamped ? "clamp(" + name + ", 0.0, 1.0)" : name) + ";\n";
    }
    // Only what this shader lacks is added, otherwise a location would be declared twice.
    // Afterwards the added ones count as written too.
    declarations += declareMissing(more & ~shader.interpolators, ending);
    shader.interpolators |= more;
    // Has to come before begin: writing the body is what raises shader.floats. A program that
    // reads c5 and nothing higher ends with 6 there and a block with c[6].
    const std::string body = code.write(beginning, ending);
    shader.text = begin(vertexBeginning, shader) + declarations + body;
    return shader;
}

std::optional<GlslShader> translatePixelShader(const Program& old, const PixelVariant& variant, std::string* error) {
    // The upgrade gives a program in which ps_1_x needs no cases of its own; all that follows
    // works on that copy and not on old.
    const std::optional<Program> program = upgradePixelShader(old, variant.cubeSamplers, error);
    if (!program || !check(*program, Stage::pixel, error)) return std::nullopt;
    GlslShader shader;
    GlslCode code(*program, shader);
    std::string declarations, beginning, ending;

    for (const Binding& input : findInputs(*program)) {
        const std::string name = code.variable(input.reg), mask = GlslCode::letters(input.mask);
        const int interpolator = findInterpolator(input.usage, input.usageIndex);
        if (interpolator < 0) {
            if (error) *error = "no vertex shader hands on what " + nameRegister(input.reg) + " asks for";
            return std::nullopt;
        }
        const std::string from = "interpolator" + std::to_string(interpolator);
        // Two registers may ask for the same semantic, but a location can be declared only once.
        // The first of them then decides whether it is a centroid input.
        if (!(shader.interpolators >> interpolator & 1)) {
            declarations += declareInterpolator(input.centroid ? "centroid in" : "in", interpolator);
        }
        shader.interpolators |= 1u << interpolator;
        beginning += "    " + name + "." + mask + " = " + from + "." + mask + ";\n";
    }
    for (const Instruction& instruction : program->instructions) {
        const Register& reg = instruction.destination.reg;
        // Registers of the misc kind carry no semantic, so they are filled from GLSL's built-in
        // variables and not from an interpolator.
        if (instruction.opcode != Opcode::dcl || reg.kind != RegisterKind::misc) continue;
        beginning += "    " + code.variable(reg) +
                     (reg.index == vPos ? " = vec4(gl_FragCoord.xy - 0.5, 0.0, 0.0);\n"
                                        : " = vec4(gl_FrontFacing ? 1.0 : -1.0);\n");
    }

    // Stands before the copies to the targets and reads the register oC0, which findTargets below
    // makes sure is declared.
    if (variant.alphaTest) ending += testAlpha;
    for (const Register& reg : findTargets(*program)) {
        const std::string name = code.variable(reg), number = std::to_string(reg.index);
        if (reg.kind == RegisterKind::depthOut) {
            ending += "    gl_FragDepth = oDepth.x;\n";
            continue;
        }
        // The target's location is the number of the colour register, so oC2 goes to location 2
        // even if oC1 is never written.
        declarations += "layout(location = " + number + ") out vec4 target" + number + ";\n";
        ending += "    target" + number + " = " + name + ";\n";
    }
    const std::string body = code.write(beginning, ending);
    shader.text = begin(pixelBeginning, shader) + declarations + body;
    return shader;
}

// The position comes in at location 0 and the other elements follow in the order of the
// interpolator table. No constants are read, so the block can be written at once.
GlslShader makePassThroughVertexShader(uint32_t read, uint32_t given) {
    GlslShader shader;
    shader.text = begin(vertexBeginning, shader);
    shader.interpolators = read;
    shader.inputs.push_back({D3DDECLUSAGE_POSITIONT, 0, 0});
    // Declares p, which placePosition then uses, so the order matters. The fourth component of
    // such vertices is the reciprocal of w: 0.5 gives p a w of 2, which makes interpolation
    // correct in perspective. The lower bound of 1e-10 keeps a zero from dividing.
    std::string code(placePixels);
    code += placePosition;
    shader.text += "layout(location = 0) in vec4 attribute0;\n";
    for (int i = 0; i < interpolatorCount; ++i) {
        if (!(read & given & 1u << i) || shader.inputs.size() == 16) continue;
        // Locations are handed out without gaps: the first element after the position gets 1,
        // whichever interpolator it feeds. They stay within 0 to 15, as OpenGL promises 16
        // attributes.
        const auto location = static_cast<uint8_t>(shader.inputs.size());
        const std::string number = std::to_string(location);
        shader.inputs.push_back({interpolators[i].usage, interpolators[i].usageIndex, location});
        shader.text += "layout(location = " + number + ") in vec4 attribute" + number + ";\n";
        shader.text += declareInterpolator("out", i);
        code += "    interpolator" + std::to_string(i) + " = attribute" + number + ";\n";
    }
    // What the pixel shader reads and the vertices lack gets its default value.
    shader.text += declareMissing(read & ~given, code);
    shader.text += "void main() {\n" + code + "}\n";
    return shader;
}

}  // namespace shader
