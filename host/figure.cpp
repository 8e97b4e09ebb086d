/*
 * Moves the bones of a character and places it in the world. `turn` only notes a bone's own
 * movement; `pose` joins it with those of the parents and hands the result to the renderer, so
 * nothing is seen to move before that call. `endOf` answers for the last pose. Destroying a figure
 * releases nothing: `end` does that.
 */
#include "host/figure.h"

#include "foundation/math.h"
#include "foundation/text.h"
#include "host/reports.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace host {

namespace {

CMatrix3 rotate(const CVector3& angles) {
    const CVector3 s = {std::sin(angles.x), std::sin(angles.y), std::sin(angles.z)};
    const CVector3 c = {std::cos(angles.x), std::cos(angles.y), std::cos(angles.z)};
    // Each row is where one axis goes: at a quarter turn the second row is {0, 0, 1}, so what
    // pointed up points ahead.
    const CMatrix3 forwards = {{{1, 0, 0}, {0, c.x, s.x}, {0, -s.x, c.x}}};
    const CMatrix3 around = {{{c.y, 0, -s.y}, {0, 1, 0}, {s.y, 0, c.y}}};
    const CMatrix3 aside = {{{c.z, -s.z, 0}, {s.z, c.z, 0}, {0, 0, 1}}};
    return transformVectors3(transformVectors3(aside, forwards), around);
}

}  // namespace

Figure::Figure(renderer::IRenderer& renderer, const Element& description)
    : geometry_(renderer.createCompositeGeometryEx(0)) {
    const std::string prefab = description.get<std::string>("prefab");
    ErrorSink sink;
    body_ = renderer.createGeometryBAnim(geometry_, utf8ToWide(prefab).c_str(), &sink, nullptr);
    // A constructor that throws leaves no figure on which `end` could be called, so the geometry
    // is released first.
    if (!body_) {
        geometry_->release();
        throw std::runtime_error(prefab + ": " + sink.lastText());
    }
    // It takes its light from where it stands, not from below the floor.
    CAabb3D box;
    geometry_->getBounds(&box);
    geometry_->setLightingEnvelope(box);
    for (const Element& bone : description.children("Bone")) {
        const auto name = bone.get<std::string>("name");
        // `findBone` sees only the bones added so far, so a parent must be described before its
        // children, or this throws.
        bones_.push_back({.name = name,
                          .parent = bone.has("parent") ? findBone(bone.get<std::string>("parent")) : none,
                          .from = bone.get<CVector3>("from"),
                          .to = bone.get<CVector3>("to"),
                          .own = {},
                          .motion = {},
                          .number = body_->findBone(name.c_str())});
    }
    pose(description.get("place", CMatrix()));
}

void Figure::end() {
    body_->release();
    geometry_->release();
}

size_t Figure::findBone(std::string_view name) const {
    const auto found = std::ranges::find(bones_, name, &Bone::name);
    if (found == bones_.end()) throw std::runtime_error("there is no bone " + std::string(name));
    return static_cast<size_t>(found - bones_.begin());
}

void Figure::turn(size_t bone, const CVector3& angles, const CVector3& way) {
    const CMatrix3 rotation = rotate(angles);
    const CVector3& joint = bones_[bone].from;
    // The shift keeps the joint in place. A joint at {0, 1, 0} leant forwards by a quarter turn
    // would land at {0, 0, 1}; the shift of {0, 1, -1} brings it back. Each call replaces the
    // bone's earlier turn.
    bones_[bone].own = matrixFromRotationTranslation(rotation, joint - transformDirection(joint, rotation) + way);
}

void Figure::pose(const CMatrix& place) {
    for (Bone& bone : bones_) {
        // Parents stand earlier in the list, so their motion is already that of this pose.
        bone.motion = bone.parent == none ? bone.own : multiplyAffineMatrix(bone.own, bones_[bone.parent].motion);
        body_->setBoneMatrix(bone.number, bone.motion);
    }
    geometry_->setWorldMatrix(place);
    place_ = place;
}

CVector3 Figure::endOf(size_t bone) const {
    return transformPoint(transformPoint(bones_[bone].to, bones_[bone].motion), place_);
}

}  // namespace host
