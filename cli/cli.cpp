#include "cli/cli.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "cli/arguments.h"
#include "cli/config.h"
#include "cli/repl.h"
#include "cli/run.h"
#include "cli/upgrade.h"
#include "io/process.h"
#include "io/report.h"
#include "io/terminal.h"

namespace quillmere {

namespace {

using Result = std::expected<void, CoreError>;

CoreError config_error(const std::string& message) { return make_error(ErrorKind::ConfigError, {message}); }

void print(const std::string& text) { std::fwrite(text.data(), 1, text.size(), stdout); }

/// Whether `program FILE` means `program run FILE`: the last component of the path ends like a script.
bool names_script(std::string_view path) {
    while (path.ends_with('/') || path.ends_with("/.")) path.remove_suffix(1);
    path.remove_prefix(path.rfind('/') + 1);
    const std::size_t point = path.rfind('.');
    if (path == ".." || point == path.npos || point == 0) return false;
    for (const std::string_view extension : {".ts", ".js", ".tsx", ".mts", ".jsx", ".mjs"}) {
        if (path.substr(point) == extension) return true;
    }
    return false;
}

std::optional<std::string_view> detect_shell() {
    if (const char* shell = std::getenv("SHELL")) {
        for (const std::string_view name : {"bash", "zsh", "fish"}) {
            if (std::string_view(shell).contains(name)) return name;
        }
    }
    if (std::getenv("PSModulePath")) return "powershell";
    return std::nullopt;
}

Result config_init(const ParsedArguments& arguments) {
    const std::string format = *arguments.text("format");
    const std::string path = arguments.text("output").value_or("quillmere." + format);
    std::error_code error;
    if (!arguments.flag("force") && std::filesystem::exists(path, error)) {
        return std::unexpected(config_error("Config file already exists: " + path + ". Use --force to overwrite."));
    }
    const ConfigFormat kind = format == "json"   ? ConfigFormat::Json
                              : format == "toml" ? ConfigFormat::Toml
                                                 : ConfigFormat::Yaml;
    if (const Result saved = save_config({}, path, kind); !saved) {
        return std::unexpected(config_error("Failed to create config file: " + saved.error().message));
    }
    print("Created default config file: " + path + "\nCreated config file: " + path + "\n");
    return {};
}

std::expected<QuillmereConfig, CoreError> load_named_config(const std::filesystem::path& path) {
    auto config = load_config(path);
    if (!config) config.error() = config_error("Failed to load config: " + config.error().message);
    return config;
}

Result config_show(const ParsedArguments& arguments) {
    const auto file = arguments.text("file");
    const auto config = file ? load_named_config(*file) : find_and_load_config().config;
    if (!config) return std::unexpected(config.error());
    print("Current Quillmere Configuration:\n" + config_to_json(*config) + "\n");
    return {};
}

Result config_validate(const ParsedArguments& arguments) {
    std::optional<std::filesystem::path> path = arguments.text("file");
    if (!path) path = find_config_file();
    if (!path) print("No config file found. Using default configuration.\n");
    const auto config = path ? load_named_config(*path) : QuillmereConfig();
    if (!config) return std::unexpected(config.error());
    if (const Result valid = validate_config(*config, path ? path->parent_path() : ""); !valid) {
        return std::unexpected(config_error("Config validation failed: " + valid.error().message));
    }
    print("Configuration is valid.\n");
    return {};
}

Result print_completions(const ParsedArguments& arguments) {
    const std::optional<std::string> named = arguments.text("shell");
    const std::optional<std::string_view> shell = named ? std::optional<std::string_view>(*named) : detect_shell();
    if (!shell) {
        std::fputs("Error: Could not detect shell. Please specify one of: bash, zsh, fish, powershell\n", stderr);
        end_process(1);
    }
    print(completion_script(*shell));
    return {};
}

Result start_repl(const ReplOptions& options) {
    Result result = run_repl(options, find_and_load_config().config);
    if (result) return result;
    std::vector<std::string> causes = std::move(result.error().causes);
    causes.insert(causes.begin(), result.error().message);
    return std::unexpected(
        make_error(ErrorKind::ReplError, {"REPL failed: " + result.error().message}, std::move(causes)));
}

Result dispatch(const ParsedArguments& arguments) {
    const std::string_view command = arguments.path.back()->name;
    if (command == "run") {
        return run_command({.path = *arguments.text("path"),
                            .arguments = arguments.list("args"),
                            .verbose = arguments.flag("verbose"),
                            .reload = arguments.flag("reload")});
    }
    if (command == "repl") {
        return start_repl({.expose_internals = arguments.flag("expose_internals"),
                           .print_internals = arguments.flag("print_internals"),
                           .disable_gc = arguments.flag("disable_gc")});
    }
    if (command == "upgrade") {
        return run_upgrade({.force = arguments.flag("force"),
                            .dry_run = arguments.flag("dry_run"),
                            .version = arguments.text("version")});
    }
    if (command == "completions") return print_completions(arguments);
    return command == "init"   ? config_init(arguments)
           : command == "show" ? config_show(arguments)
                               : config_validate(arguments);
}

Result run(const std::vector<std::string>& arguments, int& status) {
    if (arguments.empty()) return start_repl({});
    if (names_script(arguments[0]))
        return run_command({.path = arguments[0], .arguments = {arguments.begin() + 1, arguments.end()}});
    const auto parsed = parse_arguments(arguments);
    if (const auto* message = std::get_if<ParserMessage>(&parsed)) {
        std::fputs(message->text.c_str(), message->status == 0 ? stdout : stderr);
        status = message->status;
        return {};
    }
    return dispatch(std::get<ParsedArguments>(parsed));
}

}

int run_cli(const std::vector<std::string>& arguments) {
    int status = 0;
    if (const Result result = run(arguments, status); !result) {
        report_error(result.error());
        return 1;
    }
    return status;
}

}
