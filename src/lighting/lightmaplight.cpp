/*
 * Works out what a light sends to a point and lets shadow rays decide how much of it arrives. Each
 * kind of light answers arriveAt with a direction, a colour and a ray, or with nothing where it is
 * too weak. lit and litAll turn that answer into a result object and hand it to the ray tracer,
 * which calls its finish with the opacity met on the way; the light is added to the target there,
 * not before. Photons and the grid are served by passing the light on to the map or the grid
 * builder.
 */
#include "lighting/lightmaplight.h"

#include "foundation/math.h"
#include "lighting/lightinggridbuilder.h"
#include "lighting/lightmapobject.h"
#include "lighting/photonmap.h"
#include "textures/texturedata.h"

namespace renderer {

namespace {

// How far a shadow ray goes towards a directional light; what stands beyond it casts no shadow.
constexpr float sunDistance = 10000;

// Made with new and deleted by its own finish, which may therefore run just once. The target is
// held by reference and has to stay in place until then.
struct LitResult final : CTarvix::CIntersectionResult {
    LitResult(ColorRGB& target, const ColorRGB& light) : target(target), light(light) {}
    void finish(const CRay3D&, float opacity) override {
        // An opacity of 0.25 lets three quarters of the light through.
        if (opacity < 1) target += light * (1 - opacity);
        delete this;
    }

    ColorRGB& target;
    ColorRGB light;
};

struct LitAllResult final : CTarvix::CIntersectionResult {
    LitAllResult(TexelLighting& texel, size_t side, const CVector3& direction, const ColorRGB& light,
                 CLightmapLight::ILitAllCallback* callback)
        : texel(texel), side(side), direction(direction), light(light), callback(callback) {}
    void finish(const CRay3D&, float opacity) override {
        const std::unique_ptr<LitAllResult> self(this);  // the callback may throw
        if (opacity < 1) add(light * (1 - opacity));
        // Called for blocked rays as well, so that a caller can count the rays that are still out.
        if (callback) callback->onRayDone();
    }
    void add(const ColorRGB& arriving) {
        // The direction runs from the light to the surface, against the normal on the front and
        // along it on the back. The sign makes the share along basis[2] positive on both sides.
        const float towards = side == 0 ? -1.0f : 1.0f;
        for (size_t i = 0; i < 3; ++i) {
            texel.basisColors[side][i] += arriving * (towards * dot(direction, texel.basis[i]));
        }
        texel.allColor[side] += arriving;
        // Subtracting makes the sum point back to the light, with brighter light weighing more.
        texel.direction[side] -= direction * averageColor(arriving);
    }

    TexelLighting& texel;
    size_t side;  // 0 is the front
    CVector3 direction;
    ColorRGB light;
    CLightmapLight::ILitAllCallback* callback;
};

// The face that is lit casts no shadow on itself. Where its shading normal turns to a light that its plane turns away
// from, an opaque one would let that light through from the other side. The order of the corners does not matter: those
// of mirrored meshes run the other way round.
bool isBehindFace(const CLightmapLight::Receiver& receiver, const CVector3& normal, const CVector3& direction) {
    const CLightmapObject& object = *receiver.object;
    if (object.mesh().getFaceFlags()[receiver.face]) return false;
    const CVector3 plane = transformDirection(object.getFaceNormal(receiver.face), object.placement());
    // The plane's normal occurs twice, so flipping it changes nothing. For a normal of (0.6, 0,
    // 0.8) and a direction of (1, 0, -0.1), a plane of (0, 0, 1) gives -0.1 * 0.8 * 0.52, and (0,
    // 0, -1) gives 0.1 * -0.8 * 0.52: both below zero, so the light is behind.
    return dot(direction, plane) * dot(plane, normal) * dot(direction, normal) < 0;
}

}  // namespace

void CLightmapLight::lit(ColorRGB& target, CTarvix& tarvix, const Receiver& receiver, const CVector3& faceNormal,
                         const CVector3* shadingNormal) const {
    const std::optional<Arrival> arrival = arriveAt(receiver.position);
    // Light along the face or from behind it adds nothing; written this way round, the test also
    // turns away values that are not numbers.
    if (!arrival || !(dot(faceNormal, arrival->direction) < 0)) return;
    const float factor = shadingNormal ? -dot(*shadingNormal, arrival->direction) : 1;
    tarvix.castShadow(new LitResult(target, arrival->color * factor), arrival->shadowRay, arrival->distance,
                      receiver.object, receiver.face, arrival->mode);
}

// True means that a ray was cast and that the callback will hear of it; after false it is not
// called. The texel has to stay in place until then.
bool CLightmapLight::litAll(TexelLighting& texel, CTarvix& tarvix, const Receiver& receiver, bool front, bool reverse,
                            ILitAllCallback* callback) const {
    const std::optional<Arrival> arrival = arriveAt(receiver.position);
    if (!arrival) return false;
    const bool inFront = dot(arrival->direction, texel.basis[2]) < 0;
    // Light that runs exactly along the surface has a dot product of 0 and counts as reverse.
    if (!(inFront ? front : reverse)) return false;
    if (receiver.object && isBehindFace(receiver, texel.basis[2], arrival->direction)) return false;
    tarvix.castShadow(new LitAllResult(texel, inFront ? 0 : 1, arrival->direction, arrival->color, callback),
                      arrival->shadowRay, arrival->distance, receiver.object, receiver.face, arrival->mode);
    return true;
}

uint32_t CLightmapLight::getPhotonCount(uint32_t perPower) const {
    // Fractions are cut off, so a weak light may end up with no photons: a power of 0.004 at 200
    // per unit gives 0.
    return truncToInt<uint32_t>(description_.photonPower * static_cast<float>(perPower));
}

std::optional<CLightmapLight::Arrival> CLightmapLightPoint::arriveAt(const CVector3& position) const {
    const CVector3 way = position - position_;
    const float distance = length(way);
    // At the light's own position there is no direction to divide out.
    if (!(distance > 0)) return {};
    const CVector3 direction = way / distance;
    const ColorRGB color = colorTowards(direction);
    // Solves the falloff below for the distance at which the average sinks to weakestLight. A
    // colour ten times as strong has an excess of 9 and reaches 3 radii, where it is divided by 3
    // * 3 + 1 = 10. Testing the excess first keeps the root from negative numbers.
    const float excess = averageColor(color) / weakestLight - 1;
    if (!(excess > 0 && radius_ * std::sqrt(excess) > distance)) return {};
    const float relative = distance / radius_;
    // The ray ends before the surface that it is meant for.
    return Arrival{direction,
                   color / (relative * relative + 1),
                   {position_, direction},
                   distance - 0.001f,
                   tarvix::ITarvix::fromLight};
}

std::optional<CLightmapLight::Arrival> CLightmapLightDir::arriveAt(const CVector3& position) const {
    // There is no position to start from, so the ray runs from the surface against the light's
    // direction. No point is out of reach.
    return Arrival{direction_, description().color, {position, -direction_}, sunDistance, tarvix::ITarvix::fromSurface};
}

void CLightmapLightPoint::shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D&,
                                       IProgressCallback* progress) const {
    map.emitPointPhotons(*this, count, progress);
}

void CLightmapLightPoint::addToLightingGrid(CLightingGridBuilder& grid, uint16_t index,
                                            IProgressCallback* progress) const {
    grid.addPointLight(index, *this, progress);
}

CLightmapLightCubemap::CLightmapLightCubemap(Description description, const CMatrix& placement, float radius,
                                             std::shared_ptr<const CTextureDataCube> cube)
    : CLightmapLightPoint(std::move(description), placement.rows[3], radius),
      toLight_(invertRigidMatrix(placement)),
      cube_(std::move(cube)) {}

ColorRGB CLightmapLightCubemap::colorTowards(const CVector3& direction) const {
    const ColorRGB& color = description().color;
    // Without a cube texture the light shines like a plain point light.
    if (!cube_) return color;
    const ColorRGBA glass = cube_->sample(transformDirection(direction, toLight_));
    return color * ColorRGB{glass.r, glass.g, glass.b};
}

void CLightmapLightDir::shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D& bounds,
                                     IProgressCallback* progress) const {
    // Photons of a light without a position need the bounds to know where to start; the point
    // light ignores them.
    map.emitDirectionalPhotons(*this, count, direction_, bounds, progress);
}

void CLightmapLightDir::addToLightingGrid(CLightingGridBuilder& grid, uint16_t index,
                                          IProgressCallback* progress) const {
    grid.addDirLight(index, direction_, progress);
}

}  // namespace renderer
