#pragma once

#include "norvane/renderer.h"

namespace renderer {

// Has no operations; hosts ask for it by its identifier.
struct IAllocationReporter : IGeneric {
    static constexpr uint32_t id = 0xcb7c81d5;
};

// The module's one factory. Hosts borrow it; it ends with the module.
IFactory& factory();

}  // namespace renderer
