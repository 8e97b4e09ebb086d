#pragma once

#include "norvane/base.h"

// Not finite if the matrix has no inverse.
CMatrix4 invertMatrix4(const CMatrix4& matrix);
