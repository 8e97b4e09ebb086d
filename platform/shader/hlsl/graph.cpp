/*
 * Builds the computations of a shader as a graph in which equal numbers exist once, and simplifies
 * them while they are made. The arithmetic methods fold literals, move signs from nodes to refs,
 * put operands in a fixed order and derive facts, which later simplifications rely on; then `make`
 * finds an equal node in the hash table or appends one with its loop and bundle. A test is a ref
 * whose sign means "not", and `select` turns it into a number in a form the profile can compute. A
 * loop is begun first, since `carry` needs its number and `afterLoop` needs what `carry` returned.
 */
#include "shader/hlsl/graph.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <limits>
#include <utility>

namespace shader::hlsl {

namespace {

// Takes the place of infinity: `literal` limits sizes to it, so exp2(200), which overflows a
// float, folds to this.
constexpr float largest = std::numeric_limits<float>::max();

// Covers the same fields as `sameContent` and must go on doing so: a field hashed but not
// compared, or the reverse, would break the search for equal nodes. Facts, lane, bundle and loop
// are left out, so they do not keep equal numbers apart. The halves are joined at the end because
// the table uses only the low bits.
uint32_t hashOf(const Node& node) {
    uint64_t hash = (static_cast<uint64_t>(node.a) << 32 | node.b) * 0x9E3779B97F4A7C15u;
    hash ^= (static_cast<uint64_t>(node.c) << 32 | node.d) * 0xC2B2AE3D27D4EB4Fu;
    hash ^= (static_cast<uint64_t>(node.data) << 8 | static_cast<uint8_t>(node.op)) * 0x165667B19E3779F9u;
    return static_cast<uint32_t>(hash >> 32) ^ static_cast<uint32_t>(hash);
}

bool sameContent(const Node& x, const Node& y) {
    return x.op == y.op && x.a == y.a && x.b == y.b && x.c == y.c && x.d == y.d && x.data == y.data;
}

// The hardware's rules: nothing is infinite by itself, and nothing is undefined.
float apply(Op op, float x) {
    const float size = std::fabs(x);
    switch (op) {
        case Op::Fraction: return x - std::floor(x);
        case Op::Reciprocal: return x == 0 ? largest : 1 / x;
        case Op::ReciprocalRoot: return size == 0 ? largest : 1 / std::sqrt(size);
        case Op::Exponent: return std::exp2(x);
        case Op::Logarithm: return size == 0 ? -largest : std::log2(size);
        case Op::Sine: return std::sin(x);
        case Op::Cosine: return std::cos(x);
        default: return 0;  // Ddx, Ddy: a constant does not change
    }
}

// Zero wins over anything, while plain float arithmetic makes 0 times infinity no number.
// `multiply` drops a factor of zero by the same rule.
float product(float a, float b) {
    return a == 0 || b == 0 ? 0 : a * b;
}

}  // namespace

// The order of these four calls fixes the indices: Undefined is 0, Truth 1, and the literals 0 and
// 1 are 2 and 3. Loop 0 is what lies outside of loops; it is its own parent and runs once.
Graph::Graph(const Profile& profile) : loops(1, Loop{1, falsehood, 0, 0, 0}), profile_(profile), table_(4096) {
    nodes_.reserve(2048);
    make(Op::Undefined, 0);
    make(Op::Truth, 0);
    literal(0);
    literal(1);
    nodes_[0].facts = nodes_[1].facts = 0;
}

// Looks from the hashed place onwards until an equal node or an empty entry turns up. Entries hold
// index + 1, so that 0 can mean empty. When an equal node exists, it keeps the facts, lane and
// bundle it was first made with, and those given here are dropped.
Ref Graph::make(Op op, Ref a, Ref b, Ref c, Ref d, uint32_t data, uint8_t facts) {
    Node node{op, facts, lane_, false, bundle_, a, b, c, d, data, 0};
    uint32_t mask = static_cast<uint32_t>(table_.size()) - 1;
    uint32_t at = hashOf(node) & mask;
    for (; table_[at]; at = (at + 1) & mask) {
        if (sameContent(nodes_[table_[at] - 1], node)) return refTo(table_[at] - 1);
    }
    // A number belongs to the innermost loop that any of its operands changes in; loops have higher numbers inside.
    const Ref operands[] = {a, b, c, d};
    // From here on the field holds the bundle's number times `stepsPerBundle`, plus a step within
    // the bundle.
    node.bundle *= stepsPerBundle;
    for (int i = 0; i < operandCount(op); ++i) {
        const Node& operand = nodes_[indexOf(operands[i])];
        node.loop = std::max(node.loop, operand.loop);
        // Only operands of the current bundle push the step on, each to at least `stepDistance`
        // behind itself. With operands from earlier bundles alone the node stays at step 0.
        if (operand.bundle / stepsPerBundle != bundle_) continue;
        node.bundle = std::max(node.bundle, operand.bundle + stepDistance);
    }
    bundle_ = std::max(bundle_, node.bundle / stepsPerBundle);  // one without steps left goes on as the next
    nodes_.push_back(node);
    table_[at] = static_cast<uint32_t>(nodes_.size());
    // At most half of the entries are in use, so a search always meets an empty one and ends.
    if (nodes_.size() * 2 > table_.size()) growTable();
    return refTo(static_cast<uint32_t>(nodes_.size() - 1));
}

// What `make` would give without making it; 0 when there is no such number.
Ref Graph::find(Op op, Ref a, Ref b) const {
    // The remaining fields are 0 here, so this finds only nodes that have nothing in c, d and
    // data, such as a product.
    const Node node{op, 0, 0, false, 0, a, b, 0, 0, 0, 0};
    const uint32_t mask = static_cast<uint32_t>(table_.size()) - 1;
    for (uint32_t at = hashOf(node) & mask; table_[at]; at = (at + 1) & mask) {
        if (sameContent(nodes_[table_[at] - 1], node)) return refTo(table_[at] - 1);
    }
    return 0;
}

// Sizes stay powers of two (4096, 16384 and so on), which the mask depends on. The nodes are known
// to differ, so they are put back without being compared.
void Graph::growTable() {
    table_.assign(table_.size() * 4, 0);
    const uint32_t mask = static_cast<uint32_t>(table_.size()) - 1;
    for (uint32_t i = 0; i < nodes_.size(); ++i) {
        uint32_t at = hashOf(nodes_[i]) & mask;
        while (table_[at]) at = (at + 1) & mask;
        table_[at] = i + 1;
    }
}

// Tells whether two different numbers can be seen as components of one vector. Four offsets make a
// register: uniform offsets 4 and 7 share one, 7 and 8 do not. Computed numbers must come from
// different lanes of the same bundle; their step does not matter. A number is no partner to
// itself, even with the other sign.
bool Graph::areOneVector(Ref a, Ref b) const {
    const Node &x = (*this)[a], &y = (*this)[b];
    if (indexOf(a) == indexOf(b) || x.op != y.op) return false;
    switch (x.op) {
        case Op::Uniform:
        case Op::UniformAt: return x.data == y.data && x.d / 4 == y.d / 4 && x.a == y.a;
        case Op::Input: return x.data / 4 == y.data / 4;
        case Op::Part: return x.a == y.a;
        default: return x.op >= Op::Move && x.lane != y.lane && x.bundle / stepsPerBundle == y.bundle / stepsPerBundle;
    }
}

uint8_t Graph::facts(Ref ref) const {
    const uint8_t facts = nodes_[indexOf(ref)].facts;
    if (!isNegated(ref)) return facts;
    // A changed sign leaves a number whole or wild, but -0.5 is neither in 0 to 1 nor known to be
    // at least 0.
    return facts & (Whole | Wild);
}

// The node holds the size alone and the ref the sign, so 0.5 and -0.5 share a node and the facts
// are those of 0.5. No number and sizes below the smallest normal float become 0, and infinity
// becomes `largest`. -0 gives plain zero, because it is not below 0.
Ref Graph::literal(float value) {
    if (std::isnan(value)) value = 0;
    float size = std::min(std::fabs(value), largest);
    if (size < std::numeric_limits<float>::min()) size = 0;
    uint8_t facts = NotNegative;
    if (size <= 1) facts |= Unit;
    if (size == std::floor(size)) facts |= Whole;
    if (size == 0 || size == 1) facts |= Bit;
    if (size > 1e18f) facts |= Wild;
    const Ref ref = make(Op::Literal, 0, 0, 0, 0, std::bit_cast<uint32_t>(size), facts);
    return value < 0 ? negated(ref) : ref;
}

float Graph::valueOf(Ref ref) const {
    const float size = std::bit_cast<float>(nodes_[indexOf(ref)].data);
    return isNegated(ref) ? -size : size;
}

Ref Graph::leaf(Op op, uint32_t data, uint32_t offset, uint8_t facts) {
    return make(op, 0, 0, 0, offset, data, facts);
}

// The address is a real operand, so the number belongs to the loop in which its address changes.
Ref Graph::uniformAt(uint32_t constant, uint32_t offset, Ref address) {
    return make(Op::UniformAt, address, 0, 0, offset, constant);
}

// Sums with the operands exchanged, or with both signs changed, end in one node: -x - y is the
// negated x + y.
Ref Graph::add(Ref a, Ref b) {
    a = defined(a);
    b = defined(b);
    // Indices are compared, not refs, so that a zero counts with either sign.
    if (indexOf(a) == indexOf(zero)) return b;
    if (indexOf(b) == indexOf(zero)) return a;
    if (a == negated(b)) return zero;
    if (isLiteral(a) && isLiteral(b)) return literal(valueOf(a) + valueOf(b));
    if (a > b) std::swap(a, b);
    if (isNegated(a) && isNegated(b)) return negated(add(negated(a), negated(b)));
    const uint8_t both = facts(a) & facts(b);
    // Unit is not passed on, since 1 + 1 is 2. One wild operand is enough to make the sum wild.
    uint8_t known = (both & (NotNegative | Whole)) | ((facts(a) | facts(b)) & Wild);
    // 1 - y stays within 0 to 1 when y does: 0.25 gives 0.75. Refs have been sorted by now, so the
    // 1 may be on either side.
    const auto complements = [&](Ref x, Ref y) { return x == one && isNegated(y) && (facts(negated(y)) & Unit); };
    if (complements(a, b) || complements(b, a)) known |= NotNegative | Unit;
    return make(Op::Add, a, b, 0, 0, 0, known);
}

// Works on sizes and gives the sign back at the end, so the facts below are those of the operands
// without signs.
Ref Graph::multiply(Ref a, Ref b) {
    a = defined(a);
    b = defined(b);
    const bool minus = isNegated(a) != isNegated(b);
    a = withoutSign(a);
    b = withoutSign(b);
    if (a == zero || b == zero) return zero;
    if (a == one) return negatedIf(minus, b);
    if (b == one) return negatedIf(minus, a);
    if (isLiteral(a)) std::swap(a, b);
    if (isLiteral(b)) {
        if (isLiteral(a)) return negatedIf(minus, literal(product(valueOf(a), valueOf(b))));
        // A copy, because the call below may add nodes and so move them in memory. Chained
        // literals become one: x * 2 * 3 is x * 6, and the sign of an inner literal is kept by
        // `valueOf`.
        const Node inner = (*this)[a];
        if (inner.op == Op::Multiply && isLiteral(inner.b)) {
            return negatedIf(minus, multiply(inner.a, literal(product(valueOf(inner.b), valueOf(b)))));
        }
    } else if (a > b) {
        std::swap(a, b);
    }
    if (a == b && (*this)[a].op == Op::Reciprocal) {  // the square of a root: distances are often wanted so
        const Node inner = (*this)[(*this)[a].a];
        // The root ignores the sign of its operand, hence the absolute value: 9 gives 1/3, then 3,
        // and squared 9 again.
        if (inner.op == Op::ReciprocalRoot) return negatedIf(minus, absolute(inner.a));
    }
    const uint8_t both = facts(a) & facts(b);
    uint8_t known = both & (NotNegative | Unit | Whole | Bit);
    if (a == b) known |= NotNegative;
    known |= (facts(a) | facts(b)) & Wild;
    if (!isLiteral(b)) return negatedIf(minus, make(Op::Multiply, a, b, 0, 0, 0, known));
    // A literal takes the sign: the lanes of a vector then differ in nothing but their literals.
    const Ref factor = negatedIf(minus, b);
    // When x * 2 exists and x * -2 is wanted, the answer is the negated x * 2, and the other way
    // round, so there is no second multiplication.
    if (const Ref opposite = find(Op::Multiply, a, negated(factor))) return negated(opposite);
    // With a negative literal the node itself holds the negative product, so only the facts that
    // survive a change of sign may stay.
    return make(Op::Multiply, a, factor, 0, 0, 0, minus ? known & (Whole | Wild) : known);
}

Ref Graph::minimum(Ref a, Ref b) {
    a = defined(a);
    b = defined(b);
    if (a == b) return a;
    if (isLiteral(a) && isLiteral(b)) return literal(std::min(valueOf(a), valueOf(b)));
    if (isNegated(a) && isNegated(b)) return negated(maximum(negated(a), negated(b)));
    // A literal goes second and other operands are sorted. The comparisons with zero and one
    // below, and the look into `inner.b`, count on it.
    if (isLiteral(a) || (a > b && !isLiteral(b))) std::swap(a, b);
    if (b == one && (facts(a) & Unit)) return a;
    if (b == zero && (facts(a) & NotNegative)) return zero;
    if (b == one && profile_.saturates) {
        const Node inner = (*this)[a];
        if (!isNegated(a) && inner.op == Op::Maximum && inner.b == zero) return saturate(inner.a);
    }
    const uint8_t both = facts(a) & facts(b);
    uint8_t known = both & (NotNegative | Unit | Whole | Bit | Wild);
    // The smaller of a number that is not negative and one within 0 to 1 is itself within 0 to 1:
    // 5 and 0.5 give 0.5.
    if ((facts(a) & NotNegative) && (facts(b) & Unit)) known |= Unit;
    return make(Op::Minimum, a, b, 0, 0, 0, known);
}

Ref Graph::maximum(Ref a, Ref b) {
    a = defined(a);
    b = defined(b);
    if (a == b) return a;
    if (isLiteral(a) && isLiteral(b)) return literal(std::max(valueOf(a), valueOf(b)));
    if (isNegated(a) && isNegated(b)) return negated(minimum(negated(a), negated(b)));
    if (isLiteral(a) || (a > b && !isLiteral(b))) std::swap(a, b);
    if (b == zero && (facts(a) & NotNegative)) return a;
    if (b == zero && profile_.saturates) {
        const Node inner = (*this)[a];
        if (!isNegated(a) && inner.op == Op::Minimum && inner.b == one) return saturate(inner.a);
    }
    // The larger of x and -x.
    if (b == negated(a)) return absolute(a);
    const uint8_t both = facts(a) & facts(b);
    // One operand that is not negative is enough here, unlike in `minimum`, because the result is
    // at least as large as it.
    const uint8_t any = (facts(a) | facts(b)) & (NotNegative | Wild);
    return make(Op::Maximum, a, b, 0, 0, 0, (both & (Unit | Whole | Bit)) | any);
}

Ref Graph::saturate(Ref a) {
    a = defined(a);
    if (facts(a) & Unit) return a;
    if (isLiteral(a)) return literal(std::clamp(valueOf(a), 0.0f, 1.0f));
    // `minimum` and `maximum` turn such a pair into Saturate only if the profile has it, so this
    // does not come back here.
    if (!profile_.saturates) return minimum(maximum(a, zero), one);
    return make(Op::Saturate, a, 0, 0, 0, 0, NotNegative | Unit | (facts(a) & (Whole | Bit)));
}

Ref Graph::absolute(Ref a) {
    a = withoutSign(defined(a));
    if (facts(a) & NotNegative) return a;
    if ((*this)[a].op == Op::Absolute) return a;
    return make(Op::Absolute, a, 0, 0, 0, 0, NotNegative | (facts(a) & (Whole | Wild)));
}

// Folds literals with `apply`, then uses the symmetry of each function, so that operands differing
// only in sign share a node.
Ref Graph::function(Op op, Ref a) {
    a = defined(a);
    if (isLiteral(a)) return literal(apply(op, valueOf(a)));
    uint8_t known = 0;
    switch (op) {
        case Op::Fraction:
            if (facts(a) & Whole) return zero;
            known = NotNegative | Unit;
            break;
        case Op::Reciprocal: {
            const Node inner = (*this)[a];
            // 1 / (1 / x) is x again; the sign of the outer operand goes to the result.
            if (inner.op == Op::Reciprocal) return negatedIf(isNegated(a), inner.a);
            if (isNegated(a)) return negated(function(op, negated(a)));
            known = (facts(a) & NotNegative) | Wild;
            break;
        }
        case Op::ReciprocalRoot:
        case Op::Logarithm:
            a = withoutSign(a);  // both take the absolute value
            if ((*this)[a].op == Op::Absolute) a = withoutSign((*this)[a].a);
            // Logarithms of sizes below 1 are negative, so only the root is known not to be.
            known = op == Op::Logarithm ? Wild : NotNegative | Wild;
            break;
        case Op::Exponent: known = NotNegative | Wild; break;
        case Op::Sine:
            if (isNegated(a)) return negated(function(op, negated(a)));
            break;
        case Op::Cosine: a = withoutSign(a); break;
        default: break;
    }
    return make(op, a, 0, 0, 0, 0, known);
}

Ref Graph::vector(Ref a, Ref b, Ref c, Ref d) {
    return make(Op::Vector, a, b, c, d);
}

// Products with a zero factor are not counted: (x, 0, 0) with (y, 5, 7) leaves one and becomes x *
// y. `exact` keeps the dot product of three or four components even then, though not when the
// operands are all literals. One or two components become multiplications and an addition in any
// case.
Ref Graph::dot(const Ref* a, const Ref* b, uint32_t size, bool exact) {
    // Components beyond `size` stay 0, so equal vectors of three are also equal as nodes.
    Ref x[4] = {}, y[4] = {};
    uint32_t used = 0, last = 0;
    bool known = true;
    for (uint32_t i = 0; i < size; ++i) {
        x[i] = defined(a[i]);
        y[i] = defined(b[i]);
        known = known && isLiteral(x[i]) && isLiteral(y[i]);
        if (indexOf(x[i]) == indexOf(zero) || indexOf(y[i]) == indexOf(zero)) continue;
        ++used;
        last = i;
    }
    if (known) {
        float sum = 0;
        for (uint32_t i = 0; i < size; ++i) sum += product(valueOf(x[i]), valueOf(y[i]));
        return literal(sum);
    }
    if (used <= 1 && !exact) return used ? multiply(x[last], y[last]) : zero;
    if (size < 3) {
        Ref sum = multiply(x[0], y[0]);
        return size == 1 ? sum : add(sum, multiply(x[1], y[1]));
    }
    // A sign that all components share goes to the result.
    bool minus = false;
    for (Ref* side : {x, y}) {
        bool all = true;
        // A zero fits either sign and does not stand in the way: (-x, 0, -z) becomes (x, 0, z)
        // with the sign outside. If both sides give up a sign, the two cancel.
        for (uint32_t i = 0; i < size; ++i) all = all && (isNegated(side[i]) || side[i] == zero);
        if (!all) continue;
        for (uint32_t i = 0; i < size; ++i) side[i] = withoutSign(side[i]);
        minus = !minus;
    }
    // Constants go second, otherwise the order is that of the text: it must not depend on what else a shader computes.
    const auto constant = [&](const Ref* side) {
        const Op op = (*this)[side[0]].op;
        return op == Op::Uniform || op == Op::UniformAt || op == Op::Literal;
    };
    if (constant(x) && !constant(y)) std::swap(x, y);
    const Ref left = vector(x[0], x[1], x[2], x[3]);
    const Ref right = vector(y[0], y[1], y[2], y[3]);
    // Equal vectors are one node, so equal refs mean the dot product of a vector with itself, a
    // sum of squares.
    uint8_t facts = left == right ? NotNegative : 0;
    for (uint32_t i = 0; i < size; ++i) facts |= (this->facts(x[i]) | this->facts(y[i])) & Wild;
    return negatedIf(minus, make(size == 3 ? Op::Dot3 : Op::Dot4, left, right, 0, 0, 0, facts));
}

Ref Graph::texture(Ref sampler, TextureShape shape, TextureRead read, Ref coordinates, Ref dx, Ref dy) {
    const Node from = (*this)[sampler];
    // Shape, way of reading and the sampler's offset are part of the compared content, so two
    // reads become one only if they agree in these as well as in coordinates and derivatives.
    return make(Op::Texture, coordinates, dx, dy, pack({shape, read, static_cast<uint16_t>(from.d)}), from.data);
}

Ref Graph::part(Ref whole, uint32_t component) {
    return make(Op::Part, whole, 0, 0, 0, component, (*this)[whole].op == Op::Light ? NotNegative : 0);
}

// Makes the one kind of test there is; "less" is its negation. What the facts already decide
// becomes `truth` or `falsehood` and needs no instruction.
Ref Graph::greaterEqual(Ref a, Ref b) {
    a = defined(a);
    b = defined(b);
    if (a == b) return truth;
    if (isLiteral(a) && isLiteral(b)) return valueOf(a) >= valueOf(b) ? truth : falsehood;
    if (b == zero && (facts(a) & NotNegative)) return truth;
    if (a == zero && isNegated(b) && (facts(negated(b)) & NotNegative)) return truth;
    if (a == one && (facts(b) & Unit)) return truth;
    return make(Op::Test, a, b);
}

Ref Graph::equal(Ref a, Ref b) {
    // The absolute difference is at least 0, so 0 can reach it only when both are equal.
    return greaterEqual(zero, absolute(subtract(a, b)));
}

// Both tests must hold. A test together with its opposite cannot, and a test that is certain
// leaves the other.
Ref Graph::both(Ref a, Ref b) {
    if (a == falsehood || b == falsehood || a == negated(b)) return falsehood;
    if (a == truth || a == b) return b;
    if (b == truth) return a;
    if (a > b) std::swap(a, b);
    const Node x = (*this)[a], y = (*this)[b];
    // Two differences are both at least 0 when the smaller is: 2 and -1 give -1, so the test
    // fails. Two negated tests both hold when the larger difference is below 0.
    if (isNegated(a) == isNegated(b) && profile_.isPixel()) {
        const Ref first = subtract(x.a, x.b), second = subtract(y.a, y.b);
        if (!isNegated(a)) return greaterEqual(minimum(first, second), zero);
        return negated(greaterEqual(maximum(first, second), zero));
    }
    const Ref second = number(b);
    const Ref value = profile_.isPixel() ? select(a, second, zero) : multiply(number(a), second);
    // The value is 1 when both hold, else 0, so "not 0 >= value" is the answer.
    return negated(greaterEqual(zero, value));
}

Ref Graph::number(Ref test) {
    return select(test, one, zero);
}

// Gives `a` where the test holds and `b` elsewhere. Known patterns need no choice at all; the rest
// becomes a comparison in pixel shaders, and flags of 1 and 0 with arithmetic in most other cases.
Ref Graph::select(Ref test, Ref a, Ref b) {
    if (test == truth) return a;
    if (test == falsehood) return b;
    // An undefined side may have any value, so the other one serves for both.
    if (a == b || !isDefined(b)) return a;
    if (!isDefined(a)) return b;
    if (isNegated(test)) {
        test = negated(test);
        std::swap(a, b);
    }
    const Node question = (*this)[test];
    // A flag that is asked whether it is set: it is the answer.
    if (question.a == zero && (facts(question.b) & Bit)) {
        // The test is 0 >= flag, which holds when the flag is 0. Choosing 0 then and 1 otherwise
        // gives the flag back.
        if (a == zero && b == one) return question.b;
        if (a == one && b == zero) return subtract(one, question.b);
    }
    // With x >= 0 as the test: -x or else x is -|x|, x or else -x is |x|, and |x| or else -|x| is
    // x itself.
    if (question.b == zero && question.a == b && a == negated(b)) return negated(absolute(a));
    if (question.b == zero && question.a == a && b == negated(a)) return absolute(a);
    if (question.b == zero && b == negated(a) && a == absolute(question.a)) return question.a;
    if (profile_.isPixel()) return compare(subtract(question.a, question.b), a, b);
    if (a == one && b == zero)
        return make(Op::GreaterEqual, question.a, question.b, 0, 0, 0, NotNegative | Unit | Whole | Bit);
    if (a == zero && b == one) return make(Op::Less, question.a, question.b, 0, 0, 0, NotNegative | Unit | Whole | Bit);
    if (profile_.predicates && ((facts(a) | facts(b)) & Wild)) return compare(subtract(question.a, question.b), a, b);
    // One number with one sign or the other.
    if (a == negated(b)) return subtract(b, multiply(multiply(b, select(test, one, zero)), literal(2)));
    // Made in a statement of its own, because C++ leaves the order of arguments open and the
    // indices of new nodes, by which `add` sorts, would depend on it.
    const Ref otherwise = masked(b, select(test, zero, one));
    return add(masked(a, select(test, one, zero)), otherwise);
}

// The result is one of b and c, so a fact holds if both have it, while one wild side makes it
// wild. A sign that both have moves outside.
Ref Graph::compare(Ref a, Ref b, Ref c) {
    if (isNegated(b) && isNegated(c)) return negated(compare(a, negated(b), negated(c)));
    const uint8_t both = facts(b) & facts(c);
    return make(Op::Compare, a, b, c, 0, 0,
                (both & (NotNegative | Unit | Whole | Bit)) | ((facts(b) | facts(c)) & Wild));
}

// `a` where the flag is 1, 0 where it is 0, also where `a` is infinite or no number.
Ref Graph::masked(Ref a, Ref flag) {
    if (!(facts(a) & Wild)) return multiply(a, flag);
    // Infinity times 0 would be no number, so the flag sets limits instead: 1 allows -largest to
    // largest, 0 leaves only 0.
    const Ref limit = multiply(flag, literal(largest));
    return maximum(minimum(a, limit), negated(limit));
}

// Chooses between tests, not numbers: (test and a) or (not test and b).
Ref Graph::selectTest(Ref test, Ref a, Ref b) {
    if (a == b) return a;
    const Ref otherwise = both(negated(test), b);
    return either(both(test, a), otherwise);
}

// The new loop gets a higher number than its parent, which `make` needs to find the innermost one.
// It has no stop condition until `stopLoop` sets one.
uint32_t Graph::beginLoop(uint32_t turns, uint32_t parent) {
    loops.push_back({turns, falsehood, parent, 0, 0});
    return static_cast<uint32_t>(loops.size() - 1);
}

// The index into `carried` is part of the node's content, so two carried values do not merge even
// if they start alike. The facts are taken as given and must hold in each turn, not just for
// `first`.
Ref Graph::carry(uint32_t loop, Ref first, uint8_t facts) {
    const Ref result = make(Op::Phi, 0, 0, 0, 0, static_cast<uint32_t>(carried.size()), facts);
    carried.push_back({defined(first), undefined, loop, result});
    // `make` derives the loop from operands, and this node has none.
    nodes_[indexOf(result)].loop = loop;
    return result;
}

// The test gets a position between two changes of bundle, in the same units as `Node::bundle`, so
// that it can be ordered among the numbers. `endLoop` does the same for the end.
void Graph::stopLoop(uint32_t loop, Ref stop) {
    nextBundle();
    loops[loop].stop = stop;
    loops[loop].test = bundle_ * stepsPerBundle;
    nextBundle();
}

void Graph::endLoop(uint32_t loop) {
    nextBundle();
    loops[loop].last = bundle_ * stepsPerBundle;
    nextBundle();
}

Ref Graph::afterLoop(Ref carried) {
    const Node inside = (*this)[carried];
    const Ref result = make(Op::Exit, 0, 0, 0, 0, inside.data, inside.facts);
    // After the loop the value no longer changes with its turns, so it belongs to the loop around
    // it.
    nodes_[indexOf(result)].loop = loops[inside.loop].parent;
    return result;
}

// Writes one line for each node, with operands as indices and a minus for a negated ref: "6: add 4
// -5".
std::string Graph::print() const {
    // In the order of Op.
    constexpr const char* names[] = {
        "undefined", "true",       "literal",         "constant", "constant at", "input",    "sampler",      "face",
        "carried",   "after loop", "vector",          "move",     "add",         "multiply", "multiply-add", "minimum",
        "maximum",   "fraction",   "absolute",        "saturate", "compare",     "at least", "less",         "ddx",
        "ddy",       "reciprocal", "reciprocal root", "exponent", "logarithm",   "sine",     "cosine",       "dot3",
        "dot4",      "light",      "texture",         "part",     "test"};
    // This checks how many names there are, not their order, so a new Op needs its name at the
    // matching place.
    static_assert(std::size(names) == static_cast<size_t>(Op::Test) + 1);
    std::string text;
    for (size_t i = 0; i < nodes_.size(); ++i) {
        const Node& node = nodes_[i];
        text += std::to_string(i) + ": " + names[static_cast<size_t>(node.op)];
        const Ref operands[] = {node.a, node.b, node.c, node.d};
        for (int k = 0; k < operandCount(node.op); ++k) {
            text += (isNegated(operands[k]) ? " -" : " ") + std::to_string(indexOf(operands[k]));
        }
        if (node.op == Op::Literal) text += ' ' + std::to_string(std::bit_cast<float>(node.data));
        // These nodes are told apart by data and offset rather than by operands: data 2 with
        // offset 5 reads "#2.5".
        if (node.op >= Op::Uniform && node.op <= Op::Exit)
            text += " #" + std::to_string(node.data) + '.' + std::to_string(node.d);
        if (node.loop) text += "  (loop " + std::to_string(node.loop) + ')';
        text += '\n';
    }
    return text;
}

}  // namespace shader::hlsl
