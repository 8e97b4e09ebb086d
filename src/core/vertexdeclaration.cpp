/*
 * Describes vertex layouts, translates semantic names, and shares device declarations between
 * users of equal layouts. A CVertexDeclarationDesc keeps its elements sorted and so serves as the
 * key of the manager's cache. A Reference counts as a user of its cache entry; when the last one
 * goes, the entry moves to an idle list, from which a later request can revive it until newer idle
 * entries push it out.
 */
#include "core/vertexdeclaration.h"

#include "core/rendererdevice.h"
#include "foundation/values.h"

#include <algorithm>
#include <stdexcept>
#include <tuple>

namespace renderer {

namespace {

// Stream and offset decide first, then what lies there.
auto sortKey(const D3DVERTEXELEMENT9& element) {
    return std::tuple(element.Stream, element.Offset, element.UsageIndex, element.Usage, element.Method, element.Type);
}

// What only a look at the place needs.
auto place(const D3DVERTEXELEMENT9& element) {
    return std::pair(element.Stream, element.Offset);
}

struct SemanticName {
    std::string_view name;
    D3DDECLUSAGE usage;
};

// No name is the beginning of another, so parseSemantic() can take the first that fits. A new name
// must keep to this.
constexpr SemanticName semanticNames[] = {
    {"POSITION", D3DDECLUSAGE_POSITION},
    {"NORMAL", D3DDECLUSAGE_NORMAL},
    {"TEXCOORD", D3DDECLUSAGE_TEXCOORD},
    {"COLOR", D3DDECLUSAGE_COLOR},
    {"BLENDWEIGHT", D3DDECLUSAGE_BLENDWEIGHT},
    {"BLENDINDICES", D3DDECLUSAGE_BLENDINDICES},
    {"PSIZE", D3DDECLUSAGE_PSIZE},
    {"TANGENT", D3DDECLUSAGE_TANGENT},
    {"BINORMAL", D3DDECLUSAGE_BINORMAL},
    {"TESSFACTOR", D3DDECLUSAGE_TESSFACTOR},
    {"FOG", D3DDECLUSAGE_FOG},
    {"DEPTH", D3DDECLUSAGE_DEPTH},
    {"SAMPLE", D3DDECLUSAGE_SAMPLE},
};

}  // namespace

// Layouts

void CVertexDeclarationDesc::addElement(const D3DVERTEXELEMENT9& element) {
    // An element too many is dropped but remembered, so that no declaration is built from a
    // truncated layout.
    if (count_ == maxElements) {
        overfull_ = true;
        return;
    }
    const auto end = elements_.begin() + count_;
    // Sorted insertion makes layouts equal whatever the order of adding, as long as no two
    // elements share a place. Those that do keep the order in which they came.
    const auto position = std::ranges::upper_bound(elements_.begin(), end, place(element), {}, place);
    std::move_backward(position, end, end + 1);
    *position = element;
    ++count_;
    // Both counts are the highest number plus one, not the number of elements: TEXCOORD3 alone
    // gives 4. They therefore name the next free stream and index.
    streamCount_ = std::max(streamCount_, element.Stream + 1u);
    if (element.Usage == D3DDECLUSAGE_TEXCOORD) texCoordCount_ = std::max(texCoordCount_, element.UsageIndex + 1u);
}

void CVertexDeclarationDesc::addElement(uint16_t stream, uint16_t offset, D3DDECLTYPE type, D3DDECLUSAGE usage,
                                        uint8_t usageIndex) {
    addElement({stream, offset, type, D3DDECLMETHOD_DEFAULT, usage, usageIndex});
}

bool CVertexDeclarationDesc::operator<(const CVertexDeclarationDesc& other) const {
    // Any strict order will do for a map key, so the cheap comparisons come first. Dropped
    // elements are not compared; overfull layouts yield no declaration anyway.
    if (count_ != other.count_) return count_ < other.count_;
    if (overfull_ != other.overfull_) return other.overfull_;
    return std::ranges::lexicographical_compare(elements(), other.elements(), {}, sortKey, sortKey);
}

ComPtr<IDirect3DVertexDeclaration9> CVertexDeclarationDesc::createD3DDeclaration(RendererDevice& device) const {
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    if (count_ == 0 || overfull_) return declaration;
    // One place more than the layout can hold, for the end marker that Direct3D requires.
    std::array<D3DVERTEXELEMENT9, maxElements + 1> terminated;
    *std::ranges::copy(elements(), terminated.begin()).out = D3DDECL_END();
    device.createWithRecovery(RendererDevice::Recovery::retry, {"vertexdeclarationdesc", 155}, [&] {
        return device.device()->CreateVertexDeclaration(terminated.data(), declaration.put());
    });
    return declaration;
}

// Names for shaders

std::string semanticName(uint32_t usage, uint32_t usageIndex) {
    // The index is always written, as in "POSITION0". A usage missing from the table gives an
    // empty string.
    const auto found = std::ranges::find(semanticNames, usage, &SemanticName::usage);
    return found == std::end(semanticNames) ? "" : std::string(found->name) + std::to_string(usageIndex);
}

Semantic parseSemantic(std::string_view text) {
    const auto found =
        std::ranges::find_if(semanticNames, [&](const SemanticName& entry) { return text.starts_with(entry.name); });
    if (found != std::end(semanticNames)) {
        const std::string_view number = text.substr(found->name.size());
        uint32_t index = 0;
        // "TEXCOORD3" gives index 3 and "NORMAL" index 0. Any other rest, as in "POSITIONT", ends
        // in the exception.
        if (number.empty() || parseStrict(number, index)) return {found->usage, index};
    }
    throw std::runtime_error("invalid semantic '" + std::string(text) + "'");
}

// The shared declarations

struct VDeclManager::Entry {
    struct Extension {
        uint32_t float2Count, colorCount;
        // Weak, so that a base layout does not keep its extensions in memory.
        std::weak_ptr<Entry> entry;  // gone when it was dropped in the meantime
    };

    VDeclManager& manager;
    Cache::iterator position;
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    uint32_t users = 0;
    // The end of the idle list while the entry is in use or has not yet had a user.
    std::list<Cache::iterator>::iterator idlePosition;
    std::vector<Extension> extensions;
};

VDeclManager::Reference::Reference(std::shared_ptr<Entry> entry) : entry_(std::move(entry)) {
    // The first user takes the entry off the idle list, where it could be dropped. A new entry was
    // never on it.
    if (entry_->users++ == 0 && entry_->idlePosition != entry_->manager.idle_.end()) {
        entry_->manager.idle_.erase(entry_->idlePosition);
        entry_->idlePosition = entry_->manager.idle_.end();
    }
}

VDeclManager::Reference::Reference(const Reference& other) : entry_(other.entry_) {
    // The other reference is itself a user, so the entry cannot be idle here.
    if (entry_) ++entry_->users;
}

VDeclManager::Reference::~Reference() {
    if (entry_ && --entry_->users == 0) entry_->manager.releaseDeclaration(*entry_);
}

IDirect3DVertexDeclaration9* VDeclManager::Reference::get() const {
    return entry_ ? entry_->declaration.get() : nullptr;
}

VDeclManager::Reference VDeclManager::getDeclaration(const CVertexDeclarationDesc& desc) {
    auto found = cache_.find(desc);
    if (found == cache_.end()) {
        ComPtr<IDirect3DVertexDeclaration9> declaration = desc.createD3DDeclaration(device_);
        // The entry is added only after the declaration exists, as creating it can run recovery
        // that reenters this cache.
        found = cache_.emplace(desc, nullptr).first;
        // An object that was built again to free video memory may have asked for the same one meanwhile.
        if (!found->second)
            found->second = std::make_shared<Entry>(Entry{*this, found, std::move(declaration), 0, idle_.end(), {}});
        peak_ = std::max(peak_, cache_.size());
    }
    return Reference(found->second);
}

void VDeclManager::releaseDeclaration(Entry& entry) {
    constexpr size_t maxIdle = 128;
    entry.idlePosition = idle_.insert(idle_.end(), entry.position);
    // The entry just released is at the back, so the one dropped is always another: the 129th idle
    // entry pushes out the one idle longest.
    if (idle_.size() <= maxIdle) return;
    const Cache::iterator oldest = idle_.front();
    idle_.pop_front();
    cache_.erase(oldest);
}

VDeclManager::Reference VDeclManager::getExtendedDeclaration(const Reference& base, uint32_t float2Count,
                                                             uint32_t colorCount) {
    std::vector<Entry::Extension>& extensions = base.entry_->extensions;
    const auto find = [&] {
        return std::ranges::find_if(extensions, [&](const Entry::Extension& extension) {
            return extension.float2Count == float2Count && extension.colorCount == colorCount;
        });
    };
    // A remembered extension may have been dropped from the cache since; it is then built again
    // below.
    if (const auto found = find(); found != extensions.end())
        if (std::shared_ptr<Entry> entry = found->entry.lock()) return Reference(std::move(entry));

    CVertexDeclarationDesc desc = base.entry_->position->first;
    const uint64_t added = uint64_t{float2Count} + colorCount;
    // Checked before anything is added, in 64 bits so that large counts cannot wrap. Too many give
    // an empty reference.
    if (desc.texCoordCount() + added > CVertexDeclarationDesc::maxTexCoords ||
        desc.streamCount() + added > CVertexDeclarationDesc::maxStreams ||
        desc.elements().size() + added > CVertexDeclarationDesc::maxElements)
        return {};
    // Each addition raises both counts, so every new element gets its own stream and index. From 2
    // streams and 1 texture coordinate, one FLOAT2 and one colour become TEXCOORD1 in stream 2 and
    // TEXCOORD2 in stream 3.
    for (uint32_t i = 0; i < added; ++i)
        desc.addElement(static_cast<uint16_t>(desc.streamCount()), 0,
                        i < float2Count ? D3DDECLTYPE_FLOAT2 : D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_TEXCOORD,
                        static_cast<uint8_t>(desc.texCoordCount()));

    Reference extended = getDeclaration(desc);
    // Searched anew, since getDeclaration() may have changed the list. An outdated record is
    // reused instead of adding a second for the same counts.
    if (const auto found = find(); found != extensions.end())
        found->entry = extended.entry_;
    else
        extensions.push_back({float2Count, colorCount, extended.entry_});
    return extended;
}

void VDeclManager::logStatistics() const {
    device_.log("VDeclManager: Peak created: " + std::to_string(peak_), LogLevel::statistics);
}

}  // namespace renderer
