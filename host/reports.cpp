/*
 * Gives the latest reported error as UTF-8, leaving the list unchanged.
 */
#include "host/reports.h"

#include <system.h>

namespace host {

std::string ErrorSink::lastText() const {
    return texts.empty() ? "" : platform::toUtf8(texts.back());
}

}  // namespace host
