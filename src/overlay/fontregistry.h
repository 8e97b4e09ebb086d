#pragma once

#include "overlay/bitmapfont.h"
#include "overlay/windowsfont.h"

#include <map>

namespace renderer {

// Shares fonts: whoever asks for one that somebody has already gets the same object. The fonts belong to the host and
// leave the registry with their last release; those that outlive it draw nothing any more.
class CFontRegistry {
public:
    explicit CFontRegistry(CTextureManager& textures) : textures_(textures) {}
    ~CFontRegistry();
    CFontRegistry(const CFontRegistry&) = delete;
    CFontRegistry& operator=(const CFontRegistry&) = delete;

    // From the folder "font/". Throws std::exception when the file is missing or damaged.
    CBitmapFont* loadBitmapFont(const WText& name);
    // Throws CWindowsFont::InitError.
    CWindowsFont* createWindowsFont(const std::string& face, uint32_t size, bool bold, bool italic);

    void remove(CBitmapFont& font);
    void remove(CWindowsFont& font);

    CTextureManager& textures() const { return textures_; }

private:
    CTextureManager& textures_;
    std::map<WText, CBitmapFont*> bitmapFonts_;
    std::map<WindowsFontKey, CWindowsFont*> windowsFonts_;
};

}  // namespace renderer
