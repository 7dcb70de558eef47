// Blob and File.
import { check, collect } from "../fixtures/check.js";

const bytes = new Uint8Array([0, 1, 2, 3]);
const file = new File(["abc"], "a.txt", { type: "text/plain", lastModified: 42 });
for (const [parts, text] of [
    [undefined, ""],
    [["h\u00e9", "\ud800"], "h\u00e9\ufffd"],
    [[bytes.subarray(1, 3), bytes.buffer, new DataView(bytes.buffer, 3)], "\x01\x02\0\x01\x02\x03\x03"],
    [[file, new Blob([file, file])], "abcabcabc"],
    [[5, null, { toString: () => "object" }], "5nullobject"],
    [new Set(["a", "b"]), "ab"],
    [["\ufeffa"], "\ufeffa"],
    [[new Uint8Array([255, 104])], "\ufffdh"],
]) await check(() => new Blob(parts).text(), text);

for (const [make, message] of [
    [() => new Blob("text"), "TypeError: Failed to construct 'Blob': The parts are no sequence"],
    [() => new Blob([Symbol()]), "TypeError: Cannot convert a Symbol to a string"],
    [() => new Blob([], 5), "TypeError: Expected a dictionary"],
    [() => new File([]), "TypeError: Failed to construct 'File': 2 arguments required, but only 1 present"],
    [() => Blob.prototype.slice.call({}), "TypeError: Illegal invocation"],
    [() => Blob.prototype.text.call({}), "TypeError: Illegal invocation"],
]) await check(make, message);

for (const [type, expected] of [
    ["TEXT/HTML", "text/html"], ["image/svg+xml", "image/svg+xml"], ["text/plain;charset=utf-8", "text/plain;charset=utf-8"],
    ["a b", "a b"], ["t\u00e9xt/plain", ""], ["a\tb", ""], [undefined, ""], [null, ""],
]) check(() => new Blob([], { type }).type, expected);

// Slices count in bytes and take their type as it is given.
const digits = new Blob(["0123456789"], { type: "text/plain" });
for (const [range, text] of [
    [[2, 5], "234"], [[5, 2], ""], [[-3], "789"], [[0, -1], "012345678"], [[8, 100], "89"], [[NaN, NaN], ""], [[2.9, 5.9], "234"],
    [[-12], "0123456789"], [[null, null], "0123456789"], [[-100, -Infinity], ""], [[-Infinity, Infinity], "0123456789"],
]) await check(() => digits.slice(...range).text(), text);
await check(() => digits.slice(2, 8).slice(1, 3).text(), "34");
check(() => digits.slice(0, 1).type, "");
check(() => digits.slice(0, 1, "Text/X").type, "Text/X");

// What a blob hands out is a copy, and it holds one itself.
const source = new Uint8Array([1, 2]), blob = new Blob([source]);
source[0] = 9;
new Uint8Array(await blob.arrayBuffer())[1] = 9;
const chunks = await collect(blob.stream());
check(() => chunks.map(String), ["1,2"]);
chunks[0][0] = 9;
await check(async () => String(new Uint8Array(await blob.arrayBuffer())), "1,2");
await check(async () => (await collect(new Blob().stream())).map(chunk => chunk.length), [0]);

// Blobs that begin with the same one share its memory, but not what follows.
const begun = new Blob([new Blob(["a"]), "b"]);
const longer = ["c", "d", ""].map(end => new Blob([begun, end])), all = [begun, ...longer, new Blob([longer[0], "e"])];
await check(() => Promise.all(all.map(each => each.text())), ["ab", "abc", "abd", "ab", "abce"]);
let growing = new Blob();
for (let i = 0; i < 20_000; i++) growing = new Blob([growing, new Uint8Array(5_000)]);  // would take minutes if each were a copy
check(() => growing.size, 100_000_000);

check(() => [file.name, file.lastModified, file.size, file.type, String(file)], ["a.txt", 42, 3, "text/plain", "[object File]"]);
check(() => [file instanceof Blob, file.slice(1) instanceof File, file.lastModifiedDate.getTime()], [true, false, 42]);
check(() => Math.abs(new File([], 5).lastModified - Date.now()) < 60000, true);
check(() => new File([], 5).name, "5");

// Object URLs
const url = URL.createObjectURL(file);
check(() => url.startsWith("blob:null/"), true);
URL.revokeObjectURL(url);

// The operations know a blob by the id that it has from then on.
const ops = __quillmere__;
check(() => blob._blobId === blob._blobId, true);
check(() => ops.internal_blob_get_data(blob._blobId), "1,2");
const id = ops.internal_blob_create(" 1 ,+2,,x,256,-1,3", "Text/X");
check(() => /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/.test(id), true);
check(() => [ops.internal_blob_stream(id), ops.internal_blob_get_type(id), ops.internal_blob_get_size(id)], ["1,2,3", "Text/X", 3]);
check(() => ops.internal_blob_array_buffer(ops.internal_blob_slice(id, -2, undefined, null)), "2,3");
check(() => ops.internal_blob_get_type(ops.internal_blob_slice(id, 0, 1, null)), "null");
check(() => ops.internal_blob_get_data(ops.internal_blob_create(undefined, null)), "");
check(() => ops.internal_blob_text(ops.internal_blob_create([255, 104])), "\ufffdh");
check(() => ops.internal_blob_slice("none", 0, { valueOf() { throw 1; } }), "Error: Invalid blob ID");
const [made, ...rest] = ops.internal_file_create("1,2", "a.txt", "x/y", 42).split(":");
check(() => [ops.internal_blob_get_size(made), ops.internal_blob_get_type(made), ...rest], [2, "x/y", "a.txt", "42"]);
check(() => [1e21, 12.5, NaN, -Infinity].map(time => ops.internal_file_create("", "", "", time).split(":")[2]),
    ["1000000000000000000000", "12.5", "NaN", "-inf"]);
