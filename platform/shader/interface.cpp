/*
 * Lists what a shader takes in and what a vertex shader hands on, each register with its usage.
 * For the inputs, the sources of the whole program are gathered first, and then the declarations
 * are kept whose register is really read. Outputs come from declarations or, in older models, from
 * the registers that are written.
 */
#include "shader/interface.h"

#include <algorithm>
#include <bitset>

namespace shader {

namespace {

// Which registers of a kind appear as a source.
class Readings {
public:
    explicit Readings(const Program& program) {
        for (const Instruction& instruction : program.instructions) {
            const InstructionInfo& info = describe(instruction, program.model);
            for (int i = 0; i < info.sources(); ++i) add(instruction.sources[i].reg);
            // The operand of texkill stands in the destination, so the loop over the sources
            // misses it.
            if (info.opcode == Opcode::texkill) add(instruction.destination.reg);
        }
    }

    // Expects an input or texture register; another kind would be looked up among the inputs.
    bool contain(const Register& reg) const { return registers_[reg.kind == RegisterKind::texture][reg.index]; }

private:
    void add(const Register& reg) {
        if (reg.kind != RegisterKind::input && reg.kind != RegisterKind::texture) return;
        auto& registers = registers_[reg.kind == RegisterKind::texture];
        // With a relative index the register isn't known before the shader runs, so each one of
        // the kind counts as read.
        if (reg.relative != Register::Relative::none) registers.set();
        registers.set(reg.index);
    }

    // Inputs first, then textures. An index must be below 2048.
    std::bitset<2048> registers_[2];
};

}  // namespace

std::vector<Binding> findInputs(const Program& program) {
    const ModelInfo& model = describe(program.model);
    // Pixel shaders below 3.0 take the usage from the register, whatever the declaration says: t3
    // becomes texture coordinate 3, v1 color 1.
    const bool namesSayIt = model.stage == Stage::pixel && model.major < 3;
    const Readings readings(program);
    std::vector<Binding> inputs;
    for (const Instruction& instruction : program.instructions) {
        const Destination& declared = instruction.destination;
        const bool color = declared.reg.kind == RegisterKind::input;
        const bool texture = declared.reg.kind == RegisterKind::texture;
        // The kind is tested before the readings are asked, because contain() can't tell other
        // kinds from inputs.
        if (instruction.opcode != Opcode::dcl || (!color && !texture) || !readings.contain(declared.reg)) continue;
        Binding input{declared.reg, declared.mask, instruction.declaration.usage, instruction.declaration.usageIndex,
                      declared.centroid};
        if (namesSayIt) {
            input.usage = color ? D3DDECLUSAGE_COLOR : D3DDECLUSAGE_TEXCOORD;
            input.usageIndex = static_cast<uint8_t>(declared.reg.index);
        }
        inputs.push_back(input);
    }
    return inputs;
}

std::vector<Binding> findOutputs(const Program& program) {
    std::vector<Binding> outputs;
    for (const Instruction& instruction : program.instructions) {
        const Register& reg = instruction.destination.reg;
        const auto index = static_cast<uint8_t>(reg.index);
        // Registers that are not declared get the full mask, since a single write may cover just a
        // part. Position 0 is a start that the branches below replace.
        Binding output{reg, maskAll, D3DDECLUSAGE_POSITION, 0};
        if (instruction.opcode == Opcode::dcl && reg.kind == RegisterKind::output) {
            output = {reg, instruction.destination.mask, instruction.declaration.usage,
                      instruction.declaration.usageIndex};
        } else if (reg.kind == RegisterKind::colorVertexOut) {
            output.usage = D3DDECLUSAGE_COLOR;
            output.usageIndex = index;
        } else if (reg.kind == RegisterKind::texcoordOut) {
            output.usage = D3DDECLUSAGE_TEXCOORD;
            output.usageIndex = index;
        } else if (reg.kind == RegisterKind::rasterizerOut) {
            output.usage = reg.index == oPos   ? D3DDECLUSAGE_POSITION
                           : reg.index == oFog ? D3DDECLUSAGE_FOG
                                               : D3DDECLUSAGE_PSIZE;
        } else {
            // Temps, oC and oDepth end here, so writes to them add nothing.
            continue;
        }
        // A register is often written in several steps, as oT1.xy and then oT1.zw. The first one
        // makes the entry and later ones are dropped.
        const bool known = std::ranges::any_of(outputs, [&](const Binding& other) {
            return other.usage == output.usage && other.usageIndex == output.usageIndex;
        });
        if (!known) outputs.push_back(output);
    }
    return outputs;
}

}  // namespace shader
