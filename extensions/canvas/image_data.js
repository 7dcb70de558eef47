// ImageData: pixels that belong to a script, four bytes each. Whatever they are drawn on copies them at that moment.

import { builtin } from "quillmere:internal/kit";
import { DOMException } from "quillmere:internal/web/dom_exception";

const { reserveImage, storeImage } = import.meta.native;
const { isInteger } = builtin("number_constructor");

const internal = Symbol("[[internalImageDataCtor]]");

const checkSize = (width, height) => {
    if (!isInteger(width) || width <= 0 || !isInteger(height) || height <= 0)
        throw new DOMException("ImageData constructor: width and height must be positive integers.", "IndexSizeError");
};

/// The bytes of an ImageData; a TypeError for anything else.
export let pixelsOf;

export class ImageData {
    #rid;
    #width;
    #height;
    #data;    // made when it is first asked for
    #stored;  // keeps the native copy alive, once there is one

    constructor(firstArg, widthOrHeightOrRid, heightOrWidth, height) {
        if (firstArg === internal) {
            this.#width = widthOrHeightOrRid;
            this.#height = heightOrWidth;
            this.#data = height;
        } else if (firstArg instanceof Uint8ClampedArray) {
            const width = widthOrHeightOrRid, length = firstArg.length;
            const rows = heightOrWidth ?? length / (width * 4);
            checkSize(width, rows);
            if (length !== width * rows * 4) {
                throw new DOMException(`ImageData constructor: buffer length ${length} does not match width*height*4 = ${
                    width * rows * 4}.`, "InvalidStateError");
            }
            this.#width = width;
            this.#height = rows;
            this.#data = firstArg;
        } else if (typeof firstArg === "number" && typeof widthOrHeightOrRid === "number") {
            if (heightOrWidth !== undefined)
                throw new TypeError("ImageData constructor: too many arguments for the (width, height) form.");
            checkSize(firstArg, widthOrHeightOrRid);
            this.#width = firstArg;
            this.#height = widthOrHeightOrRid;
        } else {
            throw new TypeError(
                "ImageData constructor: expected (width, height) or (Uint8ClampedArray, width, height?).");
        }
        this.#rid = reserveImage(this.#width, this.#height);
    }

    static {
        pixelsOf = image => image.#data ??= new Uint8ClampedArray(image.#width * image.#height * 4);
    }

    get width() { return this.#width; }
    get height() { return this.#height; }
    get data() { return pixelsOf(this); }

    /// The id under which native operations find the pixels as they are now.
    __syncAndGetRid() {
        this.#stored = storeImage(this.#rid, this.#width, this.#height, this.data);
        return this.#rid;
    }
}

/// What contexts make: blank, or with the bytes that were read.
export const makeImageData = (width, height, data) => new ImageData(internal, width, height, data);
