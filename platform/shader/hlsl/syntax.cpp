/*
 * Turns a parsed shader back into text for reading, and looks up functions by name. `print` runs
 * one `Printer` over the globals and then over the functions that have a body. Expressions come
 * back from `show` as strings, built from the leaves up, while declarations and statements are
 * appended straight to the shared `text`, so the order of calls is the order of the output. The
 * result is close to HLSL but not meant to be parsed again: loops, for one, are written in words
 * of their own.
 */
#include "shader/hlsl/syntax.h"

#include <algorithm>
#include <iterator>

#include "shader/hlsl/intrinsics.h"

namespace shader::hlsl {

namespace {

// Indexed by the value of `Operation`, so the two lists must keep the same order. `LeftShift` is
// 13, for example, and finds "<<".
constexpr const char* signs[] = {
    "+", "-", "*", "/", "%", "<", ">", "<=", ">=", "==", "!=", "&&", "||", "<<", ">>", "&", "|", "^"};

// Writes syntax back as a text in which every conversion is a cast.
class Printer {
public:
    explicit Printer(const Names& names) : names_(names) {}

    // Appends a declaration without a semicolon or line end, because globals, locals and
    // parameters each continue differently. The number of a semantic is written even when it is 0,
    // so a semantic COLOR reads COLOR0.
    void declare(const Variable& variable) {
        text += describe(variable.type, names_) + ' ' + std::string(names_.text(variable.name));
        if (variable.semantic.name) {
            text += " : " + std::string(names_.text(variable.semantic.name)) + std::to_string(variable.semantic.index);
        }
        if (variable.initial) text += " = " + show(variable.initial);
    }

    // Expects a function with a body: for a null one, `write` would put a lone ";" under the
    // header.
    void define(const Function& function) {
        text += describe(function.result, names_) + ' ' + std::string(names_.text(function.name)) + '(';
        for (const Variable* parameter : function.parameters) {
            if (parameter != function.parameters[0]) text += ", ";
            // `input` is true by default, so a parameter without either word is a plain input, and
            // "out" alone means that `input` was cleared.
            if (parameter->output) text += parameter->input ? "inout " : "out ";
            declare(*parameter);
        }
        text += ")\n";
        write(function.body, 0);
    }

    // Grows with each call. `print` moves it out at the end, after which the printer is used up.
    std::string text;

private:
    // Returns the text of an expression and everything below it. Binary, conditional and sequence
    // expressions bring their own parentheses, so the grouping of the tree can be read without
    // knowing precedence: a + b * c becomes (a + (b * c)).
    std::string show(const Expression* e) {
        const auto list = [&](const List<Expression*>& arguments) {
            std::string result = "(";
            for (const Expression* argument : arguments) {
                // The opening parenthesis alone has size 1, so a larger size means that an
                // argument stands before this one and a comma is due.
                result += (result.size() > 1 ? ", " : "") + show(argument);
            }
            return result + ')';
        };
        // Looked up for every kind, also those that have no operator. That works because
        // `operation` starts as `Add` and so is a valid index.
        const std::string sign = signs[static_cast<size_t>(e->operation)];
        switch (e->kind) {
            case ExpressionKind::Literal: {
                // `to_string` writes six decimals, and the zeros at the end are cut: 0.5 goes from
                // "0.500000" to "0.5". A whole number such as 10 is cut back to "10." and then
                // loses the point as well; the point is what keeps the zero of the 10 from being
                // cut.
                std::string number = std::to_string(e->number);
                number.erase(number.find_last_not_of('0') + 1);
                return number.ends_with('.') ? number.substr(0, number.size() - 1) : number;
            }
            case ExpressionKind::Variable: return std::string(names_.text(e->variable->name));
            // The expression holds only the offset of the member, counted in numbers, so that is
            // shown in place of a name.
            case ExpressionKind::Member: return show(e->a) + ".[" + std::to_string(e->offset) + ']';
            case ExpressionKind::Element: return show(e->a) + '[' + show(e->b) + ']';
            case ExpressionKind::Swizzle: {
                std::string result = show(e->a) + '.';
                for (uint32_t i = 0; i < e->type->size; ++i) {
                    // A matrix has up to 16 numbers, more than four letters can name, so its
                    // components are written as numbers after an underscore. Vectors and scalars,
                    // whose `rows` is 0, use the letters.
                    result += e->a->type->rows ? '_' + std::to_string(e->components[i])
                                               : std::string(1, "xyzw"[e->components[i]]);
                }
                return result;
            }
            case ExpressionKind::Convert: return '(' + describe(e->type, names_) + ')' + show(e->a);
            case ExpressionKind::Negate: return '-' + show(e->a);
            case ExpressionKind::Not: return '!' + show(e->a);
            case ExpressionKind::Binary: return '(' + show(e->a) + ' ' + sign + ' ' + show(e->b) + ')';
            case ExpressionKind::Product: return "mul(" + show(e->a) + ", " + show(e->b) + ')';
            case ExpressionKind::Assign: return show(e->a) + " = " + show(e->b);
            case ExpressionKind::Update: return show(e->a) + ' ' + sign + "= " + show(e->b);
            // The sign is written twice, which makes "++" of `Add` and "--" of `Subtract`.
            case ExpressionKind::Step: return e->postfix ? show(e->a) + sign + sign : sign + sign + show(e->a);
            case ExpressionKind::Conditional: return '(' + show(e->a) + " ? " + show(e->b) + " : " + show(e->c) + ')';
            case ExpressionKind::Construct: return describe(e->type, names_) + list(e->arguments);
            case ExpressionKind::Call: return std::string(names_.text(e->function->name)) + list(e->arguments);
            case ExpressionKind::CallIntrinsic: return e->intrinsic->name + list(e->arguments);
            case ExpressionKind::Sequence: return '(' + show(e->a) + ", " + show(e->b) + ')';
        }
        // Every kind returns from the switch; this is left for a value outside the enumeration.
        return {};
    }

    // Appends a statement and those inside it; `depth` counts indents of four spaces. Bodies are
    // written one level deeper than their header, and since a block puts its braces at its own
    // depth, the braces of a body are indented too.
    void write(const Statement* s, int depth) {
        const auto line = [&](const std::string& content) {
            text += std::string(static_cast<size_t>(depth) * 4, ' ') + content + '\n';
        };
        // A null statement is an empty one, so an `if` or a loop may have a null body.
        if (!s) return line(";");
        switch (s->kind) {
            case StatementKind::Expression: return line(show(s->expression) + ';');
            case StatementKind::Declare:
                // `declare` appends to `text` itself and returns nothing, so this line is put
                // together here instead of by `line`.
                text += std::string(static_cast<size_t>(depth) * 4, ' ');
                declare(*s->variable);
                text += ";\n";
                return;
            case StatementKind::Declarations:
                // The parts keep the depth and get no braces: they belong to the scope around
                // them, where a block would suggest a new one.
                for (const Statement* part : s->parts) write(part, depth);
                return;
            case StatementKind::Block:
                line("{");
                for (const Statement* part : s->parts) write(part, depth + 1);
                return line("}");
            case StatementKind::If:
                line("if (" + show(s->expression) + ')');
                write(s->body, depth + 1);
                if (!s->other) return;
                line("else");
                return write(s->other, depth + 1);
            case StatementKind::Loop:
                // All loops share one form: the start before the header, the step after the body.
                // A `for` that counts i from 0 to 3 reads "int i = 0;", "while ((i < 4))", the
                // body, then "each time ++i". A test after the body shows as "until not", and a
                // missing condition as "true".
                if (s->first) write(s->first, depth);
                line(std::string(s->testsLast ? "until not " : "while ") + '(' +
                     (s->expression ? show(s->expression) : "true") + ')');
                write(s->body, depth + 1);
                if (s->step) line("    each time " + show(s->step));
                return;
            case StatementKind::Switch:
                line("switch (" + show(s->expression) + ')');
                for (const Statement* part : s->parts) write(part, depth + 1);
                return;
            case StatementKind::Case:
                line(s->expression ? "case " + show(s->expression) + ':' : "default:");
                return write(s->body, depth + 1);
            case StatementKind::Return: return line(s->expression ? "return " + show(s->expression) + ';' : "return;");
            case StatementKind::Break: return line("break;");
            case StatementKind::Continue: return line("continue;");
            case StatementKind::Discard: return line("discard;");
        }
    }

    const Names& names_;
};

}  // namespace

// Searches from the back, so the latest definition wins. Declarations without a body are passed
// over, and the result is null when the name has no definition.
Function* Syntax::find(Name name) const {
    const auto found = std::find_if(functions.rbegin(), functions.rend(),
                                    [&](const Function* function) { return function->name == name && function->body; });
    return found == functions.rend() ? nullptr : *found;
}

std::string print(const Syntax& syntax, const Names& names) {
    Printer printer(names);
    for (const Variable* global : syntax.globals) {
        printer.declare(*global);
        printer.text += ";\n";
    }
    for (const Function* function : syntax.functions) {
        if (function->body) printer.define(*function);
    }
    // The move must be spelled out: `text` is a member of a local object, which a return statement
    // would copy.
    return std::move(printer.text);
}

}  // namespace shader::hlsl
