// Draws a chart of the year's weather and saves it as chart.png. Change the numbers, the colours, the shapes!

const months = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];
const warmth = [3, 4, 8, 13, 17, 20, 23, 22, 18, 12, 7, 4];        // degrees
const rain = [52, 41, 48, 44, 61, 68, 58, 60, 47, 45, 53, 57];     // millimetres

const width = 960, height = 540, left = 70, right = 890, top = 110, bottom = 460;
const canvas = new OffscreenCanvas(width, height), context = canvas.getContext("2d");
const x = month => left + (month + 0.5) * (right - left) / months.length;
const y = part => bottom - part * (bottom - top);  // from 0 to 1

const text = (words, x, y, font, color, align = "center") => {
    context.font = font;
    context.fillStyle = color;
    context.textAlign = align;
    context.fillText(words, x, y);
};

const sky = context.createLinearGradient(0, 0, 0, height);
sky.addColorStop(0, "#fdf6ec");
sky.addColorStop(1, "#f3e3d0");
context.fillStyle = sky;
context.fillRect(0, 0, width, height);
text("A year of weather", left, 60, "bold 32px sans-serif", "#3d405b", "left");

context.strokeStyle = "rgba(61, 64, 91, 0.15)";
for (let degrees = 0; degrees <= 25; degrees += 5) {
    context.beginPath();
    context.moveTo(left, y(degrees / 25));
    context.lineTo(right, y(degrees / 25));
    context.stroke();
    text(`${degrees}°`, left - 14, y(degrees / 25) + 5, "14px sans-serif", "#81849c", "right");
}

months.forEach((month, i) => {
    const barTop = y(rain[i] / 100);
    const water = context.createLinearGradient(0, barTop, 0, bottom);
    water.addColorStop(0, "#81b29a");
    water.addColorStop(1, "rgba(129, 178, 154, 0.35)");
    context.fillStyle = water;
    context.beginPath();
    context.roundRect(x(i) - 22, barTop, 44, bottom - barTop, [8, 8, 0, 0]);
    context.fill();
    text(month, x(i), bottom + 26, "15px sans-serif", "#3d405b");
});

// A curve through the points. At each of them it runs along the line between the two neighbours.
const point = i => {
    const month = Math.min(Math.max(i, 0), months.length - 1);
    return { x: x(month), y: y(warmth[month] / 25) };
};
const beside = (i, side) => {
    const before = point(i - 1), here = point(i), behind = point(i + 1);
    return [here.x + side * (behind.x - before.x) / 6, here.y + side * (behind.y - before.y) / 6];
};
context.beginPath();
context.moveTo(point(0).x, point(0).y);
for (let i = 1; i < months.length; i++)
    context.bezierCurveTo(...beside(i - 1, 1), ...beside(i, -1), point(i).x, point(i).y);
context.strokeStyle = "#e07a5f";
context.lineWidth = 5;
context.lineCap = "round";
context.stroke();
warmth.forEach((_, i) => {
    context.beginPath();
    context.arc(point(i).x, point(i).y, 7, 0, 2 * Math.PI);
    context.fillStyle = "#fdf6ec";
    context.fill();
    context.lineWidth = 4;
    context.stroke();
});

console.log(canvas.saveAsPng("chart.png") ? "Saved chart.png" : "Could not save chart.png");
