/*
 * Declares scenery that owns its mesh, with one tree over the faces of all materials. The base
 * CScenery keeps the world matrix, the entity and the light receiver, and calls the private
 * overrides to build materials, replace a mesh, or lay out and assign baked light. What depends on
 * the scene exists only between stand() and vanish(), and the tree must not change in that time.
 */
#pragma once

#include "geometry/placement.h"
#include "geometry/scenery.h"
#include "scene/scenerenderlist.h"

namespace renderer {

// Scenery that stands still. Its faces lie in a tree, and only the leaves that are seen are drawn.
class CGeometryStatic final : public CScenery<IGeometryStatic>,
                              public CSimplePlaceableGeom,
                              public CMaterialTransparency,
                              public CSceneRenderList {
public:
    // From the description of a mesh. The import data is made when somebody wants to keep it, here and below.
    CGeometryStatic(Scenes& scenes, const CImportSystem& limits, IReadStream& source,
                    IMissingTextureCallback* missingTexture, IGeneric** importData);
    // As it was saved.
    CGeometryStatic(Scenes& scenes, uint32_t identifier, IReadStream& stream, IXmlReaderNode* description,
                    IGeneric** importData);
    // Takes the geometry out of its scene before the tree is destroyed.
    ~CGeometryStatic() override;

    // CGeometryImpl
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    void sceneChanged(CScene* previous) override;

    // IGeometryStatic
    void* query(uint32_t wanted) override;
    void setWorldMatrix(const CMatrix& matrix) override;
    void advanceTextures(uint32_t nanoseconds) override;
    // The box in the mesh's own coordinates, so setWorldMatrix does not change it.
    void getLocalBox(CAabb3D* box) override { *box = tree_.box; }
    IMaterialList* getMaterials() override;
    bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) override;
    void validate(engine::IValidator* validator, IUsageCollector* usage, IGeneric* importData) override;
    IPlaceableGeometry* getPlaceable() override { return this; }
    bool receivesFogVolumes() override { return receivesFogVolumes_; }
    // Only stored. Each view reads the flag from the geometry when it needs it, so nobody has to
    // be told.
    void setReceivesFogVolumes(bool receives) override { receivesFogVolumes_ = receives; }
    void drawTreeBoxes(IDrawing* drawing, uint32_t depth, const ColorRGB& color) override;

    // ISceneRenderList
    uint32_t getUses(uint32_t index) override;

private:
    class CMatInfo;
    class View;

    // Expects materials_ to match the meshes by index, and nothing to stand in the scene while the
    // tree is replaced.
    void buildTree(CGeomImportData& source);
    // May be called when nothing stands. Every change of the tree has to begin with it and end
    // with stand().
    void vanish();
    void stand();

    // CScenery
    CMaterialListBase& materialList() override { return materials_; }
    void buildMaterial(uint32_t material, const CGeomImportData::CMaterial& mesh) override;
    bool replaceMesh(uint32_t material, std::unique_ptr<CGeomImportData::CMaterial> mesh,
                     CSceneryImportData& importData) override;
    void setLights(const CReceiverLightSet& lights) override;
    std::vector<bool> usedPages() const override;
    bool keepsLightAtVertices(uint32_t material) const override;
    std::vector<FacePage> layOutPages(const CGeomImportData& source, const CFacePictures& pictures,
                                      std::span<const uint32_t> materials) override;
    std::set<uint32_t> assignLightmaps(const CSceneryImportData& data, uint32_t channel,
                                       const BakedLight& baked) override;
    // The result names the lightmaps that are still in use, not those that were released.
    std::set<uint32_t> releaseLightmaps(const CSceneryImportData& data, uint32_t material) override;

    // CSimplePlaceableGeom, CMaterialTransparency, CSceneRenderList
    CGeomEntity* getEntity() override { return entity_.get(); }
    ReleasePtr<IBaseMesh> getPlacementSource(IGeneric* importData, CMatrix* world) override;
    // The same box under world_. As an oriented box it turns with the geometry and does not grow
    // as an axis-aligned one would.
    CObb3D getBox() override { return transformAabbToObb(world_, tree_.box); }
    void sceneRendersChanged() override;

    CMaterialList<CMatInfo> materials_;
    // The visibility object and the light receiver are made with this very object, so it must be
    // neither replaced nor destroyed while they exist.
    CABTree tree_;
    // Null while the geometry is in no scene. It is declared after tree_ and is therefore
    // destroyed before it.
    std::unique_ptr<CVisObjGeomTree> visibility_;
    bool receivesFogVolumes_ = false;
};

}  // namespace renderer
