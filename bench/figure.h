#pragma once

#include <functional>
#include <string>

// The figures that `./run bench` prints, one a line: `name value limit`.
//
//     FIGURE("zlib.stream", 1.1) { return ratio([&] { ours(); }, [&] { theirs(); }); }
//
// A value over its limit makes the command fail.
namespace bench {

struct Figure {
    const char* name;
    double limit;
    double (*measure)();

    Figure(const char* name, double limit, double (*measure)());
};

// How much longer `ours` takes than `theirs`. Both run in turn, so that a busy machine slows both, and the median of
// the pairs counts.
double ratio(const std::function<void()>& ours, const std::function<void()>& theirs, int rounds = 15);

// The same in processor time, for work that is done on all cores.
double processorRatio(const std::function<void()>& ours, const std::function<void()>& theirs, int rounds = 9);

// Milliseconds of one call, the median of several.
double milliseconds(const std::function<void()>& work, int rounds = 9);

// A line for people to read; it starts with '#', so that programs can skip it.
void remark(const std::string& text);

}  // namespace bench

#define FIGURE_NAMED(id, name, limit)                                \
    static double measure##id();                                     \
    static const bench::Figure figure##id(name, limit, measure##id); \
    static double measure##id()
#define FIGURE_JOINED(id, name, limit) FIGURE_NAMED(id, name, limit)
#define FIGURE(name, limit) FIGURE_JOINED(__LINE__, name, limit)
