#pragma once

#include <string>

#include "shader/hlsl/arena.h"
#include "shader/hlsl/types.h"

namespace shader::hlsl {

struct Function;
struct Intrinsic;
struct Expression;

constexpr uint32_t noSlot = UINT32_MAX;

enum class Storage : uint8_t { Local, Parameter, Uniform, Static };

struct Variable {
    Name name = 0;
    Place place;
    const Type* type = nullptr;
    Storage storage = Storage::Local;
    bool constant = false;
    bool rowMajor = false;
    bool input = true;  // of a parameter
    bool output = false;
    bool loopCounter = false;  // may be declared again beside its loop
    bool used = false;
    bool written = false;
    bool uniform = false;     // a parameter that is a constant where the function is the entry
    uint8_t samplerType = 0;  // D3DXPARAMETER_TYPE as declared
    Expression* initial = nullptr;
    Semantic semantic;
    int registerIndex = -1;      // that the author asks for
    Variable* source = nullptr;  // the constant that a global starts with when the shader writes to it
    uint32_t slot = noSlot;      // where its numbers are, or a uniform's number; set while code is made
};

enum class Operation : uint8_t {
    Add,
    Subtract,
    Multiply,
    Divide,
    Remainder,
    Less,
    Greater,
    LessEqual,
    GreaterEqual,
    Equal,
    NotEqual,
    And,
    Or,
    // of known integers only
    LeftShift,
    RightShift,
    BitAnd,
    BitOr,
    BitXor,
};

enum class ExpressionKind : uint8_t {
    Literal,
    Variable,
    Member,   // component `offset` on of a
    Element,  // a[b]
    Swizzle,  // `components` of a
    Convert,  // a to the expression's type
    Negate,
    Not,
    Binary,       // a `operation` b, both of one shape
    Product,      // of matrices and vectors
    Assign,       // a = b
    Update,       // a `operation`= b
    Step,         // ++a, or with `postfix` a++; --a when `operation` is Subtract
    Conditional,  // a ? b : c
    Construct,    // the arguments' numbers in a row
    Call,
    CallIntrinsic,
    Sequence,  // a, b
};

// An expression with its type. Conversions are explicit: whoever makes code never needs to look at two types.
struct Expression {
    ExpressionKind kind;
    Operation operation = Operation::Add;
    bool postfix = false;
    bool target = false;  // can be assigned to
    uint16_t depth = 1;   // of the tree below
    Place place;
    const Type* type;
    Expression* a = nullptr;
    Expression* b = nullptr;
    Expression* c = nullptr;
    double number = 0;
    uint32_t offset = 0;
    uint8_t components[4] = {};
    Variable* variable = nullptr;
    Function* function = nullptr;
    const Intrinsic* intrinsic = nullptr;
    List<Expression*> arguments{};
};

enum class StatementKind : uint8_t {
    Expression,
    Declare,
    Declarations,
    Block,
    If,
    Loop,
    Switch,
    Case,
    Return,
    Break,
    Continue,
    Discard
};

struct Statement {
    StatementKind kind;
    Place place;
    Expression* expression = nullptr;  // also the condition; null for `default`
    Variable* variable = nullptr;
    List<Statement*> parts;      // of a block; the cases of a switch
    Statement* first = nullptr;  // a loop's start
    Statement* body = nullptr;
    Statement* other = nullptr;  // else
    Expression* step = nullptr;  // after each turn
    bool testsLast = false;      // do while
    bool keep = false;           // [loop]: the author does not want it unrolled
};

struct Function {
    Name name;
    Place place;
    const Type* result;
    List<Variable*> parameters;
    Semantic semantic;
    Statement* body;
    Function* next;       // another of this name
    bool active = false;  // its code is being made
};

struct Syntax {
    std::vector<Variable*> globals;  // in the order of the text
    std::vector<Function*> functions;

    Function* find(Name name) const;  // the last one defined
};

std::string print(const Syntax& syntax, const Names& names);

}  // namespace shader::hlsl
