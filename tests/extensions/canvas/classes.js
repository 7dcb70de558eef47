// OffscreenCanvas, Path2D and the matrices: how they are made, and that a canvas is over once it is disposed of.

import { check } from "../fixtures/check.js";

const disposed = "InvalidStateError: The OffscreenCanvas has been disposed";

// --- Canvases

const canvas = new OffscreenCanvas("300", 150.9);
check(() => String([canvas.getWidth(), canvas.getHeight(), canvas.rid]), "300,150,0");
for (const [width, height] of [[0, 5], [5, -1], [8193, 1], [2 ** 32, 2 ** 32]])
    check(() => new OffscreenCanvas(width, height), "RangeError: The sides of a canvas have 1 to 8192 pixels");
check(() => new OffscreenCanvas(1, 1).rid, 1);

const context = canvas.getContext("2d"), fillRect = context.fillRect;
check(() => canvas.getContext("2D"), null);
check(() => canvas.getContext("2d") === context, false);
check(() => context.fillRect === fillRect, false);
canvas.dispose();
canvas.dispose();
for (const use of [() => canvas.rid, () => canvas.getWidth(), () => canvas.getContext("2d"), () => canvas.render(),
    () => context.fillStyle, () => { context.lineWidth = 2; }, () => context.fillRect(0, 0, 1, 1), () => fillRect(0, 0, 1, 1)])
    check(use, disposed);
check(() => __quillmere__.internal_canvas_dispose(0), false);
check(() => __quillmere__.internal_canvas_get_font(0), "10px sans-serif");

// Canvases and images that nobody can reach give their memory back; those that can be reached stay.
const kept = new OffscreenCanvas(1000, 1000).getContext("2d");
kept.fillStyle = "red";
kept.fillRect(0, 0, 1, 1);
for (let i = 0; i < 300; i++) new OffscreenCanvas(2000, 2000).getContext("2d").fillRect(0, 0, 1, 1);
check(() => String(kept.getImageData(0, 0, 1, 1).data), "255,0,0,255");

// --- Paths

check(() => String([new Path2D().getRid(), new Path2D("   ").getRid(), new Path2D("10 20").getRid()]), "0,1,");
const square = new Path2D("M 0 0 h 10 v 10 h -10 z"), copy = new Path2D(square);
copy.rect(20, 0, 10, 10);
check(() => String([copy.isPointInPath(25, 5), square.isPointInPath(25, 5)]), "true,false");
copy.addPath(square, [2, 0, 0, 2, 40, 0]);
check(() => String([copy.isPointInPath(59, 19), copy.isPointInPath(61, 19)]), "true,false");
copy.addPath(square, { a: NaN, e: 100 });
check(() => copy.isPointInPath(105, 5), true);
check(() => square.isPointInStroke(0, 5.4), true);
check(() => square.isPointInStroke(0.6, 5), false);

// What was malformed names no path, not the first one.
const malformed = new Path2D("10 20");
malformed.rect(0, 0, 10, 10);
check(() => String([malformed.isPointInPath(5, 5), new Path2D(malformed).isPointInPath(5, 5)]), "false,false");

for (const [radii, message] of [
    [-1, "The radius provided (-1) is negative or non-finite."],
    [{ x: 2, y: -1 }, "A radius provided (2,-1) is negative or non-finite."],
    [[1, 2, 3, 4, 5], "roundRect accepts at most 4 radii, received 5."],
]) check(() => square.roundRect(0, 0, 10, 10, radii), `RangeError: ${message}`);
const round = __quillmere__.internal_path2d_round_rect;
for (const [radii, cut] of [["[5, 1]", true], ["1, x, 5", false], ["5, x, 1", true], [undefined, true], [0, false]]) {
    const path = new Path2D();
    round(path.getRid(), 0, 0, 10, 10, radii);
    check(() => path.isPointInPath(0.5, 0.5), !cut, `the corner with radii ${radii}`);
}

// --- Matrices

check(() => String(new DOMMatrix([1, 2, 3, 4, 5, 6])), "matrix(1, 2, 3, 4, 5, 6)");
check(() => String(new DOMMatrix(Array.from({ length: 16 }, (_, i) => i))), "matrix(0, 1, 4, 5, 12, 13)");
check(() => new DOMMatrix([1, 2, 3]), "TypeError: DOMMatrix constructor: array must have length 6 or 16, got 3");
check(() => String(new DOMMatrix("rotate(5deg) matrix( 2,0 , 0,2,-1e1,.5) x")), "matrix(2, 0, 0, 2, -10, 0.5)");
check(() => String(new DOMMatrix("scale(2)")), "matrix(1, 0, 0, 1, 0, 0)");
check(() => String(new DOMMatrix({ m11: 2, a: 3, b: null, m12: 7 })), "matrix(3, 7, 0, 1, 0, 0)");
const matrix = new DOMMatrix([2, 0, 0, 4, 10, 20]);
check(() => String(matrix.multiply(matrix.inverse())), "matrix(1, 0, 0, 1, 0, 0)");
check(() => String(new DOMMatrixReadOnly([2, 0, 0, 0, 0, 0]).inverse()), "matrix(NaN, NaN, NaN, NaN, NaN, NaN)");
check(() => String(matrix.translate(1).scale(2)), "matrix(4, 0, 0, 8, 12, 20)");
check(() => matrix.translateSelf(1, 1).scaleSelf(0.5, 0.25), matrix);
check(() => String([matrix.toFloat32Array(), matrix.isIdentity, matrix.m41]), "1,0,0,1,12,24,false,12");
check(() => String(Object.values(matrix.rotateSelf(90).transformPoint({ x: 1, y: 0 }))), "12,25");

// Canvases that nobody has any more don't stay.
const make = () => new OffscreenCanvas(500, 500).rid, lost = make();
for (let i = 0; i < 100; i++) make();
check(() => __quillmere__.internal_canvas_get_width(lost), 0);
