/*
 * Presents a CPlants object to the host and the scene as one geometry. Short calls pass straight
 * to plants_; the others are defined out of line. The template arguments settle whether plants
 * lean and whether they sway, so amplitude and speed exist just in the subclass at the end. Video
 * buffers can be dropped and rebuilt through IDiscardable, since plants_ keeps the data they are
 * made from.
 */
#pragma once

#include "detailed/plants.h"
#include "detailed/plantshaders.h"
#include "geometry/materialgeometryview.h"
#include "geometry/placement.h"
#include "scene/geometrybase.h"
#include "scene/lightregistry.h"
#include "scene/visibilityobjects.h"

#include <optional>

namespace renderer {

// A meadow. What is in view is drawn with one call for each kind of plant.
template <typename Transformer, typename Animator>
class CGeometryDetailedObject : public CGeometryBase<typename Animator::Interface>,
                                public CSimplePlaceableGeom,
                                public ILightReceiverCallback,
                                private IDiscardable {
public:
    using Plants = CPlants<Transformer, Animator>;

    CGeometryDetailedObject(Geometry& geometry, uint32_t identifier, std::unique_ptr<Plants> plants);
    // Defined out of line because ChannelWatch is just declared here, and deleting it through
    // channelWatch_ needs the complete class.
    ~CGeometryDetailedObject() override;

    // CGeometryImpl
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    void sceneChanged(CScene* previous) override;

    // IGeometryDetailedObject
    void* query(uint32_t wanted) override;
    // Fixed to false: setVisibleInPlanarViews drops its argument, so a host that sets true still
    // reads back false.
    bool isVisibleInPlanarViews() override { return false; }
    void setVisibleInPlanarViews(bool) override {}
    void getName(ISafeStringW* name) override { name->assign(name_.c_str()); }
    void setName(const WChar* name) override { name_ = name; }
    // Moves the clocks of textures and swaying. New angles reach the vertices later, when
    // refreshColors of the plants rewrites the colour streams.
    void update(uint32_t microseconds) override { plants_->advance(microseconds); }
    bool generatePlants(const WChar* nativePicturePath, IErrorSink* sink, IGeneric* importData) override;
    uint32_t getPlantTypeCount() override { return static_cast<uint32_t>(plants_->types().size()); }
    uint32_t getPlantTypeColor(uint32_t type, IGeneric* importData) override;
    void getPlantTypeName(uint32_t type, ISafeStringW* name, IGeneric* importData) override;
    void setPlantTypePrefab(uint32_t type, const WChar* name, IGeneric* importData) override;
    void randomizePlantType(uint32_t type, IGeneric* importData) override;
    IGeometryPrefabPrimitive* getPlantTypePrefab(uint32_t type) override;
    uint32_t getPlantCount(uint32_t type) override;
    void getWorldMatrix(CMatrix* matrix) override { *matrix = plants_->world(); }
    void getMeshBounds(CAabb3D* bounds, IGeneric* importData) override;
    IAuxGeometry* createDensityMeshGeometry(IGeneric* importData) override;
    bool intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) override;
    bool intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) override;
    bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) override;
    void clearLighting() override;
    bool bakeLight(ILightmapBuilderScene* scene, uint32_t channel, float gatherRadius, IGeneric* importData,
                   IProgressCallback* progress) override;
    void updatePlantColors() override;
    void validate(engine::IValidator* validator, IUsageCollector* usage, IGeneric* importData) override;

    // ILightReceiverCallback
    void lightsChanged(const ReceivedLights& lights) override;
    ILightReceiverView* getReceiverView(CSceneView& view) override { return CLitGeometryView::find(views_, view); }
    bool receivesShadowFrom(const CShadowCaster&) override { return false; }

protected:
    // Needed after a change that getReach of the plants depends on. At amplitude 0.5 a plant 2
    // high reaches sin(0.5) * 2, about 0.96, farther sideways than one that stands still.
    void reachChanged();  // of the plants

    std::unique_ptr<Plants> plants_;

private:
    class View;
    class ChannelWatch;

    CImportData* findImportData(IGeneric* importData) const;  // null for that of others
    void plantsChanged();
    void vanish();
    const PlantShaders& getShaders(FogType fog, PlantPass pass);

    // CSimplePlaceableGeom
    CGeomEntity* getEntity() override { return entity_.get(); }
    ReleasePtr<IBaseMesh> getPlacementSource(IGeneric* importData, CMatrix* world) override;

    // IDiscardable
    void discard() override { plants_->discardBuffers(); }
    // Needs no import data: positions, shapes and light are still in main memory. buildBuffers
    // also marks the colours as changed, so the new colour streams get filled.
    void restore() override { plants_->buildBuffers(); }

    Geometry& geometry_;
    WText name_ = u"{detailed-object}";
    VDeclManager::Reference layout_;
    std::optional<FogType> fog_;  // that of the shaders
    std::array<PlantShaders, static_cast<size_t>(PlantPass::count)> shaders_;
    // Has the 32 entries that updateColors of the plants asks for, which picks by channel & 31:
    // channels 5 and 37 share entry 5.
    std::array<ColorRGB, 32> channelColors_;  // what shines of the lamps that were baked
    bool hasNewLight_ = false;                // baked or cleared since the plants got their colours
    std::vector<const CLightImplDynamic*> suns_;
    CLitGeometryView::List views_;

    // Each needs those above it.
    std::unique_ptr<CGeomEntity> entity_;
    std::unique_ptr<CVisObjGeomTree> visibility_;
    std::unique_ptr<CLightReceiverRecord> lightReceiver_;
    std::unique_ptr<ChannelWatch> channelWatch_;
    // Declared last and so destroyed first, while the plants that discard and restore work on
    // still exist.
    DiscardableRegistration registration_;
};

template <typename Transformer>
using CGeometryDetailedObjectStatic = CGeometryDetailedObject<Transformer, CDOStaticAnimator>;

template <typename Transformer>
class CGeometryDetailedObjectAnim final : public CGeometryDetailedObject<Transformer, CDOLoopAnimator> {
public:
    using CGeometryDetailedObject<Transformer, CDOLoopAnimator>::CGeometryDetailedObject;

    // this-> is required: the base depends on Transformer, and the compiler does not look for
    // unqualified names in such a base.
    float getAmplitude() override { return this->plants_->animator().amplitude; }
    void setAmplitude(float amplitude) override {
        this->plants_->animator().amplitude = amplitude;
        this->reachChanged();
    }
    float getSpeed() override { return this->plants_->animator().speed; }
    // Speed does not enter getReach, so unlike a new amplitude it needs no reachChanged.
    void setSpeed(float speed) override { this->plants_->animator().speed = speed; }
};

}  // namespace renderer
