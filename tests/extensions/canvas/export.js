// Canvases as bytes, URLs, blobs and files.

import { check } from "../fixtures/check.js";

const canvas = new OffscreenCanvas(3, 2), context = canvas.getContext("2d");
context.reset();
context.fillStyle = "rgba(255, 0, 0, 0.5)";
context.fillRect(0, 0, 3, 2);

const isPng = bytes => String.fromCharCode(...bytes.subarray(1, 4)) === "PNG" && bytes[25] === 6;
const isJpeg = bytes => bytes[0] === 0xFF && bytes[1] === 0xD8 && bytes.at(-1) === 0xD9;
for (const type of [undefined, null, "IMAGE/PNG"]) check(() => isPng(canvas.toBuffer(type)), true);
for (const type of ["image/jpeg", "image/JPG"]) check(() => isJpeg(canvas.toBuffer(type)), true);
check(() => canvas.toBuffer("image/WebP"),
    'TypeError: toBuffer: unsupported type "image/WebP" (only "image/png" and "image/jpeg" are supported).');

const { internal_canvas_encode_jpeg: encodeJpeg, internal_canvas_encode_data_url: encodeUrl } = __quillmere__;
const size = quality => encodeJpeg(canvas.rid, quality).length;
check(() => String([size(NaN) === size(0.92), size(0) === size(-1), size(2) === size(1), size(0) < size(1)]), "true,true,true,true");
check(() => canvas.toDataURL("image/webp").startsWith("data:image/png;base64,iVBOR"), true);
check(() => canvas.toDataURL("image/jpg").startsWith("data:image/jpeg;base64,/9j/"), true);
check(() => encodeJpeg(99, 1), "Error: toBuffer: canvas has no associated renderer");
check(() => encodeUrl(99, "", 1), "Error: toDataURL: canvas has no associated renderer");

const blob = await canvas.convertToBlob({ type: "IMAGE/PNG" });
await check(async () => String([blob.type, isPng(new Uint8Array(await blob.arrayBuffer()))]), "image/png,true");
await check(() => canvas.convertToBlob({ type: "image/gif" }),
    'TypeError: toBuffer: unsupported type "image/gif" (only "image/png" and "image/jpeg" are supported).');

for (const path of ["", ".png", "picture", "picture.txt", "..", "missing/picture.png", "a\0.png"])
    check(() => canvas.saveAsPng(path), false, JSON.stringify(path));
canvas.dispose();
check(() => canvas.saveAsPng("a.png"), "InvalidStateError: The OffscreenCanvas has been disposed");
await check(() => canvas.convertToBlob(), "InvalidStateError: The OffscreenCanvas has been disposed");
