// DatabaseSync and StatementSync. The native side keeps databases and statements by number, and answers rows as objects.

import { NativeParts } from "quillmere:internal/kit";

const { ops, sqliteAll, sqliteGet, sqliteRun } = import.meta.native;

const forgotten = new NativeParts(id => ops.sqlite_statement_sync_finalize(id));

class DatabaseSync {
    #dbId;

    constructor(filename, options) { this.#dbId = ops.sqlite_database_sync_constructor(filename, options); }

    applyChangeset(changeset, options) {
        throw new Error("applyChangeset is not yet implemented - requires session extension support");
    }
    close() { ops.sqlite_database_sync_close(this.#dbId); }
    createSession(options) {
        throw new Error("createSession is not yet implemented - requires session extension support");
    }
    enableLoadExtension(enabled) { ops.sqlite_database_sync_enable_load_extension(this.#dbId, enabled); }
    exec(sql) { ops.sqlite_database_sync_exec(this.#dbId, sql); }
    function(name, fn, options) { ops.sqlite_database_sync_function(this.#dbId, name, fn, options); }
    loadExtension(path, entryPoint) { ops.sqlite_database_sync_load_extension(this.#dbId, path, entryPoint); }
    open(filename, options) { ops.sqlite_database_sync_open(this.#dbId, filename, options); }
    prepare(sql) {
        const id = ops.sqlite_database_sync_prepare(this.#dbId, sql), statement = new StatementSync(id, this.#dbId);
        forgotten.register(statement, id);
        return statement;
    }
}

class StatementSync {
    #stmtId;
    #dbId;

    constructor(stmtId, dbId) {
        this.#stmtId = stmtId;
        this.#dbId = dbId;
    }

    all(...params) { return sqliteAll(this.#dbId, this.#stmtId, params); }
    get expandedSQL() { return ops.sqlite_statement_sync_expanded_sql(this.#stmtId); }
    get(...params) { return sqliteGet(this.#dbId, this.#stmtId, params); }
    /// Hands out the texts of the rows, which are all read at the first step.
    *iterate(...params) { yield* ops.sqlite_statement_sync_iterate(this.#dbId, this.#stmtId, ...params); }
    run(...params) { return sqliteRun(this.#dbId, this.#stmtId, params); }
    setAllowBareNamedParameters(allowBare) {
        ops.sqlite_statement_sync_set_allow_bare_named_parameters(this.#stmtId, allowBare);
        return this;
    }
    setReadBigInts(readBigInts) {
        ops.sqlite_statement_sync_set_read_bigints(this.#stmtId, readBigInts);
        return this;
    }
    get sourceSQL() { return ops.sqlite_statement_sync_source_sql(this.#stmtId); }
    finalize() { ops.sqlite_statement_sync_finalize(this.#stmtId); }
}

export { DatabaseSync, StatementSync, DatabaseSync as Database };
export const sqlite = {
    DatabaseSync,
    StatementSync,
    constants: {
        SQLITE_CHANGESET_ABORT: 2,
        SQLITE_CHANGESET_CONFLICT: 3,
        SQLITE_CHANGESET_DATA: 4,
        SQLITE_CHANGESET_FOREIGN_KEY: 5,
        SQLITE_CHANGESET_NOTFOUND: 1,
        SQLITE_CHANGESET_OMIT: 0,
        SQLITE_CHANGESET_REPLACE: 1,
    },
    Database: DatabaseSync,
};
