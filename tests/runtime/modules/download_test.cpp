// Remote modules: what is asked of the server, and what of the disk.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "runtime/modules/loader.h"
#include "tests/https_server.h"

using namespace quillmere;
namespace fs = std::filesystem;

namespace {

class Download : public testing::Test {
protected:
    Download() {
        fs::remove_all(folder);
        setenv("SSL_CERT_FILE", certificate.c_str(), true);
        setenv("QUILLMERE_DIR", folder.c_str(), true);
        server.responses["/a.js"] = {.body = "one"};
        server.responses["/latin1.js"] = {.body = "\xe9"};
        server.responses["/moved.js"] = {.status = 302, .body = "moved", .location = "/a.js"};
        server.responses["/nowhere.js"] = {.status = 302, .body = "text"};
        server.responses["/out.js"] = {.status = 302, .location = "file:///etc/hostname"};
    }
    ~Download() override {
        unsetenv("SSL_CERT_FILE"), unsetenv("QUILLMERE_DIR");
        fs::remove_all(folder), fs::remove(certificate);
    }
    std::string load(const std::string& path, bool reload = false) {
        const auto text = ModuleLoader(reload).load(server.address() + path);
        return text ? *text : text.error().message.substr(0, 17);
    }

    const fs::path folder = fs::temp_directory_path() / "quillmere-download-test";
    const std::string certificate = folder.string() + ".pem";
    HttpsServer server{certificate};
};

}

TEST_F(Download, KeepsTextsOnDisk) {
    EXPECT_EQ(load("/a.js"), "one");
    const fs::directory_iterator kept(folder / "remote");
    EXPECT_EQ(kept->path().filename().string().size(), 64u);
    server.responses["/a.js"] = {.body = "two"};
    EXPECT_EQ(load("/a.js"), "one");
    EXPECT_EQ(load("/a.js", true), "two");
    EXPECT_EQ(load("/a.js"), "two");
    std::ofstream(kept->path()) << "by hand";
    EXPECT_EQ(load("/a.js"), "by hand");
    std::ofstream(kept->path()) << "\xff";
    EXPECT_EQ(load("/a.js"), "two");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder / "remote"), {}), 1);
}

TEST_F(Download, RefusesWhatIsNoModule) {
    EXPECT_EQ(load("/moved.js"), "one");
    EXPECT_EQ(load("/latin1.js"), "\xef\xbf\xbd");
    EXPECT_EQ(load("/missing.js"), "Module not found:");
    EXPECT_EQ(load("/nowhere.js"), "Module not found:");
    EXPECT_EQ(load("/out.js"), "Module not found:");
}
