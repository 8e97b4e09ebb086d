#pragma once

#include "effects/distanceorder.h"
#include "effects/renderchunks.h"

#include <array>
#include <vector>

namespace renderer {

// Sorts the faces of a chunk that is seen through, the farthest first.
class CPolygonSorter final : IFacesCallback {
public:
    // The eye is in the chunk's own space.
    void sort(ISortedCallback& callback, IRenderChunkView& chunk, const CVector3& eye);

    uint32_t triangleCount() const { return triangleCount_; }
    void writeIndices(uint16_t* indices) const;  // three for each triangle

private:
    using Face = std::array<uint16_t, 4>;  // a triangle ends with `noVertex`
    static constexpr uint16_t noVertex = 0xFFFF;

    void addTriangles(uint32_t count, const uint16_t* indices, const CVector3* centers) override;
    void addQuads(uint32_t count, const uint16_t* indices, const CVector3* centers) override;

    template <typename FaceAt>
    void addFaces(uint32_t count, const CVector3* centers, const FaceAt& faceAt);

    CVector3 eye_;
    std::vector<Face> faces_;
    std::vector<DistanceEntry> order_, scratch_;
    uint32_t triangleCount_ = 0;
};

}  // namespace renderer
