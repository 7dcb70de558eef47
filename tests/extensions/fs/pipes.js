// Reading from a pipe may wait for ever. It holds up neither writing nor closing, nor other files.

import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";
import { Command } from "quillmere:command";
import { openSync, readFile, readTextFile, writeFileSync, writeTextFileSync } from "quillmere:fs";

await withFolder(async folder => {
    const path = `${folder}/pipe`, place = new Uint8Array(10);
    new Command("mkfifo", { args: [path] }).outputSync();
    const pipe = openSync(path, "r+");
    const first = pipe.read(place);
    await pipe.write(new Uint8Array(3));
    await check(() => first, 3);
    const second = pipe.read(place);
    pipe.writeSync(new Uint8Array(4));
    await check(() => second, 4);
    const last = pipe.read(place);
    pipe.close();
    writeFileSync(path, new Uint8Array(5));
    await check(() => last, 5);

    let waiting = 300;  // more than there are threads
    const silent = `${folder}/silent`;
    new Command("mkfifo", { args: [silent] }).outputSync();
    for (let i = waiting; i-- > 0;) readFile(silent).then(() => waiting--);
    writeTextFileSync(`${folder}/file`, "content");
    await check(() => readTextFile(`${folder}/file`), "content");
    check(() => waiting, 300);
    while (waiting > 0) {
        openSync(silent, "r+").close();
        await new Promise(resolve => setTimeout(resolve, 1));
    }
});
