#pragma once

#include <d3d9.h>

#include <vector>

namespace device {

// Of every display here.
constexpr D3DFORMAT displayFormat = D3DFMT_X8R8G8B8;

struct DisplayModes {
    std::vector<D3DDISPLAYMODE> all;  // by size, then by refresh rate, without doubles
    D3DDISPLAYMODE current;
};

// Those of the X display; without one a list of usual ones.
DisplayModes findDisplayModes();

}  // namespace device
