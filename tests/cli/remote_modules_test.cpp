// Programs whose modules come from a server.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "tests/https_server.h"

using namespace quillmere;
namespace fs = std::filesystem;

namespace {

class RemoteModules : public testing::Test {
protected:
    RemoteModules() {
        fs::remove_all(folder);
        fs::create_directories(folder);
    }
    ~RemoteModules() override { fs::remove_all(folder); }

    /// Standard output and the first line of an error's message.
    std::string run(const std::string& program, const std::string& options = "") {
        std::ofstream(folder / "main.ts") << program;
        const std::string output = folder / "output";
        const std::string command = "env no_proxy=localhost SSL_CERT_FILE=" + certificate +
                                    " QUILLMERE_DIR=" + folder.string() + " '" +
                                    fs::canonical("/proc/self/exe").parent_path().string() + "/quillmere' run " +
                                    options + " " + (folder / "main.ts").string() + " 2>&1 | grep -v '^$' > " + output;
        EXPECT_NE(std::system(command.c_str()), -1);
        std::ostringstream text;
        text << std::ifstream(output).rdbuf();
        return text.str();
    }

    const fs::path folder = fs::temp_directory_path() / "quillmere-remote-modules-test";
    const std::string certificate = folder.string() + ".pem";
};

}

TEST_F(RemoteModules, RunAndStayOnDisk) {
    std::string program;
    {
        HttpsServer server(certificate);
        server.responses["/lib/a.js"] = {.body = R"(
            import { b } from "./b.ts?v=1";
            import data from "/data.json";
            export default `${b} ${data.list.length} ${new URL_(import.meta.url).path}`;
            function URL_(text) { this.path = text.replace(/.*:\d+/, ""); })"};
        server.responses["/lib/b.ts?v=1"] = {.body = "export const b: string = 'typed';"};
        server.responses["/data.json"] = {.body = R"({"list": [1, 2]})"};
        program = "import a from '" + server.address() + "/lib/a.js'; console.log(a);";
        EXPECT_EQ(run(program), "typed 2 /lib/a.js\n");
        EXPECT_EQ(
            run("await import('" + server.address() + "/none.js').catch(e => console.log(e.message.slice(0, 17)))"),
            "Module not found:\n");
        server.responses["/data.json"] = {.body = R"({"list": [1, 2, 3]})"};
        EXPECT_EQ(run(program, "--reload"), "typed 3 /lib/a.js\n");
    }
    EXPECT_EQ(run(program), "typed 3 /lib/a.js\n");  // nobody answers any more
}

TEST_F(RemoteModules, FormGraphs) {
    HttpsServer server(certificate);
    server.responses["/cycle/a.js"] = {.body = R"(
        import { b, late } from "./b.js";
        export const a = "a" + b;
        export const again = late();)"};
    server.responses["/cycle/b.js"] = {.body = R"(
        import { a } from "./a.js";
        export const b = await "b", late = () => a;)"};
    server.responses["/throws.js"] = {.body = "console.log('once'); await null; throw new Error('late');"};
    server.responses["/needs.js"] = {.body = "import './throws.js'; console.log('never');"};
    server.responses["/pinned.js"] = {.body = "abc"};
    server.responses["/changed.js"] = {.body = "abd"};
    const std::string pin = R"(": "sha256-ungWv48Bz+pBQUDeXa4iI7ADYaOWF3qctBD/YfIAFa0=")";
    const std::string address = server.address();
    std::ofstream(folder / "quillmere.json")
        << R"({"imports": {"far/": ")" << address << R"(/"}, "integrity": {")" << address << "/pinned.js" << pin
        << R"(, ")" << address << "/changed.js" << pin << "}}";
    EXPECT_EQ(run(R"(
        import { a, again } from "far/cycle/a.js";
        console.log(a, again);
        const tell = error => (console.log(error.message.replace(/https\S*\//, "")), error);
        const errors = [];
        for (const name of ["throws", "needs", "throws"]) errors.push(await import(`far/${name}.js`).catch(tell));
        console.log(errors[0] === errors[1], errors[0] === errors[2]);
        await import("far/pinned.js").catch(tell);
        await import("far/changed.js").catch(tell);)"),
              "ab ab\nonce\nlate\nlate\nlate\ntrue true\nCannot access undeclared variable 'abc'.\n"
              "The integrity of module changed.js is not sha256-ungWv48Bz+pBQUDeXa4iI7ADYaOWF3qctBD/YfIAFa0=\n");
}
