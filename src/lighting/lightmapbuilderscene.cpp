/*
 * Holds the objects, lights and sky of a bake, and derives photons and a lighting grid from them.
 * Objects become meshes of the ray tracer, which then serves both the photon map and the grid.
 * Adding or removing an object or a light drops the grid, so createGridData has to come after such
 * changes and before the methods that fill or read the grid. Indirect light for the grid also
 * needs photons from an earlier calculateGlobalLighting; where either is absent, the call does
 * nothing.
 */
#include "lighting/lightmapbuilderscene.h"

#include "foundation/errors.h"
#include "foundation/progress.h"
#include "geomath/boxes.h"
#include "lighting/lightinggrid.h"
#include "lighting/lightinggridbuilder.h"
#include "lighting/lightmaplightvolume.h"
#include "textures/textures.h"

#include <numeric>
#include <set>

namespace renderer {

namespace {

// Tells the host how many photons are on their way, light by light.
class ShootingProgress final : public IProgressCallback {
public:
    ShootingProgress(IProgressCallbackMsg& host, const CPhotonMap& map, uint64_t total)
        : host_(host), map_(map), total_(total) {}

    // Has to run before a light shoots, since it adds the photons of the light before it. With
    // lights of 3000 and 5000, the second starts at 3000, and a fraction of 0.5 then reports 5500
    // of 8000.
    void startLight(uint32_t photonCount) {
        shot_ += lightCount_;
        lightCount_ = photonCount;
    }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void report(float fraction) override {
        const uint64_t shot = shot_ + truncToInt<uint64_t>(fraction * static_cast<float>(lightCount_));
        host_.report(static_cast<float>(shot) / static_cast<float>(total_));
        // The text changes once per 10000 photons, while the fraction goes out on each call. At
        // 25000 shot, toldSteps_ becomes 2 and the text shows 20k in brackets, after the thousands
        // that the map has stored.
        if (shot / messageStep == toldSteps_) return;
        toldSteps_ = shot / messageStep;
        const size_t stored = map_.photons[0].size() + map_.photons[1].size();
        host_.setMessage(
            platform::toUtf16(std::to_string(stored / 1000) + "k (" + std::to_string(toldSteps_ * 10) + "k) photons")
                .c_str());
    }
    uint32_t notify(uint32_t value) override { return host_.notify(value); }

private:
    static constexpr uint64_t messageStep = 10000;

    IProgressCallbackMsg& host_;
    const CPhotonMap& map_;
    uint64_t total_, shot_ = 0, toldSteps_ = 0;
    uint32_t lightCount_ = 0;
};

}  // namespace

CLightmapBuilderScene::CLightmapBuilderScene(ILightmapBuilder& builder, Shaders& shaders, Textures& textures,
                                             float gridCellSize, uint32_t threads)
    : builder_(builder),
      core_(shaders.core()),
      textures_(textures),
      gridCellSize_(gridCellSize),
      tarvix_(std::make_unique<CTarvix>(objects_, threads)) {
    // Without a sky, the sky's setters do nothing, its channel is not listed among the groups, and
    // new objects get no core.
    if (core_.isFloatTargetBlendable()) sky_ = std::make_unique<CSkyLightSystem>(shaders, textures);
}

// Defined here because the header only declares the types that the scene owns, and deleting them
// needs their definitions.
CLightmapBuilderScene::~CLightmapBuilderScene() = default;

const ILightmapSurface& CLightmapBuilderScene::surfaceOf(ILightmapObject& object) {
    // The cast is unchecked. It holds for what addObject returns, as that creates nothing but
    // CLightmapObject.
    return static_cast<CLightmapObject&>(object);
}

// Objects and lights

ILightmapObject* CLightmapBuilderScene::getObject(uint32_t index) {
    return objects_.at(index).get();
}

ILightmapObject* CLightmapBuilderScene::addObject(uint32_t vertexCount, const CVector3* positions, uint32_t faceCount,
                                                  const uint32_t* indices, const CMatrix& placement,
                                                  IGeomSampler* sampler) {
    grid_.reset();
    // Taken over before the mesh is made, so that the sampler is released even when createMesh
    // throws.
    ReleasePtr<IGeomSampler> owned(sampler);
    ReleasePtr<tarvix::IMesh> mesh(tarvix_->system().createMesh(vertexCount, positions, faceCount, indices, placement));
    return objects_
        .emplace_back(std::make_unique<CLightmapObject>(std::move(mesh), std::move(owned), sky_ ? &core_ : nullptr))
        .get();
}

void CLightmapBuilderScene::removeObject(ILightmapObject* object) {
    grid_.reset();
    // Compares addresses without reading through the pointer, so one that is not in the list
    // removes nothing. After a match the object is gone, and the host's pointer with it.
    std::erase_if(objects_, [&](const auto& owned) { return owned.get() == object; });
}

ILightmapLight* CLightmapBuilderScene::getLight(uint32_t index) {
    return lights_.at(index).get();
}

ILightmapLight* CLightmapBuilderScene::addLight(std::unique_ptr<CLightmapLight> light) {
    constexpr size_t mostLights = 0xFFFF;  // that a lighting grid can tell apart
    // Checked before anything changes, so a refused light leaves the scene and its grid as they
    // were. The highest index is thus 65534, which fits the uint16_t that addGridLights passes on.
    if (lights_.size() == mostLights) throw gen_exception("a bake cannot have more than 65535 lights");
    grid_.reset();
    return lights_.emplace_back(std::move(light)).get();
}

ILightmapLight* CLightmapBuilderScene::addPointLight(const char* name, const CVector3& position, const ColorRGB& color,
                                                     float radius, float photonPower, uint32_t userValue,
                                                     uint32_t group) {
    return addLight(std::make_unique<CLightmapLightPoint>(
        CLightmapLight::Description{name, color, photonPower, userValue, group}, position, radius));
}

ILightmapLight* CLightmapBuilderScene::addCubemapLight(const char* name, const CMatrix& placement,
                                                       const ColorRGB& color, float radius, float photonPower,
                                                       uint64_t texture, uint32_t userValue, uint32_t group) {
    return addLight(
        std::make_unique<CLightmapLightCubemap>(CLightmapLight::Description{name, color, photonPower, userValue, group},
                                                placement, radius, textures_.library().getCubeTextureData(texture)));
}

ILightmapLight* CLightmapBuilderScene::addDirectionalLight(const char* name, const CVector3& direction,
                                                           const ColorRGB& color, float photonPower, uint32_t userValue,
                                                           uint32_t group) {
    return addLight(std::make_unique<CLightmapLightDir>(
        CLightmapLight::Description{name, color, photonPower, userValue, group}, direction));
}

ILightmapLight* CLightmapBuilderScene::addVolumeLight(const char* name, IBaseMesh* mesh, const CMatrix& placement,
                                                      const ColorRGB& color, float photonRadius, float photonPower,
                                                      bool displayed, uint32_t userValue, uint32_t group) {
    return addLight(
        std::make_unique<CLightmapLightVolume>(CLightmapLight::Description{name, color, photonPower, userValue, group},
                                               *mesh, placement, photonRadius, displayed ? &core_ : nullptr));
}

void CLightmapBuilderScene::removeLight(ILightmapLight* light) {
    // The grid knows lights by their place in the list, and erasing moves the later ones down:
    // when light 1 of 0, 1 and 2 goes, light 2 becomes 1.
    grid_.reset();
    std::erase_if(lights_, [&](const auto& owned) { return owned.get() == light; });
}

std::vector<uint32_t> CLightmapBuilderScene::lightGroups() const {
    // The set sorts the groups and drops repeats, so that an index means the same group from call
    // to call while lights and sky stay the same. Lights in groups 2, 5 and 2 under a textured sky
    // give 0, 2, 5.
    std::set<uint32_t> groups;
    if (sky_ && sky_->hasTexture()) groups.insert(skyChannel);
    for (const auto& light : lights_) groups.insert(light->description().group);
    return {groups.begin(), groups.end()};
}

void CLightmapBuilderScene::setShadowsEnabled(bool enabled) {
    tarvix_->setShadowsEnabled(enabled);
}

// The sky

void CLightmapBuilderScene::setSkyTexture(uint32_t face, uint64_t identifier) {
    if (!sky_) return;
    const TexturePtr texture = textures_.library().getTexture(identifier, false);
    sky_->setTexture(face, texture ? texture->createInstance() : nullptr);
}

void CLightmapBuilderScene::setSkyScale(float scale) {
    if (sky_) sky_->setScale(scale);
}

void CLightmapBuilderScene::setSkyRotation(float angle) {
    if (sky_) sky_->setRotation(angle);
}

// Photons

uint32_t CLightmapBuilderScene::getPhotonCount(uint32_t index) {
    return photons_ ? photons_->getPhotonCount(index) : 0;
}

void CLightmapBuilderScene::releaseGlobalIllumination() {
    photons_.reset();
}

// The box around all that photons may fall on.
std::optional<CBounds3D> CLightmapBuilderScene::photonBounds() const {
    std::optional<CBounds3D> bounds;
    for (const auto& object : objects_) {
        if (!object->mesh().isValid() || object->ignoresPhotons(~0u)) continue;
        CAabb3D box;
        object->mesh().getBounds(&box);
        // The mesh's box is turned into the world and then boxed again along the axes. The result
        // may be larger than the mesh but does not cut it off.
        const CBounds3D world = boundsFromAabb(aabbFromObb(transformAabbToObb(object->placement(), box)));
        bounds = bounds ? CBounds3D{minimum(bounds->min, world.min), maximum(bounds->max, world.max)} : world;
    }
    return bounds;
}

void CLightmapBuilderScene::calculateGlobalLighting(uint32_t group, const GIParams& params, bool storeDirectPhotons,
                                                    IProgressCallbackMsg* progress) {
    constexpr float weakest = 0.0001f;  // power of a light that shoots
    // The old photons go first, so each early return below leaves the scene without any rather
    // than with those of another group.
    photons_.reset();
    // Runs parallel to lights_: a light that does not shoot keeps its place with a 0.
    std::vector<uint32_t> counts;
    for (const auto& light : lights_) {
        const CLightmapLight::Description& description = light->description();
        const bool shoots = description.group == group && description.photonPower > weakest;
        counts.push_back(shoots ? light->getPhotonCount(params.photonsPerPower) : 0);
    }
    // Summed in 64 bits, since two lights of 3,000,000,000 photons would already overflow 32.
    const uint64_t total = std::accumulate(counts.begin(), counts.end(), uint64_t{0});
    const std::optional<CBounds3D> bounds = photonBounds();
    if (total == 0 || !bounds) return;

    CPhotonMap map(*tarvix_, params.maxBounces, params.bounceProbability, storeDirectPhotons);
    std::optional<ShootingProgress> shooting;
    if (progress) {
        progress->setStage(u"Shooting photons");
        shooting.emplace(*progress, map, total);
    }
    for (size_t i = 0; i < lights_.size(); ++i) {
        if (counts[i] == 0) continue;
        // Lights with a count of 0 are skipped above, so the photons announced here add up to the
        // total.
        if (shooting) shooting->startLight(counts[i]);
        lights_[i]->shootPhotons(map, counts[i], aabbFromBounds(*bounds), shooting ? &*shooting : nullptr);
    }

    if (progress) {
        progress->report(0);
        progress->setMessage(nullptr);
    }
    // Photons may all miss or be left out by the map; photons_ then stays null and getPhotonCount
    // returns 0.
    if (map.photons[0].empty() && map.photons[1].empty()) return;
    if (progress) progress->setStage(u"Sorting photons");
    // This empties the local map, which the shooting progress still refers to, so that one must
    // not report from here on.
    photons_ = std::make_unique<CGIData>(std::move(map), params.minGatherPhotons, params.powerScale);
}

// The lighting grid

bool CLightmapBuilderScene::createGridData(IPolygonSource* polygons, const CMatrix& placement, IErrorSink* sink) {
    // Dropped before the new one is built, so a failure leaves no grid instead of an outdated one.
    grid_.reset();
    return orReport(sink, [&] {
        grid_ = std::make_unique<CLightingGridBuilder>(*polygons, *tarvix_, gridCellSize_, placement);
        // Such polygons are logged as an error, but the grid is kept and the call still succeeds.
        if (grid_->isOpenBeyond())
            core_.log("Lighting grid: the polygons around the open space face inwards", LogLevel::error);
        return true;
    });
}

void CLightmapBuilderScene::computeGridGlobalIllumination(uint32_t group, uint32_t rayCount,
                                                          IProgressCallback* progress) {
    if (grid_ && photons_) grid_->addIndirectLight(group, rayCount, *photons_, progress);
}

void CLightmapBuilderScene::addGridLights(IProgressCallback* progress) {
    if (!grid_) return;
    grid_->darken();
    const auto total = static_cast<float>(lights_.size());
    for (size_t i = 0; i < lights_.size(); ++i) {
        if (!lights_[i]->affectsGrid()) continue;
        // Light 1 of 4 gets the part that starts at 0.25 and is 0.25 long. Without lights the loop
        // is never entered, so 1 / total is not reached.
        CProgressPart part(progress, static_cast<float>(i) / total, 1 / total);
        lights_[i]->addToLightingGrid(*grid_, static_cast<uint16_t>(i), progress ? &part : nullptr);
    }
    // Lights that skip the grid report nothing, so the end is told here even if the last ones were
    // skipped.
    if (progress) progress->report(1);
}

ILightingGrid* CLightmapBuilderScene::createLightingGrid() {
    if (!grid_) return nullptr;
    // Lights that leave the grid alone are listed too. Otherwise the indices that addGridLights
    // handed out would point at the wrong user values.
    std::vector<uint32_t> identifiers;
    for (const auto& light : lights_) identifiers.push_back(light->description().userValue);
    // The builder's data stays in the scene; the host gets a new grid object.
    return new CLightingGrid(grid_->data(), identifiers);
}

}  // namespace renderer
