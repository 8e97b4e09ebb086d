#include "shader/hlsl/syntax.h"

#include <algorithm>

namespace shader::hlsl {

Function* Syntax::find(Name name) const {
    const auto found = std::find_if(functions.rbegin(), functions.rend(),
                                    [&](const Function* function) { return function->name == name && function->body; });
    return found == functions.rend() ? nullptr : *found;
}

}  // namespace shader::hlsl
