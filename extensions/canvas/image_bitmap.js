// ImageBitmap: the picture in a file, to be drawn on canvases.

const { loadImage } = import.meta.native;

const _width = Symbol("[[width]]"), _height = Symbol("[[height]]"), _detached = Symbol("[[detached]]");

let keep;

export class ImageBitmap {
    #rid;
    #pixels;  // keeps the native image alive

    constructor(rid, width, height) {
        this.#rid = rid;
        this[_width] = width;
        this[_height] = height;
        this[_detached] = false;
    }
    static {
        keep = (bitmap, pixels) => {
            bitmap.#pixels = pixels;
            return bitmap;
        };
    }

    get width() { return attached(this)[_width]; }
    get height() { return attached(this)[_height]; }
    __getRid() { return this.#rid; }
}

function attached(bitmap) {
    if (bitmap[_detached]) throw new Error("ImageBitmap has been detached.");
    return bitmap;
}

/// An image that can't be read has no pixels, and standard error says why.
export function createImageBitmap(path) {
    const image = loadImage(path);
    return keep(new ImageBitmap(image[0], image[1], image[2]), image[3]);
}
