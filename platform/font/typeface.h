#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace font {

// A length along a line of text, in 64ths of a pixel.
using Fine = int32_t;

struct Character {
    uint32_t number;  // counts the characters of a typeface
    uint32_t face;    // of the typeface's fonts, the one that has it
    uint32_t glyph;   // its number there
    Fine advance;
    bool visible;
};

// Coverage from 0 to 255, row by row from the top. `left` and `top` lead from the pen on the baseline to its corner; up
// is positive. Valid until the next one is made.
struct Bitmap {
    int left, top;
    uint32_t width, height;
    int pitch;
    const uint8_t* coverage;
};

// Whether the system has a family of this name, in whatever letter case.
bool isInstalled(const std::string& family);

// A font of the system at one size, with all others standing in for the characters that it lacks.
class Typeface {
public:
    // A family that the system does not have is replaced by the most similar one. The height is that of a line, ascent
    // and descent together. Throws std::runtime_error when no font can be read.
    Typeface(const std::string& family, int height, unsigned weight, bool italic);
    ~Typeface();

    int height() const { return height_; }
    int ascent() const { return ascent_; }

    const Character& character(char32_t code);

    // What the pen moves in addition between the two.
    Fine kerning(const Character& left, const Character& right);

    // Glyphs stand at quarters of a pixel, so that the spaces between them are even; `quarter` is 0 to 3.
    Bitmap rasterize(const Character& character, unsigned quarter);

private:
    struct Face;
    struct Fonts;

    Face* openFace(size_t number);
    Character findCharacter(char32_t code);

    int height_;
    int ascent_ = 0;
    Fine emSize_ = 0;
    std::unique_ptr<Fonts> fonts_;  // the system's, the most fitting first
    uint32_t first_ = 0;            // the first of them that can be read
    std::unordered_map<char32_t, Character> characters_;
};

}  // namespace font
