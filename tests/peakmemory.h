#pragma once

#include <sys/resource.h>

// The most memory that the program has taken so far, in kilobytes.
inline long peakMemory() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}
