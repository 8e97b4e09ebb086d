#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace renderer {

class CPooledTarget;

// A rectangle to find room for; its sides are powers of two. One that is not square becomes a strip of a square.
struct AtlasRequest {
    uint32_t level;      // 2^level is the longer side
    uint32_t thickness;  // the shorter side
    bool stacked;        // wider than high: strips lie on top of each other, else side by side

    AtlasRequest(uint32_t width, uint32_t height)
        : level(static_cast<uint32_t>(std::countr_zero(std::max(width, height)))),
          thickness(std::min(width, height)),
          stacked(width > height) {}
    bool isSquare() const { return thickness == 1u << level; }
};

// Divides a square texture among targets. Free room is kept in large pieces: a new square goes where it fits most
// tightly, and flat or narrow targets of one length share a square.
class RenderTargetAtlas {
public:
    static constexpr uint32_t rootLevel = 10;  // 1024 texels wide and high

    struct User {
        CPooledTarget* target;
        size_t layer;
        bool operator==(const User&) const = default;
    };
    struct Place {
        uint32_t x, y;
    };

    bool hasRoom(const AtlasRequest& request) const;
    // Room beside the strips of a square that exists already.
    std::optional<Place> addStrip(const AtlasRequest& request, const User& user);
    // A square of its own.
    std::optional<Place> addSquare(const AtlasRequest& request, const User& user);

    bool contains(const User& user) const { return root_ && findLeaf(*root_, user); }
    bool empty() const { return !root_; }

    // Calls moved(user, dx, dy) for the strips that take over the place.
    template <typename Moved>
    void remove(const User& user, Moved&& moved) {
        Node* leaf = findLeaf(*root_, user);
        const auto found = std::ranges::find(leaf->strips, user, &Strip::user);
        const uint32_t freed = found->thickness;
        const auto step = static_cast<int32_t>(freed);
        for (auto next = leaf->strips.erase(found); next != leaf->strips.end(); ++next)
            leaf->stacked ? moved(next->user, 0, -step) : moved(next->user, -step, 0);
        giveBack(*leaf, freed);
    }

    template <typename Visit>
    void forEachUser(Visit&& visit) const {
        if (root_) forEachUser(*root_, visit);
    }

private:
    struct Strip {
        User user;
        uint32_t thickness;
    };
    // A square: an allocated one has strips, any other is divided into quadrants, of which some may be free (null).
    struct Node {
        Node* parent;
        uint32_t x, y, level;
        std::array<std::unique_ptr<Node>, 4> quadrants = {};
        std::vector<Strip> strips = {};
        bool stacked = false;
        uint32_t remaining = 0;  // thickness that is left for further strips

        bool isLeaf() const { return !strips.empty(); }
    };
    struct FreePlace {
        Node* node = nullptr;
        unsigned quadrant = 0;
    };

    static FreePlace findFreeQuadrant(Node& node, uint32_t level);
    static Node* findLeaf(Node& node, const User& user);
    static Node& addChild(Node& parent, unsigned quadrant);
    Node* findStripRoom(const AtlasRequest& request) const;
    Node* allocateSquare(uint32_t level);
    void giveBack(Node& leaf, uint32_t thickness);
    void free(Node& node);

    template <typename Visit>
    static void forEachUser(Node& node, Visit& visit) {
        for (const Strip& strip : node.strips) visit(strip.user);
        for (const auto& quadrant : node.quadrants)
            if (quadrant) forEachUser(*quadrant, visit);
    }

    std::unique_ptr<Node> root_;
    std::vector<Node*> withRoom_;  // squares that can take further strips
};

}  // namespace renderer
