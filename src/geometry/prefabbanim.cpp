/*
 * Builds a skinned prefab from an imported description or from its file, and lets hosts change and
 * draw its materials. Each vertex follows a few bones by number. On import these are numbers of
 * the prefab's bone list, and chooseBones turns them into places in a palette that each material
 * has for itself, so later code goes through the palette to reach a bone. Buffers and bone data
 * are both derived from the import data. A change of the mesh therefore goes through changeMesh,
 * which renews both before it tells the instances.
 */
#include "geometry/prefabbanim.h"

#include "core/core.h"
#include "effects/effects.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/genfile.h"
#include "geometry/geometrybanim.h"
#include "geometry/import/importmesh.h"
#include "geometry/import/meshdescription.h"
#include "scene/scenes.h"
#include "textures/textures.h"

#include <numeric>
#include <sstream>

namespace renderer {

namespace {

using Influence = CGeomMaterialBAnim::Influence;

// Relies on the weights being sorted with the strongest first and zeros behind them: 200, 55, 0, 0
// gives 2. Without a zero the whole array counts.
size_t countBones(const Influence& influence) {
    return std::ranges::find(influence.weights, 0) - influence.weights.begin();
}

std::vector<CGeometryPrefabBAnim::Bone> importBones(const CGenFileNode& list) {
    std::vector<CGeometryPrefabBAnim::Bone> bones;
    // Each search goes on behind the entry found last, and a negative result ends the loop. The
    // order in the list gives the bones the numbers by which the weights refer to them.
    for (int32_t entry = -1; (entry = list.findEntry("Bone", entry)) >= 0;) {
        const CGenFileNode* const node = list.getNode(entry);
        if (!node) throw CImportMeshError("invalid bone");
        if (bones.size() == CGeometryPrefabBAnim::mostBones) throw CImportMeshError("too many bones");
        CGeometryPrefabBAnim::Bone& bone = bones.emplace_back();
        MeshTransform pivot;
        if (!node->getString(node->findEntry("FullName"), bone.name)) throw CImportMeshError("invalid bone name");
        if (!node->getQuat(node->findEntry("Rotation"), pivot.rotation))
            throw CImportMeshError("invalid bone pivot rotation");
        if (!node->getVector3(node->findEntry("Translation"), pivot.translation))
            throw CImportMeshError("invalid bone pivot translation");
        // buildBoneData inverts the pivot's rotation as a rigid matrix, which is right only for a
        // quaternion of unit length.
        pivot.rotation = unitOrIdentity(pivot.rotation);
        bone.pivot = pivot.matrix();
    }
    return bones;
}

// The strongest bones of a vertex first, as numbers of the prefab's list.
Influence importInfluence(const CGenFileNode& weights, uint32_t vertex, size_t boneCount) {
    // The vertex is a position number of the imported mesh. Several vertices of a material may
    // share one, and then get the same influences.
    const CGenFileNode* const list = weights.getNode(static_cast<int32_t>(vertex));
    if (!list) throw CImportMeshError("invalid weights data");
    // Slots that are not filled keep weight 0, by which countBones finds the end, and bone 0.
    Influence influence = {};
    if (list->getCount() > influence.bones.size())
        throw CImportMeshError("too many (" + std::to_string(list->getCount()) + ") bones influencing vertex");

    std::vector<std::pair<uint8_t, uint8_t>> strongest;  // weight and bone
    for (uint32_t i = 0; i < list->getCount(); ++i) {
        const CGenFileNode* const entry = list->getNode(static_cast<int32_t>(i));
        int32_t bone;
        float weight;
        if (!entry || !entry->getInt(0, bone) || !entry->getFloat(1, weight))
            throw CImportMeshError("invalid bone weight");
        // The cast makes a negative number a huge one, so a single comparison refuses both: -1
        // becomes 4294967295.
        if (static_cast<uint32_t>(bone) >= boneCount) throw CImportMeshError("invalid bone index");
        // Written as a negation so that NaN, which fails both comparisons, is refused as well.
        if (!(weight >= 0 && weight <= 1)) {
            std::ostringstream text;
            text.imbue(std::locale::classic());
            text << "invalid bone weight (" << weight << ")";
            throw CImportMeshError(text.str());
        }
        // Rounds to the nearest step of 255: 0.5 gives 128, and 1 gives 255, which still fits the
        // byte. A weight of 0.001 gives 0 and is dropped, so a vertex with nothing but such
        // weights is refused below.
        const auto rounded = static_cast<uint8_t>(weight * 255 + 0.5f);
        if (rounded > 0) strongest.emplace_back(rounded, static_cast<uint8_t>(bone));
    }
    if (strongest.empty()) throw CImportMeshError("vertex is not influenced by any bone");
    // Being stable, the sort leaves bones of equal weight in the order of the description, so the
    // choice of the strongest does not vary between imports.
    std::ranges::stable_sort(strongest, std::greater(), &std::pair<uint8_t, uint8_t>::first);
    for (size_t i = 0; i < strongest.size(); ++i) std::tie(influence.weights[i], influence.bones[i]) = strongest[i];
    return influence;
}

}  // namespace

CGeometryPrefabBAnim::CGeometryPrefabBAnim(Scenes& scenes, const CImportSystem& limits, IReadStream& description,
                                           IMissingTextureCallback* missingTexture)
    : CMeshPrefab(scenes, nullptr, {}) {
    source_ = std::make_shared<CGeomImportDataBAnim>();
    CStreamReader reader(description);
    CGenFileNode root;
    root.load(reader);
    ImportedMesh imported = importMesh(root, MeshUse::object, scenes.effects().textures().library(), missingTexture);
    transform_ = MeshTransform{imported.rotation, imported.translation}.matrix();

    const CGenFileNode& skin = requireNode(root, "SkinData", "no skin data found");
    bones_ = importBones(requireNode(skin, "Bones", "no bones found"));
    const CGenFileNode& weights = requireNode(skin, "Weights", "no weights found");
    for (uint32_t i = 0; i < imported.materials.size(); ++i) {
        // The material is made before the mesh is moved out of the imported one that it reads. It
        // takes the number of materials so far as its index, which thus matches the place of the
        // mesh in the source.
        CMatInfo& material = materials_.add(std::make_unique<CMatInfo>(*this, imported.materials[i]));
        source_->add(std::move(imported.materials[i].mesh));
        CGeomMaterialBAnim& mesh = (*source_)[i];
        for (uint32_t vertex = 0; vertex < mesh.mesh().vertexCount(); ++vertex)
            mesh.influences[vertex] = importInfluence(weights, mesh.mesh().positionIds[vertex], bones_.size());
        // The influences must all be filled in by now, as chooseBones builds the palette from
        // them. Welding comes last, because the loop above counts the vertices as they were before
        // it.
        material.chooseBones(mesh);
        mesh.weldVertices();
    }
    source_->requireValidMesh(limits);
    for (uint32_t i = 0; i < source_->materials.size(); ++i) {
        // One range over all faces lets them be ordered as a whole. This is done before the
        // buffers and the bone data are made, since both take over faces and vertex numbers as
        // they are then.
        const FaceRange all = {0, (*source_)[i].mesh().faceCount()};
        (*source_)[i].optimizeFaceRanges({&all, 1});
        materials_[i].build((*source_)[i]);
    }
    buildBoneData();
}

// Behind the byte with its kind, one chunk: the identifier, a chunk with the transformation, the meshes, the materials
// and the bones.
CGeometryPrefabBAnim::CGeometryPrefabBAnim(Scenes& scenes, CPrefabManager& manager, const WText& name,
                                           CChunkReader& reader)
    : CMeshPrefab(scenes, &manager, name) {
    reader.openChunk();
    // Replaces the identifier that the base constructor has just generated, so an unchanged prefab
    // keeps its own from one load to the next.
    setIdentifier(reader.readValue<uint64_t>());
    reader.openChunk();
    transform_ = reader.readValue<CMatrix>();
    reader.closeChunk();
    source_ = std::make_shared<CGeomImportDataBAnim>(reader);
    for (uint32_t i = 0; i < source_->materials.size(); ++i)
        materials_.add(std::make_unique<CMatInfo>(*this, i, reader));
    readBones(reader);
    reader.closeChunk();
    // The palettes can be checked only now, as the bones stand last in the chunk. The check must
    // come before build, which looks up the palette without testing the number.
    for (uint32_t i = 0; i < source_->materials.size(); ++i) {
        materials_[i].requireBones((*source_)[i], bones_.size());
        materials_[i].build((*source_)[i]);
    }
}

CGeometryPrefabBAnim::~CGeometryPrefabBAnim() = default;

void CGeometryPrefabBAnim::write(CChunkWriter& writer) const {
    // The order is that in which the constructor reads. The meshes come from the import data, so
    // that must not have been dropped.
    writer.beginChunk(0);
    writer.writeValue<uint64_t>(identifier());
    writer.beginChunk(0);
    writer.writeValue<CMatrix>(transform_);
    writer.endChunk();
    source_->write(writer);
    for (const CMatInfo& material : materials_.all()) material.write(writer);
    writeBones(writer);
    writer.endChunk();
}

// Two chunks: the number of references to faces and these, 16 bytes each; the number of bones, and for each:
//
//      its name
//      48 pivot
//      4  number of its references
//      4  where they begin, in units of four bytes
//      60 box
void CGeometryPrefabBAnim::readBones(CChunkReader& reader) {
    reader.openChunk();
    const std::vector<FaceRef> faces = reader.readArray<FaceRef>(reader.readValue<uint32_t>());
    reader.closeChunk();
    for (const auto& [material, vertices] : faces) {
        // The material is tested first, since its number is used to find the mesh whose vertex
        // count limits the other three. Whoever uses the faces later can index with them directly.
        if (material >= source_->materials.size() ||
            std::ranges::max(vertices) >= source_->materials[material]->mesh().vertexCount())
            throw read_error();
    }

    reader.openChunk();
    const auto boneCount = reader.readValue<uint32_t>();
    if (boneCount > mostBones) throw read_error();
    for (uint32_t i = 0; i < boneCount; ++i) {
        Bone& bone = bones_.emplace_back();
        bone.name = reader.readString();
        bone.pivot = reader.readValue<CMatrix>();
        const auto faceCount = reader.readValue<uint32_t>();
        // A reference takes 16 bytes, which is four units, so a stored 12 means that the bone
        // begins at reference 3.
        const size_t first = reader.readValue<uint32_t>() / 4;
        // With the start tested first, the subtraction cannot wrap around. Of 10 references, a
        // start at 8 leaves 2, and a count of 3 is refused.
        if (first > faces.size() || faceCount > faces.size() - first) throw read_error();
        bone.faces.assign(faces.begin() + first, faces.begin() + first + faceCount);
        bone.box = reader.readValue<CObb3D>();
    }
    reader.closeChunk();
}

void CGeometryPrefabBAnim::writeBones(CChunkWriter& writer) const {
    writer.beginChunk(0);
    uint32_t faceCount = 0;
    for (const Bone& bone : bones_) faceCount += static_cast<uint32_t>(bone.faces.size());
    writer.writeValue<uint32_t>(faceCount);
    // The references of all bones lie behind one another in a single list, in the order of the
    // bones. The second chunk only says which stretch belongs to whom.
    for (const Bone& bone : bones_) writer.writeArray(bone.faces);
    writer.endChunk();

    writer.beginChunk(0);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(bones_.size()));
    uint32_t first = 0;
    for (const Bone& bone : bones_) {
        writer.writeString(bone.name);
        writer.writeValue<CMatrix>(bone.pivot);
        writer.writeValue<uint32_t>(static_cast<uint32_t>(bone.faces.size()));
        // A running sum in units of four bytes: if the first bone has 3 references and the second
        // 5, they begin at 0 and 12, and a third bone at 32.
        writer.writeValue<uint32_t>(first * 4);
        writer.writeValue<CObb3D>(bone.box);
        first += static_cast<uint32_t>(bone.faces.size());
    }
    writer.endChunk();
}

void CGeometryPrefabBAnim::validate(engine::IValidator* validator, IUsageCollector* usage) {
    // Without import data it returns before it touches either pointer. Otherwise neither may be
    // null.
    if (!source_) return;
    materials_.validate(*validator, *usage, source_.get());
    materials_.reportDuplicates(*validator, source_.get());
}

// Its bones

void CGeometryPrefabBAnim::buildBoneData() {
    // For each bone, the positions of the vertices that follow it. A vertex comes in once for each
    // face that has it, which does not alter the bounds taken from them.
    std::vector<std::vector<CVector3>> followers(bones_.size());
    // changeMesh runs this again on bones that already have faces, which would otherwise pile up.
    for (Bone& bone : bones_) bone.faces.clear();
    for (uint32_t material = 0; material < source_->materials.size(); ++material) {
        const CGeomMaterialBAnim& mesh = (*source_)[material];
        const std::span<const uint8_t> palette = materials_[material].palette();
        for (const Face& face : mesh.mesh().faces) {
            std::vector<uint8_t> bones;
            for (const uint32_t vertex : face) {
                const Influence& influence = mesh.influences[vertex];
                for (size_t i = 0; i < countBones(influence); ++i) {
                    // The influence holds a place in the material's palette, and the palette gives
                    // the number in the prefab's list.
                    bones.push_back(palette[influence.bones[i]]);
                    followers[bones.back()].push_back(mesh.mesh().positions[vertex]);
                }
            }
            // A face is noted once for each bone that moves any of its corners. Corners that
            // follow 4 and 7, 7, and 4 give 4, 7, 7, 4. As unique drops only neighbours that are
            // equal, the list is sorted first, and 4, 7 remains.
            std::ranges::sort(bones);
            const auto repeated = std::ranges::unique(bones);
            bones.erase(repeated.begin(), repeated.end());
            for (const uint8_t bone : bones) bones_[bone].faces.push_back({material, face});
        }
    }
    for (size_t i = 0; i < bones_.size(); ++i) {
        Bone& bone = bones_[i];
        bone.box = {};
        if (bone.faces.empty()) continue;
        // The box lies along the axes of the bone.
        const CMatrix turned = matrixFromRotationTranslation(linearPart(bone.pivot), {});
        // Applies the prefab's transformation and then undoes the bone's rotation. In these axes a
        // plain box fits closely around a limb that lies askew, and turning that box back gives
        // the final one.
        const CMatrix toBone = multiplyAffineMatrix(transform_, invertRigidMatrix(turned));
        for (CVector3& position : followers[i]) position = transformPoint(position, toBone);
        bone.box = transformAabbToObb(turned, aabbFromBounds(boundsFromPoints(followers[i])));
    }
}

bool CGeometryPrefabBAnim::getBoneBox(uint32_t bone, CObb3D* box) {
    // A bone that moves no face has no box worth asking for. In that case, as for a number that is
    // too high, the host's box stays as it was.
    if (bone >= bones_.size() || bones_[bone].faces.empty()) return false;
    *box = bones_[bone].box;
    return true;
}

void CGeometryPrefabBAnim::getBounds(CAabb3D* bounds, const CMatrix* boneMatrices) {
    // Starts empty and not as a zero box, which would pull the origin into the result: a single
    // bone from 5 to 7 gives 5 to 7, not 0 to 7.
    std::optional<CBounds3D> all;
    for (size_t i = 0; i < bones_.size(); ++i) {
        if (bones_[i].faces.empty()) continue;
        // The array needs a matrix for each bone of the prefab, in its order, as faceless bones
        // are skipped without closing the gap.
        const CBounds3D box = boundsFromAabb(aabbFromObb(transformObb(boneMatrices[i], bones_[i].box)));
        all = all ? CBounds3D{minimum(all->min, box.min), maximum(all->max, box.max)} : box;
    }
    *bounds = all ? aabbFromBounds(*all) : CAabb3D();
}

// Changes

void CGeometryPrefabBAnim::changeMesh(uint32_t material, std::unique_ptr<CGeomImportData::CMaterial> mesh) {
    const FaceRange all = {0, mesh->mesh().faceCount()};
    mesh->optimizeFaceRanges({&all, 1});
    // Only the mesh within the shared source is exchanged, so import data that the host holds
    // still belongs to this prefab. A pointer that findSource gave before must not be used after
    // this.
    source_->materials[material] = std::move(mesh);
    materials_[material].build((*source_)[material]);
    buildBoneData();
    // Instances hear of the change only when buffers and bone data fit the new mesh.
    for (CGeometryBAnim* instance : instances_) instance->meshChanged();
    setModified();
}

// Its materials

CGeometryPrefabBAnim::CMatInfo::CMatInfo(CGeometryPrefabBAnim& prefab, const ImportedMaterial& source)
    : CStdMaterialInfo(prefab.scenes().effects(), source), prefab_(prefab), index_(prefab.materials().size()) {}

// Behind the material itself one chunk: the number of its bones, a byte for each, and how many of them a vertex follows
// at most. The first form ends before that.
constexpr uint32_t formWithInfluenceCount = 1;

CGeometryPrefabBAnim::CMatInfo::CMatInfo(CGeometryPrefabBAnim& prefab, uint32_t index, CChunkReader& reader)
    : CStdMaterialInfo(prefab.scenes().effects(), reader), prefab_(prefab), index_(index) {
    const bool hasInfluenceCount = reader.openChunk() >= formWithInfluenceCount;
    palette_ = reader.readArray<uint8_t>(reader.readValue<uint32_t>());
    // Files of the first form do not have the number, and 4 stands in for it.
    influenceCount_ = hasInfluenceCount ? reader.readValue<uint32_t>() : 4;
    reader.closeChunk();
}

void CGeometryPrefabBAnim::CMatInfo::write(CChunkWriter& writer) const {
    CStdMaterialInfo::write(writer);
    writer.beginChunk(formWithInfluenceCount);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(palette_.size()));
    writer.writeArray(palette_);
    writer.writeValue<uint32_t>(influenceCount_);
    writer.endChunk();
}

void CGeometryPrefabBAnim::CMatInfo::chooseBones(CGeomMaterialBAnim& mesh) {
    // Room for each value that a byte can take, so bone numbers index it without a test.
    std::array<bool, 256> isUsed = {};
    for (const Influence& influence : mesh.influences) {
        const size_t count = countBones(influence);
        influenceCount_ = std::max(influenceCount_, static_cast<uint32_t>(count));
        for (size_t i = 0; i < count; ++i) isUsed[influence.bones[i]] = true;
    }
    std::array<uint8_t, 256> placeOf = {};
    for (size_t bone = 0; bone < isUsed.size(); ++bone) {
        if (!isUsed[bone]) continue;
        // The place is the length of the palette before the bone is added. Bones 2, 5 and 9 get
        // places 0, 1 and 2, and a vertex that follows bone 5 then stores 1.
        placeOf[bone] = static_cast<uint8_t>(palette_.size());
        palette_.push_back(static_cast<uint8_t>(bone));
    }
    if (palette_.size() > mostBones)
        throw CImportMeshError("too many (" + std::to_string(palette_.size()) + ") bones used in material \"" + name() +
                               "\"");
    // Renumbers only slots with a weight, while the others keep their 0. This may run just once
    // for a mesh, since a second pass would take places for bone numbers.
    for (Influence& influence : mesh.influences)
        for (size_t i = 0; i < countBones(influence); ++i) influence.bones[i] = placeOf[influence.bones[i]];
}

void CGeometryPrefabBAnim::CMatInfo::requireBones(const CGeomMaterialBAnim& mesh, size_t boneCount) const {
    // Makes the test for a given limit. It serves two steps: the palette must point into the
    // prefab's bones, and the influences into the palette.
    const auto isTooHigh = [](size_t count) { return [count](uint8_t number) { return number >= count; }; };
    if (palette_.size() > mostBones || std::ranges::any_of(palette_, isTooHigh(boneCount))) throw read_error();
    // Slots without weight are tested too, because build reads the first slot whatever its weight
    // is.
    for (const Influence& influence : mesh.influences)
        if (std::ranges::any_of(influence.bones, isTooHigh(palette_.size()))) throw read_error();
}

void CGeometryPrefabBAnim::CMatInfo::build(const CGeomMaterialBAnim& mesh) {
    positions_ = mesh.mesh().positions;
    strongestBones_.clear();
    // Influences are sorted at import, so the first slot has the strongest bone. The palette turns
    // it back into a number of the prefab's list.
    for (const Influence& influence : mesh.influences) strongestBones_.push_back(palette_[influence.bones[0]]);
    buildBuffers(mesh);
}

void* CGeometryPrefabBAnim::CMatInfo::query(uint32_t wanted) {
    // The cast is needed because the result is a void pointer: the caller takes it for the
    // interface, which need not begin where the whole object does.
    return wanted == IStreamImport::id ? static_cast<IStreamImport*>(this) : CStdMaterialInfo::query(wanted);
}

CGeomMaterialBAnim* CGeometryPrefabBAnim::CMatInfo::findSource(IGeneric* importData) {
    CGeomImportDataBAnim* const source = prefab_.findSource(importData);
    return source ? &(*source)[index_] : nullptr;
}

void CGeometryPrefabBAnim::CMatInfo::setEffect(IBase* effect, IGeneric* importData) {
    const auto* const wanted = queryInterface<CEffectImpl>(effect);
    const CGeomMaterialBAnim* const source = findSource(importData);
    // An effect of a foreign class or import data of another prefab changes nothing, and the
    // prefab does not count as modified.
    if (!wanted || !source) return;
    setEffectID(wanted->getID());
    // The mesh itself stays the same, so neither the strongest bones nor the bone data have to be
    // made again.
    buildBuffers(*source);
    for (CGeometryBAnim* instance : prefab_.instances_) instance->meshChanged();
    prefab_.setModified();
}

void CGeometryPrefabBAnim::CMatInfo::removeStream(uint32_t index, IGeneric* importData) {
    if (index >= getStreamCount(importData)) return;
    // Works on a copy, so the mesh in use remains whole until changeMesh puts the new one in its
    // place.
    std::unique_ptr<CGeomImportData::CMaterial> mesh = findSource(importData)->clone();
    mesh->removeElement(index);
    prefab_.changeMesh(index_, std::move(mesh));
}

bool CGeometryPrefabBAnim::CMatInfo::importStreams(const Source& streams, IGeneric* importData) {
    const CGeomMaterialBAnim* const source = findSource(importData);
    // Null both for import data that is not this prefab's and for streams that the mesh does not
    // take. The host then gets false, and nothing has changed.
    std::unique_ptr<CGeomImportData::CMaterial> mesh = source ? source->importStreams(streams) : nullptr;
    if (!mesh) return false;
    prefab_.changeMesh(index_, std::move(mesh));
    return true;
}

void CGeometryPrefabBAnim::CMatInfo::getStreamName(uint32_t index, ISafeString* name, IGeneric* importData) {
    if (index < getStreamCount(importData)) name->assign(findSource(importData)->mesh().elements[index].name.c_str());
}

// Drawing

void CGeometryPrefabBAnim::CMatInfo::drawAll(CViewRenderInfo& view) const {
    buffers().drawRange(*effects().core().device(), view, {0, buffers().faceCount});
}

void CGeometryPrefabBAnim::CMatInfo::draw(IMaterialRenderChunkView&, CViewRenderInfo& view, const CGeomClipper*) {
    drawAll(view);
}

void CGeometryPrefabBAnim::CMatInfo::enumFaces(IMaterialRenderChunkView& chunk, IFacesCallback& callback) {
    // The centers come from the instance's view and not from the buffers, since they move with the
    // bones. They must run parallel to the sorted indices, with three of these for each center.
    const std::span<const CVector3> centers = static_cast<CSkinnedView&>(chunk).getFaceCenters(index_);
    if (!centers.empty())
        callback.addTriangles(static_cast<uint32_t>(centers.size()), buffers().sortedIndices.data(), centers.data());
}

void CGeometryPrefabBAnim::CMatInfo::drawFaces(IMaterialRenderChunkView&, CViewRenderInfo& view, uint32_t first,
                                               uint32_t count) {
    buffers().drawSorted(*effects().core().device(), view, first, count);
}

void CGeometryPrefabBAnim::CMatInfo::setBoneConstants(IDirect3DDevice9& device, uint32_t bonesRegister,
                                                      uint32_t scaleRegister, CEffectRenderData& instance) {
    auto& skinned = static_cast<CSkinnedMaterialInstance&>(instance);
    if (bonesRegister != unusedRegister) {
        constexpr UINT registersPerBone = 2;
        std::array<DualQuat, mostBones> bones;
        const std::span<const DualQuat> all = skinned.getBones();
        // Lays the bones out in the order of the palette, so that the place stored with a vertex
        // finds its bone in the shader: with palette 2, 5, 9, place 1 holds bone 5. The array is
        // large enough because chooseBones and requireBones refuse longer palettes.
        std::ranges::transform(palette_, bones.begin(), [&](uint8_t bone) { return all[bone]; });
        device.SetVertexShaderConstantF(bonesRegister, &bones[0].real.x,
                                        registersPerBone * static_cast<UINT>(palette_.size()));
    }
    if (scaleRegister != unusedRegister) {
        const float scale = skinned.getScale();
        // One register carries both: the scale in x, y and z, and in w the largest number of bones
        // that a vertex of this material follows.
        const CVector4 values = {scale, scale, scale, static_cast<float>(influenceCount_)};
        device.SetVertexShaderConstantF(scaleRegister, &values.x, 1);
    }
}

}  // namespace renderer
