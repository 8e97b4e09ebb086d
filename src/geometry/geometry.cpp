#include "geometry/geometry.h"

#include "foundation/identifiers.h"
#include "geometry/compositegeometry.h"
#include "geometry/geometrybillboard.h"
#include "geometry/geometrydynamic.h"

namespace renderer {

IGeometryBillboard* Geometry::createGeometryBillboard(uint64_t texture) {
    return new CGeometryBillboard(scenes_, texture);
}

IGeometryDynamic* Geometry::loadGeometryDynamic(IReadStream& stream, IXmlReaderNode* description, uint32_t identifier) {
    return new CGeometryDynamic(scenes_, identifier, stream, description);
}

IGeometryDynamic* Geometry::createGeometryDynamicEx() {
    return new CGeometryDynamic(scenes_);
}

ICompositeGeometry* Geometry::loadCompositeGeometry(IXmlReaderNode& description, uint32_t identifier) {
    return new CCompositeGeometry(identifier, description);
}

ICompositeGeometry* Geometry::createCompositeGeometryEx(uint32_t identifier) {
    return new CCompositeGeometry(identifier ? identifier : generateUID32());
}

}  // namespace renderer
