#pragma once

#include <cstdint>
#include <string_view>

// What a shader can say: the shader models, their instructions and their registers, one table each. Assembler,
// disassembler, translation, interpreter and the HLSL compiler all ask here; a new instruction is a new row.
namespace shader {

// Profiles that differ only in what a device promises (vs_2_a, ps_2_a, ps_2_b) share a model, as they share a version
// token: vs_2_x, ps_2_x. tx_1_0 is the model of texture shaders, which only ever run on the CPU: v0 is declared as
// position and v1 as psize, oC0 is the texel.
enum class Model : uint8_t { vs11, vs20, vs2x, vs30, ps11, ps12, ps13, ps14, ps20, ps2x, ps30, tx10 };
constexpr int modelCount = 12;

enum class Stage : uint8_t { vertex, pixel, texture };

struct ModelInfo {
    Model model;
    uint32_t token;  // the first of a stream
    std::string_view name;
    Stage stage;
    uint8_t major;
};

const ModelInfo& describe(Model model);
const ModelInfo* findModel(uint32_t token);
// By profile, "ps_2_b" too. Null for an unknown one.
const ModelInfo* findModel(std::string_view profile);

// The numbers are those in the token stream.
enum class Opcode : uint16_t {
    nop = 0,
    mov = 1,
    add = 2,
    sub = 3,
    mad = 4,
    mul = 5,
    rcp = 6,
    rsq = 7,
    dp3 = 8,
    dp4 = 9,
    min = 10,
    max = 11,
    slt = 12,
    sge = 13,
    exp = 14,
    log = 15,
    lit = 16,
    dst = 17,
    lrp = 18,
    frc = 19,
    m4x4 = 20,
    m4x3 = 21,
    m3x4 = 22,
    m3x3 = 23,
    m3x2 = 24,
    call = 25,
    callnz = 26,
    loop = 27,
    ret = 28,
    endloop = 29,
    label = 30,
    dcl = 31,
    pow = 32,
    crs = 33,
    sgn = 34,
    abs = 35,
    nrm = 36,
    sincos = 37,
    rep = 38,
    endrep = 39,
    if_ = 40,
    ifc = 41,  // if with a comparison
    else_ = 42,
    endif = 43,
    break_ = 44,
    breakc = 45,  // break with a comparison
    mova = 46,
    defb = 47,
    defi = 48,
    texcoord = 64,  // texcrd in ps_1_4
    texkill = 65,
    tex = 66,  // texld from ps_1_4 on
    texbem = 67,
    texbeml = 68,
    texreg2ar = 69,
    texreg2gb = 70,
    texm3x2pad = 71,
    texm3x2tex = 72,
    texm3x3pad = 73,
    texm3x3tex = 74,
    texm3x3spec = 76,
    texm3x3vspec = 77,
    expp = 78,
    logp = 79,
    cnd = 80,
    def = 81,
    texreg2rgb = 82,
    texdp3tex = 83,
    texm3x2depth = 84,
    texdp3 = 85,
    texm3x3 = 86,
    texdepth = 87,
    cmp = 88,
    bem = 89,
    dp2add = 90,
    dsx = 91,
    dsy = 92,
    texldd = 93,
    setp = 94,
    texldl = 95,
    breakp = 96,
    phase = 0xFFFD,
};

// How `tex` reads from shader model 2 on: the control value of the instruction.
constexpr uint8_t texPlain = 0;
constexpr uint8_t texProjected = 1;  // texldp
constexpr uint8_t texBiased = 2;     // texldb

// The control value of ifc, breakc and setp.
enum class Comparison : uint8_t { gt = 1, eq = 2, ge = 3, lt = 4, ne = 5, le = 6 };
constexpr uint8_t anyComparison = 0xFF;  // in the table: one row stands for all six

struct InstructionInfo {
    Opcode opcode;
    uint8_t control;
    std::string_view mnemonic;  // without the comparison, "if" for if_gt
    // One letter an operand, the destination first. Which registers a letter accepts is a table of its own: `d` and `s`
    // are what most instructions write and read. Definitions (`c`, `i`, `b`) are followed by their values, and in a
    // declaration (`u`) the usage comes first.
    std::string_view operands;
    std::string_view slots;  // by model: what it costs there, '.' where the model does not have it
    bool texture;            // counts as a texture instruction where a model tells the two kinds apart

    int sources() const;
    bool hasDestination() const;
};

// Null when the model has no such instruction.
const InstructionInfo* findInstruction(Opcode opcode, uint8_t control, Model model);
const InstructionInfo* findInstruction(std::string_view mnemonic, bool compares, Model model);
// How many of the model's instruction slots it takes.
int slotCost(const InstructionInfo& info, Model model);

enum class RegisterKind : uint8_t {
    temp,            // r
    input,           // v
    constant,        // c
    address,         // a0, vertex shaders
    texture,         // t, pixel shaders below 3.0
    rasterizerOut,   // oPos, oFog, oPts, vertex shaders below 3.0
    colorVertexOut,  // oD, vertex shaders below 3.0
    texcoordOut,     // oT, vertex shaders below 3.0
    output,          // o, vs_3_0
    integer,         // i
    colorOut,        // oC
    depthOut,        // oDepth
    sampler,         // s
    boolean,         // b
    loop,            // aL
    misc,            // vPos, vFace
    label,           // l
    predicate,       // p0
};

constexpr uint16_t oPos = 0, oFog = 1, oPts = 2;  // of rasterizerOut
constexpr uint16_t vPos = 0, vFace = 1;           // of misc

struct RegisterInfo {
    RegisterKind kind;
    uint8_t number;         // in the token; a few kinds share one, told apart by the model
    std::string_view name;  // before the register's index; where each register has a name of its own, all of them
    uint16_t counts[modelCount];
};

const RegisterInfo& describe(RegisterKind kind);
// By its number in the token; null when the model has no such registers.
const RegisterInfo* findRegister(uint8_t number, Model model);
// Whether an operand of that letter can be such a register, and whether it is read.
bool accepts(char operand, RegisterKind kind);
bool isSource(char operand);
// How many there are, 0 where the model does not have them. A stream may name more: one that was compiled without
// validation is there to be looked at, not to run.
int registerCount(RegisterKind kind, Model model);

}  // namespace shader
