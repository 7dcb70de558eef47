import { readTextFileSync, symlinkSync } from "quillmere:fs";
import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

const text = value => new TextEncoder().encode(`${value}\0`);
const f64 = { parameters: ["f64"], result: "f64" };

// --- Calls: each type there and back

const math = dlopen("libm.so.6", {
    pow: { parameters: ["f64", "f64"], result: "f64" },
    sqrtf: { parameters: ["f32"], result: "f32" },
    ldexp: { parameters: ["f64", "i32"], result: "f64" },
});
const { pow, sqrtf, ldexp } = math.symbols;
check(() => [pow(2, 10), pow("3", { valueOf: () => 2 }), pow(2), pow(), pow.name, pow.length], [1024, 9, 1, 1, "pow", 2]);
check(() => [sqrtf(2), ldexp(0.75, 3.9), ldexp(1, -1)], [Math.fround(Math.SQRT2), 6, 0.5]);
check(() => pow(2n, 1), "TypeError: cannot convert bigint to number");

const { symbols: c } = dlopen("libc.so.6", {
    abs: {},
    strlen: { parameters: ["buffer"], result: "usize" },
    llabs: { parameters: ["i64"], result: "i64" },
    toupper: { parameters: ["u8"], result: "u8" },
    strtoull: { parameters: ["buffer", "pointer", "i32"], result: "u64" },
    memchr: { parameters: ["buffer", "i32", "usize"], result: "pointer" },
    qsort: { parameters: ["buffer", "usize", "usize", "function"], result: "void" },
    bsearch: { parameters: ["buffer", "buffer", "usize", "usize", { function: {} }], result: { struct: ["i32"] } },
    memcpy: { parameters: ["pointer", "buffer", "usize"], result: "pointer" },
});
check(() => [c.abs(-5), c.abs(), c.abs(2 ** 32 + 7)], [5, 0, 7]);
check(() => [c.strlen(text("héllo")), c.strlen(text("a").buffer), c.strlen(text("abc").subarray(1))], [6, 1, 2]);
check(() => [c.llabs(-(2 ** 40)), c.llabs(-(2n ** 62n)), c.toupper(97 + 256)], [2 ** 40, 2 ** 62, 65]);
check(() => [c.strtoull(text("18446744073709551615"), null, 10)], [2 ** 64]);
const { abs } = dlopen("libc.so.6", { abs: { result: "bool" } }).symbols;
check(() => [abs(0), abs(-3)], [0, 1]);
for (const wrong of ["text", true, {}, [1], Symbol()]) check(() => c.strlen(wrong), "TypeError: Expected a pointer, a buffer or null");
check(() => c.strlen({ valueOf: () => 1 }), "TypeError: Expected a pointer, a buffer or null");
const gone = new Uint8Array(8);
check(() => c.strtoull(gone, null, { valueOf() { gone.buffer.transfer(); return 10; } }), "TypeError: Expected a pointer, a buffer or null");

// --- Callbacks

const compare = { parameters: ["pointer", "pointer"], result: "i32" };
const intAt = address => new UnsafePointerView(address).getInt32();
const sort = (numbers, order) => {
    const callback = new UnsafeCallback(compare, order);
    const list = Int32Array.from(numbers);
    c.qsort(list, list.length, 4, callback.pointer);
    callback.close();
    return Array.from(list);
};
check(() => sort([3, -1, 2, 10], (a, b) => intAt(a) - intAt(b)), [-1, 2, 3, 10]);
check(() => sort([3, -1, 2, 10], (a, b) => sort([intAt(b), intAt(a)], () => 0)[0] - intAt(a)), [10, 3, 2, -1]);

// Native code goes on with what a callback closes, detaches and forgets.
{
    let list = new Int32Array([5, 4, 3, 2, 1]);
    const callback = new UnsafeCallback(compare, (a, b) => {
        callback.close();
        if (list) {
            list.buffer.transfer();
            list = undefined;
        }
        return intAt(a) - intAt(b);
    });
    c.qsort(list, 5, 4, callback.pointer);
    check(() => __quillmere__.ffi_get_callback_pointer(1e9), 0n);
}
const same = new UnsafeCallback(compare, () => 0);
check(() => [same.callback(), same.definition === compare, UnsafePointer.equals(same.ref().pointer, same.pointer)], [0, true, false]);
check(() => new UnsafeCallback(compare), "TypeError: The callback must be a function");
check(() => new UnsafeCallback(5, () => 0), "Error: Failed to parse function definition");

// Every type on its way through native code and back.
const passThrough = (type, value, run = given => given) => {
    const definition = { parameters: ["f64", type, "i8"], result: type };
    const callback = new UnsafeCallback(definition, (before, given, behind) => {
        check(() => [before, behind], [0.1, -1]);
        return run(given);
    });
    const result = new UnsafeFnPointer(callback.pointer, definition).call(0.1, value, -1);
    callback.close();
    return result;
};
for (const [type, value, expected] of [
    ["i8", -5, -5], ["u8", -5, 251], ["i16", 40000, -25536], ["u16", -1, 65535], ["i32", -5.9, -5], ["u32", -1, 2 ** 32 - 1],
    ["i64", -(2n ** 50n), -(2 ** 50)], ["u64", 2n ** 63n, 2 ** 63], ["isize", "-7", -7], ["usize", 2 ** 53, 2 ** 53], ["f32", 0.1, Math.fround(0.1)],
    ["f64", 0.1, 0.1], ["bool", "yes", 1], ["bool", 0, 0], ["pointer", 4096n, 4096], ["function", 4096, 4096], ["struct", null, 0],
]) check(() => passThrough(type, value), expected);
check(() => passThrough("i32", 5, () => { throw new Error("This one is reported"); }), 0);

// Another thread's call runs here.
{
    const { pthread_create } = dlopen("libc.so.6", { pthread_create: { parameters: ["buffer", "pointer", "function", "pointer"] } }).symbols;
    const { promise, resolve } = Promise.withResolvers();
    const start = new UnsafeCallback({ parameters: ["pointer"], result: "pointer" }, resolve);
    const waiting = setInterval(() => {}, 1000);
    check(() => pthread_create(new BigUint64Array(1), null, start.pointer, 4096), 0);
    await check(() => promise, 4096);
    clearInterval(waiting);
    start.close();
}

// As deep as it gets: then the innermost call is reported, and the others go on.
{
    let depth = 0;
    const nested = new UnsafeCallback(compare, () => {
        depth++;
        c.qsort(new Int32Array(2), 2, 4, nested.pointer);
        return depth;
    });
    c.qsort(new Int32Array(2), 2, 4, nested.pointer);
    check(() => depth > 100, true);
}

// A library that is closed on the way to its function stays as long.
{
    const late = dlopen("libz.so.1", { zlibCompileFlags: { parameters: ["i32"], result: "u32" } });
    check(() => late.symbols.zlibCompileFlags({ valueOf: () => late.close() }) > 0, true);
    check(() => late.symbols.zlibCompileFlags(), "Error: Library not found");

    const { ffi_call_symbol, ffi_dlclose, ffi_dlopen, ffi_dlopen_get_symbol } = __quillmere__;
    const id = ffi_dlopen("libz.so.1");
    ffi_dlopen_get_symbol(id, "zlibCompileFlags", {});
    check(() => ffi_call_symbol(id, "zlibCompileFlags", { get 0() { ffi_dlclose(id); } }) > 0, true);
}

// --- Functions behind pointers

const { ffi_dlopen, ffi_dlclose, ffi_dlopen_get_symbol, ffi_call_symbol } = __quillmere__;
const id = ffi_dlopen("libm.so.6");
const sqrt = new UnsafeFnPointer(ffi_dlopen_get_symbol(id, "sqrt", f64), f64);
check(() => [sqrt.call(9), sqrt.definition === f64, typeof sqrt.pointer], [3, true, "number"]);
check(() => new UnsafeFnPointer(null, f64), "TypeError: A null pointer can't be called");

// --- The operations beneath

check(() => [ffi_call_symbol(id, "sqrt", [16]), ffi_call_symbol(String(id), "sqrt"), ffi_call_symbol(id + 0.9, "sqrt", [1])], [4, 0, 1]);
for (const [run, expected] of [
    [() => dlopen("libnothing.so", {}), "Error: Failed to load dynamic library"],
    [() => dlopen("", {}), "Error: Failed to load dynamic library"],
    [() => dlopen("libm.so.6\0.txt", {}), "Error: Failed to load dynamic library"],
    [() => dlopen(5, {}), "TypeError: Filename must be a string"],
    [() => dlopen("libm.so.6", { nothing: { optional: true } }), "Error: Failed to get symbol"],
    [() => ffi_dlopen_get_symbol(Symbol(), 5), "TypeError: Library ID must be a number"],
    [() => ffi_dlopen_get_symbol(-1, 5), "TypeError: Symbol name must be a string"],
    [() => ffi_dlopen_get_symbol(-1, "sqrt", []), "Error: Failed to parse function definition"],
    [() => ffi_dlopen_get_symbol(id, "sqrt", { parameters: ["void"] }), "Error: Failed to parse function definition"],
    [() => ffi_dlopen_get_symbol(id, "sqrt", { parameters: ["f65"] }), "Error: Failed to parse function definition"],
    [() => ffi_dlopen_get_symbol(id, "sqrt", { parameters: { length: 1e9 } }), "Error: Failed to parse function definition"],
    [() => ffi_dlopen_get_symbol(id, "sqrt", { result: null }), "Error: Failed to parse function definition"],
    [() => ffi_dlopen_get_symbol(-1, "sqrt", {}), "Error: Failed to get symbol"],
    [() => ffi_dlopen_get_symbol(id, "sqrt\0", {}), "Error: Failed to get symbol"],
    [() => ffi_call_symbol(10n, "sqrt"), "TypeError: Library ID must be a number"],
    [() => ffi_call_symbol(id), "TypeError: Symbol name must be a string"],
    [() => ffi_call_symbol(id, "cos"), "Error: Symbol not found"],
    [() => ffi_dlclose({ valueOf() { throw 1; } }), "TypeError: Library ID must be a number"],
    [() => [ffi_dlclose(id), ffi_dlclose(id)], [undefined, undefined]],
    [() => ffi_call_symbol(id, "sqrt"), "Error: Library not found"],
    [() => [math.close(), math.close()], [undefined, undefined]],
    [() => pow(1, 1), "Error: Library not found"],
    [() => ffi_dlopen("libm.so.6\0") - id > 0, true],
]) check(run, expected);

// A URL's path is decoded.
await withFolder(folder => {
    const [path] = readTextFileSync("/proc/self/maps").match(/\/\S+\/libm\.so\.6/);
    symlinkSync(path, `${folder}/a b.so`);
    check(() => dlopen(new URL(`file://${folder}/a b.so`), { pow: { parameters: ["f64", "f64"], result: "f64" } }).symbols.pow(3, 2), 9);
});

// --- Larger libraries

{
    const { crc32 } = dlopen("libz.so.1", { crc32: { parameters: ["u64", "buffer", "u32"], result: "u64" } }).symbols;
    check(() => crc32(0, text("123456789"), 9), 0xcbf43926);

    const { symbols: sqlite } = dlopen("libsqlite3.so.0", {
        sqlite3_open: { parameters: ["buffer", "buffer"] },
        sqlite3_exec: { parameters: ["pointer", "buffer", "function", "pointer", "pointer"] },
        sqlite3_close: { parameters: ["pointer"] },
    });
    const place = new BigUint64Array(1), rows = [];
    check(() => sqlite.sqlite3_open(text(":memory:"), place), 0);
    const [db] = place;
    const onRow = new UnsafeCallback({ parameters: ["pointer", "i32", "pointer", "pointer"] }, (_, count, values) => {
        const view = new UnsafePointerView(values);
        rows.push(Array.from({ length: count }, (_, at) => new UnsafePointerView(view.getPointer(at * 8)).getCString()));
    });
    const sql = "CREATE TABLE t (a, b); INSERT INTO t VALUES (1, 'one'), (2, 'zwölf'); SELECT * FROM t";
    check(() => sqlite.sqlite3_exec(db, text(sql), onRow.pointer), 0);
    check(() => rows, [["1", "one"], ["2", "zwölf"]]);
    check(() => sqlite.sqlite3_close(db), 0);
    onRow.close();
}
