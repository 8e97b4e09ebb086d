/*
 * Encodes counts, register sets and indexes in a few bytes each, with the bit 0x80 saying that the
 * list goes on.
 */
#include "foundation/bytebuffer.h"

void CByteBuffer::writeListCount(uint32_t count) {
    if (count < 0xFF) {
        writeValue<uint8_t>(count);
    } else {
        writeValue<uint8_t>(0xFF);
        writeValue<uint32_t>(count);
    }
}

void CByteBuffer::writeTaggedShort(uint32_t registerSet, uint16_t index, bool more) {
    const uint8_t kind = registerSet == 0 ? 3 : registerSet == 1 ? 2 : 1;
    writeValue<uint8_t>(kind | (more ? 0x80 : 0));
    writeValue<uint16_t>(index);
}

void CByteBuffer::writeTaggedShortByte(uint32_t registerSet, uint16_t index, uint8_t count, bool more) {
    writeTaggedShort(registerSet, index, more);
    writeValue<uint8_t>(count);
}

void CByteBuffer::writeFlaggedIndex(uint32_t index, bool more) {
    // Adding 1 keeps 0 free: index 5 with `more` is 0x85 and goes out as 0x86. Index 127 with
    // `more` would wrap to 0.
    writeValue<uint8_t>((index | (more ? 0x80 : 0)) + 1);
}

void CByteBuffer::writeFlaggedRegisterByte(uint32_t registerSet, uint32_t index, bool more) {
    writeFlaggedIndex(index | (registerSet == 1 ? 0x40 : 0), more);
}
