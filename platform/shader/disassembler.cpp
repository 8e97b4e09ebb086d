/*
 * Prints a program as assembly text, plain or as an HTML page with coloured words. The constructor
 * does all the work: it writes the comment, the name of the model and then one line for each
 * instruction, and text() moves the result out. The operand letters in InstructionInfo drive each
 * line, saying which sources, destination and values follow the name. Names and operands go
 * through put, which colours and escapes them, while depth_ carries the indentation from one
 * instruction to the next.
 */
#include <bit>
#include <charconv>
#include <cmath>

#include "shader/assembly.h"
#include "shader/assemblywords.h"

namespace shader {

namespace {

// The order is that of the colours in put, which uses the value as an index.
enum class Word { plain, instruction, reg, number, comment };

// Holds a reference to the program, which therefore has to outlive it; disassemble uses it as a
// temporary only.
class Disassembler {
public:
    explicit Disassembler(const Program& program, const Disassembly& form) : program_(program), html_(form.html) {
        if (html_) text_ += "<html><body><pre>\n";
        writeComment(form.comment);
        indent();
        put(Word::instruction, describe(program.model).name);
        text_ += '\n';
        for (const Instruction& instruction : program.instructions) write(instruction);
        if (html_) text_ += "</pre></body></html>\n";
    }

    // Callable on an expiring object only, since it empties text_.
    std::string text() && { return std::move(text_); }

private:
    void put(Word word, std::string_view text) {
        constexpr std::string_view colors[] = {"", "0000A0", "006000", "A04000", "808080"};
        const bool colored = html_ && word != Word::plain;
        if (colored) text_.append("<font color=\"#").append(colors[static_cast<int>(word)]).append("\">");
        // Opening brackets and ampersands would be read as markup on an HTML page, so they become
        // entities there. Plain text keeps them as they are.
        for (const char c : text) {
            if (html_ && c == '<') {
                text_ += "&lt;";
            } else if (html_ && c == '&') {
                text_ += "&amp;";
            } else {
                text_ += c;
            }
        }
        if (colored) text_ += "</font>";
    }

    void writeComment(std::string_view comment) {
        while (!comment.empty()) {
            // Without a further line break find gives npos, and the minimum turns that into the
            // end of the comment.
            const size_t end = std::min(comment.find('\n'), comment.size());
            put(Word::comment, "// " + std::string(comment.substr(0, end)));
            text_ += '\n';
            // Skips the line break too, but not past the end: "a\nb" gives two lines, and so does
            // "a\nb\n".
            comment.remove_prefix(std::min(end + 1, comment.size()));
        }
    }

    void indent() { text_.append(4 * (1 + depth_), ' '); }

    void write(const Instruction& instruction) {
        const InstructionInfo& info = describe(instruction, program_.model);
        // What closes a block steps back before its own line is indented, so that it lines up with
        // what opened the block. An else does both: back here, and forward again after its line.
        switch (instruction.opcode) {
            case Opcode::else_:
            case Opcode::endif:
            case Opcode::endloop:
            case Opcode::endrep: --depth_; break;
            default: break;
        }
        indent();
        if (instruction.coissue) text_ += "+ ";
        if (instruction.predicate) {
            text_ += '(';
            write(*instruction.predicate);
            text_ += ") ";
        }
        writeName(instruction, info);
        std::string_view separator = " ";
        // Sources are taken in the order in which their letters come, whatever stands between
        // them.
        int sources = 0;
        for (const char operand : info.operands) {
            text_ += separator;
            separator = ", ";
            if (isSource(operand)) {
                write(instruction.sources[sources++]);
            } else {
                write(instruction.destination);
                // Prints something for the letters of definitions only, where the values follow
                // the register as further operands.
                writeValues(operand, instruction.values);
            }
        }
        text_ += '\n';
        switch (instruction.opcode) {
            case Opcode::if_:
            case Opcode::ifc:
            case Opcode::else_:
            case Opcode::loop:
            case Opcode::rep: ++depth_; break;
            default: break;
        }
    }

    void writeName(const Instruction& instruction, const InstructionInfo& info) {
        std::string name(info.mnemonic);
        const auto add = [&](std::string_view suffix) { name.append("_").append(suffix); };
        if (info.control == anyComparison) add(comparisonNames[instruction.control]);
        if (instruction.opcode == Opcode::dcl) {
            const Declaration& declaration = instruction.declaration;
            // A usage other than 0 with index 0 is written even where the register would not need
            // it. The pair 0, 0 is also what a declaration without a usage holds, so there the
            // kind of register decides.
            const bool saysUsage = declaration.usage != 0 || declaration.usageIndex != 0 || hasUsage(instruction);
            if (declaration.texture != TextureKind::none) {
                add(textureNames[static_cast<int>(declaration.texture)]);
            } else if (saysUsage) {
                add(usageNames[declaration.usage]);
                // Index 0 is left out: a usage with index 2 ends in "2", one with index 0 in
                // nothing.
                if (declaration.usageIndex > 0) name += std::to_string(declaration.usageIndex);
            }
        }
        if (info.hasDestination()) {
            const Destination& destination = instruction.destination;
            for (const ResultSuffix& suffix : resultSuffixes) {
                // A row of the table either points to a flag of Destination or names a shift,
                // which has to match exactly.
                const bool applies = suffix.flag ? destination.*suffix.flag : destination.shift == suffix.shift;
                if (applies) add(suffix.text);
            }
        }
        put(Word::instruction, name);
    }

    // Pixel shaders below 3.0 have registers whose names say enough.
    bool hasUsage(const Instruction& declaration) const {
        const ModelInfo& model = describe(program_.model);
        const RegisterKind kind = declaration.destination.reg.kind;
        return kind != RegisterKind::misc && !(model.stage == Stage::pixel && model.major < 3);
    }

    void write(const Register& reg) {
        // Without relative addressing the register has a fixed name. Otherwise the index moves
        // into the brackets behind the address, as in c[a0.x + 5], and an index of 0 is left out.
        if (reg.relative == Register::Relative::none) {
            put(Word::reg, nameRegister(reg));
            return;
        }
        std::string name(describe(reg.kind).name);
        name += reg.relative == Register::Relative::loop ? "[aL" : std::string("[a0.") + "xyzw"[reg.component];
        if (reg.index > 0) name += " + " + std::to_string(reg.index);
        put(Word::reg, name + "]");
    }

    void write(const Destination& destination) {
        write(destination.reg);
        // A full mask is the default and is not written.
        if (destination.mask == maskAll) return;
        text_ += '.';
        for (int i = 0; i < 4; ++i) {
            // Bit 0 is x and bit 3 is w, so a mask of 5 gives ".xz".
            if (destination.mask >> i & 1) text_ += "xyzw"[i];
        }
    }

    void write(const Source& source) {
        const SourceAffix& affix = sourceAffixes[static_cast<int>(source.modifier)];
        put(Word::plain, affix.before);
        write(source.reg);
        put(Word::plain, affix.after);
        if (source.swizzle == swizzleNone) return;
        // Two bits choose each component, and multiplying by 0x55 repeats one choice four times: 2
        // becomes 0xAA, which is z everywhere and is written as ".z". A swizzle with differing
        // choices gets all four letters.
        const bool same = source.swizzle == (source.swizzle & 3) * 0x55;
        text_ += '.';
        for (int i = 0; i < (same ? 1 : 4); ++i) text_ += "xyzw"[swizzled(source.swizzle, i)];
    }

    void writeValues(char definition, const std::array<uint32_t, 4>& values) {
        // Four floats for c, four integers for i, one boolean for b, nothing for other letters.
        const int count = definition == 'c' || definition == 'i' ? 4 : definition == 'b' ? 1 : 0;
        for (int i = 0; i < count; ++i) {
            text_ += ", ";
            put(Word::number, definition == 'c'   ? formatFloat(values[i])
                              : definition == 'i' ? std::to_string(static_cast<int32_t>(values[i]))
                              : values[i] == 0    ? "false"
                              : values[i] == 1    ? "true"
                                                  : std::to_string(values[i]));
        }
    }

    // The shortest number that reads back as the same; what is no number is written as its bits.
    static std::string formatFloat(uint32_t bits) {
        char text[32];
        const auto value = std::bit_cast<float>(bits);
        // Without a precision to_chars gives the shortest digits that read back as the same float,
        // so 0.1f prints as 0.1.
        if (std::isfinite(value)) return {text, std::to_chars(text, std::end(text), value).ptr};
        // Infinities and NaNs land here: positive infinity prints as 0x7f800000.
        return "0x" + std::string(text, std::to_chars(text, std::end(text), bits, 16).ptr);
    }

    const Program& program_;
    const bool html_;
    std::string text_;
    int depth_ = 0;
};

}  // namespace

std::string disassemble(const Program& program, const Disassembly& form) {
    return Disassembler(program, form).text();
}

}  // namespace shader
