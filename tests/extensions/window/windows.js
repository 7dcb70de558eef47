// Windows without a display, and on one that has no screen. SDL finds it by the environment, so both are programs.

import { Command } from "quillmere:command";
import * as fs from "quillmere:fs";
import { withFolder } from "../fixtures/folder.js";

const run = async (name, env) => {
    const args = ["run", `tests/extensions/window/fixtures/${name}.js`];
    const { stdout, stderr } = await new Command("/proc/self/exe", { args, env }).output();
    console.log(stdout + stderr);
};

await run("life", { SDL_VIDEODRIVER: "dummy" });

await withFolder(async folder => {
    const number = `${folder}/display`, script = 'exec Xvfb -displayfd 3 -screen 0 640x480x24 -nolisten tcp -r 3> "$0"';
    const display = new Command("sh", { args: ["-c", script, number] }).spawn();
    const { status } = display;
    try {
        const read = () => fs.existsSync(number) ? fs.readTextFileSync(number) : "";
        let over = false;
        status.then(() => over = true);
        while (!read().endsWith("\n")) {
            if (over) throw new Error("Xvfb doesn't start");
            await new Promise(resolve => setTimeout(resolve, 20));
        }
        await run("session", { SDL_VIDEODRIVER: "x11", DISPLAY: `:${read().trim()}` });
    } finally {
        display.kill();
        await status;
    }
});
