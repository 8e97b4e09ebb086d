/*
 * Compares table lookups for sine, cosine and noise, and a 5 by 5 grid of Gaussian weights, with
 * library functions, fixed numbers and their own symmetry.
 */
#include "foundation/mathtables.h"

#include <gtest/gtest.h>

#include <numeric>

TEST(MathTables, SineAndCosineFollowTheLibrary) {
    for (float angle = -7; angle < 70; angle += 0.37f) {
        const SinCos found = sinCosFromTable(angle);
        EXPECT_NEAR(found.sin, std::sin(angle), 2e-5f) << angle;
        EXPECT_NEAR(found.cos, std::cos(angle), 2e-5f) << angle;
    }
}

TEST(MathTables, NoiseIsTheOneThatSavedEffectsRelyOn) {
    const uint32_t expected[] = {0, 158, 82, 22, 127, 183, 105, 71, 170, 62, 203, 150};
    for (uint32_t i = 0; i < std::size(expected); ++i) {
        EXPECT_EQ(noisePermutation(i), expected[i]);
        // The permutation repeats, so an index 512 further on gives the same value.
        EXPECT_EQ(noisePermutation(i + 512), expected[i]);
    }
    // Just behind a whole number only the gradient on its left counts; that of permutation 0 is the first of the table.
    EXPECT_NEAR(gradientNoise(4096.0078125f) * 128, -0.8515625f, 0.03f);
    EXPECT_EQ(gradientNoise(17), 0);
}

TEST(MathTables, GaussianWeightsAreSymmetricAndSumToOne) {
    const auto weights = buildGaussianWeights();
    EXPECT_NEAR(std::accumulate(weights.begin(), weights.end(), 0.0f), 1, 1e-5f);
    EXPECT_EQ(weights[2 * 5 + 4], weights[0 * 5 + 2]);
    // One step aside in both directions is a squared distance of 2, and exp(-2 / 2) is the ratio
    // to the centre.
    EXPECT_NEAR(weights[1 * 5 + 1] / weights[2 * 5 + 2], std::exp(-1.0f), 1e-5f);
}
