/*
 * Reads a description and checks the names of its elements and attributes against tables, one for
 * each kind of root. The check starts at the root and goes down through the children, and the
 * first unknown name ends it with an error that tells what would have been allowed. Values are not
 * looked at, nor whether something is absent.
 */
#include "vocabulary.h"

#include <algorithm>
#include <cstdio>
#include <span>
#include <stdexcept>

namespace {

// An element, and the names of what it can have, with blanks between them.
struct Word {
    // In a table, each name among the children needs a Word of its own, because requireKnown looks
    // it up without checking that it was found.
    std::string_view name, attributes;
    std::string_view children = "";
    std::string_view placing = "";  // more attributes
};

// clang-format off
constexpr Word materialWords[] = {
    {"Materials", "", "Material"},
    {"Material", "name effect tint size texels opacity"},
};

constexpr Word thingWords[] = {
    {"Things", "", "Building Scenery Meadow Thing Character"},
    {"Building", "model"},
    {"Scenery", "model mirror solid"},
    {"Meadow", "model picture sway speed", "Plant"},
    {"Plant", "color prefab"},
    {"Thing", "model at turn count step disorder moves"},
    {"Character", "model at turn"},
};

// Names count only within their table: a Lamp here has a place of its own, while that of a model
// takes the attributes of placing.
constexpr Word lightWords[] = {
    {"Light", "", "Ambient Sky Sun Lamp Grid Mirror Particles Distortion Fog Flare"},
    {"Ambient", "color"},
    {"Sky", "texture light smoothness"},
    {"Sun", "direction color"},
    {"Lamp", "at color range"},
    {"Grid", "from to cell"},
    {"Mirror", "number at normal halvings"},
    {"Particles", "system at turn"},
    {"Distortion", "texture"},
    {"Fog", "type color begin end density anisotropy relative"},
    {"Flare", "direction texture seen", "Corona"},
    {"Corona", "picture position scale intensity"},
};

constexpr Word walkWords[] = {
    {"Walk", "", "Flight Round Floor"},
    {"Flight", "", "Point"},
    {"Round", "speed", "Point"},
    {"Point", "at look seconds view"},
    {"Floor", "from to start"},
};

// Shared by Model and Part, so parts can hold all shapes, even further parts.
constexpr std::string_view shapes = "Box Turned Swept Lofted Slab Wall Portal Books Crown Terrain Bone Lamp Part";
constexpr std::string_view placing = "at turn count step turnstep worn bones";
constexpr Word modelWords[] = {
    {"Model", "", shapes},
    {"Box", "material from to soft", "", placing},
    {"Turned", "material profile sides", "", placing},
    {"Swept", "material profile path closed solid rise segments", "", placing},
    {"Lofted", "material sides arc folds depth ends inside", "Ring", placing},
    {"Ring", "at size depth"},
    {"Slab", "material corners thickness", "", placing},
    {"Wall", "material inner from to height thickness", "Opening", placing},
    {"Opening", "at width sill height rise frame portal count step"},
    {"Portal", "corners", "", placing},
    {"Books", "material from to seed", "", placing},
    {"Crown", "material from to twigs size widest seed", "", placing},
    {"Terrain", "material heights from to cell near hidden part", "", placing},
    {"Bone", "name parent from to", "", placing},
    {"Lamp", "color range", "", placing},
    {"Part", "model", shapes, placing},
};

// The first Word of each table has to be its root, as readDescription picks the table by it.
constexpr std::span<const Word> vocabularies[] = {materialWords, thingWords, lightWords, walkWords, modelWords};
// clang-format on

void requireAmong(std::string_view names, const std::string& name, const std::string& owner) {
    // Blanks around both sides make only whole names match; otherwise 'at' would be found inside
    // 'material'.
    const std::string all(names);
    if ((' ' + all + ' ').find(' ' + name + ' ') == std::string::npos)
        throw std::runtime_error(owner + " has no '" + name + "'" + (all.empty() ? "" : ", only: " + all));
}

// The name of the element must have been found among the allowed ones before this is called. The
// path serves the warning only; errors get theirs in readDescription.
void requireKnown(const host::Element& element, std::span<const Word> words, const std::string& path) {
    const std::string name = element.name(), owner = '<' + name + '>';
    const Word& word = *std::ranges::find(words, name, &Word::name);
    std::string attributes(word.attributes);
    if (!word.placing.empty()) attributes.append(" ").append(word.placing);
    // A needless 'material' in a model only causes a warning, elsewhere it is an error. The test
    // looks at the beginning of the list, so a model's Word that takes a material has to name it
    // first. A Ring does not, and gets the warning.
    for (const std::string& attribute : element.attributes()) {
        // Documents have said that all elements of models have one.
        if (attribute == "material" && words.front().name == "Model" && !attributes.starts_with(attribute))
            std::fprintf(stderr, "%s: %s: 'material' is passed over here\n", path.c_str(), element.text().c_str());
        else
            requireAmong(attributes, attribute, owner);
    }
    for (const host::Element& child : element.children()) {
        // Comes before the descent, which relies on the child having a Word.
        requireAmong(word.children, child.name(), owner);
        requireKnown(child, words, path);
    }
}

}  // namespace

host::Description readDescription(IVfs& files, const std::string& path, std::string_view root) {
    // Outside the try block, so what this throws goes on without the path being put before it.
    host::Description description(files, path);
    const auto rootOf = [](std::span<const Word> words) { return words.front().name; };
    try {
        // Here the list of allowed names is the one root. A file with another one is refused
        // before its table is used.
        requireAmong(root, description.root().name(), "the file");
        // `root` has to be one of Materials, Things, Light, Walk and Model, since the result of
        // the search is used as it is.
        requireKnown(description.root(), *std::ranges::find(vocabularies, root, rootOf), path);
    } catch (const std::exception& error) {
        throw std::runtime_error(path + ": " + error.what());
    }
    return description;
}
