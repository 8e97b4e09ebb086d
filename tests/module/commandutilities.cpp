/*
 * Runs the shader compiling utility as a child process in a scratch folder, then judges it by its
 * exit code and by the files that it leaves there. One compiled shader must come out as text in
 * shader.cod, as bytes in shader.bin and as a C++ array in shader.cpp, and the three must agree.
 * Failures must give exit code 1.
 */
#include "scratch.h"

#include <system.h>

#include <gtest/gtest.h>
#include <fstream>

namespace {

struct ShaderCode : testing::Test {
    void write(const char* name, std::string_view text) { std::ofstream(folder / name) << text; }
    std::string read(const char* name) {
        std::ifstream file(folder / name, std::ios::binary);
        // A file that does not exist reads as an empty string, so a test for "" accepts a missing
        // file as well as an empty one.
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // The exit code of the program that runs utilities from a shell.
    int run(const std::string& arguments) {
        // The arguments travel as one string, quotes and blanks included, so splitting them is
        // left to the utility.
        platform::ChildProcess process(platform::programFolder() / "norvane_runexport",
                                       {"Norvane.so", "shcode", arguments}, folder, false);
        return process.wait();
    }

    std::filesystem::path folder = scratchFolder();
};

}  // namespace

TEST_F(ShaderCode, IsWrittenInThreeForms) {
    write("plain color.hlsl", "float4 main() : COLOR { return float4(1, 0, 0.5, 1); }");
    ASSERT_EQ(run("\"plain color.hlsl\"  ps_2_0"), 0);
    const std::string text = read("shader.cod"), code = read("shader.bin"), array = read("shader.cpp");
    EXPECT_NE(text.find("ps_2_0"), std::string::npos);
    // The length is given because the text starts with a zero byte, which would otherwise end it.
    // These bytes are 0xffff0200 in little-endian order, the first value of the array below.
    EXPECT_TRUE(code.starts_with(std::string("\x00\x02\xff\xff", 4)));
    EXPECT_TRUE(code.ends_with(std::string("\xff\xff\x00\x00", 4)));
    EXPECT_TRUE(array.starts_with("const DWORD ShaderCode[] = {\n\t0xffff0200, 0x")) << array;
    EXPECT_TRUE(array.ends_with("0x0000ffff,\n};\n")) << array;
    // One comma follows each 4-byte value, the last one too.
    EXPECT_EQ(std::ranges::count(array, ','), static_cast<long>(code.size() / 4));
    // One tab starts each row of up to six values: 13 values would need (13 + 5) / 6 = 3 rows.
    EXPECT_EQ(std::ranges::count(array, '\t'), static_cast<long>((code.size() / 4 + 5) / 6));
}

TEST_F(ShaderCode, ProblemsAreToldToTheShell) {
    write("good.hlsl", "float4 main() : COLOR { return 1; }");
    write("bad.hlsl", "float4 main() : COLOR { return nothing; }");
    for (const char* arguments :
         {"", "good.hlsl", "good.hlsl ps_2_0 more", "bad.hlsl ps_2_0", "missing.hlsl ps_2_0", "good.hlsl ps_9_0"}) {
        EXPECT_EQ(run(arguments), 1) << arguments;
        EXPECT_EQ(read("shader.cod"), "") << arguments;
    }
    // A folder with the name of the output file keeps that file from being opened for writing.
    std::filesystem::create_directory(folder / "shader.bin");
    EXPECT_EQ(run("good.hlsl ps_2_0"), 1) << "a file that cannot be written";
}
