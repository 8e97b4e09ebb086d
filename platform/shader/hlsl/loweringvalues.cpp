/*
 * Turns expression trees into nodes of the graph, one Ref for each number of a value. evaluate()
 * walks the tree and calls itself for the operands; what an expression writes goes into the slots
 * on the way, so the order of these calls is the order of the shader's effects. Variables are
 * reached through places: access() finds where something is, load() and fetch() read there, and
 * locate(), store() and storeAt() write there. Shader constants have no slots: number() enters
 * them in the list of constants, and constant() turns a place in them into a register and
 * component.
 */
#include <algorithm>
#include <cmath>
#include <string>

#include "shader/arithmetic.h"
#include "shader/hlsl/intrinsics.h"
#include "shader/hlsl/lowering.h"

// The part of the lowering that deals with expressions: where values are, and what is made of them.
namespace shader::hlsl {

namespace {

// How many results a choice by an index may have.
constexpr uint32_t mostChoices = 64;

}  // namespace

Value Lowering::evaluate(const Expression* expression) {
    // Stands for this call's depth until the function returns; as an unnamed temporary it would be
    // gone at the end of the line.
    const Nesting nesting(*this, expression->place);
    const Expression& e = *expression;
    switch (e.kind) {
        case ExpressionKind::Literal: {
            // Integers are floats in the graph too. Only bools differ: they are tests, which
            // on_.number() or a choice must turn into numbers before anything can be computed with
            // them.
            if (e.type->base != Base::Bool) return on_.literal(static_cast<float>(e.number));
            const Value result = on_.make(1);
            result.refs[0] = e.number != 0 ? Graph::truth : Graph::falsehood;
            return result;
        }
        case ExpressionKind::Variable:
        case ExpressionKind::Member:
        // The Refs are copied out of the slots here, so a write that comes later in the same
        // expression doesn't change a value that has been read.
        case ExpressionKind::Element: return load(access(expression), e.type);
        case ExpressionKind::Swizzle: {
            const Value whole = evaluate(e.a);
            const Value result = on_.make(e.type->size);
            for (uint32_t i = 0; i < result.count; ++i) result.refs[i] = whole.refs[e.components[i]];
            return result;
        }
        case ExpressionKind::Convert: return convert(evaluate(e.a), e.a->type, e.type);
        case ExpressionKind::Negate: return on_.negate(evaluate(e.a));
        case ExpressionKind::Not: {
            const Value a = evaluate(e.a);
            return on_.each(a, [&](uint32_t i) { return negated(a[i]); });
        }
        case ExpressionKind::Binary: {
            // `a` has a statement of its own because C++ doesn't fix the order in which arguments
            // are evaluated. The right side is evaluated for && and || as well, whatever the left
            // one gives.
            const Value a = evaluate(e.a);
            return binary(e.operation, a, evaluate(e.b), e.a->type, e.place);
        }
        case ExpressionKind::Product: return product(e);
        case ExpressionKind::Assign: {
            // The right side comes first: in a[i] = i++ the index is already the raised one. There
            // is no conversion here, so the tree must have brought e.b to the type of the target.
            const Value value = evaluate(e.b);
            store(locate(e.a), value);
            return value;
        }
        case ExpressionKind::Update: {
            const std::vector<Target> target = locate(e.a);
            // The computing is done in the type of the right side and the result is brought back:
            // with int x = 5, x *= 1.5 gives 7.5 and stores 7. The old value is read before e.b is
            // evaluated, so what e.b writes to the target doesn't count.
            const Value before = convert(load(target, e.type), e.type, e.b->type);
            const Value after =
                convert(binary(e.operation, before, evaluate(e.b), e.b->type, e.place), e.b->type, e.type);
            store(target, after);
            return after;
        }
        case ExpressionKind::Step: {
            const std::vector<Target> target = locate(e.a);
            const Value before = load(target, e.type);
            // Goes through floats because a bool is a test and can't be added to. The literal 1 is
            // a single number that serves for each component.
            const Value numbers = convert(before, e.type, numericType(Base::Float, e.type->rows, e.type->columns));
            const Value after = convert(binary(e.operation, numbers, on_.literal(1), e.type, e.place),
                                        numericType(Base::Float, e.type->rows, e.type->columns), e.type);
            store(target, after);
            return e.postfix ? before : after;
        }
        case ExpressionKind::Conditional: {
            const Value condition = evaluate(e.a);
            // With a known condition only the side that is meant gets evaluated, so the other one
            // writes nothing. Otherwise both are evaluated, `b` before `c`, what they write stays,
            // and the choice is made number by number.
            if (condition.count == 1 && condition[0] == Graph::truth) return evaluate(e.b);
            if (condition.count == 1 && condition[0] == Graph::falsehood) return evaluate(e.c);
            const Value b = evaluate(e.b), c = evaluate(e.c);
            return on_.each(b, [&](uint32_t i) { return choose(condition[i], b[i], c[i]); });
        }
        case ExpressionKind::Construct: {
            const Value result = on_.make(e.type->size, e.type->columns);
            uint32_t at = 0;
            for (const Expression* argument : e.arguments) {
                const Value part = evaluate(argument);
                // Parts are laid end to end, as float4(v.xy, 0, 1) fills places 0 and 1, then 2,
                // then 3. Together they must have just as many numbers as the type.
                for (uint32_t i = 0; i < part.count; ++i) result.refs[at++] = part.refs[i];
            }
            return result;
        }
        case ExpressionKind::Call: return call(e);
        case ExpressionKind::CallIntrinsic: return callIntrinsic(e);
        case ExpressionKind::Sequence: evaluate(e.a); return evaluate(e.b);
    }
    return {};
}

// The signature has one letter for each argument after its first two characters. Arguments marked
// 'o' are results: they are not evaluated beforehand, and get their numbers after build() has run.
// Since inputs are read before that, a variable may be input and output of the same call. There is
// room for four arguments and two outputs.
Value Lowering::callIntrinsic(const Expression& call) {
    Value arguments[4], outputs[2];
    const char* const letters = call.intrinsic->signature + 2;
    for (uint32_t i = 0; i < call.arguments.count; ++i) {
        if (letters[i] == 'o') continue;
        arguments[i] = evaluate(call.arguments[i]);
        // The node itself has to be a sampler, as constant() makes it; a choice between two
        // samplers is not one.
        if (letters[i] == 'S' && graph_[arguments[i][0]].op != Op::Sampler) {
            messages_.error(call.place, "it must be known which sampler this is");
        }
    }
    const Value result = call.intrinsic->build(on_, arguments, outputs);
    for (uint32_t i = 0, output = 0; i < call.arguments.count; ++i) {
        if (letters[i] != 'o') continue;
        // `output` counts only the arguments marked 'o': with the letters "foo", argument 1 takes
        // outputs[0] and argument 2 takes outputs[1].
        const Value& value = outputs[output++];
        const Type* const target = call.arguments[i]->type;
        // A Value knows only its width and count, and the type to convert from is made of them:
        // nine numbers of width 3 are a 3x3 matrix, while three of width 3 are a vector, which has
        // 0 rows.
        const uint32_t rows = value.width < value.count ? value.count / value.width : 0;
        const Value converted = convert(value, numericType(Base::Float, rows, value.width), target);
        store(locate(call.arguments[i]), converted);
    }
    return result;
}

// Arithmetic

Value Lowering::binary(Operation operation, const Value& a, const Value& b, const Type* type, Place place) {
    // Relies on the order of Base: the kinds up to Int are computed as whole numbers. `type` is
    // that of the operands, not of the result.
    const bool whole = type->base <= Base::Int;
    switch (operation) {
        case Operation::Add: return on_.add(a, b);
        case Operation::Subtract: return on_.subtract(a, b);
        case Operation::Multiply: return on_.multiply(a, b);
        case Operation::Divide: return quotient(a, b, whole);
        case Operation::Remainder: {
            // The quotient is cut towards zero, so the remainder has the sign of `a`: -7 % 3 has
            // the quotient -2 and gives -7 + 6 = -1.
            const Value times = whole ? quotient(a, b, true) : on_.truncate(on_.divide(a, b));
            return on_.subtract(a, on_.multiply(times, b));
        }
        case Operation::Less: return on_.less(a, b);
        case Operation::Greater: return on_.less(b, a);
        case Operation::LessEqual: return on_.greaterEqual(b, a);
        case Operation::GreaterEqual: return on_.greaterEqual(a, b);
        case Operation::Equal:
        case Operation::NotEqual: {
            // Used as a number, 0 or 1: the ^ below turns the test for equality into its opposite
            // when this is 1.
            const uint32_t differs = operation == Operation::NotEqual;
            if (type->base == Base::Bool) {
                // Two tests are equal if `b` holds where `a` does, and doesn't hold where `a`
                // doesn't. They are not numbers, so graph_.equal() is not for them.
                return on_.each(a, b,
                                [&](uint32_t i) { return graph_.selectTest(a[i], b[i], negated(b[i])) ^ differs; });
            }
            return on_.each(a, b, [&](uint32_t i) { return graph_.equal(a[i], b[i]) ^ differs; });
        }
        case Operation::And: return on_.each(a, b, [&](uint32_t i) { return graph_.both(a[i], b[i]); });
        case Operation::Or: return on_.each(a, b, [&](uint32_t i) { return graph_.either(a[i], b[i]); });
        default: break;
    }
    return on_.each(a, b, [&](uint32_t i) {
        if (!graph_.isLiteral(a[i]) || !graph_.isLiteral(b[i])) {
            messages_.error(place, "only known numbers have bits to compute with");
        }
        const auto bits = [&](Ref ref) { return static_cast<uint32_t>(wholeNumber(graph_.valueOf(ref))); };
        const uint32_t x = bits(a[i]), y = bits(b[i]);
        // Only shifts and bit operations get here, and the last branch takes the one that is left
        // over. The mask keeps the shift below 32, beyond which C++ leaves it undefined: 1 << 33
        // becomes 1 << 1.
        const uint32_t result = operation == Operation::LeftShift    ? x << (y & 31)
                                : operation == Operation::RightShift ? x >> (y & 31)
                                : operation == Operation::BitAnd     ? x & y
                                : operation == Operation::BitOr      ? x | y
                                                                     : x ^ y;
        return graph_.literal(static_cast<float>(static_cast<int32_t>(result)));
    });
}

// Whole quotients are cut towards zero. The reciprocal is not exact, so half a unit keeps 6 / 3 from being 1.
Value Lowering::quotient(const Value& a, const Value& b, bool whole) {
    const Value exact = on_.divide(a, b);
    if (!whole) return exact;
    bool known = true;
    // One quotient that is not known sends all components the longer way below.
    for (uint32_t i = 0; i < exact.count; ++i) known = known && graph_.isLiteral(exact[i]);
    if (known) return on_.truncate(exact);
    const Value divisor = on_.absolute(b);
    // Computed without signs, so that floor cuts towards zero; the sign comes back from `exact`.
    // For 6 / 3 this is floor(6.5 / 3) = floor(2.17) = 2, even if the reciprocal is a little too
    // small. The half can't lift a quotient too far: 5 / 3 gives floor(5.5 / 3) = 1. For -7 / 2,
    // floor(7.5 / 2) = 3 becomes -3.
    const Value size = on_.floor(on_.divide(on_.add(on_.absolute(a), on_.literal(0.5f)), divisor));
    const Value opposite = on_.negate(size);
    return on_.select(on_.greaterEqual(exact, on_.literal(0)), size, opposite);
}

// A matrix times a vector is a dot product for each number of the result; where registers hold the matrix in the other
// direction, a sum of its rows or columns. Which of them it is depends on nothing else: positions must be equal to the
// last bit in all shaders.
Value Lowering::product(const Expression& expression) {
    const Value a = evaluate(expression.a), b = evaluate(expression.b);
    const Type *x = expression.a->type, *y = expression.b->type;
    // Matrices lie row after row, so number (r, c) is at r * columns + c. A vector on the left
    // counts as one row and a vector on the right as one column: a float3 times a float3x4 has
    // inner = 3, rows = 1 and columns = 4.
    const uint32_t inner = x->columns;
    const uint32_t rows = x->rows ? x->rows : 1;
    const uint32_t columns = y->rows ? y->columns : 1;
    if (!x->rows && !y->rows) return on_.dot(a, b);
    // Picks `count` numbers that are `stride` apart: a row has stride 1, a column the length of a
    // row.
    const auto side = [&](const Value& from, uint32_t first, uint32_t stride, uint32_t count) {
        const Value part = on_.make(count);
        for (uint32_t i = 0; i < count; ++i) part.refs[i] = from.refs[first + i * stride];
        return part;
    };
    const Value result = on_.make(rows * columns, columns > 1 ? columns : rows);
    // Looks at two neighbours only. a[0] and a[inner] are the tops of the first two rows, so if
    // they share a vector, registers hold the columns of `a`; b[0] and b[1] tell the same of the
    // rows of `b`. If both are true, the columns of `a` win. The tests on `rows` and `columns`
    // come first because a[inner] or b[1] need not exist without them.
    const bool sumColumns = rows > 1 && graph_.areOneVector(a[0], a[inner]);
    const bool sumRows = !sumColumns && columns > 1 && graph_.areOneVector(b[0], b[1]);
    if (sumRows || sumColumns) {
        // With the rows of `b`, a line is a row of the result: the sum of b's rows, each times one
        // number from that row of `a`. With the columns of `a`, a line is a column of the result:
        // the sum of a's columns, each times one number from that column of `b`.
        for (uint32_t line = 0; line < (sumRows ? rows : columns); ++line) {
            Value sum;
            for (uint32_t i = 0; i < inner; ++i) {
                const Value factor = sumRows ? side(a, line * inner + i, 1, 1) : side(b, i * columns + line, 1, 1);
                const Value part = sumRows ? side(b, i * columns, 1, columns) : side(a, i, inner, rows);
                sum = i ? on_.add(on_.multiply(part, factor), sum) : on_.multiply(part, factor);
            }
            for (uint32_t i = 0; i < sum.count; ++i) {
                result.refs[sumRows ? line * columns + i : i * columns + line] = sum[i];
            }
        }
        return result;
    }
    for (uint32_t row = 0; row < rows; ++row) {
        const Value left = side(a, row * inner, 1, inner);
        graph_.nextBundle();
        for (uint32_t column = 0; column < columns; ++column) {
            // The lane is the component that the number has in its result vector. A result with a
            // single column is a vector along the rows, so there the row counts.
            graph_.setLane(columns > 1 ? column : row);
            const Value right = side(b, column, columns, inner);
            result.refs[row * columns + column] = graph_.dot(left.refs, right.refs, inner, true);
        }
    }
    return result;
}

Value Lowering::convertBase(const Value& value, Base from, Base to) {
    if (from == to) return value;
    if (to == Base::Bool) {
        // Anything but zero is true, so 0.5 is too; cutting to an integer first would make it
        // false.
        return on_.each(value, [&](uint32_t i) { return negated(graph_.equal(value[i], Graph::zero)); });
    }
    // Has to come before the step for Int: a test becomes 0 or 1 here and is whole already, while
    // truncate() expects numbers. An integer that becomes a float needs no step at all.
    if (from == Base::Bool) return on_.number(value);
    if (to == Base::Int) return on_.truncate(value);
    return value;
}

Value Lowering::convert(const Value& value, const Type* from, const Type* to) {
    if (sameType(from, to)) return value;
    if (!to->isNumeric() || !from->isNumeric()) {  // also one number for everything
        const Value result = on_.make(to->size, to->columns);
        // Each number gets the base of its own place in the target: in (S)0 a bool member becomes
        // a false test and a float member a zero. value[i] gives a single number for each `i`,
        // which value.refs[i] would not.
        for (uint32_t i = 0; i < to->size; ++i) {
            Value part = on_.make(1);
            part.refs[0] = value[i];
            result.refs[i] = convertBase(part, from->base, baseAt(to, i)).refs[0];
        }
        return result;
    }
    Value shaped = value;
    if (from->size != to->size || from->columns != to->columns) {
        shaped = on_.make(to->size, to->columns);
        for (uint32_t i = 0; i < to->size; ++i) {
            const bool straight = value.count == 1 || from->size == to->size || !to->rows;
            // A smaller matrix is the upper left corner of the larger one: from 4x4 to 3x3, number
            // 3 comes from 3 / 3 * 4 + 0 = 4, the start of the second row. Vectors take the first
            // numbers, and types of the same size keep the order.
            shaped.refs[i] = value[straight ? i : i / to->columns * from->columns + i % to->columns];
        }
    }
    return convertBase(shaped, from->base, to->base);
}

// Variables

// Gives a constant its number when it is met first.
const Variable* Lowering::number(Variable& variable) {
    // `slot` has two meanings: for a uniform it is the index in code_.constants, for other
    // variables the first place in slots_. Code that adds an offset to it must know the storage
    // first. As the number is given once, the warning comes once too.
    if (variable.storage == Storage::Uniform && variable.slot == noSlot) {
        variable.slot = static_cast<uint32_t>(code_.constants.size());
        code_.constants.push_back(&variable);
        if (variable.constant && variable.initial) {
            messages_.warning(variable.place, "'" + std::string(names_.text(variable.name)) +
                                                  "' is set from outside; 'static const' would make it a known number");
        }
    }
    return &variable;
}

// Goes down to the variable and adds up offsets on the way back, counted in numbers and not in
// registers. For s.b[2], with `b` at offset 4 and elements of float3, that is 4 + 2 * 3 = 10.
Lowering::Access Lowering::access(const Expression* expression) {
    if (expression->kind == ExpressionKind::Variable) {
        const Variable& variable = *number(*expression->variable);
        if (variable.slot == noSlot) messages_.error(expression->place, "this variable has no value yet");
        return {.variable = &variable};
    }
    if (expression->kind == ExpressionKind::Member) {
        Access result = access(expression->a);
        result.offset += expression->offset;
        return result;
    }
    // Any other expression, such as a call, is a value without a variable: it can be read by
    // index, but locate() refuses to write to it.
    if (expression->kind != ExpressionKind::Element) return {.value = evaluate(expression)};
    Access result = access(expression->a);
    const Ref index = evaluate(expression->b)[0];
    const Type* const whole = expression->a->type;
    const uint32_t stride = expression->type->size;
    const uint32_t count = whole->size / stride;
    if (graph_.isLiteral(index) || !Graph::isDefined(index)) {
        const float at = Graph::isDefined(index) ? graph_.valueOf(index) : 0;
        // Compared as floats, since casting a negative or too large float to uint32_t is
        // undefined. While turns are only guessed, leaving the array is noted instead of reported,
        // and the place stays at the first element. An index without a defined value counts as 0.
        if (at < 0 || at >= static_cast<float>(count)) {
            if (guesses_) {
                leavesArray_ = true;
                return result;
            }
            messages_.error(expression->place, "index " + std::to_string(wholeNumber(at)) + " is outside of '" +
                                                   describe(whole, names_) + "'");
        }
        result.offset += static_cast<uint32_t>(at) * stride;
        return result;
    }
    const bool rowMajor = result.variable && result.variable->rowMajor;
    // An index that is not known leaves `offset` at element 0 and is resolved by fetch() or
    // storeAt(). For an array of float4x4 the stride is 16 numbers and `registers` is 4.
    result.indices.push_back({index, stride, count, whole->element ? registerCount(whole->element, rowMajor) : 0});
    return result;
}

Value Lowering::load(const Access& from, const Type* type) {
    const Value result = on_.make(type->size, type->columns);
    // A known place in the slots needs no new nodes: its Refs are copied as they are.
    if (from.variable && from.variable->storage != Storage::Uniform && from.indices.empty()) {
        std::copy_n(slots_.begin() + from.variable->slot + from.offset, type->size, result.refs);
        return result;
    }
    for (uint32_t i = 0; i < type->size; ++i) {
        if (i % result.width == 0) graph_.nextBundle();
        graph_.setLane(i % result.width);
        result.refs[i] = fetch(from, from.offset + i, 0);
    }
    return result;
}

// With an index that is not known, the shader chooses among all elements; vertex shaders can move a constant's
// register.
Ref Lowering::fetch(const Access& from, uint32_t offset, size_t index) {
    const bool uniform = from.variable && from.variable->storage == Storage::Uniform;
    // Indices that move a register are passed over here because constant() puts them into the
    // address. Both places must use the same condition, or an index would count twice or not at
    // all.
    const bool moves = uniform && !graph_.profile().isPixel();
    while (moves && index < from.indices.size() && from.indices[index].registers) ++index;
    if (index == from.indices.size()) {
        if (uniform) return constant(from, offset);
        return from.variable ? slots_[from.variable->slot + offset] : from.value.refs[offset];
    }
    const Index& by = from.indices[index];
    // The limit is for each index by itself; the numbers of choices multiply, so a[i][j] with 8
    // elements each reads 64 places.
    if (by.count > mostChoices) {
        messages_.limit("the index must be known: only among " + std::to_string(mostChoices) +
                        " elements or fewer can the shader choose");
    }
    // Starts with element 0 and replaces it by element `i` wherever the index is at least `i`.
    // With four elements and index 2, elements 1 and 2 take over in turn and 3 doesn't. An index
    // below 0 therefore reads the first element, and one beyond the end the last.
    Ref result = fetch(from, offset, index + 1);
    for (uint32_t i = 1; i < by.count; ++i) {
        const Ref reached = graph_.greaterEqual(by.value, graph_.literal(static_cast<float>(i)));
        result = choose(reached, fetch(from, offset + i * by.stride, index + 1), result);
    }
    return result;
}

Ref Lowering::constant(const Access& from, uint32_t offset) {
    const Variable& variable = *from.variable;
    const Base base = baseAt(variable.type, offset);
    if (base == Base::Sampler) {
        if (!from.indices.empty()) messages_.error(variable.place, "it must be known which of these samplers is read");
        if (!variable.type->isSamplers()) messages_.error(variable.place, "a struct can't hold samplers");
        return graph_.leaf(Op::Sampler, variable.slot, offset);
    }
    if (base > Base::Float) return Graph::zero;  // strings and textures have no value here
    const uint32_t place = registerPlace(variable.type, offset, variable.rowMajor);
    Ref address = Graph::zero;
    for (const Index& index : from.indices) {
        // In pixel shaders `offset` already includes the element that fetch() has chosen, so
        // nothing moves. Otherwise each index adds its steps: for an array of float4x4, index i
        // moves the address by i * 4 registers.
        if (!index.registers || graph_.profile().isPixel()) continue;
        const Ref registers = graph_.literal(static_cast<float>(index.registers));
        address = graph_.add(address, graph_.multiply(index.value, registers));
    }
    // What the graph may take for granted about the number: a bool is 0 or 1, an int is whole, and
    // of a float nothing is known.
    const uint8_t facts = base == Base::Bool ? Bit | NotNegative | Unit | Whole : base == Base::Int ? Whole : 0;
    const Ref number = address == Graph::zero ? graph_.leaf(Op::Uniform, variable.slot, place, facts)
                                              : graph_.uniformAt(variable.slot, place, address);
    // The register holds a number but a bool must be a test: "not 0 >= number" means that the
    // number is above 0.
    return base == Base::Bool ? negated(graph_.greaterEqual(Graph::zero, number)) : number;
}

// Code that reads a target and then writes it looks it up once: its index may count on, as in a[i++] += 1.
std::vector<Lowering::Target> Lowering::locate(const Expression* target) {
    std::vector<Target> found;
    locate(target, found);
    return found;
}

void Lowering::locate(const Expression* target, std::vector<Target>& found) {
    if (target->kind == ExpressionKind::Construct) {  // float4(a, b) = ...
        // Parts are found in the order of the text, and store() deals out the numbers in that
        // order: in float4(a, b) with two float2, `a` takes 0 and 1, `b` takes 2 and 3.
        for (const Expression* part : target->arguments) locate(part, found);
        return;
    }
    const uint32_t count = target->type->size;
    const bool picks = target->kind == ExpressionKind::Swizzle;
    // Which numbers of the variable are meant, through all swizzles.
    uint8_t places[] = {0, 1, 2, 3};
    // From the outermost swizzle inwards: for v.wzyx.yz the places are first 1 and 2, then
    // components 1 and 2 of wzyx, which are 2 and 1. `count` and `picks` are taken before this
    // because the loop moves `target`.
    for (; target->kind == ExpressionKind::Swizzle; target = target->a) {
        for (uint32_t i = 0; i < count; ++i) places[i] = target->components[places[i]];
    }
    // access() evaluates the index expressions, with all that they write, so a target must be
    // located only once for each time that it stands in the text.
    found.push_back({access(target), count, picks, {places[0], places[1], places[2], places[3]}});
    if (!found.back().to.variable) messages_.error(target->place, "this can't be assigned to");
}

Value Lowering::load(const std::vector<Target>& from, const Type* type) {
    if (from.size() == 1 && !from[0].picks) return load(from[0].to, type);
    const Value result = on_.make(type->size, type->columns);
    uint32_t at = 0;
    // Collects the numbers in the same order in which store() deals them out, so that what is
    // read, changed and written back ends up in its old places.
    for (const Target& target : from) {
        graph_.nextBundle();
        for (uint32_t i = 0; i < target.count; ++i) {
            graph_.setLane(i);
            result.refs[at++] = fetch(target.to, target.to.offset + (target.picks ? target.places[i] : i), 0);
        }
    }
    return result;
}

void Lowering::store(const std::vector<Target>& targets, const Value& value) {
    uint32_t at = 0;
    for (const Target& target : targets) {
        for (uint32_t i = 0; i < target.count; ++i) {
            const uint32_t place = target.to.offset + (target.picks ? target.places[i] : i);
            // The value must have the type of the targets by now, as nothing is converted here.
            // The condition starts as true, and each unknown index narrows it.
            storeAt(target.to, place, value[at++], 0, Graph::truth);
        }
    }
}

void Lowering::storeAt(const Access& to, uint32_t offset, Ref value, size_t index, Ref condition) {
    if (index == to.indices.size()) {
        const uint32_t slot = to.variable->slot + offset;
        // Where the condition doesn't hold, the slot gets its old number again. write() is used
        // rather than slots_ itself because regions keep a record of changes.
        write(slot, choose(condition, value, read(slot)));
        return;
    }
    const Index& by = to.indices[index];
    if (by.count > mostChoices)
        messages_.limit("the index must be known: only among " + std::to_string(mostChoices) +
                        " elements or fewer can the shader choose");
    // Every element is written: with three elements and index 1, slots 0 and 2 keep their numbers
    // and slot 1 takes the value. The test is for equality, so an index outside of the array
    // changes nothing, whereas fetch() would read the first or last element.
    for (uint32_t i = 0; i < by.count; ++i) {
        const Ref meant = graph_.equal(by.value, graph_.literal(static_cast<float>(i)));
        storeAt(to, offset + i * by.stride, value, index + 1, graph_.both(condition, meant));
    }
}

// Constants

uint32_t Lowering::registerCount(const Type* type, bool rowMajor) {
    // Elements and members don't share registers: float[5] takes five. In a struct each member's
    // own direction counts and not the one passed in. A float4x3 takes 4 registers by rows and 3
    // by columns.
    if (type->element) return type->count() * registerCount(type->element, rowMajor);
    if (type->structure) {
        uint32_t sum = 0;
        for (const Member& member : type->structure->members) sum += registerCount(member.type, member.rowMajor);
        return sum;
    }
    return !type->rows ? 1 : rowMajor ? type->rows : type->columns;
}

uint32_t Lowering::registerPlace(const Type* type, uint32_t offset, bool rowMajor) {
    uint32_t first = 0;
    while (type->element || type->structure) {
        if (type->element) {
            // The division has to come first, as it cuts down to the index of the element. Number
            // 7 of float3 v[4] is in element 2, at number 1 of it, so its place is 2 * 4 + 1 = 9.
            first += offset / type->element->size * registerCount(type->element, rowMajor);
        } else {
            for (const Member& member : type->structure->members) {
                // Members before the one that holds the number add their registers. The direction
                // of the member found goes on to the matrices within it.
                if (offset < member.offset + member.type->size) {
                    rowMajor = member.rowMajor;
                    break;
                }
                first += registerCount(member.type, member.rowMajor);
            }
        }
        type = partAt(type, offset);
    }
    if (!type->rows) return first * 4 + offset;
    // Numbers count along the rows whichever way registers hold them. Number 6 of a float3x4 is
    // row 1, column 2: by rows its place is 1 * 4 + 2 = 6, by columns 2 * 4 + 1 = 9.
    const uint32_t row = offset / type->columns, column = offset % type->columns;
    return rowMajor ? (first + row) * 4 + column : (first + column) * 4 + row;
}

std::vector<float> Lowering::defaultOf(const Variable& constant) {
    std::vector<float> numbers;
    if (!constant.initial) return numbers;
    // This is a normal evaluation: a start value that mentions another constant may give that one
    // its number, so code_.constants can grow during the call.
    const Value value = evaluate(constant.initial);
    for (uint32_t i = 0; i < value.count; ++i) {
        Ref ref = value.refs[i];
        // Bools are tests and no literals; as numbers they are 0 or 1. A single number that stays
        // unknown discards the whole start value, not just its own place.
        if (isTest(ref)) ref = graph_.number(ref);
        if (!graph_.isLiteral(ref)) return {};
        numbers.push_back(graph_.valueOf(ref));
    }
    return numbers;
}

}  // namespace shader::hlsl
