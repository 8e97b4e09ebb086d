/*
 * Divides the faces of sectors among lightmap pages so that sectors joined by portals tend to
 * share one. A page starts with the lowest sector left; findNext walks the portals outward from it
 * to propose more, and the page is laid out anew with them. Sectors that fit leave the map, the
 * others wait for a later page. To save layouts, the number proposed at once grows while the page
 * is roomy and shrinks as it fills.
 */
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
        // The comparison picks the far side: for a portal with 4 on side 0 and 9 on side 1, sector
        // 4 asks for side 1 and sector 9 for side 0.
        neighbours.push_back(portal.getSectorOnSide(portal.getSectorOnSide(0) == sector));
    }
    return neighbours;
}

// The sectors that come next onto a page if there is room for all of them. Without those that were tried before.
std::vector<uint32_t> findNext(engine::ISectorData& portals, const std::map<uint32_t, SectorFaces>& sectors,
                               std::vector<uint32_t> onPage, std::set<uint32_t> tried, size_t count) {
    const size_t before = onPage.size();
    // The list grows while it is walked, so neighbours of neighbours follow. One sector may add
    // more than are wanted, hence the cut afterwards.
    for (size_t i = 0; i < onPage.size() && onPage.size() < before + count; ++i)
        for (const uint32_t neighbour : findNeighbours(portals, onPage[i]))
            if (sectors.contains(neighbour) && tried.insert(neighbour).second) onPage.push_back(neighbour);
    onPage.resize(std::min(onPage.size(), before + count));
    onPage.erase(onPage.begin(), onPage.begin() + static_cast<ptrdiff_t>(before));
    return onPage;
}

// Sectors that fill half of the largest page at most would also have found room on it one after the other.
bool isRoomy(const AtlasPage& place) {
    // A width of 0 means that the faces did not fit.
    return place.width > 0 && place.width * place.height <= largestPage * largestPage / 2;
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
        size_t count = 1;  // of sectors that come at once: each try flattens the whole page anew
        for (;;) {
            const std::vector<uint32_t> next = findNext(portals, sectors, onPage, tried, count);
            if (next.empty()) break;
            SectorFaces larger = page;
            for (const uint32_t sector : next) {
                const SectorFaces& more = sectors.at(sector);
                larger.mesh.append(more.mesh);
                larger.faces.insert(larger.faces.end(), more.faces.begin(), more.faces.end());
            }
            AtlasPage placeOfAll = pictures.layOut(larger.mesh, larger.faces);
            if (next.size() > 1 && !isRoomy(placeOfAll)) {
                // The page is still unchanged, as only the copy grew. Five sectors are retried as
                // two, then as one.
                count = next.size() / 2;
                continue;
            }
            count = isRoomy(placeOfAll) ? 2 * count : 1;
            if (placeOfAll.width == 0) {
                // Only a single sector gets here. It is skipped for this page but stays in the map
                // for another.
                tried.insert(next.front());
                continue;
            }
            page = std::move(larger);
            place = std::move(placeOfAll);
            for (const uint32_t sector : next) sectors.erase(sector);
            onPage.insert(onPage.end(), next.begin(), next.end());
        }
        // Still 0 when no other sector joined, so the first is laid out alone.
        if (place.width == 0) place = pictures.layOut(page.mesh, page.faces);
        pages.push_back({static_cast<int32_t>(first.key()), std::move(page.faces), std::move(place)});
    }
    return pages;
}

}  // namespace renderer
