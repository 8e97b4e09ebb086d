/*
 * Turns the pictures of a sky box into a given number of directional lights. The directions are
 * laid out first and do not depend on the pictures. Then each picture is read at a level of 32 by
 * 32 pixels, and each pixel above the horizon adds its light to the one direction that fits it
 * best.
 */
#include "skylight.h"

#include "foundation/math.h"
#include "norvane/texturebuilder.h"

#include <algorithm>
#include <numbers>
#include <stdexcept>

using namespace renderer;

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr uint32_t edge = 32;  // of a level of the pictures that is fine enough

// A picture of the sky, seen from inside: its middle is at a distance of 1.
struct Side {
    const char* name;
    CVector3 middle, right, down;
};
// There is no picture for below, since places under the horizon would be left out anyway.
constexpr Side sides[] = {
    {"_south", {0, 0, -1}, {-1, 0, 0}, {0, -1, 0}}, {"_north", {0, 0, 1}, {1, 0, 0}, {0, -1, 0}},
    {"_west", {-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},   {"_east", {1, 0, 0}, {0, 0, -1}, {0, -1, 0}},
    {"_up", {0, 1, 0}, {1, 0, 0}, {0, 0, 1}},
};

// Evenly over the upper half, from the horizon upwards.
std::vector<SkyLight> spread(uint32_t count) {
    // The golden angle, about 2.4 radians, keeps successive directions from lining up above each
    // other.
    const float turn = pi * (3 - std::sqrt(5.0f));
    std::vector<SkyLight> lights;
    for (uint32_t i = 0; i < count; ++i) {
        // Equal steps in height cut a sphere into bands of equal area, so each light stands for a
        // like part of the sky. A count of 4 gives 0.125, 0.375, 0.625 and 0.875.
        const float up = (static_cast<float>(i) + 0.5f) / static_cast<float>(count),
                    around = turn * static_cast<float>(i);
        const float wide = std::sqrt(1 - up * up);
        lights.push_back({{wide * std::cos(around), -up, wide * std::sin(around)}, {}});
    }
    return lights;
}

// visit(place on the side, colour) for each pixel.
template <typename Visit>
void forEachPixel(ITextureBuilder& builder, const std::filesystem::path& file, const Side& side, Visit visit) {
    const ReleasePtr<ITBImage> image(builder.loadImageFromFile(file.u16string().c_str(), nullptr));
    if (!image) throw std::runtime_error("there is no picture " + file.string());
    image->convert(ITBImage::rgb);
    const auto picture = [&] { return queryInterface<ITBImage2D>(image->getStorageInterface()); };
    uint32_t width = 0, height = 0, level = 0, pitch = 0;
    if (picture()) picture()->getSize(&width, &height);
    while (width >> level > edge) ++level;
    if (width != edge << level || height != width)
        throw std::runtime_error(file.string() + " is no picture of a sky: those have 32, 64, 128... pixels each way");
    const void* texels = picture()->lock(level, true, &pitch);
    if (!texels) {  // it has no smaller levels
        image->generateMipmaps();
        texels = picture()->lock(level, true, &pitch);
    }
    const auto* const pixels = static_cast<const uint8_t*>(texels);
    for (uint32_t y = 0; y < edge; ++y) {
        for (uint32_t x = 0; x < edge; ++x) {
            // From the number of a pixel to its centre between -1 and 1: 0 becomes -0.96875, 31
            // becomes 0.96875.
            const auto part = [](uint32_t pixel) { return (static_cast<float>(pixel) * 2 + 1) / edge - 1; };
            const uint8_t* const pixel = pixels + y * pitch + x * 4;  // blue, green, red
            visit(side.middle + side.right * part(x) + side.down * part(y),
                  ColorRGB{pixel[2] / 255.0f, pixel[1] / 255.0f, pixel[0] / 255.0f});
        }
    }
    picture()->unlock(level);
}

}  // namespace

std::vector<SkyLight> measureSky(IRenderer& renderer, const std::filesystem::path& textures, const std::string& name,
                                 uint32_t count) {
    std::vector<SkyLight> lights = spread(count);
    for (const Side& side : sides) {
        forEachPixel(*renderer.getTextureBuilder(), textures / (name + side.name + ".tex"), side,
                     [&](const CVector3& place, const ColorRGB& color) {
                         if (place.y <= 0) return;
                         // The solid angle of a pixel: its area is (2 / edge)², and distance and
                         // slant together shrink it by the cube of the distance. In the middle of
                         // a side that is about 0.0039, in a corner about 0.0008.
                         const float distance = length(place),
                                     angle = 4 / (distance * distance * distance * edge * edge);
                         // Directions point away from the sky and places towards it, so the
                         // smallest product marks the best match.
                         SkyLight& nearest = *std::ranges::min_element(
                             lights, {}, [&](const SkyLight& light) { return dot(light.direction, place); });
                         // Weighted by the cosine to the ground, the angles of the upper half add
                         // up to pi. Dividing by it makes a white sky give 1.
                         nearest.color += color * (angle / pi);
                     });
    }
    return lights;
}
