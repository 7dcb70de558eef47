#pragma once

// Databases: those that scripts name, and the stores that the program keeps for them.

#include <cstddef>
#include <cstdint>
#include <expected>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

namespace quillmere::sqlite {

/// NULL, INTEGER, REAL, TEXT or BLOB. Texts may hold any bytes.
using Field = std::variant<std::monostate, std::int64_t, double, std::string_view, std::span<const std::byte>>;

/// The error is SQLite's message.
template <class T = void>
using Result = std::expected<T, std::string>;

struct Close {
    void operator()(sqlite3* connection) const;
};
/// A compiled statement is finalized, or only made ready for its next use when it is a kept one.
struct EndStatement {
    std::shared_ptr<sqlite3_stmt> kept;
    void operator()(sqlite3_stmt* statement) const;
};
using StatementHandle = std::unique_ptr<sqlite3_stmt, EndStatement>;

/// The compiled statements that a connection keeps, the one used last in front. close_all() finds them.
struct KeptStatements {
    struct Kept {
        std::string sql;
        std::shared_ptr<sqlite3_stmt> handle;  // shared with the run that uses it
        std::size_t bytes;
    };
    std::list<Kept> list;
    std::size_t bytes = 0;
    std::unordered_map<std::string_view, std::list<Kept>::iterator> by_text;

    KeptStatements();
    ~KeptStatements();
};

/// One run of a statement. It must end before its connection.
class Statement {
public:
    explicit Statement(StatementHandle handle) : handle_(std::move(handle)) {}

    std::size_t parameter_count() const;
    /// Gives the parameter at an index that counts from 0 its value. Texts and bytes are copied, unless the value
    /// `outlives` the statement.
    Result<> bind(std::size_t index, const Field& value, bool outlives = false);

    /// Moves to the next row; false: there is none.
    Result<bool> step();
    /// Ends the run behind a row, also when more would follow. A change goes on to its end: only there it is complete
    /// and kept, which may fail.
    Result<> end();
    /// Columns and their names are those of the current row: a changed schema may change them up to the first one.
    std::size_t column_count() const;
    std::string_view column_name(std::size_t column) const;
    /// Good until the next step.
    Field operator[](std::size_t column) const;

private:
    StatementHandle handle_;
};

enum class Access { ReadOnly, Write };

/// For one thread at a time. Whoever finds the database locked waits for up to five seconds.
class Connection {
public:
    /// Opens a file, made when it is missing, or what else SQLite knows by a name: ":memory:", "file:..." with options.
    static Result<Connection> open(const std::string& name, Access access = Access::Write);

    /// Statements that run long ask now and then whether to give up.
    void give_up_when(int (*is_over)(void*), void* context);

    /// The one statement of a text, ready to bind. Those used last stay compiled, as many as 16 MB hold.
    Result<Statement> prepare(std::string_view sql);
    /// Runs all statements of a text. When one fails, those behind it don't run.
    Result<> execute(const std::string& batch);
    /// Runs one statement with these values and hands each row to `take_row(const Statement&)`. False: it failed.
    bool query(std::string_view sql, std::initializer_list<Field> values, auto&& take_row) {
        auto statement = prepare(sql);
        if (!statement) return false;
        for (std::size_t index = 0; const Field& value : values) {
            if (!statement->bind(index++, value, true)) return false;
        }
        while (true) {
            const Result<bool> row = statement->step();
            if (!row || !*row) return row.has_value();
            take_row(*statement);
        }
    }
    bool query(std::string_view sql, std::initializer_list<Field> values) {
        return query(sql, values, [](const Statement&) {});
    }
    /// The first column of all rows. None: the statement failed, or a row holds something else than a text there.
    std::optional<std::vector<std::string>> texts(std::string_view sql, std::initializer_list<Field> values);

    /// The rows that the last INSERT, UPDATE or DELETE changed.
    std::int64_t changes() const;
    std::int64_t last_insert_rowid() const;

    /// Whether the last failure came from somebody else's lock.
    bool is_busy() const;

    /// Also allows the SQL function load_extension(), which is refused until then.
    bool allow_extensions(bool allowed);
    /// Without an entry point SQLite looks for the usual ones.
    bool load_extension(const std::string& path, const std::optional<std::string>& entry_point);

private:
    explicit Connection(sqlite3* handle) : handle_(handle) {}

    std::unique_ptr<sqlite3, Close> handle_;
    std::unique_ptr<KeptStatements> kept_ = std::make_unique<KeptStatements>();
};

/// A database that the program itself keeps. It is opened when it is first needed; when that fails, the next need tries
/// again. Several processes may use it at once.
class Store {
public:
    /// The file lies in a private_folder(). Without a folder it is a name as Connection::open takes it.
    Store(std::string folder, std::string file, std::string schema)
        : folder_(std::move(folder)), file_(std::move(file)), schema_(std::move(schema)) {}

    /// Null: it can't be opened.
    Connection* open();
    /// As those of a Connection. They fail, too, when there is none.
    bool query(std::string_view sql, std::initializer_list<Field> values, auto&&... take_row) {
        Connection* const connection = open();
        return connection && connection->query(sql, values, take_row...);
    }
    std::optional<std::vector<std::string>> texts(std::string_view sql, std::initializer_list<Field> values = {}) {
        Connection* const connection = open();
        return connection ? connection->texts(sql, values) : std::nullopt;
    }

private:
    std::string folder_, file_, schema_;
    std::optional<Connection> connection_;
};

/// Closes all databases of this thread, since the process ends: what their logs hold goes into the files.
void close_all();

}
