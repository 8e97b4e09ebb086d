// Builds the sample particle systems, as an editor of particles would. Each function below is one of them.

#include "foundation/errors.h"
#include "foundation/streams.h"
#include "host/host.h"
#include "host/module.h"
#include "norvane/particles.h"
#include "norvane/textures.h"
#include "usage.h"
#include "workfolder.h"

#include <cstdio>
#include <iterator>
#include <stdexcept>

using namespace renderer;

namespace {

constexpr const char* usage = R"(norvane_makeparticles DATA

Builds the sample particle systems anew:

    norvane_makeparticles data

  DATA  a folder with the content of a game: the systems go into its folder psys. Their shaders, which are texts, lie in
        effect/particles.
)";

// What every emitter needs. The texts are explained in norvane/particles.h.
struct Basics {
    // The calls below set these fields by name, and C++ wants them in the order in which they
    // stand here. Name, period, lifetime and speed have no default: one that is left out would be
    // a null pointer.
    const WChar* name;
    const WChar* shader = u"";
    // `addHotAir` sets this one and leaves `shader` out; the other emitters do the reverse.
    const WChar* rBufferShader = u"";
    const char* period;
    const char* lifetime;
    const char* speed;
    // Raise it together with the size. The smoke of the chimney grows to 2.1 at most and has a
    // margin of 2.5.
    float margin;              // how far a particle reaches beyond its position
    // In milliseconds, like the lifetime. The samples give the longest lifetime or a little more,
    // such as 900 for the flames of the hearth, which live for 850 at most, so that the first
    // particles have died and been replaced by then.
    uint32_t startupTime = 0;  // until it looks as it does later
};

// A value that each particle has, and what becomes of it from its birth on.
struct Value {
    const char* name;
    // In "quad a b c" the numbers belong to the square of the age, the age and a constant, where
    // the age goes from 0 at birth to 1 at the end of the lifetime.
    const char* action;
    ParticleValueType type = ParticleValueType::number;
};

// A system that grows emitter by emitter. Those that come first are drawn first.
class Draft {
public:
    // Keeps references, so the builder and the library must outlive the draft.
    Draft(IParticleSystemBuilder& builder, ITextureLibrary& textures) : builder_(builder), textures_(textures) {}

    IPSBEmmiterSimple& add(const Basics& basics, std::initializer_list<Value> values);
    // It goes up by its warmth, however the emitter is turned.
    IPSBEmmiterSimple& addWarm(const Basics& basics, std::initializer_list<Value> values);
    // Leaves out the switch for the space of the velocity that `add` sets.
    IPSBEmmiterTrajectory& addOnPath(const Basics& basics, std::initializer_list<Value> values) {
        return describe(*builder_.addTrajectoryEmitter(), basics, values);
    }
    // A value for shaders that hosts can change.
    static void addKnob(IPSBEmmiter& emitter, const char* name, const char* value,
                        ParticleValueType type = ParticleValueType::number);
    void addWisps(IPSBEmmiter& emitter);

private:
    template <typename Emitter>
    static Emitter& describe(Emitter& emitter, const Basics& basics, std::initializer_list<Value> values);

    IParticleSystemBuilder& builder_;
    ITextureLibrary& textures_;
};

// A template, so that the caller gets back the kind of emitter that it passed in and can go on
// with what only that kind has, such as sources or trajectories.
template <typename Emitter>
Emitter& Draft::describe(Emitter& emitter, const Basics& basics, std::initializer_list<Value> values) {
    emitter.setName(basics.name);
    emitter.setShader(basics.shader);
    emitter.setRBufferShader(basics.rBufferShader);
    emitter.setPeriod(basics.period);
    emitter.setLifetime(basics.lifetime);
    emitter.setSpeed(basics.speed);
    emitter.setBoundsMargin(basics.margin);
    emitter.setStartupTime(basics.startupTime);
    // Each value becomes a parameter of its own with a single action, in the order of the list.
    for (const Value& value : values) emitter.addParticleParameter(value.name, value.type)->addAction(0, value.action);
    return emitter;
}

IPSBEmmiterSimple& Draft::add(const Basics& basics, std::initializer_list<Value> values) {
    IPSBEmmiterSimple& emitter = describe(*builder_.addSimpleEmitter(), basics, values);
    emitter.setEmitterSpaceVelocity(false);  // what has left the emitter does not turn with it
    return emitter;
}

IPSBEmmiterSimple& Draft::addWarm(const Basics& basics, std::initializer_list<Value> values) {
    IPSBEmmiterSimple& emitter = add(basics, values);
    // Comes on top of what `add` has switched off. With `add` alone the direction in the speed
    // text turns with the emitter, so sparks from a tilted fire fly off at a tilt while its flames
    // still rise.
    emitter.setEmitterSpaceSpeed(false);
    return emitter;
}

void Draft::addKnob(IPSBEmmiter& emitter, const char* name, const char* value, ParticleValueType type) {
    IPSBParameters& parameters = *emitter.getParameters();
    parameters.add(name, type);
    // The parameter just added is the last one, so this works however many knobs the emitter has
    // already.
    parameters.setValue(parameters.getCount() - 1, value);
}

void Draft::addWisps(IPSBEmmiter& emitter) {
    IPSBTextureList& textures = *emitter.getTextures();
    textures.add();
    // The index 0 is fixed, so call this once per emitter and before it gets any other texture.
    textures.setName(0, u"Wisps");
    // The wisps come from the library of the data folder by their name there; "Wisps" above is the
    // name of the place in the emitter.
    textures.setTextureId(0, textures_.findTextureID(u"wisps"));
}

// The action changes the upward speed that a particle had at its birth.
void fall(IPSBEmmiterSimple& emitter, const char* action) {
    // The vertical speed is a parameter that the emitter has from the start, ahead of the values
    // that `describe` adds. In the text of the action, velY stands for the speed at birth.
    constexpr uint32_t velY = 1;
    emitter.getParticleParameter(velY)->addAction(0, action);
}

void makeFire(Draft& draft) {
    // The size starts at 0.1, swells to about 0.3 a little before the middle of the life and
    // shrinks to 0.05, as -0.9 + 0.85 + 0.1 shows. That stays within the margin of 0.4.
    IPSBEmmiterSimple& flames =
        draft.addWarm({.name = u"flames",
                       .shader = u"particles/flame.psh",
                       .period = "13",
                       .lifetime = "rand 650 1100",
                       .speed = "rcone (0 1 0) 0.2 (rand 0.7 1.4)",
                       .margin = 0.4f,
                       .startupTime = 1100},
                      {{"size", "quad -0.9 0.85 0.1"}, {"age", "linear 0 1 1"}, {"seed", "set (rand 0 1)"}});
    flames.addSphereSource({0, 0.05f, 0}, 0.22f);
    draft.addWisps(flames);
    draft.addKnob(flames, "Brightness", "1");

    // Added after the flames and so drawn over them.
    IPSBEmmiterSimple& sparks = draft.add({.name = u"sparks",
                                           .shader = u"particles/spark.psh",
                                           .period = "rand 15 60",
                                           .lifetime = "2000",
                                           .speed = "rcone (0 1 0) 0.6 (rand 1.5 4)",
                                           .margin = 0.1f,
                                           .startupTime = 2000},
                                          {{"glow", "linear (rand 0.7 1.6) 0 (rand 0.5 1)"}});
    sparks.addSphereSource({0, 0.25f, 0}, 0.2f);
    draft.addKnob(sparks, "Width", "0.006");
    // Takes 12 m/s off over a life of 2 seconds, which is 6 in each and gentler than real gravity.
    // A spark that is born with 3 m/s upwards stops rising after a quarter of its life, or half a
    // second.
    fall(sparks, "quad 0 -12 velY");
    sparks.getCollisions()->setMode(IPSBCollisions::bounce);
    // The share of the speed that is left after a bounce: what hits at 2 m/s leaves at 0.9.
    sparks.getCollisions()->setRestitution(0.45f);
}

void makeSmoke(Draft& draft) {
    // The size goes up to 0.75 at most, just inside the margin of 0.8, while the opacity sinks to
    // 0, so that a puff is gone from sight before it dies.
    IPSBEmmiterSimple& smoke = draft.addWarm({.name = u"smoke",
                                              .shader = u"particles/smoke.psh",
                                              .period = "70",
                                              .lifetime = "rand 3500 5000",
                                              .speed = "rcone (0 1 0) 0.12 (rand 0.45 0.6)",
                                              .margin = 0.8f,
                                              .startupTime = 5000},
                                             {{"size", "linear 0.06 (rand 0.5 0.75) 1"},
                                              {"angle", "linear (rand 0 (pi*2)) (rand -1 7) 1"},
                                              {"opacity", "linear 0.5 0 1"},
                                              {"seed", "set (rand 0 1)"}});
    smoke.addSphereSource({}, 0.04f);
    // Where particles show through each other, the picture depends on the order in which they are
    // drawn. The spray of the fountain uses the same shader but goes without sorting.
    smoke.setSorted(true);
    draft.addWisps(smoke);
    // The type has to be given here, since the text holds three numbers and the default is a
    // single one.
    draft.addKnob(smoke, "Tint", "0.75 0.77 0.8", ParticleValueType::vector3);
}

// Water rises and falls for a little over a second: 9.8 m/s less in each.
void makeFountain(Draft& draft) {
    // Both emitters share this life, and the gravity below is worked out from it, so change the
    // two together.
    constexpr const char* life = "1200";
    // The loss over the whole life: 9.8 m/s times 1.2 seconds is 11.76, rounded to 11.8. A life of
    // 2000 would need 19.6.
    constexpr const char* gravity = "quad 0 -11.8 velY";
    // A puff that starts straight up with 4.5 m/s stops rising after 4.5 / 11.8 = 0.38 of its
    // life, about one metre up, and ends some 1.7 metres below the source.
    IPSBEmmiterSimple& spray = draft.add({.name = u"spray",
                                          .shader = u"particles/smoke.psh",
                                          .period = "9",
                                          .lifetime = life,
                                          .speed = "rcone (0 1 0) 0.07 (rand 4.2 4.7)",
                                          .margin = 0.3f,
                                          .startupTime = 1200},
                                         {{"size", "linear 0.04 0.24 1"},
                                          {"angle", "linear (rand 0 (pi*2)) (rand 0 6) 1"},
                                          {"opacity", "linear 0.4 0.05 1"},
                                          {"seed", "set (rand 0 1)"}});
    spray.addSphereSource({}, 0.02f);
    fall(spray, gravity);
    draft.addWisps(spray);
    draft.addKnob(spray, "Tint", "0.85 0.95 1", ParticleValueType::vector3);

    // The drops keep the size that they are born with, and have a wider cone than the spray, 0.13
    // against 0.07, so that some fly outside it.
    IPSBEmmiterSimple& drops = draft.add({.name = u"drops",
                                          .shader = u"particles/drop.psh",
                                          .period = "0.7",
                                          .lifetime = life,
                                          .speed = "rcone (0 1 0) 0.13 (rand 4 4.8)",
                                          .margin = 0.1f,
                                          .startupTime = 1200},
                                         {{"size", "set (rand 0.003 0.007)"}});
    drops.addSphereSource({}, 0.02f);
    fall(drops, gravity);
    // The drops bounce, the spray sets no collisions. A drop keeps a quarter of its speed, less
    // than the sparks of the fire.
    drops.getCollisions()->setMode(IPSBCollisions::bounce);
    drops.getCollisions()->setRestitution(0.25f);
}

void makeFireflies(Draft& draft) {
    // The last point repeats the first. The path is thus closed, and a fly that starts over at its
    // end does not jump.
    constexpr CVector3 path[] = {{-1.2f, 0.5f, -0.5f}, {-0.2f, 0.9f, -0.9f}, {1, 0.6f, -0.5f},    {1.3f, 0.4f, 0.5f},
                                 {0.3f, 1, 0.9f},      {-0.9f, 0.7f, 0.7f},  {-1.2f, 0.5f, -0.5f}};
    // The speed is a plain number and not a cone, since the path gives the direction. The random
    // part at the end of each noise is drawn anew for each fly, so that they do not all sway
    // alike.
    IPSBEmmiterTrajectory& flies = draft.addOnPath({.name = u"fireflies",
                                                    .shader = u"particles/firefly.psh",
                                                    .period = "700",
                                                    .lifetime = "20000",
                                                    .speed = "rand 0.5 1.2",
                                                    .margin = 0.6f,
                                                    .startupTime = 20000},
                                                   {{"aside", "noise 25 0.5 (rand 0 255)"},
                                                    {"above", "noise 25 0.35 (rand 0 255)"},
                                                    {"ahead", "noise 25 0.5 (rand 0 255)"},
                                                    {"glow", "noise 18 2.5 (rand 0 255)"}});
    flies.addTrajectory(static_cast<uint32_t>(std::size(path)), path);
    // Each fly is born somewhere along the path; otherwise all of them would come out of its first
    // point.
    flies.setTrajectoryPosition("rand 0 1");
    flies.setEndMode(IPSBEmmiterTrajectory::loop);
    draft.addKnob(flies, "Size", "0.12");
    draft.addKnob(flies, "Color", "0.75 1 0.25", ParticleValueType::vector3);
}

// Shared by the heat and the hearth, which differ just in the box that the air rises from. The
// strength is 0 at birth, -0.6 + 1.2 = 0.6 at half of the life and 0 again at its end, so no
// particle appears or vanishes abruptly.
void addHotAir(Draft& draft, const CObb3D& source) {
    IPSBEmmiterSimple& air =
        draft.addWarm({.name = u"air",
                       .rBufferShader = u"particles/heat.psh",
                       .period = "60",
                       .lifetime = "rand 1500 2200",
                       .speed = "rcone (0 1 0) 0.1 (rand 0.6 0.9)",
                       .margin = 0.5f,
                       .startupTime = 2200},
                      {{"size", "linear 0.25 0.5 1"}, {"strength", "quad -2.4 2.4 0"}, {"seed", "set (rand 0 1)"}});
    air.addOBBSource(source);
    draft.addWisps(air);
}
void makeHeat(Draft& draft) {
    addHotAir(draft, {{}, {0.4f, 0.02f, 0.2f}});
}

// Lower than in the open, and as wide as its grate.
void makeHearth(Draft& draft) {
    // The size peaks at about 0.22 and not at 0.3 as in the open, and both the speed and the
    // lifetime are lower too. The margin is smaller to match.
    IPSBEmmiterSimple& flames =
        draft.addWarm({.name = u"flames",
                       .shader = u"particles/flame.psh",
                       .period = "20",
                       .lifetime = "rand 450 850",
                       .speed = "rcone (0 1 0) 0.15 (rand 0.4 0.9)",
                       .margin = 0.3f,
                       .startupTime = 900},
                      {{"size", "quad -0.62 0.58 0.08"}, {"age", "linear 0 1 1"}, {"seed", "set (rand 0 1)"}});
    // The boxes of the flames, the sparks and the hot air all have 0.3 along x. For a grate of
    // another width, change the three together.
    flames.addOBBSource({{}, {0.3f, 0.02f, 0.09f}});
    draft.addWisps(flames);
    draft.addKnob(flames, "Brightness", "1");

    // Neither `fall` nor collisions here: these sparks keep the speed of their birth for the 0.9
    // seconds that they live.
    IPSBEmmiterSimple& sparks = draft.add({.name = u"sparks",
                                           .shader = u"particles/spark.psh",
                                           .period = "rand 120 500",
                                           .lifetime = "900",
                                           .speed = "rcone (0 1 0) 0.35 (rand 0.8 1.6)",
                                           .margin = 0.1f,
                                           .startupTime = 900},
                                          {{"glow", "linear (rand 0.7 1.6) 0 (rand 0.5 1)"}});
    sparks.addOBBSource({{}, {0.3f, 0.05f, 0.1f}});
    draft.addKnob(sparks, "Width", "0.004");
    // The box is moved up by 0.3, so that the air starts to shimmer above the bed of the fire.
    addHotAir(draft, {{0, 0.3f, 0}, {0.3f, 0.02f, 0.1f}});
}

// Smoke that a light wind from the south-west takes along.
void makeChimney(Draft& draft) {
    // The wind is the x and z parts of the direction, 0.35 and 0.3 beside 0.8 upwards. As
    // `addWarm` keeps the speed out of the space of the emitter, turning the chimney does not turn
    // the wind.
    IPSBEmmiterSimple& smoke = draft.addWarm({.name = u"smoke",
                                              .shader = u"particles/smoke.psh",
                                              .period = "160",
                                              .lifetime = "rand 9000 13000",
                                              .speed = "rcone (0.35 0.8 0.3) 0.12 (rand 0.5 0.75)",
                                              .margin = 2.5f,
                                              .startupTime = 13000},
                                             {{"size", "linear 0.16 (rand 1.3 2.1) 1"},
                                              {"angle", "linear (rand 0 (pi*2)) (rand -1 7) 1"},
                                              {"opacity", "linear 0.42 0 1"},
                                              {"seed", "set (rand 0 1)"}});
    smoke.addSphereSource({}, 0.1f);
    // Sorted like the other smoke. The puffs grow up to 2.1 and live for as long as 13 seconds, so
    // many of them overlap.
    smoke.setSorted(true);
    draft.addWisps(smoke);
    draft.addKnob(smoke, "Tint", "0.42 0.4 0.46", ParticleValueType::vector3);
}

struct Sample {
    // Also the name of the file in psys, which has no extension.
    const WChar* name;
    void (*make)(Draft& draft);
};

// A new system needs its function above and an entry here; the loop in `makeParticles` does the
// rest.
constexpr Sample samples[] = {
    {u"fire", makeFire}, {u"smoke", makeSmoke},   {u"fountain", makeFountain}, {u"fireflies", makeFireflies},
    {u"heat", makeHeat}, {u"hearth", makeHearth}, {u"chimney", makeChimney},
};

void makeParticles(const std::filesystem::path& data) {
    const WorkFolder temporary;
    const std::filesystem::path& work = temporary.path;
    // Module, host and renderer are made in this order and destroyed in reverse, so each outlasts
    // what was made from it.
    const host::Module module;
    host::Host host(data, work, "<renderer><NullDev/></renderer>");
    const auto renderer = host.createRenderer(*module.factory(), {.width = 64, .height = 64});
    if (!renderer) throw std::runtime_error(host.sink.lastText());

    std::filesystem::create_directories(data / "psys");
    for (const auto& [name, make] : samples) {
        // A new builder for each sample, or the emitters of one would end up in the next.
        const ReleasePtr<IParticleSystemBuilder> builder(renderer->createParticleSystemBuilder());
        Draft draft(*builder, *renderer->getTextureLibrary());
        make(draft);
        // Says what is wrong with a text or a shader.
        const ReleasePtr<IParticleSystemData> system(builder->createParticleSystemData(false, &host.sink));
        // The system made above serves as a test; what is saved is the builder. The bytes are
        // gathered in memory first, so a failure while saving does not leave half a file in
        // `data`.
        CMemoryWriteStream file;
        if (!system || !builder->save(&file, &host.sink)) throw std::runtime_error(host.sink.lastText());
        // Files are written one by one, straight into `data`. If a later sample fails, the earlier
        // ones have been replaced already and the rest are as they were.
        memoryToFile((data / "psys" / name).u16string(), file.bytes);
    }
}

}  // namespace

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 1, 1, usage)) return *exitCode;
    try {
        makeParticles(argv[1]);
        return 0;
    } catch (const std::exception& error) {
        // The exceptions thrown above carry the last text of the host's sink, so what is wrong
        // with a sample ends up here, and the exit code is 1.
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
