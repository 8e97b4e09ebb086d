/*
 * Reads all materials when it is constructed and throws at the first without a usable effect or a
 * size above zero, so find() only hands out checked ones. Its references hold as long as the
 * Materials object does.
 */
#include "materials.h"

#include "foundation/text.h"
#include "foundation/values.h"

#include <stdexcept>

Materials::Materials(const host::Element& description) {
    for (const host::Element& element : description.children()) {
        const auto name = element.get<std::string>("name");
        Material material = {.effect = 0,
                             .size = element.get<float>("size"),
                             .texels = element.get("texels", 0.0f),
                             .opacity = element.get("opacity", 1.0f)};
        if (element.has("tint")) material.tint = element.get<CVector3>("tint");
        if (!parseBase36(utf8ToWide(element.get<std::string>("effect")), material.effect) || material.size <= 0)
            throw std::runtime_error("the material '" + name +
                                     "' needs a size, and an effect by its ID in effect/library.xml");
        // Of two materials with the same name, the first is kept and the second is ignored.
        materials_.emplace(name, material);
    }
}

const Material& Materials::find(const std::string& name) const {
    const auto found = materials_.find(name);
    if (found == materials_.end()) throw std::runtime_error("there is no material '" + name + "'");
    return found->second;
}
