/*
 * Builds from a description what an emitter needs to run, and does the work on states that callers
 * hold. Shaders and textures are loaded first, then the simulation is made, then the shader data
 * that join the two. The other methods are const: what changes lies in the state that they are
 * given. For lighting, callers fetch points with getLightingPoints() and hand the colours back in
 * the same order to setLighting().
 */
#include "particles/emitterstddata.h"

#include "foundation/math.h"
#include "foundation/text.h"
#include "particles/particles.h"
#include "scene/scenes.h"
#include "textures/texturelibrary.h"

namespace renderer {
namespace {

std::shared_ptr<const CPSysShader> loadShader(Particles& particles, const std::u16string& name, bool isPrivate,
                                              const char* failure) {
    // An empty name is no failure: it stands for a pass in which the emitter is not drawn.
    if (name.empty()) return nullptr;
    try {
        return particles.loadShaderFile(name, isPrivate);
    } catch (const std::runtime_error& error) {
        // Gives a text such as: can't create shader "smoke" (reason). The inner parentheses make a
        // std::string first, as two character pointers cannot be added.
        throw ParticleError(failure + (" \"" + wideToUtf8(name)) + "\" (" + error.what() + ")");
    }
}

CTextureLibrary& libraryOf(const Particles& particles) {
    return particles.scenes().effects().textures().library();
}

}  // namespace

CPSysEmmiterStdData::CPSysEmmiterStdData(Particles& particles, const CPSBEmmiterImpl& description, bool privateShaders)
    : particles_(particles),
      name_(description.name),
      placement_(matrixFromQuatTranslation(description.rotation, description.position)),
      startupTime_(description.startupTime),
      boundsMargin_(description.boundsMargin),
      sorted_(description.sorted),
      shader_(loadShader(particles, description.shader, privateShaders, "can't create shader")),
      rBufferShader_(loadShader(particles, description.rBufferShader, privateShaders, "can't create RBuffer shader")) {
    for (const auto& [sampler, texture] : description.textures.entries) {
        textureIds_.push_back(texture);
        textures_.push_back(libraryOf(particles).getTexture(texture, true));
    }
    // One lit shader is enough. This has to be known before the simulation is made, and the shader
    // data below need the simulation in turn.
    const bool isLit = (shader_ && shader_->isLit()) || (rBufferShader_ && rBufferShader_->isLit());
    simulation_ = createSimulation(description, isLit);
    if (shader_) data_.emplace(*shader_, *simulation_, description.textures);
    if (rBufferShader_) rBufferData_.emplace(*rBufferShader_, *simulation_, description.textures);
}

int32_t CPSysEmmiterStdData::findParameter(const std::string& name) const {
    return simulation_->program().emitterParameters().entries.find(name);
}

std::optional<CPSysEmmiterData::Parameter> CPSysEmmiterStdData::parameter(int32_t index) const {
    const auto& entries = simulation_->program().emitterParameters().entries;
    // Negative indices are answered with nothing, so a result of findParameter() can be passed on
    // without a check.
    if (index < 0 || static_cast<size_t>(index) >= entries.size()) return std::nullopt;
    return Parameter{entries[index].type, entries[index].index};
}

std::unique_ptr<CParticlesStateBase> CPSysEmmiterStdData::createState() const {
    std::unique_ptr<CParticlesStateBase> state = simulation_->createState();
    // Instances belong to the state, so that update() moves the textures along for one state at a
    // time.
    for (const TexturePtr& texture : textures_) state->textures.push_back(texture->createInstance());
    return state;
}

std::unique_ptr<CPSysEmmiterRenderer> CPSysEmmiterStdData::createRenderer(CParticlesStateBase& state) const {
    if (!data_) return nullptr;
    using Kind = CPSysEmmiterRenderer::Kind;
    return std::make_unique<CPSysEmmiterRenderer>(particles_.scenes().core(), *data_, state, state.textures,
                                                  sorted_ ? Kind::sorted : Kind::plain);
}

std::unique_ptr<CPSysEmmiterRenderer> CPSysEmmiterStdData::createRBufferRenderer(CParticlesStateBase& state) const {
    if (!rBufferData_) return nullptr;
    return std::make_unique<CPSysEmmiterRenderer>(particles_.scenes().core(), *rBufferData_, state, state.textures,
                                                  CPSysEmmiterRenderer::Kind::rBuffer);
}

void CPSysEmmiterStdData::update(CParticlesStateBase& state, uint32_t microseconds) const {
    constexpr uint32_t longest = 4'000'000;  // textures count nanoseconds, in 32 bits
    // 10,000,000 microseconds go in steps of 4, 4 and 2 million. The longest step makes
    // 4,000,000,000 nanoseconds, just below the limit of 4,294,967,295. The simulation gets the
    // whole time at once afterwards.
    for (uint32_t left = microseconds; left > 0;) {
        const uint32_t step = std::min(left, longest);
        for (const TextureSourcePtr& texture : state.textures) texture->advance(step * 1000);
        left -= step;
    }
    simulation_->update(state, microseconds);
}

std::optional<CAabb3D> CPSysEmmiterStdData::getBounds(CParticlesStateBase& state) const {
    return state.getBounds(boundsMargin_);
}

std::optional<CAabb3D> CPSysEmmiterStdData::getLightingBounds(CParticlesStateBase& state) const {
    return isLit() ? state.getBounds(0) : std::nullopt;
}

void CPSysEmmiterStdData::getLightingPoints(CParticlesStateBase& state, std::vector<CVector3>& points) const {
    points.clear();
    // An unlit emitter leaves the list empty, which callers take as a sign to skip it.
    for (uint32_t i = 0; isLit() && i < state.count(); ++i) points.push_back(state.worldPosition(i));
}

void CPSysEmmiterStdData::setLighting(CParticlesStateBase& state, std::span<const ColorRGB> colors) const {
    if (!isLit()) return;
    // Colour i belongs to particle i as getLightingPoints() listed them, so the particles must not
    // change in between. The minimum keeps the loop within the shorter of the two.
    for (uint32_t i = 0; i < std::min<size_t>(state.count(), colors.size()); ++i) {
        const ColorRGB& color = colors[i];
        // The colour takes the second, third and fourth value of the particle; the first is left
        // as it is.
        std::ranges::copy(std::array{color.r, color.g, color.b}, state.valuesOf(i) + 1);
    }
    // The vertices depend on the values just written, so they are marked to be made anew.
    std::ranges::fill(state.verticesPending, true);
}

void CPSysEmmiterStdData::validate(engine::IValidator* validator, IUsageCollector* usage) const {
    WText user;
    CSafeStringW safeUser(user);
    validator->getContext(&safeUser);
    for (const uint64_t texture : textureIds_) {
        if (!libraryOf(particles_).hasTexture(texture))
            validator->report(engine::IValidator::error, u"Custom Textures", u"Invalid assigned texture", u"");
        // A texture that the library does not have is reported and still counts as used. `usage`
        // may be null.
        if (usage) usage->usesTexture(texture, user.c_str(), 0);
    }
}

}  // namespace renderer
