// DatabaseSync and StatementSync, and the operations below them.
import { check } from "../fixtures/check.js";

const db = new DatabaseSync(":memory:");
const row = (sql, ...params) => db.prepare(sql).get(...params);
const asText = value => JSON.stringify(value, (_, each) =>
    typeof each === "bigint" ? `${each}n` : each instanceof Uint8Array ? `bytes ${each}` : each === Infinity ? "∞" : each);

// What scripts store comes back: value, its type in SQL, what is read.
for (const [value, type, read] of [
    [undefined, "null", null],
    [null, "null", null],
    [true, "integer", 1],
    [-0, "integer", 0],
    [42, "integer", 42],
    [2 ** 53, "integer", 2 ** 53],
    [2 ** 63, "integer", 2 ** 63],
    [2 ** 64, "real", 2 ** 64],
    [1.5, "real", 1.5],
    [NaN, "null", null],
    [-Infinity, "real", -Infinity],
    ["", "text", ""],
    ["a\0ü\u{1f600}", "text", "a\0ü\u{1f600}"],
    ["\ud800", "text", "\ufffd"],
    [-(2n ** 63n), "integer", -(2 ** 63)],
    [2n ** 70n, "text", String(2n ** 70n)],
    [{ toString: () => "made" }, "text", "made"],
    [[1, [2]], "text", "1,2"],
    [new Uint8Array(), "blob", new Uint8Array()],
    [new Uint8Array([0, 1, 2, 3]).subarray(1, 3), "blob", new Uint8Array([1, 2])],
    [new DataView(new Uint8Array([7, 8]).buffer, 1), "blob", new Uint8Array([8])],
    [new Uint16Array([258]).buffer, "blob", new Uint8Array([2, 1])],
]) {
    const found = row("SELECT typeof(?1) AS type, ?1 AS value", value);
    check(() => found.type, type, `type of ${String(value)}`);
    if (type === "blob") check(() => asText(found.value), asText(read));
    else check(() => found.value, read);
}

// A row is an object, whatever its columns are called.
check(() => asText(row(`SELECT 1 AS a, 'x' AS "q""uote", 9e999 AS big, 2 AS a, 3 AS __proto__`)),
    `{"a":2,"q\\"uote":"x","big":"∞","__proto__":3}`);
// Iterated, it is a text.
check(() => String([...db.prepare(`SELECT 1 AS a, 'x' AS "q""uote", 9e999 AS big, 2 AS a, x'00ff' AS bytes, NULL AS none`).iterate()]),
    '{"q\\"uote": "x", "big": inf, "a": 2, "bytes": "[Blob: 2 bytes]", "none": null}');

db.exec("CREATE TABLE items (id INTEGER PRIMARY KEY, name TEXT UNIQUE); -- and nothing else");
const insert = db.prepare("INSERT INTO items (name) VALUES (:name)"), all = db.prepare("SELECT * FROM items;  -- all");
check(() => asText(insert.run("one")), '{"changes":1,"lastInsertRowid":1}');
check(() => asText(insert.all("two")), "[]");
check(() => insert.get("three"), undefined);
check(() => asText(all.all()), '[{"id":1,"name":"one"},{"id":2,"name":"two"},{"id":3,"name":"three"}]');
check(() => asText([...all.iterate()]), asText(['{"id": 1, "name": "one"}', '{"id": 2, "name": "two"}', '{"id": 3, "name": "three"}']));
check(() => asText(db.prepare("UPDATE items SET name = name || '!'").run()), '{"changes":3,"lastInsertRowid":3}');
check(() => db.prepare("CREATE TABLE later (a)").run().changes, 3);

// Whole numbers beyond 2^53 keep their digits as BigInts.
const big = db.prepare("INSERT INTO items VALUES (9007199254740993, 'big')").setReadBigInts(true);
check(() => asText(big.run()), '{"changes":1,"lastInsertRowid":"9007199254740993n"}');
check(() => db.prepare("SELECT max(id) AS id FROM items").setReadBigInts(true).get().id, 9007199254740993n);

const count = () => row("SELECT count(*) AS n FROM items").n;
const before = count();
for (const [operation, message] of [
    [() => new DatabaseSync(5), "TypeError: Filename must be a string"],
    [() => new DatabaseSync("/nowhere/at/all"), "Error: Failed to open database"],
    [() => db.exec(), "TypeError: SQL must be a string"],
    [() => db.exec("SELECT 1; SELECT nix"), "Error: Failed to execute SQL"],
    [() => db.exec("SELECT 1\0"), "Error: Failed to execute SQL"],
    [() => insert.run("one!"), "Error: UNIQUE constraint failed: items.name"],
    [() => insert.run(Symbol()), "TypeError: Cannot turn Symbol into string"],
    [() => insert.run({ toString() { throw new Error("mine"); } }), "Error: mine"],
    [() => insert.run(), "Error: Wrong number of parameters passed to query. Got 0, needed 1"],
    [() => insert.run(1, 2, 3), "Error: Wrong number of parameters passed to query. Got 2, needed 1"],
    [() => all.run(), "Error: Execute returned results - did you mean to call query?"],
    [() => row("SELECT 1; SELECT 2"), "Error: Multiple statements provided"],
    [() => row("SELECT ä, nix"), "Error: no such column: ä in SELECT ä, nix at offset 7"],
    [() => row(" -- nothing"), "Error: The statement text is empty"],
    [() => row("SELECT load_extension('x')"), "Error: not authorized"],
    [() => db.loadExtension("nowhere"), "Error: Failed to load extension"],
    [() => db.loadExtension("nowhere", 5), "TypeError: Entry point must be a string or undefined"],
    [() => db.applyChangeset(), "Error: applyChangeset is not yet implemented - requires session extension support"],
    [() => __quillmere__.sqlite_database_sync_exec(-1, ""), "TypeError: Invalid database ID"],
    [() => __quillmere__.sqlite_database_sync_close(1n), "TypeError: Database ID must be a number"],
    [() => __quillmere__.sqlite_statement_sync_get(1, Symbol()), "TypeError: Statement ID must be a number"],
]) check(operation, message);
check(() => count(), before);
for (const [operation, reason] of [
    [() => db.exec("SELECT 1; SELEC 2"), 'Error: near "SELEC": syntax error'],
    [() => new DatabaseSync("/nowhere/at/all"), "Error: unable to open database file"],
]) {
    try {
        operation();
    } catch ({ cause }) {
        check(() => String(cause), reason);
    }
}

// Foreign keys hold; a statement follows its database to another file; conversions may end what is running.
db.exec("CREATE TABLE parts (item REFERENCES items)");
check(() => db.prepare("INSERT INTO parts VALUES (77)").run(), "Error: FOREIGN KEY constraint failed");
// A change is complete behind its last row: only there some keys are checked.
db.exec("CREATE TABLE wishes (item REFERENCES items DEFERRABLE INITIALLY DEFERRED)");
check(() => row("INSERT INTO wishes VALUES (77) RETURNING item"), "Error: FOREIGN KEY constraint failed");
check(() => db.exec("INSERT INTO wishes VALUES (77) RETURNING item"), "Error: Failed to execute SQL");
db.open(":memory:");
db.exec("PRAGMA auto_vacuum = INCREMENTAL; CREATE TABLE t AS SELECT zeroblob(99999); DROP TABLE t; PRAGMA incremental_vacuum");
check(() => row("PRAGMA freelist_count").freelist_count, 0);
check(() => all.all(), "Error: no such table: items");
const echo = db.prepare("SELECT ? AS x");
check(() => echo.get({ toString: () => (echo.finalize(), "still") }).x, "still");
check(() => asText([echo.all(1), echo.get(1), echo.run(1), echo.sourceSQL, [...echo.iterate(1)]]),
    '[[],null,{"changes":0,"lastInsertRowid":0},"",[]]');
check(() => db.prepare("SELECT ? AS x").get({ toString: () => db.close() }),
    "Error: Database is closed or does not exist");

// A name means the table that it names now, though the same text has run with another one. The virtual table stays open
// until the program ends.
const names = new DatabaseSync(":memory:"), clear = () => names.prepare("DELETE FROM jobs").run().changes;
names.exec("ATTACH ':memory:' AS archive; CREATE TABLE archive.jobs (name)");
check(() => clear(), 0);
names.exec("CREATE TABLE main.jobs (name); INSERT INTO main.jobs VALUES ('new')");
check(() => clear(), 1);
names.exec("CREATE VIRTUAL TABLE words USING fts5(body); INSERT INTO words VALUES ('two words')");

// Statements that scripts have forgotten leave nothing behind: their numbers name nothing any more.
const other = new DatabaseSync("file:shared?mode=memory&cache=shared", { readOnly: false });
other.exec("CREATE TABLE t (a)");
check(() => other.prepare("SELECT * FROM t").all().length, 0);
check(() => globalThis.sqlite.Database === Database && Database === DatabaseSync, true);
