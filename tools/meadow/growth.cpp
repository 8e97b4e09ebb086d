/*
 * Grows a plant from its description as a list of ribbons, then measures it and colours it point
 * by point. The constructor does all the growing: grow places the shoots of one kind, growOne
 * shapes one of them and calls grow again for those on it, and each ribbon is appended after its
 * parent. That order is the depth from back to front, which at relies on. Afterwards outline and
 * at only read the ribbons and the size.
 */
#include "growth.h"

#include "foundation/math.h"
#include "samples/noise.h"

#include <numbers>
#include <numeric>

namespace {

constexpr float radian = std::numbers::pi_v<float> / 180;

// Rises to 1 where a shoot is widest and falls to 0 at its tip.
float bulge(float along, float widest, bool isPointed = false) {
    // The distance from the widest place is 0 there and 1 at either end, so the root narrows to 0
    // as well unless widest is 0. The square root makes a round end; without it the sides meet in
    // a point. With widest 0.5, along 0.75 gives 0.87 round and 0.75 pointed.
    const bool isAbove = along > widest;
    const float away = isAbove ? (along - widest) / (1 - widest) : (widest - along) / std::max(widest, 1e-6f);
    const float height = std::max(1 - away * away, 0.0f);
    return isAbove && isPointed ? height : std::sqrt(height);
}

// From the name, so that a plant stays as it is when others come before it.
uint32_t seedOf(const std::string& name) {
    uint32_t seed = 0;
    for (const char letter : name) seed = hash(letter, 0, 0, seed);
    return seed;
}

}  // namespace

Growth::Growth(const Plant& plant) : shade_(plant.shade), seed_(seedOf(plant.name)) {
    for (const Shoot& shoot : plant.shoots) grow(shoot, nullptr, 1);
    // The foot is at x 0, so the farther side counts twice: a plant from -0.2 to 0.3 m is 0.6 m
    // wide.
    for (const Ribbon& ribbon : ribbons_)
        size_ = maximum(size_, {2 * std::max(-ribbon.low.x, ribbon.high.x), ribbon.high.y});
}

float Growth::next() {
    // One draw more or less shifts all that come after it and so changes the rest of the plant.
    return random(drawn_++, 0, seed_);
}

void Growth::grow(const Shoot& shoot, const Ribbon* parent, float light) {
    std::vector<uint32_t> order(shoot.count);
    std::iota(order.begin(), order.end(), 0);
    // A shuffle from the end, so that depth does not follow the places from one side to the other.
    // The factor 0.999 keeps the index below i even for a draw of 1.
    for (uint32_t i = shoot.count; i > 1; --i)
        std::swap(order[i - 1], order[truncToInt<uint32_t>(next() * 0.999f * static_cast<float>(i))]);
    for (uint32_t i = 0; i < shoot.count; ++i) {
        // Each shoot has a slot of its own and stays between 0.2 and 0.8 of it: with 4 shoots,
        // slot 2 and a draw of 0.5 give 0.625.
        const float share = (static_cast<float>(order[i]) + 0.2f + 0.6f * next()) / static_cast<float>(shoot.count);
        // What stands behind gets less light.
        const float behind = parent ? 0 : shade_ / 2 * (1 - static_cast<float>(i) / static_cast<float>(shoot.count));
        growOne(shoot, share, shoot.isPaired && order[i] % 2, parent, light * (1 - behind));
    }
}

void Growth::growOne(const Shoot& shoot, float share, bool isOtherSide, const Ribbon* parent, float light) {
    // On a parent the place is a share of its length, on the ground it is metres from the foot.
    const float place = shoot.place.at(share), side = isOtherSide ? -1.0f : 1.0f;
    const float lean = side * shoot.lean.at(share) * radian;
    const float straight = parent ? parent->angleAt(place) : 0;

    Ribbon ribbon;
    ribbon.angle = straight + lean;
    // Takes the sign of the lean, so that shoots on both sides bend as mirror images.
    ribbon.bend = (lean < 0 ? -1.0f : 1.0f) * next(shoot.bend) * radian;
    ribbon.length = next(shoot.length);
    if (shoot.longest >= 0) ribbon.length *= bulge(share, shoot.longest);
    ribbon.width = next(shoot.width);
    ribbon.widest = shoot.widest;
    ribbon.isPointed = shoot.isPointed;
    light *= 0.88f + 0.24f * next();
    // Drawn even if otherShare is 0, so that another share changes colours but no shapes.
    const bool isOther = next() < shoot.otherShare;
    ribbon.root = (isOther ? shoot.other : shoot.root) * light;
    ribbon.tip = (isOther ? shoot.other : shoot.tip) * light;

    CVector2 point = parent ? parent->pointAt(place) : CVector2{place, 0};
    const CVector2 axis = {std::sin(straight), std::cos(straight)};
    ribbon.low = ribbon.high = point;
    for (int i = 0; i <= Ribbon::pieces; ++i) {
        ribbon.points[static_cast<size_t>(i)] = point;
        ribbon.low = minimum(ribbon.low, point);
        ribbon.high = maximum(ribbon.high, point);
        // The angle in the middle of a piece stands for all of it. Flatness then takes its share
        // of the step along the parent, or along the upright for shoots from the ground: at 1 only
        // the sideways part is left.
        const float angle = ribbon.angleAt((static_cast<float>(i) + 0.5f) / Ribbon::pieces);
        const CVector2 step = CVector2{std::sin(angle), std::cos(angle)} * (ribbon.length / Ribbon::pieces);
        point += step - axis * (shoot.flatness * dot(step, axis));
    }
    const float half = ribbon.width / 2;
    ribbon.low -= CVector2{half, half};
    ribbon.high += CVector2{half, half};

    ribbons_.push_back(ribbon);
    // The children get the local ribbon, because a pointer into ribbons_ would dangle as soon as
    // their own push_back moves the vector.
    for (const Shoot& child : shoot.shoots) grow(child, &ribbon, light);
}

std::vector<float> Growth::outline(uint32_t pieces) const {
    std::vector<float> reach(pieces + 1, size_.x / 2);
    for (uint32_t row = 0; row <= pieces; ++row) {
        // As narrow as the others allow.
        float needed = 0;
        const auto add = [&](const CVector2& point) {
            const float place = std::clamp(point.y / size_.y, 0.0f, 1.0f) * static_cast<float>(pieces);
            const uint32_t below = std::min(static_cast<uint32_t>(place), pieces - 1);
            if (below != row && below + 1 != row) return;
            const float share = place - static_cast<float>(below), own = below == row ? 1 - share : share;
            const float other = reach[below == row ? below + 1 : below];
            // Solves the line between two rows for this one. For a point at place 2.25 with x 0.4,
            // and a reach of 1 in row 3, row 2 needs (0.4 - 0.25 * 1) / 0.75 = 0.2, and row 3 is
            // then worked out from that 0.2. With own 0 the point lies on the other row, and this
            // would divide by 0.
            if (own > 0) needed = std::max(needed, (std::abs(point.x) - (1 - own) * other) / own);
        };
        for (const Ribbon& ribbon : ribbons_) {
            for (const CVector2& point : ribbon.points)
                for (const float x : {-ribbon.width / 2, ribbon.width / 2})
                    for (const float y : {-ribbon.width / 2, ribbon.width / 2}) add(point + CVector2{x, y});
        }
        reach[row] = std::min(needed, reach[row]);
    }
    return reach;
}

CVector2 Growth::Ribbon::pointAt(float along) const {
    const float place = std::clamp(along, 0.0f, 1.0f) * pieces;
    // The end belongs to the last piece with a share of 1, since a piece of its own would need a
    // point past the array.
    const int piece = std::min(static_cast<int>(place), pieces - 1);
    return mix(points[static_cast<size_t>(piece)], points[static_cast<size_t>(piece) + 1],
               place - static_cast<float>(piece));
}

Growth::Hit Growth::look(const Ribbon& ribbon, const CVector2& place) {
    float outside = std::numeric_limits<float>::max(), foundAlong = 0, foundAcross = 0;
    for (size_t i = 0; i < Ribbon::pieces; ++i) {
        const CVector2 from = place - ribbon.points[i], piece = ribbon.points[i + 1] - ribbon.points[i];
        const float share = saturate(dot(from, piece) / std::max(dot(piece, piece), 1e-12f));
        const CVector2 away = from - piece * share;
        const float along = (static_cast<float>(i) + share) / Ribbon::pieces, distance = std::sqrt(dot(away, away));
        const float half = ribbon.width / 2 * bulge(along, ribbon.widest, ribbon.isPointed);
        if (distance - half >= outside) continue;
        outside = distance - half;
        foundAlong = along;
        // From -1 at the left edge to 1 at the right, looking from root to tip. The fold below
        // makes of this 0.88 at the left edge, 1.07 in the middle and 1.02 at the right.
        const float side = piece.x * from.y - piece.y * from.x > 0 ? -1.0f : 1.0f;
        foundAcross = half > 0 ? side * std::min(distance / half, 1.0f) : 0;
    }
    // A fold along the middle: one half looks at the sky.
    const float fold = 1 + 0.14f * smoothstep(-0.35f, 0.35f, foundAcross) - 0.12f * foundAcross * foundAcross;
    return {outside, mix(ribbon.root, ribbon.tip, foundAlong) * fold};
}

Texel Growth::at(const CVector2& at) const {
    const CVector2 place = {(at.x - 0.5f) * size_.x, (1 - at.y) * size_.y};
    // Light fades towards the ground.
    const float light = 1 - shade_ * smoothstep(0.45f, 0, 1 - at.y);
    Hit nearest = {std::numeric_limits<float>::max(), {}};
    for (auto ribbon = ribbons_.rbegin(); ribbon != ribbons_.rend(); ++ribbon) {
        // The box includes the full width, so a ribbon is never nearer than its box. Squares will
        // do for the comparison, as nearest.outside stays above 0: a place inside returns at once.
        const CVector2 beside = maximum(maximum(ribbon->low - place, place - ribbon->high), CVector2{});
        if (dot(beside, beside) >= nearest.outside * nearest.outside) continue;
        const Hit hit = look(*ribbon, place);
        if (hit.outside <= 0) return {hit.color * light, 0, 1};
        if (hit.outside < nearest.outside) nearest = hit;
    }
    return {nearest.color * light, 0, 0};
}
