// Path2D: a path that is built once and drawn often. Its lines and curves lie on the native side; the object has their id.

import { builtin, isArray } from "quillmere:internal/kit";
import { parseMatrixInit } from "quillmere:internal/canvas/matrix";

const { ops, ownPath } = import.meta.native;
const { isFinite } = builtin("number_constructor");

/// Whether a context's method was given a path.
export const isPath2D = value => typeof value === "object" && value !== null && typeof value.getRid === "function";

function toRadius(radius) {
    if (radius === undefined) return 0;
    if (typeof radius === "number") {
        if (!isFinite(radius) || radius < 0)
            throw new RangeError(`The radius provided (${radius}) is negative or non-finite.`);
        return radius;
    }
    const rx = typeof radius.x === "number" ? radius.x : 0, ry = typeof radius.y === "number" ? radius.y : 0;
    if (!isFinite(rx) || rx < 0 || !isFinite(ry) || ry < 0)
        throw new RangeError(`A radius provided (${rx},${ry}) is negative or non-finite.`);
    return rx > ry ? rx : ry;
}

/// The radii of the corners, clockwise from the top left one, of the one to four that CSS knows.
export function normalizeRoundRectRadii(radii) {
    if (radii === undefined || radii === null) return [0, 0, 0, 0];
    if (!isArray(radii)) {
        const radius = toRadius(radii);
        return [radius, radius, radius, radius];
    }
    if (radii.length === 0) return [0, 0, 0, 0];
    if (radii.length > 4) throw new RangeError(`roundRect accepts at most 4 radii, received ${radii.length}.`);
    const topLeft = toRadius(radii[0]);
    const topRight = radii.length > 1 ? toRadius(radii[1]) : topLeft;
    const bottomRight = radii.length > 2 ? toRadius(radii[2]) : topLeft;
    const bottomLeft = radii.length > 3 ? toRadius(radii[3]) : topRight;
    return [topLeft, topRight, bottomRight, bottomLeft];
}

export class Path2D {
    #rid;   // null when it was made from malformed data
    #life;  // keeps the native path alive

    constructor(path) {
        this.#rid = isPath2D(path) ? ops.internal_path2d_create_from_path(path.getRid())
            : typeof path === "string" ? ops.internal_path2d_create_from_svg(path)
            : ops.internal_path2d_create();
        this.#life = ownPath(this.#rid);
    }
    getRid() { return this.#rid; }

    addPath(path, transform) {
        const { a, b, c, d, e, f } = parseMatrixInit(transform);
        ops.internal_path2d_add_path(this.#rid, path.getRid(), a, b, c, d, e, f);
    }
    moveTo(x, y) { ops.internal_path2d_move_to(this.#rid, x, y); }
    lineTo(x, y) { ops.internal_path2d_line_to(this.#rid, x, y); }
    quadraticCurveTo(cpx, cpy, x, y) { ops.internal_path2d_quadratic_curve_to(this.#rid, cpx, cpy, x, y); }
    bezierCurveTo(cp1x, cp1y, cp2x, cp2y, x, y) {
        ops.internal_path2d_bezier_curve_to(this.#rid, cp1x, cp1y, cp2x, cp2y, x, y);
    }
    arc(x, y, radius, startAngle, endAngle, counterclockwise) {
        ops.internal_path2d_arc(this.#rid, x, y, radius, startAngle, endAngle, !!counterclockwise);
    }
    arcTo(x1, y1, x2, y2, radius) { ops.internal_path2d_arc_to(this.#rid, x1, y1, x2, y2, radius); }
    ellipse(x, y, radiusX, radiusY, rotation, startAngle, endAngle, counterclockwise) {
        ops.internal_path2d_ellipse(
            this.#rid, x, y, radiusX, radiusY, rotation, startAngle, endAngle, !!counterclockwise);
    }
    rect(x, y, w, h) { ops.internal_path2d_rect(this.#rid, x, y, w, h); }
    roundRect(x, y, w, h, radii) {
        ops.internal_path2d_round_rect(this.#rid, x, y, w, h, normalizeRoundRectRadii(radii));
    }
    closePath() { ops.internal_path2d_close_path(this.#rid); }

    isPointInPath(x, y, fillRule) {
        return ops.internal_canvas_is_point_in_path(this.#rid, x, y, fillRule || "nonzero");
    }
    isPointInStroke(x, y, lineWidth) {
        return ops.internal_canvas_is_point_in_stroke(this.#rid, x, y, lineWidth || 1);
    }
}
