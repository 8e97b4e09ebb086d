/*
 * Makes one pass drawable on the device by walking the register program stored in its record. The
 * constructor walks the first part once to learn what each sampler shows, then picks shaders and
 * vertex declaration. Every upload walks the program again from the start, skips the samplers and
 * sets constants, lightmap textures and streams. The program has no names in it, only lists in a
 * fixed order, so each visitor function must read its own list even when it has no use for it. A
 * queue gets shaders and first textures through the render key and calls draw for the rest.
 */
#include "effects/effectpass.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/fogproviders.h"
#include "effects/scissor.h"
#include "effects/transformprovider.h"
#include "foundation/math.h"
#include "shaders/shaders.h"

#include <algorithm>

namespace renderer {

namespace {

// Samplers that render queues set with their keys.
constexpr size_t keySamplerCount = std::tuple_size_v<RenderKeys::Textures>;

constexpr uint32_t coordinatesStride = 8, vertexLightStride = 4;

}  // namespace

// Finds out which sampler shows what.
class CEffectPass::SamplerReader {
public:
    // Holds the constructor's reader by reference, so that reading a sampler list moves that
    // reader on to the next one.
    SamplerReader(CEffectPass& pass, RegisterListReader& program) : pass_(pass), program_(program) {}

    // An object with a remap uses its own textures, others the slots of the material's object
    // data. Either way the number is that of the texture parameter, not of the sampler.
    void texture(uint32_t number) {
        const CEffectRenderData& object = pass_.material_->object;
        const CEffectRenderData::ParamRemap* const own = object.getRemap();
        read(own ? own->textures[number] : pass_.material_->object.getTextureSlot(number));
    }
    void extraTexture(uint32_t number) { read(&pass_.material_->effect.textures()[number]); }
    void normalizationCube() { read(&pass_.material_->effect.effects().normalizeTexture()); }
    // The stored number is the projection entry plus one, so that 0 can mean that there is none: 3
    // stands for entry 2. The lists of projection() are read with this number in mind, which is
    // why it has to be called first.
    bool beginProjection() {
        projection_ = program_.readListCount();
        return projection_ != 0;
    }
    void projection(const ProjectionPicture& picture) {
        forEachSampler(program_, [&](uint32_t sampler) {
            at(sampler).projectionEntry = projection_ - 1;
            at(sampler).projectionUse = picture.use;
        });
    }
    void sceneImage() { pass_.sceneImageSampler_ = program_.readListByte(); }

private:
    // A null source still makes an entry for the sampler. setTextures then clears it, and no
    // texture of an earlier draw shows through.
    void read(const TextureSourcePtr* source) {
        forEachTextureSampler(program_, [&](uint32_t sampler, bool isCube) {
            at(sampler).texture = source ? source->get() : nullptr;
            at(sampler).kind = isCube ? TextureKind::cube : TextureKind::flat;
        });
    }
    // Grows the list up to the sampler asked for. With samplers 0 and 5 it has six entries, and 1
    // to 4 stay without a texture. Growing may move the entries, so a reference is good only until
    // a higher sampler is asked for.
    Sampler& at(uint32_t sampler) {
        if (sampler >= pass_.samplers_.size()) pass_.samplers_.resize(sampler + 1);
        return pass_.samplers_[sampler];
    }

    CEffectPass& pass_;
    RegisterListReader& program_;
    uint32_t projection_ = 0;
};

// Gives the shaders of a pass the values of one draw. What several of them come
// from is computed once.
class CEffectPass::ProgramRunner {
public:
    // Starts a reader of its own at the beginning of the program, and its stream numbers behind
    // those of the mesh. A runner therefore serves a single walk for a single draw.
    ProgramRunner(const CEffectPass& pass, IMaterialRenderChunkView& chunk, const CViewRenderInfo& view,
                  uint32_t firstPoint)
        : material_(*pass.material_),
          device_(*pass.device_),
          program_(pass.record_->record.program),
          chunk_(chunk),
          view_(view),
          isFirst_(pass.shape_.isFirst),
          firstPoint_(firstPoint),
          stream_(pass.firstFreeStream_) {}

    // For the functions that go through programs
    uint32_t lightCount(uint32_t LightCounts::*, const CPassDesc&) { return program_.readListCount(); }
    uint32_t count(uint32_t) { return program_.readListCount(); }
    // The samplers are preceded by the length of their part, which lets a draw jump over what the
    // constructor has already read.
    void samplers(const ProgramShape&) { program_.skip(program_.readListCount()); }
    template <typename Value>
    void constant(ShaderStage stage, const ConstantName&, Value&& value) {
        // The value is a function, and is called only when the list has registers. A shader that
        // doesn't use the inverse world matrix, for example, causes no inversion here.
        if (!program_.skipEmptyList()) setConstant(device_, stage, program_, value(*this));
    }
    template <typename Value>
    void matrix(ShaderStage stage, const ConstantName& name, Value&& value) {
        constant(stage, name, value);
    }
    template <typename Value>
    void array(ShaderStage stage, const ConstantName&, Value&& value) {
        // Values go to the device in groups of at most four. The index of the next value runs on
        // over all ranges of the list: six registers from 10 on get values 0 to 3 at 10 and 4 to 5
        // at 14, and the next range begins with value 6.
        std::array<CVector4, 4> values;
        uint32_t next = 0;
        forEachRegisters(program_, true, [&](const ListedRegisters& registers) {
            for (uint32_t done = 0; done < registers.count;) {
                const uint32_t count = std::min(registers.count - done, static_cast<uint32_t>(values.size()));
                for (uint32_t i = 0; i < count; ++i) values[i] = value(*this, next++);
                setRegisters(device_, stage, registers.set, registers.first + done, std::span(values).first(count));
                done += count;
            }
        });
    }
    void fog(ShaderStage stage, const CFogProvider& provider) {
        const CFogParametersImpl* const fog = chunk_.getFog().values;
        stage == ShaderStage::pixel ? provider.uploadPixel(device_, program_, fog, isFirst_)
                                    : provider.uploadVertex(device_, program_, fog);
    }
    void transform(const CTransformProvider& provider) {
        provider.setConstants(device_, program_, material_.material.getTransformProvider().bones, material_.object);
    }
    // Streams are handed out in the order of the calls. For a mesh with two streams of its own,
    // the first page gets stream 2 and the next one 3. The extended declaration was made for the
    // same number of pages, so each call has to take exactly one stream.
    void lightmap(uint32_t lightmap, uint32_t, uint32_t input) {
        const DrawnLights::Lightmap::Page& page = material_.lights.lightmaps[lightmap].pages[input];
        setTextureOnSamplers(device_, program_, page.texture.get());
        device_.SetStreamSource(stream_++, page.coordinates.get(), 0, coordinatesStride);
    }
    void vertexLightmap(uint32_t lightmap, uint32_t input) {
        const auto& colors = material_.lights.vertexLightmaps[lightmap].colors;
        device_.SetStreamSource(stream_++, colors[input].get(), 0, vertexLightStride);
    }

    // Values
    const CMatrix& world() {
        // The matrices are kept for the life of the runner, which is one upload, so they needn't
        // be renewed when the object moves.
        if (!world_) chunk_.getWorldMatrix(&world_.emplace());
        return *world_;
    }
    const CMatrix& inverseWorld() {
        if (!inverseWorld_) inverseWorld_ = invertRigidMatrix(world());
        return *inverseWorld_;
    }
    const CMatrix& worldView() {
        if (!worldView_) worldView_ = multiplyAffineMatrix(world(), view_.view);
        return *worldView_;
    }
    const CMatrix4& worldViewProjection() const { return chunk_.getWorldViewProjection(); }
    // The eye is taken into the space of the object, like the light positions below, so shaders
    // can work with untransformed vertices.
    CVector3 eye() { return transformPoint(view_.eye(), inverseWorld()); }

    // In a remap the values are pointers, in the material they are plain values. The entry for
    // each index that the program uses must point to something. The same holds for the three
    // functions that follow.
    bool boolValue(uint32_t i) const {
        const auto* const own = material_.object.getRemap();
        return own ? *own->bools[i] : material_.material.bools[i];
    }
    int32_t longValue(uint32_t i) const {
        const auto* const own = material_.object.getRemap();
        return own ? *own->longs[i] : material_.material.longs[i];
    }
    float floatValue(uint32_t i) const {
        const auto* const own = material_.object.getRemap();
        return own ? *own->floats[i] : material_.material.floats[i];
    }
    const CVector3& vectorValue(uint32_t i) const {
        const auto* const own = material_.object.getRemap();
        return own ? *own->vectors[i] : material_.material.vectors[i];
    }

    ColorRGB ambientColor() const { return chunk_.getLightingColor() + view_.scene.getAmbientColor(); }
    // The w of the light decides whether the object's place counts. With an unrotated object at
    // (2, 0, 0), a light at (5, 0, 0) with w = 1 ends at (3, 0, 0), while w = 0 leaves (5, 0, 0),
    // as is right for a direction.
    CVector4 lightPosition(uint32_t i) {
        const CVector4 place = material_.lights.lights[i].light->getPosition4();
        const CVector3 direction = transformDirection(CVector3{place.x, place.y, place.z}, inverseWorld());
        const CVector3 result = direction + inverseWorld().rows[3] * place.w;
        return {result.x, result.y, result.z, place.w};
    }
    CVector4 lightColor(uint32_t i) const {
        const auto& [light, weight] = material_.lights.lights[i];
        const CVector4 color = light->getColor4();
        return {color.x * weight.r, color.y * weight.g, color.z * weight.b, color.w};
    }
    // The index counts from the first light of this draw, so several draws can share out the
    // lights of an object. The w is the inverse of the range: 0.25 for a range of 4.
    CVector4 pointPosition(uint32_t i) {
        const EffectPointLight& light = *material_.lights.points[firstPoint_ + i];
        const CVector3 place = transformPoint(light.position, inverseWorld());
        return {place.x, place.y, place.z, 1 / light.range};
    }
    CVector4 pointColor(uint32_t i) const {
        const ColorRGB& color = material_.lights.points[firstPoint_ + i]->color;
        return {color.r, color.g, color.b, 1};
    }
    ColorRGB lightmapColor(uint32_t i) const {
        return view_.scene.getChannelColor(material_.lights.lightmaps[i].channel);
    }
    ColorRGB vertexLightmapColor(uint32_t i) const {
        return view_.scene.getChannelColor(material_.lights.vertexLightmaps[i].channel);
    }
    // For places of the object. Twice the distance is what shaders expect.
    CVector4 distancePlane() {
        const CVector4 plane = view_.clipPlane.value_or(CVector4());
        const CVector3 normal = {plane.x, plane.y, plane.z};
        // Dotting the rows with the plane brings it into object space without an inverse. For the
        // plane (0, 1, 0, -1) and an unrotated object at height 3 the result is (0, 1, 0, 2),
        // doubled (0, 2, 0, 4): the object's origin is 2 above the plane and gets 4.
        const auto& [x, y, z, origin] = world().rows;
        return CVector4{dot(x, normal), dot(y, normal), dot(z, normal), dot(origin, normal) + plane.w} * 2;
    }

private:
    const DrawnMaterial& material_;
    IDirect3DDevice9& device_;
    RegisterListReader program_;
    IMaterialRenderChunkView& chunk_;
    const CViewRenderInfo& view_;
    const bool isFirst_;
    const uint32_t firstPoint_;
    // The next stream that neither the mesh nor an earlier lightmap of this draw has taken.
    uint32_t stream_;
    std::optional<CMatrix> world_, inverseWorld_, worldView_;
};

CEffectPass::CEffectPass(const DrawnMaterial& material, std::shared_ptr<const DBEffectData> record,
                         const ProgramShape& shape)
    : device_(material.effect.effects().core().device()),
      material_(&material),
      record_(std::move(record)),
      shape_(shape) {
    const EffectRecord& pass = record_->record;
    Shaders& shaders = material.effect.effects().shaders();
    vertexShader_ = shaders.vertexShaders(pass.vertexLevel).getShader(pass.vertexShader);
    pixelShader_ = shaders.pixelShaders(pass.pixelLevel).getShader(pass.pixelShader);

    RegisterListReader program(pass.program);
    // The program counts lightmaps, but each has a page per light input: 2 lightmaps with 3 inputs
    // need 6 sets of coordinates.
    const uint32_t lightmaps = program.readListCount() * shape.lightInputs;
    const uint32_t vertexLightmaps = program.readListCount() * shape.lightInputs;
    // The length of the sampler part. It is of use only for skipping, but must be read to get to
    // the samplers.
    program.readListCount();
    SamplerReader reader(*this, program);
    visitSamplers(reader, shape);

    const auto isNoTexture = [](const Sampler& sampler) { return sampler.projectionUse != 0; };
    // Tells whether a draw from a queue has textures left to set: samplers beyond those of the
    // key, pictures of projections, which depend on the chunk drawn, or a scene image at a sampler
    // that the key doesn't reach.
    setsTextures_ = samplers_.size() > keySamplerCount || std::ranges::any_of(samplers_, isNoTexture) ||
                    (sceneImageSampler_ != noSceneImage && sceneImageSampler_ >= keySamplerCount);

    const auto [layout, streamCount] = material.material.getVertexDeclaration();
    firstFreeStream_ = streamCount;
    declaration_ = lightmaps + vertexLightmaps == 0
                       ? layout
                       : material.effect.effects().core().vertexDeclarations().getExtendedDeclaration(layout, lightmaps,
                                                                                                      vertexLightmaps);
}

bool CEffectPass::canBeDrawn() const {
    return vertexShader_ && pixelShader_ && declaration_;
}

void CEffectPass::prepareTextures() const {
    for (const Sampler& sampler : samplers_)
        if (sampler.texture) sampler.texture->prepare(sampler.kind);
}

// The key itself is made once, but its textures are fetched at each call, since a source may show
// another one by now. Samplers with projections have no texture here and are set by setTextures at
// each draw.
const RenderKeyPtr& CEffectPass::renderKey(IDirect3DBaseTexture9* sceneImage) {
    RenderKeys& keys = material_->effect.effects().renderKeys();
    if (!key_) key_ = keys.get({.vertexShader = vertexShader_, .pixelShader = pixelShader_, .states = record_});
    RenderKeys::Textures textures = {};
    for (size_t i = 0; i < std::min(textures.size(), samplers_.size()); ++i)
        if (samplers_[i].texture) textures[i] = samplers_[i].texture->getD3DTexture(samplers_[i].kind);
    if (sceneImageSampler_ < textures.size()) textures[sceneImageSampler_] = sceneImage;
    keys.setTextures(key_, textures);
    return key_;
}

// Without withFirst the samplers of the key are left as the queue has set them, except for
// projections, which are set wherever they are.
void CEffectPass::setTextures(IMaterialRenderChunkView& chunk, bool withFirst) const {
    for (uint32_t i = 0; i < samplers_.size(); ++i) {
        const Sampler& sampler = samplers_[i];
        if (sampler.projectionUse != 0)
            device_->SetTexture(
                i, material_->material.getSceneRenderTexture(sampler.projectionEntry, sampler.projectionUse, chunk));
        else if (withFirst || i >= keySamplerCount)
            device_->SetTexture(i, sampler.texture ? sampler.texture->getD3DTexture(sampler.kind) : nullptr);
    }
    // Has to come after the loop. The scene image may lie in a gap between other samplers, where
    // the loop has just set null.
    if (sceneImageSampler_ != noSceneImage && (withFirst || sceneImageSampler_ >= keySamplerCount))
        device_->SetTexture(sceneImageSampler_, chunk.getSceneImage());
}

void CEffectPass::upload(IMaterialRenderChunkView& chunk, const CViewRenderInfo& view, const Draw& draw) const {
    ProgramRunner runner(*this, chunk, view, draw.firstPoint);
    // Sets constants, lightmap textures and the streams behind those of the mesh. The mesh's own
    // streams are not set here.
    visitProgram(runner, shape_, {});

    if (draw.setsShaders) {
        device_->SetVertexShader(vertexShader_.get());
        device_->SetPixelShader(pixelShader_.get());
    }
    if (draw.setsShaders || setsTextures_) setTextures(chunk, draw.setsShaders);
    device_->SetVertexDeclaration(declaration_.get());
    if (draw.rectangle) setScissor(*device_, *draw.rectangle, view);
}

void CEffectPass::submit(CRenderQueueSimple& queue, const CVector3& position, IMaterialRenderChunkView& chunk,
                         IDirect3DBaseTexture9* sceneImage) {
    prepareTextures();
    // Draws come in another order than objects lie in memory: what they need is looked up here.
    if (const IRenderChunkNormal* const faces = material_->object.getNormalChunk())
        queue.addItem(renderKey(sceneImage), position, chunk, *this, faces);
}

// The data is the pointer that submit gave to the queue. It must have been an IRenderChunkNormal
// pointer exactly, because the way through void loses the type. The default Draw leaves the
// shaders to the queue and starts with the first moving light.
void CEffectPass::draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, SCENE_RENDER_STAT*) {
    auto& faces = *static_cast<IRenderChunkNormal*>(const_cast<void*>(data));
    auto& surface = static_cast<IMaterialRenderChunkView&>(chunk);
    upload(surface, view, {});
    faces.draw(surface, view, nullptr);
}

std::optional<ScreenRect> findLitRectangle(const EffectPointLight& light, const CViewRenderInfo& view) {
    // Written this way round, the test also turns away a range that is not a number.
    if (!(light.range > 0)) return {};
    // The light is taken as a cube around its position: at (1, 2, 3) with range 2 it reaches from
    // (-1, 0, 1) to (3, 4, 5).
    return findSeenRectangle(obbFromAabb({light.position, {light.range, light.range, light.range}}), view);
}

}  // namespace renderer
