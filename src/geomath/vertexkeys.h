#pragma once

#include "norvane/base.h"

#include <vector>

// What tells the vertices of a mesh apart.
struct VertexKey {
    uint32_t position = 0;  // index
    CVector2 texCoord;
};

// The index of the first key with the same position and nearly the same texture coordinates, if need be of a new one.
uint32_t findOrAddVertexIndex(const VertexKey& key, std::vector<VertexKey>& keys);
