#pragma once

#include "host/host.h"
#include "host/module.h"
#include "materials.h"
#include "mesh.h"
#include "norvane/detailedobjects.h"
#include "norvane/geometry.h"

#include <map>

// Gives meshes to the renderer, as a game's tools do.
class Importer {
public:
    // New prefabs go into the folder "prefab" of `work`.
    Importer(const std::filesystem::path& data, const std::filesystem::path& work, const Materials& materials);

    // Of all that a mesh is imported from.
    uint32_t hash(const Mesh& mesh) const;
    // Of what its materials got from their effects when it was imported: they keep it when the effects change.
    uint32_t hashValues(const Mesh& mesh);

    // One that has bones becomes a character.
    void importPrefab(const std::string& name, const Mesh& mesh);

    struct Scenery {
        ReleasePtr<renderer::IGeometryScenery> geometry;
        ReleasePtr<IGeneric> importData;
    };
    Scenery importStatic(const std::string& name, const Mesh& mesh);
    // With rooms, which its portals divide.
    Scenery importLevel(const Mesh& mesh);

    // Plants that sway on a mesh. The picture over it says where: each colour stands for a prefab, 0xFFRRGGBB.
    struct Meadow {
        ReleasePtr<renderer::IGeometryDetailedObjectAnim> geometry;
        ReleasePtr<IGeneric> importData;
    };
    Meadow importMeadow(const Mesh& ground, const std::filesystem::path& picture,
                        const std::map<uint32_t, std::string>& plants);

private:
    void setMaterials(renderer::IMaterialList& list, const Mesh& mesh, IGeneric* importData);
    [[noreturn]] void fail(const std::string& what) { throw std::runtime_error(what + ": " + host_.sink.lastText()); }

    const Materials& materials_;
    host::Module module_;
    host::Host host_;
    ReleasePtr<renderer::IRenderer> renderer_;
    std::map<std::string, std::string> values_;  // of the effects, by the names of the materials
};
