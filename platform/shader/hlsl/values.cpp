/*
 * Builds the nodes of the graph for operations on whole values, where a value is a row of
 * references to numbers. Simple operations make one node for each component through `each`, and a
 * value of a single number can be combined with a longer one. Functions that have no instruction
 * of their own, such as `floor`, `power` or `arcTangent`, are composed from the simple ones.
 * `dot`, `kill` and `sample` work on several components at once, so they set up the graph's
 * bundles and lanes themselves.
 */
#include "shader/hlsl/values.h"

#include <algorithm>
#include <numbers>

namespace shader::hlsl {

namespace {

constexpr float pi = std::numbers::pi_v<float>;

}  // namespace

// The references are for the caller to fill in. A width of 0 is stored as 1.
Value Values::make(uint32_t count, uint32_t width) {
    return {arena_.array<Ref>(count), count, width ? width : 1};
}

Value Values::literal(float value) {
    const Value result = make(1);
    result.refs[0] = graph.literal(value);
    return result;
}

Value Values::add(const Value& a, const Value& b) {
    return each(a, b, [&](uint32_t i) { return graph.add(a[i], b[i]); });
}

Value Values::subtract(const Value& a, const Value& b) {
    return each(a, b, [&](uint32_t i) { return graph.subtract(a[i], b[i]); });
}

Value Values::multiply(const Value& a, const Value& b) {
    return each(a, b, [&](uint32_t i) { return graph.multiply(a[i], b[i]); });
}

Value Values::divide(const Value& a, const Value& b) {
    const Value inverse = function(Op::Reciprocal, b);
    return each(a, b, [&](uint32_t i) {
        // Known numbers are divided exactly: 6 / 3 is 2.
        if (graph.isLiteral(a[i]) && graph.isLiteral(b[i]) && graph.valueOf(b[i]) != 0) {
            return graph.literal(graph.valueOf(a[i]) / graph.valueOf(b[i]));
        }
        // A literal divisor of 0 also comes here and is treated like an unknown one.
        return graph.multiply(a[i], inverse[i]);
    });
}

Value Values::minimum(const Value& a, const Value& b) {
    return each(a, b, [&](uint32_t i) { return graph.minimum(a[i], b[i]); });
}

Value Values::maximum(const Value& a, const Value& b) {
    return each(a, b, [&](uint32_t i) { return graph.maximum(a[i], b[i]); });
}

Value Values::negate(const Value& a) {
    return each(a, [&](uint32_t i) { return graph.subtract(Graph::zero, a[i]); });
}

Value Values::saturate(const Value& a) {
    // Without a clamp in the profile, the larger of the number and 0 is taken, then the smaller of
    // that and 1: -0.5 gives 0 and 1.5 gives 1.
    if (graph.profile().saturates) return each(a, [&](uint32_t i) { return graph.saturate(a[i]); });
    return minimum(maximum(a, literal(0)), literal(1));
}

Value Values::absolute(const Value& a) {
    return each(a, [&](uint32_t i) { return graph.absolute(a[i]); });
}

Value Values::function(Op op, const Value& a) {
    return each(a, [&](uint32_t i) { return graph.function(op, a[i]); });
}

// Relies on the fraction being counted up from the next lower whole number: for -1.25 it is 0.75,
// and the result is -2.
Value Values::floor(const Value& a) {
    return subtract(a, function(Op::Fraction, a));
}

// Rounds towards zero by taking the floor of the size and giving the sign back: -1.25 becomes 1,
// then -1, where `floor` alone would give -2.
Value Values::truncate(const Value& a) {
    const Value whole = floor(absolute(a));
    const Value opposite = negate(whole);
    return select(greaterEqual(a, literal(0)), whole, opposite);
}

// The inverse of the inverse root: 4 gives 0.5, then 2.
Value Values::root(const Value& a) {
    return function(Op::Reciprocal, function(Op::ReciprocalRoot, a));
}

Value Values::power(const Value& a, const Value& b) {
    // Small whole exponents are products: shorter, and right for negative numbers too.
    bool whole = graph.isLiteral(b[0]);
    for (uint32_t i = 1; i < b.count; ++i) whole = whole && b[i] == b[0];
    // So far `whole` only says that all exponents are the same literal; the comparisons below pick
    // out 1 to 4. The 0 for unknown or mixed exponents matches none of them, so these take the
    // general way, as do a literal 0 or 2.5.
    const float exponent = whole ? graph.valueOf(b[0]) : 0;
    if (exponent == 1) return a;
    if (exponent == 2 || exponent == 3 || exponent == 4) {
        const Value square = multiply(a, a);
        return exponent == 2 ? square : multiply(square, exponent == 3 ? a : square);
    }
    return function(Op::Exponent, multiply(function(Op::Logarithm, a), b));
}

// The instruction wants -pi to pi. vs_1_1 has none: there the angle is folded to a quarter turn to either side, where a
// polynomial is right to 0.000001.
Value Values::sine(const Value& a, bool cosine) {
    // Literal angles are passed on without folding, but a single unknown component sends the whole
    // value through it.
    bool known = true;
    for (uint32_t i = 0; i < a.count; ++i) known = known && graph.isLiteral(a[i]);
    if (known) return function(cosine ? Op::Cosine : Op::Sine, a);
    if (graph.profile().major == 1 && !graph.profile().isPixel()) {
        // `fold` is the distance, in turns, from the nearest peak of the wave, 0 to 0.5, so
        // `angle` runs from pi / 2 down to -pi / 2 and has the same sine. For the sine of pi,
        // `turns` is 0.75, `fold` 0.25 and `angle` 0. The cosine starts a quarter turn later in
        // the wave, hence 0.5 instead of 0.25.
        const Value turns = add(multiply(a, literal(0.5f / pi)), literal(cosine ? 0.5f : 0.25f));
        const Value fold = absolute(subtract(function(Op::Fraction, turns), literal(0.5f)));
        const Value angle = subtract(literal(pi / 2), multiply(fold, literal(2 * pi)));
        const Value square = multiply(angle, angle);
        // The sum is built from the highest power down, in the square of the angle. The last
        // multiplication by the angle makes it odd, as a sine is.
        Value sum = literal(-0.00018363f);
        for (const float factor : {0.00830629f, -0.16664824f, 0.99999660f})
            sum = add(multiply(sum, square), literal(factor));
        return multiply(sum, angle);
    }
    // Adding half a turn before the fraction and taking pi away after it moves the angle by whole
    // turns only: 3 pi / 2 gives 1.25 turns, a fraction of 0.25, and -pi / 2.
    const Value turns = add(multiply(a, literal(0.5f / pi)), literal(0.5f));
    const Value angle = subtract(multiply(function(Op::Fraction, turns), literal(2 * pi)), literal(pi));
    return function(cosine ? Op::Cosine : Op::Sine, angle);
}

// acos(|x|) is close to sqrt(1 - |x|) times a polynomial; off by less than 0.0001.
Value Values::arcCosine(const Value& a) {
    const Value size = absolute(a);
    Value sum = literal(-0.0187293f);
    for (const float factor : {0.0742610f, -0.2121144f, 1.5707288f}) sum = add(multiply(sum, size), literal(factor));
    const Value half = multiply(sum, root(subtract(literal(1), size)));
    // The polynomial only saw the size; for negative arguments acos(-x) is pi - acos(x). For -0.5,
    // `half` is about 1.047 and the result about 2.094.
    const Value rest = subtract(literal(pi), half);
    return select(greaterEqual(a, literal(0)), half, rest);
}

// A polynomial serves 0 to 1; larger arguments by their inverse, negative ones by the sign.
Value Values::arcTangent(const Value& a) {
    const Value size = absolute(a);
    const Value large = greaterEqual(size, literal(1));
    // Brings any size into 0 to 1. The inverse is taken only from 1 up, so the one of 0 is never
    // selected.
    const Value x = select(large, function(Op::Reciprocal, size), size);
    const Value square = multiply(x, x);
    Value sum = literal(0.0208351f);
    for (const float factor : {-0.0851330f, 0.1801410f, -0.3302995f, 0.9998660f}) {
        sum = add(multiply(sum, square), literal(factor));
    }
    const Value small = multiply(sum, x);
    // Undoes the inverse, since atan(x) is pi / 2 - atan(1 / x) for positive x: for 2 the
    // polynomial gets 0.5 and gives about 0.464, which leaves 1.107.
    const Value angle = select(large, subtract(literal(pi / 2), small), small);
    const Value opposite = negate(angle);
    return select(greaterEqual(a, literal(0)), angle, opposite);
}

Value Values::dot(const Value& a, const Value& b, bool exact) {
    // The longer operand sets the count, which must not exceed the four places of `x` and `y`.
    const uint32_t count = a.count > b.count ? a.count : b.count;
    Ref x[4], y[4];
    for (uint32_t i = 0; i < count; ++i) {
        x[i] = a[i];
        y[i] = b[i];
    }
    const Value result = make(1);
    graph.nextBundle();
    graph.setLane(0);
    result.refs[0] = graph.dot(x, y, count, exact);
    return result;
}

// Scales by the inverse of the length: (3, 4) has the dot product 25, so the factor is 0.2 and the
// result (0.6, 0.8).
Value Values::normalize(const Value& a) {
    return multiply(a, function(Op::ReciprocalRoot, dot(a, a)));
}

Value Values::greaterEqual(const Value& a, const Value& b) {
    return each(a, b, [&](uint32_t i) { return graph.greaterEqual(a[i], b[i]); });
}

// The graph is asked for the opposite comparison and the test is negated, so `less` and
// `greaterEqual` share one kind of node.
Value Values::less(const Value& a, const Value& b) {
    return each(a, b, [&](uint32_t i) { return negated(graph.greaterEqual(a[i], b[i])); });
}

Value Values::select(const Value& test, const Value& a, const Value& b) {
    // The longest of the three decides how many components the result has, so a single test can
    // choose between vectors, and a vector of tests between single numbers.
    const Value& like = test.count > a.count && test.count > b.count ? test : a.count > b.count ? a : b;
    return each(like, [&](uint32_t i) { return graph.select(test[i], a[i], b[i]); });
}

Value Values::number(const Value& test) {
    return each(test, [&](uint32_t i) { return graph.number(test[i]); });
}

void Values::kill(const Value& a) {
    graph.nextBundle();
    for (uint32_t i = 0; i < a.count; i += 4) {
        Ref parts[4];
        // A kill discards on numbers below zero, so where `running` does not hold, 1 takes the
        // place of the number and has no effect. The last group is filled up by repeating the last
        // component: six numbers make 0 1 2 3 and 4 5 5 5.
        for (uint32_t k = 0; k < 4; ++k) parts[k] = graph.select(running, a[std::min(i + k, a.count - 1)], Graph::one);
        kills.push_back(graph.vector(parts[0], parts[1], parts[2], parts[3]));
    }
}

Value Values::sample(const Value& sampler, TextureShape shape, TextureRead read, const Value& coordinates,
                     const Value* gradients) {
    // Components that the instruction does not look at stay undefined, so that nobody computes them.
    const uint32_t size = shape == TextureShape::Flat ? 2 : 3;
    // The fourth place is filled only when `last` is set, and it is taken from component 3
    // whatever the shape: a flat read then uses components 0, 1 and 3 and leaves the third place
    // undefined.
    const auto gather = [&](const Value& value, bool last) {
        Ref parts[4] = {};
        for (uint32_t i = 0; i < size; ++i) parts[i] = value[i];
        if (last) parts[3] = value[3];
        return graph.vector(parts[0], parts[1], parts[2], parts[3]);
    };
    graph.nextBundle();
    // `gradients` is looked at only for a gradient read, where it must point to two values, dx and
    // then dy. Other kinds of read never touch it.
    const bool slopes = read == TextureRead::Gradient;
    const bool last = read != TextureRead::Plain && !slopes;
    const Ref dy = slopes ? gather(gradients[1], false) : Graph::undefined;
    const Ref dx = slopes ? gather(gradients[0], false) : Graph::undefined;
    const Ref texture = graph.texture(sampler[0], shape, read, gather(coordinates, last), dx, dy);
    const Value result = make(4);
    // A read yields four numbers whatever the shape, each taken out of the texture node in the
    // lane of its own component.
    for (uint32_t i = 0; i < 4; ++i) {
        graph.setLane(i);
        result.refs[i] = graph.part(texture, i);
    }
    return result;
}

}  // namespace shader::hlsl
