#include "support/number_text.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>

using namespace quillmere;

namespace {

std::mt19937_64 random_bits(7);

double random_finite() {
    for (;;) {
        const double value = std::bit_cast<double>(random_bits());
        if (std::isfinite(value)) return value;
    }
}

/// Equal as Object.is has it.
bool same(double a, double b) { return std::isnan(a) ? std::isnan(b) : a == b && std::signbit(a) == std::signbit(b); }

}

TEST(NumberText, radix_10) {
    struct Case {
        double value;
        std::string_view text;
    } cases[] = {
        {0, "0"},
        {-0.0, "0"},
        {NAN, "NaN"},
        {INFINITY, "Infinity"},
        {-INFINITY, "-Infinity"},
        {-1.5, "-1.5"},
        {1e21, "1e+21"},
        {1e20, "100000000000000000000"},
        {123456789012345680000.0, "123456789012345680000"},
        {1.23e-18, "1.23e-18"},
        {0.000001, "0.000001"},
        {0.0000015, "0.0000015"},
        {0.0000001, "1e-7"},
        {1.5e-7, "1.5e-7"},
        {5e-324, "5e-324"},
        {0x1p53, "9007199254740992"},
        {-0x1.fffffffffffffp52, "-9007199254740991"},
        {1.7976931348623157e308, "1.7976931348623157e+308"},
        {-1.2345678901234568e-300, "-1.2345678901234568e-300"},
        {0.1, "0.1"},
        {123.456, "123.456"},
        {5e15, "5000000000000000"},
        {1234567890123456.5, "1234567890123456.5"},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(NumberText::of(value).string(), text);
    EXPECT_EQ(NumberText::of(INT64_MIN).string(), "-9223372036854775808");
    for (int i = 0; i < 200000; ++i) {
        const double value = random_finite();
        ASSERT_EQ(string_to_number(NumberText::of(value)), value) << std::hexfloat << value;
    }
}

TEST(NumberText, other_radixes) {
    struct Case {
        double value;
        int radix;
        std::string_view text;
    } cases[] = {
        {5, 2, "101"},
        {-5, 2, "-101"},
        {0.5, 2, "0.1"},
        {-0.0, 2, "0"},
        {NAN, 16, "NaN"},
        {-INFINITY, 36, "-Infinity"},
        {0.1, 2, "0.0001100110011001100110011001100110011001100110011001101"},
        {255, 16, "ff"},
        {-255, 36, "-73"},
        {0x1p60, 16, "1000000000000000"},
        {1024.5, 16, "400.8"},
        {35, 36, "z"},
        {59049.5, 3, "10000000000.111111111111111111111112"},
        {0.5, 3, "0.1111111111111111111111111111111112"},
        {0.1, 10, "0.1"},
        {35.99999999999999999, 36, "10"},
        {1e21, 16, "3635c9adc5dea00000"},
        {0.30000000000000004, 10, "0.30000000000000004"},
    };
    for (const auto& [value, radix, text] : cases) { EXPECT_EQ(number_text(value, radix), text); }
    EXPECT_EQ(number_text(0x1p-1074, 2), "0." + std::string(1073, '0') + "1");

    // Every text reads back, digit for digit, as the number it came from.
    for (int i = 0; i < 20000; ++i) {
        const double value =
            i % 2 ? random_finite() : std::ldexp(random_finite() > 0 ? 1.0 : -1.5, int(random_bits() % 2000) - 1000);
        const int radix = 2 + i / 2 % 35;
        const std::string text = number_text(value, radix);
        const std::size_t point = text.find('.');
        long double read = 0;
        if (point == std::string::npos) {
            ASSERT_EQ(parse_int(text, radix), value) << text << " " << radix;
            continue;
        }
        for (std::size_t at = text.size() - 1; at > point; --at) {
            const char digit = text[at];
            read = (read + (digit <= '9' ? digit - '0' : digit - 'a' + 10)) / radix;
        }
        read += std::abs(parse_int(text, radix));
        ASSERT_LE(std::abs(read - std::abs(value)), 0x0.9p-52L * std::abs(value) + 0x1p-1074L) << text << " " << radix;
    }
}

TEST(NumberText, fixed_exponential_precision) {
    struct Case {
        double value;
        int count;
        std::string_view fixed, exponential, precision;
    } cases[] = {
        {1.005, 2, "1.00", "1.00e+0", "1.0"},
        {2.5, 0, "3", "3e+0", ""},
        {0.5, 0, "1", "5e-1", ""},
        {0.49, 0, "0", "5e-1", ""},
        {-1e-10, 2, "-0.00", "-1.00e-10", "-1.0e-10"},
        {-0.0, 2, "0.00", "0.00e+0", "0.0"},
        {0, 3, "0.000", "0.000e+0", "0.00"},
        {1e21, 2, "1e+21", "1.00e+21", "1.0e+21"},
        {NAN, 2, "NaN", "NaN", "NaN"},
        {-INFINITY, 2, "-Infinity", "-Infinity", "-Infinity"},
        {123.456, 2, "123.46", "1.23e+2", "1.2e+2"},
        {123.456, 4, "123.4560", "1.2346e+2", "123.5"},
        {0.000123, 2, "0.00", "1.23e-4", "0.00012"},
        {0.000001, 1, "0.0", "1.0e-6", "0.000001"},
        {0.0000001, 1, "0.0", "1.0e-7", "1e-7"},
        {99.99, 3, "99.990", "9.999e+1", "100"},
        {999.5, 3, "999.500", "9.995e+2", "1.00e+3"},
        {9.995, 2, "9.99", "9.99e+0", "10"},
        {0.996, 2, "1.00", "9.96e-1", "1.0"},
        {0.05, 1, "0.1", "5.0e-2", "0.05"},
        {0.05, 0, "0", "5e-2", ""},
        {123456789012345680000.0, 3, "123456789012345683968.000", "1.235e+20", "1.23e+20"},
        {5e-324, 3, "0.000", "4.941e-324", "4.94e-324"},
        {0.1, 25, "0.1000000000000000055511151", "1.0000000000000000555111512e-1", "0.1000000000000000055511151"},
    };
    for (const auto& [value, count, fixed, exponential, precision] : cases) {
        EXPECT_EQ(to_fixed(value, count), fixed);
        EXPECT_EQ(to_exponential(value, count), exponential);
        if (count > 0) { EXPECT_EQ(to_precision(value, count), precision); }
    }
    EXPECT_EQ(to_exponential(123.456, {}), "1.23456e+2");
    EXPECT_EQ(to_exponential(0.00015, {}), "1.5e-4");
    EXPECT_EQ(to_exponential(0, {}), "0e+0");
    EXPECT_EQ(to_fixed(1.25, 100), "1.25" + std::string(98, '0'));
    EXPECT_EQ(to_precision(1, 100), "1." + std::string(99, '0'));
}

TEST(NumberText, positional) {
    struct Case {
        double value;
        std::string text;
    } cases[] = {
        {3, "3"},
        {-0.0, "-0"},
        {0.1, "0.1"},
        {-1234.5, "-1234.5"},
        {1e-7, "0.0000001"},
        {1e23, "1" + std::string(23, '0')},
        {5e-324, "0." + std::string(323, '0') + "5"},
        {-1.7976931348623157e308, "-17976931348623157" + std::string(292, '0')},
        {NAN, "NaN"},
        {INFINITY, "inf"},
        {-INFINITY, "-inf"},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(positional(value), text);
    EXPECT_EQ(positional(0.1f), "0.1");
    EXPECT_EQ(positional(1.4e-45f), "0." + std::string(44, '0') + "1");
    EXPECT_EQ(positional(-3.4028235e38f), "-34028235" + std::string(31, '0'));
}

TEST(NumberText, string_to_number) {
    struct Case {
        std::string_view text;
        double value;
    } cases[] = {
        {"", 0},
        {"   ", 0},
        {" 12 ", 12},
        {"\u00A0\uFEFF3\n", 3},
        {"1_000", NAN},
        {"0x1F", 31},
        {"0X1f", 31},
        {"0o17", 15},
        {"0b101", 5},
        {"0b2", NAN},
        {"0xffffffff", 4294967295},
        {"0x100000000", 4294967296},
        {"-0x10", NAN},
        {"+0x10", NAN},
        {"0x", NAN},
        {"0x1g", NAN},
        {".5", 0.5},
        {"5.", 5},
        {".", NAN},
        {"+.", NAN},
        {"1e3", 1000},
        {"1E+3", 1000},
        {"1e", NAN},
        {"1e+", NAN},
        {".e1", NAN},
        {"-0", -0.0},
        {"+0.0", 0},
        {"-0.0", -0.0},
        {"+", NAN},
        {"-", NAN},
        {"+-1", NAN},
        {"Infinity", INFINITY},
        {"+Infinity", INFINITY},
        {"-Infinity", -INFINITY},
        {"infinity", NAN},
        {"-inf", NAN},
        {"INFINITY", NAN},
        {"NaN", NAN},
        {"nan", NAN},
        {"1e1000", INFINITY},
        {"-1e1000", -INFINITY},
        {"-1e-400", -0.0},
        {"0e99999999999999999999", 0},
        {"1e99999999999999999999", INFINITY},
        {"1e-99999999999999999999", 0},
        {"007", 7},
        {"1 2", NAN},
        {"12px", NAN},
        {"\xED\xA0\x80", NAN},
        {"1\xC2\x85", NAN},
        {"0x10000000000000801", 18446744073709555712.0},
        {"0x20000000000001", 9007199254740992},
        {"9007199254740993", 9007199254740992},
        {"9007199254740993.00000000000000000000000001", 9007199254740994},
    };
    for (const auto& [text, value] : cases) EXPECT_TRUE(same(string_to_number(text), value)) << text;
    EXPECT_EQ(string_to_number("0." + std::string(400, '0') + "1e401"), 1);
    EXPECT_EQ(string_to_number("1" + std::string(400, '0') + "e-400"), 1);
    EXPECT_EQ(string_to_number("0x1" + std::string(256, '0')), INFINITY);
    EXPECT_EQ(string_to_number("0x1" + std::string(255, '0')), 0x1p1020);
}

TEST(NumberText, parse_prefixes) {
    struct Case {
        std::string_view text;
        double as_float;
        int radix;
        double as_int;
    } cases[] = {
        {"  3.14abc", 3.14, 0, 3},
        {"-.5e1x", -5, 10, NAN},
        {"1e1000", INFINITY, 0, 1},
        {"1e+", 1, 0, 1},
        {"-Infinityx", -INFINITY, 36, -52616133744441},
        {"0x1g", 0, 0, 1},
        {"-0x10", -0.0, 16, -16},
        {"0x10", 0, 10, 0},
        {"-0", -0.0, 0, -0.0},
        {"z", NAN, 36, 35},
        {"12", 12, 2, 1},
        {"10", 10, 1, NAN},
        {"10", 10, 37, NAN},
        {"", NAN, 0, NAN},
        {"0x", 0, 16, NAN},
        {"123456789012345678901234567890", 1.2345678901234568e29, 0, 1.2345678901234568e29},
        {"9007199254740993", 9007199254740992, 10, 9007199254740992},
        {"100000000000000000000000000000000000000001", 1e41, 3, 36472996377170788000.0},
    };
    for (const auto& [text, as_float, radix, as_int] : cases) {
        EXPECT_TRUE(same(parse_float(text), as_float)) << text;
        EXPECT_TRUE(same(parse_int(text, radix), as_int)) << text << " " << radix;
    }
    EXPECT_EQ(parse_int(std::string(1000000, '9'), 10), INFINITY);
}
