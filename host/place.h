#pragma once

#include "host/description.h"
#include "host/figure.h"
#include "host/owned.h"
#include "norvane/detailedobjects.h"
#include "norvane/geometry.h"
#include "norvane/lensflare.h"
#include "norvane/lights.h"
#include "norvane/particles.h"
#include "norvane/renderer.h"
#include "norvane/scene.h"

#include <map>

namespace host {

// A place that the tool norvane_makeworld has built, in a scene: the building and what stands in it, its sky, its sun
// and its lamps.
//
//     host::Place place(*renderer, host.files);
//     const auto view = host::owned(place.scene().createView(renderer->getPrimarySurface(), nullptr, nullptr));
//
// That is the main place; others are known by their names, as for the tool.
//
// It must end before its renderer, and after its views. Throws std::runtime_error with what is missing.
class Place {
public:
    Place(renderer::IRenderer& renderer, IVfs& files, const std::string& name = {});

    renderer::IScene& scene() { return *scene_; }

    // Lets some time pass: plants sway, water ripples, and fires burn.
    void advance(double seconds);

    // From where people look: walls hide the sun's flare.
    void lookFrom(const CVector3& eye);

    // Those that move, by the names of their models: a character, and the first of all such things. Throw
    // std::runtime_error when there is none.
    Figure& figure(const std::string& model);
    renderer::IGeometryRigid& thing(const std::string& model);

private:
    WText builtFile(const std::string& name) const;
    void addScenery(const Element& element);
    void addMeadow(const Element& element);
    std::string modelOf(const std::string& prefab) const;
    void addThing(const Element& element);
    void addFigure(const Element& element);
    void loadGrid();
    void addLight(const Element& element);
    void addMirror(const Element& element);
    void addParticles(const Element& element);
    void setSky(const Element& element);
    void setFlare(const Element& element);
    void setFog(const Element& element);
    uint64_t findTexture(const std::string& name);

    renderer::IRenderer& renderer_;
    IVfs& files_;
    std::string place_;                   // the beginning of its files' names, behind the folder
    ReleasePtr<renderer::IScene> scene_;  // owns what is in it, but for the flare and the mirrors
    uint32_t lightCount_ = 0;             // of sun and lamps: the lighting grid knows each by its number
    std::map<std::string, Figure> figures_;
    std::map<std::string, renderer::IGeometryRigid*> things_;
    std::vector<renderer::IGeometryScenery*> scenery_;
    std::vector<renderer::IGeometryDetailedObjectAnim*> meadows_;
    std::vector<renderer::IGeometryParticles*> particles_;
    ReleasePtr<renderer::ILensFlare> flare_;
    std::vector<CVector2> flareAreas_;  // where it is seen: two corners each
    std::vector<ReleasePtr<renderer::ISceneRender>> mirrors_;
};

}  // namespace host
