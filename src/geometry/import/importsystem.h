/*
 * Holds the smallest edge length and the smallest area that a face may have, and lets the host
 * read and change them through its interface. The optimisers stand beside them without using them,
 * so a changed limit shows only in later calls of the thinness test.
 */
#pragma once

#include "norvane/prefabs.h"

namespace renderer {

// What all imports keep to, and the optimisers for meshes of the host's own.
class CImportSystem final : public IImportSystem {
public:
    bool isTooThin(const CVector3& a, const CVector3& b, const CVector3& c) const;

    // IImportSystem
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    float getMinEdgeLength() override { return minEdgeLength_; }
    // The value is taken as it comes. With both limits at 0 even three equal corners pass
    // `isTooThin`, since 0 >= 0 holds.
    void setMinEdgeLength(float length) override { minEdgeLength_ = length; }
    float getMinFaceArea() override { return minFaceArea_; }
    void setMinFaceArea(float area) override { minFaceArea_ = area; }
    bool optimizeFaces32(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount, const uint32_t* indices) override;
    bool optimizeFaces16(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount, const uint16_t* indices) override;
    bool optimizeVertices32(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                            const uint32_t* indices) override;
    bool optimizeVertices16(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                            const uint16_t* indices) override;

private:
    float minEdgeLength_ = 1e-8f;
    // The area itself, not the length of the cross product: `isTooThin` doubles it before it
    // compares.
    float minFaceArea_ = 1e-8f;
};

}  // namespace renderer
