#include "io/process.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "io/descriptor.h"
#include "io/raw_terminal.h"
#include "io/sqlite.h"
#include "io/terminal.h"
#include "support/error.h"

namespace quillmere {

void end_process(int status) {
    if (status == 0 && output_lost) status = 1;
    restore_terminal();
    sqlite::close_all();
    // Not all files: that would wait for a thread that reads one.
    const bool failed = std::ferror(stdout);
    errno = 0;
    if (std::fflush(stdout) != 0 || failed || !has_taken_all(STDOUT_FILENO)) {  // output that is lost is a failure
        end_with_closed_pipe(errno);
        const std::string reason = system_error_text(errno ? errno : EIO);
        std::fprintf(stderr, "error: standard output cannot be written: %s\n", reason.c_str());
        if (status == 0) status = 1;
    }
    _exit(status);
}

namespace environment {

namespace {

// The variables are one array of "name=value", which other threads read at any time. So each change is a single store,
// and what was there before is never freed.
constinit std::mutex writers;

bool is_name(const std::string& name) {
    return !name.empty() && name.find('=') == name.npos && name.find('\0') == name.npos;
}
std::string_view name_of(const char* variable) {
    const std::string_view text = variable;
    return text.substr(0, text.find('=', 1));
}
std::vector<char*> variables() {
    std::vector<char*> all;
    for (char** each = environ; each && *each; ++each) all.push_back(*each);
    return all;
}
void publish(std::vector<char*> variables) {
    variables.push_back(nullptr);
    char** const array = new char*[variables.size()];
    std::ranges::copy(variables, array);
    std::atomic_ref(environ).store(array, std::memory_order_release);
}

}

std::optional<std::string> get(const std::string& name) {
    const char* const value = is_name(name) ? std::getenv(name.c_str()) : nullptr;
    return value ? std::optional<std::string>(value) : std::nullopt;
}

bool set(const std::string& name, const std::string& value) {
    if (!is_name(name) || value.find('\0') != value.npos) return false;
    char* const variable = strdup((name + "=" + value).c_str());
    const std::lock_guard lock(writers);
    std::vector<char*> all = variables();
    const auto place = std::ranges::find(all, name, name_of);
    if (place == all.end()) {
        all.push_back(variable);
        publish(std::move(all));
    } else {
        std::atomic_ref(environ[place - all.begin()]).store(variable, std::memory_order_release);
    }
    return true;
}

bool remove(const std::string& name) {
    if (!is_name(name)) return false;
    const std::lock_guard lock(writers);
    std::vector<char*> all = variables();
    if (std::erase_if(all, [&](const char* variable) { return name_of(variable) == name; })) publish(std::move(all));
    return true;
}

std::vector<std::string> names() {
    const std::lock_guard lock(writers);
    std::vector<std::string> names;
    for (const char* variable : variables()) names.emplace_back(name_of(variable));
    return names;
}

}

}
