#pragma once

#include "core/rendererdevice.h"
#include "norvane/font.h"

#include <d3dx9.h>

#include <optional>

namespace renderer {

class CFontRegistry;

struct WindowsFontKey {
    std::string face;
    uint32_t size;
    bool bold, italic;

    // Letter case does not count in the names of faces.
    bool operator<(const WindowsFontKey& other) const;
};

// A font of the operating system. It has every character: what it lacks comes from other fonts.
class CWindowsFont final : public IFont, public IDiscardable {
public:
    struct InitError : std::exception {};

    // Throws InitError.
    CWindowsFont(CFontRegistry& registry, const WindowsFontKey& key);

    void* query(uint32_t wanted) override;
    void release() override;
    void addReference() { ++references_; }
    // The renderer ends: from now on the font draws and measures nothing.
    void detach();

    int32_t getLineHeight() override;
    bool hasCharacter(WChar) override { return true; }
    void getTextExtent(TextSize* size, const WChar* text) override;
    uint32_t fitCharacters(int32_t width, const WChar* text) override;
    void drawTextInRect(uint32_t, uint32_t, const WChar* text, const Rect& rect, const ColorRGBA& color) override;
    void drawText(int32_t x, int32_t y, const WChar* text, Rect* drawn, const ColorRGBA& color) override;

    void discard() override { font_->OnLostDevice(); }
    void restore() override { font_->OnResetDevice(); }

private:
    CFontRegistry* registry_;
    int32_t references_ = 1;
    ComPtr<ID3DXFont> font_;
    std::optional<DiscardableRegistration> registration_;
};

}  // namespace renderer
