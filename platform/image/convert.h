#pragma once

#include "image/image.h"

namespace image {

// Copies texels between rectangles of equal size, from any format to any other. Equal formats are copied as they are;
// between others each texel becomes the nearest value that the new format has, without dithering. A luminance is made
// of red, green and blue as the eye weighs them.
void convert(const Texels& source, const Texels& destination);

// The whole image in another format.
Image converted(const Image& image, const PixelFormat& format);

// How bright a colour looks.
constexpr float luminance(float red, float green, float blue) {
    return red * 0.2125f + green * 0.7154f + blue * 0.0721f;
}

}  // namespace image
