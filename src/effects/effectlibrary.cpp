/*
 * Reads the custom effects from an XML document once, in the constructor, and from then on serves
 * them from a map ordered by identifier, beside two built-in effects that are plain members. Edits
 * reach the map through store(), which takes its effect from a builder, or through removeEffect();
 * both set the modified flag, as does the callback given to each custom effect. save() writes the
 * map back together with the elements that could not be read, and clears the flag. Effects are
 * handed out as raw pointers that the library owns, so such a pointer ends when its effect is
 * replaced or removed.
 */
#include "effects/effectlibrary.h"

#include "core/contentplace.h"
#include "effects/effectbuilder.h"
#include "effects/effects.h"
#include "foundation/identifiers.h"
#include "foundation/values.h"
#include "textures/libraryfiles.h"

namespace renderer {

namespace {

constexpr const WChar* libraryFile = u"effect/library.xml";

// From here on; what is below is built in.
constexpr uint64_t firstCustomEffect = 1000;

}  // namespace

CEffectLibrary::CEffectLibrary(Effects& effects) : effects_(effects), invalid_(effects), diffuse_(effects) {
    const RendererDevice& device = effects.core();
    device.log("Loading effects library...", LogLevel::information);
    const ContentPlace place(device, "effect/library.xml");
    const std::optional<std::string> text = readFile(effects.core().vfs(), libraryFile);
    if (!text) throw InitError("can't open effects library");

    const xml::CXmlDocumentData document = xml::parseText(*text);
    // A document without a root ends in the same exception as one without a revision, so the lines
    // below can use the root unchecked.
    const WText* revision = document.root ? document.root->findNamedEntry(u"Revision") : nullptr;
    if (!revision || !parseLenient(std::u16string_view(*revision), revision_))
        throw InitError("invalid effects library revision number");
    hasModifiedAttribute_ = document.root->hasAttribute(u"Modified");
    for (int32_t i = -1; (i = document.root->findChildElement(i, u"Effect")) >= 0;) {
        const xml::CXmlNodeElement& element = *document.root->children[i]->asElement();
        try {
            readEffect(element);
        } catch (const std::exception& error) {
            device.log(error.what(), LogLevel::error);
            // The parsed document ends with this constructor, so a copy is kept for save() to
            // write back.
            unread_.push_back(element.clone());
        }
    }

    if (custom_.empty())
        device.log("No effects loaded", LogLevel::setting);
    else
        device.log("Number of loaded effects: " + std::to_string(custom_.size()), LogLevel::information);
    device.log("Effects library loaded", LogLevel::information);
}

void CEffectLibrary::readEffect(const xml::CXmlNodeElement& element) {
    const WText* text = element.findNamedEntry(u"ID");
    uint64_t identifier;
    // No identifier is known yet, so the message gives the row instead; position.row 11 is
    // reported as row 12.
    if (!text || !parseBase36(*text, identifier))
        throw EffectError("error in effect declaration, row: " + std::to_string(element.position.row + 1));
    std::unique_ptr<CEffectCustom> effect;
    const std::string place = "error in effect '" + uint64ToBase36(identifier) + "': ";
    try {
        effect = std::make_unique<CEffectCustom>(effects_, identifier, element, noteChange());
    } catch (const std::exception& error) {
        throw EffectError(place + error.what());
    }
    for (const std::string& text : findOverlooked(effect->graph(), element))
        effects_.core().log(place + text, LogLevel::error);
    // Copied before the move below, because the message for a duplicate still needs the name when
    // `effect` may be empty.
    const std::string name(std::string_view(effect->graph().name));
    // Of two effects with one ID the first stays in the map; the exception sends the second to
    // unread_.
    if (!custom_.emplace(identifier, std::move(effect)).second)
        throw EffectError("duplicated ID of effect \"" + name + "\"");
}

// Finding

CEffectImpl* CEffectLibrary::findEffect(uint64_t identifier) {
    if (identifier == invalid_.getID()) return &invalid_;
    if (identifier == CEffectDiffuse::identifier) return &diffuse_;
    // 999 gives null without a search, while 1000 is looked up in the map.
    const auto found = identifier < firstCustomEffect ? custom_.end() : custom_.find(identifier);
    return found == custom_.end() ? nullptr : found->second.get();
}

// Searches one by one, as the map is ordered by the full identifier. If several effects shared a
// short one, the built-in effect would win, then the lowest full identifier.
std::optional<EffectNames::Effect> CEffectLibrary::findEffectByShortIdentifier(uint32_t identifier) const {
    const auto nameOf = [](const CEffectCustomBase& effect) {
        return Effect{std::string(std::string_view(effect.graph().name)), effect.getID()};
    };
    if (diffuse_.shortIdentifier() == identifier) return nameOf(diffuse_);
    for (const auto& [key, effect] : custom_)
        if (effect->shortIdentifier() == identifier) return nameOf(*effect);
    return {};
}

IEffectBase* CEffectLibrary::getEffect(uint64_t effect) {
    CEffectImpl* const found = findEffect(effect);
    return found ? found->getInterface() : nullptr;
}

bool CEffectLibrary::isEffectUsed(IBase* effect) {
    return queryInterface<CEffectImpl>(effect)->isUsed();
}

// Goes on behind the identifier that it gave last, whatever became of that effect.
class CEffectLibrary::CEffectEnum final : public ILibEffectEnum {
public:
    explicit CEffectEnum(const CEffectLibrary& library) : library_(library) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void reset() override { last_.reset(); }
    IEffectCustom* next() override {
        // Searching by key keeps no iterator that a removal could invalidate. If 1005 was given
        // last and is removed, the next is the first above 1005; an effect added below it is met
        // only after reset().
        const auto effect = last_ ? library_.custom_.upper_bound(*last_) : library_.custom_.begin();
        if (effect == library_.custom_.end()) return nullptr;
        last_ = effect->first;
        return effect->second.get();
    }

private:
    const CEffectLibrary& library_;
    std::optional<uint64_t> last_;
};

ILibEffectEnum* CEffectLibrary::createEnumerator() {
    return new CEffectEnum(*this);
}

uint32_t CEffectLibrary::getNodeKindCount() {
    return static_cast<uint32_t>(effectNodes().size());
}

IEffectNode* CEffectLibrary::getNodeKind(uint32_t index) {
    return effectNodes()[index].get();
}

// Changing

IEffectBuilder* CEffectLibrary::createBuilder() {
    return new CEffectBuilder(this);
}

// The builder must be a CEffectBuilder, as the cast does not check. The effect is complete before
// the map is touched, so an exception from its constructor leaves library and flag as they were.
// With an identifier already in the map, the old effect is destroyed here.
IEffectCustom* CEffectLibrary::store(uint64_t identifier, IEffectBuilder& builder) {
    const auto& source = static_cast<const CEffectBuilder&>(builder);
    auto effect =
        std::make_unique<CEffectCustom>(effects_, identifier, source.graph(), source.pregenOptions(), noteChange());
    IEffectCustom* const result = effect.get();
    custom_.insert_or_assign(identifier, std::move(effect));
    isModified_ = true;
    return result;
}

IEffectCustom* CEffectLibrary::addEffect(IEffectBuilder* builder, IErrorSink* sink) {
    return orReport(sink, [&] {
        uint64_t identifier = generateUID64Large();
        while (custom_.contains(identifier)) identifier = generateUID64Large();
        return store(identifier, *builder);
    });
}

IEffectCustom* CEffectLibrary::replaceEffect(IBase* effect, IEffectBuilder* builder, IErrorSink* sink) {
    return orReport(sink, [&] {
        const CEffectImpl& old = *queryInterface<CEffectImpl>(effect);
        if (old.isUsed()) throw EffectError("can't replace effect that is being used");
        if (!queryInterface<IEffectCustom>(effect)) throw EffectError("can't replace a built-in effect");
        // The new effect takes over the old identifier, so findEffect() leads to it from now on;
        // `old` is gone after this call.
        return store(old.getID(), *builder);
    });
}

bool CEffectLibrary::removeEffect(IBase* effect) {
    const CEffectImpl& old = *queryInterface<CEffectImpl>(effect);
    // Built-in effects are members and not in the map, so they are refused like effects in use.
    if (old.isUsed() || !queryInterface<IEffectCustom>(effect)) return false;
    custom_.erase(old.getID());
    isModified_ = true;
    return true;
}

bool CEffectLibrary::pregenerateBuiltins() {
    effects_.fixedShaders().pregenerate();
    return true;
}

bool CEffectLibrary::save() {
    auto root = std::make_unique<xml::CXmlNodeElement>(u"Effects");
    root->addAttribute(u"Revision", toWideText(revision_));
    // Effects come out by ascending identifier, not in the order of the file they were read from,
    // and the unread ones follow. The root gets only a revision, so a "Modified" attribute that
    // was read is not written again.
    for (const auto& [identifier, effect] : custom_) effect->save(root->appendElement(u"Effect"));
    for (const auto& effect : unread_) root->appendChild(effect->clone());
    if (!writeDocument(effects_.core().vfs(), libraryFile, std::move(root))) {
        effects_.core().log("Can't write effect/library.xml", LogLevel::error);
        return false;
    }
    // Reached only after a successful write; after a failed one the library still counts as
    // modified.
    isModified_ = false;
    return true;
}

}  // namespace renderer
