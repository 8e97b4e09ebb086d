/*
 * Turns the description of a mesh into one vertex list and face list for each material. Materials,
 * positions and normals are read first into tables; then each face looks up its numbers there and
 * adds three new vertices to the Source of its material. At the end the sources that have faces
 * become the materials of the result, or part of the outside mesh. Scale and flip are worked into
 * the vertices and faces, while rotation and translation are handed on for the caller to apply.
 */
#include "geometry/import/importmesh.h"

#include "foundation/math.h"
#include "foundation/paths.h"
#include "geometry/import/meshdescription.h"
#include "textures/texturelibrary.h"

#include <system.h>

#include <cstring>

namespace renderer {

namespace {

// Copies the values byte for byte, so T must be a plain type whose layout is the one that the
// stream type stands for.
template <typename T>
VertexElement makeElement(uint32_t type, std::string name, const std::vector<T>& values) {
    VertexElement element{CStreamDescriptor::createById(type), std::move(name), {}};
    element.values.resize(values.size() * sizeof(T));
    std::memcpy(element.values.data(), values.data(), element.values.size());
    return element;
}

// Good for one run: finish moves the collected data out. It keeps references to the description
// and the library, which must outlive it.
class MeshImporter {
public:
    MeshImporter(const CGenFileNode& root, MeshUse use, CTextureLibrary& textures,
                 IMissingTextureCallback* missingTexture)
        : root_(root), use_(use), textures_(textures), missingTexture_(missingTexture) {}

    ImportedMesh run() {
        const CGenFileNode& mesh = requireNode(root_, "Mesh", "invalid mesh data");
        readMaterials(requireNode(mesh, "Materials", "no materials found"));
        // Needed before positions and normals, since both are scaled as they are read.
        transform_ = readTransform(root_);
        positions_ = readPositions(requireNode(mesh, "Vertices", "no vertex positions found"),
                                   "invalid vertex position #", [this](const CVector3& p) { return scaled(p); });
        readNormals(requireNode(mesh, "Normals", "no vertex normals found"));
        const CGenFileNode& faces = requireNode(mesh, "Faces", "no face indices found");
        // Without these nodes coords_ stays null, and then no material gets coordinates, even one
        // that has a texture.
        if (const CGenFileNode* const coords = mesh.getNode(mesh.findEntry("Coords")))
            coords_ = coords->getNode(coords->findEntry("Diffuse"));
        // Comes last, because the numbers in a face are checked against the tables filled above.
        for (uint32_t face = 0; face < faces.getCount(); ++face)
            readFace(requireNode(faces, face, "invalid face #", face), face);
        return finish();
    }

private:
    // A material of the description, with the vertices of its faces so far.
    struct Source {
        std::string name;
        uint64_t diffuseTexture = 0;
        bool hasDiffuseMap = false;
        bool isOutside = false;

        // These are numbers in positions_, not places. Normals and coords hold values and run
        // parallel to them, but an outside material has neither, and coords also stay empty
        // without a texture or without coordinates in the description.
        std::vector<uint32_t> positions;
        std::vector<CVector3> normals;
        std::vector<CVector2> coords;
        std::vector<Face> faces;
    };

    CVector3 scaled(const CVector3& v) const {
        return eachComponent([](float x, float factor) { return x * factor; }, v, transform_.scale);
    }

    void readMaterials(const CGenFileNode& materials) {
        for (uint32_t i = 0; i < materials.getCount(); ++i) {
            const CGenFileNode* const node = materials.getNode(static_cast<int32_t>(i));
            if (!node) throw CImportMeshError("invalid list of materials");
            try {
                materials_.push_back(readMaterial(*node, i));
            } catch (const std::exception& error) {
                // Puts the number of the material around whatever went wrong inside, so that the
                // message tells both where and what.
                throw CImportMeshError(numbered("invalid material #", i) + " (" + error.what() + ")");
            }
        }
    }

    Source readMaterial(const CGenFileNode& node, uint32_t index) {
        Source material;
        WText name;
        node.getWString(node.findEntry("Name"), name);
        material.isOutside = use_ == MeshUse::level && name == u"#out";
        // Leaves before the type is looked at, so such a material needs none. In an object the
        // same name has no special meaning and the checks below apply.
        if (material.isOutside) return material;

        std::string type;
        if (!node.getString(node.findEntry("Type"), type)) throw CImportMeshError("invalid material type");
        if (type != "std") throw CImportMeshError("unknown material type \"" + type + "\"");
        material.name = name.empty() ? numbered("Material #", index) : platform::toUtf8(name);
        if (const CGenFileNode* const map = node.getNode(node.findEntry("DiffuseMap"))) {
            material.hasDiffuseMap = true;
            material.diffuseTexture = findTexture(*map);
        }
        return material;
    }

    uint64_t findTexture(const CGenFileNode& map) {
        WText file;
        if (!map.getWString(map.findEntry("Name"), file)) throw CImportMeshError("invalid diffuse texture name");
        const WText title = makeFileTitle(file);
        const uint64_t texture = textures_.findTextureID(title.c_str());
        // An unknown texture is no error: the caller is told, the ID stays 0 and the import goes
        // on. The material still counts as having a map, so its coordinates are kept.
        if (texture == 0 && missingTexture_) missingTexture_->onMissingTexture(title.c_str());
        return texture;
    }

    // The scale squeezes a surface one way and its normals the other.
    void readNormals(const CGenFileNode& normals) {
        const CVector3& scale = transform_.scale;
        // Each factor is the product of the other two scales. With scale (2, 1, 1) it is (1, 2,
        // 2): a surface along (1, 1, 0) comes to lie along (2, 1, 0), and its normal (1, -1, 0)
        // becomes (1, -2, 0), which is still at a right angle to it. Products, unlike 1 / scale,
        // also work when a scale is 0.
        const CVector3 across = {scale.y * scale.z, scale.z * scale.x, scale.x * scale.y};
        normals_.reserve(normals.getCount());
        for (uint32_t i = 0; i < normals.getCount(); ++i) {
            CVector3 normal;
            if (!normals.getVector3(static_cast<int32_t>(i), normal))
                throw CImportMeshError(numbered("invalid vertex normal #", i));
            const CVector3 leaning = eachComponent([](float x, float factor) { return x * factor; }, normal, across);
            // A scale of 0 can wipe out a normal: with x at 0, a normal along y becomes (0, 0, 0).
            // Then the direction from the description is kept.
            if (length(leaning) > 0) normal = leaning;
            normals_.push_back(unitOrUp(transform_.flip ? -normal : normal));
        }
    }

    // Entries 0 to 2 are the corners' positions, 3 to 5 their normals, 6 the material.
    void readFace(const CGenFileNode& node, uint32_t face) {
        Source& material = materials_[readIndex(node, 6, materials_.size(), "invalid material in face #", face)];
        const CGenFileNode* coords = nullptr;
        if (material.hasDiffuseMap && coords_)  // whose first entry is not for a face
            coords = &requireNode(*coords_, face + 1, "invalid diffuse coordinates in face #", face);

        // Corners are not shared, so the third face of a material gets the vertices 6, 7 and 8.
        const auto first = static_cast<uint32_t>(material.positions.size());
        for (int32_t corner = 0; corner < 3; ++corner) {
            material.positions.push_back(
                readIndex(node, corner, positions_.size(), "invalid vertex index in face #", face));
            // Nothing but the shape matters outside, so normals are not even read there and may be
            // invalid.
            if (material.isOutside) continue;
            material.normals.push_back(
                normals_[readIndex(node, corner + 3, normals_.size(), "invalid normal index in face #", face)]);
            if (!coords) continue;
            if (!coords->getVector2(corner, material.coords.emplace_back())) {
                throw CImportMeshError(numbered("invalid diffuse coordinate #", static_cast<uint32_t>(corner)) +
                                       numbered(" in face #", face));
            }
        }
        material.faces.push_back({first, first + 1, first + 2});
        // Reverses the winding, 6, 7, 8 to 8, 7, 6, to match the normals that readNormals has
        // turned round. The vertices stay where they are.
        if (transform_.flip) std::swap(material.faces.back()[0], material.faces.back()[2]);
    }

    static uint32_t readIndex(const CGenFileNode& node, int32_t entry, size_t count, const char* fault, uint32_t face) {
        int32_t index;
        // A negative number becomes a huge one in the cast, -1 to 4294967295, so one comparison
        // catches both ends. With an empty table every number fails.
        if (!node.getInt(entry, index) || static_cast<uint32_t>(index) >= count)
            throw CImportMeshError(numbered(fault, face));
        return static_cast<uint32_t>(index);
    }

    ImportedMesh finish() {
        ImportedMesh result;
        result.rotation = transform_.rotation;
        result.translation = transform_.translation;
        for (Source& source : materials_) {
            // Unused materials are dropped, so a place in the result need not be the material's
            // number in the description.
            if (source.faces.empty()) continue;
            std::vector<CVector3> positions;
            positions.reserve(source.positions.size());
            // Must be done before source.positions is moved into the mesh below.
            for (const uint32_t position : source.positions) positions.push_back(positions_[position]);
            if (source.isOutside) {
                // The faces are arrays of three numbers without gaps, so they can be passed as one
                // flat list of indices.
                result.outside.append(positions, {source.faces.data()->data(), source.faces.size() * 3});
                continue;
            }
            ImportedMaterial& material = result.materials.emplace_back();
            material.name = std::move(source.name);
            material.diffuseTexture = source.diffuseTexture;
            material.mesh = {std::move(positions), std::move(source.positions), {}, std::move(source.faces)};
            material.mesh.elements.push_back(makeElement(0, "", source.normals));
            // Either all corners of a material have coordinates or none has, so a list that is not
            // empty fits the vertices.
            if (!source.coords.empty())
                material.mesh.elements.push_back(makeElement(CStreamDescriptor::firstUV, "Diffuse", source.coords));
        }
        // Done once, after all outside materials have been added, so that it covers their vertices
        // together.
        result.outside.weld();
        return result;
    }

    const CGenFileNode& root_;
    MeshUse use_;
    CTextureLibrary& textures_;
    IMissingTextureCallback* missingTexture_;

    std::vector<Source> materials_;
    MeshTransform transform_;
    std::vector<CVector3> positions_, normals_;
    const CGenFileNode* coords_ = nullptr;
};

}  // namespace

ImportedMesh importMesh(const CGenFileNode& root, MeshUse use, CTextureLibrary& textures,
                        IMissingTextureCallback* missingTexture) {
    return MeshImporter(root, use, textures, missingTexture).run();
}

}  // namespace renderer
