// From specifiers to modules: files, URLs, import maps, digests.

#include <gtest/gtest.h>

#include <fstream>

#include "runtime/modules/import_map.h"
#include "runtime/modules/loader.h"
#include "runtime/modules/resolution.h"

using namespace quillmere;
namespace fs = std::filesystem;

namespace {

class ResolveModule : public testing::Test {
protected:
    ResolveModule() {
        folder = fs::canonical(fs::temp_directory_path()) / "quillmere-modules-test";
        fs::remove_all(folder);
        for (const char* file : {"a.ts", "a.js", "util.js", "lib/index.mjs", "lib/deep.json", "x.min.js"}) {
            fs::create_directories((folder / file).parent_path());
            std::ofstream(folder / file) << "text of " << file;
        }
    }
    ~ResolveModule() override { fs::remove_all(folder); }

    /// The resolved name, with "@" for the test's folder; "-" for a failure.
    std::string resolve(std::string specifier, std::optional<std::string> referrer) {
        const auto place = [&](std::string& text) {
            if (const std::size_t at = text.find('@'); at != text.npos) text.replace(at, 1, folder.string());
        };
        place(specifier);
        if (referrer) place(*referrer);
        std::string answer = resolve_module(specifier, referrer).value_or("-");
        if (const std::size_t at = answer.find(folder.string()); at != answer.npos)
            answer.replace(at, folder.string().size(), "@");
        return answer;
    }

    fs::path folder;
};

}

TEST_F(ResolveModule, FindsFilesAndUrls) {
    const struct {
        std::string specifier, referrer, expected;
    } cases[] = {
        {"./a", "@/main.ts", "@/a.ts"},
        {"./a.js", "@/main.ts", "@/a.js"},
        {"./util.ts", "@/main.ts", "@/util.js"},  // exists with another extension only
        {"../util.js", "@/lib/index.mjs", "@/util.js"},
        {"./lib", "@/main.ts", "@/lib/index.mjs"},
        {"./x.min", "@/main.ts", "-"},  // the extension is replaced, not extended
        {"@/lib/deep.json", "@/main.ts", "@/lib/deep.json"},
        {"file://@/a.js", "@/main.ts", "@/a.js"},
        {"bare", "@/main.ts", "-"},
        {std::string("./a.js\0.png", 11), "@/main.ts", "-"},
        {"quillmere:unknown", "@/main.ts", "-"},
        {"https://host/x/../y.js", "@/main.ts", "https://host/x/../y.js"},
        {"./z.js", "https://host/x/y.js", "https://host/x/z.js"},
        {"lodash", "https://host/x/y.js", "https://host/x/lodash"},
        {"/top.js", "https://host/x/y.js", "https://host/top.js"},
    };
    for (const auto& [specifier, referrer, expected] : cases) {
        EXPECT_EQ(resolve(specifier, referrer), expected) << specifier << " from " << referrer;
    }
}

TEST_F(ResolveModule, LoadsTexts) {
    ModuleLoader loader(false);
    EXPECT_EQ(loader.load(folder / "a.ts").value(), "text of a.ts");
    std::ofstream(folder / "a.ts") << "changed";
    EXPECT_EQ(loader.load(folder / "a.ts").value(), "changed");
    EXPECT_EQ(loader.load(folder / "none.ts").error().message, "Module not found: " + (folder / "none.ts").string());
}

TEST(ImportMap, Resolves) {
    const ImportMap map{
        .imports = {{"lib", "/vendor/lib.ts"},
                    {"a/", "/one/"},
                    {"a/b/", "/two/"},
                    {"/app/old.ts", "/app/new.ts"},
                    {"https://host/x.js", "/local/x.js"}},
        .scopes = {{"/app/", {{"lib", "/app/lib.ts"}}}, {"/app/inner/", {{"lib", "/app/inner/lib.ts"}}}},
        .integrity = {},
    };
    const struct {
        std::string specifier, referrer, expected;
    } cases[] = {
        {"lib", "/main.ts", "/vendor/lib.ts"},
        {"lib/x", "/main.ts", "-"},  // a key without "/" is no prefix
        {"a/c", "/main.ts", "/one/c"},
        {"a/b/c", "/main.ts", "/two/c"},
        {"lib", "/app/main.ts", "/app/lib.ts"},
        {"lib", "/app/inner/main.ts", "/app/inner/lib.ts"},
        {"./old.ts", "/app/main.ts", "/app/new.ts"},
        {"./old.ts", "/other/main.ts", "-"},
        {"HTTPS://HOST/x.js", "/main.ts", "/local/x.js"},
        {"./x.js", "https://host/y.js", "/local/x.js"},
        {"unknown", "/main.ts", "-"},
    };
    for (const auto& [specifier, referrer, expected] : cases) {
        EXPECT_EQ(resolve_with_import_map(map, specifier, referrer).value_or("-"), expected)
            << specifier << " from " << referrer;
    }
}

TEST(Integrity, ComparesDigests) {
    // The digests of "abc" in FIPS 180-4.
    const std::string sha256 = "sha256-ungWv48Bz+pBQUDeXa4iI7ADYaOWF3qctBD/YfIAFa0=";
    const std::string sha384 = "sha384-ywB1P0WjXou1oD1pmsZQBycsMqsO3tFjGotgWkP/W+2AhgcroefMI1i67KE0yCWn";
    EXPECT_TRUE(matches_integrity("abc", sha256));
    EXPECT_FALSE(matches_integrity("abd", sha256));
    EXPECT_TRUE(matches_integrity("abc", "sha256-wrong " + sha384));
    EXPECT_FALSE(matches_integrity("abc", sha256 + " sha384-wrong"));
    EXPECT_FALSE(matches_integrity("abc", "md5-x"));
}
