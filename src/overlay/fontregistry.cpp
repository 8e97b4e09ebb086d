/*
 * Shares fonts by key, so that asking twice for the same one gives the same object with one more
 * reference. The maps hold plain pointers and keep no font alive, so remove has to be called
 * before a font is gone, or a later request would get a dead pointer. Fonts may outlive the
 * registry.
 */
#include "overlay/fontregistry.h"

namespace renderer {

namespace {

template <typename Key, typename Font>
Font* share(CFontRegistry& registry, std::map<Key, Font*>& fonts, const Key& key) {
    if (const auto known = fonts.find(key); known != fonts.end()) {
        known->second->addReference();
        return known->second;
    }
    // Owned here until the entry is made, so an exception frees the font.
    auto font = std::make_unique<Font>(registry, key);
    fonts.emplace(key, font.get());
    return font.release();
}

}  // namespace

CFontRegistry::~CFontRegistry() {
    // A font must not call remove from detach, since that would erase from the map being walked.
    for (const auto& [name, font] : bitmapFonts_) font->detach();
    for (const auto& [key, font] : windowsFonts_) font->detach();
}

CBitmapFont* CFontRegistry::loadBitmapFont(const WText& name) {
    return share(*this, bitmapFonts_, name);
}

CWindowsFont* CFontRegistry::createWindowsFont(const std::string& face, uint32_t size, bool bold, bool italic) {
    return share(*this, windowsFonts_, WindowsFontKey{face, size, bold, italic});
}

// Searched by address, as the caller has the font and not its key.
void CFontRegistry::remove(CBitmapFont& font) {
    std::erase_if(bitmapFonts_, [&](const auto& entry) { return entry.second == &font; });
}

void CFontRegistry::remove(CWindowsFont& font) {
    std::erase_if(windowsFonts_, [&](const auto& entry) { return entry.second == &font; });
}

}  // namespace renderer
