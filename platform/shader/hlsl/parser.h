#pragma once

#include "shader/hlsl/expressions.h"
#include "shader/hlsl/token.h"

namespace shader::hlsl {

// Reads tokens into typed functions and variables. Everything is checked here, also what no shader uses; whether a
// profile can run it is not asked.
class Parser {
public:
    // `profile`: a constant may ask for a register of its own in each. `rowMajor`: how constant matrices lie that don't
    // say it.
    Parser(const std::vector<Token>& tokens, Arena& arena, Names& names, Messages& messages, std::string_view profile,
           bool rowMajor);

    Syntax parse();

private:
    // What a name stands for where the parser is.
    struct Meaning {
        Variable* variable = nullptr;
        uint32_t depth = 0;  // of the block that declares the variable
        Function* functions = nullptr;
        const Type* type = nullptr;
    };
    struct Hidden {
        Name name;
        Variable* variable;
        uint32_t depth;
    };
    struct HiddenType {
        Name name;
        const Type* type;
        uint32_t within;  // the depth of the block that hides it
    };
    // What stands before a type.
    struct Qualifiers {
        bool constant = false, isStatic = false, uniform = false, rowMajor = false, input = false, output = false;
    };

    const Token& current() const { return *at_; }
    const Token& ahead(size_t by) const { return at_ + by < end_ ? at_[by] : end_[-1]; }
    bool is(Mark mark) const { return at_->is(mark); }
    bool isWord(Name word) const { return at_->is(Mark::Name) && at_->name == word; }
    void advance() {
        if (at_ + 1 < end_) ++at_;
    }
    bool accept(Mark mark);
    bool acceptWord(Name word);
    void expect(Mark mark, const char* where);
    Name expectName(const char* what);
    [[noreturn]] void fail(const std::string& text) { messages_.error(current().place, text); }
    std::string describeToken() const;
    void skipBraces();

    Meaning& meaning(Name name);
    void declare(Variable* variable);
    void declareType(Name name, const Type* type);
    void openBlock() { ++depth_; }
    void closeBlock();

    void declaration();
    void typeName();  // after `typedef`
    Qualifiers qualifiers();
    const Type* type(uint8_t* samplerType = nullptr);
    const Type* findType() const;
    const Type* structure();
    const Type* lengths(const Type* type);
    void annotations(Semantic& semantic, int* registerIndex);
    void function(const Type* result, Name name, Place place);
    Variable* parameter();
    Variable* variable(const Type* type, const Qualifiers& qualifiers, Storage storage, uint8_t samplerType);
    Expression* initial(Variable& variable);
    void list(std::vector<Expression*>& values);

    Statement* statement();
    Statement* block();
    Statement* scoped();
    Statement* locals();
    Statement* loop(Name kind, bool keep);
    Statement* choice();
    bool startsDeclaration() const;
    Statement* make(StatementKind kind, Place place);

    Expression* expression();  // with commas
    Expression* assignment();
    Expression* conditional();
    Expression* binary(int lowest);
    Expression* unary();
    Expression* postfix();
    Expression* primary();
    Expression* named();
    std::vector<Expression*> arguments();

    struct Nesting {
        explicit Nesting(Parser& parser);
        ~Nesting() { --parser.nesting_; }
        Parser& parser;
    };

    const Token* at_;
    const Token* end_;
    Arena& arena_;
    Names& names_;
    Messages& messages_;
    Expressions make_;
    Syntax syntax_;
    std::string_view profile_;
    bool rowMajor_;
    std::vector<Meaning> meanings_;
    std::vector<Hidden> hidden_;
    std::vector<HiddenType> hiddenTypes_;
    uint32_t depth_ = 0;
    int nesting_ = 0;
    const Type* result_ = nullptr;  // of the function that is read
};

}  // namespace shader::hlsl
