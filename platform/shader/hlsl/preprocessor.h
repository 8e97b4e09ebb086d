#pragma once

#include <d3dx9.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "shader/hlsl/lexer.h"

namespace shader::hlsl {

// Turns a text and what it includes into one run of tokens, with all macros replaced. Every text that an effect file
// can hold ends here after a bounded number of tokens.
class Preprocessor {
public:
    Preprocessor(Names& names, Messages& messages, ID3DXInclude* include);

    void define(const char* name, const char* definition);
    // `file` is what messages call the text. The last token is Mark::End.
    std::vector<Token> run(std::string_view text, std::string_view file);
    // What `#pragma pack_matrix` says; it counts for the whole text.
    std::optional<bool> rowMajor() const { return rowMajor_; }

private:
    struct Macro {
        std::vector<Token> body;
        uint32_t parameters = 0;
        bool takesArguments = false;
        bool active = false;  // its expansion is being read: its own name stands for itself there
    };
    // Tokens to be read before the text goes on: the expansion of `macro`, or null for an argument.
    struct Expansion {
        const Token* at;
        const Token* end;
        Macro* macro;
        Place place;              // of the macro's name: what its tokens are reported at
        std::vector<Token> text;  // where `at` points, unless to the macro's own body
    };
    struct Condition {
        Place place;
        bool taken;  // one of its branches has been chosen
        bool inElse;
    };

    void process(std::string_view text, uint16_t file, const void* data);
    Token read();
    void expand(Token token, std::vector<Token>& out);
    std::vector<Token> expandList(const std::vector<Token>& tokens);
    std::vector<std::vector<Token>> readArguments(const Macro& macro, const Token& name);
    std::vector<Token> substitute(const Macro& macro, const Token& name,
                                  const std::vector<std::vector<Token>>& arguments);
    Token paste(const Token& left, const Token& right);
    Token quote(const std::vector<Token>& tokens, Place place);
    std::string spell(const Token& token) const;
    void push(const std::vector<Token>& tokens, Macro* macro, Place place);
    void add(Name name, std::unique_ptr<Macro> macro);
    Macro* find(Name name) const { return name < macros_.size() ? macros_[name] : nullptr; }

    void directive(const void* data);
    void defineMacro();
    void includeFile(Place place, const void* parent);
    void setLine();
    void pragma(Place place);
    void openCondition(Place place, bool holds);
    void skipBranch();
    bool evaluateCondition(Place place);
    Name readName(const char* directive);

    Names& names_;
    Messages& messages_;
    ID3DXInclude* include_;
    Lexer* lexer_ = nullptr;
    std::vector<Macro*> macros_;  // by name
    std::vector<std::unique_ptr<Macro>> allMacros_;
    std::vector<Expansion> expansions_;
    size_t floor_ = 0;     // expansions below belong to an outer list
    bool inList_ = false;  // the list's end is the end, not the text
    std::vector<Token> unread_;
    std::vector<Condition> conditions_;
    std::vector<Token> out_;
    size_t expanded_ = 0;  // tokens so far that came from macros
    int nesting_ = 0;
    int depth_ = 0;
    Name defined_;
    Name line_;  // __LINE__, whose value is where it stands
    std::optional<bool> rowMajor_;
};

}  // namespace shader::hlsl
