/*
 * Decodes Direct3D 9 shader token streams into a Program, encodes them again, and measures them
 * and checks them against the limits of their model. Decoder walks the stream with one cursor,
 * position_, which its read methods share and advance; the table row of an instruction says which
 * operands come next. At the end token it goes over the finished list once more for blocks and
 * subroutines. Encoder writes the same fields in the same order, so a change to the layout on one
 * side needs its counterpart on the other. measure follows the format separately, without knowing
 * a length.
 */
#include "shader/tokens.h"

#include <algorithm>
#include <bitset>

namespace shader {

namespace {

constexpr uint32_t endToken = 0x0000FFFF;
constexpr uint32_t commentOpcode = 0xFFFE;
constexpr uint32_t parameterBit = 0x80000000;
constexpr uint32_t coissueBit = 0x40000000;
constexpr uint32_t predicatedBit = 0x10000000;
constexpr uint32_t relativeBit = 0x00002000;
constexpr size_t longestStream = 1 << 20;

constexpr bool isComment(uint32_t token) {
    return (token & 0xFFFF) == commentOpcode && !(token & parameterBit);
}
// Fifteen bits above the opcode: 0x0003FFFE announces three tokens after itself.
constexpr uint32_t commentLength(uint32_t token) {
    return token >> 16 & 0x7FFF;
}

constexpr int valueCount(char definition) {
    return definition == 'b' ? 1 : 4;
}

// The others have a name each.
constexpr bool isNumbered(RegisterKind kind) {
    return kind != RegisterKind::rasterizerOut && kind != RegisterKind::misc && kind != RegisterKind::depthOut &&
           kind != RegisterKind::loop;
}

// Good for one stream and one call of run. After a failure `program` is half filled, so decode
// hands it out only on success. The span does not own its tokens; they must outlive the decoder.
class Decoder {
public:
    explicit Decoder(std::span<const uint32_t> tokens) : tokens_(tokens) {}

    bool run() {
        const ModelInfo* model = tokens_.empty() ? nullptr : findModel(tokens_[0]);
        if (!model) return fail("it does not begin with a known version");
        program.model = model->model;
        major_ = model->major;
        position_ = 1;
        // Each round starts on a comment or an instruction. The readers move position_ past all
        // that belongs to it, so the loop itself does not advance.
        while (position_ < tokens_.size()) {
            const uint32_t token = tokens_[position_];
            // Tokens behind the end token are not looked at. Errors in blocks are found only here,
            // so they carry the position of the end token.
            if (token == endToken) return checkBlocks();
            if (!(isComment(token) ? readComment(token) : readInstruction(token))) return false;
        }
        return fail("it has no end");
    }

    Program program;
    std::string error;

private:
    // Returns false so that a check can end in `return fail(...)` or `|| fail(...)`. The position
    // is the cursor's: for an operand that was read and then refused, it points behind it.
    bool fail(std::string_view what) {
        error = "token " + std::to_string(position_) + ": " + std::string(what);
        return false;
    }

    bool readComment(uint32_t token) {
        const size_t length = commentLength(token);
        // The subtraction cannot wrap, since run calls this with position_ inside the stream. With
        // 6 tokens left, this one included, a length of 5 fits and 6 does not.
        if (length >= tokens_.size() - position_) return fail("a comment reaches beyond the end");
        const auto begin = tokens_.begin() + position_ + 1;
        // Empty comments are dropped, and the place of the others among the instructions is not
        // kept: encode puts them all right after the version.
        if (length > 0) program.comments.emplace_back(begin, begin + length);
        position_ += 1 + length;
        return true;
    }

    bool readInstruction(uint32_t token) {
        Instruction instruction{.opcode = static_cast<Opcode>(token & 0xFFFF),
                                .control = static_cast<uint8_t>(token >> 16 & 0xFF),
                                .coissue = (token & coissueBit) != 0};
        const InstructionInfo* info = findInstruction(instruction.opcode, instruction.control, program.model);
        if (!info || token & parameterBit) return fail("no instruction of this model");
        if (instruction.coissue && (major_ > 1 || describe(program.model).stage != Stage::pixel)) {
            return fail("nothing runs together in this model");
        }
        const bool predicated = token & predicatedBit;
        // The predicate is read right after the destination, so the row has to begin with one.
        if (predicated && !(info->operands.starts_with('d') && has(RegisterKind::predicate))) {
            return fail("this cannot depend on a predicate");
        }
        const size_t begin = ++position_;
        if (!readOperands(*info, predicated, instruction)) return false;
        // From model 2 on, bits 24 to 27 count the tokens after the first, those of addresses and
        // predicates too. A mov to r0 from c[a0.x + 5] has destination, source and address: 3.
        if (major_ >= 2 && position_ - begin != (token >> 24 & 0xF)) return fail("operands do not fill their length");
        program.instructions.push_back(std::move(instruction));
        return true;
    }

    // The letters of the row stand in the order of the stream. Sources fill their array from the
    // front; 'u' takes two tokens, the usage and then the register.
    bool readOperands(const InstructionInfo& info, bool predicated, Instruction& instruction) {
        int sources = 0;
        for (const char operand : info.operands) {
            if (isSource(operand)) {
                if (!readSource(operand, instruction.sources[sources++])) return false;
                continue;
            }
            if (operand == 'u' && !readDeclaration(instruction.declaration)) return false;
            if (!readDestination(operand, instruction.destination)) return false;
            // Has to wait for the destination: which texture kinds are right depends on whether
            // the register is a sampler.
            if (operand == 'u' && !checkDeclaration(instruction)) return false;
            if (operand == 'c' || operand == 'i' || operand == 'b') {
                for (int i = 0; i < valueCount(operand); ++i) {
                    if (position_ >= tokens_.size()) return fail("a definition is cut short");
                    // Raw bits, so the top bit is not asked for as in readParameter: 1.0 is
                    // 0x3F800000 and has it clear.
                    instruction.values[i] = tokens_[position_++];
                }
            }
            if (predicated && !readSource('P', instruction.predicate.emplace())) return false;
        }
        return true;
    }

    // Operand tokens have the top bit set, the end token and instructions do not. So an
    // instruction with too few operands stops here instead of swallowing what follows. On failure
    // the cursor stays.
    bool readParameter(uint32_t& token) {
        if (position_ >= tokens_.size() || !(tokens_[position_] & parameterBit)) return fail("an operand is missing");
        token = tokens_[position_++];
        return true;
    }

    bool readRegister(char operand, uint32_t token, Register& reg) {
        // The number is split: its low three bits are bits 28 to 30 of the token, the upper two
        // are bits 11 and 12. 0xA0000800 gives 2 | 8, number 10.
        const uint8_t number = (token >> 28 & 7) | (token >> 8 & 0x18);
        const RegisterInfo* info = findRegister(number, program.model);
        if (!info || !accepts(operand, info->kind)) return fail("no such register here");
        reg.kind = info->kind;
        // Eleven bits, 0 to 2047; the bitsets in checkBlocks are sized for this range.
        reg.index = token & 0x7FF;
        if (reg.index > 0 && isSingle(reg.kind)) return fail("there is only one such register");
        if (reg.kind == RegisterKind::rasterizerOut && reg.index > oPts) return fail("no such register here");
        if (reg.kind == RegisterKind::misc && reg.index > vFace) return fail("no such register here");
        // An address token follows its operand directly, so it is taken here, before the caller
        // goes on to the next operand.
        return !(token & relativeBit) || readAddress(reg);
    }

    static bool isSingle(RegisterKind kind) {
        return kind == RegisterKind::address || kind == RegisterKind::loop || kind == RegisterKind::predicate ||
               kind == RegisterKind::depthOut;
    }

    // What a register number is relative to: from model 2 on a token of its own, a0.x before.
    bool readAddress(Register& reg) {
        // No token follows in these models: the bit alone means a0.x, and `component` keeps its 0.
        if (major_ < 2) {
            if (!has(RegisterKind::address) || reg.kind != RegisterKind::constant) return fail("no address here");
            reg.relative = Register::Relative::address;
            return true;
        }
        uint32_t token = 0;
        if (!readParameter(token)) return false;
        const RegisterInfo* info = findRegister((token >> 28 & 7) | (token >> 8 & 0x18), program.model);
        const bool loop = info && info->kind == RegisterKind::loop;
        const bool address = info && info->kind == RegisterKind::address;
        const bool known =
            reg.kind == RegisterKind::constant || reg.kind == RegisterKind::input || reg.kind == RegisterKind::output;
        // The address register must be plain: an index or a relative bit of its own is refused, so
        // addresses cannot form a chain.
        if ((!loop && !address) || !known || token & (relativeBit | 0x7FF)) return fail("no address here");
        reg.relative = loop ? Register::Relative::loop : Register::Relative::address;
        // Only the first component of the swizzle is kept; Encoder repeats it in all four.
        reg.component = loop ? 0 : token >> 16 & 3;
        return true;
    }

    bool readSource(char operand, Source& source) {
        uint32_t token = 0;
        if (!readParameter(token) || !readRegister(operand, token, source.reg)) return false;
        source.swizzle = token >> 16 & 0xFF;
        source.modifier = static_cast<Modifier>(token >> 24 & 0xF);
        // The four bits can also hold 14 and 15, for which Modifier has no value.
        if (source.modifier > Modifier::not_) return fail("an unknown source modifier");
        return true;
    }

    bool readDestination(char operand, Destination& destination) {
        uint32_t token = 0;
        if (!readParameter(token) || !readRegister(operand, token, destination.reg)) return false;
        destination.mask = token >> 16 & 0xF;
        if (destination.mask == 0) return fail("nothing is written");
        destination.saturate = token >> 20 & 1;
        destination.partialPrecision = token >> 21 & 1;
        destination.centroid = token >> 22 & 1;
        const int shift = token >> 24 & 0xF;
        // Four bits in two's complement: 1 stays 1, 15 becomes -1 and 13 becomes -3. The values 4
        // to 12 become 4 to 7 or -8 to -4 and are refused.
        destination.shift = static_cast<int8_t>(shift < 8 ? shift : shift - 16);
        if (destination.shift < -3 || destination.shift > 3) return fail("an unknown result shift");
        return true;
    }

    bool readDeclaration(Declaration& declaration) {
        uint32_t token = 0;
        if (!readParameter(token)) return false;
        declaration.usage = token & 0x1F;
        // Eight bits are kept, so an index above 15 passes here and is left for findExcess to
        // report.
        declaration.usageIndex = token >> 16 & 0xFF;
        declaration.texture = static_cast<TextureKind>(token >> 27 & 0xF);
        return declaration.usage <= D3DDECLUSAGE_SAMPLE || fail("an unknown usage");
    }

    // Samplers have a kind of texture, everything else has a usage.
    bool checkDeclaration(Instruction& instruction) {
        const TextureKind texture = instruction.declaration.texture;
        if (instruction.destination.reg.kind != RegisterKind::sampler) {
            return texture == TextureKind::none || fail("only samplers read textures");
        }
        // Resets the usage and its index, so that sampler declarations with the same texture kind
        // compare equal.
        instruction.declaration = {.texture = texture};
        return (texture >= TextureKind::plane && texture <= TextureKind::volume) || fail("an unknown kind of texture");
    }

    bool has(RegisterKind kind) const { return registerCount(kind, program.model) > 0; }

    // Every block that begins must end, in the right order, and calls lead only to subroutines further on: so none can
    // call itself.
    bool checkBlocks() {
        // Blocks not yet closed, innermost last, each as the opcode that opened it.
        std::vector<Opcode> open;
        std::bitset<2048> called, defined;
        bool returned = false;  // between two subroutines
        for (const Instruction& instruction : program.instructions) {
            const Opcode opcode = instruction.opcode;
            if (returned && opcode != Opcode::label) return fail("an instruction that nobody reaches");
            // Pops the innermost block if one of the given opcodes opened it; otherwise the stack
            // stays as it is and the answer is false.
            const auto closes = [&](auto... begin) {
                const bool right = !open.empty() && ((open.back() == begin) || ...);
                if (right) open.pop_back();
                return right;
            };
            const auto loops = [&] {
                return std::ranges::count(open, Opcode::loop) + std::ranges::count(open, Opcode::rep);
            };
            bool sound = true;
            switch (opcode) {
                case Opcode::if_:
                case Opcode::ifc:
                case Opcode::loop:
                case Opcode::rep: open.push_back(opcode); break;
                case Opcode::else_:
                    // An else closes its if and opens a block of its own, so a second else finds
                    // else_ on top and fails.
                    sound = closes(Opcode::if_, Opcode::ifc);
                    open.push_back(opcode);
                    break;
                case Opcode::endif: sound = closes(Opcode::if_, Opcode::ifc, Opcode::else_); break;
                case Opcode::endloop: sound = closes(Opcode::loop); break;
                case Opcode::endrep: sound = closes(Opcode::rep); break;
                case Opcode::break_:
                case Opcode::breakc:
                // The loop need not be the innermost block: a break inside an if inside a loop is
                // fine.
                case Opcode::breakp: sound = loops() > 0; break;
                case Opcode::call:
                case Opcode::callnz:
                    // A label already seen lies further back or begins the subroutine being read.
                    // Inside subroutine 0 a call to 0 fails, while a call to 1, not yet seen,
                    // passes and is noted in `called` for the check at the end.
                    sound = !defined[instruction.sources[0].reg.index];
                    called.set(instruction.sources[0].reg.index);
                    break;
                case Opcode::label:
                    // The ret before it keeps control from running into the subroutine from above.
                    // A number may be defined once.
                    sound = returned && !defined[instruction.sources[0].reg.index];
                    defined.set(instruction.sources[0].reg.index);
                    returned = false;
                    break;
                case Opcode::ret:
                    // Accepted only outside all blocks, where it ends the main program or a
                    // subroutine.
                    sound = open.empty();
                    returned = true;
                    break;
                default: break;
            }
            if (!sound) return fail("blocks or subroutines in disorder");
            if (open.size() > maximumNesting || loops() > maximumLoopNesting) return fail("blocks nested too deeply");
        }
        // With subroutines the last one needs its ret; a program without them may end without any.
        if (!open.empty() || (defined.any() && !returned)) return fail("a block has no end");
        return (called & ~defined).none() || fail("a subroutine is missing");
    }

    std::span<const uint32_t> tokens_;
    size_t position_ = 0;
    int major_ = 0;
};

// Reverses the split in readRegister: number 10 becomes 2 in bits 28 to 30 and a set bit 11. The
// callers add mask, swizzle and modifier.
uint32_t registerBits(const Register& reg) {
    const uint32_t number = describe(reg.kind).number;
    return parameterBit | (number & 7) << 28 | (number & 0x18) << 8 | reg.index |
           (reg.relative == Register::Relative::none ? 0 : relativeBit);
}

// Serves one call of run, which moves the tokens out. It holds a reference to the program, which
// must outlive it.
class Encoder {
public:
    explicit Encoder(const Program& program) : program_(program), major_(describe(program.model).major) {}

    std::vector<uint32_t> run() {
        tokens_.reserve(program_.instructions.size() * 5 + 8);
        tokens_.push_back(describe(program_.model).token);
        for (const std::vector<uint32_t>& comment : program_.comments) {
            // The size has bits 16 to 30. One token more than longestComment would set the top
            // bit, and isComment would no longer recognise the token.
            tokens_.push_back(commentOpcode | static_cast<uint32_t>(comment.size()) << 16);
            tokens_.insert(tokens_.end(), comment.begin(), comment.end());
        }
        for (const Instruction& instruction : program_.instructions) write(instruction);
        tokens_.push_back(endToken);
        return std::move(tokens_);
    }

private:
    void write(const Instruction& instruction) {
        const InstructionInfo& info = describe(instruction, program_.model);
        // An index, not a reference: the vector may move its storage while the operands are added.
        const size_t begin = tokens_.size();
        tokens_.push_back(static_cast<uint32_t>(instruction.opcode) | instruction.control << 16 |
                          (instruction.coissue ? coissueBit : 0) | (instruction.predicate ? predicatedBit : 0));
        int sources = 0;
        for (const char operand : info.operands) {
            if (isSource(operand)) {
                write(instruction.sources[sources++]);
                continue;
            }
            if (operand == 'u') write(instruction.declaration);
            write(instruction.destination);
            if (operand == 'c' || operand == 'i' || operand == 'b') {
                tokens_.insert(tokens_.end(), instruction.values.begin(),
                               instruction.values.begin() + valueCount(operand));
            }
            // The same place as in readOperands, between destination and sources.
            if (instruction.predicate) write(*instruction.predicate);
        }
        // The length is known only after the operands are written, so it is added to the first
        // token afterwards, which it does not count.
        if (major_ >= 2) tokens_[begin] |= static_cast<uint32_t>(tokens_.size() - begin - 1) << 24;
    }

    void write(const Source& source) {
        tokens_.push_back(registerBits(source.reg) | source.swizzle << 16 |
                          static_cast<uint32_t>(source.modifier) << 24);
        writeAddress(source.reg);
    }

    void write(const Destination& destination) {
        // The mask 0xF brings a negative shift back to four bits, -1 to 15. Without it the sign
        // bits would spill into the register number.
        tokens_.push_back(registerBits(destination.reg) | destination.mask << 16 | destination.saturate << 20 |
                          destination.partialPrecision << 21 | destination.centroid << 22 |
                          (destination.shift & 0xF) << 24);
        writeAddress(destination.reg);
    }

    void writeAddress(const Register& reg) {
        // Before model 2 the bit set by registerBits is all there is.
        if (reg.relative == Register::Relative::none || major_ < 2) return;
        const bool loop = reg.relative == Register::Relative::loop;
        const uint8_t component = reg.component;
        // a0.y is written with the swizzle yyyy, 0x55; aL with the plain one.
        tokens_.push_back(registerBits({loop ? RegisterKind::loop : RegisterKind::address}) |
                          (loop ? swizzleNone : makeSwizzle(component, component, component, component)) << 16);
    }

    void write(const Declaration& declaration) {
        tokens_.push_back(parameterBit | declaration.usage | declaration.usageIndex << 16 |
                          static_cast<uint32_t>(declaration.texture) << 27);
    }

    const Program& program_;
    int major_;
    std::vector<uint32_t> tokens_;
};

}  // namespace

// The row is dereferenced at once, so the instruction must exist in the model, as it does after
// decode.
const InstructionInfo& describe(const Instruction& instruction, Model model) {
    return *findInstruction(instruction.opcode, instruction.control, model);
}

// The last digit of the name is the number of rows: m4x3 reads three, so two after the first.
int countFurtherRows(Opcode opcode) {
    switch (opcode) {
        case Opcode::m4x4:
        case Opcode::m3x4: return 3;
        case Opcode::m4x3:
        case Opcode::m3x3: return 2;
        case Opcode::m3x2: return 1;
        default: return 0;
    }
}

std::string nameRegister(const Register& reg) {
    std::string_view name = describe(reg.kind).name;
    if (!isNumbered(reg.kind)) {
        // These kinds keep their names in one string, separated by spaces. With "a b c" and index
        // 1 one word is dropped, and the cut at the next space leaves "b". Too large an index ends
        // at the last word.
        for (int i = 0; i < reg.index && name.find(' ') != name.npos; ++i) name.remove_prefix(name.find(' ') + 1);
        return std::string(name.substr(0, name.find(' ')));
    }
    return std::string(name) + std::to_string(reg.index);
}

std::optional<Program> decode(std::span<const uint32_t> tokens, std::string* error) {
    Decoder decoder(tokens);
    if (decoder.run()) return std::move(decoder.program);
    if (error) *error = decoder.error;
    return std::nullopt;
}

std::vector<uint32_t> encode(const Program& program) {
    return Encoder(program).run();
}

size_t measure(const uint32_t* tokens) {
    const ModelInfo* model = tokens ? findModel(tokens[0]) : nullptr;
    if (!model) return 0;
    for (size_t position = 1; position < longestStream;) {
        const uint32_t token = tokens[position++];
        // position already stands behind the end token and so is the count: a version and an end
        // token give 2.
        if (token == endToken) return position;
        if (isComment(token)) {
            // The content is skipped unread, as it may hold any value, even that of the end token.
            position += commentLength(token);
            continue;
        }
        const InstructionInfo* info =
            findInstruction(static_cast<Opcode>(token & 0xFFFF), static_cast<uint8_t>(token >> 16), model->model);
        if (!info || token & parameterBit) return 0;
        // Each operand is looked at before the next one is: a stream that breaks off is left where it does.
        const bool definition =
            info->opcode == Opcode::def || info->opcode == Opcode::defi || info->opcode == Opcode::defb;
        // Model 1 streams carry no length: one token for each operand, and one more for the usage
        // of a dcl.
        size_t length = info->operands.size() + (info->opcode == Opcode::dcl);
        if (model->major >= 2) length = token >> 24 & 0xF;
        // Only the register of a definition is sure to have the top bit. The values are skipped
        // unchecked below, so the length field, which counts them too, is overridden.
        if (definition) length = 1;
        for (; length > 0; --length) {
            // The end token has this bit clear, so too great a length stops there.
            if (!(tokens[position++] & parameterBit)) return 0;
        }
        if (definition) position += valueCount(info->operands[0]);
    }
    return 0;
}

std::optional<Register> findExcess(const Program& program) {
    const auto exceeds = [&](const Register& reg, int further) {
        // Of a relative register only the fixed index counts; the address is known only when the
        // shader runs.
        return reg.index + further >= registerCount(reg.kind, program.model);
    };
    for (const Instruction& instruction : program.instructions) {
        const InstructionInfo& info = describe(instruction, program.model);
        const bool unheardOf = instruction.declaration.usageIndex > 15;
        if (info.hasDestination() && (unheardOf || exceeds(instruction.destination.reg, 0))) {
            return instruction.destination.reg;
        }
        for (int i = 0; i < info.sources(); ++i) {
            // Say there are 96 constants: m4x4 with c92 reads up to c95 and passes, as 92 + 3 is
            // below 96; with c93 the sum is 96 and c93 is returned.
            const int further = i == 1 ? countFurtherRows(info.opcode) : 0;
            if (exceeds(instruction.sources[i].reg, further)) return instruction.sources[i].reg;
        }
    }
    return std::nullopt;
}

SlotCount countSlots(const Program& program) {
    SlotCount count;
    // Pixel shaders before model 3 have a separate budget for texture instructions; elsewhere all
    // go into `arithmetic`.
    const bool separate = describe(program.model).stage == Stage::pixel && describe(program.model).major < 3;
    for (const Instruction& instruction : program.instructions) {
        const InstructionInfo& info = describe(instruction, program.model);
        (separate && info.texture ? count.texture : count.arithmetic) += slotCost(info, program.model);
    }
    return count;
}

}  // namespace shader
