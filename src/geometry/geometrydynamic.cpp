/*
 * Shows and saves a geometry whose materials are filled by the host. Its bounds drive everything
 * spatial: updatedBounds takes the host's box or joins those of the materials, and updateEntity
 * uses the result to place the geometry in the scene or remove it. Setters for matrix and bounds
 * only store, so their effect on the scene waits for updateEntity. Through its view the geometry
 * offers one part for each drawable material, and the lights it receives are passed on to the
 * materials' effects.
 */
#include "geometry/geometrydynamic.h"

#include "core/core.h"
#include "effects/effects.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "scene/scene.h"
#include "scene/scenes.h"

namespace renderer {

class CGeometryDynamic::View final : public CMaterialGeometryView {
public:
    View(CSceneView& sceneView, CGeometryDynamic& geometry)
        : CMaterialGeometryView(sceneView, geometry.views_), geometry_(geometry) {}

    CGeometryImpl& getGeometry() override { return geometry_; }

private:
    CMatrix getWorld() const override { return geometry_.world_; }
    bool isInSight() const override {
        // The cast relies on createVisibility making a CVisObjBox. Outside a scene, or without
        // bounds, there may be no such object, and the geometry then counts as out of sight.
        const auto* const box = static_cast<const CVisObjBox*>(geometry_.visibility());
        return box && box->isVisible(sceneView());
    }
    CGeomTransparency* getTransparency() override { return &geometry_; }
    void collectParts(Faces, std::vector<Part>& parts) override {
        for (const CMaterialDynamic& material : geometry_.materials_.all()) {
            CEffectInstance* const effect = material.drawnEffect();
            // A material without a box of its own borrows that of the whole geometry. If neither
            // exists it is left out, since a part needs a box.
            const std::optional<CAabb3D>& bounds = material.bounds() ? material.bounds() : geometry_.updatedBounds();
            if (effect && bounds) parts.push_back({*effect, transformAabbToObb(geometry_.world_, *bounds)});
        }
    }

    CGeometryDynamic& geometry_;
};

CGeometryDynamic::CGeometryDynamic(Scenes& scenes)
    : CGeometryBase(0), CLitObject({}), scenes_(scenes), registration_(scenes.core(), this) {}

CGeometryDynamic::CGeometryDynamic(Scenes& scenes, uint32_t identifier, IReadStream& stream,
                                   IXmlReaderNode* description)
    : CGeometryDynamic(scenes) {
    setIdentifier(identifier);
    CChunkReader reader(stream);
    reader.openChunk();
    // The order mirrors save: count, materials, caster parameters. The other shadow parameters
    // come from the XML description and not from the stream.
    for (auto left = reader.readValue<uint32_t>(); left > 0; --left)
        materials_.add(std::make_unique<CMaterialDynamic>(*this, reader));
    CShadowsParams::read(description);
    casterParams_.read(reader);
    reader.closeChunk();
}

CGeometryDynamic::~CGeometryDynamic() = default;

bool CGeometryDynamic::save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink) {
    return orReport(sink, [&] {
        // Everything is gathered in memory first, so an exception while writing a material leaves
        // the host's stream untouched.
        CMemoryWriteStream content;
        CChunkWriter writer(content);
        writer.beginChunk(0);
        writer.writeValue<uint32_t>(materials_.size());
        for (const CMaterialDynamic& material : materials_.all()) material.write(writer);
        casterParams_.write(writer);
        writer.endChunk();
        CSStreamWriter(*stream).writeBlock(content.bytes.data(), content.bytes.size());
        if (description) CShadowsParams::write(*description);
        return true;
    });
}

void* CGeometryDynamic::query(uint32_t wanted) {
    // Each interface is a different base with its own address, so the cast must come before the
    // conversion to void*.
    if (wanted == IGeometryDynamic::id) return static_cast<IGeometryDynamic*>(this);
    if (wanted == IGeomTransparency::id) return static_cast<IGeomTransparency*>(this);
    if (wanted == IShadowsParams::id) return static_cast<IShadowsParams*>(this);
    return CGeometryBase::query(wanted);
}

void CGeometryDynamic::validate(engine::IValidator* validator, IUsageCollector* usage) {
    // Where CGeometryLevel passes its source meshes there is null here: a dynamic geometry keeps
    // none.
    materials_.validate(*validator, *usage, nullptr);
}

IMaterialDynamic* CGeometryDynamic::MaterialList::addMaterial(uint32_t vertexCount, uint32_t faceCount) {
    const CMaterialDynamic::Layout layout{.vertexCount = vertexCount, .faceCount = faceCount};
    // The list owns the material; the host gets a plain pointer to it. A layout that is not valid
    // is logged and answered with null.
    if (layout.isValid()) return &add(std::make_unique<CMaterialDynamic>(geometry_, layout));
    geometry_.scenes_.core().log("A material cannot have " + std::to_string(vertexCount) + " vertices and " +
                                     std::to_string(faceCount) + " faces",
                                 LogLevel::error);
    return nullptr;
}

// Where it is

bool CGeometryDynamic::getBounds(CAabb3D* bounds) {
    // On false the caller's box is left as it was.
    if (!updatedBounds()) return false;
    *bounds = *bounds_;
    return true;
}

void CGeometryDynamic::setBounds(const CAabb3D& bounds) {
    bounds_ = bounds;
    // From now on changes of faces no longer discard the box. It holds until a material's bounds
    // change, which returns the geometry to computed bounds.
    hasHostBounds_ = true;
}

void CGeometryDynamic::materialFacesChanged() {
    if (!hasHostBounds_) bounds_.reset();
}

void CGeometryDynamic::materialBoundsChanged() {
    bounds_.reset();
    hasHostBounds_ = false;
}

const std::optional<CAabb3D>& CGeometryDynamic::updatedBounds() {
    if (bounds_) return bounds_;
    std::optional<CBounds3D> all;
    for (const CMaterialDynamic& material : materials_.all()) {
        // Materials without faces or without a box add nothing. Boxes from x = 0 to 1 and from x =
        // 2 to 3 join to 0 to 3.
        if (!material.hasFaces() || !material.bounds()) continue;
        const CBounds3D bounds = boundsFromAabb(*material.bounds());
        all = all ? CBounds3D{minimum(all->min, bounds.min), maximum(all->max, bounds.max)} : bounds;
    }
    if (all) bounds_ = aabbFromBounds(*all);
    // An empty result is not cached, so the next call looks through the materials again.
    return bounds_;
}

void CGeometryDynamic::sceneChanged(CScene*) {
    // Leaves the old scene before it enters the new one; with no new scene updateEntity returns at
    // once.
    vanish();
    updateEntity();
}

void CGeometryDynamic::updateEntity() {
    if (!scene()) return;
    if (updatedBounds())
        stand(*scene(), {transformAabbToObb(world_, *bounds_), world_, bounds_});
    else
        vanish();
}

CObb3D CGeometryDynamic::getBox() {
    return updatedBounds() ? transformAabbToObb(world_, *bounds_) : CObb3D();
}

// How it is seen and lit

std::unique_ptr<CGeometryView> CGeometryDynamic::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

std::unique_ptr<CVisibilityObject> CGeometryDynamic::createVisibility(CGeomEntity& entity) {
    // View::isInSight casts to this type, so both must change together.
    return std::make_unique<CVisObjBox>(entity, true);
}

void CGeometryDynamic::lightsChanged(const ReceivedLights& lights) {
    const CReceiverLightSet& set = receiverLights_.collect(dynamicReceiver(), lights);
    // Lights go to the instance's effect whether or not drawnEffect would return it.
    for (CMaterialDynamic& material : materials_.all())
        if (CEffectInstance* const effect = material.instance().effect()) effect->setLights(set, false);
}

void CGeometryDynamic::drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) {
    // Geometry that is not opaque puts nothing into the shadow map.
    if (!isOpaque()) return;
    for (const CMaterialDynamic& material : materials_.all())
        if (CEffectInstance* const effect = material.drawnEffect()) effect->submitShadowDepth(view, map, world_);
}

// Video memory

void CGeometryDynamic::discard() {
    // The materials themselves stay in the list, so pointers that the host holds to them remain
    // valid.
    for (CMaterialDynamic& material : materials_.all()) material.discardBuffers();
}

}  // namespace renderer
