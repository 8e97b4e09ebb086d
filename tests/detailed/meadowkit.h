#pragma once

#include "detailed/plants.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "groundtext.h"
#include "scratch.h"
#include "textures/texturekit.h"

// What meadows are made of.

// A roof of two slopes that meet at x = 0, four units high, with a picture over all of it; turned and moved as the
// description's transformation says: a quaternion and a place.
inline std::string describeRoof(const std::string& rotation = "0,0,0,1", const std::string& translation = "0,0,0") {
    return "<root><Transform><e t=\"9\">" + rotation + "</e><e t=\"7\">" + translation + R"(</e></Transform><Mesh>
 <Vertices><e t="7">-4,0,0</e><e t="7">-4,0,8</e><e t="7">0,4,8</e><e t="7">0,4,0</e>
  <e t="7">4,0,8</e><e t="7">4,0,0</e></Vertices>
 <Coords><Diffuse><e t="2">0</e>
  <e><e t="6">0,0</e><e t="6">0,1</e><e t="6">0.5,1</e></e>
  <e><e t="6">0,0</e><e t="6">0.5,1</e><e t="6">0.5,0</e></e>
  <e><e t="6">0.5,0</e><e t="6">0.5,1</e><e t="6">1,1</e></e>
  <e><e t="6">0.5,0</e><e t="6">1,1</e><e t="6">1,0</e></e></Diffuse></Coords>
 <Faces>
  <e><e t="2">0</e><e t="2">1</e><e t="2">2</e></e>
  <e><e t="2">0</e><e t="2">2</e><e t="2">3</e></e>
  <e><e t="2">3</e><e t="2">2</e><e t="2">4</e></e>
  <e><e t="2">3</e><e t="2">4</e><e t="2">5</e></e></Faces>
</Mesh></root>)";
}

// A picture on the disk, for the running test; gives its path.
inline WText paintPicture(renderer::Core& core, UINT size, const std::function<D3DCOLOR(UINT x, UINT y)>& color) {
    const WText path = (std::filesystem::path(testOutputFolder) / "scratch" / (testName() + ".dds")).u16string();
    memoryToFile(path, paintImage(*core.device(), size, size, color));
    return path;
}

inline std::string importPlant(renderer::Geometry& geometry, const std::string& description) {
    CMemoryReadStream source(description);
    CMemoryWriteStream prefab;
    geometry.importPrefabPrimitive(prefab, source);
    return prefab.bytes;
}
