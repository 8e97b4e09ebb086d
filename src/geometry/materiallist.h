#pragma once

#include "geometry/materialbase.h"
#include "lighting/lightmaptype.h"

#include <map>
#include <ranges>

namespace renderer {

// The materials whose effects show baked light, for each type of it.
using LightUsers = std::map<LightmapType, std::vector<uint32_t>>;

// The materials of a geometry, as far as it does not matter of which kind they are.
class CMaterialListBase {
public:
    // What the checks ask of the import data behind the materials.
    struct IImportData {
        virtual MaterialSource getSource(uint32_t material) const = 0;
        virtual bool sameTexture(uint32_t a, uint32_t b) const = 0;

    protected:
        ~IImportData() = default;
    };

    virtual ~CMaterialListBase() = default;

    uint32_t size() const { return static_cast<uint32_t>(materials_.size()); }
    CMaterialBase& base(uint32_t index) const { return *materials_[index]; }
    // What the effects show of an entry of the geometry's scene-render list: joined bits 1, 2 and 4.
    uint32_t getProjectionUses(uint32_t entry) const;
    LightUsers collectLightmapTypes(const std::vector<bool>& leftOut = {}) const;  // without the marked materials

    // Import data may be null.
    void validate(engine::IValidator& validator, IUsageCollector& usage, const IImportData* importData) const;
    // The given materials, each with those behind it that could be the same one; those without any are left out.
    std::vector<std::vector<uint32_t>> findDuplicates(std::vector<uint32_t> materials,
                                                      const IImportData* importData) const;
    // Of all materials.
    void reportDuplicates(engine::IValidator& validator, const IImportData* importData) const;
    // With `group` in front of the list of materials.
    void reportDuplicates(engine::IValidator& validator, const std::vector<uint32_t>& materials,
                          const IImportData* importData, const WText& group) const;

protected:
    std::vector<std::unique_ptr<CMaterialBase>> materials_;
};

// The materials of one kind of geometry, which are also an IMaterial each, and the list as the host sees it.
template <typename Material, typename Interface = IMaterialList>
class CMaterialList : public CMaterialListBase, public Interface {
public:
    Material& add(std::unique_ptr<Material> material) {
        Material& added = *material;
        materials_.push_back(std::move(material));
        return added;
    }
    Material& operator[](uint32_t index) const { return static_cast<Material&>(*materials_[index]); }
    auto all() const {
        return materials_ | std::views::transform([](const std::unique_ptr<CMaterialBase>& material) -> Material& {
                   return static_cast<Material&>(*material);
               });
    }

    // Not by default: Clang would look at the materials here, which are not complete yet.
    ~CMaterialList() override {}

    // IMaterialList
    void* query(uint32_t wanted) override {
        return wanted == IMaterialList::id || wanted == Interface::id ? static_cast<Interface*>(this) : nullptr;
    }
    uint32_t getCount() override { return size(); }
    IMaterial* getMaterial(uint32_t index) override { return index < size() ? &(*this)[index] : nullptr; }
    IMaterialEnum* createEnumerator() override { return new CEnumerator(*this); }

private:
    class CEnumerator final : public IMaterialEnum {
    public:
        explicit CEnumerator(CMaterialList& list) : list_(list) {}

        void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
        void reset() override { position_ = 0; }
        IMaterial* next() override { return position_ < list_.size() ? list_.getMaterial(position_++) : nullptr; }

    private:
        CMaterialList& list_;
        uint32_t position_ = 0;
    };
};

}  // namespace renderer
