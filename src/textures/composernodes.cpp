/*
 * Turns the nodes of a texture composition into shader code. Each kind of node is a row in a
 * table: a string of parameter letters and a template with marks. A node stores only its kind and
 * the parameter bytes, and the letters say how those are laid out. The same bytes serve to build a
 * key, to collect which numbers, colours and images are used, and to fill in the template. Nodes
 * refer to each other through variable names, so the code of a node must come after that of the
 * nodes it reads.
 */
#include "textures/composernodes.h"

#include <iterator>

namespace renderer {

namespace {

// A kind of node. Each letter of `parameters` stands for one that the host gives: A and B an output of another node,
// f and g numbers, c and d colours, i an image, h a channel. In the code, "$A" is what A holds, "$f" the number of f,
// "$0" the node's first output, and "$K" the constants.
struct Kind {
    // The order of the letters is the order of the bytes, so changing it changes how stored nodes
    // are read.
    std::string_view parameters;
    std::string_view code;
    uint32_t outputCount = 1;
    // Reached only through "$K" in the code; a kind without that mark leaves it empty.
    std::string_view constants = {};
};

// Hue, saturation and value end up in r, g and b, each from 0 to 1. `s` is where the hue starts: 0
// for red, 1/3 for green, 2/3 for blue. Where red is largest and blue exceeds green it is 1, so
// that the hue doesn't turn negative: (1, 0, 0.5) gives -0.5 / 6 + 1, about 0.917. The tests for
// zero keep grey and black from dividing by zero; grey gets the hue 160 / 255.
constexpr std::string_view toHSV = R"(half4 $0;
{
half3 sinp = saturate($A.rgb);
half s;
if (sinp.r > sinp.g) {
if (sinp.r > sinp.b) {
$0.r = sinp.g - sinp.b;
s = (half)(sinp.g < sinp.b);
}
else {
$0.r = sinp.r - sinp.g;
s = 2.0h/3.0h;
}
}
else {
if (sinp.g > sinp.b) {
$0.r = sinp.b - sinp.r;
s = 1.0h/3.0h;
}
else {
$0.r = sinp.r - sinp.g;
s = 2.0h/3.0h;
}
}
half vmax = max(max(sinp.r, sinp.g), sinp.b);
half vmin = min(min(sinp.r, sinp.g), sinp.b);
half delta = vmax - vmin;
$0.r = (delta == 0)? (160 / 255.0h) : saturate($0.r / 6.0h / delta + s);
$0.g = (vmax == 0)? 0 : saturate(1 - vmin / vmax);
$0.b = vmax;
}
$0.a = $A.a;
)";

// `hi` is the sixth of the colour circle, `f` the place within it. Hue 1/3 at full saturation and
// value gives hi 2 and f 0, so (0, 1, 0), green. A hue of exactly 1 gives 6 and lands in the last
// branch, which equals the first: both are red.
constexpr std::string_view fromHSV = R"(half4 $0;
{
half3 sinp = saturate($A.rgb);
float hi;
half f = modf(sinp.r * 6, hi);
half3 pqt = sinp.b * half3((1 - sinp.g), (1 - f * sinp.g), (1 - (1 - f) * sinp.g));
if (hi < 0.5h) {
$0.rgb = half3(sinp.b, pqt.z, pqt.x);
}
else if (hi < 1.5f) {
$0.rgb = half3(pqt.y, sinp.b, pqt.x);
}
else if (hi < 2.5h) {
$0.rgb = half3(pqt.x, sinp.b, pqt.z);
}
else if (hi < 3.5h) {
$0.rgb = half3(pqt.x, pqt.y, sinp.b);
}
else if (hi < 4.5h) {
$0.rgb = half3(pqt.z, pqt.x, sinp.b);
}
else if (hi < 5.5h) {
$0.rgb = half3(sinp.b, pqt.x, pqt.y);
}
else {
$0.rgb = half3(sinp.b, pqt.z, pqt.x);
}
}
$0.a = $A.a;
)";

// Brightness is read from b, the two colour differences from r and g, where 0.5 means none. With
// both at 0.5, b = 0.0625 becomes black and 0.91796875 white.
constexpr std::string_view fromYUV12 = R"(half4 $0;
$0.r = saturate(($A.b - 0.0625h) / 0.85546875h + 1.371h * ($A.r - 0.5h));
$0.g = saturate(($A.b - 0.0625h) / 0.85546875h - 0.698h * ($A.r - 0.5h) - 0.336h * ($A.g - 0.5h));
$0.b = saturate(($A.b - 0.0625h) / 0.85546875h + 1.732h * ($A.g - 0.5h));
$0.a = $A.a;
)";

// `$f` fades the colours to grey, `$g` blends in the tone, which runs from colour `$c` for dark
// texels to `$d` for light ones. With both numbers 0 the input passes unchanged.
constexpr std::string_view sepia = R"(half4 $0;
{
half g = saturate(dot($A.rgb, half3(0.3, 0.59, 0.11)));
half3 muted = lerp($A.rgb, g.xxx, saturate(FloatValue$f));
half3 sepia = lerp(ColorValue$c, ColorValue$d, g);
$0.rgb = lerp(muted, sepia, saturate(FloatValue$g));
$0.a = $A.a;
}
)";

// The vector stands on the left in `mul`, so each row belongs to one input channel and each column
// to one result. The first column adds up to 1 and the others to 0: white becomes (1, 0, 0).
constexpr std::string_view yiqMatrix = R"(const half3x3 YIQMatrix = {
0.299,  0.596,  0.212,
0.587, -0.275, -0.523,
0.114, -0.321,  0.311
};
)";

// The first row is all ones, so (1, 0, 0) turns back into white.
constexpr std::string_view inverseYIQMatrix = R"(const half3x3 InverseYIQMatrix = {
1.000,  1.000,  1.000,
0.956, -0.272, -1.108,
0.620, -0.647,  1.705
};
)";

// By ComposerNodeKind.
// clang-format off
constexpr Kind kinds[] = {
    {"f",     "half4 $0 = FloatValue$f;\n"},
    {"c",     "half4 $0 = half4(ColorValue$c, 1);\n"},
    {"i",     "half4 $0 = tex2D(Image$i, inp.Coord[$i]);\n"},
    {"AB",    "half4 $0 = $A + $B;\n"},
    {"Ac",    "half4 $0 = half4($A.rgb * ColorValue$c, $A.a);\n"},
    {"ABf",   "half4 $0 = lerp($A, $B, saturate(FloatValue$f));\n"},
    {"A",     "half4 $0 = $A.r;\nhalf4 $1 = $A.g;\nhalf4 $2 = $A.b;\nhalf4 $3 = $A.a;\n", 4},
    {"AB",    "half4 $0 = half4($A.rgb, $B.a);\n"},
    {"A",     "half4 $0 = dot($A.rgb, half3(1.0 / 3.0, 1.0 / 3.0, 1.0 / 3.0));\n"},
    {"AB",    "half4 $0 = $A * $B;\n"},
    {"Ahf",   "half4 $0 = (half)($A[$h] > FloatValue$f);\n"},
    {"A",     fromYUV12},
    {"A",     toHSV},
    {"A",     fromHSV},
    {"A",     "half4 $0;\n$K$0.rgb = mul($A.rgb, YIQMatrix);\n$0.a = $A.a;\n", 1, yiqMatrix},
    {"A",     "half4 $0;\n$K$0.rgb = mul($A.rgb, InverseYIQMatrix);\n$0.a = $A.a;\n", 1, inverseYIQMatrix},
    {"Ahf",   "half4 $0 = $A;\n$0[$h] = FloatValue$f;\n"},
    {"Acdfg", sepia},
};
// clang-format on
static_assert(std::size(kinds) == static_cast<size_t>(ComposerNodeKind::sepia) + 1);

// An output needs two bytes, the number of the node and which of its outputs; other letters take
// one.
constexpr bool isOutput(char parameter) {
    return parameter == 'A' || parameter == 'B';
}

class CBuiltInNode final : public CComposerNode {
public:
    // Copies the bytes without checking them: there must be as many as the letters of the kind
    // call for.
    CBuiltInNode(uint8_t kind, std::span<const uint8_t> parameters)
        : kind_(kind), parameters_(parameters.begin(), parameters.end()) {}

    uint32_t getOutputCount() const override { return kinds[kind_].outputCount; }
    void appendKey(CIDBuilder& key) const override;
    void collectValues(ComposerValues& values) const override;
    void generateCode(uint32_t index, ComposerCode& code) const override;

private:
    // An output takes two bytes.
    const uint8_t* valueOf(char parameter) const {
        // Adds up the sizes of the letters before the wanted one. In "Acdfg", g is at 2 + 1 + 1 +
        // 1 = 5.
        const uint8_t* value = parameters_.data();
        for (const char earlier : kinds[kind_].parameters.substr(0, kinds[kind_].parameters.find(parameter)))
            value += isOutput(earlier) ? 2 : 1;
        return value;
    }

    uint8_t kind_;
    std::vector<uint8_t> parameters_;
};

// The bytes are numbers of values, not the values themselves, so changing a colour leaves the key
// as it is.
void CBuiltInNode::appendKey(CIDBuilder& key) const {
    key.addCode(kind_);
    for (const uint8_t parameter : parameters_) key.addCode(parameter);
}

// Outputs and channels are left out, since they are written into the code and need no value from
// outside.
void CBuiltInNode::collectValues(ComposerValues& values) const {
    for (const char parameter : kinds[kind_].parameters) {
        const uint8_t value = *valueOf(parameter);
        if (parameter == 'f' || parameter == 'g') values.floats.insert(value);
        if (parameter == 'c' || parameter == 'd') values.colors.insert(value);
        if (parameter == 'i') values.images.insert(value);
    }
}

void CBuiltInNode::generateCode(uint32_t index, ComposerCode& code) const {
    // Copies the text up to each mark and replaces the mark's two characters. For node 5 with the
    // bytes 2, 0, 3, 1, "half4 $0 = $A + $B;" becomes "half4 output5_0 = output2_0 + output3_1;".
    std::string_view rest = kinds[kind_].code;
    for (size_t mark; (mark = rest.find('$')) != rest.npos; rest.remove_prefix(mark + 2)) {
        code.text += rest.substr(0, mark);
        const char what = rest[mark + 1];
        // Two nodes of the same kind would otherwise define the same matrix twice.
        if (what == 'K')
            code.declareOnce(kinds[kind_].constants);
        else if (what >= '0' && what <= '3')
            code.text += outputName(index, static_cast<uint32_t>(what - '0'));
        else if (isOutput(what))
            code.text += outputName(valueOf(what)[0], valueOf(what)[1]);
        else
            code.text += std::to_string(*valueOf(what));
    }
    code.text += rest;
}

}  // namespace

// Used where an output is declared as well as where it is read, so both sides agree: node 5,
// output 2 is "output5_2".
std::string outputName(uint32_t node, uint32_t output) {
    return "output" + std::to_string(node) + '_' + std::to_string(output);
}

// The kind becomes the index into the table and is not checked. The bytes are copied, so the span
// has to live only during the call.
std::unique_ptr<const CComposerNode> makeComposerNode(ComposerNodeKind kind, std::span<const uint8_t> parameters) {
    return std::make_unique<const CBuiltInNode>(static_cast<uint8_t>(kind), parameters);
}

}  // namespace renderer
