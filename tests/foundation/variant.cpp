/*
 * Checks which forms a variant gives for a value of each type it is built from. The helper wraps a
 * value, asks each getter in turn and joins the answers to one line, so an expected text pins both
 * the values and the getters that refuse. Nothing is shared between the tests.
 */
#include "foundation/variant.h"

#include <gtest/gtest.h>

namespace {

// What the getters give, in one line: the type, the text, and each form that the value has.
template <typename T>
std::string describe(const T& value) {
    const ReleasePtr<IStdVariant> variant(new CStdVariantSmart<T>(value));
    std::string text;
    CSafeString out(text);
    variant->getText(&out);
    std::string line = std::to_string(variant->getType()) + " '" + text + "'";
    const auto add = [&](const char* name, auto form, auto getter) {
        // The getter writes into the lambda's own copy of the form, which is added to the line
        // only when the getter returns true; a refused form is simply absent.
        if ((variant.get()->*getter)(&form)) line += std::string(" ") + name + " " + toText(form);
    };
    add("rgba", ColorRGBA(), &IStdVariant::getColorRGBA);
    add("rgb", ColorRGB(), &IStdVariant::getColorRGB);
    add("vector", CVector3(), &IStdVariant::getVector3);
    add("float", 0.f, &IStdVariant::getFloat);
    add("u64", uint64_t(), &IStdVariant::getUInt64);
    add("long", int32_t(), &IStdVariant::getLong);
    add("ulong", uint32_t(), &IStdVariant::getULong);
    add("bool", false, &IStdVariant::getBool);
    return line;
}

}  // namespace

TEST(Variant, ConvertsWhereItMakesSense) {
    EXPECT_EQ(describe(true), "0 'true' float 1 u64 1 long 1 ulong 1 bool true");
    // Negative integers wrap in the unsigned forms: -1 becomes 2^64 - 1 and 2^32 - 1.
    EXPECT_EQ(describe(int32_t(-1)), "1 '-1' float -1 u64 18446744073709551615 long -1 ulong 4294967295 bool true");
    EXPECT_EQ(describe(UINT32_MAX),
              "1 '4294967295' float 4.294967e+09 u64 4294967295 long -1 ulong 4294967295 bool true");
    // The 32-bit forms keep the low half, which is 0 here, while bool looks at the whole value.
    EXPECT_EQ(describe(uint64_t(1) << 32), "5 '4294967296' float 4.294967e+09 u64 4294967296 long 0 ulong 0 bool true");
    EXPECT_EQ(describe(2.9f), "2 '2.9' float 2.9 u64 2 long 2 ulong 2 bool true");
    // The fraction is cut off before the wrap: -2.9 becomes -2, and 2^64 - 2 unsigned.
    EXPECT_EQ(describe(-2.9f), "2 '-2.9' float -2.9 u64 18446744073709551614 long -2 ulong 4294967294 bool true");
    EXPECT_EQ(describe(-0.f), "2 '-0' float -0 u64 0 long 0 ulong 0 bool false");
    // Floats too large for an integer form stop at its limit instead of wrapping.
    EXPECT_EQ(describe(1e30f),
              "2 '1e+30' float 1e+30 u64 18446744073709551615 long 2147483647 ulong 4294967295 bool true");
    EXPECT_EQ(describe(std::nanf("")), "2 'nan' float nan u64 0 long 0 ulong 0 bool true");
    EXPECT_EQ(describe(ColorRGB{1, 0.5f, 0}), "4 '1, 0.5, 0' rgba 1, 0.5, 0, 1 rgb 1, 0.5, 0");
}

TEST(Variant, TextsAreWhatTheyCanBeReadAs) {
    EXPECT_EQ(describe<std::string>("red"), "3 'red' rgba 1, 0, 0, 1 rgb 1, 0, 0");
    // Three numbers are a colour or a vector but no single float, so the number getters refuse.
    EXPECT_EQ(describe<std::string>("1, 2, 3"), "3 '1, 2, 3' rgb 1, 2, 3 vector 1, 2, 3");
    EXPECT_EQ(describe<std::string>("1.5"), "3 '1.5' float 1.5");
    EXPECT_EQ(describe<std::string>(" true "), "3 ' true ' bool true");
    EXPECT_EQ(describe<std::string>("yes"), "3 'yes'");
}
