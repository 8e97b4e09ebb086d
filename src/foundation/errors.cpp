/*
 * Builds the messages of exceptions and turns them into wide text for the error sink. Wide texts
 * become UTF-8 on their way into an exception; errorTextToWide brings them back when reportError
 * passes them on. A position is written into the message when the exception is made.
 */
#include "foundation/errors.h"

#include "foundation/text.h"
#include "norvane/host.h"

#include <system.h>

#include <new>

// Messages may quote anything, so they are converted by the platform's forgiving functions.

gen_exception::gen_exception(std::u16string_view text) : runtime_error(platform::toUtf8(text)) {}

except::cant_open_file::cant_open_file(std::string_view file)
    : gen_exception("can't open file \"" + std::string(file) + "\"") {}

except::cant_open_vfs_file::cant_open_vfs_file(std::u16string_view file, std::u16string_view folder)
    : gen_exception(u"can't open file \"" + WText(folder) + u"/" + WText(file) + u"\"") {}

WText xml::positionText(TextPosition position) {
    // Widened before the addition, so that the largest uint32_t does not wrap to 0.
    const std::string text = "row: " + std::to_string(uint64_t(position.row) + 1) +
                             ", column: " + std::to_string(uint64_t(position.column) + 1);
    return latin1ToWide(text);
}

xml::parse_error::parse_error(std::u16string_view message, TextPosition position)
    : gen_exception(WText(message) + u" at " + positionText(position)), position(position) {}

WText errorTextToWide(const std::exception& error) noexcept {
    try {
        // The library's own text for it is the name of a class.
        if (dynamic_cast<const std::bad_alloc*>(&error)) return u"bad allocation";
        return platform::toUtf16(error.what());
    } catch (const std::bad_alloc&) {
        // The conversion needs memory itself. If that fails too, the text is empty; an exception
        // leaving this noexcept function would end the program.
        return {};
    }
}

void reportError(IErrorSink* sink, const std::exception& error) noexcept {
    if (sink) sink->report(errorTextToWide(error).c_str());
}
