#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace shader::hlsl {

// Where a token stands in the author's text, after #line.
struct Place {
    uint32_t line = 0;
    uint16_t column = 0;
    uint16_t file = 0;
};

// Ends a compilation; its text is among the messages.
struct CompileFailure {
    enum class Reason : uint8_t {
        Text,
        Size,       // the text is right, but too much for the profile
        Registers,  // it would do with fewer temporary registers
    } reason;
};

// What the compiler has to say about a text, in lines of the form "file(line,column): error: ...".
class Messages {
public:
    uint16_t addFile(std::string_view name);

    [[noreturn]] void error(Place place, const std::string& text);
    // The text is valid, but does not fit the profile.
    [[noreturn]] void limit(const std::string& text, CompileFailure::Reason reason = CompileFailure::Reason::Size);
    void limitsBelongTo(Place place) { whole_ = place; }
    void warning(Place place, const std::string& text);

    const std::string& text() const { return text_; }
    size_t mark() const { return text_.size(); }
    void rewind(size_t mark, const std::string& instead = {}) { text_.replace(mark, text_.npos, instead); }

private:
    void add(Place place, std::string_view kind, std::string_view text);

    std::vector<std::string> files_;
    std::string text_;
    Place whole_{1, 1, 0};
    int warnings_ = 0;
};

}  // namespace shader::hlsl
