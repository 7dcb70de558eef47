// The 2D context: most of its members hand their arguments to the native side, which converts them. A context knows its
// canvas by id.

import { builtin, define, isArray, List, parseJSON } from "quillmere:internal/kit";
import { DOMException } from "quillmere:internal/web/dom_exception";
import { ImageData, makeImageData, pixelsOf } from "quillmere:internal/canvas/image_data";
import { DOMMatrix, parseMatrixInit } from "quillmere:internal/canvas/matrix";
import { CanvasGradient, createPattern, fillId } from "quillmere:internal/canvas/paints";
import { isPath2D, normalizeRoundRectRadii } from "quillmere:internal/canvas/path";

const { getLineDashOffset, getPixels, ops, putPixels, resetContext } = import.meta.native;
const { isFinite } = builtin("number_constructor");

const metrics = [
    "width", "actualBoundingBoxLeft", "actualBoundingBoxRight", "fontBoundingBoxAscent", "fontBoundingBoxDescent",
    "actualBoundingBoxAscent", "actualBoundingBoxDescent", "emHeightAscent", "emHeightDescent", "hangingBaseline",
    "alphabeticBaseline", "ideographicBaseline",
];
export class TextMetrics {
    constructor(...values) {
        for (let i = 0; i < metrics.length; i++) define(this, metrics[i], values[i], true);
    }
}

const isPositive = value => isFinite(value) && value > 0;
const isAnything = () => true;
/// The settings that are read and written as one value each, with what the context lets through to the native side.
const settings = {
    lineWidth: isPositive,
    miterLimit: isPositive,
    lineCap: value => value === "butt" || value === "round" || value === "square",
    lineJoin: value => value === "miter" || value === "round" || value === "bevel",
    shadowBlur: isAnything,
    shadowColor: isAnything,
    shadowOffsetX: isAnything,
    shadowOffsetY: isAnything,
    globalAlpha: isAnything,
    globalCompositeOperation: isAnything,
    font: isAnything,
    textAlign: isAnything,
    textBaseline: isAnything,
    direction: isAnything,
    letterSpacing: isAnything,
    wordSpacing: isAnything,
    fontKerning: isAnything,
    fontStretch: isAnything,
    fontVariantCaps: isAnything,
    textRendering: isAnything,
    lang: isAnything,
};

let idOf;

const paintOf = (id, assigned) => assigned && fillId(assigned) === id ? assigned : new CanvasGradient(id);

export class CanvasRenderingContext2D {
    #rid;
    #pixels;  // keeps them alive
    #imageSmoothingEnabled = true;
    #imageSmoothingQuality = "low";
    #filter = "none";
    // The gradient or pattern that was assigned last to each style, and those of the saved states.
    #paints = { __proto__: null, fill: undefined, stroke: undefined };
    #savedPaints = new List();

    constructor(rid, pixels) {
        this.#rid = rid;
        this.#pixels = pixels;
    }
    static { idOf = context => context.#rid; }

    // --- State

    save() {
        ops.internal_canvas_save(this.#rid);
        this.#savedPaints.push({ __proto__: null, ...this.#paints });
    }
    restore() {
        ops.internal_canvas_restore(this.#rid);
        this.#paints = this.#savedPaints.pop() ?? this.#paints;
    }
    reset() {
        resetContext(this.#rid);
        this.#savedPaints = new List();
        this.#imageSmoothingEnabled = true;
        this.#imageSmoothingQuality = "low";
        this.#filter = "none";
    }
    isContextLost() { return false; }

    setLineDash(segments) {
        if (!isArray(segments)) return;
        for (let i = 0; i < segments.length; i++) {
            if (!isFinite(segments[i]) || segments[i] < 0) return;
        }
        ops.internal_canvas_set_line_dash(this.#rid, segments.length % 2 ? [...segments, ...segments] : segments);
    }
    getLineDash() {
        const json = ops.internal_canvas_get_line_dash(this.#rid);
        try {
            return parseJSON(json).dash;
        } catch {  // some length is infinite
            return json.slice(json.indexOf("[") + 1, json.indexOf("]")).split(",").map(parseFloat).filter(isFinite);
        }
    }
    get lineDashOffset() { return getLineDashOffset(this.#rid); }
    set lineDashOffset(value) {
        if (isFinite(value)) ops.internal_canvas_set_line_dash(this.#rid, undefined, value);
    }

    // These three have no effect on drawing.
    get imageSmoothingEnabled() { return this.#imageSmoothingEnabled; }
    set imageSmoothingEnabled(value) { this.#imageSmoothingEnabled = !!value; }
    get imageSmoothingQuality() { return this.#imageSmoothingQuality; }
    set imageSmoothingQuality(value) {
        if (value === "low" || value === "medium" || value === "high") this.#imageSmoothingQuality = value;
    }
    get filter() { return this.#filter; }
    set filter(value) { this.#filter = typeof value === "string" ? value : "none"; }

    // --- Paints

    get fillStyle() {
        const style = ops.internal_canvas_get_fill_style(this.#rid);
        return typeof style === "number" ? paintOf(style, this.#paints.fill) : style;
    }
    set fillStyle(value) {
        if (typeof value === "string") {
            ops.internal_canvas_set_fill_style(this.#rid, value);
        } else {
            const id = fillId(value);
            ops.internal_canvas_set_fill_style(this.#rid, id);
            if (ops.internal_canvas_get_fill_style(this.#rid) === id) this.#paints.fill = value;
        }
    }
    get strokeStyle() {
        const style = ops.internal_canvas_get_stroke_style(this.#rid);
        return typeof style === "number" ? paintOf(style, this.#paints.stroke) : style;
    }
    set strokeStyle(value) {
        if (typeof value === "string") {
            ops.internal_canvas_set_stroke_style(this.#rid, value);
        } else {
            const id = fillId(value);
            ops.internal_canvas_set_stroke_style(this.#rid, id);
            if (ops.internal_canvas_get_stroke_style(this.#rid) === id) this.#paints.stroke = value;
        }
    }
    createLinearGradient(x0, y0, x1, y1) {
        return new CanvasGradient(ops.internal_canvas_create_linear_gradient(x0, y0, x1, y1));
    }
    createRadialGradient(x0, y0, r0, x1, y1, r1) {
        return new CanvasGradient(ops.internal_canvas_create_radial_gradient(x0, y0, r0, x1, y1, r1));
    }
    createConicGradient(startAngle, x, y) {
        return new CanvasGradient(ops.internal_canvas_create_conic_gradient(startAngle, x, y));
    }
    createPattern(image, repetition) { return createPattern(image, repetition); }

    // --- The transform

    rotate(angle) { ops.internal_canvas_rotate(this.#rid, angle); }
    scale(x, y) { ops.internal_canvas_scale(this.#rid, x, y); }
    translate(x, y) { ops.internal_canvas_translate(this.#rid, x, y); }
    transform(a, b, c, d, e, f) { ops.internal_canvas_transform(this.#rid, a, b, c, d, e, f); }
    setTransform(aOrMatrix, b, c, d, e, f) {
        if (typeof aOrMatrix === "number") {
            ops.internal_canvas_set_transform(this.#rid, aOrMatrix, b, c, d, e, f);
        } else {
            const matrix = parseMatrixInit(aOrMatrix);
            ops.internal_canvas_set_transform(this.#rid, matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f);
        }
    }
    resetTransform() { ops.internal_canvas_reset_transform(this.#rid); }
    getTransform() { return new DOMMatrix(parseJSON(ops.internal_canvas_get_transform(this.#rid))); }

    // --- The current path

    beginPath() { ops.internal_canvas_begin_path(this.#rid); }
    closePath() { ops.internal_canvas_close_path(this.#rid); }
    moveTo(x, y) { ops.internal_canvas_move_to(this.#rid, x, y); }
    lineTo(x, y) { ops.internal_canvas_line_to(this.#rid, x, y); }
    quadraticCurveTo(cpx, cpy, x, y) { ops.internal_canvas_quadratic_curve_to(this.#rid, cpx, cpy, x, y); }
    bezierCurveTo(cp1x, cp1y, cp2x, cp2y, x, y) {
        ops.internal_canvas_bezier_curve_to(this.#rid, cp1x, cp1y, cp2x, cp2y, x, y);
    }
    arc(x, y, radius, startAngle, endAngle, counterclockwise) {
        if (!isFinite(x) || !isFinite(y) || !isFinite(radius) || !isFinite(startAngle) || !isFinite(endAngle)) return;
        if (radius < 0) throw new DOMException(`The radius provided (${radius}) is negative.`, "IndexSizeError");
        ops.internal_canvas_arc(this.#rid, x, y, radius, startAngle, endAngle, !!counterclockwise);
    }
    arcTo(x1, y1, x2, y2, radius) { ops.internal_canvas_arc_to(this.#rid, x1, y1, x2, y2, radius); }
    ellipse(x, y, radiusX, radiusY, rotation, startAngle, endAngle, counterclockwise) {
        ops.internal_canvas_ellipse(
            this.#rid, x, y, radiusX, radiusY, rotation, startAngle, endAngle, counterclockwise);
    }
    rect(x, y, width, height) { ops.internal_canvas_rect(this.#rid, x, y, width, height); }
    roundRect(x, y, width, height, radii) {
        const corners = normalizeRoundRectRadii(radii);
        ops.internal_canvas_round_rect(
            this.#rid, x, y, width, height, corners[0], corners[1], corners[2], corners[3]);
    }

    // --- Drawing. A path given as an argument takes the place of the current one.

    fill(pathOrRule, fillRule) {
        if (isPath2D(pathOrRule)) ops.internal_canvas_fill_path2d(this.#rid, pathOrRule.getRid(), fillRule);
        else ops.internal_canvas_fill(this.#rid, pathOrRule);
    }
    stroke(path) {
        if (isPath2D(path)) ops.internal_canvas_stroke_path2d(this.#rid, path.getRid());
        else ops.internal_canvas_stroke(this.#rid);
    }
    clip(pathOrRule, fillRule) {
        if (isPath2D(pathOrRule)) ops.internal_canvas_clip_path2d(this.#rid, pathOrRule.getRid(), fillRule);
        else ops.internal_canvas_clip_current(this.#rid, pathOrRule);
    }
    isPointInPath(pathOrX, xOrY, yOrRule, fillRule) {
        if (!isPath2D(pathOrX)) {
            return ops.internal_canvas_is_point_in_current_path(
                this.#rid, pathOrX, xOrY, typeof yOrRule === "string" ? yOrRule : "nonzero");
        }
        const rule = typeof yOrRule === "string" ? yOrRule : fillRule;
        return ops.internal_canvas_is_point_in_path(pathOrX.getRid(), xOrY, yOrRule ?? 0, rule || "nonzero");
    }
    isPointInStroke(pathOrX, xOrY, y) {
        return isPath2D(pathOrX)
            ? ops.internal_canvas_is_point_in_stroke(pathOrX.getRid(), xOrY, y ?? 0, this.lineWidth)
            : ops.internal_canvas_is_point_in_current_stroke(this.#rid, pathOrX, xOrY, this.lineWidth);
    }
    fillRect(x, y, width, height) { ops.internal_canvas_fill_rect(this.#rid, x, y, width, height); }
    strokeRect(x, y, width, height) { ops.internal_canvas_stroke_rect(this.#rid, x, y, width, height); }
    clearRect(x, y, width, height) { ops.internal_canvas_clear_rect(this.#rid, x, y, width, height); }

    // --- Text

    measureText(text) {
        const values = parseJSON(ops.internal_canvas_measure_text(this.#rid, text));
        return new TextMetrics(...metrics.map(name => values[name]));
    }
    fillText(text, x, y, maxWidth) { ops.internal_canvas_fill_text(this.#rid, text, x, y, maxWidth); }
    strokeText(text, x, y, maxWidth) { ops.internal_canvas_stroke_text(this.#rid, text, x, y, maxWidth); }

    // --- Images and pixels

    drawImage(image, ...numbers) {
        const rid = image.__getRid(), draw = ops.internal_canvas_draw_image;
        switch (numbers.length) {
            case 2: {
                const { width, height } = image;
                return draw(this.#rid, rid, 0, 0, width, height, numbers[0], numbers[1], width, height);
            }
            case 4:
                return draw(this.#rid, rid, 0, 0, image.width, image.height, ...numbers);
            case 8:
                return draw(this.#rid, rid, ...numbers);
        }
        throw new TypeError(`Invalid number of arguments to drawImage: ${numbers.length}`);
    }
    createImageData(widthOrImageData, height) {
        if (typeof widthOrImageData === "number") {
            if (height === undefined || !isFinite(height))
                throw new TypeError("createImageData: height is required when width is a number");
            return makeImageData(widthOrImageData, height);
        }
        if (widthOrImageData instanceof ImageData)
            return makeImageData(widthOrImageData.width, widthOrImageData.height);
        throw new TypeError("createImageData: expected a number or ImageData instance.");
    }
    getImageData(sx, sy, sw, sh) { return makeImageData(sw, sh, getPixels(this.#rid, sx, sy, sw, sh)); }
    putImageData(imageData, dx, dy, dirtyX, dirtyY, dirtyWidth, dirtyHeight) {
        const pixels = pixelsOf(imageData), { width, height } = imageData;
        if (dirtyX !== undefined) {
            // Only the whole image can be put, but an area without pixels asks for nothing.
            const [left, right] = within(dirtyX, dirtyWidth ?? width, width);
            const [top, bottom] = within(dirtyY ?? 0, dirtyHeight ?? height, height);
            if (left >= right || top >= bottom) return;
            if (left !== 0 || top !== 0 || right !== width || bottom !== height) {
                throw new DOMException("putImageData dirty-rect form is not yet supported by the Quillmere renderer; omit "
                    + "the dirty-rect arguments or pass the full image bounds.", "NotSupportedError");
            }
        }
        putPixels(this.#rid, pixels, width, height, dx, dy);
    }
}

/// The part of 0 to `size` that a length from `start` on covers; negative ones go backwards.
function within(start, length, size) {
    const end = start + length, low = start < end ? start : end, high = start < end ? end : start;
    return [low < 0 ? 0 : low, high > size ? size : high];
}

for (const name in settings) {
    const place = name.replace(/[A-Z]/g, letter => `_${letter.toLowerCase()}`), accepts = settings[name];
    const read = ops[`internal_canvas_get_${place}`], write = ops[`internal_canvas_set_${place}`];
    Object.defineProperty(CanvasRenderingContext2D.prototype, name, {
        get() { return read(idOf(this)); },
        set(value) { if (accepts(value)) write(idOf(this), value); },
        configurable: true,
    });
}
