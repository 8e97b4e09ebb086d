#pragma once

#include "norvane/geometry.h"

#include <memory>

class CChunkReader;
class CChunkWriter;

namespace renderer {

class CGeometryView;
class CScene;
class CSceneView;

// Everything that can stand in a scene, as the scene sees it: any interface of such an object leads here by a query.
//
// Code that releases a geometry takes it out of its scene first (`leaveScene`); the destructor does not.
class CGeometryImpl {
public:
    static constexpr uint32_t id = 0xcdc49255;

    explicit CGeometryImpl(uint32_t identifier) : identifier_(identifier) {}
    virtual ~CGeometryImpl() = default;
    CGeometryImpl(const CGeometryImpl&) = delete;
    CGeometryImpl& operator=(const CGeometryImpl&) = delete;

    virtual IGeometry* getInterface() = 0;
    virtual std::unique_ptr<CGeometryView> createView(CSceneView& view) = 0;
    // Before each frame: what the host has moved tells the scene.
    virtual void updateEntity() {}
    virtual bool supportsForeground() const { return false; }
    virtual bool supportsBackground() const { return false; }
    // It has entered a scene, or left `previous`.
    virtual void sceneChanged(CScene* previous) = 0;

    uint32_t identifier() const { return identifier_; }
    void setIdentifier(uint32_t identifier) { identifier_ = identifier; }
    CScene* scene() const { return scene_; }
    uint32_t layer() const { return layer_; }  // an IScene::Layer, while it is in a scene

protected:
    // Nothing when it is in none. The scene forgets it without a word to it.
    void leaveScene();

private:
    friend class CScene;

    uint32_t identifier_;
    CScene* scene_ = nullptr;
    uint32_t sceneIndex_ = 0;
    uint32_t layer_ = 0;
};

// How the shadow of a geometry looks. Instances of a prefab share those of the prefab.
struct CPrefabShadowsParam {
    float solidLength = 1;
    float fadeLength = 2;
    float intensity = 0.5f;
    float depthBias = 0.01f;
    float resolution = 1;

    void write(CChunkWriter& writer) const;
    void read(CChunkReader& reader);
};

}  // namespace renderer
