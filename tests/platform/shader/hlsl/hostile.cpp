/*
 * Feeds the compiler damaged, endless and oversized texts and checks that each ends in decodable
 * code or in an error message. The samples are read from disk in sorted order and changed by a
 * random generator with a fixed seed, so a failure can be repeated. Two tests use such changed
 * samples: one only compiles them, the other also runs them in several profiles and compares the
 * results. The remaining tests use handwritten texts whose cost explodes, and an include handler
 * that never runs out of files.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <ctime>
#include <filesystem>
#include <random>

#include "folders.h"
#include "shaderrunner.h"

// Effect files come from anywhere. Whatever they hold, the compiler answers soon, with code that is valid or with a
// message.
namespace {

// Both lists need the same length. The tests choose between them with a conditional expression
// that must stay an array for the range loop, and one of them takes the index modulo 3.
constexpr const char* pixelProfiles[] = {"ps_3_0", "ps_2_0", "ps_2_a"};
constexpr const char* vertexProfiles[] = {"vs_3_0", "vs_2_0", "vs_1_1"};

std::vector<std::string> sampleNames() {
    std::vector<std::string> names;
    const std::filesystem::path folder(std::string(testDataFolder) + "/shaders");
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (entry.is_regular_file()) names.push_back(entry.path().lexically_relative(folder).string());
    }
    // A directory is walked in no fixed order. Profiles and random changes depend on the position
    // in this list, so without sorting a failure could not be repeated elsewhere.
    std::ranges::sort(names);
    return names;
}

// Accepts either outcome, code or refusal, but not a silent or slow one. With flags left at 0 the
// limits of the profile are checked as well.
void compileSafely(const std::string& text, const char* profile, DWORD flags = 0) {
    const std::clock_t start = std::clock();  // the processor's time: other programs may be busy
    const shader::hlsl::Result result = shader::hlsl::compile({text, "text", "main", profile, flags, nullptr, nullptr});
    // Measured once the compiler has returned. Only the start of the text is printed because some
    // are huge: 100000 times an if with its else is 2.5 million characters.
    EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC) << text.substr(0, 500);
    // No tokens means that the text was refused, and then the user must be told why.
    if (result.tokens.empty()) {
        EXPECT_NE(result.messages.find("error: "), std::string::npos) << text;
        return;
    }
    std::string error;
    // Tokens that are there must also decode as a shader; error receives the reason if they do
    // not.
    EXPECT_TRUE(shader::decode(result.tokens, &error)) << error << " in " << profile << ":\n" << text;
}

std::string repeat(const std::string& text, int times) {
    std::string result;
    for (int i = 0; i < times; ++i) result += text;
    return result;
}

// Damages sample texts in a repeatable way. All choices come from one random sequence, so an
// additional pick anywhere shifts every change after it.
class Mutator {
public:
    // Keeps a reference, so the list must outlive the mutator. Neither the list nor a text in it
    // may be empty, because pick would then divide by zero.
    explicit Mutator(const std::vector<std::string>& texts) : texts_(texts) {}

    std::string change(std::string text) {
        // One to three changes, applied on top of each other. Erasing can leave nothing, and an
        // empty text has no position to pick, so the loop then ends early.
        for (size_t changes = pick(3) + 1; changes > 0 && !text.empty(); --changes) {
            const size_t at = pick(text.size());
            // Seven times out of eight at most 12 characters, otherwise up to 300, cut at the end
            // of the text: at position 95 of 100 at most 5 remain.
            const size_t length = std::min<size_t>(pick(pick(8) ? 12 : 300) + 1, text.size() - at);
            const std::string& other = texts_[pick(texts_.size())];
            // Cases 0 to 5 have one chance in twelve each. The other half goes to exchangeWord,
            // whose results are more likely to get past the parser.
            switch (pick(12)) {
                case 0: text.erase(at, length); break;
                case 1: text.insert(at, text.substr(pick(text.size()), length)); break;
                case 2: text.insert(at, other.substr(pick(other.size()), length)); break;
                // Any byte may appear, also zero and those outside ASCII.
                case 3: text[at] = static_cast<char>(pick(256)); break;
                case 4: text.insert(at, words_[pick(std::size(words_))]); break;
                case 5: text.replace(at, length, words_[pick(std::size(words_))]); break;
                default: exchangeWord(text); break;
            }
        }
        return text;
    }

private:
    // Gives 0 to below - 1; below must not be 0.
    size_t pick(size_t below) { return random_() % below; }

    // One word or number for another, or one sign for another: such texts often mean something still.
    void exchangeWord(std::string& text) {
        static const std::string letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";
        static const std::string signs = "+-*/<>=,.";
        // Three times out of four a word or number, otherwise signs.
        const std::string& kind = pick(4) ? letters : signs;
        // Searches forward from a random place and takes the run from there to its end, so it may
        // catch only the tail of a word: in "half4 r" a start at 2 gives "lf4", from 2 to 5. If
        // nothing follows, begin is npos, which has to be checked before use.
        const auto find = [&] {
            const size_t begin = text.find_first_of(kind, pick(text.size()));
            const size_t end = begin == text.npos ? begin : text.find_first_not_of(kind, begin);
            return std::pair(begin, end == text.npos ? text.size() : end);
        };
        const auto [begin, end] = find();
        const auto [from, to] = find();
        // The two runs may overlap or be the same one. That does no harm, since substr copies the
        // replacement before the text changes.
        if (begin != text.npos && from != text.npos) text.replace(begin, end - begin, text.substr(from, to - from));
    }

    // Pieces that upset a parser: brackets, quotes and comments that stay open, loops without an
    // end, numbers at the edge of their type, and directives that hide or rename the rest.
    static constexpr const char* words_[] = {"(",          ")",          "{",
                                             "}",          "[",          "]",
                                             ";",          ",",          "-",
                                             ".",          ".xyzw",      " 0 ",
                                             " 1e38",      " -1 ",       "4000000000",
                                             "\n#if 0\n",  "\n#endif\n", "\n#define inp ",
                                             " for (;;) ", " return ",   " half4",
                                             " int ",      " bool",      " float4x4",
                                             " sampler ",  " static ",   " if (inp.x > 0) ",
                                             "[3]",        "=",          "?",
                                             ":",          "&&",         " main(",
                                             "tex2D(",     "mul(",       " while (1) ",
                                             " break; ",   " discard; ", "_11_22",
                                             "<",          "struct ",    "\\\n",
                                             "/*",         "\""};

    const std::vector<std::string>& texts_;
    // The fixed seed makes each run try the same changes as long as the samples stay the same.
    std::mt19937 random_{20091};
};

}  // namespace

TEST(HlslHostile, ChangedTextsGiveCodeOrMessages) {
    const std::vector<std::string> names = sampleNames();
    std::vector<std::string> texts;
    for (const std::string& name : names) texts.push_back(readShader(name));
    // With hardly any samples the loops below would pass without having tried much.
    ASSERT_GT(texts.size(), 20u);
    Mutator mutator(texts);
    for (int round = 0; round < 60; ++round) {
        for (size_t i = 0; i < texts.size(); ++i) {
            const bool pixel = names[i].ends_with(".ps");
            // Halving the round keeps the profile for two rounds, one with validation and one
            // without. Round 5 with text 4 gives (2 + 4) % 3 = 0, the first profile. Over 60
            // rounds each text meets each of the three in 20.
            const char* const profile =
                (pixel ? pixelProfiles : vertexProfiles)[(static_cast<size_t>(round) / 2 + i) % 3];
            compileSafely(mutator.change(texts[i]), profile, round % 2 ? D3DXSHADER_SKIPVALIDATION : 0);
        }
    }
}

// Each profile has its own instructions and its own way to pack them; what comes out is the same. Changed samples reach
// combinations that nobody thinks of.
TEST(HlslProfiles, AgreeOnWhatATextMeans) {
    using Float4 = ShaderRunner::Float4;
    const std::vector<std::string> names = sampleNames();
    std::vector<std::string> texts;
    for (const std::string& name : names) texts.push_back(readShader(name));
    Mutator mutator(texts);
    // Separate from the mutator's generator, so that drawing numbers does not alter which changes
    // are made.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(-1, 2);
    int compared = 0;
    for (int round = 0; round < 16; ++round) {
        for (size_t i = 0; i < texts.size(); ++i) {
            // Round 0 compares the samples as they are. Later rounds start from the original
            // again, so changes do not pile up.
            const std::string text = round ? mutator.change(texts[i]) : texts[i];
            const bool pixel = names[i].ends_with(".ps");
            std::vector<ShaderRunner> shaders;
            for (const char* profile : pixel ? pixelProfiles : vertexProfiles) {
                ShaderRunner shader(text, profile, D3DXSHADER_SKIPVALIDATION);
                // Profiles that refuse the text are left out. With fewer than two left there is
                // nothing to compare.
                if (shader.compiled()) shaders.push_back(std::move(shader));
            }
            // Shared by all profiles of this text. Inputs use the first 256 entries; constants
            // start there too but may run on into the rest.
            std::vector<Float4> values(512);
            for (Float4& value : values) {
                for (float& part : value) part = number(random);
            }
            std::vector<Float4> results;
            for (ShaderRunner& shader : shaders) {
                for (const shader::Constant& constant : shader.constants()) {
                    // The place depends on the name, not on the register, because profiles may put
                    // the same constant elsewhere. The largest start, 255, still leaves 257
                    // values.
                    const size_t first = std::hash<std::string>()(constant.name) % 256;
                    shader.set(constant.name, {values.begin() + static_cast<ptrdiff_t>(first), values.end()});
                }
                for (uint8_t usage = 0; usage < 16; ++usage) {
                    for (uint8_t index = 0; index < 16; ++index) {
                        // Bone indices select registers, so they get small whole numbers instead
                        // of random fractions.
                        const bool bones = usage == D3DDECLUSAGE_BLENDINDICES;
                        shader.setInput(usage, index, bones ? Float4{0, 1, 2, 3} : values[usage * 16u + index]);
                    }
                }
                // The result depends on both the sampler and the coordinates, so reading the wrong
                // one shows up as another color.
                shader.setTexture([](unsigned sampler, const Float4& place) {
                    return Float4{0.5f + std::sin(place[0] * 3 + static_cast<float>(sampler)) / 2, std::cos(place[1]),
                                  place[0] * place[1], 0.25f};
                });
                // A discarded pixel has no color worth comparing and counts as zeros. If only one
                // profile discards, the difference still shows unless the other's color is close
                // to zero.
                results.push_back(pixel && shader.discards()
                                      ? Float4{}
                                      : shader.run(pixel ? D3DDECLUSAGE_COLOR : D3DDECLUSAGE_POSITION));
            }
            // Everything is measured against the first profile that compiled. The k in the message
            // counts only those that compiled, so it need not be the index in the list of
            // profiles.
            for (size_t k = 1; k < results.size(); ++k) {
                for (size_t part = 0; part < 4; ++part) {
                    const float a = results[0][part], b = results[k][part];
                    // Written as a negation so that NaN, for which every comparison is false, is
                    // skipped along with huge values.
                    if (!(std::fabs(a) < 1e6f && std::fabs(b) < 1e6f)) continue;
                    ++compared;
                    // A fixed part for values near zero plus one percent: for 2 the results may
                    // differ by 0.021.
                    EXPECT_NEAR(a, b, 0.001f + std::fabs(a) * 0.01f) << names[i] << ", profile " << k << '\n' << text;
                }
            }
        }
    }
    // Guards against a test that passes because nearly nothing compiled or all values were
    // skipped.
    EXPECT_GT(compared, 500);
}

TEST(HlslHostile, NothingTakesForEver) {
    // Puts body into main, where r starts as the input t, and before at file level.
    const auto pixel = [](const std::string& body, const std::string& before = "") {
        return before + "\nfloat4 a; float4 main(float4 t : TEXCOORD0) : COLOR { float4 r = t; " + body +
               " return r; }";
    };
    std::string macros = "#define m0 r += t;\n", functions = "float f0(float x) { return x * x + 1; }\n", constants,
                chain;
    // Short texts with exponential meaning: m59 expands to 2^59 copies of m0, and f59 calls f0 as
    // often. k1 is 1 and each next constant doubles it, so k20 is 524288, used as an array size,
    // and k59 would be 2^58, far beyond an int.
    for (int i = 1; i < 60; ++i) {
        const std::string n = std::to_string(i), last = std::to_string(i - 1);
        macros += "#define m" + n + " m" + last + " m" + last + "\n";
        functions += "float f" + n + "(float x) { return f" + last + "(x) + f" + last + "(x + 1); }\n";
        constants += "static const int k" + n + " = " + (i > 1 ? "k" + last + " + k" + last : "1") + ";\n";
    }
    // Here nothing doubles; the calls are nested 5000 deep instead, which tests recursion rather
    // than time.
    for (int i = 0; i < 5000; ++i)
        chain += "float c" + std::to_string(i) + "(float x) { return " +
                 (i ? "c" + std::to_string(i - 1) + "(x)" : "x") + "; }\n";
    // Deep nesting, long flat code, loops that never end or take 200^6 turns, arrays of billions
    // of elements, recursion, macros that grow, and texts that break off. The zero bytes need
    // their explicit length, since a plain literal would end at the first.
    const std::string texts[] = {
        pixel("m59", macros),
        pixel("r.x = f59(r.x);", functions),
        pixel("float v[k20]; r.x = k59;", constants),
        pixel("r.x = c4999(r.x);", chain),
        pixel("r = " + repeat("(", 100000) + "r" + repeat(")", 100000) + ";"),
        pixel("r = " + repeat("-", 100001) + "r;"),
        pixel("r = r" + repeat(" + r", 100000) + ";"),
        pixel("r = r" + repeat(" * r + a", 900) + ";"),
        pixel("r = r" + repeat(".xyzw", 100000) + ";"),
        pixel("r = r" + repeat(" ? r : r", 100000) + ";"),
        pixel(repeat("{", 100000)),
        pixel(repeat("if (r.x > 0) ", 100000) + "r = 0;"),
        pixel(repeat("if (r.x > 0) r = 0; else ", 100000) + "r = 0;"),
        pixel(repeat("if (r.x > a.x) return r; r += t;", 3000)),
        pixel(repeat("r += a * t; ", 100000)),
        pixel("for (;;) { }"),
        pixel("for (;;) r += 1;"),
        pixel("while (r.x < 1) { while (r.y < 1) { while (r.z < 1) r += t; } }"),
        pixel(repeat("for (int i = 0; i < 200; ++i) ", 6) + "r += a;"),
        pixel("float v[65536]; for (int i = 0; i < 65536; ++i) v[i] = i; r = v[3];"),
        pixel("float v[65536]; v[r.x] = 1; r = v[r.y];"),
        pixel("r = f(r);", "float4 f(float4 x) { return f(x); }"),
        pixel("", "struct S { float v[60000]; }; S s[60000];"),
        pixel("", "#define F(x) F(x) F(x)\n#define G(x) F(F(F(F(x))))\nfloat G(G(G(G(1))));"),
        pixel("", "#define F(x, y) x##y\nF(F(a, b), F(c, +));"),
        pixel("", "#if " + repeat("(", 100000) + "1"),
        pixel("", repeat("#if 1\n", 100000)),
        pixel("", "#line 4294967295 \"x\"\n\n\nerror"),
        pixel("", "#define main main(\n"),
        pixel("", "/* never ends"),
        pixel("", "float x = 1e999999999999; float y = 0x; float z = 99999999999999999999999;"),
        "",
        std::string("\0\0\0", 3),
        "main",
        "float4 main() : COLOR",
        "void main() {}",
        "float4 main(float4 x[200] : TEXCOORD0) : COLOR { return x[199]; }",
        "float4 main(float4x4 m : TEXCOORD0) : COLOR { return m[3] / 0; }",
    };
    for (const std::string& text : texts) {
        // Texts meant for pixels go to a vertex profile too. Refusing them is fine, as long as it
        // is quick and explained.
        for (const char* profile : {"ps_3_0", "vs_1_1"}) compileSafely(text, profile);
    }
}

namespace {

// Each file includes itself.
class Mirror final : public ID3DXInclude {
public:
    HRESULT Open(D3DXINCLUDE_TYPE, const char*, const void*, const void** data, UINT* bytes) override {
        // Static, so the pointer handed out stays valid after Open returns and Close has nothing
        // to free.
        static constexpr std::string_view text = "#include \"again\"\n";
        *data = text.data();
        *bytes = static_cast<UINT>(text.size());
        ++open;
        return S_OK;
    }
    HRESULT Close(const void*) override {
        --open;
        return S_OK;
    }
    // Files opened and not yet closed.
    int open = 0;
};

}  // namespace

TEST(HlslHostile, FilesThatIncludeThemselvesAreRefused) {
    Mirror files;
    const shader::hlsl::Result result =
        shader::hlsl::compile({"#include \"again\"", "text", "main", "ps_2_0", 0, nullptr, &files});
    EXPECT_TRUE(result.tokens.empty());
    EXPECT_NE(result.messages.find("too deeply"), std::string::npos) << result.messages;
    // Also when it gives up in the middle of nested files, the compiler has to close each one that
    // it opened.
    EXPECT_EQ(files.open, 0);
}
