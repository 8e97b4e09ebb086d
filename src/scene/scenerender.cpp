/*
 * Holds what the host sets of a scene render and makes the color and depth targets for its
 * pictures. Kind and precision decide size and format, so changing them goes through setForm,
 * which tells the scene; plane, transform and mirror are just stored. createTargets works from the
 * current kind and precision and the size of the view.
 */
#include "scene/scenerender.h"

#include "foundation/identifiers.h"
#include "foundation/math.h"
#include "scene/scene.h"

#include <algorithm>

namespace renderer {

namespace {

// Smaller pictures have a limit, too, which their longer side may pass again to keep the shape of the view.
struct SizeClass {
    uint32_t divisor, limit;
};
constexpr SizeClass sizeClasses[] = {{1, UINT32_MAX}, {2, 512}, {4, 256}, {8, 128}};
constexpr uint32_t smallestSide = 4;

// Both sides are shrunk on their own, then one is stretched to the shape of the view, so neither
// falls below its shrunk size. With divisor 4 and limit 256, a view of 1920 x 1080 first gives 256
// and 256; 256 * 1920 exceeds 256 * 1080, so the width becomes 256 * 1920 / 1080 = 455 and the
// height stays 256.
TextureSize fitSize(ISceneRender::Kind kind, TextureSize view) {
    const auto [divisor, limit] = sizeClasses[kind];
    const auto shrink = [&](uint32_t side) { return std::max(std::min(side / divisor, limit), smallestSide); };
    const uint64_t width = shrink(view.width), height = shrink(view.height);
    if (height * view.width > width * view.height)
        return {static_cast<uint32_t>(height * view.width / view.height), static_cast<uint32_t>(height)};
    return {static_cast<uint32_t>(width), static_cast<uint32_t>(width * view.height / view.width)};
}

}  // namespace

CSceneRender::CSceneRender(uint32_t identifier) : identifier_(identifier ? identifier : generateUID32()) {}

void CSceneRender::release() {
    if (scene_) scene_->removeSceneRender(this);
    delete this;
}

template <typename T>
void CSceneRender::setForm(T& setting, T value) {
    if (setting == value) return;
    setting = value;
    if (scene_) scene_->sceneRenderChanged(*this);
}

void CSceneRender::setKind(Kind kind) {
    // fitSize uses the kind as an index without a check, so one beyond the table is ignored here.
    if (kind < std::size(sizeClasses)) setForm(kind_, kind);
}

void CSceneRender::setFullPrecision(bool on) {
    setForm(fullPrecision_, on);
}

void CSceneRender::getPlane(CVector4* plane) {
    *plane = {plane_.normal.x, plane_.normal.y, plane_.normal.z, plane_.d};
}

void CSceneRender::setPlane(const CVector4& plane) {
    plane_ = {{plane.x, plane.y, plane.z}, plane.w};
}

void CSceneRender::setTransform(const CQuat& rotation, const CVector3& position, bool mirror) {
    transform_ = matrixFromQuatTranslation(rotation, position);
    mirror_ = mirror;
}

CSceneRender::Targets CSceneRender::createTargets(RendererDevice& device, TextureSize view, D3DFORMAT format,
                                                  bool isHdr) const {
    if (!isHdr && !fullPrecision_) format = device.capabilities().target16Format;
    const TextureSize size = fitSize(kind_, view);
    Targets targets;
    targets.color = createTargetTexture(device, {"scenerender", 67}, size.width, size.height, format);
    // Looked up for the final color format, so the choice above has to come first.
    const D3DFORMAT depthFormat = device.findDepthFormat(format, false);
    device.createWithRecovery(RendererDevice::Recovery::retry, {"scenerender", 69}, [&] {
        return device.device()->CreateDepthStencilSurface(size.width, size.height, depthFormat, D3DMULTISAMPLE_NONE, 0,
                                                          TRUE, targets.depth.put(), nullptr);
    });
    return targets;
}

}  // namespace renderer
