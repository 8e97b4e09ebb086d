#pragma once

#include "image/png.h"

#include <d3d9.h>
#include <gtest/gtest.h>

#include <functional>

// Tests of what people see. A test draws into a small target, takes its pixels and compares them:
//
//     const Picture picture = takePicture(target);
//     EXPECT_EQ(colorAt(picture, 3, 2), 0xFFFF0000);
//     EXPECT_TRUE(matches(picture, computePicture(16, 16, [](int x, int y) { return D3DCOLOR(...); })));
//     EXPECT_TRUE(matchesStored(picture, "water", {.difference = 3}));
//
// After a failed comparison the build's folder pictures/ holds the picture, what was expected and the difference, all
// named after the test.

using image::Picture;

// The pixels of a surface of 8 bits a channel: a render target with one sample a pixel, or one that can be locked.
Picture takePicture(IDirect3DSurface9* surface);
Picture takePicture(IDirect3DTexture9* texture, UINT level = 0);

Picture computePicture(uint32_t width, uint32_t height, const std::function<D3DCOLOR(int x, int y)>& color);

D3DCOLOR colorAt(const Picture& picture, uint32_t x, uint32_t y);

// How far a picture may be from the expected one. The default is equality.
struct Tolerance {
    int difference = 0;  // in each channel, of 255
    double outliers =
        0;  // the share of the pixels that may differ by more, for edges that drivers draw in their own way
};

testing::AssertionResult matches(const Picture& picture, const Picture& expected, Tolerance tolerance = {});

// Compares with tests/data/pictures/NAME.png. To store a new one, look at the picture that the failed test left, and
// copy it there.
testing::AssertionResult matchesStored(const Picture& picture, const std::string& name, Tolerance tolerance = {});
