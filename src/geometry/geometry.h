#pragma once

#include "geometry/import/importsystem.h"

namespace renderer {

// Everything that has vertices.
class Geometry {
public:
    CImportSystem& importSystem() { return importSystem_; }

private:
    CImportSystem importSystem_;
};

}  // namespace renderer
