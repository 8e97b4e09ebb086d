#pragma once

#include "foundation/streams.h"
#include "geometry/geometry.h"
#include "geometry/geometryrigid.h"
#include "host/reports.h"

#include <string>

// The side of a crate, which looks towards cameras that look along z: two units wide, with a texture of that name.
inline std::string describeWall(const std::string& texture) {
    return R"(<root><Mesh>
 <Materials><e><Name t="5">wall</Name><Type t="5">std</Type><DiffuseMap><Name t="5">)" +
           texture + R"(</Name></DiffuseMap></e></Materials>
 <Vertices><e t="7">-1,-1,0</e><e t="7">-1,1,0</e><e t="7">1,1,0</e><e t="7">1,-1,0</e></Vertices>
 <Normals><e t="7">0,0,-1</e></Normals>
 <Coords><Diffuse><e t="2">0</e>
  <e><e t="6">0,1</e><e t="6">0,0</e><e t="6">1,0</e></e>
  <e><e t="6">0,1</e><e t="6">1,0</e><e t="6">1,1</e></e></Diffuse></Coords>
 <Faces>
  <e><e t="2">0</e><e t="2">1</e><e t="2">2</e><e t="2">0</e><e t="2">0</e><e t="2">0</e><e t="2">0</e></e>
  <e><e t="2">0</e><e t="2">2</e><e t="2">3</e><e t="2">0</e><e t="2">0</e><e t="2">0</e><e t="2">0</e></e></Faces>
</Mesh></root>)";
}

inline std::string importRigid(renderer::Geometry& geometry, const std::string& description) {
    CMemoryReadStream source(description);
    CMemoryWriteStream prefab;
    geometry.importPrefabRigid(prefab, source, nullptr);
    return prefab.bytes;
}
