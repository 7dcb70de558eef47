// Where things of any size have filled the memory, a script gets a RangeError and goes on: no operation gets lost, no library
// crashes. (Sanitizers take much of the address space.)
import { Command } from "quillmere:command";
import { execPath } from "quillmere:process";

const run = (name, ...args) => {
    const program = new URL(`fixtures/${name}.js`, import.meta.url).pathname;
    const script = `ulimit -v 700000; exec '${execPath()}' run '${program}' ${args}`;
    return new Command("bash", { args: ["-c", script] }).outputSync();
};
if (!execPath().includes("build-checked")) {
    for (const things of ["patterns", "functions", "words"]) {
        const { stdout, stderr, code } = run("fill_memory", things);
        if (stdout !== "RangeError\n") throw new Error(`${things}: ${code} ${stdout}${stderr}`);
    }
    const { stdout, stderr, code } = run("fill_jobs");
    if (code === 0 && stdout !== "done\n") throw new Error(`An async function got lost: ${stderr}`);
}
