/*
 * Reads plants and their nested shoots from XML. `readPlants` walks the children of the root,
 * `readPlant` and `readShoot` fetch values by name, and `readShoots` goes down through the shoots
 * of shoots. Values that are absent keep the defaults of the structs, while misspelt or unreadable
 * ones stop the reading with an error that names the plant.
 */
#include "plant.h"

#include "foundation/text.h"
#include "foundation/xmlparser.h"

#include <fstream>
#include <set>
#include <stdexcept>

namespace {

// The values of an element. Those that it does not have stay as they are.
class Values {
public:
    explicit Values(IXmlReaderNode& node) : node_(node) {}

    // Leaves `value` alone when the attribute is absent, and throws when it is there but does not
    // fit the type. The type of `value` chooses the `get` below.
    void read(const WChar* name, auto& value) {
        const int32_t index = node_.findAttribute(name, true);
        if (index < 0) return;
        if (!get(index, value)) throw std::runtime_error("can't read " + wideToUtf8(name));
        known_.insert(name);
    }
    // Call it after the last `read`: an attribute that has not been read by then counts as a
    // mistake. So "Lenght" is reported and does not quietly leave the default length.
    void requireAllKnown() const {
        for (uint32_t i = 0; i < node_.getAttributeCount(); ++i) {
            WText name;
            CSafeStringW out(name);
            node_.getAttributeName(i, &out);
            if (!known_.contains(name)) throw std::runtime_error("there is no value '" + wideToUtf8(name) + "' here");
        }
    }

private:
    bool get(int32_t index, float& value) { return node_.getAttributeFloat(index, &value); }
    bool get(int32_t index, uint32_t& value) {  // negative ones would be billions
        int32_t number = 0;
        if (!node_.getAttributeLong(index, &number) || number < 0) return false;
        value = static_cast<uint32_t>(number);
        return true;
    }
    bool get(int32_t index, bool& value) { return node_.getAttributeBool(index, &value); }
    bool get(int32_t index, CVector2& value) { return node_.getAttributeVector2(index, &value); }
    bool get(int32_t index, ColorRGB& value) { return node_.getAttributeColor(index, &value); }
    bool get(int32_t index, std::string& value) {
        CSafeString holder(value);
        return node_.getAttributeStringA(index, &holder);
    }
    // Takes two numbers, or else a single one for both ends: 5 becomes 5 to 5, and `at` then gives
    // 5 for any share.
    bool get(int32_t index, Range& value) {
        CVector2 both;
        if (get(index, both))
            value = {both.x, both.y};
        else if (!get(index, value.from))
            return false;
        else
            value.to = value.from;
        return true;
    }

    IXmlReaderNode& node_;
    // The names that were asked for and found.
    std::set<WText> known_;
};

// Declared ahead because `readShoot` and `readShoots` call each other, one level of the file
// deeper each time.
std::vector<Shoot> readShoots(IXmlReaderNode& parent);

Shoot readShoot(IXmlReaderNode& node) {
    Shoot shoot;
    Values values(node);
    values.read(u"Count", shoot.count);
    values.read(u"Place", shoot.place);
    values.read(u"Lean", shoot.lean);
    values.read(u"Paired", shoot.isPaired);
    values.read(u"Length", shoot.length);
    values.read(u"Width", shoot.width);
    values.read(u"Bend", shoot.bend);
    values.read(u"Widest", shoot.widest);
    values.read(u"Pointed", shoot.isPointed);
    values.read(u"Longest", shoot.longest);
    values.read(u"Flatness", shoot.flatness);
    values.read(u"Root", shoot.root);
    // Has to stand between Root and the two below: a shoot that gives only its Root is of one
    // colour, and Tip or Other replace that where they are given.
    shoot.tip = shoot.other = shoot.root;
    values.read(u"Tip", shoot.tip);
    values.read(u"Other", shoot.other);
    values.read(u"OtherShare", shoot.otherShare);
    values.requireAllKnown();
    shoot.shoots = readShoots(node);
    return shoot;
}

std::vector<Shoot> readShoots(IXmlReaderNode& parent) {
    std::vector<Shoot> shoots;
    // The tag of a child is not looked at: any element inside a plant or a shoot is read as a
    // shoot.
    for (uint32_t i = 0; i < parent.getChildCount(); ++i)
        shoots.push_back(readShoot(*parent.getChild(static_cast<int32_t>(i))));
    return shoots;
}

// Fills a plant of the caller and returns none, so that the name is still at hand there when a
// later value throws.
void readPlant(IXmlReaderNode& node, Plant& plant) {
    Values values(node);
    // Read first, so that errors in the values after it can be reported with the name.
    values.read(u"Name", plant.name);
    values.read(u"Texels", plant.texels);
    values.read(u"Panels", plant.panels);
    values.read(u"Pieces", plant.pieces);
    values.read(u"Apart", plant.apart);
    values.read(u"Lean", plant.lean);
    values.read(u"Bend", plant.bend);
    values.read(u"Sides", plant.sides);
    values.read(u"Shade", plant.shade);
    values.requireAllKnown();
    plant.shoots = readShoots(node);
    // `makePanels` divides by the pieces, so 0 must not get through.
    if (plant.name.empty() || plant.texels == 0 || plant.shoots.empty() || plant.pieces == 0)
        throw std::runtime_error("it needs a name, texels, shoots and pieces");
}

}  // namespace

std::vector<Plant> readPlants(const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    if (!stream) throw std::runtime_error("can't open " + file.string());
    const std::string text(std::istreambuf_iterator<char>(stream), {});
    CXmlParser parser(text, nullptr, file.filename().u16string());
    IXmlReaderNode& root = *parser.getRoot();
    // All plants exist before the first is read, as the handler below needs plants[i].name. If the
    // name itself is missing, the message shows an empty one.
    std::vector<Plant> plants(root.getChildCount());
    for (size_t i = 0; i < plants.size(); ++i) {
        try {
            readPlant(*root.getChild(static_cast<int32_t>(i)), plants[i]);
        } catch (const std::exception& error) {
            throw std::runtime_error("plant \"" + plants[i].name + "\": " + error.what());
        }
    }
    return plants;
}
