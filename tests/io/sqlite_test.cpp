#include "io/sqlite.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "io/files.h"
#include "io/process.h"
#include "tests/without_memory.h"

using namespace quillmere;
using sqlite::Connection;
using sqlite::Field;

namespace {

/// A folder for temporary files of the test's own.
class Stores : public testing::Test {
protected:
    Stores() {
        char name[] = "/tmp/quillmere-test-XXXXXX";
        folder = mkdtemp(name);
        setenv("TMPDIR", folder.c_str(), 1);
    }
    ~Stores() override { std::filesystem::remove_all(folder); }
    std::filesystem::path folder;
};

std::string text_of(const Field& field) {
    const auto* const text = std::get_if<std::string_view>(&field);
    return text ? std::string(*text) : "no text";
}

std::vector<std::string> texts(Connection& connection, std::string_view sql) {
    std::vector<std::string> rows;
    EXPECT_TRUE(connection.query(sql, {}, [&](const sqlite::Statement& row) { rows.push_back(text_of(row[0])); }));
    return rows;
}

}

TEST_F(Stores, open_at_once_in_many_processes) {
    constexpr int processes = 16, items = 20;
    std::vector<pid_t> children;
    for (int number = 0; number < processes; ++number) {
        const pid_t child = fork();
        if (child == 0) {
            sqlite::Store store("store", "items", "CREATE TABLE IF NOT EXISTS data (item)");
            bool good = true;
            for (std::int64_t item = 0; good && item < items; ++item) {
                good = store.query("INSERT INTO data VALUES (?)", {number * items + item});
            }
            _exit(good ? 0 : 1);
        }
        children.push_back(child);
    }
    for (const pid_t child : children) {
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    sqlite::Store store("store", "items", "");
    EXPECT_THAT(store.texts("SELECT count(DISTINCT item) || '' FROM data"),
                testing::Optional(testing::ElementsAre(std::to_string(processes * items))));
}

TEST_F(Stores, are_one_file_again_when_the_process_ends) {
    const pid_t child = fork();
    if (child == 0) {
        sqlite::Store store("store", "items", "CREATE TABLE data (item)");
        end_process(store.query("INSERT INTO data VALUES ('kept')", {}) ? 0 : 1);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "store"), {}), 1);
    auto database = Connection::open(folder / "store" / "items");
    EXPECT_THAT(texts(*database, "SELECT item FROM data"), testing::ElementsAre("kept"));
}

TEST_F(Stores, wait_for_others_who_write) {
    const std::filesystem::path file = *private_folder("store") / "items";
    auto first = Connection::open(file), second = Connection::open(file);
    ASSERT_TRUE(first->execute("CREATE TABLE data (item)"));
    const auto waits = [&](auto&& write) {
        EXPECT_TRUE(first->execute("BEGIN IMMEDIATE"));
        std::thread other([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            EXPECT_TRUE(first->execute("COMMIT"));
        });
        const bool written = write();
        other.join();
        return written;
    };
    EXPECT_TRUE(waits([&] { return second->execute("INSERT INTO data VALUES (1)").has_value(); }));
    sqlite::Store store("store", "items", "");  // turns the write-ahead log on, for which SQLite itself doesn't wait
    EXPECT_TRUE(waits([&] { return store.query("INSERT INTO data VALUES (1)", {}); }));
}

TEST_F(Stores, fail_when_others_have_cut_their_file) {
    sqlite::Store store("store", "items", "CREATE TABLE data (item)");
    ASSERT_TRUE(store.query("INSERT INTO data VALUES (hex(zeroblob(3000000)))", {}));
    ASSERT_TRUE(store.query("PRAGMA wal_checkpoint", {}));
    std::filesystem::resize_file(folder / "store" / "items", 4096);
    EXPECT_FALSE(store.texts("SELECT item FROM data"));
}

TEST_F(Stores, never_lie_where_others_may_write) {
    const std::string own = "store-" + std::to_string(geteuid());
    std::filesystem::create_directory(folder / "elsewhere");
    std::filesystem::create_directory_symlink(folder / "elsewhere", folder / "store");
    EXPECT_EQ(private_folder("store"), folder / own);

    std::filesystem::remove(folder / "store");
    std::filesystem::create_directory(folder / "store");
    std::filesystem::permissions(folder / "store", std::filesystem::perms(0770));
    EXPECT_EQ(private_folder("store"), folder / own);

    // What others could only read is closed to them.
    std::filesystem::permissions(folder / "store", std::filesystem::perms(0755));
    EXPECT_EQ(private_folder("store"), folder / "store");
    EXPECT_EQ(std::filesystem::status(folder / "store").permissions(), std::filesystem::perms(0700));

    if (geteuid() == 0) {
        ASSERT_EQ(chown((folder / "store").c_str(), 65534, 65534), 0);
        EXPECT_EQ(private_folder("store"), folder / own);
        ASSERT_EQ(chown((folder / own).c_str(), 65534, 65534), 0);
        EXPECT_EQ(private_folder("store"), std::nullopt);
    }
}

TEST(Sqlite, keeps_statements_that_follow_the_schema) {
    auto connection = Connection::open(":memory:");
    ASSERT_TRUE(connection);
    const auto all = [&] { return texts(*connection, "SELECT * FROM t"); };
    ASSERT_TRUE(connection->execute("CREATE TABLE t (a); INSERT INTO t VALUES ('one')"));
    EXPECT_THAT(all(), testing::ElementsAre("one"));
    ASSERT_TRUE(connection->execute("DROP TABLE t; CREATE TABLE t (b, c); INSERT INTO t VALUES ('two', 'three')"));
    EXPECT_THAT(all(), testing::ElementsAre("two"));
    EXPECT_TRUE(connection->query("SELECT c FROM t", {}));
    ASSERT_TRUE(connection->execute("ALTER TABLE t DROP COLUMN c"));
    EXPECT_EQ(connection->prepare("SELECT c FROM t")->step().error(),
              "no such column: c in SELECT c FROM t at offset 7");
    // What a PRAGMA says is settled while it is compiled.
    ASSERT_TRUE(connection->execute("PRAGMA cache_size = 5"));
    EXPECT_TRUE(connection->query("PRAGMA cache_size", {}));
    ASSERT_TRUE(connection->execute("PRAGMA cache_size = 7"));
    auto after = connection->prepare("PRAGMA cache_size");
    EXPECT_TRUE(*after->step());
    EXPECT_EQ(std::get<std::int64_t>((*after)[0]), 7);
}

TEST(Sqlite, runs_more_texts_in_turn_than_stay_compiled) {
    auto connection = Connection::open(":memory:");
    for (int run = 0; run < 600; ++run) {
        const std::string text = std::to_string(run % 300) + std::string(100'000, ' ');
        ASSERT_THAT(texts(*connection, "SELECT '" + text + "'"), testing::ElementsAre(text));
    }
}

TEST(Sqlite, takes_one_statement_and_says_where_a_text_is_wrong) {
    auto connection = Connection::open(":memory:");
    const auto error = [&](std::string_view sql) {
        const auto statement = connection->prepare(sql);
        return statement ? "none" : statement.error();
    };
    EXPECT_EQ(error("SELECT 1; -- one"), "none");
    EXPECT_EQ(error("SELECT 1; SELECT 2"), "Multiple statements provided");
    EXPECT_EQ(error(" -- none"), "The statement text is empty");
    EXPECT_EQ(error(std::string_view("SELECT 1\0; DROP", 15)), "The statement text holds a NUL character");
    EXPECT_EQ(error("SELECT x"), "no such column: x in SELECT x at offset 7");
    EXPECT_EQ(error("SELECT 1; SELECT x"), "no such column: x in SELECT 1; SELECT x at offset 17");
}

TEST(Sqlite, runs_statements_within_others) {
    auto connection = Connection::open(":memory:");
    const std::string sql = "VALUES ('a'), ('b')", long_comment = " --" + std::string(17'000'000, ' ');
    std::vector<std::string> found;
    EXPECT_TRUE(connection->query(sql, {}, [&](const sqlite::Statement& row) {
        found.push_back(text_of(row[0]));
        for (const std::string& text : texts(*connection, sql)) found.push_back(text);
        EXPECT_TRUE(connection->query(sql + long_comment, {}));  // takes all of the place for kept statements
    }));
    EXPECT_THAT(found, testing::ElementsAre("a", "a", "b", "b", "a", "b"));
}

#ifndef QUILLMERE_CHECKED  // whose shadow memory takes more than any limit
TEST(Sqlite, needs_no_memory_at_the_end_of_a_process_without_databases) {
    expect_refusal([] {
        sqlite::close_all();
        throw std::bad_alloc();  // only here
    });
}
#endif
