#include "host/reports.h"

#include "foundation/text.h"

namespace host {

std::string ErrorSink::lastText() const {
    return texts.empty() ? "" : wideToUtf8(texts.back());
}

}  // namespace host
