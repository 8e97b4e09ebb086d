/*
 * Keeps the limits of each shader profile in one constant table and finds a row by its name. The
 * rows are filled by position, so a column must keep the place that its field has in Profile.
 * ps_2_a and ps_2_b share one model but differ in their limits, so these have to be taken from the
 * row and cannot be told from the model.
 */
#include "shader/hlsl/profiles.h"

#include <algorithm>
#include <iterator>

namespace shader::hlsl {

namespace {

// clang-format off
//                                                      slots reads  dep temps consts   in col out smp loop  swz    abs    sat    pred   grad  ports
constexpr Profile profiles[] = {
    {"vs_1_1", Model::vs11, Stage::vertex,  1, 128,   0,   0,  12,    96,   16,  0,  8,  0,  0,  true,  false, false, false, false, 1},
    {"vs_2_0", Model::vs20, Stage::vertex,  2, 256,   0,   0,  12,   256,   16,  0,  8,  0,  1,  true,  false, false, false, false, 1},
    {"vs_2_a", Model::vs2x, Stage::vertex,  2, 256,   0,   0,  13,   256,   16,  0,  8,  0,  4,  true,  false, false, true,  false, 1},
    {"vs_3_0", Model::vs30, Stage::vertex,  3, 512,   0,   0,  32,   256,   16,  0, 12,  4,  4,  true,  true,  true,  true,  false, 1},
    {"ps_2_0", Model::ps20, Stage::pixel,   2, 64,  32,   4,  12,    32,    8,  2,  4, 16,  0,  false, false, true,  false, false, 2},
    {"ps_2_a", Model::ps2x, Stage::pixel,   2, 512,   0,   0,  22,    32,    8,  2,  4, 16,  0,  true,  false, true,  true,  true,  2},
    {"ps_2_b", Model::ps2x, Stage::pixel,   2, 512,   0,   4,  32,    32,    8,  2,  4, 16,  0,  false, false, true,  false, false, 2},
    {"ps_3_0", Model::ps30, Stage::pixel,   3, 512,   0,   0,  32,   224,   10,  0,  4, 16,  4,  true,  true,  true,  true,  true,  2},
    {"tx_1_0", Model::tx10, Stage::texture, 3, 65535,   0,   0,  64,  2048,   10,  0,  1,  0,  4,  true,  true,  true,  true,  false, 2},
};
// clang-format on

}  // namespace

// Null when no row has exactly this name; case counts, so "VS_3_0" finds nothing. The row is
// static, and the pointer stays valid as long as the program runs.
const Profile* findProfile(std::string_view name) {
    const auto found = std::ranges::find(profiles, name, &Profile::name);
    return found == std::end(profiles) ? nullptr : found;
}

}  // namespace shader::hlsl
