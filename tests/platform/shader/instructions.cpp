// What each instruction gives, on the CPU and on OpenGL: the two machines that run shaders must agree.

#include "shader/instructions.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "openglrunner.h"
#include "shader/assembly.h"
#include "shader/interpreter.h"

using namespace shader;

namespace {

// Expected from rcp and rsq of zero in place of infinity, and negated from log of zero.
constexpr float largest = std::numeric_limits<float>::max();

// Every program finds these.
constexpr Float4 constants[] = {{1, 2, 3, 4}, {0.5, -1.5, 0.25, -2}, {0, -0.0f, 8, -1}, {2, 0, 1, 3}};
// Read as i0: rep turns 3 times, and loop starts aL at 1 and adds 2 each turn, which gives 1, 3
// and 5.
constexpr std::array<int32_t, 4> integers = {3, 1, 2, 0};
// Each sampler returns this at every place, so the cases can't depend on coordinates or filtering.
constexpr Float4 texel = {0.25, 0.5, 0.75, 1};

struct Case {
    // Only the middle of a program: expectEverywhere() puts the declarations before it and, where
    // there is one, the final mov behind it.
    std::string_view program;
    Float4 result;  // oC0 of a pixel shader, oT0 or TEXCOORD0 of a vertex shader
};

// Gives the CPU the same c0 to c3, i0 and b6 that setConstants in runOnOpenGl() gives OpenGL. A
// value changed in one place has to change in the other, or the machines will disagree.
void setUp(Interpreter& interpreter) {
    for (uint16_t i = 0; i < std::size(constants); ++i) interpreter.setConstant(i, constants[i]);
    interpreter.setInteger(0, integers);
    interpreter.setBoolean(6, true);
    interpreter.setSampler([](unsigned, const Float4&) { return texel; });
    interpreter.setPixel(0, 0, true);
}

Float4 runOnCpu(const Program& program) {
    Interpreter interpreter(program);
    setUp(interpreter);
    const bool vertex = describe(program.model).stage == Stage::vertex;
    // The inputs repeat the vertex attributes of runOnOpenGl() and must stay equal to them: the
    // first texcoord, the three after it, and the colour.
    interpreter.setInput(D3DDECLUSAGE_TEXCOORD, 0, {1, 2, 3, 4});
    for (uint8_t i = 1; i < 4; ++i) interpreter.setInput(D3DDECLUSAGE_TEXCOORD, i, {-4, 2, 1, 2});
    interpreter.setInput(D3DDECLUSAGE_COLOR, 0, {0.5, 0.5, 1, 1});
    EXPECT_EQ(interpreter.run(), Interpreter::Outcome::done);
    return interpreter.output(vertex ? D3DDECLUSAGE_TEXCOORD : D3DDECLUSAGE_COLOR, 0);
}

// A vertex shader's result travels through a plain pixel shader, a pixel shader's inputs through a plain vertex stage.
Float4 runOnOpenGl(const Program& program) {
    std::string error;
    GlslShader vertex, pixel;
    if (describe(program.model).stage == Stage::vertex) {
        // A failed translation becomes an empty shader, so the check of `error` below can report
        // the reason instead of an empty optional being read.
        vertex = translateVertexShader(program, 0, &error).value_or(GlslShader{});
        pixel = *translatePixelShader(*assemble("ps_2_0\ndcl t0\nmov oC0, t0"));
    } else {
        pixel = translatePixelShader(program, {}, &error).value_or(GlslShader{});
        vertex = makePassThroughVertexShader(pixel.interpolators, ~0u);
    }
    EXPECT_EQ(error, "");
    OpenGlRunner::Draw draw;
    for (const VertexInput& input : vertex.inputs) {
        // Six vertices make two triangles. Apart from the position each vertex gets the same
        // value, so interpolation can't change it.
        std::array<Float4, 6> values;
        if (input.usage == D3DDECLUSAGE_POSITION || input.usage == D3DDECLUSAGE_POSITIONT) {
            // The corners (-1,-1), (3,-1) and (-1,3) take in the whole square from -1 to 1, whose
            // far corner (1,1) lies on the long edge.
            values.fill({-1, -1, 0, 1});  // a clockwise triangle that covers the only pixel, and one without extent
            values[1] = {3, -1, 0, 1};
            values[2] = {-1, 3, 0, 1};
        } else if (input.usage == D3DDECLUSAGE_COLOR) {
            values.fill({0.5, 0.5, 1, 1});
        } else {
            values.fill(input.usageIndex == 0 ? Float4{1, 2, 3, 4} : Float4{-4, 2, 1, 2});
        }
        draw.attributes.emplace_back(input.location, values);
    }
    const auto setConstants = [](auto& stage) {
        for (size_t i = 0; i < std::size(constants); ++i) std::ranges::copy(constants[i], stage.floats[i]);
        std::ranges::copy(integers, stage.integers[0]);
        stage.booleans[6] = 1;
    };
    // Both stages are filled, since either one may hold the program under test.
    setConstants(draw.vertexConstants);
    setConstants(draw.pixelConstants);
    draw.texels.fill(texel);
    const auto pixels = OpenGlRunner().run(vertex, pixel, draw);
    // A picture without pixels is read as zeros, which keeps the index in range.
    return pixels.empty() ? Float4{} : pixels[0];
}

void expectNear(const Float4& result, const Float4& expected, std::string_view machine, std::string_view program) {
    for (int i = 0; i < 4; ++i) {
        // Absolute up to 1 and relative above: an expected 30 allows 0.0003. `largest` needs the
        // relative part, as the floats next to it lie far more than 1e-5 away.
        const float tolerance = std::max(1e-5f, std::abs(expected[i]) * 1e-5f);
        EXPECT_NEAR(result[i], expected[i], tolerance) << machine << ", component " << i << "\n" << program;
    }
}

// Assembles each case once and runs that one program on both machines, so both are held to the
// written result and not merely to each other.
void expectEverywhere(std::string_view beginning, std::string_view ending, std::initializer_list<Case> cases) {
    for (const auto& [text, result] : cases) {
        const std::string whole = std::string(beginning) + std::string(text) + std::string(ending);
        std::string messages;
        const auto program = assemble(whole, &messages);
        ASSERT_TRUE(program) << messages << whole;
        expectNear(runOnCpu(*program), result, "CPU", whole);
        expectNear(runOnOpenGl(*program), result, "OpenGL", whole);
        // HasFailure() looks at the whole test, so one wrong case ends this list, and a later call
        // in the same test stops after its first case.
        if (testing::Test::HasFailure()) return;
    }
}

}  // namespace

TEST(ShaderInstructions, OfPixelShaders) {
    // The length of c0.xyz, from 1 + 4 + 9. nrm measures only three components but divides all
    // four, so w is expected as 4 / root.
    const float root = std::sqrt(14.0f);
    // r0 starts as zero on both machines, so parts that a case does not write are expected as 0,
    // and loops can add to r0 at once. The cases with a twist: rsq and pow take the absolute value
    // of their first operand; cmp counts -0 as not negative; m4x4 reads c0 to c3 as rows, so its x
    // is c0 dotted with itself, 30. In the nested rep the break leaves only the inner loop: r0.x
    // reaches 3, then 5 where it breaks, then 6.
    expectEverywhere("ps_3_0\ndcl_texcoord0 v0\ndcl_texcoord1 v1\ndcl_2d s0\ndcl_cube s1\ndcl vPos.xy\ndcl vFace\n",
                     "\nmov oC0, r0",
                     {
                         {"mov r0, c0", {1, 2, 3, 4}},
                         {"mov r0, -c0.wzyx", {-4, -3, -2, -1}},
                         {"mov r0, c1_abs", {0.5, 1.5, 0.25, 2}},
                         {"mov_sat r0, c1", {0.5, 0, 0.25, 0}},
                         {"mov r0.yw, c0", {0, 2, 0, 4}},
                         {"add r0, c0, c1", {1.5, 0.5, 3.25, 2}},
                         {"sub r0, c0, c1", {0.5, 3.5, 2.75, 6}},
                         {"mul r0, c0, c1", {0.5, -3, 0.75, -8}},
                         {"mad r0, c0, c1, c3", {2.5, -3, 1.75, -5}},
                         {"rcp r0, c1.z", {4, 4, 4, 4}},
                         {"rcp r0, c2.x", {largest, largest, largest, largest}},
                         {"rsq r0, -c0.w", {0.5, 0.5, 0.5, 0.5}},
                         {"rsq r0, c2.x", {largest, largest, largest, largest}},
                         {"dp3 r0, c0, c1", {-1.75, -1.75, -1.75, -1.75}},
                         {"dp4 r0.xz, c0, c1", {-9.75, 0, -9.75, 0}},
                         {"dp2add r0, c0, c1, c0.w", {1.5, 1.5, 1.5, 1.5}},
                         {"min r0, c0, c3", {1, 0, 1, 3}},
                         {"max r0, c0, c3", {2, 2, 3, 4}},
                         {"exp r0, c3.w", {8, 8, 8, 8}},
                         {"log r0, c2.z", {3, 3, 3, 3}},
                         {"log r0, c2.x", {-largest, -largest, -largest, -largest}},
                         {"pow r0, -c0.y, c0.z", {8, 8, 8, 8}},
                         {"pow r0, c2.x, c2.x", {1, 1, 1, 1}},
                         {"lrp r0, c1.z, c0, c3", {1.75, 0.5, 1.5, 3.25}},
                         {"frc r0, c1", {0.5, 0.5, 0.25, 0}},
                         {"abs r0, c1", {0.5, 1.5, 0.25, 2}},
                         {"nrm r0, c0", {1 / root, 2 / root, 3 / root, 4 / root}},
                         {"nrm r0, c2.x", {0, 0, 0, 0}},
                         {"crs r0.xyz, c0, c1", {5, 1.25, -2.5, 0}},
                         {"sincos r0.xy, c1.x", {std::cos(0.5f), std::sin(0.5f), 0, 0}},
                         {"cmp r0, c1, c0, c3", {1, 0, 3, 3}},
                         {"cmp r0, c2, c0, c3", {1, 2, 3, 3}},
                         {"m4x4 r0, c0, c0", {30, -9.75, 20, 17}},
                         {"m3x2 r0.xy, c0, c0", {14, -1.75, 0, 0}},
                         {"m3x4 r0.w, c0, c0", {0, 0, 0, 5}},
                         {"texld r0, v0, s0", texel},
                         {"texldp r0.xy, v0, s1.wzyx", {1, 0.75, 0, 0}},
                         {"texldl r0, v0, s0", texel},
                         {"add r0, v0, v1.w", {3, 4, 5, 6}},
                         {"mov r0, vFace", {1, 1, 1, 1}},
                         {"mov r0.xy, vPos", {0, 0, 0, 0}},
                         {"def c9, 5, 6, 7, 8\nmov r0, c9", {5, 6, 7, 8}},
                         {"setp_gt p0, c0, c3\n(p0) mov r0, c0\n(!p0.x) add r0.x, r0, c0.w", {4, 2, 3, 4}},
                         {"if_gt c0.x, c0.y\nmov r0, c0\nelse\nmov r0, c1\nendif", {0.5, -1.5, 0.25, -2}},
                         {"if b6\nmov r0.x, c0\nendif\nif !b6\nmov r0.y, c0\nendif", {1, 0, 0, 0}},
                         {"rep i0\nadd r0, r0, c0\nendrep", {3, 6, 9, 12}},
                         {"rep i0\nrep i0\nadd r0, r0, c0.x\nbreak_gt r0.x, c0.w\nendrep\nendrep", {6, 6, 6, 6}},
                         {"defi i1, 2, 0, 1, 0\nloop aL, i1\nadd r0, r0, v[aL]\nendloop", {-3, 4, 4, 6}},
                     });
    // No common ending here, because the subroutines stand behind the main part and oC0 must be
    // written before its ret. l1 loads c0, l2 doubles it for b6, and the call on !b6 is skipped;
    // taken as well, it would give {4, 8, 12, 16}.
    expectEverywhere("ps_3_0\n", "",
                     {
                         {"call l1\ncallnz l2, b6\ncallnz l2, !b6\nmov oC0, r0\nret\n"
                          "label l1\nmov r0, c0\nret\nlabel l2\nadd r0, r0, r0\nret",
                          {2, 4, 6, 8}},
                     });
}

TEST(ShaderInstructions, OfVertexShaders) {
    // Shows where an address ends up. mova rounds to the nearest number: 0.5 becomes 0, so c[a0.x
    // + 1] is c1. An index of -1 is expected to read c0. A constant set by def must also be found
    // through a0, as c200 is. The loop over i0 adds c1, c3 and c5, and c5 was not set and adds
    // nothing. lit of c0 gives 2 to the power of 4, 16, while the negative y of c1 makes that part
    // 0.
    expectEverywhere(
        "vs_2_0\ndcl_position v0\ndcl_texcoord v1\ndcl_texcoord1 v2\nmov oPos, v0\n", "\nmov oT0, r0",
        {
            {"slt r0, c0, c3", {1, 0, 0, 0}},
            {"sge r0, c0, c0.y", {0, 1, 1, 1}},
            {"sgn r0, c1, r1, r2", {1, -1, 1, -1}},
            {"dst r0, c0, c3", {1, 0, 3, 3}},
            {"lit r0, c0", {1, 1, 16, 1}},
            {"lit r0, c1", {1, 0.5, 0, 1}},
            {"expp r0, c0.y", {4, 4, 4, 4}},
            {"mova a0.xy, c1\nmov r0, c[a0.x + 1]", {0.5, -1.5, 0.25, -2}},
            {"mova a0.y, c0.y\nmov r0, c[a0.y + 1]", {2, 0, 1, 3}},
            {"mova a0.x, c2.w\nmov r0, c[a0.x]", {1, 2, 3, 4}},
            {"def c200, 9, 8, 7, 6\ndef c201, 200, 0, 0, 0\nmova a0.x, c201.x\nmov r0, c[a0.x]", {9, 8, 7, 6}},
            {"loop aL, i0\nadd r0, r0, c[aL]\nendloop", {0.5 + 2, -1.5, 1.25, 1}},
            {"add r0, v1, v2", {-3, 4, 4, 6}},
        });
    // In vs_1_1 a plain mov fills a0 and takes -1.5 to -2, so c[a0.x + 2] is c0. expp and logp
    // give parts here, not one value four times: for 3 the exponent 1, the mantissa 1.5 and the
    // full logarithm. Components of oT0 that are not written are expected as 0 for z and 1 for w.
    expectEverywhere("vs_1_1\ndcl_position v0\nmov oPos, v0\n", "",
                     {
                         {"mov a0.x, c1.y\nmov oT0, c[a0.x + 2]", {1, 2, 3, 4}},  // rounds down
                         {"expp oT0, c1.x", {1, 0.5, std::sqrt(2.0f), 1}},
                         {"logp oT0, c0.z", {1, 1.5, std::log2(3.0f), 1}},
                         {"mov oT0.xy, c0", {1, 2, 0, 1}},
                     });
}

TEST(ShaderInstructions, OfOldPixelShaders) {
    // These versions have no oC0; the result is what r0 holds at the end. texcoord cuts {-4, 2, 1,
    // 2} to the range 0 to 1. cnd takes c0 only where t0 is greater than 0.5, so the component
    // that is exactly 0.5 comes from c1. In the pair joined by + both halves read before either
    // writes: r0.w gets the old r0.z, 3 from c0, not the new 1 from c3.
    expectEverywhere("ps_1_1\n", "",
                     {
                         {"tex t0\nmov r0, t0", texel},
                         {"texcoord t1\nmov r0, t1", {0, 1, 1, 1}},
                         {"tex t0\nmul_x2 r0, t0, v0", {0.25, 0.5, 1.5, 2}},
                         {"tex t0\nmov_d2 r0, t0_bx2", {-0.25, 0, 0.25, 0.5}},
                         {"tex t0\nmov r0, 1-t0", {0.75, 0.5, 0.25, 0}},
                         {"tex t0\ncnd r0, t0, c0, c1", {0.5, -1.5, 3, 4}},
                         {"mov r0, c0\nmov r0.xyz, c3\n+ mov r0.w, r0.z", {2, 0, 1, 3}},
                     });
    // Unlike texcoord above, texcrd does not cut to 0 to 1: 3 and -2 come through. With _dw, x and
    // y are divided by w, so -4 and 2 over 2 give -2 and 1.
    expectEverywhere("ps_1_4\n", "",
                     {
                         {"texcrd r0.xyz, t0\nmov r0.w, c0.x", {1, 2, 3, 1}},
                         {"texcrd r0.xyz, t1_dw.xyw\nmov r0.w, c0.x", {-2, 1, 1, 1}},
                         {"texld r1, t0\nmov r0, r1", texel},
                     });
    // The coordinates {-4, 2, 1} of t1 dotted with the texel's {0.25, 0.5, 0.75} give -1 + 1 +
    // 0.75 = 0.75. t2 and t3 carry the same coordinates, so all three rows of the matrix give that
    // number, and w is expected as 1.
    expectEverywhere(
        "ps_1_3\n", "",
        {
            {"tex t0\ntexdp3 t1, t0\nmov r0, t1", {0.75, 0.75, 0.75, 0.75}},
            {"tex t0\ntexm3x3pad t1, t0\ntexm3x3pad t2, t0\ntexm3x3 t3, t0\nmov r0, t3", {0.75, 0.75, 0.75, 1}},
        });
}

TEST(ShaderInterpreter, GivesUpOnProgramsThatTakeTooLong) {
    // Three nested loops of 255 turns would make 16581375 additions, far beyond the 1000 steps
    // allowed below.
    Interpreter interpreter(*assemble(
        "ps_3_0\ndefi i0, 255, 0, 0, 0\nrep i0\nrep i0\nrep i0\nadd r0, r0, c0\nendrep\nendrep\nendrep\nmov oC0, r0"));
    EXPECT_EQ(interpreter.run(1000), Interpreter::Outcome::tooLong);
    // The limit is exact: the interpreter stops at the step it was given, not some steps later.
    EXPECT_EQ(interpreter.steps(), 1000u);
}
