// OffscreenCanvas: a picture to draw on. Once it is disposed of, nothing can be done with it or its contexts.

import { apply, builtin, define, failed, load, resolved } from "quillmere:internal/kit";
import { CanvasRenderingContext2D } from "quillmere:internal/canvas/context";

const { createCanvas, ops } = import.meta.native;
const { get, set } = builtin("reflect");
const { isFinite } = builtin("number_constructor");

/// What a canvas shares with its contexts.
class CanvasResourceState { disposed = false; }

function check(state) {
    if (!state.disposed) return;
    const error = new Error("The OffscreenCanvas has been disposed");
    define(error, "name", "InvalidStateError", true);
    throw error;
}

/// A context that refuses everything once its canvas is gone. Its private fields are reached through the target.
const guard = (context, state) => new Proxy(context, {
    get(target, property) {
        check(state);
        const value = get(target, property, target);
        if (typeof value !== "function") return value;
        return (...parameters) => {
            check(state);
            return apply(value, target, parameters);
        };
    },
    set(target, property, value) {
        check(state);
        return set(target, property, value, target);
    },
});

export class OffscreenCanvas {
    #rid;
    #pixels;  // keeps the native canvas alive
    #state = new CanvasResourceState();

    constructor(width, height) {
        const [rid, pixels] = createCanvas(width, height);
        this.#rid = rid;
        this.#pixels = pixels;
    }

    get rid() {
        check(this.#state);
        return this.#rid;
    }
    dispose() {
        if (this.#state.disposed) return;
        ops.internal_canvas_dispose(this.#rid);
        this.#state.disposed = true;
        this.#rid = -1;
        this.#pixels = undefined;
    }
    getWidth() { return ops.internal_canvas_get_width(this.rid); }
    getHeight() { return ops.internal_canvas_get_height(this.rid); }
    getContext(type) {
        check(this.#state);
        return type === "2d" ? guard(new CanvasRenderingContext2D(this.#rid, this.#pixels), this.#state) : null;
    }

    render() { return ops.internal_canvas_render(this.rid); }
    /// Whether the file was written.
    saveAsPng(path) { return this.render() && ops.internal_canvas_save_as_png(this.#rid, path); }
    toBuffer(type = "image/png", quality = 0.92) {
        const { rid } = this, mime = (type ?? "image/png").toLowerCase();
        if (mime === "image/png") return ops.internal_canvas_encode_png(rid);
        if (mime === "image/jpeg" || mime === "image/jpg") return ops.internal_canvas_encode_jpeg(rid, held(quality));
        throw new TypeError(`toBuffer: unsupported type "${type}" (only "image/png" and "image/jpeg" are supported).`);
    }
    toDataURL(type = "image/png", quality = 0.92) {
        return ops.internal_canvas_encode_data_url(this.rid, (type ?? "image/png").toLowerCase(), held(quality));
    }
    convertToBlob(options) {
        const type = options?.type ?? "image/png", quality = options?.quality ?? 0.92;
        try {
            const { Blob } = load("quillmere:internal/file/blob");
            return resolved(new Blob([this.toBuffer(type, quality)], { type }));
        } catch (error) {
            return failed(error);
        }
    }
}

/// A quality from 0 to 1, the usual one for what is no number.
const held = quality => !isFinite(quality) ? 0.92 : quality < 0 ? 0 : quality > 1 ? 1 : quality;
