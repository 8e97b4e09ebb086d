/*
 * Loads textures through the D3DX file functions from DDS and PNG images built in memory, and
 * checks their size, levels, format, contents and error codes. gradedChain fills an image with
 * known byte values, writeDds or writePng turns it into the bytes of a file, and after loading a
 * single byte tells which level the texels came from. The tests share a fixture that owns the
 * device. The later ones look at the order of the checks, at memory that caller and texture hold
 * together, and at what saving leaves on disk.
 */
#include "image/convert.h"
#include "image/imagefile.h"
#include "platform/device/fixture.h"
#include "scratch.h"

#include <d3dx9.h>

#include <cstring>

using namespace image;

namespace {

// A different grey for each level, so that nobody can mistake one for another.
Image gradedChain(D3DFORMAT format, uint32_t width, uint32_t height, uint32_t levels, uint32_t faces = 1) {
    Image image(*findPixelFormat(format), width, height, levels, faces);
    for (uint32_t face = 0; face < faces; ++face) {
        for (uint32_t level = 0; level < levels; ++level) {
            const Texels texels = image.texels(face, level);
            // The value rises by 20 per face and by 1 per level, starting at 1, so it stays
            // distinct for up to 20 levels: face 5, level 1 gives 102. The size is counted in rows
            // of the format and not in texel lines, because one row of a DXT format holds blocks
            // that are four texels high.
            std::memset(texels.bytes, static_cast<int>(face * 20 + level + 1),
                        texels.pitch * rowCount(*image.format, texels.height));
        }
    }
    return image;
}

// One byte is enough to recognise a level, since gradedChain fills it evenly. Which channel it
// belongs to depends on the format: blue in A8R8G8B8, luminance in L8 and A8L8, alpha in DXT3. It
// is copied before the unlock because pBits is only valid while the level is locked.
uint8_t firstByte(IDirect3DTexture9* texture, UINT level) {
    D3DLOCKED_RECT locked;
    EXPECT_EQ(texture->LockRect(level, &locked, nullptr, D3DLOCK_READONLY), D3D_OK);
    const uint8_t byte = *static_cast<const uint8_t*>(locked.pBits);
    texture->UnlockRect(level);
    return byte;
}

class TextureFiles : public testing::Test {
protected:
    // Members are destroyed in reverse order, so the device goes first, while the guard is still
    // alive.
    HookGuard hooks_;
    ComPtr<IDirect3DDevice9> device_ = makeDevice(D3DDEVTYPE_NULLREF);
};

}  // namespace

TEST_F(TextureFiles, GetTheSizeLevelsAndFormatThatTheCallerWants) {
    const std::vector<uint8_t> dds = writeDds(gradedChain(D3DFMT_A8R8G8B8, 64, 32, 7));
    const std::vector<uint8_t> png = writePng(gradedChain(D3DFMT_L8, 20, 10, 1));
    // These three ask for different things: the value from the file, the file's size without
    // rounding to powers of two, and the library's own choice. As a size, the last rounds up,
    // which turns 20 x 10 into 32 x 16; as a level count it asks for the full chain, 20, 10, 5, 2,
    // 1.
    const UINT file = D3DX_FROM_FILE, size = D3DX_DEFAULT_NONPOW2, any = D3DX_DEFAULT;
    // The second row skips two levels: 64 x 32 becomes 16 x 8, and its texels come from level 2,
    // whose grey is 3. The third row asks for the same size without skipping, so level 0 is scaled
    // down and the grey stays 1. It takes its level count from the file, but 16 x 8 has room for 5
    // levels and not for 7.
    struct Case {
        // Kept as a reference, since the check of info.Width tells the two files apart by address.
        const std::vector<uint8_t>& data;
        UINT width, height, levels;
        D3DFORMAT format;
        DWORD mipFilter;
        UINT resultWidth, resultHeight, resultLevels;
        D3DFORMAT resultFormat;
        // For DXT3 this is 255 and not the grey, because its blocks begin with the alpha values
        // and the picture is opaque.
        int firstByte;
    };
    // clang-format off
    const Case cases[] = {
        {dds, file, file, file, D3DFMT_FROM_FILE, any,                                             64, 32, 7, D3DFMT_A8R8G8B8, 1},
        {dds, 16,   8,    5,    D3DFMT_UNKNOWN,   D3DX_SKIP_DDS_MIP_LEVELS(2, D3DX_FILTER_NONE),   16, 8,  5, D3DFMT_A8R8G8B8, 3},
        {dds, 16,   8,    file, D3DFMT_UNKNOWN,   any,                                             16, 8,  5, D3DFMT_A8R8G8B8, 1},
        {dds, size, size, 1,    D3DFMT_X8R8G8B8,  any,                                             64, 32, 1, D3DFMT_X8R8G8B8, 1},
        {png, size, size, any,  D3DFMT_UNKNOWN,   any,                                             20, 10, 5, D3DFMT_L8,       1},
        {png, any,  any,  1,    D3DFMT_A8L8,      any,                                             32, 16, 1, D3DFMT_A8L8,     1},
        {png, 5,    5,    0,    D3DFMT_DXT3,      any,                                             5,  5,  3, D3DFMT_DXT3,     255},
    };
    // clang-format on
    for (const Case& c : cases) {
        // The distance from the first row is the number of the case, which a failure then prints.
        SCOPED_TRACE(&c - cases);
        ComPtr<IDirect3DTexture9> texture;
        D3DXIMAGE_INFO info;
        ASSERT_EQ(D3DXCreateTextureFromFileInMemoryEx(device_.get(), c.data.data(), static_cast<UINT>(c.data.size()),
                                                      c.width, c.height, c.levels, 0, c.format, D3DPOOL_MANAGED, any,
                                                      c.mipFilter, 0, &info, nullptr, texture.put()),
                  D3D_OK);
        D3DSURFACE_DESC desc;
        texture->GetLevelDesc(0, &desc);
        EXPECT_EQ(desc.Width, c.resultWidth);
        EXPECT_EQ(desc.Height, c.resultHeight);
        EXPECT_EQ(texture->GetLevelCount(), c.resultLevels);
        EXPECT_EQ(desc.Format, c.resultFormat);
        // The info describes the file and not the texture: 20 also where the PNG becomes a texture
        // 32 wide.
        EXPECT_EQ(info.Width, &c.data == &dds ? 64u : 20u);
        EXPECT_EQ(firstByte(texture.get(), 0), c.firstByte);
    }
}

TEST_F(TextureFiles, CubesAndFlatPicturesAreToldApart) {
    // Both files agree in format, size and levels, so that only the number of faces can make the
    // loader refuse one.
    const std::vector<uint8_t> cube = writeDds(gradedChain(D3DFMT_L8, 8, 8, 2, 6));
    const std::vector<uint8_t> flat = writeDds(gradedChain(D3DFMT_L8, 8, 8, 2, 1));
    const auto loadCube = [&](const std::vector<uint8_t>& data, IDirect3DCubeTexture9** texture) {
        return D3DXCreateCubeTextureFromFileInMemoryEx(device_.get(), data.data(), static_cast<UINT>(data.size()), 8, 2,
                                                       0, D3DFMT_UNKNOWN, D3DPOOL_SCRATCH, D3DX_DEFAULT, D3DX_DEFAULT,
                                                       0, nullptr, nullptr, texture);
    };
    ComPtr<IDirect3DCubeTexture9> texture;
    ASSERT_EQ(loadCube(cube, texture.put()), D3D_OK);
    D3DLOCKED_RECT locked;
    texture->LockRect(D3DCUBEMAP_FACE_NEGATIVE_Z, 1, &locked, nullptr, D3DLOCK_READONLY);
    // The negative z face is the last of the six, number 5, and level 1 adds 1 + 1, hence 102. A
    // loader that mixed up the order of faces and levels would find another value here.
    EXPECT_EQ(*static_cast<uint8_t*>(locked.pBits), 5 * 20 + 2);

    EXPECT_EQ(loadCube(flat, texture.put()), D3DXERR_INVALIDDATA);
    ComPtr<IDirect3DTexture9> wrong;
    EXPECT_EQ(D3DXCreateTextureFromFileInMemoryEx(device_.get(), cube.data(), static_cast<UINT>(cube.size()), 8, 8, 1,
                                                  0, D3DFMT_UNKNOWN, D3DPOOL_SCRATCH, D3DX_DEFAULT, D3DX_DEFAULT, 0,
                                                  nullptr, nullptr, wrong.put()),
              D3DXERR_INVALIDDATA);
}

TEST_F(TextureFiles, TellWhatWentWrong) {
    const std::vector<uint8_t> dds = writeDds(gradedChain(D3DFMT_A8R8G8B8, 4, 4, 1));
    const auto load = [&](const void* data, size_t size) {
        ComPtr<IDirect3DTexture9> texture;
        return D3DXCreateTextureFromFileInMemoryEx(device_.get(), data, static_cast<UINT>(size), 4, 4, 1, 0,
                                                   D3DFMT_UNKNOWN, D3DPOOL_MANAGED, D3DX_DEFAULT, D3DX_DEFAULT, 0,
                                                   nullptr, nullptr, texture.put());
    };
    // One byte short is already a fault in the file, even though the header is whole.
    EXPECT_EQ(load(dds.data(), dds.size() - 1), D3DXERR_INVALIDDATA);
    EXPECT_EQ(load(dds.data(), 0), D3DXERR_INVALIDDATA);
    // A null pointer is a mistake of the caller, while an empty buffer at a real address counts as
    // bad data.
    EXPECT_EQ(load(nullptr, 0), D3DERR_INVALIDCALL);
    // Only the next creation of a texture fails. The first load uses this up, so the second, with
    // the same arguments, has to succeed.
    devicehooks::failCreations(devicehooks::Kind::texture, 1);
    EXPECT_EQ(load(dds.data(), dds.size()), D3DERR_OUTOFVIDEOMEMORY);
    EXPECT_EQ(load(dds.data(), dds.size()), D3D_OK);
}

// The picture's data is cut off: whoever tries to read it finds a fault in the file.
TEST_F(TextureFiles, AreRefusedForTheirSizeBeforeTheyAreDecoded) {
    std::vector<uint8_t> png = writePng(gradedChain(D3DFMT_L8, 20'000, 1, 1));
    // The closing chunk of a PNG takes 12 bytes, so the cut also reaches into the chunk before it.
    // The header at the front stays readable, and with it the size.
    png.resize(png.size() - 20);
    const auto load = [&](UINT width) {
        ComPtr<IDirect3DTexture9> texture;
        return D3DXCreateTextureFromFileInMemoryEx(device_.get(), png.data(), static_cast<UINT>(png.size()), width, 1,
                                                   1, 0, D3DFMT_UNKNOWN, D3DPOOL_MANAGED, D3DX_DEFAULT, D3DX_DEFAULT, 0,
                                                   nullptr, nullptr, texture.put());
    };
    // The default size would round 20,000 up to 32,768. The answer blames the call and not the
    // file, which shows that the size was judged before the damaged data was read. With a width of
    // 100 the size passes, and decoding then meets the damage.
    EXPECT_EQ(load(D3DX_DEFAULT), D3DERR_INVALIDCALL);
    EXPECT_EQ(load(100), D3DXERR_INVALIDDATA);
}

// A large texture then costs one reading of its file.
TEST_F(TextureFiles, StayInMemoryThatIsGivenAway) {
    const std::vector<uint8_t> dds = writeDds(gradedChain(D3DFMT_DXT1, 64, 64, 7));
    const auto memory = std::make_shared<uint8_t[]>(dds.size());
    std::copy(dds.begin(), dds.end(), memory.get());
    ComPtr<IDirect3DTexture9> texture;
    // Hands over the shared pointer itself, not a bare address. Size, levels and format match the
    // file and no filter is asked for, so nothing has to be converted and the texels can stay
    // where they are.
    ASSERT_EQ(D3DXCreateTextureFromFileInMemoryEx(device_.get(), memory, static_cast<UINT>(dds.size()), 64, 64, 7, 0,
                                                  D3DFMT_UNKNOWN, D3DPOOL_MANAGED, D3DX_FILTER_NONE, D3DX_FILTER_NONE,
                                                  0, nullptr, nullptr, texture.put()),
              D3D_OK);
    D3DLOCKED_RECT locked;
    ASSERT_EQ(texture->LockRect(0, &locked, nullptr, D3DLOCK_READONLY), D3D_OK);
    // A DDS file starts with a 4 byte mark and a 124 byte header, so level 0 begins at byte 128 of
    // the caller's own memory.
    EXPECT_EQ(locked.pBits, memory.get() + 128);
    // One owner is this test, the other keeps the memory alive for the texture.
    EXPECT_EQ(memory.use_count(), 2);
}

TEST_F(TextureFiles, SaveTexturesWithAllLevels) {
    const std::vector<uint8_t> dds = writeDds(gradedChain(D3DFMT_DXT5, 16, 16, 5, 6));
    const std::filesystem::path path = scratchFolder() / "saved.dds";
    const std::u16string name = path.u16string();
    ComPtr<IDirect3DCubeTexture9> texture;
    ASSERT_EQ(D3DXCreateCubeTextureFromFileInMemoryEx(
                  device_.get(), dds.data(), static_cast<UINT>(dds.size()), D3DX_FROM_FILE, D3DX_FROM_FILE, 0,
                  D3DFMT_FROM_FILE, D3DPOOL_SCRATCH, D3DX_DEFAULT, D3DX_DEFAULT, 0, nullptr, nullptr, texture.put()),
              D3D_OK);
    ASSERT_EQ(D3DXSaveTextureToFileW(name.c_str(), D3DXIFF_DDS, texture.get(), nullptr), D3D_OK);
    const FileContent saved = loadFile(path);
    // Equal bytes mean that header, order of faces and all five levels came through loading and
    // saving unchanged.
    EXPECT_EQ(std::vector(saved.bytes.begin(), saved.bytes.end()), dds);

    // What cannot be saved leaves the old file alone, and nothing beside it.
    EXPECT_EQ(D3DXSaveTextureToFileW(name.c_str(), D3DXIFF_TGA, texture.get(), nullptr), D3DERR_INVALIDCALL);
    // Uses the saved file as if it were a folder, so that the new file cannot be created.
    const std::u16string nowhere = (path / "deeper.dds").u16string();
    EXPECT_EQ(D3DXSaveTextureToFileW(nowhere.c_str(), D3DXIFF_DDS, texture.get(), nullptr), E_FAIL);
    EXPECT_EQ(std::filesystem::file_size(path), dds.size());
    // Counts everything in the folder, so a leftover temporary file would show. This relies on the
    // scratch folder holding nothing else.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path.parent_path()), {}), 1);
}
