/*
 * Gathers the triangles and quads that a callback reports for a chunk, and writes them out as
 * triangle indices with the farthest face first. Each sort starts from empty lists, and
 * triangleCount and writeIndices give what the last one left.
 */
#include "effects/polygonsorter.h"

namespace renderer {

void CPolygonSorter::sort(ISortedCallback& callback, IRenderChunkView& chunk, const CVector3& eye) {
    eye_ = eye;
    faces_.clear();
    order_.clear();
    triangleCount_ = 0;
    callback.enumFaces(chunk, *this);
    sortByDistance(order_, scratch_);
}

void CPolygonSorter::writeIndices(uint16_t* indices) const {
    for (const DistanceEntry entry : order_) {
        // A quad 0, 1, 2, 3 becomes the triangles 0, 1, 2 and 0, 2, 3; of a triangle only the
        // first three corners are copied.
        const auto [a, b, c, d] = faces_[numberOf(entry)];
        const std::array<uint16_t, 6> corners = {a, b, c, a, c, d};
        indices = std::copy_n(corners.begin(), d == noVertex ? 3 : 6, indices);
    }
}

void CPolygonSorter::addTriangles(uint32_t count, const uint16_t* indices, const CVector3* centers) {
    addFaces(count, centers, [=](uint32_t i) {
        const uint16_t* const corners = indices + size_t{3} * i;
        return Face{corners[0], corners[1], corners[2], noVertex};
    });
}

void CPolygonSorter::addQuads(uint32_t count, const uint16_t* indices, const CVector3* centers) {
    addFaces(count, centers, [=](uint32_t i) {
        const uint16_t* const corners = indices + size_t{4} * i;
        return Face{corners[0], corners[1], corners[2], corners[3]};
    });
}

template <typename FaceAt>
void CPolygonSorter::addFaces(uint32_t count, const CVector3* centers, const FaceAt& faceAt) {
    // A callback may add faces several times, so numbers go on from those already there.
    const size_t first = faces_.size();
    faces_.resize(first + count);
    order_.resize(first + count);
    for (uint32_t i = 0; i < count; ++i) {
        const CVector3 way = centers[i] - eye_;
        const Face face = faceAt(i);
        // Negated, since the nearest would come first otherwise: distances 2 and 5 give -4 and
        // -25.
        order_[first + i] = distanceEntry(-dot(way, way), static_cast<uint32_t>(first + i));
        faces_[first + i] = face;
        triangleCount_ += face[3] == noVertex ? 1 : 2;
    }
}

}  // namespace renderer
