// Builds the sample effects, as an editor of materials would. Each function below is one of them.

#include "foundation/errors.h"
#include "foundation/text.h"
#include "foundation/variant.h"
#include "host/host.h"
#include "host/module.h"
#include "norvane/effects.h"
#include "norvane/textures.h"
#include "usage.h"
#include "workfolder.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <stdexcept>

using namespace renderer;

namespace {

constexpr const char* usage = R"(norvane_makeeffects DATA [NAME]

Builds the sample effects anew and adds them to a library. Those that it has already, by their names, keep their
identifiers:

    norvane_makeeffects data

  DATA  a folder with the content of a game: the effects go into its file effect/library.xml
  NAME  of the only one to make
)";

// Some of the kinds that docs/effects.md lists.
enum Kind : uint32_t {
    // The numbers are the type IDs that Draft::add looks for, so they must agree with the nodes of
    // the renderer. Kinds with Lit in their names take colours that are lit already, as
    // glossyLight gives them or toLit makes them.
    textureRGB = 1,
    color = 2,
    number = 4,
    textureAndAlpha = 6,
    sceneRender = 8,
    cubeMap = 11,
    meshNormal = 12,
    fresnel = 13,
    uv = 14,
    normalMap = 15,
    bumpUV = 16,
    bumpedCubeMap = 17,
    timesNumber = 102,
    timesNumberLit = 103,
    timesColor = 104,
    timesColorLit = 105,
    blendRGB = 112,
    blendLit = 113,
    addRGB = 122,
    addLit = 123,
    multiplyNumbers = 126,
    addNumbers = 127,
    brighten = 130,
    waves = 133,
    splitRGB = 134,
    reflectedScene = 141,
    refractedScene = 142,
    scaleBumpUV = 145,
    scaledUV = 143,
    viewAngle = 148,
    formula = 149,
    dullLight = 150,
    glossyLight = 154,
    bumpyLight = 155,
    glossyBumpyLight = 156,
    outputRGBA = 201,
    outputRGB = 202,
    planarRGBA = 203,
    planarRGB = 204,
    outputFog = 205,
    outputNormal = 206,
    twoSidedRGBA = 207,
    twoSidedRGB = 208,
    planarTwoSidedRGBA = 209,
    planarTwoSidedRGB = 210,
    outputDistortion = 211,
    bakedColor = 250,
    bakedAlpha = 251,
    toLit = 302,
};

// An output of a node.
struct Value {
    // The number that addNode gave, valid for the builder of this draft alone.
    uint32_t node;
    // Draft::add returns output 0. Whoever needs another one writes it out: {leaf.node, 1} is the
    // alpha of a textureAndAlpha.
    uint32_t output = 0;
};

// A parameter or setting of a node. Materials see a parameter only when it has a name for them.
struct Setting {
    // Draft::set looks for it among the internal settings first, then among the parameters for
    // numbers, vectors and textures.
    const char* name;
    std::string value;                  // as in a file; a texture by its name
    const char* nameForMaterials = "";  // textures without one are not repeated
};

// A graph that grows from its inputs to its outputs.
class Draft {
public:
    // Keeps references, so the builder and the texture library must outlive the draft.
    Draft(IEffectBuilder& builder, ITextureLibrary& textures) : builder_(builder), textures_(textures) {}

    Value add(Kind kind, std::initializer_list<Value> inputs = {}, std::initializer_list<Setting> settings = {});

    // Brings its own uv node. The texture has a name for materials, without which it would not be
    // repeated over the surface.
    Value texture(const char* name) { return add(textureRGB, {add(uv)}, {{"Texture", name, "Texture"}}); }
    // Without a name the colour is fixed in the effect, and materials can't change it.
    Value plainColor(const char* value, const char* nameForMaterials = "") {
        return add(color, {}, {{"Color", value, nameForMaterials}});
    }
    // The parameter of this kind is called Alpha, whatever the number is used for.
    Value plainNumber(const char* value, const char* nameForMaterials = "") {
        return add(number, {}, {{"Alpha", value, nameForMaterials}});
    }
    // What shines by itself, or mirrors something.
    Value shining(Value light) { return add(toLit, {light}); }
    Value mirroredSky() { return add(cubeMap, {}, {{"Cubemap", "sky", "Reflection"}}); }
    // How much a smooth surface mirrors: more, the flatter one looks.
    Value mirrors(const char* ramp) { return add(fresnel, {}, {{"Texture", ramp}}); }

    // A solid surface: in the view, in mirrors and water, and for the baker of light.
    void show(Value surface, Value withoutLight) {
        // The surface must be lit and withoutLight must not be: the baker gets the plain colour.
        // Effects with holes, transparency or two sides add their outputs themselves, because
        // these take more inputs.
        add(outputRGB, {surface});
        add(planarRGB, {surface});
        add(bakedColor, {withoutLight});
    }

private:
    void set(IEffectNodeInstance& node, const Setting& setting);
    // False means that this list has no such parameter or can't take the value, and lets set() try
    // the next one.
    template <typename T>
    bool setParameter(IEffectNodeParameters* kinds, IEffectNodeInstParameters<T>* values, const Setting& setting);
    void place(uint32_t node, std::initializer_list<Value> inputs);

    IEffectBuilder& builder_;
    ITextureLibrary& textures_;
    std::map<uint32_t, uint32_t> columns_;  // of nodes, in the editor
    std::map<uint32_t, int32_t> rows_;      // that columns have
};

// Adds a node, joins its inputs, sets its values and gives it a place. The sources must come from
// earlier calls, so a graph can only grow forward.
Value Draft::add(Kind kind, std::initializer_list<Value> inputs, std::initializer_list<Setting> settings) {
    IEffectLibrary& library = *builder_.getLibrary();
    // The search goes by type and ends at the first match. The kind must be one that the library
    // has, for the loop has no other end.
    uint32_t index = 0;
    while (library.getNodeKind(index)->getTypeID() != kind) ++index;
    const uint32_t node = builder_.addNode(library.getNodeKind(index));

    // link wants room for one number per node, the new one included. The draft does not read them
    // back: a Value keeps the number from addNode.
    std::vector<uint32_t> newNumbers(builder_.getNodeCount());
    uint32_t input = 0;
    host::ErrorSink sink;
    // Sources fill the pins in the order of the list, from 0 on. When a link is refused, the
    // exception carries the builder's last message and the number of the kind.
    for (const Value& source : inputs)
        if (!builder_.link(node, input++, source.node, source.output, newNumbers.data(), &sink))
            throw std::runtime_error(sink.lastText() + ": " + std::to_string(kind));
    // Fetched by its number for every setting, after the links are made.
    for (const Setting& setting : settings) set(*builder_.getNodeInstance(node), setting);
    place(node, inputs);
    return {node};
}

void Draft::set(IEffectNodeInstance& node, const Setting& setting) {
    IEffectNode& kind = *node.getNode();
    // A setting that is found but refuses the value does not end the search: the parameters below
    // still get their chance.
    if (const int32_t index = kind.findInternalParam(setting.name); index >= 0) {
        CStdVariantSmart<std::string> value(setting.value);
        if (node.setInternalParamValue(static_cast<uint32_t>(index), &value)) return;
    }
    // The first list that takes the value ends the chain. If none does, the name is misspelt, the
    // text doesn't parse or the texture is unknown, and the exception shows both name and value.
    if (!setParameter(kind.getFloatParameters(), node.getFloatParameters(), setting) &&
        !setParameter(kind.getVectorParameters(), node.getVectorParameters(), setting) &&
        !setParameter(kind.getTextureParameters(), node.getTextureParameters(), setting))
        throw std::runtime_error(std::string("no value of a node: ") + setting.name + " = " + setting.value);
}

template <typename T>
bool Draft::setParameter(IEffectNodeParameters* kinds, IEffectNodeInstParameters<T>* values, const Setting& setting) {
    // A node without parameters of this type has no list at all, which counts as not found.
    const int32_t index = kinds ? kinds->findParameter(setting.name) : -1;
    if (index < 0) return false;
    T value;
    // Identifiers of 64 bits are textures. The setting holds a name, which the library turns into
    // the identifier; 0 means that it knows no such texture.
    if constexpr (std::same_as<T, uint64_t>) {
        value = textures_.findTextureID(latin1ToWide(setting.value).c_str());
        if (value == 0) return false;
    } else if (!parseStrict(setting.value, value)) {
        return false;
    }
    values->setValue(static_cast<uint32_t>(index), value);
    // Set even when it is empty, because an empty name is what keeps the value inside the effect.
    values->setDisplayName(static_cast<uint32_t>(index), setting.nameForMaterials);
    return true;
}

// Each node stands in the column behind its sources.
void Draft::place(uint32_t node, std::initializer_list<Value> inputs) {
    constexpr int32_t width = 200, height = 100;
    // The reference stays valid while the loop below looks up other nodes, since a std::map
    // doesn't move its entries. A node without inputs stays in column 0.
    uint32_t& column = columns_[node];
    // One further than the furthest source: inputs from columns 0 and 2 put the node into column
    // 3.
    for (const Value& source : inputs) column = std::max(column, columns_[source.node] + 1);
    // The row counts up after use. The third node in column 2 lands at 400, 200.
    builder_.setNodePosition(node, static_cast<int32_t>(column) * width, rows_[column]++ * height);
}

// Dull and bumpy things

void makeDull(Draft& draft, const char* texture) {
    // One value goes both ways: through the light for the picture, and as it is for the baker.
    const Value surface = draft.texture(texture);
    draft.show(draft.add(dullLight, {surface}), surface);
}
void makeBricks(Draft& draft) {
    makeDull(draft, "brick");
}
void makeGrass(Draft& draft) {
    makeDull(draft, "grass");
}
void makeBooks(Draft& draft) {
    makeDull(draft, "books");
}
void makeScript(Draft& draft) {
    makeDull(draft, "script");
}
void makeWool(Draft& draft) {
    makeDull(draft, "wool");
}

// White, and smooth enough to show every shade of light.
void makeWash(Draft& draft) {
    // The factor above 1 lifts the limestone towards white. The baker gets the tinted colour too,
    // so a change of the tint reaches both.
    const Value surface =
        draft.add(timesColor, {draft.texture("limestone"), draft.plainColor("1.5, 1.5, 1.5", "Tint")});
    draft.show(draft.add(dullLight, {surface}), surface);
}

// Expects a pair of textures, such as sand and sand_normal. The name is a std::string so that the
// ending can be added.
void makeDullRelief(Draft& draft, const std::string& texture) {
    const Value surface = draft.texture(texture.c_str());
    draft.show(draft.add(bumpyLight, {surface}, {{"Normal Map", texture + "_normal", "Normal Map"}}), surface);
}
void makeSand(Draft& draft) {
    makeDullRelief(draft, "sand");
}
void makeAshlar(Draft& draft) {
    makeDullRelief(draft, "ashlar");
}
void makeLimestone(Draft& draft) {
    makeDullRelief(draft, "limestone");
}
void makePlaster(Draft& draft) {
    makeDullRelief(draft, "plaster");
}
void makeOak(Draft& draft) {
    makeDullRelief(draft, "oak");
}
void makeGravel(Draft& draft) {
    makeDullRelief(draft, "gravel");
}
void makeClay(Draft& draft) {
    makeDullRelief(draft, "clay");
}

// Blades and grains repeat, where the path runs does not.
struct Grassland {
    const char *map, *path;  // textures: its alpha is where the path runs
    // Texts, because they go straight into settings. The counts say how often the pictures repeat
    // where the map lies once.
    const char *grassCount, *pathCount, *brightness;
};
void makeGrassland(Draft& draft, const Grassland& land) {
    const Value whole = draft.add(uv);
    // Scales the coordinates of the whole and reads a texture with them. Both the picture and its
    // count get a name, so a material can change either.
    const auto repeated = [&](const char* texture, const char* name, const char* count, const char* countName) {
        const Value close = draft.add(scaledUV, {whole}, {{"Scale", count, countName}});
        return draft.add(textureRGB, {close}, {{"Texture", texture, name}});
    };
    const Value tint = draft.add(textureAndAlpha, {whole}, {{"Texture", land.map, "Tint and path"}});
    const Value grass = repeated("grass", "Grass", land.grassCount, "Grass repetitions");
    const Value path = repeated(land.path, "Path", land.pathCount, "Path repetitions");
    // The alpha of the map, its output 1, decides between grass and path. The tint colours the
    // result afterwards and so covers both.
    const Value plain = draft.add(timesColor, {draft.add(blendRGB, {grass, path, {tint.node, 1}}), tint});
    const Value ground = draft.add(brighten, {plain}, {{"Value", land.brightness, "Brightness"}});
    // The baker gets the ground with tint and brightness, but before the light.
    draft.show(draft.add(dullLight, {ground}), ground);
}
void makeMeadow(Draft& draft) {
    // The grass repeats 24 times over the meadow and the sand of its path 90 times.
    makeGrassland(draft, {"hill", "sand", "24", "90", "1.15"});
}
void makeGround(Draft& draft) {
    makeGrassland(draft, {"ground", "gravel", "110", "160", "0.95"});
}

// A relief in another colour.
void makeTinted(Draft& draft, const std::string& texture, const char* tint) {
    // The tint multiplies, so it can darken and shift a texture: 0.17 leaves about a sixth of the
    // red. The relief still comes from the normal map of the texture itself.
    const Value surface = draft.add(timesColor, {draft.texture(texture.c_str()), draft.plainColor(tint, "Tint")});
    draft.show(draft.add(bumpyLight, {surface}, {{"Normal Map", texture + "_normal", "Normal Map"}}), surface);
}
void makeSoot(Draft& draft) {
    makeTinted(draft, "limestone", "0.17, 0.15, 0.14");
}
void makeBark(Draft& draft) {
    // Takes more from red than from blue, which turns the brown of the oak greyer.
    makeTinted(draft, "oak", "0.62, 0.72, 0.8");
}

void makeGlossyRelief(Draft& draft, const std::string& texture, const char* gloss, const char* power) {
    const Value surface = draft.texture(texture.c_str());
    // The highlights have the colour of the surface times the gloss: dark joints shine less than
    // bright stones. A gloss above 1, as iron has with 1.6, makes them brighter than the texture.
    const Value shine = draft.add(timesNumber, {surface, draft.plainNumber(gloss, "Gloss")});
    // The power goes in as text and is offered as Sharpness; a higher one makes smaller
    // highlights.
    const Value lit = draft.add(glossyBumpyLight, {surface, shine},
                                {{"Power", power, "Sharpness"}, {"Normal Map", texture + "_normal", "Normal Map"}});
    draft.show(lit, surface);
}
void makeCobbles(Draft& draft) {
    makeGlossyRelief(draft, "cobbles", "0.9", "24");
}
void makePlanks(Draft& draft) {
    // The stain takes away some of the red; the varnish on it shines white.
    const Value wood = draft.add(timesColor, {draft.texture("planks"), draft.plainColor("0.78, 0.86, 0.96", "Stain")});
    // Unlike makeGlossyRelief this takes a fixed grey for the highlights, so they don't get the
    // colour of the wood.
    const Value lit = draft.add(glossyBumpyLight, {wood, draft.plainColor("0.3, 0.3, 0.3", "Varnish")},
                                {{"Power", "40", "Sharpness"}, {"Normal Map", "planks_normal", "Normal Map"}});
    draft.show(lit, wood);
}
void makeFlagstones(Draft& draft) {
    makeGlossyRelief(draft, "flagstones", "0.45", "22");
}
void makeSlates(Draft& draft) {
    makeGlossyRelief(draft, "slates", "0.5", "18");
}
void makeIron(Draft& draft) {
    makeGlossyRelief(draft, "iron", "1.6", "14");
}
void makeBronze(Draft& draft) {
    makeGlossyRelief(draft, "bronze", "1.4", "20");
}
void makeRust(Draft& draft) {
    makeGlossyRelief(draft, "paint", "0.8", "30");
}

// What mirrors

void makePolished(Draft& draft, Value surface) {
    // Neither colour nor power has a name here, so materials choose the surface and the
    // reflection, but not the gloss.
    const Value lit = draft.add(glossyLight, {surface, draft.plainColor("0.7, 0.7, 0.7")}, {{"Power", "80"}});
    // The ramp weakens the sky where one looks straight at the surface.
    const Value sky = draft.add(timesNumber, {draft.mirroredSky(), draft.mirrors("fresnel_glass")});
    // The sky must go through shining() before addLit takes it, since no lamp lights it. The baker
    // gets the surface without reflections.
    draft.show(draft.add(addLit, {lit, draft.shining(sky)}), surface);
}
void makeMarble(Draft& draft) {
    makePolished(draft, draft.texture("marble"));
}
void makeGlossyPaint(Draft& draft) {
    makePolished(draft, draft.plainColor("0.55, 0.02, 0.03", "Colour"));
}

void makeChrome(Draft& draft) {
    // Serves twice: it colours the reflection, and it is what the baker sees of the metal.
    const Value tint = draft.plainColor("0.9, 0.9, 0.92", "Tint");
    const Value sky = draft.add(timesColor, {draft.mirroredSky(), tint});
    // The black base has no dull light, so nothing but the highlights is left, and the high power
    // keeps them small.
    const Value sparks =
        draft.add(glossyLight, {draft.plainColor("0, 0, 0"), draft.plainColor("1, 1, 1")}, {{"Power", "200"}});
    draft.show(draft.add(addLit, {sparks, draft.shining(sky)}), tint);
}

void makeTreadPlate(Draft& draft) {
    const Value steel = draft.texture("treadplate"), frame = draft.add(bumpUV);
    // The same map goes into the reflection here and into the light below, under one name. Change
    // both together: parameters of one name with different values can't be changed by materials.
    const Value bumps = draft.add(normalMap, {frame}, {{"Normal Map", "treadplate_normal", "Normal Map"}});
    // Reads the bumps and the frame they refer to, so the reflection bends with the relief.
    const Value sky = draft.add(bumpedCubeMap, {bumps, frame}, {{"Cubemap", "sky", "Reflection"}});
    const Value lit = draft.add(glossyBumpyLight, {steel, draft.plainColor("0.6, 0.6, 0.6")},
                                {{"Power", "30"}, {"Normal Map", "treadplate_normal", "Normal Map"}});
    const Value mirrored = draft.add(timesColor, {sky, steel});
    // At 0.5 light and reflection count half each; towards 1 the plate becomes a pure mirror. The
    // reflection was multiplied by the steel before, so worn spots mirror less.
    draft.show(draft.add(blendLit, {lit, draft.shining(mirrored), draft.plainNumber("0.5", "Polish")}), steel);
}

// What one sees through

// What it mirrors comes on top of what is behind.
void makeGlass(Draft& draft) {
    const Value tint = draft.plainColor("0.1, 0.16, 0.13", "Tint"), mirrors = draft.mirrors("fresnel_glass");
    const Value lit = draft.add(glossyLight, {tint, draft.plainColor("1, 1, 1")}, {{"Power", "120"}});
    const Value sky = draft.add(timesNumber, {draft.mirroredSky(), mirrors});
    const Value surface = draft.add(addLit, {lit, draft.shining(sky)});
    // The ramp counts twice in this effect: it makes the reflection stronger and the glass less
    // transparent. Where it gives 0.3, the opacity is 0.3 + 0.2 = 0.5.
    const Value opacity = draft.add(addNumbers, {mirrors, draft.plainNumber("0.2", "Opacity")});
    // The view and the mirrors get the same surface. show() doesn't fit, because its outputs have
    // no opacity.
    for (const Kind output : {outputRGBA, planarRGBA}) draft.add(output, {surface, opacity}, {{"Blending", "2"}});
    draft.add(bakedColor, {tint});
    // Tells the baker how much the glass holds back, next to its colour.
    draft.add(bakedAlpha, {opacity});
}

// Its colours are those of light in a thin film.
void makeSoapBubble(Draft& draft) {
    const Value angle = draft.add(viewAngle);
    // Makes one colour channel that rises and falls with the angle, between 0.2 and 1. The three
    // waves differ in speed, 14, 17 and 21, so the channels drift apart and give changing colours;
    // at 0 all three are 1, which is white.
    const auto film = [&](const char* channel, const char* wave) {
        return draft.add(timesNumber, {draft.plainColor(channel), draft.add(formula, {angle}, {{"Function", wave}})});
    };
    const Value warm =
        draft.add(addRGB, {film("1, 0, 0", "0.6 + 0.4 * cos(14 * val)"), film("0, 1, 0", "0.6 + 0.4 * cos(17 * val)")});
    const Value rainbow = draft.add(addRGB, {warm, film("0, 0, 1", "0.6 + 0.4 * cos(21 * val)")});
    const Value shine = draft.add(timesColor, {rainbow, draft.mirroredSky()});
    // The opacity grows from 0.15 where val is 1 to 0.85 where it is 0.
    const Value rim = draft.add(formula, {angle}, {{"Function", "0.15 + 0.7 * (1 - val) * (1 - val)"}});
    // No output for the baker follows, so the bubble is missing from baked light.
    for (const Kind output : {outputRGBA, planarRGBA}) draft.add(output, {shine, rim}, {{"Blending", "1"}});
}

// Has no picture for mirrors and water: it would hide all that lies below it.
void makeWater(Draft& draft) {
    const Value deep = draft.plainColor("0.03, 0.13, 0.13", "Colour"), frame = draft.add(bumpUV);
    // Reads the ripples at given coordinates. Both calls use one texture under one name, so a
    // material replaces them together.
    const auto ripplesAt = [&](Value place) {
        return draft.add(normalMap, {place}, {{"Normal Map", "ripples", "Normal Map"}});
    };
    // Two sizes of one pattern: nobody sees where it begins anew.
    const Value ripples =
        draft.add(addRGB, {ripplesAt(frame), ripplesAt(draft.add(scaleBumpUV, {frame}, {{"Scale", "0.37"}}))});
    // The strength of the ripples can be changed here, while the refraction below keeps its own
    // fixed 0.1.
    const Value above = draft.add(reflectedScene, {ripples}, {{"Ripples", "0.2", "Ripples"}});
    const Value below = draft.add(refractedScene, {ripples}, {{"Ripples", "0.1"}});
    // At 0.5 half of what lies below gives way to the colour of the water.
    const Value murky = draft.add(blendRGB, {below, deep, draft.plainNumber("0.5", "Murkiness")});

    // Waves that lean to the viewer show what is below, those behind them the sky.
    const Value slope = {draft.add(splitRGB, {ripples}).node, 1};
    // The added 0.12 keeps some reflection even where the ramp gives none.
    const Value mirroring = draft.add(addNumbers, {draft.mirrors("fresnel_water"), draft.plainNumber("0.12")});
    // Changes the reflection by the slope: 0.2 gives 1.3 and -0.2 gives 0.7. With a mirroring of
    // 0.2 the sky then has a share of 0.26 or 0.14.
    const Value facets = draft.add(formula, {slope}, {{"Function", "1 + 1.5 * val"}});
    const Value surface = draft.add(blendRGB, {murky, above, draft.add(multiplyNumbers, {mirroring, facets})});
    // Black below the highlights, so this adds glints and no dull light to the water.
    const Value sparks = draft.add(glossyBumpyLight, {draft.plainColor("0, 0, 0"), draft.plainColor("1, 1, 1")},
                                   {{"Power", "150"}, {"Normal Map", "ripples", "Normal Map"}});
    draft.add(outputRGB, {draft.add(addLit, {sparks, draft.shining(surface)})});
    // The baker gets the plain colour, without reflection, refraction or ripples.
    draft.add(bakedColor, {deep});
    // The host lets the waves run.
    draft.add(
        outputNormal,
        {draft.add(waves, {draft.add(meshNormal)},
                   {{"Radius", "1", "Wave length"}, {"Time", "0", "Time"}, {"Amplitude", "0.012", "Wave height"}})});
}

// What shines

void makeWindow(Draft& draft) {
    // The alpha of this texture marks the panes.
    const Value wall = draft.add(textureAndAlpha, {draft.add(uv)}, {{"Texture", "window", "Texture"}});
    const Value glass = {wall.node, 1};
    // The glowing panes show the same picture, only brighter, so their bars and stains remain.
    const Value lamp = draft.add(brighten, {wall}, {{"Value", "1.3", "Glow"}});
    // Where the alpha is 1 the lamp replaces the light of the scene, so panes glow in the dark;
    // where it is 0 the wall is lit as usual.
    draft.show(draft.add(blendLit, {draft.add(dullLight, {wall}), draft.shining(lamp), glass}), wall);
}

// Wax near its flame, and the flame itself.
void makeGlow(Draft& draft) {
    const Value glow = draft.plainColor("1, 0.68, 0.32", "Colour");
    // No light node takes part, so the colour looks the same by day and night. The baker gets it
    // without the extra brightness.
    draft.show(draft.shining(draft.add(brighten, {glow}, {{"Value", "1.25", "Glow"}})), glow);
}
void makeWax(Draft& draft) {
    // The second colour has no name and is added whatever the light is: the wax keeps a faint warm
    // glow in the dark.
    const Value wax = draft.plainColor("0.78, 0.66, 0.45", "Colour"), light = draft.plainColor("0.16, 0.09, 0.03");
    draft.show(draft.add(addLit, {draft.add(dullLight, {wax}), draft.shining(light)}), wax);
}

// Shows what the first scene render of the object sees.
void makeMonitor(Draft& draft) {
    const Value picture = draft.add(sceneRender);
    // A soft highlight for the pane in front, without dull light, so the picture stays as it is
    // elsewhere.
    const Value shine =
        draft.add(glossyLight, {draft.plainColor("0, 0, 0"), draft.plainColor("0.5, 0.5, 0.5")}, {{"Power", "60"}});
    // The baker gets a fixed dark grey in place of the picture.
    draft.show(draft.add(addLit, {shine, draft.shining(picture)}), draft.plainColor("0.2, 0.2, 0.2"));
}

// Holes, and two sides

void makeFence(Draft& draft) {
    const Value wire = draft.add(textureAndAlpha, {draft.add(uv)}, {{"Texture", "fence", "Texture"}});
    // Far away a pixel holds less wire than air: it still shows some.
    const Value isThere = {wire.node, 1};
    // Triples the alpha and cuts it at 1: 0.2 becomes 0.6, and from a third on the wire is solid.
    const Value isSeen = draft.add(formula, {isThere}, {{"Function", "saturate(3 * val)"}});
    const Value lit = draft.add(dullLight, {wire});
    for (const Kind output : {outputRGBA, planarRGBA}) draft.add(output, {lit, isSeen}, {{"Blending", "0"}});
    draft.add(bakedColor, {wire});
    // The baker gets the alpha of the texture itself, not the tripled one, so the wires don't cast
    // too much shadow.
    draft.add(bakedAlpha, {isThere});
}

// From both sides they have the light of the crown that they are part of, whichever way each leaf is turned.
void makeTwigs(Draft& draft) {
    const Value leaf = draft.add(textureAndAlpha, {draft.add(uv)}, {{"Texture", "twigs", "Texture"}});
    const Value isThere = {leaf.node, 1}, lit = draft.add(dullLight, {leaf});
    // The inputs are colour and alpha of the front, then of the back. Both sides get the same
    // values here.
    for (const Kind output : {twoSidedRGBA, planarTwoSidedRGBA})
        draft.add(output, {lit, isThere, lit, isThere}, {{"Blending", "0"}});
    draft.add(bakedColor, {leaf});
    draft.add(bakedAlpha, {isThere});
}

// Light from behind shines through them.
void makeLeaves(Draft& draft) {
    const Value leaf = draft.add(textureAndAlpha, {draft.add(uv)}, {{"Texture", "leaves", "Texture"}});
    const Value isThere = {leaf.node, 1}, through = draft.plainColor("0.55, 0.6, 0.2", "Translucency");
    // Two lights for one leaf: on the side that is seen, and with Opposite on the other one.
    const Value upper = draft.add(dullLight, {leaf}), lower = draft.add(dullLight, {leaf}, {{"Opposite", "1"}});
    // Each side shows its own light and, coloured by the translucency, the light that falls on the
    // other. The back below is the same with the two exchanged. Lit colours need timesColorLit
    // here.
    const Value front = draft.add(addLit, {upper, draft.add(timesColorLit, {lower, through})});
    const Value back = draft.add(addLit, {lower, draft.add(timesColorLit, {upper, through})});
    for (const Kind output : {twoSidedRGBA, planarTwoSidedRGBA})
        draft.add(output, {front, isThere, back, isThere}, {{"Blending", "0"}});
    draft.add(bakedColor, {leaf});
    draft.add(bakedAlpha, {isThere});
}

void makeLinedCloth(Draft& draft, const char* texture, const char* lining) {
    const Value wool = draft.texture(texture), inside = draft.plainColor(lining, "Lining");
    // The lining takes the light of its own side through Opposite. Unlike leaves the cloth lets
    // none through, so the two sides don't mix.
    const Value front = draft.add(dullLight, {wool}), back = draft.add(dullLight, {inside}, {{"Opposite", "1"}});
    for (const Kind output : {twoSidedRGB, planarTwoSidedRGB}) draft.add(output, {front, back});
    // One colour is all that the baker gets, and it is that of the outside.
    draft.add(bakedColor, {wool});
}
void makeTartan(Draft& draft) {
    makeLinedCloth(draft, "tartan", "0.35, 0.05, 0.07");
}
void makeBanner(Draft& draft) {
    makeLinedCloth(draft, "banner", "0.34, 0.05, 0.05");
}

// What is no surface

void makeFogBank(Draft& draft, const char* density, const char* color) {
    // The node needs no inputs and is the whole effect: there is no surface for mirrors or for the
    // baker. Materials can change density and colour, but not the multiplier.
    draft.add(outputFog, {}, {{"Multiplier", "1"}, {"Density", density, "Density"}, {"Color", color, "Colour"}});
}
void makeMist(Draft& draft) {
    makeFogBank(draft, "0.25", "0.6, 0.7, 0.8");
}
void makeEveningMist(Draft& draft) {
    // About a sixteenth of the density of makeMist, since the eye looks through much more of it.
    makeFogBank(draft, "0.016", "0.42, 0.34, 0.4");
}

void makeHotAir(Draft& draft) {
    // Squares the angle after cutting it to 0 to 1: 0.5 gives 0.25. The effect fades to nothing at
    // the rim, so the object shows no edge.
    const Value middle = draft.add(formula, {draft.add(viewAngle)}, {{"Function", "saturate(val) * saturate(val)"}});
    const Value strength = draft.add(multiplyNumbers, {middle, draft.plainNumber("0.6", "Strength")});
    // The colour input is plain black; the strength is what varies over the object.
    draft.add(outputDistortion, {draft.plainColor("0, 0, 0"), strength});
}

struct Sample {
    // Also the key in the library: under a new name a sample is added beside the old one instead
    // of replacing it.
    const char* name;
    const WChar* description;
    void (*make)(Draft& draft);
};

// Names must differ, or the later sample would replace the earlier one in the same run. They are
// compared exactly, capitals and spaces included, also with the NAME of the command line.
constexpr Sample samples[] = {
    {"Bricks", u"A texture, and the light on it.", makeBricks},
    {"Grass", u"A texture, and the light on it.", makeGrass},
    {"Meadow", u"Grass, and a path that is worn into it.", makeMeadow},
    {"Ground", u"A garden with paths of gravel, as a picture tells.", makeGround},
    {"Sand", u"Has bumps, but no highlights.", makeSand},
    {"Cobbles", u"Has bumps, and shines where it is wet.", makeCobbles},
    {"Planks", u"Varnished wood.", makePlanks},
    {"Rusty paint", u"Flakes that still shine a little.", makeRust},
    {"Ashlar", u"Squared stones in courses.", makeAshlar},
    {"Limestone", u"One smooth stone: columns, frames, steps.", makeLimestone},
    {"Plaster", u"Whitewash on an old wall.", makePlaster},
    {"Wash", u"Paint on a smooth wall: white, or as its tint says.", makeWash},
    {"Flagstones", u"Worn slabs, which shine a little.", makeFlagstones},
    {"Slates", u"A roof.", makeSlates},
    {"Oak", u"Old beams.", makeOak},
    {"Gravel", u"A trodden path.", makeGravel},
    {"Iron", u"From the forge, with some rust.", makeIron},
    {"Bronze", u"An old bell.", makeBronze},
    {"Clay", u"Jars and pots.", makeClay},
    {"Soot", u"What smoke has blackened.", makeSoot},
    {"Bark", u"Of an old tree.", makeBark},
    {"Books", u"Their backs, and their pages.", makeBooks},
    {"Script", u"Pages that somebody wrote by hand.", makeScript},
    {"Wool", u"Undyed cloth.", makeWool},
    {"Wax", u"A candle that burns.", makeWax},
    {"Glow", u"A flame, and what stands right before it.", makeGlow},
    {"Polished marble", u"Mirrors the sky where one looks flat over it.", makeMarble},
    {"Glossy paint", u"One colour under a clear coat.", makeGlossyPaint},
    {"Chrome", u"Mirrors the sky, and lights as sparks.", makeChrome},
    {"Tread plate", u"Steel that mirrors the sky in its bumps.", makeTreadPlate},
    {"Glass", u"One looks through it, but sees the sky at its rim.", makeGlass},
    {"Soap bubble", u"All colours of a thin film, most at its rim.", makeSoapBubble},
    {"Water", u"Mirrors the scene, and bends what lies below. Needs a scene render of its plane.", makeWater},
    {"Window", u"A wall with a window that glows at night.", makeWindow},
    {"Monitor", u"Shows another view of the scene. Needs a scene render.", makeMonitor},
    {"Wire fence", u"Has holes.", makeFence},
    {"Leaves", u"Have holes and two sides, and light shines through.", makeLeaves},
    {"Twigs", u"Many small leaves, for crowns and hedges.", makeTwigs},
    {"Banner", u"The sign of a house, on lined cloth.", makeBanner},
    {"Tartan", u"Cloth with a lining of another colour.", makeTartan},
    {"Mist", u"Fills an object with light in the air.", makeMist},
    {"Evening mist", u"Thin enough for a bank of twenty metres, over water or a meadow.", makeEveningMist},
    {"Hot air", u"Bends the picture behind an object.", makeHotAir},
};

// The effect with this name; null when there is none.
IBase* find(IEffectLibrary& library, std::string_view wanted) {
    // The holder releases the enumerator on both ways out.
    const ReleasePtr<ILibEffectEnum> all(library.createEnumerator());
    while (IEffectCustom* effect = all->next()) {
        std::string name;
        CSafeString out(name);
        queryInterface<IEffectBase>(effect)->getName(&out);
        // The caller gets a borrowed pointer: makeEffects hands it to replaceEffect and doesn't
        // release it.
        if (name == wanted) return effect;
    }
    return nullptr;
}

void makeEffects(const std::filesystem::path& data, std::string_view wanted) {
    // Checked before anything starts. Without it a misspelt name would match no sample, and the
    // run would end as if it had worked.
    if (!wanted.empty() && std::ranges::find(samples, wanted, &Sample::name) == std::end(samples))
        throw std::runtime_error("there is no sample '" + std::string(wanted) + "'");
    // The host reads from the data folder and writes here, so a run that fails leaves the library
    // in the data folder as it was.
    const WorkFolder temporary;
    const std::filesystem::path& work = temporary.path;
    // Must stand before host and renderer: they are destroyed in reverse order, and the renderer
    // comes from the factory of this module.
    const host::Module module;
    host::Host host(data, work, "<renderer><NullDev/></renderer>");
    const auto renderer = host.createRenderer(*module.factory(), {.width = 64, .height = 64});
    if (!renderer) throw std::runtime_error(host.sink.lastText());

    IEffectLibrary& library = *renderer->getEffectLibrary();
    for (const auto& [name, description, make] : samples) {
        if (!wanted.empty() && name != wanted) continue;
        // A new builder for each sample, so nodes and numbers start from nothing. It is released
        // at the end of the pass, after the library has taken the effect.
        const ReleasePtr<IEffectBuilder> builder(library.createBuilder());
        builder->setName(name);
        builder->setDescription(description);
        Draft draft(*builder, *renderer->getTextureLibrary());
        make(draft);
        // Looked up by name for every sample. Replacing the old effect instead of adding a second
        // one keeps its identifier, and with it the scenes that name it.
        IBase* const old = find(library, name);
        if (!(old ? library.replaceEffect(old, builder.get(), &host.sink)
                  : library.addEffect(builder.get(), &host.sink)))
            throw std::runtime_error(host.sink.lastText());
    }
    if (!library.save()) throw write_error();
    constexpr const char* file = "effect/library.xml";
    // The last step, after a complete save. The option is needed because a library that is there
    // already would otherwise make the copy fail.
    std::filesystem::copy_file(work / file, data / file, std::filesystem::copy_options::overwrite_existing);
}

}  // namespace

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 1, 2, usage)) return *exitCode;
    try {
        // An empty name stands for all samples.
        makeEffects(argv[1], argc > 2 ? argv[2] : "");
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
