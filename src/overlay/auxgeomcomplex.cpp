/*
 * Treats several auxiliary shapes as one. The constructor takes over the parts with their
 * placements and computes a common box once; drawing and picking then go through the parts, moving
 * matrices, light and rays between the space of the whole and that of each part.
 */
#include "overlay/auxgeomcomplex.h"

#include "geomath/boxes.h"
#include "geomath/viewfrustum.h"

#include <optional>

namespace renderer {

CAuxGeomComplex::CAuxGeomComplex(std::span<IAuxGeometry* const> parts, const CMatrix* placements) {
    parts_.reserve(parts.size());
    std::optional<CBounds3D> whole;
    for (size_t i = 0; i < parts.size(); ++i) {
        // The index still advances, so later parts keep their own placements.
        if (!parts[i]) continue;  // could not be created
        parts_.emplace_back(ReleasePtr<IAuxGeometry>(parts[i]), placements ? placements[i] : CMatrix());
        CAabb3D own;
        parts[i]->getBounds(&own);
        // A turned box is boxed again along the axes, so the result may be larger than the shape
        // but never cuts it.
        const CBounds3D placed = boundsFromAabb(aabbFromObb(transformAabbToObb(parts_.back().placement, own)));
        whole = whole ? CBounds3D{minimum(whole->min, placed.min), maximum(whole->max, placed.max)} : placed;
    }
    if (whole) bounds_ = aabbFromBounds(*whole);
}

void* CAuxGeomComplex::query(uint32_t wanted) {
    return wanted == id || wanted == IAuxGeometry::id ? static_cast<IAuxGeometry*>(this) : nullptr;
}

void CAuxGeomComplex::setCullMode(CullMode mode) {
    for (const ComplexPart& part : parts_) part.shape->setCullMode(mode);
}

void CAuxGeomComplex::draw(IDrawing* drawing, const ColorRGB& color, const CMatrix& world, bool wireframe) {
    for (const auto& [shape, placement] : parts_) {
        // The placement applies first, then the world matrix.
        shape->draw(drawing, color, multiplyAffineMatrix(placement, world), wireframe);
    }
}

void CAuxGeomComplex::drawSubset(uint32_t group, IDrawing* drawing, const ColorRGB& color, const CMatrix& world,
                                 bool wireframe) {
    for (const auto& [shape, placement] : parts_) {
        shape->drawSubset(group, drawing, color, multiplyAffineMatrix(placement, world), wireframe);
    }
}

void CAuxGeomComplex::drawLit(IDrawing* drawing, const ColorRGB& ambient, const CMatrix& world,
                              const CVector3& direction, const ColorRGB& color, bool wireframe) {
    for (const auto& [shape, placement] : parts_) {
        // The light direction goes the opposite way, into the part's space, to match the extended
        // world matrix.
        shape->drawLit(drawing, ambient, multiplyAffineMatrix(placement, world),
                       transformDirection(direction, invertRigidMatrix(placement)), color, wireframe);
    }
}

bool CAuxGeomComplex::pick(const CRay3D& ray, bool edges, float* distance) {
    std::optional<float> nearest;
    for (const auto& [shape, placement] : parts_) {
        // The rigid inverse holds only for placements without scaling, which also keeps distances
        // comparable between parts.
        const CMatrix inverse = invertRigidMatrix(placement);
        const CRay3D ownRay = {transformPoint(ray.origin, inverse), transformDirection(ray.direction, inverse)};
        float found = 0;
        if (!shape->pick(ownRay, edges, &found)) continue;
        // Without a distance to fill in, any hit settles the answer.
        if (!distance) return true;
        if (!nearest || found < *nearest) nearest = found;
    }
    // On a miss the caller's value stays untouched.
    if (nearest) *distance = *nearest;
    return nearest.has_value();
}

}  // namespace renderer
