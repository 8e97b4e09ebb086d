#pragma once

#include "foundation/math.h"

struct EigenSystem3 {
    CVector3 values;   // descending
    CMatrix3 vectors;  // one a row, in the order of the values; together a rotation
};

// Of a symmetric matrix.
EigenSystem3 eigenSymmetric3(const CMatrix3& matrix);
