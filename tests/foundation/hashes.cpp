/*
 * Runs two hash functions over texts with known results, so that a change of even one bit in
 * either output shows up as a failure.
 */
#include "foundation/hashes.h"

#include <gtest/gtest.h>

#include <string>

TEST(Hashes, MD5) {
    const struct {
        std::string text, digest;
    } cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"a", "0cc175b9c0f1b6a831c399e269772661"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"message digest", "f96b697d7cb7938d525a2f31aaf161d0"},
        {"abcdefghijklmnopqrstuvwxyz", "c3fcd3d76192e4007dfb496cca67e13b"},
        {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", "d174ab98d277d9f5a5611c2c9f419d9f"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
    };
    for (const auto& [text, digest] : cases) {
        std::string found;
        for (const uint8_t byte : computeMD5(text.data(), text.size())) {
            // The high half comes first, so a byte of 0xd4 is spelled d4, as in the expected
            // digests.
            found += "0123456789abcdef"[byte >> 4];
            found += "0123456789abcdef"[byte & 15];
        }
        EXPECT_EQ(found, digest) << text;
    }
}

TEST(Hashes, SuperFastHash) {
    const struct {
        std::string data;
        uint32_t hash;
    } cases[] = {
        {"", 0}, {"a", 0x115EA782}, {"abc", 0xD2BE198A}, {"abcd", 0xDAD8B8DB}, {"abcdefgh\xff", 0xBBE26AF4},
    };
    for (const auto& [data, hash] : cases) {
        // The length is also the starting value, so the empty text starts from 0 and stays there.
        // The nine bytes of the last row leave one over after two groups of four.
        EXPECT_EQ(superFastHash(static_cast<uint32_t>(data.size()), data.data(), data.size()), hash) << data;
    }
}
