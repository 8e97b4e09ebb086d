/*
 * Makes one prefab for each material by swapping the texture's name in the description of the
 * sample crate, and stores it in the user folder. Crates are then loaded from there by name, so
 * the constructor has to finish before the first is created.
 */
#include "crates.h"

#include "foundation/streams.h"
#include "host/text.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

using namespace renderer;

namespace {

// The position in this list is the number of the material, and with it the number in the prefab's
// name.
constexpr const char* textures[Crates::materialCount] = {
    "sand",      "brick",       "fence",       "grass",        "paint",        "leaves",     "marble",
    "planks",    "ridge",       "tartan",      "window",       "cobbles",      "treadplate", "skybox_down",
    "skybox_up", "skybox_east", "skybox_west", "skybox_north", "skybox_south", "shimmer"};

std::string nameOf(size_t material) {
    return "crate_" + std::to_string(material);
}

}  // namespace

Crates::Crates(IRenderer& renderer) : renderer_(renderer) {
    std::ifstream file(SAMPLE_DATA "/mesh/crate.xml", std::ios::binary);
    const std::string description(std::istreambuf_iterator<char>(file), {});
    constexpr std::string_view texture = "planks";
    // Found once and used for every material, since each copy starts from the unchanged
    // description.
    const size_t place = description.find(texture);
    std::filesystem::create_directories(USER_FOLDER "/prefab");
    for (size_t material = 0; material < materialCount; ++material) {
        std::string mesh = description;
        mesh.replace(place, texture.size(), textures[material]);
        CMemoryReadStream source(mesh);
        CMemoryWriteStream prefab;
        if (!renderer.importPrefabRigid(&prefab, &source, nullptr, nullptr))
            throw std::runtime_error("can't import a crate");
        // The temporary stream closes at the end of the statement, so the file is complete before
        // anyone loads it.
        std::ofstream(USER_FOLDER "/prefab/" + nameOf(material), std::ios::binary) << prefab.bytes;
    }
}

IGeometryRigid* Crates::create(const CVector3& place, size_t material) const {
    IGeometryRigid* const crate =
        renderer_.createGeometryRigidEx(host::toWide(nameOf(material)).c_str(), nullptr, nullptr);
    if (!crate) throw std::runtime_error("can't load a crate");
    crate->setWorldMatrix(worldAt(place));
    return crate;
}
