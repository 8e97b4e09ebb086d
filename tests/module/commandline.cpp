/*
 * Compares what splitCommandLine makes of a text with the expected list: blanks part arguments,
 * quotes join text or make an empty argument, and backslashes are halved only before a quote, so
 * \\server keeps both of its own.
 */
#include "module/commandutilities.h"

#include <gtest/gtest.h>

TEST(CommandLine, IsSplitByBlanksAndQuotes) {
    const struct {
        const char* text;
        std::vector<std::string> arguments;
    } cases[] = {
        {"", {}},
        {"  a \t b  ", {"a", "b"}},
        {R"("a b" c"d e"f)", {"a b", "cd ef"}},
        {R"(a "" b)", {"a", "", "b"}},
        {R"(C:\data\x.hlsl \\server)", {R"(C:\data\x.hlsl)", R"(\\server)"}},
        {R"("C:\my data\\" next)", {R"(C:\my data\)", "next"}},
        {R"(say \"hi\" \\\"x)", {"say", R"("hi")", R"(\"x)"}},
        {R"(\\"a b")", {R"(\a b)"}},
        {R"(\ "open end)", {R"(\)", "open end"}},
    };
    for (const auto& [text, arguments] : cases) EXPECT_EQ(renderer::splitCommandLine(text), arguments) << text;
}
