#include "device/opengl/inputs.h"

#include <bit>

namespace device::opengl {

namespace {

constexpr GLint addressModes[] = {GL_REPEAT,        GL_REPEAT,          GL_MIRRORED_REPEAT,
                                  GL_CLAMP_TO_EDGE, GL_CLAMP_TO_BORDER, GL_MIRROR_CLAMP_TO_EDGE};

GLint addressMode(DWORD value) {
    return addressModes[value < std::size(addressModes) ? value : 0];
}

// By the filter within a level and that between levels.
GLint minifyingFilter(bool smooth, DWORD between) {
    if (between == D3DTEXF_LINEAR) return smooth ? GL_LINEAR_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_LINEAR;
    return smooth ? GL_LINEAR_MIPMAP_NEAREST : GL_NEAREST_MIPMAP_NEAREST;
}

Image* imageOf(const State& state, UINT sampler) {
    const TextureImages* texture = state.textures[sampler].get();
    return texture ? static_cast<Image*>(texture->storage()) : nullptr;
}

}  // namespace

SamplerInputs::~SamplerInputs() {
    for (const auto& [states, name] : samplers_) gl::DeleteSamplers(1, &name);
}

void SamplerInputs::applyTextures(State& state) {
    for (UINT i = 0; i < samplerCount; ++i) {
        if (!(state.changedTextures >> i & 1)) continue;
        const Image* image = imageOf(state, i);
        const Serial wanted = image ? image->serial() : 0;
        if (textures_[i] == wanted) continue;
        gl::BindTextureUnit(i, image ? image->name() : 0);
        textures_[i] = wanted;
    }
    state.changedTextures = 0;
}

void SamplerInputs::refreshLevels(const State& state) {
    const DriverImage* target = state.target->storage();
    for (UINT i = 0; i < samplerCount; ++i) {
        Image* image = imageOf(state, i);
        if (image && image->isStale() && image != target) image->refreshLevels();
    }
}

void SamplerInputs::applySamplers(State& state) {
    for (UINT i = 0; i < samplerCount; ++i) {
        if (!(state.changedSamplers >> i & 1)) continue;
        GLuint& sampler = samplers_[state.samplers[i]];
        if (!sampler) sampler = createSampler(state.samplers[i]);
        if (bound_[i] != sampler) gl::BindSampler(i, sampler);
        bound_[i] = sampler;
    }
    state.changedSamplers = 0;
}

size_t SamplerInputs::Hash::operator()(const SamplerStates& states) const {
    uint64_t hash = 0;
    for (const DWORD value : states) hash = (hash ^ value) * 0x9E3779B97F4A7C15U ^ hash >> 32;
    return hash;
}

GLuint SamplerInputs::createSampler(const SamplerStates& states) {
    GLuint name = 0;
    gl::CreateSamplers(1, &name);
    const auto set = [&](GLenum parameter, GLint value) { gl::SamplerParameteri(name, parameter, value); };
    set(GL_TEXTURE_WRAP_S, addressMode(states[D3DSAMP_ADDRESSU]));
    set(GL_TEXTURE_WRAP_T, addressMode(states[D3DSAMP_ADDRESSV]));
    set(GL_TEXTURE_WRAP_R, addressMode(states[D3DSAMP_ADDRESSW]));

    const DWORD between = states[D3DSAMP_MIPFILTER];
    set(GL_TEXTURE_MAG_FILTER, states[D3DSAMP_MAGFILTER] >= D3DTEXF_LINEAR ? GL_LINEAR : GL_NEAREST);
    set(GL_TEXTURE_MIN_FILTER, minifyingFilter(states[D3DSAMP_MINFILTER] >= D3DTEXF_LINEAR, between));
    const bool anisotropic = states[D3DSAMP_MINFILTER] == D3DTEXF_ANISOTROPIC && states[D3DSAMP_MAXANISOTROPY] > 1;
    const auto floating = [&](GLenum parameter, float value) { gl::SamplerParameterf(name, parameter, value); };
    if (anisotropic) floating(GL_TEXTURE_MAX_ANISOTROPY_EXT, static_cast<float>(states[D3DSAMP_MAXANISOTROPY]));

    // Without a filter between levels the first one that may be read is the only one.
    const auto first = static_cast<float>(states[D3DSAMP_MAXMIPLEVEL]);
    if (first > 0) floating(GL_TEXTURE_MIN_LOD, first);
    if (between == D3DTEXF_NONE) floating(GL_TEXTURE_MAX_LOD, first > 0 ? first : 0.25F);
    floating(GL_TEXTURE_LOD_BIAS, std::bit_cast<float>(states[D3DSAMP_MIPMAPLODBIAS]));

    const D3DCOLOR border = states[D3DSAMP_BORDERCOLOR];
    float color[4];
    for (int i = 0; i < 4; ++i) color[i] = static_cast<float>(border >> (i == 3 ? 24 : 16 - 8 * i) & 0xFF) / 255;
    gl::SamplerParameterfv(name, GL_TEXTURE_BORDER_COLOR, color);
    return name;
}

}  // namespace device::opengl
