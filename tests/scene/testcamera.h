#pragma once

#include "scene/camera.h"

// A camera without a view; it counts its changes.
class TestCamera final : public renderer::CCamera {
public:
    explicit TestCamera(float aspect = 4.0f / 3) : CCamera(aspect) {}
    int changes = 0;

private:
    void onChanged() override { ++changes; }
};
