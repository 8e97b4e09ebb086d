/*
 * Lists the things that stand in a place, with an entry for each copy in a row, and finds the
 * description of the walk through it. All things draw from one generator with a fixed seed, in the
 * order of their elements, so a place comes out the same each time.
 */
#include "placement.h"

#include "foundation/math.h"
#include "foundation/text.h"
#include "mesh.h"
#include "random.h"
#include "vocabulary.h"

std::vector<Thing> readThings(const host::Element& description) {
    Random random(1);
    std::vector<Thing> things;
    for (const host::Element& element : description.children("Thing")) {
        const float disorder = element.get("disorder", 0.0f);
        for (uint32_t i = 0; i < element.get("count", 1u); ++i) {
            // Three numbers are drawn for each copy, for x, z and the turn, even without disorder.
            // One more copy therefore changes how all disorderly things after it stray. A disorder
            // of 0.1 moves by up to 0.1 and turns by up to 10.
            const CVector3 at = element.get<CVector3>("at") + element.get("step", CVector3()) * static_cast<float>(i) +
                                CVector3{random.stray(disorder), 0, random.stray(disorder)};
            const float turn = element.get("turn", 0.0f) + random.stray(disorder * 100);
            things.push_back({element.get<std::string>("model"), makePlacement(at, turn), element.get("moves", false)});
        }
    }
    return things;
}

host::Description readWalk(IVfs& files, const std::string& place) {
    const std::string path = "world/" + place + "walk.xml";
    return files.exists(utf8ToWide(path).c_str()) ? readDescription(files, path, "Walk") : host::Description("<Walk/>");
}
