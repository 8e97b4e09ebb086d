#pragma once

#include "foundation/streams.h"
#include "geometry/geometry.h"
#include "geometry/geometryrigid.h"
#include "host/reports.h"
#include "lighting/lightmaplevels.h"

#include <string>

// A square that looks towards cameras which look along z, with a texture of that name: the side of a crate, two units
// wide. It reaches from the given coordinate to 1.
inline std::string describeWall(const std::string& texture, int from = -1) {
    const std::string low = std::to_string(from);
    const auto vertex = [](const std::string& x, const std::string& y) {
        return "<e t=\"7\">" + x + "," + y + ",0</e>";
    };
    return R"(<root><Mesh>
 <Materials><e><Name t="5">wall</Name><Type t="5">std</Type><DiffuseMap><Name t="5">)" +
           texture + R"(</Name></DiffuseMap></e></Materials>
 <Vertices>)" +
           vertex(low, low) + vertex(low, "1") + vertex("1", "1") + vertex("1", low) + R"(</Vertices>
 <Normals><e t="7">0,0,-1</e></Normals>
 <Coords><Diffuse><e t="2">0</e>
  <e><e t="6">0,1</e><e t="6">0,0</e><e t="6">1,0</e></e>
  <e><e t="6">0,1</e><e t="6">1,0</e><e t="6">1,1</e></e></Diffuse></Coords>
 <Faces>
  <e><e t="2">0</e><e t="2">1</e><e t="2">2</e><e t="2">0</e><e t="2">0</e><e t="2">0</e><e t="2">0</e></e>
  <e><e t="2">0</e><e t="2">2</e><e t="2">3</e><e t="2">0</e><e t="2">0</e><e t="2">0</e><e t="2">0</e></e></Faces>
</Mesh></root>)";
}

// A page of baked light: black on the left half, white on the right one.
inline renderer::LightmapLevels halfLitPage() {
    renderer::LightmapLevels levels;
    for (uint32_t i = 0; i < levels.size(); ++i) {
        const uint32_t edge = 64 >> i;
        levels[i] = {edge, edge, std::vector<ColorRGB>(size_t{edge} * edge)};
        for (uint32_t texel = 0; texel < edge * edge; ++texel)
            if (texel % edge >= edge / 2) levels[i].texels[texel] = {1, 1, 1};
    }
    return levels;
}

inline std::string importRigid(renderer::Geometry& geometry, const std::string& description) {
    CMemoryReadStream source(description);
    CMemoryWriteStream prefab;
    geometry.importPrefabRigid(prefab, source, nullptr);
    return prefab.bytes;
}
