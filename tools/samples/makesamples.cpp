// Makes the textures of a data folder's library, with their originals. All but the ground of the abbey are computed.

#include "canvas.h"
#include "cutout.h"
#include "foundation/binarystreams.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "host/host.h"
#include "host/module.h"
#include "norvane/textures.h"
#include "paintedpicture.h"
#include "usage.h"
#include "workfolder.h"

#include <cstdio>
#include <stdexcept>

using namespace renderer;

namespace {

constexpr const char* usage = R"(norvane_makesamples DATA [NAME]

Computes the sample textures anew and adds them to a library, which takes some minutes. Those that it has already keep
their identifiers:

    norvane_makesamples data

  DATA  a folder with the content of a game: the textures go into its folder tex, their originals into
        root/working/MasterTextures
  NAME  of the only one to make
)";

// One row of the table below, from which makeSurfaces makes a colour texture and, with a relief, a
// normal map.
struct Sample {
    const WChar* name;
    const WChar* category;
    Texel (*surface)(const CVector2& at);
    float hollows;  // how dark they are
    float relief;   // in texels; 0 without a normal map
    TextureFormat format = TextureFormat::dxt1;
    uint32_t edge = 512;
    bool isCutOut = false;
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
    {u"leaves",     u"Nature", leaves,       0.9f,  0, TextureFormat::dxt5, 512, true},
    {u"window",     u"Walls",  window,       0.6f,  0, TextureFormat::dxt5},
    {u"ashlar",     u"Walls",  ashlar,       1.0f, 26, TextureFormat::dxt1, 1024},
    {u"limestone",  u"Walls",  limestone,    0.5f,  7},
    {u"plaster",    u"Walls",  plaster,      0.4f, 12},
    {u"flagstones", u"Floors", flagstones,   0.9f, 26, TextureFormat::dxt1, 1024},
    {u"slates",     u"Walls",  slates,       0.8f, 12},
    {u"oak",        u"Walls",  oak,          0.8f,  7},
    {u"gravel",     u"Floors", gravel,       0.8f,  9},
    {u"iron",       u"Metal",  iron,         0.8f,  4, TextureFormat::dxt1, 256},
    {u"bronze",     u"Metal",  bronze,       0.8f,  3, TextureFormat::dxt1, 256},
    {u"clay",       u"Things", clay,         0.5f,  4, TextureFormat::dxt1, 256},
    {u"wool",       u"Cloth",  wool,         0.6f,  0},
    {u"books",      u"Things", books,        0.6f,  0},
    {u"script",     u"Things", script,       0.0f,  0, TextureFormat::dxt1, 256},
    {u"banner",     u"Cloth",  banner,       0.3f,  0},
    {u"twigs",      u"Nature", twigs,        0.9f,  0, TextureFormat::dxt5, 512, true},
};
// clang-format on

// As materials draw them. The last level, which is seen where a twig shows its edge, can only be whole: it would make a
// needle of it.
constexpr CutOut leafy = {.alpha = 229, .smallest = 2, .sharpness = 8};

// Of animations.
constexpr uint32_t frameCount = 24, framesPerSecond = 6;
// 24 frames at 6 a second make a round of 4 seconds. Rate and interpolation go both to the library
// and behind the original's image, so the two must come from the same constants.
constexpr bool isInterpolated = true;

using ImagePtr = ReleasePtr<ITBImage>;

// Makes the samples one group after another and puts them into the library of one renderer. Each
// make method first asks begin(), then computes pixels, wraps them in an image, saves that as the
// original and adds it with its category. Nothing of the library is written until saveLibrary(),
// which therefore comes last.
class Workshop {
public:
    // All new files go into the folder `work`.
    Workshop(const std::filesystem::path& data, const std::filesystem::path& work, const WText& wanted);

    void makeSurfaces();
    void makeWater();
    void makeSky();
    void makeSkyBox(const WText& name, uint32_t edge, ColorRGB (*color)(const CVector3& direction));
    void makeGround();
    void makeCoronas();
    void makeRidge();
    void makeShimmer();
    void makeWisps();
    void saveLibrary();

private:
    // Before each: false for those that nobody wants. Some take long, so it tells of the others.
    bool begin(const WText& name);
    ImagePtr makeImage(uint32_t width, uint32_t height, const std::vector<uint32_t>& pixels);
    ImagePtr makeImage(uint32_t edge, const std::vector<uint32_t>& pixels) { return makeImage(edge, edge, pixels); }
    void addPicture(const WText& name, const WChar* category, TextureFormat format, ITBImage& image,
                    bool isCutOut = false);
    ImagePtr makeFrames(const WText& name, uint32_t edge, Texel (*surface)(const CVector2& at, float time));
    void keepOriginal(ITBImage& image, const WText& name);
    void classify(uint64_t identifier, const WChar* category);

    WText wanted_;  // empty for all
    // Set by begin() when a sample is wanted, and read by saveLibrary(), since it takes all the
    // make methods to know that a name fits none.
    bool isFound_ = false;
    std::filesystem::path masters_;
    // The order of these three matters: members are destroyed from the last to the first, so the
    // renderer goes before the host, and both before the module whose factory made it.
    host::Module module_;
    host::Host host_;
    ReleasePtr<IRenderer> renderer_;
};

Workshop::Workshop(const std::filesystem::path& data, const std::filesystem::path& work, const WText& wanted)
    : wanted_(wanted),
      masters_(work / "root/working/MasterTextures"),
      host_(data, work, "<renderer><NullDev/></renderer>") {
    // Has to exist before the first original is saved, and gives the work folder its "root", which
    // makeSamples copies at the end.
    std::filesystem::create_directories(masters_);
    renderer_ = host_.createRenderer(*module_.factory(), {.width = 64, .height = 64});
    if (!renderer_) throw std::runtime_error(host_.sink.lastText());
}

bool Workshop::begin(const WText& name) {
    if (!wanted_.empty() && name != wanted_) return false;
    isFound_ = true;
    std::printf("%s\n", wideToUtf8(name).c_str());
    // Shows the name before the long computation starts, also when the output goes to a pipe,
    // where it would wait in a buffer.
    std::fflush(stdout);
    return true;
}

// Only the address of the pixels is passed on, so the vector must hold width * height of them.
ImagePtr Workshop::makeImage(uint32_t width, uint32_t height, const std::vector<uint32_t>& pixels) {
    ImagePtr image(renderer_->getTextureBuilder()->createImageFromPixels(pixels.data(), width, height, true));
    if (!image) throw std::bad_alloc();
    return image;
}

void Workshop::addPicture(const WText& name, const WChar* category, TextureFormat format, ITBImage& image,
                          bool isCutOut) {
    // The order counts: cutOut works on the levels that generateMipmaps makes, and the original is
    // saved after both, so it holds the same cut levels as the texture in the library.
    image.generateMipmaps();
    if (isCutOut) cutOut(image, leafy);
    keepOriginal(image, name);
    classify(renderer_->getTextureLibrary()->addColor(static_cast<uint32_t>(format), &image, name.c_str()), category);
}

// What the library makes the file from again, should that be lost or want another format.
void Workshop::keepOriginal(ITBImage& image, const WText& name) {
    if (!image.saveToFile((masters_ / (name + u".dds")).u16string().c_str())) throw write_error();
}

void Workshop::classify(uint64_t identifier, const WChar* category) {
    renderer_->getTextureLibrary()->setCategory(identifier, category);
}

void Workshop::makeSurfaces() {
    ITextureLibrary& library = *renderer_->getTextureLibrary();
    for (const Sample& sample : samples) {
        if (!begin(sample.name)) continue;
        const uint32_t edge = sample.edge;
        Canvas canvas(edge, sample.surface);
        // A strength of 0 gives the factor 1 everywhere and leaves the colours as they are, so
        // samples without hollows need no case of their own.
        canvas.darkenHollows(sample.hollows);
        // The image is a temporary that lives until the end of this statement, so addPicture must
        // be done with it when it returns.
        addPicture(sample.name, sample.category, sample.format, *makeImage(edge, canvas.colors()), sample.isCutOut);
        if (sample.relief == 0) continue;

        // The normal map comes along with its colours and is not asked for in begin(): "brick"
        // makes both, while "brick_normal" as NAME finds nothing.
        const WText name = WText(sample.name) + u"_normal";
        const ImagePtr normals = makeImage(edge, canvas.normals(sample.relief));
        // The steps of addPicture are repeated here because a normal map enters the library by
        // another call than colours.
        normals->generateMipmaps();
        keepOriginal(*normals, name);
        classify(library.addNormalMap(normals.get(), name.c_str()), sample.category);
    }
}

// The original of an animation ends like its file.
ImagePtr Workshop::makeFrames(const WText& name, uint32_t edge, Texel (*surface)(const CVector2& at, float time)) {
    ImagePtr pack(renderer_->getTextureBuilder()->createImagePack());
    for (uint32_t frame = 0; frame < frameCount; ++frame) {
        // Runs from 0 to 23/24. Time 1 is left out because it is where the next round begins, and
        // its start would be shown twice.
        const float time = static_cast<float>(frame) / frameCount;
        const Canvas canvas(edge, [&](const CVector2& at) { return surface(at, time); });
        // release() gives up the pointer, so from here on the frame belongs to the pack.
        queryInterface<ITBImagePack>(pack->getStorageInterface())->add(makeImage(edge, canvas.colors()).release());
    }
    CMemoryWriteStream original;
    CSStreamWriter writer(original);
    // The image goes first and the two values follow it: the stream is written in this order, so
    // moving a line changes the format of the file.
    if (!pack->saveToStream(&original)) throw std::bad_alloc();
    writer.writeValue<uint32_t>(framesPerSecond);
    writer.writeBool(isInterpolated);
    memoryToFile((masters_ / (name + u".dds")).u16string(), original.bytes);
    return pack;
}

void Workshop::makeWater() {
    // One name stands for both animations; "ripples" can't be asked for by itself.
    if (!begin(u"water")) return;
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
    if (!begin(u"sky")) return;
    constexpr uint32_t edge = 256;
    // Where the pixels of each side lie: a direction for its middle, and those to the right and down.
    static constexpr CVector3 sides[6][3] = {
        {{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}}, {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},
        {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}}, {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}},
    };
    // Owns the sides, while `pointers` merely refers to them, so it has to live until the cube is
    // made.
    std::vector<ImagePtr> images;
    ITBImage* pointers[6];
    for (const auto& [middle, right, down] : sides) {
        // Moves the place from 0 to 1 onto -1 to 1 around the middle of the side. The upper left
        // corner of the first side thus looks along (1, 1, 1) before its length is made 1.
        const Canvas canvas(edge, [&](const CVector2& at) {
            return Texel{sky(normalizeVector3(middle + right * (2 * at.x - 1) + down * (2 * at.y - 1)))};
        });
        images.push_back(makeImage(edge, canvas.colors()));
        pointers[images.size() - 1] = images.back().get();
    }
    const ImagePtr cube(renderer_->getTextureBuilder()->createCubeImage(pointers));
    addPicture(u"sky", u"Nature", TextureFormat::dxt1, *cube);
}

// As scenes have it: a picture for each face.
void Workshop::makeSkyBox(const WText& name, uint32_t edge, ColorRGB (*color)(const CVector3& direction)) {
    // Asks for the name without the ending of a face, so all six are made or none.
    if (!begin(name)) return;
    struct Face {
        const WChar* name;
        CVector3 middle, right, down;  // as those of a cube
    };
    static constexpr Face faces[] = {
        {u"_south", {0, 0, -1}, {-1, 0, 0}, {0, -1, 0}}, {u"_north", {0, 0, 1}, {1, 0, 0}, {0, -1, 0}},
        {u"_west", {-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},   {u"_east", {1, 0, 0}, {0, 0, -1}, {0, -1, 0}},
        {u"_up", {0, 1, 0}, {1, 0, 0}, {0, 0, 1}},       {u"_down", {0, -1, 0}, {1, 0, 0}, {0, 0, 1}},
    };
    for (const auto& face : faces) {
        const Canvas canvas(edge, [&](const CVector2& at) {
            return Texel{
                color(normalizeVector3(face.middle + face.right * (2 * at.x - 1) + face.down * (2 * at.y - 1)))};
        });
        // Each face is a texture of its own, such as "dusk_up", and not a side of one cube as in
        // makeSky.
        addPicture(name + face.name, u"Sky", TextureFormat::dxt1, *makeImage(edge, canvas.colors()));
    }
}

// Of the place that the folder "world" describes: a map, which somebody has painted.
void Workshop::makeGround() {
    if (!begin(u"ground")) return;
    const image::Picture map = readPicture(host_.files, "world/ground.png");
    std::vector<uint32_t> pixels;
    // Four bytes a pixel, red first, become one number with alpha on top: 10, 20, 30 and FF in
    // hexadecimal give 0xFF102030.
    for (size_t i = 0; i < map.rgba.size(); i += 4)
        pixels.push_back(uint32_t{map.rgba[i + 3]} << 24 | uint32_t{map.rgba[i]} << 16 |
                         uint32_t{map.rgba[i + 1]} << 8 | map.rgba[i + 2]);
    addPicture(u"ground", u"Nature", TextureFormat::dxt5, *makeImage(map.width, map.height, pixels));
}

// Square cells, side by side.
void Workshop::makeCoronas() {
    if (!begin(u"coronas")) return;
    // One row of cells, so the width grows with their number and the height stays that of a cell.
    constexpr uint32_t edge = 128, width = edge * coronaCount;
    std::vector<uint32_t> pixels(size_t{width} * edge);
    for (int number = 0; number < coronaCount; ++number) {
        const Canvas canvas(edge, [&](const CVector2& at) { return Texel{corona(number, at)}; });
        const std::vector<uint32_t> cell = canvas.colors();
        // A cell is copied row by row, as its rows lie `width` apart in the wide picture: row 1 of
        // cell 2 begins at width + 256.
        for (uint32_t y = 0; y < edge; ++y)
            std::copy_n(cell.begin() + y * edge, edge,
                        pixels.begin() + y * width + static_cast<uint32_t>(number) * edge);
    }
    addPicture(u"coronas", u"Light", TextureFormat::argb, *makeImage(width, edge, pixels));
}

// For behind a scene: its colours are multiplied by its alpha.
void Workshop::makeRidge() {
    if (!begin(u"ridge")) return;
    constexpr uint32_t edge = 512;
    std::vector<uint32_t> pixels = Canvas(edge, ridge).colors();
    for (uint32_t& pixel : pixels) {
        const uint32_t alpha = pixel >> 24;
        uint32_t multiplied = alpha << 24;
        // Multiplies before it divides, as alpha / 0xFF alone would be 0 for everything but opaque
        // pixels. A colour of 200 with an alpha of 128 becomes 100. This is done before addPicture
        // makes the smaller levels, so they are averaged from multiplied colours.
        for (const int shift : {0, 8, 16}) multiplied |= (pixel >> shift & 0xFF) * alpha / 0xFF << shift;
        pixel = multiplied;
    }
    addPicture(u"ridge", u"Nature", TextureFormat::dxt5, *makeImage(edge, pixels));
}

void Workshop::makeShimmer() {
    if (!begin(u"shimmer")) return;
    constexpr uint32_t edge = 128;
    addPicture(u"shimmer", u"Light", TextureFormat::argb, *makeImage(edge, Canvas(edge, shimmer).colors()));
}

void Workshop::makeWisps() {
    if (!begin(u"wisps")) return;
    constexpr uint32_t edge = 256;
    addPicture(u"wisps", u"Nature", TextureFormat::argb, *makeImage(edge, Canvas(edge, wisps).colors()));
}

void Workshop::saveLibrary() {
    // Without a wanted name, begin() accepts the first sample and this can't happen. Otherwise it
    // stops before anything is saved, and before makeSamples copies.
    if (!isFound_) throw std::runtime_error("there is no sample '" + wideToUtf8(wanted_) + "'");
    if (!renderer_->getTextureLibrary()->save()) throw write_error();
}

void makeSamples(const std::filesystem::path& data, const WText& wanted) {
    // Everything is made in this folder first. When a step throws, the copy at the end is not
    // reached, so it replaces nothing in the data folder.
    const WorkFolder temporary;
    const std::filesystem::path& work = temporary.path;
    {
        // The block destroys the workshop, and with it renderer, host and module, before their
        // files are copied.
        Workshop workshop(data, work, wanted);
        workshop.makeSurfaces();
        workshop.makeWater();
        workshop.makeSky();
        workshop.makeSkyBox(u"skybox", 512, sky);
        workshop.makeSkyBox(u"dusk", 1024, dusk);
        workshop.makeGround();
        workshop.makeCoronas();
        workshop.makeRidge();
        workshop.makeShimmer();
        workshop.makeWisps();
        workshop.saveLibrary();
    }
    constexpr auto replacing =
        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing;
    // Merges into the data folder: files of the same name are replaced, others stay. Both folders
    // must exist in the work folder, since copy throws for a missing source.
    for (const char* folder : {"tex", "root"}) std::filesystem::copy(work / folder, data / folder, replacing);
}

}  // namespace

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 1, 2, usage)) return *exitCode;
    try {
        // Without NAME the text is empty, which begin() takes as a wish for every sample.
        makeSamples(argv[1], argc > 2 ? utf8ToWide(argv[2]) : WText());
        return 0;
    } catch (const std::exception& error) {
        // What the steps above throw, from a failed write to an unknown name, ends up here as one
        // line and the exit code 1.
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
