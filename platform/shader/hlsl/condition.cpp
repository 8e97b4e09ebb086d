/*
 * Works out the integer value of a preprocessor condition in one pass over its tokens, without
 * building a tree. binary climbs the precedences and gets its operands from unary, which goes back
 * to binary inside parentheses; apply does the arithmetic. They share the pointer at_, which only
 * moves forward, so the order of the calls is the order of the text. What can't be evaluated is
 * reported through messages_.error.
 */
#include "shader/hlsl/condition.h"

#include "shader/hlsl/operators.h"

namespace shader::hlsl {

namespace {

constexpr int deepestExpression = 200;

class Evaluator {
public:
    Evaluator(const std::vector<Token>& tokens, Place place, Messages& messages)
        : at_(tokens.data()), end_(tokens.data() + tokens.size()), place_(place), messages_(messages) {}

    int64_t whole() {
        const int64_t value = binary(1);
        if (at_ != end_) fail();
        return value;
    }

private:
    // error must not return, since this function promises the same. Once the tokens have run out
    // there is none to point at, so the place of the whole condition is given.
    [[noreturn]] void fail() {
        messages_.error(at_ == end_ ? place_ : at_->place, "this condition can't be understood");
    }

    bool accept(Mark mark) {
        if (at_ == end_ || !at_->is(mark)) return false;
        ++at_;
        return true;
    }

    // Takes operators of at least this precedence. The right side is read one level higher, so
    // equal ones group to the left: 9 - 3 - 2 becomes 6 and then 4, not 8.
    int64_t binary(int lowest) {
        int64_t left = unary();
        while (at_ != end_) {
            const int precedence = precedenceOf(at_->mark);
            if (precedence < lowest) break;
            const Mark operation = at_++->mark;
            left = apply(operation, left, binary(precedence + 1));
        }
        return left;
    }

    int64_t unary() {
        // Bounds the recursion, so a long run of parentheses or signs can't use up the stack.
        if (++depth_ > deepestExpression) messages_.error(place_, "this condition is nested too deeply");
        int64_t value = 0;
        if (accept(Mark::Not)) {
            value = !unary();
        } else if (accept(Mark::Minus)) {
            value = static_cast<int64_t>(0 - static_cast<uint64_t>(unary()));
        } else if (accept(Mark::Plus)) {
            value = unary();
        } else if (accept(Mark::Tilde)) {
            value = ~unary();
        } else if (accept(Mark::LeftParen)) {
            value = binary(1);
            if (!accept(Mark::RightParen)) fail();
        } else if (at_ != end_ && at_->is(Mark::Integer)) {
            value = at_++->integer;
        } else if (!accept(Mark::Name)) {
            fail();
        }
        --depth_;
        return value;
    }

    int64_t apply(Mark operation, int64_t a, int64_t b) {
        // Unsigned arithmetic wraps, where an overflow of signed numbers would be undefined.
        const auto wide = [](int64_t value) { return static_cast<uint64_t>(value); };
        switch (operation) {
            case Mark::Or: return a || b;
            case Mark::And: return a && b;
            case Mark::Bar: return a | b;
            case Mark::Caret: return a ^ b;
            case Mark::Ampersand: return a & b;
            case Mark::Equal: return a == b;
            case Mark::NotEqual: return a != b;
            case Mark::Less: return a < b;
            case Mark::Greater: return a > b;
            case Mark::LessEqual: return a <= b;
            case Mark::GreaterEqual: return a >= b;
            // Only the low six bits of the count matter, which keeps the shift defined: 65 shifts
            // by 1, and -1 by 63.
            case Mark::LeftShift: return static_cast<int64_t>(wide(a) << (b & 63));
            case Mark::RightShift: return a >> (b & 63);
            case Mark::Plus: return static_cast<int64_t>(wide(a) + wide(b));
            case Mark::Minus: return static_cast<int64_t>(wide(a) - wide(b));
            case Mark::Star: return static_cast<int64_t>(wide(a) * wide(b));
            case Mark::Slash:
            case Mark::Percent:
                if (b == 0) messages_.error(place_, "this condition divides by zero");
                // The lowest int64_t divided by -1 doesn't fit and can trap. The unsigned negation
                // wraps it back to itself.
                if (b == -1) return operation == Mark::Slash ? static_cast<int64_t>(0 - wide(a)) : 0;
                return operation == Mark::Slash ? a / b : a % b;
            default: fail();
        }
    }

    const Token* at_;
    const Token* end_;
    Place place_;
    Messages& messages_;
    int depth_ = 0;
};

}  // namespace

int64_t evaluate(const std::vector<Token>& tokens, Place place, Messages& messages) {
    return Evaluator(tokens, place, messages).whole();
}

}  // namespace shader::hlsl
