/*
 * Computes two unrelated hashes over a block of memory. computeMD5 feeds whole blocks of 64 bytes
 * to MD5::addBlock, then one or two padded ones, and takes the digest from the accumulated state.
 * superFastHash mixes 4 bytes at a time into a single number. Both read their input through
 * load(), in the byte order of the machine.
 */
#include "foundation/hashes.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace {

// Copies, because `bytes` need not be aligned for T. MD5 defines its words as little-endian, so
// its digest is right on such machines only.
template <typename T>
T load(const uint8_t* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

class MD5 {
public:
    void addBlock(const uint8_t* block) {
        static const std::array<uint32_t, 64> sines = [] {
            std::array<uint32_t, 64> table;
            // For i = 0, sin(1) is about 0.84147, which gives 0xd76aa478.
            for (int i = 0; i < 64; ++i) table[i] = static_cast<uint32_t>(std::fabs(std::sin(i + 1.0)) * 0x1p32);
            return table;
        }();
        static constexpr int rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

        auto [a, b, c, d] = state_;
        for (int i = 0; i < 64; ++i) {
            uint32_t mixed;
            int word;
            switch (i / 16) {
                case 0: mixed = (b & c) | (~b & d), word = i; break;
                case 1: mixed = (b & d) | (c & ~d), word = 5 * i + 1; break;
                case 2: mixed = b ^ c ^ d, word = 3 * i + 5; break;
                default: mixed = c ^ (b | ~d), word = 7 * i; break;
            }
            // The remainder keeps the word inside the block: step 16 has 5 * 16 + 1 = 81, which is
            // word 1.
            const uint32_t sum = a + mixed + sines[i] + load<uint32_t>(block + word % 16 * 4);
            // The sum already holds the old `a`, and `c` must take `b` before the next line
            // changes it.
            a = d, d = c, c = b;
            b += std::rotl(sum, rotations[i / 16][i % 4]);
        }
        state_ = {state_[0] + a, state_[1] + b, state_[2] + c, state_[3] + d};
    }

    MD5Digest digest() const { return std::bit_cast<MD5Digest>(state_); }

private:
    std::array<uint32_t, 4> state_{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
};

}  // namespace

MD5Digest computeMD5(const void* data, size_t size) {
    MD5 md5;
    const auto* bytes = static_cast<const uint8_t*>(data);
    const size_t rest = size % 64;
    for (const uint8_t* end = bytes + (size - rest); bytes != end; bytes += 64) md5.addBlock(bytes);

    // The last bytes, a single 1 bit, zeros, and the size in bits at the end of a block.
    uint8_t tail[128] = {};
    // memcpy must not be given a null pointer, even for no bytes, and empty input may come with
    // one.
    if (rest) std::memcpy(tail, bytes, rest);
    tail[rest] = 0x80;
    // The 0x80 and the size need 9 bytes: 55 + 9 fill one block exactly, while 56 bytes need a
    // second.
    const size_t tailSize = rest < 56 ? 64 : 128;
    const uint64_t bits = uint64_t{size} * 8;
    std::memcpy(tail + tailSize - 8, &bits, 8);
    for (size_t at = 0; at < tailSize; at += 64) md5.addBlock(tail + at);
    return md5.digest();
}

uint32_t superFastHash(uint32_t initial, const void* data, size_t size) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint32_t hash = initial;
    for (size_t words = size / 4; words > 0; --words, bytes += 4) {
        hash += load<uint16_t>(bytes);
        hash = hash << 16 ^ (static_cast<uint32_t>(load<uint16_t>(bytes + 2)) << 11 ^ hash);
        hash += hash >> 11;
    }

    // Single bytes count as signed.
    const auto single = [&](int index) { return static_cast<uint32_t>(static_cast<int8_t>(bytes[index])); };
    switch (size % 4) {
        case 3:
            hash += load<uint16_t>(bytes);
            hash ^= hash << 16;
            hash ^= single(2) << 18;
            hash += hash >> 11;
            break;
        case 2:
            hash += load<uint16_t>(bytes);
            hash ^= hash << 11;
            hash += hash >> 17;
            break;
        case 1:
            hash += single(0);
            hash ^= hash << 10;
            hash += hash >> 1;
            break;
    }
    // Spreads the last bytes over the whole number. Empty data gets here too, so its hash is the
    // start value, mixed; 0 stays 0.
    hash ^= hash << 3;
    hash += hash >> 5;
    hash ^= hash << 4;
    hash += hash >> 17;
    hash ^= hash << 25;
    hash += hash >> 6;
    return hash;
}
