// localStorage and sessionStorage.
import { env } from "quillmere:process";
import { check } from "../fixtures/check.js";

const asText = value => JSON.stringify(value);

// Where there is no storage, there are no items.
const folder = env.get("TMPDIR");
env.set("TMPDIR", "/dev/null");
check(() => localStorage, "Error: LocalStorage is not supported in this context");
check(() => __quillmere__.storage_getItem(true, "which"), null);
env.set("TMPDIR", folder);

for (const storage of [localStorage, sessionStorage]) {
    storage.clear();
    storage.setItem("b", 5);
    storage.a = "1";
    storage.a = { toString: () => "ä\0\u{1f600}" };
    storage.length = 3;
    Object.defineProperty(storage, "getItem", { value: "stored" });
    check(() => asText([storage.length, storage.a, storage.getItem("b"), storage.getItem("length"), storage.getItem("getItem")]),
        asText([4, "ä\0\u{1f600}", "5", "3", "stored"]));
    check(() => asText([storage.absent, storage.getItem("absent"), "absent" in storage, "a" in storage]), "[null,null,false,true]");
    check(() => storage.absent, undefined);

    // Items are listed in the order of their names, but for those that members have, too.
    check(() => asText(Reflect.ownKeys(storage)), asText(["a", "b", "getItem", "length"]));
    check(() => asText(Object.keys(storage)), asText(["a", "b"]));
    check(() => asText([0, 3, 3.9, 4, -1, 2 ** 32, NaN].map(index => storage.key(index))),
        asText(["a", "length", "length", null, null, "a", "a"]));
    const { storage_key: key } = __quillmere__, lasts = storage === localStorage;
    check(() => asText([-0, 1.9, -1, Infinity, 2 ** 32, 1n].map(index => key(lasts, index))),
        asText(["a", "b", null, null, null, null]));

    check(() => delete storage.a && delete storage.absent, true);
    storage.removeItem("b");
    check(() => storage.length, 2);

    // A text of two bytes counts twice.
    storage.setItem("é", "x".repeat(10485757));
    check(() => storage.setItem("é", "x".repeat(10485758)), "Error: Exceeded maximum storage size");
    storage.clear();
    check(() => storage.length, 0);
}

localStorage.which = "local";
sessionStorage.which = "session";
check(() => new Storage().getItem("which") + new Storage(false).getItem("which"), "localsession");
check(() => localStorage === localStorage && localStorage.getItem !== localStorage.getItem, true);
check(() => String(localStorage), "[object StorageImpl]");

const symbol = Symbol();
localStorage[symbol] = 5;
check(() => localStorage[symbol], 5);
check(() => delete localStorage[symbol] && symbol in localStorage, false);
Object.defineProperty(localStorage, Symbol(), { value: 1 });
check(() => Object.preventExtensions(localStorage), "TypeError: Could not prevent extensions");
check(() => Object.keys(localStorage).length, localStorage.length);

for (const [operation, message] of [
    [() => localStorage.key(), "TypeError: Failed to execute 'key' on 'Storage': 1 argument required, but only 0 present"],
    [() => localStorage.key(1n), "TypeError: Cannot convert a BigInt value to a number"],
    [() => localStorage.setItem("a"), "TypeError: Failed to execute 'setItem' on 'Storage': 2 arguments required, but only 1 present"],
    [() => localStorage.setItem("a", symbol),
        "TypeError: Failed to execute 'setItem' on 'Storage': Argument 2 is a symbol, which cannot be converted to a string"],
]) check(operation, message);

// Once there are more than 10,000 items, none can be stored, not even in place of another one.
for (let i = 0; i < 10000; i++) sessionStorage.setItem(`item ${i}`, "");
check(() => sessionStorage.length, 10001);
check(() => sessionStorage.which = "new", "Error: Exceeded maximum storage size");

// Whoever removes what can't be removed, as on a full disk, hears of it.
const file = new DatabaseSync(`${env.get("TMPDIR")}/quillmere_storage/local_storage`);
file.exec("CREATE TRIGGER keep BEFORE DELETE ON data WHEN old.key = 'which' BEGIN SELECT raise(ABORT, 'kept'); END");
check(() => localStorage.removeItem("which"), "Error: Failed to remove items");
check(() => localStorage.clear(), "Error: Failed to remove items");
check(() => localStorage.which, "local");
file.exec("DROP TRIGGER keep");

// Nor does an item seem missing when it can't be read.
file.exec("ALTER TABLE data RENAME TO gone");
for (const read of [() => localStorage.which, () => localStorage.key(0), () => localStorage.length, () => Object.keys(localStorage)])
    check(read, "Error: Failed to read items");
file.exec("ALTER TABLE gone RENAME TO data");
check(() => localStorage.which, "local");
