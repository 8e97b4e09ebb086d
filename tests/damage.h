#pragma once

#include <random>
#include <string>

// Damaged copies of a sample, the same ones in each run: cut off at every byte, then with some bytes changed and blocks
// removed or repeated. A reader survives each of them.
template <typename Check>
void forEachDamagedCopy(const std::string& sample, int copies, Check check) {
    for (size_t size = 0; size < sample.size(); ++size) check(sample.substr(0, size));

    std::mt19937 random(1);
    const auto below = [&random](size_t limit) { return static_cast<size_t>(random() % limit); };
    for (int i = 0; i < copies; ++i) {
        std::string copy = sample;
        for (size_t changes = 1 + below(4); changes > 0 && !copy.empty(); --changes) {
            const size_t at = below(copy.size());
            switch (below(5)) {
                case 0: copy[at] = static_cast<char>(random()); break;
                case 1: copy[at] = static_cast<char>(copy[at] ^ 1 << below(8)); break;
                case 2: copy[at] = "\0\x7f\xff<&"[below(5)]; break;
                case 3: copy.erase(at, 1 + below(8)); break;
                default: {
                    const std::string piece = copy.substr(at, 1 + below(32));
                    copy.insert(below(copy.size()), piece);
                }
            }
        }
        check(copy);
    }
}
