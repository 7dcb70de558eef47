#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "cli/replace_program.h"
#include "io/descriptor.h"
#include "support/project.h"
#include "tests/https_server.h"

using namespace quillmere;
using ::testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

const std::string platform(release_asset);

std::string read(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

/// A copy of the program, which each command may replace, and a release service.
class Upgrade : public ::testing::Test {
protected:
    Upgrade() {
        fs::create_directories(folder / "bin");
        fs::copy_file(built, program);
        server.responses["/asset"].body = new_program;
    }
    ~Upgrade() { fs::remove_all(folder); }

    std::string release(const std::string& tag, std::size_t size, const std::string& name = platform) {
        return "{\"body\": {}, \"tag_name\": \"" + tag +
               "\", \"name\": \"\", \"draft\": false, \"prerelease\": true, \"assets\": [{\"name\": \"" + name +
               "\", \"browser_download_url\": \"" + server.address() + "/asset\", \"size\": " + std::to_string(size) +
               "}]}";
    }
    void publish(const std::string& path, const std::string& body) {
        server.responses["/repos/me/quillmere/releases" + path].body = body;
    }

    /// Standard output and standard error; the status stands in front when it is not 0.
    std::string upgrade(const std::string& arguments, const std::string& answer = "",
                        const std::string& variables = "") {
        const std::string command =
            "echo '" + answer + "' | env no_proxy=localhost SSL_CERT_FILE=" + (folder / "ca.pem").string() +
            " QUILLMERE_RELEASE_API=" + server.address() + " QUILLMERE_RELEASE_OWNER=me " + variables + " " +
            program.string() + " upgrade " + arguments + " > " + (folder / "output").string() + " 2>&1";
        const int status = std::system(command.c_str());
        return (status ? "[" + std::to_string(WEXITSTATUS(status)) + "] " : "") + read(folder / "output");
    }
    /// Nothing was replaced, and nothing lies beside the program.
    bool is_untouched() const { return is_old() && is_alone(); }
    bool is_old() const {
        return std::system(("cmp -s " + program.string() + " '" + built.string() + "'").c_str()) == 0;
    }
    bool is_alone() const { return std::distance(fs::directory_iterator(folder / "bin"), {}) == 1; }

    const fs::path built = fs::read_symlink("/proc/self/exe").parent_path() / "quillmere";
    const fs::path folder = fs::temp_directory_path() / ("quillmere-upgrade-" + std::to_string(getpid()));
    const fs::path program = folder / "bin" / "quillmere";
    const std::string new_program = "#!/bin/sh\necho new\n";
    HttpsServer server{(fs::create_directories(folder), (folder / "ca.pem").string())};
};

}

TEST_F(Upgrade, replaces_the_program_after_asking) {
    publish("/latest", release("v9", new_program.size()));
    const std::string start = "Quillmere Upgrade Tool\nCurrent version: 0.2.0\n\nDetected platform: " + platform +
                              "\nLatest available version: v9\nFound asset: " + platform + " (19 bytes)\n";
    EXPECT_EQ(upgrade("--dry-run"), start + "Dry run mode - would upgrade from 0.2.0 to v9\nWould download: " +
                                        server.address() + "/asset\n");
    const std::string question = "Do you want to upgrade from 0.2.0 to v9? [y/N]: ";
    for (const char* answer : {"", "n", "ye"})
        EXPECT_EQ(upgrade("", answer), start + question + "Upgrade cancelled.\n");
    EXPECT_TRUE(is_untouched());
    EXPECT_EQ(server.requests.substr(0, server.requests.find('\n')),
              "GET /repos/me/quillmere/releases/latest quillmere-cli/0.2.0");

    const fs::perms mode = fs::perms::owner_all | fs::perms::group_read;
    fs::permissions(program, mode);
    EXPECT_EQ(upgrade("", " YES "),
              start + question + "Downloading " + platform +
                  "...\nInstalling new version...\n"
                  "Successfully upgraded to version v9!\nRun 'quillmere --version' to verify the new version.\n");
    EXPECT_EQ(read(program), new_program);
    EXPECT_EQ(fs::status(program).permissions(), mode);
    EXPECT_TRUE(is_alone());
}

TEST_F(Upgrade, knows_the_running_version_and_falls_back_to_earlier_releases) {
    publish("/latest", release("0.2.0", 1));
    EXPECT_THAT(upgrade(""),
                HasSubstr("Latest available version: 0.2.0\nYou are already running the latest version!\n"));
    server.responses.erase("/repos/me/quillmere/releases/latest");
    publish("", "[" + release("v1", 1).substr(0, release("v1", 1).find("[{")) + "[]}, " + release("v2", 5) + "]");
    EXPECT_THAT(upgrade("--dry-run"),
                HasSubstr("No stable release found, checking for pre-releases...\nLatest available version: v2\n"));
    publish("", "[]");
    EXPECT_THAT(upgrade(""), HasSubstr("Upgrade failed during select_release: No releases with assets found"));
    publish("/tags/a%2Fb%20c", release("a/b c", 5));
    EXPECT_THAT(upgrade("--dry-run --version 'a/b c'"), HasSubstr("would upgrade from 0.2.0 to a/b c"));
}

TEST_F(Upgrade, leaves_the_program_alone_when_anything_fails) {
    const auto fails = [&](const std::string& message, const std::string& variables = "") {
        EXPECT_THAT(upgrade("--force", "", variables),
                    ::testing::AllOf(::testing::StartsWith("[1] "), HasSubstr("Upgrade failed during " + message)));
        EXPECT_TRUE(is_untouched()) << message;
    };
    const std::size_t size = new_program.size();
    publish("/latest", release("v9", 0));
    fails("download: The asset is empty");
    publish("/latest", release("v9", ~std::size_t{0}));
    fails("download: The asset is too large: 18446744073709551615 bytes");
    publish("/latest", release("v9", size + 1));
    fails("download: The asset was announced with 20 bytes, but 19 bytes arrived");
    publish("/latest", release("v9", size - 1));
    fails("download: The asset was announced with 18 bytes, but more arrived");
    publish("/latest", release("v9", size));
    server.responses["/asset"].announced = size + 5;  // the connection ends too early
    fails("download_read: ");
    server.responses["/asset"] = {.status = 302, .body = "", .location = "http://localhost:1/asset"};
    const std::string in_the_clear = "Protocol \"http\" ";
    fails("download: Failed to download asset: " + in_the_clear);
    server.responses["/asset"] = {.status = 500, .body = "oh"};
    fails("download: Failed to download asset: http status: 500");
    publish("/latest", release("v9", size, "quillmere-other"));
    fails("select_asset: No release asset found for platform: " + platform);
    publish("/latest", "{\"tag_name\": \"v9\"}");
    fails("parse_release: Failed to parse release information: missing field `name` at line 1 column 18");
    publish("/latest", std::string(11 << 20, ' '));
    fails("parse_release: ");
    server.responses["/repos/me/quillmere/releases/latest"] = {.status = 503, .body = ""};
    fails("fetch_release: Failed to fetch release information: http status: 503");
    fails("fetch_release: Failed to fetch release information: ", "SSL_CERT_FILE=/etc/ssl/certs/ca-certificates.crt");
    fails("fetch_release: Failed to fetch release information: " + in_the_clear,
          "QUILLMERE_RELEASE_API=http://localhost:1");
    fails("fetch_release: ", "QUILLMERE_RELEASE_API=");
}

TEST_F(Upgrade, leaves_nothing_half_written) {
    const std::string large(16 << 20, 'x');
    server.responses["/asset"].body = large;
    publish("/latest", release("v9", large.size()));
    EXPECT_THAT(upgrade("--force", "", "bash -c 'ulimit -f 1000; exec \"$@\"' -"),
                HasSubstr("Upgrade failed during write_temp_binary: File too large"));
    EXPECT_TRUE(is_untouched());

    // A signal while the new file lies beside the old one
    std::atomic<bool> ended = false;
    std::thread killer([&] {
        while (is_alone() && !ended) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (!ended) kill(std::stoi(read(folder / "pid")), SIGTERM);
    });
    upgrade("--force", "", "sh -c 'echo $$ > " + (folder / "pid").string() + "; exec \"$@\"' -");
    ended = true;
    killer.join();
    EXPECT_TRUE(is_alone());
    EXPECT_TRUE(is_old() || read(program) == large);

    // One that reaches another thread waits, too, and keeps the old program. The system tells by SIGIO when the new file is
    // made: before anything is written.
    static std::atomic<bool> arrived = false;
    const auto before = std::signal(SIGTERM, [](int) { arrived = true; });
    fs::copy_file(built, program, fs::copy_options::overwrite_existing);
    const Descriptor watched = open_file((folder / "bin").c_str(), O_DIRECTORY);
    std::signal(SIGIO, [](int) { std::thread([] { std::raise(SIGTERM); }).join(); });
    ASSERT_EQ(fcntl(watched.number(), F_NOTIFY, DN_CREATE), 0);
    const auto failure = replace_program(program, "x");
    std::signal(SIGIO, SIG_DFL);
    std::signal(SIGTERM, before);
    EXPECT_TRUE(failure && arrived);
    EXPECT_TRUE(is_untouched());
}
