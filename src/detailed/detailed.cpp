/*
 * Makes meadows from a source stream or loads saved ones, choosing at run time between template
 * instances that are fixed at compile time. For a new meadow the caller says whether its plants
 * are bent; for a saved one the description says so. Either way a helper builds the plants first,
 * then the object that takes them over, and last hands the import data to a caller who asked for
 * it.
 */
#include "detailed/detailed.h"

#include "detailed/geometrydetailedobject.h"
#include "foundation/chunks.h"
#include "foundation/identifiers.h"

namespace renderer {

namespace {

template <typename Object>
Object* create(Geometry& geometry, IReadStream& source, IGeneric** importData) {
    CMatrix world;
    // CImportData gets the address of world and the plants take the matrix on the next line, so
    // these two steps must stay in this order.
    auto data = std::make_unique<CImportData>(source, &world);
    auto plants = std::make_unique<typename Object::Plants>(geometry, world);
    auto* const object = new Object(geometry, generateUID32(), std::move(plants));
    // Ownership passes to the caller only here, after the last step that may throw. With a null
    // importData the unique_ptr frees the data on return.
    if (importData) *importData = data.release();
    return object;
}

struct Saved {
    IReadStream& stream;
    uint32_t identifier;
};

template <typename Object>
Object* load(Geometry& geometry, const Saved& saved, bool* prefabsChanged, IGeneric** importData) {
    CChunkReader reader(saved.stream);
    std::unique_ptr<CImportData> data;
    // The plants are asked for import data only when the caller wants it; otherwise they get a
    // null pointer in its place.
    auto plants =
        std::make_unique<typename Object::Plants>(geometry, reader, prefabsChanged, importData ? &data : nullptr);
    auto* const object = new Object(geometry, saved.identifier, std::move(plants));
    if (importData) *importData = data.release();
    return object;
}

// Both names are checked, so that an unknown type is an exception rather than a vertical meadow. A
// missing description or attribute throws too.
bool readIsBent(IXmlReaderNode* description) {
    if (!description) throw std::runtime_error("a detailed object needs its description");
    WText name;
    CSafeStringW holder(name);
    if (!description->getAttributeString(description->findAttribute(u"type", true), &holder))
        throw std::runtime_error("invalid detailed-object type");
    if (name != CDOTransformerBent::name && name != CDOTransformerVertical::name)
        throw std::runtime_error("unknown detailed-object type");
    return name == CDOTransformerBent::name;
}

}  // namespace

IGeometryDetailedObjectStatic* Detailed::createDetailedObjectStatic(bool bent, IReadStream& source,
                                                                    IGeneric** importData) {
    if (bent) return create<CGeometryDetailedObjectStatic<CDOTransformerBent>>(geometry_, source, importData);
    return create<CGeometryDetailedObjectStatic<CDOTransformerVertical>>(geometry_, source, importData);
}

IGeometryDetailedObjectStatic* Detailed::loadDetailedObjectStatic(IReadStream& stream, IXmlReaderNode* description,
                                                                  uint32_t identifier, bool* prefabsChanged,
                                                                  IGeneric** importData) {
    const Saved saved = {stream, identifier};
    if (readIsBent(description))
        return load<CGeometryDetailedObjectStatic<CDOTransformerBent>>(geometry_, saved, prefabsChanged, importData);
    return load<CGeometryDetailedObjectStatic<CDOTransformerVertical>>(geometry_, saved, prefabsChanged, importData);
}

IGeometryDetailedObjectAnim* Detailed::createDetailedObjectAnim(bool bent, IReadStream& source, IGeneric** importData) {
    if (bent) return create<CGeometryDetailedObjectAnim<CDOTransformerBent>>(geometry_, source, importData);
    return create<CGeometryDetailedObjectAnim<CDOTransformerVertical>>(geometry_, source, importData);
}

IGeometryDetailedObjectAnim* Detailed::loadDetailedObjectAnim(IReadStream& stream, IXmlReaderNode* description,
                                                              uint32_t identifier, bool* prefabsChanged,
                                                              IGeneric** importData) {
    const bool bent = readIsBent(description);
    // Read before the object exists: a missing or malformed number then throws while there is
    // nothing to free, which matters because object is a raw pointer.
    float amplitude, speed;
    if (!description->getAttributeFloat(description->findAttribute(u"DOAmplitude", true), &amplitude) ||
        !description->getAttributeFloat(description->findAttribute(u"DOSpeed", true), &speed))
        throw std::runtime_error("invalid loop animator parameters");
    const Saved saved = {stream, identifier};
    IGeometryDetailedObjectAnim* object;
    if (bent)
        object = load<CGeometryDetailedObjectAnim<CDOTransformerBent>>(geometry_, saved, prefabsChanged, importData);
    else
        object =
            load<CGeometryDetailedObjectAnim<CDOTransformerVertical>>(geometry_, saved, prefabsChanged, importData);
    // CGeometryDetailedObject::save puts these two values into the description under the same
    // attribute names.
    object->setAmplitude(amplitude);
    object->setSpeed(speed);
    return object;
}

}  // namespace renderer
