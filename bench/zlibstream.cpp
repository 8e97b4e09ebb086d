/*
 * Compares the zlib streams with direct calls of zlib, in both directions, on 65536 floats or 256
 * KiB. The packed bytes are made once, and both readers unpack them into the same array.
 */
#include "figure.h"
#include "foundation/bytebuffer.h"
#include "foundation/streams.h"
#include "foundation/zlibstreams.h"

#include <zlib.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

// Light in a grid: smooth, with some noise.
std::vector<float> lightValues() {
    std::vector<float> values(1 << 16);
    uint32_t noise = 1;
    for (size_t i = 0; i < values.size(); ++i) {
        noise = noise * 1664525 + 1013904223;
        // The whole-number division gives three neighbours the same sine, so 3, 4 and 5 differ by
        // their noise alone. The top two bits make that 0 to 3.
        values[i] = std::round(std::sin(static_cast<float>(i / 3) * 0.001f) * 200) + static_cast<float>(noise >> 30);
    }
    return values;
}

}  // namespace

// The slower of the two directions.
FIGURE("zlib.stream", 1.1) {
    const std::vector<float> values = lightValues();
    const size_t size = values.size() * sizeof(float);
    const std::string packed = compressToBuffer(values.data(), size);
    std::vector<float> copy(values.size());

    const double writing = bench::ratio(
        [&] {
            CByteBuffer buffer;
            CZlibWriterIOS writer(buffer);
            writer.writeArray(values);
            writer.finish();
        },
        [&] {
            // The bound covers the worst case, so the target cannot be too small.
            uLongf length = compressBound(size);
            std::vector<Bytef> target(length);
            compress2(target.data(), &length, reinterpret_cast<const Bytef*>(values.data()), size, 9);
        });
    const double reading = bench::ratio(
        [&] {
            CMemoryReadStream stream(packed);
            CStreamReader source(stream);
            CZlibReaderIOS(source).readBlock(copy.data(), size);
        },
        [&] {
            // Holds the room on the way in and the bytes written on the way out, so it is set
            // again for each run.
            uLongf length = size;
            uncompress(reinterpret_cast<Bytef*>(copy.data()), &length, reinterpret_cast<const Bytef*>(packed.data()),
                       packed.size());
        },
        100);
    bench::remark("zlib.stream: writing " + std::to_string(writing) + ", reading " + std::to_string(reading));
    return std::max(writing, reading);
}
