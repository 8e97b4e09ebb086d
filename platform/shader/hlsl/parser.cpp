/*
 * Turns tokens into a syntax tree by recursive descent: parse reads declarations up to the end,
 * and globals and functions go into syntax_, while types just become meanings of names.
 * Expressions go down from expression through assignment, conditional, binary and unary to
 * primary, and make_ builds their nodes. meanings_ holds what a name stands for at the moment;
 * declare and declareType note what they hide, and closeBlock brings it back, so it has to follow
 * each openBlock. Variables, functions and types are made in the arena, so they don't depend on
 * the parser's local lists.
 */
#include "shader/hlsl/parser.h"

#include <algorithm>
#include <charconv>

#include <d3dx9.h>

#include "shader/hlsl/intrinsics.h"
#include "shader/hlsl/lexer.h"
#include "shader/hlsl/operators.h"
#include "shader/hlsl/words.h"

namespace shader::hlsl {

namespace {

// Bounds the length of an array and the size of arrays and structs, and of arrays whose length
// comes from their start value.
constexpr uint32_t largestVariable = 1 << 16;

// In the order of the words from Sampler on.
constexpr uint8_t samplerTypes[] = {D3DXPT_SAMPLER, D3DXPT_SAMPLER1D, D3DXPT_SAMPLER2D, D3DXPT_SAMPLER3D,
                                    D3DXPT_SAMPLERCUBE};

// An assigning mark has the same operation as its plain one, so "a += b" and "a + b" both find
// Add.
constexpr struct {
    Mark mark;
    Operation operation;
} operations[] = {
    {Mark::Plus, Operation::Add},
    {Mark::Minus, Operation::Subtract},
    {Mark::Star, Operation::Multiply},
    {Mark::Slash, Operation::Divide},
    {Mark::Percent, Operation::Remainder},
    {Mark::Less, Operation::Less},
    {Mark::Greater, Operation::Greater},
    {Mark::LessEqual, Operation::LessEqual},
    {Mark::GreaterEqual, Operation::GreaterEqual},
    {Mark::Equal, Operation::Equal},
    {Mark::NotEqual, Operation::NotEqual},
    {Mark::And, Operation::And},
    {Mark::Or, Operation::Or},
    {Mark::LeftShift, Operation::LeftShift},
    {Mark::RightShift, Operation::RightShift},
    {Mark::Ampersand, Operation::BitAnd},
    {Mark::Bar, Operation::BitOr},
    {Mark::Caret, Operation::BitXor},
    {Mark::AddAssign, Operation::Add},
    {Mark::SubtractAssign, Operation::Subtract},
    {Mark::MultiplyAssign, Operation::Multiply},
    {Mark::DivideAssign, Operation::Divide},
    {Mark::RemainderAssign, Operation::Remainder},
    {Mark::LeftShiftAssign, Operation::LeftShift},
    {Mark::RightShiftAssign, Operation::RightShift},
    {Mark::AndAssign, Operation::BitAnd},
    {Mark::OrAssign, Operation::BitOr},
    {Mark::XorAssign, Operation::BitXor},
};

// The row is taken without a check, so a mark that has a precedence or passes isUpdate must have
// one in the table.
Operation operationOf(Mark mark) {
    return std::ranges::find(operations, mark, [](const auto& row) { return row.mark; })->operation;
}

// Relies on the order of the marks: AddAssign to XorAssign stand in one run, and the two shifts
// stand apart from it.
bool isUpdate(Mark mark) {
    return (mark >= Mark::AddAssign && mark <= Mark::XorAssign) || mark == Mark::LeftShiftAssign ||
           mark == Mark::RightShiftAssign;
}

}  // namespace

// Counts how deep the recursion is and stops the text before the stack runs out. A pair of
// parentheses costs two levels, one in assignment and one in unary, so the limit is reached with
// about a hundred of them.
Parser::Nesting::Nesting(Parser& parser) : parser(parser) {
    constexpr int deepest = 200;  // of expressions and statements; each level takes some of the stack
    if (++parser.nesting_ > deepest) parser.fail("the text is nested too deeply here");
}

// Keeps pointers into `tokens`, so the list must live as long as the parser, and it must end with
// Mark::End, where parse stops. The 64 spare meanings leave room for names that are added while
// reading, as annotations does.
Parser::Parser(const std::vector<Token>& tokens, Arena& arena, Names& names, Messages& messages,
               std::string_view profile, bool rowMajor)
    : at_(tokens.data()),
      end_(tokens.data() + tokens.size()),
      arena_(arena),
      names_(names),
      messages_(messages),
      make_(arena, names, messages),
      profile_(profile),
      rowMajor_(rowMajor),
      meanings_(names.count() + 64) {
    // Older spellings; texts may give these names a meaning of their own.
    meanings_[Word::SmallDword].type = meanings_[Word::Dword].type = vectorType(Base::Int, 1);
    meanings_[Word::CapitalVector].type = vectorType(Base::Float, 4);
    meanings_[Word::CapitalMatrix].type = numericType(Base::Float, 4, 4);
}

Syntax Parser::parse() {
    while (!is(Mark::End)) declaration();
    // The tree is moved out, so a parser is good for one call.
    return std::move(syntax_);
}

// Tokens

bool Parser::accept(Mark mark) {
    if (!is(mark)) return false;
    advance();
    return true;
}

bool Parser::acceptWord(Name word) {
    if (!isWord(word)) return false;
    advance();
    return true;
}

std::string Parser::describeToken() const {
    const Token& token = current();
    if (token.is(Mark::End)) return "the end of the text";
    if (token.is(Mark::Name)) return make_.quoted(token.name);
    if (token.is(Mark::String)) return "a string";
    if (token.is(Mark::Unknown)) {
        const char c = static_cast<char>(token.integer);
        // Shows printable characters alone. Where char is signed, bytes from 128 on are negative
        // and fail the first test; elsewhere they fail the second.
        return c > ' ' && c < 127 ? std::string("'") + c + "'" : "a character that has no meaning here";
    }
    const std::string_view mark = spelling(token.mark);
    return mark.empty() ? "a number" : "'" + std::string(mark) + "'";
}

void Parser::expect(Mark mark, const char* where) {
    if (accept(mark)) return;
    fail("expected '" + std::string(spelling(mark)) + "' " + where + ", found " + describeToken());
}

Name Parser::expectName(const char* what) {
    // Words before Technique are reserved; from there on the text may use a word as a name. The
    // function named draws the same line.
    if (!is(Mark::Name) || current().name < Word::Technique) {
        fail(std::string("expected ") + what + ", found " + describeToken());
    }
    const Name name = current().name;
    advance();
    return name;
}

// Expects to stand at the '{' and ends behind its partner. In "{ a { b } }" the count goes 1, 2,
// 1, 0, and the advance of the last round takes the closing brace.
void Parser::skipBraces() {
    expect(Mark::LeftBrace, "here");
    for (int open = 1; open > 0; advance()) {
        if (is(Mark::End)) fail("a '}' is missing");
        open += is(Mark::LeftBrace) - is(Mark::RightBrace);
    }
}

// Names

Parser::Meaning& Parser::meaning(Name name) {
    // Names can be added after the table was made, so it grows on demand. That can move the table,
    // so a reference from here is good until the next call of meaning.
    if (name >= meanings_.size()) meanings_.resize(names_.count() + 64);
    return meanings_[name];
}

void Parser::declare(Variable* variable) {
    Meaning& known = meaning(variable->name);
    // Loops in one block may declare the same counter one after the other, so a second declaration
    // at the same depth passes if the first was a loop counter.
    if (known.variable && known.depth == depth_ && !known.variable->loopCounter) {
        messages_.error(variable->place, make_.quoted(variable->name) + " is declared twice");
    }
    // Remembers what the name meant outside, variable and depth, for closeBlock. At depth 0
    // nothing is ever restored, so nothing is kept.
    if (depth_) hidden_.push_back({variable->name, known.variable, known.depth});
    known.variable = variable;
    known.depth = depth_;
}

void Parser::declareType(Name name, const Type* type) {
    Meaning& known = meaning(name);
    // Keeps the depth of the block itself, where hidden_ keeps the depth of the old variable: a
    // Meaning has no depth for its type that closeBlock could compare.
    if (depth_) hiddenTypes_.push_back({name, known.type, depth_});
    known.type = type;
}

void Parser::closeBlock() {
    for (; !hiddenTypes_.empty() && hiddenTypes_.back().within == depth_; hiddenTypes_.pop_back())
        meanings_[hiddenTypes_.back().name].type = hiddenTypes_.back().type;
    // The newest entry belongs to this block if its name now has this depth. Going backwards
    // matters when a name was declared twice in the block: the oldest entry is restored last and
    // wins. With x from depth 0 declared again at depth 2, closing depth 2 gives x its old
    // variable and depth 0.
    while (!hidden_.empty() && meanings_[hidden_.back().name].depth == depth_) {
        const Hidden& hidden = hidden_.back();
        meanings_[hidden.name].variable = hidden.variable;
        meanings_[hidden.name].depth = hidden.depth;
        hidden_.pop_back();
    }
    --depth_;
}

// Declarations

void Parser::declaration() {
    if (accept(Mark::Semicolon)) return;
    // An effect file's techniques and compiled shaders are no business of the shader compiler.
    if (is(Mark::Name) && current().name >= Word::VertexShader && current().name <= Word::SmallPixelShader) {
        while (!accept(Mark::Semicolon)) {
            if (is(Mark::End)) fail("a ';' is missing");
            // A block in braces is skipped as one, because a ';' within it doesn't end the
            // declaration.
            if (is(Mark::LeftBrace)) {
                skipBraces();
            } else {
                advance();
            }
        }
        return;
    }
    // A technique is read past and leaves nothing in syntax_; its name is optional.
    if (acceptWord(Word::Technique) || acceptWord(Word::CapitalTechnique)) {
        if (is(Mark::Name)) advance();
        if (is(Mark::Less)) {
            while (!is(Mark::Greater) && !is(Mark::End)) advance();
            advance();
        }
        skipBraces();
        return;
    }
    if (acceptWord(Word::Typedef)) return typeName();
    const Qualifiers before = qualifiers();
    uint8_t samplerType = 0;
    const Type* const base = type(&samplerType);
    if (accept(Mark::Semicolon)) return;  // a struct alone
    const Place place = current().place;
    // A name alone could begin a variable or a function; the '(' behind it decides.
    if (is(Mark::Name) && ahead(1).is(Mark::LeftParen)) {
        const Name name = expectName("a name");
        function(base, name, place);
        return;
    }
    // A global without "static" is a uniform, even if it is "const".
    const Storage storage = before.isStatic ? Storage::Static : Storage::Uniform;
    do {
        // The names of one declaration share `base`, but each reads its own lengths: in "float a,
        // b[2];" just b is an array.
        Variable* const global = variable(base, before, storage, samplerType);
        syntax_.globals.push_back(global);
    } while (accept(Mark::Comma));
    expect(Mark::Semicolon, "after the declaration");
}

void Parser::typeName() {
    qualifiers();
    const Type* const base = type();
    const Name name = expectName("the new type's name");
    // Lengths stand behind the new name, as in "typedef float Row[3];", so they are read after it
    // and before the type is declared.
    declareType(name, lengths(base));
    expect(Mark::Semicolon, "after the type's name");
}

// Takes the words in whatever order they come and stops at the first that is no qualifier, without
// consuming it. Of "row_major" and "column_major" the last one counts; without either, the
// parser's setting does.
Parser::Qualifiers Parser::qualifiers() {
    Qualifiers found;
    found.rowMajor = rowMajor_;
    for (; is(Mark::Name); advance()) {
        switch (current().name) {
            case Word::Const: found.constant = true; break;
            case Word::Static: found.isStatic = true; break;
            case Word::Uniform: found.uniform = true; break;
            case Word::RowMajor: found.rowMajor = true; break;
            case Word::ColumnMajor: found.rowMajor = false; break;
            case Word::In: found.input = true; break;
            case Word::Out: found.output = true; break;
            case Word::InOut: found.input = found.output = true; break;
            case Word::Extern:
            case Word::Volatile:
            case Word::Shared:
            case Word::Inline:
            case Word::NoInterpolation:
            case Word::Precise:
            // These are accepted without effect, so "unsigned int" reads as "int".
            case Word::Unsigned: break;
            default: return found;
        }
    }
    return found;
}

// The type that the current name stands for, or null.
const Type* Parser::findType() const {
    if (!is(Mark::Name)) return nullptr;
    // Nothing is consumed here, so unary and named can ask before they decide. The ranges rely on
    // the order of the words.
    const Name name = current().name;
    if (const Type* const numeric = findNumericType(name)) return numeric;
    if (name >= Word::Sampler && name <= Word::SamplerCube) return &samplerType;
    if ((name >= Word::Texture && name <= Word::TextureCube) || name == Word::CapitalTexture) return &textureType;
    if (name == Word::Void) return &voidType;
    if (name == Word::String) return &stringType;
    if (name == Word::Vector) return vectorType(Base::Float, 4);
    if (name == Word::Matrix) return numericType(Base::Float, 4, 4);
    // A variable hides a type of the same name. The bounds are checked because this method is
    // const and can't let the table grow as meaning does.
    return name < meanings_.size() && !meanings_[name].variable ? meanings_[name].type : nullptr;
}

const Type* Parser::type(uint8_t* samplerType) {
    if (acceptWord(Word::Struct)) return structure();
    const Type* found = findType();
    if (!found) fail("expected a type, found " + describeToken());
    const Name name = current().name;
    advance();
    // The last test keeps the name of a typedef for a sampler from being used as an index into
    // samplerTypes.
    if (found->isSampler() && samplerType && name <= Word::SamplerCube) {
        *samplerType = samplerTypes[name - Word::Sampler];
    }
    // Without '<', findType has already given the default of four floats or 4 by 4. "matrix<float,
    // 3, 4>" reads two sizes, "vector<float, 3>" one, and then the second size stays 1 and unused.
    if ((name == Word::Vector || name == Word::Matrix) && accept(Mark::Less)) {
        const Type* const base = type();
        uint32_t sizes[2] = {0, 1};
        for (uint32_t i = 0; i < (name == Word::Matrix ? 2 : 1); ++i) {
            expect(Mark::Comma, "in the type");
            if (!is(Mark::Integer) || current().integer < 1 || current().integer > 4) fail("expected a size of 1 to 4");
            sizes[i] = current().integer;
            advance();
        }
        expect(Mark::Greater, "after the type's size");
        if (!base->isScalar()) fail("a vector is made of numbers");
        found = name == Word::Matrix ? numericType(base->base, sizes[0], sizes[1]) : vectorType(base->base, sizes[0]);
    }
    return found;
}

const Type* Parser::structure() {
    const Name name = is(Mark::Name) ? expectName("the struct's name") : Name(Word::None);
    if (!is(Mark::LeftBrace)) {  // "struct X" where X is known
        if (meaning(name).type) return meaning(name).type;
        fail("expected '{' after the struct's name, found " + describeToken());
    }
    advance();
    std::vector<Member> members;
    uint32_t size = 0;
    while (!accept(Mark::RightBrace)) {
        const Qualifiers before = qualifiers();
        const Type* const base = type();
        do {
            const Place place = current().place;
            // The member's offset is the size so far, without gaps: members of sizes 3 and 1 get
            // offsets 0 and 3, and the struct has size 4.
            Member member{expectName("a member's name"), lengths(base), size, {}, before.rowMajor, place};
            annotations(member.semantic, nullptr);
            if (!member.type->hasValue()) messages_.error(place, "a member needs a type with a value");
            if (std::ranges::find(members, member.name, &Member::name) != members.end()) {
                messages_.error(place, make_.quoted(member.name) + " is declared twice");
            }
            size += member.type->size;
            if (size > largestVariable) messages_.error(place, "the struct is too large");
            members.push_back(member);
        } while (accept(Mark::Comma));
        expect(Mark::Semicolon, "after the member");
    }
    // The list is copied into the arena, since `members` ends with this call while the type lives
    // on.
    Struct* const structure = arena_.make<Struct>(name, copyList(arena_, members));
    const Type* const result =
        arena_.make<Type>(Base::Struct, uint8_t(0), uint8_t(0), size, nullptr, static_cast<const Struct*>(structure));
    // The name gets its meaning after the members are read, so a struct can't contain itself.
    if (name) declareType(name, result);
    return result;
}

const Type* Parser::lengths(const Type* type) {
    std::vector<uint32_t> counts;
    while (accept(Mark::LeftBracket)) {
        if (accept(Mark::RightBracket)) {  // its start value tells the length
            // Stands for an open length. The array then has size 0 until initial counts the
            // values.
            counts.push_back(0);
            continue;
        }
        const Place place = current().place;
        const std::optional<double> count = Expressions::known(conditional());
        expect(Mark::RightBracket, "after the array's length");
        // The order of the tests matters: the conversion to an integer is defined just for values
        // in its range, so the range comes first. 2.5 passes it and then fails, as it converts to
        // 2.
        if (!count || *count < 1 || *count > largestVariable || *count != static_cast<uint32_t>(*count)) {
            messages_.error(place, "an array's length must be a known whole number above 0");
        }
        counts.push_back(static_cast<uint32_t>(*count));
    }
    // Builds from the last length to the first: "float a[2][3]" gives an array of 3 with size 3,
    // then 2 of those with size 6.
    for (size_t i = counts.size(); i-- > 0;) {
        // Computed in 64 bits, since 65536 * 65536 is 2^32 and would become 0 in 32.
        if (static_cast<uint64_t>(type->size) * counts[i] > largestVariable) fail("the array is too large");
        // An open length gives size 0, which is fine for the outermost array, as nothing is built
        // from it. "[][3]" passes and "[2][]" fails here.
        if (type->size == 0) fail("an array needs elements with a value, and only its first length may be missing");
        type = arena_.make<Type>(type->base, type->rows, type->columns, type->size * counts[i], type, type->structure);
    }
    return type;
}

// What follows a name: ": SEMANTIC", ": register(c0)", "< annotations >".
void Parser::annotations(Semantic& semantic, int* registerIndex) {
    while (accept(Mark::Colon)) {
        if (!is(Mark::Name)) fail("expected a semantic, found " + describeToken());
        std::string_view text = names_.text(current().name);
        const Name word = current().name;
        advance();
        if (word != Word::Register) {
            // "TEXCOORD0_centroid": where in a pixel that edges cut the value is taken makes no difference here.
            for (const std::string_view ending : {"_centroid", "_CENTROID"}) {
                if (text.ends_with(ending)) text.remove_suffix(ending.size());
            }
            // Splits the number off the end: "TEXCOORD12" becomes TEXCOORD with index 12.
            size_t length = text.size();
            while (length > 0 && text[length - 1] >= '0' && text[length - 1] <= '9') --length;
            std::string upper(text.substr(0, length));
            // Semantics are stored in capitals, so texts can write them in either case.
            for (char& c : upper) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
            semantic.name = names_.intern(upper);
            semantic.index = 0;
            // Without digits from_chars leaves its target alone, so the 0 from the line before
            // stands.
            std::from_chars(text.data() + length, text.data() + text.size(), semantic.index);
            continue;
        }
        expect(Mark::LeftParen, "after 'register'");
        bool meant = true;
        if (is(Mark::Name) && ahead(1).is(Mark::Comma)) {  // "ps" or "ps_3_0": for these alone
            // "register(ps, c0)" counts for the profile "ps_3_0", which starts with "ps", but not
            // for a "vs" profile. There the register is still read and checked, just not stored.
            meant = profile_.starts_with(names_.text(current().name));
            at_ += 2;
        }
        if (!is(Mark::Name)) fail("expected a register, found " + describeToken());
        const std::string_view name = names_.text(current().name);
        int index = -1;
        // Skips the letter and wants digits up to the end: "c12" gives 12, while "c" and "c1x"
        // fail.
        const auto [end, fault] = std::from_chars(name.data() + 1, name.data() + name.size(), index);
        if (fault != std::errc() || end != name.data() + name.size() || index > 10000)
            fail("there is no such register");
        // Struct members and functions pass null, as they have no register to keep.
        if (registerIndex && meant) *registerIndex = index;
        advance();
        expect(Mark::RightParen, "after the register");
    }
    if (accept(Mark::Less)) {  // notes for tools
        // A string is one token, so a '>' inside it doesn't end the notes.
        while (!accept(Mark::Greater)) {
            if (is(Mark::End)) fail("a '>' is missing");
            advance();
        }
    }
}

Variable* Parser::variable(const Type* type, const Qualifiers& qualifiers, Storage storage, uint8_t samplerType) {
    Variable* const variable = arena_.make<Variable>();
    variable->place = current().place;
    variable->name = expectName("a name");
    variable->type = lengths(type);
    variable->constant = qualifiers.constant;
    variable->rowMajor = qualifiers.rowMajor;
    variable->storage = storage;
    variable->samplerType = samplerType;
    annotations(variable->semantic, &variable->registerIndex);
    // The types are compared by address. That works through a typedef too, since lengths gives
    // back the same object when there are no brackets. Start values of these types are read past,
    // be it a block or a single token.
    if (type->isSampler() || type == &textureType || type == &stringType) {
        if (accept(Mark::Assign)) {
            if (acceptWord(Word::SamplerState) || is(Mark::LeftBrace)) {
                skipBraces();
            } else {
                advance();
            }
        }
    } else if (accept(Mark::Assign)) {
        variable->initial = initial(*variable);
    } else if (!variable->type->hasValue()) {
        messages_.error(variable->place, make_.quoted(variable->name) + " has a type without a value");
    }
    // Comes after the start value, so in "int x = x;" the second x is still the one from outside.
    declare(variable);
    return variable;
}

// Reads what follows '='. May change the variable's type, because an open array gets its length
// from the values.
Expression* Parser::initial(Variable& variable) {
    const Place place = current().place;
    Expression* value = nullptr;
    if (!is(Mark::LeftBrace)) {
        value = make_.convert(assignment(), variable.type);
    } else {
        std::vector<Expression*> values;
        list(values);
        if (variable.type->size == 0 && variable.type->element) {
            // Adds up sizes and not values, as a value can be a vector. For elements of size 2,
            // values of total size 6 make three elements, and a total of 5 is an error.
            uint32_t size = 0;
            for (const Expression* part : values) size += part->type->size;
            const Type* const element = variable.type->element;
            if (size == 0 || size % element->size || size > largestVariable) {
                messages_.error(place, "these numbers make no whole elements");
            }
            variable.type =
                arena_.make<Type>(element->base, element->rows, element->columns, size, element, element->structure);
        }
        value = make_.construct(variable.type, values, place);
    }
    // A const scalar with a known value keeps just that value, as a literal of its own base type.
    if (variable.type->isScalar() && variable.constant) {
        if (const std::optional<double> known = Expressions::known(value)) {
            value = make_.literal(variable.type->base, *known, place);
        }
    }
    return value;
}

// Inner braces only help the reader.
void Parser::list(std::vector<Expression*>& values) {
    // The list calls itself for inner braces without passing through assignment, so it must count
    // its own depth.
    const Nesting nesting(*this);
    expect(Mark::LeftBrace, "here");
    while (!accept(Mark::RightBrace)) {
        if (is(Mark::LeftBrace)) {
            list(values);
        } else {
            values.push_back(assignment());
        }
        // After the comma the loop looks for '}' again, so a comma at the end is accepted: "{1,
        // {2, 3}, }" gives 1, 2, 3.
        if (!is(Mark::RightBrace)) expect(Mark::Comma, "between values");
    }
}

Variable* Parser::parameter() {
    const Qualifiers before = qualifiers();
    uint8_t samplerType = 0;
    const Type* const base = type(&samplerType);
    Variable* const variable = arena_.make<Variable>();
    variable->place = current().place;
    // The name may be missing, as in an announcement "float f(float);". It then stays empty, and
    // function declares no variable for it.
    if (is(Mark::Name)) variable->name = expectName("the parameter's name");
    variable->type = lengths(base);
    variable->storage = Storage::Parameter;
    variable->uniform = before.uniform;
    variable->constant = before.constant;
    variable->rowMajor = before.rowMajor;
    variable->samplerType = samplerType;
    // Without a direction a parameter is an input. "out" alone makes it an output only, "inout"
    // both.
    variable->input = before.input || !before.output;
    variable->output = before.output;
    annotations(variable->semantic, &variable->registerIndex);
    if (accept(Mark::Assign)) variable->initial = initial(*variable);
    if (!variable->type->hasValue()) messages_.error(variable->place, "a parameter needs a type with a value");
    return variable;
}

void Parser::function(const Type* result, Name name, Place place) {
    Function* function = arena_.make<Function>();
    function->name = name;
    function->place = place;
    function->result = result;
    // Opened before the parameters, so that they are gone after the function and may hide globals.
    openBlock();
    expect(Mark::LeftParen, "here");
    std::vector<Variable*> parameters;
    // "(void)" means no parameters; the word is skipped just when ')' follows at once.
    if (isWord(Word::Void) && ahead(1).is(Mark::RightParen)) advance();
    while (!accept(Mark::RightParen)) {
        parameters.push_back(parameter());
        if (parameters.back()->name) declare(parameters.back());
        if (!is(Mark::RightParen)) expect(Mark::Comma, "between parameters");
    }
    function->parameters = copyList(arena_, parameters);
    annotations(function->semantic, nullptr);
    // A function may have been announced before; calls already know that object.
    Function** place_ = &meaning(name).functions;
    while (*place_) {
        Function& known = **place_;
        // Functions are the same if number and types of their parameters agree; otherwise they are
        // overloads and stand side by side in the chain.
        const bool same = std::ranges::equal(known.parameters, parameters, [](const Variable* a, const Variable* b) {
            return sameType(a->type, b->type);
        });
        if (same) {
            if (known.body && is(Mark::LeftBrace)) {
                messages_.error(place, "the function " + make_.quoted(name) + " is defined twice");
            }
            // Default values of the announcement stay valid where the new text gives none.
            for (uint32_t i = 0; i < parameters.size(); ++i) {
                if (!parameters[i]->initial) parameters[i]->initial = known.parameters[i]->initial;
            }
            // The known object takes over the new parameters, because the body that follows refers
            // to these variables. The new Function is dropped, so that earlier calls get the body.
            known.parameters = function->parameters;
            if (function->semantic.name) known.semantic = function->semantic;
            function = &known;
            break;
        }
        // Walks along the links themselves; at the end place_ points to the empty link where a new
        // overload is hung.
        place_ = &known.next;
    }
    if (!*place_) {
        *place_ = function;
        syntax_.functions.push_back(function);
    }
    // A ';' makes it an announcement. The function is linked before its body is read, so the body
    // finds its own name.
    if (!accept(Mark::Semicolon)) {
        result_ = result;
        function->body = block();
        accept(Mark::Semicolon);
    }
    closeBlock();
}

// Expressions

Expression* Parser::expression() {
    // This level takes the comma operator. Lists of arguments or values call assignment instead,
    // where a comma separates.
    Expression* left = assignment();
    while (is(Mark::Comma)) {
        const Place place = current().place;
        advance();
        left = make_.sequence(left, assignment(), place);
    }
    return left;
}

// Assignments group from the right: "a = b = c" reads a, then calls itself for "b = c".
Expression* Parser::assignment() {
    const Nesting nesting(*this);
    Expression* const left = conditional();
    const Token token = current();
    if (accept(Mark::Assign)) return make_.assign(left, assignment(), token.place);
    if (!isUpdate(token.mark)) return left;
    advance();
    // The operation and the target go in together, so "a += b" doesn't have to be written out as
    // "a = a + b" here.
    return make_.update(operationOf(token.mark), left, assignment(), token.place);
}

Expression* Parser::conditional() {
    Expression* const condition = binary(1);
    const Place place = current().place;
    if (!accept(Mark::Question)) return condition;
    // Counted from the '?' on, since both values go back into assignment. The last one does so
    // too, which groups "a ? b : c ? d : e" from the right.
    const Nesting nesting(*this);
    Expression* const a = assignment();
    expect(Mark::Colon, "between the two values of '?'");
    return make_.conditional(condition, a, assignment(), place);
}

// Reads operators of at least the precedence `lowest`. The right side is read with one more than
// the operator's own, so equal ones group from the left: in "a - b - c" the inner call returns b
// at the second '-', and the loop makes (a - b) - c.
Expression* Parser::binary(int lowest) {
    Expression* left = unary();
    for (;;) {
        const Token token = current();
        const int precedence = precedenceOf(token.mark);
        // 0 means that the token is no operator of two values; it is left for the caller.
        if (precedence == 0 || precedence < lowest) return left;
        advance();
        left = make_.binary(operationOf(token.mark), left, binary(precedence + 1), token.place);
    }
}

Expression* Parser::unary() {
    const Nesting nesting(*this);
    const Place place = current().place;
    if (accept(Mark::Minus)) return make_.negate(unary(), place);
    if (accept(Mark::Plus)) return unary();
    if (accept(Mark::Not)) return make_.invert(unary(), place);
    if (accept(Mark::Tilde)) {
        // Flipping all bits is the same as an exclusive or with -1, so '~' needs no operation of
        // its own.
        return make_.binary(Operation::BitXor, unary(), make_.literal(Base::Int, -1, place), place);
    }
    if (accept(Mark::PlusPlus)) return make_.step(true, false, unary(), place);
    if (accept(Mark::MinusMinus)) return make_.step(false, false, unary(), place);
    if (is(Mark::LeftParen)) {
        advance();
        // Looks behind the '(': "(float3)x" and "(float[2])x" are casts, while in "(float3(1, 2,
        // 3))" another '(' follows the type, so it is a value in parentheses.
        const bool isCast = findType() && (ahead(1).is(Mark::RightParen) || ahead(1).is(Mark::LeftBracket));
        if (isCast) {
            const Type* const target = lengths(type());
            expect(Mark::RightParen, "after the type");
            return make_.cast(target, unary(), place);
        }
        // No cast, so the step over '(' is taken back and primary reads the parentheses.
        --at_;
    }
    return postfix();
}

// Each suffix wraps the value so far, so "a.b[1]" is element 1 of member b of a.
Expression* Parser::postfix() {
    Expression* value = primary();
    for (;;) {
        const Place place = current().place;
        if (accept(Mark::Dot)) {
            if (!is(Mark::Name)) fail("expected a member's name, found " + describeToken());
            // Takes reserved words too, which expectName would refuse.
            const Name name = current().name;
            advance();
            value = make_.member(value, name, place);
        } else if (accept(Mark::LeftBracket)) {
            Expression* const index = expression();
            expect(Mark::RightBracket, "after the index");
            value = make_.element(value, index, place);
        } else if (accept(Mark::PlusPlus)) {
            value = make_.step(true, true, value, place);
        } else if (accept(Mark::MinusMinus)) {
            value = make_.step(false, true, value, place);
        } else {
            return value;
        }
    }
}

Expression* Parser::primary() {
    const Token token = current();
    switch (token.mark) {
        case Mark::Integer: advance(); return make_.literal(Base::Int, token.integer, token.place);
        case Mark::Float: advance(); return make_.literal(Base::Float, token.number, token.place);
        case Mark::Half: advance(); return make_.literal(Base::Half, token.number, token.place);
        case Mark::LeftParen: {
            advance();
            // A full expression, so the comma operator is allowed within parentheses.
            Expression* const inner = expression();
            expect(Mark::RightParen, "after the expression");
            return inner;
        }
        case Mark::Name: return named();
        default: fail("expected a value, found " + describeToken());
    }
}

// Tries the meanings in a fixed order: variable, type, function of the text, intrinsic. An inner
// variable can thus hide what its name means elsewhere.
Expression* Parser::named() {
    const Token token = current();
    const Name name = token.name;
    if (acceptWord(Word::True)) return make_.literal(Base::Bool, 1, token.place);
    if (acceptWord(Word::False)) return make_.literal(Base::Bool, 0, token.place);
    // A copy, since reading the arguments below can make the table grow and move.
    const Meaning known = meaning(name);
    if (known.variable) {
        advance();
        return make_.variable(known.variable, token.place);
    }
    if (const Type* const target = findType()) {
        type();
        if (!is(Mark::LeftParen)) fail("expected '(' after the type, found " + describeToken());
        // A type used like a function builds a value, as in "float3(1, 2, 3)".
        return make_.construct(target, arguments(), token.place);
    }
    if (name < Word::Technique) fail("expected a value, found " + describeToken());
    advance();
    // Without '(' the name can just be meant as a variable, and known variables were dealt with
    // above.
    if (!is(Mark::LeftParen)) messages_.error(token.place, make_.quoted(name) + " is not known here");
    // A function of the text hides the intrinsic of that name, even if no overload fits the
    // arguments.
    if (known.functions) return make_.call(known.functions, arguments(), token.place);
    // mul is accepted here whether or not findIntrinsics has an entry for it.
    if (name == Word::Mul || findIntrinsics(name)) return make_.callIntrinsic(name, arguments(), token.place);
    messages_.error(token.place, "there is no function " + make_.quoted(name));
}

std::vector<Expression*> Parser::arguments() {
    expect(Mark::LeftParen, "here");
    std::vector<Expression*> values;
    while (!accept(Mark::RightParen)) {
        // Calls assignment and not expression, so that commas separate arguments. "f()" gives an
        // empty list.
        values.push_back(assignment());
        if (!is(Mark::RightParen)) expect(Mark::Comma, "between arguments");
    }
    return values;
}

}  // namespace shader::hlsl
