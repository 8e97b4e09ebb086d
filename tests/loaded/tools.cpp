/*
 * Starts the command line tools as child processes and judges them by their exit codes, their
 * output and the files they leave. The helper run() starts a tool in the test's scratch folder,
 * and gives back its text and exit code. The tests expect 0 for success, 1 for a request that
 * cannot be met, and 2 for wrong arguments. The tests that need a data folder build one beside the
 * scratch folder, and run a tool on it several times while they change its descriptions.
 */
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
    // The child inherits the environment of this process. The value is replaced with each run and
    // stays set afterwards.
    setenv("TMPDIR", folder.c_str(), true);  // tools that run side by side would take each other's files
    platform::ChildProcess process(platform::programFolder() / ("norvane_" + tool), arguments, folder, true);
    Answer answer = {};
    // The output is read to its end before the tool is waited for. A tool with much to say could
    // otherwise wait for its reader while the test waits for the tool.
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
    // The name is the one that succeeds in the next call, so the size of 3 must be what is
    // refused. The code is 2, not the 1 of a font that is not found.
    EXPECT_EQ(run("makefont", {"liberation sans", "3", "font"}).exitCode, 2);
    EXPECT_EQ(run("makefont", {"liberation sans", "16", "font"}).exitCode, 0);
    EXPECT_TRUE(std::filesystem::exists(std::filesystem::path(testOutputFolder) / "scratch" / testName() / "font"));
}

TEST(Tools, SayThatThereIsNoSuchSample) {
    for (const char* tool : {"makeeffects", "makemeadow", "makesamples"})
        EXPECT_EQ(run(tool, {sampleDataFolder, "rainbow"}).exitCode, 1) << tool;
}

// Also on servers, which have no driver for OpenGL.
TEST(Tools, GrowPlantsFromTheirDescriptions) {
    const std::filesystem::path sample = sampleDataFolder;
    const auto data = std::filesystem::path(testOutputFolder) / "scratch" / (testName() + ".data");
    // What an earlier run of the tests has left would satisfy the checks for files at the end.
    std::filesystem::remove_all(data);
    std::filesystem::create_directories(data / "tex");
    std::filesystem::copy(sample / "effect", data / "effect", std::filesystem::copy_options::recursive);
    std::filesystem::copy(sample / "tex/procedural.xml", data / "tex");
    std::ofstream(data / "tex/library.xml") << "<Textures/>";
    // The values go into the <Shoot> element right behind a closing quote, so they must begin with
    // a space.
    const auto grow = [&](const std::string& values) {
        std::ofstream(data / "plants.xml") << "<Plants><Plant Name='straw' Texels='16'><Shoot Length='1' Width='0.1'"
                                           << values << "/></Plant></Plants>";
        return run("makemeadow", {data.string(), "straw"});
    };
    constexpr const char* drivers = "__EGL_VENDOR_LIBRARY_FILENAMES";
    // EGL's loader takes its list of drivers from this variable, and with an empty file it finds
    // none. It is unset below, so that later tests in this process get their drivers back.
    setenv(drivers, "/dev/null", true);
    // The attribute is misspelled on purpose: an unknown name must be an error, and so must a
    // negative count.
    EXPECT_EQ(grow(" Lenght='2'").exitCode, 1);
    EXPECT_EQ(grow(" Count='-1'").exitCode, 1);
    EXPECT_EQ(grow(" Root='yellow'").exitCode, 0);
    unsetenv(drivers);
    EXPECT_TRUE(std::filesystem::exists(data / "prefab/straw"));
    EXPECT_TRUE(std::filesystem::exists(data / "tex/plant_straw.tex"));
}

// A yard with a post, and another one far away.
TEST(Tools, BakeOnlyTheLightThatHasChanged) {
    const std::filesystem::path sample = sampleDataFolder;
    const auto data = std::filesystem::path(testOutputFolder) / "scratch" / (testName() + ".data");
    // The first call of make() must bake everything, so nothing baked by an earlier run may be
    // left.
    std::filesystem::remove_all(data);
    std::filesystem::create_directories(data / "world/models");
    for (const char* folder : {"effect", "tex"})
        std::filesystem::copy(sample / folder, data / folder, std::filesystem::copy_options::recursive);
    const auto write = [&](const char* file, const std::string& text) { std::ofstream(data / "world" / file) << text; };
    write("materials.xml", "<Materials><Material name='stone' effect='ASHLAR' size='4' texels='1'/></Materials>");
    write("light.xml",
          "<Light><Sky texture='dusk' light='1'/><Sun direction='1, -1, 0' color='1, 1, 1'/>"
          "<Grid from='-4, 0, -4' to='4, 4, 4' cell='4'/></Light>");
    const auto fly = [&](const char* point) {
        write("walk.xml", std::string("<Walk><Flight><Point at='") + point +
                              "'/></Flight><Floor from='-5, -1, -5' to='5, 3, 5' start='2, 0, 2'/></Walk>");
    };
    fly("0, 2, 0");
    write("models/yard.xml", "<Model><Box material='stone' from='-5, -1, -5' to='5, 0, 5'/></Model>");
    write("models/post.xml", "<Model><Box material='stone' from='-0.1, 0, -0.1' to='0.1, 2, 0.1'/></Model>");
    // Puts the first post at the given place, builds the world, and returns the names of the
    // models whose light was baked, each with a space behind it. The posts are told apart by
    // number: post-1 is the one that moves, post-2 stays at x = 100.
    const auto make = [&](const char* place) {
        write("things.xml", "<Things><Scenery model='yard'/><Thing model='post' at='" + std::string(place) +
                                "'/><Thing model='post' at='100, 0, 0'/></Things>");
        const auto [exitCode, text] = run("makeworld", {data.string(), "--quick"});
        EXPECT_EQ(exitCode, 0) << text;
        EXPECT_EQ(text.find('%'), std::string::npos) << "nobody watches it: " << text;
        std::string baked;
        for (const char* name : {"yard", "post-1", "post-2"})
            if (text.find(std::string("light of ") + name) != std::string::npos) baked.append(name).append(" ");
        return baked;
    };
    EXPECT_EQ(make("0, 0, 0"), "yard post-1 post-2 ");
    EXPECT_EQ(make("0, 0, 0"), "");
    // The post has moved by 1, so its own light is baked anew, and that of the yard on which it
    // stands. The other post is too far away to be touched by it.
    EXPECT_EQ(make("1, 0, 0"), "yard post-1 ");
    // The flight goes up from 2 to 3, which bakes nothing. From 50, the yard is baked again.
    fly("0, 3, 0");
    EXPECT_EQ(make("1, 0, 0"), "") << "it is still near";
    fly("0, 50, 0");
    EXPECT_EQ(make("1, 0, 0"), "yard ") << "what one sees from afar has fewer texels";
}

// People look up the numbers of nodes there.
TEST(Tools, DescribeAllNodesInTheManual) {
    const std::filesystem::path page = scratchFolder() / "effects.md";
    ASSERT_EQ(run("describenodes", {page.string()}).exitCode, 0);
    const auto read = [](const std::filesystem::path& file) {
        std::ifstream stream(file, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(stream), {});
    };
    // The files are compared byte by byte, so the page in the manual must be exactly what the tool
    // writes now.
    EXPECT_EQ(read(page), read(std::string(sampleDataFolder) + "/../docs/effects.md"))
        << "norvane_describenodes docs/effects.md makes it anew";
}
