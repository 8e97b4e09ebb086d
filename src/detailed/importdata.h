#pragma once

#include "geometry/import/importsimplemesh.h"
#include "norvane/host.h"

#include <map>
#include <optional>

namespace renderer {

class RendererDevice;

// What a kind of plant was made from.
struct CPlantEntry {
    uint32_t key;  // its colour in the picture, 0xFFRRGGBB
    WText prefab;  // empty without one
    // Where the ground faces at each plant, in its own space. Files do not tell in which order: older ones have that of
    // the picture.
    std::vector<CVector3> normals;
};

// The ground of a meadow and the sources of its plants. The host may keep it, and needs it for all changes.
//
//      chunk 0
//      mesh          as TexturedMesh, in its own space
//      entries       key, name of the prefab, number of normals, normals; the meadow knows how many
//      24            centre and half extents of the mesh
class CImportData final : public IGeneric {
public:
    // From the description of a mesh, which also says where the ground lies.
    CImportData(IReadStream& description, CMatrix* world);
    CImportData(CChunkReader& reader, uint32_t entryCount);
    void write(CChunkWriter& writer) const;

    void* query(uint32_t) override { return nullptr; }

    TexturedMesh mesh;
    std::vector<CPlantEntry> entries;
    CAabb3D bounds;
};

// A place for a plant, in the space of the ground.
struct DensitySample {
    CVector3 position, normal;
};
using DensitySampleMap = std::map<uint32_t, std::vector<DensitySample>>;  // by the colours, 0xFFRRGGBB

// Finds a place for each texel of a picture that lies on the mesh and is not black. Outside 0 to 1 the picture repeats.
// Nothing, and a report, for a picture that cannot be read, or means millions of plants.
std::optional<DensitySampleMap> scanTextureOverMesh(RendererDevice& device, const WChar* nativePicturePath,
                                                    const TexturedMesh& mesh, IErrorSink* sink);

}  // namespace renderer
