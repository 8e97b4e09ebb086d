#pragma once

#include "host/description.h"
#include "norvane/geometry.h"
#include "norvane/renderer.h"

#include <string>
#include <vector>

namespace host {

// A character of a place. The host turns its bones, and then shows it so:
//
//     figure.turn(head, {0.2f, 0, 0});
//     figure.pose(place);
class Figure {
public:
    // From a description by norvane_makeworld, which says where it stands at first.
    Figure(renderer::IRenderer& renderer, const Element& description);

    renderer::ICompositeGeometry& geometry() { return *geometry_; }  // belongs to the scene that it is in
    void end();                                                      // where its scene goes on without it

    // Throws std::runtime_error when there is none with the name.
    size_t findBone(std::string_view name) const;
    const CVector3& beginOf(size_t bone) const { return bones_[bone].from; }

    // Around its beginning, with all that hangs on it: x leans it forwards, y turns it to the right, z leans it to the
    // right, all in radians. Then it moves.
    void turn(size_t bone, const CVector3& angles, const CVector3& way = {});
    void pose(const CMatrix& place);

    CVector3 endOf(size_t bone) const;  // in the world, as it was posed

private:
    static constexpr size_t none = SIZE_MAX;
    struct Bone {
        std::string name;
        size_t parent;
        CVector3 from, to;
        CMatrix own;     // from its pose in the prefab, where its parent has stayed
        CMatrix motion;  // with those of its parents
        uint32_t number;
    };

    std::vector<Bone> bones_;  // parents come first
    CMatrix place_;
    renderer::ICompositeGeometry* geometry_;
    renderer::IGeometryBAnim* body_;
};

}  // namespace host
