/*
 * Collects the parameters that nodes offer into one table for each type, joined by key, and notes
 * for each node where its values are found. A table has to be finished before nodes are bound to
 * it, because a binding is a position in it. Textures that end up in no table are then numbered
 * separately. adaptValues later uses the key names to carry the values of a material over from one
 * effect to the next.
 */
#include "effects/effectdeclarations.h"

#include "textures/librarytexture.h"

#include <algorithm>
#include <set>

namespace renderer {

namespace {

template <typename T>
using Entry = typename NodeParameters<T>::Entry;

// An alias joins parameters whose display names differ. Without one, the display name is the key.
template <typename T>
const CRefString& keyOf(const Entry<T>& entry) {
    return entry.alias.empty() ? entry.displayName : entry.alias;
}

template <typename T>
bool agree(const typename EffectDeclarations<T>::Declaration& declaration, const Entry<T>& entry) {
    // Values are compared exactly, so floats that differ in the last bit already conflict.
    return declaration.value == entry.value && declaration.parameter->max == entry.parameter->max &&
           declaration.parameter->isPlace == entry.parameter->isPlace;
}

// Those without a display name are for nobody else.
template <typename T>
void declare(const EffectGraph& graph, EffectDeclarations<T>& table) {
    using Declaration = typename EffectDeclarations<T>::Declaration;
    // Conflicting keys are gathered and removed only after the loop. With values 1, 2 and 2 under
    // one key, removal at the second would let the third declare the key again; this way it is
    // dropped for all three.
    std::set<std::string, std::less<>> conflicts;
    for (const EffectGraphNode& node : graph.nodes) {
        const auto& entries = node.instance->entries<T>();
        for (uint32_t i = 0; i < entries.size(); ++i) {
            const Entry<T>& entry = entries[i];
            if (entry.displayName.empty()) continue;
            const CRefString& key = keyOf<T>(entry);
            const auto found = std::ranges::find(table.list, key, &Declaration::keyName);
            if (found == table.list.end())
                table.list.push_back({entry.value, entry.displayName, key, entry.parameter, &node.instance->node(), i});
            else if (!agree<T>(*found, entry))
                conflicts.emplace(key);
        }
    }
    std::erase_if(table.list, [&](const Declaration& declaration) {
        return conflicts.contains(std::string_view(declaration.keyName));
    });
}

template <typename T>
void bind(const EffectGraph& graph, EffectDeclarations<T>& table, std::vector<NodeBindings>& bindings) {
    using Declaration = typename EffectDeclarations<T>::Declaration;
    for (size_t node = 0; node < graph.nodes.size(); ++node)
        for (const Entry<T>& entry : graph.nodes[node].instance->entries<T>()) {
            if (entry.displayName.empty()) continue;
            const auto found = std::ranges::find(table.list, keyOf<T>(entry), &Declaration::keyName);
            // The key was dropped for a conflict: the binding is left as it is, and the node keeps
            // its own value.
            if (found == table.list.end()) continue;
            // Entries point into the parameter array of the node's kind, so the difference is the
            // index among all its parameters, not only those of type T.
            const size_t place = entry.parameter - graph.nodes[node].instance->kind().parameters.data();
            bindings[node][place].number = static_cast<int32_t>(found - table.list.begin());
            // One node that chooses code by this value is enough to mark it for all.
            found->selectsCode |= entry.parameter->selectsCode;
        }
}

// Nodes share a texture, but not the place of one that is missing.
int32_t fixTexture(std::vector<uint64_t>& textures, uint64_t texture) {
    // Zero is never looked up, so each missing texture gets a new place. For 7, 0, 7, 0 the
    // numbers are firstFixed plus 0, 1, 0 and 2.
    auto found = texture == 0 ? textures.end() : std::ranges::find(textures, texture);
    if (found == textures.end()) found = textures.insert(found, texture);
    return Binding::firstFixed + static_cast<int32_t>(found - textures.begin());
}

// The values of one type: those that the material had under the same key, or the effect's.
template <typename T, typename Value>
void adapt(const EffectDeclarations<T>& table, IEffectParametersDesc* previous, std::vector<Value>& values,
           const auto& makeValue) {
    const std::vector<std::string> keys = keyNamesOf(previous);
    // Built aside, because the old positions refer to `values` as it was. If the keys were a, b
    // and are now b, c, the first new value is the old second one, and the second comes from the
    // declaration of c.
    std::vector<Value> adapted;
    adapted.reserve(table.list.size());
    for (const auto& declaration : table.list) {
        const size_t old = std::ranges::find(keys, std::string_view(declaration.keyName)) - keys.begin();
        // `values` must belong to the previous effect: at() throws if it is shorter than that
        // effect's list of keys.
        adapted.push_back(old < keys.size() ? values.at(old) : makeValue(declaration.value));
    }
    values = std::move(adapted);
}

// Pictures that hosts draw are not in the library either.
bool isNoTexture(CTextureBase& texture) {
    // Number 0 alone does not tell, so the class is asked too: only a library texture with that
    // number counts as none.
    return texture.getLibraryID() == 0 && dynamic_cast<CTextureLib*>(&texture);
}

}  // namespace

EffectValues::EffectValues(const EffectGraph& graph) : bindings(graph.nodes.size()) {
    // All tables are filled first, then all are bound. Each type has its own table, so equal keys
    // of different types do not meet.
    const auto collect = [&](auto&... tables) {
        (declare(graph, tables), ...);
        (bind(graph, tables, bindings), ...);
    };
    collect(bools, longs, floats, vectors, textures);

    for (size_t node = 0; node < graph.nodes.size(); ++node) {
        const CEffectNodeInstance& instance = *graph.nodes[node].instance;
        for (const Entry<uint64_t>& entry : instance.entries<uint64_t>()) {
            Binding& binding = bindings[node][entry.parameter - instance.kind().parameters.data()];
            // What is still unbound here has no display name or lost its key to a conflict. Other
            // types can stay that way, but a texture needs a number to be found by.
            if (binding.number == Binding::own) binding.number = fixTexture(fixedTextures, entry.value);
        }
    }
}

void adaptValues(const EffectValues& effect, IEffectBase* previous, CEffectStatParameters& values,
                 const FindTexture& findTexture) {
    const auto copy = [](const auto& value) { return value; };
    adapt(effect.bools, previous ? previous->getBoolParameters() : nullptr, values.bools, copy);
    adapt(effect.longs, previous ? previous->getLongParameters() : nullptr, values.longs, copy);
    adapt(effect.floats, previous ? previous->getFloatParameters() : nullptr, values.floats, copy);
    adapt(effect.vectors, previous ? previous->getVectorParameters() : nullptr, values.vectors, copy);
    // The effect holds textures as numbers and the material holds loaded ones, so defaults go
    // through findTexture where other types are just copied. Afterwards the values stand in the
    // order of the effect's list, which the loop below relies on.
    adapt(effect.textures, previous ? previous->getTextureParameters() : nullptr, values.textures, findTexture);
    // A new material has an effect before it has textures: that none was chosen is nothing to keep.
    for (size_t i = 0; i < values.textures.size(); ++i)
        if (isNoTexture(*values.textures[i])) values.textures[i] = findTexture(effect.textures.list[i].value);
}

}  // namespace renderer
