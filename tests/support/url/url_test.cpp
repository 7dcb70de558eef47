#include "support/url/url.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "support/url/form.h"
#include "support/url/percent.h"
#include "support/utf.h"
#include "tests/support/url/standard_data.h"

using namespace quillmere;

namespace {

std::string member(const Url& url, std::string_view name) {
    const std::map<std::string_view, std::string> members = {
        {"href", url.href()},
        {"origin", url.origin()},
        {"searchParams", serialize_form(parse_form(url.query()))},
        {"protocol", std::string(url.scheme()) + ":"},
        {"username", std::string(url.username())},
        {"password", std::string(url.password())},
        {"host", std::string(url.host_and_port())},
        {"hostname", std::string(url.host())},
        {"port", std::string(url.port())},
        {"pathname", std::string(url.path())},
        {"search", std::string(url.query().empty() ? "" : url.search())},
        {"hash", std::string(url.fragment().empty() ? "" : url.hash())},
    };
    return members.at(name);
}

/// What the members of `expected` say is what the URL has; and the URL's text means the URL.
void expect_members(const Url& url, const JsonValue& expected, const std::string& context) {
    for (const auto& [name, value] : *expected.as<JsonValue::Object>()) {
        static const std::set<std::string_view> other = {"input", "base", "comment"};
        if (other.contains(name)) continue;
        // The next test has the origins that are no tuples in the standard.
        if (name == "origin" && (*value.as<std::string>() == "null" || url.scheme() == "blob")) continue;
        EXPECT_EQ(member(url, name), *value.as<std::string>()) << context << " " << name;
    }
    const auto again = Url::parse(url.href());
    ASSERT_TRUE(again) << context;
    EXPECT_EQ(again->href(), url.href()) << context;
    for (const auto name : {"username", "password", "host", "hostname", "port", "pathname", "search", "hash"}) {
        EXPECT_EQ(member(*again, name), member(url, name)) << context << " " << name;
    }
}

}

TEST(Url, parses_the_data_of_the_standard) {
    STANDARD_DATA(data, "urltestdata.json");
    for (const JsonValue& row : *data.as<JsonValue::Array>()) {
        const std::string* const text = text_member(row, "input");
        if (text == nullptr) continue;
        const std::string input = utf::to_well_formed(*text);
        const std::string* const base_text = text_member(row, "base");
        const std::string context = "<" + input + "> <" + (base_text != nullptr ? *base_text : "") + ">";
        const auto base = Url::parse(base_text != nullptr ? *base_text : "");
        const auto url = base_text != nullptr && !base ? std::unexpected(base.error())
                                                       : Url::parse(input, base_text != nullptr ? &*base : nullptr);
        EXPECT_EQ(url.has_value(), row.find("failure") == nullptr) << context;
        if (url && row.find("failure") == nullptr) expect_members(*url, row, context);
    }
}

TEST(Url, origin_is_a_text_for_every_url_with_a_host) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"https://user@Example.com:443/x", "https://example.com"},
        {"foo://h:8/", "foo://h:8"},
        {"blob:https://example.com/id", ""},
        {"data:,x", ""},
        {"file:///x", ""},
    };
    for (const auto& [text, origin] : cases) EXPECT_EQ(Url::parse(text)->origin(), origin) << text;
}

/// Rows of the standard's data that are decided otherwise here: host, hostname and port take whole values, not just
/// what stands before the first character that cannot belong to them; a hostname ends at its ":"; "#" removes the
/// fragment. The next test shows what happens instead.
static bool is_decided_otherwise(std::string_view setter, std::string_view value) {
    const auto is_number = [](std::string_view text) {
        return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
    };
    if (setter == "hash") return value == "#";
    if (setter == "port") return !value.empty() && !is_number(value);
    if (!setter.starts_with("host") || value.starts_with('[')) return false;
    if (value.find_first_of("\t\n\r/?#\\") != value.npos || value == "x:123" || value == ":80") return true;
    const std::size_t colon = value.find(':');
    return colon != value.npos && (setter == "hostname" || !is_number(value.substr(colon + 1)));
}

TEST(Url, setters_follow_the_data_of_the_standard) {
    STANDARD_DATA(data, "setters_tests.json");
    for (const auto& [name, rows] : *data.as<JsonValue::Object>()) {
        if (name == "comment") continue;
        for (const JsonValue& row : *rows.as<JsonValue::Array>()) {
            const std::string &href = *text_member(row, "href"), &value = *text_member(row, "new_value");
            const std::string context = name + " of " + href + " = <" + value + ">";
            auto url = Url::parse(href);
            ASSERT_TRUE(url) << context;
            static const std::map<std::string_view, void (Url::*)(std::string_view)> setters = {
                {"protocol", &Url::set_protocol}, {"username", &Url::set_username}, {"password", &Url::set_password},
                {"host", &Url::set_host},         {"hostname", &Url::set_hostname}, {"port", &Url::set_port},
                {"pathname", &Url::set_pathname}, {"search", &Url::set_search},     {"hash", &Url::set_hash},
            };
            if (!setters.contains(name) || is_decided_otherwise(name, value)) continue;
            ((*url).*setters.at(name))(utf::to_well_formed(value));
            expect_members(*url, *row.find("expected"), context);
        }
    }
}

TEST(Url, setters_take_whole_values) {
    const struct {
        void (Url::*set)(std::string_view);
        std::string_view before, value, after;
    } cases[] = {
        {&Url::set_hostname, "http://a:8080/path", "example.com:81", "http://example.com:8080/path"},
        {&Url::set_hostname, "http://a/path", "example.com/stuff", "http://a/path"},
        {&Url::set_hostname, "http://a/path", ":81", "http://a/path"},
        {&Url::set_hostname, "http://a/path", "exa\tmple.com", "http://a/path"},
        {&Url::set_hostname, "sc://user@x/", "", "sc://user@x/"},
        {&Url::set_host, "http://a:8080/", "example.com:", "http://example.com/"},
        {&Url::set_host, "http://a/", "[::1]:8080", "http://[::1]:8080/"},
        {&Url::set_host, "http://a/", "[::1]", "http://[::1]/"},
        {&Url::set_port, "http://a/", "+081", "http://a:81/"},
        {&Url::set_port, "http://a:1/", "81x", "http://a:1/"},
        {&Url::set_port, "http://a:1/", "-1", "http://a:1/"},
        {&Url::set_port, "http://a:1/", "70000", "http://a:1/"},
        {&Url::set_port, "http://a:1/", "+", "http://a:1/"},
        {&Url::set_hash, "http://a/#x", "#", "http://a/"},
        {&Url::set_search, "http://a/#x", "?", "http://a/?#x"},
        {&Url::set_protocol, "http://a/", "http://evil.test/?", "http://a/"},
    };
    for (const auto& [set, before, value, after] : cases) {
        auto url = Url::parse(before);
        ((*url).*set)(value);
        EXPECT_EQ(url->href(), after) << before << " <" << value << ">";
    }
}

TEST(Url, maps_domains_as_the_standard_does) {
    STANDARD_DATA(data, "toascii.json");
    for (const JsonValue& row : *data.as<JsonValue::Array>()) {
        const std::string* const input = text_member(row, "input");
        if (input == nullptr) continue;
        const std::string* const output = text_member(row, "output");
        const auto url = Url::parse("https://" + *input + "/x");
        EXPECT_EQ(url ? std::string(url->host()) : "(none)", output != nullptr ? *output : "(none)") << *input;
    }
}

TEST(Url, percent_encodes_as_the_standard_does) {
    STANDARD_DATA(data, "percent-encoding.json");
    for (const JsonValue& row : *data.as<JsonValue::Array>()) {
        const std::string* const input = text_member(row, "input");
        if (input == nullptr) continue;
        // The other columns are for documents in older encodings; here every URL is UTF-8.
        const std::string expected = *text_member(*row.find("output"), "utf-8");
        EXPECT_EQ(Url::parse("https://h/?" + *input)->query(), expected) << *input;
        EXPECT_EQ(Url::parse("https://h/#" + *input)->fragment(), expected) << *input;
    }
}

TEST(Url, files_have_urls) {
    for (const std::string_view path : {"/", "/a b/c%20d/\\x|?#\tz", "/\xC3\xA9//x", "/C|/x"}) {
        const auto url = url_of_file(path);
        ASSERT_TRUE(url) << path;
        EXPECT_EQ(path_of_file(*Url::parse(url->href())), path) << url->href();
    }
    EXPECT_EQ(url_of_file("/a b%")->href(), "file:///a%20b%25");
    EXPECT_FALSE(url_of_file("relative"));
    for (const auto text : {"file://host/x", "http:///x", "file:///a%00b"}) {
        EXPECT_EQ(path_of_file(*Url::parse(text)), std::nullopt) << text;
    }
}

TEST(Form, reads_and_writes_pairs) {
    const auto pairs = parse_form("a=1&&a=b+c%2B%zz&=x&d&%FF=%E2%82%AC=");
    const std::vector<NameValuePair> expected = {
        {"a", "1"}, {"a", "b c+%zz"}, {"", "x"}, {"d", ""}, {"\uFFFD", "\u20AC="}};
    EXPECT_EQ(pairs, expected);
    EXPECT_EQ(serialize_form(pairs), "a=1&a=b+c%2B%25zz&=x&d=&%EF%BF%BD=%E2%82%AC%3D");
    const std::vector<NameValuePair> marks = {{"*-._~!", "'()"}};
    EXPECT_EQ(serialize_form(marks), "*-._%7E%21=%27%28%29");
}
