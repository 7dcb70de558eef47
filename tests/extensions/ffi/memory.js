import { check } from "../fixtures/check.js";

const { ffi_pointer_create: create, ffi_pointer_equals: equals, ffi_pointer_offset: offset, ffi_pointer_value: value,
        ffi_write_memory: write } = __quillmere__;

// --- Pointers are BigInts; numbers stand for them, too

const far = 2n ** 60n, fails = { valueOf() { throw 1; } };
for (const [run, expected] of [
    [() => [create(-5), create(NaN), create(1e30), create(4096.7)], [0n, 0n, 2n ** 64n - 1n, 4096n]],
    [() => create(10n), "TypeError: Pointer value must be a number"],
    [() => create(fails), "TypeError: Pointer value must be a number"],
    [() => [UnsafePointer.create(far), UnsafePointer.create("16")], [far, 16n]],
    [() => [equals(null, null), equals(1n, 1n), equals(far, 2 ** 60), equals(16, 16n)], [true, true, true, true]],
    [() => [equals(null), equals(1n, 2n), equals(0n, null), equals(NaN, 0n), equals("1", 1n)], Array(5).fill(false)],
    [() => [offset(4096n, 16), offset(4096, 16n), offset(null, -8), offset(4096n, "x"), offset(16n, fails)], [4112n, 4112n, -8n, 4096n, 16n]],
    [() => [offset(far, 16), value(far), value(4096n), value(4096), value(null), value(fails)], [far, far, 4096n, 4096n, 0n, 0n]],
    [() => [UnsafePointer.of(null), UnsafePointer.of("text"), UnsafePointer.of({})], [null, null, null]],
]) check(run, expected);

// --- Memory

const bytes = new Uint8Array(10_000).fill(97);
const view = new DataView(bytes.buffer);
const pointer = UnsafePointer.of(bytes), there = new UnsafePointerView(pointer);
check(() => UnsafePointer.of(bytes.subarray(5)) - pointer, 5n);
for (const [type, number] of Object.entries({
    Int8: -5, Uint8: 200, Int16: -500, Uint16: 60000, Int32: -70000, Uint32: 4e9, BigInt64: -5n, BigUint64: 2n ** 63n,
    Float32: 0.5, Float64: 0.1,
})) {
    view[`set${type}`](16, number, true);
    check(() => there[`get${type}`](16), number);
    view[`set${type}`](16, number, false);
    check(() => there[`get${type}`](16, false), number);
}
view.setBigUint64(0, pointer, true);
check(() => [there.getPointer(), there.pointer, new UnsafePointerView(Number(pointer)).getPointer()], [pointer, pointer, pointer]);
check(() => [there.getBool(0), there.getBool(7)], [pointer % 256n !== 0n, false]);

const copy = there.getArrayBuffer(3, 100);
bytes[101] = 98;
check(() => [copy.byteLength, ...new Uint8Array(copy), there.getArrayBuffer(-1).byteLength], [3, 97, 97, 97, 0]);
const numbers = new Int32Array(2);
check(() => [there.copyInto(numbers, 200), numbers[1]], [8, 0x61616161]);
check(() => write(pointer, 300, new Uint8Array([0xc3, 0xa9, 0])), undefined);
bytes[9_999] = 0;
check(() => [there.getCString(299), there.getCString(303).length], ["aé", 9_696]);

const bad = /^Error: Memory can't be accessed: Bad address/;
for (const address of [null, 0n, 8, -1n, 2n ** 47n, far]) {
    const nowhere = new UnsafePointerView(address);
    for (const run of [
        () => nowhere.getUint8(), () => nowhere.getCString(), () => nowhere.getArrayBuffer(1e6),
        () => nowhere.copyInto(numbers), () => write(address, 0, numbers),
    ]) check(() => { try { return run(); } catch (error) { return bad.test(error); } }, true);
}
for (const run of [() => write(pointer, 0, "text"), () => there.copyInto([1, 2])]) check(run, "TypeError: Expected a buffer");
check(() => there.getArrayBuffer(1e18), "RangeError: Failed to allocate ArrayBuffer");
