// Images from files, written by another program: a green half beside a blue one.

import * as fs from "quillmere:fs";
import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

const fixtures = "tests/extensions/canvas/fixtures", canvas = new OffscreenCanvas(8, 6), context = canvas.getContext("2d");
/// Both halves of a picture, or nothing when it can't be read.
const look = path => {
    const image = createImageBitmap(path);
    context.reset();
    context.drawImage(image, 0, 0);
    return image.width === 0 ? "" : [image.width, image.height, ...context.getImageData(1, 2, 1, 1).data,
        ...context.getImageData(6, 3, 1, 1).data].join();
};
const wanted = [8, 6, 0, 255, 0, 255, 10, 20, 200, 255];
const checkImage = (path, tolerance) => {
    const found = look(path).split(",").map(Number);
    if (wanted.some((number, i) => !(Math.abs(number - found[i]) <= tolerance))) throw new Error(`${path}: ${found}`);
};

await withFolder(async folder => {
    for (const name of ["flag.png", "interlaced.png", "flag.jpg", "flag.gif", "interlaced.gif", "flag.webp", "flag.tiff",
        "flag.bmp", "packed.bmp", "flag.ico", "flag.hdr", "flag.exr", "flag.qoi", "flag.ppm", "plain.ppm", "flag.pam", "flag.dds"]) {
        checkImage(`${fixtures}/${name}`, 3);
        // Cut anywhere, a file can't be read; or nothing was lost.
        const bytes = fs.readFileSync(`${fixtures}/${name}`), whole = look(`${fixtures}/${name}`), cut = `${folder}/cut`;
        const step = bytes.length > 600 ? 7 : 1;
        for (let length = 0; length < bytes.length; length += step) {
            fs.writeFileSync(cut, bytes.subarray(0, length));
            const found = look(cut);
            if (found !== "" && found !== whole) throw new Error(`${name} cut to ${length} of ${bytes.length} bytes: ${found}`);
        }
    }

    const write = (name, ...parts) => {
        const bytes = parts.flatMap(part => typeof part === "string" ? [...part].map(letter => letter.charCodeAt()) : part);
        fs.writeFileSync(`${folder}/${name}`, new Uint8Array(bytes));
        return `${folder}/${name}`;
    };
    const pixels = (width, path) => {
        context.reset();
        context.drawImage(createImageBitmap(path), 0, 0);
        return context.getImageData(0, 0, width, 1).data.join();
    };
    check(() => pixels(2, write("a.jpg", "farbfeld", [0, 0, 0, 2, 0, 0, 0, 1], [255, 255, 0, 0, 128, 0, 255, 255],
        [0, 0, 0, 0, 0, 0, 0, 0])), "255,0,128,255,0,0,0,0");
    check(() => pixels(3, write("bits", "P1 # a comment\n3 1\n101")), "0,0,0,255,255,255,255,255,0,0,0,255");
    check(() => pixels(2, write("grey", "P5 2 1 4\n", [0, 4])), "0,0,0,255,255,255,255,255");
    // Nothing but scans, each of which would go through the whole picture again.
    const scan = [0xFF, 0xDA, 0, 8, 1, 1, 0, 0, 0, 0, 0x7F], table = [1, ...new Array(16).fill(0)];
    const scans = count => write("scans", [0xFF, 0xD8, 0xFF, 0xDB, 0, 67, 0, ...new Array(64).fill(1)],
        [0xFF, 0xC2, 0, 11, 8, 0, 8, 0, 8, 1, 1, 0x11, 0, 0xFF, 0xC4, 0, 20, 0, ...table], new Array(count).fill(scan).flat(),
        [0xFF, 0xD9]);
    check(() => String([createImageBitmap(scans(1)).width, createImageBitmap(scans(200)).width]), "8,0");
    // 16 GB, says the header.
    for (const file of [write("large", "farbfeld", [0, 1, 0, 0, 0, 1, 0, 0]), write("huge", "P6 65536 65536 255 "),
        write("unknown", "TGA"), `${folder}/missing`, "\0"])
        check(() => createImageBitmap(file).width, 0);
});

const image = createImageBitmap(`${fixtures}/flag.png`);
check(() => context.drawImage(image, 1, 2, 3), "TypeError: Invalid number of arguments to drawImage: 3");
// Drawing an image leaves its bytes as they are.
const bytesOf = image => __quillmere__.internal_image_data_get_data(image.__getRid()), before = bytesOf(image);
for (let i = 0; i < 2; i++) {
    context.drawImage(image, 0, 0);
    check(() => String(context.getImageData(6, 3, 1, 1).data), "10,20,200,255");
    check(() => bytesOf(image), before);
}
const long = new ImageData(new Uint8ClampedArray(160000).fill(255), 40000, 1);
check(() => context.drawImage({ width: 40000, height: 1, __getRid: () => long.__syncAndGetRid() }, 0, 0),
    "RangeError: memory allocation failed because the memory allocator returned an error");
context.reset();
context.fillStyle = context.createPattern(image, "repeat");
context.fillRect(0, 0, 8, 6);
check(() => String(context.getImageData(1, 1, 1, 1).data), "0,255,0,255");
