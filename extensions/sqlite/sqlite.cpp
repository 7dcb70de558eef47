// Databases and statements as scripts have them: by numbers that count through the process, so that no two runtimes
// hand out the same one.

#include <atomic>
#include <cmath>

#include "engine/objects/array.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "extensions/profile.h"
#include "extensions/sqlite/rows.h"
#include "runtime/host_data.h"
#include "runtime/resource_table.h"

namespace quillmere {

namespace {

using DatabaseId = Id<"Database ID must be a number">;
using StatementId = Id<"Statement ID must be a number">;

/// A statement is a text, which is compiled by whatever connection its database's number names when it runs.
struct StatementText {
    std::string sql;
    bool read_bigints = false;  // rows hold every INTEGER as a BigInt
};

using Databases = ResourceTable<sqlite::Connection>;
using Statements = ResourceTable<StatementText>;

template <class T>
std::uint32_t add(ResourceTable<T>& table, T item) {
    static std::atomic<std::uint32_t> next_id = 1;
    std::uint32_t id;
    do { id = next_id++; } while (table.get_mut(id));  // in use, 2^32 others later
    table.put(id, std::move(item));
    return id;
}

/// An error with another one, the reason, as its cause.
quor::Threw fail(Agent& agent, std::string_view message, std::string_view reason) {
    (void)agent.throw_error(reason);
    const Value cause = agent.thrown;  // nothing collects here
    (void)agent.throw_error(message);
    agent.heap.edit(quor::Index<quor::ErrorHeapData>(agent.thrown)).cause = cause;
    return {};
}

/// `readOnly` is the one option with an effect.
ThrowOr<sqlite::Access> read_access(Agent& agent, Value options, Gc gc) {
    if (!options.is_object()) return sqlite::Access::Write;
    const Value read_only = TRY(quor::GetV(agent, options, quor::to_key(agent.heap, "readOnly"), gc));
    return quor::ToBoolean(agent, read_only) ? sqlite::Access::ReadOnly : sqlite::Access::Write;
}

/// exec() refuses numbers that can be no id.
struct PossibleId : U32 {};
ThrowOr<PossibleId> read_possible_id(Agent& agent, Value value, Gc gc) {
    ThrowOr<double> number = quor::ToNumber(agent, value, gc);
    if (number.threw()) return agent.throw_type_error("Database ID must be a number");
    const double id = number.take();
    if (!std::isfinite(id) || id < 0) return agent.throw_type_error("Invalid database ID");
    return PossibleId{static_cast<std::uint32_t>(std::min(id, 4294967295.0))};
}

}

template <>
struct Parameter<sqlite::Access> : ConvertedParameter<sqlite::Access, read_access> {};
template <>
struct Parameter<PossibleId> : ConvertedParameter<PossibleId, read_possible_id> {};

namespace {

// --- Databases

ThrowOr<sqlite::Connection> open(Agent& agent, const GivenText& name, sqlite::Access access) {
    if (!name) return agent.throw_type_error("Filename must be a string");
    auto connection = sqlite::Connection::open(*name, access);
    if (!connection) return fail(agent, "Failed to open database", connection.error());
    // Nothing else ends the statement of a worker that is terminated.
    connection->give_up_when([](void* heap) { return int{static_cast<quor::Heap*>(heap)->is_stopped()}; }, &agent.heap);
    return *std::move(connection);
}

ThrowOr<std::uint32_t> database_constructor(Agent& agent, Databases& databases, GivenText name, sqlite::Access access) {
    return add(databases, TRY(open(agent, name, access)));
}

ThrowOr<void> database_open(Agent& agent, Databases& databases, DatabaseId id, GivenText name, sqlite::Access access) {
    sqlite::Connection connection = TRY(open(agent, name, access));
    if (sqlite::Connection* const known = databases.get_mut(id)) *known = std::move(connection);
    return {};
}

ThrowOr<void> database_exec(Agent& agent, Databases& databases, PossibleId id, GivenText sql) {
    if (!sql) return agent.throw_type_error("SQL must be a string");
    sqlite::Connection* const database = databases.get_mut(id);
    const sqlite::Result<> done = database ? database->execute(*sql) : std::unexpected("The database is closed");
    if (!done) return fail(agent, "Failed to execute SQL", done.error());
    return {};
}

void database_close(Databases& databases, DatabaseId id) { databases.remove(id); }

ThrowOr<void> database_enable_load_extension(Agent& agent, Databases& databases, DatabaseId id, Flag enabled) {
    sqlite::Connection* const database = databases.get_mut(id);
    if (!database || !database->allow_extensions(enabled))
        return agent.throw_error("Failed to enable/disable extension loading");
    return {};
}

ThrowOr<void> database_load_extension(Agent& agent, Databases& databases, DatabaseId id, GivenText path, Value entry) {
    if (!path) return agent.throw_type_error("Extension path must be a string");
    if (!entry.is_nullish() && !entry.is_string())
        return agent.throw_type_error("Entry point must be a string or undefined");
    std::optional<std::string> entry_point;
    if (entry.is_string()) entry_point = quor::to_utf8(agent, quor::String(entry));
    sqlite::Connection* const database = databases.get_mut(id);
    if (!database || !database->load_extension(*path, entry_point))
        return agent.throw_error("Failed to load extension");
    return {};
}

/// SQL can't call functions of scripts: its texts that do so fail.
ThrowOr<void> database_function(Agent& agent, DatabaseId, GivenText name) {
    if (!name) return agent.throw_type_error("Function name must be a string");
    return {};
}

// --- Statements

ThrowOr<std::uint32_t> database_prepare(Agent& agent, Statements& statements, DatabaseId, GivenText sql) {
    if (!sql) return agent.throw_type_error("SQL must be a string");
    return add(statements, StatementText{*std::move(sql)});
}

std::string statement_source_sql(Statements& statements, StatementId id) {
    const StatementText* const statement = statements.get_mut(id);
    return statement ? statement->sql : "";
}
std::string statement_expanded_sql() { return ""; }

/// Values are bound by their places, named parameters too.
void statement_set_allow_bare_named_parameters(StatementId) {}
void statement_set_read_bigints(Statements& statements, StatementId id, Flag flag) {
    if (StatementText* const statement = statements.get_mut(id)) statement->read_bigints = flag;
}
void statement_finalize(Statements& statements, StatementId id) { statements.remove(id); }

// --- Runs. Scripts call them with the numbers of a database and a statement and with the parameters; embedded sources
//     give these as an array of their own, and get objects.

template <class Rows>
std::span<const Value> given_parameters(Agent& agent, Arguments arguments) {
    if constexpr (std::is_same_v<Rows, RowObjects>) return quor::plain_slots(agent, quor::Object(arguments[2]));
    return arguments.from(2).span();
}

template <class Rows>
struct Run {
    Rows rows;
    sqlite::Connection* database = nullptr;      // null: there is no such statement
    std::optional<sqlite::Statement> statement;  // ready for its first step

    ThrowOr<bool> next(Agent& agent) {
        const sqlite::Result<bool> row = statement->step();
        if (!row) return agent.throw_error(row.error());
        return *row;
    }
};

template <class Rows>
ThrowOr<Run<Rows>> start(Agent& agent, Arguments arguments, Gc gc) {
    Parameter<DatabaseId> database_id;
    Parameter<StatementId> statement_id;
    if (!database_id.read(agent, arguments, 0, gc) || !statement_id.read(agent, arguments, 1, gc)) return quor::Threw{};
    const StatementText* const known = storage<Statements>(agent).get_mut(statement_id.value);
    if (!known) return Run<Rows>{Rows(false)};

    // Converting runs script, which may finalize the statement or close the database.
    const auto [sql, read_bigints] = *known;
    quor::ScopedList<> parameters(agent);
    for (const Value value : given_parameters<Rows>(agent, arguments)) parameters.push_back(value);
    for (std::size_t index = 0; index < parameters.size(); ++index) {
        if (!is_storable(parameters[index])) parameters.edit(index) = TRY(quor::ToString(agent, parameters[index], gc));
    }

    Run<Rows> run{Rows(read_bigints), storage<Databases>(agent).get_mut(database_id.value)};
    if (!run.database) return agent.throw_error("Database is closed or does not exist");
    auto statement = run.database->prepare(sql);
    if (!statement) return agent.throw_error(statement.error());
    const std::size_t needed = statement->parameter_count(), got = std::min(parameters.size(), needed + 1);
    if (got != needed) {
        return agent.throw_error("Wrong number of parameters passed to query. Got " + std::to_string(got) +
                                 ", needed " + std::to_string(needed));
    }
    for (std::size_t index = 0; index < needed; ++index) {
        if (const auto bound = bind(agent, *statement, index, parameters[index]); !bound)
            return agent.throw_error(bound.error());
    }
    run.statement = *std::move(statement);
    return run;
}

template <class Rows>
ThrowOr<> run_all(Agent& agent, Value, Arguments arguments, Gc gc) {
    Run<Rows> run = TRY(start<Rows>(agent, arguments, gc));
    std::vector<Value> rows;  // nothing collects here
    while (run.database && TRY(run.next(agent))) rows.push_back(TRY(run.rows.row(agent, *run.statement)));
    return quor::create_array(agent, rows);
}

template <class Rows>
ThrowOr<> run_get(Agent& agent, Value, Arguments arguments, Gc gc) {
    Run<Rows> run = TRY(start<Rows>(agent, arguments, gc));
    if (!run.database || !TRY(run.next(agent))) return quor::undefined;
    const Value row = TRY(run.rows.row(agent, *run.statement));  // nothing collects here
    if (const auto ended = run.statement->end(); !ended) return agent.throw_error(ended.error());
    return row;
}

template <class Rows>
ThrowOr<> run_run(Agent& agent, Value, Arguments arguments, Gc gc) {
    Run<Rows> run = TRY(start<Rows>(agent, arguments, gc));
    if (!run.database) return run.rows.changes(agent, 0, 0);
    if (TRY(run.next(agent))) return agent.throw_error("Execute returned results - did you mean to call query?");
    return run.rows.changes(agent, run.database->changes(), run.database->last_insert_rowid());
}

constexpr Op ops[] = {
    {"sqlite_database_sync_constructor", op<database_constructor>, 2},
    {"sqlite_database_sync_exec", op<database_exec>, 2},
    {"sqlite_database_sync_prepare", op<database_prepare>, 2},
    {"sqlite_database_sync_close", op<database_close>, 1},
    {"sqlite_statement_sync_all", run_all<RowTexts>, 3},
    {"sqlite_statement_sync_get", run_get<RowTexts>, 3},
    {"sqlite_statement_sync_run", run_run<RowTexts>, 3},
    {"sqlite_statement_sync_expanded_sql", op<statement_expanded_sql>, 1},
    {"sqlite_statement_sync_source_sql", op<statement_source_sql>, 1},
    {"sqlite_statement_sync_iterate", run_all<RowTexts>, 3},
    {"sqlite_statement_sync_set_allow_bare_named_parameters", op<statement_set_allow_bare_named_parameters>, 2},
    {"sqlite_statement_sync_set_read_bigints", op<statement_set_read_bigints>, 2},
    {"sqlite_statement_sync_finalize", op<statement_finalize>, 1},
    {"sqlite_database_sync_enable_load_extension", op<database_enable_load_extension>, 2},
    {"sqlite_database_sync_load_extension", op<database_load_extension>, 3},
    {"sqlite_database_sync_function", op<database_function>, 4},
    {"sqlite_database_sync_open", op<database_open>, 3},
};
constexpr Op native_ops[] = {
    {"sqliteAll", run_all<RowObjects>, 3},
    {"sqliteGet", run_get<RowObjects>, 3},
    {"sqliteRun", run_run<RowObjects>, 3},
};

}

extern const ScriptSource sqlite_modules[];

constinit const Extension sqlite_extension{
    .name = "quillmere:sqlite",
    .ops = ops,
    .native_ops = native_ops,
    .modules = sqlite_modules,
};

}
