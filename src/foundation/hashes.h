#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

using MD5Digest = std::array<uint8_t, 16>;

// The digest of RFC 1321: the key under which compiled shaders are found again.
MD5Digest computeMD5(const void* data, size_t size);

// A fast hash for tables, and part of saved files. Callers start with the size of the data; the hash of one block may
// be the start for another.
uint32_t superFastHash(uint32_t initial, const void* data, size_t size);
