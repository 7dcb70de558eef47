// localStorage and sessionStorage.
import { assertEqual, assertThrows } from "../fixtures/check.js";

const asText = value => JSON.stringify(value);

for (const storage of [localStorage, sessionStorage]) {
    storage.clear();
    storage.setItem("b", 5);
    storage.a = "1";
    storage.a = { toString: () => "ä\0\u{1f600}" };
    storage.length = 3;
    Object.defineProperty(storage, "getItem", { value: "stored" });
    assertEqual(asText([storage.length, storage.a, storage.getItem("b"), storage.getItem("length"), storage.getItem("getItem")]),
        asText([4, "ä\0\u{1f600}", "5", "3", "stored"]));
    assertEqual(asText([storage.absent, storage.getItem("absent"), "absent" in storage, "a" in storage]), "[null,null,false,true]");
    assertEqual(storage.absent, undefined);

    // Items are listed in the order of their names, but for those that members have, too.
    assertEqual(asText(Reflect.ownKeys(storage)), asText(["a", "b", "getItem", "length"]));
    assertEqual(asText(Object.keys(storage)), asText(["a", "b"]));
    assertEqual(asText([0, 3, 3.9, 4, -1, 2 ** 32, NaN].map(index => storage.key(index))),
        asText(["a", "length", "length", null, null, "a", "a"]));
    const { storage_key: key } = __quillmere__, lasts = storage === localStorage;
    assertEqual(asText([-0, 1.9, -1, Infinity, 2 ** 32, 1n].map(index => key(lasts, index))),
        asText(["a", "b", null, null, null, null]));

    assertEqual(delete storage.a && delete storage.absent, true);
    storage.removeItem("b");
    assertEqual(storage.length, 2);

    // A text of two bytes counts twice.
    storage.setItem("é", "x".repeat(10485757));
    assertThrows(() => storage.setItem("é", "x".repeat(10485758)), "Error: Exceeded maximum storage size");
    storage.clear();
    assertEqual(storage.length, 0);
}

localStorage.which = "local";
sessionStorage.which = "session";
assertEqual(new Storage().getItem("which") + new Storage(false).getItem("which"), "localsession");
assertEqual(localStorage === localStorage && localStorage.getItem !== localStorage.getItem, true);
assertEqual(String(localStorage), "[object StorageImpl]");

const symbol = Symbol();
localStorage[symbol] = 5;
assertEqual(localStorage[symbol], 5);
assertEqual(delete localStorage[symbol] && symbol in localStorage, false);
Object.defineProperty(localStorage, Symbol(), { value: 1 });
assertThrows(() => Object.preventExtensions(localStorage), "TypeError: Could not prevent extensions");
assertEqual(Object.keys(localStorage).length, localStorage.length);

for (const [operation, message] of [
    [() => localStorage.key(), "TypeError: Failed to execute 'key' on 'Storage': 1 argument required, but only 0 present"],
    [() => localStorage.key(1n), "TypeError: Cannot convert a BigInt value to a number"],
    [() => localStorage.setItem("a"), "TypeError: Failed to execute 'setItem' on 'Storage': 2 arguments required, but only 1 present"],
    [() => localStorage.setItem("a", symbol),
        "TypeError: Failed to execute 'setItem' on 'Storage': Argument 2 is a symbol, which cannot be converted to a string"],
]) assertThrows(operation, message);

// Once there are more than 10,000 items, none can be stored, not even in place of another one.
for (let i = 0; i < 10000; i++) sessionStorage.setItem(`item ${i}`, "");
assertEqual(sessionStorage.length, 10001);
assertThrows(() => sessionStorage.which = "new", "Error: Exceeded maximum storage size");
