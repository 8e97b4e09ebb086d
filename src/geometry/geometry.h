#pragma once

#include "geometry/import/importsystem.h"
#include "norvane/geometry.h"

namespace renderer {

class Scenes;

// Everything that has vertices.
class Geometry {
public:
    explicit Geometry(Scenes& scenes) : scenes_(scenes) {}

    Scenes& scenes() const { return scenes_; }
    CImportSystem& importSystem() { return importSystem_; }

    // As in IRenderer. What cannot be made is an exception.
    IGeometryBillboard* createGeometryBillboard(uint64_t texture);
    IGeometryDynamic* loadGeometryDynamic(IReadStream& stream, IXmlReaderNode* description, uint32_t identifier);
    IGeometryDynamic* createGeometryDynamicEx();
    ICompositeGeometry* loadCompositeGeometry(IXmlReaderNode& description, uint32_t identifier);
    ICompositeGeometry* createCompositeGeometryEx(uint32_t identifier);

private:
    Scenes& scenes_;
    CImportSystem importSystem_;
};

}  // namespace renderer
