/*
 * Hands UTF-8 text to the platform layer, which returns UTF-16.
 */
#include "host/text.h"

#include <system.h>

namespace host {

WText toWide(std::string_view text) {
    return platform::toUtf16(text);
}

}  // namespace host
