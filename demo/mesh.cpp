#include "mesh.h"

#include "foundation/math.h"

#include <charconv>
#include <cmath>
#include <numbers>

namespace {

// One of a list, with the number of its type.
std::string element(int type, std::initializer_list<float> numbers) {
    std::string text = "<e t=\"" + std::to_string(type) + "\">";
    for (const float number : numbers) {
        char digits[32];
        text.append(digits, std::to_chars(digits, std::end(digits), number).ptr).push_back(',');
    }
    text.pop_back();
    return text + "</e>";
}

}  // namespace

Mesh turnOutline(const std::vector<CVector2>& outline, uint16_t sides) {
    Mesh mesh;
    float way = 0;
    for (size_t i = 0; i + 1 < outline.size(); ++i) {
        const CVector2 from = outline[i], step = outline[i + 1] - from;
        const float length = std::sqrt(dot(step, step));
        const Mesh ring = makeGrid(sides, 1, [&](float x, float y) {
            const float angle = 2 * std::numbers::pi_v<float> * x, sine = std::sin(angle), cosine = -std::cos(angle);
            const CVector2 place = from + step * y, slope = CVector2{-step.y, step.x} / length;
            return Mesh::Vertex{{place.x * sine, place.y, place.x * cosine},
                                {slope.x * sine, slope.y, slope.x * cosine},
                                {-4 * x, way + length * y}};
        });
        const auto first = static_cast<uint16_t>(mesh.vertices.size());
        for (size_t corner = 0; corner < ring.faces.size(); ++corner) {
            // Of the two triangles of a square, one is flat where the outline meets the axis.
            const bool isUpper = corner / 3 % 2 == 0;
            if ((isUpper ? from : from + step).x > 0)
                mesh.faces.push_back(static_cast<uint16_t>(first + ring.faces[corner]));
        }
        mesh.vertices.insert(mesh.vertices.end(), ring.vertices.begin(), ring.vertices.end());
        way += length;
    }
    return mesh;
}

std::string describeMesh(const Mesh& mesh, const std::string& texture) {
    std::string positions, normals, coordinates, faces;
    for (const auto& [position, normal, uv] : mesh.vertices) {
        positions += element(7, {position.x, position.y, position.z});
        normals += element(7, {normal.x, normal.y, normal.z});
    }
    for (size_t i = 0; i < mesh.faces.size(); i += 3) {
        std::string corners;
        coordinates += "<e>";
        for (size_t corner = i; corner < i + 3; ++corner) {
            const CVector2& uv = mesh.vertices[mesh.faces[corner]].uv;
            coordinates += element(6, {uv.x, uv.y});
            corners += element(2, {static_cast<float>(mesh.faces[corner])});
        }
        coordinates += "</e>";
        faces += "<e>" + corners + corners + element(2, {0}) + "</e>";
    }
    return "<root><Mesh><Materials><e><Name t=\"5\">" + texture +
           "</Name><Type t=\"5\">std</Type><DiffuseMap><Name t=\"5\">" + texture +
           ".tga</Name></DiffuseMap></e></Materials><Vertices>" + positions + "</Vertices><Normals>" + normals +
           "</Normals><Coords><Diffuse>" + element(2, {0}) + coordinates + "</Diffuse></Coords><Faces>" + faces +
           "</Faces></Mesh></root>";
}
