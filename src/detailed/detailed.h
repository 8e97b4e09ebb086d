/*
 * Makes and loads meadows, still or swaying, for one Geometry.
 */
#pragma once

#include "norvane/detailedobjects.h"

namespace renderer {

class Geometry;

// Meadows.
class Detailed {
public:
    // Keeps only a reference, so geometry must outlive this object.
    explicit Detailed(Geometry& geometry) : geometry_(geometry) {}

    // As in IRenderer. What cannot be made is an exception.
    IGeometryDetailedObjectStatic* createDetailedObjectStatic(bool bent, IReadStream& source, IGeneric** importData);
    // The description must not be null: its type attribute tells whether the plants are bent.
    IGeometryDetailedObjectStatic* loadDetailedObjectStatic(IReadStream& stream, IXmlReaderNode* description,
                                                            uint32_t identifier, bool* prefabsChanged,
                                                            IGeneric** importData);
    IGeometryDetailedObjectAnim* createDetailedObjectAnim(bool bent, IReadStream& source, IGeneric** importData);
    // The description must also hold DOAmplitude and DOSpeed, which are set on the loaded object.
    IGeometryDetailedObjectAnim* loadDetailedObjectAnim(IReadStream& stream, IXmlReaderNode* description,
                                                        uint32_t identifier, bool* prefabsChanged,
                                                        IGeneric** importData);

private:
    Geometry& geometry_;
};

}  // namespace renderer
