#include "device/opengl/programs.h"

#include "device/shader.h"

#include <algorithm>

namespace device::opengl {

namespace {

// ps_2_0; dcl v0; mov oC0, v0
constexpr uint32_t plainColorTokens[] = {0xFFFF0200, 0x0200001F, 0x80000000, 0x900F0000,
                                         0x02000001, 0x800F0800, 0x90E40000, 0x0000FFFF};

uint64_t pair(uint32_t first, uint32_t second) {
    return uint64_t{first} << 32 | second;
}

// Which of the bound textures are cubes, one bit each.
uint16_t cubes(const State& state) {
    uint16_t found = 0;
    for (UINT i = 0; i < samplerCount; ++i) {
        const TextureImages* texture = state.textures[i].get();
        if (texture && texture->shape().faces == 6) found |= 1 << i;
    }
    return found;
}

}  // namespace

ShaderPrograms::~ShaderPrograms() {
    for (const Variant& variant : variants_) owner_.forget(variant.stage);
}

template <typename Translate>
const Stage* ShaderPrograms::find(const Variant& wanted, GLenum stage, Translate translate) {
    const auto known = std::ranges::find_if(variants_, [&](const Variant& variant) {
        return variant.more == wanted.more && variant.pixel == wanted.pixel;
    });
    if (known != variants_.end()) return known->stage.name ? &known->stage : nullptr;
    Variant& variant = variants_.emplace_back(wanted);
    if (auto translated = translate()) variant.stage = owner_.compile(stage, std::move(*translated));
    return variant.stage.name ? &variant.stage : nullptr;
}

const Stage* ShaderPrograms::vertexStage(uint32_t more) {
    return find({more, {}, {}}, GL_VERTEX_SHADER, [&] { return shader::translateVertexShader(program_, more); });
}

const Stage* ShaderPrograms::pixelStage(const shader::PixelVariant& variant) {
    return find({0, variant, {}}, GL_FRAGMENT_SHADER, [&] { return shader::translatePixelShader(program_, variant); });
}

Programs::Programs(Context& context) : context_(context), plainColors_(create(*shader::decode(plainColorTokens))) {}

Programs::~Programs() {
    plainColors_.reset();
    for (const auto& [key, stage] : passThrough_) gl::DeleteProgram(stage.name);
    for (const auto& [key, pipeline] : pipelines_) gl::DeleteProgramPipelines(1, &pipeline);
}

std::unique_ptr<ShaderPrograms> Programs::create(const shader::Program& program) {
    auto created = std::make_unique<ShaderPrograms>(*this, program);
    const bool vertex = shader::describe(program.model).stage == shader::Stage::vertex;
    return vertex                    ? created->vertexStage(0) ? std::move(created) : nullptr
           : created->pixelStage({}) ? std::move(created)
                                     : nullptr;
}

Stage Programs::compile(GLenum stage, shader::GlslShader shader) {
    const Context::Turn turn(context_);
    const char* text = shader.text.c_str();
    GLuint name = gl::CreateShaderProgramv(stage, 1, &text);
    GLint linked = GL_FALSE;
    if (name) gl::GetProgramiv(name, GL_LINK_STATUS, &linked);
    if (name && !linked) {
        gl::DeleteProgram(name);
        name = 0;
    }
    shader.text.clear();
    shader.text.shrink_to_fit();
    return {name, std::move(shader)};
}

void Programs::forget(const Stage& stage) {
    if (!stage.name) return;
    if (vertex_ == &stage) vertex_ = nullptr;
    if (pixel_ == &stage) pixel_ = nullptr;
    const Context::Turn turn(context_);
    std::erase_if(pipelines_, [&](const auto& entry) {
        if (entry.first >> 32 != stage.name && static_cast<uint32_t>(entry.first) != stage.name) return false;
        if (pipeline_ == entry.second) pipeline_ = 0;
        gl::DeleteProgramPipelines(1, &entry.second);
        return true;
    });
    gl::DeleteProgram(stage.name);
}

const Stage* Programs::passThrough(uint32_t read, const VertexDeclaration& declaration) {
    uint32_t given = 0;
    for (const D3DVERTEXELEMENT9& element : declaration.elements()) {
        const int interpolator = shader::findInterpolator(element.Usage, element.UsageIndex);
        if (interpolator >= 0) given |= 1U << interpolator;
    }
    const auto [entry, added] = passThrough_.try_emplace(pair(read, read & given));
    if (added) entry->second = compile(GL_VERTEX_SHADER, shader::makePassThroughVertexShader(read, given));
    return entry->second.name ? &entry->second : nullptr;
}

bool Programs::use(const State& state) {
    auto& pixelShader = state.pixelShader ? static_cast<ShaderPrograms&>(state.pixelShader->program()) : *plainColors_;
    dependsOnTextures_ = !pixelShader.declaresSamplers();
    pixel_ = pixelShader.pixelStage({.alphaTest = state.render[D3DRS_ALPHATESTENABLE] != FALSE,
                                     .cubeSamplers = dependsOnTextures_ ? cubes(state) : uint16_t{0}});
    if (!pixel_) return false;
    const uint32_t read = pixel_->interface.interpolators;
    if (state.declaration->isTransformed()) {
        vertex_ = passThrough(read, *state.declaration);
    } else {
        auto& vertexShader = static_cast<ShaderPrograms&>(state.vertexShader->program());
        vertex_ = vertexShader.vertexStage(0);
        const uint32_t missing = read & ~vertex_->interface.interpolators;
        if (missing) vertex_ = vertexShader.vertexStage(missing);
    }
    if (!vertex_) return false;

    GLuint& pipeline = pipelines_[pair(vertex_->name, pixel_->name)];
    if (!pipeline) {
        gl::CreateProgramPipelines(1, &pipeline);
        gl::UseProgramStages(pipeline, GL_VERTEX_SHADER_BIT, vertex_->name);
        gl::UseProgramStages(pipeline, GL_FRAGMENT_SHADER_BIT, pixel_->name);
    }
    if (pipeline_ != pipeline) gl::BindProgramPipeline(pipeline);
    pipeline_ = pipeline;
    return true;
}

}  // namespace device::opengl
