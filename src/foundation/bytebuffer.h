#pragma once

#include "foundation/binarystreams.h"

// Grows by what is written to it. Render programs and the keys of generated shaders are such buffers; their lists have
// compact forms of their own.
class CByteBuffer final : public BinaryWriter {
public:
    void writeBlock(const void* data, size_t size) override { bytes.append(static_cast<const char*>(data), size); }

    // One byte below 255, else five. Not the form of writeStreamCount.
    void writeListCount(uint32_t count);

    // Where a shader constant lives. The register set is Direct3D's: 0 bool, 1 integer, 2 float. `more` announces a
    // further entry of the same list.
    void writeTaggedShort(uint32_t registerSet, uint16_t index, bool more);
    void writeTaggedShortByte(uint32_t registerSet, uint16_t index, uint8_t count, bool more);
    // In one byte that is never 0, which stands for an empty list.
    void writeFlaggedIndex(uint32_t index, bool more);
    void writeFlaggedRegisterByte(uint32_t registerSet, uint32_t index, bool more);

    std::string bytes;
};
