// "quillmere:fs" as scripts use it.

import { check, collect } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";
import { Command } from "quillmere:command";
import * as fs from "quillmere:fs";
import { execPath } from "quillmere:process";
import { disposable, errors, exactBytes, ioError } from "quillmere-internal:io";

const { FsFile, SeekMode } = fs;
const text = bytes => new TextDecoder().decode(bytes);
const bytes = text => new TextEncoder().encode(text);

await withFolder(async folder => {
    const a = `${folder}/a`, b = `${folder}/b`;

    // Both forms of each function
    check(() => fs.writeTextFileSync(a, "one"), undefined);
    await check(() => fs.writeTextFile(b, "two"), undefined);
    await check(async () => await fs.readTextFile(a) + fs.readTextFileSync(b), "onetwo");
    await fs.copyFile(a, b);
    await fs.writeFile(a, bytes("xthreex").subarray(1, 6));
    await check(async () => text(await fs.readFile(a)) + text(fs.readFileSync(b)), "threeone");
    await check(() => fs.exists(`${folder}/no`), false);
    await check(() => fs.readFile(`${folder}/no`), `NotFound: No such file or directory (os error 2), readfile '${folder}/no'`);
    try {
        fs.statSync(`${folder}/no`);
    } catch (error) {
        check(() => String([error instanceof errors.NotFound, error instanceof Error, error.name, error.constructor.name]),
            "true,true,NotFound,NotFound");
    }
    check(() => fs.writeFileSync(a, "text"), "TypeError: writeFile expects a Uint8Array");

    // What the system makes up has no size, and still arrives whole
    fs.copyFileSync("/proc/self/status", b);
    check(() => fs.readTextFileSync(b).includes("VmRSS"), true);
    check(() => text(fs.readFileSync("/proc/self/status")).includes("VmRSS"), true);
    // Some of these give what they have to the first call only.
    check(() => fs.readTextFileSync("/proc/sys/kernel/pid_max"), text(fs.readFileSync("/proc/sys/kernel/pid_max")));
    check(() => +fs.readTextFileSync("/proc/sys/kernel/pid_max") > 300, true);

    // Information; times come back as they were written
    const time = new Date("2031-07-08T09:10:11.913Z");
    await fs.utime(a, time, time);
    const info = fs.statSync(a);
    check(() => String([info.isFile, info.isDirectory, info.isSymlink, info.size, info.dev, info.ctime]), "true,false,false,5,0,");
    check(() => info.mtime.getTime(), time.getTime());
    check(() => Object.keys(info).length, 21);
    fs.mkdirSync(`${folder}/private`, { mode: 0o700 });
    fs.openSync(`${folder}/private/key`, { write: true, create: true, mode: 0o600 }).close();
    check(() => new Command("stat", { args: ["-c%a", "private", "private/key"], cwd: folder }).outputSync().stdout, "700\n600\n");
    await fs.mkdirAll(`${folder}/d/"e"\n`);
    fs.symlinkSync("d", `${folder}/link`);
    await check(async () => String([(await fs.lstat(`${folder}/link`)).isSymlink, (await fs.stat(`${folder}/link`)).isDirectory]), "true,true");
    check(() => String(fs.readDirSync(folder).map(entry => entry.name).sort()), "a,b,d,link,private");
    const entries = [];
    for await (const entry of fs.readDir(`${folder}/d`)) entries.push(entry);
    check(() => JSON.stringify(entries), '[{"name":"\\"e\\"\\n","isFile":false,"isDirectory":true,"isSymlink":false}]');

    // Open files
    check(() => new FsFile(Symbol("FsFile"), 0), "TypeError: FsFile cannot be constructed; use open");
    check(() => fs.openSync(a, "x"), "TypeError: Invalid open mode: x");
    fs.writeTextFileSync(a, "one");
    for (const mode of ["a", "a+", "r+"]) {
        const file = fs.openSync(a, mode);
        file.writeSync(bytes(mode));
        file.close();
    }
    check(() => fs.readTextFileSync(a), "r+eaa+");
    const file = await fs.open(a, "w+");
    await check(() => file.write(bytes("0123456789")), 10);
    check(() => file.seekSync(3n, SeekMode.Start), 3);
    const place = new Uint8Array(4);
    await check(async () => String([await file.read(place), text(place), await file.read(new Uint8Array()), (await file.stat()).size]), "4,3456,0,10");
    file.truncateSync(5);
    check(() => file.readSync(place), null);
    file.close();
    check(() => file.close(), "BadResource: Bad resource ID");
    const onlyRead = fs.openSync(a);
    check(() => onlyRead.writeSync(place), "PermissionDenied: Bad file descriptor (os error 9), write");
    onlyRead.close();

    // What nobody awaits happens in the order of the calls, closing included
    fs.removeSync(b);  // who isn't root can't write to it
    const log = fs.createSync(b);
    let lines = "";
    for (let i = 0; i < 300; ++i) {
        const line = `line ${i}\n`;
        lines += line;
        i % 100 === 50 ? log.writeSync(bytes(line)) : log.write(bytes(line));
    }
    const last = log.write(bytes("end"));
    log.close();
    await last;
    check(() => fs.readTextFileSync(b), `${lines}end`);

    const given = new Uint8Array(5_000_000).fill(1), writing = fs.writeFile(b, given);
    given.fill(0);  // comes too late
    await writing;
    check(() => fs.readFileSync(b).at(-1), 1);

    // Streams
    const large = new Uint8Array(200_000).map((_, i) => i * 7);
    const out = fs.createSync(b).writable.getWriter();
    out.write(large);
    out.write(large.subarray(5, 10));
    await out.close();
    const source = fs.openSync(b);
    const chunks = await collect(source.readable);
    check(() => String([source.readable === source.readable, chunks.length, chunks.at(-1).at(-1)]), "true,4,63");
    check(() => chunks.reduce((sum, chunk) => sum + chunk.length, 0), 200_005);
    check(() => source.close(), "BadResource: Bad resource ID");
    const wrong = fs.createSync(b).writable.getWriter();
    await check(() => wrong.write(large.buffer), "TypeError: write expects a Uint8Array");
    const full = fs.openSync("/dev/full", { write: true });
    await check(() => full.writable.getWriter().write(place), "Error: No space left on device (os error 28), write");
    check(() => full.syncSync(), "BadResource: Bad resource ID");
    full.close();  // whoever tidies up needn't know
    // Where there is room for a part only, the rest is missed.
    fs.writeTextFileSync(`${folder}/child.js`, `
        import { create } from "quillmere:fs";
        const writer = (await create("cut")).writable.getWriter();
        console.log(await writer.write(new Uint8Array(5000)).catch(String));`);
    const child = new Command("bash", { args: ["-c", `ulimit -f 1; '${execPath()}' run child.js`], cwd: folder });
    check(() => child.outputSync().stdout, "Error: File too large (os error 27), write\n");
});

// Texts of native operations become errors
for (const [given, wanted, Class] of [
    ["TypeError: no", "TypeError: no", TypeError],
    ["Busy: a: b", "Busy: a: b", errors.Busy],
    ["plain", "Error: plain", Error],
    ["toString: x", "Error: toString: x", Error],
    ["Error: full", "Error: full", Error],
    [new Error("NotFound: x"), "NotFound: x", errors.NotFound],
]) {
    const error = ioError(given);
    check(() => String(error), wanted);
    check(() => error.constructor, Class);
}
const same = new RangeError("x: y");
check(() => ioError(same), same);
const whole = new Uint8Array(4);
check(() => exactBytes(whole), whole);
check(() => exactBytes(whole.subarray(1)).buffer.byteLength, 3);
check(() => disposable(class {}), undefined);
