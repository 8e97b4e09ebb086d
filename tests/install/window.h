#pragma once

#include <cstdint>

// What the manual leaves to its readers: here no window at all, for three frames.

inline uint32_t openWindow(uint32_t, uint32_t) {
    return 0;
}

inline bool isOpen(uint32_t) {
    static int frames = 3;
    return frames-- > 0;
}
