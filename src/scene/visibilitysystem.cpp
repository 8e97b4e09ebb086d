/*
 * Decides for each view which objects and sectors it sees. The scene's data and the views keep
 * parallel arrays under the same indices, so adding and removing touches them all. update() culls
 * by the view's planes; a planar view then shows what is left, while others cast the shadows of
 * occluders and walk from the eye through portals and exterior links. planes_ works as a stack:
 * the view's planes lie at the bottom, and each opening on the way puts its own on top. An object
 * leaves `undecided` once, and finishFrame() settles the rest.
 */
#include "scene/visibilitysystem.h"

#include "geomath/bsptreetests.h"
#include "geomath/rotation.h"
#include "scene/occluderdata.h"

#include <algorithm>

namespace renderer {

namespace {

using enum Visibility;

// clang-format off
//                          inside     partly     outside
constexpr VisibilityTest
    cullOutside          = {undecided, undecided, hidden},     // of the view
    hideInside           = {hidden,    undecided, undecided},  // of an occluder's shadow
    revealInside         = {visible,   visible,   undecided};  // of what is seen through the openings on the way
// clang-format on

// Removes by moving the last one to the place.
template <typename Item>
void removeAt(std::vector<Item>& items, size_t index) {
    // The last item must not be moved onto itself, which could empty it. The order of the items
    // changes.
    if (index + 1 < items.size()) items[index] = std::move(items.back());
    items.pop_back();
}

}  // namespace

// CSceneVisibilityData

// Those of the host may outlive the scene.
CSceneVisibilityData::~CSceneVisibilityData() {
    // An occluder that lives on must not reach for a scene that is gone.
    for (COccluderData* occluder : occluders_) occluder->scene_ = nullptr;
}

void CSceneVisibilityData::addLevel(CLevelInfo& level) {
    levels_.push_back(&level);
    for (CVisibilitySystem* view : views_) view->addLevel(level);
}

void CSceneVisibilityData::removeLevel(CLevelInfo& level) {
    // Views hold their levels in the scene's order, so the place found here is valid for all of
    // them.
    const auto place = std::ranges::find(levels_, &level) - levels_.begin();
    levels_.erase(levels_.begin() + place);
    for (CVisibilitySystem* view : views_) view->levels_.erase(view->levels_.begin() + place);
}

void CSceneVisibilityData::addOccluder(COccluderData& occluder) {
    // Adding twice changes nothing, and an occluder that belongs to another scene leaves it first:
    // it is in one list at most.
    if (occluder.scene_ == this) return;
    if (occluder.scene_) occluder.scene_->removeOccluder(occluder);
    occluder.scene_ = this;
    occluders_.push_back(&occluder);
}

void CSceneVisibilityData::removeOccluder(COccluderData& occluder) {
    if (occluder.scene_ != this) return;
    occluder.scene_ = nullptr;
    std::erase(occluders_, &occluder);
}

void CSceneVisibilityData::addObject(CVisibilityObject& object) {
    object.index_ = static_cast<uint32_t>(objects_.size());
    objects_.push_back(&object);
    bounds_.push_back({});
    for (CVisibilitySystem* view : views_) {
        // Not seen until the view's next update().
        view->objects_.push_back(hidden);
        view->parts_.emplace_back();
    }
}

void CSceneVisibilityData::removeObject(CVisibilityObject& object) {
    const uint32_t index = object.index_;
    // The last object takes over the free index, in the scene and in every view: of five objects,
    // removing number 1 makes number 4 the new number 1. The bounds are copied before anything
    // shrinks, as the last index comes from the size of objects_. Removing the last one itself
    // works too.
    objects_.back()->index_ = index;
    bounds_.set(index, bounds_[objects_.size() - 1]);
    bounds_.pop_back();
    removeAt(objects_, index);
    for (CVisibilitySystem* view : views_) {
        removeAt(view->objects_, index);
        removeAt(view->parts_, index);
    }
}

// CVisibilitySystem

CVisibilitySystem::CVisibilitySystem(CSceneVisibilityData& scene, Kind kind)
    : scene_(scene), kind_(kind), objects_(scene.objects_.size(), hidden), parts_(scene.objects_.size()) {
    // A view may be made after levels and objects were added. It catches up with them here, before
    // it is registered for later changes.
    for (const CLevelInfo* level : scene_.levels_) addLevel(*level);
    scene_.views_.push_back(this);
}

CVisibilitySystem::~CVisibilitySystem() {
    std::erase(scene_.views_, this);
}

void CVisibilitySystem::addLevel(const CLevelInfo& level) {
    const uint32_t sectorCount = level.sectors().getSectorCount();
    levels_.push_back({std::vector<uint8_t>(sectorCount), std::vector<uint8_t>(sectorCount), {}});
}

// Takes effect with the next update().
void CVisibilitySystem::setCamera(const CMatrix& view, const CMatrix4& projection) {
    view_ = view;
    projection_ = projection;
}

bool CVisibilitySystem::isSectorVisible(const CLevelInfo& level, uint32_t sector) const {
    return levels_[level.index()].isVisible[sector] != 0;
}

bool CVisibilitySystem::isInPicture(const CObb3D& box) const {
    // Asks about the view's own planes, not about shadows or openings. A box that is cut by the
    // border is in the picture.
    return classifyObb(box, std::span(planes_).first(viewPlaneCount_)) <= 0;
}

void CVisibilitySystem::update() {
    // The order matters: culling needs the planes and fills inView_, to which all later steps
    // keep, and the walk needs the shadows to know which exterior links are hidden.
    updatePlanes();
    cullObjects();
    if (kind_ == planar) {
        showAll();
    } else {
        applyOccluders();
        updateLevels();
        lookAround();
    }
    finishFrame();
}

void CVisibilitySystem::updatePlanes() {
    const CViewFrustum frustum = setupViewFrustum(view_, projection_);
    eye_ = frustum.eye;
    up_ = frustum.up;
    ScreenRect shown = rectangle_.value_or(ScreenRect{{-1, -1}, {1, 1}});
    // Unless the view is mirrored, the frustum's own axis points to the left.
    if (transformDirection(frustum.right, view_).x < 0) {
        // Left and right are exchanged by changing the signs: 0.2 to 0.6 becomes -0.6 to -0.2.
        shown = {{-shown.max.x, shown.min.y}, {-shown.min.x, shown.max.y}};
    }
    const auto planes = buildFrustumPlanesForRect(frustum, shown);
    planes_.assign(planes.begin(), planes.end());
    if (clipPlane_) planes_.push_back(*clipPlane_);
    // Out of the bent world, into that where things stand.
    if (worldTransform_) {
        for (CPlane3D& plane : planes_) plane = transformPlaneByInverse(*worldTransform_, plane);
    }
    // Marks where the view's planes end and those of openings begin.
    viewPlaneCount_ = planes_.size();
}

// What is out of the view, and was before, costs no more than its place in two arrays.
void CVisibilitySystem::cullObjects() {
    // For each object: above 0 is in front of a plane and so out of view, 0 is cut by one, below 0
    // is behind them all.
    scene_.bounds_.classify(planes_, sides_);
    inView_.clear();
    for (uint32_t i = 0; i < objects_.size(); ++i) {
        if (sides_[i] > 0) {
            hide(i);
            continue;
        }
        CVisibilityObject& object = *scene_.objects_[i];
        // Planar views leave out objects that are not meant for them, without testing them.
        objects_[i] = kind_ == planar && !object.testedInSubViews_ ? hidden : undecided;
        // Makes the decisions of the last frame invalid without clearing them; a tree resets them
        // once it has to be divided.
        parts_[i].areDivided = false;
        // Only what is cut needs a closer look. What lies wholly within the view can't lose
        // anything to these planes.
        if (sides_[i] == 0 && objects_[i] == undecided) object.test(*this, planes_, cullOutside);
        inView_.push_back(i);
    }
}

void CVisibilitySystem::hide(uint32_t object) {
    // An object that was hidden already has an empty list of leaves, so there is nothing to
    // report.
    if (objects_[object] == hidden) return;
    objects_[object] = hidden;
    Parts& parts = parts_[object];
    if (parts.visible.empty()) return;
    parts.visible.clear();
    // Users of the leaves have to learn that none are left.
    parts.changed = true;
}

void CVisibilitySystem::decide(uint32_t object, std::span<const CPlane3D> planes, const VisibilityTest& test) {
    // The first answer holds. A later shadow or opening can't take it back.
    if (objects_[object] != undecided) return;
    // The bounds in the world are tried first. The object's own test, by its box or leaf by leaf,
    // is needed only when they are cut.
    const int side = classifyAabb(scene_.bounds_[object], planes);
    if (side == 0)
        scene_.objects_[object]->test(*this, planes, test);
    else
        objects_[object] = side < 0 ? test.inside : test.outside;
}

void CVisibilitySystem::showAll() {
    // Also the way out when the walk is given up. What the view or a shadow has hidden stays
    // hidden, and only the undecided appear.
    for (const uint32_t object : inView_) reveal(object);
    for (Level& level : levels_) std::ranges::fill(level.isVisible, true);
}

// All that is left has passed the view's own planes.
void CVisibilitySystem::reveal(uint32_t object) {
    // With 6 planes for the view and 4 for one portal, only the last 4 are tested. With no opening
    // on the way, no plane is left that anything could lie in front of, so the object is visible.
    decide(object, std::span(planes_).subspan(viewPlaneCount_), revealInside);
}

// Occluders

void CVisibilitySystem::applyOccluders() {
    castShadows();
    for (const Shadow& shadow : shadows_) {
        for (const uint32_t object : inView_) {
            const CGeomEntity& entity = scene_.objects_[object]->entity();
            // An occluder that belongs to a level doesn't hide what stands in that level's
            // sectors; there, the walk through the portals decides.
            if (shadow.level && !shadow.level->sectorsOf(entity).empty()) continue;
            decide(object, planesOf(shadow), hideInside);
        }
    }
}

void CVisibilitySystem::castShadows() {
    shadows_.clear();
    shadowPlanes_.clear();
    for (COccluderData* occluder : scene_.occluders_) {
        // An occluder outside of the view is skipped.
        if (classifyObb(transformObb(occluder->world(), occluder->box()), planes_) > 0) continue;
        const size_t first = shadowPlanes_.size();
        occluder->appendShadowPlanes(eye_, shadowPlanes_);
        // A shadow without planes must not be kept: everything would count as lying inside it and
        // be hidden. Shadows store places instead of spans, because the shared array still grows
        // and may move.
        if (shadowPlanes_.size() > first) shadows_.push_back({occluder->level(), first, shadowPlanes_.size() - first});
    }
}

std::span<const CPlane3D> CVisibilitySystem::planesOf(const Shadow& shadow) const {
    return std::span(shadowPlanes_).subspan(shadow.firstPlane, shadow.planeCount);
}

// Whether it can't be seen from outside its level.
bool CVisibilitySystem::isOccluded(const CObb3D& box, const CLevelInfo& level) const {
    return std::ranges::any_of(shadows_, [&](const Shadow& shadow) {
        // Shadows from the level itself don't count, and the box has to lie in the shadow
        // completely.
        return shadow.level != &level && classifyObb(box, planesOf(shadow)) < 0;
    });
}

// Levels

void CVisibilitySystem::updateLevels() {
    for (size_t i = 0; i < levels_.size(); ++i) {
        const CLevelInfo& level = *scene_.levels_[i];
        // Starts each frame anew: all sectors of a level that is shown as a whole, none of any
        // other.
        std::ranges::fill(levels_[i].isVisible, level.isAllVisible());
        engine::ISectorData& sectors = level.sectors();
        const uint32_t portalCount = sectors.getPortalCount();
        std::vector<ExteriorLink>& links = levels_[i].exteriorLinks;
        links.clear();
        for (uint32_t j = 0; j < sectors.getExteriorLinkCount(); ++j) {
            // Links are numbered with the portals first and the exterior ones after them.
            // walkPortals() subtracts portalCount again to find the entry made here.
            auto& link = static_cast<engine::IExteriorLink&>(*sectors.getLink(portalCount + j));
            const CObb3D box = transformObb(level.world(), link.getBox());
            // Worked out once a frame, as the walk may come to the same link many times.
            links.push_back({link.getInnerSector(), box, isOccluded(box, level)});
        }
    }
}

void CVisibilitySystem::lookAround() {
    roomsEntered_ = 0;
    openingsTried_ = 0;
    isLost_ = false;
    showWholeLevels();
    bool isEyeOutside = true;
    // The operator doesn't stop at the first false, so every level is processed. The eye can be in
    // sectors of more than one.
    for (const CLevelInfo* level : scene_.levels_) isEyeOutside &= processLevel(*level);
    // With the eye in a level, the outside is reached only through an exterior link that is in
    // sight.
    if (isEyeOutside) walkObjects();
    // A walk that was cut short has missed things. Drawing too much is better than leaving holes.
    if (isLost_) showAll();
}

void CVisibilitySystem::showWholeLevels() {
    for (const CLevelInfo* level : scene_.levels_) {
        if (!level->isAllVisible()) continue;
        for (const uint32_t object : inView_) {
            // Happens before any opening narrows the view, so the view's own planes are enough.
            if (!level->sectorsOf(scene_.objects_[object]->entity()).empty()) reveal(object);
        }
    }
}

// Looks around in a level. True when the eye is not in it.
bool CVisibilitySystem::processLevel(const CLevelInfo& level) {
    struct CSectors final : engine::ISectorData::IIntersectionCallback {
        explicit CSectors(std::vector<uint32_t>& found) : found(found) {}
        void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
        bool onSector(uint32_t sector) override {
            found.push_back(sector);
            return false;
        }
        std::vector<uint32_t>& found;
    };

    const CVector3 eye = transformPoint(eye_, level.inverseWorld());
    // A cheap way out: with no part of the level's bound near the eye, the eye can't be in one of
    // its sectors.
    if (level.bound() && !treeSearchSphere(level.bound()->tree, {eye, level.bound()->radius})) return true;
    eyeSectors_.clear();
    CSectors callback(eyeSectors_);
    level.sectors().findSectorsAt(eye, &callback);
    // The eye can be in several sectors at once, and each begins a walk of its own.
    for (const uint32_t sector : eyeSectors_) walkPortals(level, sector);
    return eyeSectors_.empty();
}

// The walk. A place that is on the way already need not be entered again: through more openings, less is seen of it.

void CVisibilitySystem::walkPortals(const CLevelInfo& level, uint32_t sector) {
    // Rooms can be entered once for each way that leads there, and there can be more of those than anybody has time
    // for.
    constexpr uint32_t mostOnWay = 1'000, mostEntered = 10'000;
    // The first limit bounds the depth of the recursion, the second the work of a whole frame.
    // Once isLost_ is set, all calls on the way return, and lookAround() shows everything.
    isLost_ |= roomsOnWay_ == mostOnWay || roomsEntered_ == mostEntered;
    if (isLost_) return;
    ++roomsOnWay_;
    ++roomsEntered_;
    Level& seen = levels_[level.index()];
    seen.isVisible[sector] = true;
    if (!level.isAllVisible()) {
        for (const CGeomEntity* entity : level.entitiesIn(sector)) {
            // Tested against the openings of this way. An object they leave undecided gets another
            // chance when the room is entered by another way.
            if (entity->visibility()) reveal(entity->visibility()->index_);
        }
    }
    // Keeps the walk from going round in circles. The mark is taken back at the end, so that other
    // ways may enter the room.
    seen.isOnWay[sector] = true;
    engine::ISectorData& sectors = level.sectors();
    engine::ISector& links = *sectors.getSector(sector);
    const uint32_t portalCount = sectors.getPortalCount();
    const size_t planeCount = planes_.size();
    for (uint32_t i = 0; i < links.getLinkCount() && canTryOpening(); ++i) {
        const uint32_t index = links.getLinkIndex(i);
        if (index < portalCount) {
            walkThroughPortal(level, sector, static_cast<engine::IPortal&>(*sectors.getLink(index)));
        } else if (!isOutsideOnWay_) {
            const ExteriorLink& link = seen.exteriorLinks[index - portalCount];
            if (link.isOccluded || isOutOfSight(link.box)) continue;
            narrowToBox(link.box);
            walkObjects();
        }
        // Takes the planes of this opening off again, so that the next one starts from what is
        // seen of this room.
        planes_.resize(planeCount);
    }
    seen.isOnWay[sector] = false;
    --roomsOnWay_;
}

// Each room that is entered looks through all of its openings.
bool CVisibilitySystem::canTryOpening() {
    constexpr uint32_t mostTried = 1'000'000;
    // Stays set after the limit is reached, so every loop that asks here comes to an end.
    isLost_ |= openingsTried_ == mostTried;
    if (!isLost_) ++openingsTried_;
    return !isLost_;
}

void CVisibilitySystem::walkThroughPortal(const CLevelInfo& level, uint32_t sector, engine::IPortal& portal) {
    // A portal has the sides 0 and 1; the far one is that which isn't this sector.
    const uint32_t farSide = portal.getSectorOnSide(0) == sector ? 1 : 0;
    const uint32_t next = portal.getSectorOnSide(farSide);
    // The cheapest test comes first, before the box of the portal is transformed.
    if (levels_[level.index()].isOnWay[next]) return;
    if (isOutOfSight(transformObb(level.world(), portal.getBoxFromSide(farSide)))) return;
    CVector3 u, v;
    portal.getAxes(&u, &v);
    const CVector2 halfSizes = portal.getHalfSizes();
    u = transformDirection(u, level.world()) * halfSizes.x;
    v = transformDirection(v, level.world()) * halfSizes.y;
    // narrowToOpening() wants u x v to point to the eye. Seen from the other side that product
    // points away, and changing the sign of u turns it round.
    narrowToOpening(transformPoint(portal.getCenter(), level.world()), farSide == 1 ? u : -u, v);
    walkPortals(level, next);
}

// Outside of all levels.
void CVisibilitySystem::walkObjects() {
    // Stops walkPortals() from coming out again while the outside is on the way.
    isOutsideOnWay_ = true;
    for (const uint32_t object : inView_) {
        if (scene_.objects_[object]->entity().isOutside()) reveal(object);
    }
    const size_t planeCount = planes_.size();
    for (const CLevelInfo* level : scene_.levels_) {
        // showWholeLevels() has already revealed what is in these.
        if (level->isAllVisible()) continue;
        const Level& seen = levels_[level->index()];
        for (const ExteriorLink& link : seen.exteriorLinks) {
            if (!canTryOpening()) break;
            // The room on the other side may be the one this way came from.
            if (seen.isOnWay[link.innerSector] || link.isOccluded || isOutOfSight(link.box)) continue;
            narrowToBox(link.box);
            walkPortals(*level, link.innerSector);
            planes_.resize(planeCount);
        }
    }
    isOutsideOnWay_ = false;
}

// Whoever stands very close to an opening looks through it, though it is nearer than what is drawn.
bool CVisibilitySystem::isOutOfSight(const CObb3D& box) const {
    // Relies on the near plane being the first in planes_; it is the one left out.
    return classifyObb(box, std::span(planes_).subspan(1)) > 0;
}

// To a pyramid that holds the box, for an eye in front of it.
void CVisibilitySystem::narrowToBox(const CObb3D& box) {
    const CVector3 way = box.center - eye_;
    const float distance = length(way);
    const CVector3 forward = way / distance;
    const float depth = projectObbOnAxis(box, forward).radius;
    // The eye is within the depth of the box, so no pyramid can hold it, and the view stays as
    // wide as it was. The negated form also catches a depth that is not a number, as it results
    // from a distance of 0.
    if (!(distance > depth)) return;
    const CVector3 across = cross(up_, forward);
    constexpr float parallel = 1e-3f;
    // When the way runs almost along the up axis, within about 0.06 degrees, the cross product is
    // too short to give a direction, and some other axis across the way has to do.
    const CVector3 right = length(across) > parallel ? normalizeVector3(across) : buildOrthonormalBasis(forward).u;
    const CVector3 up = cross(right, forward);
    // The rectangle lies at the near end of the box, for a distance of 10 and a depth of 2 at 8
    // from the eye, and is as wide as the whole box. Whatever is farther back looks smaller, so
    // the pyramid holds it.
    narrowToOpening(box.center - forward * depth, right * projectObbOnAxis(box, right).radius,
                    up * projectObbOnAxis(box, up).radius);
}

// To what is seen through a rectangle, whose half sides are u and v; u x v points to the eye.
void CVisibilitySystem::narrowToOpening(const CVector3& center, const CVector3& u, const CVector3& v) {
    // The corners go round in order, so that neighbors share an edge and all four planes face
    // outwards.
    const CVector3 corners[] = {center + u + v, center - u + v, center - u - v, center + u - v};
    for (size_t i = 0; i < 4; ++i) {
        // An edge that gives no plane with the eye is passed over. The view is then narrowed less,
        // which shows more but hides nothing wrongly.
        if (const auto plane = planeThroughEye(eye_, corners[i], corners[(i + 1) % 4])) planes_.push_back(*plane);
    }
}

void CVisibilitySystem::finishFrame() {
    for (const uint32_t object : inView_) {
        // Objects outside of the view are missing from inView_; cullObjects() has hidden them
        // already. Here, what no opening has revealed becomes hidden.
        objects_[object] = scene_.objects_[object]->finish(*this) ? visible : hidden;
    }
}

}  // namespace renderer
