#include "geometry/sectorpages.h"

namespace renderer {

namespace {

std::vector<uint32_t> findNeighbours(engine::ISectorData& portals, uint32_t sector) {
    std::vector<uint32_t> neighbours;
    engine::ISector& links = *portals.getSector(sector);
    for (uint32_t i = 0; i < links.getLinkCount(); ++i) {
        const uint32_t link = links.getLinkIndex(i);
        if (link >= portals.getPortalCount()) continue;  // it leads outside
        auto& portal = static_cast<engine::IPortal&>(*portals.getLink(link));
        neighbours.push_back(portal.getSectorOnSide(portal.getSectorOnSide(0) == sector));
    }
    return neighbours;
}

SectorFaces join(const SectorFaces& a, const SectorFaces& b) {
    SectorFaces both = {{a.mesh, b.mesh}, a.faces};
    both.faces.insert(both.faces.end(), b.faces.begin(), b.faces.end());
    return both;
}

}  // namespace

std::vector<FacePage> layOutSectors(const CFacePictures& pictures, std::map<uint32_t, SectorFaces> sectors,
                                    engine::ISectorData& portals) {
    std::vector<FacePage> pages;
    while (!sectors.empty()) {
        auto first = sectors.extract(sectors.begin());
        SectorFaces page = std::move(first.mapped());
        AtlasPage place;
        std::vector<uint32_t> onPage = {first.key()};
        std::set<uint32_t> tried;
        for (size_t i = 0; i < onPage.size(); ++i) {
            for (const uint32_t neighbour : findNeighbours(portals, onPage[i])) {
                const auto found = sectors.find(neighbour);
                if (found == sectors.end() || !tried.insert(neighbour).second) continue;
                SectorFaces both = join(page, found->second);
                AtlasPage placeOfBoth = pictures.layOut(both.mesh, both.faces);
                if (placeOfBoth.width == 0) continue;
                page = std::move(both);
                place = std::move(placeOfBoth);
                sectors.erase(found);
                onPage.push_back(neighbour);
            }
        }
        if (place.width == 0) place = pictures.layOut(page.mesh, page.faces);
        pages.push_back({static_cast<int32_t>(first.key()), std::move(page.faces), std::move(place)});
    }
    return pages;
}

}  // namespace renderer
