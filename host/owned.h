#pragma once

#include "norvane/base.h"

#include <memory>

namespace host {

// An object of the renderer or the host that ends with its holder.
template <typename T>
using Owned = std::unique_ptr<T, ReleaseGeneric>;

// Takes what an operation gives away: const auto reader = host::owned(files.openReader(path));
template <typename T>
Owned<T> owned(T* object) {
    return Owned<T>(object);
}

}  // namespace host
