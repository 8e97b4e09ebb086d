/*
 * Collects draws and issues them grouped by shaders, textures and states, so that a group need not
 * set again what it shares with the one before. RenderKeys gives equal settings one shared key,
 * which holds a small number for its group on each level. When an item is added, the queue turns
 * these numbers into places in its own arrays and sums up positions there. Rendering orders groups
 * and items from near to far, sets the device and calls the items back. Items stay until clear, so
 * a queue can be rendered again for another eye.
 */
#include "effects/renderqueue.h"

#include "core/core.h"
#include "core/scopedrenderstate.h"
#include "effects/distanceorder.h"
#include "shaders/effectscache.h"

#include <system.h>

#include <algorithm>
#include <map>
#include <utility>

namespace renderer {

namespace {

// Draws are grouped by what the device is set to. Each level divides the groups of the one before.
enum Level : uint32_t { vertexShaders, pixelShaders, textureSets, stateSets, levelCount };

// What a group is set to, in the order of the levels; null behind its own level.
using GroupSettings = std::array<const void*, 7>;
// How many leading settings tell the groups of a level apart: for texture sets 6, which are two
// shaders and four textures. It has to match the order in settingsOf.
constexpr std::array<size_t, levelCount> settingsOfLevel = {1, 2, 6, 7};

GroupSettings settingsOf(const RenderKeyDesc& desc) {
    const auto& textures = desc.textures;
    return {desc.vertexShader.get(), desc.pixelShader.get(), textures[0].get(), textures[1].get(),
            textures[2].get(),       textures[3].get(),      desc.states.get()};
}

// With the later settings blanked, keys that differ only there fall into the same group. For
// pixelShaders the first two stay and the other five become null.
GroupSettings settingsUpTo(Level level, GroupSettings settings) {
    std::fill(settings.begin() + settingsOfLevel[level], settings.end(), nullptr);
    return settings;
}

// Gives each group of a level a small number, so that queues find it in an array. Numbers that no key needs any more
// are given again.
class GroupNumbers {
public:
    // Counts one more key for the group. Each call needs one giveBack with the same settings, or
    // the number stays taken.
    uint32_t take(const GroupSettings& settings) {
        const auto [found, isNew] = groups_.try_emplace(settings);
        Group& group = found->second;
        if (isNew) group.number = takeNumber();
        ++group.keys;
        return group.number;
    }
    // The settings must have been taken before, as the lookup is not checked. The number goes to
    // the front of the free list when its last key leaves: after 5 and then 3 are freed, 3 is
    // given next, then 5.
    void giveBack(const GroupSettings& settings) {
        const auto found = groups_.find(settings);
        if (--found->second.keys) return;
        nextFree_[found->second.number] = std::exchange(firstFree_, found->second.number);
        groups_.erase(found);
    }

private:
    struct Group {
        uint32_t number = 0;
        uint32_t keys = 0;
    };
    static constexpr uint32_t none = 0xFFFFFFFF;

    // Prefers a freed number to a new one. This keeps the numbers small, and with them the arrays
    // that queues index by number.
    uint32_t takeNumber() {
        if (firstFree_ != none) return std::exchange(firstFree_, nextFree_[firstFree_]);
        nextFree_.push_back(none);
        return static_cast<uint32_t>(nextFree_.size() - 1);
    }

    std::map<GroupSettings, Group> groups_;
    std::vector<uint32_t> nextFree_;  // a list through the numbers that are free
    uint32_t firstFree_ = none;
};

}  // namespace

// Keys share ownership of the tables, so a key that outlives its RenderKeys can still give its
// numbers back. The map holds weak pointers and keeps no key alive.
struct RenderKeys::Tables {
    std::array<GroupNumbers, levelCount> numbers;
    std::map<GroupSettings, std::weak_ptr<const RenderKey>> keys;
};

// Holds a group number on each level from construction to destruction, so no other settings get
// that number while the key lives.
class RenderKey {
public:
    RenderKey(std::shared_ptr<RenderKeys::Tables> tables, const RenderKeyDesc& desc)
        : desc(desc), tables_(std::move(tables)), settings_(settingsOf(desc)) {
        for (uint32_t level = 0; level < levelCount; ++level)
            groups[level] = tables_->numbers[level].take(settingsUpTo(Level(level), settings_));
    }
    ~RenderKey() {
        for (uint32_t level = 0; level < levelCount; ++level)
            tables_->numbers[level].giveBack(settingsUpTo(Level(level), settings_));
        // One that has lost its textures may have a successor.
        const auto entry = tables_->keys.find(settings_);
        // The weak pointer to this key has expired by now, while that of a living successor has
        // not, so only an entry without a living key is erased.
        if (entry != tables_->keys.end() && entry->second.expired()) tables_->keys.erase(entry);
    }
    // A copy would give back numbers that were taken once.
    RenderKey(const RenderKey&) = delete;
    RenderKey& operator=(const RenderKey&) = delete;

    // Mutable because discard empties the textures of keys that others hold as const.
    mutable RenderKeyDesc desc;               // without textures once the device was lost
    std::array<uint32_t, levelCount> groups;  // their numbers

private:
    std::shared_ptr<RenderKeys::Tables> tables_;
    // Kept apart from desc, since the numbers must be given back under the settings they were
    // taken with, even after the textures are gone. The pointers are only compared.
    const GroupSettings settings_;
};

RenderKeys::RenderKeys(RendererDevice& device) : tables_(std::make_shared<Tables>()), registration_(device, this) {}

RenderKeyPtr RenderKeys::get(const RenderKeyDesc& desc) {
    // For new settings this adds an empty entry, on which lock fails, and the key made below fills
    // it.
    std::weak_ptr<const RenderKey>& known = tables_->keys[settingsOf(desc)];
    if (RenderKeyPtr key = known.lock()) return key;
    const auto key = std::make_shared<const RenderKey>(tables_, desc);
    known = key;
    return key;
}

// Exchanges the caller's pointer and leaves the old key as it is, because other holders may share
// it. Equal textures return early without a lookup.
void RenderKeys::setTextures(RenderKeyPtr& key, const Textures& textures) {
    const auto get = [](const ComPtr<IDirect3DBaseTexture9>& texture) { return texture.get(); };
    if (std::ranges::equal(key->desc.textures, textures, {}, get)) return;
    RenderKeyDesc desc = key->desc;
    std::ranges::transform(textures, desc.textures.begin(), [](auto* texture) { return ComPtr(texture); });
    key = this->get(desc);
}

void RenderKeys::discard() {
    for (const auto& [settings, known] : tables_->keys)
        if (const RenderKeyPtr key = known.lock()) key->desc.textures = {};
    // Keys still held elsewhere no longer match their entries, so later lookups have to make new
    // ones.
    tables_->keys.clear();
}

// The queue

struct CRenderQueueSimple::State {
    // The pointers are not owned: chunk, callback and data have to live until the queue is cleared
    // or no longer rendered.
    struct Item {
        CVector3 position;
        uint32_t group;  // its place in the last level
        IRenderChunkView* chunk;
        IRenderNormalCallback* callback;
        const void* data;
    };
    struct Group {
        uint32_t number;     // that keys know it by
        uint32_t parent;     // its place in the level before
        uint32_t items = 0;  // of this group, and the sum of their positions
        CVector3 positions = {};
        uint32_t end = 0;  // of its items in the order of drawing
    };
    struct GroupLevel {
        std::vector<Group> groups;
        std::vector<uint32_t> places;  // by number; `nowhere` for groups that the queue does not have
    };
    // The groups that lead to one of the last level, each with its distance.
    using Path = std::array<DistanceEntry, levelCount>;
    static constexpr uint32_t nowhere = 0xFFFFFFFF;

    explicit State(Core& core) : core(core) {}

    // Makes the group with the first item that needs it.
    uint32_t placeOf(const RenderKey& key, uint32_t level);
    void sort(const CVector3& eye);
    void sumUpGroups();
    void sortGroups(const CVector3& eye);
    void sortItems(const CVector3& eye);
    void setDevice(const RenderKeyDesc& desc, uint32_t firstLevel);
    void drawGroup(const Group& group, CViewRenderInfo& view, SCENE_RENDER_STAT* statistics);

    Core& core;
    std::vector<Item> items;
    std::array<GroupLevel, levelCount> levels;
    // Parallel to those groups. Holding the keys also keeps their numbers from going to other
    // settings while `places` refers to them.
    std::vector<RenderKeyPtr> keys;  // of the last level's groups

    // The order of drawing
    std::vector<Path> paths;
    std::vector<Item> sorted;  // group by group
    std::vector<DistanceEntry> distances, scratch;
};

// A new group first finds or makes its parent, down to level 0, where the parent is unused. The
// recursion touches only lower levels, so the references to this one stay valid.
uint32_t CRenderQueueSimple::State::placeOf(const RenderKey& key, uint32_t level) {
    auto& [groups, places] = levels[level];
    const uint32_t number = key.groups[level];
    // Number 5 with three places makes it six, the new ones `nowhere`.
    if (number >= places.size()) places.resize(number + 1, nowhere);
    if (places[number] == nowhere) {
        groups.push_back({number, level ? placeOf(key, level - 1) : 0});
        places[number] = static_cast<uint32_t>(groups.size() - 1);
    }
    return places[number];
}

// The order matters: distances of groups need the sums, and the items are laid out along the
// sorted paths.
void CRenderQueueSimple::State::sort(const CVector3& eye) {
    sumUpGroups();
    sortGroups(eye);
    sortItems(eye);
}

// Adding an item counts it on the last level only. The sums go from there towards the first level,
// so parents are complete before they are added to their own. They are reset first, or a second
// render would count items twice.
void CRenderQueueSimple::State::sumUpGroups() {
    for (uint32_t level = stateSets; level > 0; --level) {
        std::vector<Group>& parents = levels[level - 1].groups;
        for (Group& parent : parents) parent.items = 0, parent.positions = {};
        for (const Group& group : levels[level].groups) {
            parents[group.parent].items += group.items;
            parents[group.parent].positions += group.positions;
        }
    }
}

void CRenderQueueSimple::State::sortGroups(const CVector3& eye) {
    paths.resize(keys.size());
    for (uint32_t i = 0; i < paths.size(); ++i) {
        uint32_t place = i;
        for (uint32_t level = levelCount; level-- > 0;) {
            const Group& group = levels[level].groups[place];
            // The middle of the group's items. No group is without items here, since addItem makes
            // a group and counts its item together. A sum of (6, 0, 0) over two items gives (3, 0,
            // 0), and from an eye at (1, 0, 0) the squared distance 4.
            const CVector3 way = group.positions / static_cast<float>(group.items) - eye;
            paths[i][level] = distanceEntry(dot(way, way), place);
            place = group.parent;
        }
    }
    // Paths compare from the first level on, so distances on a later level decide only between
    // groups that are equal before it.
    std::ranges::sort(paths);
}

void CRenderQueueSimple::State::sortItems(const CVector3& eye) {
    std::vector<Group>& groups = levels[stateSets].groups;
    uint32_t end = 0;
    // For now `end` is where a group starts: groups of 2 and 3 items get 0 and 2.
    for (const Path& path : paths) {
        Group& group = groups[numberOf(path[stateSets])];
        group.end = end;
        end += group.items;
    }
    // All at once, then group by group: cheaper than to sort each group, and the order stays.
    distances.resize(items.size());
    for (uint32_t i = 0; i < items.size(); ++i) {
        const CVector3 way = items[i].position - eye;
        distances[i] = distanceEntry(dot(way, way), i);
    }
    sortByDistance(distances, scratch);
    sorted.resize(items.size());
    for (const DistanceEntry entry : distances) {
        const Item& item = items[numberOf(entry)];
        // Each write moves `end` on, so that it finishes behind the group's last item, at 2 and 5
        // in that case, as drawGroup expects.
        sorted[groups[item.group].end++] = item;
    }
}

// Sets the given level and those behind it: 2 leaves both shaders and sets the textures. The
// states are left to render, which holds them for one group.
void CRenderQueueSimple::State::setDevice(const RenderKeyDesc& desc, uint32_t firstLevel) {
    IDirect3DDevice9& device = *core.device();
    if (firstLevel <= vertexShaders) device.SetVertexShader(desc.vertexShader.get());
    if (firstLevel <= pixelShaders) device.SetPixelShader(desc.pixelShader.get());
    if (firstLevel <= textureSets) {
        for (DWORD stage = 0; stage < desc.textures.size(); ++stage)
            device.SetTexture(stage, desc.textures[stage].get());
    }
}

void CRenderQueueSimple::State::drawGroup(const Group& group, CViewRenderInfo& view, SCENE_RENDER_STAT* statistics) {
    // An end of 5 with 3 items covers 2 to 4.
    const std::span<const Item> items = std::span(sorted).subspan(group.end - group.items, group.items);
    for (size_t i = 0; i < items.size(); ++i) {
        // Things lie anywhere in memory. The next one's come while the driver draws.
        if (i + 1 < items.size()) {
            platform::prefetch(items[i + 1].chunk);
            platform::prefetch(items[i + 1].data);
        }
        items[i].callback->draw(*items[i].chunk, view, items[i].data, statistics);
    }
    if (!statistics) return;
    ++statistics->stateGroups;
    statistics->items += group.items;
}

CRenderQueueSimple::CRenderQueueSimple(Core& core) : state_(std::make_unique<State>(core)) {}
// Defaulted here, where State is complete, as its unique_ptr needs for deletion.
CRenderQueueSimple::CRenderQueueSimple(CRenderQueueSimple&&) noexcept = default;
CRenderQueueSimple::~CRenderQueueSimple() = default;

void CRenderQueueSimple::addItem(const RenderKeyPtr& key, const CVector3& position, IRenderChunkView& chunk,
                                 IRenderNormalCallback& callback, const void* data) {
    const uint32_t place = state_->placeOf(*key, stateSets);
    // A place just behind the last key means that the group is new, so its key lands at the same
    // index.
    if (place == state_->keys.size()) state_->keys.push_back(key);
    state_->items.push_back({position, place, &chunk, &callback, data});
    State::Group& group = state_->levels[stateSets].groups[place];
    ++group.items;
    group.positions += position;
}

bool CRenderQueueSimple::isEmpty() const {
    return state_->items.empty();
}

void CRenderQueueSimple::render(CViewRenderInfo& view, SCENE_RENDER_STAT* statistics) {
    if (isEmpty()) return;
    state_->sort(view.eye());

    const State::Path* previous = nullptr;
    for (const State::Path& path : state_->paths) {
        const uint32_t place = numberOf(path[stateSets]);
        const RenderKeyDesc& desc = state_->keys[place]->desc;
        // The first group differs from level 0 on and sets everything. Later ones rely on the
        // callbacks having left the shared shaders and textures in place.
        const auto firstChange = previous ? std::ranges::mismatch(path, *previous).in1 - path.begin() : 0;
        state_->setDevice(desc, static_cast<uint32_t>(firstChange));
        const ScopedEffectStates states(desc.states.get());
        state_->drawGroup(state_->levels[stateSets].groups[place], view, statistics);
        previous = &path;
    }
}

void CRenderQueueSimple::clear() {
    for (auto& [groups, places] : state_->levels) {
        // Only the places in use are reset, which needs the groups' numbers and so comes before
        // they are cleared. A place left over could lead a number given out again to a group that
        // is gone.
        for (const State::Group& group : groups) places[group.number] = State::nowhere;
        groups.clear();
    }
    state_->items.clear();
    state_->keys.clear();
}

void CRenderQueueSimple2::render(CViewRenderInfo& view, SCENE_RENDER_STAT* statistics) {
    main_.render(view, statistics);
    if (alphaTested_.isEmpty()) return;
    // Lasts to the end of the function, so it covers the second queue but not the main one.
    const ScopedAlphaTest test(*core_.device());
    alphaTested_.render(view, statistics);
}

void CRenderQueueSimple2::clear() {
    main_.clear();
    alphaTested_.clear();
}

}  // namespace renderer
