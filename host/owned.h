#pragma once

#include "norvane/base.h"

namespace host {

// Takes what an operation gives away: const auto reader = host::owned(files.openReader(path));
template <typename T>
ReleasePtr<T> owned(T* object) {
    return ReleasePtr<T>(object);
}

}  // namespace host
