/*
 * Turns assembly text into a Program in one pass from left to right. The version comes first,
 * because the model it names decides which instructions and registers can be found. After that the
 * operand letters of each instruction's table entry say what to read next, so line ends carry no
 * meaning. The reading methods share one position in the text, and an error thrown anywhere leaves
 * them all at once with the place it was found. assemble() catches it and turns the place into
 * line and column.
 */
#include <algorithm>
#include <bit>
#include <charconv>

#include "shader/assembly.h"
#include "shader/assemblywords.h"

namespace shader {

namespace {

constexpr bool isLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
constexpr bool isDigit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool isBlank(char c) {
    return c == ' ' || c == '\t' || c == '\r' || c == '\n' || c == '\0';
}

// The number of a component, by either of its names; -1 for another letter.
constexpr int componentOf(char letter) {
    // The string holds both sets of names, so the remainder by 4 joins them: 'b' is found at 6 and
    // gives 2, the same as 'z'.
    const size_t place = std::string_view("xyzwrgba").find(letter);
    return place == std::string_view::npos ? -1 : static_cast<int>(place % 4);
}

// Empty entries in the tables stand for numbers without a word. An empty name must not match them,
// so it gives -1 like an unknown one.
template <size_t n>
int indexOf(const std::string_view (&names)[n], std::string_view name) {
    const auto found = std::ranges::find(names, name);
    return found == std::end(names) || name.empty() ? -1 : static_cast<int>(found - names);
}

// Reads the text from its beginning to its end; whoever finds an error throws it, with its place.
class Assembler {
public:
    // The place is an offset in bytes from the beginning of the text.
    struct Error {
        size_t place;
        std::string text;
    };

    // Only a view is kept, so the text must outlive the assembler.
    explicit Assembler(std::string_view text) : text_(text) {}

    // Can be called once for each object, as the finished program is moved out at the end.
    Program run() {
        skipBlanks();
        const size_t begin = position_;
        const ModelInfo* model = findModel(readWhile([](char c) { return isLetter(c) || isDigit(c) || c == '_'; }));
        if (!model) throw Error{begin, "a program begins with its version, such as ps_2_0"};
        program_.model = model->model;
        for (skipBlanks(); position_ < text_.size(); skipBlanks()) readInstruction();
        // What can only be seen of a program as a whole, such as blocks without an end.
        std::string error;
        // Encoding and decoding the result applies the decoder's checks to it. Such an error
        // belongs to no single word, so it is reported at the end of the text.
        if (!decode(encode(program_), &error)) throw Error{text_.size(), error};
        return std::move(program_);
    }

private:
    [[noreturn]] void fail(std::string text) const { throw Error{position_, std::move(text)}; }

    // Past the end this gives '\0', which is neither letter, digit nor component, so callers can
    // test the result without checking the length first.
    char peek(size_t ahead = 0) const { return position_ + ahead < text_.size() ? text_[position_ + ahead] : '\0'; }

    // Moves on only when the whole expected text is there, which lets callers try one alternative
    // after another. Blanks before it are not skipped.
    bool take(std::string_view expected) {
        if (!text_.substr(position_).starts_with(expected)) return false;
        position_ += expected.size();
        return true;
    }

    void expect(std::string_view expected) {
        skipBlanks();
        if (!take(expected)) fail("\"" + std::string(expected) + "\" expected");
        skipBlanks();
    }

    template <typename Belongs>
    std::string_view readWhile(Belongs belongs) {
        const size_t begin = position_;
        while (position_ < text_.size() && belongs(text_[position_])) ++position_;
        return text_.substr(begin, position_ - begin);
    }

    void skipBlanks() {
        while (position_ < text_.size()) {
            if (isBlank(text_[position_])) {
                ++position_;
            } else if (take("//") || take(";")) {
                // The line end itself is left for the next round, which skips it as a blank.
                // Without one, find gives npos and the comment reaches to the end of the text.
                position_ = std::min(text_.find('\n', position_), text_.size());
            } else if (take("/*")) {
                const size_t end = text_.find("*/", position_);
                // A comment that is never closed swallows the rest of the text without an error.
                position_ = end == text_.npos ? text_.size() : end + 2;
            } else {
                break;
            }
        }
    }

    // Reads an optional "+", an optional predicate in parentheses, the name with its suffixes, and
    // then as many operands as the table entry has letters.
    void readInstruction() {
        Instruction instruction;
        if (take("+")) {
            instruction.coissue = true;
            skipBlanks();
        }
        if (take("(")) {
            skipBlanks();
            instruction.predicate = readSource('P');
            expect(")");
        }
        const InstructionInfo& info = readName(instruction);
        // Sources are counted apart from the operands, since a destination takes a letter but no
        // place among the sources.
        int sources = 0;
        for (size_t i = 0; i < info.operands.size(); ++i) {
            if (i > 0) expect(",");
            skipBlanks();
            const char operand = info.operands[i];
            if (isSource(operand)) {
                instruction.sources[sources++] = readSource(operand);
            } else {
                readDestination(operand, instruction.destination);
                readValues(operand, instruction.values);
            }
        }
        program_.instructions.push_back(instruction);
    }

    // "mul_sat_pp", "if_gt", "dcl_texcoord3": the instruction, and what its suffixes say.
    const InstructionInfo& readName(Instruction& instruction) {
        const size_t begin = position_;
        const auto belongs = [](char c) { return isLetter(c) || isDigit(c); };
        const std::string_view name = readWhile(belongs);
        // The comparison is looked at before the lookup, without being consumed, because
        // findInstruction needs to know whether one follows. The suffix loop below then reads it.
        // Index 0 is the empty name, hence the test for more than 0.
        const bool compares = peek() == '_' && indexOf(comparisonNames, text_.substr(position_ + 1, 2)) > 0;
        const InstructionInfo* info = findInstruction(name, compares, program_.model);
        if (!info) {
            // Goes back so that the error points at the beginning of the name.
            position_ = begin;
            fail("no instruction of " + std::string(describe(program_.model).name));
        }
        instruction.opcode = info->opcode;
        instruction.control = info->control;
        while (take("_")) {
            const std::string_view suffix = readWhile(belongs);
            if (!readSuffix(*info, suffix, instruction)) fail("unknown suffix \"" + std::string(suffix) + "\"");
        }
        return *info;
    }

    // Tries the meanings in turn: a comparison if the instruction takes one, then a declaration
    // for dcl, then a change to the result, which needs an instruction with a destination. False
    // means that none of them fits.
    static bool readSuffix(const InstructionInfo& info, std::string_view suffix, Instruction& instruction) {
        const int comparison = indexOf(comparisonNames, suffix);
        if (info.control == anyComparison && comparison > 0) {
            instruction.control = static_cast<uint8_t>(comparison);
            return true;
        }
        if (info.opcode == Opcode::dcl && readDeclaration(suffix, instruction.declaration)) return true;
        const auto found = std::ranges::find(resultSuffixes, suffix, &ResultSuffix::text);
        if (found == std::end(resultSuffixes) || !info.hasDestination()) return false;
        if (found->flag) {
            instruction.destination.*found->flag = true;
        } else {
            // The shift is a power of two: "x4" stores 2 and "d4" stores -2.
            instruction.destination.shift = found->shift;
        }
        return true;
    }

    static bool readDeclaration(std::string_view suffix, Declaration& declaration) {
        // Texture kinds must be tried first, because "2d" begins with a digit and would leave an
        // empty usage name below.
        if (const int texture = indexOf(textureNames, suffix); texture >= 0) {
            declaration.texture = static_cast<TextureKind>(texture);
            return true;
        }
        // Splits the usage from its number: "texcoord3" gives usage 5 and index 3. Without digits
        // from_chars leaves the index at 0, so "texcoord" means the same as "texcoord0".
        const size_t digits = std::min(suffix.find_first_of("0123456789"), suffix.size());
        const int usage = indexOf(usageNames, suffix.substr(0, digits));
        uint32_t index = 0;
        std::from_chars(suffix.data() + digits, suffix.data() + suffix.size(), index);
        if (usage < 0 || index > 255) return false;
        declaration.usage = static_cast<uint8_t>(usage);
        declaration.usageIndex = static_cast<uint8_t>(index);
        return true;
    }

    // A value too large for T is an error, not cut off. from_chars ignores the locale and accepts
    // neither leading blanks, a plus sign nor "0x", so callers must take these away first.
    template <typename T>
    T readNumber(int base = 10) {
        T value{};
        const char *begin = text_.data() + position_, *end = text_.data() + text_.size();
        std::from_chars_result result{};
        if constexpr (std::is_floating_point_v<T>) {
            result = std::from_chars(begin, end, value);
        } else {
            result = std::from_chars(begin, end, value, base);
        }
        if (result.ec != std::errc()) fail("a number expected");
        position_ += static_cast<size_t>(result.ptr - begin);
        return value;
    }

    Register readRegister(char operand) {
        const size_t begin = position_;
        // Only letters are read here, so in "r12" the name is "r" and the digits are left for the
        // number below.
        const std::string_view name = readWhile(isLetter);
        Register reg;
        if (!findRegister(name, operand, reg)) {
            position_ = begin;
            fail("no register that can stand here");
        }
        // Digits replace the index that findRegister has set from the name; without digits that
        // index stays.
        if (isDigit(peek())) {
            reg.index = readNumber<uint16_t>();
            // The register number has eleven bits in a shader token, so 2047 is the largest.
            if (reg.index > 2047) fail("a register number is too large");
        }
        if (take("[")) {
            readAddress(reg);
            expect("]");
        }
        return reg;
    }

    // Tries each kind that the operand accepts and the model has. A kind may have several names
    // separated by a space, and the place of the matching name becomes the index: the second name
    // gives 1.
    bool findRegister(std::string_view name, char operand, Register& reg) const {
        for (int kind = 0; kind <= static_cast<int>(RegisterKind::predicate); ++kind) {
            reg.kind = static_cast<RegisterKind>(kind);
            if (!accepts(operand, reg.kind) || registerCount(reg.kind, program_.model) == 0) continue;
            std::string_view names = describe(reg.kind).name;
            for (reg.index = 0; !names.empty(); ++reg.index) {
                const size_t end = std::min(names.find(' '), names.size());
                if (names.substr(0, end) == name) return true;
                names.remove_prefix(std::min(end + 1, names.size()));
            }
        }
        return false;
    }

    // c[a0.x + 5], c[5 + a0.x] and c5[a0.x] are the same.
    void readAddress(Register& reg) {
        // Collects the sum in 32 bits, starting from the number before the bracket, so that the
        // limit is checked before it is narrowed: c5[a0.x + 3] gives index 8 relative to a0.x.
        uint32_t index = reg.index;
        do {
            skipBlanks();
            if (isDigit(peek())) {
                index += readNumber<uint16_t>();
            } else if (take("aL")) {
                reg.relative = Register::Relative::loop;
            } else if (take("a0.") && componentOf(peek()) >= 0) {
                reg.relative = Register::Relative::address;
                reg.component = static_cast<uint8_t>(componentOf(text_[position_++]));
            } else {
                fail("an address expected, such as a0.x + 5");
            }
            skipBlanks();
        } while (take("+"));
        if (index > 2047) fail("a register number is too large");
        reg.index = static_cast<uint16_t>(index);
    }

    void readDestination(char operand, Destination& destination) {
        destination.reg = readRegister(operand);
        if (!take(".")) return;
        // Once a dot follows, the mask that the destination began with no longer counts, and just
        // the named components are written.
        destination.mask = 0;
        for (const char letter : readWhile(isLetter)) {
            const int component = componentOf(letter);
            // Shifting leaves the bits of this component and the later ones, so letters must come
            // in order and only once: "xz" gives 1, then 5, while "zx" fails because 4 >> 0 is not
            // zero.
            if (component < 0 || destination.mask >> component) fail("an impossible write mask");
            destination.mask |= 1 << component;
        }
        if (destination.mask == 0) fail("a write mask expected");
    }

    Source readSource(char operand) {
        Source source;
        std::string_view before;
        if (take("-")) {
            before = "-";
        } else if (take("!")) {
            before = "!";
        } else if (take("1")) {
            // The minus sign may stand apart from the 1, as expect skips blanks on both sides.
            expect("-");
            before = "1-";
        }
        skipBlanks();
        source.reg = readRegister(operand);
        const size_t begin = position_;
        if (take("_")) readWhile([](char c) { return isLetter(c) || isDigit(c); });
        const std::string_view after = text_.substr(begin, position_ - begin);
        // Only pairs in the table are allowed, and the place in the table is the modifier's
        // number: "-" with "_bx2" is entry 5, while "!" with "_bx2" is refused.
        const auto affix = std::ranges::find_if(
            sourceAffixes, [&](const SourceAffix& known) { return known.before == before && known.after == after; });
        if (affix == std::end(sourceAffixes)) fail("an unknown source modifier");
        source.modifier = static_cast<Modifier>(affix - sourceAffixes);
        if (take(".")) source.swizzle = readSwizzle();
        return source;
    }

    // Fewer than four letters repeat the last one.
    uint8_t readSwizzle() {
        const std::string_view letters = readWhile(isLetter);
        if (letters.empty() || letters.size() > 4) fail("a swizzle has one to four components");
        int components[4];
        for (size_t i = 0; i < 4; ++i) {
            // The index stops at the last letter, so "xy" is read as x, y, y, y.
            components[i] = componentOf(letters[std::min(i, letters.size() - 1)]);
            if (components[i] < 0) fail("an unknown component");
        }
        return makeSwizzle(components[0], components[1], components[2], components[3]);
    }

    void readValues(char definition, std::array<uint32_t, 4>& values) {
        // A definition has its values after the register: four for 'c' and 'i', one for 'b'. Other
        // operand letters read nothing here.
        const int count = definition == 'c' || definition == 'i' ? 4 : definition == 'b' ? 1 : 0;
        for (int i = 0; i < count; ++i) {
            expect(",");
            values[i] = readValue(definition);
        }
    }

    // Gives the bits as they are stored: 1.0 becomes 0x3F800000 and the integer -1 becomes
    // 0xFFFFFFFF. Hexadecimal digits are taken as the bits themselves, even in a float definition,
    // so patterns that no decimal number can express can still be written.
    uint32_t readValue(char definition) {
        if (take("0x")) return readNumber<uint32_t>(16);
        if (definition == 'c') return std::bit_cast<uint32_t>(readNumber<float>());
        if (definition == 'i') return static_cast<uint32_t>(readNumber<int32_t>());
        if (take("true")) return 1;
        return take("false") ? 0 : readNumber<uint32_t>();
    }

    std::string_view text_;
    size_t position_ = 0;
    Program program_;
};

// Lines and columns count from 1, and columns count bytes: in "ps_2_0\nmov" place 7 is (2,1).
std::string describePlace(std::string_view text, size_t place) {
    const std::string_view before = text.substr(0, place);
    const size_t lineBegin = before.rfind('\n') + 1;  // npos + 1 is 0
    return "memory(" + std::to_string(std::ranges::count(before, '\n') + 1) + "," +
           std::to_string(place - lineBegin + 1) + ")";
}

}  // namespace

// Errors of the text end here and become an empty result. On success `messages` is left untouched.
std::optional<Program> assemble(std::string_view text, std::string* messages) {
    try {
        return Assembler(text).run();
    } catch (const Assembler::Error& error) {
        if (messages) *messages = describePlace(text, error.place) + ": error: " + error.text + "\n";
        return std::nullopt;
    }
}

}  // namespace shader
