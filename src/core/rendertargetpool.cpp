#include "core/rendertargetpool.h"

#include "core/rendertargetatlas.h"

#include <algorithm>
#include <bit>

namespace renderer {

// The shared textures

bool CRTManager::useTexture(D3DFORMAT format, uint32_t index) {
    if (index >= textureCount(format)) {
        Texture texture = createTexture(format);
        if (!texture.color || !texture.depth) return false;
        // A recovery in the middle of the creation may have made this texture, or ended all that stood before it, and
        // who asked for it with them.
        const size_t count = textureCount(format);
        if (index > count) return false;
        if (index == count) textures_[format].push_back({std::move(texture), 0});
    }
    ++textures_[format][index].uses;
    return true;
}

CRTManager::Texture CRTManager::createTexture(D3DFORMAT format) {
    Texture texture;
    device_.createTexture(RendererDevice::Recovery::retry, {"rtmanager", 49},
                          {textureEdge, textureEdge, format, D3DUSAGE_RENDERTARGET, D3DPOOL_DEFAULT}, texture.color);
    const D3DFORMAT depthFormat = device_.findDepthFormat(format, false);
    device_.createWithRecovery(RendererDevice::Recovery::retry, {"rtmanager", 50}, [&] {
        return device_.device()->CreateDepthStencilSurface(textureEdge, textureEdge, depthFormat, D3DMULTISAMPLE_NONE,
                                                           0, TRUE, texture.depth.put(), nullptr);
    });
    return texture;
}

void CRTManager::releaseTexture(D3DFORMAT format, uint32_t index) {
    std::vector<Record>& records = textures_.at(format);
    --records.at(index).uses;
    while (!records.empty() && records.back().uses == 0) records.pop_back();
    if (records.empty()) textures_.erase(format);
}

size_t CRTManager::textureCount(D3DFORMAT format) const {
    const auto found = textures_.find(format);
    return found == textures_.end() ? 0 : found->second.size();
}

// One user's share of them: atlases, each on a texture of its own. The atlases of layer i of all targets stand in row
// i.
class CRTManagerPool {
public:
    CRTManagerPool(CRTManager& manager, D3DFORMAT format) : manager_(manager), format_(format) {}
    ~CRTManagerPool() {
        while (textureCount_) manager_.releaseTexture(format_, --textureCount_);
    }

    // Makes the textures exist that a new target will need, as far as the atlases have no room for it. Video memory may
    // run out on the way, and the recovery may take all other targets away: so this comes before anything is placed,
    // and is void once `ended` is set. False when nothing can be placed.
    bool reserve(const AtlasRequest& request, uint32_t layerCount, const bool& ended);

    void place(CPooledTarget& target, const AtlasRequest& request);
    void remove(CPooledTarget& target);

private:
    struct Atlas {
        uint32_t texture;
        RenderTargetAtlas squares;
    };
    using Row = std::vector<std::unique_ptr<Atlas>>;

    void removeAtlas(size_t row, Atlas& atlas);
    void setLayer(CPooledTarget& target, size_t row, const Atlas& atlas, const RenderTargetAtlas::Place& place);

    CRTManager& manager_;
    D3DFORMAT format_;
    std::vector<Row> rows_;
    uint32_t textureCount_ = 0;  // textures 0 to this are used, each by one atlas
};

bool CRTManagerPool::reserve(const AtlasRequest& request, uint32_t layerCount, const bool& ended) {
    const auto hasRoom = [&](size_t row) {
        return row < rows_.size() &&
               std::ranges::any_of(rows_[row], [&](const auto& atlas) { return atlas->squares.hasRoom(request); });
    };
    uint32_t needed = 0;
    for (size_t row = 0; row < layerCount; ++row) needed += !hasRoom(row);

    const uint32_t first = textureCount_;
    for (uint32_t i = 0; i < needed; ++i) {
        const bool made = manager_.useTexture(format_, first + i);
        if (made && !ended) continue;
        for (uint32_t used = i + made; used-- > 0;) manager_.releaseTexture(format_, first + used);
        return false;
    }
    return true;
}

void CRTManagerPool::place(CPooledTarget& target, const AtlasRequest& request) {
    if (rows_.size() < target.layers_.size()) rows_.resize(target.layers_.size());
    for (size_t row = 0; row < target.layers_.size(); ++row) {
        const RenderTargetAtlas::User user{&target, row};
        Atlas* atlas = nullptr;
        std::optional<RenderTargetAtlas::Place> place;
        // A strip beside others of its size in any atlas comes before a square of its own.
        for (const auto attempt : {&RenderTargetAtlas::addStrip, &RenderTargetAtlas::addSquare}) {
            for (size_t i = 0; i < rows_[row].size() && !place; ++i) {
                atlas = rows_[row][i].get();
                place = (atlas->squares.*attempt)(request, user);
            }
        }
        if (!place) {
            atlas = rows_[row].emplace_back(std::make_unique<Atlas>(Atlas{textureCount_++, {}})).get();
            place = atlas->squares.addSquare(request, user);
        }
        setLayer(target, row, *atlas, *place);
    }
}

void CRTManagerPool::setLayer(CPooledTarget& target, size_t row, const Atlas& atlas,
                              const RenderTargetAtlas::Place& place) {
    const auto x = static_cast<LONG>(place.x), y = static_cast<LONG>(place.y);
    target.layers_[row] = {manager_.getTexture(format_, atlas.texture),
                           {x, y, x + static_cast<LONG>(target.width_), y + static_cast<LONG>(target.height_)}};
}

void CRTManagerPool::remove(CPooledTarget& target) {
    for (size_t row = target.layers_.size(); row-- > 0;) {
        const auto owner = std::ranges::find_if(rows_[row], [&](const auto& atlas) {
            return atlas->squares.contains({&target, row});
        });
        if (owner == rows_[row].end()) continue;
        // The strips behind it move up.
        (*owner)->squares.remove({&target, row}, [](const RenderTargetAtlas::User& user, int32_t dx, int32_t dy) {
            RECT& rect = user.target->layers_[user.layer].rect;
            rect = {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy};
        });
        if ((*owner)->squares.empty()) removeAtlas(row, **owner);
    }
}

// The atlas on the last texture takes over the one that becomes free, so that the textures stay without gaps.
void CRTManagerPool::removeAtlas(size_t row, Atlas& atlas) {
    const uint32_t freed = atlas.texture;
    std::erase_if(rows_[row], [&](const auto& entry) { return entry.get() == &atlas; });
    const uint32_t last = --textureCount_;
    if (freed != last) {
        for (size_t other = 0; other < rows_.size(); ++other)
            for (const auto& moved : rows_[other]) {
                if (moved->texture != last) continue;
                moved->texture = freed;
                moved->squares.forEachUser([&](const RenderTargetAtlas::User& user) {
                    user.target->layers_[user.layer].texture = manager_.getTexture(format_, freed);
                });
            }
    }
    manager_.releaseTexture(format_, last);
    while (!rows_.empty() && rows_.back().empty()) rows_.pop_back();
}

// Targets

CPooledTarget::CPooledTarget(CRTManagerPool& pool, uint32_t width, uint32_t height, uint32_t layerCount)
    : pool_(pool), width_(width), height_(height), layers_(layerCount) {}

CPooledTarget::~CPooledTarget() {
    pool_.remove(*this);
}

void CPooledTarget::setUsedSize(uint32_t width, uint32_t height) {
    for (Layer& layer : layers_) {
        layer.rect.right = layer.rect.left + static_cast<LONG>(width);
        layer.rect.bottom = layer.rect.top + static_cast<LONG>(height);
    }
}

// Caches

CRTTargetCache::CRTTargetCache(CRTManager& manager, D3DFORMAT format, uint32_t layerCount)
    : layerCount_(layerCount), contents_(std::make_shared<Contents>()) {
    contents_->pool = std::make_unique<CRTManagerPool>(manager, format);
}

CRTTargetCache::~CRTTargetCache() {
    contents_->ended = true;
    contents_->sizes.clear();
}

CPooledTarget* CRTTargetCache::acquire(uint32_t width, uint32_t height) {
    if (std::max(width, height) > CRTManager::textureEdge || std::min(width, height) == 0) return nullptr;
    const std::shared_ptr<Contents> contents = contents_;
    const std::pair key(std::bit_ceil(width), std::bit_ceil(height));
    const auto found = contents->sizes.find(key);
    if (found == contents->sizes.end() || found->second.used == found->second.targets.size()) {
        const AtlasRequest request(key.first, key.second);
        const uint32_t layerCount = layerCount_;
        if (!contents->pool->reserve(request, layerCount, contents->ended)) return nullptr;
        auto target = std::make_unique<CPooledTarget>(*contents->pool, key.first, key.second, layerCount);
        contents->pool->place(*target, request);
        contents->sizes[key].targets.push_back(std::move(target));
    }
    Size& size = contents->sizes[key];
    CPooledTarget* target = size.targets[size.used++].get();
    target->setUsedSize(width, height);
    return target;
}

void CRTTargetCache::resetUse() {
    for (auto& [key, size] : contents_->sizes) size.used = 0;
}

void CRTTargetCache::trim() {
    for (auto& [key, size] : contents_->sizes) size.targets.resize(size.used);
    std::erase_if(contents_->sizes, [](const auto& entry) { return entry.second.targets.empty(); });
}

}  // namespace renderer
