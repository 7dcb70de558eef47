// What the Cache API keeps in its file: other programs may have written it.

#include "extensions/cache_storage/records.h"

#include <gtest/gtest.h>

#include "extensions/profile.h"
#include "io/files.h"
#include "io/sqlite.h"
#include "runtime/runtime.h"

using namespace quillmere;

namespace {

void run(const std::string& script) {
    const auto runtime = Runtime::create({.extensions = reference_profile()}).value();
    const auto result = runtime->run_file("cache.js", "const ops = __quillmere__;" + script);
    EXPECT_TRUE(result) << result.error().message;
}

}

TEST(Cache, reads_and_writes_records_as_other_programs_do) {
    run("for (const name of ops.cacheStorage_keys()) ops.cacheStorage_delete(name);"
        "ops.cacheStorage_open('test'); ops.cache_put('test', 'abc')");
    auto database = sqlite::Connection::open(*private_folder("quillmere_cache_storage") / "cache_storage.db");
    ASSERT_TRUE(database);
    const auto texts =
        database->texts("SELECT request_key || ' ' || request_data || ' ' || response_data FROM cache_entries", {});
    ASSERT_EQ(texts->size(), 1u);
    EXPECT_EQ(
        texts->front(),
        R"(GET:abc:a1e9a67a3208fe4 {"url":"abc","method":"GET","headers":{}} )"
        R"({"status":200,"status_text":"OK","headers":{},"body":[99,97,99,104,101,100,32,100,97,116,97],"url":"abc"})");
    const cached::Response bytes{.status = {200}, .body = {std::string("\0\x09\x0A\x63\x64\xFF", 6)}};
    EXPECT_NE(cached::to_json_text(bytes).find("[0,9,10,99,100,255]"), std::string::npos);

    const std::pair<std::string_view, bool> responses[] = {
        {R"({"url":"","body":[],"headers":{"a":"b"},"other":[{}],"status_text":"","status":65535} )", true},
        {R"([200,"OK",{},[0,255],""])", true},
        {R"({"status":200,"status_text":"OK","headers":{},"body":[]})", false},
        {R"([200,"OK",{},[256],""])", false},
        {R"([65536,"OK",{},[],""])", false},
        {R"([200,"OK",{"a":1},[],""])", false},
        {R"([200,"OK",{},[],""]])", false},
    };
    for (const auto& [response, reads] : responses) {
        EXPECT_TRUE(database->query("UPDATE cache_entries SET response_data = ?", {response}));
        run(std::string("if (ops.cache_match('test', 'abc') !== ") + (reads ? "true" : "undefined") +
            ") throw 'differs'");
        if (testing::Test::HasFailure()) FAIL() << response;
    }
}
