// The standard streams of children: pipes, and a terminal that `script` makes.
import { Command } from "quillmere:command";
import { writeTextFileSync } from "quillmere:fs";
import { execPath } from "quillmere:process";
import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

withFolder(folder => {
    const run = (script, command) => {
        writeTextFileSync(`${folder}/child.js`, `import { consoleSize, stderr, stdin, stdout } from "quillmere:tty"; ${script}`);
        const child = `'${execPath()}' run '${folder}/child.js'`;
        return new Command("bash", { args: ["-c", command.replace("CHILD", () => child)] }).outputSync().stdout;
    };
    const readAll = `
        const p = new Uint8Array(4);
        stdout.writeLine(stdin.readLine());
        for (let size; (size = await stdin.read(p)) !== null;) stdout.writeSync(p.subarray(0, size));
        stdout.write(String(await stdin.read(p)));`;
    check(() => run(readAll, "printf 'one\\r\\n\\ntwo three' | CHILD"), "one\n\ntwo threenull");
    check(() => run("console.log(await stdin.read(new Uint8Array(16)))", "head -c 100 /dev/zero | CHILD"), "16\n");
    check(() => run("let n = 0; for await (const chunk of stdin.readable) n += chunk.length; console.log(n)", "head -c 300000 /dev/zero | CHILD"), "300000\n");
    check(() => run("console.log(stdin.isTerminal(), stdout.isTerminal(), stderr.isTerminal())", "CHILD </dev/null 2>/dev/null"), "false false false\n");
    check(() => run("for (const f of [() => stdin.setRaw(true), consoleSize]) try { f() } catch (e) { console.log(`${e}`) }",
        "CHILD </dev/null 2>/dev/null"),
    "NotSupported: stdin is not a terminal\nNotSupported: consoleSize needs a terminal\n");
    // A stream that nobody reads any more does not hold up the end.
    check(() => run("const r = stdin.readable.getReader(); const p = r.read(); await r.cancel(); console.log((await p).done)", "coproc sleep 1000 2>/dev/null; CHILD <&${COPROC[0]}; kill $COPROC_PID"), "true\n");

    // Each key is pressed once the child waits for it.
    const press = (key, file) => `for i in {1..1000}; do [ -e '${folder}/${file}' ] && break; sleep 0.05; done; printf '${key}'`;
    const terminal = `(${press("a", "first")}; ${press("\\003", "second")}) | script -qec "stty rows 20 cols 70; CHILD; stty -a | grep -o ' .echo '" /dev/null`;
    const keys = `
        import { writeTextFileSync } from "quillmere:fs";
        console.log(consoleSize().columns, consoleSize().rows);
        stdin.setRaw(true, { cbreak: CBREAK });
        for (const file of ["first", "second"]) {
            writeTextFileSync("${folder}/" + file, "");
            const p = new Uint8Array(9);
            await stdin.read(p);
            console.log(p[0]);
        }`;
    check(() => run(keys.replace("CBREAK", "false"), terminal).replaceAll("\r", ""), "70 20\n97\n3\n");

    // While a program is stopped, the shell sets the terminal to its own needs.
    const goOn = `
        import { Command } from "quillmere:command";
        stdin.setRaw(true);
        const script = "stty sane; kill -CONT $PPID; for i in $(seq 5000); do stty -a | grep -o ' -icanon' && break; sleep 0.01; done";
        console.log(new Command("sh", { args: ["-c", script], stdin: "inherit" }).outputSync().stdout.trim());`;
    check(() => run(goOn, 'script -qec "CHILD" /dev/null').trim(), "-icanon");
    // What ends a program from the keyboard leaves the terminal in order.
    const quit = `
        import { Command } from "quillmere:command";
        __quillmere__.tty_set_exit_sequence("in order");
        new Command("sh", { args: ["-c", "kill -QUIT $PPID"] }).outputSync();`;
    check(() => run(quit, 'script -qec "ulimit -c 0; CHILD" /dev/null').includes("in order"), true);
    // One that is stopped can be ended.
    const stop = `
        import { Command } from "quillmere:command";
        stdin.setRaw(true);
        new Command("sh", { args: ["-c", "kill -STOP $PPID"] }).outputSync();
        setTimeout(() => {}, 60000);`;
    const endIt = `set -m; CHILD; child=\\$(jobs -p); kill %1; for i in {1..1000}; do grep -qs State:.[RSDT] /proc/\\$child/status || { echo ended; break; }; sleep 0.05; done`;
    check(() => run(stop, `script -qec "bash -c '${endIt}'" /dev/null`).includes("ended"), true);
});
