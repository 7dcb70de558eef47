// quillmere:process, here and in children that run this program, too.
import { Command } from "quillmere:command";
import { addSignalListener, args, cwd, env, execPath, removeSignalListener, version } from "quillmere:process";
import { writeTextFileSync } from "quillmere:fs";
import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

check(() => args.length, 0);
check(() => /^\d+\.\d+\.\d+$/.test(version), true);
check(() => decodeURIComponent(new URL(import.meta.url).pathname).startsWith(cwd()), true);

env.set("QUILLMERE_TEST", "é=1");
check(() => env.get("QUILLMERE_TEST"), "é=1");
check(() => env.keys().includes("QUILLMERE_TEST"), true);
check(() => new Command("sh", { args: ["-c", "echo $QUILLMERE_TEST"] }).outputSync().stdout, "é=1\n");
env.set("QUILLMERE_TEST_2", "kept");
env.remove("QUILLMERE_TEST");
check(() => [env.get("QUILLMERE_TEST"), env.get("QUILLMERE_TEST_2")], [undefined, "kept"]);
for (const name of ["", "A=B", "A\0"]) {
    check(() => env.get(name), undefined);
    check(() => env.set(name, "x"), "Error: Invalid argument (os error 22)");
}

const handler = () => {};
check(() => addSignalListener("SIGINT", 42), "TypeError: Handler must be a function");
for (let i = 0; i < 2; i++) check(() => addSignalListener("SIGTERM", handler), "TypeError: Unsupported signal: SIGTERM");
removeSignalListener("SIGTERM", handler);
addSignalListener("SIGBREAK", handler);
removeSignalListener("SIGBREAK", handler);

withFolder(folder => {
    const run = (script, ...given) => {
        writeTextFileSync(`${folder}/child.js`, `import * as process from "quillmere:process"; ${script}`);
        const { code, signal, stdout, stderr } = new Command(execPath(), { args: ["run", `${folder}/child.js`, ...given] }).outputSync();
        return `${signal ?? code} ${stdout}${stderr}`;
    };
    for (const [code, status] of [["", 0], ["2", 2], ["3.7", 3], ["'5'", 5], ["'abc'", 0], ["4294967297", 1]]) {
        check(() => run(`setInterval(() => {}, 1000); console.log("x"); process.exit(${code})`), `${status} x\n`, code);
    }
    check(() => run("console.log(process.args.join())", "a b", "--x"), "0 a b,--x\n");
    // Each signal runs all handlers; without any, it ends the program.
    check(() => run(`
        const kill = () => __quillmere__.internal_command_output_sync("sh", JSON.stringify({ args: ["-c", "kill -INT $PPID"] }));
        let count = 0;
        const first = () => { console.log("first"); throw new Error("oops"); };
        const second = () => {
            console.log("second");
            process.removeSignalListener("SIGINT", first);
            if (++count === 2) process.removeSignalListener("SIGINT", second);
            setTimeout(kill);
        };
        process.addSignalListener("SIGINT", first);
        process.addSignalListener("SIGINT", second);
        kill();
        setTimeout(() => console.log("late"), 5000);`).replace(/\x1b.*\n/, ""),
    "SIGINT first\nsecond\nsecond\n");
    // A handler that leaves and comes back runs once a signal.
    check(() => run(`
        let count = 0;
        const again = () => {
            process.removeSignalListener("SIGINT", again);
            if (++count < 5) process.addSignalListener("SIGINT", again);
        };
        process.addSignalListener("SIGINT", () => setTimeout(() => process.exit(count)));
        process.addSignalListener("SIGINT", again);
        __quillmere__.internal_command_output_sync("sh", JSON.stringify({ args: ["-c", "kill -INT $PPID"] }));`), "1 ");
});
