// What lands on the canvas, looked at inside of shapes, where no smoothing plays a part.

import { check } from "../fixtures/check.js";

const canvas = new OffscreenCanvas(100, 100), context = canvas.getContext("2d");
const turn = 2 * Math.PI;
const at = (x, y) => context.getImageData(x, y, 1, 1).data.join();
/// Draws on a transparent canvas, then compares pixels: { "x,y": "red,green,blue,alpha" or a colour's name }.
const colors = { red: "255,0,0,255", lime: "0,255,0,255", blue: "0,0,255,255", none: "0,0,0,0" };
const checkPicture = (what, draw, pixels) => {
    context.reset();
    context.fillStyle = "red";
    context.strokeStyle = "blue";
    draw();
    for (const place in pixels) check(() => at(...place.split(",")), colors[pixels[place]] ?? pixels[place], `${what}: ${place}`);
};

// --- Filling

const nested = () => {
    context.beginPath();
    context.rect(10, 10, 80, 80);
    context.rect(30, 30, 40, 40);
};
checkPicture("non-zero", () => { nested(); context.fill(); }, { "20,20": "red", "50,50": "red", "5,5": "none" });
checkPicture("evenodd", () => { nested(); context.fill("evenodd"); }, { "20,20": "red", "50,50": "none" });
checkPicture("a Path2D, evenodd", () => {
    const path = new Path2D("M 10 10 H 90 V 90 H 10 Z M 30 30 H 70 V 70 H 30 Z");
    context.fill(path, "evenodd");
}, { "20,20": "red", "50,50": "none" });
checkPicture("a ring", () => {
    context.arc(50, 50, 40, 0, turn);
    context.arc(50, 50, 20, 0, turn, true);
    context.fill();
}, { "50,20": "red", "50,50": "none", "80,50": "red" });
checkPicture("a round rectangle that turns the other way round", () => {
    context.roundRect(10, 10, 80, 80, [5, 30, 5]);
    context.roundRect(70, 30, -40, 40, 5);
    context.fill();
}, { "50,20": "red", "50,50": "none", "80,50": "red", "87,13": "none", "13,87": "none" });
checkPicture("a slice", () => {
    context.lineTo(50, 50);
    context.arc(50, 50, 40, 0, turn / 4);
    context.fill();
}, { "60,60": "red", "40,60": "none" });
checkPicture("a path is transformed when it is drawn", () => {
    context.rect(0, 0, 10, 10);
    context.translate(50, 0);
    context.scale(2, 2);
    context.fill();
}, { "65,15": "red", "5,5": "none" });
checkPicture("no way through a flat transform", () => {
    context.scale(1, 0);
    context.fillRect(0, 0, 100, 100);
    context.resetTransform();
    context.fillRect(0, 0, 10, 10);
}, { "5,5": "red", "50,0": "none" });
for (const far of [1e5, 1e7, 1e12]) {
    checkPicture(`corners ${far} away`, () => {
        context.moveTo(0, 100);
        context.lineTo(-far, -far + 1);
        context.lineTo(far, -far);
        context.lineTo(100, 100);
        context.fill();
        context.lineWidth = 10;
        context.beginPath();
        context.moveTo(-far, 50);
        context.lineTo(far, 50);
        context.stroke();
    }, { "50,20": "red", "50,80": "red", "50,50": "blue" });
}

// --- Lines

const corner = () => {
    context.beginPath();
    context.moveTo(20, 80);
    context.lineTo(20, 20);
    context.lineTo(80, 20);
    context.lineWidth = 20;
    context.stroke();
};
checkPicture("a miter", corner, { "12,12": "blue", "50,20": "blue", "50,50": "none" });
checkPicture("a bevel", () => { context.lineJoin = "bevel"; corner(); }, { "12,12": "none", "17,17": "blue" });
checkPicture("a miter beyond its limit", () => { context.miterLimit = 1; corner(); }, { "12,12": "none" });
checkPicture("square ends", () => { context.lineCap = "square"; corner(); }, { "85,20": "blue" });
checkPicture("one coverage", () => { context.globalAlpha = 0.5; corner(); }, { "20,20": "0,0,255,128", "20,50": "0,0,255,128" });
checkPicture("a line there and back looks like one", () => {
    context.moveTo(10, 50);
    context.lineTo(90, 50);
    context.closePath();
    context.stroke();
}, { "50,49": "0,0,255,128", "50,50": "0,0,255,128", "50,48": "none" });
checkPicture("a wide line around a small circle meets itself", () => {
    context.lineWidth = 20;
    context.arc(50, 50, 12, 0, turn);
    context.stroke();
}, { "69,51": "blue", "69,48": "blue", "50,69": "blue", "50,50": "none" });
checkPicture("the inner side of a wide line crosses itself in a tight bend", () => {
    context.lineWidth = 40;
    context.moveTo(50, 50);
    context.bezierCurveTo(60, 70, 40, 70, 51, 50);
    context.stroke();
}, { "50,46": "blue", "44,49": "none", "50,75": "blue" });
checkPicture("curves that touch in a tip have no miter", () => {
    context.lineWidth = 1.5;
    context.miterLimit = 50;
    context.stroke(new Path2D("M 20 20 C 40 20 50 30 50 50 C 50 30 60 20 80 20"));
}, { "50,55": "none" });
checkPicture("a closed circle has no corner where rounding leaves a gap", () => {
    context.lineWidth = 10;
    context.arc(50, 50, 30, -1.1, turn - 1.1);
    context.closePath();
    context.stroke();
}, { "75,24": "none", "70,30": "blue" });
checkPicture("strokeRect heeds the state", () => {
    context.translate(10, 10);
    context.lineWidth = 10;
    context.strokeRect(10, 10, 60, 60);
}, { "17,17": "blue", "80,50": "blue", "50,50": "none" });
/// A dashed line from the left edge to `end`, at the height `y`.
const strokeDashes = (dashes, width, y, end) => {
    context.lineWidth = width;
    context.setLineDash(dashes);
    context.moveTo(0, y);
    context.lineTo(end, y);
    context.stroke();
};
checkPicture("dashes", () => {
    context.lineDashOffset = -10;
    strokeDashes([20, 10], 10, 50, 100);
    context.setLineDash([0, 0]);
    context.strokeRect(0, 0, 100, 10);
}, { "5,50": "none", "15,50": "blue", "35,50": "none", "45,50": "blue", "50,5": "none" });
checkPicture("dashes too short to be seen", () => {
    context.scale(0.01, 0.01);
    strokeDashes([5, 5], 1000, 5000, 10000);
    check(() => Math.abs(context.getImageData(50, 50, 1, 1).data[3] - 128) < 40, true);
}, {});
checkPicture("dashes along the longer units of a transform", () => {
    context.scale(1, 0.001);
    strokeDashes([10, 10], 10000, 50000, 100);
}, { "5,50": "blue", "15,50": "none", "45,50": "blue", "55,50": "none" });

// --- Clips

checkPicture("clips lie inside each other and are saved", () => {
    context.save();
    context.rect(0, 0, 60, 100);
    context.clip();
    context.save();
    context.translate(40, 0);
    context.clip(new Path2D("M 0 0 h 60 v 100 h -60 z"));
    context.resetTransform();
    context.fillRect(0, 0, 100, 30);
    context.restore();
    context.fillRect(0, 30, 100, 30);
    context.restore();
    context.fillRect(0, 60, 100, 30);
}, { "20,10": "none", "50,10": "red", "80,10": "none", "20,40": "red", "80,40": "none", "80,70": "red" });
checkPicture("a round clip within an even-odd one", () => {
    nested();
    context.clip("evenodd");
    context.beginPath();
    context.arc(50, 50, 35, 0, turn);
    context.clip();
    context.fillRect(0, 0, 100, 100);
}, { "15,15": "none", "50,20": "red", "50,50": "none" });
checkPicture("a line is no clip", () => {
    context.moveTo(0, 0);
    context.lineTo(10, 10);
    context.clip();
    context.fillRect(0, 0, 100, 100);
}, { "50,50": "red" });
checkPicture("reset ends clips, saved ones too", () => {
    context.rect(0, 0, 10, 10);
    context.clip();
    context.save();
    __quillmere__.internal_canvas_reset_bitmap(canvas.rid);
    context.restore();
    context.fillRect(0, 0, 100, 100);
}, { "50,50": "red" });

// --- Shadows

checkPicture("a shadow", () => {
    context.shadowColor = "lime";
    context.shadowOffsetX = 50;
    context.scale(2, 2);  // moves no shadow
    context.fillRect(5, 5, 10, 10);
    context.strokeRect(5, 30, 10, 1);
}, { "20,20": "red", "70,20": "lime", "45,20": "none", "70,61": "lime" });

// --- Gradients and patterns

const ramp = gradient => {
    gradient.addColorStop(1, "blue");
    gradient.addColorStop(0, "red");
    return gradient;
};
checkPicture("a linear gradient lies in user space", () => {
    context.scale(100, 100);
    context.fillStyle = ramp(context.createLinearGradient(0.2, 0, 0.8, 0));
    context.fillRect(0, 0, 1, 1);
}, { "5,50": "red", "95,50": "blue", "49,50": "131,0,124,255" });
checkPicture("stops at the same place", () => {
    const gradient = ramp(context.createLinearGradient(0, 0, 100, 0));
    gradient.addColorStop(0.5, "red");
    gradient.addColorStop(0.5, "blue");
    context.fillStyle = gradient;
    context.fillRect(0, 0, 100, 100);
}, { "45,5": "red", "55,5": "blue" });
checkPicture("a gradient without length or stops", () => {
    context.fillStyle = ramp(context.createLinearGradient(50, 50, 50, 50));
    context.fillRect(0, 0, 50, 100);
    context.fillStyle = context.createLinearGradient(0, 0, 100, 0);
    context.fillRect(50, 0, 50, 100);
}, { "25,50": "red", "75,50": "none" });
checkPicture("a radial gradient", () => {
    context.fillStyle = ramp(context.createRadialGradient(50, 50, 10, 50, 50, 40));
    context.fillRect(0, 0, 100, 100);
}, { "50,50": "red", "95,50": "blue", "75,50": "121,0,134,255" });
checkPicture("a radial gradient between circles side by side", () => {
    context.fillStyle = ramp(context.createRadialGradient(20, 50, 10, 80, 50, 10));
    context.fillRect(0, 0, 100, 100);
}, { "5,50": "red", "95,50": "blue", "50,20": "none" });
checkPicture("a conic gradient begins at its angle and goes clockwise", () => {
    const gradient = context.createConicGradient(turn / 4, 50, 50);
    ["red", "lime", "blue", "red"].forEach((color, i) => {
        gradient.addColorStop(i / 4, color);
        gradient.addColorStop((i + 1) / 4, color);
    });
    context.fillStyle = gradient;
    context.fillRect(0, 0, 100, 100);
}, { "30,70": "red", "30,30": "lime", "70,30": "blue", "70,70": "red" });
checkPicture("a style keeps the stops that it got", () => {
    const gradient = context.createLinearGradient(0, 0, 100, 0);
    gradient.addColorStop(0, "red");
    context.fillStyle = gradient;
    gradient.addColorStop(0, "lime");
    context.fillRect(0, 0, 50, 100);
    context.fillStyle = gradient;
    context.fillRect(50, 0, 50, 100);
}, { "25,5": "red", "75,5": "lime" });

/// 20 × 10 pixels: the left half red, the right one green.
const half = new Array(10).fill([255, 0, 0, 255]), otherHalf = new Array(10).fill([0, 255, 0, 255]);
const pixels = new ImageData(new Uint8ClampedArray(new Array(10).fill([half, otherHalf]).flat(3)), 20);
const flag = { width: 20, height: 10, __getRid: () => pixels.__syncAndGetRid() };
const bands = {
    "repeat": { "15,5": "lime", "25,5": "red", "25,95": "red" },
    "repeat-x": { "15,5": "lime", "25,5": "red", "25,95": "none" },
    "repeat-y": { "15,5": "lime", "25,5": "none", "15,95": "lime" },
    "no-repeat": { "15,5": "lime", "25,5": "none", "15,95": "none" },
};
for (const repetition in bands) {
    checkPicture(repetition, () => {
        context.fillStyle = context.createPattern(flag, repetition);
        context.fillRect(0, 0, 100, 100);
    }, bands[repetition]);
}
checkPicture("a pattern of tiny images, far from where it begins", () => {
    context.rotate(0.5);
    context.scale(0.003, 0.003);
    context.translate(1e7, 1e7);
    context.fillStyle = context.createPattern(flag, "repeat");
    context.fillRect(-1e9, -1e9, 2e9, 2e9);
    for (const x of [10, 50, 90]) check(() => context.getImageData(x, 50, 1, 1).data[3], 255);
}, {});
checkPicture("a translucent pattern", () => {
    context.globalAlpha = 0.5;
    context.scale(5, 5);  // each half 50 wide
    context.fillStyle = context.createPattern(flag, "repeat");
    context.fillRect(0, 0, 20, 20);
}, { "25,25": "255,0,0,128", "75,75": "0,255,0,128" });

// --- Images

checkPicture("images", () => {
    context.drawImage(flag, 0, 0, 40, 20);
    context.drawImage(flag, 10, 0, 10, 10, 60, 0, 20, 20);
    context.drawImage(flag, 40, 40, -40, 20);
    context.globalAlpha = 0.5;
    context.drawImage(flag, 60, 40, 40, 20);
}, { "5,10": "red", "35,10": "lime", "70,10": "lime", "5,50": "lime", "35,50": "red", "65,50": "255,0,0,128" });
const stripes = new ImageData(60, 60);  // two pixels wide
for (let i = 0; i < 60 * 60; i++) stripes.data.set([255, 0, 0, i % 4 < 2 ? 255 : 0], 4 * i);
checkPicture("an image that is made small counts with all its pixels", () => {
    context.drawImage({ width: 60, height: 60, __getRid: () => stripes.__syncAndGetRid() }, 0, 0, 10, 10);
    check(() => Math.abs(context.getImageData(5, 5, 1, 1).data[3] - 255 / 3) < 10, true);
    context.scale(0.1, 0.1);
    context.fillStyle = context.createPattern({ __getRid: () => stripes.__syncAndGetRid() }, "repeat");
    context.fillRect(200, 0, 100, 100);
    for (const x of [20, 21]) check(() => Math.abs(context.getImageData(x, 5, 1, 1).data[3] - 255 / 2) < 40, true);
}, {});
const halves = new ImageData(60, 60);
for (let i = 0; i < 60 * 60; i++) halves.data.set([i % 60 < 30 ? 255 : 0, 0, i % 60 < 30 ? 0 : 255, 255], 4 * i);
checkPicture("an image that is made small stays sharp, whatever its new size", () => {
    context.drawImage({ __getRid: () => halves.__syncAndGetRid() }, 0, 0, 60, 60, 0, 0, 24, 24);
}, { "11,5": "red", "12,5": "blue", "23,23": "blue", "24,5": "none" });
checkPicture("an image that is made a little smaller stays opaque", () => {
    context.drawImage({ __getRid: () => halves.__syncAndGetRid() }, 0, 0, 60, 60, 1 / 16, 1 / 16, 45, 45);
}, { "2,4": "red" });
checkPicture("a part of an image that is made small and turned", () => {
    context.translate(50, 50);
    context.rotate(turn / 4);
    context.drawImage({ __getRid: () => halves.__syncAndGetRid() }, 10, 0, 30, 60, 0, 0, 10, 20);
}, { "40,52": "red", "40,58": "blue", "32,52": "red", "40,48": "none", "40,61": "none", "52,55": "none", "28,55": "none" });
checkPicture("beyond an image that is made small, its edges go on, also where a clip shows nothing else", () => {
    context.rect(0, 0, 10, 10);
    context.clip();
    context.drawImage(flag, -60, -60, 120, 120, 0, 0, 40, 40);
}, { "5,5": "red" });
checkPicture("all that draws heeds a round clip", () => {
    context.fillStyle = "blue";
    context.fillRect(0, 0, 100, 100);
    context.arc(50, 50, 45, 0, turn);
    context.clip();
    context.drawImage(flag, 0, 0, 100, 100);
    context.putImageData(pixels, 0, 0);
    context.putImageData(pixels, 60, 45);
    context.clearRect(0, 0, 100, 20);
}, { "20,50": "red", "95,50": "blue", "90,50": "lime", "65,50": "red", "50,10": "none", "2,2": "blue", "98,98": "blue" });
// However many states share it, a clip takes memory once.
const large = new OffscreenCanvas(2048, 2048).getContext("2d");
const clipLarge = () => {
    large.beginPath();
    large.arc(1024, 1024, 1024, 0, turn);
    large.clip();
    large.fillRect(0, 0, 1, 1);
};
clipLarge();
for (let i = 0; i < 600; i++) large.save();
clipLarge();
checkPicture("a turned image", () => {
    context.translate(50, 50);
    context.rotate(turn / 4);
    context.scale(2, 2);
    context.drawImage(flag, 0, 0);
}, { "49,55": "red", "40,55": "red", "40,85": "lime", "50,55": "none" });

// Numbers beyond all reason show nothing, and leave the canvas as it was.
const beyond = {
    "a source far from the image": () => context.drawImage(flag, 1e9, 0, 10, 10, 0, 0, 20, 20),
    "a source of any size": () => context.drawImage(flag, 0, 0, 1e12, 1e12, 0, 0, 20, 20),
    "a turned image far away": () => { context.rotate(1); context.drawImage(flag, 1e15, 0); },
    "a turned image of no size": () => { context.rotate(1); context.drawImage(flag, 0, 0, 1e-9, 1e-9); },
    "a pattern of no size": () => {
        context.scale(1e-9, 1e-9);
        context.fillStyle = context.createPattern(flag, "no-repeat");
        context.fillRect(-1e12, -1e12, 2e12, 2e12);
    },
    "a dash list that began long ago": () => {
        context.setLineDash([1, 1]);
        context.lineDashOffset = 1e15;
        context.strokeRect(0, 0, 20, 20);
    },
    "dashes on a way without end": () => {
        context.setLineDash([1, 1]);
        context.miterLimit = 1e30;
        context.moveTo(-1e30, 1e30);
        context.lineTo(1e30, 1e30);
        context.lineTo(1e9, -1e9);
        context.lineTo(-1e9, -1e9);
        context.stroke();
    },
    "a dash of any length": () => {
        __quillmere__.internal_canvas_set_line_dash(canvas.rid, "1e308", -5);
        context.strokeRect(0, 0, 20, 20);
    },
    "huge letters": () => { context.font = "1000000px sans-serif"; context.fillText("a", 0, 50); },
    "magnified letters": () => { context.scale(1e9, 1); context.fillText("a", 0, 50); },
    "letters far apart": () => { context.letterSpacing = "1e300px"; context.scale(50, 50); context.fillText("ab", 5, 5); },
};
for (const what in beyond) {
    checkPicture(what, () => {
        context.save();
        beyond[what]();
        context.restore();
        context.fillRect(50, 50, 50, 50);
        context.fillText("a", 10, 90);
    }, { "75,75": "red", "40,10": "none" });
}

checkPicture("an arc that begins nowhere, and a line of many points", () => {
    context.arc(1e308, 0, 1e308, 0, 6);
    check(() => context.isPointInPath(0, 0), false);
    context.beginPath();
    context.lineWidth = 4;
    for (let i = 0; i <= 10000; i++) context.lineTo(5 + i * 90 / 10000, 50);
    context.stroke();
}, { "10,50": "blue", "50,50": "blue", "94,50": "blue", "50,45": "none" });
checkPicture("a thin line of many points, which is as strong everywhere", () => {
    for (let row = 1; row < 25; row++) {  // it runs to and fro, in waves, so that no points are left out
        for (let i = 0; i < 90; i++) context.lineTo(row % 2 ? i : 89 - i, 4 * row + i % 2 / 2);
    }
    context.stroke();
    const { data } = context.getImageData(5, 10, 80, 80), strengths = new Array(80 * 20).fill(0);
    for (let i = 0; i < 80 * 80; i++) strengths[i % 80 + 80 * Math.floor(i / 320)] += data[4 * i + 3];
    check(() => Math.max(...strengths) - Math.min(...strengths) < 40, true);
}, {});

// --- Modes

checkPicture("clearRect", () => {
    context.fillRect(0, 0, 100, 100);
    context.globalCompositeOperation = "lighter";
    context.translate(50, 50);
    context.clearRect(0, 0, 50, 50);
}, { "25,25": "red", "75,75": "none" });
for (const [mode, outside] of [["copy", "none"], ["source-in", "none"], ["destination-in", "none"], ["source-atop", "red"]]) {
    checkPicture(`${mode} outside of the shape, within the clip`, () => {
        context.fillRect(0, 0, 100, 100);
        context.rect(0, 0, 50, 100);
        context.clip();
        context.globalCompositeOperation = mode;
        context.fillRect(0, 0, 10, 10);
    }, { "25,25": outside, "75,25": "red" });
}

checkPicture("source-in of a gradient under a round clip", () => {
    context.fillRect(0, 0, 100, 100);
    context.arc(50, 50, 45, 0, turn);
    context.clip();
    context.globalCompositeOperation = "source-in";
    const halves = context.createLinearGradient(30, 0, 70, 0);
    for (const [offset, color] of [[0, "lime"], [0.5, "lime"], [0.5, "blue"], [1, "blue"]]) halves.addColorStop(offset, color);
    context.fillStyle = halves;
    context.fillRect(30, 30, 40, 40);
}, { "35,50": "lime", "65,50": "blue", "20,50": "none", "2,2": "red" });
checkPicture("hue beside a slanted shape", () => {
    context.fillStyle = "rgba(0, 255, 0, 0.5)";
    context.fillRect(0, 0, 100, 100);
    context.globalCompositeOperation = "hue";
    context.fillStyle = "blue";
    context.fill(new Path2D("M 0 0 H 100 V 100 Z"));
}, { "25,75": "0,255,0,128" });

/// The same by the formulas of the Compositing and Blending standard. Colours are [red, green, blue], from 0 to 1.
const each = blend => (s, d) => s.map((channel, i) => blend(channel, d[i]));
const hardLight = (s, d) => s <= 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d);
const lum = ([r, g, b]) => 0.3 * r + 0.59 * g + 0.11 * b;
const sat = color => Math.max(...color) - Math.min(...color);
const setLum = (color, light) => {
    const moved = color.map(channel => channel + light - lum(color)), low = Math.min(...moved), high = Math.max(...moved);
    return moved.map(channel => low < 0 ? light + (channel - light) * light / (light - low)
        : high > 1 ? light + (channel - light) * (1 - light) / (high - light) : channel);
};
const setSat = (color, saturation) => {
    const low = Math.min(...color), range = sat(color);
    return color.map(channel => range > 0 ? (channel - low) * saturation / range : 0);
};
const blends = {
    "multiply": each((s, d) => s * d),
    "screen": each((s, d) => s + d - s * d),
    "overlay": each((s, d) => hardLight(d, s)),
    "darken": each(Math.min),
    "lighten": each(Math.max),
    "color-dodge": each((s, d) => d === 0 ? 0 : s >= 1 ? 1 : Math.min(1, d / (1 - s))),
    "color-burn": each((s, d) => d === 1 ? 1 : s <= 0 ? 0 : 1 - Math.min(1, (1 - d) / s)),
    "hard-light": each(hardLight),
    "soft-light": each((s, d) => s <= 0.5 ? d - (1 - 2 * s) * d * (1 - d)
        : d + (2 * s - 1) * ((d <= 0.25 ? ((16 * d - 12) * d + 4) * d : Math.sqrt(d)) - d)),
    "difference": each((s, d) => Math.abs(s - d)),
    "exclusion": each((s, d) => s + d - 2 * s * d),
    "hue": (s, d) => setLum(setSat(s, sat(d)), lum(d)),
    "saturation": (s, d) => setLum(setSat(d, sat(s)), lum(d)),
    "color": (s, d) => setLum(s, lum(d)),
    "luminosity": (s, d) => setLum(d, lum(s)),
};
/// How much of the source and of what was there stays, given both alphas.
const factors = {
    "source-over": (s) => [1, 1 - s],
    "source-in": (s, d) => [d, 0],
    "source-out": (s, d) => [1 - d, 0],
    "source-atop": (s, d) => [d, 1 - s],
    "destination-over": (s, d) => [1 - d, 1],
    "destination-in": (s) => [0, s],
    "destination-out": (s) => [0, 1 - s],
    "destination-atop": (s, d) => [1 - d, s],
    "lighter": () => [1, 1],
    "copy": () => [1, 0],
    "xor": (s, d) => [1 - d, 1 - s],
};
const composite = (mode, [s, sa], [d, da]) => {
    const [fs, fd] = factors[mode]?.(sa, da) ?? [1 - da, 1 - sa], blended = blends[mode]?.(s, d);
    const alpha = Math.min(1, blended ? sa + da - sa * da : sa * fs + da * fd);
    return [...s.map((channel, i) => Math.min(1, channel * sa * fs + d[i] * da * fd + (blended ? blended[i] * sa * da : 0))), alpha];
};
const sample = [
    [[0.8, 0.2, 0.4], 0.6], [[0.2, 1, 0], 1], [[0, 0, 0], 0.4], [[0.4, 0.6, 0.2], 0.8], [[1, 1, 1], 1], [[0.6, 0.4, 1], 0.2],
];
for (const mode of [...Object.keys(factors), ...Object.keys(blends)]) {
    for (const source of sample) {
        for (const backdrop of sample) {
            context.reset();
            const fill = ([color, alpha]) => {
                context.fillStyle = `rgba(${color.map(channel => channel * 255)}, ${alpha})`;
                context.fillRect(0, 0, 2, 2);
            };
            fill(backdrop);
            context.globalCompositeOperation = mode;
            fill(source);
            // Compared as they are stored, multiplied by the alpha, and within the steps of 8 bits.
            const { data } = context.getImageData(0, 0, 1, 1), wanted = composite(mode, source, backdrop);
            const found = [data[0] * data[3] / 255, data[1] * data[3] / 255, data[2] * data[3] / 255, data[3]];
            if (found.some((channel, i) => Math.abs(channel - wanted[i] * 255) > 3))
                throw new Error(`${mode} of ${source} on ${backdrop}: ${found}, not ${wanted.map(channel => channel * 255)}`);
        }
    }
}
check(() => String(context.globalCompositeOperation), "luminosity");
