/*
 * Loads particle systems and shaders, shares them by name, and makes the objects that show them. A
 * system is read through a builder, whose descriptions become one emitter each; it stays in a map
 * of plain pointers until its last `release` takes it out again. Shaders are kept by weak pointers
 * instead and go with their last user. Failures leave as exceptions, except in
 * `validateParticleSystemByName`, which reports them.
 */
#include "particles/particles.h"

#include "core/profile.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/subvalidator.h"
#include "foundation/text.h"
#include "particles/emitterstddata.h"
#include "particles/geometryparticles.h"
#include "scene/scenes.h"

namespace renderer {
namespace {

// As people call an emitter: by its name, or by its number.
std::u16string displayName(const std::u16string& name, size_t index) {
    // Numbers start from 1: index 0 without a name gives "#1".
    return name.empty() ? u"#" + latin1ToWide(std::to_string(index + 1)) : name;
}

}  // namespace

CParticleSystemData::CParticleSystemData(Particles& particles, const EmitterDescriptions& descriptions,
                                         bool privateShaders)
    : particles_(particles) {
    if (descriptions.empty()) {
        const char* const profile = particles.scenes().core().getProfile().name();
        throw ParticleError("no emmiters found for current profile '" + std::string(profile) + "'");
    }
    for (const auto& description : descriptions) try {
            emitters_.push_back(std::make_unique<CPSysEmmiterStdData>(particles, *description, privateShaders));
        } catch (const std::runtime_error& error) {
            // The emitter that failed was not added, so the size is its index.
            const std::string name = wideToUtf8(displayName(description->name, emitters_.size()));
            throw ParticleError("emmiter '" + name + "': " + error.what());
        }
}

void CParticleSystemData::validate(engine::IValidator* validator, IUsageCollector* usage) const {
    for (size_t i = 0; i < emitters_.size(); ++i) {
        CSubValidator part(displayName(emitters_[i]->name(), i), *validator);
        emitters_[i]->validate(&part, usage);
    }
}

void CParticleSystemData::release() {
    if (--references_ > 0) return;
    // The map has no reference of its own, so the entry must go before the object does, or the
    // next lookup would find a dead pointer. Systems that a builder makes have no shared name and
    // no entry.
    if (!sharedName_.empty()) particles_.systems_.erase(sharedName_);
    delete this;
}

CParticleSystemData* Particles::getParticleSystem(const std::u16string& name) {
    if (const auto found = systems_.find(name); found != systems_.end()) {
        found->second->addReference();
        return found->second;
    }
    const ReleasePtr<IParticleSystemBuilder> builder(loadParticleSystem(name));
    const auto& emitters = static_cast<CParticleSystemBuilder&>(*builder).emitters();
    ReleasePtr<CParticleSystemData> system(new CParticleSystemData(*this, emitters, false));
    // From here on the last `release` knows which entry to remove.
    system->sharedName_ = name;
    systems_.emplace(name, system.get());
    return system.release();
}

void Particles::validateParticleSystemByName(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) {
    try {
        // The temporary gives its reference back at the end of the statement: a system that nobody
        // else uses is loaded just for this check.
        ReleasePtr<CParticleSystemData>(getParticleSystem(name))->validate(validator, usage);
    } catch (const std::exception& error) {
        validator->report(engine::IValidator::error, u"Particle system", u"Can't load particle system",
                          errorTextToWide(error).c_str());
    }
}

std::shared_ptr<const CPSysShader> Particles::loadShaderFile(const std::u16string& name, bool isPrivate) {
    if (!isPrivate) {
        // An unknown name and a shader whose last user has gone both give null here, and lead to a
        // new load that replaces the entry.
        if (auto shared = shaders_[name].lock()) return shared;
    }
    const ReleasePtr<IVfsReader> file(scenes_.core().vfs().openReader((u"effect/" + name).c_str()));
    if (!file) throw ParticleError("can't open shader file");
    auto shader = std::make_shared<const CPSysShader>(scenes_.core(), fileToMemory(*file));
    if (!isPrivate) shaders_[name] = shader;
    return shader;
}

CParticleSystemBuilder::CreateData Particles::dataMaker() {
    // The function keeps a pointer to this object, which must outlive whoever may still call it.
    return [this](const EmitterDescriptions& emitters, bool privateShaders) {
        return new CParticleSystemData(*this, emitters, privateShaders);
    };
}

IParticleSystemBuilder* Particles::createParticleSystemBuilder() {
    return new CParticleSystemBuilder(dataMaker());
}

IParticleSystemBuilder* Particles::loadParticleSystem(const std::u16string& name) {
    const ReleasePtr<IVfsReader> file(scenes_.core().vfs().openReader((u"psys/" + name).c_str()));
    if (!file) throw except::cant_open_vfs_file(name, u"psys");
    return new CParticleSystemBuilder(fileToMemory(*file), dataMaker());
}

IGeometryParticles* Particles::createGeometryParticles(IParticleSystemData& data, uint32_t identifier) {
    auto& system = static_cast<CParticleSystemData&>(data);
    // This reference is for the pointer that the new object gets; the caller keeps its own.
    system.addReference();
    return new CGeometryParticles(ReleasePtr<IParticleSystemData>(&system), system.emitters(), identifier);
}

IGeometryParticles* Particles::createGeometryParticlesEx(const std::u16string& name, uint32_t identifier) {
    // Given back on return, also when an exception ends the call. The new object has taken a
    // reference of its own by then, so the system stays.
    const ReleasePtr<CParticleSystemData> system(getParticleSystem(name));
    return createGeometryParticles(*system, identifier);
}

}  // namespace renderer
