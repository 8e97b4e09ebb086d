#include "geometry/geometry.h"

#include "foundation/identifiers.h"
#include "geometry/compositegeometry.h"
#include "geometry/geometrybillboard.h"
#include "geometry/geometrydynamic.h"
#include "geometry/geometrystatic.h"

namespace renderer {

template <typename Load>
auto Geometry::orLog(const std::string& kind, const Load& load) -> decltype(load()) {
    try {
        return load();
    } catch (const std::exception& error) {
        scenes_.core().log("Error creating " + kind + " geometry (" + error.what() + ")", LogLevel::error);
        throw;
    }
}

IGeometryStatic* Geometry::createGeometryStatic(IReadStream& source, IMissingTextureCallback* missingTexture,
                                                IGeneric** importData) {
    return new CGeometryStatic(scenes_, importSystem_, source, missingTexture, importData);
}

IGeometryStatic* Geometry::loadGeometryStatic(IReadStream& stream, IXmlReaderNode* description, uint32_t identifier,
                                              IGeneric** importData) {
    return orLog("static", [&] { return new CGeometryStatic(scenes_, identifier, stream, description, importData); });
}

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
