#pragma once

#include "norvane/texturebuilder.h"

// How leaves and the like are cut out of their picture.
struct CutOut {
    uint32_t alpha;         // nothing is drawn below
    uint32_t smallest = 1;  // levels with a shorter edge stay as they are
    // Keeps the gaps between leaves open, also where they are narrower than a texel: without it, crowns are made of
    // discs when one sees them from afar.
    float sharpness = 0;
};

// Moves the alpha of each level so that it shows as much as the first one covers. Plain mipmaps lose what is thin:
// meadows and trees would get bald in the distance.
void cutOut(renderer::ITBImage& image, const CutOut& form);
