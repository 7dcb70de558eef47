// Text and compression streams.
import { check, collect } from "../fixtures/check.js";

const join = chunks => chunks.flatMap(chunk => [...chunk]);
const hex = chunks => join(chunks).map(byte => byte.toString(16).padStart(2, "0")).join("");
const through = (chunks, transform) => collect(ReadableStream.from(chunks).pipeThrough(transform));
const bytes = (...values) => new Uint8Array(values);

for (const [make, message] of [
    [() => new CompressionStream(), "TypeError: Compression format is required"],
    [() => new DecompressionStream("zip"), "TypeError: Unsupported compression format"],
    [() => new CompressionStream(Symbol()), "TypeError: Cannot convert a Symbol to a string"],
    [() => new TextDecoderStream("replacement"), "RangeError: Unknown or unsupported encoding"],
    [() => CompressionStream.prototype.readable, "TypeError: Incompatible stream receiver"],
]) check(make, message);

// Text
check(() => new TextDecoderStream(" UTF-8 ").encoding, "utf-8");
const pieces = [bytes(0xEF, 0xBB), bytes(0xBF, 0xC3), bytes(0xA4)];
await check(async () => (await through(pieces, new TextDecoderStream())).join(""), "\xE4");
await check(async () => (await through(pieces, new TextDecoderStream("utf-8", { ignoreBOM: true }))).join(""), "\uFEFF\xE4");
await check(async () => (await through([bytes(0x61, 0xC3)], new TextDecoderStream())).join(""), "a\uFFFD");
await check(() => through([bytes(0x61, 0xC3)], new TextDecoderStream("utf-8", { fatal: true })), "TypeError: Invalid encoded data");
await check(async () => hex(await through(["a\uD83D", "\uDE00", "\uD83D"], new TextEncoderStream())), "61f09f9880efbfbd");

// Compression
const text = "the same words again and again. ".repeat(2000);
for (const format of ["gzip", "deflate", "deflate-raw", "brotli"]) {
    const packed = await collect(ReadableStream.from([text, text]).pipeThrough(new TextEncoderStream())
        .pipeThrough(new CompressionStream(format)));
    check(() => join(packed).length < 2000, true);
    const crumbs = join(packed).map(byte => bytes(byte));
    const unpacked = ReadableStream.from(crumbs).pipeThrough(new DecompressionStream(format));
    await check(async () => (await collect(unpacked.pipeThrough(new TextDecoderStream()))).join(""), text + text);
    await check(() => through(crumbs.slice(0, -3), new DecompressionStream(format)), "TypeError: Invalid compressed data");
}
const empty = join(await through([], new CompressionStream("gzip")));
check(() => hex([empty]), "1f8b08000000000000ff03000000000000000000");

// What follows the end is an error; what came before it was delivered.
{
    const member = join(await through([bytes(1, 2, 3)], new CompressionStream("gzip")));
    const { readable, writable } = new DecompressionStream("gzip");
    const reader = readable.getReader(), read = reader.read();
    writable.getWriter().write(bytes(...member, ...member)).catch(() => {});
    await check(async () => (await read).value.join(), "1,2,3");
    await check(() => reader.read(), "TypeError: Invalid compressed data");
}
const shared = new Uint8Array(new SharedArrayBuffer(1)).fill(0x61);
await check(() => through([shared], new CompressionStream("gzip")), "TypeError: Shared buffers are not allowed");
await check(async () => (await through([shared], new TextDecoderStream())).join(""), "a");
const refused = await through(["text"], new CompressionStream("gzip")).catch(error => error);
check(() => refused instanceof TypeError, true);
