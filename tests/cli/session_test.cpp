// Runs the sessions below tests/cli/sessions/ in the shell, each in a new folder. A session reads like a terminal's:
//
//     $ quillmere -V
//     quillmere 0.2.0
//     $ quillmere run
//     ! error: ...               a line of standard error
//     [2]                        the exit status, unless it is 0

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace fs = std::filesystem;

namespace {

std::string read(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

/// The text with `mark` in front of each line and a line feed at its end.
std::string lines(std::string text, const std::string& mark) {
    if (!text.empty() && !text.ends_with('\n')) text += '\n';
    std::string result;
    for (std::istringstream input(text); std::getline(input, text);)
        result += (text.empty() && !mark.empty() ? "!" : mark + text) + "\n";
    return result;
}

/// What the terminal shows for one command.
std::string run(const std::string& command, const fs::path& folder) {
    fs::create_directories(folder / "home");
    std::ofstream(folder / "command") << command << "\n";
    const std::string inner = "cd '" + folder.string() + "/home' && bash ../command >../output 2>../errors </dev/null";
    const int status = std::system(inner.c_str());
    std::string result =
        "$ " + command + "\n" + lines(read(folder / "output"), "") + lines(read(folder / "errors"), "! ");
    if (status != 0) result += "[" + std::to_string(WEXITSTATUS(status)) + "]\n";
    const std::string home = folder.string() + "/home";
    for (std::size_t at; (at = result.find(home)) != result.npos;) result.replace(at, home.size(), "~");
    return result;
}

}

TEST(Sessions, go_as_written) {
    const fs::path build = fs::read_symlink("/proc/self/exe").parent_path();
    setenv("PATH", (build.string() + ":" + getenv("PATH")).c_str(), 1);
    for (const char* variable : {"SHELL", "PSModulePath", "CLICOLOR_FORCE"}) unsetenv(variable);
    const fs::path folder = fs::temp_directory_path() / ("quillmere-sessions-" + std::to_string(getpid()));
    for (const auto& file : fs::directory_iterator("tests/cli/sessions")) {
        const std::string session = read(file.path());
        std::string result;
        fs::remove_all(folder);
        for (std::size_t at = 0, end; at < session.size(); at = end) {
            end = std::min(session.find("\n$ ", at), session.size() - 1) + 1;
            const std::string expected = session.substr(at, end - at);
            const std::string got = run(expected.substr(2, expected.find('\n') - 2), folder);
            if (got != expected)
                ADD_FAILURE() << file.path().string() << "\nexpected:\n" << expected << "got:\n" << got;
            result += got;
        }
        if (getenv("ACCEPT_SESSIONS")) std::ofstream(file.path()) << result;  // for whoever has read the differences
    }
    fs::remove_all(folder);
}
