/*
 * Turns a scale, written as an operator and a number, into one factor to multiply by.
 */
#include "core/valuescale.h"

#include "foundation/values.h"

namespace renderer {

bool parseValueScale(std::string_view text, float& factor) {
    if (text.empty()) {
        factor = 1;
        return true;
    }
    float number = 0;
    if (!parseStrict(text.substr(1), number)) return false;
    if (text[0] == '*') {
        factor = number;
        return true;
    }
    // Zero is refused before it can divide.
    if (text[0] != '/' || number == 0) return false;
    factor = 1 / number;
    return true;
}

}  // namespace renderer
