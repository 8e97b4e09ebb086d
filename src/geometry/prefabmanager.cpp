/*
 * Loads prefabs from the virtual file system when they are first asked for, holds them in a map by
 * name, and saves, checks and drops them. Requests pass through findOrLoad, which reads a file
 * when the map lacks the name and refuses a prefab of another kind. Two counts govern how long a
 * prefab stays: uses_ for everyone, hostUses_ for the part that the host holds. One without uses
 * and without unsaved changes is erased, so both giving back a use and saving can end a prefab.
 */
#include "geometry/prefabmanager.h"

#include "core/core.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "geometry/prefabbanim.h"
#include "geometry/prefabprimitive.h"
#include "geometry/prefabrigid.h"
#include "particles/particles.h"
#include "scene/scenes.h"
#include "textures/libraryfiles.h"
#include "textures/textures.h"

namespace renderer {

namespace {

constexpr const WChar* folder = u"prefab";
constexpr const WChar* noImportData = u"No init data was loaded";

WText pathOf(const WText& name) {
    return WText(folder) + u"/" + name;
}

}  // namespace

CGeometryPrefabImpl& CPrefabManager::findOrLoad(const WText& name, PrefabKind kind) {
    const auto found = prefabs_.find(name);
    // The load runs before anything is put into the map, so one that throws leaves no entry behind
    // and the next request tries again.
    if (found == prefabs_.end()) return *prefabs_.emplace(name, load(name, kind)).first->second;
    if (found->second->kind() != kind)
        throw gen_exception("prefab with same name but different type is already loaded");
    return *found->second;
}

std::unique_ptr<CGeometryPrefabImpl> CPrefabManager::load(const WText& name, PrefabKind kind) {
    const std::optional<std::string> file = readFile(scenes_.core().vfs(), pathOf(name));
    if (!file) throw except::cant_open_vfs_file(name, folder);
    CMemoryReadStream stream(*file);
    CChunkReader reader(stream);
    // An empty file is ruled out first, since there would be no kind to read. The constructors
    // below go on with the same reader, which by then stands behind the kind.
    if (file->empty() || reader.readValue<PrefabKind>() != kind) throw gen_exception("invalid prefab type");

    std::unique_ptr<CGeometryPrefabImpl> prefab;
    switch (kind) {
        case PrefabKind::rigid: prefab = std::make_unique<CGeometryPrefabRigid>(scenes_, *this, name, reader); break;
        case PrefabKind::primitive:
            prefab =
                std::make_unique<CGeometryPrefabPrimitive>(scenes_.effects().textures().library(), *this, name, reader);
            break;
        case PrefabKind::skinned: prefab = std::make_unique<CGeometryPrefabBAnim>(scenes_, *this, name, reader); break;
    }
    // This has to wait for the constructor, which for a rigid prefab builds its buffers from the
    // import data. A primitive prefab ignores the call.
    if (!keepImportData_) prefab->dropImportData();
    return prefab;
}

void CPrefabManager::unloadUnused(const CGeometryPrefabImpl& prefab) {
    // A modified prefab stays even without uses, because its changes exist nowhere but in memory.
    // It must be in the map under its name, and the reference is dead after the erase.
    if (prefab.uses_ == 0 && !prefab.modified_) prefabs_.erase(prefabs_.find(prefab.name()));
}

// Saving

bool CPrefabManager::isAnyPrefabModified() {
    return std::ranges::any_of(prefabs_, [](const auto& entry) { return entry.second->isModified(); });
}

bool CPrefabManager::savePrefabs(bool onlyModified, IErrorSink* sink) {
    const auto fail = [&](const CGeometryPrefabImpl& prefab, const WText& reason) {
        if (sink) sink->report((u"error \"" + reason + u"\" while saving prefab \"" + prefab.name() + u"\"").c_str());
        return false;
    };
    bool complete = true;
    for (auto next = prefabs_.begin(); next != prefabs_.end();) {
        // Erasing from a std::map leaves iterators to other entries valid, so stepping on before
        // the save is enough.
        CGeometryPrefabImpl& prefab = *next++->second;  // which may end now
        // Without onlyModified, unchanged prefabs are written too if they have import data and are
        // passed over silently if not. So what fails the next test is a modified prefab whose
        // changes can't be written.
        if (!prefab.isModified() && (onlyModified || !prefab.hasImportData())) continue;
        if (!prefab.hasImportData()) {
            complete = fail(prefab, noImportData);
            continue;
        }
        try {
            // A failed save ends the whole run, whereas missing import data above just makes the
            // result false and lets the others be saved.
            save(prefab);
        } catch (const std::exception& error) {
            return fail(prefab, errorTextToWide(error));
        }
    }
    return complete;
}

void CPrefabManager::save(CGeometryPrefabImpl& prefab) {
    // The content is complete before the file is opened, so a failure while composing it leaves
    // the old file alone.
    const std::string content = prefab.toFile();
    const ReleasePtr<IVfsWriter> file(scenes_.core().vfs().openWriter(pathOf(prefab.name()).c_str()));
    if (!file) throw std::runtime_error("can't open prefab file for writing");
    memoryToFile(*file, content);
    // The flag must fall before unloadUnused, which keeps modified prefabs. That call may destroy
    // the prefab, so it comes last.
    prefab.modified_ = false;
    unloadUnused(prefab);
}

// Those that the host holds

template <typename Prefab>
Prefab* CPrefabManager::acquire(const WChar* name, IErrorSink* sink) {
    return orReport(sink, [&] {
        // The use is taken out of its holder without being given back. It stays counted until
        // releasePrefab removes it.
        Prefab* const prefab = get<Prefab>(name).release();
        ++prefab->hostUses_;
        return prefab;
    });
}

IGeometryPrefabRigid* CPrefabManager::acquireRigidPrefab(const WChar* name, IErrorSink* sink) {
    return acquire<CGeometryPrefabRigid>(name, sink);
}

IGeometryPrefabBAnim* CPrefabManager::acquireBAnimPrefab(const WChar* name, IErrorSink* sink) {
    return acquire<CGeometryPrefabBAnim>(name, sink);
}

bool CPrefabManager::releasePrefab(IGeometryPrefab* prefab) {
    // One that was given back already may no longer be there to be asked.
    const auto found =
        std::ranges::find_if(prefabs_, [&](const auto& entry) { return &entry.second->getInterface() == prefab; });
    // A prefab can be loaded for others while the host holds none of it. Refusing then keeps the
    // host from taking away a use that is not its own.
    if (found == prefabs_.end() || found->second->hostUses_ == 0) return false;
    --found->second->hostUses_;
    found->second->removeUse();
    return true;
}

// Checks

void CPrefabManager::validateRigidPrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) {
    validate(name, PrefabKind::rigid, *validator, usage);
}

void CPrefabManager::validateBAnimPrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) {
    validate(name, PrefabKind::skinned, *validator, usage);
}

void CPrefabManager::validatePrimitivePrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) {
    validate(name, PrefabKind::primitive, *validator, usage);
}

void CPrefabManager::validate(const WChar* name, PrefabKind kind, engine::IValidator& validator,
                              IUsageCollector* usage) {
    const auto report = [&](const WChar* message, const WText& detail) {
        validator.report(engine::IValidator::error, u"Geometry", message, detail.c_str());
    };
    try {
        // The use keeps the prefab alive during the check. Failures to load end up in the
        // validator as errors and do not reach the caller.
        const PrefabUse<CGeometryPrefabImpl> prefab = usePrefab(findOrLoad(name, kind));
        if (prefab->hasImportData())
            prefab->getInterface().validate(&validator, usage);
        else
            report(u"Can't validate", noImportData);
    } catch (const std::exception& error) {
        report(u"Can't load prefab", errorTextToWide(error));
    }
}

void CPrefabManager::validateParticleSystemByName(const WChar* name, engine::IValidator* validator,
                                                  IUsageCollector* usage) {
    particles_.validateParticleSystemByName(name, validator, usage);
}

}  // namespace renderer
