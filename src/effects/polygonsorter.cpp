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
        const Face& face = faces_[numberOf(entry)];
        for (const int corner : {0, 1, 2}) *indices++ = face[corner];
        if (face[3] == noVertex) continue;
        for (const int corner : {0, 2, 3}) *indices++ = face[corner];
    }
}

void CPolygonSorter::addTriangles(uint32_t count, const uint16_t* indices, const CVector3* centers) {
    for (uint32_t i = 0; i < count; ++i, indices += 3)
        addFace({indices[0], indices[1], indices[2], noVertex}, centers[i]);
}

void CPolygonSorter::addQuads(uint32_t count, const uint16_t* indices, const CVector3* centers) {
    for (uint32_t i = 0; i < count; ++i, indices += 4)
        addFace({indices[0], indices[1], indices[2], indices[3]}, centers[i]);
}

void CPolygonSorter::addFace(const Face& face, const CVector3& center) {
    const CVector3 way = center - eye_;
    order_.push_back(distanceEntry(-dot(way, way), static_cast<uint32_t>(faces_.size())));
    faces_.push_back(face);
    triangleCount_ += face[3] == noVertex ? 1 : 2;
}

}  // namespace renderer
