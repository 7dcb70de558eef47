// quor-parse [--module] [--typescript] [--jsx] [--strict] [--scopes] [--js] [--time] FILE...
//
// Parses files and prints what is wrong with them. `--scopes` lists the scopes with their names, `--js` prints the
// JavaScript that TypeScript and JSX have become, `--time` the speed.

#include <malloc.h>

#include <algorithm>
#include <cstdio>
#include <ctime>

#include "engine/syntax/printer.h"
#include "engine/syntax/scope_listing.h"
#include "io/files.h"
#include "support/utf.h"

namespace {

using namespace quor::syntax;

struct Line {
    std::size_t number, column;
};

Line line_of(std::string_view text, std::size_t offset) {
    const std::string_view before = text.substr(0, offset);
    const std::size_t newline = before.rfind('\n');
    return {1 + static_cast<std::size_t>(std::count(before.begin(), before.end(), '\n')),
            offset - (newline == before.npos ? 0 : newline + 1) + 1};
}

void time(const std::string& text, const ParseOptions& options, const char* file) {
    // Freed memory stays in the process: the rounds measure the parser, not how the kernel hands out pages.
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_MMAP_THRESHOLD, 32 << 20);  // the most that is possible
    parse(text, options);
    const std::clock_t start = std::clock();  // processor time: other programs do not disturb it
    double seconds = 0;
    int rounds = 0;
    for (; seconds < 0.5; ++rounds) {
        parse(text, options);
        seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    }
    std::printf("%s: %.1f MB/s\n", file, static_cast<double>(text.size()) * rounds / seconds / 1e6);
}

}

int main(int count, char** arguments) {
    ParseOptions options;
    bool timed = false, failed = false, scopes = false, javascript = false;
    for (int i = 1; i < count; ++i) {
        const std::string_view argument = arguments[i];
        if (argument == "--module")
            options.goal = Goal::Module;
        else if (argument == "--typescript")
            options.typescript = true;
        else if (argument == "--jsx")
            options.jsx = true, options.jsx_import_source = "react";
        else if (argument == "--strict")
            options.strict = true;
        else if (argument == "--scopes")
            scopes = true;
        else if (argument == "--js")
            javascript = true;
        else if (argument == "--time")
            timed = true;
        else {
            const std::string text = quillmere::utf::to_valid_utf8(quillmere::read_file(arguments[i]).value_or(""));
            const auto source = parse(text, options);
            for (const Diagnostic& diagnostic : source->diagnostics) {
                const Line line = line_of(source->text, diagnostic.spans.front().span.start);
                std::printf("%s:%zu:%zu: %s\n", arguments[i], line.number, line.column, diagnostic.message.c_str());
                failed = true;
            }
            if (scopes && source->diagnostics.empty()) std::puts(list_scopes(*source).c_str());
            if (javascript && source->diagnostics.empty()) std::fputs(print(*source).c_str(), stdout);
            if (timed) time(text, options, arguments[i]);
        }
    }
    return failed;
}
