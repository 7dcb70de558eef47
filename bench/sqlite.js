// Writes 100,000 rows and reads them in one go and one by one. Under node too, where better-sqlite3 is installed:
// NODE_PATH=FOLDER/node_modules node bench/sqlite.js
const Database = globalThis.DatabaseSync ?? require("better-sqlite3");
const db = new Database(":memory:"), count = 100000;
db.exec("CREATE TABLE items (id INTEGER PRIMARY KEY, name TEXT, price REAL, amount INTEGER, note TEXT)");

function time(name, operation) {
    const start = performance.now();
    operation();
    console.log(name, (performance.now() - start).toFixed(1), "ms");
}

const insert = db.prepare("INSERT INTO items (name, price, amount, note) VALUES (?, ?, ?, ?)");
time("run", () => {
    db.exec("BEGIN");
    for (let i = 1; i <= count; i++) insert.run(`item number ${i}`, i / 7, i % 100, null);
    db.exec("COMMIT");
});
const all = db.prepare("SELECT * FROM items");
for (let i = 0; i < 5; i++) time("all", () => all.all());
const get = db.prepare("SELECT * FROM items WHERE id = ?");
time("get", () => { for (let i = 1; i <= count; i++) get.get(i); });
time("prepare and get", () => { for (let i = 1; i <= count; i++) db.prepare("SELECT * FROM items WHERE id = ?").get(i); });
