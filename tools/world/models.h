#pragma once

#include "host/description.h"
#include "materials.h"
#include "mesh.h"

#include <map>
#include <vector>

// Models as people describe them, in the folder "world/models": docs/world.md tells what they can be made of.
class Models {
public:
    // Those of a place: pictures in its folder come before those in "world".
    Models(IVfs& files, const std::string& place, const Materials& materials)
        : files_(files), place_(place), materials_(materials) {}

    Mesh build(const std::string& name);

private:
    void add(MeshBuilder& builder, const host::Element& element);
    void addOnce(MeshBuilder& builder, const host::Element& element);
    void addModel(MeshBuilder& builder, const std::string& name);
    void addTerrain(MeshBuilder& builder, const host::Element& element);

    IVfs& files_;
    std::string place_;  // the beginning of its files' names
    const Materials& materials_;
    std::map<std::string, host::Description> read_;
    std::vector<std::string> open_;  // those that are being built, each a part of the one before
};
