/*
 * Builds mesh descriptions as tagged text and parses such text into a node tree. A description
 * lists materials, vertices, normals and texture coordinates once, and its faces refer to
 * vertices, normals and materials by their place in those lists, counted from zero. So the order
 * in which the lists are written has to agree with the indices in the faces, and the coordinates
 * need one entry per face in the order of the faces.
 */
#pragma once

#include "foundation/binarystreams.h"
#include "foundation/genfile.h"
#include "foundation/streams.h"
#include "foundation/values.h"

#include <array>
#include <span>
#include <string>

// Descriptions of meshes, as other programs write them.

inline CGenFileNode loadDescription(std::string_view text) {
    CMemoryReadStream stream(text);
    CStreamReader reader(stream);
    CGenFileNode root;
    root.load(reader);
    return root;
}

// The value goes in as it stands, without escaping, so it must not hold characters that mean
// something in markup.
inline std::string element(int type, const std::string& value) {
    return "<e t=\"" + std::to_string(type) + "\">" + value + "</e>";
}

// Triangles of one material, which all look towards -z and show one place of its texture.
inline std::string describeTriangles(std::span<const CVector3> corners, std::span<const std::array<int, 3>> triangles,
                                     const std::string& texture) {
    std::string vertices, faces, coords;
    for (const CVector3& corner : corners) vertices += element(7, toText(corner));
    for (const auto& [a, b, c] : triangles) {
        std::string indices;
        // A face is seven numbers: three vertices, three normals and a material. The zeros pick
        // the single normal and the single material that are written below.
        for (const int index : {a, b, c, 0, 0, 0, 0}) indices += element(2, std::to_string(index));
        faces += "<e>" + indices + "</e>";
        coords += "<e>" + element(6, "0,0") + element(6, "0,0") + element(6, "0,0") + "</e>";
    }
    // Diffuse begins with one number, and the entries for the faces follow it.
    return "<root><Mesh><Materials><e><Name t=\"5\">wall</Name><Type t=\"5\">std</Type><DiffuseMap><Name t=\"5\">" +
           texture + "</Name></DiffuseMap></e></Materials><Vertices>" + vertices + "</Vertices><Normals>" +
           element(7, "0,0,-1") + "</Normals><Coords><Diffuse>" + element(2, "0") + coords +
           "</Diffuse></Coords><Faces>" + faces + "</Faces></Mesh></root>";
}

// A hilly field of `size` x `size` squares, two faces each, in stripes of different materials. Neighbours share their
// normals and texture coordinates, so that the field can be welded together again.
inline std::string describeField(int size, int materials, const std::string& texture = "brick.tga") {
    const auto node = [](const std::string& content) { return "<e>" + content + "</e>\n"; };
    // The remainder is taken before the scaling, so heights stay between 0 and 0.4: x = 1, y = 2
    // gives 33 % 5 = 3 and thus 0.3.
    const auto height = [](int x, int y) { return std::to_string((x * 7 + y * 13) % 5 * 0.1f); };
    std::string list, vertices, normals, faces, coords;
    for (int i = 0; i < materials; ++i)
        list += node("<Name t=\"5\">stripe " + std::to_string(i) +
                     "</Name><Type t=\"5\">std</Type><DiffuseMap><Name t=\"5\">" + texture + "</Name></DiffuseMap>");
    for (int y = 0; y <= size; ++y) {
        for (int x = 0; x <= size; ++x) {
            vertices += element(7, std::to_string(x) + "," + height(x, y) + "," + std::to_string(y)) + "\n";
            normals += element(7, std::to_string(x % 3 * 0.1f) + ",1," + std::to_string(y % 3 * 0.1f)) + "\n";
        }
    }
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            // Both faces contain the diagonal from (x, y) to (x + 1, y + 1) and run the same way
            // round, so they look to the same side.
            const int corners[2][3][2] = {{{x, y}, {x, y + 1}, {x + 1, y + 1}}, {{x, y}, {x + 1, y + 1}, {x + 1, y}}};
            for (const auto& face : corners) {
                std::string indices, uvs;
                for (const auto& [cx, cy] : face) {
                    // Vertices were written row by row with size + 1 in each row. For size 4 the
                    // corner (1, 2) is 2 * 5 + 1 = 11.
                    indices += element(2, std::to_string(cy * (size + 1) + cx));
                    uvs += element(6, std::to_string(cx * 0.25f) + "," + std::to_string(cy * 0.25f));
                }
                // The indices appear twice because normals were written in the same order as
                // vertices. The stripe comes from whole-number division: with size 4 and 2
                // materials, rows 0 and 1 get material 0, rows 2 and 3 get material 1.
                faces += node(indices + indices + element(2, std::to_string(y * materials / size)));
                coords += node(uvs);
            }
        }
    }
    return "<root><Mesh>\n<Materials>" + list + "</Materials><Vertices>" + vertices + "</Vertices><Normals>" + normals +
           "</Normals><Coords><Diffuse>" + element(2, "0") + coords + "</Diffuse></Coords><Faces>" + faces +
           "</Faces></Mesh></root>";
}
