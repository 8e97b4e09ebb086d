#include "noise.h"
#include "surfaces.h"

#include <numbers>

// The sky of a summer's evening over a lake. Below the horizon lies the lake, which mirrors it.

namespace {

constexpr float pi = std::numbers::pi_v<float>;

ColorRGB makeAir(const CVector3& direction, const CVector3& sun) {
    const float up = std::max(direction.y, 0.0f);
    const float aside = (direction.x * sun.x + direction.z * sun.z) /
                        std::max(std::hypot(direction.x, direction.z) * std::hypot(sun.x, sun.z), 1e-4f);
    const float near = 0.5f + 0.5f * aside;  // 1 below the sun, 0 on the other side
    const float toSun = std::max(dot(direction, sun), 0.0f);

    const ColorRGB top = {0.105f, 0.175f, 0.345f};
    const ColorRGB middle = mix(ColorRGB{0.25f, 0.335f, 0.52f}, ColorRGB{0.46f, 0.51f, 0.60f}, near * near);
    // Away from the sun the shadow of the earth rises, with a rosy band above it.
    const ColorRGB rosy =
        mix(ColorRGB{0.60f, 0.46f, 0.52f}, ColorRGB{0.93f, 0.64f, 0.42f}, smoothstep(0.25f, 0.95f, near));
    const ColorRGB low =
        mix(ColorRGB{0.33f, 0.38f, 0.52f}, ColorRGB{1.0f, 0.60f, 0.27f}, smoothstep(0.3f, 0.95f, near));
    ColorRGB color = mix(middle, top, smoothstep(0.12f, 0.85f, up));
    color = mix(rosy, color, smoothstep(0.05f, 0.36f, up));
    color = mix(low, color, smoothstep(-0.02f, 0.13f, up));
    const float glow = 0.42f * std::pow(toSun, 12.0f);
    color += (ColorRGB{1, 1, 1} - color) * ColorRGB{1, 0.62f, 0.30f} * glow;
    color = mix(color, {1, 0.90f, 0.62f}, 0.75f * std::pow(toSun, 110.0f));
    return color;
}

// How much of the light is behind a cloud, and how thick it is.
float cloudAt(const CVector2& place) {
    const float bank = layers(place, {10, 14}, 3, 401), shape = layers(place, {40, 110}, 6, 411);
    return smoothstep(0.12f, 0.85f, shape + 0.75f * bank);
}
float veilAt(const CVector2& place) {
    return smoothstep(0.0f, 1.1f, layers(place, {14, 60}, 6, 421) + 0.4f * layers(place, {5, 6}, 2, 431));
}

ColorRGB makeSky(const CVector3& direction, const CVector3& sun) {
    const float up = direction.y, toSun = std::max(dot(direction, sun), 0.0f);
    ColorRGB color = makeAir(direction, sun);
    color = mix(color, {1, 0.99f, 0.90f}, smoothstep(0.99935f, 0.9997f, toSun));
    if (up < 0.01f) return color;

    // They lie on a plane above, in rows across the wind; those near the sun shine through.
    const CVector2 place = CVector2{0.8f * direction.x - 0.6f * direction.z, 0.6f * direction.x + 0.8f * direction.z} /
                               (up + 0.10f) * 0.028f +
                           CVector2{0.5f, 0.5f};
    const CVector2 toLight = CVector2{0.8f * sun.x - 0.6f * sun.z, 0.6f * sun.x + 0.8f * sun.z} * 0.0045f;
    const float fading = smoothstep(0.015f, 0.14f, up);
    const float veil = 0.55f * veilAt(place + CVector2{0.3f, 0.1f}) * fading;
    const ColorRGB gold = mix(ColorRGB{0.90f, 0.56f, 0.50f}, ColorRGB{1.0f, 0.74f, 0.44f}, std::pow(toSun, 2.0f));
    color = mix(color, mix(gold, color, 0.35f), veil);
    const float cloud = cloudAt(place), behind = cloudAt(place + toLight);
    const ColorRGB shade = mix(ColorRGB{0.25f, 0.27f, 0.38f}, ColorRGB{0.52f, 0.36f, 0.36f}, std::pow(toSun, 3.0f));
    const ColorRGB lit =
        mix(mix(gold, ColorRGB{1, 0.80f, 0.58f}, 0.4f * toSun), shade, smoothstep(0.05f, 0.8f, behind));
    return mix(color, lit, 0.9f * cloud * fading);
}

}  // namespace

ColorRGB dusk(const CVector3& direction) {
    const CVector3 sun = normalizeVector3({-0.945f, 0.21f, 0.25f});
    const bool isWater = direction.y < 0;
    // Far water lies smooth, and mirrors what stands flat over it.
    const CVector3 seen =
        isWater ? normalizeVector3({direction.x, -direction.y * 0.8f + 0.004f, direction.z}) : direction;
    ColorRGB color = makeSky(seen, sun);

    // Mountains behind the lake, lower hills on the other sides.
    const float around = std::atan2(direction.x, direction.z) / (2 * pi) + 0.5f;  // north in the middle, west at 0.25
    const float aside = (direction.x * sun.x + direction.z * sun.z) / std::hypot(sun.x, sun.z);
    const float height = 0.045f + 0.085f * smoothstep(-0.5f, 0.9f, -direction.x * 0.8f + direction.z * 0.75f);
    const float up = seen.y / std::max(std::hypot(seen.x, seen.z), 1e-4f);
    const ColorRGB haze =
        mix(ColorRGB{0.42f, 0.44f, 0.56f}, ColorRGB{0.95f, 0.60f, 0.36f}, smoothstep(0.0f, 1.0f, aside));
    constexpr int rows = 4;
    for (int row = 0; row < rows; ++row) {
        const float nearness = static_cast<float>(row) / (rows - 1);
        const float crags = layers({around, 0.5f}, {9 + 5 * row, 1}, 7, 441 + 10 * static_cast<uint32_t>(row));
        const float skyline = height * (1.05f - 0.85f * nearness) * (1 + 0.55f * crags);
        const ColorRGB slope = mix(ColorRGB{0.33f, 0.34f, 0.47f}, ColorRGB{0.075f, 0.105f, 0.13f}, nearness);
        const ColorRGB seenSlope = mix(slope, haze, (0.62f - 0.5f * nearness) * (1 - 0.5f * saturate(up / height)));
        color = mix(color, seenSlope, smoothstep(0.0012f, -0.0012f, up - skyline));
    }
    if (isWater) {
        const ColorRGB deep = {0.035f, 0.075f, 0.10f};
        color = mix(deep, color, 0.35f + 0.5f * std::exp(direction.y * 5));
    }
    return minimum(color, ColorRGB{1, 1, 1});
}
