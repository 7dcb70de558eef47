// Databases in files.
import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

await withFolder(async folder => {
    const file = `${folder}/a.db`, db = new DatabaseSync(file);
    db.exec("CREATE TABLE t (a); INSERT INTO t VALUES (1)");

    const reader = new DatabaseSync(file, { readOnly: true }), read = reader.prepare("SELECT a FROM t");
    check(() => read.get().a, 1);
    check(() => reader.prepare("DELETE FROM t").run(), "Error: attempt to write a readonly database");
    check(() => new DatabaseSync(`${folder}/none.db`, { readOnly: true }), "Error: Failed to open database");

    // A statement goes on with the file that its database has now.
    reader.open(`${folder}/b.db`);
    reader.exec("CREATE TABLE t (b, a); INSERT INTO t VALUES (2, 3)");
    check(() => read.get().a, 3);
    db.exec("UPDATE t SET a = 4");
    reader.open(file, { readOnly: true });
    check(() => read.get().a, 4);
});
