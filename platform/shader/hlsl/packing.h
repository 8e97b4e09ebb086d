#pragma once

#include <vector>

#include "shader/hlsl/selection.h"

namespace shader::hlsl {

// Decides which numbers one instruction computes. At first those are the components of an operation in the text. Then
// numbers that are read together, as the coordinates of a texture are, come into one instruction where they are of one
// kind: that saves moving them beside each other, and often instructions too.
class Packing {
public:
    static constexpr uint32_t none = UINT32_MAX;

    struct Team {
        uint32_t members[4] = {none, none, none, none};  // by component
        uint32_t time;                                   // when it runs; what it reads comes from earlier teams
        uint32_t loop;
        bool fixed = false;  // somebody needs the components as they are
    };

    // `thrifty`: numbers stay where the text has them, so that they live shorter and need fewer registers.
    Packing(Code& code, Selection& selection, bool thrifty);

    const std::vector<Team>& teams() const { return teams_; }
    int sizeOf(uint32_t team) const;
    uint8_t componentOf(uint32_t number) const { return components_[number]; }

    // Whether a number has an instruction of its own, or shares one.
    static bool isComputed(Op op, const Profile& profile);
    static bool isPerComponent(Op op) { return op >= Op::Move && op <= Op::Ddy; }

    // For who finds the order of the teams.
    uint32_t teamOf(uint32_t number) const { return teamOf_[number]; }
    uint32_t mateIn(uint32_t team) const;  // any member
    bool readTogether(Ref a, Ref b) const;
    uint8_t sourceComponent(Ref ref) const;
    void setTime(uint32_t team, uint32_t time) { teams_[team].time = time; }
    // Members of one team go to new components of another, or of their own.
    void relocate(uint32_t from, uint32_t into, const std::vector<std::pair<uint32_t, uint8_t>>& places);

private:
    struct Lane {
        uint8_t component;
        Ref* place;  // where the number is asked for
    };

    void makeTeams();
    void noteReader(uint32_t number, uint32_t time);
    void gather(Ref* places, int count, bool needed);
    void imitate(Ref* places, int count);
    bool writeLike(const Node& model, Ref& place);
    void mergeAll();
    bool merge(uint32_t from, uint32_t into);
    uint64_t signatureOf(uint32_t team) const;
    void gatherKind(const Lane* lanes, int count, bool needed);
    bool join(const Lane* lanes, int count, uint32_t team, bool needed);
    bool meet(const Lane* lanes, int count, bool needed);
    bool standTogether(const uint32_t* numbers, const uint8_t* components, int count) const;
    uint32_t readyAt(Ref ref) const;
    bool canRunAt(uint32_t number, uint32_t time) const;
    void put(uint32_t number, uint32_t team, uint8_t component);
    bool canMove(uint32_t number, uint32_t time) const;
    void take(const Lane& lane, uint32_t team);

    Graph& graph_;
    Selection& selection_;
    std::vector<Team> teams_;
    std::vector<uint32_t> teamOf_;
    std::vector<uint32_t> firstReader_;  // the earliest time at which each number is read
    std::vector<uint8_t> components_;
};

}  // namespace shader::hlsl
