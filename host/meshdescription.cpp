#include "host/meshdescription.h"

#include "foundation/values.h"
#include "foundation/xmlreader.h"

#include <algorithm>

namespace host {

namespace {

// Descriptions give types by numbers.
std::string entry(int type, const std::string& value) {
    return "<e t=\"" + std::to_string(type) + "\">" + value + "</e>";
}
std::string entry(uint32_t value) {
    return entry(2, toText(value));
}
std::string entry(float value) {
    return entry(4, toText(value));
}
std::string entry(const CVector2& value) {
    return entry(6, toText(value));
}
std::string entry(const CVector3& value) {
    return entry(7, toText(value));
}

std::string nameEntry(const std::string& tag, const std::string& name) {
    std::string text;
    for (const char character : name) {
        const auto* const entity = std::ranges::find(xml::entities, character, &xml::Entity::character);
        text += entity == std::end(xml::entities) ? std::string(1, character) : "&" + std::string(entity->name) + ";";
    }
    return "<" + tag + " t=\"5\">" + text + "</" + tag + ">";
}

// One to a line, so that people can read and compare what programs write.
std::string lines(const auto& values, auto describe) {
    std::string text;
    for (const auto& value : values) text += "\n  " + describe(value);
    return text;
}

std::string describeMaterial(const MeshDescription::Material& material) {
    return "<e>" + nameEntry("Name", material.name) + nameEntry("Type", "std") + "<DiffuseMap>" +
           nameEntry("Name", material.texture) + "</DiffuseMap></e>";
}

std::string describeCoordinates(const MeshDescription::Face& face) {
    std::string text;
    for (const MeshDescription::Corner& corner : face.corners) text += entry(corner.uv);
    return "<e>" + text + "</e>";
}

std::string describeFace(const MeshDescription::Face& face) {
    std::string positions, normals;
    for (const MeshDescription::Corner& corner : face.corners) {
        positions += entry(corner.position);
        normals += entry(corner.normal);
    }
    return "<e>" + positions + normals + entry(face.material) + "</e>";
}

std::string describeBone(const MeshDescription::Bone& bone) {
    return "<Bone>" + nameEntry("FullName", bone.name) + "<Rotation t=\"9\">0,0,0,1</Rotation><Translation t=\"7\">" +
           toText(bone.at) + "</Translation></Bone>";
}

std::string describeWeights(const std::vector<MeshDescription::Weight>& weights) {
    std::string text;
    for (const auto& [bone, share] : weights) text += "<e>" + entry(bone) + entry(share) + "</e>";
    return "<e>" + text + "</e>";
}

}  // namespace

std::string MeshDescription::text() const {
    const auto describeVector = [](const CVector3& value) { return entry(value); };
    // Without a declaration, a document is in Latin-1.
    std::string text = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<root><Mesh>\n <Materials>";
    for (const Material& material : materials) text += describeMaterial(material);
    text += "</Materials>\n <Vertices>" + lines(positions, describeVector) + "</Vertices>\n <Normals>" +
            (normals.empty() ? entry(7, "0,1,0") : lines(normals, describeVector)) + "</Normals>\n <Coords><Diffuse>" +
            entry(0u) + lines(faces, describeCoordinates) + "</Diffuse></Coords>\n <Faces>" +
            lines(faces, describeFace) + "</Faces>\n</Mesh>";
    if (!bones.empty())
        text += "\n<SkinData>\n <Bones>" + lines(bones, describeBone) + "</Bones>\n <Weights>" +
                lines(weights, describeWeights) + "</Weights>\n</SkinData>";
    return text + "</root>\n";
}

std::string describePortals(std::span<const std::array<CVector3, 4>> portals) {
    std::string vertices, faces;
    uint32_t vertex = 0;
    for (const std::array<CVector3, 4>& portal : portals) {
        faces += "<e>";
        for (const CVector3& corner : portal) {
            vertices += entry(corner);
            faces += entry(vertex++);
        }
        faces += entry(0u) + "</e>";
    }
    return R"(<root><Transform><e t="9">0,0,0,1</e><e t="7">0,0,0</e></Transform><Mesh><Vertices>)" + vertices +
           "</Vertices><PolyFaces>" + faces + "</PolyFaces></Mesh></root>";
}

}  // namespace host
