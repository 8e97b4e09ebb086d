/*
 * Finds each token by moving start_ and end_ over the text, without copying it.
 */
#include "foundation/expressiontokenizer.h"

#include <algorithm>
#include <stdexcept>

void CExpressionTokenizer::scan(size_t from) {
    // A search without a result gives npos; cut down to the size, it is what atEnd() tests for.
    start_ = std::min(text_.find_first_not_of(' ', from), text_.size());
    if (start_ == text_.size() || text_[start_] != '(') {
        end_ = std::min(text_.find(' ', start_), text_.size());
        return;
    }
    ++start_;
    int depth = 1;
    for (end_ = start_; end_ < text_.size(); ++end_) {
        if (text_[end_] == '(') ++depth;
        if (text_[end_] == ')' && --depth == 0) return;
    }
    throw std::runtime_error("no matching ')' found");
}
