/*
 * Takes the byte program of a record apart once, and then uses the result to set the device up for
 * each draw. Reader walks the program in the order in which it was written and fills lists of
 * constants, samplers and light pages; findRuns() joins neighbouring registers, so that a draw
 * needs few device calls. At a draw, upload() lets Values compute the constants of the object, and
 * then sets fog, transforms, light streams and whatever textures the render queue has not set.
 * PassPrograms hands out one program for the same record and vertex layout while somebody holds
 * it.
 */
#include "effects/passes/passprogram.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/fogproviders.h"
#include "effects/scissor.h"
#include "effects/transformprovider.h"
#include "foundation/math.h"
#include "shaders/shaders.h"

#include <algorithm>
#include <array>

namespace renderer {

namespace {

// Samplers that render queues set with their keys.
constexpr size_t keySamplerCount = std::tuple_size_v<RenderKeys::Textures>;

// Bytes from one vertex to the next in the streams that setLightmaps() binds.
constexpr uint32_t coordinatesStride = 8, vertexLightStride = 4;

// Registers that are set at once, and what the largest value takes.
constexpr uint32_t longestRun = 32, largestValue = 4;

// Has to agree with what Values::write() fills: three registers for a world matrix, four for the
// one with the projection, one for everything else.
uint32_t registersOf(PassValue value) {
    switch (value) {
        case PassValue::worldViewProjection: return 4;
        case PassValue::inverseWorld:
        case PassValue::world:
        case PassValue::worldView: return 3;
        default: return 1;
    }
}

}  // namespace

// Takes a program apart.
class PassProgram::Reader {
public:
    // Starts at the beginning of the record's program, so the pass must have its record_ before a
    // reader is made.
    Reader(PassProgram& pass, const DrawnMaterial& example)
        : pass_(pass), effect_(example.effect), program_(pass.record_->record.program) {}

    // The counts come from the program itself. That is why the constructor can visit it with an
    // empty pass description.
    uint32_t lightCount(uint32_t LightCounts::*, const CPassDesc&) { return program_.readListCount(); }
    uint32_t count(uint32_t) { return program_.readListCount(); }

    // A value may stand in several registers, and each of them becomes a constant of its own.
    void constant(ShaderStage stage, const ConstantName&, const NumberedValue& value) {
        forEachRegisters(program_, false,
                         [&](const ListedRegisters& registers) { add(stage, value, registers.first); });
    }
    void matrix(ShaderStage stage, const ConstantName&, const NumberedValue& value) {
        forEachRegisters(program_, true, [&](const ListedRegisters& registers) {
            // The list may name more or fewer registers than the value has. The smaller number is
            // kept, so no register is claimed that write() would leave unset.
            add(stage, value, registers.first, std::min(registers.count, registersOf(value.value)));
        });
    }
    // Unlike those of a matrix, the registers of an array show different values: number 2 at
    // register 10 with a count of 3 gives the values 2, 3 and 4 in registers 10, 11 and 12.
    void array(ShaderStage stage, const ConstantName&, const NumberedValue& value) {
        forEachRegisters(program_, true, [&](const ListedRegisters& registers) {
            for (uint32_t i = 0; i < registers.count; ++i)
                add(stage, {value.value, value.number + i}, registers.first + i);
        });
    }
    // Copies the reader as a bookmark before it steps over the lists, so that upload() can start
    // there. As many lists must be skipped as the provider wrote, or all that follows would be
    // misread.
    void fog(ShaderStage stage, const CFogProvider& fog) {
        const bool isPixel = stage == ShaderStage::pixel;
        (isPixel ? pass_.pixelFog_ : pass_.vertexFog_) = program_;
        const uint32_t count = isPixel ? fog.countPixelConstants() : fog.countVertexConstants();
        for (uint32_t i = 0; i < count; ++i) forEachRegisters(program_, false, [](const ListedRegisters&) {});
    }
    // A bookmark again; here the provider itself knows how far its part reaches.
    void transform(const CTransformProvider& transform) {
        pass_.transformRegisters_ = program_;
        transform.skipProgram(program_);
    }
    // The copy in the page is made before the samplers are skipped, and therefore still points at
    // them.
    void lightmap(uint32_t lightmap, uint32_t, uint32_t input) {
        pass_.lightPages_.push_back({lightmap, input, program_});
        forEachSampler(program_, [](uint32_t) {});
    }
    // Has nothing in the program: colours of vertices come through a stream and need no sampler.
    void vertexLightmap(uint32_t lightmap, uint32_t input) { pass_.vertexLightPages_.push_back({lightmap, input, {}}); }

    void samplers(const ProgramShape& shape) {
        // The length of the part in bytes. It is read only to get past it, as every sampler is
        // visited here.
        program_.readListCount();
        visitSamplers(*this, shape);
    }
    void texture(uint32_t number) { read({.source = Sampler::Source::parameter, .number = number}); }
    void extraTexture(uint32_t number) { readFixed(effect_.textures()[number]); }
    void normalizationCube() { readFixed(effect_.effects().normalizeTexture()); }
    // Projections are stored with one added, since zero ends their list: a stored 1 is entry 0.
    bool beginProjection() {
        projection_ = program_.readListCount();
        return projection_ != 0;
    }
    void projection(const ProjectionPicture& picture) {
        forEachSampler(program_, [&](uint32_t sampler) {
            at(sampler) = {
                .source = Sampler::Source::projection, .number = projection_ - 1, .projectionUse = picture.use};
        });
    }
    void sceneImage() { pass_.sceneImageSampler_ = program_.readListByte(); }

private:
    void add(ShaderStage stage, const NumberedValue& value, uint32_t first, uint32_t count = 1) {
        pass_.constants_.push_back({stage, value, first, count});
    }
    // Keeps a bare pointer, so the texture has to live as long as the program that shows it.
    void readFixed(const TextureSourcePtr& texture) {
        read({.source = Sampler::Source::fixed, .fixed = texture.get()});
    }
    // Takes a copy, as the kind may differ from sampler to sampler: one texture can be read as a
    // cube here and as a flat picture there.
    void read(Sampler shown) {
        forEachTextureSampler(program_, [&](uint32_t sampler, bool isCube) {
            shown.kind = isCube ? TextureKind::cube : TextureKind::flat;
            at(sampler) = shown;
        });
    }
    // Grows the list up to the sampler. Those skipped over keep the source nothing: sampler 3 in
    // an empty list leaves 0 to 2 without a picture. The reference holds only until the next call.
    Sampler& at(uint32_t sampler) {
        if (sampler >= pass_.samplers_.size()) pass_.samplers_.resize(sampler + 1);
        return pass_.samplers_[sampler];
    }

    PassProgram& pass_;
    const CEffectCustomBase& effect_;
    RegisterListReader program_;
    uint32_t projection_ = 0;
};

// Computes what the shaders read in one draw. What several values come from is computed once.
class PassProgram::Values {
public:
    // Meant for one upload: it keeps references to its arguments, and matrices that are right for
    // this object only.
    Values(const DrawnMaterial& drawn, IMaterialRenderChunkView& chunk, const CViewRenderInfo& view,
           uint32_t firstPoint)
        : drawn_(drawn), own_(drawn.object.getRemap()), chunk_(chunk), view_(view), firstPoint_(firstPoint) {}

    // Writes as many registers as the value has.
    void write(const NumberedValue& wanted, float* registers) {
        const auto [value, number] = wanted;
        const auto writeOne = [&](float x, float y, float z, float w) {
            registers[0] = x, registers[1] = y, registers[2] = z, registers[3] = w;
        };
        const auto writeVector = [&](const CVector3& vector, float w = 1) {
            writeOne(vector.x, vector.y, vector.z, w);
        };
        const auto writeColor = [&](const ColorRGB& color, float w = 1) { writeOne(color.r, color.g, color.b, w); };
        const CEffectParameters& material = drawn_.material;
        // There is no default: a value without a case would leave old numbers in the registers.
        // One that needs more than four registers also needs a larger largestValue.
        switch (value) {
            case PassValue::inverseWorld: return writeColumns(inverseWorld(), registers);
            case PassValue::world: return writeColumns(world(), registers);
            case PassValue::worldView: return writeColumns(multiplyAffineMatrix(world(), view_.view), registers);
            case PassValue::worldViewProjection: return writeColumns(chunk_.getWorldViewProjection(), registers);
            // The eye and the lights are brought into the space of the object, so that shaders can
            // use vertices as the mesh has them.
            case PassValue::eye: return writeVector(transformPoint(view_.eye(), inverseWorld()));
            // An object with values of its own takes all numbered parameters from there, and none
            // from the material.
            case PassValue::boolValue: return writeOne(own_ ? *own_->bools[number] : material.bools[number], 0, 0, 1);
            case PassValue::longValue:
                return writeOne(static_cast<float>(own_ ? *own_->longs[number] : material.longs[number]), 0, 0, 1);
            case PassValue::floatValue:
                return writeOne(own_ ? *own_->floats[number] : material.floats[number], 0, 0, 1);
            case PassValue::vectorValue: return writeVector(own_ ? *own_->vectors[number] : material.vectors[number]);
            case PassValue::ambientColor: return writeColor(chunk_.getLightingColor() + view_.scene.getAmbientColor());
            case PassValue::lightPosition: {
                // The fourth component says how much of the translation applies. With 0 only the
                // direction is turned; with 1 the place is moved as well, like any point.
                const CVector4 place = drawn_.lights.lights[number].light->getPosition4();
                const CVector3 direction = transformDirection(CVector3{place.x, place.y, place.z}, inverseWorld());
                return writeVector(direction + inverseWorld().rows[3] * place.w, place.w);
            }
            case PassValue::lightColor: {
                const auto& [light, weight] = drawn_.lights.lights[number];
                const CVector4 color = light->getColor4();
                return writeOne(color.x * weight.r, color.y * weight.g, color.z * weight.b, color.w);
            }
            case PassValue::pointPosition: {
                const EffectPointLight& light = *drawn_.lights.points[firstPoint_ + number];
                // The fourth component is the inverse of the range, 0.25 for a range of 4. A range
                // must not be zero.
                return writeVector(transformPoint(light.position, inverseWorld()), 1 / light.range);
            }
            case PassValue::pointColor: return writeColor(drawn_.lights.points[firstPoint_ + number]->color);
            case PassValue::lightmapColor:
                return writeColor(view_.scene.getChannelColor(drawn_.lights.lightmaps[number].channel));
            case PassValue::vertexLightmapColor:
                return writeColor(view_.scene.getChannelColor(drawn_.lights.vertexLightmaps[number].channel));
            case PassValue::distancePlane: {
                // For places of the object. Twice the distance is what shaders expect.
                const CVector4 plane = view_.clipPlane.value_or(CVector4());
                const CVector3 normal = {plane.x, plane.y, plane.z};
                const auto& [x, y, z, origin] = world().rows;
                // A place p of the object lies at x * p.x + y * p.y + z * p.z + origin in the
                // world, so the plane can be multiplied into the rows beforehand. With the origin
                // at height 5, an upward normal and a plane.w of -3, the distance there is 2 and
                // the last number 4.
                return writeOne(dot(x, normal) * 2, dot(y, normal) * 2, dot(z, normal) * 2,
                                (dot(origin, normal) + plane.w) * 2);
            }
        }
    }

private:
    // Shaders get columns: three registers of four floats, the last float of each from the
    // translation row. A dot product with (x, y, z, 1) then gives one coordinate.
    static void writeColumns(const CMatrix& matrix, float* registers) {
        for (size_t column = 0; column < 3; ++column)
            for (const CVector3& row : matrix.rows) *registers++ = row[column];
    }
    static void writeColumns(const CMatrix4& matrix, float* registers) {
        for (int column = 0; column < 4; ++column)
            for (const auto& row : matrix.m) *registers++ = row[column];
    }
    // Fetched at the first use, so passes that read no world matrix don't pay for it.
    const CMatrix& world() {
        if (!world_) chunk_.getWorldMatrix(&world_.emplace());
        return *world_;
    }
    // Goes through world(), and so fills both.
    const CMatrix& inverseWorld() {
        if (!inverseWorld_) inverseWorld_ = invertRigidMatrix(world());
        return *inverseWorld_;
    }

    const DrawnMaterial& drawn_;
    const CEffectRenderData::ParamRemap* own_;
    IMaterialRenderChunkView& chunk_;
    const CViewRenderInfo& view_;
    const uint32_t firstPoint_;
    std::optional<CMatrix> world_, inverseWorld_;
};

// The example stands for all objects that will share the program. Only what they have in common
// may be taken from it: the effect, its fixed textures and the vertex layout.
PassProgram::PassProgram(const DrawnMaterial& example, std::shared_ptr<const DBEffectData> record,
                         const ProgramShape& shape)
    : device_(example.effect.effects().core().device()),
      isFirst_(shape.isFirst),
      fog_(shape.fog),
      transform_(shape.transform),
      record_(std::move(record)) {
    const EffectRecord& pass = record_->record;
    Shaders& shaders = example.effect.effects().shaders();
    vertexShader_ = shaders.vertexShaders(pass.vertexLevel).getShader(pass.vertexShader);
    pixelShader_ = shaders.pixelShaders(pass.pixelLevel).getShader(pass.pixelShader);

    Reader reader(*this, example);
    visitProgram(reader, shape, {});
    findRuns();
    // Whether a queued draw has textures left to set: samplers beyond those of the key,
    // projections in any sampler, or a scene image beyond the key.
    setsTextures_ = samplers_.size() > keySamplerCount ||
                    std::ranges::count(samplers_, Sampler::Source::projection, &Sampler::source) != 0 ||
                    (sceneImageSampler_ != noSceneImage && sceneImageSampler_ >= keySamplerCount);

    const auto [layout, streamCount] = example.material.getVertexDeclaration();
    layout_ = layout;
    // The streams of light follow those of the mesh.
    firstFreeStream_ = streamCount;
    declaration_ =
        lightPages_.empty() && vertexLightPages_.empty()
            ? layout_
            : example.effect.effects().core().vertexDeclarations().getExtendedDeclaration(
                  layout_, static_cast<uint32_t>(lightPages_.size()), static_cast<uint32_t>(vertexLightPages_.size()));
}

// Sorts first, as only neighbours in the list can be joined. Four registers from 4 and one at 8
// become a run of five; one at 10 then starts the next, because 9 is not set.
void PassProgram::findRuns() {
    std::ranges::sort(constants_, {},
                      [](const Constant& constant) { return std::pair(constant.stage, constant.first); });
    for (const Constant& constant : constants_) {
        const bool isNext = !runs_.empty() && runs_.back().stage == constant.stage &&
                            runs_.back().first + runs_.back().count == constant.first &&
                            runs_.back().count + constant.count <= longestRun;
        // Begins empty; the two lines below count the constant in, for new and old runs alike.
        if (!isNext) runs_.push_back({constant.stage, constant.first, 0, 0});
        runs_.back().count += constant.count;
        ++runs_.back().constants;
    }
}

// The chunk must be an IMaterialRenderChunkView, since the cast doesn't check it. An object
// without faces sets nothing on the device.
void PassProgram::draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, SCENE_RENDER_STAT*) {
    const auto& drawn = *static_cast<const DrawnMaterial*>(data);
    IRenderChunkNormal* const faces = drawn.object.getNormalChunk();
    if (!faces) return;
    auto& surface = static_cast<IMaterialRenderChunkView&>(chunk);
    upload(drawn, surface, view, {});
    faces->draw(surface, view, nullptr);
}

void PassProgram::upload(const DrawnMaterial& drawn, IMaterialRenderChunkView& chunk, const CViewRenderInfo& view,
                         const Draw& draw) const {
    Values values(drawn, chunk, view, draw.firstPoint);
    // Room for a full run and one value more. write() fills all registers of a value even if the
    // shader reads fewer, so the last one may reach beyond the run.
    std::array<float, (longestRun + largestValue) * 4> registers;
    const Constant* constant = constants_.data();
    for (const Run& run : runs_) {
        float* next = registers.data();
        // The pointer runs on from run to run: both lists must stay in the order in which
        // findRuns() left them.
        for (uint32_t i = 0; i < run.constants; ++i, ++constant) {
            values.write(constant->value, next);
            // Moves by the registers that are used, not by those written. If only two of a
            // matrix's three are, the next value overwrites the third.
            next += constant->count * 4;
        }
        run.stage == ShaderStage::vertex ? device_->SetVertexShaderConstantF(run.first, registers.data(), run.count)
                                         : device_->SetPixelShaderConstantF(run.first, registers.data(), run.count);
    }
    if (fog_) {
        const CFogParametersImpl* const fog = chunk.getFog().values;
        // Reading moves a reader on, so each draw works with copies and leaves the bookmarks where
        // they are.
        RegisterListReader pixel = pixelFog_, vertex = vertexFog_;
        fog_->uploadPixel(*device_, pixel, fog, isFirst_);
        fog_->uploadVertex(*device_, vertex, fog);
    }
    if (transform_) {
        RegisterListReader list = transformRegisters_;
        transform_->setConstants(*device_, list, drawn.material.getTransformProvider().bones, drawn.object);
    }
    if (!lightPages_.empty() || !vertexLightPages_.empty()) setLightmaps(drawn);

    if (draw.isSeenThrough) {
        device_->SetVertexShader(vertexShader_.get());
        device_->SetPixelShader(pixelShader_.get());
    }
    if (draw.isSeenThrough || setsTextures_) setTextures(drawn, chunk, draw);
    device_->SetVertexDeclaration(declaration_.get());
    if (draw.rectangle) setScissor(*device_, *draw.rectangle, view);
}

// Binds one stream for each page, coordinates first and colours behind them. A mesh with two
// streams, one lightmap page and one page of colours gets them in streams 2 and 3. The declaration
// was extended with the same two counts.
void PassProgram::setLightmaps(const DrawnMaterial& drawn) const {
    const DrawnLights& lights = drawn.lights;
    uint32_t stream = firstFreeStream_;
    for (const LightPage& place : lightPages_) {
        const DrawnLights::Lightmap::Page& page = lights.lightmaps[place.lightmap].pages[place.input];
        RegisterListReader samplers = place.samplers;
        setTextureOnSamplers(*device_, samplers, page.texture.get());
        device_->SetStreamSource(stream++,
                                 page.coordinates ? page.coordinates.get() : drawn.object.getDefaultLightmapCoords(), 0,
                                 coordinatesStride);
    }
    for (const LightPage& place : vertexLightPages_) {
        const auto& colors = lights.vertexLightmaps[place.lightmap].colors;
        device_->SetStreamSource(stream++, colors[place.input].get(), 0, vertexLightStride);
    }
}

void PassProgram::setTextures(const DrawnMaterial& drawn, IMaterialRenderChunkView& chunk, const Draw& draw) const {
    for (uint32_t i = 0; i < samplers_.size(); ++i) {
        const Sampler& sampler = samplers_[i];
        // Set even for queued draws: the picture depends on the view, so no key can hold it.
        if (sampler.source == Sampler::Source::projection) {
            device_->SetTexture(i, drawn.material.getSceneRenderTexture(sampler.number, sampler.projectionUse, chunk));
        } else if (draw.isSeenThrough || i >= keySamplerCount) {
            ITextureSource* const texture = findTexture(sampler, drawn.object);
            // Setting null matters: otherwise the sampler would go on showing the texture of the
            // draw before.
            device_->SetTexture(i, texture ? texture->getD3DTexture(sampler.kind) : nullptr);
        }
    }
    // Comes behind the loop, which may have set null in this very sampler when it lies in a gap of
    // the list.
    if (sceneImageSampler_ == noSceneImage) return;
    if (draw.isSeenThrough)
        device_->SetTexture(sceneImageSampler_, draw.sceneImage);
    else if (sceneImageSampler_ >= keySamplerCount)
        device_->SetTexture(sceneImageSampler_, chunk.getSceneImage());
}

// For a sampler with no source or a projection, fixed is still null, and so is the result.
ITextureSource* findTexture(const PassProgram::Sampler& sampler, CEffectRenderData& object) {
    if (sampler.source != PassProgram::Sampler::Source::parameter) return sampler.fixed;
    const CEffectRenderData::ParamRemap* const own = object.getRemap();
    const TextureSourcePtr* const texture = own ? own->textures[sampler.number] : object.getTextureSlot(sampler.number);
    return texture ? texture->get() : nullptr;
}

std::shared_ptr<PassProgram> PassPrograms::get(const DrawnMaterial& drawn, std::shared_ptr<const DBEffectData> record,
                                               const ProgramShape& shape) {
    // Must come first: the loop below uses the locked pointers without a test.
    std::erase_if(known_, [](const auto& program) { return program.expired(); });
    const VDeclManager::Reference layout = drawn.material.getVertexDeclaration().layout;
    // The record is compared by address, not by content. The shape is not compared, as it belongs
    // to the record.
    for (const std::weak_ptr<PassProgram>& known : known_)
        if (auto program = known.lock(); program->record_ == record && program->layout_ == layout) return program;
    auto program = std::make_shared<PassProgram>(drawn, std::move(record), shape);
    known_.push_back(program);
    return program;
}

}  // namespace renderer
