// What contexts paint with besides colours: gradients and patterns, known natively by one sequence of ids.

import { builtin } from "quillmere:internal/kit";
import { DOMException } from "quillmere:internal/web/dom_exception";
import { parseMatrixInit } from "quillmere:internal/canvas/matrix";

const { ops, ownPaint } = import.meta.native;
const { isFinite } = builtin("number_constructor");

const _fillId = Symbol("[[fillId]]");
export const fillId = paint => paint[_fillId];

const live = id => typeof id === "number" ? ownPaint(id) : undefined;

export class CanvasGradient {
    #life;  // keeps the native gradient alive

    constructor(id) {
        this[_fillId] = id;
        this.#life = live(id);
    }

    addColorStop(offset, color) {
        if (!isFinite(offset) || offset < 0 || offset > 1)
            throw new DOMException(`The offset provided (${offset}) is outside the range [0, 1].`, "IndexSizeError");
        if (typeof color !== "string") throw new DOMException("The color provided is not a string.", "SyntaxError");
        ops.internal_canvas_gradient_add_color_stop(this[_fillId], offset, color);
    }
}

let keep;

export class CanvasPattern {
    #image;  // keeps its pixels alive
    #life;

    constructor(id) {
        this[_fillId] = id;
        this.#life = live(id);
    }
    static {
        keep = (pattern, image) => {
            pattern.#image = image;
            return pattern;
        };
    }

    /// Has no effect but to refuse what is no matrix.
    setTransform(transform) { parseMatrixInit(transform); }
}

/// Null when `image` is none.
export function createPattern(image, repetition) {
    const imageId = typeof image.__getRid === "function" ? image.__getRid() : image["#rid"];
    if (typeof imageId !== "number") return null;
    const repeat = repetition === null || repetition === "" ? "repeat" : repetition;
    if (repeat !== "repeat" && repeat !== "repeat-x" && repeat !== "repeat-y" && repeat !== "no-repeat")
        throw new TypeError(`Invalid repetition value: ${repeat}`);
    return keep(new CanvasPattern(ops.internal_canvas_create_pattern(imageId, repeat)), image);
}
