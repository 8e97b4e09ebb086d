// Grows the plants of a data folder, and sows the sample meadow.

#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "growth.h"
#include "hill.h"
#include "host/host.h"
#include "host/module.h"
#include "mesh.h"
#include "norvane/textures.h"
#include "samples/canvas.h"
#include "samples/cutout.h"
#include "usage.h"
#include "workfolder.h"

#include <cstdio>
#include <span>
#include <stdexcept>

using namespace renderer;

namespace {

constexpr const char* usage = R"(norvane_makemeadow DATA [PLANT...]

Grows the plants that DATA/plants.xml describes, or only some of them. Each becomes a texture of the library and a
prefab for meadows, with the plant's name. The plant "hill" stands for the sample meadow: its ground, and the picture
of what grows where.

    norvane_makemeadow data poppy hill

  DATA  a folder with the content of a game
)";

// Meadows cut plants out where the alpha is lower.
constexpr uint32_t cutAlpha = 200;

// `grow` and `layHill` can be called in any number, but `save` has to come after the last of them,
// since it writes the library that they add their textures to.
class Garden {
public:
    // All new files go into the folder `work`.
    Garden(const std::filesystem::path& data, const std::filesystem::path& work);

    void grow(const Plant& plant);
    void layHill();
    void save();

private:
    // With `isSolid` the alpha of the growth is replaced by 1 at each point. `grow` sets it for
    // stones, which are the plants with more than 0 sides.
    void addPlantTexture(const Growth& growth, uint32_t edge, bool isSolid, const WText& name);
    ReleasePtr<ITBImage> paint(uint32_t edge, const std::function<Texel(const CVector2& at)>& surface);
    void addTexture(ITBImage& image, const WText& name);

    const std::filesystem::path work_;
    host::Module module_;
    host::Host host_;
    // Members are destroyed from the last to the first, so the renderer goes before the host and
    // the module that it was made from. Moving it up would turn that around.
    ReleasePtr<IRenderer> renderer_;
};

Garden::Garden(const std::filesystem::path& data, const std::filesystem::path& work)
    : work_(work), host_(data, work, "<renderer><NullDev/></renderer>") {
    // `grow` and `layHill` write straight into these folders, so they have to be there first.
    for (const char* folder : {"prefab", "mesh"}) std::filesystem::create_directories(work / folder);
    renderer_ = host_.createRenderer(*module_.factory(), {.width = 64, .height = 64});
    if (!renderer_) throw std::runtime_error(host_.sink.lastText());
}

void Garden::grow(const Plant& plant) {
    std::printf("%s\n", plant.name.c_str());
    std::fflush(stdout);
    const Growth growth(plant);
    // This name ties the results together: for "poppy" the library gets the texture plant_poppy,
    // the description names plant_poppy as its material, and the prefab file is called just poppy.
    const std::string texture = "plant_" + plant.name;
    addPlantTexture(growth, plant.texels, plant.sides > 0, latin1ToWide(texture));
    const std::string description = shapePlant(plant, growth).describe(texture);
    CMemoryReadStream source(description);
    CMemoryWriteStream prefab;
    if (!renderer_->importPrefabPrimitive(&prefab, &source, &host_.sink))
        throw std::runtime_error(host_.sink.lastText());
    memoryToFile((work_ / "prefab" / plant.name).u16string(), prefab.bytes);
}

// With its smaller levels.
ReleasePtr<ITBImage> Garden::paint(uint32_t edge, const std::function<Texel(const CVector2& at)>& surface) {
    const std::vector<uint32_t> pixels = Canvas(edge, surface).colors();
    ReleasePtr<ITBImage> image(renderer_->getTextureBuilder()->createImageFromPixels(pixels.data(), edge, edge, true));
    if (!image) throw std::bad_alloc();
    // This comes before `addPlantTexture` calls `cutOut`, which thus gets an image that has its
    // smaller levels.
    image->generateMipmaps();
    return image;
}

void Garden::addTexture(ITBImage& image, const WText& name) {
    ITextureLibrary& library = *renderer_->getTextureLibrary();
    // The inner call runs first: it gives the id that the category is set for.
    library.setCategory(library.addColor(static_cast<uint32_t>(TextureFormat::dxt5), &image, name.c_str()), u"Plants");
}

void Garden::addPlantTexture(const Growth& growth, uint32_t edge, bool isSolid, const WText& name) {
    const auto image = paint(edge, [&](const CVector2& at) {
        Texel texel = growth.at(at);
        if (isSolid) texel.alpha = 1;
        return texel;
    });
    cutOut(*image, {.alpha = cutAlpha});
    addTexture(*image, name);
}

void Garden::layHill() {
    std::printf("hill\n");
    // The painted image is a temporary that lives until the end of this statement, long enough for
    // `addTexture`, which borrows it.
    addTexture(*paint(512, hillSurface), u"hill");
    const std::vector<uint8_t> picture = image::writePng(sowHill());
    memoryToFile((work_ / "meadow.png").u16string(), {reinterpret_cast<const char*>(picture.data()), picture.size()});
    // Unlike a plant, the hill stays a description: it is not imported as a prefab.
    memoryToFile((work_ / "mesh/hill.xml").u16string(), shapeHill().describe("hill"));
}

void Garden::save() {
    if (!renderer_->getTextureLibrary()->save()) throw write_error();
}

void makeMeadow(const std::filesystem::path& data, std::span<char*> wanted) {
    const std::vector<Plant> plants = readPlants(data / "plants.xml");
    // All names are checked before any work starts, so a mistake in the last one does not cost the
    // growth of the others. "hill" passes without being in plants.xml.
    for (const std::string_view name : wanted)
        if (name != "hill" && std::ranges::find(plants, name, &Plant::name) == plants.end())
            throw std::runtime_error("there is no plant '" + std::string(name) + "'");
    const WorkFolder temporary;
    const std::filesystem::path& work = temporary.path;
    const auto isWanted = [&](std::string_view name) {
        // As `name` is a string_view, this compares the letters and not the pointers of argv.
        return wanted.empty() || std::ranges::find(wanted, name) != wanted.end();
    };
    {
        // The garden ends with this block, so the renderer and the host are gone before the files
        // are copied. An exception in here skips the copying.
        Garden garden(data, work);
        for (const Plant& plant : plants)
            if (isWanted(plant.name)) garden.grow(plant);
        if (isWanted("hill")) garden.layHill();
        garden.save();
    }
    constexpr auto replacing =
        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing;
    // What was not made is passed over: with just "poppy" there is no meadow.png. Folders are
    // merged, so other files in `data` stay and those of the same name are replaced.
    for (const char* made : {"tex", "prefab", "mesh", "meadow.png"})
        if (std::filesystem::exists(work / made)) std::filesystem::copy(work / made, data / made, replacing);
}

}  // namespace

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 1, argc, usage)) return *exitCode;
    try {
        // With nothing but DATA, argc is 2 and the span is empty, which `makeMeadow` takes as all
        // plants and the hill.
        makeMeadow(argv[1], {argv + 2, argv + argc});
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
