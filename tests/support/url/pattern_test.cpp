/*
 * Runs UrlPattern against the JSON table of the standard, then checks group numbering and error
 * texts by hand. For each row, Arguments turns the JSON lists into constructor and match inputs,
 * the pattern is compiled, its components are compared with the row or with expected_pattern, and
 * a match is checked by expect_match. Failed expectations do not stop the loop, so one run reports
 * all differing rows, each labelled with its own JSON.
 */
#include "support/url/pattern.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "support/url/url.h"
#include "support/utf.h"
#include "tests/support/url/standard_data.h"

using namespace quillmere;

namespace {

/// The arguments of the constructor, `test` or `exec` as the script class hands them on.
struct Arguments {
    UrlPatternInput input;
    std::optional<std::string> base_url;
    bool ignore_case = false;

    // Arguments are told apart by position and type: the first is a string or an object of
    // components, a later string is the base URL and a later object holds the options. That object
    // must have a boolean ignoreCase, since the lookup is dereferenced unchecked.
    explicit Arguments(const JsonValue* list) {
        static const JsonValue::Array none;
        for (const JsonValue& value : list != nullptr ? *list->as<JsonValue::Array>() : none) {
            // Comparing addresses works because the loop walks the list's own elements and not a
            // copy of them.
            const bool first = &value == &list->as<JsonValue::Array>()->front();
            if (const auto* const text = value.as<std::string>()) {
                (first ? input.emplace<std::string>() : base_url.emplace()) = utf::to_well_formed(*text);
            } else if (first) {
                input = read_init(value);
            } else {
                ignore_case = *value.find("ignoreCase")->as<bool>();
            }
        }
        // No arguments at all mean an object without members, not an empty string, and the two are
        // handled differently.
        if (list == nullptr || list->as<JsonValue::Array>()->empty()) input = UrlPatternInit();
    }

    static UrlPatternInit read_init(const JsonValue& object) {
        UrlPatternInit init;
        for (int i = 0; i < UrlComponentCount; ++i) {
            // A component that is not in the object stays unset, which is not the same as an empty
            // one: a set component makes later ones wildcards in expected_pattern, even when it is
            // empty.
            if (const auto* text = text_member(object, url_component_names[i])) {
                init.components[i] = utf::to_well_formed(*text);
            }
        }
        if (const auto* const text = text_member(object, "baseURL")) init.base_url = *text;
        return init;
    }
};

// A row without that member lists nothing. Where it exists, it must be an array of strings.
bool lists(const JsonValue& row, std::string_view name, std::string_view text) {
    const JsonValue* const list = row.find(name);
    return list != nullptr && std::ranges::any_of(*list->as<JsonValue::Array>(), [&](const JsonValue& value) {
               return *value.as<std::string>() == text;
           });
}

/// What a component's pattern should read when the row does not say it: the pattern as given, else the base URL's part
/// unless an earlier component is given, else a wildcard.
std::string expected_pattern(const JsonValue& row, const Arguments& arguments, UrlComponent component) {
    if (lists(row, "exactly_empty_components", url_component_names[component])) return "";
    const auto* const init = std::get_if<UrlPatternInit>(&arguments.input);
    if (init != nullptr) {
        if (const auto& given = init->components[component]; given && !given->empty()) return *given;
        constexpr UrlComponent order[] = {Protocol, Hostname, Port, Pathname, Search, Hash};
        // Stops at the component itself, so only earlier ones count. With just a pathname given,
        // the search becomes a wildcard while the hostname still comes from the base URL. User
        // name and password are missing from the order, so giving them turns nothing else into a
        // wildcard.
        for (const UrlComponent earlier : order) {
            if (earlier == component || component == Username || component == Password) break;
            if (init->components[earlier]) return "*";
        }
    }
    const auto base = Url::parse(init != nullptr ? init->base_url.value_or("") : arguments.base_url.value_or(""));
    if (!base || component == Username || component == Password) return "*";
    // Indexed by UrlComponent, so the entries must keep its order. The two empty ones hold the
    // places of user name and password, which have already returned.
    const std::string_view parts[] = {base->scheme(),  "", "", base->host(), base->port(), base->path(), base->query(),
                                      base->fragment()};
    return std::string(parts[component]);
}

void expect_match(const JsonValue& row, const UrlPattern& pattern, const UrlPattern::Match& match,
                  const std::string& context) {
    for (int i = 0; i < UrlComponentCount; ++i) {
        const JsonValue* const expected = row.find("expected_match")->find(url_component_names[i]);
        std::vector<std::pair<std::string, std::optional<std::string>>> groups;
        // The row leaves out components that matched nothing noteworthy. They should have an empty
        // input and a single group 0 with empty text, or no group at all if listed as exactly
        // empty.
        if (expected == nullptr) {
            if (!lists(row, "exactly_empty_components", url_component_names[i])) groups.emplace_back("0", "");
        } else {
            for (const auto& [name, value] : *expected->find("groups")->as<JsonValue::Object>()) {
                const auto* const text = value.as<std::string>();
                // A null in the data stands for a group that took no part in the match, which
                // differs from one that matched empty text.
                groups.emplace_back(name, text != nullptr ? std::optional(*text) : std::nullopt);
            }
        }
        EXPECT_EQ(match[i].input, expected != nullptr ? *text_member(*expected, "input") : "") << context;
        decltype(groups) found;
        for (std::size_t k = 0; k < match[i].groups.size(); ++k) {
            // Names live in the compiled pattern and values in the match, joined by index. The
            // comparison ignores order because the members of a JSON object need not follow it.
            found.emplace_back(pattern.components()[i].group_names[k], match[i].groups[k]);
        }
        EXPECT_THAT(found, testing::UnorderedElementsAreArray(groups)) << context << " " << url_component_names[i];
    }
}

}

TEST(UrlPattern, matches_the_data_of_the_standard) {
    STANDARD_DATA(data, "urlpatterntestdata.json");
    for (const JsonValue& row : *data.as<JsonValue::Array>()) {
        const std::string context = to_json(*row.find("pattern"));
        // Three arguments with the options in the middle are the script class's business.
        if (context.find("true},\"https:") != context.npos) continue;
        const Arguments arguments(row.find("pattern"));
        const auto pattern = UrlPattern::compile(arguments.input, arguments.base_url, arguments.ignore_case);
        const JsonValue* const expected = row.find("expected_obj");
        // A string in place of the object marks a pattern that must be refused. A row without
        // expected_obj must compile, and its components are then derived.
        const bool is_error = expected != nullptr && expected->as<std::string>() != nullptr;
        EXPECT_EQ(pattern.has_value(), !is_error) << context << (pattern ? "" : pattern.error());
        if (!pattern || is_error) continue;
        for (int i = 0; i < UrlComponentCount; ++i) {
            const auto* const text = expected != nullptr ? text_member(*expected, url_component_names[i]) : nullptr;
            EXPECT_EQ(pattern->components()[i].pattern,
                      text != nullptr ? *text : expected_pattern(row, arguments, static_cast<UrlComponent>(i)))
                << context << " " << url_component_names[i];
        }
        const JsonValue* const inputs = row.find("inputs");
        if (inputs == nullptr) continue;
        const Arguments url(inputs);
        const std::string both = context + " " + to_json(*inputs);
        // The result has two layers: the outer one fails when the input itself is in error, and
        // the inner one is empty when the input is valid but does not match. The row says the same
        // with a string, a null or an object.
        const auto match = pattern->match(url.input, url.base_url);
        EXPECT_EQ(match.has_value(), text_member(row, "expected_match") == nullptr) << both;
        if (!match) continue;
        const bool should_match = row.find("expected_match")->as<JsonValue::Object>() != nullptr;
        EXPECT_EQ(match->has_value(), should_match) << both;
        // Both conditions are needed: a wrong outcome was reported above, and going on would
        // dereference an empty match or a null.
        if (*match && should_match) expect_match(row, *pattern, **match, both);
    }
}

// The regular expression of a has a named group x inside it. Only a and c may be reported; if x
// were counted too, its b would push d out of second place.
TEST(UrlPattern, keeps_groups_apart_from_those_of_regular_expressions) {
    const auto pattern = UrlPattern::compile("https://h/:a((?<x>b))/:c", std::nullopt, false);
    ASSERT_TRUE(pattern) << pattern.error();
    const auto match = pattern->match("https://h/b/d", std::nullopt);
    ASSERT_TRUE(match && *match);
    EXPECT_THAT((**match)[Pathname].groups, testing::ElementsAre("b", "d"));
}

TEST(UrlPattern, tells_what_is_wrong) {
    const auto pathname = [](std::string text) {
        UrlPatternInit init;
        init.components[Pathname] = std::move(text);
        return init;
    };
    // Positions count characters, not bytes: the backslash is at 2 although the é before it takes
    // two bytes in UTF-8.
    const std::pair<UrlPatternInput, std::string_view> cases[] = {
        {"/foo", "a relative input without a base URL is not valid"},
        {pathname("/é\\"), "tokenizer error: incomplete escape code (at char 2)"},
        {pathname("/:"), "tokenizer error: invalid name; must be at least length 1 (at char 1)"},
        {pathname("/{a"), "parser error: expected token close, found '' of type end"},
        {pathname("/:a/:a"), "parser error:  pattern contains duplicate name a"},
        {pathname("/([a-)"), "regexp error"},
    };
    for (const auto& [input, message] : cases) {
        const auto pattern = UrlPattern::compile(input, std::nullopt, false);
        // A pattern that compiles yields an empty text here, which equals none of the messages, so
        // a missing error fails as well.
        EXPECT_EQ(pattern ? "" : pattern.error(), message);
    }
}
