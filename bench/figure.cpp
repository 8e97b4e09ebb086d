/*
 * Collects the figures, times them and turns the outcome into an exit code. A Figure object with
 * static storage puts a copy of itself into one shared list before main runs; main then walks the
 * list, calls the measuring function of those that fit the given prefix and prints value and
 * limit. The two ratio functions share one routine and differ in the clock they pass to it.
 */
#include "figure.h"

#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <exception>
#include <string_view>
#include <vector>

namespace bench {

namespace {

std::vector<Figure>& figures() {
    // Made on first use, so that figures in other files can register whatever order their static
    // objects are built in.
    static std::vector<Figure> all;
    return all;
}

using Clock = double (*)();  // in seconds

double wallClock() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// The processor time of all threads of the process added up; time spent waiting does not count.
double processorClock() {
    return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

double seconds(const std::function<void()>& work, Clock clock = wallClock) {
    const double start = clock();
    work();
    return clock() - start;
}

double median(std::vector<double> values) {
    // With 15 values this is index 7, the eighth smallest; with an even number it is the upper of
    // the two middle ones. The values must not be empty.
    const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

double ratioBy(Clock clock, const std::function<void()>& ours, const std::function<void()>& theirs, int rounds) {
    ours();  // both start with warm caches
    theirs();
    std::vector<double> ratios;
    for (int round = 0; round < rounds; ++round) {
        const double mine = seconds(ours, clock);
        ratios.push_back(mine / seconds(theirs, clock));
    }
    return median(std::move(ratios));
}

}  // namespace

Figure::Figure(const char* name, double limit, double (*measure)()) : name(name), limit(limit), measure(measure) {
    figures().push_back(*this);
}

double ratio(const std::function<void()>& ours, const std::function<void()>& theirs, int rounds) {
    return ratioBy(wallClock, ours, theirs, rounds);
}

double processorRatio(const std::function<void()>& ours, const std::function<void()>& theirs, int rounds) {
    return ratioBy(processorClock, ours, theirs, rounds);
}

double milliseconds(const std::function<void()>& work, int rounds) {
    work();
    std::vector<double> times;
    for (int round = 0; round < rounds; ++round) times.push_back(seconds(work) * 1000);
    return median(std::move(times));
}

void remark(const std::string& text) {
    std::printf("# %s\n", text.c_str());
}

}  // namespace bench

// norvane_bench [name]: all figures, or those whose name begins so. Ends with 1 when one is over its limit or fails.
int main(int argc, char** argv) {
    // As host programs do: the software renderer takes and gives back large blocks all the time.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    // Blocks under 32 MiB now come from the heap, which keeps up to 512 MiB free at its top, so
    // freed memory can be used again without new pages.
    mallopt(M_TRIM_THRESHOLD, 512 << 20);
    const std::string_view wanted = argc > 1 ? argv[1] : "";
    bool good = true;
    bool any = false;
    for (const bench::Figure& figure : bench::figures()) {
        if (!std::string_view(figure.name).starts_with(wanted)) continue;
        any = true;
        try {
            const double value = figure.measure();
            std::printf("%s %.3f %.3f\n", figure.name, value, figure.limit);
            // A value equal to the limit passes; NaN fails, as it compares false.
            good = good && value <= figure.limit;
        } catch (const std::exception& error) {
            std::printf("%s failed: %s\n", figure.name, error.what());
            good = false;
        }
        std::fflush(stdout);
    }
    if (!any) std::fprintf(stderr, "no figure begins with \"%s\"\n", argc > 1 ? argv[1] : "");
    return good && any ? 0 : 1;
}
