/*
 * Writes the built-in functions of HLSL as numbers in a Graph. A table gives each function a name,
 * a signature string and a builder, which takes its arguments as an array of Values, adds to the
 * graph through `on` and returns the result; further results go out through a second array.
 * internIntrinsics has to run first: it puts the names into the vocabulary one after another and
 * notes where the rows of each begin. After that findIntrinsics gets from a name to its first row
 * by a subtraction. Intermediate Values are often named before use, because the order in which
 * numbers are made must not depend on how a compiler orders arguments.
 */
#include "shader/hlsl/intrinsics.h"

#include <array>
#include <cmath>
#include <iterator>
#include <limits>
#include <numbers>
#include <string_view>

#include "shader/hlsl/words.h"

namespace shader::hlsl {

namespace {

using In = const Value*;
using Out = Value*;

constexpr float pi = std::numbers::pi_v<float>;

// Two tests, each as 1 or 0, are subtracted: -3 gives 0 - 1 = -1, 0 gives 0 - 0 = 0 and 3 gives 1
// - 0 = 1.
Value sign(Values& on, In x) {
    const Value zero = on.literal(0);
    // Made in a statement of its own: if both tests were arguments of subtract, the compiler would
    // choose which comes first, and builds could give different shaders.
    const Value below = on.number(on.less(x[0], zero));
    return on.subtract(on.number(on.less(zero, x[0])), below);
}

// The fraction of the quotient, scaled back by the divisor, with the sign of x[0]. For -7 and 3
// the fraction of 2.333 is 0.333, times 3 is 1, and the negative x[0] makes it -1. The divisor's
// sign has no effect.
Value remainder(Values& on, In x) {
    const Value divisor = on.absolute(x[1]);
    const Value rest = on.multiply(on.function(Op::Fraction, on.absolute(on.divide(x[0], x[1]))), divisor);
    const Value opposite = on.negate(rest);
    return on.select(on.greaterEqual(x[0], on.literal(0)), rest, opposite);
}

// From 0 to 1 like t, but level at both ends.
Value smooth(Values& on, const Value& t) {
    // In all t * t * (3 - 2t): 0.25 gives 0.0625 * 2.5 = 0.15625, and 0.5 stays 0.5. The curve is
    // meant for t from 0 to 1, and both callers keep to that: smoothStep saturates, noise passes
    // what is left after floor.
    const Value slope = on.subtract(on.literal(3), on.multiply(t, on.literal(2)));
    return on.multiply(on.multiply(t, t), slope);
}

// x[0] and x[1] are the edges, x[2] the value: edges 2 and 6 with 3 give t = 0.25. The edges may
// also fall: from 1 to 0, the value 0.25 gives -0.75 / -1 = 0.75.
Value smoothStep(Values& on, In x) {
    const Value range = on.subtract(x[1], x[0]);
    return smooth(on, on.saturate(on.divide(on.subtract(x[2], x[0]), range)));
}

// Moves the components round in a circle: by 1, (x, y, z) becomes (y, z, x), by 2 (z, x, y). It
// just copies refs, so two calls may stand among the arguments of one operation.
Value turned(Values& on, const Value& v, uint32_t by) {
    const Value result = on.make(v.count);
    for (uint32_t i = 0; i < v.count; ++i) result.refs[i] = v[(i + by) % v.count];
    return result;
}

// a.yzx * b.zxy - a.zxy * b.yzx. For (1, 0, 0) and (0, 1, 0) the first product is (0, 0, 1) and
// the second is 0, so the result is (0, 0, 1).
Value cross(Values& on, In x) {
    const Value second = on.multiply(turned(on, x[0], 2), turned(on, x[1], 1));
    return on.subtract(on.multiply(turned(on, x[0], 1), turned(on, x[1], 2)), second);
}

// Perlin's noise: each whole place has a slope of its own and the value 0; between them the slopes are blended.
Value noise(Values& on, In x) {
    const uint32_t size = x[0].count;
    const Value cell = on.floor(x[0]);
    const Value inside = on.subtract(x[0], cell);
    const Value weight = smooth(on, inside);
    // Room for the corners of a cell in four dimensions, 2 to the power of 4; a larger x[0] would
    // write past the end.
    Value corners[16];
    for (uint32_t corner = 0; corner < 1u << size; ++corner) {
        const Value step = on.make(size);
        // Bit i of the corner's index says whether it lies at the far end of axis i: corner 5,
        // binary 101, is (1, 0, 1). Neighbouring cells reach a shared corner as the same sum of
        // cell and step, so they get the same slope there and the noise has no seams.
        for (uint32_t i = 0; i < size; ++i) step.refs[i] = corner >> i & 1 ? Graph::one : Graph::zero;
        // The fractions of large products are as good as random.
        const Value seed = on.function(Op::Fraction, on.multiply(on.add(cell, step), on.literal(0.1031f)));
        // The dot product brings all coordinates into each component. Without it a component of
        // the slope would hang on too few of them, and the pattern would repeat along an axis.
        const Value mixed = on.add(seed, on.dot(seed, on.add(turned(on, seed, 1), on.literal(33.33f))));
        const Value chance = on.function(Op::Fraction, on.multiply(on.add(mixed, turned(on, mixed, 1)), mixed));
        const Value slope = on.subtract(on.multiply(chance, on.literal(2)), on.literal(1));
        // The slope, -1 to 1 in each component, times the way from this corner. At the corner
        // itself that way is 0, and so is the value.
        corners[corner] = on.dot(slope, on.subtract(inside, step));
    }
    // Each pass blends away one axis and halves the number of values: 8, 4, 2, 1 for three
    // dimensions. Neighbours in the array differ in the lowest bit left, which is the current
    // axis, so this order of axes must match the bits used above.
    for (uint32_t axis = 0; axis < size; ++axis) {
        const Value part = on.make(1);
        part.refs[0] = weight[axis];
        for (uint32_t i = 0; i < 1u << (size - axis - 1); ++i) {
            const Value& first = corners[i * 2];
            // Written in place: slot i is filled from 2i and 2i + 1, and later pairs lie further
            // up, so nothing is overwritten before it is read.
            corners[i] = on.add(on.multiply(part, on.subtract(corners[i * 2 + 1], first)), first);
        }
    }
    return corners[0];
}

// x[1] is taken to have length 1. (1, -1) on the normal (0, 1) has the dot product -1, so (0, -2)
// is subtracted and (1, 1) remains.
Value reflect(Values& on, In x) {
    return on.subtract(x[0], on.multiply(on.multiply(on.dot(x[0], x[1]), on.literal(2)), x[1]));
}

// x[0] is the ray, x[1] the normal, both of length 1 and facing each other, x[2] the ratio of the
// refractive indices. `rest` is the squared cosine of the refracted ray by Snell's law. With a
// ratio of 1 and a ray straight onto the surface, the cosine is -1 and the root 1, so `along` is 0
// and the ray goes on unchanged.
Value refract(Values& on, In x) {
    const Value cosine = on.dot(x[0], x[1]);
    const Value sineSquare = on.subtract(on.literal(1), on.multiply(cosine, cosine));
    const Value rest = on.subtract(on.literal(1), on.multiply(on.multiply(x[2], x[2]), sineSquare));
    const Value root = on.root(rest);
    const Value along = on.multiply(on.add(on.multiply(x[2], cosine), root), x[1]);
    const Value ray = on.subtract(on.multiply(x[2], x[0]), along);
    // Below 0 there is no refracted ray, as in total reflection: a ratio of 1.5 and a squared sine
    // of 0.75 give 1 - 2.25 * 0.75 = -0.6875. The graph has no branches here, so the root is built
    // in any case and the select drops what came of it.
    return on.select(on.greaterEqual(rest, on.literal(0)), ray, on.literal(0));
}

// Gives (1, diffuse, specular, 1) from n.l, n.h and the power.
Value light(Values& on, In x) {
    const Value result = on.make(4);
    const Value zero = on.literal(0);
    result.refs[0] = result.refs[3] = Graph::one;
    if (!on.graph.profile().isPixel()) {
        // Vertex shaders have one instruction for this. A new bundle, with the lane set to the
        // component's place, lets both parts be seen as one vector when instructions are chosen.
        on.graph.nextBundle();
        const Ref parts = on.graph.light(on.graph.vector(x[0][0], x[1][0], Graph::undefined, x[2][0]));
        for (uint32_t i = 1; i < 3; ++i) {
            on.graph.setLane(i);
            result.refs[i] = on.graph.part(parts, i);
        }
        return result;
    }
    result.refs[1] = on.maximum(x[0], zero)[0];
    // The smaller of the two is at least 0 just when both are, so one comparison does for two.
    // Otherwise the specular factor is 0, whatever the power gives.
    const Value lit = on.greaterEqual(on.minimum(x[0], x[1]), zero);
    result.refs[2] = on.select(lit, on.power(x[1], x[2]), zero)[0];
    return result;
}

// x[0] is y and x[1] is x. The arc tangent of y / x cannot tell opposite directions apart, so for
// a negative x half a turn is added with the sign of y: (y, x) = (1, -1) gives -pi/4 + pi = 3pi/4,
// and (-1, -1) gives pi/4 - pi = -3pi/4.
Value arcTangent2(Values& on, In x) {
    const Value zero = on.literal(0);
    const Value angle = on.arcTangent(on.divide(x[0], x[1]));
    const Value half = on.select(on.greaterEqual(x[0], zero), on.literal(pi), on.literal(-pi));
    return on.add(angle, on.select(on.greaterEqual(x[1], zero), zero, half));
}

// x[0] stays as it is while x[1] points against x[2]; a dot product of exactly 0 already turns it
// round.
Value faceForward(Values& on, In x) {
    const Value opposite = on.negate(x[0]);
    return on.select(on.less(on.dot(x[1], x[2]), on.literal(0)), x[0], opposite);
}

// How much it changes from one pixel to the next.
Value change(Values& on, In x) {
    const Value down = on.absolute(on.function(Op::Ddy, x[0]));
    return on.add(on.absolute(on.function(Op::Ddx, x[0])), down);
}

// The second argument of `sine` asks for the cosine.
Value tangent(Values& on, In x) {
    const Value cosine = on.sine(x[0], true);
    return on.divide(on.sine(x[0], false), cosine);
}

// Half of e^x + sign * e^-x: 1 gives the hyperbolic cosine, -1 the sine. The Exponent operation
// has base 2, so x is first multiplied by log2(e).
Value hyperbolic(Values& on, In x, float sign) {
    const Value power = on.multiply(x[0], on.literal(std::numbers::log2e_v<float>));
    const Value falling = on.multiply(on.function(Op::Exponent, on.negate(power)), on.literal(sign));
    return on.multiply(on.add(on.function(Op::Exponent, power), falling), on.literal(0.5f));
}

// Both calls build the same two exponentials; as the graph keeps equal numbers once, they are
// shared.
Value hyperbolicTangent(Values& on, In x) {
    const Value cosine = hyperbolic(on, x, 1);
    return on.divide(hyperbolic(on, x, -1), cosine);
}

// The matrix without its first row and column `column`.
Value determinantOf(Values& on, const Value& m) {
    // Expands along the first row and calls itself for smaller matrices until one number is left.
    // The matrix must be square, as its size is taken from the width alone. For two by two this
    // comes to m[0] * m[3] - m[1] * m[2].
    if (m.count == 1) return m;
    const uint32_t size = m.width;
    Value sum = on.literal(0);
    for (uint32_t column = 0; column < size; ++column) {
        const Value minor = on.make((size - 1) * (size - 1), size - 1);
        uint32_t at = 0;
        // Starting at `size` skips the first row.
        for (uint32_t i = size; i < size * size; ++i) {
            if (i % size != column) minor.refs[at++] = m[i];
        }
        const Value factor = on.make(1);
        factor.refs[0] = m[column];
        const Value term = on.multiply(factor, determinantOf(on, minor));
        // The signs alternate along the row, beginning with plus.
        sum = column % 2 ? on.subtract(sum, term) : on.add(sum, term);
    }
    return sum;
}

Value transpose(Values& on, In x) {
    const uint32_t rows = x[0].count / x[0].width;
    const Value result = on.make(x[0].count, rows);
    // The result has `rows` numbers in a row, so i / rows is its row and i % rows its column, and
    // these change places in the source. With two rows of three, i = 1 reads 1 * 3 + 0 = 3, the
    // start of the second row.
    for (uint32_t i = 0; i < x[0].count; ++i) result.refs[i] = x[0][i % rows * x[0].width + i / rows];
    return result;
}

// True when any number is not 0, or with `all` when none is.
Value anyOrAll(Values& on, In x, bool all) {
    const Value result = on.make(1);
    // The start must not sway the result: true for "and", false for "or". The result is a test,
    // not a number.
    result.refs[0] = all ? Graph::truth : Graph::falsehood;
    for (uint32_t i = 0; i < x[0].count; ++i) {
        const Ref set = negated(on.graph.equal(x[0][i], Graph::zero));
        result.refs[0] = all ? on.graph.both(result.refs[0], set) : on.graph.either(result.refs[0], set);
    }
    return result;
}

// What a division by zero gives, and the logarithm of zero, counts as infinite: authors look for them so.
Value isInfinite(Values& on, In x) {
    return on.greaterEqual(on.absolute(x[0]), on.literal(std::numeric_limits<float>::max()));
}

// The limit is the next float below the largest, so that the largest itself counts as infinite and
// not as finite too. Nothing lies between the two limits, so a number passes exactly one of the
// tests.
Value isFinite(Values& on, In x) {
    return on.greaterEqual(on.literal(std::nextafter(std::numeric_limits<float>::max(), 0.0f)), on.absolute(x[0]));
}

// No comparison holds for what is no number.
Value isNoNumber(Values& on, In x) {
    // What is no number fails both tests and the sum is 0; anything else passes one and gives 1.
    const Value finite = on.number(isFinite(on, x));
    return on.less(on.add(on.number(isInfinite(on, x)), finite), on.literal(1));
}

template <TextureShape shape, TextureRead read>
Value sample(Values& on, In x, Out) {
    // The gradients follow the coordinates in x. Just the signatures with four arguments have
    // them.
    return on.sample(x[0], shape, read, x[1], x + 2);
}

// A texture of one dimension is the diagonal of one with two.
template <TextureRead read>
Value sampleLine(Values& on, In x, Out) {
    const auto diagonal = [&](const Value& from) {
        const Value result = on.make(4);
        // The first coordinate goes into x and y. With four components the last two are kept,
        // since w carries the bias, the level or the divisor: (0.3, 9, 0, 2) becomes (0.3, 0.3, 0,
        // 2).
        for (uint32_t i = 0; i < 4; ++i) result.refs[i] = from[i < 2 || from.count < 4 ? 0 : i];
        return result;
    };
    // x[2] and x[3] exist just for the Gradient form, so the others put the coordinates here to
    // fill the array.
    const Value gradients[] = {diagonal(read == TextureRead::Gradient ? x[2] : x[1]),
                               diagonal(read == TextureRead::Gradient ? x[3] : x[1])};
    return on.sample(x[0], TextureShape::Flat, read, diagonal(x[1]), gradients);
}

using enum TextureShape;
using enum TextureRead;

// clang-format off
constexpr Intrinsic intrinsics[] = {
    {"D3DCOLORtoUBYTE4", "i:4", [](Values& on, In x, Out) {
        const Value v = on.make(4);
        // Swaps the first and third components; the second and fourth stay.
        for (uint32_t i = 0; i < 4; ++i) v.refs[i] = x[0][i == 3 ? 3 : 2 - i];
        return on.multiply(v, on.literal(255.001953f)); }},
    {"abs",         "a:a",    [](Values& on, In x, Out) { return on.absolute(x[0]); }},
    {"acos",        "n:n",    [](Values& on, In x, Out) { return on.arcCosine(x[0]); }},
    {"all",         "b:a",    [](Values& on, In x, Out) { return anyOrAll(on, x, true); }},
    {"any",         "b:a",    [](Values& on, In x, Out) { return anyOrAll(on, x, false); }},
    {"asin",        "n:n",    [](Values& on, In x, Out) { return on.subtract(on.literal(pi / 2), on.arcCosine(x[0])); }},
    {"atan",        "n:n",    [](Values& on, In x, Out) { return on.arcTangent(x[0]); }},
    {"atan2",       "n:nn",   [](Values& on, In x, Out) { return arcTangent2(on, x); }},
    {"ceil",        "n:n",    [](Values& on, In x, Out) { return on.negate(on.floor(on.negate(x[0]))); }},
    {"clamp",       "a:aaa",  [](Values& on, In x, Out) { return on.minimum(on.maximum(x[0], x[1]), x[2]); }},
    {"clip",        "0:n",    [](Values& on, In x, Out) { on.kill(x[0]); return Value(); }},
    {"cos",         "n:n",    [](Values& on, In x, Out) { return on.sine(x[0], true); }},
    {"cosh",        "n:n",    [](Values& on, In x, Out) { return hyperbolic(on, x, 1); }},
    {"cross",       "3:33",   [](Values& on, In x, Out) { return cross(on, x); }},
    {"ddx",         "n:n",    [](Values& on, In x, Out) { return on.function(Op::Ddx, x[0]); }},
    {"ddy",         "n:n",    [](Values& on, In x, Out) { return on.function(Op::Ddy, x[0]); }},
    {"degrees",     "n:n",    [](Values& on, In x, Out) { return on.multiply(x[0], on.literal(180 / pi)); }},
    {"determinant", "s:n",    [](Values& on, In x, Out) { return determinantOf(on, x[0]); }},
    {"distance",    "s:vv",   [](Values& on, In x, Out) { const Value d = on.subtract(x[0], x[1]); return on.root(on.dot(d, d)); }},
    {"dot",         "s:vv",   [](Values& on, In x, Out) { return on.dot(x[0], x[1]); }},
    {"exp",         "n:n",    [](Values& on, In x, Out) { return on.function(Op::Exponent, on.multiply(x[0], on.literal(std::numbers::log2e_v<float>))); }},
    {"exp2",        "n:n",    [](Values& on, In x, Out) { return on.function(Op::Exponent, x[0]); }},
    {"faceforward", "v:vvv",  [](Values& on, In x, Out) { return faceForward(on, x); }},
    {"floor",       "n:n",    [](Values& on, In x, Out) { return on.floor(x[0]); }},
    {"fmod",        "n:nn",   [](Values& on, In x, Out) { return remainder(on, x); }},
    {"frac",        "n:n",    [](Values& on, In x, Out) { return on.function(Op::Fraction, x[0]); }},
    {"frexp",       "n:no",   [](Values& on, In x, Out y) {
        // For 5 the logarithm is 2.32, so the exponent is 2 + 1 = 3 and the result 5 / 8 = 0.625.
        // The exponent has to be set first, as the result is made from it.
        y[0] = on.add(on.floor(on.function(Op::Logarithm, x[0])), on.literal(1));
        return on.multiply(x[0], on.function(Op::Exponent, on.negate(y[0]))); }},
    {"fwidth",      "n:n",    [](Values& on, In x, Out) { return change(on, x); }},
    {"isfinite",    "B:n",    [](Values& on, In x, Out) { return isFinite(on, x); }},
    {"isinf",       "B:n",    [](Values& on, In x, Out) { return isInfinite(on, x); }},
    {"isnan",       "B:n",    [](Values& on, In x, Out) { return isNoNumber(on, x); }},
    {"ldexp",       "n:nn",   [](Values& on, In x, Out) { return on.multiply(x[0], on.function(Op::Exponent, x[1])); }},
    {"length",      "s:v",    [](Values& on, In x, Out) { return on.root(on.dot(x[0], x[0])); }},
    {"lerp",        "n:nnn",  [](Values& on, In x, Out) { return on.add(on.multiply(x[2], on.subtract(x[1], x[0])), x[0]); }},
    {"lit",         "4:sss",  [](Values& on, In x, Out) { return light(on, x); }},
    {"log",         "n:n",    [](Values& on, In x, Out) { return on.multiply(on.function(Op::Logarithm, x[0]), on.literal(std::numbers::ln2_v<float>)); }},
    {"log10",       "n:n",    [](Values& on, In x, Out) { return on.multiply(on.function(Op::Logarithm, x[0]), on.literal(std::numbers::ln2_v<float> / std::numbers::ln10_v<float>)); }},
    {"log2",        "n:n",    [](Values& on, In x, Out) { return on.function(Op::Logarithm, x[0]); }},
    {"max",         "a:aa",   [](Values& on, In x, Out) { return on.maximum(x[0], x[1]); }},
    {"min",         "a:aa",   [](Values& on, In x, Out) { return on.minimum(x[0], x[1]); }},
    {"modf",        "n:no",   [](Values& on, In x, Out y) { y[0] = on.truncate(x[0]); return on.subtract(x[0], y[0]); }},
    {"noise",       "s:v",    [](Values& on, In x, Out) { return noise(on, x); }},
    {"normalize",   "v:v",    [](Values& on, In x, Out) { return on.normalize(x[0]); }},
    {"pow",         "n:nn",   [](Values& on, In x, Out) { return on.power(x[0], x[1]); }},
    {"radians",     "n:n",    [](Values& on, In x, Out) { return on.multiply(x[0], on.literal(pi / 180)); }},
    {"reflect",     "v:vv",   [](Values& on, In x, Out) { return reflect(on, x); }},
    {"refract",     "v:vvs",  [](Values& on, In x, Out) { return refract(on, x); }},
    {"round",       "n:n",    [](Values& on, In x, Out) { return on.floor(on.add(x[0], on.literal(0.5f))); }},
    {"rsqrt",       "n:n",    [](Values& on, In x, Out) { return on.function(Op::ReciprocalRoot, x[0]); }},
    {"saturate",    "n:n",    [](Values& on, In x, Out) { return on.saturate(x[0]); }},
    {"sign",        "a:a",    [](Values& on, In x, Out) { return sign(on, x); }},
    {"sin",         "n:n",    [](Values& on, In x, Out) { return on.sine(x[0], false); }},
    {"sincos",      "0:noo",  [](Values& on, In x, Out y) { y[0] = on.sine(x[0], false); y[1] = on.sine(x[0], true); return Value(); }},
    {"sinh",        "n:n",    [](Values& on, In x, Out) { return hyperbolic(on, x, -1); }},
    {"smoothstep",  "n:nnn",  [](Values& on, In x, Out) { return smoothStep(on, x); }},
    {"sqrt",        "n:n",    [](Values& on, In x, Out) { return on.root(x[0]); }},
    {"step",        "n:nn",   [](Values& on, In x, Out) { return on.number(on.greaterEqual(x[1], x[0])); }},
    {"tan",         "n:n",    [](Values& on, In x, Out) { return tangent(on, x); }},
    {"tanh",        "n:n",    [](Values& on, In x, Out) { return hyperbolicTangent(on, x); }},
    {"tex1D",       "T:Ss",   sampleLine<Plain>},
    {"tex1D",       "T:Ssss", sampleLine<Gradient>},
    {"tex1Dbias",   "T:S4",   sampleLine<Biased>},
    {"tex1Dgrad",   "T:Ssss", sampleLine<Gradient>},
    {"tex1Dlod",    "T:S4",   sampleLine<Level>},
    {"tex1Dproj",   "T:S4",   sampleLine<Projected>},
    {"tex2D",       "T:S2",   sample<Flat, Plain>},
    {"tex2D",       "T:S222", sample<Flat, Gradient>},
    {"tex2Dbias",   "T:S4",   sample<Flat, Biased>},
    {"tex2Dgrad",   "T:S222", sample<Flat, Gradient>},
    {"tex2Dlod",    "T:S4",   sample<Flat, Level>},
    {"tex2Dproj",   "T:S4",   sample<Flat, Projected>},
    {"tex3D",       "T:S3",   sample<Volume, Plain>},
    {"tex3D",       "T:S333", sample<Volume, Gradient>},
    {"tex3Dbias",   "T:S4",   sample<Volume, Biased>},
    {"tex3Dgrad",   "T:S333", sample<Volume, Gradient>},
    {"tex3Dlod",    "T:S4",   sample<Volume, Level>},
    {"tex3Dproj",   "T:S4",   sample<Volume, Projected>},
    {"texCUBE",     "T:S3",   sample<Cube, Plain>},
    {"texCUBE",     "T:S333", sample<Cube, Gradient>},
    {"texCUBEbias", "T:S4",   sample<Cube, Biased>},
    {"texCUBEgrad", "T:S333", sample<Cube, Gradient>},
    {"texCUBElod",  "T:S4",   sample<Cube, Level>},
    {"texCUBEproj", "T:S4",   sample<Cube, Projected>},
    {"transpose",   "t:n",    [](Values& on, In x, Out) { return transpose(on, x); }},
    {"trunc",       "n:n",    [](Values& on, In x, Out) { return on.truncate(x[0]); }},
    {nullptr, nullptr, nullptr},
};
// clang-format on

constexpr size_t count = std::size(intrinsics) - 1;

// Rows of one name must stand together in the table: a name that came back further down would
// count as a new one. The test for 0 keeps the first row from looking at one before it.
bool startsRow(size_t index) {
    return index == 0 || std::string_view(intrinsics[index].name) != intrinsics[index - 1].name;
}

// The names stand in a row in the vocabulary, in the table's order.
struct Rows {
    Name first = 0;
    // For each name the index of its first row. Names and rows drift apart at overloads: tex1Dbias
    // is one name after tex1D but two rows. A byte per entry limits the table to 256 rows.
    std::array<uint8_t, count> rows;
    size_t names = 0;
} table;

}  // namespace

// To be called once, with a vocabulary that holds none of these names yet: each must get the next
// free number, or the subtraction in findIntrinsics meets the wrong row. `table.names` is never
// set back, and `rows` has room for one pass.
void internIntrinsics(Names& names) {
    table.first = names.count();
    for (size_t i = 0; i < count; ++i) {
        if (!startsRow(i)) continue;
        names.intern(intrinsics[i].name);
        table.rows[table.names++] = static_cast<uint8_t>(i);
    }
}

// Gives the first overload; others of the same name follow directly, and the row of null pointers
// ends the table. The index counts only after both bounds are checked. Before internIntrinsics has
// run there are no names, so every search gives null.
const Intrinsic* findIntrinsics(Name name) {
    const Name index = name - table.first;
    return name >= table.first && index < table.names ? &intrinsics[table.rows[index]] : nullptr;
}

}  // namespace shader::hlsl
