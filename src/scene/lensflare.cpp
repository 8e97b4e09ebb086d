/*
 * Holds the look of a lens flare, a texture and a list of coronas, reads and writes it as XML, and
 * places the flare in the view. A new texture id leads through textureChanged to a new texture
 * source, which drawing and animation reach by shownTexture. The light's position or direction is
 * projected to the screen point from which the coronas are laid out.
 */
#include "scene/lensflare.h"

#include "foundation/errors.h"
#include "foundation/math.h"
#include "scene/scene.h"
#include "textures/textures.h"

namespace renderer {

// How it looks

void CLensFlareConfig::setTexture(uint64_t texture) {
    if (texture == texture_) return;
    texture_ = texture;
    textureChanged();
}

// An index past the end gives a default corona.
void CLensFlareConfig::getCorona(uint32_t index, Corona* corona) {
    *corona = index < coronas_.size() ? coronas_[index] : Corona();
}

void CLensFlareConfig::setCorona(uint32_t index, const Corona& corona) {
    if (index < coronas_.size()) coronas_[index] = corona;
}

void CLensFlareConfig::removeCorona(uint32_t index) {
    // Later coronas move down by one, so their indices change.
    if (index < coronas_.size()) coronas_.erase(coronas_.begin() + index);
}

void CLensFlareConfig::write(IXmlWriterNode* node) {
    node->setAttributeUInt64(u"Texture", texture_);
    for (const Corona& corona : coronas_) {
        const ReleasePtr<IXmlWriterNode> child(node->addChild(u"Corona"));
        child->setAttributeULong(u"Index", corona.index);
        child->setAttributeFloat(u"Position", corona.position);
        child->setAttributeFloat(u"Scale", corona.scale);
        child->setAttributeFloat(u"Intensity", corona.intensity);
    }
}

bool CLensFlareConfig::read(IXmlReaderNode* node, IErrorSink* sink) {
    const auto require = [](bool isRead, const char* subject) {
        if (!isRead) throw std::runtime_error(std::string("invalid lens flare ") + subject);
    };
    const auto readCorona = [&](IXmlReaderNode& child) {
        const auto find = [&](const WChar* name) { return child.findAttribute(name, true); };
        Corona corona;
        require(child.getAttributeULong(find(u"Index"), &corona.index), "corona index");
        require(child.getAttributeFloat(find(u"Position"), &corona.position), "corona position");
        // The comparisons also turn down NaN. Position alone has no limits and may be negative.
        require(child.getAttributeFloat(find(u"Scale"), &corona.scale) && corona.scale >= 0, "corona scale");
        require(child.getAttributeFloat(find(u"Intensity"), &corona.intensity) && corona.intensity >= 0 &&
                    corona.intensity <= 1,
                "corona intensity");
        return corona;
    };
    return orReport(sink, [&] {
        // The old coronas go before anything is read, so a failed read does not bring them back.
        coronas_.clear();
        require(node->getAttributeUInt64(node->findAttribute(u"Texture", true), &texture_), "texture");
        textureChanged();
        // `child` holds the last index found, from which the search goes on; -1 starts it at the
        // first child.
        for (int32_t child = -1; (child = node->findChildIndex(u"Corona", child, false)) >= 0;)
            coronas_.push_back(readCorona(*node->getChild(child)));
        return true;
    });
}

// The flare

CLensFlare::CLensFlare(Textures& textures, const CVector3& position, bool directional)
    : textures_(textures), position_(position), directional_(directional) {}

void* CLensFlare::query(uint32_t wanted) {
    return wanted == ILensFlare::id ? static_cast<ILensFlare*>(this) : CLensFlareConfig::query(wanted);
}

void CLensFlare::release() {
    // The scene must forget the flare before it is deleted, or it would keep a dangling pointer.
    if (scene_) scene_->removeLensFlare(this);
    delete this;
}

void CLensFlare::textureChanged() {
    const uint64_t texture = getTexture();
    // Texture 0 means none: without a source the flare is not drawn.
    source_ = texture ? textures_.library().getTexture(texture, true)->createInstance() : nullptr;
}

void CLensFlare::advance(uint32_t nanoseconds) {
    if (ITextureSource* texture = shownTexture()) texture->advance(nanoseconds);
}

std::optional<CVector2> CLensFlare::project(const CMatrix4& viewProjection) const {
    const auto& [x, y, z] = position_;
    // A directional flare keeps the way its light travels, so the opposite points to the light:
    // (0, -1, 0) becomes (0, 1, 0). The 0 in w leaves out the camera's position.
    const CVector4 light = directional_ ? CVector4{-x, -y, -z, 0} : CVector4{x, y, z, 1};
    const CVector4 place = transformVector4(light, viewProjection);
    // Written so that NaN is refused too.
    if (!(place.w > 0)) return {};
    return CVector2{place.x, place.y} / place.w;
}

void CLensFlare::validate(engine::IValidator* validator, IUsageCollector* usage) {
    constexpr const WChar* name = u"Lens flare";
    const uint64_t texture = getTexture();
    if (!textures_.library().hasTexture(texture))
        validator->report(engine::IValidator::error, name, u"Invalid assigned texture", u"");
    WText context;
    CSafeStringW holder(context);
    validator->getContext(&holder);
    usage->usesTexture(texture, (context + name).c_str(), 0);
}

}  // namespace renderer
