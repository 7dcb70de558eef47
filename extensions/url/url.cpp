// The ops behind URL, URLSearchParams and URLPattern. Scripts hold a URL as its text; the last one stays parsed here,
// so that reading several parts of it parses once.

#include "support/url/url.h"

#include <algorithm>
#include <functional>
#include <unordered_map>

#include "extensions/profile.h"
#include "runtime/host_data.h"
#include "support/json.h"
#include "support/url/form.h"
#include "support/url/pattern.h"

namespace quillmere {

namespace {

std::string error_text(std::string_view reason) { return "Error: " + std::string(reason); }

// --- URLs

struct LastUrl {
    std::optional<Url> url;
};

/// The URL with this text, good until the next call; null, with `reason` set, when the text is none.
Url* find_url(LastUrl& last, const std::string& text, std::string_view& reason) {
    if (!last.url || last.url->href() != text) {
        auto parsed = Url::parse(text);
        if (!parsed) return reason = parsed.error(), nullptr;
        last.url = *std::move(parsed);
    }
    return &*last.url;
}

template <auto part>
std::string get(LastUrl& last, Text text) {
    std::string_view reason;
    const Url* const url = find_url(last, text, reason);
    return url ? std::string(std::invoke(part, *url)) : error_text(reason);
}

template <auto setter>
std::string set(LastUrl& last, Text text, Text value) {
    std::string_view reason;
    Url* const url = find_url(last, text, reason);
    if (!url) return error_text(reason);
    std::invoke(setter, *url, value);
    return url->href();
}

std::string protocol(const Url& url) { return std::string(url.scheme()) + ":"; }

std::string internal_url_parse(LastUrl& last, Text text, Text base_text) {
    const auto base = Url::parse(base_text);
    if (!base) return error_text(base.error());
    auto url = Url::parse(text, &*base);
    if (!url) return error_text(url.error());
    last.url = *std::move(url);
    return last.url->href();
}

/// The first line of a JSON parser's message, without the excerpt of the text.
std::string first_line(std::string message) {
    message.resize(std::min(message.find('\n'), message.size()));
    return message;
}

// --- Lists of names and values, as JSON arrays of two texts each

std::string internal_url_form_parse(Text text) {
    JsonValue::Array pairs;
    for (auto& [name, value] : parse_form(text)) {
        pairs.push_back({JsonValue::Array{{std::move(name)}, {std::move(value)}}});
    }
    return to_json({std::move(pairs)});
}

ThrowOr<std::string> internal_url_form_serialize(Agent& agent, Text text) {
    const auto json = parse_json(text);
    if (!json) return agent.throw_type_error(first_line(json.error()));
    const auto refuse = [&] {
        return agent.throw_type_error(first_line(describe({"expected a list of pairs of strings", text.size()}, text)));
    };
    const auto* const list = json->as<JsonValue::Array>();
    if (!list) return refuse();
    std::vector<NameValuePair> pairs;
    for (const JsonValue& item : *list) {
        const auto* const pair = item.as<JsonValue::Array>();
        if (!pair || pair->size() != 2) return refuse();
        const auto *const name = (*pair)[0].as<std::string>(), *const value = (*pair)[1].as<std::string>();
        if (!name || !value) return refuse();
        pairs.emplace_back(*name, *value);
    }
    return serialize_form(pairs);
}

// --- Patterns

struct PatternStore {
    std::unordered_map<std::uint32_t, UrlPattern> patterns;
    std::uint32_t last_id = 0;
};

struct PatternInput {
    UrlPatternInput input;
    std::optional<std::string> base_url;
    bool ignore_case = false;
};

std::optional<std::string> text_member(const JsonValue& object, std::string_view name) {
    const JsonValue* const member = object.find(name);
    const auto* const text = member ? member->as<std::string>() : nullptr;
    return text ? std::optional(*text) : std::nullopt;
}
/// A UrlPatternInit; none when a member is no string.
std::optional<UrlPatternInit> read_pattern_init(const JsonValue& object) {
    UrlPatternInit init;
    bool valid = object.as<JsonValue::Object>() != nullptr;
    const auto read = [&](std::string_view name, std::optional<std::string>& place) {
        const JsonValue* const member = object.find(name);
        place = text_member(object, name);
        valid &= !member || place || member->as<std::nullptr_t>();
    };
    for (std::size_t i = 0; i < UrlComponentCount; ++i) read(url_component_names[i], init.components[i]);
    read("baseURL", init.base_url);
    return valid ? std::optional(std::move(init)) : std::nullopt;
}

/// Reads {input, baseURL, ignoreCase}, or says what is wrong with it.
std::expected<PatternInput, std::string> read_pattern_input(const std::string& text) {
    const auto json = parse_json(text);
    if (!json) return std::unexpected(first_line(json.error()));
    const auto fault = [&](std::string_view description) {
        return std::unexpected(first_line(describe({description, text.size()}, text)));
    };
    const JsonValue* const input = json->find("input");
    if (!input) return fault("missing field `input`");
    for (const std::string name : {"input", "baseURL", "ignoreCase"}) {
        const auto same =
            std::ranges::count(*json->as<JsonValue::Object>(), name, &JsonValue::Object::value_type::first);
        if (same > 1) return fault("duplicate field `" + name + "`");
    }
    PatternInput result{.input = {}, .base_url = text_member(*json, "baseURL")};
    if (const auto* const whole = input->as<std::string>()) {
        result.input = *whole;
    } else if (auto init = read_pattern_init(*input)) {
        result.input = *std::move(init);
    } else {
        return fault("data did not match any variant of untagged enum StringOrInit");
    }
    const JsonValue* const ignore_case = json->find("ignoreCase");
    const bool* const flag = ignore_case ? ignore_case->as<bool>() : nullptr;
    result.ignore_case = flag && *flag;
    return result;
}

/// JSON text whose members stand in the order of their names.
std::string to_sorted_json(JsonValue::Object members) {
    std::ranges::sort(members, {}, &JsonValue::Object::value_type::first);
    return to_json({std::move(members)});
}

/// Keeps the compiled pattern under a new id and answers its description.
ThrowOr<std::string> internal_url_pattern_parse(Agent& agent, PatternStore& store, Text text) {
    const auto input = read_pattern_input(text);
    if (!input) return agent.throw_type_error(input.error());
    auto pattern = UrlPattern::compile(input->input, input->base_url, input->ignore_case);
    if (!pattern) return agent.throw_type_error(pattern.error());
    JsonValue::Object description;
    bool has_regexp_groups = false;
    for (std::size_t i = 0; i < UrlComponentCount; ++i) {
        const UrlPattern::Component& component = pattern->components()[i];
        has_regexp_groups |= component.has_regexp_groups;
        JsonValue::Array names;
        for (const std::string& name : component.group_names) names.push_back({name});
        description.emplace_back(url_component_names[i],
                                 JsonValue{JsonValue::Object{{"groupNameList", {std::move(names)}},
                                                             {"patternString", {component.pattern}}}});
    }
    description.emplace_back("hasRegexpGroups", JsonValue{has_regexp_groups});
    description.emplace_back("id", JsonValue{static_cast<double>(++store.last_id)});
    store.patterns.insert_or_assign(store.last_id, *std::move(pattern));
    return to_sorted_json(std::move(description));
}

ThrowOr<std::string> internal_url_pattern_exec(Agent& agent, PatternStore& store, U32 id, Text text, Flag test_only) {
    const auto input = read_pattern_input(text);
    if (!input) return agent.throw_type_error(input.error());
    const auto pattern = store.patterns.find(id);
    if (pattern == store.patterns.end()) return agent.throw_type_error("Unknown URLPattern");
    const auto match = pattern->second.match(input->input, input->base_url);
    if (!match) return agent.throw_type_error(match.error());
    if (test_only) return std::string(*match ? "true" : "false");
    if (!*match) return std::string("null");
    JsonValue::Object answer;
    for (std::size_t i = 0; i < UrlComponentCount; ++i) {
        const UrlPattern::ComponentMatch& component = (**match)[i];
        const auto& names = pattern->second.components()[i].group_names;
        JsonValue::Object groups;
        for (std::size_t group = 0; group < names.size(); ++group) {
            const auto& part = component.groups[group];
            groups.emplace_back(names[group], part ? JsonValue{*part} : JsonValue{nullptr});
        }
        answer.emplace_back(url_component_names[i], JsonValue{JsonValue::Object{{"groups", {std::move(groups)}},
                                                                                {"input", {component.input}}}});
    }
    return to_sorted_json(std::move(answer));
}

void internal_url_pattern_release(PatternStore& store, U32 id) { store.patterns.erase(id); }

constexpr Op ops[] = {
    {"internal_url_parse", op<internal_url_parse>, 2},
    {"internal_url_parse_no_base", op<get<&Url::href>>, 1},
    {"internal_url_get_protocol", op<get<protocol>>, 1},
    {"internal_url_get_origin", op<get<&Url::origin>>, 1},
    {"internal_url_get_username", op<get<&Url::username>>, 1},
    {"internal_url_get_password", op<get<&Url::password>>, 1},
    {"internal_url_get_host", op<get<&Url::host_and_port>>, 1},
    {"internal_url_get_hostname", op<get<&Url::host>>, 1},
    {"internal_url_get_port", op<get<&Url::port>>, 1},
    {"internal_url_get_pathname", op<get<&Url::path>>, 1},
    {"internal_url_get_search", op<get<&Url::query>>, 1},
    {"internal_url_get_hash", op<get<&Url::fragment>>, 1},
    {"internal_url_set_protocol", op<set<&Url::set_protocol>>, 2},
    {"internal_url_set_username", op<set<&Url::set_username>>, 2},
    {"internal_url_set_password", op<set<&Url::set_password>>, 2},
    {"internal_url_set_host", op<set<&Url::set_host>>, 2},
    {"internal_url_set_hostname", op<set<&Url::set_hostname>>, 2},
    {"internal_url_set_port", op<set<&Url::set_port>>, 2},
    {"internal_url_set_pathname", op<set<&Url::set_pathname>>, 2},
    {"internal_url_set_search", op<set<&Url::set_search>>, 2},
    {"internal_url_set_hash", op<set<&Url::set_hash>>, 2},
    {"internal_url_form_parse", op<internal_url_form_parse>, 1},
    {"internal_url_form_serialize", op<internal_url_form_serialize>, 1},
    {"internal_url_pattern_parse", op<internal_url_pattern_parse>, 1},
    {"internal_url_pattern_exec", op<internal_url_pattern_exec>, 3},
    {"internal_url_pattern_release", op<internal_url_pattern_release>, 1},
};

}

extern const ScriptSource url_modules[];

constinit const Extension url_extension{
    .name = "quillmere:url",
    .ops = ops,
    .modules = url_modules,
};

}
