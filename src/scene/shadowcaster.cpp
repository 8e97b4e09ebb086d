/*
 * Works out where the shadow of an entity can fall and how its shadow maps lie, and keeps the
 * shadow settings of the host. Changes just mark the caster; update then finds one light
 * direction, fits a frame around the entity's box along it, and moves a second entity, the volume,
 * to the space of the shadow. The visibility of that volume answers isVisible. CShadowsParams
 * stores the flags itself, but reaches the caster's parameters through getCasterParams and reports
 * changes through virtual calls.
 */
#include "scene/shadowcaster.h"

#include "foundation/lists.h"
#include "geomath/boxtests.h"
#include "norvane/host.h"
#include "scene/lightregistry.h"
#include "scene/visibilityobjects.h"

namespace renderer {

CShadowCaster::CShadowCaster(CSceneLightRegistry& registry, CGeomEntity& entity, IShadowCasterCallback& callback,
                             const CPrefabShadowsParam& parameters)
    : registry_(registry), entity_(entity), callback_(callback), parameters_(parameters) {
    // Registry and entity get bare pointers that the destructor takes back, so both have to
    // outlive the caster.
    registry.casters_.push_back(this);
    entity.shadowCaster_ = this;
}

CShadowCaster::~CShadowCaster() {
    entity_.shadowCaster_ = nullptr;
    eraseFromBack(registry_.casters_, this);
}

void CShadowCaster::setParameters(const CPrefabShadowsParam& parameters) {
    parameters_ = parameters;
    invalidate();
}

void CShadowCaster::invalidate() {
    // Several changes before the next update cost one calculation.
    changed_ = true;
}

bool CShadowCaster::isVisible(const CSceneView& view) const {
    // Before the first update there is no volume, and the answer is false.
    return volumeVisibility_ && volumeVisibility_->isVisible(view);
}

// The mean of all lights that reach it, and a little from above, which decides where there are none.
CVector3 CShadowCaster::findLightDirection() {
    const CVector3 place = entity_.box().center;
    // The sum is not divided by the number of lights, since only its direction counts. One light
    // along (1, 0, 0) with factor * weight = 1 gives (1, -0.25, 0), of length 1.03, and so about
    // (0.97, -0.24, 0).
    CVector3 sum{0, -0.25f, 0};
    callback_.enumLights([&](const CLightImpl& light, float weight) {
        CLightImpl::Incidence incidence;
        if (light.getIncidence(place, &incidence)) sum += incidence.direction * (incidence.factor * weight);
    });
    const float size = length(sum);
    // A light from below can cancel the start value exactly; straight down then avoids a division
    // by zero.
    return size > 0 ? sum / size : CVector3{0, -1, 0};
}

// The maps are as wide as the caster, seen from the light, and as deep as its shadow reaches.
void CShadowCaster::update() {
    if (!changed_) return;
    changed_ = false;

    // Rounding would cut off the lit side of some casters if their depth began at 0.
    constexpr float depthMargin = 0.01f, widthMargin = 1.01f;
    constexpr float leastHalfSize = 0.001f;  // for flat things that the light grazes
    const CVector3 forward = findLightDirection();
    const CVector3 right = findMinWidthAxis(entity_.box(), forward), up = cross(forward, right);
    const AxisExtent width = projectObbOnAxis(entity_.box(), right);
    const AxisExtent height = projectObbOnAxis(entity_.box(), up);
    const AxisExtent depth = projectObbOnAxis(entity_.box(), forward);
    const float reach = parameters_.solidLength + parameters_.fadeLength;
    // The depth covers the caster itself and the reach behind it. With a depth radius of 2 and a
    // reach of 6 this is 10; depthRange_ becomes 10.2, and the origin lies 0.1 before the lit side
    // of the box.
    const float shadowLength = 2 * depth.radius + reach;
    const CVector3 axis = right * width.center + up * height.center;

    // Both sizes are divisors below, so they must not be 0. The volume keeps the plain radii.
    mapHalfSize_ = {std::max(width.radius, leastHalfSize), std::max(height.radius, leastHalfSize)};
    depthRange_ = shadowLength * (1 + 2 * depthMargin);
    // The axes are scaled so that offsets from the origin come out as map coordinates: the side of
    // the box lies at 1 / 1.01, about 0.99, and depth runs from 0 to 1. The volume has no margins;
    // it starts at the lit side and ends where the reach does, hence the center moved by half of
    // it.
    frame_ = {.origin = axis + forward * (depth.center - depth.radius - depthMargin * shadowLength),
              .xAxis = right / (widthMargin * mapHalfSize_.x),
              .yAxis = up / (widthMargin * mapHalfSize_.y),
              .depthAxis = forward / depthRange_,
              .volume = {.center = axis + forward * (depth.center + reach / 2),
                         .extents = {width.radius, height.radius, depth.radius + reach / 2},
                         .axes = {right, up, forward}}};
    // Later updates move the same entity, so its visibility object stays; an equal box costs no
    // new placement.
    if (volume_) return volume_->setBox(frame_.volume);
    volume_ = std::make_unique<CGeomEntity>(entity_.scene(), frame_.volume, &entity_);
    volumeVisibility_ = std::make_unique<CVisObjBox>(*volume_, false);
}

// What the host sets, and descriptions keep

namespace {

struct NamedFlag {
    const WChar* name;
    bool CShadowsParams::Flags::*flag;
};
// read and write both walk this table, so a name changed here no longer matches descriptions
// already written.
constexpr NamedFlag namedFlags[] = {{u"cast", &CShadowsParams::Flags::cast},
                                    {u"receive", &CShadowsParams::Flags::receive},
                                    {u"occlude", &CShadowsParams::Flags::occlude},
                                    {u"self", &CShadowsParams::Flags::self}};
constexpr const WChar* elementName = u"Shadows";

}  // namespace

void CShadowsParams::read(IXmlReaderNode* description) {
    IXmlReaderNode* const element = description ? description->findChild(elementName, false) : nullptr;
    if (!element) return;
    for (const auto& [name, flag] : namedFlags)
        element->getAttributeBool(element->findAttribute(name, false), &(flags_.*flag));
}

void CShadowsParams::write(IXmlWriterNode& description) const {
    const ReleasePtr<IXmlWriterNode> element(description.addChild(elementName));
    for (const auto& [name, flag] : namedFlags) element->setAttributeBool(name, flags_.*flag);
}

// clang-format off
void CShadowsParams::setCast(bool on) { if (std::exchange(flags_.cast, on) != on) castChanged(); }
// The flag has its new value before the call, so the geometry can read it there; an equal value
// makes no call.
void CShadowsParams::setReceive(bool on) { if (std::exchange(flags_.receive, on) != on) receiveChanged(); }
void CShadowsParams::setSelf(bool on) { if (std::exchange(flags_.self, on) != on) selfChanged(); }
void CShadowsParams::setOcclude(bool on) { if (std::exchange(flags_.occlude, on) != on) occludeChanged(); }
// Unlike the flags, these values are reported even when they are equal to the old ones.
void CShadowsParams::setSolidLength(float length) { getCasterParams().solidLength = length; casterParamsChanged(); }
void CShadowsParams::setFadeLength(float length) { getCasterParams().fadeLength = length; casterParamsChanged(); }
void CShadowsParams::setIntensity(float intensity) { getCasterParams().intensity = intensity; casterParamsChanged(); }
void CShadowsParams::setDepthBias(float bias) { getCasterParams().depthBias = bias; casterParamsChanged(); }
void CShadowsParams::setResolution(float resolution) { getCasterParams().resolution = resolution; casterParamsChanged(); }
// clang-format on

}  // namespace renderer
