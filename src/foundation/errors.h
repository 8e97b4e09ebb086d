#pragma once

#include "norvane/base.h"

#include <stdexcept>
#include <string>
#include <string_view>

struct IErrorSink;

// The exceptions of the foundation. Inside the module failures are exceptions; an operation that the host calls catches
// them and reports their text.

// Where something stands in a text, both counted from 0.
namespace xml {
struct TextPosition {
    uint32_t row = 0, column = 0;
    bool operator==(const TextPosition&) const = default;
};

// "row: 3, column: 14": people count from 1.
WText positionText(TextPosition position);
}  // namespace xml

// A failure that is told by its text alone, in UTF-8.
class gen_exception : public std::runtime_error {
public:
    explicit gen_exception(const std::string& text) : runtime_error(text) {}
    explicit gen_exception(std::u16string_view text);
};

// The source ended too early, could not be read, or holds what the format does not allow.
struct read_error : std::runtime_error {
    explicit read_error(const char* text = "read error") : runtime_error(text) {}
};

struct write_error : std::runtime_error {
    explicit write_error(const char* text = "write error") : runtime_error(text) {}
};

namespace except {

struct cant_open_file : gen_exception {
    explicit cant_open_file(std::string_view file);
};

struct cant_open_vfs_file : gen_exception {
    cant_open_vfs_file(std::u16string_view file, std::u16string_view folder);
};

// A file that was to be taken into memory as a whole.
struct cant_read_file : gen_exception {
    cant_read_file() : gen_exception("error reading file to memory") {}
};

// A generic file that breaks the rules of its format.
struct bad_format : gen_exception {
    bad_format() : gen_exception("invalid file format") {}
    explicit bad_format(xml::TextPosition position)  // in one that is XML
        : gen_exception(u"invalid file format, " + xml::positionText(position)) {}
};

}  // namespace except

namespace xml {

// A text that is no XML, with the position in its message.
struct parse_error : gen_exception {
    parse_error(std::u16string_view message, TextPosition position);

    TextPosition position;
};

// A sound document that does not hold what it must, or refers to something that cannot be had.
struct document_error : gen_exception {
    using gen_exception::gen_exception;
};

}  // namespace xml

// The text of any exception, for people. Never fails itself: bytes that are no text become U+FFFD.
WText errorTextToWide(const std::exception& error) noexcept;

// The catch block of an operation that promises a report and no exception; the sink may be null.
void reportError(IErrorSink* sink, const std::exception& error) noexcept;

// How an operation of the host's passes a failure on when it promises no exception: what `make` cannot make is null, or
// false.
template <typename Make>
auto orNull(Make&& make) -> decltype(make()) {
    try {
        return make();
    } catch (const std::exception&) {
        return {};
    }
}

// The same, with a report.
template <typename Make>
auto orReport(IErrorSink* sink, Make&& make) -> decltype(make()) {
    try {
        return make();
    } catch (const std::exception& error) {
        reportError(sink, error);
        return {};
    }
}
