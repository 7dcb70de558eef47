// Pixels on their way between scripts and canvases.

import { check } from "../fixtures/check.js";

const canvas = new OffscreenCanvas(4, 4), context = canvas.getContext("2d");
const ops = __quillmere__;

// --- Making them

check(() => String(new ImageData(2, 1).data), "0,0,0,0,0,0,0,0");
const bytes = new Uint8ClampedArray(8), image = new ImageData(bytes, 2);
check(() => String([image.data === bytes, image.width, image.height]), "true,2,1");
for (const [parameters, error] of [
    [[0, 5], "IndexSizeError: ImageData constructor: width and height must be positive integers."],
    [[1.5, 2], "IndexSizeError: ImageData constructor: width and height must be positive integers."],
    [[new Uint8ClampedArray(7), 2], "IndexSizeError: ImageData constructor: width and height must be positive integers."],
    [[bytes, 2, 2], "InvalidStateError: ImageData constructor: buffer length 8 does not match width*height*4 = 16."],
    [[2, 2, 2], "TypeError: ImageData constructor: too many arguments for the (width, height) form."],
    [["2", 2], "TypeError: ImageData constructor: expected (width, height) or (Uint8ClampedArray, width, height?)."],
]) check(() => new ImageData(...parameters), error);
check(() => context.createImageData(5), "TypeError: createImageData: height is required when width is a number");
check(() => context.createImageData({}), "TypeError: createImageData: expected a number or ImageData instance.");
for (const make of [() => new ImageData(65536, 65536), () => context.createImageData(65536, 65536),
    () => new ImageData(2 ** 32 + 1, 1), () => context.getImageData(0, 0, -1, 1), () => ops.internal_canvas_create_image_data(8193, 8192)])
    check(make, "RangeError: An image can't have more than 8192 × 8192 pixels");

// --- There and back

check(() => String(context.getImageData(0, 0, 1, 1).data), "255,255,255,255");
context.reset();
check(() => String(context.getImageData(0, 0, 1, 1).data), "0,0,0,0");
const translucent = new ImageData(new Uint8ClampedArray([200, 100, 50, 128, 1, 2, 3, 255]), 2);
context.translate(1, 1);
context.globalAlpha = 0.5;
context.globalCompositeOperation = "multiply";
context.putImageData(translucent, 1, 2);
const read = context.getImageData(1, 2, 2, 1);
check(() => String(read.data), "199,100,50,128,1,2,3,255");
for (let i = 0; i < 10; i++) context.putImageData(context.getImageData(1, 2, 2, 1), 1, 2);
check(() => String(context.getImageData(1, 2, 2, 1).data), "199,100,50,128,1,2,3,255");  // as if nothing had happened

const corner = context.getImageData(-1, 1, 3, 2).data;
check(() => String(corner), "0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,199,100,50,128");
check(() => String(context.getImageData(2 ** 31, 0, 1, 1).data), "0,0,0,0");

const long = new ImageData(40000, 1);
long.data.set([1, 2, 3, 255], 4 * 39999);
context.putImageData(long, 3 - 39999, 0);
check(() => String(context.getImageData(2, 0, 2, 1).data), "0,0,0,0,1,2,3,255");

// --- Parts of an image: all or nothing

context.putImageData(translucent, 0, 0, 0, 0);
context.putImageData(translucent, 0, 0, 2, 1, -2, -1);
context.putImageData(translucent, 0, 0, 5, 0, 1, 1);
check(() => context.putImageData(translucent, 0, 0, 1, 0),
    "NotSupportedError: putImageData dirty-rect form is not yet supported by the Quillmere renderer; omit the dirty-rect "
    + "arguments or pass the full image bounds.");

// --- Bytes as numbers between commas

const id = ops.internal_canvas_create_image_data(1, 2);
ops.internal_image_data_set_data(id, "[1, 2,x,300,-4,+5]");
check(() => ops.internal_image_data_get_data(id), "[1,2,255,5,0,0,0,0]");
check(() => String([ops.internal_image_data_get_width(id), ops.internal_image_data_get_height(id)]), "1,2");
check(() => String([ops.internal_image_data_get_data(id + 1), ops.internal_image_data_get_width(id + 1)]), ",0");
image.data[0] = 7;
check(() => ops.internal_image_data_get_data(image.__syncAndGetRid()), "[7,0,0,0,0,0,0,0]");
