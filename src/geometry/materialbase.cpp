/*
 * Keeps a material's effect, its values and its stream effect in step with the instances that draw
 * it. A new effect first clears the instances and sets the values anew, and they can draw again
 * once setStreamEffect() has rebuilt them. A change of one value goes to each instance by its
 * index, then to the valuesChanged() hook. An identifier that the library has no effect for is
 * kept, so it survives saving.
 */
#include "geometry/materialbase.h"

#include "core/streamdescriptor.h"
#include "effects/effects.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/text.h"
#include "geometry/materialgeometryview.h"
#include "geometry/materialinstance.h"
#include "textures/textures.h"

namespace renderer {

EffectUse::EffectUse(Effects& effects, uint64_t identifier)
    : identifier_(identifier), effect_(effects.findEffect(identifier)) {
    if (effect_) effect_->addUse();
}

// A use that was moved from holds a null pointer after the swap, so only the one that holds the
// effect in the end gives the use back.
EffectUse::~EffectUse() {
    if (effect_) effect_->removeUse();
}

CMaterialBase::CMaterialBase(Effects& effects, CChunkReader& reader) : CMaterialBase(effects) {
    // Set directly and not with setEffectID(), so no initial values are filled in: the values come
    // from read(). The order here is that of write().
    effect_ = EffectUse(effects, reader.readValue<uint64_t>());
    read(reader);
    reader.openChunk();
    const uint32_t length = reader.readStreamCount();
    // A damaged length is refused before a string of that size is asked for.
    if (length > reader.remaining()) throw read_error();
    rename(reader.readString(length));
    reader.closeChunk();
}

CMaterialBase::~CMaterialBase() = default;

void CMaterialBase::write(CChunkWriter& writer) const {
    writer.writeValue<uint64_t>(effectID());
    CEffectParameters::write(writer);
    writer.beginChunk(0);
    writer.writeString(name_);
    writer.endChunk();
}

void CMaterialBase::setEffectID(uint64_t identifier) {
    // The new use is taken before the old one is dropped, so the count of an effect that is set
    // again does not fall to zero on the way.
    EffectUse next(effects_, identifier);
    // They refer to the values that now change.
    for (CMaterialInstance* instance : instances_) instance->clear();
    // effect() is still the old effect here, and initParameterValues() gets it beside the new one,
    // so effect_ may change only afterwards. Without a new effect the values are emptied.
    if (next.get())
        next.get()->initParameterValues(*this, effect(), getTextures());
    else
        static_cast<CEffectStatParameters&>(*this) = {};
    effect_ = std::move(next);
}

void CMaterialBase::setStreamEffect(uint64_t identifier) {
    streamEffect_ = EffectUse(effects_, identifier);
    for (CMaterialInstance* instance : instances_) instance->rebuild();
}

bool CMaterialBase::usesStreamType(uint32_t type) const {
    return effect() && std::ranges::find(effect()->getStreams(), type) != effect()->getStreams().end();
}

void CMaterialBase::validate(engine::IValidator& validator, IUsageCollector& usage,
                             const MaterialSource* source) const {
    const auto report = [&](engine::IValidator::Kind kind, const WChar* message, const std::string& detail = {}) {
        validator.report(kind, u"Effect", message, latin1ToWide(detail).c_str());
    };
    WText user;
    CSafeStringW safeUser(user);
    validator.getContext(&safeUser);
    const float weight = source ? source->area : 0;

    usage.usesEffect(effectID(), user.c_str(), weight);
    // An unknown effect is still told to usage but ends the checks, as the texture names and
    // streams below come from it.
    if (!effect()) return report(engine::IValidator::error, u"Invalid effect");
    if (streamEffectID() == 0) report(engine::IValidator::error, u"Effect has missing streams");

    for (uint32_t i = 0; i < textures.size(); ++i) {
        const uint64_t texture = textures[i] ? textures[i]->getLibraryID() : 0;
        if (!getTextures().library().hasTexture(texture)) {
            std::string name;
            CSafeString safeName(name);
            effect()->getInterface()->getTextureParameters()->getDisplayName(i, &safeName);
            report(engine::IValidator::error, u"Invalid assigned texture", "Parameter: " + name);
        }
        usage.usesTexture(texture, (user + u"Effect").c_str(), weight);
    }

    if (!source) return;
    for (const uint32_t stream : source->streams) {
        if (!usesStreamType(stream))
            report(engine::IValidator::warning, u"Stream is not used by effect",
                   "Stream type: " + CStreamDescriptor::getStreamName(stream));
    }
}

Textures& CMaterialBase::getTextures() const {
    return effects_.textures();
}

IDirect3DBaseTexture9* CMaterialBase::getSceneRenderTexture(uint32_t entry, uint32_t use,
                                                            IMaterialRenderChunkView& chunk) {
    // The cast is unchecked: whoever draws must pass a CMaterialGeometryView.
    return static_cast<CMaterialGeometryView&>(chunk).getSceneRenderTexture(entry, use);
}

void CMaterialBase::onBoolChanged(uint32_t index) {
    for (CMaterialInstance* instance : instances_) instance->onBoolChanged(index);
    valuesChanged();
}

void CMaterialBase::onLongChanged(uint32_t index) {
    for (CMaterialInstance* instance : instances_) instance->onLongChanged(index);
    valuesChanged();
}

void CMaterialBase::onFloatChanged(uint32_t index) {
    for (CMaterialInstance* instance : instances_) instance->onFloatChanged(index);
    valuesChanged();
}

void CMaterialBase::onVectorChanged(uint32_t index) {
    for (CMaterialInstance* instance : instances_) instance->onVectorChanged(index);
    valuesChanged();
}

void CMaterialBase::onTextureChanged(uint32_t index) {
    for (CMaterialInstance* instance : instances_) instance->onTextureChanged(index);
    valuesChanged();
}

void* CMaterialStatic::query(uint32_t wanted) {
    // The casts matter: the bases can lie at different addresses within the object, and the caller
    // gets only a void pointer.
    if (wanted == IMaterial::id) return static_cast<IMaterial*>(this);
    if (wanted == IMaterialStatic::id) return static_cast<IMaterialStatic*>(this);
    return nullptr;
}

}  // namespace renderer
