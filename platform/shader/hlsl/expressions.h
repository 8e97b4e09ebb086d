#pragma once

#include <optional>
#include <string>
#include <vector>

#include "shader/hlsl/messages.h"
#include "shader/hlsl/syntax.h"

namespace shader::hlsl {

// The language's rules about types: makes typed expressions of typed parts, with every implicit conversion written out,
// chooses overloads and refuses what has no meaning.
class Expressions {
public:
    Expressions(Arena& arena, const Names& names, Messages& messages)
        : arena_(arena), names_(names), messages_(messages) {}

    Expression* literal(Base base, double value, Place place);
    Expression* variable(Variable* variable, Place place);
    // Of a struct, or components of a vector or matrix.
    Expression* member(Expression* object, Name name, Place place);
    Expression* element(Expression* object, Expression* index, Place place);
    Expression* negate(Expression* a, Place place);
    Expression* invert(Expression* a, Place place);
    Expression* binary(Operation operation, Expression* a, Expression* b, Place place);
    Expression* assign(Expression* target, Expression* value, Place place);
    Expression* update(Operation operation, Expression* target, Expression* value, Place place);
    Expression* step(bool up, bool postfix, Expression* target, Place place);
    Expression* conditional(Expression* condition, Expression* a, Expression* b, Place place);
    Expression* sequence(Expression* a, Expression* b, Place place);
    // type(arguments), or { arguments } as a start value.
    Expression* construct(const Type* type, const std::vector<Expression*>& arguments, Place place);
    Expression* cast(const Type* type, Expression* value, Place place);
    Expression* call(Function* overloads, std::vector<Expression*> arguments, Place place);
    Expression* callIntrinsic(Name name, const std::vector<Expression*>& arguments, Place place);

    // Where the text leaves the conversion out. Warns when components are lost.
    Expression* convert(Expression* value, const Type* type);
    Expression* condition(Expression* value);

    // The value of an expression that is known already, as lengths of arrays must be.
    static std::optional<double> known(const Expression* expression);

    std::string quoted(Name name) const { return "'" + std::string(names_.text(name)) + "'"; }
    std::string quoted(const Type* type) const { return "'" + describe(type, names_) + "'"; }

private:
    Expression* make(ExpressionKind kind, const Type* type, Place place, Expression* a = nullptr,
                     Expression* b = nullptr, Expression* c = nullptr);
    void deepen(Expression* expression, const Expression* part);
    void setArguments(Expression* expression, const std::vector<Expression*>& arguments);
    Expression* components(Expression* object, Name name, Place place);
    const Type* commonType(Expression* a, Expression* b, Place place);
    Expression* multiplyMatrices(const std::vector<Expression*>& arguments, Place place);
    void requireTarget(const Expression* target, Place place);
    void requireNumeric(const Expression* value, Place place);
    const Type* parameterType(char letter, const Type* common, Base base) const;

    Arena& arena_;
    const Names& names_;
    Messages& messages_;
};

}  // namespace shader::hlsl
