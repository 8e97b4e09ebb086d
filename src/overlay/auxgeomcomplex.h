#pragma once

#include "norvane/auxgeometry.h"

#include <memory>
#include <span>
#include <vector>

namespace renderer {

class CAuxGeomComplex final : public IAuxGeomComplex {
public:
    // Takes over the parts. Placements lead from a part's space into that of the whole; null leaves all where they are.
    CAuxGeomComplex(std::span<IAuxGeometry* const> parts, const CMatrix* placements);

    void* query(uint32_t wanted) override;
    void setCullMode(CullMode mode) override;
    void draw(IDrawing* drawing, const ColorRGB& color, const CMatrix& world, bool wireframe) override;
    void drawSubset(uint32_t group, IDrawing* drawing, const ColorRGB& color, const CMatrix& world,
                    bool wireframe) override;
    void drawLit(IDrawing* drawing, const ColorRGB& ambient, const CMatrix& world, const CVector3& direction,
                 const ColorRGB& color, bool wireframe) override;
    void getBounds(CAabb3D* bounds) override { *bounds = bounds_; }
    bool pick(const CRay3D& ray, bool edges, float* distance) override;

private:
    struct ComplexPart {
        ReleasePtr<IAuxGeometry> shape;
        CMatrix placement;
    };

    std::vector<ComplexPart> parts_;
    CAabb3D bounds_;
};

}  // namespace renderer
