#pragma once

#include "host/description.h"
#include "mesh.h"

#include <map>
#include <memory>
#include <vector>

// Models as people describe them, in the folder "world/models": docs/world.md tells what they can be made of.
class Models {
public:
    explicit Models(IVfs& files) : files_(files) {}

    Mesh build(const std::string& name);

private:
    void add(MeshBuilder& builder, const host::Element& element);
    void addOnce(MeshBuilder& builder, const host::Element& element);
    void addModel(MeshBuilder& builder, const std::string& name);

    IVfs& files_;
    std::map<std::string, std::unique_ptr<host::Description>> read_;
    std::vector<std::string> open_;  // those that are being built, each a part of the one before
};
