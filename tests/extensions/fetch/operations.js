// Content codings and the choice of a proxy, as operations.
import { check } from "../fixtures/check.js";

const ops = __quillmere__;
const gzip = "1f8b0800000000000003cb48cdc9c9070086a6103605000000";  // "hello"
const hello = "68656c6c6f";
for (const [bytes, coding, wanted] of [
    [gzip, " GZIP ", hello],
    [gzip + gzip, "x-gzip", hello + hello],
    ["789ccb48cdc9c907000" + "62c0215", "deflate", hello],
    ["cb48cdc9c90700", "deflate", hello],
    ["ABCD", "identity", "abcd"],
    ["", "gzip, br", ""],
    ["abc", "gzip", "Error: invalid hex input"],
    [gzip.slice(0, -2), "gzip", "Error: gzip: unexpected end of the compressed data"],
    [gzip.replace("86a6", "86a7"), "gzip", "Error: gzip: corrupt compressed data"],
    ["ff", "br", "Error: br: corrupt compressed data"],
]) check(() => ops.internal_decompress(bytes, coding), wanted, `${coding} of ${bytes}`);

const id = ops.internal_decompress_stream_new("gzip");
let output = "";
for (let i = 0; i < gzip.length; i += 2) output += ops.internal_decompress_stream_push(id, gzip.slice(i, i + 2));
check(() => output + ops.internal_decompress_stream_finish(id), hello);
check(() => ops.internal_decompress_stream_push(id, ""), "Error: unknown decoder");
check(() => ops.internal_decompress_stream_finish(id), "");

const cut = ops.internal_decompress_stream_new("zstd");
check(() => Number(cut), Number(id) + 1);
ops.internal_decompress_stream_push(`+${cut}`, "28b5");
check(() => ops.internal_decompress_stream_finish(cut), "Error: unexpected end of the compressed data");
check(() => ops.internal_decompress_stream_push("-1", ""), "Error: bad id");
check(() => ops.internal_decompress_stream_new("gzip, br"), "Error: unsupported streaming coding: gzip, br");

for (const port of [65536, -1, 80.5, "80", undefined])
    check(() => ops.internal_fetch_resolve_proxy("http:", "a", port), undefined);
