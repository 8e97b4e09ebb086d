// Makes the textures of a data folder's library, with their originals. All of them are computed.

#include "canvas.h"
#include "foundation/binarystreams.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "host/host.h"
#include "host/module.h"
#include "norvane/textures.h"
#include "usage.h"

#include <cstdio>
#include <stdexcept>

using namespace renderer;

namespace {

constexpr const char* usage = R"(norvane_makesamples DATA

Computes the sample textures anew and adds them to a library, which takes some minutes. Those that it has already keep
their identifiers:

    norvane_makesamples data

  DATA  a folder with the content of a game: the textures go into its folder tex, their originals into
        root/working/MasterTextures
)";

struct Sample {
    const WChar* name;
    const WChar* category;
    Texel (*surface)(const CVector2& at);
    float hollows;  // how dark they are
    float relief;   // in texels; 0 without a normal map
    TextureFormat format = TextureFormat::dxt1;
};

// clang-format off
constexpr Sample samples[] = {
    {u"brick",      u"Walls",  brick,        1.3f, 10},
    {u"cobbles",    u"Floors", cobbles,      1.0f, 18},
    {u"planks",     u"Floors", planks,       0.8f,  5},
    {u"marble",     u"Floors", marble,       0.0f,  0},
    {u"treadplate", u"Metal",  treadPlate,   0.7f, 10},
    {u"paint",      u"Metal",  peelingPaint, 1.2f,  6},
    {u"fence",      u"Metal",  fence,        0.0f,  0, TextureFormat::dxt5},
    {u"grass",      u"Nature", grass,        0.9f,  0},
    {u"sand",       u"Nature", sand,         0.5f,  7},
    {u"tartan",     u"Cloth",  tartan,       0.0f,  0},
    {u"leaves",     u"Nature", leaves,       0.9f,  0, TextureFormat::dxt5},
    {u"window",     u"Walls",  window,       0.6f,  0, TextureFormat::dxt5},
};
// clang-format on

// Of animations.
constexpr uint32_t frameCount = 24, framesPerSecond = 6;
constexpr bool isInterpolated = true;

using ImagePtr = ReleasePtr<ITBImage>;

class Workshop {
public:
    // All new files go into the folder `work`.
    Workshop(const std::filesystem::path& data, const std::filesystem::path& work);

    void makeSurfaces();
    void makeWater();
    void makeSky();
    void makeSkyBox();
    void makeCoronas();
    void makeRidge();
    void makeShimmer();
    void makeWisps();
    void saveLibrary();

private:
    // Before each, because some take long.
    void tell(const WText& name);
    ImagePtr makeImage(uint32_t width, uint32_t height, const std::vector<uint32_t>& pixels);
    ImagePtr makeImage(uint32_t edge, const std::vector<uint32_t>& pixels) { return makeImage(edge, edge, pixels); }
    void addPicture(const WText& name, const WChar* category, TextureFormat format, ITBImage& image);
    ImagePtr makeFrames(const WText& name, uint32_t edge, Texel (*surface)(const CVector2& at, float time));
    void keepOriginal(ITBImage& image, const WText& name);
    void classify(uint64_t identifier, const WChar* category);

    size_t begun_ = 0;
    std::filesystem::path masters_;
    host::Module module_;
    host::Host host_;
    ReleasePtr<IRenderer> renderer_;
};

Workshop::Workshop(const std::filesystem::path& data, const std::filesystem::path& work)
    : masters_(work / "root/working/MasterTextures"), host_(data, work, "<renderer><NullDev/></renderer>") {
    std::filesystem::create_directories(masters_);
    renderer_ = host_.createRenderer(*module_.factory(), {.width = 64, .height = 64});
    if (!renderer_) throw std::runtime_error(host_.sink.lastText());
}

void Workshop::tell(const WText& name) {
    constexpr size_t others = 8;
    std::printf("%zu of %zu: %s\n", ++begun_, std::size(samples) + others, wideToUtf8(name).c_str());
    std::fflush(stdout);
}

ImagePtr Workshop::makeImage(uint32_t width, uint32_t height, const std::vector<uint32_t>& pixels) {
    ImagePtr image(renderer_->getTextureBuilder()->createImageFromPixels(pixels.data(), width, height, true));
    if (!image) throw std::bad_alloc();
    return image;
}

void Workshop::addPicture(const WText& name, const WChar* category, TextureFormat format, ITBImage& image) {
    keepOriginal(image, name);
    classify(renderer_->getTextureLibrary()->addColor(static_cast<uint32_t>(format), &image, name.c_str()), category);
}

// What the library makes the file from again, should that be lost or want another format.
void Workshop::keepOriginal(ITBImage& image, const WText& name) {
    image.generateMipmaps();
    if (!image.saveToFile((masters_ / (name + u".dds")).u16string().c_str())) throw write_error();
}

void Workshop::classify(uint64_t identifier, const WChar* category) {
    renderer_->getTextureLibrary()->setCategory(identifier, category);
}

void Workshop::makeSurfaces() {
    constexpr uint32_t edge = 512;
    ITextureLibrary& library = *renderer_->getTextureLibrary();
    for (const Sample& sample : samples) {
        tell(sample.name);
        Canvas canvas(edge, sample.surface);
        canvas.darkenHollows(sample.hollows);
        addPicture(sample.name, sample.category, sample.format, *makeImage(edge, canvas.colors()));
        if (sample.relief == 0) continue;

        const WText name = WText(sample.name) + u"_normal";
        const ImagePtr normals = makeImage(edge, canvas.normals(sample.relief));
        keepOriginal(*normals, name);
        classify(library.addNormalMap(normals.get(), name.c_str()), sample.category);
    }
}

// The original of an animation ends like its file.
ImagePtr Workshop::makeFrames(const WText& name, uint32_t edge, Texel (*surface)(const CVector2& at, float time)) {
    tell(name);
    ImagePtr pack(renderer_->getTextureBuilder()->createImagePack());
    for (uint32_t frame = 0; frame < frameCount; ++frame) {
        const float time = static_cast<float>(frame) / frameCount;
        const Canvas canvas(edge, [&](const CVector2& at) { return surface(at, time); });
        queryInterface<ITBImagePack>(pack->getStorageInterface())->add(makeImage(edge, canvas.colors()).release());
    }
    CMemoryWriteStream original;
    CSStreamWriter writer(original);
    if (!pack->saveToStream(&original)) throw std::bad_alloc();
    writer.writeValue<uint32_t>(framesPerSecond);
    writer.writeBool(isInterpolated);
    memoryToFile((masters_ / (name + u".dds")).u16string(), original.bytes);
    return pack;
}

void Workshop::makeWater() {
    constexpr float waveHeight = 5;  // in texels
    ITextureLibrary& library = *renderer_->getTextureLibrary();
    const ImagePtr colors = makeFrames(u"water", 256, water), heights = makeFrames(u"ripples", 128, ripples);
    classify(library.addAnimated(static_cast<uint32_t>(TextureFormat::dxt1), colors.get(), u"water", framesPerSecond,
                                 isInterpolated),
             u"Nature");
    classify(library.addAnimatedHeightMap(waveHeight, heights.get(), u"ripples", framesPerSecond, isInterpolated),
             u"Nature");
}

void Workshop::makeSky() {
    tell(u"sky");
    constexpr uint32_t edge = 256;
    // Where the pixels of each side lie: a direction for its middle, and those to the right and down.
    static constexpr CVector3 sides[6][3] = {
        {{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}}, {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},
        {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}}, {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}},
    };
    std::vector<ImagePtr> images;
    ITBImage* pointers[6];
    for (const auto& [middle, right, down] : sides) {
        const Canvas canvas(edge, [&](const CVector2& at) {
            return Texel{sky(normalizeVector3(middle + right * (2 * at.x - 1) + down * (2 * at.y - 1)))};
        });
        images.push_back(makeImage(edge, canvas.colors()));
        pointers[images.size() - 1] = images.back().get();
    }
    const ImagePtr cube(renderer_->getTextureBuilder()->createCubeImage(pointers));
    addPicture(u"sky", u"Nature", TextureFormat::dxt1, *cube);
}

// The same sky, as scenes have it: a picture for each face.
void Workshop::makeSkyBox() {
    tell(u"skybox");
    constexpr uint32_t edge = 512;
    struct Face {
        const WChar* name;
        CVector3 middle, right, down;  // as those of a cube
    };
    static constexpr Face faces[] = {
        {u"skybox_south", {0, 0, -1}, {-1, 0, 0}, {0, -1, 0}}, {u"skybox_north", {0, 0, 1}, {1, 0, 0}, {0, -1, 0}},
        {u"skybox_west", {-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},   {u"skybox_east", {1, 0, 0}, {0, 0, -1}, {0, -1, 0}},
        {u"skybox_up", {0, 1, 0}, {1, 0, 0}, {0, 0, 1}},       {u"skybox_down", {0, -1, 0}, {1, 0, 0}, {0, 0, 1}},
    };
    for (const auto& [name, middle, right, down] : faces) {
        const Canvas canvas(edge, [&](const CVector2& at) {
            return Texel{sky(normalizeVector3(middle + right * (2 * at.x - 1) + down * (2 * at.y - 1)))};
        });
        addPicture(name, u"Sky", TextureFormat::dxt1, *makeImage(edge, canvas.colors()));
    }
}

// Square cells, side by side.
void Workshop::makeCoronas() {
    tell(u"coronas");
    constexpr uint32_t edge = 128, width = edge * coronaCount;
    std::vector<uint32_t> pixels(size_t{width} * edge);
    for (int number = 0; number < coronaCount; ++number) {
        const Canvas canvas(edge, [&](const CVector2& at) { return Texel{corona(number, at)}; });
        const std::vector<uint32_t> cell = canvas.colors();
        for (uint32_t y = 0; y < edge; ++y)
            std::copy_n(cell.begin() + y * edge, edge,
                        pixels.begin() + y * width + static_cast<uint32_t>(number) * edge);
    }
    addPicture(u"coronas", u"Light", TextureFormat::argb, *makeImage(width, edge, pixels));
}

// For behind a scene: its colours are multiplied by its alpha.
void Workshop::makeRidge() {
    tell(u"ridge");
    constexpr uint32_t edge = 512;
    std::vector<uint32_t> pixels = Canvas(edge, ridge).colors();
    for (uint32_t& pixel : pixels) {
        const uint32_t alpha = pixel >> 24;
        uint32_t multiplied = alpha << 24;
        for (const int shift : {0, 8, 16}) multiplied |= (pixel >> shift & 0xFF) * alpha / 0xFF << shift;
        pixel = multiplied;
    }
    addPicture(u"ridge", u"Nature", TextureFormat::dxt5, *makeImage(edge, pixels));
}

void Workshop::makeShimmer() {
    tell(u"shimmer");
    constexpr uint32_t edge = 128;
    addPicture(u"shimmer", u"Light", TextureFormat::argb, *makeImage(edge, Canvas(edge, shimmer).colors()));
}

void Workshop::makeWisps() {
    tell(u"wisps");
    constexpr uint32_t edge = 256;
    addPicture(u"wisps", u"Nature", TextureFormat::argb, *makeImage(edge, Canvas(edge, wisps).colors()));
}

void Workshop::saveLibrary() {
    if (!renderer_->getTextureLibrary()->save()) throw write_error();
}

void makeSamples(const std::filesystem::path& data) {
    const std::filesystem::path work = std::filesystem::temp_directory_path() / "norvane_samples";
    std::filesystem::remove_all(work);
    std::filesystem::create_directories(work);
    {
        Workshop workshop(data, work);
        workshop.makeSurfaces();
        workshop.makeWater();
        workshop.makeSky();
        workshop.makeSkyBox();
        workshop.makeCoronas();
        workshop.makeRidge();
        workshop.makeShimmer();
        workshop.makeWisps();
        workshop.saveLibrary();
    }
    constexpr auto replacing =
        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing;
    for (const char* folder : {"tex", "root"}) std::filesystem::copy(work / folder, data / folder, replacing);
    std::filesystem::remove_all(work);
}

}  // namespace

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 1, 1, usage)) return *exitCode;
    try {
        makeSamples(argv[1]);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
