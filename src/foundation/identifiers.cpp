/*
 * Draws random bytes from the platform until they form a number that is large enough.
 */
#include "foundation/identifiers.h"

#include <system.h>

#include <stdexcept>

namespace {

template <typename T>
T randomFrom(T smallest) {
    T value;
    // Drawing again, instead of adding the minimum, leaves all allowed values equally likely and
    // cannot overflow.
    do {
        if (!platform::randomBytes(&value, sizeof value)) throw std::runtime_error("can't generate UID");
    } while (value < smallest);
    return value;
}

}  // namespace

uint32_t generateUID32() {
    return randomFrom<uint32_t>(1);
}

uint64_t generateUID64() {
    return randomFrom<uint64_t>(1);
}

uint64_t generateUID64Large() {
    return randomFrom<uint64_t>(1000);
}
