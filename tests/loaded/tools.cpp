#include "folders.h"
#include "scratch.h"

#include <system.h>

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

namespace {

struct Answer {
    int exitCode;
    std::string text;
};

Answer run(const std::string& tool, const std::vector<std::string>& arguments) {
    const std::filesystem::path folder = scratchFolder();
    setenv("TMPDIR", folder.c_str(), true);  // tools that run side by side would take each other's files
    platform::ChildProcess process(platform::programFolder() / ("norvane_" + tool), arguments, folder, true);
    Answer answer = {};
    char part[256];
    while (const size_t size = process.read(part, sizeof part)) answer.text.append(part, size);
    answer.exitCode = process.wait();
    return answer;
}

}  // namespace

TEST(Tools, ExplainThemselves) {
    for (const char* tool : {"compileshader", "describenodes", "makeeffects", "makefont", "makemeadow", "makeparticles",
                             "makesamples", "makeworld", "runexport"}) {
        const auto [exitCode, text] = run(tool, {"--help"});
        EXPECT_EQ(exitCode, 0) << tool;
        EXPECT_TRUE(text.starts_with(std::string("norvane_") + tool)) << text;
        EXPECT_EQ(run(tool, {}).exitCode, 2) << tool;
    }
}

TEST(Tools, MakeOnlyTheFontThatIsAskedFor) {
    EXPECT_EQ(run("makefont", {"No Such Font", "16", "font"}).exitCode, 1);
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(testOutputFolder) / "scratch" / testName() / "font"));
    EXPECT_EQ(run("makefont", {"liberation sans", "3", "font"}).exitCode, 2);
    EXPECT_EQ(run("makefont", {"liberation sans", "16", "font"}).exitCode, 0);
    EXPECT_TRUE(std::filesystem::exists(std::filesystem::path(testOutputFolder) / "scratch" / testName() / "font"));
}

TEST(Tools, GrowPlantsFromTheirDescriptions) {
    const std::filesystem::path sample = sampleDataFolder;
    const auto data = std::filesystem::path(testOutputFolder) / "scratch" / (testName() + ".data");
    std::filesystem::remove_all(data);
    std::filesystem::create_directories(data / "tex");
    std::filesystem::copy(sample / "effect", data / "effect", std::filesystem::copy_options::recursive);
    std::filesystem::copy(sample / "tex/procedural.xml", data / "tex");
    std::ofstream(data / "tex/library.xml") << "<Textures/>";
    const auto grow = [&](const std::string& values) {
        std::ofstream(data / "plants.xml") << "<Plants><Plant Name='straw' Texels='16'><Shoot Length='1' Width='0.1'"
                                           << values << "/></Plant></Plants>";
        return run("makemeadow", {data.string(), "straw"});
    };
    EXPECT_EQ(grow(" Lenght='2'").exitCode, 1);
    EXPECT_EQ(grow(" Root='yellow'").exitCode, 0);
    EXPECT_TRUE(std::filesystem::exists(data / "prefab/straw"));
    EXPECT_TRUE(std::filesystem::exists(data / "tex/plant_straw.tex"));
}

// People look up the numbers of nodes there.
TEST(Tools, DescribeAllNodesInTheManual) {
    const std::filesystem::path page = scratchFolder() / "effects.md";
    ASSERT_EQ(run("describenodes", {page.string()}).exitCode, 0);
    const auto read = [](const std::filesystem::path& file) {
        std::ifstream stream(file, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(stream), {});
    };
    EXPECT_EQ(read(page), read(std::string(sampleDataFolder) + "/../docs/effects.md"))
        << "norvane_describenodes docs/effects.md makes it anew";
}
