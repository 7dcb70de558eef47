// A garden on the web: each click plants a flower. Run it, and open http://localhost:8080
// The flowers are kept in garden.db. Change how they look, what a click does, the weather!

import { serve } from "quillmere:http";

const db = new DatabaseSync("garden.db");
db.exec("CREATE TABLE IF NOT EXISTS flowers (x, y, hue, petals)");
const plant = db.prepare("INSERT INTO flowers VALUES (?, ?, ?, ?)");
const flowers = db.prepare("SELECT * FROM flowers ORDER BY y");

function drawGarden() {
    const canvas = new OffscreenCanvas(960, 540), context = canvas.getContext("2d");
    const oval = (x, y, width, height, color) => {
        context.fillStyle = color;
        context.beginPath();
        context.ellipse(x, y, width, height, 0, 0, 2 * Math.PI);
        context.fill();
    };
    const fade = (top, from, bottom, to) => {
        const gradient = context.createLinearGradient(0, top, 0, bottom);
        gradient.addColorStop(0, from);
        gradient.addColorStop(1, to);
        return gradient;
    };

    context.fillStyle = fade(0, "#a8d8ea", 240, "#fdf3e0");
    context.fillRect(0, 0, 960, 540);
    oval(780, 90, 42, 42, "#ffd97d");
    oval(250, 800, 680, 680, "#a9cf8e");
    oval(620, 580, 1000, 340, fade(200, "#9bc53d", 540, "#4f772d"));

    for (const { x, y, hue, petals } of flowers.all()) {
        context.save();
        context.translate(x, y);
        context.scale(0.4 + y / 540, 0.4 + y / 540);  // what is nearer is larger
        context.strokeStyle = "#386641";
        context.lineWidth = 4;
        context.beginPath();
        context.moveTo(0, 0);
        context.quadraticCurveTo(8, 30, 0, 60);
        context.stroke();
        for (let i = 0; i < petals; i++) {
            context.rotate(2 * Math.PI / petals);
            oval(0, -15, 7, 13, `hsl(${hue}, 80%, 65%)`);
        }
        oval(0, 0, 7, 7, "#ffe066");
        context.restore();
    }
    return canvas.toBuffer("image/png");
}

const page = `<!doctype html>
<title>Garden</title>
<body style="text-align: center; font-family: sans-serif; background: #fdf3e0">
<h1>Click to plant a flower</h1>
<form method="post"><input type="image" src="/garden.png" alt="the garden"></form>`;

serve(async request => {
    if (request.method === "POST") {  // the browser sends where the picture was clicked
        const form = await request.formData();
        plant.run(Number(form.get("x")), Number(form.get("y")), 200 + Math.random() * 220, 5 + Math.floor(Math.random() * 5));
        return new Response(null, { status: 303, headers: { location: "/" } });
    }
    const isPicture = new URL(request.url).pathname === "/garden.png";
    return new Response(isPicture ? drawGarden() : page, {
        headers: { "content-type": isPicture ? "image/png" : "text/html", "cache-control": "no-store" },
    });
}, { port: 8080, onListen: ({ port }) => console.log(`http://localhost:${port}`) });
