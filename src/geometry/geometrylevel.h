#pragma once

#include "geometry/levelimportdata.h"
#include "scene/levelinfo.h"
#include "scene/occluders.h"

namespace renderer {

// Rooms with portals between them. The host divides the level into sectors; here the faces of each material lie sector
// by sector, and only sectors that can be seen are drawn.
class CGeometryLevel final : public CScenery<IGeometryLevel> {
public:
    // From the description of a mesh. The import data is made when somebody wants to keep it, here and below.
    CGeometryLevel(Scenes& scenes, const CImportSystem& limits, IReadStream& source,
                   IMissingTextureCallback* missingTexture, IGeneric** importData);
    // As it was saved.
    CGeometryLevel(Scenes& scenes, uint32_t identifier, IReadStream& stream, IGeneric** importData);
    ~CGeometryLevel() override;

    // CGeometryImpl
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    void sceneChanged(CScene* previous) override;

    // IGeometryLevel
    void* query(uint32_t wanted) override;
    void setId(uint32_t identifier) override;
    void setWorldMatrix(const CMatrix& matrix) override;
    void advanceTextures(uint32_t nanoseconds) override;
    void getLocalBox(CAabb3D* box) override { *box = box_; }
    IMaterialList* getMaterials() override;
    bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) override;
    void resetLightmaps(IGeneric* importData) override;
    void validate(engine::IValidator* validator, IUsageCollector* usage, IGeneric* importData) override;
    bool isAllVisible() override { return isAllVisible_; }
    void setAllVisible(bool allVisible) override;
    engine::ISectorData* getSectorData() override { return sectors_.get(); }
    engine::ISectorData* importPortals(IReadStream* source, IGeneric* importData, IErrorSink* sink) override;
    bool importBound(IReadStream* source, IGeneric* importData, IErrorSink* sink) override;
    IOccluderList* getOccluderList() override { return &occluders_; }
    IAuxGeometry* createPortalOverlay(bool fromSectorData, IGeneric* importData) override;

private:
    class Chunk;
    class CMatInfo;
    class View;

    class Occluders final : public COccluderList {
    public:
        explicit Occluders(CGeometryLevel& level) : level_(level) {}
        void* query(uint32_t wanted) override { return level_.query(wanted); }

    private:
        CGeometryLevel& level_;
    };

    // A level as the host has divided it.
    struct Division {
        ReleasePtr<engine::ISectorData> sectors;
        std::vector<uint32_t> faceSectors;  // of all materials
    };

    CLevelImportData& requireImportData(IGeneric* importData) const;
    // Throws what the host says against it.
    Division askHost(const CLevelImportData& data, const Portals& portals) const;
    void divide(CLevelImportData& data, Division division);
    // As a level it is in its scene only while sectors and bound stay as they are.
    void enterLevels();
    void leaveLevels();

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
    std::set<uint32_t> releaseLightmaps(const CSceneryImportData& data, uint32_t material) override;

    CMaterialList<CMatInfo> materials_;
    CAabb3D box_;
    bool isAllVisible_;
    ReleasePtr<engine::ISectorData> sectors_;
    std::unique_ptr<LevelBound> bound_;
    std::unique_ptr<CLevelInfo> info_;  // null while it is in no scene
    Occluders occluders_{*this};
};

}  // namespace renderer
