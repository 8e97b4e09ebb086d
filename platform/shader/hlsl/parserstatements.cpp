/*
 * Reads the statements inside function bodies into a tree of arena-held Statement nodes. Control
 * enters at statement(), which looks at the next token and hands over to block(), locals(), loop()
 * or choice(); these call back into it for the statements they hold. They share the token
 * position, the block depth that decides how long a name is known, and result_, which has to be
 * the type of the function being read before its body is. Values are left to the expression
 * methods, and make_ turns them into conditions or converts them to the type needed.
 */
#include "shader/hlsl/parser.h"
#include "shader/hlsl/words.h"

namespace shader::hlsl {

// The caller hands in the place because it has often moved past the statement's first token by the
// time it makes the node.
Statement* Parser::make(StatementKind kind, Place place) {
    Statement* const statement = arena_.make<Statement>();
    statement->kind = kind;
    statement->place = place;
    return statement;
}

// Opens its depth after the brace and closes it once the last part is read, so names declared
// inside end here. The parts gather in a local vector and are then copied into the arena, where
// the statement lives on.
Statement* Parser::block() {
    Statement* const block = make(StatementKind::Block, current().place);
    expect(Mark::LeftBrace, "here");
    openBlock();
    std::vector<Statement*> parts;
    while (!accept(Mark::RightBrace)) {
        // Without this test a missing brace would leave the loop waiting at the end token, which
        // advance() doesn't pass. The message points at the opening brace.
        if (is(Mark::End)) messages_.error(block->place, "the block that begins here has no end");
        // An empty statement gives null and is dropped, so `{ ; x = 1; }` has one part.
        if (Statement* const part = statement()) parts.push_back(part);
    }
    closeBlock();
    block->parts = copyList(arena_, parts);
    return block;
}

// A statement that belongs to another: what it declares ends with it.
Statement* Parser::scoped() {
    // The depth is needed even without braces: in `if (a) float b = 1;` the name b ends with the
    // body.
    openBlock();
    Statement* const body = statement();
    closeBlock();
    return body;
}

// Only looks and takes no token. `float2 a` begins a declaration, while `float2(1, 2)` is read as
// an expression.
bool Parser::startsDeclaration() const {
    if (!is(Mark::Name)) return false;
    const Name name = current().name;
    // This relies on the order of the constants in Word: each one from Const to Typedef has to be
    // able to begin a declaration.
    if (name >= Word::Const && name <= Word::Typedef) return true;
    // A type and "(" is a value.
    return findType() && !ahead(1).is(Mark::LeftParen);
}

// Null for an empty statement.
Statement* Parser::statement() {
    // Its destructor lowers nesting_ again on whichever way the method is left.
    const Nesting nesting(*this);
    bool keep = false;
    while (accept(Mark::LeftBracket)) {  // [unroll], [flatten]: this compiler decides by itself, but for [loop]
        // Only the first word after '[' is compared, and one match holds across further brackets.
        // Only loop() receives the result; for other statements it is lost.
        keep = keep || isWord(Word::Loop);
        while (!accept(Mark::RightBracket)) {
            if (is(Mark::End)) fail("a ']' is missing");
            advance();
        }
    }
    if (accept(Mark::Semicolon)) return nullptr;
    if (is(Mark::LeftBrace)) return block();
    if (startsDeclaration()) return locals();
    const Place place = current().place;
    const Name word = is(Mark::Name) ? current().name : Name(Word::None);
    switch (word) {
        case Word::If: {
            advance();
            Statement* const result = make(StatementKind::If, place);
            expect(Mark::LeftParen, "after 'if'");
            result->expression = make_.condition(expression());
            expect(Mark::RightParen, "after the condition");
            result->body = scoped();
            // An inner `if` takes a following `else` before the outer one gets here, so `else`
            // belongs to the nearest `if`.
            if (acceptWord(Word::Else)) result->other = scoped();
            return result;
        }
        case Word::For:
        case Word::While:
        case Word::Do: return loop(word, keep);
        case Word::Switch: return choice();
        case Word::Return: {
            advance();
            Statement* const result = make(StatementKind::Return, place);
            if (!is(Mark::Semicolon)) {
                // Types are compared by address, so void has to be the one voidType object.
                if (result_ == &voidType) fail("this function returns nothing");
                result->expression = make_.convert(expression(), result_);
            } else if (result_ != &voidType) {
                fail("this function returns " + make_.quoted(result_));
            }
            expect(Mark::Semicolon, "after the value");
            return result;
        }
        case Word::Break:
        case Word::Continue:
        case Word::Discard: {
            advance();
            expect(Mark::Semicolon, "here");
            return make(word == Word::Break      ? StatementKind::Break
                        : word == Word::Continue ? StatementKind::Continue
                                                 : StatementKind::Discard,
                        place);
        }
        default: break;
    }
    Statement* const result = make(StatementKind::Expression, place);
    result->expression = expression();
    expect(Mark::Semicolon, "after the statement");
    return result;
}

Statement* Parser::locals() {
    const Place place = current().place;
    if (acceptWord(Word::Typedef)) {
        typeName();
        return make(StatementKind::Declarations, place);
    }
    const Qualifiers before = qualifiers();
    uint8_t samplerType = 0;
    const Type* const base = type(&samplerType);
    std::vector<Statement*> parts;
    // A lone type such as `struct S { ... };` ends here and gives a Declarations statement without
    // parts.
    if (!accept(Mark::Semicolon)) {
        do {
            Statement* const part = make(StatementKind::Declare, current().place);
            // A static local is a global that only this function can name, unless nobody can change it.
            const bool global = before.isStatic && !before.constant;
            part->variable = variable(base, before, global ? Storage::Static : Storage::Local, samplerType);
            if (global) {
                syntax_.globals.push_back(part->variable);
            } else {
                parts.push_back(part);
            }
        } while (accept(Mark::Comma));
        expect(Mark::Semicolon, "after the declaration");
    }
    // `float a;` gives the Declare itself, `float a, b;` a Declarations with two parts, and
    // `static int n;` one with none, as n went to the globals. loop() depends on these shapes to
    // find its counters.
    if (parts.size() == 1) return parts[0];
    Statement* const all = make(StatementKind::Declarations, place);
    all->parts = copyList(arena_, parts);
    return all;
}

Statement* Parser::loop(Name kind, bool keep) {
    Statement* const loop = make(StatementKind::Loop, current().place);
    loop->keep = keep;
    advance();
    if (kind == Word::Do) {
        loop->testsLast = true;
        loop->body = scoped();
        // The body of a `do` is read before its condition, so both kinds can share the parenthesis
        // that follows.
        if (!acceptWord(Word::While)) fail("expected 'while', found " + describeToken());
    }
    expect(Mark::LeftParen, "after the loop's word");
    if (kind == Word::For) {
        // No depth is opened here, so a counter belongs to the block around the loop. locals()
        // takes the semicolon itself; the other branch has to ask for it.
        if (startsDeclaration()) {
            loop->first = locals();
            if (loop->first->variable) loop->first->variable->loopCounter = true;
            for (const Statement* part : loop->first->parts) part->variable->loopCounter = true;
        } else if (!accept(Mark::Semicolon)) {
            loop->first = make(StatementKind::Expression, current().place);
            loop->first->expression = expression();
            expect(Mark::Semicolon, "after the loop's start");
        }
        // Each of the three parts may be missing: `for (;;)` sets neither first, expression nor
        // step.
        if (!is(Mark::Semicolon)) loop->expression = make_.condition(expression());
        expect(Mark::Semicolon, "after the loop's condition");
        if (!is(Mark::RightParen)) loop->step = expression();
    } else {
        loop->expression = make_.condition(expression());
    }
    expect(Mark::RightParen, "after the condition");
    if (kind == Word::Do) {
        expect(Mark::Semicolon, "after the loop");
    } else {
        loop->body = scoped();
    }
    return loop;
}

Statement* Parser::choice() {
    Statement* const result = make(StatementKind::Switch, current().place);
    advance();
    expect(Mark::LeftParen, "after 'switch'");
    const Type* const number = vectorType(Base::Int, 1);
    result->expression = make_.convert(expression(), number);
    expect(Mark::RightParen, "after the value");
    expect(Mark::LeftBrace, "here");
    std::vector<Statement*> parts;
    while (!accept(Mark::RightBrace)) {
        // Each label becomes a part of its own: `case 1: case 2: x = 1;` gives two, the first with
        // an empty block as its body.
        Statement* const label = make(StatementKind::Case, current().place);
        if (acceptWord(Word::Case)) {
            // conditional() reads no comma or assignment, and takes a ':' only to match its own
            // '?', so the label's colon is left for the test below.
            label->expression = make_.convert(conditional(), number);
        } else if (!acceptWord(Word::Default)) {
            fail("expected 'case' or 'default', found " + describeToken());
        }
        expect(Mark::Colon, "after the case");
        parts.push_back(label);
        Statement* const body = make(StatementKind::Block, current().place);
        std::vector<Statement*> statements;
        openBlock();
        // The next label or the closing brace ends the body but isn't taken, as the outer loop has
        // to see it. Labels of an inner switch are used up by its own choice().
        while (!isWord(Word::Case) && !isWord(Word::Default) && !is(Mark::RightBrace)) {
            if (is(Mark::End)) fail("a '}' is missing");
            statements.push_back(statement());
        }
        closeBlock();
        body->parts = copyList(arena_, statements);
        label->body = body;
    }
    result->parts = copyList(arena_, parts);
    return result;
}

}  // namespace shader::hlsl
