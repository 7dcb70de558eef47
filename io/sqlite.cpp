#include "io/sqlite.h"

#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "io/files.h"

namespace quillmere::sqlite {

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds patience = 5s;

thread_local std::vector<sqlite3*> open_connections;
thread_local std::vector<KeptStatements*> kept_statements;
constinit thread_local bool has_opened = false;  // who first touches these lists needs memory

/// What went wrong last, and where in the text if SQLite knows. It has read the part that begins at `start`.
std::string last_error(sqlite3* connection, std::string_view text, std::size_t start = 0) {
    std::string message = sqlite3_errmsg(connection);
    const int offset = sqlite3_error_offset(connection);
    if (sqlite3_extended_errcode(connection) != SQLITE_ERROR || offset < 0) return message;
    return message.append(" in ").append(text).append(" at offset ") + std::to_string(start + offset);
}

/// The first statement of `rest`, the end of a text, which moves behind it; none: nothing but white space and comments
/// was left.
Result<StatementHandle> compile(sqlite3* connection, const std::string& text, std::string_view& rest) {
    const char* behind = rest.data();
    sqlite3_stmt* compiled = nullptr;
    // It reads up to the NUL. With a size it would first copy all of `rest`, for each statement of a long text.
    const int status = sqlite3_prepare_v3(connection, rest.data(), -1, 0, &compiled, &behind);
    if (status != SQLITE_OK)
        return std::unexpected(last_error(connection, text, static_cast<std::size_t>(rest.data() - text.data())));
    rest.remove_prefix(static_cast<std::size_t>(behind - rest.data()));
    return StatementHandle(compiled);
}

/// Whether a compiled statement does the same at each run. A PRAGMA does not: it reads and changes settings while it is
/// compiled.
bool is_repeatable(std::string_view sql) {
    constexpr std::string_view words[] = {"SELECT", "INSERT", "UPDATE", "DELETE", "REPLACE", "WITH", "VALUES"};
    sql.remove_prefix(std::min(sql.find_first_not_of(" \t\r\n"), sql.size()));
    return std::ranges::any_of(words, [&](std::string_view word) {
        return sql.size() > word.size() &&
               sqlite3_strnicmp(sql.data(), word.data(), static_cast<int>(word.size())) == 0;
    });
}

}

void Close::operator()(sqlite3* connection) const {
    std::erase(open_connections, connection);
    sqlite3_close_v2(connection);
}

KeptStatements::KeptStatements() {
    kept_statements.push_back(this);
    has_opened = true;
}
KeptStatements::~KeptStatements() { std::erase(kept_statements, this); }

void close_all() {
    if (!has_opened) return;
    // Only ours: virtual tables have statements, too, and finalize them themselves.
    for (KeptStatements* const kept : kept_statements) kept->list.clear();
    for (sqlite3* const connection : open_connections) sqlite3_close_v2(connection);
    open_connections.clear();
}

void EndStatement::operator()(sqlite3_stmt* statement) const {
    if (!kept) return (void)sqlite3_finalize(statement);
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
}

// --- Statements

std::size_t Statement::parameter_count() const {
    return static_cast<std::size_t>(sqlite3_bind_parameter_count(handle_.get()));
}

Result<> Statement::bind(std::size_t index, const Field& value, bool outlives) {
    const int place = static_cast<int>(index) + 1;
    struct Binder {
        sqlite3_stmt* statement;
        int place;
        sqlite3_destructor_type keeping;
        int operator()(std::monostate) const { return sqlite3_bind_null(statement, place); }
        int operator()(std::int64_t number) const { return sqlite3_bind_int64(statement, place, number); }
        int operator()(double number) const { return sqlite3_bind_double(statement, place, number); }
        int operator()(std::string_view text) const {
            // A null pointer would bind NULL.
            return sqlite3_bind_text64(statement, place, text.empty() ? "" : text.data(), text.size(), keeping,
                                       SQLITE_UTF8);
        }
        int operator()(std::span<const std::byte> bytes) const {
            if (bytes.empty()) return sqlite3_bind_zeroblob(statement, place, 0);
            return sqlite3_bind_blob64(statement, place, bytes.data(), bytes.size(), keeping);
        }
    };
    const Binder binder{handle_.get(), place, outlives ? SQLITE_STATIC : SQLITE_TRANSIENT};
    if (std::visit(binder, value) == SQLITE_OK) return {};
    return std::unexpected(sqlite3_errmsg(sqlite3_db_handle(handle_.get())));
}

Result<bool> Statement::step() {
    const int status = sqlite3_step(handle_.get());
    if (status == SQLITE_ROW || status == SQLITE_DONE) return status == SQLITE_ROW;
    // After a change of the schema SQLite compiles it anew, which may have failed.
    return std::unexpected(last_error(sqlite3_db_handle(handle_.get()), sqlite3_sql(handle_.get())));
}

Result<> Statement::end() {
    if (sqlite3_stmt_readonly(handle_.get())) return {};
    Result<bool> more = step();
    while (more && *more) more = step();
    if (!more) return std::unexpected(more.error());
    return {};
}

std::size_t Statement::column_count() const { return static_cast<std::size_t>(sqlite3_column_count(handle_.get())); }

std::string_view Statement::column_name(std::size_t column) const {
    const char* const name = sqlite3_column_name(handle_.get(), static_cast<int>(column));
    return name ? name : "";  // null: out of memory
}

Field Statement::operator[](std::size_t index) const {
    sqlite3_stmt* const statement = handle_.get();
    const int column = static_cast<int>(index);
    // The size is asked for behind the data, as SQLite wants it.
    const auto size = [&] { return static_cast<std::size_t>(sqlite3_column_bytes(statement, column)); };
    switch (sqlite3_column_type(statement, column)) {
        case SQLITE_INTEGER: return sqlite3_column_int64(statement, column);
        case SQLITE_FLOAT: return sqlite3_column_double(statement, column);
        case SQLITE_TEXT: {
            const auto* const text = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
            return std::string_view(text, text ? size() : 0);
        }
        case SQLITE_BLOB: {
            const auto* const bytes = static_cast<const std::byte*>(sqlite3_column_blob(statement, column));
            return std::span(bytes, bytes ? size() : 0);
        }
        default: return std::monostate();
    }
}

// --- Connections

Result<Connection> Connection::open(const std::string& name, Access access) {
    // Without the count of all memory in use, threads share no lock.
    [[maybe_unused]] static const int configured = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    if (name.contains('\0')) return std::unexpected("The name of a file holds no NUL");
    const int flags = access == Access::ReadOnly ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;
    sqlite3* opened = nullptr;
    const int status =
        sqlite3_open_v2(name.c_str(), &opened, flags | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE, nullptr);
    Connection connection(opened);
    if (status != SQLITE_OK) return std::unexpected(sqlite3_errmsg(opened));
    open_connections.push_back(opened);
    sqlite3_busy_timeout(opened, static_cast<int>(patience.count()));
    sqlite3_db_config(opened, SQLITE_DBCONFIG_ENABLE_FKEY, 1, nullptr);
    return connection;
}

void Connection::give_up_when(int (*is_over)(void*), void* context) {
    constexpr int steps_between = 100'000;
    sqlite3_progress_handler(handle_.get(), steps_between, is_over, context);
}

Result<Statement> Connection::prepare(std::string_view sql) {
    auto& [list, bytes, by_text] = *kept_;
    // SQLite compiles a kept statement anew when a database changes that it uses. Another one may get a table of that
    // name, which the text would mean from then on.
    const bool is_alone = !sqlite3_db_name(handle_.get(), 2);  // behind "main" and "temp"
    const auto lend = [&] {
        const auto& kept = list.front().handle;
        return Statement(StatementHandle(kept.get(), EndStatement{kept}));
    };
    const auto known = by_text.find(sql);
    if (is_alone && known != by_text.end() && known->second->handle.use_count() == 1) {
        list.splice(list.begin(), list, known->second);
        return lend();
    }
    // SQLite would ignore what stands behind it.
    if (sql.contains('\0')) return std::unexpected("The statement text holds a NUL character");
    std::string text(sql);
    std::string_view rest = text;
    auto handle = compile(handle_.get(), text, rest);
    if (!handle) return std::unexpected(handle.error());
    if (!*handle) return std::unexpected("The statement text is empty");
    const auto second = compile(handle_.get(), text, rest);
    if (!second) return std::unexpected(second.error());
    if (*second) return std::unexpected("Multiple statements provided");
    if (!is_alone || known != by_text.end() || !is_repeatable(sql)) return Statement(*std::move(handle));
    const auto size =
        text.size() + static_cast<std::size_t>(sqlite3_stmt_status(handle->get(), SQLITE_STMTSTATUS_MEMUSED, false));
    list.push_front({std::move(text), *std::move(handle), size});
    by_text.emplace(list.front().sql, list.begin());
    for (bytes += size; bytes > 16'000'000 && list.size() > 1; list.pop_back()) {
        by_text.erase(list.back().sql);
        bytes -= list.back().bytes;
    }
    return lend();
}

std::optional<std::vector<std::string>> Connection::texts(std::string_view sql, std::initializer_list<Field> values) {
    std::vector<std::string> texts;
    bool good = true;
    good &= query(sql, values, [&](const Statement& row) {
        const Field field = row[0];
        const auto* const text = std::get_if<std::string_view>(&field);
        good &= text != nullptr;
        texts.emplace_back(text ? *text : "");
    });
    return good ? std::optional(std::move(texts)) : std::nullopt;
}

Result<> Connection::execute(const std::string& batch) {
    if (batch.contains('\0')) return std::unexpected("The text holds a NUL character");
    const auto failed = [&] { return std::unexpected(sqlite3_errmsg(handle_.get())); };
    for (std::string_view rest = batch;;) {
        Result<StatementHandle> compiled = compile(handle_.get(), batch, rest);
        if (!compiled) return failed();
        if (!*compiled) return {};
        Statement statement(*std::move(compiled));
        const Result<bool> has_row = statement.step();
        if (!has_row || (*has_row && !statement.end())) return failed();
    }
}

std::int64_t Connection::changes() const { return sqlite3_changes64(handle_.get()); }
std::int64_t Connection::last_insert_rowid() const { return sqlite3_last_insert_rowid(handle_.get()); }

bool Connection::is_busy() const { return (sqlite3_errcode(handle_.get()) & 0xFF) == SQLITE_BUSY; }

bool Connection::allow_extensions(bool allowed) {
    return sqlite3_enable_load_extension(handle_.get(), allowed) == SQLITE_OK;
}
bool Connection::load_extension(const std::string& path, const std::optional<std::string>& entry_point) {
    if (path.contains('\0') || (entry_point && entry_point->contains('\0'))) return false;
    return sqlite3_load_extension(handle_.get(), path.c_str(), entry_point ? entry_point->c_str() : nullptr, nullptr) ==
           SQLITE_OK;
}

// --- Stores

Connection* Store::open() {
    if (connection_) return &*connection_;
    std::filesystem::path place = file_;
    if (!folder_.empty()) {
        const auto folder = private_folder(folder_);
        if (!folder) return nullptr;
        place = *folder / file_;
    }
    auto opened = Connection::open(place);
    const std::string batch =
        "PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL; PRAGMA temp_store=memory; PRAGMA page_size=4096;"
        "PRAGMA optimize;" +
        schema_;
    // SQLite doesn't wait where somebody else is turning the write-ahead log on, or closes the last connection.
    for (const auto end = std::chrono::steady_clock::now() + patience; opened; std::this_thread::sleep_for(1ms)) {
        if (opened->execute(batch)) return &connection_.emplace(*std::move(opened));
        if (!opened->is_busy() || std::chrono::steady_clock::now() > end) break;
    }
    return nullptr;
}

}
