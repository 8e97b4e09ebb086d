/*
 * Turns the instructions of a program into GLSL statements. Text grows in two places: globals_
 * takes constants, registers, samplers and prototypes, code_ the bodies of functions, and write
 * joins them at the end. The constructor goes through the whole program first, because how a
 * register is declared and whether a constant is built in must be known before the first one is
 * named. Registers and samplers are declared when first mentioned. Reading constants raises the
 * counts in the GlslShader, so these are final only after write has returned.
 */
#include "shader/glslcode.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <utility>

namespace shader {

namespace {

// What an expression gives: as many components as the instruction writes, one for all of them, or always four.
enum class Width { written, one, four };

// A row of the table that writeResult searches by opcode; fill puts the sources into its text.
struct Expression {
    Opcode opcode;
    Width width;
    // `{0}` is the first source in the components that are written, `{0xyz}` is it in just these.
    std::string_view text;
};

// Direct3D knows no infinity: where one would come about, there is the largest finite number.
// clang-format off
constexpr Expression expressions[] = {
    {Opcode::mov,    Width::written, "{0}"},
    {Opcode::add,    Width::written, "{0} + {1}"},
    {Opcode::sub,    Width::written, "{0} - {1}"},
    {Opcode::mad,    Width::written, "{0} * {1} + {2}"},
    {Opcode::mul,    Width::written, "{0} * {1}"},
    {Opcode::rcp,    Width::one,     "clamp(1.0 / {0x}, -largest, largest)"},
    {Opcode::rsq,    Width::one,     "min(inversesqrt(abs({0x})), largest)"},
    {Opcode::dp3,    Width::one,     "dot({0xyz}, {1xyz})"},
    {Opcode::dp4,    Width::one,     "dot({0xyzw}, {1xyzw})"},
    {Opcode::min,    Width::written, "min({0}, {1})"},
    {Opcode::max,    Width::written, "max({0}, {1})"},
    {Opcode::slt,    Width::written, "1.0 - step({1}, {0})"},
    {Opcode::sge,    Width::written, "step({1}, {0})"},
    {Opcode::exp,    Width::one,     "min(exp2({0x}), largest)"},
    {Opcode::log,    Width::one,     "max(log2(abs({0x})), -largest)"},
    {Opcode::lit,    Width::four,    "vec4(1.0, max({0x}, 0.0), {0x} > 0.0 && {0y} > 0.0 ? "
                                     "min(exp2(clamp({0w}, -127.9961, 127.9961) * log2({0y})), largest) : 0.0, 1.0)"},
    {Opcode::dst,    Width::four,    "vec4(1.0, {0y} * {1y}, {0z}, {1w})"},
    {Opcode::lrp,    Width::written, "{0} * ({1} - {2}) + {2}"},
    {Opcode::frc,    Width::written, "fract({0})"},
    {Opcode::pow,    Width::one,     "min(exp2({1x} * max(log2(abs({0x})), -largest)), largest)"},
    {Opcode::crs,    Width::four,    "vec4(cross({0xyz}, {1xyz}), 0.0)"},
    {Opcode::sgn,    Width::written, "sign({0})"},
    {Opcode::abs,    Width::written, "abs({0})"},
    {Opcode::nrm,    Width::written, "{0} * min(inversesqrt(dot({0xyz}, {0xyz})), largest)"},
    {Opcode::sincos, Width::four,    "vec4(cos({0x}), sin({0x}), 0.0, 0.0)"},
    {Opcode::mova,   Width::written, "roundEven({0})"},
    {Opcode::expp,   Width::four,    "vec4(exp2(floor({0x})), fract({0x}), exp2({0x}), 1.0)"},
    {Opcode::logp,   Width::four,    "vec4(floor(max(log2(abs({0x})), -largest)), "
                                     "abs({0x}) / exp2(floor(max(log2(abs({0x})), -largest))), "
                                     "max(log2(abs({0x})), -largest), 1.0)"},
    {Opcode::dp2add, Width::one,     "dot({0xy}, {1xy}) + {2x}"},
    {Opcode::dsx,    Width::written, "dFdx({0})"},
    {Opcode::dsy,    Width::written, "dFdy({0})"},
};

// What stands around a source.
constexpr struct { std::string_view before, after; } modifiers[] = {
    {"", ""},                       // none
    {"(-", ")"},                    // negate
    {"(", " - 0.5)"},               // bias
    {"(0.5 - ", ")"},               // biasNegate
    {"(", " * 2.0 - 1.0)"},         // sign
    {"(1.0 - ", " * 2.0)"},         // signNegate
    {"(1.0 - ", ")"},               // complement
    {"(", " * 2.0)"},               // x2
    {"(-2.0 * ", ")"},              // x2Negate
    {"(", " / %.z)"},               // divideZ
    {"(", " / %.w)"},               // divideW
    {"abs(", ")"},                  // absolute
    {"(-abs(", "))"},               // absoluteNegate
    {"", ""},                       // not_, which is no number's
};

// Indexed by an instruction's control. GLSL's operators compare single numbers only, so vectors
// need the functions.
constexpr struct { std::string_view sign, function; } comparisons[] = {
    {},                             // there is no 0
    {" > ",  "greaterThan"},
    {" == ", "equal"},
    {" >= ", "greaterThanEqual"},
    {" < ",  "lessThan"},
    {" != ", "notEqual"},
    {" <= ", "lessThanEqual"},
};

// The kinds of register that are not float vectors, each with its type and first value. Every
// other kind becomes a vec4.
constexpr struct { RegisterKind kind; std::string_view type, zero; } variables[] = {
    {RegisterKind::address,   "ivec4", "ivec4(0)"},
    {RegisterKind::loop,      "int",   "0"},
    {RegisterKind::predicate, "bvec4", "bvec4(false)"},
};
// clang-format on

std::string vectorType(size_t components) {
    return components == 1 ? "float" : "vec" + std::to_string(components);
}

std::string formatFloat(uint32_t bits) {
    const auto value = std::bit_cast<float>(bits);
    // GLSL has no literal for infinity or NaN, so the bits are given: positive infinity becomes
    // uintBitsToFloat(2139095040u).
    if (!std::isfinite(value)) return "uintBitsToFloat(" + std::to_string(bits) + "u)";
    char digits[32];
    std::string text(digits, std::to_chars(digits, std::end(digits), value).ptr);
    // to_chars writes 2.0 as "2", which GLSL would take for an integer. Numbers with an exponent,
    // such as 1e+20, are floats already.
    if (text.find_first_of(".e") == text.npos) text += ".0";
    return text;
}

// The index into defined_: 0 for floats, 1 for integers, 2 for booleans, and -1 for instructions
// that define nothing.
constexpr int definitionFile(Opcode opcode) {
    return opcode == Opcode::def ? 0 : opcode == Opcode::defi ? 1 : opcode == Opcode::defb ? 2 : -1;
}

}  // namespace

// Bit 0 is x, so a mask of 11 gives "xyw". An empty mask gives an empty string.
std::string GlslCode::letters(uint8_t mask) {
    std::string result;
    for (int i = 0; i < 4; ++i) {
        if (mask >> i & 1) result += "xyzw"[i];
    }
    return result;
}

// Both references are kept, so program and shader must outlive this object.
GlslCode::GlslCode(const Program& program, GlslShader& shader)
    : program_(program), shader_(shader), stage_(describe(program.model).stage) {
    globals_ = "const float largest = 3.4028235e38;\n";
    // One relative access turns a whole kind of register into an array. This has to be known
    // before variable declares the first register of that kind, as a declaration already written
    // cannot be changed.
    const auto noteRelative = [&](const Register& reg) {
        if (reg.relative != Register::Relative::none) relative_[static_cast<int>(reg.kind)] = true;
    };
    for (const Instruction& instruction : program.instructions) {
        const InstructionInfo& info = describe(instruction, program.model);
        if (info.hasDestination()) noteRelative(instruction.destination.reg);
        for (int i = 0; i < info.sources(); ++i) noteRelative(instruction.sources[i].reg);
        define(instruction);
    }
    // Without relative access each constant is named directly and the function is not needed.
    if (!relative_[static_cast<int>(RegisterKind::constant)]) return;
    // A computed number may lead to a constant that the program defines.
    globals_ += "vec4 constant(int n) {\n    switch (n) {\n";
    for (size_t i = 0; i < defined_[0].size(); ++i) {
        const std::string number = std::to_string(i);
        // The definitions are in globals_ already, so the function can return them by name: a
        // defined c5 gives "case 5: return c5;". Numbers without a definition fall through to the
        // uniform block.
        if (defined_[0][i]) globals_ += "        case " + number + ": return c" + number + ";\n";
    }
    // Clamped so that a computed number outside the block reads its first or last register, as
    // GLSL leaves access beyond an array undefined.
    globals_ += "        default: return c[clamp(n, 0, c.length() - 1)];\n    }\n}\n";
}

// Definitions and the kinds of samplers hold for the whole program, wherever they stand.
void GlslCode::define(const Instruction& instruction) {
    const Register& reg = instruction.destination.reg;
    const auto& values = instruction.values;
    if (instruction.opcode == Opcode::dcl && reg.kind == RegisterKind::sampler) {
        // Only remembered here; declareSampler writes the declaration when the sampler is first
        // used.
        samplers_[reg.index] = instruction.declaration.texture;
        return;
    }
    const int file = definitionFile(instruction.opcode);
    // The first definition of a register holds, and a second is ignored. Its constant would have
    // the same name, which GLSL does not allow.
    if (file < 0 || defined_[file][reg.index]) return;
    defined_[file].set(reg.index);
    std::string value;
    if (file == 0) {
        for (const uint32_t bits : values) value += (value.empty() ? "vec4(" : ", ") + formatFloat(bits);
        value += ")";
    } else if (file == 1) {
        for (const uint32_t bits : values) {
            value += (value.empty() ? "ivec4(" : ", ") + std::to_string(static_cast<int32_t>(bits));
        }
        value += ")";
    } else {
        value = values[0] ? "true" : "false";
    }
    constexpr std::string_view types[] = {"vec4 ", "ivec4 ", "bool "};
    globals_ += "const ";
    globals_ += types[file];
    // Named like the register, which is how readConstant, readInteger and readCondition refer to
    // it.
    globals_ += nameRegister(reg) + " = " + value + ";\n";
}

// Gives the GLSL text that stands for a register, and declares its variable if this is the first
// mention. The result can be read or assigned to.
std::string GlslCode::variable(const Register& reg) {
    const int kind = static_cast<int>(reg.kind);
    const bool array = relative_[kind];
    const int count = registerCount(reg.kind, program_.model);
    std::string name = array ? std::string(describe(reg.kind).name) : nameRegister(reg);
    // An array is declared once for all its registers and noted under index 0; single registers
    // are noted each under its own.
    if (const int index = array ? 0 : reg.index; !declared_[kind][index]) {
        declared_[kind].set(index);
        const auto special = std::ranges::find(variables, reg.kind, &std::remove_cvref_t<decltype(variables[0])>::kind);
        const bool plain = special == std::end(variables);
        std::string type(plain ? "vec4" : special->type), zero(plain ? "vec4(0.0)" : special->zero);
        if (array) {
            // Swaps the first value of one element for the start of a list of them. With three
            // registers it grows to "vec4[](vec4(0.0), vec4(0.0), vec4(0.0))", and the type
            // becomes "vec4[3]". GLSL leaves variables without a first value undefined.
            const std::string element = std::exchange(zero, type + "[](" + zero);
            for (int i = 1; i < count; ++i) zero += ", " + element;
            zero += ")";
            type += "[" + std::to_string(count) + "]";
        }
        // Passes that draw over each other compute the position alike, and must not be optimised differently.
        if (plain && stage_ == Stage::vertex) globals_ += "precise ";
        globals_ += type + " " + name + " = " + zero + ";\n";
    }
    if (!array) return name;
    const std::string index = std::to_string(reg.index);
    // Once a kind is an array, its directly named registers are elements of it too, so both ways
    // of access reach the same storage.
    if (reg.relative == Register::Relative::none) return name + "[" + index + "]";
    // The clamp keeps the computed number within the array, for reads and for writes.
    return name + "[clamp(" + readAddress(reg) + ", 0, " + std::to_string(count - 1) + ")]";
}

std::string GlslCode::readAddress(const Register& reg) {
    std::string address;
    // Goes through variable, so that the loop counter or address register is declared even if
    // nothing else has mentioned it yet. An index of 5 gives "a0.x + 5".
    if (reg.relative == Register::Relative::loop) {
        address = variable({RegisterKind::loop});
    } else {
        address = variable({RegisterKind::address}) + "." + "xyzw"[reg.component];
    }
    return address + " + " + std::to_string(reg.index);
}

std::string GlslCode::readConstant(const Register& reg) {
    if (reg.relative != Register::Relative::none) {
        // The number is not known until the shader runs, so every register of the model has to be
        // uploaded.
        shader_.floats = static_cast<uint16_t>(registerCount(reg.kind, program_.model));
        return "constant(" + readAddress(reg) + ")";
    }
    // Defined constants are part of the text and do not raise the count, since nothing is uploaded
    // for them.
    if (defined_[0][reg.index]) return nameRegister(reg);
    // The count is one more than the highest number read: after c5 it is 6, and a later c2 leaves
    // it there.
    shader_.floats = std::max<uint16_t>(shader_.floats, reg.index + 1);
    return "c[" + std::to_string(reg.index) + "]";
}

std::string GlslCode::readInteger(const Register& reg) {
    if (defined_[1][reg.index]) return nameRegister(reg);
    // Kept as for floats: one more than the highest integer register that comes from the block.
    shader_.integers = std::max<uint16_t>(shader_.integers, reg.index + 1);
    return "i[" + std::to_string(reg.index) + "]";
}

// Booleans and predicates.
std::string GlslCode::readCondition(const Source& source, std::string_view components) {
    std::string condition;
    if (source.reg.kind == RegisterKind::predicate) {
        condition = variable(source.reg) + "." + swizzle(source, components);
    } else if (defined_[2][source.reg.index]) {
        condition = nameRegister(source.reg);
    } else {
        shader_.booleans = std::max<uint16_t>(shader_.booleans, source.reg.index + 1);
        // Four booleans share a vector: b6 is in b[1], as 6 / 4 is 1, and in z, as 6 % 4 is 2.
        condition = "(b[" + std::to_string(source.reg.index / 4) + "]." + "xyzw"[source.reg.index % 4] + " != 0)";
    }
    if (source.modifier != Modifier::not_) return condition;
    // The operator ! takes a single boolean only, while not() takes vectors only.
    return components.size() == 1 ? "!" + condition : "not(" + condition + ")";
}

std::string GlslCode::swizzle(const Source& source, std::string_view components) {
    std::string result;
    for (const char letter : components) {
        // Each component wanted is led through the source's swizzle: with a swizzle of yzxw, "xz"
        // becomes "yx". Source and destination components stay paired even when the mask leaves
        // some out.
        result += "xyzw"[swizzled(source.swizzle, static_cast<int>(std::string_view("xyzw").find(letter)))];
    }
    return result;
}

std::string GlslCode::read(const Source& source, std::string_view components) {
    // Float constants come from the block or from a definition, all else from a variable of the
    // shader.
    const std::string reg = source.reg.kind == RegisterKind::constant ? readConstant(source.reg) : variable(source.reg);
    const std::string chosen = swizzle(source, components);
    const auto& modifier = modifiers[static_cast<int>(source.modifier)];
    std::string text(modifier.before);
    text += reg;
    if (chosen != "xyzw") text += "." + chosen;
    // The % in a modifier stands for the register itself. Dividing by w gives "(r0.xy / r0.w)",
    // where the divisor takes its component directly from the register, not through the swizzle.
    const size_t divisor = modifier.after.find('%');
    text += modifier.after.substr(0, divisor);
    if (divisor != modifier.after.npos) text.append(reg).append(modifier.after.substr(divisor + 1));
    return text;
}

// Replaces each brace by a source. With a destination mask of xy, "{0} + {1}" becomes "r1.xy +
// c[2].xy", while "{0xyz}" reads these three whatever is written. The source is a single digit
// right after the brace.
std::string GlslCode::fill(std::string_view pattern, const Instruction& instruction) {
    const std::string written = letters(instruction.destination.mask);
    std::string text;
    for (size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] != '{') {
            text += pattern[i];
            continue;
        }
        const size_t end = pattern.find('}', i);
        const std::string_view components = pattern.substr(i + 2, end - i - 2);
        text += read(instruction.sources[pattern[i + 1] - '0'], components.empty() ? written : components);
        // Continues behind the closing brace.
        i = end;
    }
    return text;
}

std::string GlslCode::declareSampler(const Register& reg) {
    const std::string name = nameRegister(reg);
    auto& declared = declared_[static_cast<int>(reg.kind)];
    // Used before: the declaration and the entry in shader_.samplers exist already and must not
    // come twice.
    if (declared[reg.index]) return name;
    declared.set(reg.index);
    const TextureKind kind = samplers_[reg.index];
    // Vertex samplers use units from firstVertexSampler on, so that both stages can be bound
    // together: s1 is unit 17 in a vertex shader and 1 in a pixel shader.
    const auto unit = static_cast<uint8_t>(reg.index + (stage_ == Stage::vertex ? firstVertexSampler : 0));
    shader_.samplers.push_back({unit, kind});
    globals_ += "layout(binding = " + std::to_string(unit) + ") uniform ";
    globals_ += kind == TextureKind::plane ? "sampler2D " : kind == TextureKind::cube ? "samplerCube " : "sampler3D ";
    globals_ += name + ";\n";
    return name;
}

std::string GlslCode::sample(const Instruction& instruction) {
    const Source& sampler = instruction.sources[1];
    const std::string name = declareSampler(sampler.reg);
    const bool plane = samplers_[sampler.reg.index] == TextureKind::plane;
    // A plane is sampled with two coordinates, cubes and volumes with three.
    const std::string_view place = plane ? "{0xy}" : "{0xyz}";
    std::string pattern;
    if (instruction.opcode == Opcode::texldl) {
        pattern = "textureLod(" + name + ", " + std::string(place) + ", {0w})";
    } else if (instruction.opcode == Opcode::texldd) {
        const std::string_view steps = plane ? ", {2xy}, {3xy})" : ", {2xyz}, {3xyz})";
        pattern = "textureGrad(" + name + ", " + std::string(place) + std::string(steps);
    } else {
        pattern = "texture(" + name + ", " + std::string(place);
        // The fourth coordinate either divides the others or is added to the level of detail, as
        // control says.
        if (instruction.control == texProjected) pattern += " / {0w}";
        if (instruction.control == texBiased) pattern += ", {0w}";
        pattern += ")";
    }
    // A texture function returns four components. The sampler's swizzle picks from them, cut down
    // to what the destination takes.
    return fill(pattern, instruction) + "." + swizzle(sampler, letters(instruction.destination.mask));
}

// A dot product for each component, as a shader would do without the matrix instruction: the results are equal.
std::string GlslCode::multiplyMatrix(const Instruction& instruction) {
    const Opcode opcode = instruction.opcode;
    const bool four = opcode == Opcode::m4x4 || opcode == Opcode::m4x3;
    const std::string written = letters(instruction.destination.mask);
    std::string text;
    for (const char letter : written) {
        // The matrix lies in consecutive registers. The letter and not a running count chooses the
        // row: with a mask of xz and a matrix from c4 on, the rows are c4 and c6.
        Instruction row = instruction;
        row.sources[1].reg.index += static_cast<uint16_t>(std::string_view("xyzw").find(letter));
        if (!text.empty()) text += ", ";
        text += fill(four ? "dot({0xyzw}, {1xyzw})" : "dot({0xyz}, {1xyz})", row);
    }
    // A lone dot product is a number already and needs no constructor.
    return written.size() == 1 ? text : vectorType(written.size()) + "(" + text + ")";
}

// Gives one boolean for a single component, else a vector of them, as if and setp need it.
std::string GlslCode::compare(const Instruction& instruction, std::string_view components) {
    const auto& comparison = comparisons[instruction.control];
    const std::string left = read(instruction.sources[0], components), right = read(instruction.sources[1], components);
    if (components.size() == 1) return left + std::string(comparison.sign) + right;
    return std::string(comparison.function) + "(" + left + ", " + right + ")";
}

// Writes one assignment: the value from the table or a special case, then shift, saturation,
// conversion and predicate, each wrapped around the last. The order matters, since saturation has
// to limit the shifted result.
void GlslCode::writeResult(const Instruction& instruction) {
    const Destination& to = instruction.destination;
    const std::string written = letters(to.mask);
    // With no component to write there is nothing to assign, and an empty swizzle would not be
    // valid GLSL.
    if (written.empty()) return;
    const bool single = written.size() == 1;
    std::string value;
    Opcode opcode = instruction.opcode;
    if (describe(program_.model).major >= 2) {  // these two were approximations once
        if (opcode == Opcode::expp) opcode = Opcode::exp;
        if (opcode == Opcode::logp) opcode = Opcode::log;
    }
    const auto found = std::ranges::find(expressions, opcode, &Expression::opcode);
    if (found != std::end(expressions)) {
        value = fill(found->text, instruction);
        // One number for several components has to be spread out, as a dot product into
        // "vec3(dot(...))".
        if (found->width == Width::one && !single) value = vectorType(written.size()) + "(" + value + ")";
        // The text gives all four, so the written ones are picked from it.
        if (found->width == Width::four && written.size() < 4) value += "." + written;
    } else if (opcode == Opcode::cmp) {
        // With a vector of booleans mix chooses the second argument where the condition is true,
        // which is why source 2 comes first. Nothing is blended, so the value not chosen cannot
        // spoil the result.
        value = fill(single ? "({0} >= 0.0 ? {1} : {2})"
                            : "mix({2}, {1}, greaterThanEqual({0}, " + vectorType(written.size()) + "(0.0)))",
                     instruction);
    } else if (opcode == Opcode::setp) {
        value = compare(instruction, written);
    } else if (countFurtherRows(opcode) > 0) {
        // Matrix instructions are known by reading more registers than the one they name.
        value = multiplyMatrix(instruction);
    } else {
        // What is left samples a texture: write has taken out the instructions that give no
        // result.
        value = sample(instruction);
    }

    // The shift is a power of two: 1 multiplies by 2.0, and -1 by 0.5.
    if (to.shift != 0) value = "(" + value + ") * " + formatFloat(std::bit_cast<uint32_t>(std::ldexp(1.0f, to.shift)));
    if (to.saturate) value = "clamp(" + value + ", 0.0, 1.0)";
    if (to.reg.kind == RegisterKind::address) {
        // Address registers hold integers, and floor also rounds negative numbers down: -1.5
        // becomes -2, where a bare conversion would give -1. After mova, which has rounded to a
        // whole number, it changes nothing.
        value = (single ? "int" : "ivec" + std::to_string(written.size())) + "(floor(" + value + "))";
    }
    const std::string target = variable(to.reg) + (written.size() < 4 ? "." + written : "");
    if (instruction.predicate) {
        // Components whose predicate is false keep their old value, so the target is read as well
        // as written.
        value = "mix(" + target + ", " + value + ", " + readCondition(*instruction.predicate, written) + ")";
    }
    line(target + " = " + value + ";");
}

void GlslCode::line(std::string_view text) {
    code_.append(depth_ * 4, ' ').append(text) += '\n';
}

void GlslCode::open(std::string_view text) {
    line(text);
    ++depth_;
}

void GlslCode::close(std::string_view text) {
    --depth_;
    line(text);
}

void GlslCode::write(const Instruction& instruction) {
    const auto& sources = instruction.sources;
    switch (instruction.opcode) {
        case Opcode::nop:
        case Opcode::dcl:
        case Opcode::def:
        // Definitions and declarations were dealt with by the constructor or show up in the
        // beginning of main, so they leave no statement here.
        case Opcode::defi:
        case Opcode::defb: break;
        case Opcode::if_: open("if (" + readCondition(sources[0], "x") + ") {"); break;
        case Opcode::ifc: open("if (" + compare(instruction, "x") + ") {"); break;
        case Opcode::else_:
            // Closes the if and opens the else on one line, leaving the depth as it was.
            --depth_;
            open("} else {");
            break;
        case Opcode::endif:
        case Opcode::endrep: close("}"); break;
        // The count is capped at 255 and a count of 0 or less skips the body.
        case Opcode::rep: open("for (int n = min(" + readInteger(sources[0].reg) + ".x, 255); n > 0; --n) {"); break;
        case Opcode::loop: {
            const std::string counter = variable({RegisterKind::loop}), numbers = readInteger(sources[1].reg);
            // The outer block holds the counter's old value, so that a nested loop can give it
            // back. With an integer register of (3, 10, 2) the body runs three times with the
            // counter at 10, 12 and 14. Two blocks are opened here, and endloop closes both.
            open("{");
            line("int outer = " + counter + ";");
            line(counter + " = " + numbers + ".y;");
            open("for (int n = min(" + numbers + ".x, 255); n > 0; --n, " + counter + " += " + numbers + ".z) {");
            break;
        }
        case Opcode::endloop:
            close("}");
            // Placed after the inner block, so that it also runs when a break leaves the loop
            // early.
            line(variable({RegisterKind::loop}) + " = outer;");
            close("}");
            break;
        case Opcode::break_: line("break;"); break;
        case Opcode::breakc: line("if (" + compare(instruction, "x") + ") break;"); break;
        case Opcode::breakp: line("if (" + readCondition(sources[0], "x") + ") break;"); break;
        case Opcode::call: line(nameRegister(sources[0].reg) + "();"); break;
        case Opcode::callnz:
            line("if (" + readCondition(sources[1], "x") + ") " + nameRegister(sources[0].reg) + "();");
            break;
        case Opcode::texkill: {
            const std::string tested = letters(instruction.destination.mask);
            // The tested register stands as the destination, so a source is made from it to read
            // the components in its mask.
            const std::string value = read({instruction.destination.reg}, tested);
            if (tested.size() == 1) line("if (" + value + " < 0.0) discard;");
            if (tested.size() > 1) {
                // One negative component is enough to discard the pixel. Vectors need lessThan
                // with any, as the operator < takes single numbers only.
                line("if (any(lessThan(" + value + ", " + vectorType(tested.size()) + "(0.0)))) discard;");
            }
            break;
        }
        default: writeResult(instruction); break;
    }
}

// Makes the whole text except the head with the uniform block. The texts given run at the start
// and the end of main, and the registers in them should come from variable, which declares them.
std::string GlslCode::write(std::string_view beginning, std::string_view ending) {
    code_ = "void main() {\n";
    code_ += beginning;
    bool inMain = true;
    const auto endFunction = [&] {
        // The first function to end is main, and it alone gets the ending; exchange clears the
        // flag for those that follow.
        if (std::exchange(inMain, false)) code_ += ending;
        code_ += "}\n";
    };
    bool open = true;
    for (const Instruction& instruction : program_.instructions) {
        if (instruction.opcode == Opcode::ret) {
            endFunction();
            open = false;
        } else if (instruction.opcode == Opcode::label) {
            const std::string function = "void " + nameRegister(instruction.sources[0].reg) + "()";
            // Functions stand behind main, which calls them, so GLSL needs their prototypes in
            // front.
            globals_ += function + ";\n";
            code_ += function + " {\n";
            open = true;
        } else {
            write(instruction);
        }
    }
    // A program may stop without a final ret; its last function still has to be closed.
    if (open) endFunction();
    // Joined last, because globals_ keeps growing while the code is written and has to precede it.
    return globals_ + code_;
}

}  // namespace shader
