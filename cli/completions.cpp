// Shell completion. Each script first walks over the words typed so far to find the command they lead to ("quillmere
// config init"), then offers what may follow there: the shells differ only in how they say this.

#include <algorithm>

#include "cli/arguments.h"

namespace quillmere {

namespace {

struct Candidate {
    std::string word, help;
};

/// A command with all that may follow it.
struct Place {
    std::string path;  // the names up to here, with blanks between them
    std::vector<Candidate> candidates;
    bool takes_files;
};

bool takes_file(const Argument& argument) {
    constexpr std::string_view names[] = {"PATH", "FILE", "OUTPUT"};
    return std::ranges::count(names, argument.value_name) > 0;
}

void add_places(const Command& command, const std::string& before, std::vector<Place>& places) {
    // `quillmere FILE` runs a file, too.
    Place place{.path = before + std::string(command.name), .candidates = {}, .takes_files = before.empty()};
    for (const Command& inner : command.commands)
        place.candidates.push_back({std::string(inner.name), std::string(inner.about)});
    if (!command.commands.empty()) place.candidates.push_back({"help", "Print help of a subcommand"});
    for (const Argument& argument : command.arguments) {
        const std::string help(argument.help.empty() ? argument.name : argument.help);
        if (argument.letter) place.candidates.push_back({{'-', argument.letter}, help});
        if (!argument.name.empty()) place.candidates.push_back({"--" + std::string(argument.name), help});
        if (argument.is_positional()) {
            for (const std::string_view value : argument.values) place.candidates.push_back({std::string(value), help});
        }
        place.takes_files |= takes_file(argument);
    }
    place.candidates.push_back({"--help", "Print help"});
    if (before.empty()) place.candidates.push_back({"--version", "Print version"});
    const std::string path = place.path;
    places.push_back(std::move(place));
    for (const Command& inner : command.commands) add_places(inner, path + " ", places);
}

std::string replaced(std::string text, std::string_view from, std::string_view to) {
    for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

/// What a script is made of: `{commands}` and `{candidates}` in its frame are filled with one row for each place, and
/// each row's `{words}` with one word for each candidate.
struct Shell {
    std::string_view name, frame, command_row, place_row, word, files;
    std::string_view quote, escaped_quote;  // within a help text
};

constexpr Shell shell_scripts[] = {
    {.name = "bash",
     .frame = R"(_quillmere() {
    local command=quillmere current="${COMP_WORDS[COMP_CWORD]}" candidates= files= i
    for ((i = 1; i < COMP_CWORD; i++)); do
        case "$command ${COMP_WORDS[i]}" in
{commands}        esac
    done
    case "$command" in
{candidates}    esac
    COMPREPLY=($(compgen -W "$candidates" -- "$current"))
    if [ "$files" ]; then
        local IFS=$'\n'
        compopt -o filenames 2>/dev/null
        COMPREPLY+=($(compgen -f -- "$current")) || true
    fi
}
complete -F _quillmere -o bashdefault -o default quillmere
)",
     .command_row = "            '{path}') command='{path}' ;;\n",
     .place_row = "        '{path}') candidates='{words}'{files} ;;\n",
     .word = "{word} ",
     .files = " files=yes"},
    {.name = "zsh",
     .frame = R"(#compdef quillmere
_quillmere() {
    local command=quillmere word
    local -a candidates
    for word in ${words[2,CURRENT-1]}; do
        case "$command $word" in
{commands}        esac
    done
    case "$command" in
{candidates}    esac
    _describe 'quillmere' candidates
}
if [ "$funcstack[1]" = "_quillmere" ]; then
    _quillmere "$@"
else
    compdef _quillmere quillmere
fi
)",
     .command_row = "            '{path}') command='{path}' ;;\n",
     .place_row = "        '{path}') candidates=({words}){files} ;;\n",
     .word = "'{word}:{help}' ",
     .files = "; _files",
     .quote = "'",
     .escaped_quote = "'\\''"},
    {.name = "fish",
     .frame = R"(function __quillmere_command
    set -l path quillmere
    for word in (commandline -opc)[2..-1]
        switch "$path $word"
{commands}        end
    end
    echo $path
end
complete -c quillmere -f
{candidates})",
     .command_row = "            case '{path}'\n                set path '{path}'\n",
     .place_row = "{words}{files}",
     .word = "complete -c quillmere -n 'test (__quillmere_command) = \"{path}\"' -a '{word}' -d '{help}'\n",
     .files = "complete -c quillmere -n 'test (__quillmere_command) = \"{path}\"' -F\n",
     .quote = "'",
     .escaped_quote = "\\'"},
    {.name = "powershell",
     .frame = R"(Register-ArgumentCompleter -Native -CommandName 'quillmere' -ScriptBlock {
    param($wordToComplete, $commandAst, $cursorPosition)
    $command = 'quillmere'
    foreach ($element in @($commandAst.CommandElements | Select-Object -Skip 1)) {
        if ($element.Extent.EndOffset -ge $cursorPosition) { break }
        switch -CaseSensitive ("$command $element") {
{commands}        }
    }
    $candidates = @(switch ($command) {
{candidates}    })
    $candidates | Where-Object { $_[0] -like "$wordToComplete*" } | ForEach-Object {
        [System.Management.Automation.CompletionResult]::new($_[0], $_[0], 'ParameterValue', $_[1])
    }
}
)",
     .command_row = "            '{path}' { $command = '{path}' }\n",
     .place_row = "        '{path}' { {words}break }\n",
     .word = ",@('{word}', '{help}'); ",
     .quote = "'",
     .escaped_quote = "''"},
    {.name = "elvish",
     .frame = R"(set edit:completion:arg-completer[quillmere] = {|@words|
    var command = quillmere
    var commands = [
{commands}    ]
    for word $words[1..-1] {
        if (has-key $commands $command' '$word) { set command = $command' '$word }
    }
    var candidates = [
{candidates}    ]
    $candidates[$command]
}
)",
     .command_row = "        &'{path}'=$true\n",
     .place_row = "        &'{path}'={ {words}{files}}\n",
     .word = "edit:complex-candidate '{word}' &display='{word}  {help}'; ",
     .files = "edit:complete-filename $words[-1]; ",
     .quote = "'",
     .escaped_quote = "''"},
};

}

std::string completion_script(std::string_view name) {
    const Shell* shell = shell_scripts;
    while (shell->name != name) ++shell;
    std::vector<Place> places;
    add_places(program, "", places);

    std::string commands, candidates;
    for (const Place& place : places) {
        std::string words;
        for (const auto& [word, help] : place.candidates) {
            const std::string quoted = shell->quote.empty() ? help : replaced(help, shell->quote, shell->escaped_quote);
            words += replaced(replaced(std::string(shell->word), "{word}", word), "{help}", quoted);
        }
        std::string row = replaced(std::string(shell->place_row), "{words}", words);
        row = replaced(std::move(row), "{files}", place.takes_files ? shell->files : "");
        candidates += replaced(std::move(row), "{path}", place.path);
        if (place.path != program.name) commands += replaced(std::string(shell->command_row), "{path}", place.path);
    }
    return replaced(replaced(std::string(shell->frame), "{commands}", commands), "{candidates}", candidates);
}

}
