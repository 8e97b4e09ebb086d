#pragma once

#include <string>

// A flat square of ground between 0 and `edge`, with one picture over all of it.
inline std::string describeSquare(int edge) {
    const std::string far = std::to_string(edge);
    const auto vertex = [](const std::string& x, const std::string& z) {
        return "<e t=\"7\">" + x + ",0," + z + "</e>";
    };
    return "<root><Mesh><Vertices>" + vertex("0", "0") + vertex("0", far) + vertex(far, far) + vertex(far, "0") +
           R"(</Vertices>
 <Coords><Diffuse><e t="2">0</e>
  <e><e t="6">0,0</e><e t="6">0,1</e><e t="6">1,1</e></e>
  <e><e t="6">0,0</e><e t="6">1,1</e><e t="6">1,0</e></e></Diffuse></Coords>
 <Faces><e><e t="2">0</e><e t="2">1</e><e t="2">2</e></e><e><e t="2">0</e><e t="2">2</e><e t="2">3</e></e></Faces>
</Mesh></root>)";
}
