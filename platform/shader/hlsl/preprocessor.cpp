/*
 * Replaces macros and carries out directives, giving one flat list of tokens with an End token
 * behind it. process takes tokens from read, which serves first what was put back, then the open
 * expansions, then the current lexer. Names with a macro go to expand, and a # that opens a line
 * goes to directive. Included files run through process again with their own lexer but share
 * macros and conditions. Branches that don't hold are passed over in skipBranch. Much of the code
 * counts on messages_.error not returning.
 */
#include "shader/hlsl/preprocessor.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "shader/hlsl/condition.h"

namespace shader::hlsl {

namespace {

// Limits the tokens of a whole run, counted in expanded_. It stops short macros that double at
// each level: twenty such levels already make 2^20 tokens.
constexpr size_t mostExpanded = 1 << 20;
constexpr size_t largestText = 1 << 24;
constexpr int deepestInclude = 32;
constexpr int deepestNesting = 100;  // of macro calls in the arguments of macro calls

}  // namespace

// __LINE__ gets an empty macro so that find knows it and expand is called, which puts in the
// number. defined gets none, because evaluateCondition handles it.
Preprocessor::Preprocessor(Names& names, Messages& messages, ID3DXInclude* include)
    : names_(names),
      messages_(messages),
      include_(include),
      defined_(names.intern("defined")),
      line_(names.intern("__LINE__")) {
    add(line_, std::make_unique<Macro>());
}

// The definition becomes the body as it stands, without parameters; a null one gives an empty
// body. It counts as a file of its own, so that messages about it have a place to name.
void Preprocessor::define(const char* name, const char* definition) {
    const Name key = names_.intern(name);
    const uint16_t file = messages_.addFile("definition of " + std::string(name));
    Lexer lexer(definition ? definition : "", file, names_, messages_);
    auto macro = std::make_unique<Macro>();
    for (Token token = lexer.next(); !token.is(Mark::End); token = lexer.next()) macro->body.push_back(token);
    add(key, std::move(macro));
}

void Preprocessor::add(Name name, std::unique_ptr<Macro> macro) {
    // macros_ is indexed by name. Growing to the names known so far plus 64 saves a resize for the
    // next new ones.
    if (name >= macros_.size()) macros_.resize(names_.count() + 64);
    // macros_ only points to the macro. allMacros_ owns it and keeps it after a redefinition or an
    // #undef, so other pointers to it stay valid.
    macros_[name] = macro.get();
    allMacros_.push_back(std::move(macro));
}

std::vector<Token> Preprocessor::run(std::string_view text, std::string_view file) {
    out_.reserve(text.size() / 4 + 16);
    process(text, messages_.addFile(file), nullptr);
    Token end;
    // The End takes the place of the last token, so that a complaint about a text that stops too
    // early points there.
    end.place = out_.empty() ? Place{1, 1, 0} : out_.back().place;
    out_.push_back(end);
    // out_ is moved from here, so one object is meant for one run.
    return std::move(out_);
}

// data is the buffer of the included file, or null for the main text. It is passed on as the
// parent when this text includes another file.
void Preprocessor::process(std::string_view text, uint16_t file, const void* data) {
    if (text.size() > largestText) messages_.error({1, 1, file}, "the text is too long");
    Lexer lexer(text, file, names_, messages_);
    Lexer* const outer = std::exchange(lexer_, &lexer);
    // An included text has to close the conditions it opens, so the count is compared with the one
    // at its start and not with zero.
    const size_t conditions = conditions_.size();
    for (;;) {
        const Token token = read();
        if (token.is(Mark::End)) break;
        if (token.is(Mark::Hash) && token.firstOnLine) {
            directive(data);
        } else if (token.is(Mark::Name) && find(token.name)) {
            expand(token, out_);
        } else {
            out_.push_back(token);
        }
    }
    if (conditions_.size() > conditions) messages_.error(conditions_.back().place, "this #if has no #endif");
    lexer_ = outer;
}

// The next token before any macro is replaced: from the expansion that is being read, or else from the text.
Token Preprocessor::read() {
    if (!unread_.empty()) {
        const Token token = unread_.back();
        unread_.pop_back();
        return token;
    }
    while (expansions_.size() > floor_) {
        Expansion& top = expansions_.back();
        if (top.at != top.end) {
            Token token = *top.at++;
            // Tokens of a macro take the place of its call, which messages and __LINE__ then use.
            // A list pushed by expandList has no macro and keeps its own places.
            if (top.macro) token.place = top.place;
            return token;
        }
        // The macro becomes free when a read goes past its last token. Until then its name, met
        // anywhere in its own expansion, finds it active.
        if (top.macro) top.macro->active = false;
        expansions_.pop_back();
    }
    // While a list is expanded the text must not be touched, so a default token, which is an End,
    // closes the list.
    return inList_ ? Token() : lexer_->next();
}

void Preprocessor::push(const std::vector<Token>& tokens, Macro* macro, Place place) {
    // The extra one makes empty macros count as well. The tokens aren't copied, so the caller has
    // to keep them until the expansion is read.
    expanded_ += tokens.size() + 1;
    if (expanded_ > mostExpanded) messages_.error(place, "the macros here expand to too long a text");
    expansions_.push_back({tokens.data(), tokens.data() + tokens.size(), macro, place, {}});
    if (macro) macro->active = true;
}

// `token` is a name with a macro. Afterwards either `out` has it, or its expansion is what is read next.
void Preprocessor::expand(Token token, std::vector<Token>& out) {
    Macro* const macro = find(token.name);
    // A name inside its own expansion stays as it is, and final keeps it so after the macro is
    // free again. With "#define f f + 1", f becomes f + 1 and goes no further.
    if (macro->active) token.final = true;
    if (token.final) {
        out.push_back(token);
        return;
    }
    // Within a macro's body, read has already put in the place of the call, so this is the line of
    // the call.
    if (token.name == line_) {
        token.mark = Mark::Integer;
        token.integer = token.place.line;
        out.push_back(token);
        return;
    }
    if (!macro->takesArguments) {
        push(macro->body, macro, token.place);
        return;
    }
    // The '(' may come after the end of the current expansion or on a later line. Otherwise the
    // name is ordinary text and the token is put back unchanged, so that a # opening the next line
    // still starts a directive.
    const Token next = read();
    if (!next.is(Mark::LeftParen)) {
        out.push_back(token);
        unread_.push_back(next);
        return;
    }
    std::vector<Token> text = substitute(*macro, token, readArguments(*macro, token));
    push(text, macro, token.place);
    expansions_.back().text = std::move(text);  // its elements stay where they are
}

// Begins behind the '('. The arguments stay unexpanded, because substitute needs them raw beside
// ## and for quoting. In f(a, (b, c)) the second comma is met with open at 1, so there are two
// arguments.
std::vector<std::vector<Token>> Preprocessor::readArguments(const Macro& macro, const Token& name) {
    std::vector<std::vector<Token>> arguments(1);
    for (int open = 0;;) {
        const Token token = read();
        if (token.is(Mark::End)) {
            messages_.error(name.place, "the call of macro '" + std::string(names_.text(name.name)) + "' has no end");
        }
        // A ')' at depth 0 ends the call and isn't kept; an inner one lowers open and goes into
        // the argument.
        if (token.is(Mark::RightParen) && open-- == 0) break;
        if (token.is(Mark::LeftParen)) ++open;
        if (token.is(Mark::Comma) && open == 0) {
            arguments.emplace_back();
        } else {
            arguments.back().push_back(token);
        }
    }
    // f() gives one empty argument, which is right for one parameter but has to be dropped for
    // none.
    if (macro.parameters == 0 && arguments.size() == 1 && arguments[0].empty()) arguments.clear();
    if (arguments.size() != macro.parameters) {
        messages_.error(name.place, "macro '" + std::string(names_.text(name.name)) + "' takes " +
                                        std::to_string(macro.parameters) + " arguments, not " +
                                        std::to_string(arguments.size()));
    }
    return arguments;
}

// The macro's body with the arguments in it, these fully expanded unless they are pasted or quoted.
std::vector<Token> Preprocessor::substitute(const Macro& macro, const Token& name,
                                            const std::vector<std::vector<Token>>& arguments) {
    // An argument is expanded at its first plain use and kept here, so one that the body uses
    // three times is expanded once.
    std::vector<std::vector<Token>> expanded(arguments.size());
    std::vector<bool> done(arguments.size());
    std::vector<Token> result;
    const std::vector<Token>& body = macro.body;
    for (size_t i = 0; i < body.size(); ++i) {
        const bool pasted = i > 0 && body[i - 1].is(Mark::Paste);
        const bool pastes = i + 1 < body.size() && body[i + 1].is(Mark::Paste);
        if (body[i].is(Mark::Paste)) continue;
        std::vector<Token> part;
        if (body[i].is(Mark::QuotedParameter)) {
            part.push_back(quote(arguments[body[i].integer], name.place));
        } else if (!body[i].is(Mark::Parameter)) {
            part.push_back(body[i]);
        } else if (pasted || pastes) {
            part = arguments[body[i].integer];
        } else {
            const uint32_t index = body[i].integer;
            if (!done[index]) expanded[index] = expandList(arguments[index]);
            done[index] = true;
            part = expanded[index];
        }
        size_t first = 0;
        // For a ## b with the arguments x and 1, result ends in x, which is replaced by x1. What
        // follows the first token of the right side is added unchanged.
        if (pasted && !result.empty() && !part.empty()) {
            result.back() = paste(result.back(), part[0]);
            first = 1;
        }
        result.insert(result.end(), part.begin() + static_cast<ptrdiff_t>(first), part.end());
        // Checked while the result grows, since a long argument used many times could fill the
        // memory before push counts it.
        if (result.size() > mostExpanded) messages_.error(name.place, "the macros here expand to too long a text");
    }
    return result;
}

// Expands the tokens by themselves, as if nothing followed them. An empty list counts as plain and
// is returned at once, so tokens[0] exists further down.
std::vector<Token> Preprocessor::expandList(const std::vector<Token>& tokens) {
    bool plain = true;
    for (const Token& token : tokens) plain = plain && !(token.is(Mark::Name) && find(token.name));
    if (plain) return tokens;
    if (++nesting_ > deepestNesting) messages_.error(tokens[0].place, "macro calls are nested too deeply here");
    push(tokens, nullptr, tokens[0].place);
    // Shuts read in: with 3 expansions open, the push makes 4 and floor_ becomes 3, so the new
    // list and what grows above it are read, but nothing below. inList_ closes off the text, and
    // the swap hides tokens put back earlier. All of it is restored at the end, as these calls
    // nest.
    const size_t floor = std::exchange(floor_, expansions_.size() - 1);
    const bool inList = std::exchange(inList_, true);
    std::vector<Token> held;
    held.swap(unread_);
    std::vector<Token> result;
    for (Token token = read(); !token.is(Mark::End); token = read()) {
        if (token.is(Mark::Name) && find(token.name)) {
            expand(token, result);
        } else {
            result.push_back(token);
        }
    }
    unread_.swap(held);
    inList_ = inList;
    floor_ = floor;
    --nesting_;
    return result;
}

// Numbers are written from their value and not as the source had them. to_chars gives the shortest
// digits that read back the same, so 2.50 becomes 2.5.
std::string Preprocessor::spell(const Token& token) const {
    if (token.is(Mark::Name)) return std::string(names_.text(token.name));
    if (token.is(Mark::Integer)) return std::to_string(token.integer);
    if (token.is(Mark::String)) return '"' + std::string(names_.text(token.name)) + '"';
    if (token.is(Mark::Float) || token.is(Mark::Half)) {
        char digits[32];
        const auto end = std::to_chars(digits, digits + sizeof digits, token.number).ptr;
        return std::string(digits, end) + (token.is(Mark::Half) ? "h" : "");
    }
    return std::string(spelling(token.mark));
}

// The joined spelling goes through a lexer of its own and must give exactly one token before the
// End.
Token Preprocessor::paste(const Token& left, const Token& right) {
    const std::string text = spell(left) + spell(right);
    Lexer lexer(text, left.place.file, names_, messages_);
    Token result = lexer.next();
    const bool comment = result.is(Mark::End);  // "//"
    if (comment || !lexer.next().is(Mark::End)) {
        messages_.error(left.place, "'" + text + "' is not one token that ## could make");
    }
    result.spaced = left.spaced;
    // The token opened the text of its small lexer, but a pasted # must not pass for the start of
    // a directive.
    result.firstOnLine = false;
    return result;
}

Token Preprocessor::quote(const std::vector<Token>& tokens, Place place) {
    std::string text;
    for (const Token& token : tokens) {
        // White space between two tokens shrinks to one blank, and before the first it is dropped.
        if (token.spaced && !text.empty()) text += ' ';
        text += spell(token);
    }
    Token result;
    result.mark = Mark::String;
    result.name = names_.intern(text);
    result.place = place;
    return result;
}

Name Preprocessor::readName(const char* directive) {
    const Place place = lexer_->place();
    // Asked before next, so that the name isn't taken from the following line.
    if (lexer_->atLineEnd()) messages_.error(place, std::string("#") + directive + " needs a name");
    const Token token = lexer_->next();
    if (!token.is(Mark::Name)) messages_.error(token.place, std::string("#") + directive + " needs a name");
    return token.name;
}

void Preprocessor::directive(const void* data) {
    // A # alone on its line is allowed and does nothing.
    if (lexer_->atLineEnd()) return;
    const Token token = lexer_->next();
    const std::string_view word = token.is(Mark::Name) ? names_.text(token.name) : std::string_view();
    if (word == "define") {
        defineMacro();
    } else if (word == "ifdef" || word == "ifndef") {
        openCondition(token.place,
                      (find(readName(word == "ifdef" ? "ifdef" : "ifndef")) != nullptr) == (word == "ifdef"));
    } else if (word == "if") {
        openCondition(token.place, evaluateCondition(token.place));
    } else if (word == "else" || word == "elif") {
        if (conditions_.empty() || conditions_.back().inElse) {
            messages_.error(token.place, "this #" + std::string(word) + " belongs to no #if");
        }
        // Branches that fail are left through skipBranch, so an #else or #elif met here ends a
        // branch that was in use. The condition of the #elif is dropped unevaluated.
        lexer_->restOfLine();
        skipBranch();  // the branch before it was taken
    } else if (word == "endif") {
        if (conditions_.empty()) messages_.error(token.place, "this #endif belongs to no #if");
        conditions_.pop_back();
        lexer_->restOfLine();
    } else if (word == "undef") {
        const Name name = readName("undef");
        // A name newer than the last resize has no slot, and so no macro to remove.
        if (name < macros_.size()) macros_[name] = nullptr;
    } else if (word == "include") {
        includeFile(token.place, data);
    } else if (word == "line") {
        setLine();
    } else if (word == "error") {
        messages_.error(token.place, "#error " + std::string(lexer_->restOfLine()));
    } else if (word == "pragma") {
        pragma(token.place);
    } else {
        messages_.error(token.place, "there is no such directive");
    }
    if (!lexer_->atLineEnd()) messages_.error(lexer_->place(), "the directive should end here");
}

void Preprocessor::pragma(Place place) {
    const std::string_view text = lexer_->restOfLine();
    if (text.starts_with("warning")) return;
    if (text.starts_with("pack_matrix")) {
        // pack_matrix without row_major sets this back to false.
        rowMajor_ = text.find("row_major") != text.npos;
    } else {
        messages_.warning(place, "#pragma " + std::string(text) + " is ignored");
    }
}

void Preprocessor::defineMacro() {
    const Name name = readName("define");
    auto macro = std::make_unique<Macro>();
    std::vector<Name> parameters;
    bool first = true;
    while (!lexer_->atLineEnd()) {
        Token token = lexer_->next();
        // Only a '(' directly behind the name opens parameters: "#define F(x)" has one, while
        // "#define F (x)" has none and the body (x).
        if (first && token.is(Mark::LeftParen) && !token.spaced) {
            macro->takesArguments = true;
            for (bool more = true; more;) {
                // At the end of the line an End token stands in, which fails the tests below. An
                // open list is thus reported and not continued on the next line.
                token = lexer_->atLineEnd() ? Token() : lexer_->next();
                if (token.is(Mark::RightParen) && parameters.empty()) break;
                if (!token.is(Mark::Name)) messages_.error(lexer_->place(), "a macro's parameters are names");
                parameters.push_back(token.name);
                token = lexer_->atLineEnd() ? Token() : lexer_->next();
                more = token.is(Mark::Comma);
                if (!more && !token.is(Mark::RightParen)) {
                    messages_.error(lexer_->place(), "a macro's parameters end with ')'");
                }
            }
            first = false;
            continue;
        }
        first = false;
        const auto parameter = std::ranges::find(parameters, token.name);
        if (token.is(Mark::Name) && parameter != parameters.end()) {
            // A # before a parameter merges with it into one QuotedParameter, with the parameter's
            // index in integer. Before anything else the # stays in the body.
            const bool quoted = !macro->body.empty() && macro->body.back().is(Mark::Hash);
            if (quoted) macro->body.pop_back();
            token.mark = quoted ? Mark::QuotedParameter : Mark::Parameter;
            token.integer = static_cast<uint32_t>(parameter - parameters.begin());
        }
        macro->body.push_back(token);
    }
    macro->parameters = static_cast<uint32_t>(parameters.size());
    add(name, std::move(macro));
}

void Preprocessor::includeFile(Place place, const void* parent) {
    const std::string_view rest = lexer_->restOfLine();
    const char close = rest.starts_with('<') ? '>' : '"';
    // The search starts at 1 to get past the opening quote. For "a.h" with its quotes, end is 4
    // and the name is the three characters from 1 on.
    const size_t end = rest.empty() ? rest.npos : rest.find(close, 1);
    if (end == rest.npos || (rest[0] != '<' && rest[0] != '"')) {
        messages_.error(place, "#include needs a file name in quotes");
    }
    const std::string name(rest.substr(1, end - 1));
    if (!include_) messages_.error(place, "there are no files to include here");
    if (depth_ == deepestInclude) messages_.error(place, "files include each other too deeply");
    const void* data = nullptr;
    UINT bytes = 0;
    if (FAILED(include_->Open(close == '>' ? D3DXINC_SYSTEM : D3DXINC_LOCAL, name.c_str(), parent, &data, &bytes))) {
        messages_.error(place, "can't open the file '" + name + "'");
    }
    // Closes the file on every way out of the function, exceptions included. process gets a view
    // of the buffer, so it mustn't be closed before that returns.
    struct Closer {
        ID3DXInclude* include;
        const void* data;
        ~Closer() { include->Close(data); }
    } closer{include_, data};
    ++depth_;
    // Sixteen bytes count like one token, so included files alone may come to 16 megabytes in a
    // run. A file included twice counts twice.
    if (expanded_ += bytes / 16; expanded_ > mostExpanded) messages_.error(place, "the included files are too long");
    process({static_cast<const char*>(data), bytes}, messages_.addFile(name), data);
    --depth_;
}

void Preprocessor::setLine() {
    const Token line = lexer_->atLineEnd() ? Token() : lexer_->next();
    if (!line.is(Mark::Integer)) messages_.error(lexer_->place(), "#line needs a number");
    uint16_t file = line.place.file;
    if (!lexer_->atLineEnd()) {
        const Token name = lexer_->next();
        if (!name.is(Mark::String)) messages_.error(name.place, "#line needs a file name in quotes");
        file = messages_.addFile(names_.text(name.name));
    }
    if (!lexer_->atLineEnd()) messages_.error(lexer_->place(), "the directive should end here");
    lexer_->setNextLine(line.integer, file);
}

void Preprocessor::openCondition(Place place, bool holds) {
    // Added before skipping, because skipBranch works on the innermost condition and removes it at
    // its #endif.
    conditions_.push_back({place, holds, false});
    if (!holds) {
        lexer_->restOfLine();
        skipBranch();
    }
}

// Goes to the branch of the innermost condition that holds, or to its end.
void Preprocessor::skipBranch() {
    // inner counts the conditions opened in the skipped text, whose #else and #endif don't matter
    // here. For #if 0, #if 1, #endif, #elif 1 it goes from 0 to 1 and back to 0, and then the
    // #elif is tried.
    for (int inner = 0; lexer_->skipToDirective();) {
        lexer_->next();
        if (lexer_->atLineEnd()) continue;
        const Token token = lexer_->next();
        const std::string_view word = token.is(Mark::Name) ? names_.text(token.name) : std::string_view();
        if (word == "if" || word == "ifdef" || word == "ifndef") {
            ++inner;
        } else if (word == "endif") {
            if (inner-- > 0) continue;
            conditions_.pop_back();
            lexer_->restOfLine();
            return;
        } else if (inner == 0 && (word == "else" || word == "elif")) {
            Condition& condition = conditions_.back();
            if (condition.inElse) messages_.error(token.place, "this #" + std::string(word) + " follows an #else");
            condition.inElse = word == "else";
            // After a taken branch the others are passed over without evaluating their conditions.
            if (condition.taken) continue;
            condition.taken = condition.inElse || evaluateCondition(token.place);
            if (!condition.taken) continue;
            return;
        }
        lexer_->restOfLine();
    }
    messages_.error(conditions_.back().place, "this #if has no #endif");
}

bool Preprocessor::evaluateCondition(Place place) {
    std::vector<Token> tokens;
    while (!lexer_->atLineEnd()) {
        Token token = lexer_->next();
        // Settled before expandList, which would replace the very name that is asked about. With a
        // macro A, defined(A) && B becomes 1 && B.
        if (token.is(Mark::Name) && token.name == defined_) {
            // The assignment moves token on to the '(' or, in the form without one, to the name
            // itself.
            const bool enclosed = !lexer_->atLineEnd() && (token = lexer_->next()).is(Mark::LeftParen);
            if (enclosed && !lexer_->atLineEnd()) token = lexer_->next();
            if (!token.is(Mark::Name)) messages_.error(token.place, "'defined' needs a name");
            const bool known = find(token.name);
            if (enclosed && (lexer_->atLineEnd() || !lexer_->next().is(Mark::RightParen))) {
                messages_.error(token.place, "'defined(' needs a ')'");
            }
            token.mark = Mark::Integer;
            token.integer = known;
        }
        tokens.push_back(token);
    }
    if (tokens.empty()) messages_.error(place, "#if needs a condition");
    tokens = expandList(tokens);
    return evaluate(tokens, place, messages_) != 0;
}

}  // namespace shader::hlsl
