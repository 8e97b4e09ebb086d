#pragma once

#include <cstdint>

// Random identifiers for new objects, never 0. They throw std::runtime_error, "can't generate UID", when the system has
// no random bytes.
uint32_t generateUID32();
uint64_t generateUID64();
uint64_t generateUID64Large();  // at least 1000: what is below is built in
