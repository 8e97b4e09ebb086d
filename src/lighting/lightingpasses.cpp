// How a bake scene lights what it is given: texels, vertices, points of the world and the cells of a grid.

#include "core/core.h"
#include "foundation/math.h"
#include "geomath/barycentric.h"
#include "geomath/rasterizetriangle.h"
#include "geomath/rotation.h"
#include "lighting/facelighting.h"
#include "lighting/lightinggridbuilder.h"
#include "lighting/lightmapbuilderscene.h"
#include "lighting/lightmaplight.h"
#include "lighting/photonmap.h"
#include "lighting/placedface.h"
#include "lighting/skylightsystem.h"

#include <limits>
#include <numeric>
#include <tuple>

namespace renderer {

bool LightUses::include(const CLightmapLight& light) const {
    return (lightmaps && light.affectsLightmaps()) || (grid && light.affectsGrid());
}

namespace {

// A host that bakes within its frame has a device scene open; others need one.
class DeviceScene {
public:
    explicit DeviceScene(Core& core) : core_(core), isOurs_(core.beginScene()) {}
    ~DeviceScene() {
        if (isOurs_) core_.endScene();
    }
    DeviceScene(const DeviceScene&) = delete;
    DeviceScene& operator=(const DeviceScene&) = delete;

private:
    Core& core_;
    bool isOurs_;
};

}  // namespace

// The light of the sky and of displayed lights, for one pass.
class CLightmapBuilderScene::SkyLight {
public:
    SkyLight(const CLightmapBuilderScene& scene, LightUses uses) : core_(scene.core_), system_(scene.sky_.get()) {
        for (const auto& light : scene.lights_) {
            const IDisplayedLight* const displayed = scene.displayLightsEnabled_ ? light->displayed() : nullptr;
            if (displayed && uses.include(*light)) lights_.push_back(displayed);
        }
        if (!scene.tarvix_->shadowsEnabled()) return;
        for (const auto& object : scene.objects_)
            if (object->drawnMesh()) occluders_.push_back(object->drawnMesh());
    }

    ColorRGB measure(const CVector3& position, const CVector3& normal) const {
        if (!system_ || (lights_.empty() && !system_->hasTexture())) return {};
        const DeviceScene scene(core_);
        return system_->evaluate(position, normal, occluders_, lights_);
    }

private:
    Core& core_;
    CSkyLightSystem* system_;  // or null
    std::vector<const IDisplayedLight*> lights_;
    std::vector<const CDrawnMesh*> occluders_;
};

ColorRGB CLightmapBuilderScene::gatherPhotons(const CVector3& position, const CVector3& normal, float radius) const {
    constexpr uint32_t tag = Photon::ofLightmapLight;
    return photons_ ? photons_->gatherPhotons(position, normal, radius, false, tag, tag) : ColorRGB();
}

// The texels of some faces, or some vertices, on their way through a pass. While rays are traced, the look at the
// surroundings goes on beside them.
class CLightmapBuilderScene::Pass final : CLightmapLight::ILitAllCallback {
public:
    Pass(CLightmapBuilderScene& scene, uint32_t quantities, uint32_t channel, const CLightmapObject& object,
         LightUses uses, IProgressCallback* progress)
        : scene_(scene),
          object_(object),
          quantities_(quantities),
          channel_(channel),
          lights_(scene.lightsFor(channel, uses, &object)),
          sky_(scene, {}),
          progress_(progress),
          guard_(*scene.tarvix_) {}

    // Light from the lamps is under way to it from now on. The surroundings are seen from in front of `lookout`.
    void add(TexelLighting& record, const CVector3& normal, const CLightmapLight::Receiver& receiver,
             const CVector3& lookout) {
        const auto [tangent, bitangent] = buildOrthonormalBasis(normal);
        record = {};
        record.basis = {tangent, bitangent, normal};
        const Texel& texel = texels_.emplace_back(record, receiver, lookout);
        const auto light = [&](const CLightmapLight::Receiver& place, bool lightsFront, bool lightsReverse) {
            for (const CLightmapLight* lamp : lights_)
                expected_ += lamp->litAll(record, *scene_.tarvix_, place, lightsFront, lightsReverse, this);
        };
        if (receiver.object) return light(receiver, wanted(front), wanted(reverse));
        if (wanted(front)) light({texel.inFrontOf(front)}, true, false);
        if (wanted(reverse)) light({texel.inFrontOf(reverse)}, false, true);
    }

    void finish() {
        scene_.tarvix_->start();
        gatherSurroundings();
        scene_.tarvix_->flush();
        for (size_t i = 0; i < texels_.size(); ++i)
            complete(texels_[i].record, surroundings_.empty() ? Surroundings() : surroundings_[i]);
        if (progress_) progress_->report(1);
    }

private:
    enum Side : size_t { front, reverse };
    struct Texel {
        TexelLighting& record;
        CLightmapLight::Receiver receiver;
        CVector3 lookout;

        // Seen from there, the surface itself hides what is behind it.
        CVector3 inFrontOf(Side side) const {
            const float gap = gapToEdges(lookout);
            return lookout + record.basis[2] * (side == front ? gap : -gap);
        }
    };

    using Surroundings = std::array<std::array<ColorRGB, 3>, 2>;

    uint32_t wanted(Side side) const {
        return quantities_ >> (size_t{side} * LightQuantities::sideBits) & LightQuantities::side;
    }

    void gatherSurroundings() {
        if (channel_ == skyChannel || scene_.photons_) surroundings_.resize(texels_.size());
        for (size_t i = 0; i < surroundings_.size(); ++i) {
            for (const Side side : {front, reverse}) {
                if (wanted(side) & LightQuantities::basisColors)
                    gatherSurroundings(texels_[i], side, surroundings_[i][side]);
            }
            if (i % progressStep == 0) reportProgress(static_cast<float>(i) / static_cast<float>(texels_.size()));
        }
        reportProgress(1);
    }
    void gatherSurroundings(const Texel& texel, Side side, std::array<ColorRGB, 3>& colors) const {
        const auto towards = [&](size_t i) { return side == front ? texel.record.basis[i] : -texel.record.basis[i]; };
        for (size_t i = 0; i < 3; ++i) {
            if (channel_ != skyChannel || !(wanted(side) & LightQuantities::basisColor0 << i)) continue;
            colors[i] = sky_.measure(texel.inFrontOf(side), towards(i));
        }
        const ColorRGB bounced = scene_.gatherPhotons(texel.receiver.position, towards(2), object_.getGatherRadius());
        for (ColorRGB& color : colors) color += bounced;
    }

    static void complete(TexelLighting& record, const Surroundings& surroundings) {
        for (const Side side : {front, reverse}) {
            for (size_t i = 0; i < 3; ++i) record.basisColors[side][i] += surroundings[side][i];
            const float strength = length(record.direction[side]);
            record.direction[side] = strength > 1e-6f ? record.direction[side] / strength : CVector3();
        }
    }

    void onRayDone() override {
        ++traced_;
        if (farthest_ > 0 && (traced_ == expected_ || traced_ % progressStep == 0)) reportProgress(farthest_);
    }
    // That of the rays, but no farther than the look at the surroundings has come.
    void reportProgress(float farthest) {
        farthest_ = farthest;
        const float traced = expected_ ? static_cast<float>(traced_) / static_cast<float>(expected_) : 1;
        if (progress_) progress_->report(std::min(traced, farthest_));
    }
    static constexpr size_t progressStep = 128;

    CLightmapBuilderScene& scene_;
    const CLightmapObject& object_;
    uint32_t quantities_, channel_;
    std::vector<const CLightmapLight*> lights_;
    SkyLight sky_;
    std::vector<Texel> texels_;
    // Of the sky and of light that bounced; empty without either. It joins the records last, for until then rays add to
    // those.
    std::vector<Surroundings> surroundings_;
    IProgressCallback* progress_;  // or null
    size_t traced_ = 0, expected_ = 0;
    float farthest_ = 0;
    CTarvix::CancelOnExit guard_;  // rays call back
};

std::vector<const CLightmapLight*> CLightmapBuilderScene::lightsFor(uint32_t channel, LightUses uses,
                                                                    const CLightmapObject* object) const {
    std::vector<const CLightmapLight*> chosen;
    for (const auto& light : lights_) {
        const bool reaches = !object || (light->masks().lighting & object->masks().lighting);
        if (reaches && light->description().group == channel && uses.include(*light)) chosen.push_back(light.get());
    }
    return chosen;
}

namespace {

// Whether a texel or one that touches it is lit.
bool isNearLit(CFaceLighting& lighting, int32_t column, int32_t row) {
    const auto width = static_cast<int32_t>(lighting.width()), height = static_cast<int32_t>(lighting.height());
    for (int32_t y = std::max(row - 1, 0); y <= std::min(row + 1, height - 1); ++y)
        for (int32_t x = std::max(column - 1, 0); x <= std::min(column + 1, width - 1); ++x)
            if (lighting.coverage()[size_t(y) * width + x]) return true;
    return false;
}

}  // namespace

void CLightmapBuilderScene::lightTexels(uint32_t quantities, uint32_t channel, ILightmapObject& target,
                                        std::span<const TexelFace> faces, IProgressCallback* progress) {
    auto& object = static_cast<CLightmapObject&>(target);
    Pass pass(*this, quantities, channel, object, {}, progress);
    for (const auto& [face, lighting] : faces) {
        if (face >= object.getFaceCount()) continue;  // of a mesh that was refused
        // Rays start a little off the face, and the sky is seen from in front of it. Where a floor meets its roof,
        // there is room for that only farther away from the edge. But a narrow face may have that much room only at its
        // other end. The shade of the sky is soft, but the edges of other shadows would be seen to move: on small
        // faces, lamps are looked for from nearer by.
        constexpr float usual = 5, nearest = 3, farthest = 25;  // gaps
        const PlacedFace placed(object, face), inner(object, face, usual);
        const auto light = [&](int32_t x, int32_t y, float u, float v) {
            const auto column = static_cast<uint32_t>(x), row = static_cast<uint32_t>(y);
            if (column >= lighting->width() || row >= lighting->height()) return;
            uint8_t& covered = lighting->coverage()[size_t{row} * lighting->width() + column];
            if (covered) return;
            covered = 1;
            const CVector3 normal = transformDirection(object.getNormal(face, u, v), object.placement());
            const CVector3 place = placed.pointAt(u, v), inwards = inner.pointAt(u, v) - place;
            const auto moveInwards = [&](float reach) {
                return place + inwards * (reach / std::max(reach, length(inwards)));
            };
            const float gap = gapToEdges(place), reach = farthest * gap;
            const float reachForLamps = std::clamp(placed.room() / 3, nearest * gap, reach);
            pass.add(lighting->getTexel(row, column), normal, {moveInwards(reachForLamps), &object, face},
                     moveInwards(reach));
        };
        const auto& [p0, p1, p2] = lighting->corners();
        rasterizeTriangle(p0, p1, p2, [&](int32_t x, int32_t y) {
            const auto [u, v] = barycentric2D({static_cast<float>(x), static_cast<float>(y)}, p2, p0, p1);
            light(x, y, u, v);
            return false;
        });
        // A narrow face passes between the texels. Some beside it are lit as its edge is there: those near them are
        // filled.
        forEachTexelAtEdges(lighting->corners(), [&](int32_t x, int32_t y, const CVector3& weights) {
            if (!isNearLit(*lighting, x, y)) light(x, y, weights.x, weights.y);
        });
    }
    pass.finish();
}

namespace {

// Where vertices of an object are lit: a little into the faces around them that face as they do, for they lie on the
// edges themselves. Out of the corner of a room this leads into it, but never below the surface.
std::vector<CVector3> placeVertices(const CLightmapObject& object, std::span<const CVector3> positions,
                                    const CVector3* normals) {
    const auto byPlace = [&](uint32_t vertex) {
        const CVector3& position = positions[vertex];
        return std::tuple(position.x, position.y, position.z);
    };
    std::vector<uint32_t> order(positions.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, byPlace);

    struct Meeting {
        std::span<const uint32_t> vertices;  // at the corner of a face
        CVector3 normal;                     // the face's
    };
    std::vector<Meeting> meetings;
    std::vector<CVector3> ways(positions.size());
    std::vector<float> farthest(positions.size(), std::numeric_limits<float>::max());
    const CVector3* const vertices = object.mesh().getVertices();
    for (uint32_t face = 0; face < object.mesh().getFaceCount(); ++face) {
        const uint32_t* const corners = object.mesh().getFaces() + size_t{3} * face;
        const CVector3 normal = object.getFaceNormal(face);
        for (size_t i = 0; i < 3; ++i) {
            const CVector3& corner = vertices[corners[i]];
            const CVector3 toNext = vertices[corners[(i + 1) % 3]] - corner,
                           toPrevious = vertices[corners[(i + 2) % 3]] - corner;
            // Along the middle of the angle, the longer the wider it is: however narrow the faces are, their sum leads
            // away from the edges that they end at together.
            const CVector3 way = cross(normalizeVector3(toPrevious) - normalizeVector3(toNext), normal);
            const std::span meeting =
                std::ranges::equal_range(order, std::tuple(corner.x, corner.y, corner.z), {}, byPlace);
            if (!meeting.empty()) meetings.push_back({meeting, normal});
            for (const uint32_t vertex : meeting) {
                if (dot(normals[vertex], normal) <= 0.5f) continue;
                ways[vertex] += way;
                farthest[vertex] = std::min({farthest[vertex], length(toNext) / 2, length(toPrevious) / 2});
            }
        }
    }
    for (size_t i = 0; i < ways.size(); ++i) {
        const CVector3 way = ways[i] - normals[i] * std::min(dot(ways[i], normals[i]), 0.0f);
        const float distance = length(way);
        ways[i] = distance > 0.01f ? way / distance : CVector3();
        if (distance < 0.3f) farthest[i] = 0;  // amid a surface, which may rise there
    }

    // Light is looked for in front of the place. Where a floor meets a roof, that is below the roof only farther away
    // from it.
    constexpr float clearance = 0.9f;  // in gaps: a look at the sky misses what is nearer to its place
    constexpr float mostGaps = 10;
    std::vector<float> gaps(positions.size(), 1);
    for (const auto& [meeting, normal] : meetings) {
        for (const uint32_t vertex : meeting) {
            const float away = dot(ways[vertex], normal);
            if (away > 0.01f) gaps[vertex] = std::max(gaps[vertex], (clearance - dot(normals[vertex], normal)) / away);
        }
    }

    std::vector<CVector3> places;
    for (size_t i = 0; i < positions.size(); ++i) {
        const CVector3 place = transformPoint(positions[i], object.placement());
        const float gap = gapToEdges(place);
        const float distance = std::max(gap, std::min(gap * std::min(gaps[i], mostGaps), farthest[i]));
        places.push_back(place + transformDirection(ways[i], object.placement()) * distance);
    }
    return places;
}

}  // namespace

void CLightmapBuilderScene::lightVertexRecords(uint32_t quantities, uint32_t channel, ILightmapObject& target,
                                               std::span<TexelLighting> records, const CVector3* positions,
                                               const CVector3* normals, LightUses uses) {
    auto& object = static_cast<CLightmapObject&>(target);
    std::ranges::fill(records, TexelLighting());
    if (object.getFaceCount() == 0) return;  // its mesh was refused
    const std::vector<CVector3> places = placeVertices(object, {positions, records.size()}, normals);
    Pass pass(*this, quantities, channel, object, uses, nullptr);
    for (size_t i = 0; i < records.size(); ++i)
        pass.add(records[i], transformDirection(normals[i], object.placement()), {places[i]}, places[i]);
    pass.finish();
}

void CLightmapBuilderScene::lightVertexColors(uint32_t channel, std::span<ColorRGB> colors, const CVector3* positions,
                                              const CVector3* normals, float gatherRadius, LightUses uses) {
    std::ranges::fill(colors, ColorRGB());
    const CTarvix::CancelOnExit guard(*tarvix_);
    for (const CLightmapLight* light : lightsFor(channel, uses, nullptr)) {
        for (size_t i = 0; i < colors.size(); ++i)
            light->lit(colors[i], *tarvix_, {positions[i]}, normals[i], &normals[i]);
    }
    tarvix_->start();

    const SkyLight sky(*this, uses);
    std::vector<ColorRGB> surroundings(colors.size());
    for (size_t i = 0; i < colors.size(); ++i) {
        if (channel == skyChannel) surroundings[i] = sky.measure(positions[i], normals[i]);
        if (gatherRadius > 0) surroundings[i] += gatherPhotons(positions[i], normals[i], gatherRadius);
    }
    tarvix_->flush();
    for (size_t i = 0; i < colors.size(); ++i) colors[i] += surroundings[i];
}

void CLightmapBuilderScene::computeGridSky(IProgressCallback* progress) {
    if (!grid_) return;
    const SkyLight sky(*this, {.lightmaps = false, .grid = true});
    grid_->addSky([&](const CVector3& position, const CVector3& direction) { return sky.measure(position, direction); },
                  progress);
}

}  // namespace renderer
