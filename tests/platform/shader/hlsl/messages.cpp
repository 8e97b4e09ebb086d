/*
 * Compiles short HLSL texts and checks what comes back: the wording and place of errors and
 * warnings, the table of constants, the input semantics and, for a few texts, the computed colour.
 * The ShaderRunner constructor does the whole compile, so a test then only asks for compiled(),
 * messages() or constant(), or sets registers, a texture or the side of the face before run(). The
 * last test calls the D3DX entry points instead and looks at the result codes and buffers they
 * hand back.
 */
#include <gtest/gtest.h>

#include "folders.h"
#include "shaderrunner.h"

namespace {

// What a material's author reads when a text is wrong.
constexpr struct {
    // Compiled as ps_2_0, so some entries rest on what that profile lacks, such as loops or an
    // output for NORMAL.
    const char* text;
    const char* message;
} errors[] = {
    {"float4 main() : COLOR { return colour; }", "text(1,32): error: 'colour' is not known here"},
    {"float4 main() : COLOR {\n    return 1\n}", "text(3,1): error: expected ';' after the value, found '}'"},
    {"float4 main() : COLOR { return blend(1, 2); }", "text(1,32): error: there is no function 'blend'"},
    {"float4 f(sampler s) { return 1; } float4 main() : COLOR { return f(2); }",
     "text(1,66): error: there is no function 'f' that takes (int)"},
    {"float4 main() : COLOR { return dot(1); }", "text(1,32): error: 'dot' does not take 1 arguments"},
    {"float3 c; float4 main() : COLOR { return float4(c.xy, 1); }",
     "text(1,42): error: 'float4' is made of 4 numbers, not of 3"},
    {"half4 c; float4 main() : COLOR { return c.rgx; }", "text(1,42): error: 'half4' has no components 'rgx'"},
    {"half4 c; float4 main() : COLOR { return c[4]; }", "text(1,42): error: index 4 is outside of 'half4'"},
    {"half4 c; float4 main() : COLOR { return c[1e38]; }",
     "text(1,42): error: index 9223372036854775807 is outside of 'half4'"},
    {"half4 c[2]; float4 main() : COLOR { half4 r = 0; for (int i = 0; i < 3; ++i) r += c[i]; return r; }",
     "text(1,84): error: index 2 is outside of 'half4[2]'"},
    {"struct S { float a; }; S s; float4 main() : COLOR { return s.b; }", "text(1,61): error: 'S' has no member 'b'"},
    {"const float4 c; float4 main() : COLOR { c = 1; return c; }",
     "text(1,43): error: this can't be assigned to: it is a constant or a mere value"},
    {"float4x4 m; float4 c; float4 main() : COLOR { return c * m; }",
     "text(1,56): error: 'float4' and 'float4x4' don't fit together; mul() multiplies them"},
    {"float4 main() : COLOR { float2 a, a; return 1; }", "text(1,35): error: 'a' is declared twice"},
    {"float f(float x) { return f(x); } float4 main() : COLOR { return f(1); }",
     "text(1,27): error: 'f' calls itself: shaders can't do that"},
    {"#if 1\nfloat4 main() : COLOR { return 1; }", "text(1,2): error: this #if has no #endif"},
    {"#define F(x) x\nfloat4 main() : COLOR { return F(1, 2); }",
     "text(2,32): error: macro 'F' takes 1 arguments, not 2"},
    {"#define F() /##/\nfloat4 main() : COLOR { return F() 1; }",
     "text(1,13): error: '//' is not one token that ## could make"},
    {"#include \"none.h\"", "text(1,2): error: there are no files to include here"},
    {"#line 7 \"C:\\new\\own.sh\"\nfloat4 main() : COLOR { return x; }",
     "C:\\new\\own.sh(7,32): error: 'x' is not known here"},
    {"#define BAD x +\n\nfloat4 main() : COLOR { return BAD 1; }", "text(3,32): error: 'x' is not known here"},
    {"float4 color() : COLOR { return 1; }", "text(1,1): error: there is no function 'main'"},
    {"float4 main(float4 p : PLACE) : COLOR { return p; }", "text(1,20): error: there is no semantic 'PLACE'"},
    {"struct S { float4 a : TEXCOORD0;\nfloat b; }; float4 main(S s) : COLOR { return s.b; }",
     "text(2,7): error: a semantic is missing"},
    {"float4 main() : VPOS { return 1; }", "text(1,8): error: 'VPOS' can only be read"},
    {"float4 main() : NORMAL { return 1; }", "text(1,8): error: ps_2_0 has no output with the semantic 'normal0'"},
    {"float4 main() : COLOR { ; else return 1; }", "text(1,27): error: expected a value, found 'else'"},
    {"float4 main() : COLOR { switch (1) { case 1: continue; } return 1; }",
     "text(1,46): error: there is no loop here to leave"},
    {"float4 main(float n : TEXCOORD0) : COLOR { float r = 0; while (r < n) r += 1; return r; }",
     "text(1,57): error: this loop can't be unrolled, and the profile has no loops: how often it turns must be known"},
    // Found out early, though each turn of it is long.
    {"float4 main(float4 n : TEXCOORD0) : COLOR { float4 r = 0; while (r.x < n.x) r = atan2(sin(r + n), cos(r * n)); "
     "return r; }",
     "text(1,59): error: this loop can't be unrolled, and the profile has no loops: how often it turns must be known"},
};

}  // namespace

TEST(HlslMessages, TellWhereAndWhy) {
    for (const auto& error : errors) {
        const ShaderRunner shader(error.text, "ps_2_0");
        EXPECT_FALSE(shader.compiled()) << error.text;
        // Equality over the whole string also proves that one mistake gives one message: a
        // follow-up error or a stray warning would fail here.
        EXPECT_EQ(shader.messages(), std::string(error.message) + '\n') << error.text;
    }
}

// Unrolled it does not fit, and the profile can't leave a loop: the author is told what would help.
TEST(HlslMessages, NameTheFunctionThatIsTooLarge) {
    const ShaderRunner shader(
        "float4 c;\nfloat4 main(float4 p : POSITION) : POSITION { float4 r = p; for (int i = 0; i < 99; ++i) {"
        "if (r.x > c.x) break; r = normalize(r * c + p.wzyx); } return r; }",
        "vs_2_0");
    EXPECT_FALSE(shader.compiled());
    // The 35 characters end just after 'takes ', so what follows may change with the generated
    // code. The place (2,8) is the name main, behind 'float4 ' on the second line.
    EXPECT_EQ(shader.messages().substr(0, 35), "text(2,8): error: the shader takes ");
}

// Whoever sets no constants would wonder.
TEST(HlslMessages, WarnOfConstantsThatAreNoneOfTheText) {
    const ShaderRunner shader(
        "const float pi = 3.14; const float unused = 1;\n"
        "float4 main(float t : TEXCOORD0_centroid) : COLOR { return pi * t; }",
        "ps_2_0");
    // constant() gives null without a decoded table, so this also shows that the warning did not
    // stop the compile.
    EXPECT_NE(shader.constant("pi"), nullptr);
    // 'unused' is const and has a value too, but brings no warning, as the shader does not read
    // it. Column 13 is the name pi, behind the 12 characters of 'const float '.
    EXPECT_EQ(shader.messages(),
              "text(1,13): warning: 'pi' is set from outside; 'static const' would make it a known number\n");
}

TEST(HlslMessages, WarnWhereAVectorIsCut) {
    const ShaderRunner shader("float4 c;\nfloat4 main() : COLOR {\n  float3 r = c;\n  return float4(r, 1); }",
                              "ps_2_0");
    EXPECT_TRUE(shader.compiled());
    // The place is that of the value that is cut, not of the declaration: two spaces, 'float3 '
    // and 'r = ' make 13 characters before c.
    EXPECT_EQ(shader.messages(), "text(3,14): warning: 'float4' is cut to 'float3'\n");
}

TEST(HlslConstants, AreDescribedAsTheyAreUsed) {
    // Only constants that main reads get into the table. It reads all twelve of the list below;
    // 'unused' and 'never' are the two it leaves alone.
    const ShaderRunner shader(R"(
        float4x3 World; float4x4 Full : register(ps, c8) : register(vs, c20); float4 unused;
        half3 color = {0.5, 1, 2}; bool on; int number;
        row_major float2x4 rows[3]; float4 lamps[5]; sampler plain, cube, volume, never; sampler2D declared;
        struct Mist { float3 tint; float depth; } mist;
        float4 main(float4 t : TEXCOORD0) : COLOR {
            float3 p = mul(t, World) + mul(t, Full).xyz + rows[1][0].xyz + lamps[2].xyz + mist.tint * mist.depth;
            p += on ? color : number;
            return float4(p, 1) + tex2D(plain, t.xy) + texCUBE(cube, t.xyz) + tex3D(volume, t.xyz) + tex2D(declared, t.zw);
        })",
                              "ps_3_0");
    // Stops here on failure: without a table constant() returns null, and the checks after the
    // loop dereference what it returns.
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    // What the table must say of one constant. Each is looked up by name, so the order of the
    // table itself does not matter.
    struct Expected {
        const char* name;
        // The bool and the int are expected in float registers too; only `type` keeps what was
        // declared.
        D3DXREGISTER_SET set;
        D3DXPARAMETER_TYPE type;
        D3DXPARAMETER_CLASS kind;
        // Registers, not elements: rows has 3 elements of 2 rows each and takes 6, though main
        // reads a single row. mist takes 2, because depth gets a register of its own after tint.
        int count;
    };
    // clang-format off
    constexpr Expected expected[] = {
        {"World",    D3DXRS_FLOAT4,  D3DXPT_FLOAT,       D3DXPC_MATRIX_COLUMNS, 3},
        {"Full",     D3DXRS_FLOAT4,  D3DXPT_FLOAT,       D3DXPC_MATRIX_COLUMNS, 3},  // the last column is not read
        {"color",    D3DXRS_FLOAT4,  D3DXPT_FLOAT,       D3DXPC_VECTOR,         1},
        {"on",       D3DXRS_FLOAT4,  D3DXPT_BOOL,        D3DXPC_SCALAR,         1},
        {"number",   D3DXRS_FLOAT4,  D3DXPT_INT,         D3DXPC_SCALAR,         1},
        {"rows",     D3DXRS_FLOAT4,  D3DXPT_FLOAT,       D3DXPC_MATRIX_ROWS,    6},
        {"lamps",    D3DXRS_FLOAT4,  D3DXPT_FLOAT,       D3DXPC_VECTOR,         5},  // arrays keep their length
        {"mist",     D3DXRS_FLOAT4,  D3DXPT_VOID,        D3DXPC_STRUCT,         2},
        {"plain",    D3DXRS_SAMPLER, D3DXPT_SAMPLER2D,   D3DXPC_OBJECT,         1},
        {"cube",     D3DXRS_SAMPLER, D3DXPT_SAMPLERCUBE, D3DXPC_OBJECT,         1},
        {"volume",   D3DXRS_SAMPLER, D3DXPT_SAMPLER3D,   D3DXPC_OBJECT,         1},
        {"declared", D3DXRS_SAMPLER, D3DXPT_SAMPLER2D,   D3DXPC_OBJECT,         1},
    };
    // clang-format on
    for (const Expected& one : expected) {
        const shader::Constant* const constant = shader.constant(one.name);
        ASSERT_NE(constant, nullptr) << one.name;
        EXPECT_EQ(constant->set, one.set) << one.name;
        EXPECT_EQ(constant->type.type, one.type) << one.name;
        EXPECT_EQ(constant->type.parameterClass, one.kind) << one.name;
        EXPECT_EQ(constant->registerCount, one.count) << one.name;
    }
    // The text places Full twice. In a ps_3_0 compile the ps entry c8 counts and the vs entry c20
    // does not.
    EXPECT_EQ(shader.constant("Full")->registerIndex, 8);
    EXPECT_EQ(shader.constant("unused"), nullptr);
    EXPECT_EQ(shader.constant("never"), nullptr);
    // A half3 fills a whole register, so its three numbers come as four entries. The size is
    // asserted before entry 2 is read.
    ASSERT_EQ(shader.constant("color")->defaultValue.size(), 4u);
    // Defaults are kept as raw 32-bit patterns, so the entry is turned back into a float before it
    // is compared.
    EXPECT_EQ(std::bit_cast<float>(shader.constant("color")->defaultValue[2]), 2);
}

TEST(HlslConstants, LieInRowsWhereTheTextSaysSo) {
    const ShaderRunner shader(
        "#pragma pack_matrix(row_major)\nfloat4x3 rows; column_major float4x3 columns;"
        "float4 main(float4 t : TEXCOORD0) : COLOR { return mul(t, rows + columns).xyzz; }",
        "ps_3_0");
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    // Adding matrices of different layouts must not bring a warning.
    EXPECT_EQ(shader.messages(), "");
    EXPECT_EQ(shader.constant("rows")->type.parameterClass, D3DXPC_MATRIX_ROWS);
    EXPECT_EQ(shader.constant("rows")->registerCount, 4);
    EXPECT_EQ(shader.constant("columns")->type.parameterClass, D3DXPC_MATRIX_COLUMNS);
    EXPECT_EQ(shader.constant("columns")->registerCount, 3);
}

// main reads layers[1] and layers[2], so elements 0 to 2 are kept and the fourth is dropped. The
// array lies in s2 to s4, behind the sampler fixed at s1, and `last` follows at s5.
TEST(HlslConstants, ArraysOfSamplersTakeRegistersInARow) {
    ShaderRunner shader(
        "sampler taken : register(s1); sampler2D layers[4]; sampler last;"
        "float4 main(float2 t : TEXCOORD0) : COLOR { float4 r = tex2D(taken, t) * 1000;"
        "for (int i = 1; i < 3; ++i) r += tex2D(layers[i], t) * i; return r + tex2D(last, t) * 100; }",
        "ps_2_0");
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    EXPECT_EQ(shader.constant("layers")->registerIndex, 2);
    EXPECT_EQ(shader.constant("layers")->registerCount, 3);
    EXPECT_EQ(shader.constant("layers")->type.elements, 3);
    // Each texture answers with its own register number, so the sum shows where every read went.
    // The callback is a plain function pointer, so the lambda can't capture anything.
    shader.setTexture([](unsigned sampler, const ShaderRunner::Float4&) {
        return ShaderRunner::Float4{static_cast<float>(sampler), 0, 0, 0};
    });
    // 1000 from s1, 3 from layers[1] in s3, 2 * 4 from layers[2] in s4 and 500 from s5 make 1511,
    // a whole number that a float holds exactly.
    EXPECT_EQ(shader.run()[0], 1000 + 3 + 2 * 4 + 100 * 5);
}

TEST(HlslConstants, GiveGlobalsThatAreWrittenTheirFirstValue) {
    ShaderRunner shader(
        "float4 b; float s = 7; float list[4]; void more() { list[2] += s; }"
        "float4 main() : COLOR { b *= 2; s = b.x + 1; more(); return float4(b.yz, s, list[2]); }",
        "ps_2_0");
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    // s is overwritten before anything reads it, so its first value 7 is not needed and it takes
    // no place in the table.
    EXPECT_EQ(shader.constant("s"), nullptr);
    shader.set("b", {{0.5f, -1, 2, 0}});
    // main touches only element 2, yet the registers are given from element 0 on, because set()
    // counts from the start of the array.
    shader.set("list", {{}, {}, {30, 0, 0, 0}, {}});
    // b doubles to {1, -2, 4, 0}, s becomes 1 + 1 = 2 and list[2] becomes 30 + 2 = 32, so more()
    // has to see the new s and not 7.
    EXPECT_EQ(shader.run(), (ShaderRunner::Float4{-2, 4, 2, 32}));
}

// The renderer gives up the interpolators that are not in this list.
TEST(HlslInputs, AreExactlyThoseThatAreRead) {
    const ShaderRunner shader(readShader("generated/specular_bump.ps"), "ps_3_0", D3DXSHADER_SKIPVALIDATION);
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    // The call below is told no capacity, so the array must have room for the largest number of
    // semantics that D3DX defines.
    D3DXSEMANTIC semantics[MAXD3DXSEMANTICS];
    UINT count = 0;
    ASSERT_EQ(D3DXGetShaderInputSemantics(shader.tokens().data(), semantics, &count), D3D_OK);
    std::string names;
    for (UINT i = 0; i < count; ++i) {
        // COLOR is written as c and other usages as t, followed by the index. Comparing one string
        // pins down the order as well as the set.
        names += (semantics[i].Usage == D3DDECLUSAGE_COLOR ? " c" : " t") + std::to_string(semantics[i].UsageIndex);
    }
    // The response functions are not connected here, so position, view vector and normal are not needed.
    EXPECT_EQ(names, " t0 t2 t3 t4 t5 t6 t10");
}

// A bool and a number reach the same compare f > 0, so both types must give 1 for the front and 2
// for the back. The first run relies on the runner starting with the front. The second needs no
// new compile, since run() prepares a fresh interpreter with the current side.
TEST(HlslInputs, TellTheSideOfAFace) {
    for (const char* type : {"bool", "float"}) {
        ShaderRunner shader(std::string("float4 main(") + type + " f : VFACE) : COLOR { return f > 0 ? 1 : 2; }",
                            "ps_3_0");
        ASSERT_TRUE(shader.compiled()) << shader.messages();
        EXPECT_EQ(shader.run()[0], 1) << type;
        shader.setFront(false);
        EXPECT_EQ(shader.run()[0], 2) << type;
    }
}

TEST(HlslCompile, AnswersAsD3dxDoes) {
    const std::string text = "sampler s; float4 main(float2 t : TEXCOORD0) : COLOR { return tex2D(s, t) * LEVEL; }";
    // The empty entry ends the list. The brackets matter because a macro is pasted as text:
    // without them the product would read tex2D(s, t) * 1 + 1.
    const D3DXMACRO defines[] = {{"LEVEL", "(1 + 1)"}, {}};
    const auto length = static_cast<UINT>(text.size());
    ComPtr<ID3DXBuffer> code, messages;
    ComPtr<ID3DXConstantTable> constants;
    ASSERT_EQ(D3DXCompileShader(text.data(), length, defines, nullptr, "main", "ps_2_0", 0, code.put(), messages.put(),
                                constants.put()),
              D3D_OK);
    // The first token of the code names the stage and the version.
    EXPECT_EQ(*static_cast<const DWORD*>(code->GetBufferPointer()), D3DPS_VERSION(2, 0));
    // A compile with nothing to say leaves no message buffer at all, not an empty one.
    EXPECT_FALSE(messages);
    D3DXCONSTANTTABLE_DESC table{};
    constants->GetDesc(&table);
    // That one is the sampler s; LEVEL was replaced by its text and is no constant.
    EXPECT_EQ(table.Constants, 1u);

    // Without the macro the same text fails. `code` held the first result until now and must come
    // back empty.
    EXPECT_TRUE(FAILED(D3DXCompileShader(text.data(), length, nullptr, nullptr, "main", "ps_2_0", 0, code.put(),
                                         messages.put(), nullptr)));
    EXPECT_FALSE(code);
    ASSERT_TRUE(messages);
    const std::string_view message(static_cast<const char*>(messages->GetBufferPointer()), messages->GetBufferSize());
    // The size of the buffer counts the closing zero: 47 characters with the line end, plus one. A
    // view made from the literal alone would stop before that zero, hence the explicit length.
    EXPECT_EQ(message, std::string_view("memory(1,77): error: 'LEVEL' is not known here\n\0", 48));
    // An unknown profile is told by the return code even when all output pointers are null.
    EXPECT_TRUE(FAILED(
        D3DXCompileShader(text.data(), length, defines, nullptr, "main", "ps_9_0", 0, nullptr, nullptr, nullptr)));

    const std::string path = std::string(testDataFolder) + "/shaders/bloom_bright.ps";
    EXPECT_EQ(
        D3DXCompileShaderFromFileA(path.c_str(), nullptr, nullptr, "main", "ps_2_0", 0, code.put(), nullptr, nullptr),
        D3D_OK);
    // A file that can't be opened gives a message too, without the line and column that errors in
    // a text carry.
    EXPECT_TRUE(FAILED(D3DXCompileShaderFromFileA("none.ps", nullptr, nullptr, "main", "ps_2_0", 0, nullptr,
                                                  messages.put(), nullptr)));
    ASSERT_TRUE(messages);
    EXPECT_STREQ(static_cast<const char*>(messages->GetBufferPointer()), "can't open none.ps\n");
}
