// Every setting of a context: what is taken, what reads back, and that save, restore and reset cover all of them.

import { check } from "../fixtures/check.js";

const canvas = new OffscreenCanvas(8, 8), context = canvas.getContext("2d");

// [name, value in a new context, [value that is set, value that reads back]...]
const settings = [
    ["lineWidth", 1, [3.5, 3.5], [0, 3.5], [-1, 3.5], [Infinity, 3.5], ["5", 3.5]],
    ["miterLimit", 10, [2, 2], [0, 2], [NaN, 2]],
    ["lineCap", "butt", ["round", "round"], ["Square", "round"], ["square", "square"]],
    ["lineJoin", "miter", ["bevel", "bevel"], ["sharp", "bevel"], ["round", "round"]],
    ["shadowBlur", 0, ["2.5", 2.5], [-5, 0], [4, 4]],
    ["shadowColor", "rgba(0, 0, 0, 0)", ["red", "rgb(255, 0, 0)"], ["reddish", "rgb(255, 0, 0)"]],
    ["shadowOffsetX", 0, [-3, -3]],
    ["shadowOffsetY", 0, [4, 4]],
    ["globalAlpha", 1, [2, 1], [-1, 0], [NaN, 0], ["0.5", 0.5], [0.3, Math.fround(0.3)]],
    ["globalCompositeOperation", "source-over", ["multiply", "multiply"], ["Multiply", "multiply"], ["", "multiply"]],
    ["font", "10px sans-serif", ["bold  12px 'Arial'", "bold  12px 'Arial'"], ["12pt Arial", "bold  12px 'Arial'"],
        ["1px \uD800", "10px sans-serif"]],
    ["textAlign", "start", ["center", "center"], ["middle", "start"], ["right", "right"]],
    ["textBaseline", "alphabetic", ["top", "top"], ["center", "alphabetic"], ["hanging", "hanging"]],
    ["direction", "inherit", ["rtl", "rtl"], ["auto", "inherit"], ["ltr", "ltr"]],
    ["letterSpacing", "0px", [" 2px ", " 2px "], ["2 px", "2 px"], ["px", "2 px"], ["infpx", "2 px"], ["-1.5em", "-1.5em"]],
    ["wordSpacing", "0px", ["1e3px", "1e3px"], ["2pt", "1e3px"], [2, "1e3px"]],
    ["fontKerning", "auto", ["none", "none"], ["some", "none"]],
    ["fontStretch", "normal", ["expanded", "expanded"], ["Condensed", "expanded"]],
    ["fontVariantCaps", "normal", ["unicase", "unicase"], ["", "unicase"]],
    ["textRendering", "auto", ["optimizeSpeed", "optimizeSpeed"], ["optimizespeed", "optimizeSpeed"]],
    ["lang", "inherit", ["de", "de"], ["\uDC00", ""], [5, "5"]],
    ["lineDashOffset", 0, [2.5, 2.5], [NaN, 2.5], ["3", 2.5]],
    ["fillStyle", "rgb(0, 0, 0)", ["rgba(0, 0, 0, 0.3)", "rgba(0, 0, 0, 0.3)"], ["none", "rgba(0, 0, 0, 0.3)"]],
    ["strokeStyle", "rgb(0, 0, 0)", ["#123456", "rgb(18, 52, 86)"], ["hsl(0, 100%, 50%", "rgb(255, 0, 0)"]],
];
const read = () => JSON.stringify(settings.map(([name]) => context[name]));
const initial = read();

context.save();
for (const [name, first, ...cases] of settings) {
    check(() => context[name], first, name);
    for (const [given, wanted] of cases) {
        context[name] = given;
        check(() => context[name], wanted, `${name} after ${String(given).toWellFormed()}`);
    }
}
context.setLineDash([1, 2, 3]);
context.rotate(1);
const changed = read();
context.save();
context.reset();
check(() => read(), initial, "all settings after reset()");
check(() => String(context.getLineDash()), "");
check(() => context.getTransform().isIdentity, true);
context.restore();
check(() => read(), initial, "all settings after a restore() too many");

context.lineDashOffset = 7;
context.save();
for (const [name, , [value]] of settings) context[name] = value;
context.restore();
check(() => context.lineDashOffset, 7);

// Three settings are remembered by the context alone, and are none of its state.
context.save();
context.imageSmoothingEnabled = 0;
context.imageSmoothingQuality = "high";
context.imageSmoothingQuality = "best";
context.filter = "blur(2px)";
context.restore();
check(() => String([context.imageSmoothingEnabled, context.imageSmoothingQuality, context.filter]), "false,high,blur(2px)");
context.filter = 5;
check(() => context.filter, "none");

// --- Dashes

for (const [given, wanted] of [[[1, 2], "1,2"], [[5], "5,5"], [[1, -1], "5,5"], [[1, NaN], "5,5"], ["1,2", "5,5"],
    [[0.5, 1e21], "0.5,1e+21"], [[], ""]]) {
    context.setLineDash(given);
    check(() => String(context.getLineDash()), String(wanted));
}
const { internal_canvas_set_line_dash: setDash, internal_canvas_get_line_dash: getDash } = __quillmere__;
for (const [given, wanted] of [["[1.5, 2]", "[1.5,2]"], ["1,,x, 2 ", "[1,2]"], ["3 4", "[]"], [[1e21, 1e-7], "[1000000000000000000000,0.0000001]"]]) {
    setDash(canvas.rid, given, 5);
    check(() => getDash(canvas.rid), `{"dash":${wanted},"offset":5}`);
}
setDash(canvas.rid, { toString() { throw 1; } });
check(() => String(context.getLineDash()), "1e+21,1e-7");
check(() => getDash(999), '{"dash":[],"offset":0}');

// --- Transforms

const transformed = (...steps) => {
    context.resetTransform();
    for (const [name, ...parameters] of steps) context[name](...parameters);
    return String(context.getTransform());
};
check(() => transformed(["translate", 10, 0], ["scale", 2, 2]), "matrix(2, 0, 0, 2, 10, 0)");
check(() => transformed(["scale", 2, 2], ["translate", 10, 0]), "matrix(2, 0, 0, 2, 20, 0)");
check(() => transformed(["rotate", Math.PI / 2]), "matrix(6.123233995736766e-17, 1, -1, 6.123233995736766e-17, 0, 0)");
check(() => transformed(["transform", 1, 2, 3, 4, 5, 6], ["transform", 1, 2, 3, 4, 5, 6]), "matrix(7, 10, 15, 22, 28, 40)");
check(() => transformed(["setTransform", { e: 5 }]), "matrix(1, 0, 0, 1, 5, 0)");
check(() => transformed(["setTransform", 2, 0, 0, 2, 5, 5], ["setTransform", null]), "matrix(1, 0, 0, 1, 0, 0)");
check(() => {
    try {
        transformed(["scale", 2]);
    } catch (error) {
        throw error.name;
    }
}, "SyntaxError");
context.resetTransform();
check(() => __quillmere__.internal_canvas_get_transform(canvas.rid), '{"a":1,"b":0,"c":0,"d":1,"e":0,"f":0}');

// --- Paints

const gradient = context.createLinearGradient(0, 0, 1, 0), other = canvas.getContext("2d");
context.fillStyle = context.strokeStyle = gradient;
check(() => context.fillStyle, gradient);
check(() => context.strokeStyle, gradient);
check(() => other.fillStyle === gradient, false);
check(() => other.fillStyle instanceof CanvasGradient, true);
check(() => { context.fillStyle = null; }, "TypeError: Cannot read property 'Symbol([[fillId]])' of null.");
context.fillStyle = 5;
check(() => context.fillStyle, gradient);
context.save();
context.fillStyle = context.createConicGradient(0, 0, 0);
context.restore();
check(() => context.fillStyle, gradient);
check(() => gradient.addColorStop("0.5", "red"), "IndexSizeError: The offset provided (0.5) is outside the range [0, 1].");
check(() => gradient.addColorStop(0, 42), "SyntaxError: The color provided is not a string.");
check(() => gradient.addColorStop(0, "reddish"), "Error: Unknown color name: reddish");
check(() => context.createPattern({ __getRid: () => 0 }, "REPEAT"), "TypeError: Invalid repetition value: REPEAT");
check(() => context.createPattern({}, "repeat"), null);

// Gradients go with the last object that stands for them, but not while a state paints with them.
canvas.getContext("2d").fillStyle = context.createLinearGradient(0, 0, 1, 0);
for (let i = 0; i < 1000; i++) context.createLinearGradient(0, 0, 1, 0);
context.fillStyle.addColorStop(0, "red");
