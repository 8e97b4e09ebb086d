/*
 * Matches the lights of a scene with what they light. Many changes only raise flags, and refresh
 * works them off in a fixed order: channels and uniform lights, then which dynamic lights reach
 * which receivers, then the light of moving objects, then the callbacks, and shadow casters last.
 * A dynamic light and a receiver list each other, so a change must touch both lists. Static lights
 * reach moving objects through the grid or as uniform lights. Lights and receivers are held by
 * plain pointers and must be taken out before they end.
 */
#include "scene/lightregistry.h"

#include "foundation/lists.h"
#include "scene/shadowcaster.h"

namespace renderer {

CSceneLightRegistry::CSceneLightRegistry(CScene& scene) : scene_(scene) {
    channelColors_.fill({1, 1, 1});
}

CSceneLightRegistry::~CSceneLightRegistry() = default;

// What lights, geometries and the host change

void CSceneLightRegistry::addLight(CLightImpl& light) {
    lights_.push_back(&light);
    if (auto* const dynamic = dynamic_cast<CLightImplDynamic*>(&light)) {
        // Marked as changed, so that the next refresh tests it against every receiver.
        dynamicLights_.push_back({.light = dynamic, .receivers = {}, .changed = true});
        receiversChanged_ = true;
    } else {
        flagLightsChanged();
        resolveGridLights();
    }
}

void CSceneLightRegistry::removeLight(CLightImpl& light) {
    if (std::erase(lights_, &light) == 0) return;
    std::vector<CLightReceiverRecord*> lit;
    if (auto* const dynamic = dynamic_cast<CLightImplDynamic*>(&light)) {
        // The list is moved out first, as erasing the entry would end it. Afterwards no receiver
        // still points to the light.
        lit = std::move(find(*dynamic).receivers);
        for (CLightReceiverRecord* const receiver : lit) std::erase(receiver->lights_, dynamic);
        std::erase_if(dynamicLights_, [&](const DynamicLight& entry) { return entry.light == dynamic; });
    } else {
        for (CDynamicLightReceiver* const receiver : dynamicReceivers_)
            if (std::erase_if(receiver->lights_, [&](const auto& received) { return received.light == &light; }) != 0)
                lit.push_back(&receiver->owner_);
        resolveGridLights();
        // uniformLights_ may still hold the light here; the flag has it rebuilt in refresh before
        // it is read again.
        flagLightsChanged();
    }
    // The light may end before the next frame, and members of a composite may be drawn in another scene first.
    for (CLightReceiverRecord* const receiver : lit) tell(*receiver);
}

std::vector<CLightImpl*> CSceneLightRegistry::lights() const {
    return lights_;
}

void CSceneLightRegistry::flagLightsChanged() {
    lightsChanged_ = true;
}

void CSceneLightRegistry::staticLightChanged() {
    staticChanged_ = true;
}

void CSceneLightRegistry::dynamicLightChanged(CLightImplDynamic& light) {
    // The light must have been added, as find counts on an entry. Receivers it already reaches
    // hear of it at once; whether it reaches others waits for refresh.
    DynamicLight& entry = find(light);
    entry.changed = true;
    receiversChanged_ = true;
    for (CLightReceiverRecord* const receiver : entry.receivers) receiver->callback_.lightChanged(light);
}

void CSceneLightRegistry::setAmbientColor(const ColorRGB& color) {
    if (color == ambientColor_) return;
    ambientColor_ = color;
    for (CLightReceiverRecord* const receiver : receivers_) receiver->callback_.ambientChanged();
}

void CSceneLightRegistry::setChannelColor(uint32_t channel, const ColorRGB& color) {
    // channelColor throws for a channel of 32 or more, before the unchecked write below.
    if (color == channelColor(channel)) return;
    channelColors_[channel] = color;
    staticChanged_ = true;
}

void CSceneLightRegistry::setGrid(CLightingGrid* grid) {
    // Resetting to the pointer it already holds would delete the grid in use. The rest runs all
    // the same, so the grid's lights are looked up anew even then.
    if (grid != grid_.get()) grid_.reset(grid);
    resolveGridLights();
    flagLightsChanged();
}

// Makes one slot for each identifier of the grid, in its order, because addGridLight pairs slot i
// with entry i of the query. A missing light leaves a null instead of closing the gap, and of two
// static lights with the same identifier the first added wins.
void CSceneLightRegistry::resolveGridLights() {
    gridLights_.clear();
    if (!grid_) return;
    for (const uint32_t identifier : grid_->lightIdentifiers()) {
        const auto found = std::ranges::find_if(lights_, [&](const CLightImpl* light) {
            return light->identifier() == identifier && !dynamic_cast<const CLightImplDynamic*>(light);
        });
        gridLights_.push_back(found == lights_.end() ? nullptr : *found);
    }
}

void CSceneLightRegistry::addCustomReceiver(ICustomLightReceiver& receiver) {
    customReceivers_.push_back(&receiver);
}

void CSceneLightRegistry::removeCustomReceiver(ICustomLightReceiver& receiver) {
    std::erase(customReceivers_, &receiver);
}

void CSceneLightRegistry::add(CLightReceiverRecord& receiver) {
    receivers_.push_back(&receiver);
    receiversChanged_ = true;
}

void CSceneLightRegistry::remove(CLightReceiverRecord& receiver) {
    for (const CLightImplDynamic* const light : receiver.lights_) eraseFromBack(find(*light).receivers, &receiver);
    eraseFromBack(receivers_, &receiver);
}

CSceneLightRegistry::DynamicLight& CSceneLightRegistry::find(const CLightImplDynamic& light) {
    return *std::ranges::find(dynamicLights_, &light, &DynamicLight::light);
}

// A grid's file may name channels that there are not.
bool CSceneLightRegistry::isActive(uint32_t channel) const {
    // The range is tested first, as a shift by 32 or more is undefined. With mask 5, channels 0
    // and 2 are active.
    return channel < channelColors_.size() && (activeMask_ >> channel & 1);
}

// Once a frame

void CSceneLightRegistry::refresh() {
    // Must come first: through setLightsChanged it may raise receiversChanged_, which is tested
    // next.
    if (lightsChanged_ || staticChanged_) updateStaticLights();
    if (receiversChanged_) {
        findDynamicLights();
        lightMovedObjects();
        tellReceivers();
        receiversChanged_ = false;
    }
    // Last, since tell may just have invalidated some of them.
    for (CShadowCaster* const caster : casters_) caster->update();
}

void CSceneLightRegistry::updateStaticLights() {
    const uint32_t previousMask = activeMask_;
    findActiveChannels();
    findUniformLights();
    // A mere change of color is no concern of receivers that stand still; another mask is, since
    // they are told the active channels.
    if (lightsChanged_ || activeMask_ != previousMask)
        for (CLightReceiverRecord* const receiver : receivers_) receiver->setLightsChanged();
    for (CDynamicLightReceiver* const receiver : dynamicReceivers_) {
        receiver->moved_ = true;
        receiver->owner_.setLightsChanged();
    }
    for (ICustomLightReceiver* const receiver : customReceivers_) receiver->refresh();
    lightsChanged_ = staticChanged_ = false;
}

// Those of baked light; the first one always shines.
void CSceneLightRegistry::findActiveChannels() {
    // With enabled baked lights on channels 3 and 5 the mask becomes 1 + 8 + 32 = 41.
    activeMask_ = 1;
    for (const CLightImpl* const light : lights_)
        if (light->isEnabled() && light->isBaked()) activeMask_ |= 1u << light->channel();
    activeChannels_.clear();
    for (uint32_t channel = 0; channel < channelColors_.size(); ++channel)
        if (isActive(channel)) activeChannels_.push_back(channel);
}

void CSceneLightRegistry::findUniformLights() {
    uniformLights_.clear();
    for (CLightImpl* const light : lights_) {
        if (light->kind() != LightKind::fake || !light->isEnabled() || !isActive(light->channel())) continue;
        // Fake lights are placed ones, so there is a value. Color (0.9, 0.6, 0.3) has a mean of
        // 0.6, which scales the channel's color; position and range play no part.
        const ColorRGB color = placedLight(*light)->color;
        uniformLights_.push_back({light, channelColors_[light->channel()] * ((color.r + color.g + color.b) / 3)});
    }
}

void CSceneLightRegistry::findDynamicLights() {
    const bool anyLightChanged = std::ranges::any_of(dynamicLights_, &DynamicLight::changed);
    for (CLightReceiverRecord* const receiver : receivers_)
        if (receiver->moved_ || anyLightChanged) updateDynamicLights(*receiver);
    for (DynamicLight& entry : dynamicLights_) entry.changed = false;
}

// Tests only pairs of which one side has moved or changed. The receiver is marked only if a light
// joins or leaves its list, not when the same lights still reach it.
void CSceneLightRegistry::updateDynamicLights(CLightReceiverRecord& receiver) {
    for (DynamicLight& entry : dynamicLights_) {
        if (!receiver.moved_ && !entry.changed) continue;
        const bool reaches = entry.light->isEnabled() && entry.light->reaches(receiver);
        const bool reached = std::ranges::find(receiver.lights_, entry.light) != receiver.lights_.end();
        if (reaches == reached) continue;
        if (reaches) {
            receiver.lights_.push_back(entry.light);
            entry.receivers.push_back(&receiver);
        } else {
            std::erase(receiver.lights_, entry.light);
            std::erase(entry.receivers, &receiver);
        }
        receiver.lightsChanged_ = true;
    }
    receiver.moved_ = false;
}

void CSceneLightRegistry::lightMovedObjects() {
    for (CDynamicLightReceiver* const receiver : dynamicReceivers_) {
        if (!receiver->moved_) continue;
        receiver->moved_ = false;
        receiver->ambient_ = {};
        receiver->lights_.clear();
        if (grid_) addGridLight(receiver->worldBox_, receiver->ambient_, receiver->lights_);
        receiver->lights_.insert(receiver->lights_.end(), uniformLights_.begin(), uniformLights_.end());
    }
}

// Needs a grid, which lightMovedObjects checks before the call. Adds to both results and does not
// clear them.
void CSceneLightRegistry::addGridLight(const CObb3D& box, ColorRGB& ambient,
                                       std::vector<CDynamicLightReceiver::Light>& lights) {
    constexpr float leastShare = 0.0001f;
    queryLightingGridObb(*grid_, box, gridQuery_);
    if (gridQuery_.volume != 0) ambient += gridQuery_.color / gridQuery_.volume;

    for (size_t i = 0; i < gridLights_.size(); ++i) {
        CLightImpl* const light = gridLights_[i];
        const auto [reached, lit] = gridQuery_.lights[i];
        // The test for zero comes before the division. Reached 8 and lit 2 weigh the channel's
        // color by 0.25; lit 0.0004 would give 0.00005, too little to list.
        if (!light || !isActive(light->channel()) || reached == 0 || lit / reached <= leastShare) continue;
        lights.push_back({light, channelColors_[light->channel()] * (lit / reached)});
    }

    // Light that has bounced
    for (uint32_t group = 0; group < grid_->groups().size(); ++group) {
        const uint32_t channel = grid_->groups()[group].channel;
        if (!isActive(channel)) continue;
        const LightingGridGroupQuery bounced = queryLightingGridGroupObb(*grid_, group, box);
        if (bounced.volume != 0) ambient += bounced.color / bounced.volume * channelColors_[channel];
    }
}

void CSceneLightRegistry::tellReceivers() {
    for (CLightReceiverRecord* const receiver : receivers_) {
        if (!receiver->lightsChanged_) continue;
        receiver->lightsChanged_ = false;
        tell(*receiver);
    }
}

void CSceneLightRegistry::tell(CLightReceiverRecord& receiver) {
    receiver.callback_.lightsChanged({receiver.lights_, activeChannels_, activeMask_});
    if (receiver.entity_.shadowCaster()) receiver.entity_.shadowCaster()->invalidate();
}

}  // namespace renderer
