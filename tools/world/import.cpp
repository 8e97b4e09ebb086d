/*
 * Turns meshes into the renderer's prefabs, levels, static scenery and meadows. A mesh is first
 * written as a text description, which the renderer imports from a memory stream; except for
 * meadows, `setMaterials` then gives the result its tangents, effects and tints. On the way it
 * records in `values_` what each effect supplied, so `hashValues` says something about a mesh once
 * that mesh has been imported by the same Importer. `hash` needs no import and covers what the
 * caller supplied. Failures are thrown with the last text of the host's sink or with the name of
 * the material or plant at fault.
 */
#include "import.h"

#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "host/meshdescription.h"
#include "journal.h"
#include "norvane/prefabs.h"

#include <algorithm>
#include <cmath>

using namespace renderer;

namespace {

// Projects the place onto the line of the bone and clamps to its ends. For a bone from (0,0,0) to
// (0,2,0) and a place at (1,3,0), `part` is 6/4, clamped to 1, so the distance is measured from
// (0,2,0) and is about 1.41. The bone must have a length, because its square is the divisor.
float distanceTo(const Mesh::Bone& bone, const CVector3& place) {
    const CVector3 way = bone.to - bone.from;
    const float part = std::clamp(dot(place - bone.from, way) / dot(way, way), 0.0f, 1.0f);
    return length(place - bone.from - way * part);
}

// A place that can follow several bones follows the nearest most, so that joints are soft.
std::vector<host::MeshDescription::Weight> weigh(const Mesh& mesh, size_t position) {
    std::vector<host::MeshDescription::Weight> weights;
    float sum = 0;
    for (const uint32_t bone : mesh.followed[position]) {
        const float distance = distanceTo(mesh.bones[bone], mesh.positions[position]);
        // The fourth power makes the share fall off steeply: distances 0.1 and 0.2 give about 9901
        // and 625, which become 0.94 and 0.06. The small addend keeps the share finite for a place
        // that lies on the bone.
        weights.push_back({bone, 1 / (std::pow(distance, 4.0f) + 1e-6f)});
        sum += weights.back().share;
    }
    // Shares are relative until here; dividing by their sum makes them add up to 1.
    for (host::MeshDescription::Weight& weight : weights) weight.share /= sum;
    return weights;
}

// The mesh with the names of its materials, whose textures come with their effects. What its corners have, they get
// with their tangents.
std::string describe(const Mesh& mesh) {
    host::MeshDescription description = {.positions = mesh.positions};
    for (const std::string& material : mesh.materials) description.materials.push_back({material, ""});
    // Each corner refers to normal 0, although no normals are written here. `describeSurface`
    // delivers the real ones later, and `Importer::hash` has to add them separately for the same
    // reason.
    for (const auto& [positions, normals, uvs, material] : mesh.faces)
        description.faces.push_back(
            {{{positions[0], 0, uvs[0]}, {positions[1], 0, uvs[1]}, {positions[2], 0, uvs[2]}}, material});
    for (const Mesh::Bone& bone : mesh.bones) description.bones.push_back({bone.name, bone.from});
    // Weights are matched to positions by their order, so each position gets an entry, and a mesh
    // without bones gets none.
    if (!mesh.bones.empty())
        for (size_t i = 0; i < mesh.positions.size(); ++i) description.weights.push_back(weigh(mesh, i));
    return description.text();
}

// The mesh with all that its corners have, their textures as large as the materials say.
host::MeshDescription describeSurface(const Mesh& mesh, const Materials& materials) {
    host::MeshDescription description = {.positions = mesh.positions};
    std::vector<float> sizes;
    // Sizes are collected in the order of the mesh's materials, because the faces below refer to a
    // material by its index.
    for (const std::string& material : mesh.materials) {
        description.materials.push_back({material, ""});
        sizes.push_back(materials.find(material).size);
    }
    for (const auto& [positions, normals, uvs, material] : mesh.faces) {
        host::MeshDescription::Face& face = description.faces.emplace_back();
        face.material = material;
        for (size_t corner = 0; corner < 3; ++corner) {
            // The index is taken before the normal is appended, so each corner owns one: the first
            // face uses 0 to 2, the second 3 to 5. Dividing by the size stretches the texture: at
            // size 2, a coordinate of 3 becomes 1.5.
            face.corners[corner] = {positions[corner], static_cast<uint32_t>(description.normals.size()),
                                    uvs[corner] / sizes[material]};
            description.normals.push_back(normals[corner]);
        }
    }
    return description;
}

// Writes the values of a material's parameters one after another, type by type. The text serves
// for comparison, so the order of the calls below is part of it: changing it changes each hash
// made from it.
std::string describeValues(IMaterial& material) {
    std::string values;
    // The type of the value follows from the getter that is passed, so one lambda serves the five
    // kinds of parameter. Parameters whose getter reports failure leave no trace in the text.
    const auto add = [&]<typename T>(IEffectParametersDesc* known, bool (IEffectParameters::*get)(uint32_t, T*)) {
        T value = {};
        for (uint32_t i = 0; i < known->getCount(); ++i)
            if ((material.getParameters()->*get)(i, &value)) values += toText(value) + ' ';
    };
    IEffectBase& effect = *material.getEffect();
    add(effect.getBoolParameters(), &IEffectParameters::getBool);
    add(effect.getLongParameters(), &IEffectParameters::getLong);
    add(effect.getFloatParameters(), &IEffectParameters::getFloat);
    add(effect.getVectorParameters(), &IEffectParameters::getVector);
    add(effect.getTextureParameters(), &IEffectParameters::getTextureID);
    return values;
}

// Finds the parameter by its display name, since its index differs between effects. If the
// material refuses the value the search goes on, and reaching the end is an error rather than a
// tint that is silently lost.
void setTint(IMaterial& material, const std::string& name, const CVector3& tint) {
    IEffectParametersDesc& parameters = *material.getEffect()->getVectorParameters();
    for (uint32_t i = 0; i < parameters.getCount(); ++i) {
        std::string parameter;
        CSafeString out(parameter);
        parameters.getDisplayName(i, &out);
        if (parameter == "Tint" && material.getParameters()->setVector(i, tint)) return;
    }
    throw std::runtime_error("the material '" + name + "' has a tint, but its effect has none");
}

}  // namespace

// The materials are kept by reference and must outlive the importer. The folder for prefabs is
// made here, because `importPrefab` writes into it without checking.
Importer::Importer(const std::filesystem::path& data, const std::filesystem::path& work, const Materials& materials)
    : materials_(materials), host_(data, work, "<renderer><NullDev/></renderer>") {
    renderer_ = host_.createRenderer(*module_.factory(), {.width = 64, .height = 64});
    if (!renderer_) fail("the renderer does not start");
    std::filesystem::create_directories(work / "prefab");
    renderer_->getPrefabManager()->setKeepInitData(true);
}

uint32_t Importer::hash(const Mesh& mesh) const {
    std::string source = describe(mesh) + host::describePortals(mesh.portals);
    // Without line breaks and what indents lines: a new layout makes no other mesh.
    bool isIndent = false;
    // The flag is captured by reference, so it survives from one character to the next: a line
    // break sets it, spaces keep it, and anything else clears it. "a\n  b c" becomes "ab c";
    // spaces within a line stay.
    std::erase_if(source,
                  [&](char character) { return isIndent = character == '\n' || (isIndent && character == ' '); });
    for (const Mesh::Face& face : mesh.faces)
        for (const CVector3& normal : face.normals) source += toText(normal);
    for (const std::string& name : mesh.materials) {
        const Material& material = materials_.find(name);
        // Of the texels only the sign counts, since `setMaterials` asks no more. Going from 8 to
        // 16 texels therefore imports nothing again, while going from 0 to 8 does.
        source += uint64ToBase36(material.effect) + toText(material.size) + toText(material.opacity) +
                  toText(material.texels > 0);
        if (material.tint) source += toText(*material.tint);
    }
    return Journal::hash(source);
}

// Looks up what `setMaterials` recorded. A name that was not recorded adds an empty entry to the
// map, which is why this method is not const.
uint32_t Importer::hashValues(const Mesh& mesh) {
    std::string source;
    for (const std::string& name : mesh.materials) source += values_[name] + '\n';  // none without faces
    return Journal::hash(source);
}

// Works on a list that was just imported and needs its import data. Tangents come first, for the
// whole list; then each material is found again by the name that `describe` gave it.
void Importer::setMaterials(IMaterialList& list, const Mesh& mesh, IGeneric* importData) {
    host::importTangents(list, describeSurface(mesh, materials_), importData);
    for (uint32_t i = 0; i < list.getCount(); ++i) {
        IMaterial* const material = list.getMaterial(i);
        std::string name;
        CSafeString out(name);
        material->getName(&out);
        const Material& known = materials_.find(name);
        IBase* const effect = renderer_->getEffectLibrary()->getEffect(known.effect);
        if (!effect) throw std::runtime_error("the material '" + name + "' has an effect that is not in the library");
        material->setEffect(effect, importData);
        // Taken after the effect is set and before the tint, so that it holds the effect's own
        // values. The tint is covered by `hash` instead.
        values_[name] = describeValues(*material);
        if (known.tint) setTint(*material, name, *known.tint);
        queryInterface<IMaterialStatic>(material)->setTextureFactor(known.opacity, importData);
        // Materials with texels are done here; the rest keep their light at the vertices. Which
        // interface a material offers depends on the geometry, so both are tried and a missing one
        // is skipped.
        if (known.texels > 0) continue;
        if (auto* const ofLevel = queryInterface<IMaterialPV>(material)) ofLevel->setPerVertex(true, importData);
        if (auto* const ofScenery = queryInterface<IMaterialLGroup>(material)) ofScenery->setAtlasGroup(-1, importData);
    }
}

// Works in two passes: the description becomes a prefab file, then an instance is created from
// that prefab by name, so that its materials can be set and the prefab saved again.
void Importer::importPrefab(const std::string& name, const Mesh& mesh) {
    const std::string description = describe(mesh);
    const bool isCharacter = !mesh.bones.empty();
    CMemoryReadStream source(description);
    CMemoryWriteStream prefab;
    if (!(isCharacter ? renderer_->importPrefabBAnim(&prefab, &source, nullptr, &host_.sink)
                      : renderer_->importPrefabRigid(&prefab, &source, nullptr, &host_.sink)))
        fail(name);
    // Must be written before the instance is created below, which refers to the prefab by its name
    // alone.
    memoryToFile((host_.files.userFolder() / "prefab" / name).u16string(), prefab.bytes);

    const auto choose = [&](auto* instance, IGeneric* importData) {
        // Takes ownership before the check, so that the import data is released even when `fail`
        // throws.
        const ReleasePtr<IGeneric> kept(importData);
        if (!instance) fail(name);
        setMaterials(*instance->getMaterials(), mesh, importData);
        if (!renderer_->getPrefabManager()->savePrefabs(true, &host_.sink)) fail(name);
    };
    const WText wideName = utf8ToWide(name);
    IGeneric* importData = nullptr;
    if (isCharacter) {
        // Declared before the instance, and so released after it.
        const ReleasePtr<ICompositeGeometry> owner(renderer_->createCompositeGeometryEx(0));
        const ReleasePtr<IGeometryBAnim> instance(
            renderer_->createGeometryBAnim(owner.get(), wideName.c_str(), &host_.sink, &importData));
        choose(instance.get(), importData);
    } else {
        const ReleasePtr<IGeometryRigid> instance(
            renderer_->createGeometryRigidEx(wideName.c_str(), &host_.sink, &importData));
        choose(instance.get(), importData);
    }
}

Importer::Scenery Importer::importStatic(const std::string& name, const Mesh& mesh) {
    const std::string description = describe(mesh);
    CMemoryReadStream source(description);
    IGeneric* importData = nullptr;
    Scenery scenery;
    scenery.geometry.reset(renderer_->createGeometryStatic(&source, nullptr, &host_.sink, &importData));
    // Both pointers are in their owners before the check, so a failure releases whatever was
    // created.
    scenery.importData.reset(importData);
    if (!scenery.geometry) fail(name);
    setMaterials(*scenery.geometry->getMaterials(), mesh, importData);
    return scenery;
}

Importer::Scenery Importer::importLevel(const Mesh& mesh) {
    const std::string description = describe(mesh), openings = host::describePortals(mesh.portals);
    CMemoryReadStream source(description), portals(openings);
    IGeneric* importData = nullptr;
    IGeometryLevel* const level = renderer_->createGeometryLevel(&source, nullptr, &host_.sink, &importData);
    Scenery scenery = {ReleasePtr<IGeometryScenery>(level), ReleasePtr<IGeneric>(importData)};
    if (!level) fail("the rooms");
    setMaterials(*level->getMaterials(), mesh, importData);
    // Portals come from a second stream and need the level that the first one made, along with its
    // import data.
    if (!level->importPortals(&portals, importData, &host_.sink)) fail("the rooms");
    return scenery;
}

Importer::Meadow Importer::importMeadow(const Mesh& ground, const std::filesystem::path& picture,
                                        const std::map<uint32_t, std::string>& plants) {
    const std::string description = describe(ground);
    CMemoryReadStream source(description);
    IGeneric* importData = nullptr;
    Meadow meadow;
    meadow.geometry.reset(renderer_->createDetailedObjectAnim(true, &source, &host_.sink, &importData));
    meadow.importData.reset(importData);
    if (!meadow.geometry || !meadow.geometry->generatePlants(picture.u16string().c_str(), &host_.sink, importData))
        fail("the meadow of " + picture.string());
    // The picture decides which plant types exist. Each of its colours must have an entry in
    // `plants`, but entries that the picture does not use are ignored.
    for (uint32_t type = 0; type < meadow.geometry->getPlantTypeCount(); ++type) {
        const uint32_t color = meadow.geometry->getPlantTypeColor(type, importData);
        const auto plant = plants.find(color);
        // Setting the top byte gives the number eight digits, of which the first two are then cut
        // off: 0x0000FF00 is shown as 00FF00.
        if (plant == plants.end())
            throw std::runtime_error("no plant has the colour " + toHex(0xFF000000 | color).substr(2));
        // Setting reports nothing, so the prefab is asked for afterwards to find out whether the
        // name led to one.
        meadow.geometry->setPlantTypePrefab(type, utf8ToWide(plant->second).c_str(), importData);
        if (!meadow.geometry->getPlantTypePrefab(type))
            throw std::runtime_error("there is no prefab of a plant '" + plant->second + "'");
    }
    return meadow;
}
