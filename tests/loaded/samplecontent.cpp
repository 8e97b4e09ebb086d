/*
 * Puts the sample content through the renderer's own validation and turns what it reports into
 * test failures. The fixture creates a module, a host and a renderer for each test. The tests then
 * walk through the prefab and level folders: prefabs are tried as each of three kinds, and scenery
 * is loaded as its description says. Both ways collect reports in a validator and end in
 * expectSound. Another test needs no validator, but counts the visible texels in the levels of two
 * textures.
 */
#include "folders.h"
#include "foundation/text.h"
#include "host/description.h"
#include "host/host.h"
#include "host/module.h"
#include "norvane/detailedobjects.h"
#include "norvane/geometry.h"
#include "norvane/prefabs.h"
#include "norvane/textures.h"
#include "scratch.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <span>

// People begin with copies of the sample content, so it must pass the module's own checks. Its particle systems have a
// test of their own.

namespace {

using namespace renderer;

// The paths are relative to the folder, because the callers use them as names: a prefab is asked
// for by its name below "prefab", and "level" is put before the others again.
std::vector<std::filesystem::path> findFiles(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files;
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder))
        if (file.is_regular_file()) files.push_back(std::filesystem::relative(file.path(), folder));
    return files;
}

// Meshes may have more than their effects use: whoever copies one can then give it another effect.
void expectSound(const host::Validator& validator) {
    // The kind of a report is not looked at, so a warning fails the test as an error does.
    // ADD_FAILURE does not end the function, and all the reports of one object are listed.
    for (const auto& [kind, location, message, detail] : validator.reports)
        if (message != u"Stream is not used by effect")
            ADD_FAILURE() << wideToUtf8(location) << ": " << wideToUtf8(message) << " " << wideToUtf8(detail);
}

// Three materials of the room differ in the texels that its baked light has for a metre, and in nothing else.
const std::filesystem::path roomWithWindows = "level/room/room";
// Reports are compared as a whole. If the materials get other numbers, this one no longer matches,
// and the test fails until somebody has looked at them again.
const host::Validator::Report texelsDiffer = {engine::IValidator::warning, u"Geometry", u"Duplicated materials",
                                              u"Materials: #2, #3, #6"};

class SampleContent : public testing::Test {
protected:
    SampleContent() {
        // The members are made before this body runs, so a renderer that could not be created
        // shows here. The exception makes the test fail with the host's last message, before a
        // null renderer is used.
        if (!renderer_) throw std::runtime_error(host_.sink.lastText());
        renderer_->getPrefabManager()->setKeepInitData(true);
    }

    void checkPrefab(const std::filesystem::path& name);
    void checkScenery(const std::filesystem::path& folder, const host::Element& element);

    // The order matters: the host needs the data folder, and the renderer needs the module and the
    // host. They are destroyed from the last to the first.
    const std::filesystem::path data_ = sampleDataFolder;
    host::Module module_;
    host::Host host_{data_, scratchFolder(), "<renderer><NullDev/></renderer>"};
    ReleasePtr<IRenderer> renderer_ = host_.createRenderer(*module_.factory(), {.width = 8, .height = 8});
};

// Its file alone knows of which kind it is.
void SampleContent::checkPrefab(const std::filesystem::path& name) {
    SCOPED_TRACE(name);
    // This is the whole answer of a validator to a prefab of another kind. A prefab of the right
    // kind that has faults gives other reports, so it is counted below and its faults are shown.
    const std::vector<host::Validator::Report> otherKind = {
        {engine::IValidator::error, u"Geometry", u"Can't load prefab", u"invalid prefab type"}};
    int kinds = 0;
    for (const auto validate : {&IPrefabManager::validateRigidPrefab, &IPrefabManager::validateBAnimPrefab,
                                &IPrefabManager::validatePrimitivePrefab}) {
        host::Validator validator;
        host::UsageCollector usage;
        (renderer_->getPrefabManager()->*validate)(name.u16string().c_str(), &validator, &usage);
        if (validator.reports == otherKind) continue;
        expectSound(validator);
        ++kinds;
    }
    // A rigid prefab, for example, gets the answer above from two of the validators and is counted
    // once. With 0, no validator knows the file.
    EXPECT_EQ(kinds, 1);
}

// What a place has besides its prefabs: rooms, grounds and meadows.
void SampleContent::checkScenery(const std::filesystem::path& folder, const host::Element& element) {
    const std::string kind = element.name();
    if (kind != "Level" && kind != "Static" && kind != "Meadow") return;
    // The path stays relative to the data folder, as the host's files expect it. The comparison
    // with roomWithWindows needs this form too.
    const std::filesystem::path path = folder / element.get<std::string>("file");
    SCOPED_TRACE(path);
    const auto file = host::owned(host_.files.openReader(path.u16string().c_str()));
    IReadStream* const stream = queryInterface<IReadStream>(file.get());
    IXmlReaderNode* const description = &element.node();
    IGeneric* importData = nullptr;
    // The loader is called as the argument, so importData is already filled in when this body
    // reads it. Both objects are owned here and released at the end. The parameter is auto because
    // the loaders return different types. A failed ASSERT leaves only this lambda.
    const auto check = [&](auto* loaded) {
        const auto scenery = host::owned(loaded);
        const auto source = host::owned(importData);
        ASSERT_TRUE(scenery) << host_.sink.lastText();
        ASSERT_TRUE(source) << "without it, nobody can change what was loaded";
        host::Validator validator;
        host::UsageCollector usage;
        scenery->validate(&validator, &usage, importData);
        if (path == roomWithWindows) std::erase(validator.reports, texelsDiffer);
        expectSound(validator);
    };
    if (kind == "Level")
        check(renderer_->loadGeometryLevel(stream, description, 0, &host_.sink, &importData));
    else if (kind == "Static")
        check(renderer_->loadGeometryStatic(stream, description, 0, &host_.sink, &importData));
    else
        check(renderer_->loadDetailedObjectAnim(stream, description, 0, nullptr, &host_.sink, &importData));
}

}  // namespace

TEST_F(SampleContent, HasSoundPrefabs) {
    for (const std::filesystem::path& name : findFiles(data_ / "prefab")) checkPrefab(name);
}

TEST_F(SampleContent, HasSoundPlaces) {
    int places = 0;
    for (const std::filesystem::path& file : findFiles(data_ / "level")) {
        if (file.filename() != "content.xml") continue;
        ++places;
        const host::Description content(host_.files, "level" / file);
        for (const host::Element& element : content.root().children())
            checkScenery("level" / file.parent_path(), element);
    }
    // Without this count, a level folder in which no content.xml is found would pass.
    EXPECT_GE(places, 2);
}

// Trees that are far away show small levels, of which plain ones have ever fewer leaves.
TEST_F(SampleContent, HasTreesThatAreAsDenseFromAfar) {
    constexpr uint32_t cutAlpha = 229, smallest = 8;  // materials draw nothing below this alpha
    for (const char* const name : {"leaves.tex", "twigs.tex"}) {
        SCOPED_TRACE(name);
        const std::u16string path = (data_ / "tex" / name).u16string();
        const auto image = host::owned(renderer_->getTextureBuilder()->loadImageFromFile(path.c_str(), nullptr));
        ASSERT_TRUE(image);
        image->convert(ITBImage::argb);
        auto* const levels = queryInterface<ITBImage2D>(image->getStorageInterface());
        uint32_t edge, height, pitch;
        levels->getSize(&edge, &height);
        double first = 0;
        // The edge halves with each level, and levels below 8 texels are left out: a picture of 32
        // texels is measured at 32, 16 and 8. The picture is taken to be square.
        for (uint32_t level = 0; edge >= smallest; ++level, edge /= 2) {
            const std::span texels(static_cast<const uint32_t*>(levels->lock(level, true, &pitch)), edge * edge);
            const auto drawn = std::ranges::count_if(texels, [](uint32_t texel) { return texel >> 24 >= cutAlpha; });
            const double share = static_cast<double>(drawn) / static_cast<double>(texels.size());
            levels->unlock(level);
            if (level == 0) first = share;
            // If 40 of 100 texels are drawn in the first level, each smaller one must draw between
            // 30 and 50 of 100.
            EXPECT_NEAR(share, first, 0.1) << "with " << edge << " texels";
        }
    }
}
