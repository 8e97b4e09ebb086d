/*
 * Answers questions about the materials of a geometry as a whole: what their effects show of scene
 * renders and baked light, whether they are valid, and which of them could be one. Materials
 * without an effect add nothing to the first two answers, while `validate` goes through the entire
 * list. Materials are named by their index, and only the text of a report counts from 1.
 */
#include "geometry/materiallist.h"

#include "foundation/subvalidator.h"
#include "foundation/text.h"

#include <system.h>

#include <numeric>

namespace renderer {

uint32_t CMaterialListBase::getProjectionUses(uint32_t entry) const {
    uint32_t uses = 0;
    for (const auto& material : materials_)
        if (material->effect()) uses |= material->effect()->getProjectionUsage(entry);
    return uses;
}

LightUsers CMaterialListBase::collectLightmapTypes(const std::vector<bool>& leftOut) const {
    LightUsers users;
    for (uint32_t i = 0; i < size(); ++i) {
        // `leftOut` is either empty or has a flag for each material; a shorter one would be read
        // past its end.
        if (!base(i).effect() || (!leftOut.empty() && leftOut[i])) continue;
        for (const LightmapType& type : base(i).effect()->getLightInputKeys()) users[type].push_back(i);
    }
    return users;
}

void CMaterialListBase::validate(engine::IValidator& validator, IUsageCollector& usage,
                                 const IImportData* importData) const {
    for (uint32_t i = 0; i < size(); ++i) {
        CSubValidator part(platform::toUtf16("Material: " + base(i).name()), validator);
        if (importData) {
            const MaterialSource source = importData->getSource(i);
            // The source lives just for this turn of the loop, so `validate` must not keep the
            // pointer.
            base(i).validate(part, usage, &source);
        } else {
            base(i).validate(part, usage, nullptr);
        }
    }
}

std::vector<std::vector<uint32_t>> CMaterialListBase::findDuplicates(std::vector<uint32_t> materials,
                                                                     const IImportData* importData) const {
    std::vector<std::vector<uint32_t>> groups;
    while (!materials.empty()) {
        const uint32_t first = materials.front();
        // Each round gathers what matches the first remaining material at the front, in its old
        // order, and removes it. If 0 equals 2 among 0, 1, 2, 3, the order becomes 0, 2, 1, 3 and
        // {0, 2} is a group; 1 and 3 then stand alone and are dropped.
        const auto others = std::ranges::stable_partition(materials, [&](uint32_t other) {
            // The first material always matches itself, so each round removes at least one entry
            // and the loop ends. The import data is asked before the materials are compared.
            return other == first ||
                   ((!importData || importData->sameTexture(first, other)) && base(first).equals(base(other)));
        });
        if (others.begin() - materials.begin() > 1) groups.emplace_back(materials.begin(), others.begin());
        materials.erase(materials.begin(), others.begin());
    }
    return groups;
}

void CMaterialListBase::reportDuplicates(engine::IValidator& validator, const IImportData* importData) const {
    std::vector<uint32_t> all(size());
    std::iota(all.begin(), all.end(), 0);
    reportDuplicates(validator, all, importData, u"Materials: ");
}

void CMaterialListBase::reportDuplicates(engine::IValidator& validator, const std::vector<uint32_t>& materials,
                                         const IImportData* importData, const WText& group) const {
    for (const std::vector<uint32_t>& duplicates : findDuplicates(materials, importData)) {
        std::string numbers;
        for (const uint32_t material : duplicates)
            numbers += (numbers.empty() ? "#" : ", #") + std::to_string(material + 1);
        validator.report(engine::IValidator::warning, u"Geometry", u"Duplicated materials",
                         (group + latin1ToWide(numbers)).c_str());
    }
}

}  // namespace renderer
