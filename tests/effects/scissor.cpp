#include "effects/scissor.h"

#include "queuekit.h"

#include <gtest/gtest.h>

using namespace renderer;

// The near plane of a mirror's picture is the mirror, and much of what lies before that may lie behind the eye.
TEST(Scissor, HoldsWhatReachesBehindTheEyeOfAMirror) {
    QueueKit::Scene scene;
    const CMatrix4 open = setPerspectiveFov(1, 1, 0.1f, 100);
    CMatrix4 cut = open;
    applyObliqueClipPlane(cut, {{0, 1, 0}, -1});  // water, a unit above an eye that looks along it
    CViewRenderInfo view(scene, CMatrix(), cut, {}, 64, 64);
    view.openViewProjection = open;
    const auto seen = findSeenRectangle({{0, 4, 20}, {1, 2, 30}}, view);
    ASSERT_TRUE(seen);
    EXPECT_LT(seen->min.x, -1);
    EXPECT_GT(seen->max.x, 1);
    EXPECT_GT(seen->max.y, 1);
}
