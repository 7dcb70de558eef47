#include "support/date.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

using namespace quillmere;

TEST(Date, parses_texts) {
    struct Case {
        std::string_view text;
        double time;
    } cases[] = {
        {"1970", 0},
        {"1970-01", 0},
        {"1970-01-01", 0},
        {"1970-01-01T00:00", 0},
        {"1970-01-01T00:00:00.000Z", 0},
        {"+001970-01-01T00:00:00Z", 0},
        {"1970T01:00", 3'600'000},
        {"1970-01-01T00:00:00+01:00", -3'600'000},
        {"1970-01-01T00:00:00-01", 3'600'000},
        {"1970-01-01T24:00", 86'400'000},
        {"1970-01-01T00:00:00.123-05:30", 19'800'123},
        {"2021-02-30", 1'614'643'200'000},
        {"-000001-01-01T00:00:00Z", -62'198'755'200'000},
        {"+275760-09-13T00:00:00.000Z", 8.64e15},
        {"Thu, 01 Jan 1970 00:00:00 GMT", 0},
        {"Sun, 06 Nov 1994 08:49:37 GMT", 784'111'777'000},
        {"Fri, 01 Jan -0001 00:00:00 GMT", -62'198'755'200'000},
    };
    for (const auto& [text, time] : cases) EXPECT_EQ(parse_date(text), time) << text;
    for (const std::string_view text : {"",
                                        "x",
                                        "+275760-09-13T00:00:00.001Z",
                                        "-000000-01-01",
                                        "1970-13-01",
                                        "1970-00-01",
                                        "1970-01-32",
                                        "1970-01-01T25:00",
                                        "1970-01-01T00:60",
                                        "1970-01-01T00:00:60",
                                        "1970-01-01T00:00+24:00",
                                        "1970-01-01T00",
                                        "1970-01-01T00:00:00.1Z",
                                        "1970-01-01T00:00:00.0000Z",
                                        "1970-01-01 00:00",
                                        " 1970",
                                        "1970 ",
                                        "1970-01-01Z",
                                        "1970-01-01t00:00z",
                                        "+1970",
                                        "19700",
                                        "1970-01-01T00:00+0100",
                                        "Thu Jan 01 1970 00:00:00 GMT+0000",
                                        "Thu, 01 Jan 1970 00:00:00",
                                        "Thu, 01 anF 1970 00:00:00 GMT",
                                        "Thu, 1 Jan 1970 00:00:00 GMT",
                                        "Invalid Date"})
        EXPECT_TRUE(std::isnan(parse_date(text))) << text;
}

TEST(Date, prints_and_reads_back) {
    EXPECT_EQ(ToDateString(0), "Thu Jan 01 1970 00:00:00 GMT+0000");
    EXPECT_EQ(date_text(-62'198'755'200'000), "Fri Jan 01 -0001");
    EXPECT_EQ(time_text(86'399'999), "23:59:59 GMT+0000");
    EXPECT_EQ(utc_text(784'111'777'000), "Sun, 06 Nov 1994 08:49:37 GMT");
    EXPECT_EQ(utc_text(NAN), "Invalid Date");
    EXPECT_EQ(iso_text(8.64e15), "+275760-09-13T00:00:00.000Z");
    EXPECT_EQ(iso_text(-8.64e15), "-271821-04-20T00:00:00.000Z");
    EXPECT_EQ(iso_text(-1), "1969-12-31T23:59:59.999Z");

    std::mt19937_64 random(5);
    for (int i = 0; i < 100000; ++i) {
        const double range = i % 2 ? 8.64e15 : 2e14;
        const double time = std::trunc((double(random() >> 11) * 0x1p-52 - 1) * range);
        ASSERT_EQ(parse_date(iso_text(time)), time);
        ASSERT_EQ(parse_date(utc_text(time)), std::floor(time / 1000) * 1000) << utc_text(time);
        ASSERT_EQ(time_of(date_fields(time)), time);
    }
}

TEST(Date, fields_may_leave_their_ranges) {
    struct Case {
        DateFields fields;
        double time;
    } cases[] = {
        {{2021, 1, 29}, 1'614'556'800'000},  // 1 March
        {{2020, -1, 1}, 1'575'158'400'000},  // December 2019
        {{1970, 0, 1, 1.9}, 3'600'000},
        {{1970, 0, 1, 0, -0.9}, 0},
        {{300000, 0, -1e7}, 8'540'918'294'400'000},
        {{1970, 0, 1, 0, 0, 0, INFINITY}, NAN},
        {{NAN, 0, 1}, NAN},
        {{1e300, 1e300, 1}, NAN},
        {{275760, 8, 13, 0, 0, 0, 1}, NAN},
        {{2000, 56857202576814870.0, 1}, NAN},
        {{2000, 1e308, 1}, NAN},
        {{1e17, -1.2e18, 1}, NAN},
        {{2000, 0, 1e308}, NAN},
    };
    for (const auto& [fields, time] : cases) {
        const double made = TimeClip(time_of(fields));
        EXPECT_TRUE(std::isnan(time) ? std::isnan(made) : made == time) << made << " " << time;
    }
    EXPECT_EQ(MakeFullYear(99.9), 1999);
    EXPECT_EQ(MakeFullYear(-0.5), 1900);
    EXPECT_EQ(MakeFullYear(100), 100);
    EXPECT_FALSE(std::signbit(TimeClip(-0.5)));
    EXPECT_EQ(WeekDay(0), 4);
    EXPECT_EQ(WeekDay(-1), 3);
}
