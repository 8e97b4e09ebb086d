/*
 * Answers questions about single points on the surface of a mesh: weight, colour, normal, tangent
 * and binormal. Faces are numbered through all materials, and find() turns such a number into a
 * material and a face within its mesh. The Point it makes blends the values of the three corners
 * and also serves the effect samplers as their source of coordinates. The sampler shares ownership
 * of the mesh, so the mesh stays while it is questioned. A face number past the end gives zero or
 * default values.
 */
#include "geometry/geomsampler.h"

#include "foundation/math.h"
#include "textures/texturedata.h"

namespace renderer {

namespace {

constexpr uint32_t normalStream = 0;

// A D3DCOLOR holds alpha, red, green and blue from the highest byte down. 0xFFFF8000 gives red 1,
// green 128/255 or about 0.5, and blue 0; alpha is dropped.
ColorRGB colorOf(D3DCOLOR color) {
    const auto channel = [&](int shift) { return static_cast<float>(color >> shift & 0xFF) / 255; };
    return {channel(16), channel(8), channel(0)};
}

}  // namespace

// One point of a face; `u` and `v` weigh its first and its second corner.
class CGeomSampler::Point final : public CEffectSampler::ICoordSource {
    // `valueOf` gets the index of a vertex. With u 0.5 and v 0.25 the third weight is 0.25, so
    // corner values of 4, 8 and 0 give 2 + 2 + 0 = 4.
    auto blend(auto&& valueOf) const {
        return valueOf(face_[0]) * weights_[0] + valueOf(face_[1]) * weights_[1] + valueOf(face_[2]) * weights_[2];
    }

public:
    // `face` counts within this mesh and must be in range. The point keeps only references, so it
    // must not outlive the sampler's material and mesh.
    Point(const Material& material, const CGeomImportData::CMaterial& mesh, uint32_t face, float u, float v)
        : material_(material), mesh_(mesh), face_(mesh.mesh().faces[face]), weights_{u, v, 1 - u - v} {}

    const Material& material() const { return material_; }
    const CGeomImportData::CMaterial& mesh() const { return mesh_; }

    // The texture factor times an alpha, taken from the texture if the material has one and
    // otherwise from the effect. An alpha of 0.5 with a factor of 0.8 gives 0.4. With neither, the
    // factor alone counts.
    float weight() const {
        const float factor = mesh_.textureFactor;
        if (factor == 0) return 0;
        if (material_.hasTexture) {
            CVector2 uv;
            // If the texture could not be had, or the mesh has no coordinates for it, the alpha
            // counts as 1.
            if (!material_.texture || !getUV(0, &uv)) return factor;
            // The shift by half a texel comes before the wrapping, because it can lead below 0: at
            // a width of 64 it is about 0.0078, so 0.005 becomes about -0.0028.
            const CVector2 halfTexel = {0.5f / static_cast<float>(material_.texture->width()),
                                        0.5f / static_cast<float>(material_.texture->height())};
            return material_.texture->sample(wrapUV(uv - halfTexel)).a * factor;
        }
        return material_.effect ? material_.effect->sampleAlpha(*this) * factor : factor;
    }

    CVector3 faceNormal() const {
        const std::vector<CVector3>& positions = mesh_.mesh().positions;
        const CVector3& origin = positions[face_[0]];
        // The order of the corners decides the direction: with two of them exchanged, the normal
        // points to the other side.
        return normalizeVector3(cross(positions[face_[1]] - origin, positions[face_[2]] - origin));
    }
    std::span<const CVector3> normals() const { return mesh_.findValues<CVector3>(normalStream); }
    // Without stored normals all three corners get the normal of the face, which makes it flat.
    CVector3 cornerNormal(int corner) const { return normals().empty() ? faceNormal() : normals()[face_[corner]]; }
    CVector3 normal() const {
        // A blend of unit vectors is shorter than 1: half of (1, 0, 0) and half of (0, 1, 0) has a
        // length of about 0.71. So it is normalised again.
        return normals().empty() ? faceNormal()
                                 : normalizeVector3(blend([&](uint32_t vertex) { return normals()[vertex]; }));
    }

    // `direction` takes the normal and the rest of a vertex. Without such a stream the normal takes its place.
    CVector3 alongSurface(uint32_t stream, auto&& direction) const {
        const auto bumps = mesh_.findValues<BumpVertex>(CStreamDescriptor::firstBump + stream);
        if (normals().empty() || bumps.empty()) return normal();
        // The direction is worked out at each corner first and blended afterwards, not derived
        // from a blended normal.
        return normalizeVector3(blend([&](uint32_t vertex) { return direction(normals()[vertex], bumps[vertex]); }));
    }

    // CEffectSampler::ICoordSource
    bool getUV(uint32_t set, CVector2* uv) const override {
        // Without such a stream `uv` is left untouched and the result is false, so the caller must
        // look at the result first.
        const auto values = mesh_.findValues<CVector2>(CStreamDescriptor::firstUV + set);
        if (!values.empty()) *uv = blend([&](uint32_t vertex) { return values[vertex]; });
        return !values.empty();
    }
    bool getColor(uint32_t set, ColorRGB* color) const override {
        const auto values = mesh_.findValues<D3DCOLOR>(CStreamDescriptor::firstColor + set);
        if (!values.empty()) *color = blend([&](uint32_t vertex) { return colorOf(values[vertex]); });
        return !values.empty();
    }

private:
    const Material& material_;
    const CGeomImportData::CMaterial& mesh_;
    const Face& face_;
    float weights_[3];
};

// `materials` must have an entry for each mesh of the source, as both are read by the same index.
// The offsets are taken from source_, since the parameter has been moved from by then.
CGeomSampler::CGeomSampler(std::shared_ptr<const CGeomImportData> source, IMaterialList& materials,
                           CTextureLibrary& textures)
    : source_(std::move(source)), faceOffsets_(source_->getFaceOffsets()) {
    for (uint32_t i = 0; i < source_->materials.size(); ++i) {
        Material& material = materials_.emplace_back();
        // hasTexture can be true while the texture itself is null. weight() treats that case apart
        // from a material without a texture.
        material.hasTexture = source_->materials[i]->getTexture(textures, material.texture);
        const auto& values = static_cast<const CEffectParameters&>(*materials.getMaterial(i)->getParameters());
        // Without an effect the sampler stays null, which is why it is tested wherever it is used.
        if (CEffectImpl* const effect = values.getEffect()) material.effect = effect->createSampler(values);
    }
}

std::optional<CGeomSampler::Point> CGeomSampler::find(uint32_t face, float u, float v) const {
    if (face >= faceOffsets_.back()) return {};
    // The last offset not above the face belongs to its material. With offsets 0, 10, 10, 25, face
    // 9 is in material 0. Face 10 is face 0 of material 2, as the empty material 1 is skipped.
    // Face 25 has been turned away above.
    const size_t material = std::ranges::upper_bound(faceOffsets_, face) - faceOffsets_.begin() - 1;
    return std::optional<Point>(std::in_place, materials_[material], *source_->materials[material],
                                face - faceOffsets_[material], u, v);
}

bool CGeomSampler::isVarying(uint32_t face) {
    // The weights do not matter here. The point serves only to find the material and the mesh of
    // the face.
    const std::optional<Point> point = find(face, 0, 0);
    if (!point) return false;
    const Material& material = point->material();
    if (point->mesh().textureFactor < 1) return true;
    if (material.hasTexture) return !material.texture || point->mesh().findElement(CStreamDescriptor::firstUV);
    return material.effect && material.effect->isVarying();
}

float CGeomSampler::sampleWeight(uint32_t face, float u, float v) {
    const std::optional<Point> point = find(face, u, v);
    return point ? point->weight() : 0;
}

void CGeomSampler::sampleColor(ColorRGB* color, uint32_t face, float u, float v) {
    const std::optional<Point> point = find(face, u, v);
    *color = point && point->material().effect ? point->material().effect->sampleColor(*point) : ColorRGB();
}

// Either pointer may be null if that value is not wanted. The face is looked up once for both.
void CGeomSampler::sampleWeightAndNormal(uint32_t face, float u, float v, float* weight, CVector3* normal) {
    const std::optional<Point> point = find(face, u, v);
    if (weight) *weight = point ? point->weight() : 0;
    if (normal) *normal = point ? point->normal() : CVector3();
}

void CGeomSampler::sampleTangent(CVector3* tangent, uint32_t stream, uint32_t face, float u, float v) {
    const std::optional<Point> point = find(face, u, v);
    const auto direction = [](const CVector3&, const BumpVertex& bump) { return bump.tangent; };
    *tangent = point ? point->alongSurface(stream, direction) : CVector3();
}

void CGeomSampler::sampleBinormal(CVector3* binormal, uint32_t stream, uint32_t face, float u, float v) {
    const std::optional<Point> point = find(face, u, v);
    const auto direction = [](const CVector3& normal, const BumpVertex& bump) {
        const CVector3 across = cross(normal, bump.tangent);
        // The top byte of `packed` tells the handedness: anything but 0 turns the binormal round,
        // as the cross product alone gives only one of the two directions.
        return bump.packed >> 24 ? -across : across;
    };
    *binormal = point ? point->alongSurface(stream, direction) : CVector3();
}

// `normals` must have room for three vectors. They are filled even for an unknown face, then with
// default ones.
void CGeomSampler::getCornerNormals(uint32_t face, CVector3* normals) {
    const std::optional<Point> point = find(face, 0, 0);
    for (int corner = 0; corner < 3; ++corner) normals[corner] = point ? point->cornerNormal(corner) : CVector3();
}

}  // namespace renderer
