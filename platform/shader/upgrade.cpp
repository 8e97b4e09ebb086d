/*
 * Rewrites pixel shaders of model 1 as ps_2_x programs, one old instruction at a time.
 * upgradePixelShader returns other programs as they are and refuses registers out of range before
 * Upgrade starts. There, add appends the replacement of an instruction to code_, noting in copied_
 * which texture registers need a temporary and in rows_ how far a matrix has got. Declarations and
 * copies stand first in the result but are made last, when copied_ is complete.
 */
#include "shader/upgrade.h"

#include <algorithm>

namespace shader {

namespace {

// The old registers keep their numbers; beside them stand the texture registers that are written, and what the
// replacements need between two instructions.
constexpr uint16_t textureCopies = 8;
// Has to survive from one matrix instruction to the next, so only addMatrixRow and reflect may
// write it.
constexpr Register lookup{RegisterKind::temp, 16};   // rows of a matrix instruction, then where to read
// Needed only within the replacement of one instruction, which is why cnd, writeDepth and reflect
// can share it.
constexpr Register scratch{RegisterKind::temp, 17};  // what cannot be written at once
constexpr Register eye{RegisterKind::temp, 18};
constexpr Register waiting{RegisterKind::temp, 19};
// ps_1_x has only c0 to c7, so this one cannot collide with a constant of the old program.
constexpr Register constants{RegisterKind::constant, 31};  // 0, 0.5, 1, 2

// Repeats one component in all four places: component(constants, 2) is c31.zzzz, which is 1.
constexpr Source component(const Register& reg, int i) {
    return {reg, makeSwizzle(i, i, i, i)};
}
constexpr Source zero = component(constants, 0), half = component(constants, 1), one = component(constants, 2),
                 two = component(constants, 3);

// Serves one call of run, as code_, copied_ and rows_ are not reset. The old program is held by
// reference and must outlive it.
class Upgrade {
public:
    Upgrade(const Program& old, uint16_t cubeSamplers) : old_(old), cubeSamplers_(cubeSamplers) {}

    std::optional<Program> run(std::string* error) {
        for (const Instruction& instruction : old_.instructions) {
            // With nothing emitted yet there is no partner, and addTogether would have no last
            // instruction to look at.
            const bool sound = instruction.coissue && !code_.empty() ? addTogether(instruction) : add(instruction);
            if (!sound) {
                if (error) *error = describe(instruction, old_.model).mnemonic;
                return std::nullopt;
            }
        }
        // ps_1_x leaves its colour in r0; from model 2 on it must be written to a colour output.
        const Source result{{RegisterKind::temp, 0}};
        emit(Opcode::mov, {.reg = {RegisterKind::colorOut, 0}}, {result});
        Program program{.model = Model::ps2x, .comments = old_.comments, .instructions = declare()};
        std::ranges::move(code_, std::back_inserter(program.instructions));
        return program;
    }

private:
    // Everything that may be read: what is not read costs nothing.
    std::vector<Instruction> declare() const {
        std::vector<Instruction> declarations{{.opcode = Opcode::def,
                                               .destination = {.reg = constants},
                                               .values = {0, 0x3F000000, 0x3F800000, 0x40000000}}};
        const auto add = [&](RegisterKind kind, int index, TextureKind texture) {
            declarations.push_back({.opcode = Opcode::dcl,
                                    .destination = {.reg = {kind, static_cast<uint16_t>(index)}},
                                    .declaration = {.texture = texture}});
        };
        for (int i = 0; i < registerCount(RegisterKind::input, old_.model); ++i) {
            add(RegisterKind::input, i, TextureKind::none);
        }
        for (uint16_t i = 0; i < registerCount(RegisterKind::texture, old_.model); ++i) {
            add(RegisterKind::texture, i, TextureKind::none);
            // Bit i of cubeSamplers_ makes sampler i a cube; without it the sampler is declared as
            // a plane.
            add(RegisterKind::sampler, i, cubeSamplers_ >> i & 1 ? TextureKind::cube : TextureKind::plane);
            // The copies run before all translated code, so old code that reads t2 before writing
            // it finds the coordinate in r10.
            if (copied_ >> i & 1) {
                declarations.push_back({.opcode = Opcode::mov,
                                        .destination = {.reg = {RegisterKind::temp, uint16_t(textureCopies + i)}},
                                        .sources = {Source{{RegisterKind::texture, i}}}});
            }
        }
        return declarations;
    }

    // In ps_1_4 texture coordinates are only read, as from model 2 on.
    bool coordinatesStay() const { return old_.model == Model::ps14; }

    // More than a lookup: it also marks the register in copied_. Without the mark declare would
    // emit no copy, and the temporary could be read before it is set.
    Register replace(const Register& reg) {
        if (reg.kind != RegisterKind::texture || coordinatesStay()) return reg;
        copied_ |= 1 << reg.index;
        return {RegisterKind::temp, static_cast<uint16_t>(textureCopies + reg.index)};
    }

    void emit(Opcode opcode, const Destination& destination, std::initializer_list<Source> sources,
              uint8_t control = 0) {
        Instruction instruction{.opcode = opcode, .control = control, .destination = destination};
        std::ranges::copy(sources, instruction.sources.begin());
        code_.push_back(instruction);
    }

    void read(const Destination& destination, const Source& coordinate, uint16_t sampler) {
        emit(Opcode::tex, destination, {coordinate, {{RegisterKind::sampler, sampler}}});
    }

    // Both read what was there before: where the second reads what the first writes, the first writes later.
    bool addTogether(const Instruction& second) {
        const size_t before = code_.size();
        // Even if the first instruction was replaced by several, the last of them writes its
        // result.
        const Destination first = code_[before - 1].destination;
        if (!add(second)) return false;
        // Compares whole registers, whatever their masks and swizzles. A match on components that
        // do not really clash costs one mov.
        const bool reads = std::any_of(code_.begin() + before, code_.end(), [&](const Instruction& instruction) {
            const auto begin = instruction.sources.begin();
            return std::any_of(begin, begin + describe(instruction, Model::ps2x).sources(),
                               [&](const Source& source) { return source.reg == first.reg; });
        });
        if (reads) {
            // Take a mul to r0.rgb and, together with it, an add to r0.a that reads r0. The mul
            // now writes r19, the add still sees the old r0, and then r19 is moved to r0.rgb. The
            // mask of the first keeps this mov off the alpha just written.
            code_[before - 1].destination.reg = waiting;
            emit(Opcode::mov, {.reg = first.reg, .mask = first.mask}, {{waiting}});
        }
        return true;
    }

    bool add(const Instruction& old) {
        Instruction instruction = old;
        instruction.coissue = false;
        instruction.destination.reg = replace(old.destination.reg);
        for (Source& source : instruction.sources) source.reg = replace(source.reg);
        const Destination& to = instruction.destination;
        const Source& from = instruction.sources[0];
        // Before ps_1_4 the destination of a texture instruction also names its coordinate and its
        // sampler. So the destination is read as a source too, and its old number, taken before
        // replace changed it, gives the sampler.
        const Source self{to.reg};
        const uint16_t stage = old.destination.reg.index;
        if (!fitsMatrix(old.opcode, stage)) return false;
        switch (old.opcode) {
            case Opcode::phase: return true;
            // These need the bump matrix, which is state of the texture stage and not in the
            // tokens. False ends the upgrade, and run reports the mnemonic.
            case Opcode::texbem:
            case Opcode::texbeml:
            case Opcode::bem: return false;
            case Opcode::texkill:
                // ps_1_x tests only x, y and z; with a full mask w could discard the pixel too.
                instruction.destination.mask = 0b0111;
                code_.push_back(instruction);
                return true;
            // tex t0 becomes a read of s0 at r8 into r8. In ps_1_4, texld r2, t0 reads s2 at t0.
            case Opcode::tex: read(to, coordinatesStay() ? from : self, stage); return true;
            case Opcode::texcoord:
                if (coordinatesStay()) {
                    emit(Opcode::mov, to, {from});
                } else {
                    // Before ps_1_4 the coordinate is clamped and its fourth component set to 1:
                    // (1.5, -0.25, 0.5, 3) gives (1, 0, 0.5, 1).
                    emit(Opcode::mov, {.reg = to.reg, .mask = 0b0111, .saturate = true}, {self});
                    emit(Opcode::mov, {.reg = to.reg, .mask = 0b1000}, {one});
                }
                return true;
            case Opcode::texreg2ar: read(to, {from.reg, makeSwizzle(3, 0, 0, 0)}, stage); return true;
            case Opcode::texreg2gb: read(to, {from.reg, makeSwizzle(1, 2, 2, 2)}, stage); return true;
            case Opcode::texreg2rgb: read(to, {from.reg}, stage); return true;
            case Opcode::texdepth: writeDepth(to.reg); return true;
            case Opcode::cnd:  // the second where the first is above a half
                // cmp takes its second source where the first is at least 0, so the operands are
                // swapped. 0.75 gives -0.25 and selects sources[1]; exactly 0.5 gives 0 and
                // selects sources[2].
                emit(Opcode::sub, {.reg = scratch}, {half, from});
                emit(Opcode::cmp, to, {{scratch}, instruction.sources[2], instruction.sources[1]});
                return true;
            default: break;
        }
        // An opcode that addMatrixRow does not know is kept, with only its registers replaced and
        // the pairing removed.
        if (!addMatrixRow(old.opcode, instruction, self, stage)) code_.push_back(instruction);
        return true;
    }

    // The third row of a 3 x 3 matrix comes after two others.
    bool fitsMatrix(Opcode opcode, uint16_t stage) const {
        switch (opcode) {
            case Opcode::texm3x3pad: return rows_ < 2;
            case Opcode::texm3x3:
            case Opcode::texm3x3tex:
            case Opcode::texm3x3spec:
            // stage must be at least 2 because texm3x3vspec goes back to the coordinates of stage
            // - 2.
            case Opcode::texm3x3vspec: return rows_ == 2 && stage >= 2;
            default: return true;
        }
    }

    // The depth is the quotient of the first two components.
    void writeDepth(const Register& reg) {
        // For (0.5, 2) the reciprocal is 0.5 and the depth 0.25.
        emit(Opcode::rcp, {.reg = scratch}, {component(reg, 1)});
        emit(Opcode::mul, {.reg = {RegisterKind::depthOut}}, {component(reg, 0), {scratch}});
    }

    // Each of these gives one more component of a matrix times a colour; the last one of a group uses the result.
    bool addMatrixRow(Opcode opcode, const Instruction& instruction, const Source& row, uint16_t stage) {
        // Writes only component i of lookup, so earlier rows stay. It has to be emitted before
        // `to` is written, as `row` is the same register.
        const auto dot = [&](int i) {
            emit(Opcode::dp3, {.reg = lookup, .mask = static_cast<uint8_t>(1 << i)}, {row, instruction.sources[0]});
        };
        const Destination& to = instruction.destination;
        switch (opcode) {
            case Opcode::texm3x2pad: dot(0); break;
            // With pads on t1 and t2 and texm3x3tex on t3, the pads give x and y, the last row z;
            // then s3 is read at r16 into r11.
            case Opcode::texm3x3pad: dot(rows_++); break;
            case Opcode::texm3x2tex:
                dot(1);
                read(to, {lookup}, stage);
                break;
            case Opcode::texm3x2depth:
                dot(1);
                writeDepth(lookup);
                break;
            case Opcode::texdp3: emit(Opcode::dp3, to, {row, instruction.sources[0]}); break;
            case Opcode::texdp3tex:
                // Clears what an earlier matrix may have left, so that the texture is read at
                // (dot, 0, 0).
                emit(Opcode::mov, {.reg = lookup}, {zero});
                dot(0);
                read(to, {lookup}, stage);
                break;
            case Opcode::texm3x3:
                dot(2);
                emit(Opcode::mov, {.reg = lookup, .mask = 0b1000}, {one});
                emit(Opcode::mov, to, {{lookup}});
                break;
            case Opcode::texm3x3tex:
                dot(2);
                read(to, {lookup}, stage);
                break;
            case Opcode::texm3x3spec:
                dot(2);
                reflect(instruction.sources[1]);
                read(to, {lookup}, stage);
                break;
            case Opcode::texm3x3vspec:  // the eye stands in the fourth components of the three rows
                dot(2);
                for (int i = 0; i < 3; ++i) {
                    // For stage 3 the eye is (t1.w, t2.w, t3.w). The texture registers themselves
                    // are read, since their copies may have been overwritten.
                    const Register coordinate{RegisterKind::texture, static_cast<uint16_t>(stage - 2 + i)};
                    emit(Opcode::mov, {.reg = eye, .mask = static_cast<uint8_t>(1 << i)}, {component(coordinate, 3)});
                }
                reflect({eye});
                read(to, {lookup}, stage);
                break;
            default: return false;
        }
        // Any other matrix instruction ends the group. Ordinary instructions have returned false
        // above, so they may stand between two rows without disturbing the count.
        if (opcode != Opcode::texm3x3pad) rows_ = 0;
        return true;
    }

    // 2 * n * (n . e) / (n . n) - e
    void reflect(const Source& direction) {
        const Register normal = lookup, factor = scratch;
        emit(Opcode::dp3, {.reg = factor, .mask = 0b0001}, {{normal}, {normal}});
        emit(Opcode::rcp, {.reg = factor, .mask = 0b0001}, {component(factor, 0)});
        emit(Opcode::dp3, {.reg = factor, .mask = 0b0010}, {{normal}, direction});
        emit(Opcode::mul, {.reg = factor, .mask = 0b0001}, {component(factor, 0), component(factor, 1)});
        emit(Opcode::mul, {.reg = factor, .mask = 0b0001}, {component(factor, 0), two});
        Source away = direction;
        away.modifier = Modifier::negate;
        // The normal is overwritten last, as the products above still read it; the result stays in
        // lookup for the texture read.
        emit(Opcode::mad, {.reg = normal, .mask = 0b0111}, {{normal}, component(factor, 0), away});
    }

    const Program& old_;
    const uint16_t cubeSamplers_;
    std::vector<Instruction> code_;
    uint8_t copied_ = 0;  // texture coordinates that live on in a temporary, one bit each
    int rows_ = 0;        // of an unfinished 3 x 3 matrix
};

}  // namespace

std::optional<Program> upgradePixelShader(const Program& program, uint16_t cubeSamplers, std::string* error) {
    const ModelInfo& model = describe(program.model);
    if (model.stage != Stage::pixel || model.major > 1) return program;
    // Has to come before Upgrade, which uses register numbers as bit positions in copied_ and as
    // offsets from r8.
    if (const auto excess = findExcess(program)) {
        if (error) *error = "there is no " + nameRegister(*excess);
        return std::nullopt;
    }
    return Upgrade(program, cubeSamplers).run(error);
}

}  // namespace shader
