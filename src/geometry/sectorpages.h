#pragma once

#include "geometry/bakelight.h"
#include "geometry/simplemesh.h"
#include "norvane/host.h"

namespace renderer {

// The lit faces of a level in one of its sectors, with their mesh.
struct SectorFaces {
    CMergeableMesh mesh;
    std::vector<uint32_t> faces;
};

// Puts sectors that one sees through each other's portals on one page, as far as there is room. The group of a page is
// the first of its sectors.
std::vector<FacePage> layOutSectors(const CFacePictures& pictures, std::map<uint32_t, SectorFaces> sectors,
                                    engine::ISectorData& portals);

}  // namespace renderer
