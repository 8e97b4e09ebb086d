#include "wall.h"

#include "foundation/math.h"
#include "shapes.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace {

constexpr uint32_t archSegments = 12;
constexpr float highestThreshold = 0.1f;  // a window's frame has a sill, a door's has none

// The outline of an opening, from its left foot over the arch to its right one: x along the wall, y up.
std::vector<CVector2> outlineOf(const Opening& opening) {
    const float left = opening.at - opening.width / 2;
    std::vector<CVector2> outline;
    if (opening.height > opening.sill) outline.push_back({left, opening.sill});
    for (const CVector2& point : shapes::makeArch(opening.width, opening.rise, archSegments))
        outline.push_back({left + point.x, opening.height + point.y});
    if (opening.height > opening.sill) outline.push_back({left + opening.width, opening.sill});
    return outline;
}

class WallMaker {
public:
    WallMaker(MeshBuilder& builder, const Wall& wall) : builder_(builder), wall_(wall), openings_(wall.openings) {
        const CVector3 way = wall.to - wall.from;
        length_ = length(way);
        along_ = way / length_;
        left_ = {-along_.z, 0, along_.x};
        std::ranges::sort(openings_, {}, &Opening::at);
        float end = 0;
        for (const Opening& opening : openings_) {
            if (opening.at - opening.width / 2 < end - 0.001f || opening.height + opening.rise > wall.height)
                throw std::runtime_error("an opening does not fit into its wall");
            end = opening.at + opening.width / 2;
        }
        if (end > length_ + 0.001f) throw std::runtime_error("an opening does not fit into its wall");
    }

    void run() {
        for (const bool isLeft : {false, true}) {
            builder_.beginPiece(isLeft && !wall_.inner.empty() ? wall_.inner : wall_.material);
            addSide(isLeft);
        }
        builder_.beginPiece(wall_.material);
        for (const Opening& opening : openings_) addReveal(opening);
        addBand({{0, wall_.height}, {length_, wall_.height}}, {0, 1});
        addEnd(0, {-1, 0});
        addEnd(openings_.size(), {1, 0});
        addFoot();
        for (const Opening& opening : openings_) {
            if (!opening.frame.empty()) addFrame(opening);
            if (opening.isPortal) addPortal(opening);
        }
    }

private:
    CVector3 placeOf(const CVector2& point, float left) const {
        return wall_.from + along_ * point.x + CVector3{0, point.y, 0} + left_ * left;
    }

    // Faces from one side of the wall to the other one.
    void addBand(const std::vector<CVector2>& line, const CVector2& normal) {
        const float half = wall_.thickness / 2;
        for (size_t i = 1; i < line.size(); ++i) {
            const CVector3 corners[] = {placeOf(line[i - 1], -half), placeOf(line[i], -half), placeOf(line[i], half),
                                        placeOf(line[i - 1], half)};
            builder_.addFlatFace(corners, along_ * normal.x + CVector3{0, normal.y, 0});
        }
    }

    void addPlate(bool isLeft, std::initializer_list<CVector2> outline) {
        std::vector<CVector3> corners;
        for (const CVector2& point : outline)
            corners.push_back(placeOf(point, wall_.thickness * (isLeft ? 0.5f : -0.5f)));
        builder_.addFlatFace(corners, isLeft ? left_ : -left_);
    }

    // Where the parts of the wall before an opening, or behind the last one, begin and end: at the heights of both
    // openings beside them, so that all corners meet others.
    std::vector<float> rowsBefore(size_t opening) const {
        std::vector<float> heights = {0, wall_.height};
        if (opening > 0) heights.insert(heights.end(), {openings_[opening - 1].sill, openings_[opening - 1].height});
        if (opening < openings_.size())
            heights.insert(heights.end(), {openings_[opening].sill, openings_[opening].height});
        std::ranges::sort(heights);
        return heights;
    }

    // At a corner of the building it goes on with the side of another wall, which often has the same openings.
    void addEnd(size_t opening, const CVector2& normal) {
        std::vector<CVector2> line;
        for (const float height : rowsBefore(opening)) line.push_back({normal.x > 0 ? length_ : 0, height});
        addBand(line, normal);
    }

    void addSide(bool isLeft) {
        float begin = 0;
        for (size_t i = 0; i <= openings_.size(); ++i) {
            const Opening* const next = i < openings_.size() ? &openings_[i] : nullptr;
            const float end = next ? next->at - next->width / 2 : length_;
            const std::vector<float> heights = rowsBefore(i);
            for (size_t row = 1; row < heights.size(); ++row) {
                const float low = heights[row - 1], high = heights[row];
                if (high - low > 0.001f && end - begin > 0.001f)
                    addPlate(isLeft, {{begin, low}, {end, low}, {end, high}, {begin, high}});
            }
            if (!next) return;
            begin = next->at + next->width / 2;
            if (next->sill > 0) addPlate(isLeft, {{end, 0}, {begin, 0}, {begin, next->sill}, {end, next->sill}});
            const std::vector<CVector2> arch = shapes::makeArch(next->width, next->rise, archSegments);
            for (size_t step = 1; step < arch.size(); ++step) {
                const CVector2 from = {end + arch[step - 1].x, next->height + arch[step - 1].y};
                const CVector2 to = {end + arch[step].x, next->height + arch[step].y};
                addPlate(isLeft, {from, to, {to.x, wall_.height}, {from.x, wall_.height}});
            }
        }
    }

    void addReveal(const Opening& opening) {
        const std::vector<CVector2> outline = outlineOf(opening);
        for (size_t i = 1; i < outline.size(); ++i) {
            const CVector2 way = outline[i] - outline[i - 1];
            const CVector2 inwards = {way.y, -way.x};
            addBand({outline[i - 1], outline[i]}, inwards);
        }
        if (opening.sill > 0) addBand({outline.front(), outline.back()}, {0, 1});
    }

    // Openings that begin at the foot leave it out.
    void addFoot() {
        float begin = 0;
        for (const Opening& opening : openings_) {
            if (opening.sill > 0) continue;
            const float end = opening.at - opening.width / 2;
            if (end - begin > 0.001f) addBand({{begin, 0}, {end, 0}}, {0, -1});
            begin = opening.at + opening.width / 2;
        }
        if (length_ - begin > 0.001f) addBand({{begin, 0}, {length_, 0}}, {0, -1});
    }

    // A little larger than the opening.
    void addPortal(const Opening& opening) {
        constexpr float margin = 0.1f;
        const float left = opening.at - opening.width / 2 - margin, right = opening.at + opening.width / 2 + margin;
        const float low = opening.sill - margin, high = opening.height + opening.rise + margin;
        builder_.addPortal(
            {placeOf({left, low}, 0), placeOf({right, low}, 0), placeOf({right, high}, 0), placeOf({left, high}, 0)});
    }

    // Stones around it that stand out a little, on both sides of the wall. Their edges lean back enough to count as a
    // part of the wall where light is baked: what is so narrow gets too little of its own.
    void addFrame(const Opening& opening) {
        constexpr float width = 0.2f, depth = 0.035f, edge = 0.042f;
        for (const bool isLeft : {false, true}) {
            const float face = wall_.thickness / 2, side = isLeft ? 1.0f : -1.0f;
            shapes::Sweep sweep;
            std::vector<CVector2> outline = outlineOf(opening);
            for (const CVector2& point : outline) sweep.path.push_back(placeOf(point, face * side));
            // The wall's outside is to the right of the way over an arch, or to its left; above the way is away from
            // the opening.
            const float out = -side;
            sweep.profile = {{0, 0}, {out * depth, edge}, {out * depth, width - edge}, {0, width}};
            sweep.isClosed = opening.sill > highestThreshold;
            builder_.beginPiece(opening.frame);
            shapes::addSwept(builder_, sweep);
        }
    }

    MeshBuilder& builder_;
    const Wall& wall_;
    std::vector<Opening> openings_;
    float length_;
    CVector3 along_, left_;
};

}  // namespace

void addWall(MeshBuilder& builder, const Wall& wall) {
    WallMaker(builder, wall).run();
}
