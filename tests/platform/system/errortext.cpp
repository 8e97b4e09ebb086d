/*
 * Checks error texts: known codes give their name or description, 0 still has a description, and
 * an unknown code's name is null.
 */
#include <d3dx9.h>
#include <gtest/gtest.h>

TEST(ErrorText, KnowsTheCodesThatHostsAreShown) {
    EXPECT_STREQ(DXGetErrorString9A(D3DERR_DEVICELOST), "D3DERR_DEVICELOST");
    EXPECT_STREQ(DXGetErrorDescription9A(D3DERR_OUTOFVIDEOMEMORY), "Out of video memory");
    EXPECT_NE(DXGetErrorDescription9A(0), nullptr) << "start-up failures without a Direct3D result show code 0";
    EXPECT_EQ(DXGetErrorString9A(hresult(0x81234567)), nullptr);
}
