/*
 * Runs the library's command line utilities in a program of their own and checks exit codes and
 * written files. The fixture gives each test a scratch folder that is also the program's working
 * directory, so plain file names meet there. One utility compiles a shader into a listing, a
 * binary and a C++ array; the other merges six pictures into one.
 */
#include "scratch.h"

#include <comptr.h>
#include <d3dx9.h>
#include <system.h>

#include <gtest/gtest.h>
#include <fstream>

namespace {

struct Utilities : testing::Test {
    void write(const char* name, std::string_view text) { std::ofstream(folder / name) << text; }
    // Binary mode keeps the bytes as they are. A file that does not exist reads as an empty
    // string, which the test of problems relies on.
    std::string read(const char* name) {
        std::ifstream file(folder / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // The exit code of the program that runs utilities from a shell.
    int run(const std::string& utility, const std::string& arguments) {
        platform::ChildProcess process(platform::programFolder() / "norvane_runexport",
                                       {"Norvane.so", utility, arguments}, folder, false);
        return process.wait();
    }

    std::filesystem::path folder = scratchFolder();
};

}  // namespace

TEST_F(Utilities, WriteShadersInThreeForms) {
    write("plain color.hlsl", "float4 main() : COLOR { return float4(1, 0, 0.5, 1); }");
    ASSERT_EQ(run("shcode", "\"plain color.hlsl\"  ps_2_0"), 0);
    const std::string text = read("shader.cod"), code = read("shader.bin"), array = read("shader.cpp");
    EXPECT_NE(text.find("ps_2_0"), std::string::npos);
    // The length is given because the first byte is zero and would end the string. The bytes are
    // 0xffff0200 in little-endian order, the version token of ps_2_0; the code ends with the token
    // 0x0000ffff.
    EXPECT_TRUE(code.starts_with(std::string("\x00\x02\xff\xff", 4)));
    EXPECT_TRUE(code.ends_with(std::string("\xff\xff\x00\x00", 4)));
    EXPECT_TRUE(array.starts_with("const DWORD ShaderCode[] = {\n\t0xffff0200, 0x")) << array;
    EXPECT_TRUE(array.ends_with("0x0000ffff,\n};\n")) << array;
    EXPECT_EQ(std::ranges::count(array, ','), static_cast<long>(code.size() / 4));
    // Lines hold six values and begin with a tab. The division rounds up: 13 values would make (13
    // + 5) / 6 = 3 lines.
    EXPECT_EQ(std::ranges::count(array, '\t'), static_cast<long>((code.size() / 4 + 5) / 6));
}

TEST_F(Utilities, TellTheShellOfProblems) {
    write("good.hlsl", "float4 main() : COLOR { return 1; }");
    write("bad.hlsl", "float4 main() : COLOR { return nothing; }");
    for (const char* arguments :
         {"", "good.hlsl", "good.hlsl ps_2_0 more", "bad.hlsl ps_2_0", "missing.hlsl ps_2_0", "good.hlsl ps_9_0"}) {
        EXPECT_EQ(run("shcode", arguments), 1) << arguments;
        EXPECT_EQ(read("shader.cod"), "") << arguments;
    }
    // A directory of this name keeps the output file from being opened. The arguments are good
    // now, so the write is the one thing that can fail.
    std::filesystem::create_directory(folder / "shader.bin");
    EXPECT_EQ(run("shcode", "good.hlsl ps_2_0"), 1) << "a file that cannot be written";
}

TEST_F(Utilities, TurnSixPicturesIntoOneAroundTheHorizon) {
    const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    ComPtr<IDirect3DDevice9> device;
    D3DPRESENT_PARAMETERS parameters = {};
    parameters.BackBufferWidth = parameters.BackBufferHeight = 1;
    parameters.Windowed = TRUE;
    // The device draws nothing; it is there for D3DX and for creating textures, so a back buffer
    // of one pixel is enough.
    ASSERT_EQ(direct3D->CreateDevice(0, D3DDEVTYPE_NULLREF, 0, 0, &parameters, device.put()), D3D_OK);

    struct Face {
        const char* suffix;
        D3DCOLOR color;
        UINT height = 1;
    };
    constexpr Face faces[] = {{"_ft", 0xFF0000}, {"_bk", 0x00FF00}, {"_lt", 0x0000FF},
                              {"_rt", 0xFFFF00}, {"_up", 0x00FFFF}, {"_dn", 0xFF00FF, 2}};
    for (const auto& [suffix, color, height] : faces) {
        // Runs before the picture of this round is saved, so the utility has to fail with none to
        // five of the six present.
        EXPECT_EQ(run("sphereMap", "größe.dds höhe"), 1) << "without " << suffix;
        ComPtr<IDirect3DTexture9> texture;
        device->CreateTexture(1, height, 1, 0, D3DFMT_X8R8G8B8, D3DPOOL_SCRATCH, texture.put(), nullptr);
        D3DLOCKED_RECT locked;
        ASSERT_EQ(texture->LockRect(0, &locked, nullptr, 0), D3D_OK);
        *static_cast<D3DCOLOR*>(locked.pBits) = color;
        texture->UnlockRect(0);
        const std::u16string path = (folder / (std::string("höhe") + suffix + ".dds")).u16string();
        ASSERT_EQ(D3DXSaveTextureToFileW(path.c_str(), D3DXIFF_DDS, texture.get(), nullptr), D3D_OK);
    }
    ASSERT_EQ(run("sphereMap", "größe.dds höhe"), 0);

    ComPtr<IDirect3DTexture9> map;
    // Keeps the size of the file instead of rounding it to powers of two, so that rows and columns
    // below are those that were written.
    ASSERT_EQ(D3DXCreateTextureFromFileExW(device.get(), (folder / "größe.dds").u16string().c_str(),
                                           D3DX_DEFAULT_NONPOW2, D3DX_DEFAULT_NONPOW2, 1, 0, D3DFMT_FROM_FILE,
                                           D3DPOOL_SCRATCH, D3DX_DEFAULT, D3DX_DEFAULT, 0, nullptr, nullptr, map.put()),
              D3D_OK);
    D3DLOCKED_RECT locked;
    ASSERT_EQ(map->LockRect(0, &locked, nullptr, D3DLOCK_READONLY), D3D_OK);
    const auto* horizon =
        reinterpret_cast<const D3DCOLOR*>(static_cast<const char*>(locked.pBits) + 128 * locked.Pitch);
    // 128 columns are a quarter turn. The second number is an index into faces: column 0 shows
    // _lt, 128 _ft, 256 _rt and 384 _bk.
    for (const auto& [column, face] : {std::pair(0, 2), {128, 0}, {256, 3}, {384, 1}})
        EXPECT_EQ(horizon[column] & 0xFFFFFF, faces[face].color) << column;
}
