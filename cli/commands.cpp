#include "cli/commands.h"

namespace quillmere {

namespace {

constexpr Argument run_arguments[] = {
    {.id = "verbose", .letter = 'v', .name = "verbose"},
    {.id = "no_strict", .letter = 'n', .name = "no-strict"},  // accepted, but modules are always strict
    {.id = "reload",
     .name = "reload",
     .help = "Download remote (http/https) modules again instead of using the cached copies"},
    {.id = "path", .value_name = "PATH", .help = "The file to run", .required = true},
    {.id = "args",
     .value_name = "ARGS",
     .help = "Additional arguments (ignored by CLI, passed to Quillmere runtime)",
     .rest = true},
};

constexpr Argument repl_arguments[] = {
    {.id = "expose_internals", .name = "expose-internals", .help = "Expose Quor internal APIs for debugging"},
    {.id = "print_internals", .name = "print-internals", .help = "Print internal debugging information"},
    {.id = "disable_gc", .name = "disable-gc", .help = "Disable garbage collection"},
};

constexpr Argument completions_arguments[] = {
    {.id = "shell", .value_name = "SHELL", .help = "The shell to generate completions for", .values = shells},
};

constexpr Argument upgrade_arguments[] = {
    {.id = "force", .letter = 'f', .name = "force", .help = "Force upgrade even if already on latest version"},
    {.id = "version",
     .letter = 'v',
     .name = "version",
     .value_name = "VERSION",
     .help = "Upgrade to a specific version instead of latest"},
    {.id = "dry_run", .name = "dry-run", .help = "Show what would be upgraded without actually upgrading"},
};

constexpr Argument init_arguments[] = {
    {.id = "format",
     .value_name = "FORMAT",
     .help = "Config file format",
     .values = config_formats,
     .default_value = "json"},
    {.id = "format",
     .name = "format",
     .value_name = "FORMAT",
     .help = "Config file format",
     .values = config_formats,
     .default_value = "json"},
    {.id = "output", .letter = 'o', .name = "output", .value_name = "OUTPUT", .help = "Output path for config file"},
    {.id = "force", .letter = 'f', .name = "force", .help = "Force overwrite existing config file"},
};

constexpr Argument show_arguments[] = {
    {.id = "file",
     .letter = 'f',
     .name = "file",
     .value_name = "FILE",
     .help = "Show configuration from specific file"},
};

constexpr Argument validate_arguments[] = {
    {.id = "file", .letter = 'f', .name = "file", .value_name = "FILE", .help = "Config file to validate"},
};

constexpr Command config_commands[] = {
    {.name = "init", .about = "Initialize a new config file", .arguments = init_arguments},
    {.name = "show", .about = "Show current configuration", .arguments = show_arguments},
    {.name = "validate", .about = "Validate configuration file", .arguments = validate_arguments},
};

constexpr Command commands[] = {
    {.name = "run", .about = "Runs a single file", .arguments = run_arguments},
    {.name = "repl", .about = "Start an interactive REPL (Read-Eval-Print Loop)", .arguments = repl_arguments},
    {.name = "completions", .about = "Generate shell completion scripts", .arguments = completions_arguments},
    {.name = "upgrade", .about = "Upgrade Quillmere to the latest version", .arguments = upgrade_arguments},
    {.name = "config", .about = "Configuration file management", .commands = config_commands},
};

}

constexpr Command program{
    .name = "quillmere",
    .about = "Quillmere reference CLI",
    .long_about = "Run JavaScript and TypeScript with a reference profile of Quillmere extensions.",
    .commands = commands,
};

}
