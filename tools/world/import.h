#pragma once

#include "host/host.h"
#include "host/module.h"
#include "materials.h"
#include "mesh.h"
#include "norvane/geometry.h"

// Gives meshes to the renderer, as a game's tools do.
class Importer {
public:
    // New prefabs go into the folder "prefab" of `work`.
    Importer(const std::filesystem::path& data, const std::filesystem::path& work, const Materials& materials);

    // Of all that a mesh is imported from.
    uint32_t hash(const Mesh& mesh) const;

    // One that has bones becomes a character.
    void importPrefab(const std::string& name, const Mesh& mesh);

    struct Scenery {
        ReleasePtr<renderer::IGeometryScenery> geometry;
        ReleasePtr<IGeneric> importData;
    };
    Scenery importStatic(const Mesh& mesh);
    // With rooms, which its portals divide.
    Scenery importLevel(const Mesh& mesh);

private:
    void setMaterials(renderer::IMaterialList& list, const Mesh& mesh, IGeneric* importData);
    [[noreturn]] void fail(const std::string& what) { throw std::runtime_error(what + ": " + host_.sink.lastText()); }

    const Materials& materials_;
    host::Module module_;
    host::Host host_;
    ReleasePtr<renderer::IRenderer> renderer_;
};
