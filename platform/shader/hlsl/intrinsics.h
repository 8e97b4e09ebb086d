#pragma once

#include "shader/hlsl/names.h"
#include "shader/hlsl/values.h"

namespace shader::hlsl {

// A function of the language. `signature` has a letter for the result, a colon, and one for each parameter:
//   n  numbers of any one shape, computed as float    a  likewise, integers stay integers
//   v  a vector of any one length                     s  a single number
//   2 3 4  a vector of that length                    S  a sampler
//   o  a result that is written to the argument, of shape n
//   b  a truth value                                  B  one for each number of shape n
//   0  nothing
//   t  shape n with rows and columns exchanged        T  a texture's colour
//   i  four integers
// Arguments of shape n, a or v are brought to one shape before.
struct Intrinsic {
    const char* name;
    const char* signature;
    // `outputs` are the values for the parameters marked o, in turn.
    Value (*build)(Values& on, const Value* arguments, Value* outputs);
};

// The first of the functions of this name; they stand in a row, and a null name follows the last. Null for other names.
const Intrinsic* findIntrinsics(Name name);

// Adds the functions' names to the language's own words; once, before anybody looks for one.
void internIntrinsics(Names& names);

}  // namespace shader::hlsl
