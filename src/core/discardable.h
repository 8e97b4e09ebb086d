#pragma once

#include "norvane/base.h"

namespace renderer {

// An object that holds device resources which a lost device takes away, or which can be built again when video memory
// runs out. It registers itself with its RendererDevice when it is made, and leaves when it is destroyed.
//
// Both operations may be called while the object itself, or another one, is in the middle of a creation.
struct IDiscardable : IBase {
    static constexpr uint32_t id = 0xee18ab43;

    virtual void discard() = 0;  // gives up everything that `restore` can build again
    virtual void restore() = 0;
};

}  // namespace renderer
