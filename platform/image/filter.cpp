/*
 * Scales pictures, fills mip chains and turns heights into normals, working on four floats a texel
 * whatever the formats at both ends. Strips of four rows carry the source into floats piece by
 * piece. Scaling works out the weights of both axes first, then brings each source row to the new
 * width and adds it to every row of the result that it touches. Rows have to be visited from the
 * top down, because a strip is loaded only when its first row comes up.
 */
#include "image/filter.h"

#include "image/convert.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace image {

namespace {

const PixelFormat& floats() {
    static const PixelFormat& format = *findPixelFormat(D3DFMT_A32B32G32R32F);
    return format;
}

// Holds only for images in the format of floats(), whose rows follow one another without padding.
// The image may be const, as its shared memory stays writable.
float* row(const Image& image, uint32_t y) {
    return reinterpret_cast<float*>(image.bytes.get()) + size_t{y} * image.width * 4;
}

// Four rows of a picture as floats, the height of a block: all of a large one would take a quarter of a gigabyte.
class Strip {
public:
    static constexpr uint32_t height = 4;

    explicit Strip(uint32_t width) : image_(floats(), width, height) {}

    // Both are for the strip that the row belongs to.
    void read(const Texels& picture, uint32_t y) const { convert(part(picture, y), colors(picture, y)); }
    void write(const Texels& picture, uint32_t y) const { convert(colors(picture, y), part(picture, y)); }

    // Valid only while the strip of this row is loaded: rows 1 and 5 share the same memory.
    float* at(uint32_t y) const { return row(image_, y % height); }

private:
    // Row 6 lies in strip 1. That starts 4 pitches down in a plain format but 1 pitch down in a
    // block format, whose pitch spans a row of blocks. In a picture 6 rows high this strip has 2
    // rows left.
    static Texels part(Texels picture, uint32_t y) {
        const uint32_t strip = y / height;
        picture.bytes += (picture.format->block ? strip : strip * height) * picture.pitch;
        picture.height = std::min(height, picture.height - strip * height);
        return picture;
    }
    Texels colors(const Texels& picture, uint32_t y) const {
        Texels texels = image_.texels(0, 0);
        texels.height = part(picture, y).height;
        return texels;
    }

    const Image image_;
};

// How much each texel of the source adds to each of the result, along one axis.
struct Weights {
    struct Tap {
        uint32_t texel;
        float weight;
    };

    // Centres are in source texels: going from 4 to 2, scale is 2 and the centres are 1 and 3.
    Weights(uint32_t from, uint32_t to, Filter filter, Edges edges) {
        const double scale = static_cast<double>(from) / to;
        for (uint32_t i = 0; i < to; ++i) {
            const double center = (i + 0.5) * scale;
            starts.push_back(taps.size());
            if (filter == Filter::point) {
                taps.push_back({std::min(static_cast<uint32_t>(center), from - 1), 1});
                continue;
            }
            // The filter reaches this far to both sides of the centre.
            const double reach = filter == Filter::box      ? scale / 2
                                 : filter == Filter::linear ? 1
                                                            : std::max(scale, 1.0);
            // Box weighs by overlap: from 3 to 2, the first result texel covers 0 to 1.5, so
            // texels 0 and 1 get 1 and 0.5, which become 2/3 and 1/3 below. The others fall off
            // evenly from the centre.
            const auto weight = [&](double texel) {
                if (filter != Filter::box) return 1 - std::abs(texel + 0.5 - center) / reach;
                return std::min(texel + 1, center + reach) - std::max(texel, center - reach);
            };
            double sum = 0;
            const size_t first = taps.size();
            // The range is a little wide on purpose, and weights that are negative or nearly zero
            // are dropped. Linear from 2 to 4 has its first centre at 0.25: texels -1 and 0 stay,
            // with 0.25 and 0.75.
            for (double texel = std::floor(center - reach - 0.5); texel < center + reach + 0.5; ++texel) {
                if (weight(texel) < 1e-6) continue;
                taps.push_back({inside(static_cast<int64_t>(texel), from, edges), static_cast<float>(weight(texel))});
                sum += weight(texel);
            }
            // Makes the weights add up to 1, so that an even area keeps its value at any scale.
            for (size_t tap = first; tap < taps.size(); ++tap) taps[tap].weight /= static_cast<float>(sum);
        }
        // One start more than there are texels, so that of() finds the end of the last one too.
        starts.push_back(taps.size());
    }

    // The second remainder is there because % keeps the sign. For size 4, texel -1 becomes 3 when
    // wrapped and 0 when mirrored; texel 4 becomes 0 or 3.
    static uint32_t inside(int64_t texel, int64_t size, Edges edges) {
        const int64_t period = edges == Edges::wrap ? size : 2 * size;
        const int64_t place = (texel % period + period) % period;
        return static_cast<uint32_t>(place < size ? place : period - 1 - place);
    }

    std::span<const Tap> of(uint32_t texel) const {
        return std::span(taps).subspan(starts[texel], starts[texel + 1] - starts[texel]);
    }

    std::vector<size_t> starts;
    std::vector<Tap> taps;
};

// First along the rows, then along the columns.
Image scaled(const Texels& source, uint32_t width, uint32_t height, Filter filter, Edges edges) {
    const Weights across(source.width, width, filter, edges);
    const Weights down(source.height, height, filter, edges);
    // The weights turned round, from source row to result rows: each source row is then converted
    // and narrowed just once, and no more than one strip of the source is held.
    std::vector<std::vector<Weights::Tap>> targets(source.height);  // the rows of the result that a row adds to
    for (uint32_t y = 0; y < height; ++y)
        for (const auto [texel, weight] : down.of(y)) targets[texel].push_back({y, weight});

    const Image result(floats(), width, height);
    const Strip strip(source.width);
    std::vector<float> narrow(size_t{width} * 4);
    for (uint32_t y = 0; y < source.height; ++y) {
        if (y % Strip::height == 0) strip.read(source, y);
        const float* in = strip.at(y);
        float* out = narrow.data();
        for (uint32_t x = 0; x < width; ++x, out += 4) {
            std::fill_n(out, 4, 0.0f);
            for (const auto [texel, weight] : across.of(x))
                for (int c = 0; c < 4; ++c) out[c] += in[texel * 4 + c] * weight;
        }
        for (const auto [target, weight] : targets[y]) {
            // Sums can start right away because a new image is all zeros.
            float* sum = row(result, target);
            for (size_t i = 0; i < narrow.size(); ++i) sum[i] += narrow[i] * weight;
        }
    }
    return result;
}

// Without scaling: the part that both have.
Image cropped(const Texels& source, uint32_t width, uint32_t height) {
    const Image result(floats(), width, height);
    const Strip strip(source.width);
    for (uint32_t y = 0; y < std::min(source.height, height); ++y) {
        if (y % Strip::height == 0) strip.read(source, y);
        std::copy_n(strip.at(y), std::min(source.width, width) * 4, row(result, y));
    }
    return result;
}

}  // namespace

void resample(const Texels& source, const Texels& destination, Filter filter, Edges edges) {
    if (source.width == destination.width && source.height == destination.height) {
        convert(source, destination);
        return;
    }
    // Equal sizes never get here, so they are converted without any filtering.
    const Image result = filter == Filter::none ? cropped(source, destination.width, destination.height)
                                                : scaled(source, destination.width, destination.height, filter, edges);
    convert(result.texels(0, 0), destination);
}

void fillLevels(std::span<const Texels> levels, Filter filter, Edges edges) {
    if (levels.size() < 2) return;
    // The chain is made of floats, so that rounding errors of the levels do not add up.
    Texels source = levels[0];
    Image previous;
    for (const Texels& level : levels.subspan(1)) {
        // The source points into the old `previous`, whose memory is released only by the
        // assignment, after scaled() has finished reading it.
        previous = scaled(source, level.width, level.height, filter, edges);
        source = previous.texels(0, 0);
        convert(previous.texels(0, 0), level);
    }
}

void computeNormals(const Texels& heights, const Texels& normals, float amplitude) {
    const uint32_t width = heights.width;
    const uint32_t height = heights.height;
    std::vector<float> levels(size_t{width} * height);
    const Strip strip(width);
    for (uint32_t y = 0; y < height; ++y) {
        if (y % Strip::height == 0) strip.read(heights, y);
        const float* color = strip.at(y);
        for (uint32_t x = 0; x < width; ++x, color += 4)
            levels[size_t{y} * width + x] = luminance(color[0], color[1], color[2]) * amplitude;
    }
    const auto heightAt = [&](uint32_t x, uint32_t y) { return levels[size_t{y} * width + x]; };

    for (uint32_t y = 0; y < height; ++y) {
        const uint32_t above = y ? y - 1 : height - 1;
        const uint32_t below = y + 1 < height ? y + 1 : 0;
        // The strip is used again for the output. All heights are in `levels` by now, so nothing
        // still needed is overwritten.
        float* out = strip.at(y);
        for (uint32_t x = 0; x < width; ++x, out += 4) {
            const uint32_t left = x ? x - 1 : width - 1;
            const uint32_t right = x + 1 < width ? x + 1 : 0;
            // With 1 on the left, 0 on the right and no slope in v, u is 0.5 and the length about
            // 1.118, giving red 0.72, green 0.5 and blue 0.95. Level ground gives 0.5, 0.5, 1.
            const float u = (heightAt(left, y) - heightAt(right, y)) / 2;
            const float v = (heightAt(x, above) - heightAt(x, below)) / 2;
            const float length = std::sqrt(u * u + v * v + 1);
            out[0] = u / length / 2 + 0.5f;
            out[1] = v / length / 2 + 0.5f;
            out[2] = 1 / length / 2 + 0.5f;
            out[3] = 1;
        }
        // Writes once the strip is full, or at the last row, where part() cuts the height to the
        // rows that are left.
        if (y % Strip::height == Strip::height - 1 || y + 1 == height) strip.write(normals, y);
    }
}

}  // namespace image
