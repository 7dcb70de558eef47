// Texts: what they measure, and where they are drawn.

import { check } from "../fixtures/check.js";

const canvas = new OffscreenCanvas(200, 100), context = canvas.getContext("2d");
context.font = "20px sans-serif";
const near = (found, wanted, what) => {
    if (!(Math.abs(found - wanted) < 0.01)) throw new Error(`${what}: ${found}, not ${wanted}`);
};
const width = text => context.measureText(text).width;

// --- Measuring

near(width("ab ab"), width("ab") * 2 + width("a b") - width("ab"), "widths add up");
check(() => width("مر") === width("م") + width("ر"), false);  // they join
near(width("ab\nabc"), width("abc"), "the longest line counts");
near(width("a\tb\r\na"), width("a b"), "control characters have no shape");
const plain = width("a b");
context.letterSpacing = "1px";
context.wordSpacing = "0.1em";
near(width("a b"), plain + 2 + 2, "spacing");
const metrics = context.measureText("x");
near(metrics.fontBoundingBoxAscent + metrics.fontBoundingBoxDescent, 24, "the line's height");
near(metrics.hangingBaseline, 0.8 * metrics.fontBoundingBoxAscent, "the hanging baseline");
near(metrics.ideographicBaseline, -metrics.fontBoundingBoxDescent, "the ideographic baseline");
for (const text of ["", " \n ", "\uD800"]) check(() => width(text), 0);
check(() => __quillmere__.internal_canvas_measure_text(999, "a").startsWith('{"width":0,"actualBoundingBoxLeft":0,'), true);

// --- Drawing

/// The box around everything that isn't transparent: [left, top, right, bottom].
const box = () => {
    const { data } = context.getImageData(0, 0, 200, 100);
    const found = [200, 100, 0, 0];
    for (let i = 3; i < data.length; i += 4) {
        if (data[i] === 0) continue;
        const x = (i >> 2) % 200, y = Math.floor((i >> 2) / 200);
        found[0] = Math.min(found[0], x), found[1] = Math.min(found[1], y);
        found[2] = Math.max(found[2], x + 1), found[3] = Math.max(found[3], y + 1);
    }
    return found;
};
const drawn = (text, settings) => {
    context.reset();
    Object.assign(context, { font: "20px sans-serif", ...settings });
    context.fillText(text, 100, 50);
    return box();
};
const checkBox = (what, isRight, found) => {
    if (!isRight(...found)) throw new Error(`${what}: ${found}`);
};
checkBox("on the baseline, behind the point", (left, top, right, bottom) => left >= 100 && left < 104 && top > 30 && bottom === 50, drawn("HH"));
checkBox("in front of the point", (left, top, right) => right <= 100 && right > 95, drawn("HH", { textAlign: "end" }));
checkBox("in the middle", (left, top, right) => Math.abs(left + right - 200) < 4, drawn("HH", { textAlign: "center" }));
checkBox("below the point", (left, top) => top >= 50, drawn("HH", { textBaseline: "top" }));
checkBox("above the point", (left, top, right, bottom) => bottom < 50, drawn("HH", { textBaseline: "bottom" }));
checkBox("two lines", (left, top, right, bottom) => bottom === 74, drawn("HH\nHH"));
checkBox("nothing", left => left === 200, drawn(" "));

context.reset();
context.font = "100px sans-serif";
context.strokeStyle = context.createLinearGradient(0, 0, 1, 1);
context.strokeText("\u2588", 20, 80);  // a full block, filled; gradients give black
check(() => String(context.getImageData(40, 40, 1, 1).data), "0,0,0,255");
