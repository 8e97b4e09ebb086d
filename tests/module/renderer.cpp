/*
 * Starts and ends renderers under good and bad conditions and checks what the host gets to know of
 * it: a null pointer, a message in its sink or lines in its log. Several tests make one renderer
 * after another on the same host, which keeps its files and log between them, so that shader
 * caches can be damaged, filled or locked from one start to the next. Starts that may end the
 * process, or that need a fresh one, run in a child.
 */
#include "folders.h"
#include "fulldisk.h"
#include "norvane/shaders.h"
#include "testhost.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <system.h>
#include <unistd.h>

#include <fstream>
#include <future>

using namespace renderer;

namespace {

// Adds its name to a shared string at each notice, so that the string shows who was called and in
// what order. With remove set, it also takes itself off the list while that list is being gone
// through.
struct Callback final : IRenderer::ICallback {
    Callback(char name, std::string& calls) : name(name), calls(calls) {}
    void* query(uint32_t) override { return nullptr; }
    void notify(uint32_t) override {
        calls += name;
        if (remove) remove->removeCallback(this);
    }

    char name;
    std::string& calls;
    IRenderer* remove = nullptr;
};

}  // namespace

TEST(Factory, IsOneObjectWithTwoInterfaces) {
    IBase* reporter = queryInterface<IAllocationReporter>(&factory());
    ASSERT_NE(reporter, nullptr);
    // The cast matters: query gives a void pointer, and an object with two interfaces can have a
    // different address for each of them.
    EXPECT_EQ(reporter->query(IFactory::id), static_cast<IFactory*>(&factory()));
    factory().release();  // and stays
    EXPECT_EQ(factory().query(1), nullptr);
}

TEST(Factory, TellsWhyARendererCannotStart) {
    TestHost host(uR"(<r><NullDev/><Shaders legacy="maybe"/></r>)");
    EXPECT_EQ(host.createRenderer(), nullptr);
    ASSERT_EQ(host.sink.texts.size(), 1u);
    // The brackets hold the error code and its text. The code is 0 here, since a bad option is no
    // failed system call.
    EXPECT_EQ(host.sink.texts[0], u"invalid Shaders 'legacy' value (0x0, The function completed successfully)");
}

// In a process of its own: what draws is found once.
TEST(Factory, TellsThatThereIsNoDriver) {
    const auto start = [] {
        // Must come before the first use of EGL, which looks for its drivers by this variable.
        // With an empty file in their place it finds none.
        setenv("__EGL_VENDOR_LIBRARY_FILENAMES", "/dev/null", 1);
        TestHost host(u"<renderer/>");
        const bool starts = host.createRenderer() || factory().createRendererDesc();
        // The condition is true when something is wrong, so code 0 means that neither call gave an
        // object, the sink has a message and the log names the reason. _Exit leaves without
        // running destructors.
        std::_Exit(starts || host.failure().empty() || !host.logger.contains("none has OpenGL 4.5"));
    };
    // This style runs the test program anew for the child instead of just forking it, so a driver
    // that earlier tests have found is not known there.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
}

TEST(Factory, TellsThatTheWindowIsNotThere) {
    TestHost host;
    // The last argument is the window. A renderer is made even though the window does not exist,
    // and only the log tells of it.
    EXPECT_TRUE(host.Host::createRenderer(factory(), {.width = 64, .height = 48}, 1));
    EXPECT_TRUE(host.logger.contains("there is no window 1 on the display"));
}

TEST(Factory, OpensARendererForAHostWithoutOptions) {
    TestHost host;
    const TestRendererPtr renderer(factory().createRenderer(&host.services, &host.logger, &host.files, nullptr, 0, true,
                                                            {.width = 64, .height = 48}, nullptr, &host.sink));
    EXPECT_TRUE(renderer) << host.failure();
}

TEST(Renderer, LogsItsStartInOrder) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    ASSERT_TRUE(renderer) << host.failure();
    // Stays where the last line was found, so each search goes on from there. If "HDR is disabled"
    // stood before the vertex shader profile, it would be passed over and reported. Once one line
    // is missing, next is at the end and the later ones fail too.
    size_t next = 0;
    for (const char* line : {"Renderer internal statistics:", "Vertex shader profile: vs_3_0", "HDR is disabled",
                             "Effects profile: fx_3_0", "Number of init objects: 44", "Loading texture library...",
                             "Loading effect databases...", "Effect databases loaded"}) {
        const auto& lines = host.logger.lines();
        while (next < lines.size() && lines[next].text != line) ++next;
        EXPECT_LT(next, lines.size()) << line << " is missing or too early";
    }
    for (const char* name : {"CEffectCustomInstBlend", "CEffectCustomInstNormal", "CEffectCustomInstance", "CRenderer"})
        EXPECT_TRUE(host.logger.contains(std::string("    Size of ") + name + ": ")) << name;
}

// The reports have fixed texts. What a game's developer needs to know beyond them is in the log.
TEST(Renderer, SaysWhereToLookWhenItCannotStart) {
    TestHost host;
    EXPECT_FALSE(host.createRenderer({.width = 100000, .height = 100000}));
    EXPECT_NE(host.failure().find("Invalid call"), std::string::npos) << host.failure();
    EXPECT_TRUE(host.logger.contains("the largest has 16384 x 16384"));
    EXPECT_TRUE(host.logger.contains(sampleDataFolder));
}

TEST(Renderer, SaysWhichFolderCannotHoldItsShaders) {
    TestHost host;
    const std::filesystem::path cache = host.files.userFolder() / "cache";
    // A plain file takes the name of the cache folder, so the folder cannot be made. The renderer
    // must start without it.
    std::ofstream(cache) << "no folder";
    EXPECT_TRUE(host.createRenderer());
    EXPECT_TRUE(host.logger.contains("New shaders can't be stored"));
    EXPECT_TRUE(host.logger.contains("Shaders are kept in " + cache.string()));
}

TEST(Renderer, BracketsFramesAndTargets) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    ITargetSurface* a = renderer->createTargetSurface(8, 8, 0);
    ITargetSurface* b = renderer->createTargetSurface(4, 4, 0);
    EXPECT_FALSE(renderer->pushTarget(a)) << "outside a scene";
    EXPECT_TRUE(renderer->beginScene());
    EXPECT_FALSE(renderer->beginScene());
    EXPECT_EQ(renderer->getCurrentTarget(), renderer->getPrimarySurface());
    EXPECT_TRUE(renderer->pushTarget(a));
    EXPECT_TRUE(renderer->pushTarget(b));
    // b is on top, and targets come off in the reverse order of their pushing.
    EXPECT_FALSE(renderer->popTarget(a));
    EXPECT_FALSE(renderer->pushTarget(nullptr));
    EXPECT_FALSE(renderer->pushTarget(&host.sink)) << "no surface at all";
    // The other renderer is a temporary that ends with this statement, so its surface is alive
    // during the call.
    EXPECT_FALSE(renderer->pushTarget(host.createRenderer()->getPrimarySurface())) << "of another renderer";
    // Refused while two targets are still pushed. The frame stays open, so the pops below can
    // succeed and the second endScene too.
    EXPECT_FALSE(renderer->endScene());
    EXPECT_TRUE(host.logger.contains("popTarget is missing for a target of 4 x 4"));
    a->release();  // while it is still on the stack
    EXPECT_TRUE(renderer->popTarget(b));
    // The test has given up its own reference to a, so it asks for the pointer instead of using
    // the old one.
    EXPECT_TRUE(renderer->popTarget(renderer->getCurrentTarget()));
    EXPECT_TRUE(renderer->endScene());
    b->release();
}

TEST(Renderer, KeepsNothingOfAFrameThatWasNeverEnded) {
    TestHost host;
    TestRendererPtr renderer = host.createRenderer();
    // Keeps the device beyond the renderer, so that its remaining objects can be counted
    // afterwards.
    const ComPtr device(host.device(*renderer));
    ITargetSurface* target = renderer->createTargetSurface(8, 8, 0);
    renderer->beginScene();
    ASSERT_TRUE(renderer->pushTarget(target));
    // From here on just the target stack of the open frame holds the surface, and ending the
    // renderer has to empty that stack.
    target->release();
    renderer.reset();
    EXPECT_EQ(devicehooks::defaultPoolObjects(device.get()), 0u);
}

TEST(Renderer, SetsTheGammaOfTheDisplay) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    struct Case {
        float gamma;
        unsigned entry;
        WORD value;
    };
    // The curve is reckoned in 8 bits, cut to a whole number and then widened by 257. For gamma 2
    // and entry 64, 255 * sqrt(64 / 255) is 127.75, cut to 127, and 127 * 257 = 32639. For gamma
    // 0.5 and entry 128, 255 * (128 / 255)^2 is 64.25, and 64 * 257 = 16448.
    for (const Case& c : {Case{1, 1, 257},
                          {1, 128, 32896},
                          {1, 255, 65535},
                          {2, 1, 3855},
                          {2, 64, 32639},
                          {2, 128, 46260},
                          {0.5f, 128, 16448}}) {
        renderer->setGamma(c.gamma);
        EXPECT_EQ(devicehooks::gammaRamp(host.device(*renderer)).green[c.entry], c.value) << c.gamma << " " << c.entry;
    }
}

TEST(Renderer, KeepsTheHostsObjectAndCallbacks) {
    struct Handler final : IGeneric {
        explicit Handler(int& living) : living(living) { ++living; }
        ~Handler() override { --living; }
        void* query(uint32_t) override { return nullptr; }
        int& living;
    };
    int living = 0;
    std::string calls;
    {
        TestHost host;
        const TestRendererPtr renderer = host.createRenderer();
        // The renderer owns its handler: the second call must delete the first one, and the end of
        // the renderer the second.
        renderer->setHandler(new Handler(living));
        renderer->setHandler(new Handler(living));
        // Setting the handler that is already there must not delete it, which living shows in the
        // next line.
        renderer->setHandler(renderer->getHandler());
        EXPECT_EQ(living, 1);

        Callback a('a', calls), b('b', calls);
        renderer->addCallback(&a);
        renderer->addCallback(&b);
        // The same callback may be on the list twice. After a, b, a and one removal, b and a
        // remain.
        renderer->addCallback(&a);
        renderer->removeCallback(&a);
        b.remove = renderer.get();
        // The first round calls b, which removes itself, and then a, which must not be skipped for
        // that. The second round calls a alone, so the string becomes "baa".
        static_cast<CRenderer&>(*renderer).core().notifyCallbacks();
        static_cast<CRenderer&>(*renderer).core().notifyCallbacks();
    }
    EXPECT_EQ(living, 0);
    EXPECT_EQ(calls, "baa");
}

TEST(Renderer, StartsAgainAfterTheDeviceWasLost) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    devicehooks::loseDevice(host.device(*renderer));
    EXPECT_TRUE(renderer->getPrimarySurface()->present(nullptr, 0));
    EXPECT_TRUE(renderer->isDeviceLost());
    // Direct3D 9 does not reset a device while objects of its default pool exist, so the renderer
    // must release all of its own first. The message counts those left over.
    EXPECT_TRUE(renderer->tryRestoreDevice())
        << devicehooks::defaultPoolObjects(host.device(*renderer)) << " objects keep the device from being reset";
    EXPECT_FALSE(renderer->isDeviceLost());
}

TEST(Renderer, StartsWithDamagedShaderCaches) {
    TestHost host;
    const auto start = [&] { EXPECT_TRUE(host.createRenderer()) << host.failure(); };
    // This first start makes the caches that are damaged below.
    start();
    {
        const ReleasePtr<IVfsWriter> database(host.files.openWriter(u"cache/ps3_0.db", true));
        // 5000 letters are no database at all, so the next start has to replace the file. That it
        // did shows further down, where the table data must exist again.
        const std::string text(5000, 'x');
        ASSERT_TRUE(database->write(text.data(), static_cast<uint32_t>(text.size())) && database->flush());
    }
    start();
    {
        WText path;
        CSafeStringW holder(path);
        host.files.getNativePath(u"cache/ps3_0.db", &holder);
        const ReleasePtr<IDatabase> database(host.services.openDatabase(path.c_str()));
        // Emptying the table forces the next start to make its shaders again, and the trigger then
        // fails the storing of each one.
        ASSERT_TRUE(database->execute("DELETE FROM data") &&
                    database->execute("CREATE TRIGGER broken BEFORE INSERT ON data BEGIN SELECT RAISE(FAIL, ''); END"))
            << "it can be opened, but takes nothing";
    }
    start();
}

// Everything that was stored before is still there when there is room again.
TEST(Renderer, StartsOnAFullDisk) {
    TestHost host;
    const auto madeShaders = [&] {
        // The log goes on over several renderers, so only lines after this point tell of the new
        // start.
        const auto before = static_cast<std::ptrdiff_t>(host.logger.lines().size());
        EXPECT_TRUE(host.createRenderer()) << host.failure();
        return std::any_of(host.logger.lines().begin() + before, host.logger.lines().end(),
                           [](const auto& line) { return line.text.starts_with("New image composer shader: "); });
    };
    const auto madeShadersWithoutSpace = [&] {
        // The disk is full for as long as this object lives, and has room again when the function
        // returns.
        const FullDisk disk(0);
        return madeShaders();
    };
    EXPECT_TRUE(madeShadersWithoutSpace());
    // They are made a second time because the full disk kept none of the first ones. This time
    // they are stored, which the next two starts rely on.
    EXPECT_TRUE(madeShaders());
    EXPECT_FALSE(madeShadersWithoutSpace()) << "they can still be read";
    EXPECT_FALSE(madeShaders());
}

// Each of two that start together would take the other's new caches for damaged ones, and remove them. A cache that is
// opened later could be emptied while another renderer fills it.
TEST(Renderer, MakesCachesWhenNobodyElseDoes) {
    TestHost host;
    WText path;
    CSafeStringW holder(path);
    host.files.getNativePath(u"cache", &holder);
    const std::filesystem::path caches = platform::nativePath(path);
    // No renderer has run on this host yet, so the folder to be locked must be made here.
    std::filesystem::create_directory(caches);
    const auto waitsForOthers = [&](const std::function<bool()>& create) {
        // The lock must be held before the other thread starts, or create could slip through
        // first.
        auto other = std::make_unique<platform::FileLock>(caches);
        auto done = std::async(std::launch::async, create);
        // If create is not ready after 300 ms, it is taken to be waiting for the lock.
        const bool waits = done.wait_for(std::chrono::milliseconds(300)) == std::future_status::timeout;
        // Must come before done.get(), which would otherwise wait for a thread that waits for this
        // lock.
        other.reset();
        return done.get() && waits;
    };
    TestRendererPtr renderer;
    EXPECT_TRUE(waitsForOthers([&] { return (renderer = host.createRenderer()) != nullptr; })) << host.failure();
    // The renderer is running by now, so this is a cache opened after the start, and it has to
    // wait for the lock as well.
    EXPECT_TRUE(waitsForOthers([&] {
        return ReleasePtr<IDBEffectEnum>(renderer->createEffectEnumerator(0)) != nullptr;
    })) << "the cache of a profile that nobody has used yet";
}

// At whatever creation of the start video memory runs out: the renderer opens all the same, or the process ends in the
// way that hosts know.
TEST(OutOfVideoMemory, AtAnyPointOfTheStartIsSurvivedOrReported) {
    enum Outcome { survived, ended, wrong, enough };  // `ended` is what the renderer itself exits with
    int outcomes[4] = {};
    // Each round lets a later creation fail. If a start had three creations, rounds 0 to 2 would
    // hit them, while in round 3 the failure would be left for the query below and end the loop.
    for (unsigned creation = 0; outcomes[enough] == 0; ++creation) {
        // A child for each round, since the renderer may end the process and the failure set up in
        // one round must not reach the next.
        const pid_t child = fork();
        if (child == 0) {
            std::freopen("/dev/null", "w", stderr);
            TestHost host;
            devicehooks::failCreations(devicehooks::Kind::any, 1, creation);
            const TestRendererPtr renderer = host.createRenderer();
            // A null pointer is neither of the two allowed outcomes. _exit keeps the child from
            // running the exit handlers that it has from the test program.
            if (!renderer) _exit(wrong);
            // Once the failure still waits, the start has no more creations to fail.
            ComPtr<IDirect3DQuery9> query;
            const HRESULT next = TestHost::device(*renderer)->CreateQuery(D3DQUERYTYPE_EVENT, query.put());
            _exit(next == D3DERR_OUTOFVIDEOMEMORY ? enough : survived);
        }
        int status = 0;
        waitpid(child, &status, 0);
        // A crash shows as a signal and stops the test at once, with the number of the creation
        // that led to it.
        ASSERT_TRUE(WIFEXITED(status)) << "creation " << creation << " ended in signal " << WTERMSIG(status);
        ASSERT_NE(WEXITSTATUS(status), wrong) << "creation " << creation;
        ++outcomes[WEXITSTATUS(status)];
    }
    // Both outcomes must occur at least once, otherwise one of the two ways was not tried.
    EXPECT_GT(outcomes[survived], 0);
    EXPECT_GT(outcomes[ended], 0);
}
