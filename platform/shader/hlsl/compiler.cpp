/*
 * Turns HLSL text into a token stream by running the stages in order, and holds the result against
 * the limits of the profile. Text is preprocessed and parsed once; lowering, generation, the limit
 * check and the encoding of the constant table then run together as one attempt, which may be
 * repeated with other settings. A failure travels as a CompileFailure, whose reason decides
 * whether another attempt is worthwhile. Messages outlive the attempts, so the caller gets them
 * whether or not tokens came out.
 */
#include "shader/hlsl/compiler.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "shader/constanttable.h"
#include "shader/hlsl/generation.h"
#include "shader/hlsl/parser.h"
#include "shader/hlsl/preprocessor.h"
#include "shader/hlsl/words.h"

namespace shader::hlsl {

namespace {

constexpr const char* creator = "Norvane HLSL compiler";

// Measures the finished program, but takes the chains of texture reads from the graph, where it is
// still plain which number depends on which.
void checkLimits(const Program& program, const Code& code, int temporaries, const Profile& profile,
                 Messages& messages) {
    const auto over = [&](const char* what, int count, int limit) {
        messages.limit("the shader takes " + std::to_string(count) + ' ' + what + ", " + std::string(profile.name) +
                       " has " + std::to_string(limit));
    };
    const SlotCount slots = countSlots(program);
    // A profile with a limit of its own for texture reads counts them apart. Otherwise they share
    // the instruction limit: 60 arithmetic and 8 texture slots count as 68.
    const int instructions = profile.textureReads ? slots.arithmetic : slots.arithmetic + slots.texture;
    if (instructions > profile.instructions) over("instructions", instructions, profile.instructions);
    if (profile.textureReads && slots.texture > profile.textureReads) {
        over("texture reads", slots.texture, profile.textureReads);
    }
    // The reason given here matters: it makes compile() try again with more thrift, which it
    // doesn't do for the limits above.
    if (temporaries > profile.temporaries) {
        messages.limit("the shader takes " + std::to_string(temporaries) + " temporary registers, " +
                           std::string(profile.name) + " has " + std::to_string(profile.temporaries),
                       CompileFailure::Reason::Registers);
    }
    if (!profile.dependentReads) return;
    // How many reads in a row each number depends on.
    const std::vector<Node>& nodes = code.graph.nodes();
    // One pass forward relies on operands standing before the nodes that use them. The depth of a
    // later node would still read as 0.
    std::vector<uint8_t> depths(nodes.size());
    int deepest = 0;
    for (const Node& node : nodes) {
        const Ref operands[] = {node.a, node.b, node.c, node.d};
        uint8_t depth = 0;
        for (int i = 0; i < operandCount(node.op); ++i) depth = std::max(depth, depths[indexOf(operands[i])]);
        // Stops at the largest value, as wrapping round to 0 would make the longest chains look
        // shortest.
        if (node.op == Op::Texture && depth < UINT8_MAX) ++depth;
        depths[static_cast<size_t>(&node - nodes.data())] = depth;
    }
    // Only what reaches an output counts.
    for (const Port& port : code.outputs) {
        for (const Ref part : port.parts) deepest = std::max<int>(deepest, depths[indexOf(part)]);
    }
    // The first read of a chain depends on no other, hence the one more. With a limit of 4, five
    // reads in a row pass, and six are reported as 5.
    if (deepest > profile.dependentReads + 1)
        over("dependent texture reads in a row", deepest - 1, profile.dependentReads);
}

// Arrays and structures are described by recursion. The nested dimensions of an array become one
// count, multiplied from the innermost outwards, so [2][3] multiplies the element's own count by 3
// and then by 2.
ConstantType typeOf(const Type* type, bool rowMajor, const Names& names) {
    ConstantType result;
    if (type->element) {
        const uint32_t count = type->count();
        result = typeOf(type->element, rowMajor, names);
        result.elements = static_cast<uint16_t>(result.elements * count);
        return result;
    }
    // Indexed by the value of the base type, so the order must follow that enumeration. Whatever
    // lies beyond the end is taken as void.
    constexpr D3DXPARAMETER_TYPE types[] = {D3DXPT_BOOL, D3DXPT_INT, D3DXPT_FLOAT, D3DXPT_FLOAT, D3DXPT_VOID};
    if (type->structure) {
        result.parameterClass = D3DXPC_STRUCT;
        result.type = D3DXPT_VOID;
        result.columns = static_cast<uint16_t>(type->size);
        for (const Member& member : type->structure->members) {
            result.members.push_back(
                {std::string(names.text(member.name)), typeOf(member.type, member.rowMajor, names)});
        }
        return result;
    }
    result.type = types[std::min<size_t>(static_cast<size_t>(type->base), std::size(types) - 1)];
    result.rows = static_cast<uint16_t>(type->rows ? type->rows : 1);
    result.columns = type->columns;
    // Zero rows mean that it is no matrix, though one row is reported: 0 rows and 3 columns become
    // a vector of 1 by 3.
    result.parameterClass = type->rows          ? (rowMajor ? D3DXPC_MATRIX_ROWS : D3DXPC_MATRIX_COLUMNS)
                            : type->columns > 1 ? D3DXPC_VECTOR
                                                : D3DXPC_SCALAR;
    return result;
}

ConstantTable describeConstants(const Code& code, const Generation& generation, Lowering& lowering, const Names& names,
                                const Request& request, const Profile& profile) {
    ConstantTable table{creator, std::string(profile.name), describe(profile.model).token, request.flags, {}};
    for (const uint32_t index : code.declared) {
        const Generation::Place& place = generation.constants()[index];
        // A constant that was given no registers is left out of the table.
        if (!place.count) continue;
        const Variable& variable = *code.constants[index];
        Constant& constant = table.constants.emplace_back();
        if (variable.uniform) constant.name = '$';
        constant.name += names.text(variable.name);
        constant.registerIndex = static_cast<uint16_t>(place.first);
        constant.registerCount = static_cast<uint16_t>(place.count);
        if (variable.type->isSamplers()) {
            constant.type.elements = constant.registerCount;
            constant.set = D3DXRS_SAMPLER;
            constant.type.parameterClass = D3DXPC_OBJECT;
            // A specific sampler type in the declaration wins, as those have higher values than
            // D3DXPT_SAMPLER. A plain sampler gets its type from the shape in its place.
            constant.type.type = variable.samplerType > D3DXPT_SAMPLER
                                     ? static_cast<D3DXPARAMETER_TYPE>(variable.samplerType)
                                 : place.shape == TextureShape::Flat ? D3DXPT_SAMPLER2D
                                 : place.shape == TextureShape::Cube ? D3DXPT_SAMPLERCUBE
                                                                     : D3DXPT_SAMPLER3D;
            continue;
        }
        constant.type = typeOf(variable.type, variable.rowMajor, names);
        const std::vector<float> numbers = lowering.defaultOf(variable);
        if (numbers.empty()) continue;
        // Four values a register, with zeros where no number lands. Numbers placed beyond the
        // registers kept are dropped: with 2 registers, place 7 is the last one stored.
        constant.defaultValue.resize(size_t(place.count) * 4);
        for (uint32_t i = 0; i < numbers.size(); ++i) {
            const uint32_t at = Lowering::registerPlace(variable.type, i, variable.rowMajor);
            if (at < constant.defaultValue.size()) constant.defaultValue[at] = std::bit_cast<uint32_t>(numbers[i]);
        }
    }
    return table;
}

}  // namespace

Result compile(const Request& request) {
    Messages messages;
    const Profile* const profile = findProfile(request.profile);
    messages.addFile(request.file);
    Result result;
    try {
        // Has to leave by an exception, since the profile is dereferenced further down. The same
        // goes for the missing entry function.
        if (!profile) messages.error({1, 1, 0}, "there is no profile '" + std::string(request.profile) + "'");
        Names names(knownWords());
        Arena arena;
        Preprocessor preprocessor(names, messages, request.include);
        for (const D3DXMACRO* define = request.defines; define && define->Name; ++define) {
            preprocessor.define(define->Name, define->Definition);
        }
        const std::vector<Token> tokens = preprocessor.run(request.text, request.file);
        // Asked only after the run, and what the preprocessor found goes before the flag of the
        // request.
        const bool rowMajor = preprocessor.rowMajor().value_or(request.flags & D3DXSHADER_PACKMATRIX_ROWMAJOR);
        const Syntax syntax = Parser(tokens, arena, names, messages, request.profile, rowMajor).parse();
        if (request.stages) *request.stages = print(syntax, names);
        Function* const entry = syntax.find(names.intern(request.entry));
        if (!entry) messages.error({1, 1, 0}, "there is no function '" + std::string(request.entry) + "'");
        messages.limitsBelongTo(entry->place);

        bool hasLoops = false;
        const bool validate = !(request.flags & D3DXSHADER_SKIPVALIDATION);
        // Each attempt starts from a new graph but the same syntax. The tokens are assigned last,
        // so they stay empty if anything before fails, and the loop below depends on that.
        const auto translate = [&](bool keepLoops, Thrift thrift) {
            Code code(*profile);
            Lowering lowering(code, arena, names, messages, keepLoops);
            lowering.run(syntax, *entry);
            hasLoops = code.hasLoops;
            // Added for each attempt and not taken back with the messages, so several graphs may
            // follow one another.
            if (request.stages) *request.stages += '\n' + code.graph.print();
            Generation generation(code, messages, validate, thrift);
            Program program = generation.run();
            if (validate) checkLimits(program, code, generation.temporaries(), *profile, messages);
            program.comments.push_back(
                encodeConstantTable(describeConstants(code, generation, lowering, names, request, *profile)));
            if (program.comments[0].empty()) messages.limit("the table of constants is too large");
            result.tokens = encode(program);
        };
        // First for speed. What does not fit like that may do with fewer registers, or with loops that stay loops.
        bool keepLoops = false;
        Thrift thrift = Thrift::None;
        std::string tooLarge;  // what was said when the loops were unrolled
        // Each retry either raises the thrift or decides to keep loops, and neither is undone, so
        // there are at most four attempts: None, Some and Most unrolled, then Most with loops
        // kept.
        for (const size_t mark = messages.mark(); result.tokens.empty();) {
            try {
                translate(keepLoops, thrift);
            } catch (const CompileFailure& failure) {
                using enum CompileFailure::Reason;
                if (failure.reason == Registers && thrift != Thrift::Most) {
                    thrift = thrift == Thrift::None ? Thrift::Some : Thrift::Most;
                } else if (failure.reason != Text && !keepLoops && hasLoops && profile->loopDepth > 0) {
                    keepLoops = true;
                    // Has to be copied before the rewind below discards it.
                    tooLarge = messages.text().substr(mark);
                } else {
                    // The text was right before: only the profile can't keep its loops.
                    if (failure.reason == Text && keepLoops) messages.rewind(mark, tooLarge);
                    throw;
                }
                // A later success must not carry the complaints of an attempt that was given up.
                messages.rewind(mark);
            }
        }
    } catch (const CompileFailure&) {
        // Empty tokens are how the caller recognises failure.
        result.tokens.clear();
    }
    result.messages = messages.text();
    return result;
}

}  // namespace shader::hlsl
