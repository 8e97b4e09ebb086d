/*
 * Answers questions about shader models, instructions and registers from constant tables, parts of
 * which are checked while compiling. A Model's value picks its row in the model table and its
 * column in the slot strings and register counts. Instructions are found by opcode, through an
 * index of first rows, or by mnemonic, with a plain search; either way the model's column must not
 * be '.'. The operand letters of a row lead to a further table, which tells whether an operand is
 * read and which kinds of register it takes. The pointers handed out point into these tables, so
 * callers never free them.
 */
#include "shader/instructions.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace shader {

namespace {

// clang-format off
constexpr ModelInfo models[modelCount] = {
    {Model::vs11, 0xFFFE0101, "vs_1_1", Stage::vertex,  1},
    {Model::vs20, 0xFFFE0200, "vs_2_0", Stage::vertex,  2},
    {Model::vs2x, 0xFFFE0201, "vs_2_x", Stage::vertex,  2},
    {Model::vs30, 0xFFFE0300, "vs_3_0", Stage::vertex,  3},
    {Model::ps11, 0xFFFF0101, "ps_1_1", Stage::pixel,   1},
    {Model::ps12, 0xFFFF0102, "ps_1_2", Stage::pixel,   1},
    {Model::ps13, 0xFFFF0103, "ps_1_3", Stage::pixel,   1},
    {Model::ps14, 0xFFFF0104, "ps_1_4", Stage::pixel,   1},
    {Model::ps20, 0xFFFF0200, "ps_2_0", Stage::pixel,   2},
    {Model::ps2x, 0xFFFF0201, "ps_2_x", Stage::pixel,   2},
    {Model::ps30, 0xFFFF0300, "ps_3_0", Stage::pixel,   3},
    {Model::tx10, 0x54580100, "tx_1_0", Stage::texture, 3},
};

// Profiles that have no row of their own among the models. What is found for them is the shared
// row, so asking for "ps_2_b" gives a ModelInfo whose name is "ps_2_x".
constexpr struct { std::string_view profile; Model model; } profiles[] = {
    {"vs_2_a", Model::vs2x}, {"ps_2_a", Model::ps2x}, {"ps_2_b", Model::ps2x},
};

// Sorted by opcode. A slot is one character: a digit, 'a' for ten, '.' where the model has no such instruction.
constexpr InstructionInfo instructions[] = {
    //                                                  vs 1.1  ps 1.1  ps 2.0  tx 1.0
    //                                                     2.0     1.2     2.x
    //                                                     2.x     1.3     3.0
    //                                                     3.0     1.4
    {Opcode::nop,          0,             "nop",          "",      "1111" "1111" "111" "1", false},
    {Opcode::mov,          0,             "mov",          "ds",    "1111" "1111" "111" "1", false},
    {Opcode::add,          0,             "add",          "dss",   "1111" "1111" "111" "1", false},
    {Opcode::sub,          0,             "sub",          "dss",   "1111" "1111" "111" "1", false},
    {Opcode::mad,          0,             "mad",          "dsss",  "1111" "1111" "111" "1", false},
    {Opcode::mul,          0,             "mul",          "dss",   "1111" "1111" "111" "1", false},
    {Opcode::rcp,          0,             "rcp",          "ds",    "1111" "...." "111" "1", false},
    {Opcode::rsq,          0,             "rsq",          "ds",    "1111" "...." "111" "1", false},
    {Opcode::dp3,          0,             "dp3",          "dss",   "1111" "1111" "111" "1", false},
    {Opcode::dp4,          0,             "dp4",          "dss",   "1111" ".222" "111" "1", false},
    {Opcode::min,          0,             "min",          "dss",   "1111" "...." "111" "1", false},
    {Opcode::max,          0,             "max",          "dss",   "1111" "...." "111" "1", false},
    {Opcode::slt,          0,             "slt",          "dss",   "1111" "...." "..." "1", false},
    {Opcode::sge,          0,             "sge",          "dss",   "1111" "...." "..." "1", false},
    {Opcode::exp,          0,             "exp",          "ds",    "a111" "...." "111" "1", false},
    {Opcode::log,          0,             "log",          "ds",    "a111" "...." "111" "1", false},
    {Opcode::lit,          0,             "lit",          "ds",    "1333" "...." "..." "3", false},
    {Opcode::dst,          0,             "dst",          "dss",   "1111" "...." "..." "1", false},
    {Opcode::lrp,          0,             "lrp",          "dsss",  ".222" "1111" "222" "2", false},
    {Opcode::frc,          0,             "frc",          "ds",    "3111" "...." "111" "1", false},
    {Opcode::m4x4,         0,             "m4x4",         "dss",   "4444" "...." "444" "4", false},
    {Opcode::m4x3,         0,             "m4x3",         "dss",   "3333" "...." "333" "3", false},
    {Opcode::m3x4,         0,             "m3x4",         "dss",   "4444" "...." "444" "4", false},
    {Opcode::m3x3,         0,             "m3x3",         "dss",   "3333" "...." "333" "3", false},
    {Opcode::m3x2,         0,             "m3x2",         "dss",   "2222" "...." "222" "2", false},
    {Opcode::call,         0,             "call",         "L",     ".222" "...." ".22" "2", false},
    {Opcode::callnz,       0,             "callnz",       "LB",    ".333" "...." ".33" "3", false},
    {Opcode::loop,         0,             "loop",         "AI",    ".333" "...." "..3" "3", false},
    {Opcode::ret,          0,             "ret",          "",      ".111" "...." ".11" "1", false},
    {Opcode::endloop,      0,             "endloop",      "",      ".222" "...." "..2" "2", false},
    {Opcode::label,        0,             "label",        "L",     ".000" "...." ".00" "0", false},
    {Opcode::dcl,          0,             "dcl",          "u",     "0000" "...." "000" "0", false},
    {Opcode::pow,          0,             "pow",          "dss",   ".333" "...." "333" "3", false},
    {Opcode::crs,          0,             "crs",          "dss",   ".222" "...." "222" "2", false},
    {Opcode::sgn,          0,             "sgn",          "dsss",  ".333" "...." "..." "3", false},
    {Opcode::abs,          0,             "abs",          "ds",    ".111" "...." "111" "1", false},
    {Opcode::nrm,          0,             "nrm",          "ds",    ".333" "...." "333" "3", false},
    {Opcode::sincos,       0,             "sincos",       "dsss",  ".88." "...." "88." ".", false},
    {Opcode::sincos,       0,             "sincos",       "ds",    "...8" "...." "..8" "8", false},
    {Opcode::rep,          0,             "rep",          "I",     ".333" "...." ".33" "3", false},
    {Opcode::endrep,       0,             "endrep",       "",      ".222" "...." ".22" "2", false},
    {Opcode::if_,          0,             "if",           "B",     ".333" "...." ".33" "3", false},
    {Opcode::ifc,          anyComparison, "if",           "ss",    "..33" "...." ".33" "3", false},
    {Opcode::else_,        0,             "else",         "",      ".111" "...." ".11" "1", false},
    {Opcode::endif,        0,             "endif",        "",      ".111" "...." ".11" "1", false},
    {Opcode::break_,       0,             "break",        "",      "..11" "...." ".11" "1", false},
    {Opcode::breakc,       anyComparison, "break",        "ss",    "..33" "...." ".33" "3", false},
    {Opcode::mova,         0,             "mova",         "ds",    ".111" "...." "..." ".", false},
    {Opcode::defb,         0,             "defb",         "b",     ".000" "...." ".00" "0", false},
    {Opcode::defi,         0,             "defi",         "i",     ".000" "...." ".00" "0", false},
    {Opcode::texcoord,     0,             "texcoord",     "d",     "...." "111." "..." ".", true},
    {Opcode::texcoord,     0,             "texcrd",       "ds",    "...." "...1" "..." ".", true},
    {Opcode::texkill,      0,             "texkill",      "t",     "...." "1111" "111" ".", true},
    {Opcode::tex,          texPlain,      "tex",          "d",     "...." "111." "..." ".", true},
    {Opcode::tex,          texPlain,      "texld",        "ds",    "...." "...1" "..." ".", true},
    {Opcode::tex,          texPlain,      "texld",        "dsS",   "...." "...." "111" ".", true},
    {Opcode::tex,          texProjected,  "texldp",       "dsS",   "...." "...." "113" ".", true},
    {Opcode::tex,          texBiased,     "texldb",       "dsS",   "...." "...." "116" ".", true},
    {Opcode::texbem,       0,             "texbem",       "ds",    "...." "111." "..." ".", true},
    {Opcode::texbeml,      0,             "texbeml",      "ds",    "...." "222." "..." ".", true},
    {Opcode::texreg2ar,    0,             "texreg2ar",    "ds",    "...." "111." "..." ".", true},
    {Opcode::texreg2gb,    0,             "texreg2gb",    "ds",    "...." "111." "..." ".", true},
    {Opcode::texm3x2pad,   0,             "texm3x2pad",   "ds",    "...." "111." "..." ".", true},
    {Opcode::texm3x2tex,   0,             "texm3x2tex",   "ds",    "...." "111." "..." ".", true},
    {Opcode::texm3x3pad,   0,             "texm3x3pad",   "ds",    "...." "111." "..." ".", true},
    {Opcode::texm3x3tex,   0,             "texm3x3tex",   "ds",    "...." "111." "..." ".", true},
    {Opcode::texm3x3spec,  0,             "texm3x3spec",  "dss",   "...." "111." "..." ".", true},
    {Opcode::texm3x3vspec, 0,             "texm3x3vspec", "ds",    "...." "111." "..." ".", true},
    {Opcode::expp,         0,             "expp",         "ds",    "1111" "...." "..." ".", false},
    {Opcode::logp,         0,             "logp",         "ds",    "1111" "...." "..." ".", false},
    {Opcode::cnd,          0,             "cnd",          "dsss",  "...." "1111" "..." ".", false},
    {Opcode::def,          0,             "def",          "c",     "0000" "0000" "000" "0", false},
    {Opcode::texreg2rgb,   0,             "texreg2rgb",   "ds",    "...." ".11." "..." ".", true},
    {Opcode::texdp3tex,    0,             "texdp3tex",    "ds",    "...." ".11." "..." ".", true},
    {Opcode::texm3x2depth, 0,             "texm3x2depth", "ds",    "...." "..1." "..." ".", true},
    {Opcode::texdp3,       0,             "texdp3",       "ds",    "...." ".11." "..." ".", true},
    {Opcode::texm3x3,      0,             "texm3x3",      "ds",    "...." ".11." "..." ".", true},
    {Opcode::texdepth,     0,             "texdepth",     "d",     "...." "...1" "..." ".", true},
    {Opcode::cmp,          0,             "cmp",          "dsss",  "...." ".221" "111" "1", false},
    {Opcode::bem,          0,             "bem",          "dss",   "...." "...2" "..." ".", false},
    {Opcode::dp2add,       0,             "dp2add",       "dsss",  "...." "...." "222" "2", false},
    {Opcode::dsx,          0,             "dsx",          "ds",    "...." "...." ".22" ".", false},
    {Opcode::dsy,          0,             "dsy",          "ds",    "...." "...." ".22" ".", false},
    {Opcode::texldd,       0,             "texldd",       "dsSss", "...." "...." ".33" ".", true},
    {Opcode::setp,         anyComparison, "setp",         "qss",   "..11" "...." ".11" "1", false},
    {Opcode::texldl,       0,             "texldl",       "dsS",   "...2" "...." "..2" ".", true},
    {Opcode::breakp,       0,             "breakp",       "P",     "..33" "...." ".33" "3", false},
    {Opcode::phase,        0,             "phase",        "",      "...." "...0" "..." ".", false},
};

// The rows stand in the order of RegisterKind, one for each kind, because describe() takes the
// kind as an index. Where two rows share a number (3 for "a" and "t", 6 for "oT" and "o"), no
// model may have a count above 0 in both, or findRegister() would always give the first.
constexpr RegisterInfo registers[] = {
    //                                            vs 1.1  2.0   2.x   3.0  ps 1.1 1.2 1.3 1.4 2.0 2.x  3.0  tx 1.0
    {RegisterKind::temp,           0,  "r",                {12,  12,   32,   32,    2,  2,  2,  6, 12, 32,  32, 2048}},
    {RegisterKind::input,          1,  "v",                {16,  16,   16,   16,    2,  2,  2,  2,  2,  2,  10,    2}},
    {RegisterKind::constant,       2,  "c",               {256, 256,  256,  256,    8,  8,  8,  8, 32, 32, 224, 2048}},
    {RegisterKind::address,        3,  "a",                 {1,   1,    1,    1,    0,  0,  0,  0,  0,  0,   0,    0}},
    {RegisterKind::texture,        3,  "t",                 {0,   0,    0,    0,    4,  4,  4,  6,  8,  8,   0,    0}},
    {RegisterKind::rasterizerOut,  4,  "oPos oFog oPts",    {3,   3,    3,    0,    0,  0,  0,  0,  0,  0,   0,    0}},
    {RegisterKind::colorVertexOut, 5,  "oD",                {2,   2,    2,    0,    0,  0,  0,  0,  0,  0,   0,    0}},
    {RegisterKind::texcoordOut,    6,  "oT",                {8,   8,    8,    0,    0,  0,  0,  0,  0,  0,   0,    0}},
    {RegisterKind::output,         6,  "o",                 {0,   0,    0,   12,    0,  0,  0,  0,  0,  0,   0,    0}},
    {RegisterKind::integer,        7,  "i",                 {0,  16,   16,   16,    0,  0,  0,  0,  0, 16,  16,   16}},
    {RegisterKind::colorOut,       8,  "oC",                {0,   0,    0,    0,    0,  0,  0,  0,  4,  4,   4,    1}},
    {RegisterKind::depthOut,       9,  "oDepth",            {0,   0,    0,    0,    0,  0,  0,  0,  1,  1,   1,    0}},
    {RegisterKind::sampler,        10, "s",                 {0,   0,    0,    4,    0,  0,  0,  0, 16, 16,  16,    0}},
    {RegisterKind::boolean,        14, "b",                 {0,  16,   16,   16,    0,  0,  0,  0,  0, 16,  16,   16}},
    {RegisterKind::loop,           15, "aL",                {0,   1,    1,    1,    0,  0,  0,  0,  0,  0,   1,    1}},
    {RegisterKind::misc,           17, "vPos vFace",        {0,   0,    0,    0,    0,  0,  0,  0,  0,  0,   2,    0}},
    {RegisterKind::label,          18, "l",                 {0,  16,   16, 2048,    0,  0,  0,  0,  0, 16,2048, 2048}},
    {RegisterKind::predicate,      19, "p",                 {0,   0,    1,    1,    0,  0,  0,  0,  0,  1,   1,    1}},
};

// Makes a set with one bit for each kind, at the position of its enum value. For the letter 't'
// below these are temp (0), input (1) and texture (4): 1 + 2 + 16 = 19. The set has 32 bits, so a
// kind's value must stay below 32.
constexpr uint32_t kinds(auto... kind) {
    return ((1u << static_cast<int>(kind)) | ...);
}

// Destinations are small letters, sources capital ones, but for the two that nearly every instruction has.
constexpr struct { char letter; bool source; uint32_t kinds; } operandLetters[] = {
    {'d', false, kinds(RegisterKind::temp, RegisterKind::address, RegisterKind::texture, RegisterKind::rasterizerOut,
                       RegisterKind::colorVertexOut, RegisterKind::texcoordOut, RegisterKind::output,
                       RegisterKind::colorOut, RegisterKind::depthOut)},
    {'t', false, kinds(RegisterKind::temp, RegisterKind::texture, RegisterKind::input)},
    {'q', false, kinds(RegisterKind::predicate)},
    {'c', false, kinds(RegisterKind::constant)},
    {'i', false, kinds(RegisterKind::integer)},
    {'b', false, kinds(RegisterKind::boolean)},
    {'u', false, kinds(RegisterKind::input, RegisterKind::texture, RegisterKind::output, RegisterKind::sampler,
                       RegisterKind::misc)},
    {'s', true,  kinds(RegisterKind::temp, RegisterKind::input, RegisterKind::constant, RegisterKind::texture,
                       RegisterKind::misc)},
    {'S', true,  kinds(RegisterKind::sampler)},
    {'L', true,  kinds(RegisterKind::label)},
    {'B', true,  kinds(RegisterKind::boolean, RegisterKind::predicate)},
    {'P', true,  kinds(RegisterKind::predicate)},
    {'I', true,  kinds(RegisterKind::integer)},
    {'A', true,  kinds(RegisterKind::loop)},
};
// clang-format on

static_assert(std::ranges::is_sorted(instructions, {}, &InstructionInfo::opcode));
// The pieces of a slot string are joined by the compiler: 4 + 4 + 3 + 1 characters, one for each
// model. has() and slotCost() index the string by model without looking at its length, so a row
// with a character too few must not compile.
static_assert(std::ranges::all_of(instructions, [](const auto& info) { return info.slots.size() == modelCount; }));
// Catches rows that are out of order, but not a kind that was left out. A new kind needs its row
// at the same place as in the enum, or describe() gives the wrong row for the kinds behind it.
static_assert(std::ranges::is_sorted(registers, {}, &RegisterInfo::kind));

// A cost of '0' still means that the model has the instruction: def and dcl take no slot but are
// there.
constexpr bool has(const InstructionInfo& info, Model model) {
    return info.slots[static_cast<int>(model)] != '.';
}

// The letter must be one of the table. The result of the search is dereferenced without a
// comparison with the end, so a new letter in an operand string needs a row in operandLetters
// first.
constexpr const auto& findOperand(char letter) {
    return *std::ranges::find(operandLetters, letter, &std::remove_cvref_t<decltype(operandLetters[0])>::letter);
}

// Where the rows of an opcode begin: looked up once for every instruction that is read or written.
constexpr auto firstRows = [] {
    // Has an entry for each opcode up to breakp, 96, and one more, 97, that stands for whatever
    // lies above. The entry for 97 leads to the row of phase, whose opcode is far too large to be
    // an index itself.
    std::array<uint8_t, static_cast<int>(Opcode::breakp) + 2> rows{};
    for (size_t opcode = 0, row = 0; opcode < rows.size(); ++opcode) {
        while (row < std::size(instructions) && static_cast<size_t>(instructions[row].opcode) < opcode) ++row;
        // An opcode without a row gets the next row that follows: 49 to 63 lead to the first row
        // of texcoord. Where an opcode has several rows, this is the first: sincos takes rows 37
        // and 38, so rep, opcode 38, begins at row 39. A row number has to fit into eight bits.
        rows[opcode] = static_cast<uint8_t>(row);
    }
    // The row counter never went back while filling this, which works because the instructions are
    // sorted by opcode.
    return rows;
}();

}  // namespace

// The value of the enum is the index, so the models must stand in the table in the order of the
// enum.
const ModelInfo& describe(Model model) {
    return models[static_cast<int>(model)];
}

// The whole token has to match, the version in its low bits included. Null when no model has it,
// which a caller must expect for a stream that it did not write itself.
const ModelInfo* findModel(uint32_t token) {
    const auto found = std::ranges::find(models, token, &ModelInfo::token);
    return found == std::end(models) ? nullptr : found;
}

// Tries the shared profiles first and then the models' own names. The comparison is exact, so
// "PS_2_0" is not found.
const ModelInfo* findModel(std::string_view profile) {
    for (const auto& [name, model] : profiles) {
        if (name == profile) return &describe(model);
    }
    const auto found = std::ranges::find(models, profile, &ModelInfo::name);
    return found == std::end(models) ? nullptr : found;
}

// Depends on the letter alone, not on the register. That makes it fit as the predicate with which
// sources() counts.
bool isSource(char operand) {
    return findOperand(operand).source;
}

// Moves the kind's bit down to the lowest place and looks at it. For 't', whose set is 19, input
// gives 19 >> 1 = 9, which is odd and so accepted; constant gives 19 >> 2 = 4, which is even and
// so refused.
bool accepts(char operand, RegisterKind kind) {
    return findOperand(operand).kinds >> static_cast<int>(kind) & 1;
}

// Samplers, labels and the like count too: "dsSss" of texldd has four sources, "LB" of callnz two.
// The values that follow a definition are no operands here, so def has none.
int InstructionInfo::sources() const {
    return static_cast<int>(std::ranges::count_if(operands, isSource));
}

// Looks at the first letter only, since a destination comes first. The test for an empty string
// must precede it, as nop and ret have no letter at all. texkill counts as having a destination,
// although it reads that register; whoever collects readings has to treat it separately.
bool InstructionInfo::hasDestination() const {
    return !operands.empty() && !isSource(operands[0]);
}

// Starts at the opcode's first row and goes on until control and model fit too. Several rows can
// share an opcode: sincos has three sources in ps_2_0 and one in ps_3_0, and tex with control 1
// passes over the plain rows to texldp.
const InstructionInfo* findInstruction(Opcode opcode, uint8_t control, Model model) {
    // Opcodes above 96 share the last entry. Without the limit, phase would read far beyond the
    // array.
    const size_t begin = std::min<size_t>(static_cast<size_t>(opcode), firstRows.size() - 1);
    for (size_t row = firstRows[begin]; row < std::size(instructions); ++row) {
        const InstructionInfo& info = instructions[row];
        // The rows are sorted, so nothing behind this one can match.
        if (info.opcode > opcode) break;
        // A row for anyComparison takes the six values of Comparison, 1 to 6, and refuses 0 or 7.
        // Other rows want their own control value exactly, so a mov with a control of 1 is not
        // found.
        const bool matches = info.control == anyComparison ? control >= 1 && control <= 6 : info.control == control;
        // The opcode must still be compared: one above phase, such as 0xFFFE, starts at the row of
        // phase and isn't stopped by the break.
        if (info.opcode == opcode && matches && has(info, model)) return &info;
    }
    return nullptr;
}

// `compares` tells apart rows that are spelled alike: "if" with a boolean operand is one row, "if"
// with two compared sources another. The mnemonic has to come without its comparison, so "if_gt"
// is looked up as "if" with `compares` set. The model decides between the forms of "texld": two
// operands in ps_1_4, three from ps_2_0 on.
const InstructionInfo* findInstruction(std::string_view mnemonic, bool compares, Model model) {
    const auto found = std::ranges::find_if(instructions, [&](const InstructionInfo& info) {
        return info.mnemonic == mnemonic && (info.control == anyComparison) == compares && has(info, model);
    });
    return found == std::end(instructions) ? nullptr : found;
}

// The model must have the instruction, as it does for a row that findInstruction() gave for the
// same model. A '.' would come out as -2, because its character lies two below '0'.
int slotCost(const InstructionInfo& info, Model model) {
    const char slots = info.slots[static_cast<int>(model)];
    // Ten doesn't fit into one digit, hence the letter: exp costs 10 in vs_1_1 and 1 in vs_2_0.
    return slots == 'a' ? 10 : slots - '0';
}

const RegisterInfo& describe(RegisterKind kind) {
    return registers[static_cast<int>(kind)];
}

// The count decides between kinds that share a number. Number 3 is the address register in vs_2_0,
// where texture has a count of 0, and the texture register in ps_2_0. In ps_3_0 both counts are 0,
// and the result is null.
const RegisterInfo* findRegister(uint8_t number, Model model) {
    const auto found = std::ranges::find_if(registers, [&](const RegisterInfo& info) {
        return info.number == number && info.counts[static_cast<int>(model)] > 0;
    });
    return found == std::end(registers) ? nullptr : found;
}

// A count, so valid indices end one below it: 12 temps in vs_2_0 are r0 to r11.
int registerCount(RegisterKind kind, Model model) {
    return describe(kind).counts[static_cast<int>(model)];
}

}  // namespace shader
