#pragma once

#include "norvane/texturebuilder.h"

// For leaves and all else that is cut out of its picture where the alpha is below `cutAlpha`. Moves the alpha of each
// level so that it shows as much as the first one covers. Plain mipmaps lose what is thin: meadows and trees would get
// bald in the distance. Levels with an edge below `smallest` stay as they are.
void cutOut(renderer::ITBImage& image, uint32_t cutAlpha, uint32_t smallest = 1);
