/*
 * Turns a MeshDescription into the XML text that the renderer imports, and computes tangents for a
 * mesh that is imported already. For the text, small functions build the elements as strings, and
 * text() joins them section by section. For the tangents, importTangents fills one Surface per
 * material with the corners of its faces, lets it average, and then hands its arrays over as
 * streams. describePortals writes a separate document out of the same entries.
 */
#include "host/meshdescription.h"

#include "foundation/math.h"
#include "foundation/values.h"
#include "foundation/xmlreader.h"
#include "geomath/rotation.h"
#include "norvane/materials.h"

#include <algorithm>
#include <map>
#include <stdexcept>
#include <tuple>

namespace host {

namespace {

// Descriptions give types by numbers.
std::string entry(int type, const std::string& value) {
    // The value goes in without escaping, which suits numbers; names take the way through
    // nameEntry.
    return "<e t=\"" + std::to_string(type) + "\">" + value + "</e>";
}
// The overloads pick the type number from the argument. A plain 0 would fit both unsigned and
// float, so callers write 0u.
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
    // Bytes that are not in xml::entities pass unchanged, which keeps UTF-8 sequences whole.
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

// Coordinates have no indices: the entries stand in the order of the faces, so text() must write
// both lists from the same array.
std::string describeCoordinates(const MeshDescription::Face& face) {
    std::string text;
    for (const MeshDescription::Corner& corner : face.corners) text += entry(corner.uv);
    return "<e>" + text + "</e>";
}

// Three positions, three normals, then the material: the face of the flag in the header gives 0 1
// 2, 0 0 0 and 0.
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
    // A position without weights still gets its empty element, so the later ones keep their
    // places.
    for (const auto& [bone, share] : weights) text += "<e>" + entry(bone) + entry(share) + "</e>";
    return "<e>" + text + "</e>";
}

// A corner as streams with tangents have it.
#pragma pack(push, 1)
struct BumpCoordinates {
    CVector2 uv;
    CVector3 tangent;
    uint8_t mirrored;
};
#pragma pack(pop)
// 8 bytes for uv, 12 for the tangent and 1 for the flag; without packing, the alignment of the
// floats would make it 24.
static_assert(sizeof(BumpCoordinates) == 21);
constexpr uint8_t isMirrored = 255;

// What the corners of a material have.
class Surface {
public:
    void addFace(const MeshDescription& mesh, const MeshDescription::Face& face);
    void shareTangents();
    bool give(renderer::IMaterial& material, IGeneric* importData) const;

private:
    // The four arrays run in parallel, with one element per corner and three corners to a face.
    std::vector<uint32_t> positions_;
    std::vector<CVector3> normals_;
    std::vector<CVector2> uvs_;
    std::vector<BumpCoordinates> bumps_;
};

// A tangent shows where u grows, along the surface that the normal stands on. The renderer finds out where v grows by
// the turn from normal to tangent, which is the opposite one for mirrored coordinates.
void Surface::addFace(const MeshDescription& mesh, const MeshDescription::Face& face) {
    const auto& [a, b, c] = face.corners;
    const CVector3 toB = mesh.positions[b.position] - mesh.positions[a.position],
                   toC = mesh.positions[c.position] - mesh.positions[a.position];
    const CVector2 uvB = b.uv - a.uv, uvC = c.uv - a.uv;
    // Solving the edges for the directions of u and v would divide by this determinant. Its sign
    // is enough, as only directions matter later. For the flag in the header, uvB is (0, -1) and
    // uvC (1, -0.5), so it is 1; along becomes (2, 0, 0) and down (0, -1, 0).
    const float turn = uvB.x * uvC.y - uvC.x * uvB.y < 0 ? -1.0f : 1.0f;
    const CVector3 along = (toB * uvC.y - toC * uvB.y) * turn, down = (toC * uvB.x - toB * uvC.x) * turn;
    for (const MeshDescription::Corner& corner : face.corners) {
        // at() throws when the mesh has no normals, so tangents need them, although text() does
        // without.
        const CVector3& normal = mesh.normals.at(corner.normal);
        // Takes away the part along the normal, which must have length 1 for this. Corners with
        // different normals thus get different tangents.
        const CVector3 onSurface = along - normal * dot(along, normal);
        // Where u does not grow, any direction will do.
        const CVector3 tangent = length(onSurface) > 0 ? normalizeVector3(onSurface) : buildOrthonormalBasis(normal).u;
        positions_.push_back(corner.position);
        normals_.push_back(normal);
        uvs_.push_back(corner.uv);
        // For the flag, normal (0, 0, -1) and tangent (1, 0, 0) have the cross product (0, -1, 0),
        // which agrees with down: not mirrored.
        bumps_.push_back({corner.uv, tangent, dot(cross(normal, tangent), down) < 0 ? isMirrored : uint8_t{0}});
    }
}

// Faces that go on smoothly have the mean of their tangents in common, or edges would show in the light of bumps.
void Surface::shareTangents() {
    // The values are compared exactly. Corners that differ in one of them, as at a hard edge or a
    // seam, do not share.
    std::map<std::tuple<uint32_t, float, float, float, float, float, uint8_t>, std::vector<size_t>> vertices;
    for (size_t corner = 0; corner < positions_.size(); ++corner) {
        const CVector3& normal = normals_[corner];
        const CVector2& uv = uvs_[corner];
        vertices[{positions_[corner], normal.x, normal.y, normal.z, uv.x, uv.y, bumps_[corner].mirrored}].push_back(
            corner);
    }
    // The sums need the tangents as the faces gave them, while the loop overwrites bumps_.
    const std::vector<BumpCoordinates> ofFaces = bumps_;
    for (const auto& [vertex, corners] : vertices)
        for (const size_t corner : corners) {
            // The corner's own tangent is in the sum, and the others taken in point to its side,
            // so the sum cannot vanish before it is normalized.
            CVector3 sum;
            for (const size_t other : corners)
                // A texture that is laid on anew may meet itself with the same coordinates.
                if (dot(ofFaces[corner].tangent, ofFaces[other].tangent) > 0) sum += ofFaces[other].tangent;
            bumps_[corner].tangent = normalizeVector3(sum);
        }
}

bool Surface::give(renderer::IMaterial& material, IGeneric* importData) const {
    // These three arrays belong together by index: normals, coordinates, then coordinates with
    // tangents.
    constexpr uint32_t types[] = {0, 1000, 1100};
    const void* const values[] = {normals_.data(), uvs_.data(), bumps_.data()};
    const char* const names[] = {"", "", ""};
    return queryInterface<renderer::IStreamImport>(&material)->importStreams(
        {.faceCount = static_cast<uint32_t>(positions_.size() / 3),
         .positionIds = positions_.data(),
         .streamCount = std::size(types),
         .streamTypes = types,
         .streamData = values,
         .streamNames = names,
         .flip = false},
        importData);
}

}  // namespace

std::string MeshDescription::text() const {
    const auto describeVector = [](const CVector3& value) { return entry(value); };
    // Without a declaration, a document is in Latin-1.
    std::string text = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<root><Mesh>\n <Materials>";
    for (const Material& material : materials) text += describeMaterial(material);
    // A mesh without normals gets a single one, so that the 0 in its corners refers to something.
    text += "</Materials>\n <Vertices>" + lines(positions, describeVector) + "</Vertices>\n <Normals>" +
            (normals.empty() ? entry(7, "0,1,0") : lines(normals, describeVector)) + "</Normals>\n <Coords><Diffuse>" +
            entry(0u) + lines(faces, describeCoordinates) + "</Diffuse></Coords>\n <Faces>" +
            lines(faces, describeFace) + "</Faces>\n</Mesh>";
    // Weights are left out too when there are no bones.
    if (!bones.empty())
        text += "\n<SkinData>\n <Bones>" + lines(bones, describeBone) + "</Bones>\n <Weights>" +
                lines(weights, describeWeights) + "</Weights>\n</SkinData>";
    return text + "</root>\n";
}

void importTangents(renderer::IMaterialList& materials, const MeshDescription& mesh, IGeneric* importData) {
    for (uint32_t i = 0; i < materials.getCount(); ++i) {
        renderer::IMaterial& material = *materials.getMaterial(i);
        std::string name;
        CSafeString out(name);
        material.getName(&out);
        Surface surface;
        // i counts the renderer's materials and face.material those of the mesh, so the name links
        // the two.
        for (const MeshDescription::Face& face : mesh.faces)
            if (mesh.materials[face.material].name == name) surface.addFace(mesh, face);
        surface.shareTangents();
        // Materials that came earlier in the loop have their streams by then and keep them.
        if (!surface.give(material, importData))
            throw std::runtime_error("the material '" + name + "' has too many vertices, or is of another mesh");
    }
}

std::string describePortals(std::span<const std::array<CVector3, 4>> portals) {
    std::string vertices, faces;
    // Portals share no vertices: the first has 0 to 3, the second 4 to 7.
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
