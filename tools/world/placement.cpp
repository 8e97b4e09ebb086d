#include "placement.h"

#include "foundation/math.h"
#include "mesh.h"

#include <random>

std::vector<Thing> readThings(const host::Element& description) {
    std::mt19937 random(1);  // the same disorder each time
    const auto stray = [&](float most) {
        return most * (2 * static_cast<float>(random()) / static_cast<float>(std::mt19937::max()) - 1);
    };
    std::vector<Thing> things;
    for (const host::Element& element : description.children("Thing")) {
        const float disorder = element.get("disorder", 0.0f);
        for (uint32_t i = 0; i < element.get("count", 1u); ++i) {
            const CVector3 at = element.get<CVector3>("at") + element.get("step", CVector3()) * static_cast<float>(i) +
                                CVector3{stray(disorder), 0, stray(disorder)};
            const float turn = element.get("turn", 0.0f) + stray(disorder * 100);
            things.push_back({element.get<std::string>("model"), makePlacement(at, turn)});
        }
    }
    return things;
}
