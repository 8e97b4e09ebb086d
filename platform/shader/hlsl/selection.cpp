/*
 * Rewrites a graph of operations on single numbers so that a node does more of what one
 * instruction can do. The constructor runs all passes: it counts how often each node is read,
 * starting at outputs and kills, and then joins and regroups nodes while keeping these counts
 * right. A node with a count of 0 is dead; it stays in the list, because nodes are referred to by
 * index, and later passes skip it.
 */
#include "shader/hlsl/selection.h"

#include <algorithm>
#include <utility>

namespace shader::hlsl {

namespace {

// Where an absolute value is a mere modifier, there is no instruction that could clamp it.
bool canSaturate(Op op, const Profile& profile) {
    // Goes by the order of the enumeration: an Op put between Add and Dot4 counts as able to clamp
    // unless it is excluded here.
    return op >= Op::Add && op <= Op::Dot4 && op != Op::Saturate && op != Op::Sine && op != Op::Cosine &&
           !(op == Op::Absolute && profile.absolute);
}

}  // namespace

// Passes copies of the operands, so a function cannot change the node through them; flipSigns
// therefore turns signs on the node itself.
template <class Function>
void Selection::forOperands(const Node& node, Function function) {
    const Ref operands[] = {node.a, node.b, node.c, node.d};
    for (int i = 0; i < operandCount(node.op); ++i) function(operands[i]);
}

Selection::Selection(Code& code)
    : graph_(code.graph),
      uses_(code.graph.nodes().size()),
      flipped_(code.graph.nodes().size()),
      loops_(code.graph.loops.size()) {
    for (const Port& output : code.outputs) {
        for (uint32_t i = 0; i < output.size; ++i) use(output.parts[i]);
    }
    for (const Ref kill : code.kills) use(kill);
    markPosition(code);
    gatherFactors();
    // The size is read after gatherFactors, so the products that it has added are visited too. One
    // node can pass through several steps: a Saturate of an Add of a product becomes a saturated
    // Add, then a saturated MultiplyAdd.
    for (uint32_t i = static_cast<uint32_t>(uses_.size()); i-- > 0;) {
        if (!uses_[i]) continue;
        joinSaturate(i);
        joinProduct(i);
        orderOperands(i);
    }
    // Comes last because it compares signs with counts, and the steps above still change both.
    flipSigns(code);
}

// A node's operands are visited only when its count leaves 0, so each reading is counted once and
// the walk ends even where a loop's value depends on itself. `open_` is empty again afterwards,
// and markPosition uses it next.
void Selection::use(Ref ref) {
    if (uses_[indexOf(ref)]++) return;
    open_.push_back(indexOf(ref));
    while (!open_.empty()) {
        const Node node = graph_.nodes()[open_.back()];
        open_.pop_back();
        const auto need = [&](Ref operand) {
            if (!uses_[indexOf(operand)]++) open_.push_back(indexOf(operand));
        };
        forOperands(node, need);
        if (node.op != Op::Phi && node.op != Op::Exit) continue;
        // A value of a loop needs what begins it, what each turn makes of it, and the loop's end.
        const Graph::Carried& carried = graph_.carried[node.data];
        if (node.op == Op::Exit) {
            need(carried.inside);
            continue;
        }
        need(carried.first);
        need(carried.next);
        // However many values a loop carries, its end is counted once.
        if (!std::exchange(loops_[carried.loop], 1)) need(graph_.loops[carried.loop].stop);
    }
}

// The count must be at least 1. When the last reader goes, the operands lose one too, and so on
// down. What a Phi or Exit reads through `carried` is not followed.
void Selection::drop(Ref ref) {
    if (--uses_[indexOf(ref)]) return;
    const Node node = graph_.nodes()[indexOf(ref)];
    forOperands(node, [&](Ref operand) { drop(operand); });
}

// The copy computes what the node does now, which may be turned already, so it takes over the mark
// that replace has cleared.
Ref Selection::duplicate(Ref ref) {
    const Node node = graph_[ref];
    const Ref result = negatedIf(isNegated(ref), replace(ref, node));
    flipped_.back() = flipped_[indexOf(ref)];
    return result;
}

// Moves one reading from `ref` to a new node: with three readers before, two remain and the new
// node has one. Its operands are counted before the drop, or those shared with the old node could
// fall to 0 and release their own operands. The sign of `ref` is left to the caller.
Ref Selection::replace(Ref ref, const Node& node) {
    forOperands(node, [&](Ref operand) { ++uses_[indexOf(operand)]; });
    flipped_.push_back(0);
    uses_.push_back(1);
    graph_.nodes().push_back(node);
    drop(ref);
    return refTo(static_cast<uint32_t>(graph_.nodes().size() - 1));
}

// Marks all that a vertex position is computed from through operands. gatherFactors leaves these
// nodes alone, as regrouping a product can change its rounding, and joinProduct does not let the
// number of readers decide there.
void Selection::markPosition(const Code& code) {
    exact_.resize(uses_.size());
    if (graph_.profile().isPixel()) return;
    for (const Port& output : code.outputs) {
        if (output.usage != D3DDECLUSAGE_POSITION) continue;
        for (uint32_t i = 0; i < output.size; ++i) open_.push_back(indexOf(output.parts[i]));
    }
    while (!open_.empty()) {
        const uint32_t index = open_.back();
        open_.pop_back();
        if (exact_[index]) continue;
        exact_[index] = true;
        forOperands(graph_.nodes()[index], [&](Ref operand) { open_.push_back(indexOf(operand)); });
    }
}

// A vector times two single numbers, one after the other, takes two instructions; the product of the numbers first
// takes the second only for one component, which often finds company.
void Selection::gatherFactors() {
    const uint32_t count = static_cast<uint32_t>(uses_.size());
    uint32_t numbers[4];
    int found = 0;
    // One step beyond the last node, to hand over the last group. Other nodes in between do not
    // end a group; a product of another bundle or a fifth one does.
    for (uint32_t i = 0; i <= count; ++i) {
        const bool product = i < count && uses_[i] && !exact_[i] && graph_.nodes()[i].op == Op::Multiply;
        if (i < count && !product) continue;
        const bool goes =
            found > 0 && found < 4 && i < count && graph_.nodes()[i].bundle == graph_.nodes()[numbers[0]].bundle;
        if (!goes) {
            if (found > 1) gatherFactors(numbers, found);
            found = 0;
        }
        if (product) numbers[found++] = i;
    }
}

// Turns (part * factor) * outer into part * (factor * outer) for all products of the group, or
// changes nothing. Each must contain the same `outer` and `factor`, and its inner product must
// have no other reader, or it would still have to be computed.
void Selection::gatherFactors(const uint32_t* numbers, int count) {
    std::vector<Node>& nodes = graph_.nodes();
    const auto other = [](const Node& node, Ref one) { return node.a == one ? node.b : node.a; };
    const auto has = [](const Node& node, Ref one) { return node.a == one || node.b == one; };
    const Node first = nodes[numbers[0]];
    for (const Ref outer : {first.a, first.b}) {
        const Node inner = graph_[other(first, outer)];
        if (inner.op != Op::Multiply || graph_.isLiteral(outer)) continue;
        for (const Ref factor : {inner.a, inner.b}) {
            bool fits = true;
            for (int i = 0; i < count && fits; ++i) {
                const Node& node = nodes[numbers[i]];
                const Ref rest = other(node, outer);
                fits = has(node, outer) && graph_[rest].op == Op::Multiply && uses_[indexOf(rest)] == 1 &&
                       has(graph_[rest], factor) && graph_[rest].loop == node.loop;
            }
            // The inner product of another component needs its instruction in any case.
            const uint32_t inside = indexOf(other(first, outer));
            for (uint32_t i = inside > 4 ? inside - 4 : 0; i < inside + 4 && i < uses_.size() && fits; ++i) {
                if (!uses_[i] || nodes[i].op != Op::Multiply || nodes[i].bundle != inner.bundle) continue;
                fits = std::any_of(numbers, numbers + count,
                                   [&](uint32_t number) { return indexOf(other(nodes[number], outer)) == i; });
            }
            if (!fits) continue;
            Node both = first;
            both.a = factor;
            both.b = outer;
            both.facts = 0;
            both.bundle = first.bundle - 1;
            both.lane = 0;
            // `uses_`, `flipped_` and `exact_` are indexed like the nodes and grow with them. The
            // push may move the nodes, so references to them are taken anew below.
            nodes.push_back(both);
            uses_.push_back(static_cast<uint32_t>(count));
            flipped_.push_back(0);
            exact_.push_back(false);
            ++uses_[indexOf(factor)];
            ++uses_[indexOf(outer)];
            for (int i = 0; i < count; ++i) {
                Node& node = nodes[numbers[i]];
                const Ref rest = other(node, outer);
                const Ref part = other(graph_[rest], factor);
                // Counted before `rest` is dropped, which takes one from `part` and `factor`. For
                // three products, `outer` and `factor` each gain one reading and lose three, and
                // each `part` stays as it was.
                ++uses_[indexOf(part)];
                drop(rest);
                drop(outer);
                node.a = negatedIf(isNegated(rest), part);
                node.b = refTo(static_cast<uint32_t>(nodes.size() - 1));
            }
            return;
        }
    }
}

// The Saturate takes over the operation in its own place, so its readers need no change. With
// another reader the unclamped value is still needed. A minus in between has to go into the
// operands: of -(a + b) into both, of -(a * b) into one; for other operations the two nodes stay
// apart.
void Selection::joinSaturate(uint32_t index) {
    Node& node = graph_.nodes()[index];
    if (node.op != Op::Saturate) return;
    const Ref from = node.a;
    const Node inner = graph_[from];
    if (uses_[indexOf(from)] > 1 || !canSaturate(inner.op, graph_.profile()) || inner.saturated ||
        inner.loop != node.loop)
        return;
    Node joined = inner;
    if (isNegated(from)) {
        if (inner.op == Op::Add) {
            joined.b = negated(joined.b);
        } else if (inner.op != Op::Multiply && inner.op != Op::Dot3 && inner.op != Op::Dot4) {
            return;
        }
        joined.a = negated(joined.a);
    }
    joined.saturated = true;
    joined.bundle = node.bundle;
    joined.lane = node.lane;
    node = joined;
    // Not drop: the operands now belong to the joined node, and their counts stay the same.
    uses_[indexOf(from)] = 0;
}

// a * b + c becomes one node, and a minus before the product goes to its first factor. A product
// with other readers is joined too and remains for them. A saturated one is not, since it is
// clamped before the sum.
void Selection::joinProduct(uint32_t index) {
    Node& node = graph_.nodes()[index];
    if (node.op != Op::Add) return;
    const auto isProduct = [&](Ref ref) { return graph_[ref].op == Op::Multiply && !graph_[ref].saturated; };
    Ref product = node.a, rest = node.b;
    // Of two products, joining the one without other readers saves its instruction; the other has
    // to be computed anyway.
    const bool better = isProduct(rest) && uses_[indexOf(rest)] == 1 && uses_[indexOf(product)] > 1;
    if (!isProduct(product) || (better && !exact_[index])) std::swap(product, rest);
    if (!isProduct(product)) return;
    const Node factors = graph_[product];
    ++uses_[indexOf(factors.a)];
    ++uses_[indexOf(factors.b)];
    drop(product);
    node.op = Op::MultiplyAdd;
    node.a = negatedIf(isNegated(product), factors.a);
    node.b = factors.b;
    node.c = rest;
}

// Equal operations should look equal: registers first, then constants, and a sign rather on a literal than on its
// factor.
void Selection::orderOperands(uint32_t index) {
    // Only operations whose first two operands can change places. 2 * input becomes input * 2, and
    // -x * 2 becomes x * -2.
    Node& node = graph_.nodes()[index];
    const auto rank = [&](Ref ref) {
        const Op op = graph_[ref].op;
        return op == Op::Literal                          ? 4
               : op == Op::Uniform || op == Op::UniformAt ? 3
               : op == Op::Input                          ? 2
                                                          : op == Op::Part;
    };
    const bool product = node.op == Op::Multiply || node.op == Op::MultiplyAdd;
    if (!product && node.op != Op::Add && node.op != Op::Minimum && node.op != Op::Maximum) return;
    if (rank(node.a) > rank(node.b)) std::swap(node.a, node.b);
    if (product && isNegated(node.a) && graph_.isLiteral(node.b)) {
        node.a = negated(node.a);
        node.b = negated(node.b);
    }
}

// Where every reader wants the negated number, it is computed like that: not all readers can turn a sign.
void Selection::flipSigns(const Code& code) {
    // Counts the readings with a minus. Those by kills and loops are in `uses_` but not here, so a
    // value that they read keeps its sign.
    std::vector<uint32_t> wanted(uses_.size());
    for (const Port& output : code.outputs) {
        for (uint32_t i = 0; i < output.size; ++i) wanted[indexOf(output.parts[i])] += isNegated(output.parts[i]);
    }
    std::vector<Node>& nodes = graph_.nodes();
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        if (!uses_[i]) continue;
        forOperands(nodes[i], [&](Ref operand) { wanted[indexOf(operand)] += isNegated(operand); });
    }
    for (uint32_t i = static_cast<uint32_t>(nodes.size()); i-- > 0;) {
        Node& node = nodes[i];
        // A clamped number cannot be turned through its operands: -saturate(x) is not
        // saturate(-x).
        if (!uses_[i] || wanted[i] != uses_[i] || node.saturated) continue;
        const bool dot = node.op == Op::Dot3 || node.op == Op::Dot4;
        if (!dot && node.op != Op::Multiply && node.op != Op::Add && node.op != Op::MultiplyAdd) continue;
        // The readers keep their minus, which from now on has to be read together with this mark.
        flipped_[i] = true;
        const auto turn = [&](Ref& operand) {
            // Keeps the counts right for nodes visited later: in -(a + c * d) the product is now
            // wanted negated, and if this is its only reader, it is turned in its own turn.
            wanted[indexOf(operand)] += isNegated(operand) ? -1 : 1;
            operand = negated(operand);
        };
        // One factor is enough for a product, while a sum needs both sides turned: -(a * b + c) is
        // -a * b - c.
        turn(node.op != Op::Add && graph_.isLiteral(node.b) ? node.b : node.a);
        if (node.op == Op::Add) turn(node.b);
        if (node.op == Op::MultiplyAdd) turn(node.c);
    }
}

}  // namespace shader::hlsl
