/*
 * Writes warnings to stderr and passes them on to one replaceable hook; an empty hook leaves just
 * the stderr output.
 */
#include <system.h>

#include <cstdio>
#include <utility>

namespace platform {

namespace {

// Constructed at first use, so it also works during static initialization.
WarningHook& warningHook() {
    static WarningHook hook;
    return hook;
}

}  // namespace

void showWarning(std::u16string_view title, std::u16string_view text) {
    std::fprintf(stderr, "%s: %s\n", toUtf8(title).c_str(), toUtf8(text).c_str());
    if (warningHook()) warningHook()(title, text);
}

void setWarningHook(WarningHook hook) {
    warningHook() = std::move(hook);
}

}  // namespace platform
