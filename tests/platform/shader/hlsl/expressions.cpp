/*
 * Runs small pieces of HLSL and compares the value of `r` with the one in the table. textOf wraps
 * a piece into a whole shader for a profile, and check compiles and runs it for each profile, once
 * with the constants as uniforms and once as static const numbers. Expressions and plain
 * statements go through all profiles; loops whose count depends on the constants go only through
 * those in profilesWithLoops. One test stands apart: it sets its constant by hand, since NaN and
 * infinity have no place among the declared constants.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <sstream>

#include "shaderrunner.h"

namespace {

// Each line is an expression, or statements that set `r`, and the value that it must have. They run in vertex and pixel
// shaders, with constants that only the shader knows and with the same numbers known to the compiler: what is folded
// must not differ from what is computed.
struct Case {
    // For the table of expressions this is only the right side, to which the test adds "r = " and
    // a semicolon. For statements and loops it is the body itself, which has to set all four
    // components of `r`, as `r` starts without a value. It also names the case in failure
    // messages.
    const char* text;
    std::array<float, 4> value;
};

// One complete declaration for each line: textOf puts "static const " before every line, so a
// declaration that ran over two lines, or an empty line, would no longer compile. The matrices are
// written row by row, which tells the two products apart: mul(a.xyz, m) starts with 1 * 1 + 2 * 4
// + 3 * 7 = 30, and mul(m, a.xyz) with 1 * 1 + 2 * 2 + 3 * 3 = 14. Changing a number here changes
// the expected values of many cases below.
constexpr const char* constants = R"(float4 a = {1, 2, 3, 4};
float4 b = {0.5, -1, 2, 0.25};
float s = 3;
float z = 0;
float2 uv = {0.25, 0.75};
int i = 7;
int j = -2;
bool yes = true;
bool no = false;
float3x3 m = {1, 2, 3, 4, 5, 6, 7, 8, 9};
float4x3 w = {1, 0, 0, 0, 2, 0, 0, 0, 3, 4, 5, 6};
float list[4] = {10, 20, 30, 40};
)";

// For the expected values of the inverse functions and of radians, such as asin(0.5) = pi / 6.
constexpr float pi = 3.14159265f;

// clang-format off
const Case cases[] = {
    // operators
    {"a + b", {1.5, 1, 5, 4.25}},
    {"a - b", {0.5, 3, 1, 3.75}},
    {"a * b", {0.5, -2, 6, 1}},
    {"a / b", {2, -2, 1.5, 16}},
    {"-a * 2 + 1", {-1, -3, -5, -7}},
    {"a * s - a", {2, 4, 6, 8}},
    {"(a + 1) * (b - 1)", {-1, -6, 4, -3.75}},
    {"a.wzyx", {4, 3, 2, 1}},
    {"a.xxyy + b.zwzw", {3, 1.25, 4, 2.25}},
    {"float4(a.rgb, b.a)", {1, 2, 3, 0.25}},
    {"float4(b.xy, a.zw)", {0.5, -1, 3, 4}},
    {"(a * s).xyyw", {3, 6, 6, 12}},
    {"(a * s).wwxx + (b * s).xxyy", {13.5, 13.5, 0, 0}},
    {"s", {3, 3, 3, 3}},
    {"s.xxxx * a", {3, 6, 9, 12}},
    {"a.x < b.x ? a : b", {0.5, -1, 2, 0.25}},
    {"a.x >= 1 ? a : b", {1, 2, 3, 4}},
    {"a > b * 2 ? a : -a", {-1, 2, -3, 4}},
    {"a == float4(1, 0, 3, 0)", {1, 0, 1, 0}},
    {"a != float4(1, 0, 3, 0)", {0, 1, 0, 1}},
    {"float4(a.x < 1, a.x <= 1, a.x > 1, a.x >= 1)", {0, 1, 0, 1}},
    {"float4(yes, no, !yes, !no)", {1, 0, 0, 1}},
    {"yes && a.x > 0 ? 1 : 2", {1, 1, 1, 1}},
    {"no || a.x > 1 ? 1 : 2", {2, 2, 2, 2}},
    {"float4(a.x > 0 && b.y < 0, a.x > 0 && b.y > 0, a.x < 0 || b.y < 0, a.x < 0 || b.y > 0)", {1, 0, 1, 0}},
    {"float4(a.x > 0 && !(b.y > 0), !(a.x > 0 && b.y < 0), a.x == 1 && a.y == 2, a.x == 1 && a.y == 3)", {1, 0, 1, 0}},
    {"float4(a.x > z && a.y > z && a.z > z, a.x > z && a.y > z && a.z < z, a.x < z || a.y < z || a.z > z, 0)", {1, 0, 1, 0}},
    {"float4(yes == no, yes != no, yes == yes, (a.x > 0) == yes)", {0, 1, 1, 1}},
    // integers
    {"float4(i / 2, j / 2, i / j, i % 4)", {3, -1, -3, 3}},
    {"float4((int)3.7, (int)b.y, (int)(b.z * 1.4), (int)-2.5)", {3, -1, 2, -2}},
    {"float4(i * 0.5, i + 0.5, 7 / 2, 7 / 2.0)", {3.5, 7.5, 3, 3.5}},
    {"float4((int)(a.x * -1.5), (int)(a.y * 1.49), i - 10, -j)", {-1, 2, -3, 2}},
    {"float4(0x10, 1 << 3, 6 & ~4, 6 | 1)", {16, 8, 2, 7}},
    // numbers as they are written
    {"float4(1e-05 * 100000, 1.5f, 0.5h, .25)", {1, 1.5, 0.5, 0.25}},
    {"float4(1.23457e+06 / 1000000, 5e-1, 3., 2)", {1.23457f, 0.5, 3, 2}},
    {"float4(0.xxx, 1.5.x) + 1.rrrr", {1, 1, 1, 2.5}},
    // conversions
    {"(float4)(half3(1, 2, 3).xyzz)", {1, 2, 3, 3}},
    {"float4((float3)a, 1)", {1, 2, 3, 1}},
    {"half(s, s).xyxy", {3, 3, 3, 3}},
    {"(half)tex(a).y", {2, 2, 2, 2}},
    {"float4((float2x2)m)", {1, 2, 4, 5}},
    {"float4((bool)a.x, (bool)z, (half)yes, (float)no)", {1, 0, 1, 0}},
    // matrices
    {"float4(mul(a.xyz, m), 0)", {30, 36, 42, 0}},
    {"float4(mul(m, a.xyz), 0)", {14, 32, 50, 0}},
    {"float4(mul(a, w), 0)", {17, 24, 33, 0}},
    {"float4(mul(float4(a.xyz, 1), w), 0)", {5, 9, 15, 0}},
    {"float4(mul(a.xyz, (float3x3)w), 0)", {1, 4, 9, 0}},
    {"float4(mul(transpose(m), a.xyz), 0)", {30, 36, 42, 0}},
    {"float4(mul(m, m)[1], 0)", {66, 81, 96, 0}},
    {"float4(m[1], m[2][0])", {4, 5, 6, 7}},
    {"float4(m._11, m._32, m._m21, m._m02)", {1, 8, 8, 3}},
    {"float4(m._11_22_33, determinant((float2x2)m))", {1, 5, 9, -3}},
    {"float4((m * 2 + m)[2], mul(a.xy, uv))", {21, 24, 27, 1.75}},
    // functions
    {"abs(b)", {0.5, 1, 2, 0.25}},
    {"abs(-a)", {1, 2, 3, 4}},
    {"saturate(b)", {0.5, 0, 1, 0.25}},
    {"saturate(-b)", {0, 1, 0, 0}},
    {"saturate(abs(b * s)) + saturate(abs(b))", {1.5, 2, 2, 1}},
    {"saturate(s > 2 ? a + a * b : sqrt(a))", {1, 0, 1, 1}},
    {"clamp(a, 1.5, 3.5)", {1.5, 2, 3, 3.5}},
    {"min(a, 2.5) + max(b, 0)", {1.5, 2, 4.5, 2.75}},
    {"frac(a * 0.3)", {0.3f, 0.6f, 0.9f, 0.2f}},
    {"floor(b * 1.5)", {0, -2, 3, 0}},
    {"ceil(b * 1.5)", {1, -1, 3, 1}},
    {"round(b * 1.3)", {1, -1, 3, 0}},
    {"trunc(b * 1.5)", {0, -1, 3, 0}},
    {"fmod(a * float4(1, -1, 1, 1), 2.5)", {1, -2, 0.5, 1.5}},
    {"sign(b * float4(1, 1, 0, 1))", {1, -1, 0, 1}},
    {"step(b, 0.5)", {1, 1, 0, 1}},
    {"lerp(a, b, 0.5)", {0.75, 0.5, 2.5, 2.125}},
    {"lerp(a, b, s)", {-0.5, -7, 0, -7.25}},
    {"smoothstep(0, 4, a)", {0.15625, 0.5, 0.84375, 1}},
    {"dot(a, b)", {5.5, 5.5, 5.5, 5.5}},
    {"dot(a.xyz, b.xyz)", {4.5, 4.5, 4.5, 4.5}},
    {"dot(a.xy, b.xy)", {-1.5, -1.5, -1.5, -1.5}},
    {"dot(-a, b)", {-5.5, -5.5, -5.5, -5.5}},
    {"dot(a.xyz, float3(0, 1, 0))", {2, 2, 2, 2}},
    {"float4(cross(a.xyz, b.xyz), 0)", {7, -0.5, -2, 0}},
    {"float4(length(a.xy * 0 + float2(3, 4)), distance(a.xyz, a.xyz + 2), length(s), 0)", {5, 3.4641016f, 3, 0}},
    {"float4(noise(a.xy), noise(s), noise(float3(-4, 2, 9)), noise(a.xy * 0.3) == 0)", {0, 0, 0, 0}},
    {"normalize(float4(3, 0, 4, 0) * s)", {0.6f, 0, 0.8f, 0}},
    {"normalize(a * z)", {0, 0, 0, 0}},
    {"float4(normalize(a.xyz), 0)", {0.2672612f, 0.5345225f, 0.8017837f, 0}},
    {"float4(reflect(a.xyz, float3(0, 1, 0)), 0)", {1, -2, 3, 0}},
    {"float4(refract(float3(0.6, -0.8, 0) * a.x, float3(0, 1, 0), 0.5), 0)", {0.3f, -0.9539392f, 0, 0}},
    {"float4(faceforward(a.xyz, b.xyz, float3(1, 0, 0)), 0)", {-1, -2, -3, 0}},
    {"sqrt(a * a)", {1, 2, 3, 4}},
    {"sqrt(a * z)", {0, 0, 0, 0}},
    {"rsqrt(a * a)", {1, 0.5, 0.3333333f, 0.25}},
    {"pow(a, 2)", {1, 4, 9, 16}},
    {"pow(a, 0.5)", {1, 1.4142135f, 1.7320508f, 2}},
    {"pow(a, s)", {1, 8, 27, 64}},
    {"pow(z, s)", {0, 0, 0, 0}},
    {"exp(b)", {1.6487213f, 0.3678794f, 7.3890561f, 1.2840254f}},
    {"exp2(a)", {2, 4, 8, 16}},
    {"log(a)", {0, 0.6931472f, 1.0986123f, 1.3862944f}},
    {"log2(a * a)", {0, 2, 3.1699250f, 4}},
    {"log10(a * 10)", {1, 1.3010300f, 1.4771213f, 1.6020600f}},
    {"ldexp(a, s)", {8, 16, 24, 32}},
    {"sin(b)", {0.4794255f, -0.8414710f, 0.9092974f, 0.2474040f}},
    {"cos(b * 3)", {0.0707372f, -0.9899925f, 0.9601703f, 0.7316889f}},
    {"sin(a * 10)", {-0.5440211f, 0.9129453f, -0.9880316f, 0.7451132f}},
    {"tan(b)", {0.5463025f, -1.5574077f, -2.1850399f, 0.2553419f}},
    {"float4(asin(b.x), acos(b.x), asin(b.y), acos(b.y))", {pi / 6, pi / 3, -pi / 2, pi}},
    {"atan(b)", {0.4636476f, -0.7853982f, 1.1071487f, 0.2449787f}},
    {"float4(atan2(1 * a.x, 1), atan2(1 * a.x, -1), atan2(-1 * a.x, -1), atan2(a.x, z))", {pi / 4, 3 * pi / 4, -3 * pi / 4, pi / 2}},
    {"float4(sinh(b.x), cosh(b.x), tanh(b.x), 0)", {0.5210953f, 1.1276260f, 0.4621172f, 0}},
    {"float4(degrees(s), radians(s * 60), 0, 0)", {171.8873385f, pi, 0, 0}},
    {"lit(b.x, b.z, s)", {1, 0.5, 8, 1}},
    {"lit(b.y, b.z, s)", {1, 0, 0, 1}},
    {"float4(any(a), any(a * z), all(a), all(a * float4(1, 0, 1, 1)))", {1, 0, 1, 0}},
    {"D3DCOLORtoUBYTE4(a / 255.001953)", {3, 2, 1, 4}},
    // a product with zero is zero, whatever the other factor
    {"float4(z * (1 / z), z * log(z), 0, 0)", {0, 0, 0, 0}},
    // a division by zero counts as infinite
    {"float4(isinf(1 / z), isfinite(1 / z), isnan(1 / z), 0)", {1, 0, 0, 0}},
    {"float4(isinf(2 / z), isfinite(2 / z), isnan(2 / z), 0)", {1, 0, 0, 0}},
    {"isfinite(b) && !isinf(b) ? 1 : isnan(b)", {1, 1, 1, 1}},
    // indices
    {"float4(list[2], list[i - 5], a[1], b[3])", {30, 30, 2, 0.25}},
    {"float4(list[(int)s], list[j + 2], a[(int)s - 1], 0)", {40, 10, 3, 0}},
    {"a + min(float4(list[abs(j)], list[min(i, 3)], 1, 2), a * 20)", {21, 42, 4, 6}},
};

// The loops in this table turn a fixed number of times, so they can be unrolled for profiles
// without flow control. Where such a profile computes both sides of a condition and selects one,
// the side not taken must leave no trace: with z = 0, "if (z > 0) r = a / z" has to keep r at 1.
// Side effects must happen once: after t[k++] += 5, t[k++]++ and the swap, t is {6, 3, 4, 3} and k
// is 3, hence 6 * 10 + 3 = 63. The case with #line starts with a line break because a directive
// must begin its own line, and textOf puts the body in the middle of one.
const Case statements[] = {
    {"r = a; r.x = 9; r.yz = b.xy;", {9, 0.5, -1, 4}},
    {"r = 0; r.w = 1; r.zyx = a.xyz;", {3, 2, 1, 1}},
    {"r = a; r += 1; r *= 2; r -= a; r /= 2;", {1.5, 2, 2.5, 3}},
    {"r = 0; r[2] = 5; r[0] = r[2];", {5, 0, 5, 0}},
    {"r = a; { float4 a = 7; r += a; } r += a;", {9, 11, 13, 15}},
    {"float x = 1, y, v[3]; y = 2; v[0] = x; v[1] = y; v[2] = v[0] + v[1]; r = float4(v[0], v[1], v[2], 0);", {1, 2, 3, 0}},
    {"if (a.x > 0) r = a; else r = b;", {1, 2, 3, 4}},
    {"r = b; if (a.x < 0) r = a;", {0.5, -1, 2, 0.25}},
    {"r = 0; if (a.x > 0) { r.x = 1; if (b.y > 0) r.y = 1; else r.z = 1; } else r.w = 1;", {1, 0, 1, 0}},
    {"r = 1; if (z > 0) r = a / z;", {1, 1, 1, 1}},
    {"r = 1; if (z != 0) r = normalize(a) / z;", {1, 1, 1, 1}},
    {"r = 0; for (int k = 0; k < 4; ++k) r += a[k];", {10, 10, 10, 10}},
    {"r = 0; for (int k = 0; k < 4; ++k) r[k] = list[k]; for (int k = 3; k >= 0; k--) r[k] += k;", {10, 21, 32, 43}},
    {"r = 0; for (int k = 0; k < 10; ++k) { if (k == 2) continue; if (k == 5) break; r.x += k; }", {8, 0, 0, 0}},
    {"r = 0; for (int k = 0; k < 4; ++k) { if (a[k] > 2.5) break; r.x += a[k]; }", {3, 0, 0, 0}},
    {"r = 0; for (int k = 0; k < 4; ++k) { if (a[k] == 2) continue; r.x += a[k]; }", {8, 0, 0, 0}},
    {"int k = 0; r = 0; while (k < 3) { r.x += ++k; r.y += k++; }", {4, 4, 0, 0}},
    {"int k = 0; r = 0; do { r.x += 1; } while (++k < 3);", {3, 0, 0, 0}},
    {"r = float4(pick(a.x), pick(-a.x), pick(z), pick(a.w));", {1, -1, 0, 1}},
    {"float f; r = 0; r.x = split(a.y + 0.25, f); r.y = f;", {0.25, 2, 0, 0}},
    {"float3 t = a; swap(t.x, t.z); r = float4(t, 0);", {3, 2, 1, 0}},
    {"float p; r = 0; r.x = modf(b.z * 1.2, p); r.y = p; float q, u; sincos(b.x, q, u); r.zw = float2(q, u);", {0.4f, 2, 0.4794255f, 0.8775826f}},
    {"Pair p = makePair(a.xy, b.x); Pair q = p; q.first *= 2; r = float4(p.first, q.first.y, q.second);", {1, 2, 4, 0.5}},
    {"Pair p = (Pair)0; p.second = 1; r = float4(p.first, p.second, 0);", {0, 0, 1, 0}},
    {"float3x3 t; t._11_21_31 = a.xyz; t._12_22_32 = b.xyz; t._13_23_33 = 1; r = float4(mul(a.xyz, t), t[2][0]);", {14, 4.5, 6, 3}},
    {"float2x4 t = {a, b}; t *= 2; t /= 4; t += t; r = t[0] + t[1].w;", {1.25, 2.25, 3.25, 4.25}},
    {"const half3x3 t = {0.5, 0, 0, 0, 1, 0, 0, 0, 2}; r = float4(mul((half3)a, t), 0);", {0.5, 2, 6, 0}},
    {"static const float2 t[3] = {{1, 2}, {3, 4}, {5, 6}}; r = 0; for (int k = 0; k < 3; k++) r.xy += t[k] * a.x;", {9, 12, 0, 0}},
    {"counter = 2; bump(); bump(); r = counter;", {4, 4, 4, 4}},
    {"r = float4(half2or3(half2(1, 2)), half2or3(half3(1, 2, 3)), half2or3(float3(1, 2, 3)), 0);", {2, 3, 4, 0}},
    {"r = 1; float4 t = (r.x = 5, r); r = t + 1;", {6, 2, 2, 2}},
    {"bool f = a.x > 0; bool g = f && a.y < 0; if (g) f = false; r = float4(f, g, f ? 2 : 3, 0);", {1, 0, 2, 0}},
    {"{; r = a; }; ;", {1, 2, 3, 4}},
    {"\n#line 40\nr = __LINE__;", {40, 40, 40, 40}},
    {"typedef float2 T; T t = a.xy; { typedef float T[2]; T u = {5, 6}; r = u[1]; } T v = t * 2; r.xy = v;", {2, 4, 6, 6}},
    {"float t[4] = {1, 2, 3, 4}; int k = 0; t[k++] += 5; t[k++]++; swap(t[k++], t[3]); r = float4(t[0] * 10 + t[1], t[2], t[3], k);", {63, 4, 3, 3}},
    {"r = 0; [loop] for (int k = 0; k < 4; ++k) { if (k > a.y) break; r.x += 1; }", {3, 0, 0, 0}},
    {"DWORD k = 2.5; dword VECTOR = 3; MATRIX t = 0; t[1] = a; unsigned int n = 1; r = t[1] * k + VECTOR + n;", {6, 8, 10, 12}},
};

// Only the shader knows how often these turn.
const Case loops[] = {
    {"r = 0; for (int k = 0; k < i; ++k) r += a;", {7, 14, 21, 28}},
    {"r = 0; for (int k = 0; k < i; ++k) r.x += k * 0.5;", {10.5, 0, 0, 0}},
    {"r = 0; for (int k = 0; k < s; ++k) { r.x += list[k]; r.y += k; }", {60, 3, 0, 0}},
    {"r = 0; for (int k = 0; k < s; ++k) for (int n = 0; n <= k; ++n) r.x += list[n];", {100, 0, 0, 0}},
    {"r = 0; [loop] for (int k = 0; k < 4; ++k) r.x += list[k] * s;", {300, 0, 0, 0}},
    {"r = a; while (r.x < 100) r *= 2;", {128, 256, 384, 512}},
    {"r = a; while (r.x > 100) r *= 2;", {1, 2, 3, 4}},
    {"r = a; do r += 1; while (r.x < s);", {3, 4, 5, 6}},
    {"r = a; do r += 1; while (r.x < 0);", {2, 3, 4, 5}},
    {"r = 0; float x = 0, y = 1; for (int k = 0; k < i; ++k) { float t = x; x = y; y = t + y; } r.xy = float2(x, y);", {13, 21, 0, 0}},
    {"float3 t = a.xyz; for (int k = 0; k < i; ++k) t = t.yzx; r = float4(t, 0);", {2, 3, 1, 0}},
    {"r = 0; for (int k = 0; k < i; ++k) { if (k == 3) break; r.x += a.y; }", {6, 0, 0, 0}},
    {"r = 0; for (int k = 0; k < i; ++k) { if (k == 3) continue; r.x += k; }", {18, 0, 0, 0}},
    {"r = 0; switch (i) { case 0: r = 1; break; case 7: r.x = 5; default: r.y = 6; break; case 8: r = 9; }", {5, 6, 0, 0}},
    {"r = 0; for (int k = 0; k < 5; ++k) { switch (k) { case 1: continue; case 2: r.x += 1; case 3: r.y += 1; break; default: r.z += 1; } r.w += 1; }", {1, 2, 2, 4}},
    {"r = 0; for (int k = 5; k < 9; ++k) { switch (k - i) { case -1: continue; case 0: if (s > 2) break; r.x = 9; default: r.y += 1; } r.w += k; }", {0, 2, 0, 20}},
    {"r = 0; [loop] for (int k = 0; k < 6; ++k) { switch (k % 3) { case 0: continue; case 1: r.x += s; break; default: if (k > 3) break; r.y += s; } r.z += 1; }", {6, 3, 4, 0}},
    {"float2 p; float q; float4(p, q, r.w) = a * 2; r.xyz = float3(q, p);", {6, 2, 4, 8}},
    {"r = 0; switch (j) { case 1: r = 1; break; case 2: r = 2; } r.x += 3;", {3, 0, 0, 0}},
    {"r = 0; for (int k = 0; k < i; ++k) { for (int n = 0; n < k; ++n) r.x += 1; r.y += r.x; }", {21, 56, 0, 0}},
    {"r = 0; for (int k = 0; k < i; ++k) for (int n = 0; n < k; ++n) { r += sin(r + n) * z; for (int m = 0; m < s; ++m) for (int l = 0; l < m; ++l) "
     "r += 1 + normalize(a * k + n) * cos(a * m + l) * z; }", {63, 63, 63, 63}},
    {"r = 0; for (int k = 0; k < i; ++k) { r.x += 1; } for (int n = 0; n < r.x; n += 2) r.y += 1;", {7, 4, 0, 0}},
    {"r = 0; if (a.x > 0) { for (int k = 0; k < i; ++k) r.x += 1; } else { for (int k = 0; k < i; ++k) r.y += 1; }", {7, 0, 0, 0}},
    {"r = float4(find(s), find(s * 2), find(-1), 0);", {3, 6, -1, 0}},
    {"bool f = false; r = 0; for (int k = 0; k < i; ++k) { if (f) r.x += 1; f = !f; } r.y = f;", {3, 1, 0, 0}},
    {"r = 0; for (int k = 0; k < 1000; ++k) r += b.x;", {500, 500, 500, 500}},
    {"r = 0; int n = 0; float v = 0; [loop] for (int k = 0; k < s; ++k) { r.x += v; v = list[n]; ++n; } r.y = v;", {30, 30, 0, 0}},
    {"r = 0; for (int k = 0; k < i; ++k) { switch (k * 3) { case 0: case 1: case 2: case 3: case 4: case 5: case 6: case 7: case 8: case 9: case 10: case 11: case 12: case 13: case 14: case 15: case 16: case 17: "
     "r.x += k; break; default: r.y += 1; } }", {15, 1, 0, 0}},
};
// clang-format on

constexpr const char* functions = R"(
struct Pair { float2 first; float second; };
Pair makePair(float2 first, float second) { Pair p; p.first = first; p.second = second; return p; }
float4 tex(float4 v) { return v; }
float pick(float v) { if (v > 0) return 1; if (v < 0) return -1; return 0; }
float split(float v, out float whole) { whole = floor(v); return v - whole; }
void swap(inout float x, inout float y) { float t = x; x = y; y = t; }
static float counter;
void bump() { counter += 1; }
float half2or3(half2 v) { return 2; }
float half2or3(half3 v) { return 3; }
float half2or3(float3 v) { return 4; }
float find(float v) { for (int k = 0; k < i; ++k) { if (k == v) return k; } return -1; }
)";

// Builds the source of a whole shader around a body. The order is fixed: constants first, then the
// helper functions, as find reads `i`, then main. `known` decides whether the compiler sees the
// numbers as constants that it can fold or as uniforms whose values may change at run time.
std::string textOf(const std::string& body, const std::string& profile, bool known) {
    std::string declarations = constants;
    if (known) {
        std::string line;
        std::istringstream lines(declarations);
        // The stream holds its own copy of the text, so the string could be emptied above and is
        // now filled again line by line. Only the constants get the prefix: the helpers are added
        // afterwards, for `counter` has to remain writable.
        declarations.clear();
        while (std::getline(lines, line)) declarations += "static const " + line + '\n';
    }
    const std::string begin = declarations + functions;
    // A pixel shader declares `r` itself and returns it as its colour. The body stands on the same
    // line as main, so a body that ended in a line comment would swallow the return.
    if (profile[0] == 'p') return begin + "float4 main() : COLOR { float4 r; " + body + " return r; }";
    // A vertex shader has to write a position, so it gets zeros, and `r` leaves as TEXCOORD0. That
    // is the output that the tests read back for profiles starting with 'v'.
    return begin + "void main(out float4 position : POSITION, out float4 r : TEXCOORD0) { position = 0; " + body + " }";
}

const std::vector<std::string> allProfiles = {"vs_1_1", "vs_2_0", "vs_2_a", "vs_3_0", "ps_2_0", "ps_2_a", "ps_3_0"};
// Profiles whose programs can decide while they run whether to turn once more. The table of loops
// needs that when the count comes from a uniform.
const std::vector<std::string> profilesWithLoops = {"vs_2_a", "vs_3_0", "ps_3_0"};

// Compiles and runs a body twice for each profile, which makes 14 shaders for a case with all
// profiles. `test` supplies the expected value and the text for messages, while `body` is what
// gets compiled; for expressions the two differ. A failed compile returns from this function only,
// so the profiles left for this case are skipped, but the caller goes on with the next case.
void check(const Case& test, const std::string& body, const std::vector<std::string>& profiles = allProfiles) {
    for (const std::string& profile : profiles) {
        for (const bool known : {false, true}) {
            // The D3DX flag asks for no check of the generated code against the limits of the
            // profile. The comparison here is about values, not about how long a program may be;
            // effects with a limit on their instructions are compiled without this flag.
            ShaderRunner shader(textOf(body, profile, known), profile, D3DXSHADER_SKIPVALIDATION);
            ASSERT_TRUE(shader.compiled()) << test.text << " in " << profile << ": " << shader.messages();
            // Loads the initial values from the declarations into the uniforms. Without it the
            // variant with unknown numbers would not have the values that the expected results are
            // based on.
            shader.useDefaults();
            const auto value = profile[0] == 'p' ? shader.run() : shader.run(D3DDECLUSAGE_TEXCOORD, 0);
            for (size_t i = 0; i < 4; ++i) {
                // A fixed part and one that grows with the value. An expected 0 may be off by
                // 0.0002, and an expected 500, a sum over a thousand turns, by 0.1002. A purely
                // relative tolerance would demand exact zeros.
                const float tolerance = 0.0002f + std::fabs(test.value[i]) * 0.0002f;
                EXPECT_NEAR(value[i], test.value[i], tolerance)
                    << test.text << " [" << i << "] in " << profile << (known ? ", known numbers" : "");
            }
        }
    }
}

}  // namespace

TEST(HlslExpressions, HaveTheirValues) {
    // Scalars spread over all four components, which is why cases such as "s" or "dot(a, b)"
    // expect one number four times. Integers are divided towards zero: with i = 7 and j = -2, i /
    // j is -3 and j / 2 is -1. fmod keeps the sign of its first operand, so -2 stays -2 with 2.5,
    // and 4 leaves 1.5. D3DCOLORtoUBYTE4 also swaps red and blue, so (1, 2, 3, 4) comes back as
    // (3, 2, 1, 4).
    for (const Case& test : cases) check(test, std::string("r = ") + test.text + ";");
}

// Only the variant with a uniform is compiled here, since `odd` gets its value from set and not
// from a declaration. The declaration goes in front of the text from textOf, because the body in
// main uses it.
TEST(HlslExpressions, TellWhatIsNoNumber) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    for (const std::string& profile : allProfiles) {
        // Weights of 4, 2 and 1 give each combination of answers its own sum, so two predicates
        // that hold at once cannot pass for one. NaN has to give 4, both infinities 2 and a finite
        // number 1.
        const std::string body = "r = isnan(odd) * 4 + isinf(odd) * 2 + isfinite(odd);";
        ShaderRunner shader("float4 odd;" + textOf(body, profile, false), profile);
        ASSERT_TRUE(shader.compiled()) << shader.messages();
        // 1e38 is still finite, but its square is beyond the range of a float, so a test for
        // infinity that multiplies the value by itself would give a wrong answer here. The two
        // infinities differ in sign to show that the sign is ignored.
        shader.set("odd", {{std::nanf(""), -infinity, 1e38f, infinity}});
        const auto value = profile[0] == 'p' ? shader.run() : shader.run(D3DDECLUSAGE_TEXCOORD, 0);
        // Compared exactly, as the sums of small whole numbers need no tolerance.
        EXPECT_EQ(value, (ShaderRunner::Float4{4, 2, 1, 2})) << profile;
    }
}

TEST(HlslStatements, HaveTheirValues) {
    // The text is already a complete body, so it serves both as the code and as the name of the
    // case.
    for (const Case& test : statements) check(test, test.text);
}

// In the variant with uniforms the compiler cannot know `i` or `s`, so it has to generate real
// loops; with known numbers the same bodies may be unrolled and must give the same values.
// Doubling a until its x reaches 100 takes seven turns, from 1 to 128, and the other components go
// along to 256, 384 and 512. A while loop whose condition fails at the start must not turn at all,
// whereas do turns once before it looks.
TEST(HlslLoops, TurnAsOftenAsTheShaderFinds) {
    // Inside a switch, break leaves only the switch while continue goes on with the loop around
    // it. In the case with k from 0 to 4, k = 1 skips everything; 2 adds to x and falls through to
    // y; 3 adds to y; 0 and 4 add to z. The w after the switch is reached four times, so r is (1,
    // 2, 2, 4). A return inside a loop has to end the loop too: find(s) gives 3, and find(-1) runs
    // through to the -1 after it.
    for (const Case& test : loops) check(test, test.text, profilesWithLoops);
}
