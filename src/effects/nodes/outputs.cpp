/*
 * Describes the kinds of output nodes in a table and decides from an output's settings how it is
 * drawn. rateOutput says how well an output suits a profile, while getAlphaMode, isPremultiplied
 * and getSides read its blending and its sides. writeTwoSides asks getSides as well when it writes
 * the code, so that the code fits the passes that are announced. These functions find settings by
 * name, so the names in the table and in the lookups have to stay the same.
 */
#include "effects/nodes/outputs.h"

#include "effects/nodes/kindtables.h"
#include "effects/nodes/nodecode.h"

#include <algorithm>

namespace renderer {

namespace {

constexpr std::string_view blendingNames[] = {"Test", "Blending", "Premultiplied"};
// The order is that of blendingNames, as the stored number stands for both. alphaTest has to be
// told apart from a missing setting, which also reads as 0; see getAlphaMode.
enum Blending : int32_t { alphaTest, alphaBlending, premultiplied };

// The values of "Profile": which profiles each means, by their base names, and how much it is worth to be that exact.
struct ProfileRule {
    // Base names separated by spaces; rateOutput looks for the profile's name inside this text.
    std::string_view names;
    int32_t rating;
};
constexpr std::string_view profileNames[] = {"any", "fx20any", "fx20", "fx2a", "fx2b", "fx30"};
// One rule for each entry of profileNames, in the same order. For a profile with the base name 2b,
// "any" is worth 0, "fx20any" 50 and "fx2b" 100, while "fx30" does not fit at all. So the more
// exact output wins.
constexpr ProfileRule profileRules[] = {{"20 2a 2b 30", 0}, {"20 2a 2b", 50}, {"20", 100},
                                        {"2a", 100},        {"2b", 100},      {"30", 100}};
static_assert(std::size(profileRules) == std::size(profileNames));

}  // namespace

namespace kinds {

namespace {

// The maximum is the last index of profileRules, and clamping to it keeps the lookup in rateOutput
// inside the table. The static_assert compares just the two tables, so a new rule needs a new
// maximum here too.
constexpr Setting profile{
    .type = Setting::integer, .name = "Profile", .max = 5, .offeredMax = 5, .valueNames = profileNames};
constexpr Setting blending{.type = Setting::integer,
                           .name = "Blending",
                           .max = premultiplied,
                           .offeredMax = premultiplied,
                           .valueNames = blendingNames};
// Stored materials and editors know this one as a flag, with three values.
constexpr Setting blendingOfTwoSides{
    .type = Setting::flag, .name = "Blending", .max = premultiplied, .valueNames = blendingNames};
// That a kind has this setting at all is what makes it two-sided for getSides; its value only
// chooses between one pass and two.
constexpr Setting chooseInShader = flag("VFace", {}, true);

// The code of the kind returns the front, from the first half of the inputs.
void writeTwoSides(NodeCode& code) {
    const std::string_view statement = code.instance.kind().code;
    const size_t half = code.instance.node().inputCount() / 2;
    NodeCode back = code;
    // Turning by half puts the inputs for the back first, so that the same statement with $A and
    // $B now names them: A, B, C, D becomes C, D, A, B. With two inputs, A, B, the second one
    // moves to the front.
    std::rotate(back.inputs.begin(), back.inputs.begin() + half, back.inputs.end());
    // There are no braces around the branches, so the code of a two-sided kind has to be a single
    // statement. With two passes, each shader gets the statement for its own side alone.
    if (getSides(code.instance, code.context.profile()) == Sides::onePass)
        code.pixel += "if (inp.VFace > 0)\n" + code.fill(statement) + "else\n" + back.fill(statement);
    else
        (code.context.isBackSide ? back : code).toPixel(statement);
}

// Pins for the back stand in the second half of the inputs, in the same order as those for the
// front, or the rotation in writeTwoSides would mix them up.
constexpr Pin back = labelled(anyRGB, "LitRGB (BS)"), backAlpha = labelled(scalar, "Alpha (BS)");

// clang-format off
constexpr NodeKind table[] = {
    {.typeId = 201, .name = "RGBA output", .category = Category::outputs,
     .purpose = "the surface: its alpha cuts holes, or lets what is behind shine through",
     .inputs = {anyRGB, scalar},
     .place = Place::pixel, .code = "return half4($A, $B);\n",
     .settings = {profile, blending}, .renders = RenderKind::color},
    {.typeId = 202, .name = "RGB output", .category = Category::outputs,
     .purpose = "the surface, without holes",
     .inputs = {anyRGB},
     .place = Place::pixel, .code = "return half4($A, 1);\n",
     .settings = {profile}, .renders = RenderKind::color},
    {.typeId = 205, .name = "Fog", .category = Category::outputs,
     .purpose = "fills the object with fog",
     .parameters = {number("Multiplier", 1), number("Density", 1), color("Color", {1, 1, 1})},
     .renders = RenderKind::fog},
    {.typeId = 206, .name = "Normal output", .category = Category::outputs,
     .purpose = "bends the normals of the mesh for all other nodes",
     .inputs = {normal},
     .place = Place::vertex, .code = "return $A;\n", .renders = RenderKind::normal},
    {.typeId = 207, .name = "Two-sided RGBA output", .category = Category::outputs,
     .purpose = "a surface that looks different from behind, with alpha",
     .inputs = {anyRGB, scalar, back, backAlpha},
     .place = Place::own, .code = "return half4($A, $B);\n",
     .settings = {profile, blendingOfTwoSides, chooseInShader}, .write = writeTwoSides, .renders = RenderKind::color},
    {.typeId = 208, .name = "Two-sided RGB output", .category = Category::outputs,
     .purpose = "a surface that looks different from behind",
     .inputs = {anyRGB, back},
     .place = Place::own, .code = "return half4($A, 1);\n",
     .settings = {profile, chooseInShader}, .write = writeTwoSides, .renders = RenderKind::color},
    {.typeId = 211, .name = "RBuffer output", .category = Category::outputs,
     .purpose = "bends the picture behind the object, by its alpha, and adds its colour",
     .inputs = {rgb, scalar},
     .place = Place::pixel, .code = "return half4($A, $B);\n",
     .settings = {profile}, .renders = RenderKind::rBuffer},
    {.typeId = 250, .name = "Sampler: RGB", .category = Category::outputs,
     .purpose = "the colour that light takes when it is baked",
     .inputs = {rgb}, .evaluate = firstInput, .renders = RenderKind::sampledColor},
    {.typeId = 251, .name = "Sampler: Alpha", .category = Category::outputs,
     .purpose = "the alpha for baked light: where it passes through",
     .inputs = {scalar}, .evaluate = firstInput, .renders = RenderKind::sampledAlpha},
};
// clang-format on

}  // namespace

// The table lives as long as the program, so pointers into it, such as those that node instances
// keep to their parameters, stay valid.
std::span<const NodeKind> outputs() {
    return table;
}

}  // namespace kinds

std::optional<int32_t> rateOutput(const CEffectNodeInstance& node, RenderKind wanted, const CProfile& profile) {
    if (node.node().renders() != wanted) return std::nullopt;
    // A kind without this setting, such as the fog, gives 0 and so falls under "any": it fits the
    // listed profiles with the lowest rating.
    const ProfileRule& rule = profileRules[node.number("Profile")];
    if (rule.names.find(profile.baseShortName()) == std::string_view::npos) return std::nullopt;
    return rule.rating;
}

AlphaMode getAlphaMode(const CEffectNodeInstance& output) {
    // This has to come first: for a kind without the setting, number() returns 0, which would pass
    // for alphaTest. Premultiplied output counts as blended below.
    if (output.node().findInternalParam("Blending") < 0) return AlphaMode::opaque;
    return output.number("Blending") == alphaTest ? AlphaMode::tested : AlphaMode::blended;
}

bool isPremultiplied(const CEffectNodeInstance& output) {
    // Needs no such check, as the 0 of a missing setting is not premultiplied.
    return output.number("Blending") == premultiplied;
}

Sides getSides(const CEffectNodeInstance& output, const CProfile& profile) {
    if (output.node().findInternalParam("VFace") < 0) return Sides::one;
    // One pass needs both the setting and a profile with pixel shader 3.0. If either is missing,
    // the sides are drawn in two passes, with context.isBackSide telling writeTwoSides which one
    // it writes.
    return output.number("VFace") && profile.allowsPS30() ? Sides::onePass : Sides::twoPasses;
}

}  // namespace renderer
