/*
 * Turns entries of a description into nodes and transformations that the importers can rely on, or
 * throws a CImportMeshError that says what is wrong. There are two ways to a transformation: a
 * lenient one, which keeps defaults, and a strict one, which throws. Both end in `makeTransform`,
 * so that rotation and flip come out alike.
 */
#include "geometry/import/meshdescription.h"

#include "foundation/math.h"

namespace renderer {

namespace {

// Where the parts of a "Transform" stand.
enum TransformEntry : int32_t { rotationEntry, translationEntry, scaleEntry, flipEntry };

MeshTransform makeTransform(const CQuat& rotation, const CVector3& translation, const CVector3& scale, bool flip) {
    // The flip goes into the scale on all three axes, {1, 2, 1} becoming {-1, -2, -1}, so `matrix`
    // need not look at `flip`. The flag is kept as well, because a negative scale may also come
    // from the description itself.
    return {unitOrIdentity(rotation), translation, flip ? -scale : scale, flip};
}

}  // namespace

std::string numbered(std::string_view fault, uint32_t index) {
    return std::string(fault) + std::to_string(index + 1);
}

const CGenFileNode& requireNode(const CGenFileNode& parent, std::string_view name, const char* fault) {
    const CGenFileNode* const node = parent.getNode(parent.findEntry(name));
    // One test covers both an unknown name and an entry that is no node, as both end in a null
    // pointer here.
    if (!node) throw CImportMeshError(fault);
    return *node;
}

const CGenFileNode& requireNode(const CGenFileNode& list, uint32_t entry, std::string_view fault, uint32_t index) {
    const CGenFileNode* const node = list.getNode(static_cast<int32_t>(entry));
    if (!node) throw CImportMeshError(numbered(fault, index));
    return *node;
}

CMatrix MeshTransform::matrix() const {
    const CMatrix3 turned = quatToMatrix3(rotation);
    // Vectors are rows here, with the translation as the fourth row. Scaling whole rows of the
    // rotation therefore scales along the mesh's own axes before it is turned, and leaves the
    // translation alone.
    return {{turned.rows[0] * scale.x, turned.rows[1] * scale.y, turned.rows[2] * scale.z, translation}};
}

MeshTransform readTransform(const CGenFileNode& root) {
    const CGenFileNode* const node = root.getNode(root.findEntry("Transform"));
    if (!node) return {};
    CQuat rotation;
    CVector3 translation, scale = {1, 1, 1};
    bool flip = false;
    node->getQuat(rotationEntry, rotation);
    node->getVector3(translationEntry, translation);
    node->getVector3(scaleEntry, scale);
    node->getBool(flipEntry, flip);
    return makeTransform(rotation, translation, scale, flip);
}

MeshTransform importTransformation(const CGenFileNode& transform) {
    const auto require = [](bool isThere, const char* part) {
        if (!isThere) throw CImportMeshError(std::string("invalid transformation ") + part + " part");
    };
    CQuat rotation;
    CVector3 translation, scale = {1, 1, 1};
    bool flip = false;
    require(transform.getQuat(rotationEntry, rotation), "rotational");
    require(transform.getVector3(translationEntry, translation), "positional");
    // Scale and flip may be missing only from the end: two entries give scale 1 and no flip, three
    // must have a valid scale, four a valid flip too.
    if (transform.getCount() > scaleEntry) require(transform.getVector3(scaleEntry, scale), "scale");
    if (transform.getCount() > flipEntry) require(transform.getBool(flipEntry, flip), "flip");
    return makeTransform(rotation, translation, scale, flip);
}

CQuat unitOrIdentity(const CQuat& rotation) {
    const CQuat unit = normalizeQuat(rotation);
    // One sum tests all four parts, since a NaN or an infinity in any of them makes it not finite.
    return std::isfinite(unit.x + unit.y + unit.z + unit.w) ? unit : CQuat();
}

CVector3 unitOrUp(const CVector3& direction) {
    const float size = length(direction);
    // {0, 3, 4} has length 5 and becomes {0, 0.6, 0.8}. A length of 0 or NaN fails the first test,
    // an infinite one the second, and both give up.
    return size > 0 && std::isfinite(size) ? direction / size : CVector3{0, 1, 0};
}

}  // namespace renderer
