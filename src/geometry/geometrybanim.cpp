/*
 * Puts a skinned character into the scene as an instance of a shared prefab, with its own bone
 * matrices, scale and materials. A change of pose only sets dirty flags; updateSkin later turns
 * the matrices into dual quaternions for drawing, and moves the vertices on the CPU for ray tests
 * and face sorting. Code that reads bones_, positions or faceCenters therefore has to call
 * updateSkin first. The composite gives the parent matrix, the lights and the ambient colour, and
 * is told when its bounds no longer hold.
 */
#include "geometry/geometrybanim.h"

#include "core/core.h"
#include "foundation/identifiers.h"
#include "geomath/raytests.h"
#include "scene/scene.h"

namespace renderer {

// One of the prefab's materials on this character.
class CGeometryBAnim::Material final : public CSkinnedMaterialInstance {
public:
    Material(CGeometryBAnim& geometry, CGeometryPrefabBAnim::CMatInfo& material)
        : CSkinnedMaterialInstance(material), geometry_(geometry) {}

    // The cast holds because the constructor accepts nothing but a CMatInfo.
    CGeometryPrefabBAnim::CMatInfo& shared() const { return static_cast<CGeometryPrefabBAnim::CMatInfo&>(material()); }

    bool isVisible = true;
    // Scaled, but not yet moved by world(); rays are brought into this space by toLocal.
    std::vector<CVector3> positions;    // of the vertices, as they are now
    std::vector<CVector3> faceCenters;  // for effects that sort them

private:
    // CSkinnedMaterialInstance
    std::span<const DualQuat> getBones() override {
        // Must come first, or the bones would be those of an earlier pose. The span stays good
        // afterwards, as bones_ keeps the size it got in the constructor.
        geometry_.updateSkin();
        return geometry_.bones_;
    }
    float getScale() override { return geometry_.scale_; }
    // The box and the chunk are ignored: a character is drawn whole.
    void drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo& view, const CObb3D&) override {
        shared().drawAll(view);
    }
    WText getObjectName() const override { return geometry_.prefab_->name(); }
    void requestLights() override {
        // There may be no composite, as while the constructor rebuilds the materials before join.
        if (geometry_.composite_) geometry_.composite_->requestLights();
    }
    void sceneRenderUsesChanged() override { geometry_.sceneRendersChanged(); }

    CGeometryBAnim& geometry_;
};

class CGeometryBAnim::View final : public CSkinnedView {
public:
    View(CSceneView& sceneView, CGeometryBAnim& geometry)
        : CSkinnedView(sceneView, geometry.views_), geometry_(geometry) {
        // Later changes reach a view through sceneRendersChanged, but what was set before the view
        // existed has to be fetched here.
        updateSceneRenders(geometry);
    }

    CGeometryImpl& getGeometry() override { return geometry_; }
    std::span<const CVector3> getFaceCenters(uint32_t material) override {
        geometry_.updateSkin();
        // The index is not checked and must be one of the character's materials.
        return geometry_.materials_[material]->faceCenters;
    }

private:
    CMatrix getWorld() const override { return geometry_.world(); }
    ColorRGB findLightingColor() const override {
        const CDynamicLightReceiver* const source =
            geometry_.composite_ ? geometry_.composite_->dynamicReceiver() : nullptr;
        return source ? source->ambient() : ColorRGB();
    }
    CObb3D getWorldBox() override { return geometry_.getBox(); }
    // No visibility object exists in the foreground, and the character then counts as in sight.
    bool isInSight() const override { return !geometry_.visibility_ || geometry_.visibility_->isVisible(sceneView()); }
    CGeomTransparency* getTransparency() override { return &geometry_; }
    // Each part gets the box of the whole character, as materials have none of their own. Hidden
    // materials are listed only for Faces::withHidden, and those without an effect not at all.
    void collectParts(Faces faces, std::vector<Part>& parts) override {
        const CObb3D box = geometry_.getBox();
        for (const std::unique_ptr<Material>& material : geometry_.materials_)
            if (material->effect() && (material->isVisible || faces == Faces::withHidden))
                parts.push_back({*material->effect(), box});
    }

    CGeometryBAnim& geometry_;
};

CGeometryBAnim::CGeometryBAnim(PrefabUse<CGeometryPrefabBAnim> prefab)
    : CGeometryBase(generateUID32()),
      prefab_(std::move(prefab)),
      boneMatrices_(prefab_->bones().size()),
      bones_(prefab_->bones().size()) {
    // Materials keep the prefab's order, so an index from the prefab's bones or its source fits
    // materials_ too. The list is complete before the first rebuild, in case that calls back.
    for (CGeometryPrefabBAnim::CMatInfo& material : prefab_->materials().all())
        materials_.push_back(std::make_unique<Material>(*this, material));
    for (const std::unique_ptr<Material>& material : materials_) material->rebuild();
    // Comes last, since a constructor that throws runs no destructor and the prefab would be left
    // with a dangling instance.
    prefab_->addInstance(*this);
}

CGeometryBAnim::~CGeometryBAnim() {
    // Both farewells happen in the body, while the materials and matrices still exist.
    if (composite_) composite_->removeMember(*this);
    prefab_->removeInstance(*this);
}

void CGeometryBAnim::join(CCompositeGeometry& composite) {
    // Set before addMember, which may at once ask for the world box, and that depends on the
    // composite's matrix.
    composite_ = &composite;
    composite.addMember(*this);
}

void* CGeometryBAnim::query(uint32_t wanted) {
    if (wanted == IGeometryBAnim::id) return static_cast<IGeometryBAnim*>(this);
    if (wanted == IGeomIntersectable::id) return static_cast<IGeomIntersectable*>(this);
    if (wanted == IGeomTransparency::id) return static_cast<IGeomTransparency*>(this);
    if (wanted == ISceneRenderList::id) return static_cast<ISceneRenderList*>(this);
    return CGeometryBase::query(wanted);
}

std::unique_ptr<CBAnimImportData> CGeometryBAnim::createImportData() const {
    return prefab_->source() ? std::make_unique<CBAnimImportData>(prefab_->source()) : nullptr;
}

// Its pose

uint32_t CGeometryBAnim::findBone(const char* name) {
    const std::string_view wanted = name;
    const auto bones = prefab_->bones();
    auto found = std::ranges::find(bones, wanted, &CGeometryPrefabBAnim::Bone::name);
    if (found == bones.end()) {
        // Without an exact match, the first bone in list order wins whose name begins with the
        // wanted one or is the beginning of it. With bones Arm and Leg, ArmLeft finds Arm and Le
        // finds Leg.
        found = std::ranges::find_if(bones, [&](const CGeometryPrefabBAnim::Bone& bone) {
            return bone.name.starts_with(wanted) || wanted.starts_with(bone.name);
        });
    }
    // The other bone methods ignore this value, as it fails their range check.
    constexpr uint32_t none = 0xFFFFFFFF;
    return found == bones.end() ? none : static_cast<uint32_t>(found - bones.begin());
}

void CGeometryBAnim::getBoneName(uint32_t bone, ISafeString* name) {
    if (bone < boneMatrices_.size()) name->assign(prefab_->bones()[bone].name.c_str());
}

void CGeometryBAnim::getBoneMatrix(uint32_t bone, CMatrix* matrix) {
    if (bone < boneMatrices_.size()) *matrix = boneMatrices_[bone];
}

void CGeometryBAnim::setBoneMatrix(uint32_t bone, const CMatrix& matrix) {
    if (bone >= boneMatrices_.size()) return;
    boneMatrices_[bone] = matrix;
    poseChanged();
}

void CGeometryBAnim::resetBoneMatrices() {
    std::ranges::fill(boneMatrices_, CMatrix());
    poseChanged();
}

void CGeometryBAnim::poseChanged() {
    // Only flags are set, so posing 50 bones one by one still costs a single skinning at the next
    // updateSkin.
    skinDirty_ = boundsDirty_ = true;
    if (composite_) composite_->invalidateBounds();
}

void CGeometryBAnim::meshChanged() {
    // Enough for a mesh of another size too, because updateSkin resizes its arrays to the
    // prefab's.
    poseChanged();
}

void CGeometryBAnim::updateSkin() {
    if (!std::exchange(skinDirty_, false)) return;
    std::vector<CMatrix> moves;
    for (size_t bone = 0; bone < bones_.size(); ++bone) {
        // The left matrix acts first: the prefab's transform, then the bone's.
        const CMatrix& move = moves.emplace_back(multiplyAffineMatrix(prefab_->transform(), boneMatrices_[bone]));
        // Only rotation and translation fit into a dual quaternion. The character's scale travels
        // apart, through getScale.
        bones_[bone] = dualQuatFromRotationTranslation(matrixToQuat(linearPart(move)), move.rows[3]);
    }
    for (const std::unique_ptr<Material>& material : materials_) {
        const CGeometryPrefabBAnim::CMatInfo& shared = material->shared();
        const std::span<const CVector3> positions = shared.positions();
        material->positions.resize(positions.size());
        // Each vertex follows just its strongest bone, so near joints these positions only
        // approximate a blend of several bones. Scale comes last: a vertex moved to (1, 2, 0) at
        // scale 2 is stored as (2, 4, 0).
        for (size_t i = 0; i < positions.size(); ++i)
            material->positions[i] = transformPoint(positions[i], moves[shared.strongestBones()[i]]) * scale_;

        const std::vector<uint16_t>& indices = shared.buffers().sortedIndices;
        material->faceCenters.resize(indices.size() / 3);
        // Three indices make a face, so 12 indices give 4 centers, in the order of sortedIndices.
        for (size_t i = 0; i < material->faceCenters.size(); ++i) {
            const auto corner = [&](size_t k) { return material->positions[indices[i * 3 + k]]; };
            material->faceCenters[i] = (corner(0) + corner(1) + corner(2)) / 3;
        }
    }
}

// Its place

CMatrix CGeometryBAnim::world() const {
    // The character's own matrix acts first: moved by (1, 0, 0) within a composite at (5, 0, 0),
    // it stands at (6, 0, 0).
    return composite_ ? multiplyAffineMatrix(local_, composite_->world()) : local_;
}

const CAabb3D& CGeometryBAnim::updatedBounds() {
    // These bounds depend on the pose alone. Scale and place are added in getBox, so changing
    // those does not set boundsDirty_.
    if (std::exchange(boundsDirty_, false)) prefab_->getBounds(&bounds_, boneMatrices_.data());
    return bounds_;
}

CObb3D CGeometryBAnim::getBox() {
    return transformObbScaled(world(), scale_, obbFromAabb(updatedBounds()));
}

void CGeometryBAnim::setWorldMatrix(const CMatrix& matrix) {
    if (matrix == local_) return;
    local_ = matrix;
    moved();
}

void CGeometryBAnim::setScale(float scale) {
    scale_ = scale;
    // The stored positions contain the scale and have to be made again.
    skinDirty_ = true;
    moved();
}

void CGeometryBAnim::moved() {
    updateEntity();
    // The composite caches a union of world boxes that includes this one.
    if (composite_) composite_->invalidateBounds();
}

void CGeometryBAnim::updateEntity() {
    if (entity_) entity_->setBox(getBox());
}

void CGeometryBAnim::sceneChanged(CScene*) {
    // The visibility object was made from the entity, so it goes first.
    visibility_.reset();
    entity_.reset();
    if (!scene() || layer() == IScene::foreground) return;
    entity_ = std::make_unique<CGeomEntity>(*scene(), getBox());
    visibility_ = std::make_unique<CVisObjBox>(*entity_, true);
}

// How it is seen and lit

std::unique_ptr<CGeometryView> CGeometryBAnim::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

void CGeometryBAnim::lightsChanged(const ReceivedLights& lights) {
    // The call comes from the composite, so composite_ is set. The lights are collected once and
    // shared by the materials.
    const CReceiverLightSet& set = receiverLights_.collect(composite_->dynamicReceiver(), lights);
    for (const std::unique_ptr<Material>& material : materials_)
        if (material->effect()) material->effect()->setLights(set, false);
}

void CGeometryBAnim::drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) {
    // A character that is not opaque casts no shadow at all, whatever its single materials are.
    if (!isOpaque()) return;
    for (const std::unique_ptr<Material>& material : materials_)
        if (material->isVisible && material->effect()) material->effect()->submitShadowDepth(view, map, world());
}

void CGeometryBAnim::sceneRendersChanged() {
    // The cast holds because createView makes no other kind of view.
    for (CLitGeometryView* view : views_) static_cast<View*>(view)->updateSceneRenders(*this);
}

// Its materials

void CGeometryBAnim::advanceTextures(uint32_t nanoseconds) {
    for (const std::unique_ptr<Material>& material : materials_) material->advanceTextures(nanoseconds);
}

bool CGeometryBAnim::isMaterialVisible(uint32_t material) {
    return material < materials_.size() && materials_[material]->isVisible;
}

void CGeometryBAnim::setMaterialVisible(uint32_t material, bool visible) {
    // Drawing and shadows read this flag when they next collect materials; the ray tests do not
    // look at it.
    if (material < materials_.size()) materials_[material]->isVisible = visible;
}

ILocalEffectParameters* CGeometryBAnim::getMaterialParameters(uint32_t material) {
    return material < materials_.size() ? materials_[material].get() : nullptr;
}

// Rays

CRay3D CGeometryBAnim::toLocal(const CRay3D& ray) const {
    // As scale_ is in the positions and not in world(), a distance found along the local ray also
    // holds in the world, provided the matrices themselves do not scale.
    const CMatrix inverse = invertAffineMatrix(world());
    return {transformPoint(ray.origin, inverse), transformDirection(ray.direction, inverse)};
}

// Visits the faces of those bones whose box the ray meets, and stops with true as soon as visit
// returns true.
bool CGeometryBAnim::anyFaceNear(const CRay3D& ray, auto&& visit) {
    updateSkin();
    for (size_t i = 0; i < boneMatrices_.size(); ++i) {
        const CGeometryPrefabBAnim::Bone& bone = prefab_->bones()[i];
        if (bone.faces.empty()) continue;
        CObb3D box = transformObb(boneMatrices_[i], bone.box);
        // Center and extents both grow about the origin, as the positions do: a center at height 1
        // with extent 0.5 becomes 2 and 1 at scale 2.
        box.center *= scale_;
        box.extents *= scale_;
        if (!testRayObb(ray, box)) continue;
        for (const auto& [material, vertices] : bone.faces) {
            const std::vector<CVector3>& positions = materials_[material]->positions;
            const CVector3 corners[] = {positions[vertices[0]], positions[vertices[1]], positions[vertices[2]]};
            if (visit(corners)) return true;
        }
    }
    return false;
}

bool CGeometryBAnim::intersectAny(const CRay3D& ray, float farthest) {
    const CRay3D local = toLocal(ray);
    return anyFaceNear(local, [&](const CVector3* corners) {
        float distance;
        // Any hit nearer than the limit will do, so the search ends there; a hit exactly at the
        // limit does not count.
        return intersectRayMeshFirst(local, corners, false, distance) && distance < farthest;
    });
}

bool CGeometryBAnim::intersectNearest(const CRay3D& ray, float* distance) {
    const CRay3D local = toLocal(ray);
    bool isHit = false;
    anyFaceNear(local, [&](const CVector3* corners) {
        float found;
        // The caller's distance is the limit going in and the result coming out. Starting at 10,
        // hits at 7, 9 and 4 leave 7, 7 and then 4.
        if (intersectRayMeshFirst(local, corners, false, found) && found < *distance) {
            *distance = found;
            isHit = true;
        }
        // Faces come in no order of distance, so the search must go on after a hit.
        return false;
    });
    return isHit;
}

bool CGeometryBAnim::intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) {
    // Null here means there are no source faces to test, which is answered as a miss.
    const CGeomImportDataBAnim* const source = prefab_->findSource(importData);
    if (!source) return false;
    updateSkin();
    const CRay3D local = toLocal(ray);
    float nearest = std::numeric_limits<float>::infinity();
    for (size_t i = 0; i < materials_.size(); ++i) {
        const std::vector<CVector3>& positions = materials_[i]->positions;
        // Tests all faces of the source without the bone boxes. Their vertex numbers are used
        // directly in positions, so the source must number its vertices as the prefab does.
        for (const Face& face : source->materials[i]->mesh().faces) {
            const CVector3 corners[] = {positions[face[0]], positions[face[1]], positions[face[2]]};
            float found;
            if (intersectRayMeshFirst(local, corners, edges, found)) nearest = std::min(nearest, found);
        }
    }
    // Infinity stands for no hit, and the caller's distance is then left as it was.
    if (nearest == std::numeric_limits<float>::infinity()) return false;
    *distance = nearest;
    return true;
}

bool CGeometryBAnim::intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) {
    // The distance is needed for the call and then dropped; the search still covers all faces.
    float distance;
    return intersectRay(ray, edges, importData, &distance);
}

}  // namespace renderer
