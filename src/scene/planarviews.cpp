/*
 * Keeps the pictures of scene renders that geometries in one view show, and draws them frame by
 * frame. An entry stands for one identifier and has a slot for each kind of picture, with its
 * textures, its view and the instances that want it. `createInstance` enters the users,
 * `createTargets` fills in the textures that they need, and `render` draws just the part of the
 * screen that the visible users cover. An entry may wait without a scene render until
 * `addSceneRender` brings one with its identifier. Textures can be dropped and made again at any
 * time, because the lists of users tell which are needed.
 */
#include "scene/planarviews.h"

#include "core/profile.h"
#include "scene/rootsceneview.h"
#include "scene/scenes.h"
#include "scene/screenarea.h"
#include "scene/srview.h"

#include <algorithm>

namespace renderer {

namespace {

// In the order of their bits.
constexpr CSRView::Use useKinds[] = {
    {.isBent = false, .isRefracted = false},
    {.isBent = true, .isRefracted = false},
    {.isBent = true, .isRefracted = true},
};

// Pictures that are read beside the place as well have some more pixels.
TextureSize enlarge(TextureSize size) {
    // In whole pixels: 1920 x 1080 becomes 2112 x 1188.
    return {size.width + size.width / 10, size.height + size.height / 10};
}

}  // namespace

struct CPlanarViews::Use {
    CSceneRender::Targets targets;
    std::unique_ptr<CSRView> view;  // when it is drawn for the first time
    std::vector<Instance*> users;
};

// Instances hold references to their entry, so entries are allocated one by one and keep their
// address when the list grows.
struct CPlanarViews::Entry {
    uint32_t identifier;
    CSceneRender* sceneRender;  // null while the scene has none
    std::array<Use, std::size(useKinds)> uses = {};
};

// What a geometry in the view holds for as long as it shows the scene render.
class CPlanarViews::Instance final : public ISceneRenderInst {
public:
    Instance(CPlanarViews& owner, Entry& entry, ISceneRenderUser& user) : owner(owner), entry(entry), user(user) {}

    void* query(uint32_t) override { return nullptr; }
    void release() override { owner.releaseInstance(*this); }
    IDirect3DTexture9* getTexture(uint32_t use) override {
        // Takes a single bit, not an index: 1 and 2 are the first two kinds, and any other value
        // is the third. The result is null while the texture is missing, as between
        // `releaseTargets` and `restoreTargets`.
        return entry.uses[use == 1 ? 0 : use == 2 ? 1 : 2].targets.color.get();
    }

    CPlanarViews& owner;
    Entry& entry;
    ISceneRenderUser& user;
};

CPlanarViews::CPlanarViews(CRootSceneView& view) : view_(view) {}
CPlanarViews::~CPlanarViews() = default;

CPlanarViews::Entry& CPlanarViews::getEntry(uint32_t identifier) {
    for (const auto& entry : entries_)
        if (entry->identifier == identifier) return *entry;
    // An entry is made even if the scene has no such scene render yet, so that its users are known
    // when one is added.
    return *entries_.emplace_back(new Entry{identifier, findSceneRender(identifier)});
}

CSceneRender* CPlanarViews::findSceneRender(uint32_t identifier) const {
    const auto sceneRenders = view_.scene().sceneRenders();
    const auto found = std::ranges::find(sceneRenders, identifier, &CSceneRender::identifier);
    return found == sceneRenders.end() ? nullptr : *found;
}

ISceneRenderInst* CPlanarViews::createInstance(uint32_t identifier, uint32_t uses, ISceneRenderUser& user) {
    Entry& entry = getEntry(identifier);
    auto instance = std::make_unique<Instance>(*this, entry, user);
    // Each bit is a kind: 5, binary 101, enters the user for the first and the third.
    for (size_t i = 0; i < entry.uses.size(); ++i)
        if (uses >> i & 1) entry.uses[i].users.push_back(instance.get());
    // Must follow the entering of the user, since kinds without users get no textures.
    createTargets(entry);
    // From here on the instance lives until its `release`, which deletes it.
    return instance.release();
}

void CPlanarViews::releaseInstance(Instance& instance) {
    // Taken out beforehand, since the instance is deleted before the entry is looked at for the
    // last time.
    Entry& entry = instance.entry;
    for (Use& use : entry.uses) std::erase(use.users, &instance);
    delete &instance;
    const bool isUsed = std::ranges::any_of(entry.uses, [](const Use& use) { return !use.users.empty(); });
    // While the scene render exists, the entry stays even without users, and a later instance
    // finds its textures and views again.
    if (!isUsed && !entry.sceneRender)
        std::erase_if(entries_, [&](const auto& other) { return other.get() == &entry; });
}

// Those that are used and missing.
void CPlanarViews::createTargets(Entry& entry) {
    if (!entry.sceneRender) return;
    const D3DSURFACE_DESC surface = view_.describeSurface();
    if (!surface.Width) return;  // the device is lost
    RendererDevice& device = view_.scene().scenes().core();
    const D3DFORMAT hdrFormat =
        device.getProfile().variant() == CProfile::hdrFloat ? device.capabilities().hdrFormat : D3DFMT_UNKNOWN;
    for (size_t i = 0; i < entry.uses.size(); ++i) {
        Use& use = entry.uses[i];
        // What is there already stays, so this may be called at any time to fill gaps; whoever
        // wants new textures must drop the old ones first.
        if (use.users.empty() || use.targets.color) continue;
        const TextureSize size = {surface.Width, surface.Height};
        // An HDR format holds for all kinds. Without one, on a surface of 1920 x 1080, the plain
        // picture takes the size and format of the surface, while the bent ones get 2112 x 1188 in
        // A8R8G8B8.
        const D3DFORMAT format = hdrFormat ? hdrFormat : useKinds[i].isBent ? D3DFMT_A8R8G8B8 : surface.Format;
        use.targets = entry.sceneRender->createTargets(device, useKinds[i].isBent ? enlarge(size) : size, format,
                                                       hdrFormat != D3DFMT_UNKNOWN);
    }
}

// The scene's lists

void CPlanarViews::addSceneRender(CSceneRender& sceneRender) {
    for (const auto& entry : entries_)
        if (entry->identifier == sceneRender.identifier()) entry->sceneRender = &sceneRender;
    changeSceneRender(sceneRender);  // there may be targets for another one
}

void CPlanarViews::changeSceneRender(CSceneRender& sceneRender) {
    for (const auto& entry : entries_) {
        if (entry->sceneRender != &sceneRender) continue;
        // Emptied first, or `createTargets` would keep the old textures. The views stay.
        for (Use& use : entry->uses) use.targets = {};
        createTargets(*entry);
    }
}

void CPlanarViews::removeSceneRender(CSceneRender& sceneRender) {
    for (const auto& entry : entries_) {
        if (entry->sceneRender != &sceneRender) continue;
        for (Use& use : entry->uses) {
            use.targets = {};
            use.view.reset();
        }
        // It may have been a copy: nobody checks that identifiers differ.
        entry->sceneRender = findSceneRender(entry->identifier);
        createTargets(*entry);
    }
}

void CPlanarViews::addGeometry(CGeometryImpl& geometry) {
    // Kinds that have not been drawn yet have no view to tell.
    for (const auto& entry : entries_)
        for (const Use& use : entry->uses)
            if (use.view) use.view->addGeometry(geometry);
}

void CPlanarViews::removeGeometry(uint32_t index) {
    for (const auto& entry : entries_)
        for (const Use& use : entry->uses)
            if (use.view) use.view->removeGeometry(index);
}

void CPlanarViews::clear() {
    // Instances refer to their entries even in `release`, so all of them must be released before
    // this.
    entries_.clear();
}

void CPlanarViews::releaseTargets() {
    for (const auto& entry : entries_)
        for (Use& use : entry->uses) use.targets = {};
}

void CPlanarViews::restoreTargets() {
    // If the surface still has no width, nothing is made, and a later call has to try again.
    for (const auto& entry : entries_) createTargets(*entry);
}

// Frames

// What all who show the picture cover of the screen together. What is in the foreground is seen through a lens of its
// own.
std::optional<ScreenRect> CPlanarViews::findShownArea(const Use& use, const SceneFrame& frame) {
    std::optional<ScreenRect> shown;
    for (const Instance* instance : use.users) {
        if (!instance->user.isVisible()) continue;
        const CViewRenderInfo& camera = instance->user.getLayer() == IScene::foreground ? frame.foreground : frame.main;
        const auto area = projectObbScreenRect(camera.viewProjection, instance->user.getWorldBox());
        // The smallest rectangle around both: (0,0)-(10,10) and (20,5)-(30,8) give (0,0)-(30,10),
        // with the gap between them included.
        if (area) shown = shown ? ScreenRect{minimum(shown->min, area->min), maximum(shown->max, area->max)} : *area;
    }
    // Nothing is returned if no user is visible or none has an area, and clipping may leave
    // nothing either; `render` then skips the picture.
    return shown ? clipToScreen(*shown) : std::nullopt;
}

void CPlanarViews::render(SceneFrame& frame) {
    for (const auto& entry : entries_) {
        if (!entry->sceneRender) continue;
        for (size_t i = 0; i < entry->uses.size(); ++i) {
            Use& use = entry->uses[i];
            const auto area = findShownArea(use, frame);
            if (!area || !use.targets.color) continue;
            // Made only when there is both an area to show and a texture to draw to, so a kind
            // that is never seen gets no view.
            if (!use.view) use.view = std::make_unique<CSRView>(view_, useKinds[i]);
            use.view->render(frame, *entry->sceneRender, use.targets, *area);
        }
    }
}

}  // namespace renderer
