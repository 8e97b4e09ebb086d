/*
 * Builds the typed expression tree of a shader and checks it while it grows. A typical builder
 * takes finished parts, works out the type of the result, brings the parts to the types it needs
 * through convert, which ends in cast, and gets its node from make, which takes memory from the
 * arena. What can be assigned to carries the flag target, handed up from a variable through
 * members, elements and components until requireTarget reads it. Refusals go to messages_.error,
 * and the code behind them counts on not being reached: member, for one, uses its result right
 * after the check for null.
 */
#include "shader/hlsl/expressions.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "shader/arithmetic.h"
#include "shader/hlsl/intrinsics.h"
#include "shader/hlsl/words.h"

namespace shader::hlsl {

namespace {

// Functions such as known and requireTarget recurse into the parts, so this limit keeps the stack
// they take small. It also keeps depth far inside its 16 bits.
constexpr int deepestExpression = 1000;

// How far a conversion is from none; negative when there is none.
int conversionCost(const Type* from, const Type* to) {
    if (from == to || sameType(from, to)) return 0;
    if (!from->isNumeric() || !to->isNumeric()) return -1;
    // A change of kind costs 1 when it goes up to Half or beyond and 2 otherwise. With overloads
    // for int and float, a half argument costs 2 and 1, and float wins.
    const int base = from->base == to->base ? 0 : from->base < to->base && to->base >= Base::Half ? 1 : 2;
    if (from->rows == to->rows && from->columns == to->columns) return base;
    // Shape weighs more than the kind of number: spreading one number costs 10, cutting down to
    // one costs 40, and neither can be outweighed within one argument by the 0 to 2 of the kind.
    if (from->size == 1) return base + 10;
    if (to->size == 1) return base + 40;
    // Vectors have 0 rows, so the last test keeps vectors and matrices apart. A float4 becomes a
    // float3 for 20 + 1 = 21 and a float2 for 22, so the overload that loses less is cheaper.
    const bool cut = to->rows <= from->rows && to->columns <= from->columns && !to->rows == !from->rows;
    return cut ? base + 20 + static_cast<int>(from->size - to->size) : -1;
}

// Whether `part` is what stands at the number `offset` of `whole`.
bool holds(const Type* whole, uint32_t offset, const Type* part) {
    for (;;) {
        if (offset == 0 && sameType(whole, part)) return true;
        if (!whole->element && !whole->structure) return false;
        whole = partAt(whole, offset);
    }
}

// Truth values count as integers: binary lets them into bit operations and then computes in Int,
// and callIntrinsic doesn't take them as a reason for fractions.
bool isInteger(Base base) {
    return base == Base::Int || base == Base::Bool;
}

}  // namespace

// The depth grows with a, b and c alone. Parts that hang on the argument list are added by
// setArguments, so a node with arguments needs both calls.
Expression* Expressions::make(ExpressionKind kind, const Type* type, Place place, Expression* a, Expression* b,
                              Expression* c) {
    Expression* const expression = static_cast<Expression*>(arena_.allocate(sizeof(Expression)));
    new (expression) Expression{.kind = kind, .place = place, .type = type, .a = a, .b = b, .c = c};
    for (const Expression* part : {a, b, c}) deepen(expression, part);
    return expression;
}

// Whoever walks through an expression calls itself for each level.
void Expressions::deepen(Expression* expression, const Expression* part) {
    // An expression is one level deeper than its deepest part: a part of depth 5 lifts it to 6,
    // and a second part of depth 3 changes nothing.
    if (part && part->depth >= expression->depth) expression->depth = static_cast<uint16_t>(part->depth + 1);
    if (expression->depth > deepestExpression) messages_.error(expression->place, "this expression has too many parts");
}

// The list is copied into the arena, so the caller's vector may go away. The calls replace entries
// of the copy by converted ones later, and therefore need this to have run first.
void Expressions::setArguments(Expression* expression, const std::vector<Expression*>& arguments) {
    expression->arguments = copyList(arena_, arguments);
    for (const Expression* argument : arguments) deepen(expression, argument);
}

Expression* Expressions::literal(Base base, double value, Place place) {
    Expression* const result = make(ExpressionKind::Literal, vectorType(base, 1), place);
    result->number = value;
    return result;
}

Expression* Expressions::variable(Variable* variable, Place place) {
    Expression* const result = make(ExpressionKind::Variable, variable->type, place);
    result->variable = variable;
    // Constants and uniforms are refused as targets at the root, and everything picked out of them
    // inherits the refusal.
    result->target = !variable->constant && !variable->uniform;
    // Naming a variable is enough to make it used, even where it is only written. Whether it is
    // written is recorded separately, by requireTarget.
    variable->used = true;
    return result;
}

Expression* Expressions::member(Expression* object, Name name, Place place) {
    if (object->type->isNumeric()) return components(object, name, place);
    // An array of structures has a structure too, but no members before an element is chosen,
    // hence the test for element.
    const Member* const member =
        object->type->structure && !object->type->element ? object->type->structure->find(name) : nullptr;
    if (!member) messages_.error(place, quoted(object->type) + " has no member " + quoted(name));
    Expression* const result = make(ExpressionKind::Member, member->type, place, object);
    result->offset = member->offset;
    result->target = object->target;
    return result;
}

Expression* Expressions::components(Expression* object, Name name, Place place) {
    const Type* const type = object->type;
    // Matrices know two spellings, _m00 counted from zero and _11 counted from one. The first two
    // characters decide which one holds for the whole name, so the two can't be mixed.
    const std::string_view text = names_.text(name);
    uint32_t count = 0;
    uint8_t chosen[4] = {};
    bool good = !text.empty();
    if (type->rows) {
        const bool fromZero = text.starts_with("_m");
        const size_t length = fromZero ? 4 : 3;
        // A name is made of one to four pieces of equal length: _11_22 has 6 characters, two
        // pieces of 3. This bound also keeps count within the four places of chosen.
        good = good && text.size() % length == 0 && text.size() <= 4 * length;
        for (size_t at = 0; good && at < text.size(); at += length) {
            const std::string_view part = text.substr(at, length);
            const int origin = fromZero ? '0' : '1';
            const int row = part[length - 2] - origin, column = part[length - 1] - origin;
            good = part[0] == '_' && (part[1] == 'm') == fromZero && row >= 0 && row < type->rows && column >= 0 &&
                   column < type->columns;
            // Components are numbered row by row. In a float4x4, _m12 and _23 both mean row 1 and
            // column 2, which is 1 * 4 + 2 = 6.
            chosen[count++] = static_cast<uint8_t>(row * type->columns + column);
        }
    } else {
        // The first letter picks the set: w, x, y and z lie at or above 'w', while r, g, b and a
        // lie below. A name that mixes the sets fails in the search.
        const std::string_view letters = text[0] >= 'w' ? "xyzw" : "rgba";
        good = text.size() <= 4;
        for (size_t at = 0; good && at < text.size(); ++at) {
            const size_t component = letters.find(text[at]);
            // One comparison refuses two things: a component the vector lacks, as z, number 2, of
            // a float2, and a letter outside the set, for which find gives npos, larger than any
            // column count.
            good = component < type->columns;
            chosen[count++] = static_cast<uint8_t>(component);
        }
    }
    if (!good) messages_.error(place, quoted(type) + " has no components " + quoted(name));
    Expression* const result = make(ExpressionKind::Swizzle, vectorType(type->base, count), place, object);
    std::copy(chosen, chosen + 4, result->components);
    result->target = object->target;
    // A component named twice, as in v.xx, would get two values at once, so such a choice can be
    // read but not assigned to.
    for (uint32_t i = 1; i < count; ++i) {
        if (std::find(chosen, chosen + i, chosen[i]) != chosen + i) result->target = false;
    }
    return result;
}

Expression* Expressions::element(Expression* object, Expression* index, Place place) {
    const Type* const type = object->type;
    // Arrays give their elements, matrices their rows as vectors, and vectors of more than one
    // component single numbers. For the rest element stays null, which is the error below.
    const Type* element = type->element;
    uint32_t count = element ? type->count() : 0;
    if (!element && type->isNumeric() && type->rows) {
        element = vectorType(type->base, type->columns);
        count = type->rows;
    } else if (!element && type->isNumeric() && type->columns > 1) {
        element = vectorType(type->base, 1);
        count = type->columns;
    }
    if (!element) messages_.error(place, quoted(type) + " has no elements");
    if (!index->type->isNumeric()) messages_.error(place, "an index must be a number");
    // Converted before it is examined, so that the range is tested on the whole number: 2.7 counts
    // as 2.
    index = convert(index, vectorType(Base::Int, 1));
    const std::optional<double> at = known(index);
    // The range can be tested only where known finds a value; other indices pass unchecked. For a
    // float3, count is 3, so 0 to 2 are good and 3 is refused.
    if (at && (*at < 0 || *at >= count)) {
        messages_.error(place, "index " + std::to_string(wholeNumber(*at)) + " is outside of " + quoted(type));
    }
    Expression* const result = make(ExpressionKind::Element, element, place, object, index);
    result->target = object->target;
    return result;
}

void Expressions::requireNumeric(const Expression* value, Place place) {
    if (!value->type->isNumeric()) messages_.error(place, quoted(value->type) + " is nothing to compute with");
}

void Expressions::requireTarget(const Expression* target, Place place) {
    if (!target->target) messages_.error(place, "this can't be assigned to: it is a constant or a mere value");
    // A construct can be a target when its parts are, and has them as arguments instead of in a,
    // so each one is checked and marked by a call of its own.
    for (const Expression* part : target->arguments) requireTarget(part, place);
    while (target->a) target = target->a;
    // Following a leads from a component, element or member down to its variable, past the index,
    // which sits in b. Writing v[i].x thus marks v and leaves i alone.
    if (target->variable) target->variable->written = true;
}

Expression* Expressions::negate(Expression* a, Place place) {
    requireNumeric(a, place);
    // Folding keeps a negative number a Literal, which callIntrinsic relies on to tell whole
    // literals from computed integers. The sign needs at least Int: the negative of true is the
    // integer -1.
    if (a->kind == ExpressionKind::Literal) return literal(std::max(a->type->base, Base::Int), -a->number, place);
    if (a->type->base == Base::Bool) a = convert(a, numericType(Base::Int, a->type->rows, a->type->columns));
    return make(ExpressionKind::Negate, a->type, place, a);
}

Expression* Expressions::invert(Expression* a, Place place) {
    requireNumeric(a, place);
    // Any number may be inverted; the conversion to Bool first makes the operand of Not a truth
    // value in every component.
    a = convert(a, numericType(Base::Bool, a->type->rows, a->type->columns));
    return make(ExpressionKind::Not, a->type, place, a);
}

// The shape that both are brought to, with the wider of their kinds of number.
const Type* Expressions::commonType(Expression* a, Expression* b, Place place) {
    requireNumeric(a, place);
    requireNumeric(b, place);
    const Type *x = a->type, *y = b->type;
    const Base base = std::max(x->base, y->base);
    // A single number takes the shape of the other side, so 2 * v has the shape of v. If both are
    // single, y's shape is taken.
    if (x->size == 1) return numericType(base, y->rows, y->columns);
    if (y->size == 1) return numericType(base, x->rows, x->columns);
    if (!x->rows != !y->rows) {
        messages_.error(place, quoted(x) + " and " + quoted(y) + " don't fit together; mul() multiplies them");
    }
    // The smaller extent counts on each side: float4 with float3 gives float3, and a 4x3 with a
    // 3x4 gives a 3x3. The warning about what is lost comes from convert, when the operands are
    // brought to this type.
    return numericType(base, std::min(x->rows, y->rows), std::min(x->columns, y->columns));
}

Expression* Expressions::binary(Operation operation, Expression* a, Expression* b, Place place) {
    const Type* type = commonType(a, b, place);
    // The comparisons with Less, NotEqual and LeftShift rest on the order of the enumeration:
    // arithmetic first, then comparisons, then bit operations. And and Or are taken out
    // beforehand, wherever they stand.
    if (operation == Operation::And || operation == Operation::Or) {
        type = numericType(Base::Bool, type->rows, type->columns);
    } else if (operation >= Operation::LeftShift) {
        if (!isInteger(type->base)) messages_.error(place, "bits belong to integers");
        type = numericType(Base::Int, type->rows, type->columns);
    } else if (type->base == Base::Bool && operation < Operation::Less) {
        // Truth values are added as integers, so true + true is 2. Comparisons are left out, as
        // two truth values can be compared as they are.
        type = numericType(Base::Int, type->rows, type->columns);
    }
    // The operands of a comparison keep their common type and only the result is Bool. An int
    // compared with a float is therefore compared in Float, with one truth value for each
    // component.
    const bool compares = operation >= Operation::Less && operation <= Operation::NotEqual;
    const Type* const result = compares ? numericType(Base::Bool, type->rows, type->columns) : type;
    a = convert(a, type);  // their warnings come in the order of the text
    b = convert(b, type);
    Expression* const expression = make(ExpressionKind::Binary, result, place, a, b);
    expression->operation = operation;
    return expression;
}

Expression* Expressions::assign(Expression* target, Expression* value, Place place) {
    requireTarget(target, place);
    // The value adapts to the target and not the other way round, so assigning a float4 to a
    // float3 warns and drops the last component.
    Expression* const result = make(ExpressionKind::Assign, target->type, place, target, convert(value, target->type));
    return result;
}

Expression* Expressions::update(Operation operation, Expression* target, Expression* value, Place place) {
    requireTarget(target, place);
    requireNumeric(target, place);
    requireNumeric(value, place);
    // Computed in the wider kind of number: an integer times 0.5 is cut only when it is stored.
    const Type* const shape = target->type;
    // The shape comes from the target alone, while Int as the least kind makes bool targets count
    // in integers. A longer value is cut to the target's shape with a warning.
    const Type* const type =
        numericType(std::max({shape->base, value->type->base, Base::Int}), shape->rows, shape->columns);
    // The two types differ on purpose: b has the type of the computation, the expression that of
    // the target. Whoever evaluates this must take the kind of number from b.
    Expression* const result = make(ExpressionKind::Update, shape, place, target, convert(value, type));
    result->operation = operation;
    return result;
}

Expression* Expressions::step(bool up, bool postfix, Expression* target, Place place) {
    requireTarget(target, place);
    requireNumeric(target, place);
    Expression* const result = make(ExpressionKind::Step, target->type, place, target);
    // The direction is kept as Add or Subtract, without a literal 1 as operand; a consumer has to
    // supply the 1 itself.
    result->operation = up ? Operation::Add : Operation::Subtract;
    result->postfix = postfix;
    return result;
}

Expression* Expressions::condition(Expression* value) {
    if (!value->type->isNumeric()) messages_.error(value->place, "a condition must be a number or a truth value");
    // Must come before convert, which would accept a vector, cut it to its first component and
    // merely warn.
    if (value->type->size != 1) {
        messages_.error(value->place, "a condition has one value, not " + std::to_string(value->type->size) +
                                          "; any() and all() make one of them");
    }
    return convert(value, vectorType(Base::Bool, 1));
}

Expression* Expressions::conditional(Expression* condition, Expression* a, Expression* b, Place place) {
    const Type* type = a->type;
    // Equal types pass without a look at what they are, which lets two structures or arrays be
    // chosen between. Different ones go through commonType and so have to be numeric.
    if (!sameType(a->type, b->type)) type = commonType(a, b, place);
    requireNumeric(condition, place);
    // A condition of several components chooses for each component. Two single values are then
    // spread: with a bool3, c ? 1 : 0 has three components. A condition longer than the values is
    // cut, and a shorter one of several components is refused.
    if (condition->type->size > 1 && type->isNumeric()) {
        if (type->size == 1) type = numericType(type->base, condition->type->rows, condition->type->columns);
        condition = convert(condition, numericType(Base::Bool, type->rows, type->columns));
    } else {
        // One truth value chooses between the whole values. The parameter hides the method of the
        // same name, hence this->.
        condition = this->condition(condition);
    }
    a = convert(a, type);
    b = convert(b, type);
    return make(ExpressionKind::Conditional, type, place, condition, a, b);
}

Expression* Expressions::sequence(Expression* a, Expression* b, Place place) {
    return make(ExpressionKind::Sequence, b->type, place, a, b);
}

Expression* Expressions::construct(const Type* type, const std::vector<Expression*>& arguments, Place place) {
    // One argument is a conversion, not a list: float3(1) fills three components, and float3(v) of
    // a float4 takes the first three without a warning, since cast gives none.
    if (arguments.size() == 1 && type->isNumeric()) return cast(type, arguments[0], place);
    uint32_t size = 0;
    for (const Expression* argument : arguments) size += argument->type->size;
    // One number too many or few is an error, except that scalars take any: half(a, b) is a vector of both.
    if (type->isScalar() && size > 1 && size <= 4) type = vectorType(type->base, size);
    if (size != type->size) {
        messages_.error(place, quoted(type) + " is made of " + std::to_string(type->size) + " numbers, not of " +
                                   std::to_string(size));
    }
    // A copy, because the loop replaces parts by converted ones. For float4(v, 1, 0) with a float2
    // v, the sizes 2 + 1 + 1 make up 4, and the parts land at the offsets 0, 2 and 3.
    std::vector<Expression*> parts = arguments;
    uint32_t offset = 0;
    for (Expression*& part : parts) {
        if (part->type->size == 0) {
            if (!part->type->hasValue()) messages_.error(place, quoted(part->type) + " has no value");
            continue;  // a struct without members
        }
        const Base base = baseAt(type, offset);
        bool fits = part->type->isNumeric() && base <= Base::Float;
        // A numeric part is converted in one piece to the kind found at its first place, so it may
        // not run across a border between truth values and other numbers.
        for (uint32_t i = 1; fits && i < part->type->size; ++i) {
            fits = (baseAt(type, offset + i) == Base::Bool) == (base == Base::Bool);
        }
        // A part that can't be converted may still go in unchanged when exactly its type stands at
        // this place, such as a whole structure as member of a larger one.
        if (!fits && !holds(type, offset, part->type)) {
            messages_.error(place, quoted(part->type) + " does not fit into " + quoted(type) + " here");
        }
        offset += part->type->size;
        if (fits) part = convert(part, numericType(base, part->type->rows, part->type->columns));
    }
    Expression* const result = make(ExpressionKind::Construct, type, place);
    setArguments(result, parts);
    // This makes the construct itself assignable when its parts are; requireTarget then goes
    // through the arguments.
    result->target = std::ranges::all_of(parts, [](const Expression* part) { return part->target; });
    return result;
}

Expression* Expressions::cast(const Type* type, Expression* value, Place place) {
    const Type* const from = value->type;
    // The node itself comes back, so a cast to the same type keeps the flag target, which a new
    // Convert node would not take over.
    if (sameType(from, type)) return value;
    // A single number fills everything, also structures: (VS_OUTPUT)0.
    const bool fills = from->isScalar() && type->hasValue() && type->base != Base::Sampler;
    // Vectors and arrays of as many numbers are the same to a cast: (float[4])weights.
    const bool sameSize = from->size == type->size && !from->structure && !type->structure &&
                          from->base <= Base::Float && type->base <= Base::Float;
    // Any of three ways is enough. A float2x2 becomes a float4 only because both have 4 numbers,
    // as conversionCost keeps matrices and vectors apart. A 4x4 becomes a 3x3 through
    // conversionCost, as a cut.
    if (!fills && !sameSize && conversionCost(from, type) < 0) {
        messages_.error(place, "there is no way to make " + quoted(type) + " of " + quoted(from));
    }
    // Folded so that the result is still a Literal: -2.7 becomes -2 as Int, and 0.5 becomes 1 as
    // Bool, because it isn't 0.
    if (value->kind == ExpressionKind::Literal && type->isScalar()) {
        const double number = value->number;
        return literal(type->base,
                       type->base == Base::Bool  ? number != 0
                       : type->base == Base::Int ? std::trunc(number)
                                                 : number,
                       place);
    }
    return make(ExpressionKind::Convert, type, place, value);
}

Expression* Expressions::convert(Expression* value, const Type* type) {
    const int cost = conversionCost(value->type, type);
    // Unlike cast, this accepts only what conversionCost allows: a float2x2 where a float4 is
    // expected is an error until the cast is written out.
    if (cost == 0) return value;
    if (cost < 0) messages_.error(value->place, quoted(value->type) + " is no " + quoted(type));
    // Lost components are reported, a lost fraction is not: float4 to float3 warns, float to int
    // is silent.
    if (value->type->size > type->size) {
        messages_.warning(value->place, quoted(value->type) + " is cut to " + quoted(type));
    }
    return cast(type, value, value->place);
}

Expression* Expressions::call(Function* overloads, std::vector<Expression*> arguments, Place place) {
    Function* best = nullptr;
    int lowest = 0;
    for (Function* function = overloads; function; function = function->next) {
        const List<Variable*>& parameters = function->parameters;
        if (parameters.count < arguments.size()) continue;
        // Looking at the first parameter without an argument is enough to pass over a function
        // here. Later parameters are checked when the missing arguments are filled in.
        if (parameters.count > arguments.size() && !parameters[arguments.size()]->initial) continue;
        int cost = 0;
        for (uint32_t i = 0; i < arguments.size() && cost >= 0; ++i) {
            const Variable& parameter = *parameters[i];
            const int forward = conversionCost(arguments[i]->type, parameter.type);
            // An output is also copied back, so that way must exist too. It only decides whether
            // the function is possible and adds nothing to the cost.
            const int back = parameter.output ? conversionCost(parameter.type, arguments[i]->type) : 0;
            cost = forward < 0 || back < 0 ? -1 : cost + forward;
        }
        // Of equally good functions the first in the list stays. An int argument costs 1 for both
        // f(half) and f(float), and no ambiguity is reported.
        if (cost < 0 || (best && cost >= lowest)) continue;
        best = function;
        lowest = cost;
    }
    if (!best) {
        std::string types;
        for (const Expression* argument : arguments) {
            types += (types.empty() ? "" : ", ") + describe(argument->type, names_);
        }
        messages_.error(place, "there is no function " + quoted(overloads->name) + " that takes (" + types + ")");
    }
    Expression* const result = make(ExpressionKind::Call, best->result, place);
    result->function = best;
    // The start values of the parameters stand in for missing arguments. They are shared with the
    // declaration, not copied.
    while (arguments.size() < best->parameters.count) {
        arguments.push_back(best->parameters[arguments.size()]->initial);
        if (!arguments.back()) messages_.error(place, "an argument is missing");
    }
    setArguments(result, arguments);
    for (uint32_t i = 0; i < arguments.size(); ++i) {
        const Variable& parameter = *best->parameters[i];
        if (parameter.output) {
            // Outputs stay unconverted, because a Convert node is no target. The call keeps the
            // place itself, and its variable is marked as written.
            requireTarget(arguments[i], arguments[i]->place);
        } else {
            result->arguments[i] = convert(arguments[i], parameter.type);
        }
    }
    return result;
}

// Turns a letter of a signature into a type. a, n, o and v take the common shape and t takes it
// with rows and columns exchanged, so such letters need an argument that set common; a digit is
// the length of a vector.
const Type* Expressions::parameterType(char letter, const Type* common, Base base) const {
    switch (letter) {
        case 'a':
        case 'n':
        case 'o':
        case 'v': return numericType(base, common->rows, common->columns);
        case 's': return vectorType(base, 1);
        case 'b': return vectorType(Base::Bool, 1);
        case 'B': return numericType(Base::Bool, common->rows, common->columns);
        case 'S': return &samplerType;
        case 't': return numericType(base, common->columns, common->rows);
        case 'i': return vectorType(Base::Int, 4);
        case 'T': return vectorType(Base::Float, 4);
        case '0': return &voidType;
        default: return vectorType(base, static_cast<uint32_t>(letter - '0'));
    }
}

Expression* Expressions::callIntrinsic(Name name, const std::vector<Expression*>& arguments, Place place) {
    if (name == Word::Mul) return multiplyMatrices(arguments, place);
    const Intrinsic* intrinsic = findIntrinsics(name);
    // Entries of one name stand next to each other and differ in their number of arguments.
    // Letters of arguments start at the third character, so a signature of 5 characters takes 3
    // arguments.
    while (intrinsic->name && std::strlen(intrinsic->signature) - 2 != arguments.size()) {
        const Intrinsic* const next = intrinsic + 1;
        if (!next->name || std::strcmp(next->name, intrinsic->name) != 0) {
            messages_.error(place, quoted(name) + " does not take " + std::to_string(arguments.size()) + " arguments");
        }
        intrinsic = next;
    }
    const char* const letters = intrinsic->signature + 2;
    const Type* common = nullptr;
    Base base = Base::Half;
    bool integers = true;
    for (size_t i = 0; i < arguments.size(); ++i) {
        if (letters[i] == 'S') continue;
        requireNumeric(arguments[i], arguments[i]->place);
        if (letters[i] == 'o') continue;
        const Type* const type = arguments[i]->type;
        integers = integers && isInteger(type->base);
        // Whole numbers are as exact as the other operands need.
        if (type->base == Base::Float || (type->base == Base::Int && arguments[i]->kind != ExpressionKind::Literal)) {
            // With a half and the literal 2 the base stays Half; an int variable in place of the 2
            // makes it Float.
            base = Base::Float;
        }
        if (!std::strchr("anv", letters[i])) continue;
        if (letters[i] == 'v' && type->rows) messages_.error(place, quoted(name) + " takes vectors, no matrices");
        // A single number gives way to the first larger operand and doesn't shrink it later, so
        // the order of the arguments has no influence on the shape.
        if (!common || common->size == 1) {
            common = type;
        } else if (type->size > 1) {
            if (!type->rows != !common->rows) {
                messages_.error(place, quoted(type) + " and " + quoted(common) + " don't fit together");
            }
            // Only the shape of common is read afterwards, by parameterType; the Float in it has
            // no effect. A float4 and a float3 meet at three components.
            common =
                numericType(Base::Float, std::min(common->rows, type->rows), std::min(common->columns, type->columns));
        }
    }
    // With nothing but integers, a function that has an argument of the letter a computes in Int,
    // and others in Float.
    if (integers) base = std::strchr(letters, 'a') ? Base::Int : Base::Float;
    Expression* const result =
        make(ExpressionKind::CallIntrinsic, parameterType(intrinsic->signature[0], common, base), place);
    result->intrinsic = intrinsic;
    setArguments(result, arguments);
    for (size_t i = 0; i < arguments.size(); ++i) {
        if (letters[i] == 'o') {
            requireTarget(arguments[i], arguments[i]->place);
            // An output is not converted, as it must stay a target. What is tested is the way
            // back, from the value the function gives to the place given for it.
            const Type* const given = parameterType('o', common, Base::Float);
            if (conversionCost(given, arguments[i]->type) < 0) {
                messages_.error(arguments[i]->place,
                                quoted(given) + " does not fit into " + quoted(arguments[i]->type));
            }
        } else {
            result->arguments[i] = convert(arguments[i], parameterType(letters[i], common, base));
        }
    }
    return result;
}

// Rows times columns; a vector is whatever it must be. What is longer on one side is cut.
Expression* Expressions::multiplyMatrices(const std::vector<Expression*>& arguments, Place place) {
    if (arguments.size() != 2) messages_.error(place, "'mul' takes two arguments");
    Expression *a = arguments[0], *b = arguments[1];
    requireNumeric(a, place);
    requireNumeric(b, place);
    const Type *x = a->type, *y = b->type;
    if (x->size == 1 || y->size == 1) return binary(Operation::Multiply, a, b, place);
    const Base base = std::max({x->base, y->base, Base::Half});
    // This is the length of the sums. A float3 times a 4x4 has min(3, 4) = 3, so the matrix is cut
    // to 3x4 and the result is a float4.
    const uint32_t inner = std::min<uint32_t>(x->columns, y->rows ? y->rows : y->columns);
    if (!x->rows && !y->rows) {
        a = convert(a, vectorType(base, inner));
        b = convert(b, vectorType(base, inner));
    } else {
        // With 0 rows numericType gives a vector, so a vector on the left needs no case of its
        // own. On the right its length is columns, not rows, and has to be named.
        a = convert(a, numericType(base, x->rows, inner));
        b = convert(b, y->rows ? numericType(base, inner, y->columns) : vectorType(base, inner));
    }
    const Type* const result = x->rows && y->rows ? numericType(base, x->rows, y->columns)
                               : x->rows          ? vectorType(base, x->rows)
                               : y->rows          ? vectorType(base, y->columns)
                                                  : vectorType(base, 1);
    return make(ExpressionKind::Product, result, place, a, b);
}

// An empty result means that the value can't be told, not that it is wrong; element then simply
// leaves out its test.
std::optional<double> Expressions::known(const Expression* expression) {
    switch (expression->kind) {
        case ExpressionKind::Literal: return expression->number;
        case ExpressionKind::Variable: {
            const Variable& variable = *expression->variable;
            // A static constant with a start value can't change, so that value stands for it.
            // Other variables, and vectors even when constant, stay unknown.
            const bool fixed = variable.constant && variable.storage == Storage::Static && variable.initial;
            return fixed && variable.type->isScalar() ? known(variable.initial) : std::nullopt;
        }
        case ExpressionKind::Convert: {
            if (!expression->type->isScalar() || !expression->a->type->isScalar()) return std::nullopt;
            std::optional<double> value = known(expression->a);
            // The same rounding as in cast, so that a value is the same whether a literal was
            // folded there or a conversion is followed here.
            if (value && expression->type->base == Base::Int) value = std::trunc(*value);
            if (value && expression->type->base == Base::Bool) value = *value != 0;
            return value;
        }
        case ExpressionKind::Negate: {
            const std::optional<double> value = known(expression->a);
            return value ? std::optional(-*value) : std::nullopt;
        }
        case ExpressionKind::Binary: {
            const std::optional<double> a = known(expression->a);
            const std::optional<double> b = a ? known(expression->b) : std::nullopt;
            if (!b) return std::nullopt;
            // Integers divide toward zero: 7 / 2 gives 3 and -7 / 2 gives -3, while the same in
            // Float gives 3.5 and -3.5.
            const bool whole = expression->type->base == Base::Int;
            switch (expression->operation) {
                case Operation::Add: return *a + *b;
                case Operation::Subtract: return *a - *b;
                case Operation::Multiply: return *a * *b;
                case Operation::Divide:
                    // A division by zero is left unknown instead of yielding infinity, which would
                    // otherwise be passed on as an index or a length.
                    if (*b == 0) return std::nullopt;
                    return whole ? std::trunc(*a / *b) : *a / *b;
                // The sign follows the left side, as fmod has it: -7 % 3 gives -1.
                case Operation::Remainder: return *b == 0 ? std::nullopt : std::optional(std::fmod(*a, *b));
                default: return std::nullopt;
            }
        }
        default: return std::nullopt;
    }
}

}  // namespace shader::hlsl
