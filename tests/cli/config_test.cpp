#include "cli/config.h"

#include <gtest/gtest.h>

#include <fstream>

using namespace quillmere;

namespace {

using Reader = std::expected<QuillmereConfig, std::string> (*)(std::string_view);

struct Case {
    std::string text, result;  // an error, or the config as JSON without what is at its default
};

/// The config in a short form: "verbose timeout=5 name=x include=a,b".
std::string summary(const QuillmereConfig& config) {
    std::string text;
    const auto add = [&](std::string_view name, const auto& value) {
        using T = std::remove_cvref_t<decltype(value)>;
        if constexpr (std::is_same_v<T, bool>) {
            if (value) text.append(name) += ' ';
        } else if constexpr (std::is_same_v<T, std::optional<std::uint64_t>>) {
            if (value) text.append(name).append("=") += std::to_string(*value) + " ";
        } else if constexpr (std::is_same_v<T, std::optional<std::string>>) {
            if (value) text.append(name).append("=") += *value + " ";
        } else if constexpr (std::is_same_v<T, std::vector<std::string>>) {
            for (const auto& item : value) text.append(name).append("+=") += item + " ";
        } else if constexpr (std::is_same_v<T, TextMap>) {
            for (const auto& [key, item] : value) text.append(name).append(".") += key + "=" + item + " ";
        }
    };
    RuntimeConfig::for_each_field(config.runtime, add);
    QuillmereConfig::for_each_field(config, add);
    for (const auto& [scope, map] : config.import_map.scopes) add("scopes." + scope, map);
    if (text.ends_with(' ')) text.pop_back();
    return text;
}

void check(Reader read, std::initializer_list<Case> cases) {
    for (const auto& [text, result] : cases) {
        const auto config = read(text);
        EXPECT_EQ(config ? summary(*config) : config.error(), result) << text.substr(0, 200);
    }
}

}

TEST(Config, is_read_from_json) {
    check(
        config_from_json,
        {
            {"{}", ""},
            {" [[true, false, true]] ", "no_strict disable_gc"},
            {R"({"Runtime": 1, "name": null, "x": [{"a": [[]]}, "\n", -1.5e3], "version": "1"})", "version=1"},
            {R"({"imports": {"a": "1", "a": "\ud83d\ude00"}, "scopes": {"/": {"b": "3"}}, "import_map_files": ["x", "x"]})",
             "imports.a=\U0001F600 import_map_files+=x import_map_files+=x scopes./.b=3"},
            {R"({"runtime": {"timeout": 18446744073709551615}})", "timeout=18446744073709551615"},
            {R"({"runtime": {"timeout": 18446744073709551616}})",
             "invalid type: floating point `18446744073709552000.0`, expected u64 at line 1 column 44"},
            {R"({"runtime": {"timeout": -1}})", "invalid value: integer `-1`, expected u64 at line 1 column 26"},
            {R"({"runtime": {"timeout": 1.0}})",
             "invalid type: floating point `1.0`, expected u64 at line 1 column 27"},
            {R"({"runtime": {"timeout": -0}})",
             "invalid type: floating point `-0.0`, expected u64 at line 1 column 26"},
            {R"({"runtime": {"timeout": 15e-5}})",
             "invalid type: floating point `0.00015`, expected u64 at line 1 column 29"},
            {R"({"runtime": null})", "invalid type: null, expected struct RuntimeConfig at line 1 column 16"},
            {R"({"runtime": {"include": [["a"]]}})", "invalid type: sequence, expected a string at line 1 column 25"},
            {"\"a\\\"b\\u0001\"",
             "invalid type: string \"a\\\"b\\u{1}\", expected struct QuillmereConfig at line 1 column 12"},
            {"{\"version\": \"1\",\n \"version\": \"1\"}", "duplicate field `version` at line 2 column 10"},
            {"", "EOF while parsing a value at line 1 column 0"},
            {"{\"name\": \"a\"\n", "EOF while parsing an object at line 2 column 0"},
            {"{\"name\": \"a", "EOF while parsing a string at line 1 column 11"},
            {"\uFEFF{}", "expected value at line 1 column 1"},
            {"{// a\n}", "key must be a string at line 1 column 2"},
            {"{\"x\": nul}", "expected ident at line 1 column 10"},
            {"{\"x\": [1, 2,]}", "trailing comma at line 1 column 13"},
            {"{\"x\": 01}", "invalid number at line 1 column 8"},
            {"{} x", "trailing characters at line 1 column 4"},
            {"{\"x\": \"\\ud800\"}", "unexpected end of hex escape at line 1 column 14"},
        });
    EXPECT_EQ(summary(*config_from_json("{\"x\": " + std::string(100'000, '[') + std::string(100'000, ']') + "}")), "");
    EXPECT_EQ(import_map_from_json("[{}, {}, {}, {}]").error(), "trailing characters at line 1 column 14");
    EXPECT_EQ(import_map_from_json("{\"imports\": null}").error(),
              "invalid type: null, expected a map at line 1 column 16");
}

TEST(Config, is_read_from_toml) {
    const auto frame = [](const char* text, const char* marks, const char* message) {
        return std::string(text) + "\n" + marks + "\n" + message + "\n";
    };
    std::string endless;  // follows a key
    for (int i = 0; i < 150'000; ++i) endless += ".a";
    check(config_from_toml,
          {
              {"\uFEFF# nothing\n", ""},
              {"name = 'x'\n[runtime]\ntimeout = 0x10\nno-strict = 1\ninclude = ['a', 'b']",
               "include+=a include+=b timeout=16 name=x"},
              {"runtime = [true, false, true]\n[scopes.'/a']\nb = 'c'", "no_strict disable_gc scopes./a.b=c"},
              {"runtime = 1979-05-27", ""},
              {"scopes = 1979-05-27",
               frame("TOML parse error at line 1, column 10\n  |\n1 | scopes = 1979-05-27", "  |          ^^^^^^^^^^",
                     "invalid type: string \"1979-05-27\", expected a map")},
              {"version = 1\nname = 2", frame("TOML parse error at line 2, column 8\n  |\n2 | name = 2", "  |        ^",
                                              "invalid type: integer `2`, expected a string")},
              {"[runtime]\n# é\nverbose = \"yes\"",
               frame("TOML parse error at line 3, column 11\n  |\n3 | verbose = \"yes\"", "  |           ^^^^^",
                     "invalid type: string \"yes\", expected a boolean")},
              {"[runtime]\ntimeout = -1", frame("TOML parse error at line 2, column 11\n  |\n2 | timeout = -1",
                                                "  |           ^^", "invalid value: integer `-1`, expected u64")},
              {"runtime = { timeout = 1.0 }",
               frame("TOML parse error at line 1, column 23\n  |\n1 | runtime = { timeout = 1.0 }",
                     "  |                       ^^^", "invalid type: floating point `1.0`, expected u64")},
              {"name = \"\\e\"\nimports = {\n  'a' = '1',\n}\nä.'b.c' = \"\"\"" + std::string(99, '.') + "\"\"\"\"\"",
               "imports.a=1 name=\x1b"},
              {"[#]",
               frame("TOML parse error at line 1, column 2\n  |\n1 | [#]", "  |  ^",
                     "Error while parsing key: expected bare key starting character or string delimiter, saw '#'")},
              {"a=2020-01-01T:",
               frame("TOML parse error at line 1, column 14\n  |\n1 | a=2020-01-01T:", "  |              ^",
                     "Error while parsing time: expected 2-digit hour, saw ':'")},
              {"a=[}", frame("TOML parse error at line 1, column 4\n  |\n1 | a=[}", "  |    ^",
                             "Error while parsing value: could not determine value type")},
              {"b=1\n['a'" + endless,
               frame(("TOML parse error at line 2, column 161\n  |\n2 | ['a'" + endless.substr(0, 236)).c_str(),
                     ("  |" + std::string(161, ' ') + "^").c_str(), "recursion limit")},
          });
}

TEST(Config, is_read_from_yaml) {
    check(
        config_from_yaml,
        {
            {"", ""},
            {"# nothing\n---\n", ""},
            {"\uFEFFruntime:\n  verbose: True\n  timeout: 0x10\n", "verbose timeout=16"},
            {"runtime:\n  include: [a, ~, 42]\n  timeout: ~\nname: 42\nversion: 'null'\n",
             "include+=a include+=~ include+=42 name=42 version=null"},
            {"x: &l [a]\nruntime: {include: *l}\n", "include+=a"},
            {"~", "invalid type: unit value, expected struct QuillmereConfig"},
            {"- a", "invalid type: sequence, expected struct QuillmereConfig"},
            {"runtime: ~", "runtime: invalid type: unit value, expected struct RuntimeConfig at line 1 column 10"},
            {"runtime: {verbose: yes}",
             "runtime.verbose: invalid type: string \"yes\", expected a boolean at line 1 column 20"},
            {"runtime: {verbose: !!bool yes}",
             "runtime.verbose: invalid value: string \"yes\", expected a boolean at line 1 column 20"},
            {"runtime: {verbose: 1}",
             "runtime.verbose: invalid type: integer `1`, expected a boolean at line 1 column 20"},
            {"runtime: {timeout: 18446744073709551616}",
             "runtime.timeout: invalid type: integer `18446744073709551616` as u128, expected u64 at line 1 column 20"},
            {"runtime: {timeout: -1}", "runtime.timeout: invalid type: integer `-1`, expected u64 at line 1 column 20"},
            {"runtime: {timeout: 0123}",
             "runtime.timeout: invalid type: string \"0123\", expected u64 at line 1 column 20"},
            {"name: !!null x", "invalid value: string \"x\", expected null"},
            {"# c\nname: a\nname: a", "duplicate field `name` at line 2 column 1"},
            {"runtime:\n  verbose: true\n  verbose: true", "runtime: duplicate field `verbose` at line 2 column 3"},
            {"x: &a [b, [c]]\nimport_map_files: *a",
             "import_map_files[1]: invalid type: sequence, expected a string at line 1 column 11"},
            {"name: *a\nx: &a b", "unknown anchor at line 1 column 7"},
            {"name: a\n---\n", "deserializing from YAML containing more than one document is not supported"},
            {"name: a: b", "mapping values are not allowed in this context at line 1 column 8"},
            {"x: " + std::string(127, '[') + std::string(127, ']') + "\nname: a", "name=a"},
            {"x: " + std::string(200'000, '['), "recursion limit exceeded at line 1 column 131"},
            {"name: 1\n\x01", "control characters are not allowed at position 8"},
        });
}

TEST(Config, survives_writing_and_reading) {
    QuillmereConfig config;
    config.runtime.include = {"a", "b\"'\\"};
    config.runtime.timeout = 5;
    config.import_map.imports = {{"https://a/b", "x"}, {"plain", "'''\"\"\"\\"}, {"q\"", "tab\t"}};
    config.import_map.scopes = {{"/app/", {{"a", "b"}}}, {"/none/", {}}};
    config.import_map_files = {"one.json"};
    config.name = "0123";
    config.version = "null";
    config.license = "two\nlines \x01 and\r\n";
    const std::string wanted = summary(config);
    EXPECT_EQ(summary(config_from_json(config_to_json(config)).value()), wanted);
    EXPECT_EQ(summary(config_from_toml(config_to_toml(config)).value()), wanted);
    config.license = "two\nlines\n";  // YAML has no control characters
    EXPECT_EQ(summary(config_from_yaml(config_to_yaml(config)).value()), summary(config));
    EXPECT_EQ(config_to_toml({.runtime = {.include = {"a"}}, .name = "x"}).substr(0, 22),
              "name = \"x\"\n\n[runtime]\n");
}

TEST(ImportMaps, merge_files_over_the_configuration) {
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("quillmere-maps-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder / "maps");
    std::ofstream(folder / "maps/a.json")
        << R"({"comment": [], "imports": {"x": "./x.js", "./lib/": "../lib/"}, "scopes": {"/s/": {"b": "2"}}})";
    QuillmereConfig config;
    EXPECT_EQ(load_import_maps(config, folder).value(), std::nullopt);
    config.import_map = {
        .imports = {{"x", "y"}, {"z", ".."}}, .scopes = {{"/s/", {{"a", "1"}}}}, .integrity = {{"./x", "sha256-"}}};
    config.import_map_files = {"maps/a.json"};
    const std::string root = folder.string();
    const ImportMap map = load_import_maps(config, folder).value().value();
    EXPECT_EQ(map.imports, (TextMap{{"x", root + "/maps/x.js"},
                                    {"z", folder.parent_path().string()},
                                    {root + "/maps/lib/", root + "/lib/"}}));
    EXPECT_EQ(map.scopes.at("/s/"), (TextMap{{"a", "1"}, {"b", "2"}}));
    EXPECT_EQ(map.integrity, (TextMap{{root + "/x", "sha256-"}}));

    std::ofstream(folder / "bad.json") << "{\"imports\": 5}";
    for (const auto& [file, message] : std::initializer_list<std::pair<std::string, std::string>>{
             {"none.json", "File not found: " + root + "/none.json"},
             {"maps", "Configuration error: Failed to load import map from " + root +
                          "/maps: IO error: Failed to read import map file " + root + "/maps: Is a directory"},
             {"bad.json", "Configuration error: Failed to load import map from " + root +
                              "/bad.json: Import map error in field 'imports' (value '" + root +
                              "/bad.json'): Invalid import map JSON: invalid type: integer `5`, expected a map at line "
                              "1 column 13"},
         }) {
        config.import_map_files = {file};
        EXPECT_EQ(load_import_maps(config, folder).error().message, message);
    }
    std::filesystem::remove_all(folder);
}
