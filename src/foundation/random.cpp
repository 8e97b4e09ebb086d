/*
 * Seeds the generators and keeps a registry of those built without a key, so that
 * seedAllGenerators can restart them. Such a generator enters the registry in its constructor and
 * leaves it in its destructor, both under the registry's mutex. Every seeding, whatever its
 * source, passes four words through KeySequence into the engine.
 */
#include "foundation/random.h"

#include <algorithm>
#include <ctime>
#include <mutex>
#include <optional>
#include <unordered_set>

namespace {

// The generators without a key of their own.
struct Registry {
    std::mutex mutex;
    std::unordered_set<RandomGenerator*> generators;
    std::optional<uint32_t> seed;
    // Numbers generators from 1, so that those made within one clock tick still differ.
    uint32_t created = 0;
};

// Made on first use: generators are global objects of other files.
Registry& registry() {
    // Completed inside the first registering constructor, the registry outlives global generators,
    // whose destructors still need it.
    static Registry theRegistry;
    return theRegistry;
}

// The generator's published initialisation by an array of words, in the form in which the standard library asks for it.
struct KeySequence {
    using result_type = uint32_t;
    const RandomGenerator::Key& key;

    template <typename Iterator>
    void generate(Iterator begin, Iterator end) const {
        std::array<uint32_t, 624> words;
        const auto spread = [&words](uint32_t i) { return words[i] ^ words[i] >> 30; };
        words[0] = 19650218;
        for (uint32_t i = 1; i < 624; ++i) words[i] = 1812433253 * spread(i - 1) + i;

        uint32_t i = 1;
        const auto advance = [&] {
            // Word 0 serves only as the left neighbour of word 1, so it takes over the last word
            // at each wrap. The first loop's 624 steps leave i at 2, where the second goes on.
            if (++i == 624) {
                words[0] = words[623];
                i = 1;
            }
        };
        for (uint32_t step = 0; step < 624; ++step, advance()) {
            words[i] = (words[i] ^ spread(i - 1) * 1664525) + key[step % 4] + step % 4;
        }
        for (uint32_t step = 0; step < 623; ++step, advance()) {
            words[i] = (words[i] ^ spread(i - 1) * 1566083941) - i;
        }
        // The engine uses only the top bit of this word; setting it rules out a state of all
        // zeros, which would yield nothing but zeros.
        words[0] = 0x80000000;
        std::copy_n(words.begin(), std::min<ptrdiff_t>(624, end - begin), begin);
    }
};

}  // namespace

RandomGenerator::RandomGenerator() {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    all.generators.insert(this);
    const uint32_t number = ++all.created;
    if (all.seed) {
        seed({*all.seed, number, 0, 0});
    } else {
        const uint64_t seconds = static_cast<uint64_t>(std::time(nullptr));
        seed({static_cast<uint32_t>(std::clock()), number, static_cast<uint32_t>(seconds),
              static_cast<uint32_t>(seconds >> 32)});
    }
}

RandomGenerator::~RandomGenerator() {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    // Does nothing for a generator constructed with a key, which was never inserted.
    all.generators.erase(this);
}

// Takes no lock: two callers already hold the registry's mutex, which is not recursive.
void RandomGenerator::seed(const Key& key) {
    KeySequence sequence{key};
    engine_.seed(sequence);
}

void seedAllGenerators(uint32_t value) {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    all.seed = value;
    // Restarting the count gives later generators the same numbers in each run. Existing ones all
    // get number 0 and so the same sequence, whatever the order of the set.
    all.created = 0;
    for (RandomGenerator* generator : all.generators) generator->seed({value, 0, 0, 0});
}
