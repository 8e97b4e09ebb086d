/*
 * Puts a particle system into a scene: it keeps the emitters, moves them on in time, lights them
 * and queues them for drawing. An Emitter joins the data it refers to with a state and renderers
 * of its own. A Presence ties the system to the visibility and the lights of one scene, and exists
 * only while there is a scene and updateEntity() finds bounds. A View gathers for each pass the
 * renderers that have something to draw, and draws nothing without a Presence.
 */
#include "particles/geometryparticles.h"

#include "core/core.h"
#include "core/internalresources.h"
#include "effects/effects.h"
#include "foundation/identifiers.h"
#include "particles/lightcells.h"
#include "scene/geometryview.h"
#include "scene/lightregistry.h"
#include "scene/scene.h"
#include "scene/scenes.h"
#include "scene/sceneview.h"
#include "scene/visibilityobjects.h"

namespace renderer {

namespace {

// Nothing comes in for a missing box, so `all` stays empty if no emitter has one. The first box is
// taken as it is and later ones stretch it: 0 to 1 and 3 to 4 on an axis make 0 to 4.
void widen(std::optional<CBounds3D>& all, const std::optional<CAabb3D>& box) {
    if (!box) return;
    const CBounds3D bounds = boundsFromAabb(*box);
    all = all ? CBounds3D{minimum(all->min, bounds.min), maximum(all->max, bounds.max)} : bounds;
}

}  // namespace

// One of the system's emitters, with the particles that it has here.
class CGeometryParticles::Emitter final : public IGeomParticlesEmmiter {
public:
    // The renderers are made for the state, so `state` has to be declared before them: members are
    // initialised in the order of their declaration and destroyed in reverse.
    Emitter(const CGeometryParticles& geometry, const CPSysEmmiterData& data)
        : data(data),
          state(data.createState()),
          renderer(data.createRenderer(*state)),
          rBufferRenderer(data.createRBufferRenderer(*state)),
          geometry_(geometry),
          local_(data.placement()) {
        place();
    }

    // Applies the emitter's own matrix first, then that of the geometry. It has to run after a
    // change of either, which is why setMatrix() and setWorldMatrix() call it.
    void place() { state->setPlace(multiplyAffineMatrix(local_, geometry_.world_)); }

    // IGeomParticlesEmmiter
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool isVisible() override { return visible_; }
    void setVisible(bool visible) override { visible_ = visible; }
    bool isActive() override { return active_; }
    void setActive(bool active) override { active_ = active; }
    void restart() override { data.restart(*state); }
    void getMatrix(CMatrix* matrix) override { *matrix = local_; }
    void setMatrix(const CMatrix& matrix) override {
        local_ = matrix;
        place();
    }
    int32_t findParameter(const char* name, bool isVector) override {
        const int32_t index = data.findParameter(name);
        // A name that exists with the other type gives -1 too, so an index found here fits the
        // getter and setter of the same type.
        return findValue(index, isVector ? ParticleValueType::vector3 : ParticleValueType::number) ? index : -1;
    }
    bool getVector(int32_t index, CVector3* value) override {
        const float* const found = findValue(index, ParticleValueType::vector3);
        if (found) *value = {found[0], found[1], found[2]};
        return found;
    }
    bool getFloat(int32_t index, float* value) override {
        const float* const found = findValue(index, ParticleValueType::number);
        if (found) *value = *found;
        return found;
    }
    bool setVector(int32_t index, const CVector3& value) override {
        // Passes x, y and z as three floats in a row.
        return setValue(index, ParticleValueType::vector3, {&value.x, 3});
    }
    bool setFloat(int32_t index, float value) override {
        return setValue(index, ParticleValueType::number, {&value, 1});
    }
    IParticlesCustomShapes* getCustomShapes() override { return data.getCustomShapes(*state); }
    IParticlesSpline* getSpline() override { return data.getSpline(*state); }

    const CPSysEmmiterData& data;
    const std::unique_ptr<CParticlesStateBase> state;
    // Null where it has no shader for the pass.
    const std::unique_ptr<CPSysEmmiterRenderer> renderer, rBufferRenderer;

private:
    // Null when there is no such parameter, or it has another type.
    float* findValue(int32_t index, ParticleValueType type) const {
        const auto parameter = data.parameter(index);
        // `parameter->index` is the place of the value's first float: a vector at 4 takes the
        // floats 4, 5 and 6.
        return parameter && parameter->type == type ? &state->emitterValues[parameter->index] : nullptr;
    }
    bool setValue(int32_t index, ParticleValueType type, std::span<const float> value) {
        float* const found = findValue(index, type);
        if (!found) return false;
        std::ranges::copy(value, found);
        // The values were written directly into the state, so it has to be told of the change.
        state->setValuesChanged();
        return true;
    }

    const CGeometryParticles& geometry_;
    CMatrix local_;  // in the geometry
    bool visible_ = true;
    // When false, advance() passes the emitter over, but its particles stay and are drawn if it is
    // visible. advanceEmitter() and advanceByDescriptionTime() do not look at it.
    bool active_ = true;
};

// What it has in its scene: a box that is seen or not, and the light that falls on the particles.
class CGeometryParticles::Presence final : ILightReceiverCallback, ICustomLightReceiver {
public:
    // The geometry must be in a scene. Registration waits for the body, when cells_ exists,
    // because refresh() clears it.
    Presence(CGeometryParticles& geometry, const CAabb3D& box)
        : geometry_(geometry),
          lights_(geometry.scene()->lights()),
          entity_(*geometry.scene(), obbFromAabb(box)),
          visibility_(entity_, geometry.isVisibleInPlanarViews()),
          receiver_(lights_, entity_, *this),
          cells_(lights_) {
        lights_.addCustomReceiver(*this);
    }
    ~Presence() { lights_.removeCustomReceiver(*this); }

    void setBox(const CAabb3D& box) { entity_.setBox(obbFromAabb(box)); }
    const CObb3D& box() const { return entity_.box(); }
    bool isInSight(const CSceneView& view) const { return visibility_.isVisible(view); }

    // Goes over the emitters twice: the cells have to cover the box of all lit ones before a
    // colour can be asked for. Without such a box the cells are emptied. Points and colours run in
    // parallel, one for each particle.
    void lightParticles() {
        std::optional<CBounds3D> box;
        for (const auto& emitter : geometry_.emitters_) widen(box, emitter->data.getLightingBounds(*emitter->state));
        if (!box) return cells_.clear();
        cells_.cover(*box);
        for (const auto& emitter : geometry_.emitters_) {
            emitter->data.getLightingPoints(*emitter->state, points_);
            if (points_.empty()) continue;
            colors_.clear();
            for (const CVector3& point : points_) colors_.push_back(colorAt(point));
            emitter->data.setLighting(*emitter->state, colors_);
        }
    }

private:
    ColorRGB colorAt(const CVector3& point) {
        // Ambient light and the light of the cells come first; dynamic lights are added for each
        // point, as they are not taken from the cells.
        ColorRGB color = lights_.ambientColor() + cells_.colorAt(point);
        for (const CLightImplDynamic* const light : dynamicLights_) color += light->illuminate(point);
        return color;
    }

    // ILightReceiverCallback. No shadow of the screen falls on particles.
    void lightsChanged(const ReceivedLights& lights) override {
        // Copied, because colorAt() needs the lights after this call has ended. The next call
        // replaces the list.
        dynamicLights_.assign(lights.dynamic.begin(), lights.dynamic.end());
    }
    ILightReceiverView* getReceiverView(CSceneView&) override { return nullptr; }
    bool receivesShadowFrom(const CShadowCaster&) override { return false; }

    // ICustomLightReceiver
    void refresh() override { cells_.clear(); }

    const CGeometryParticles& geometry_;
    CSceneLightRegistry& lights_;
    CGeomEntity entity_;
    CVisObjBox visibility_;
    CLightReceiverRecord receiver_;
    CLightCells cells_;
    std::vector<CLightImplDynamic*> dynamicLights_;
    std::vector<CVector3> points_;  // kept for their memory, as the colours
    std::vector<ColorRGB> colors_;
};

class CGeometryParticles::View final : public CGeometryView, IMaterialRenderChunkView {
public:
    View(CSceneView& sceneView, CGeometryParticles& geometry)
        : CGeometryView(sceneView),
          geometry_(geometry),
          unsorted_(core()),
          key_(sceneView.scene().scenes().effects().renderKeys().get({})) {}

    CGeometryImpl& getGeometry() override { return geometry_; }
    // getWorldViewProjection() gives this matrix as it is: particles are placed in the world by
    // their states, so getWorldMatrix() has none to add.
    void setCamera(CViewRenderInfo& view) override { viewProjection_ = view.viewProjection; }
    void render(CScenePassQueue& queue, CViewRenderInfo& view) override {
        if (collect(normal_, &Emitter::renderer, queue.sorted(), view))
            queue.sorted().addEntry(geometry_.presence_->box(), *this, normal_);
    }
    void renderRBuffer(CRenderQueueSimple& queue, CViewRenderInfo& view) override {
        if (collect(rBuffer_, &Emitter::rBufferRenderer, unsorted_, view))
            queue.addItem(key_, geometry_.presence_->box().center, *this, rBuffer_);
    }

private:
    // What one pass draws of it, as one thing.
    struct Pass final : IRenderNormalCallback {
        struct Part {
            CPSysEmmiterRenderer* renderer;
            // What addSorted() returned for this renderer, handed back to it when it draws.
            std::optional<uint32_t> sortedChunk;
        };

        explicit Pass(View& view) : view(view) {}
        void draw(IRenderChunkView&, CViewRenderInfo& camera, const void*, SCENE_RENDER_STAT*) override {
            // Needs a collect() before it, which sets the list and the parts. The parts point to
            // renderers that the emitters own.
            for (const Part& part : parts) part.renderer->draw(view, camera, *list, part.sortedChunk);
        }

        View& view;
        CSortedRenderList* list = nullptr;
        std::vector<Part> parts;
    };

    Core& core() const { return sceneView().scene().scenes().core(); }
    bool isShownIn(const CViewRenderInfo& view) const {
        // The order matters: presence_ is null without a scene or bounds, so it is tested before
        // it is asked. Views that are planar need the geometry's consent as well.
        return geometry_.isVisible() && (!view.isPlanar || geometry_.isVisibleInPlanarViews()) && geometry_.presence_ &&
               geometry_.presence_->isInSight(sceneView());
    }
    // False when there is nothing to draw.
    bool collect(Pass& pass, const std::unique_ptr<CPSysEmmiterRenderer> Emitter::*renderer, CSortedRenderList& list,
                 const CViewRenderInfo& view) {
        // Cleared before the test, so that an early false leaves no parts of the pass before.
        pass.parts.clear();
        if (!isShownIn(view)) return false;
        // Comes before prepare(), because new colours mark the vertices as pending.
        geometry_.presence_->lightParticles();
        pass.list = &list;
        for (const auto& emitter : geometry_.emitters_) {
            // A unique_ptr has no ->* operator, so the emitter is dereferenced first.
            CPSysEmmiterRenderer* const drawn = ((*emitter).*renderer).get();
            if (emitter->isVisible() && drawn && drawn->prepare())
                pass.parts.push_back({drawn, drawn->addSorted(*this, list)});
        }
        return !pass.parts.empty();
    }

    // IMaterialRenderChunkView
    IEffectSceneView& getSceneView() override { return sceneView(); }
    bool getWorldMatrix(CMatrix*) override { return false; }
    const CMatrix4& getWorldViewProjection() override { return viewProjection_; }
    ColorRGB getLightingColor() override { return {}; }
    IDirect3DBaseTexture9* getSceneImage() override { return core().internals().transparent(); }
    bool mayHaveShadows(const CObb3D&) override { return false; }
    Fog getFog() override {
        const CScene::Fog& fog = sceneView().scene().fog();
        return {static_cast<uint32_t>(fog.type), fog.values.get()};
    }

    CGeometryParticles& geometry_;
    CMatrix4 viewProjection_;
    // One for each pass, because the queues keep a reference to the pass until they draw, and the
    // two differ in renderers and lists.
    Pass normal_{*this}, rBuffer_{*this};
    CSortedRenderList unsorted_;  // for the R-buffer, where nothing is sorted
    const RenderKeyPtr key_;      // of nothing: renderers set all that they need
};

// An identifier of 0 asks for a new one.
CGeometryParticles::CGeometryParticles(ReleasePtr<IParticleSystemData> system, Emitters emitters, uint32_t identifier)
    : CGeometryBase(identifier ? identifier : generateUID32()), system_(std::move(system)) {
    // Calls the base directly: the version of this class would go on to sceneChanged(), while
    // there are no emitters yet.
    CGeometryBase::setVisibleInPlanarViews(false);
    for (const auto& emitter : emitters) emitters_.push_back(std::make_unique<Emitter>(*this, *emitter));
}

// Stands here because Emitter and Presence are defined in this file, and deleting them needs their
// full types.
CGeometryParticles::~CGeometryParticles() = default;

void* CGeometryParticles::query(uint32_t wanted) {
    return wanted == IGeometryParticles::id ? static_cast<IGeometryParticles*>(this) : CGeometryBase::query(wanted);
}

// Its place in the scene

std::unique_ptr<CGeometryView> CGeometryParticles::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

void CGeometryParticles::sceneChanged(CScene*) {
    // The old presence is bound to the scene it was made in. Were it kept, updateEntity() would
    // merely move its box.
    presence_.reset();
    updateEntity();
}

// Joins the bounds of the emitters, hidden ones included, and makes, moves or drops the presence
// to match. Advancing particles or setting the world matrix does not call this, so the box stays
// as it was until someone does.
void CGeometryParticles::updateEntity() {
    std::optional<CBounds3D> bounds;
    for (const auto& emitter : emitters_) widen(bounds, emitter->data.getBounds(*emitter->state));
    if (!scene() || !bounds)
        presence_.reset();
    else if (presence_)
        presence_->setBox(aabbFromBounds(*bounds));
    else
        presence_ = std::make_unique<Presence>(*this, aabbFromBounds(*bounds));
}

void CGeometryParticles::setVisibleInPlanarViews(bool visible) {
    if (visible == isVisibleInPlanarViews()) return;
    CGeometryBase::setVisibleInPlanarViews(visible);
    // The visibility object takes the flag when it is built, so the presence is made anew.
    sceneChanged(scene());
}

void CGeometryParticles::setWorldMatrix(const CMatrix& matrix) {
    world_ = matrix;
    for (const auto& emitter : emitters_) emitter->place();
}

// Its particles

void CGeometryParticles::advanceByDescriptionTime() {
    // Whoever lives in the end has flown in short steps, as from frame to frame: falling drops would go up in long
    // ones.
    constexpr uint32_t longStep = 4'000, shortStep = 20, lastPart = 30'000;  // milliseconds
    constexpr uint32_t longest = 3'600'000;                                  // an hour: nobody sees what was before
    // Of all emitters: some seconds. What one leaves goes to the next ones.
    uint64_t workLeft = 1'000'000'000;
    size_t emittersLeft = emitters_.size();
    for (const auto& emitter : emitters_) {
        // With three emitters the first may use 333,333,333. If it uses 100,000,000, then
        // 900,000,000 are left and the second may use 450,000,000. The count is at least 1 here,
        // since the loop runs once for each emitter.
        const uint64_t share = workLeft / emittersLeft--, before = emitter->state->work;
        const auto worked = [&] { return emitter->state->work - before; };
        for (uint32_t left = std::min(emitter->data.startupTime(), longest); left > 0 && worked() < share;) {
            // Once half of the share is spent, the rest of the long steps is left out, so that the
            // other half goes to the final short ones. An emitter that spends its whole share
            // stops before its time is over.
            if (worked() > share / 2) left = std::min(left, lastPart);
            // Long steps end exactly where the last part begins: 100,000 ms take 17 steps of
            // 4,000, one of 2,000 and then 1,500 of 20.
            const uint32_t step = left > lastPart ? std::min(left - lastPart, longStep) : std::min(left, shortStep);
            emitter->data.update(*emitter->state, step * 1'000);
            left -= step;
        }
        // The last step may go beyond the share; the minimum keeps that from being taken from the
        // others.
        workLeft -= std::min(worked(), share);
    }
}

void CGeometryParticles::advance(uint32_t microseconds) {
    for (const auto& emitter : emitters_)
        if (emitter->isActive()) emitter->data.update(*emitter->state, microseconds);
}

// Moves one emitter on even if it is inactive. False means that there is no emitter with this
// index.
bool CGeometryParticles::advanceEmitter(uint32_t index, uint32_t microseconds) {
    if (index >= emitters_.size()) return false;
    emitters_[index]->data.update(*emitters_[index]->state, microseconds);
    return true;
}

uint32_t CGeometryParticles::getParticleCount() {
    uint32_t count = 0;
    for (const auto& emitter : emitters_) count += emitter->state->count();
    return count;
}

uint32_t CGeometryParticles::getVisibleParticleCount() {
    uint32_t count = 0;
    for (const auto& emitter : emitters_)
        if (emitter->isVisible()) count += emitter->state->count();
    return count;
}

// The index must be below the number of emitters. The geometry goes on owning what it returns.
IGeomParticlesEmmiter* CGeometryParticles::getEmitter(uint32_t index) {
    return emitters_[index].get();
}

// Goes to the states of inactive and hidden emitters too, so that they have it when they are
// advanced later.
void CGeometryParticles::setCollider(IParticleCollider* collider) {
    collider_ = collider;
    for (const auto& emitter : emitters_) emitter->state->collider = collider;
}

}  // namespace renderer
