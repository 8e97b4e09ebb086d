#pragma once

#include "core/indexbuffers.h"
#include "geometry/materialinstance.h"
#include "geometry/materiallist.h"

#include <optional>

namespace renderer {

class CGeometryDynamic;

// A material whose vertices and faces the host writes, and may write again at any time. Positions, normals and each set
// of coordinates have a buffer of their own, so that the host can change one of them alone.
class CMaterialDynamic final : public CMaterialBase,
                               public IMaterialDynamic,
                               private IRenderChunkNormal,
                               private IRenderChunkSorted {
public:
    // What its vertices and faces are.
    struct Layout {
        uint32_t vertexCount = 0;
        uint32_t faceCount = 0;  // there is room for
        bool hasNormals = false;
        std::vector<uint8_t> coordinateSets = {};  // the number of each

        bool operator==(const Layout&) const = default;
        bool isValid() const;
        bool hasStream(uint32_t type) const;
    };

    CMaterialDynamic(CGeometryDynamic& geometry, const Layout& layout);
    CMaterialDynamic(CGeometryDynamic& geometry, CChunkReader& reader);

    void write(CChunkWriter& writer) const;

    bool hasFaces() const { return activeFaceCount_ != 0; }
    const std::optional<CAabb3D>& bounds() const { return bounds_; }
    // Null when there is nothing to draw, or nothing that could.
    CEffectInstance* drawnEffect() const;
    CMaterialInstance& instance() { return instance_; }

    void discardBuffers();

    // CMaterialBase
    IRenderChunkNormal* getNormalChunk() override { return kinds_.opaque ? this : nullptr; }
    IRenderChunkSorted* getSortedChunk() override { return kinds_.blended ? this : nullptr; }
    Declaration getVertexDeclaration() override { return declaration_; }

    // IMaterialDynamic
    void* query(uint32_t wanted) override;
    void getName(ISafeString* name) override { name->assign(this->name().c_str()); }
    uint32_t getVertexCount() override { return layout_.vertexCount; }
    uint32_t getFaceCount() override { return layout_.faceCount; }
    void setEffect(IBase* effect, IGeneric* importData) override;
    IEffectBase* getEffect() override { return effect() ? effect()->getInterface() : nullptr; }
    IEffectParameters* getParameters() override { return this; }
    void setName(const char* name) override { rename(name); }
    void setVertexCount(uint32_t count) override;
    void beginUpdate() override { isUpdating_ = true; }
    void endUpdate() override;
    bool hasNormals() override { return layout_.hasNormals; }
    void setNormals(bool hasNormals) override;
    uint32_t getCoordinateSetCount() override { return static_cast<uint32_t>(layout_.coordinateSets.size()); }
    void setCoordinateSets(uint32_t count, const uint8_t* usages) override;
    const uint8_t* getCoordinateSetUsages() override { return layout_.coordinateSets.data(); }
    uint16_t* lockIndices(uint32_t faceCount) override;
    void unlockIndices() override;
    CVector3* lockPositions() override;
    void unlockPositions() override;
    CVector3* lockNormals() override;
    void unlockNormals() override;
    CVector2* lockCoordinates(uint32_t set) override;
    void unlockCoordinates(uint32_t set) override;
    bool getBounds(CAabb3D* bounds) override;
    void setBounds(const CAabb3D& bounds) override;
    bool isContentsLost() override { return contentsLost_; }
    void clearContentsLost() override { contentsLost_ = false; }

private:
    class Instance final : public CMaterialInstance {
    public:
        Instance(CMaterialDynamic& material, CGeometryDynamic& geometry)
            : CMaterialInstance(material), material_(material), geometry_(geometry) {}

    private:
        void drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo& view, const CObb3D&) override;
        WText getObjectName() const override;
        void requestLights() override;

        CMaterialDynamic& material_;
        CGeometryDynamic& geometry_;
    };

    // Effects that sort faces need them in memory.
    struct SystemCopy {
        std::vector<uint16_t> indices;
        std::vector<CVector3> positions;
        std::vector<CVector3> centers;  // of faces
        bool isStale = true;            // the centres are
    };

    using VertexBuffer = std::shared_ptr<CVertexBufferDynamic>;

    // Ignores one that cannot be.
    void changeLayout(const Layout& layout);
    void bindStreams();
    void drawWith(uint64_t streamEffect);
    bool isOpen();  // to be written
    void createBuffers();
    Declaration declareStreams(std::span<const uint32_t> types) const;
    const VertexBuffer& bufferOf(uint32_t type) const;
    bool hasBuffers() const;
    void updateCenters();
    void drawRange(CViewRenderInfo& view, uint32_t firstIndex, uint32_t faceCount) const;
    void drawAll(CViewRenderInfo& view) const;

    // IRenderChunkNormal, IRenderChunkSorted
    void draw(IMaterialRenderChunkView&, CViewRenderInfo& view, const CGeomClipper*) override { drawAll(view); }
    void enumFaces(IMaterialRenderChunkView& chunk, IFacesCallback& callback) override;
    void drawFaces(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, uint32_t first, uint32_t count) override;

    CGeometryDynamic& geometry_;
    Layout layout_;
    uint32_t activeFaceCount_ = 0;
    std::optional<CAabb3D> bounds_;
    bool isUpdating_ = false;
    bool isBound_ = false;  // to streams of the layout
    bool areBuffersMade_ = false;
    bool contentsLost_ = true;

    VertexBuffer positions_, normals_;
    std::vector<VertexBuffer> coordinates_;
    std::shared_ptr<CIndexBufferDynamic> indices_;
    std::optional<SystemCopy> systemCopy_;

    // What the stream effect takes of all this.
    CEffectImpl::RenderKinds kinds_ = {};
    Declaration declaration_ = {};

    Instance instance_;
};

}  // namespace renderer
