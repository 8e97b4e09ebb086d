#pragma once

#include "norvane/occluder.h"
#include "scene/occluderdata.h"

namespace renderer {

// One that the host made and put into the scene.
class COccluderObj final : public IOccluder {
public:
    COccluderObj(IPolygonSource& mesh, const CMatrix& placement) : data_(mesh, placement) {}
    explicit COccluderObj(CChunkReader& reader) : data_(reader) {}

    COccluderData& data() { return data_; }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getTransform(CMatrix* transform) override { *transform = data_.world(); }
    void setTransform(const CMatrix& transform) override { data_.setWorld(transform); }
    uint32_t getFaceCount() override { return data_.faceCount(); }
    void getBox(CObb3D* box) override { *box = data_.box(); }
    void getName(ISafeString* name) override;
    void setName(const char* name) override { data_.setName(name); }
    bool save(IWOStream* stream, IErrorSink* sink) override;
    IEdgeMesh* createEdgeMesh() override { return data_.createEdgeMesh().release(); }

private:
    COccluderData data_;
};

// Those of a level. They stand where it stands, and in its scene.
class COccluderList : public IOccluderList {
public:
    void setTransform(const CMatrix& world);
    void setOwner(const CLevelInfo* level);  // null while the level is in no scene
    void attachToVisibility(CSceneVisibilityData& scene);
    void detach();

    // In the middle of the level's own chunk.
    void write(CChunkWriter& writer) const;
    void read(CChunkReader& reader);  // in place of all that there are; throws read_error, and then leaves them

    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IOccluderList*>(this) : nullptr; }
    uint32_t getOccluderCount() override { return static_cast<uint32_t>(occluders_.size()); }
    uint32_t getFaceCount(uint32_t index) override;
    bool addOccluder(IPolygonSource* mesh, const CMatrix& placement, IErrorSink* sink) override;
    void getName(uint32_t index, ISafeString* name) override;
    void setName(uint32_t index, const char* name) override;
    void removeOccluder(uint32_t index) override;
    void clear() override { occluders_.clear(); }
    IEdgeMesh* createEdgeMesh(uint32_t index) override;

private:
    void takeOver(COccluderData& occluder);

    std::vector<std::unique_ptr<COccluderData>> occluders_;
    CMatrix world_;
    const CLevelInfo* owner_ = nullptr;
    CSceneVisibilityData* scene_ = nullptr;
};

}  // namespace renderer
